/* The objects of a PDF document.
 *
 * A KelObj is an 8-byte value, copied freely and never owned. Numbers, booleans, nulls and most names are
 * held in the value itself; everything else names an entry of its document. An indirect object has a number
 * of its own; a direct one is held by exactly one dictionary, array or stream.
 *
 *     BXExceptionFrame frame;
 *     BXPushExceptionFrame(&frame, NULL);
 *     if (_setjmp(frame.jump) == 0) {
 *       KelDoc objects = PDDocGetKelDoc(doc);
 *       KelDictPutKeyString(KelDocGetRoot(objects), "Lang", KelNewString(objects, 0, "en", 2));
 *       BXPopExceptionFrame();
 *     } else {
 *       ... frame.code says why
 *     }
 *
 * Reading a value of the wrong type raises, and so does an object that cannot be loaded from its file. A
 * reference to an object that is gone reads as the null object. These functions check no permissions. */
#ifndef TOVK_KEL_H
#define TOVK_KEL_H

#include "tovk/bx.h"

/* ---- Values ---- */

typedef struct KelDocRec* KelDoc;

/* Compare values with KelObjEqual or KelObjCmp, not by their fields. A value whose bytes are all zero is the
 * null object. */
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

/* The null object. */
TOVK_API KelObj KelNewNull(void);
/* An integer. With `indirect`, here and in the other constructors, the object gets a number of its own in
 * `doc`. `doc` may be NULL for direct integers, reals, booleans and the names of the PDF standard; otherwise
 * NULL raises kBXErrBadParameter. */
TOVK_API KelObj KelNewInteger(KelDoc doc, BXBool indirect, int32_t value);
/* An integer. One that needs more than 32 bits needs a document. */
TOVK_API KelObj KelNewInteger64(KelDoc doc, BXBool indirect, int64_t value);
/* A boolean. */
TOVK_API KelObj KelNewBoolean(KelDoc doc, BXBool indirect, BXBool value);
/* A real. Raises kBXErrOutOfRange for infinity and NaN, which no file can hold. */
TOVK_API KelObj KelNewFloat(KelDoc doc, BXBool indirect, float value);
/* A real, from a 16.16 number. It is stored as a float. */
TOVK_API KelObj KelNewFixed(KelDoc doc, BXBool indirect, BXFixed value);

/* The type of the object. An indirect object that is not in memory yet is loaded for this. */
TOVK_API KelType KelObjGetType(KelObj obj);
/* Whether the object has a number of its own. */
TOVK_API BXBool KelObjIsIndirect(KelObj obj);
/* The number of an indirect object. Raises kBXErrObjectRefuses for a direct one. */
TOVK_API int32_t KelObjGetID(KelObj obj);
/* The generation of an indirect object. Raises kBXErrObjectRefuses for a direct one. */
TOVK_API uint16_t KelObjGetGeneration(KelObj obj);
/* The object's document. Raises kBXErrObjectRefuses for a direct scalar, which belongs to none. */
TOVK_API KelDoc KelObjGetDoc(KelObj obj);
/* The indirect object with this number, or the null object. */
TOVK_API KelObj KelDocGetObjByID(KelDoc doc, int32_t number);
/* A hash for tables of objects: it is the same for direct objects that are KelObjEqual, and for all values
 * that name one indirect object. */
TOVK_API uint32_t KelObjHash(KelObj obj);
/* -1, 0 or 1, by an arbitrary but fixed order of objects. 0 is KelObjEqual. */
TOVK_API int32_t KelObjCmp(KelObj a, KelObj b);
/* Whether both are the same object, or equal direct scalars. Contents are not compared: two strings with the
 * same bytes differ. */
TOVK_API BXBool KelObjEqual(KelObj a, KelObj b);

