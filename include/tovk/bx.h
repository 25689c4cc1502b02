/* The support layer: errors, memory, names, numbers, text, files and streams.
 *
 * Plain C. Errors are not returned but raised: push a frame, set a jump, call, and pop the frame.
 *
 *     BXExceptionFrame frame;
 *     BXPushExceptionFrame(&frame, NULL);
 *     if (_setjmp(frame.jump) == 0) {
 *       ... calls that may raise ...
 *       BXPopExceptionFrame();
 *     } else {
 *       ... frame.code says what went wrong; the frame is popped already ...
 *     }
 */
#ifndef TOVK_BX_H
#define TOVK_BX_H

#include <setjmp.h>
#include <stdarg.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
#include <uchar.h>
#define TOVK_API extern "C" __attribute__((visibility("default")))
#else
#include <stdbool.h>
#include <uchar.h>
#define TOVK_API __attribute__((visibility("default")))
#endif

/* ---- Basic types ---- */

typedef uint32_t BXAtom;      /* a number for an interned name; 0 is the empty name */
typedef int32_t BXFixed;      /* a 16.16 fixed-point number */
typedef uint16_t BXBool;      /* 0 or 1, where the interface has a 16-bit boolean */
typedef uint32_t BXErrorCode; /* severity << 28 | system << 16 | code; 0 is no error */

typedef struct BXStmRec* BXStm;           /* a byte stream */
typedef struct BXFileRec* BXFile;         /* an open file */
typedef struct BXFileSysRec* BXFileSys;   /* NULL: the default file system */
typedef struct BXPathNameRec* BXPathName; /* a path of one file system */
typedef struct BXTextRec* BXText;         /* a text that people read */
typedef struct BXCabRec* BXCab;           /* named, typed values */

/* ---- Errors ---- */

typedef struct BXExceptionFrame BXExceptionFrame;

/* Called with an error that reached its frame. When it returns, the error goes on to the next frame. */
typedef uintptr_t (*BXExceptionHandler)(BXExceptionFrame* frame, BXErrorCode code, uint32_t extra);

struct BXExceptionFrame {
  BXExceptionFrame* previous;
  BXExceptionHandler handler; /* NULL: resume at the jump buffer */
  uint32_t extra;
  BXErrorCode code;
  jmp_buf jump;
};

TOVK_API void BXPushExceptionFrame(BXExceptionFrame* frame, BXExceptionHandler handler);
TOVK_API void BXPopExceptionFrame(void);
TOVK_API BXExceptionFrame** BXGetExceptionFrameListHead(void);
TOVK_API void BXRaise(BXErrorCode code) __attribute__((noreturn));
TOVK_API void BXRaiseEx(BXErrorCode code, uint32_t extra) __attribute__((noreturn));

typedef char* (*BXErrorStringProc)(BXErrorCode code, char* buffer, int32_t size);

TOVK_API char* BXGetErrorString(BXErrorCode code, char* buffer, int32_t size);
TOVK_API void BXSetErrorStringProc(BXErrorStringProc procedure);
TOVK_API BXErrorCode BXRegisterErrorString(int32_t severity, const char* text);

/* ---- Memory ----
 *
 * Blocks of the calling thread's heap, aligned to 16 bytes. They are freed on the thread that made them, and
 * none outlives its last TOVKTerm. */

TOVK_API void* BXmalloc(size_t size); /* NULL when there is no memory */
TOVK_API void* BXrealloc(void* pointer, size_t size);
TOVK_API void BXfree(void* pointer);

/* Lets the library's caches go until `target` bytes are available or nothing is left to drop. Answers the
 * bytes gained. */
TOVK_API size_t BXPurgeMemory(size_t target);

/* ---- Names ----
 *
 * An atom is the number of an interned string. Those of the names that the library knows are the same on
 * every thread; others belong to the thread that made them. */

#define BXAtomNull ((BXAtom)0xFFFFFFFF) /* no atom */

TOVK_API BXAtom BXAtomFromString(const char* text);
TOVK_API BXBool BXAtomExistsForString(const char* text, BXAtom* atom); /* makes none; `atom` may be NULL */
TOVK_API const char* BXAtomGetString(BXAtom atom);                     /* NULL for a number not given yet */
TOVK_API BXAtom BXAtomGetCount(void);

/* ---- UUIDs ---- */

typedef struct BXUUID {
  uint32_t data1;
  uint16_t data2;
  uint16_t data3;
  uint8_t data4[8];
} BXUUID;

