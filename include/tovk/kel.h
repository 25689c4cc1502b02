/* The objects of a PDF document.
 *
 * A KelObj is an 8-byte value, copied freely and never owned. Numbers, booleans, nulls and most names are
 * held in the value itself; everything else names an entry of its document. An indirect object has a number
 * of its own; a direct one is held by exactly one dictionary, array or stream.
 *
 *     KelObj page = KelNewDict(doc, 1, 0);
 *     KelDictPut(page, BXAtomFromString("Type"), KelNewName(doc, 0, BXAtomFromString("Page")));
 *
 * Reading a value of the wrong type raises. A reference to an object that is gone reads as the null object.
 */
#ifndef TOVK_KEL_H
#define TOVK_KEL_H

#include "tovk/bx.h"

/* ---- Values ---- */

typedef struct KelDocRec* KelDoc;

/* Compare values with KelObjEqual or KelObjCmp, not by their fields. All bytes zero: the null object. */
typedef struct KelObj {
  uint8_t type;
  uint8_t indirect;
  uint16_t generation;
  uint32_t value;
} KelObj;

typedef enum KelType {
  KelTypeNull,
  KelTypeInteger,
  KelTypeReal,
  KelTypeBoolean,
  KelTypeName,
  KelTypeString,
  KelTypeDict,
  KelTypeArray,
  KelTypeStream
} KelType;

/* The constructors take a document (which may be NULL for direct numbers, booleans and common names) and
 * whether the object gets a number of its own. */
TOVK_API KelObj KelNewNull(void);
TOVK_API KelObj KelNewInteger(KelDoc doc, BXBool indirect, int32_t value);
TOVK_API KelObj KelNewInteger64(KelDoc doc, BXBool indirect, int64_t value);
TOVK_API KelObj KelNewBoolean(KelDoc doc, BXBool indirect, BXBool value);
TOVK_API KelObj KelNewFloat(KelDoc doc, BXBool indirect, float value);
TOVK_API KelObj KelNewFixed(KelDoc doc, BXBool indirect, BXFixed value);

TOVK_API KelType KelObjGetType(KelObj obj);
TOVK_API BXBool KelObjIsIndirect(KelObj obj);
TOVK_API int32_t KelObjGetID(KelObj obj);          /* the number of an indirect object */
TOVK_API uint16_t KelObjGetGeneration(KelObj obj); /* of an indirect object */
TOVK_API KelDoc KelObjGetDoc(KelObj obj);          /* raises for a value that belongs to no document */
TOVK_API KelObj KelDocGetObjByID(KelDoc doc, int32_t number);
TOVK_API uint32_t KelObjHash(KelObj obj);
TOVK_API int32_t KelObjCmp(KelObj a, KelObj b);
TOVK_API BXBool KelObjEqual(KelObj a, KelObj b);

TOVK_API BXBool KelBooleanValue(KelObj obj);
TOVK_API int32_t KelIntegerValue(KelObj obj); /* reals are rounded */
TOVK_API int64_t KelInteger64Value(KelObj obj);
TOVK_API BXFixed KelFixedValue(KelObj obj);
TOVK_API float KelFloatValue(KelObj obj);
TOVK_API BXBool KelNumberIsWithinBXFixedRange(KelObj obj);
TOVK_API BXBool KelNumberIsWithinBXInt32Range(KelObj obj);

/* ---- Names and strings ---- */

TOVK_API KelObj KelNewName(KelDoc doc, BXBool indirect, BXAtom name);
TOVK_API KelObj KelNewNameFromString(KelDoc doc, BXBool indirect, const char* name); /* at most 127 bytes */
TOVK_API BXAtom KelNameValue(KelObj obj);
TOVK_API char* KelCopyNameStringValue(KelObj obj, int32_t* length); /* free with BXfree */

TOVK_API KelObj KelNewString(KelDoc doc, BXBool indirect, const char* bytes, int32_t length);
/* The bytes stay as long as the string is neither changed nor destroyed, and at least while the next few
 * strings are read. */
