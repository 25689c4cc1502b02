/* System fonts: the fonts that are installed on the machine, from which PDEFonts are made. They are PDE
 * objects of type kPDESysFont.
 *
 *     PDEFontAttrs wanted = {0};
 *     wanted.name = BXAtomFromString("DejaVuSans");
 *     PDSysFont found = PDFindSysFont(&wanted, sizeof wanted, 0);
 *
 * Each thread lists its fonts when it first asks for one; fonts that are installed later are not seen. The
 * "Find" functions and the enumeration return borrowed fonts, which stay valid until the font context is
 * replaced or the library stops. Widths and metrics are in thousandths of the font size. */
#ifndef TOVK_PDE_SYSTEM_FONTS_H
#define TOVK_PDE_SYSTEM_FONTS_H

#include "tovk/pd/font_description.h"
#include "tovk/pde/fonts.h"
#include "tovk/pde/system_encodings.h"

typedef struct PDSysFontRec* PDSysFont;

/* ---- Listing and finding ---- */

/* Returns false to end the enumeration. */
typedef BXBool (*PDSysFontEnumProc)(PDSysFont font, void* clientData);
/* Calls `callback` once for each installed font, in no particular order. The vertical forms of fonts are left
 * out. An error that the callback raises ends the enumeration and passes on. */
TOVK_API void PDEnumSysFonts(PDSysFontEnumProc callback, void* clientData);

/* What must match besides the name. Other bits are ignored. */
enum { kPDSysFontMatchFontType = 0x2, kPDSysFontMatchWritingMode = 0x4 };

/* Returns the font called `attrs->name`, or NULL. The name is a PostScript name, an alias of a standard font,
 * "Family,Bold", "Family,Italic" or "Family,BoldItalic" for fonts of these styles, and the full name for all
 * others. Spaces, a subset tag and the name of a CMap at its end are ignored, and "@" in front asks for the
 * vertical form. With the `flags` above `attrs->type` and `attrs->wMode` count too.
 * `attrsSize` is ignored. A multiple-master font is found by PDFindSysFontEx only. */
TOVK_API PDSysFont PDFindSysFont(const PDEFontAttrs* attrs, uint32_t attrsSize, uint32_t flags);
/* As PDFindSysFont. When both outputs are given it also finds multiple-master fonts, by their own name or
 * that of an instance ("Face_400_600_"), and then stores the coordinates (at most 4) and their number. */
TOVK_API PDSysFont PDFindSysFontEx(const PDEFontAttrs* attrs, uint32_t attrsSize, uint32_t flags,
                                   BXFixed* designVector, int32_t* designVectorLength);
/* Returns the system font that `font` was made from, or one made from its embedded program, which lives as
 * long as `font`; otherwise what PDFindSysFont finds for its name, subtype and writing mode. */
TOVK_API PDSysFont PDFindSysFontForPDEFont(PDEFont font, uint32_t flags);
/* Embeds the whole program of the font that PDFindSysFontForPDEFont finds, and gives `font` its descriptor,
 * Encoding and widths; a font that is embedded already stays as it is. Raises kBXErrBadParameter for a Type 0
 * or Type 3 font, kBXErrNoFontToEmbed when none is found, and what
 * PDEFontCreateFromSysFontAndEncoding raises. */
TOVK_API void PDEmbedSysFontForPDEFont(PDEFont font, uint32_t flags);

/* ---- Descriptions ---- */

/* Returns the PostScript name; for a TrueType font in one of the four usual styles "Family", "Family,Bold",
 * "Family,Italic" or "Family,BoldItalic". BXAtomNull for a font made from an embedded program. */
TOVK_API BXAtom PDSysFontGetName(PDSysFont font);

/* Bits of PDEFontAttrs.protection. */
enum { kPDEFontNoEmbedding = 0x1, kPDEFontNoEditableEmbedding = 0x2 };

/* Stores the attributes, with the box in BXFixed; nothing when `attrs` is NULL or `size` 0. `encoding` is the
 * default encoding or CMap, BXAtomNull for the built-in one. Raises kBXErrNoFontAttrs for a font whose
 * embedded program cannot be read. */
TOVK_API void PDSysFontGetAttrs(PDSysFont font, PDEFontAttrs* attrs, uint32_t size);

typedef struct PDSysFontInfo {
  BXAtom name;
  BXAtom type;     /* the Subtype that a PDEFont made from it has by default */
  BXAtom charSet;  /* Roman for a Latin text font, else BXAtomNull */
  BXAtom encoding; /* the default encoding or CMap; BXAtomNull for the built-in one */
  int16_t wMode;
} PDSysFontInfo;

/* Stores the short form of the attributes; nothing when `info` is NULL or `size` 0. */
TOVK_API void PDSysFontGetInfo(PDSysFont font, PDSysFontInfo* info, uint32_t size);
/* Stores WinAnsiEncoding for a nonsymbolic font and BXAtomNull for any other, unless `encodingName` is NULL.
 * Always returns 0. */
