/* The words of a page, with their text, places and styles.
 *
 *     PDWordFinder finder = PDDocCreateWordFinderEx(doc, 0, true, NULL);
 *     PDWordFinderEnumVisibleWords(finder, page, NULL, takeWord, data);
 *     PDWordFinderDestroy(finder);
 *
 * Words belong to their finder. They are valid until their list is released and the finder is asked for
 * another page, or for an edited one, or until its document closes. Their text is UTF-16 with the high byte
 * first, or in a host encoding; lengths and indexes count bytes. A "character offset" counts the bytes of the
 * strings that the page shows. Places are in default user space.
 *
 * A NULL word, style or buffer raises kBXErrBadParameter. examples/text.c is a whole program. */
#ifndef TOVK_PDWORD_H
#define TOVK_PDWORD_H

#include "tovk/pd/color_value.h"
#include "tovk/pd/fonts.h"
#include "tovk/pdoc/types.h"

typedef struct PDWordFinderRec* PDWordFinder;
typedef struct PDWordRec* PDWord;
typedef struct PDStyleRec* PDStyle;

/* ---- Finders ---- */

/* Creation flags. The table sorted by place goes from block to block, and the cells of a printed table may be
 * blocks of their own: to find rows, compare the words' quads. In a tagged document, the blocks stay in the
 * order of the content. */
enum {
  kPDWordFinderXYTable = 0x4,        /* word lists come with a table sorted by place */
  kPDWordFinderOrderTable = 0x8,     /* word lists come with a table in reading order */
  kPDWordFinderShownOffsets = 0x1000 /* versions 1 and 2 count character offsets as the later ones do */
};

typedef struct PDWordFinderOptionsRec {
  uint32_t size;                     /* sizeof(PDWordFinderOptionsRec); a larger record is ignored */
  BXBool noStructureOrder;           /* ignore the tags of a tagged document */
  BXBool noXYSortTable;              /* make no table sorted by place */
  BXBool spacesAsText;               /* spaces stay in the words */
  BXBool noBuiltinLigatureExpansion; /* U+FB01, U+0153 (oe) and their like stay one character */
  BXBool noFirstLastCharRange;       /* do not guess ASCII for embedded fonts that name no glyphs */
  BXBool standardBaseEncoding;       /* fonts without a base encoding have StandardEncoding */
  BXBool noGapBreak;                 /* a gap between two glyphs ends no word */
  BXBool noLineTest;                 /* all text counts as one line */
  BXBool contentsOnly;               /* leave out the appearances of annotations */
  BXBool noHyphenJoin;               /* a hyphen at the end of a line joins no words */
  BXBool nbspAsText;                 /* a no-break space ends no word */
  BXBool noCharOffsetInfo;           /* words keep no offsets and places of single characters */
  BXBool noStyleInfo;                /* words keep no fonts, sizes and colors */
  BXBool spare;
  /* Both tables are UTF-16 in the machine's byte order, and are copied. In this table, each entry is a
   * character, the characters that replace it, and a 0. */
  const uint16_t* decompositionTable;
  uint32_t decompositionTableBytes;
  /* Each entry is a first character, a last character, and the kPDCharType bits of that range. */
  const uint16_t* charTypeTable;
  uint32_t charTypeTableBytes;
} PDWordFinderOptionsRec;

/* Returns a finder for Unicode or for host text, which the caller destroys. Version 3 finds words by their
 * places, 4 also by the tags of a tagged document, and 1 and 2 by older rules; 0 chooses 3 or 4. Any other
 * version, or a malformed table, raises kBXErrBadParameter. `options` may be NULL, and so may `doc` for a
 * finder that is only given strings. */
TOVK_API PDWordFinder PDDocCreateWordFinderEx(PDDoc doc, int16_t version, BXBool unicode,
                                              const PDWordFinderOptionsRec* options);
/* Like PDDocCreateWordFinderEx for Unicode, with creation flags instead of options. `clientData` is not
 * used. */
TOVK_API PDWordFinder PDDocCreateWordFinderUCS(PDDoc doc, int16_t version, uint16_t flags, void* clientData);
/* Like PDDocCreateWordFinderUCS, but the words are one-byte text. `charTypes` has the kPDCharType bits of 256
 * codes, `encoding` the glyph names of the 256 codes to deliver, and `ligatures` the glyph names to spell
 * out, ended by NULL. Each may be NULL for the default; otherwise it must outlive the finder. */
TOVK_API PDWordFinder PDDocCreateWordFinder(PDDoc doc, const uint16_t* charTypes, const char* const* encoding,
                                            const char* const* ligatures, int16_t version, uint16_t flags,
                                            void* clientData);
/* Destroys the finder. Does nothing for NULL, for a finder with a word list that is not released, and for a
 * finder that a document owns (see PDDocGetWordFinder). */
