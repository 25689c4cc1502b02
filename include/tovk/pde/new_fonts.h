/* Fonts for new text, made from the fonts of the machine and embedded in the documents that use them.
 *
 *     PDEFont font = PDEFontCreateFromSysFont(found, kPDEFontCreateSubset | kPDEFontCreateToUnicode);
 *     PDETextAdd(text, kPDETextRun, 0, "Hello", 5, font, ...);
 *     PDPageSetPDEContentCanRaise(page, NULL);
 *     PDEFontSubsetNow(font, PDDocGetKelDoc(doc));
 *
 * Writing text gives its document a copy of the font dictionary, and notes which codes it uses. The widths,
 * the ToUnicode CMap and the font program depend on those codes, so they are pending until the client asks
 * for them: for each document, after its last text is written and before it is saved or its pages are
 * inserted into another document. That includes a document that only gets a copy of such text
 * (PDEElementCopy). The functions that do so return at once when their work is not pending, and may be called
 * again after more text.
 *
 * A save does not do that work: without PDEFontSubsetNow the font program is missing from the saved file, and
 * a warning handler gets kBXWarningFont with the number kPDEFontNotEmbeddedWarning and the font's object
 * number. As long as the client holds the font, it can still call PDEFontSubsetNow and save again. That no
 * longer works after PDEPurgeCache, which forgets the document's copy of the font; later text gets a new
 * copy.
 *
 * Text beyond WinAnsiEncoding is given in a code page (PDSysEncodingCreateFromCodePage), in a CMap for a
 * Chinese, Japanese or Korean font, or as glyph IDs (tovk/pde/glyph_runs.h). UTF-8 is not accepted.
 *
 * Codes are drawn from left to right as they come, neither reordered nor joined: Hebrew must be given
 * backwards. Arabic must be shaped first, and then written with tovk/pde/glyph_runs.h. So should Vietnamese:
 * its code page has the second accent of a letter apart, and most fonts draw it over the first.
 */
#ifndef TOVK_PDE_NEW_FONTS_H
#define TOVK_PDE_NEW_FONTS_H

#include "tovk/pde/system_fonts.h"

/* ---- Creating ---- */

/* Creates a font whose text is given in `encoding`. `name` is its BaseFont, or BXAtomNull for the name of the
 * system font; `flags` are kPDEFontCreate... A multi-byte encoding gives a Type 0 font. Where viewers could
 * not find the glyphs by the encoding, kPDEFontCreateTwoByteCodes and kPDEFontCreateToUnicode are added. A
 * simple font gets at once what does not depend on the codes in use.
 *
 * Raises kBXErrBadParameter for contradictory flags, an empty name, and an encoding that the font does not
 * support; kBXErrFontNotEmbeddable when a font that forbids it is embedded at once. */
TOVK_API PDEFont PDEFontCreateFromSysFontAndEncoding(PDSysFont sysFont, PDSysEncoding encoding, BXAtom name,
                                                     uint32_t flags);
/* Like PDEFontCreateFromSysFontAndEncoding with the font's default encoding: WinAnsiEncoding for Latin text,
 * the CMap in its attributes for Chinese, Japanese and Korean, else its built-in one. With
 * kPDEFontCreateGlyphIDs the encoding is Identity. A Type 0 font gets the widths of all its glyphs unless
 * kPDEFontCreateDeferWidths is given. */
TOVK_API PDEFont PDEFontCreateFromSysFont(PDSysFont sysFont, uint32_t flags);
/* Like PDEFontCreateFromSysFont, with `name` as the BaseFont. `designVector` is NULL, or has a value for each
 * axis of a multiple-master font. */
TOVK_API PDEFont PDEFontCreateFromSysFontEx(PDSysFont sysFont, uint32_t flags, BXAtom name,
                                            const BXFixed* designVector);
/* Like PDEFontCreateFromSysFontEx for a font object of the font technology layer (see PDSysFontGetGVFont).
 * NULL raises kBXErrBadParameter. */
TOVK_API PDEFont PDEFontCreateFromGVFont(void* gvFont, uint32_t flags, BXAtom name,
                                         const BXFixed* designVector);

typedef struct PDEFontSysFontParams {
  uint32_t size;  /* sizeof(PDEFontSysFontParams) */
  uint32_t flags; /* kPDEFontCreate flags */
  BXAtom name;    /* the BaseFont, or BXAtomNull (not 0) for the name of the system font */
  uint32_t reserved;
  int32_t codePage; /* as for PDSysEncodingCreateFromCodePage, or 0 to use `cmapName` */
  BXAtom cmapName;  /* a predefined CMap, or 0 or BXAtomNull for the built-in encoding */
} PDEFontSysFontParams;

/* As PDEFontCreateFromSysFontAndEncoding, with the encoding of the code page, or else of the CMap, or else
 * the built-in one. */