TOVK_API void BXUUIDToCString(char* buffer, const BXUUID* uuid); /* writes 36 characters and a zero */
TOVK_API BXBool BXUUIDFromCString(BXUUID* uuid, const char* text);
TOVK_API BXBool BXUUIDGenFromHash(BXUUID* uuid, const uint8_t* hash); /* of 16 bytes */
TOVK_API void BXUUIDGenFromName(BXUUID* uuid, const BXUUID* nameSpace, const void* name, size_t length);
TOVK_API BXBool BXUUIDGenUnique(BXUUID* uuid);

/* ---- Strings and numbers ---- */

/* ---- Fixed-point geometry ---- */

/* ---- Dates and time ---- */

/* ---- Notifications ---- */

/* ---- Host function tables ---- */

/* ---- File systems and path names ---- */

/* ---- Files ---- */

typedef struct BXFileRec* BXFile;

/* ---- Folders and item properties ---- */

/* ---- Streams ----
 *
 * Functions of an open stream do not raise: a short count or -1 tells of the end or of an error. */

typedef struct BXStmRec* BXStm;

/* Fills a buffer and answers how many bytes it placed there; 0 or -1 at the end. */
typedef int32_t (*BXStmReadProc)(void* buffer, int32_t size, void* clientData);
/* Takes data and answers how many bytes; fewer than offered are an error. */
typedef int32_t (*BXStmWriteProc)(const void* data, int32_t count, void* clientData);
typedef void (*BXStmDestroyProc)(void* clientData);
typedef void (*BXStmSeekProc)(int64_t position, void* clientData);
typedef int64_t (*BXStmLengthProc)(void* clientData);

typedef struct BXProcStmRdExRec {
  size_t size; /* of the fields that are set */
  BXStmReadProc read;
  BXStmDestroyProc destroy; /* or NULL; when the stream goes */
  BXStmSeekProc seek;       /* or NULL */
  BXStmLengthProc length;   /* for seeks from the end */
  uint32_t bufferSize;      /* 0 is 65,536 */
} BXProcStmRdExRec;

/* Over a file, which stays open; writing starts at its end. A buffer size of 0 is 4,096. */
TOVK_API BXStm BXFileStmRdOpen(BXFile file, uint16_t bufferSize);
TOVK_API BXStm BXFileStmWrOpen(BXFile file, uint16_t bufferSize);
/* Over a block of memory, which must outlive the stream. */
TOVK_API BXStm BXMemStmRdOpen(const void* data, size_t length);
TOVK_API BXStm BXProcStmRdOpen(BXStmReadProc read, void* clientData);
TOVK_API BXStm BXProcStmRdOpenEx(const BXProcStmRdExRec* procedures, void* clientData);
TOVK_API BXStm BXProcStmWrOpen(BXStmWriteProc write, BXStmDestroyProc destroy, void* clientData);

/* Answer the number of whole items. */
TOVK_API int32_t BXStmRead(void* destination, int32_t itemSize, int32_t itemCount, BXStm stream);
TOVK_API int32_t BXStmWrite(const void* source, int32_t itemSize, int32_t itemCount, BXStm stream);
/* Writes out what is buffered, or reads to the end. Answer 0, or -1 after an error. */
TOVK_API int32_t BXStmFlush(BXStm stream);
TOVK_API int32_t BXStmClose(BXStm stream);

/* ---- Text ----
 *
 * A BXText holds UTF-16 and, beside it or in its place, bytes in one host encoding; each form is made from
 * the other when it is asked for. Pointers answered by functions without "Copy" belong to the text and stay
 * valid until it changes; copies are freed with BXfree.
 *
 * A host encoding is a character-set number (0 Western, 128 Japanese, 129 Korean, 134 and 136 Chinese, ...);
 * 255 is PDFDocEncoding. A script is one of the numbers that BXScriptToHostEncoding knows. */

enum { /* the forms in which Unicode text comes and goes */
       kBXTextUTF16BE = 0,
       kBXTextUTF16 = 1, /* in the machine's byte order */
       kBXTextUTF8 = 2,
       kBXTextUTF32BE = 3,
       kBXTextUTF32 = 4
};

TOVK_API uint32_t BXScriptToHostEncoding(int32_t script);
TOVK_API int32_t BXScriptFromHostEncoding(uint32_t encoding); /* -1: the encoding belongs to no script */
TOVK_API int32_t BXHostMBLen(uint32_t encoding,
                             uint8_t byte); /* 1 when the byte begins a two-byte character */
TOVK_API BXBool BXIsValidUTF8(const char* bytes, int32_t length);

