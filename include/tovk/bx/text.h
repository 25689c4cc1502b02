/* Text.
 *
 * A BXText holds UTF-16 and, beside it or in its place, bytes in one host encoding; each form is made from
 * the other when it is asked for. Pointers returned by functions without "Copy" belong to the text and stay
 * valid until it changes; copies are freed with BXfree, and texts with BXTextDestroy. A NULL text raises
 * kBXErrBadParameter unless a comment says otherwise.
 *
 * A host encoding is a character-set number; 255 is PDFDocEncoding. Each has a code page, which
 * PDSysEncodingCreateFromCodePage takes for new text in these characters:
 *
 *       0 Western          1252   161 Greek      1253   204 Cyrillic 1251   128 Japanese             932
 *     238 Central European 1250   162 Turkish    1254   177 Hebrew   1255   129 Korean               949
 *     186 Baltic           1257   163 Vietnamese 1258   178 Arabic   1256   134 simplified Chinese   936
 *                                                       222 Thai      874   136 traditional Chinese  950
 *
 * A script is one of the numbers that BXScriptToHostEncoding knows. */
#ifndef TOVK_BX_TEXT_H
#define TOVK_BX_TEXT_H

#include "tovk/bx/types.h"

/* The forms in which Unicode text comes and goes. */
enum {
  kBXTextUTF16BE = 0,
  kBXTextUTF16 = 1, /* in the machine's byte order */
  kBXTextUTF8 = 2,
  kBXTextUTF32BE = 3,
  kBXTextUTF32 = 4
};

/* The host encoding of a script. */
TOVK_API uint32_t BXScriptToHostEncoding(int32_t script);
/* The script of a host encoding; -1 when it belongs to none. */
TOVK_API int32_t BXScriptFromHostEncoding(uint32_t encoding);
/* 1 when the byte begins a two-byte character, else 0. */
TOVK_API int32_t BXHostMBLen(uint32_t encoding, uint8_t byte);
/* Whether the bytes are well-formed UTF-8, in which only the last byte may be zero. */
TOVK_API BXBool BXIsValidUTF8(const char* bytes, int32_t length);

/* Returns an empty text. */
TOVK_API BXText BXTextNew(void);
/* NULL is ignored. */
TOVK_API void BXTextDestroy(BXText text);
/* Returns a new copy. */
TOVK_API BXText BXTextDup(BXText text);
/* Overwrites `destination`. */
TOVK_API void BXTextCopy(BXText destination, BXText source);

/* Returns a new text from characters in a kBXTextUTF form that end at a zero. Invalid sequences are
 * dropped. */
TOVK_API BXText BXTextFromUnicode(const void* characters, int16_t format);
/* Like BXTextFromUnicode, for `length` bytes. */
TOVK_API BXText BXTextFromSizedUnicode(const void* characters, int16_t format, int32_t length);
/* Returns a new text from a C string in a host encoding. */
TOVK_API BXText BXTextFromEncoded(const char* bytes, uint32_t encoding);
/* Like BXTextFromEncoded, for `length` bytes. */
TOVK_API BXText BXTextFromSizedEncoded(const char* bytes, int32_t length, uint32_t encoding);
/* Returns a new text from a C string in the encoding of a script. */
TOVK_API BXText BXTextFromScriptText(const char* bytes, int32_t script);
/* Like BXTextFromScriptText, for `length` bytes. */
TOVK_API BXText BXTextFromSizedScriptText(const char* bytes, int32_t length, int32_t script);
/* Returns a new text from a terminated PDF text string: PDFDocEncoding, or UTF-16 behind a byte order
 * mark. */
TOVK_API BXText BXTextFromPDText(const char* bytes);
/* Like BXTextFromPDText, for `length` bytes, such as KelStringValue returns. */
TOVK_API BXText BXTextFromSizedPDText(const char* bytes, int32_t length);
/* Returns a new text that holds the number in decimal. */
TOVK_API BXText BXTextFromInt32(int32_t value);
/* Returns a new text that holds the unsigned number in decimal. */
TOVK_API BXText BXTextFromUns32(uint32_t value);

/* As BXTextFromUnicode, into an existing text, whose language and country are cleared. */
TOVK_API void BXTextSetUnicode(BXText text, const void* characters, int16_t format);
/* As BXTextSetUnicode, for `length` bytes. */
TOVK_API void BXTextSetSizedUnicode(BXText text, const void* characters, int16_t format, int32_t length);
/* As BXTextFromEncoded, into an existing text; language and country stay. NULL `bytes` raise
 * kBXErrBadParameter, as they do in the next three functions. */
TOVK_API void BXTextSetEncoded(BXText text, const char* bytes, uint32_t encoding);
/* As BXTextSetEncoded, for `length` bytes. */
TOVK_API void BXTextSetSizedEncoded(BXText text, const char* bytes, int32_t length, uint32_t encoding);
/* As BXTextSetEncoded, in the encoding of a script. */
TOVK_API void BXTextSetScriptText(BXText text, const char* bytes, int32_t script);
/* As BXTextSetScriptText, for `length` bytes. */
TOVK_API void BXTextSetSizedScriptText(BXText text, const char* bytes, int32_t length, int32_t script);
/* As BXTextFromPDText, into an existing text. Language and country become those of the string. */
TOVK_API void BXTextSetPDText(BXText text, const char* bytes);
/* As BXTextSetPDText, for `length` bytes. */
TOVK_API void BXTextSetSizedPDText(BXText text, const char* bytes, int32_t length);
/* Removes the characters; language and country stay. NULL is ignored. */
TOVK_API void BXTextMakeEmpty(BXText text);