/* The value of a boolean. */
TOVK_API BXBool KelBooleanValue(KelObj obj);
/* The value of a number; reals are rounded. Raises kBXErrOutOfRange when it does not fit. */
TOVK_API int32_t KelIntegerValue(KelObj obj);
/* Like KelIntegerValue, but with 64 bits. */
TOVK_API int64_t KelInteger64Value(KelObj obj);
/* The value of a number as 16.16. Raises kBXErrOutOfRange beyond +-32768. */
TOVK_API BXFixed KelFixedValue(KelObj obj);
/* The value of a number. */
TOVK_API float KelFloatValue(KelObj obj);
/* Whether a number is in the range that KelFixedValue converts. */
TOVK_API BXBool KelNumberIsWithinBXFixedRange(KelObj obj);
/* Whether a number is in the range that KelIntegerValue converts. */
TOVK_API BXBool KelNumberIsWithinBXInt32Range(KelObj obj);

/* ---- Names and strings ---- */

/* A name, from its atom. */
TOVK_API KelObj KelNewName(KelDoc doc, BXBool indirect, BXAtom name);
/* A name, from its text without the slash. It makes no atom, so the text is freed with the document. Raises
 * kBXErrTokenTooLong beyond 127 bytes. */
TOVK_API KelObj KelNewNameFromString(KelDoc doc, BXBool indirect, const char* name);
/* The atom of a name. */
TOVK_API BXAtom KelNameValue(KelObj obj);
/* The text of a name, zero-terminated; free it with BXfree. `length` may be NULL. */
TOVK_API char* KelCopyNameStringValue(KelObj obj, int32_t* length);

/* A string with a copy of the bytes, which may be any. */
TOVK_API KelObj KelNewString(KelDoc doc, BXBool indirect, const char* bytes, int32_t length);
/* The bytes of a string, decrypted, and their number (`length` may be NULL). They belong to the document, and
 * are valid until the string is destroyed or more than a few other strings have been read: copy what is
 * needed longer. */
TOVK_API const char* KelStringValue(KelObj obj, int32_t* length);
/* A copy of the bytes, followed by two zero bytes; free it with BXfree. `length` may be NULL. */
TOVK_API char* KelCopyStringValue(KelObj obj, int32_t* length);
/* Copies at most `size` bytes and returns `buffer`. It adds no zero byte, and overwrites the rest of the
 * buffer. Stores the length of the whole string in `length`, which must not be NULL; `buffer` may be NULL to
 * ask only for that. */
TOVK_API char* KelStringValueSafe(KelObj obj, char* buffer, int32_t size, int32_t* length);
/* Sets whether a save writes the string in hexadecimal form. Returns `hex`. */
TOVK_API BXBool KelStringSetHexFlag(KelObj obj, BXBool hex);
/* Whether the string is written in hexadecimal form. */
TOVK_API BXBool KelStringGetHexFlag(KelObj obj);

/* ---- Dictionaries ----
 * A stream stands for its dictionary. */

/* An empty dictionary. `capacity` is ignored, whatever its value. */
TOVK_API KelObj KelNewDict(KelDoc doc, BXBool indirect, int32_t capacity);
/* The value of a key, or the null object. */
TOVK_API KelObj KelDictGet(KelObj dict, BXAtom key);
/* Like KelDictGet, but with a name object as the key. */
TOVK_API KelObj KelDictGetKey(KelObj dict, KelObj key);
/* Like KelDictGet, but with the key as text without the slash. */
TOVK_API KelObj KelDictGetKeyString(KelObj dict, const char* key);
/* Whether the key has a value other than null. */
TOVK_API BXBool KelDictKnown(KelObj dict, BXAtom key);
/* Like KelDictKnown, but with a name object as the key. */
TOVK_API BXBool KelDictKnownKey(KelObj dict, KelObj key);
/* Like KelDictKnown, but with the key as text. */
TOVK_API BXBool KelDictKnownKeyString(KelObj dict, const char* key);
/* Sets the value of a key; the null object removes the key. Raises kBXErrHasContainer for a direct string,
 * array or dictionary that is in a container already, and for an object of another document: put a KelObjCopy
 * of it. */