TOVK_API BXText BXTextNew(void);
TOVK_API void BXTextDestroy(BXText text);
TOVK_API BXText BXTextDup(BXText text);
TOVK_API void BXTextCopy(BXText destination, BXText source);

/* Without a length the characters end at a zero one. Lengths are in bytes. */
TOVK_API BXText BXTextFromUnicode(const void* characters, int16_t format);
TOVK_API BXText BXTextFromSizedUnicode(const void* characters, int16_t format, int32_t length);
TOVK_API BXText BXTextFromEncoded(const char* bytes, uint32_t encoding);
TOVK_API BXText BXTextFromSizedEncoded(const char* bytes, int32_t length, uint32_t encoding);
TOVK_API BXText BXTextFromScriptText(const char* bytes, int32_t script);
TOVK_API BXText BXTextFromSizedScriptText(const char* bytes, int32_t length, int32_t script);
/* The text strings of PDF files: PDFDocEncoding, or UTF-16 after a byte-order mark. */
TOVK_API BXText BXTextFromPDText(const char* bytes);
TOVK_API BXText BXTextFromSizedPDText(const char* bytes, int32_t length);
TOVK_API BXText BXTextFromInt32(int32_t value);
TOVK_API BXText BXTextFromUns32(uint32_t value);

TOVK_API void BXTextSetUnicode(BXText text, const void* characters, int16_t format);
TOVK_API void BXTextSetSizedUnicode(BXText text, const void* characters, int16_t format, int32_t length);
TOVK_API void BXTextSetEncoded(BXText text, const char* bytes, uint32_t encoding);
TOVK_API void BXTextSetSizedEncoded(BXText text, const char* bytes, int32_t length, uint32_t encoding);
TOVK_API void BXTextSetScriptText(BXText text, const char* bytes, int32_t script);
TOVK_API void BXTextSetSizedScriptText(BXText text, const char* bytes, int32_t length, int32_t script);
TOVK_API void BXTextSetPDText(BXText text, const char* bytes);
TOVK_API void BXTextSetSizedPDText(BXText text, const char* bytes, int32_t length);
TOVK_API void BXTextMakeEmpty(BXText text);

TOVK_API const char16_t* BXTextGetUnicode(BXText text);
TOVK_API void* BXTextGetUnicodeCopy(BXText text, int16_t format);
TOVK_API const char* BXTextGetEncoded(BXText text, uint32_t encoding);
TOVK_API char* BXTextGetEncodedCopy(BXText text, uint32_t encoding);
TOVK_API const char* BXTextGetScriptText(BXText text, int32_t script);
TOVK_API char* BXTextGetScriptTextCopy(BXText text, int32_t script);
TOVK_API char* BXTextGetPDTextCopy(BXText text, int32_t* length); /* length may be NULL */
TOVK_API BXBool BXTextIsEmpty(BXText text);

/* Two ASCII letters, the first in the high byte; 0 when unset. */
TOVK_API uint16_t BXTextGetLanguage(BXText text);
TOVK_API uint16_t BXTextGetCountry(BXText text);
TOVK_API void BXTextSetLanguage(BXText text, uint16_t language);
TOVK_API void BXTextSetCountry(BXText text, uint16_t country);

/* The encoding (or script) that can hold the text: the preferred one when it can. */
TOVK_API uint32_t BXTextGetBestEncoding(BXText text, uint32_t preferred);
TOVK_API int32_t BXTextGetBestScript(BXText text, int32_t preferred);

/* Negative, 0 or positive. BXTextCmp orders as the user's language does; both answer 0 only for equal texts.
 */
TOVK_API int32_t BXTextCmp(BXText a, BXText b);
TOVK_API int32_t BXTextCaseSensitiveCmp(BXText a, BXText b);

TOVK_API void BXTextCat(BXText destination, BXText source);
TOVK_API void BXTextCatMany(BXText destination, ...);                        /* texts, then NULL */
TOVK_API void BXTextReplace(BXText text, BXText target, BXText replacement); /* a NULL replacement deletes */
TOVK_API void BXTextReplaceASCII(BXText text, const char* target, BXText replacement);
TOVK_API void BXTextReplaceBadChars(BXText text, const char* badCharacters, char replacement);