TOVK_API void PDWordFinderDestroy(PDWordFinder finder);
/* Returns the document's own finder for Unicode, which lives until the document closes. NULL for a NULL
 * document, and while that finder has another version and a list that is not released. */
TOVK_API PDWordFinder PDDocGetWordFinder(PDDoc doc, int16_t version);
/* Like PDDocGetWordFinder, for a finder of text in the host encoding. */
TOVK_API PDWordFinder PDDocGetWordFinderHost(PDDoc doc, int16_t version);
/* Returns the version that the finder uses; for NULL the latest. */
TOVK_API uint16_t PDWordFinderGetLatestAlgVersion(PDWordFinder finder);

/* ---- Word lists ---- */

/* Finds the words of a page, including those in hidden layers and in annotations that are not drawn because
 * of their flag NoView, but none that lie wholly outside its crop box. Release them with
 * PDWordFinderReleaseWordList. Stores the first word (unless there is none), the tables that the creation
 * flags ask for, and the count; the last three pointers may be NULL. A NULL finder or `first`, a negative
 * page and a finder without a document give a count of 0 and nothing to release, or raise kBXErrBadParameter
 * when `count` is NULL. A page past the end raises kBXErrBadParameter, and a page with far too much text
 * kBXErrTooComplex. */
TOVK_API void PDWordFinderAcquireWordList(PDWordFinder finder, int32_t page, PDWord* first, PDWord** xyTable,
                                          PDWord** orderTable, int32_t* count);
/* Like PDWordFinderAcquireWordList, with only the words that `context` shows. NULL stands for the document's
 * context. */
TOVK_API void PDWordFinderAcquireVisibleWordList(PDWordFinder finder, int32_t page, PDOCContext context,
                                                 PDWord* first, PDWord** xyTable, PDWord** orderTable,
                                                 int32_t* count);
/* Releases the list that was acquired last. Raises kBXErrNotLocked when no list is acquired. Ignores NULL. */
TOVK_API void PDWordFinderReleaseWordList(PDWordFinder finder);
/* Returns a word of the list that was acquired last, in reading order; NULL out of range. */
TOVK_API PDWord PDWordFinderGetNthWord(PDWordFinder finder, int32_t index);

/* Returns false to stop. */
typedef BXBool (*PDWordProc)(PDWordFinder finder, PDWord word, int32_t page, void* clientData);
/* Calls `procedure` for each word of a page, or of kPDAllPages, in reading order. Returns false when it was
 * stopped, or when the finder, its document or the procedure is NULL. */
TOVK_API BXBool PDWordFinderEnumWords(PDWordFinder finder, int32_t page, PDWordProc procedure,
                                      void* clientData);
/* Like PDWordFinderEnumWords for the words that `context` shows, but a NULL finder, document or procedure
 * raises kBXErrBadParameter. */
TOVK_API BXBool PDWordFinderEnumVisibleWords(PDWordFinder finder, int32_t page, PDOCContext context,
                                             PDWordProc procedure, void* clientData);
/* Splits UTF-16 text in the machine's byte order into words, and calls `procedure` for each with page -1.
 * Character offsets count the bytes of the text from `firstOffset` on. Does nothing, and returns false, while
 * a word list is acquired. Raises kBXErrBadParameter for finders of versions 1 and 2. */
TOVK_API BXBool PDWordFinderEnumWordsStr(PDWordFinder finder, const uint16_t* text, uint32_t byteCount,
                                         uint32_t firstOffset, PDWordProc procedure, void* clientData);

/* ---- The text of a word ---- */

/* What kind of character a byte belongs to. */
enum {
  kPDCharTypeLetter = 0x2,
  kPDCharTypeUpperCase = 0x4,
  kPDCharTypeDigit = 0x8,
  kPDCharTypePunctuation = 0x10,
  kPDCharTypeHyphen = 0x20,
  kPDCharTypeIgnorable = 0x40, /* a soft hyphen, the hyphen of a word cut by a line end, or a tatweel */
  kPDCharTypeLigature = 0x80,
  kPDCharTypeSpace = 0x100,
  kPDCharTypeComma = 0x200,
  kPDCharTypeFullStop = 0x400,
  kPDCharTypeDiacritic = 0x800,
  kPDCharTypeUnmapped = 0x1000, /* in no other class (such as an ideograph), or a glyph without text */
  kPDCharTypePhraseEnd = 0x2000,
  kPDCharTypeAttached = 0x4000, /* punctuation that the filters leave on words */
  kPDCharTypeSeparator = 0x8000
};

