/* Cabinets.
 *
 * A cabinet holds typed values under names. A put raises kBXErrBadParameter for a key that is not allowed. A
 * key is a name of letters, digits, spaces and "_", or a path of names joined by ":" that leads through
 * cabinets in cabinets. A put under a NULL key appends: its key is the number of entries, or the next number
 * that is free. A put whose path leads through another value than a cabinet stores nothing.
 *
 * Strings, binaries, texts and cabinets that are put belong to the cabinet from then on, unless the put
 * raises. When a put stores nothing, a cabinet stays the caller's, and the other values are freed. A NULL
 * string, binary, text or cabinet removes the key. The functions that get a value return the default (or
 * NULL) when there is no such entry of that type, and for a NULL cabinet or key. Other functions,
 * BXCabGetType among them, raise kBXErrBadParameter for those. */
#ifndef TOVK_BX_CABINETS_H
#define TOVK_BX_CABINETS_H

#include "tovk/bx/types.h"

/* Types of values. */
enum {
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

/* Returns whether to go on. */
typedef BXBool (*BXCabEnumProc)(BXCab cabinet, const char* key, int16_t type, void* clientData);
typedef void (*BXCabPointerDestroyProc)(void* pointer);

/* Returns an empty cabinet. */
TOVK_API BXCab BXCabNew(void);
/* Frees the cabinet with all its values. Raises kBXErrBadParameter for NULL, and for one that is a value of
 * another. */
TOVK_API void BXCabDestroy(BXCab cabinet);
/* Returns a deep copy; pointers are shared. */
TOVK_API BXCab BXCabDup(BXCab cabinet);
/* Copies all entries into `destination`, whose other entries stay. */
TOVK_API void BXCabCopy(BXCab source, BXCab destination);
/* The number of entries at the top level. */
TOVK_API int32_t BXCabNumEntries(BXCab cabinet);
/* Whether there is such an entry. */
TOVK_API BXBool BXCabKnown(BXCab cabinet, const char* key);
/* A kBXCab type; kBXCabNone when there is no such entry. */
TOVK_API int16_t BXCabGetType(BXCab cabinet, const char* key);

/* Stores a boolean. */
TOVK_API void BXCabPutBool(BXCab cabinet, const char* key, BXBool value);
/* Stores a signed number. */
TOVK_API void BXCabPutInt(BXCab cabinet, const char* key, int32_t value);
/* Stores an unsigned number. */
TOVK_API void BXCabPutUns(BXCab cabinet, const char* key, uint32_t value);
/* Stores a signed 64-bit number. */
TOVK_API void BXCabPutInt64(BXCab cabinet, const char* key, int64_t value);
/* Stores an unsigned 64-bit number. */
TOVK_API void BXCabPutUns64(BXCab cabinet, const char* key, uint64_t value);
/* Stores an atom. */
TOVK_API void BXCabPutAtom(BXCab cabinet, const char* key, BXAtom value);
/* Stores a real number. */
TOVK_API void BXCabPutDouble(BXCab cabinet, const char* key, double value);
/* Stores an entry without a value. */
TOVK_API void BXCabPutNull(BXCab cabinet, const char* key);
/* Takes over a C string from BXmalloc. */
TOVK_API void BXCabPutString(BXCab cabinet, const char* key, char* string);
/* Takes over `length` bytes from BXmalloc. */
TOVK_API void BXCabPutBinary(BXCab cabinet, const char* key, void* data, int32_t length);
/* Takes over a text. */
TOVK_API void BXCabPutText(BXCab cabinet, const char* key, BXText text);
/* Takes over a cabinet that is in no other. Raises kBXErrTooComplex when they nest too deep. */
TOVK_API void BXCabPutCab(BXCab cabinet, const char* key, BXCab value);
/* The same pointer under several keys is one shared value: `destroy` (may be NULL) runs once, when the last
 * of them is removed. */
TOVK_API void BXCabPutPointerRaw(BXCab cabinet, const char* key, const char* typeName, void* pointer,
                                 BXCabPointerDestroyProc destroy);

/* The boolean, or the default. */
TOVK_API BXBool BXCabGetBool(BXCab cabinet, const char* key, BXBool defaultValue);
/* The signed number, or the default. */
TOVK_API int32_t BXCabGetInt(BXCab cabinet, const char* key, int32_t defaultValue);
/* The unsigned number, or the default. */
TOVK_API uint32_t BXCabGetUns(BXCab cabinet, const char* key, uint32_t defaultValue);
/* The signed number of either width, or the default. */
TOVK_API int64_t BXCabGetInt64(BXCab cabinet, const char* key, int64_t defaultValue);
/* The unsigned number of either width, or the default. */
TOVK_API uint64_t BXCabGetUns64(BXCab cabinet, const char* key, uint64_t defaultValue);
/* The atom, or the default. */
TOVK_API BXAtom BXCabGetAtom(BXCab cabinet, const char* key, BXAtom defaultValue);
/* The real or 32-bit number, or the default. */
TOVK_API double BXCabGetDouble(BXCab cabinet, const char* key, double defaultValue);
/* The string, which stays the cabinet's. */
TOVK_API char* BXCabGetString(BXCab cabinet, const char* key);
/* Returns a copy; free it with BXfree. */
TOVK_API char* BXCabGetStringCopy(BXCab cabinet, const char* key);
/* The bytes, which stay the cabinet's. Stores their number unless `length` is NULL. */
TOVK_API void* BXCabGetBinary(BXCab cabinet, const char* key, int32_t* length);
/* Returns a copy; free it with BXfree. */
TOVK_API void* BXCabGetBinaryCopy(BXCab cabinet, const char* key, int32_t* length);
/* The text, which stays the cabinet's. */
TOVK_API BXText BXCabGetText(BXCab cabinet, const char* key);
/* The inner cabinet, which stays the outer one's. */
TOVK_API BXCab BXCabGetCab(BXCab cabinet, const char* key);
/* The pointer, if it was put with this type name. */
TOVK_API void* BXCabGetPointerRaw(BXCab cabinet, const char* key, const char* typeName);
/* The type name of a pointer entry, which stays the cabinet's. */
TOVK_API const char* BXCabGetPointerType(BXCab cabinet, const char* key);
/* The destroy procedure of a pointer entry. */
TOVK_API BXCabPointerDestroyProc BXCabGetPointerDestroyProc(BXCab cabinet, const char* key);

/* Removes the entry and returns its string; free it with BXfree. */
TOVK_API char* BXCabDetachString(BXCab cabinet, const char* key);
/* Removes the entry and returns its bytes; free them with BXfree. */
TOVK_API void* BXCabDetachBinary(BXCab cabinet, const char* key, int32_t* length);
/* Removes the entry and returns its text; free it with BXTextDestroy. */
TOVK_API BXText BXCabDetachText(BXCab cabinet, const char* key);
/* Removes the entry and returns its cabinet; free it with BXCabDestroy. */
TOVK_API BXCab BXCabDetachCab(BXCab cabinet, const char* key);
/* Removes the entry and returns its pointer. `last`, unless NULL, tells whether no other entry holds it; then
 * the caller destroys it. */
TOVK_API void* BXCabDetachPointerRaw(BXCab cabinet, const char* key, const char* typeName, BXBool* last);

/* Removes an entry and frees its value. A missing one is no error. */
TOVK_API void BXCabRemove(BXCab cabinet, const char* key);
/* Renames an entry of the top level, in place of one with the new name. */
TOVK_API void BXCabRename(BXCab cabinet, const char* oldName, const char* newName);
/* Removes all entries. */
TOVK_API void BXCabMakeEmpty(BXCab cabinet);
/* Removes the inner cabinets that are empty; with `recursive` at all levels. */
TOVK_API void BXCabDestroyEmpties(BXCab cabinet, BXBool recursive);

/* Calls `procedure` for each entry, first for those whose keys are numbers, in numeric order. The procedure
 * may change the cabinet. */
TOVK_API void BXCabEnum(BXCab cabinet, BXCabEnumProc procedure, void* clientData);
/* The same as BXCabEnum. */
TOVK_API void BXConstCabEnum(BXCab cabinet, BXCabEnumProc procedure, void* clientData);

/* Whether both have the same keys with equal values. Real numbers may differ by less than 0.000001. */
TOVK_API BXBool BXCabEqual(BXCab a, BXCab b);
/* Whether both entries exist and are equal, as BXCabEqual compares values. 0 for a NULL cabinet or key. */
TOVK_API BXBool BXCabValueEqual(BXCab a, const char* keyA, BXCab b, const char* keyB);

/* What BXCabMunge does to the destination. */
enum {
  kBXCabRemoveKnown = 0,     /* remove the keys that the source has */
  kBXCabRemoveUnknown = 1,   /* remove the keys that the source lacks */
  kBXCabRemoveEqual = 2,     /* remove what equals the source's value */
  kBXCabRemoveDifferent = 3, /* remove what differs from the source's value */
  kBXCabCopyAll = 4,
  kBXCabCopyKnown = 5,   /* copy what the destination has already */
  kBXCabCopyUnknown = 6, /* copy what the destination lacks */
  kBXCabRemoveNull = 7   /* remove the keys whose source value is null */
};

/* Changes `destination` by the top-level entries of `source`, as `mode` says. */
TOVK_API void BXCabMunge(BXCab destination, BXCab source, int32_t mode);

typedef struct BXCabEntryRec {
  const char* key; /* NULL ends the array */
  int16_t type;
  /* The value of a bool, int or atom; the length of a binary; the script of a text. */
  int32_t value;
  const void* pointer; /* the characters of a string or text, the bytes of a binary */
  double number;       /* the value of a double, uns, int64 or uns64 */
} BXCabEntryRec;

/* Returns a new cabinet with copies of the entries. Raises kBXErrBadParameter for pointers and cabinets. */
TOVK_API BXCab BXCabFromEntryList(const BXCabEntryRec* entries);

/* Takes over a path name, and stores it in a form that survives BXCabWriteToStream. A client's file system
 * must be registered (BXFileRegisterFileSys), or the path cannot be had back. */
TOVK_API void BXCabPutPathName(BXCab cabinet, const char* key, BXFileSys fileSys, BXPathName path);
/* Stores the file system and a path name that the caller releases; both NULL when there is none. Neither
 * pointer may be NULL. */
TOVK_API void BXCabGetPathNameCopy(BXCab cabinet, const char* key, BXFileSys* fileSys, BXPathName* path);
/* Like BXCabGetPathNameCopy, and then removes the entry. */
TOVK_API void BXCabDetachPathName(BXCab cabinet, const char* key, BXFileSys* fileSys, BXPathName* path);

/* Writes the cabinet as text. Pointers and 64-bit numbers are left out. Raises kBXErrFileWrite. */
TOVK_API void BXCabWriteToStream(BXCab cabinet, BXStm stream);
/* Returns a new cabinet from such text; NULL for anything malformed. */
TOVK_API BXCab BXCabReadFromStream(BXStm stream);

#endif