TOVK_API const char* KelStringValue(KelObj obj, int32_t* length);
TOVK_API char* KelCopyStringValue(KelObj obj, int32_t* length); /* ends in two zero bytes; free with BXfree */
TOVK_API char* KelStringValueSafe(KelObj obj, char* buffer, int32_t size, int32_t* length);
TOVK_API BXBool KelStringSetHexFlag(KelObj obj, BXBool hex); /* write the string in hexadecimal form */
TOVK_API BXBool KelStringGetHexFlag(KelObj obj);

/* ---- Dictionaries ----
 * A stream stands for its dictionary. */

TOVK_API KelObj KelNewDict(KelDoc doc, BXBool indirect, int32_t capacity); /* the capacity is not used */
TOVK_API KelObj KelDictGet(KelObj dict, BXAtom key);                       /* the null object when absent */
TOVK_API KelObj KelDictGetKey(KelObj dict, KelObj key);
TOVK_API KelObj KelDictGetKeyString(KelObj dict, const char* key);
TOVK_API BXBool KelDictKnown(KelObj dict, BXAtom key); /* present, and not null */
TOVK_API BXBool KelDictKnownKey(KelObj dict, KelObj key);
TOVK_API BXBool KelDictKnownKeyString(KelObj dict, const char* key);
TOVK_API void KelDictPut(KelObj dict, BXAtom key, KelObj value); /* the null object removes the key */
TOVK_API void KelDictPutKey(KelObj dict, KelObj key, KelObj value);
TOVK_API void KelDictPutKeyString(KelObj dict, const char* key, KelObj value);
TOVK_API void KelDictRemove(KelObj dict, BXAtom key);
TOVK_API void KelDictRemoveKey(KelObj dict, KelObj key);
TOVK_API void KelDictRemoveKeyString(KelObj dict, const char* key);
/* A weak reference does not keep its object in a saved file. */
TOVK_API void KelDictSetWeakReference(KelObj dict, const char* key, BXBool weak);
TOVK_API BXBool KelDictIsWeakReference(KelObj dict, const char* key);
TOVK_API BXText KelDictGetXAPMetadata(KelObj dict);
TOVK_API void KelDictSetXAPMetadata(KelObj dict, BXText metadata);

/* ---- Arrays ---- */

TOVK_API KelObj KelNewArray(KelDoc doc, BXBool indirect, int32_t capacity);
TOVK_API int32_t KelArrayLength(KelObj array);
TOVK_API KelObj KelArrayGet(KelObj array, int32_t index);             /* the null object out of range */
TOVK_API void KelArrayPut(KelObj array, int32_t index, KelObj value); /* grows the array when needed */
TOVK_API void KelArrayInsert(KelObj array, int32_t index, KelObj value);
TOVK_API void KelArrayRemove(KelObj array, KelObj value); /* the first element equal to the value */
TOVK_API void KelArrayRemoveNth(KelObj array, int32_t index);
TOVK_API void KelArraySetWeakReference(KelObj array, int32_t index, BXBool weak);
TOVK_API BXBool KelArrayIsWeakReference(KelObj array, int32_t index);

/* ---- Streams ---- */

enum {
  KelStmModeRaw,        /* the bytes as they are stored */
  KelStmModeDecrypted,  /* deciphered, still encoded by the stream's filters */
  KelStmModeDecoded,    /* the data itself */
  KelStmModeRawOwnData, /* the same three, never from the external file that the stream may name */
  KelStmModeDecryptedOwnData,
  KelStmModeDecodedOwnData
};

/* `start` -1: where the source stands. `length` -1: to its end. With `encode`, the source is encoded by the
 * filters that `attributes` names; otherwise it is taken as encoded already. Streams are always indirect. */
TOVK_API KelObj KelNewStream(KelDoc doc, BXBool indirect, BXStm source, int32_t start, BXBool encode,
                             KelObj attributes, KelObj encodeParams, int32_t length);
