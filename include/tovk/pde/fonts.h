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
  uint32_t flags;       /* the Flags of the font descriptor */
  BXFixedRect fontBBox; /* plain integers from PDEFontGetAttrs, but BXFixed from PDSysFontGetAttrs */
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
  BXAtom psName;       /* only system fonts have this name */
  BXAtom platformName; /* only system fonts have this name */
  BXAtom lang;
  BXAtom registry;
  BXAtom ordering;
  int32_t supplement;
  int32_t cantEmbed;
  BXAtom deltaEncoding;
  uint32_t protection;
  int32_t fontKind;
} PDEFontAttrs;

/* How a font is made from a system font (see tovk/pde/new_fonts.h). The library adds the flags that
 * the font needs for its encoding. */
enum {
  kPDEFontCreateEmbed = 0x001,
  /* Embed only the glyphs that a document uses. Implies kPDEFontCreateEmbed. */
  kPDEFontCreateSubset = 0x002,
  /* Makes it an error to ask for embedding too. */
  kPDEFontCreateNoEmbedding = 0x004,
  /* Text is given as two-byte glyph IDs: the encoding is Identity-H or Identity-V. */
  kPDEFontCreateGlyphIDs = 0x008,
  /* Write the widths later, when the codes in use are known. */
  kPDEFontCreateDeferWidths = 0x010,
  /* Text is given in the encoding, but stored as two-byte glyph IDs of a Type 0 font. Implies
   * kPDEFontCreateSubset. */
  kPDEFontCreateTwoByteCodes = 0x020,
  /* Write a ToUnicode CMap, so that the text can be searched and copied. */
  kPDEFontCreateToUnicode = 0x040,
  /* Write the widths of all glyphs of a Type 0 font, used or not. */
  kPDEFontCreateAllWidths = 0x080,
  /* Embed an OpenType font as such, with its layout tables. Implies kPDEFontCreateEmbed. */
  kPDEFontCreateOpenType = 0x100
};

/* Returns the font of a font dictionary, which has one PDEFont however often it is asked for. Raises
 * kBXErrBadParameter for a font without descriptor that is neither Type 3 nor one of the standard 14, and
 * kBXErrNoCMap when the CMap of a Type 0 font is not installed. */
TOVK_API PDEFont PDEFontCreateFromKelObj(const KelObj* dict);
/* Stores the font dictionary unless `dict` is NULL. The dictionary of a new font belongs to the library's
 * scratch document; the documents that use the font have copies. */
TOVK_API void PDEFontGetKelObj(PDEFont font, KelObj* dict);
/* Stores the attributes that the font dictionary and the font descriptor give. */
TOVK_API void PDEFontGetAttrs(PDEFont font, PDEFontAttrs* attrs, uint32_t size);
/* Returns whether the font is a Type 0 font. */
TOVK_API BXBool PDEFontIsMultiByte(PDEFont font);
/* Whether the descriptor of the font's own dictionary has a font program. */
TOVK_API BXBool PDEFontIsEmbedded(PDEFont font);
/* Stores the widths of the 256 codes of a simple font; those of a Type 3 font are in its own glyph space.
 * Raises kBXErrBadParameter for a Type 0 font, and when the dictionary has no usable widths. */
TOVK_API void PDEFontGetWidths(PDEFont font, int16_t widths[256]);
/* Returns the advance of `length` bytes of codes, as PDETextAdd takes them; in vertical writing it is
 * negative. */
TOVK_API int32_t PDEFontSumWidths(PDEFont font, const void* codes, int32_t length);
/* Returns the number of bytes of the first code in `codes`, which are as PDETextAdd takes them. */
TOVK_API int16_t PDEFontGetNumCodeBytes(PDEFont font, const void* codes, int32_t length);
/* Stores the glyph name of each code of a simple font and returns true; `names` gets BXAtomNull where the
 * encoding has no names. Returns false for a Type 0 font, and stores nothing. */
TOVK_API BXBool PDEFontGetOneByteEncoding(PDEFont font, BXAtom names[256]);
/* Translates `length` bytes of codes by the font's ToUnicode CMap, and stores up to `size` bytes of UTF-16BE
 * without a terminator. Codes that the CMap lacks add nothing. Always returns 0. Raises kBXErrBadParameter
 * when there is no readable CMap, or the last code is incomplete. */
TOVK_API uint32_t PDEFontTranslateGlyphIdsToUnicode(PDEFont font, const void* codes, uint32_t length,
                                                    void* unicode, uint32_t size);

/* ---- Fonts from a description ---- */

/* PDEFontCreateParams.paramFlags */
enum {
  kPDEFontParamsDescribeStandardFont = 0x001, /* write widths and descriptor for one of the standard 14 too */
  kPDEFontParamsOmitWidths = 0x008,
  kPDEFontParamsOpenType = 0x100 /* the compact program is an OpenType font */
};

/* What is not given is NULL, 0 or the null object. Streams are read from where they stand, and left open. */
typedef struct PDEFontCreateParams {
  /* Required. `fontBBox` may be in BXFixed, or in integers as PDEFontGetAttrs stores it. */
  const PDEFontAttrs* attrs;
  uint32_t flags; /* not read */
  int32_t firstChar;
  int32_t lastChar;
  const int16_t* widths;       /* lastChar - firstChar + 1 values */
  const char* const* encoding; /* 256 glyph names for Differences, NULL where a code keeps its name */
  BXAtom encodingName;         /* the base encoding or the CMap; BXAtomNull for none */
  BXStm fontStm;               /* the font program */
  /* The bytes of the program. A Type 1 program has three parts; `length2` is 0 for a compact one. */
  int32_t length1, length2, length3;
  BXBool hasDW; /* the fields from here to `w2` go into the CIDFont dictionary */
  int32_t dw;
  KelObj w;
  BXBool hasDW2;
  int32_t dw2[2];
  KelObj w2;
  int32_t toUnicodeLength; /* -1: to the end of the stream */
  BXStm toUnicodeStm;
  BXStm cidToGidMapStm;
  const uint8_t* panose; /* 12 bytes; this and the next two fields go into a CIDFont's descriptor */
  KelObj fd;
  BXStm cidSetStm;
  uint32_t paramFlags;
  uint32_t reserved;
  BXAtom fontFileType; /* Type1, MMType1 or TrueType, where `attrs` does not tell the program's format */
} PDEFontCreateParams;

/* Creates a font, with its dictionaries, from a description. One of the standard 14 needs only a name and a
 * type. Raises kBXErrBadParameter for a Type 0 font without `attrs->encoding`, and when `attrs->flags` is not
 * either symbolic (0x4) or nonsymbolic (0x20) although a descriptor is written. */
TOVK_API PDEFont PDEFontCreateWithParams(const PDEFontCreateParams* params);
/* Like PDEFontCreateWithParams for a simple font, with the fields of PDEFontCreateParams as arguments. With
 * `fontStm`, one of the standard 14 fonts gets a descriptor too. */
TOVK_API PDEFont PDEFontCreate(const PDEFontAttrs* attrs, uint32_t flags, int32_t firstChar, int32_t lastChar,
                               const int16_t* widths, const char* const* encoding, BXAtom encodingName,
                               BXStm fontStm, int32_t length1, int32_t length2, int32_t length3);

#endif