/* How the code of a glyph became text. */
enum {
  kPDCharMapped = 0,
  /* Only with the `encoding` of PDDocCreateWordFinder: text without a font, such as an ActualText that stands
   * for a picture, is stored as its Unicode value, or as a space where that does not fit into a byte. */
  kPDCharRawCode = 1,
  /* The output encoding lacks the character, and has a space in its place. In host text the character most
   * like it, or a full stop, counts as mapped. */
  kPDCharReplaced = 2,
  /* The font gives no text for the code. In Unicode text a one-byte code stands for itself, and others become
   * U+100000 + code; in one-byte text the low byte of the code is kept. */
  kPDCharWithoutText = 5
};

/* Returns the length in bytes, at most 255. A longer word comes in pieces with no space between them. */
TOVK_API uint8_t PDWordGetLength(PDWord word);
/* Copies up to `size` bytes of the word's text, followed by two zero bytes as far as there is room. Returns
 * the number of bytes stored, counting only the first zero. */
TOVK_API int16_t PDWordGetString(PDWord word, char* buffer, int16_t size);
/* Sets `text` to the characters that have none of the kPDCharType bits in `leftOut`; 0xFFFFFFFF leaves out
 * the ignorable ones. */
TOVK_API void PDWordGetBXText(PDWord word, uint32_t leftOut, BXText text);
/* Copies the kPDCharType bits of up to `size` bytes. */
TOVK_API void PDWordGetCharacterTypes(PDWord word, uint16_t* types, uint16_t size);
/* Stores, for each of the first `size` bytes of the word, how the glyph's code became text: kPDCharMapped,
 * kPDCharRawCode, kPDCharReplaced or kPDCharWithoutText. */
TOVK_API void PDWordGetCharEncFlags(PDWord word, uint32_t* flags, uint32_t size);

/* ---- Attributes ---- */

enum { /* group 0 */
       kPDWordHasNonAlphanumeric = 0x1,
       kPDWordHasLetter = 0x2,
       kPDWordHasUpperCase = 0x4,
       kPDWordHasDigit = 0x8,
       kPDWordHasPunctuation = 0x10,
       kPDWordHasHyphen = 0x20,
       kPDWordHasIgnorable = 0x40,
       kPDWordStartsWithPunctuation = 0x100,
       kPDWordEndsWithPunctuation = 0x200,
       kPDWordHasUnmapped = 0x400, /* a character is kPDCharTypeUnmapped */
       kPDWordBeforeSpace = 0x800,
       kPDWordRotated = 0x1000,  /* see PDWordIsRotated */
       kPDWordVertical = 0x2000, /* the word runs up or down the page */
       /* Only with versions 1 and 2: within one string, the word ends at punctuation or at a gap. */
       kPDWordCutInString = 0x4000,
       /* A line break follows. Not set where a paragraph of a tagged document merely wraps. */
       kPDWordBeforeLineBreak = 0x8000
};
enum { /* group 1 */
       /* Never set in the words of a finder. */
       kPDWordAfterForcedBreak = 0x1,
       /* PDWordGetCharEncFlags gives another value than kPDCharMapped for one of the bytes. */
       kPDWordHasEncodingProblem = 0x2,
       kPDWordReversed = 0x4,       /* the word runs to the left, or down */
       kPDWordUnicode = 0x8,        /* the text is UTF-16 */
       kPDWordHasOffsetInfo = 0x10, /* the finder was made without noCharOffsetInfo */
       /* The next word may belong to this one, which was ended only by something like a change of font or its
        * greatest length, or with versions 1 and 2 by punctuation. */
       kPDWordTouchesNext = 0x100,
       kPDWordTurnedToBlock = 0x200, /* a single character that was given the direction of its neighbors */
       /* A line break follows, and the last character is an ideograph or kana. */
       kPDWordLineEndsInIdeograph = 0x400,
       /* The character offsets do not grow evenly, so PDWordGetCharOffsetEx must be asked for each byte.
        * Otherwise each character of the word has one or two bytes, and its code on the page one or two, as
        * the next two attributes tell. */
       kPDWordIrregularOffsets = 0x800,
       kPDWordTwoOffsetsPerChar = 0x1000, /* codes of two bytes */
       kPDWordTwoBytesPerChar = 0x2000,   /* characters of two bytes */
       /* The word is an artifact of a tagged page, or comes from replacement text (ActualText). */
       kPDWordArtifactOrReplaced = 0x4000,
       kPDWordLastOnLine = 0x8000
};
enum { /* group 2 */
       kPDWordBeforeSpaceOrGap = 0x2000,
       kPDWordVerticalWriting = 0x4000, /* the font's writing mode is vertical */
       kPDWordRightToLeft = 0x8000      /* read backwards along its line, as Hebrew and Arabic are */
};

/* Returns the attributes of group 0. */
TOVK_API uint16_t PDWordGetAttr(PDWord word);
/* Returns the attributes of group 0, 1 or 2; 0 for any other group. */
TOVK_API uint16_t PDWordGetAttrEx(PDWord word, uint32_t group);