TOVK_API void KelDictPut(KelObj dict, BXAtom key, KelObj value);
/* Like KelDictPut, but with a name object as the key. */
TOVK_API void KelDictPutKey(KelObj dict, KelObj key, KelObj value);
/* Like KelDictPut, but with the key as text. */
TOVK_API void KelDictPutKeyString(KelObj dict, const char* key, KelObj value);
/* Removes the key, if it is there. Its value is not destroyed, and may go into another container. */
TOVK_API void KelDictRemove(KelObj dict, BXAtom key);
/* Like KelDictRemove, but with a name object as the key. */
TOVK_API void KelDictRemoveKey(KelObj dict, KelObj key);
/* Like KelDictRemove, but with the key as text. */
TOVK_API void KelDictRemoveKeyString(KelObj dict, const char* key);
/* Marks or unmarks a key as weak. A save that collects garbage leaves out the direct values under weak keys,
 * and the indirect objects to which only weak references lead. */
TOVK_API void KelDictSetWeakReference(KelObj dict, const char* key, BXBool weak);
/* Whether the key is marked as weak. */
TOVK_API BXBool KelDictIsWeakReference(KelObj dict, const char* key);
/* The XMP packet under Metadata; an empty text when there is none. Destroy it with BXTextDestroy. */
TOVK_API BXText KelDictGetXAPMetadata(KelObj dict);
/* Stores an XMP packet as a new stream under Metadata; an empty text removes the key. The text stays the
 * caller's. In a document's catalog, what the packet changes is changed in the information dictionary too. */
TOVK_API void KelDictSetXAPMetadata(KelObj dict, BXText metadata);

/* ---- Arrays ---- */

/* An empty array with room for `capacity` elements. Raises kBXErrArrayBounds when that is negative. */
TOVK_API KelObj KelNewArray(KelDoc doc, BXBool indirect, int32_t capacity);
/* The number of elements. */
TOVK_API int32_t KelArrayLength(KelObj array);
/* The element at an index from 0; the null object out of range. */
TOVK_API KelObj KelArrayGet(KelObj array, int32_t index);
/* Sets an element. The array grows, with null objects, when the index is beyond its end. Raises
 * kBXErrArrayBounds for an index that is negative or beyond four million, and kBXErrHasContainer as
 * KelDictPut does. */
TOVK_API void KelArrayPut(KelObj array, int32_t index, KelObj value);
/* Inserts before `index`, or appends when that is beyond the end, however far. Raises as KelArrayPut does. */
TOVK_API void KelArrayInsert(KelObj array, int32_t index, KelObj value);
/* Removes the first element that is KelObjEqual to the value, if there is one. */
TOVK_API void KelArrayRemove(KelObj array, KelObj value);
/* Removes the element at an index; does nothing out of range. */
TOVK_API void KelArrayRemoveNth(KelObj array, int32_t index);
/* Marks or unmarks an element as weak (see KelDictSetWeakReference); does nothing out of range. */
TOVK_API void KelArraySetWeakReference(KelObj array, int32_t index, BXBool weak);
/* Whether the element is marked as weak. */
TOVK_API BXBool KelArrayIsWeakReference(KelObj array, int32_t index);

/* ---- Streams ---- */

enum {
  KelStmModeRaw,       /* the bytes as they are stored */
  KelStmModeDecrypted, /* decrypted, still encoded by the stream's filters */
  KelStmModeDecoded,   /* the data itself */
  /* The same three forms of the data in the stream itself. If the stream's F entry names an external file,
   * the modes above read that file instead. */
  KelStmModeRawOwnData,
  KelStmModeDecryptedOwnData,
  KelStmModeDecodedOwnData
};

/* A stream with a copy of the data of `source` (NULL: no data), which stays the caller's and may be closed
 * right away. `start` is where the data begins, -1 for the source's current position. `attributes` is a
 * direct dictionary that becomes the stream's, or the null object. With `encode`, `length` bytes (-1: all)
 * are encoded by its Filter with `encodeParams`, which are not stored, or with its DecodeParms if those are
 * null; for what image filters need, see PDEFilterSpec (tovk/pde/objects.h). Without `encode`, the whole rest
 * of the source is taken as encoded already. Raises kBXErrExpectedIndirect unless `indirect` is set, and
 * kBXErrSourceTooShort when the source has fewer bytes than `length`. */
