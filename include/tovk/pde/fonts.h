/* The fonts of page content. Widths and metrics are in thousandths of the font size. */
#ifndef TOVK_PDE_FONTS_H
#define TOVK_PDE_FONTS_H

#include "tovk/pde/objects.h"

/* PDEFontAttrs.fontKind. Only system fonts have the last three, which are OpenType fonts, and one that is
 * assembled from other fonts has 0 there. Most TrueType fonts of today are kPDEFontKindOpenTypeTrueType. */
enum {
  kPDEFontKindType1 = 1,
  kPDEFontKindTrueType,
  kPDEFontKindCIDType0,
  kPDEFontKindComposite,        /* assembled from other fonts */
  kPDEFontKindOpenType = 6,     /* with CFF outlines */
  kPDEFontKindOpenTypeCID,      /* with CID-keyed CFF outlines */
  kPDEFontKindOpenTypeTrueType, /* with TrueType outlines and layout features */
};

/* Atoms are BXAtomNull, and numbers 0, where the font says nothing. The numbers from `fontBBox` to `avgWidth`
 * are in thousandths of the font size. */
typedef struct PDEFontAttrs {
  BXAtom name;
  BXAtom type;          /* the Subtype */
  BXAtom charSet;       /* Roman for a nonsymbolic font; always 0 from PDSysFontGetAttrs */
  BXAtom encoding;      /* the name of the encoding or CMap */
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
  int16_t italicAngle; /* in degrees, negative for a font that leans to the right */
  BXAtom cidFontType;  /* the Subtype of the CIDFont in a Type 0 font */
  int16_t wMode;       /* 1 for vertical writing, else 0 */
  BXAtom psName;       /* the PostScript name of a system font; BXAtomNull for other fonts */
  BXAtom platformName; /* a system font's full name in its own code page, if it is not ASCII */
  BXAtom lang;         /* the Lang of a CIDFont's descriptor */
  BXAtom registry;     /* this and the next two fields are the character collection of a CIDFont */
  BXAtom ordering;
  int32_t supplement;   /* -1 for a system font without a character collection */
  int32_t cantEmbed;    /* not 0 for a system font that must not be embedded */
  BXAtom deltaEncoding; /* always BXAtomNull */
  uint32_t protection;  /* for a system font, kPDEFontNoEmbedding and kPDEFontNoEditableEmbedding */
  int32_t fontKind;     /* one of kPDEFontKind..., or 0 for any other font */
} PDEFontAttrs;

/* How a font is made from a system font (see tovk/pde/new_fonts.h). The library adds the flags that
 * the font needs for its encoding. */
enum {
  kPDEFontCreateEmbed = 0x001,
  /* Embed only the glyphs that a document uses. Implies kPDEFontCreateEmbed. */
  kPDEFontCreateSubset = 0x002,
  /* Raise kBXErrBadParameter if another flag asks for embedding. The font is embedded all the same if its
   * encoding needs that (see PDSysFontGetCreateFlags). */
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
/* Stores the widths of the 256 codes of a simple font, in thousandths of the font size; those of a Type 3
 * font are in its own glyph space. Raises kBXErrBadParameter for a Type 0 font, and when the dictionary has
 * no usable widths. */
TOVK_API void PDEFontGetWidths(PDEFont font, int16_t widths[256]);
/* Returns the advance of `length` bytes of codes, which are as PDETextAdd takes them, in thousandths of the
 * font size. In vertical writing it is negative. */
TOVK_API int32_t PDEFontSumWidths(PDEFont font, const void* codes, int32_t length);
/* Returns the number of bytes of the first code in `codes`, which are as PDETextAdd takes them. */
TOVK_API int16_t PDEFontGetNumCodeBytes(PDEFont font, const void* codes, int32_t length);
/* Stores the glyph name of each code of a simple font and returns true; `names` gets ".notdef" for a code
 * without a glyph, and BXAtomNull when the encoding has no names. Returns false for a Type 0 font, and stores
 * nothing. */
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
  kPDEFontParamsOmitWidths = 0x008,           /* write no Widths array, even if `widths` is given */
  kPDEFontParamsOpenType = 0x100 /* a program with CFF outlines is an OpenType font, not bare CFF data */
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
  /* The lengths in bytes of the three parts of a Type 1 program. For a TrueType, OpenType or CFF program,
   * `length1` is the whole length and the others are 0. */
  int32_t length1, length2, length3;
  /* The entries DW, W, DW2 and W2 of a CIDFont. `dw` and `dw2` are ignored unless `hasDW` and `hasDW2` are
   * set. */
  BXBool hasDW;
  int32_t dw;
  KelObj w;
  BXBool hasDW2;
  int32_t dw2[2];
  KelObj w2;
  int32_t toUnicodeLength; /* the bytes to read from `toUnicodeStm`, or -1 to read it to its end */
  BXStm toUnicodeStm;      /* the ToUnicode CMap */
  BXStm cidToGidMapStm;    /* the CIDToGIDMap of a CIDFont */
  const uint8_t* panose;   /* 12 bytes; this and the next two fields go into a CIDFont's descriptor */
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