TOVK_API PDEFont PDEFontCreateFromSysFontWithParams(PDSysFont sysFont, const PDEFontSysFontParams* params);

/* ---- Pending work ---- */

enum { kPDEFontNeedsWidths = 0x10000, kPDEFontNeedsToUnicode = 0x20000, kPDEFontNeedsEmbedding = 0x40000 };

/* The number of a warning of type kBXWarningFont: the saved document has text in a font that must be
 * embedded, but for which PDEFontSubsetNow or its like was not called. */
enum { kPDEFontNotEmbeddedWarning = 4 };

/* Returns the kPDEFontNeeds flags: the work to be done in each document that uses the font. A flag stays set
 * after the work is done for one document. */
TOVK_API uint32_t PDEFontGetCreateNeedFlags(PDEFont font);

/* Embeds the program in `doc`: a subset under a tagged name if the font was created so. Then writes the
 * pending widths and ToUnicode CMap. Also embeds a font of a document after PDEFontSetSysFont. A NULL `doc`
 * stands for the font's own document.
 *
 * Does nothing for a font that is not to be embedded. What is pending for it needs PDEFontCreateWidthsNow and
 * PDEFontCreateToUnicodeNow: without widths, Latin letters stand as far apart as ideographs.
 *
 * Raises kBXErrFontNotEmbeddable when the font's license forbids it. Raises kBXErrBadParameter when `doc` has
 * no text in the font and PDEFontAddGlyphs was not called, and for a document's font that is not embedded and
 * got no system font by PDEFontSetSysFont. After an error the work stays pending. */
TOVK_API void PDEFontEmbedNow(PDEFont font, KelDoc doc);
/* Another name for PDEFontEmbedNow. */
TOVK_API void PDEFontSubsetNow(PDEFont font, KelDoc doc);
/* Like PDEFontEmbedNow, but embeds the whole program, and so do later calls. A subset is still made if the
 * font works with its encoding only as a subset (see PDSysFontGetCreateFlags). */
TOVK_API void PDEFontEmbedNowDontSubset(PDEFont font, KelDoc doc);
/* Writes the pending widths into the copy of the font dictionary in `doc`, if there is one. A NULL `doc`
 * stands for the font's own document. Raises kBXErrNoFontWidths when the widths of a Type 0 font cannot be
 * written. */
TOVK_API void PDEFontCreateWidthsNow(PDEFont font, KelDoc doc);
/* Another name for PDEFontCreateWidthsNow. */
TOVK_API void PDEFontGetWidthsNow(PDEFont font, KelDoc doc);
/* Writes the pending ToUnicode CMap into the copy of the font dictionary in `doc`; a NULL `doc` stands for
 * the font's own document. Does nothing while embedding is pending, since embedding writes the CMap. Raises
 * kBXErrBadParameter when `doc` has no text in the font. */
TOVK_API void PDEFontCreateToUnicodeNow(PDEFont font, KelDoc doc);

/* ---- The system font and the encoding of a font ---- */

/* Returns the system font, borrowed. An embedded font gets one that is made from its program; other fonts of
 * documents have none, and the result is NULL. */
TOVK_API PDSysFont PDEFontGetSysFont(PDEFont font);
/* Chooses the system font whose program PDEFontEmbedNow embeds in `font`, a font that a document already has.
 * For a Type 0 font, first give PDEFontAddGlyphs the codes that the document uses. A font without descriptor
 * gets one. Raises kBXErrBadParameter for a font that was not made from a dictionary, is of Type 3, or has a
 * system font already. Chinese, Japanese and Korean text needs a system font with the same character
 * collection, or a TrueType font if its encoding is not Identity; any other raises kBXErrBadParameter too.
 * Other Type 0 fonts mostly have glyph IDs for codes, which only the same font shows right. */
TOVK_API void PDEFontSetSysFont(PDEFont font, PDSysFont sysFont);
/* Returns the encoding, borrowed. */
TOVK_API PDSysEncoding PDEFontGetSysEncoding(PDEFont font);
/* Replaces the encoding, also in the documents that have a copy of the font. Text that exists keeps its
 * codes. Raises kBXErrBadParameter for a change between one-byte and multi-byte, and for an encoding that
 * cannot be written into this font's dictionary. */
TOVK_API void PDEFontSetSysEncoding(PDEFont font, PDSysEncoding encoding);

/* Returns the encoding as an object of the font technology layer, or NULL when it cannot be one. Give it back
 * with PDEFontReleaseGVEncoding. */
TOVK_API void* PDEFontAcquireGVEncoding(PDEFont font);
/* Releases the result of PDEFontAcquireGVEncoding. NULL is ignored. */
TOVK_API void PDEFontReleaseGVEncoding(PDEFont font, void* gvEncoding);
/* Exists for old clients, and always raises kBXErrBadParameter. */
TOVK_API void* PDEFontGetGVEncodingObj(PDEFont font);

#endif