enum { /* what BXTextFilter can do */
       kBXTextFilterNone = 0,
       kBXTextFilterLineEnds = 1, /* every line end becomes CR LF */
       kBXTextFilterUpperCase = 2,
       kBXTextFilterMaskLetters = 3,      /* letters become X and x, placeholders stay */
       kBXTextFilterUpperCaseFormat = 4,  /* upper case, placeholders stay */
       kBXTextFilterMnemonics = 5,        /* the marks of menu shortcuts go */
       kBXTextFilterNarrow = 6,           /* fullwidth forms become ASCII */
       kBXTextFilterOneLine = 7,          /* every line end becomes a space */
       kBXTextFilterPseudoLanguage = 1000 /* a mock translation that stays readable */
};

TOVK_API void BXTextFilter(BXText text, int16_t filter);
TOVK_API void BXTextNormalizeEndOfLine(BXText text);

/* Replaces every %expression% of the text by its value; names in it are entries of the cabinet. */
TOVK_API void BXTextEval(BXText text, BXCab cabinet);

/* A procedure that expressions can call: a pointer entry whose type name is "BXTextEvalProc". */
typedef BXText (*BXTextEvalProc)(BXCab arguments);

/* ---- Cabinets ----
 *
 * A key is a name of letters, digits, spaces and "_", or a path of names joined by ":" that leads through
 * cabinets in cabinets. A put under a NULL key appends under the next free number. Strings, binaries, texts
 * and cabinets that are put belong to the cabinet from then on, even if they found no place in it; a NULL one
 * removes the key. Getters answer the default (or NULL) when there is no such entry of that type. */

enum { /* types of values */
       kBXCabNone = -1,
       kBXCabBool = 0,
       kBXCabInt = 1,
       kBXCabAtom = 2,
       kBXCabDouble = 3,
       kBXCabString = 4,
       kBXCabText = 5,
       kBXCabBinary = 6,
       kBXCabPointer = 7,
       kBXCabCabinet = 8,
       kBXCabNull = 9,
       kBXCabUns = 10,
       kBXCabInt64 = 11,
       kBXCabUns64 = 12
};

typedef BXBool (*BXCabEnumProc)(BXCab cabinet, const char* key, int16_t type,
                                void* clientData); /* true: go on */
typedef void (*BXCabPointerDestroyProc)(void* pointer);

TOVK_API BXCab BXCabNew(void);
TOVK_API void BXCabDestroy(BXCab cabinet);
TOVK_API BXCab BXCabDup(BXCab cabinet);
TOVK_API void BXCabCopy(BXCab source, BXCab destination);
TOVK_API int32_t BXCabNumEntries(BXCab cabinet);
TOVK_API BXBool BXCabKnown(BXCab cabinet, const char* key);
TOVK_API int16_t BXCabGetType(BXCab cabinet, const char* key);

TOVK_API void BXCabPutBool(BXCab cabinet, const char* key, BXBool value);
TOVK_API void BXCabPutInt(BXCab cabinet, const char* key, int32_t value);
TOVK_API void BXCabPutUns(BXCab cabinet, const char* key, uint32_t value);
TOVK_API void BXCabPutInt64(BXCab cabinet, const char* key, int64_t value);
TOVK_API void BXCabPutUns64(BXCab cabinet, const char* key, uint64_t value);
TOVK_API void BXCabPutAtom(BXCab cabinet, const char* key, BXAtom value);
TOVK_API void BXCabPutDouble(BXCab cabinet, const char* key, double value);
TOVK_API void BXCabPutNull(BXCab cabinet, const char* key);
TOVK_API void BXCabPutString(BXCab cabinet, const char* key, char* string);
TOVK_API void BXCabPutBinary(BXCab cabinet, const char* key, void* data, int32_t length);
TOVK_API void BXCabPutText(BXCab cabinet, const char* key, BXText text);
TOVK_API void BXCabPutCab(BXCab cabinet, const char* key, BXCab value);
/* The same pointer under several keys is one shared value: `destroy` (may be NULL) runs once, at the last. */
TOVK_API void BXCabPutPointerRaw(BXCab cabinet, const char* key, const char* typeName, void* pointer,
                                 BXCabPointerDestroyProc destroy);

