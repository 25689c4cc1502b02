/* The fonts of page content. Widths and metrics are in thousandths of the font size. */
#ifndef TOVK_PDE_FONTS_H
#define TOVK_PDE_FONTS_H

#include "tovk/pde/objects.h"

/* PDEFontAttrs.fontKind */
enum { kPDEFontKindType1 = 1, kPDEFontKindTrueType, kPDEFontKindCIDType0, kPDEFontKindComposite };

/* Atoms are BXAtomNull, and numbers 0, where the font says nothing. */
typedef struct PDEFontAttrs {
  BXAtom name;
  BXAtom type;    /* the Subtype */
  BXAtom charSet; /* Roman for a nonsymbolic font */
  BXAtom encoding;
  uint32_t flags;       /* of the font descriptor */
  BXFixedRect fontBBox; /* PDEFontGetAttrs stores integers, system fonts BXFixed */
  int16_t missingWidth;
  int16_t stemV;
  int16_t stemH;
  int16_t capHeight;
  int16_t xHeight;
  int16_t ascent;
  int16_t descent;
  int16_t leading;
  int16_t maxWidth;
  int16_t avgWidth;
  int16_t italicAngle;
  BXAtom cidFontType;
  int16_t wMode;
  BXAtom psName;       /* of system fonts */
  BXAtom platformName; /* of system fonts */
  BXAtom lang;
  BXAtom registry;
  BXAtom ordering;
  int32_t supplement;
  int32_t cantEmbed;
  BXAtom deltaEncoding;
  uint32_t protection;
  int32_t fontKind;
} PDEFontAttrs;

/* From a font dictionary, which has one PDEFont however often it is asked for. Raises kBXErrBadParameter for
 * a font without descriptor that is neither Type 3 nor one of the standard 14. */
TOVK_API PDEFont PDEFontCreateFromKelObj(const KelObj* dict);
/* Stores the dictionary unless `dict` is NULL. */
TOVK_API void PDEFontGetKelObj(PDEFont font, KelObj* dict);
/* Stores what the dictionary and the descriptor say. */
TOVK_API void PDEFontGetAttrs(PDEFont font, PDEFontAttrs* attrs, uint32_t size);
/* Whether it is a Type 0 font. */
TOVK_API BXBool PDEFontIsMultiByte(PDEFont font);
/* Whether the descriptor has a font program. */
TOVK_API BXBool PDEFontIsEmbedded(PDEFont font);
/* Stores the widths of the 256 codes of a simple font. A Type 0 font raises kBXErrBadParameter. */
TOVK_API void PDEFontGetWidths(PDEFont font, int16_t widths[256]);
/* Returns the advance of `length` bytes of codes; in vertical writing it is negative. */
TOVK_API int32_t PDEFontSumWidths(PDEFont font, const void* codes, int32_t length);
/* Returns how many bytes the first code has. */
TOVK_API int16_t PDEFontGetNumCodeBytes(PDEFont font, const void* codes, int32_t length);

#endif