/* With `byReference` the source is read whenever the data is needed, and must stay open that long. */
TOVK_API KelObj KelNewStream64(KelDoc doc, BXBool indirect, BXStm source, int64_t start, BXBool encode,
                               KelObj attributes, KelObj encodeParams, int64_t length, BXBool byReference);
TOVK_API void KelStreamSetData(KelObj stream, BXStm source, int32_t start, BXBool encode, KelObj attributes,
                               KelObj encodeParams, int32_t length);
TOVK_API KelObj KelStreamDict(KelObj stream);
TOVK_API int32_t KelStreamLength(KelObj stream); /* of the stored data */
TOVK_API int64_t KelStreamLength64(KelObj stream);
TOVK_API int32_t KelStreamPos(KelObj stream);
TOVK_API uint64_t KelStreamPos64(KelObj stream);
TOVK_API BXStm KelStreamOpenStm(KelObj stream, uint32_t mode); /* close with BXStmClose */

/* ---- Any object ---- */

/* A dictionary hands over (key, value), an array (element, null), a stream (its dictionary, null). The
 * procedure returns 0 to stop, and then KelObjEnum does too. */
typedef BXBool (*KelObjEnumProc)(KelObj first, KelObj second, void* clientData);

TOVK_API BXBool KelObjEnum(KelObj obj, KelObjEnumProc procedure, void* clientData);
/* A copy in `target`. With `copyReferences` the objects that it refers to are copied too. */
TOVK_API KelObj KelObjCopy(KelObj obj, KelDoc target, BXBool copyReferences);
TOVK_API void KelObjDestroy(KelObj obj);
/* An acquired object survives the library's own clean-up, and cannot be destroyed. */
TOVK_API void KelObjAcquire(KelObj obj);
TOVK_API void KelObjRelease(KelObj obj);
TOVK_API void KelObjRefreshAfterLinearizedSave(KelObj* obj);

/* ---- Collections ----
 * The members of a collection are saved together in compressed object streams. */

typedef struct KelObjCollection {
  uint16_t reserved;
  uint8_t valid;
  uint8_t document;
  uint32_t index;
} KelObjCollection;

TOVK_API KelObjCollection KelNewObjCollection(KelDoc doc);
TOVK_API BXBool KelObjCollectionIsNull(KelObjCollection collection);
TOVK_API BXBool KelObjCollectionEqual(KelObjCollection a, KelObjCollection b);
TOVK_API int32_t KelObjCollectionSize(KelObjCollection collection);
TOVK_API BXBool KelObjCollectionEnum(KelObjCollection collection, KelObjEnumProc procedure, void* clientData);
TOVK_API BXBool KelObjAddToCollection(KelObjCollection collection, KelObj obj); /* 0: it may not join */
TOVK_API void KelObjRemoveFromCollection(KelObj obj);
TOVK_API KelObjCollection KelObjGetCollection(KelObj obj);
TOVK_API BXBool KelObjIsCompressed(KelObj obj);
TOVK_API BXBool KelObjGetCompressibility(KelObj obj);
TOVK_API void KelObjSetCompressibility(KelObj obj, BXBool compressible);

/* ---- Documents ---- */

enum { KelDocCreateInfo = 1 }; /* KelDocCreate: also an information dictionary */
enum { KelDocOpenRepair = 1 }; /* KelDocOpenParams.flags: rebuild a damaged file */

typedef struct KelDocOpenParams {
  size_t size; /* sizeof(KelDocOpenParams) */
  uint32_t flags;
  BXFileSys fileSys; /* NULL: the default file system */
  BXPathName path;
  const char* header; /* NULL: "%PDF-" */
  BXFile file;        /* an open file to read instead of the path; it stays open */
} KelDocOpenParams;

TOVK_API KelDoc KelDocCreate(uint32_t flags);
TOVK_API KelDoc KelDocOpenWithParams(const KelDocOpenParams* params);
TOVK_API void KelDocClose(KelDoc doc);
TOVK_API KelObj KelDocGetRoot(KelDoc doc);
TOVK_API KelObj KelDocGetInfoDict(KelDoc doc);
/* The two identifiers of the file; any pointer may be NULL. 0: the document has none. */
TOVK_API BXBool KelDocGetID(KelDoc doc, const char** changing, const char** permanent,
                            int32_t* changingLength, int32_t* permanentLength);