/* ---- Character offsets ---- */

/* Returns the character offset of the word's first byte, or 0xFFFF when the offset is larger than that. */
TOVK_API uint16_t PDWordGetCharOffset(PDWord word);
/* Returns the character offset of a byte of the word. `byteCount` gets how many bytes of the word, from that
 * one on, came from one code of the page. `offsetCount` gets the length of that code in bytes, or 0 if `byte`
 * is not the first that came from it. Both pointers may be NULL. */
TOVK_API uint32_t PDWordGetCharOffsetEx(PDWord word, uint32_t byte, uint32_t* byteCount,
                                        uint32_t* offsetCount);
/* Always returns 0. */
TOVK_API int8_t PDWordGetCharDelta(PDWord word);
/* Returns the number of characters that can be highlighted one by one. A ligature is one of them; with
 * noCharOffsetInfo the whole word is. */
TOVK_API uint32_t PDWordGetNumHiliteChar(PDWord word);
/* Returns the index of the first byte of a character that PDWordGetNumHiliteChar counts; 0 for a character
 * out of range. */
TOVK_API uint32_t PDWordGetByteIdxFromHiliteChar(PDWord word, uint32_t character);

/* ---- Places ----
 * The points of a quad are top left, top right, bottom left and bottom right, seen in writing direction. Text
 * that stands for a picture (ActualText) has no place: its quads are all zeros, and selections have none for
 * it. */

/* Returns nonzero when the word, or a part of it, is parallel to no edge of the page, and when the word
 * changes its direction. */
TOVK_API BXBool PDWordIsRotated(PDWord word);
/* Returns the number of quads that cover the word. There are several when it changes direction, or goes on in
 * the next line. */
TOVK_API int16_t PDWordGetNumQuads(PDWord word);
/* Stores the word's quad at `index`. Returns false for an index past the last quad. */
TOVK_API BXBool PDWordGetNthQuad(PDWord word, uint16_t index, BXFixedQuad* quad);
/* Stores the quad of the character that a byte belongs to, unless `quad` is NULL. Returns whether it is the
 * character's first byte. */
TOVK_API BXBool PDWordGetCharQuad(PDWord word, uint32_t byte, BXFixedQuad* quad);

/* ---- Layers ---- */

/* Returns whether the word is visible in `context`. `page` is the number of the word's page. A NULL context
 * stands for the document's. */
TOVK_API BXBool PDWordIsCurrentlyVisible(PDWord word, int32_t page, PDOCContext context);
/* Switches optional content groups in `context` so that the word becomes visible. Returns false when no
 * states of the groups would show it. */
TOVK_API BXBool PDWordMakeVisible(PDWord word, int32_t page, PDOCContext context);

/* ---- Styles ---- */

/* Divides the word into stretches of one style, and stores the index of the first byte of up to `size` of
 * them, beginning with 0. Returns how many were stored. */
TOVK_API int16_t PDWordGetStyleTransition(PDWord word, uint16_t* firstBytes, uint16_t size);
/* Returns the style of a byte, valid until the next call for this finder; NULL past the end. Raises
 * kBXErrBadParameter for a negative index. */
TOVK_API PDStyle PDWordGetNthCharStyle(PDWordFinder finder, PDWord word, int32_t byte);
/* Returns the font, which belongs to the document; NULL with noStyleInfo and for a client's string. */
TOVK_API PDFont PDStyleGetFont(PDStyle style);
/* Returns the font size as it appears on the page; 0 where there is no font. */
TOVK_API BXFixed PDStyleGetFontSize(PDStyle style);
/* Stores the color. Text in a Separation, DeviceN, Indexed, Lab or Pattern color reads as black. With
 * noStyleInfo `color` stays as it is. */
TOVK_API void PDStyleGetColor(PDStyle style, PDColorValue color);

/* ---- Filters, for searching ---- */

/* Copies the word without punctuation at its ends and without ignorable characters, terminated as by
 * PDWordGetString, and stores the length. Returns whether anything was left out. `size` is at least 1. */
TOVK_API BXBool PDWordFilterWord(PDWord word, char* buffer, int16_t size, uint16_t* length);
/* Copies host text without the punctuation at the ends of its words; `out` is as large as `in`. Returns
 * whether the length changed. `charTypes` has the kPDCharType bits of 256 codes, or is NULL. */
TOVK_API BXBool PDWordFilterString(const uint16_t* charTypes, char* out, const char* in);
/* Copies text in the host encoding, and inserts a space between words that only punctuation separates. The
 * result is cut to `size` bytes and terminated. Returns the number of spaces inserted. */
TOVK_API uint16_t PDWordSplitString(const uint16_t* charTypes, char* out, const char* in, uint16_t size);

#endif