TOVK_API KelObj KelNewStream(KelDoc doc, BXBool indirect, BXStm source, int32_t start, BXBool encode,
                             KelObj attributes, KelObj encodeParams, int32_t length);
/* Like KelNewStream, but with 64-bit positions. With `byReference`, a source that can seek is not copied: it
 * is read whenever the data is needed, and must stay open until the document is closed. */
TOVK_API KelObj KelNewStream64(KelDoc doc, BXBool indirect, BXStm source, int64_t start, BXBool encode,
                               KelObj attributes, KelObj encodeParams, int64_t length, BXBool byReference);
/* Replaces the data and the dictionary of a stream; the arguments are those of KelNewStream. Pass
 * KelStreamDict(stream) to keep the dictionary. */
TOVK_API void KelStreamSetData(KelObj stream, BXStm source, int32_t start, BXBool encode, KelObj attributes,
                               KelObj encodeParams, int32_t length);
/* The stream's dictionary. */
TOVK_API KelObj KelStreamDict(KelObj stream);
/* The Length of the data as it is stored, before decoding. Raises kBXErrOutOfRange from 2 GiB on. */
TOVK_API int32_t KelStreamLength(KelObj stream);
/* Like KelStreamLength, but with 64 bits. */
TOVK_API int64_t KelStreamLength64(KelObj stream);
/* The offset of the data in the document's file, counted from its "%PDF-". For data that is not in that file
 * yet, it is the offset in the temporary file or the source that holds it. Raises kBXErrFileTooBig from 2 GiB
 * on. */
TOVK_API int32_t KelStreamPos(KelObj stream);
/* Like KelStreamPos, but with 64 bits. */
TOVK_API uint64_t KelStreamPos64(KelObj stream);
/* Opens the data for reading, in a KelStmMode. Close it (BXStmClose) before a full save and PDDocClose. */
TOVK_API BXStm KelStreamOpenStm(KelObj stream, uint32_t mode);

/* ---- Any object ---- */

/* A dictionary passes (key, value), an array (element, null), a stream (its dictionary, null). The
 * procedure returns 0 to stop, and then KelObjEnum does too. */
typedef BXBool (*KelObjEnumProc)(KelObj first, KelObj second, void* clientData);

/* Calls the procedure for each entry of a container, which it may change meanwhile. Returns 0 when the
 * procedure stopped it. Objects of other types have no entries. */
TOVK_API BXBool KelObjEnum(KelObj obj, KelObjEnumProc procedure, void* clientData);
/* A copy in `target`, which may be the object's own document. It is indirect if the object is. With
 * `copyReferences` the indirect objects that the object refers to are copied too, each once. Without, the
 * copy refers to the same objects; in another document, it has null in their place. */
TOVK_API KelObj KelObjCopy(KelObj obj, KelDoc target, BXBool copyReferences);
/* Frees an object; references to it read as null from then on. Raises kBXErrObjectRefuses for an acquired
 * one. Objects need not be destroyed: they end with their document. */
TOVK_API void KelObjDestroy(KelObj obj);
/* Protects an object until KelObjRelease: it cannot be destroyed, and a save that collects garbage keeps it.
 * Calls are counted. */
TOVK_API void KelObjAcquire(KelObj obj);
/* Undoes one KelObjAcquire. Raises kBXErrAlreadyReleased when there was none. */
TOVK_API void KelObjRelease(KelObj obj);
/* Does nothing: object values stay valid through every save. */
TOVK_API void KelObjRefreshAfterLinearizedSave(KelObj* obj);

/* ---- Collections ----
 * The members of a collection are saved together in compressed object streams. */

typedef struct KelObjCollection {
  uint16_t reserved;
  uint8_t valid;
  uint8_t document;
  uint32_t index;
} KelObjCollection;

/* An empty collection, which lasts as long as the document; the null collection for NULL. PDDocSave groups
 * the objects itself, and a full one can leave the collection empty. */