TOVK_API void KelDocSetDirty(KelDoc doc, BXBool dirty);
TOVK_API BXBool KelDocHasFullCompression(KelDoc doc);
TOVK_API BXBool KelDocHasPartialCompression(KelDoc doc);
TOVK_API BXBool KelDocEnumIndirect(KelDoc doc, KelObjEnumProc procedure, void* clientData);
TOVK_API void KelSetMaxDocStorage(int32_t bytes); /* object values held in memory per document; only grows */

/* The ends of the file's revisions, newest first. */
typedef BXBool (*KelDocEOFProc)(KelDoc doc, uint32_t position, void* clientData);
typedef BXBool (*KelDocEOFProc64)(KelDoc doc, uint64_t position, void* clientData);

TOVK_API BXBool KelDocEnumEOFs(KelDoc doc, KelDocEOFProc procedure, void* clientData);
TOVK_API BXBool KelDocEnumEOFs64(KelDoc doc, KelDocEOFProc64 procedure, void* clientData);
/* Whether the object's bytes in the file begin inside one of the ranges, which are pairs of start and end. */
TOVK_API BXBool KelDocObjIsWithinRange(KelObj obj, const int32_t* ranges, int32_t count);
TOVK_API BXBool KelDocObjIsWithinRange64(KelObj obj, const int64_t* ranges, int32_t count);

/* ---- Saving ---- */

enum {
  KelSaveFlagCollectGarbage = 0x0001, /* leave out what nothing refers to; changes the document */
  KelSaveFlagFull = 0x0002,           /* a whole new file; otherwise an update is appended */
  KelSaveFlagAdopt = 0x0004,          /* go on with the written file */
  KelSaveFlagHybrid = 0x0010,         /* object streams that older readers can do without */
  KelSaveFlagKeepXref = 0x0020,       /* KelDocSaveToFile: write cross-reference data */
  KelSaveFlagNoXref = 0x0040,
  KelSaveFlagForceIncremental = 0x0080, /* append even when the version changed */
  KelSaveFlagDecodeASCII85 = 0x0200,
  KelSaveFlagCompressStreams = 0x0400,
  KelSaveFlagReencodeLZW = 0x0800,
  KelSaveFlagUpdateFile = 0x1000,
  KelSaveFlagChainUpdates = 0x2000
};

typedef struct KelDocSaveParams {
  size_t size;          /* sizeof(KelDocSaveParams) */
  const char* header;   /* NULL: the header line of the document's version */
  const void* cryptKey; /* NULL: the file is not encrypted */
  uint32_t cryptKeyLength;
  const void* monitorProcs; /* a progress monitor's procedures, or NULL */
  void* monitorData;
  int32_t cryptVersion;
} KelDocSaveParams;

TOVK_API void KelDocSaveToFile(KelDoc doc, BXFile file, uint32_t flags, const KelDocSaveParams* params);
/* Without a file the update is appended to the document's own. */
TOVK_API void KelDocSaveWithParams(KelDoc doc, BXFile file, uint32_t flags, const KelDocSaveParams* params);

/* ---- Encryption ---- */

TOVK_API int32_t KelCryptGetVersion(void);
/* RC4 with the first five bytes of the key; both are the same operation. */
TOVK_API void KelEncryptData(const void* source, int32_t length, void* target, const void* key,
                             int32_t keyLength);
TOVK_API void KelDecryptData(const void* source, int32_t length, void* target, const void* key,
                             int32_t keyLength);
TOVK_API int32_t KelEncryptGetMaxKeyBytes(int32_t cryptVersion); /* -1: no such version */
TOVK_API int32_t KelDecryptGetMaxKeyBytes(int32_t cryptVersion);

#endif