TOVK_API int32_t PDSysFontGetEncoding(PDSysFont font, BXAtom* encodingName);
/* Stores the character collection: that of a CID-keyed font, or the usual one for the script of another
 * Chinese, Japanese or Korean font; BXAtomNull, BXAtomNull and -1 when there is none. Raises
 * kBXErrBadParameter when any argument is NULL, and for a font whose embedded program cannot be read. */
TOVK_API void PDSysFontGetCIDSystemInfo(PDSysFont font, BXAtom* registry, BXAtom* ordering,
                                        int32_t* supplement);

/* Stores the widths of the 256 codes: of the host encoding for a text font, of the built-in encoding for a
 * symbolic one. Raises kBXErrNoFontWidths for a font with a character collection. */
TOVK_API void PDSysFontGetWidths(PDSysFont font, int16_t widths[256]);
/* Like PDSysFontGetWidths; `designVector` is ignored. */
TOVK_API void PDSysFontGetWidthsEx(PDSysFont font, int16_t widths[256], const BXFixed* designVector);
/* Stores the DW and W entries for all glyphs of a font whose default encoding is a CMap. W belongs to the
 * library's scratch document, and can be passed to PDEFontCreateWithParams. `*hasDW2` becomes false and `*w2`
 * the null object; `doc` and `dw2` are ignored, and outputs that are NULL are skipped. Raises
 * kBXErrBadParameter for a composite font or one without default encoding, else kBXErrNoFontWidths. */
TOVK_API void PDSysFontGetType0Widths(PDSysFont font, KelDoc doc, BXBool* hasDW, int32_t* dw, KelObj* w,
                                      BXBool* hasDW2, int32_t* dw2, KelObj* w2);

typedef struct PDSysFontPlatformData {
  uint32_t size; /* sizeof(PDSysFontPlatformData). For a font that is not in a file, all fields are 0 */
  LOGFONTA* description; /* points to `logFont` */
  uint32_t reserved[2];
  LOGFONTA logFont; /* the face name is in the host encoding */
} PDSysFontPlatformData;

/* Returns what a toolkit needs to find the same font, to be freed with PDSysFontReleasePlatformData. NULL
 * when memory runs out, and for a font whose embedded program cannot be read. */
TOVK_API PDSysFontPlatformData* PDSysFontAcquirePlatformData(PDSysFont font);
/* Frees the record. NULL is ignored. */
TOVK_API void PDSysFontReleasePlatformData(PDSysFontPlatformData* data);

/* ---- Fonts with encodings ---- */

/* Returns the create flags that a PDEFont of this font and encoding needs (0 for none), or -1 when the two
 * cannot be combined. */
TOVK_API int32_t PDSysFontGetCreateFlags(PDSysFont font, PDSysEncoding encoding);
/* Returns 0 when the font can be used with the encoding, and -1 when it cannot. Returns 1 when it can, but a
 * viewer finds the glyphs reliably only if the font is embedded. That holds for a multi-byte encoding with a
 * TrueType font, and for a CJK CMap with a CID-keyed font that has a character collection of its own. Returns
 * -1 for a Type 1 font with a CJK CMap too, since it lacks nearly all the characters, and for a TrueType font
 * with an encoding that has Differences, although a PDEFont can be made of them. */
TOVK_API int32_t PDSysFontVerifyEncoding(PDSysFont font, PDSysEncoding encoding);

/* ---- Objects of the font technology layer, for clients that reach it by name ---- */

/* Returns the font set from which the system fonts are listed, borrowed; NULL when there is none. */
TOVK_API void* PDSysFontGetFontContext(void);
/* Lists the fonts of another font set from now on, or none for NULL. Borrowed system fonts become invalid.
 * Returns true, and changes nothing, when it is called during an enumeration. */
TOVK_API BXBool PDSysFontSetFontContext(void* fontSet);
/* Returns the font technology layer's object for the font, borrowed; NULL for a font whose embedded program
 * cannot be read. */
TOVK_API void* PDSysFontGetGVFont(PDSysFont font);
/* Returns the listed system font that stands for `gvFont`, a font object of the font technology layer; the
 * result is borrowed, or NULL. Unless `name` is BXAtomNull, the font must be listed under that PostScript
 * name. */
TOVK_API PDSysFont PDSysFontFromGVFont(void* gvFont, BXAtom name);
/* Like PDSysFontFromGVFont, but the caller releases the result. If no listed font matches, a new one is made
 * and not listed; it is called `name`, or by its PostScript name. Raises kBXErrBadParameter for a NULL
 * `gvFont`. */
TOVK_API PDSysFont PDSysFontCreateFromGVFont(void* gvFont, BXAtom name);

#endif