TOVK_API KelObjCollection KelNewObjCollection(KelDoc doc);
/* Whether this is the null collection. */
TOVK_API BXBool KelObjCollectionIsNull(KelObjCollection collection);
/* Whether both are the same collection. */
TOVK_API BXBool KelObjCollectionEqual(KelObjCollection a, KelObjCollection b);
/* The number of members. */
TOVK_API int32_t KelObjCollectionSize(KelObjCollection collection);
/* Calls procedure(member, null) by rising object number. Returns 0 when the procedure stopped it. */
TOVK_API BXBool KelObjCollectionEnum(KelObjCollection collection, KelObjEnumProc procedure, void* clientData);
/* Returns whether the object is now a member. Direct objects, streams and objects that are not compressible
 * cannot join, nor can a member of another collection: take it out there first. */
TOVK_API BXBool KelObjAddToCollection(KelObjCollection collection, KelObj obj);
/* Takes an object out of its collection. Raises kBXErrExpectedCompressed when it is in none. */
TOVK_API void KelObjRemoveFromCollection(KelObj obj);
/* The object's collection. Raises kBXErrExpectedCompressed when it is in none. */
TOVK_API KelObjCollection KelObjGetCollection(KelObj obj);
/* Whether the object is in a collection, as every object from an object stream of the file is. */
TOVK_API BXBool KelObjIsCompressed(KelObj obj);
/* Whether a save may put the object into an object stream. At first it may do so with every indirect object
 * that is not a stream. */
TOVK_API BXBool KelObjGetCompressibility(KelObj obj);
/* Allows or forbids a save to put the object into an object stream. Forbidding it takes the object out of
 * its collection. */
TOVK_API void KelObjSetCompressibility(KelObj obj, BXBool compressible);

/* ---- Documents ---- */

/* A flag of KelDocCreate: make an information dictionary too. */
enum { KelDocCreateInfo = 1 };
/* Flags of KelDocOpenParams. */
enum {
  KelDocOpenRepair = 1,         /* if the file is damaged, search it for its objects */
  KelDocOpenExternalStreams = 2 /* as kPDDocOpenExternalStreams in tovk/pd/documents.h */
};

typedef struct KelDocOpenParams {
  size_t size; /* sizeof(KelDocOpenParams) */
  uint32_t flags;
  BXFileSys fileSys; /* NULL: the default file system */
  BXPathName path;
  const char* header; /* the text that begins the file's header; NULL: "%PDF-" */
  BXFile file;        /* an open file to read instead of the path, which may then be NULL; it stays open */
} KelDocOpenParams;

/* A document with an empty catalog and no page tree; PDDocCreate makes one with pages. Close it with
 * KelDocClose. */
TOVK_API KelDoc KelDocCreate(uint32_t flags);
/* Opens a file as bare objects: the catalog is not interpreted, and nothing is decrypted, so that an
 * encrypted file cannot be saved. Close it with KelDocClose. Raises kBXErrNeedsRepair for a damaged file
 * unless KelDocOpenRepair is set. */
TOVK_API KelDoc KelDocOpenWithParams(const KelDocOpenParams* params);
/* Closes a document from KelDocCreate or KelDocOpenWithParams, and frees all its objects. NULL is ignored.
 * Never pass the result of PDDocGetKelDoc: PDDocClose closes that. */
TOVK_API void KelDocClose(KelDoc doc);
/* The catalog. */
TOVK_API KelObj KelDocGetRoot(KelDoc doc);
/* The information dictionary, or the null object. */
TOVK_API KelObj KelDocGetInfoDict(KelDoc doc);
/* The two identifiers of the file, whose bytes stay the document's. Any pointer may be NULL. Returns 0 when
 * there are none. */
TOVK_API BXBool KelDocGetID(KelDoc doc, const char** changing, const char** permanent,
                            int32_t* changingLength, int32_t* permanentLength);