/* The text as terminated UTF-16 in the machine's byte order. */
TOVK_API const char16_t* BXTextGetUnicode(BXText text);
/* Returns a terminated copy in a kBXTextUTF form, such as UTF-8; NULL for an unknown form. */
TOVK_API void* BXTextGetUnicodeCopy(BXText text, int16_t format);
/* The text as a C string in a host encoding, valid until another encoding is asked for. Characters that the
 * encoding lacks are replaced without an error: compare the text with what BXTextFromEncoded makes of it. */
TOVK_API const char* BXTextGetEncoded(BXText text, uint32_t encoding);
/* Returns a copy of that string. */
TOVK_API char* BXTextGetEncodedCopy(BXText text, uint32_t encoding);
/* As BXTextGetEncoded, in the encoding of a script. */
TOVK_API const char* BXTextGetScriptText(BXText text, int32_t script);
/* Returns a copy of that string. */
TOVK_API char* BXTextGetScriptTextCopy(BXText text, int32_t script);
/* Returns the text as a PDF text string, and stores its length in bytes unless `length` is NULL. It is
 * UTF-16, with zero bytes inside, when PDFDocEncoding cannot hold it. */
TOVK_API char* BXTextGetPDTextCopy(BXText text, int32_t* length);
/* Whether it has no characters. */
TOVK_API BXBool BXTextIsEmpty(BXText text);

/* The ISO 639 code as two ASCII letters, the first in the high byte; 0 when it is not set. */
TOVK_API uint16_t BXTextGetLanguage(BXText text);
/* The ISO 3166 code, in the same form. */
TOVK_API uint16_t BXTextGetCountry(BXText text);
/* Sets the language code, which a PDF text string carries along. */
TOVK_API void BXTextSetLanguage(BXText text, uint16_t language);
/* Sets the country code. */
TOVK_API void BXTextSetCountry(BXText text, uint16_t country);

/* A host encoding that can hold what any of them can hold of the text: the preferred one when it can. For
 * Unicode text it is never PDFDocEncoding, even if that is preferred. */
TOVK_API uint32_t BXTextGetBestEncoding(BXText text, uint32_t preferred);
/* Returns a script whose encoding can hold the text: the preferred one if it can. */
TOVK_API int32_t BXTextGetBestScript(BXText text, int32_t preferred);

/* Negative, 0 or positive, in the order of the user's language. 0 only for equal texts. */
TOVK_API int32_t BXTextCmp(BXText a, BXText b);
/* Like BXTextCmp, but orders the texts by their UTF-16 code units. */
TOVK_API int32_t BXTextCaseSensitiveCmp(BXText a, BXText b);

/* Appends `source`, and takes over its language and country when `destination` has no language. Does nothing
 * when either is NULL. */
TOVK_API void BXTextCat(BXText destination, BXText source);
/* Appends the texts that follow, up to a NULL. */
TOVK_API void BXTextCatMany(BXText destination, ...);
/* Replaces every occurrence of `target`; a NULL replacement deletes them. */
TOVK_API void BXTextReplace(BXText text, BXText target, BXText replacement);
/* Like BXTextReplace, for a target given as an ASCII string. */
TOVK_API void BXTextReplaceASCII(BXText text, const char* target, BXText replacement);
/* Replaces each character that occurs in the ASCII string `badCharacters`. */
TOVK_API void BXTextReplaceBadChars(BXText text, const char* badCharacters, char replacement);

/* What BXTextFilter can do. Placeholders are parts of the text such as "%5.2f" and "%NAME%". */
enum {
  kBXTextFilterNone = 0,
  kBXTextFilterLineEnds = 1, /* every line end becomes CR LF */
  kBXTextFilterUpperCase = 2,
  kBXTextFilterMaskLetters = 3,      /* letters become X or x, except in placeholders */
  kBXTextFilterUpperCaseFormat = 4,  /* upper case, except in placeholders */
  kBXTextFilterMnemonics = 5,        /* removes the "&" that marks the shortcut in a menu label */
  kBXTextFilterNarrow = 6,           /* fullwidth forms become ASCII */
  kBXTextFilterOneLine = 7,          /* every line end becomes a space */
  kBXTextFilterPseudoLanguage = 1000 /* a mock translation that stays readable */
};

/* Changes the text by a kBXTextFilter. */
TOVK_API void BXTextFilter(BXText text, int16_t filter);
/* The same as kBXTextFilterLineEnds. */
TOVK_API void BXTextNormalizeEndOfLine(BXText text);

/* Replaces every %expression% of the text by its value, as in "Page %number + 1% of %count%", and clears the
 * text's language and country. Names in an expression are entries of the cabinet; with NULL they are empty.
 * Most operators are those of C, and "." joins two texts. "%%" stands for a percent sign. */
TOVK_API void BXTextEval(BXText text, BXCab cabinet);

/* A procedure that expressions can call by name, as in "f(x: 1)": a pointer entry of the cabinet whose type
 * name is "BXTextEvalProc". `arguments` has a text under each name, and stays the library's. The library
 * frees the returned text, which may be NULL. */
typedef BXText (*BXTextEvalProc)(BXCab arguments);

#endif