TOVK_API BXBool BXCabGetBool(BXCab cabinet, const char* key, BXBool defaultValue);
TOVK_API int32_t BXCabGetInt(BXCab cabinet, const char* key, int32_t defaultValue);
TOVK_API uint32_t BXCabGetUns(BXCab cabinet, const char* key, uint32_t defaultValue);
TOVK_API int64_t BXCabGetInt64(BXCab cabinet, const char* key, int64_t defaultValue);
TOVK_API uint64_t BXCabGetUns64(BXCab cabinet, const char* key, uint64_t defaultValue);
TOVK_API BXAtom BXCabGetAtom(BXCab cabinet, const char* key, BXAtom defaultValue);
TOVK_API double BXCabGetDouble(BXCab cabinet, const char* key, double defaultValue);
TOVK_API char* BXCabGetString(BXCab cabinet, const char* key);
TOVK_API char* BXCabGetStringCopy(BXCab cabinet, const char* key);
TOVK_API void* BXCabGetBinary(BXCab cabinet, const char* key, int32_t* length);
TOVK_API void* BXCabGetBinaryCopy(BXCab cabinet, const char* key, int32_t* length);
TOVK_API BXText BXCabGetText(BXCab cabinet, const char* key);
TOVK_API BXCab BXCabGetCab(BXCab cabinet, const char* key);
TOVK_API void* BXCabGetPointerRaw(BXCab cabinet, const char* key, const char* typeName);
TOVK_API const char* BXCabGetPointerType(BXCab cabinet, const char* key);
TOVK_API BXCabPointerDestroyProc BXCabGetPointerDestroyProc(BXCab cabinet, const char* key);

/* These take the entry out and hand its value to the caller. */
TOVK_API char* BXCabDetachString(BXCab cabinet, const char* key);
TOVK_API void* BXCabDetachBinary(BXCab cabinet, const char* key, int32_t* length);
TOVK_API BXText BXCabDetachText(BXCab cabinet, const char* key);
TOVK_API BXCab BXCabDetachCab(BXCab cabinet, const char* key);
/* `last` tells whether no other entry holds the pointer. */
TOVK_API void* BXCabDetachPointerRaw(BXCab cabinet, const char* key, const char* typeName, BXBool* last);

TOVK_API void BXCabRemove(BXCab cabinet, const char* key);
TOVK_API void BXCabRename(BXCab cabinet, const char* oldName, const char* newName);
TOVK_API void BXCabMakeEmpty(BXCab cabinet);
TOVK_API void BXCabDestroyEmpties(BXCab cabinet, BXBool recursive);

/* Numbers first, in their order, then the other names. */
TOVK_API void BXCabEnum(BXCab cabinet, BXCabEnumProc procedure, void* clientData);
TOVK_API void BXConstCabEnum(BXCab cabinet, BXCabEnumProc procedure, void* clientData);

TOVK_API BXBool BXCabEqual(BXCab a, BXCab b);
TOVK_API BXBool BXCabValueEqual(BXCab a, const char* keyA, BXCab b, const char* keyB);

enum {                            /* what BXCabMunge does to the destination */
       kBXCabRemoveKnown = 0,     /* remove the keys that the source has */
       kBXCabRemoveUnknown = 1,   /* remove the keys that the source lacks */
       kBXCabRemoveEqual = 2,     /* remove what equals the source's value */
       kBXCabRemoveDifferent = 3, /* remove what differs from the source's value */
       kBXCabCopyAll = 4,
       kBXCabCopyKnown = 5,   /* copy what the destination has already */
       kBXCabCopyUnknown = 6, /* copy what the destination lacks */
       kBXCabRemoveNull = 7   /* remove the keys whose source value is null */
};

TOVK_API void BXCabMunge(BXCab destination, BXCab source, int32_t mode);

typedef struct BXCabEntryRec {
  const char* key; /* NULL ends the array */
  int16_t type;
  int32_t value;       /* a bool, an int, an atom, the length of a binary, the script of a text */
  const void* pointer; /* the characters of a string or text, the bytes of a binary */
  double number;       /* a double, uns, int64 or uns64 */
} BXCabEntryRec;

TOVK_API BXCab BXCabFromEntryList(const BXCabEntryRec* entries);

/* A path of a file system, kept in a form that outlives the session. The cabinet takes the path name; the
 * getters' results belong to the caller, and are both NULL when there are none. */
TOVK_API void BXCabPutPathName(BXCab cabinet, const char* key, BXFileSys fileSys, BXPathName path);
TOVK_API void BXCabGetPathNameCopy(BXCab cabinet, const char* key, BXFileSys* fileSys, BXPathName* path);
TOVK_API void BXCabDetachPathName(BXCab cabinet, const char* key, BXFileSys* fileSys, BXPathName* path);

/* A cabinet as text. Pointers and 64-bit integers have no form there and are left out. The reader answers
 * NULL for anything malformed. */
TOVK_API void BXCabWriteToStream(BXCab cabinet, BXStm stream);
TOVK_API BXCab BXCabReadFromStream(BXStm stream);

#endif