/* Sets or clears the mark of unsaved changes. */
TOVK_API void KelDocSetDirty(KelDoc doc, BXBool dirty);
/* Whether the file has cross-reference streams, and so needs a reader of PDF 1.5. */
TOVK_API BXBool KelDocHasFullCompression(KelDoc doc);
/* Whether the file is a hybrid: it has object streams that older readers can do without. */
TOVK_API BXBool KelDocHasPartialCompression(KelDoc doc);
/* Calls procedure(object, null) for each indirect object that is not null. Returns 0 when the procedure
 * stopped it. */
TOVK_API BXBool KelDocEnumIndirect(KelDoc doc, KelObjEnumProc procedure, void* clientData);
/* Raises the number of bytes of objects that each document of this thread keeps in memory; the rest goes to a
 * temporary file. A lower value than the current one is ignored. */
TOVK_API void KelSetMaxDocStorage(int32_t bytes);

/* Receives the end of a revision of the file, and returns 0 to stop. `position` is the offset after "%%EOF"
 * and one byte of white space, if that follows. Like all offsets of a PDF file, here and below, it counts
 * from "%PDF-". */
typedef BXBool (*KelDocEOFProc)(KelDoc doc, uint32_t position, void* clientData);
typedef BXBool (*KelDocEOFProc64)(KelDoc doc, uint64_t position, void* clientData);

/* Calls the procedure for each revision of the file, newest first. Returns 0 when the procedure stopped it.
 * Raises kBXErrBadParameter for a document without a file, and kBXErrFileError for a file from 2 GiB on. */
TOVK_API BXBool KelDocEnumEOFs(KelDoc doc, KelDocEOFProc procedure, void* clientData);
/* Like KelDocEnumEOFs, but with 64-bit offsets. */
TOVK_API BXBool KelDocEnumEOFs64(KelDoc doc, KelDocEOFProc64 procedure, void* clientData);

/* What changed since a revision. Plug-ins get it from selector 328 of the table "CoreTool":
 *
 *     void KelDocGetRevisionChanges(KelDoc doc, KelRevisionChanges* changes)
 *
 * Set `revisionEnd` to the end of the revision, as KelDocEnumEOFs64 reports it, and the other fields to 0:
 * they stay so for a document without a file. Unsaved changes count too. Free the arrays with BXfree; an
 * empty list is NULL. */
typedef struct KelObjIDItem {
  uint32_t number;
  uint16_t generation;
} KelObjIDItem;

typedef struct KelRevisionChanges {
  uint64_t revisionEnd;
  KelObjIDItem* added;
  uint32_t addedCount;
  KelObjIDItem* changed;
  uint32_t changedCount;
  KelObjIDItem* removed;
  uint32_t removedCount;
} KelRevisionChanges;
/* Whether an indirect object's bytes in the file begin inside one of the ranges. For an object in an object
 * stream, the bytes of that stream count. `ranges` holds `count` numbers, in pairs of start and end, neither
 * of which belongs to the range. False for an object that was changed. Raises kBXErrBadParameter for a direct
 * object. */
TOVK_API BXBool KelDocObjIsWithinRange(KelObj obj, const int32_t* ranges, int32_t count);
/* Like KelDocObjIsWithinRange, but with 64-bit offsets. */
TOVK_API BXBool KelDocObjIsWithinRange64(KelObj obj, const int64_t* ranges, int32_t count);

/* ---- Saving ---- */

/* What a save does. Without KelSaveFlagFull it is an update: it appends the changed objects to the file. */
enum {
  /* A full save leaves out the objects that nothing refers to. With KelSaveFlagAdopt they are destroyed in
   * the document too. */
  KelSaveFlagCollectGarbage = 0x0001,
  KelSaveFlagFull = 0x0002, /* write a whole new file */
  /* The document goes on with the written file, which must stay open until the document is closed. An update
   * implies this flag unless KelSaveFlagForceIncremental is set. With KelSaveFlagNoXref or
   * KelSaveFlagUpdateFile it is ignored. */
  KelSaveFlagAdopt = 0x0004,
  /* A full save that writes object streams makes a hybrid-reference file, which readers older than PDF 1.5
   * can open too. */
  KelSaveFlagHybrid = 0x0010,
  KelSaveFlagKeepXref = 0x0020, /* only for KelDocSaveToFile: write cross-reference data */
  KelSaveFlagNoXref = 0x0040,   /* a full save without object streams writes no cross-reference data */
  /* Append an update even if the document's version is no longer that of its file. */
  KelSaveFlagForceIncremental = 0x0080,
  KelSaveFlagDecodeASCII85 = 0x0200,   /* remove ASCII85Decode where it is a stream's first filter */
  KelSaveFlagCompressStreams = 0x0400, /* compress streams without a filter, except metadata */
  KelSaveFlagReencodeLZW = 0x0800,     /* replace LZWDecode by FlateDecode */
  /* Write the changed objects into a separate file, with no copy of the document's own file before them. The
   * `file` of the save must be neither NULL nor the document's own, and KelSaveFlagFull is ignored.
   * PDDocOpenParams.updatePath reads such a file. */
  KelSaveFlagUpdateFile = 0x1000,
  /* With KelSaveFlagUpdateFile: the file has the changes up to the last such save; append the later ones. */
  KelSaveFlagChainUpdates = 0x2000
};

typedef struct KelDocSaveParams {
  size_t size; /* sizeof(KelDocSaveParams) */
  /* The first line of a new file, without its line end; NULL: "%PDF-" and the document's version, or that of
   * an update file. */
  const char* header;
  /* The key of the document's encryption dictionary. With NULL, a full save writes the file unencrypted, and
   * an update is encrypted like its file. */
  const void* cryptKey;
  uint32_t cryptKeyLength;  /* in bytes */
  const void* monitorProcs; /* a BXProgressMonitorProcs, or NULL */
  void* monitorData;        /* the client data of those procedures */
  int32_t cryptVersion;     /* the V of the encryption dictionary; 0 means 1 */
} KelDocSaveParams;

/* Like KelDocSaveWithParams, but with KelSaveFlagNoXref UNLESS KelSaveFlagKeepXref is set. Readers have to
 * repair a file without cross-reference data. */
TOVK_API void KelDocSaveToFile(KelDoc doc, BXFile file, uint32_t flags, const KelDocSaveParams* params);
/* Writes the objects to an open file, which stays the caller's; NULL stands for the document's own file.
 * `params` may be NULL. A full save to a file that is not empty puts a new file in its place, and `file`
 * still reads the old one. An update can only be appended to the document's own file or to a copy of it,
 * unless KelSaveFlagUpdateFile is set.
 *
 * For the objects of a PDDoc use PDDocSaveWithParams, which also writes back edited pages and fonts. Raises
 * kBXErrBadParameter for a key without an encryption dictionary and for an update file that is NULL or the
 * document's own, kBXErrNeedsFullSave when an update cannot hold the changes, and kBXErrFileChanged if
 * another program has rewritten the document's file or, for a save to that file, replaced it. */
TOVK_API void KelDocSaveWithParams(KelDoc doc, BXFile file, uint32_t flags, const KelDocSaveParams* params);

/* ---- Encryption ---- */

/* The highest version of encryption (V) that can be written: 4. */
TOVK_API int32_t KelCryptGetVersion(void);
/* RC4 with the first five bytes of the key, for old formats; it is not secure. `target` gets `length`
 * bytes. */
TOVK_API void KelEncryptData(const void* source, int32_t length, void* target, const void* key,
                             int32_t keyLength);
/* The same operation as KelEncryptData. */
TOVK_API void KelDecryptData(const void* source, int32_t length, void* target, const void* key,
                             int32_t keyLength);
/* The longest key in bytes for writing a version of encryption; -1 when there is no such version. */
TOVK_API int32_t KelEncryptGetMaxKeyBytes(int32_t cryptVersion);
/* The longest key in bytes for reading a version of encryption; -1 when there is no such version. */
TOVK_API int32_t KelDecryptGetMaxKeyBytes(int32_t cryptVersion);

#endif
