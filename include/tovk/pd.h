/* The documents of PDF files: opening and saving them, their pages, and what they say about themselves.
 *
 *     BXPathName path = BXPathFromPlatformPath("report.pdf");
 *     PDDoc doc = PDDocOpen(path, NULL, NULL, 1);
 *     printf("%d pages\n", PDDocGetNumPages(doc));
 *     PDDocClose(doc);
 *     BXFileSysReleasePathName(NULL, path);
 *
 * Documents, pages and everything about them belong to the thread that opened them. What is acquired or
 * opened is released or closed as often. */
#ifndef TOVK_PD_H
#define TOVK_PD_H

#include "tovk/kel.h"

typedef struct PDDocRec* PDDoc;
typedef struct PDPageRec* PDPage;

/* Views of objects: passed by value, owned by their document. */
typedef KelObj PDNameTree;
typedef KelObj PDNumTree;
typedef KelObj PDPageLabel;
typedef KelObj PDAnnot;
typedef KelObj PDBookmark;
typedef KelObj PDThread;
typedef KelObj PDFileSpec;
typedef KelObj PDViewDest;
typedef KelObj PDTrans;
typedef struct PDThumbRec* PDThumb;
typedef struct PDOCContextRec* PDOCContext; /* which optional content shows */

/* ---- Opening, creating and closing ---- */

enum { kPDDocCreateNoMetadata = 0x1 }; /* the document keeps no information about itself */

typedef struct PDDocCreateParams {
  uint32_t size; /* sizeof(PDDocCreateParams) */
  uint32_t flags;
} PDDocCreateParams;

/* Called for a document that needs a password: gets one, calls PDDocAuthorize as often as it takes, and
 * answers whether to go on. Only an authorised document opens. */
typedef BXBool (*PDAuthProc)(PDDoc doc, void* clientData);

enum { kPDDocOpenRepair = 0x1 };

typedef struct PDDocOpenParams {
  size_t size; /* sizeof(PDDocOpenParams) */
  uint32_t flags;
  BXFileSys fileSys; /* NULL: the default one */
  BXPathName path;
  BXFile file; /* an open file to read instead of the path; it must outlive the document */
  PDAuthProc authorize;
  void* clientData;
  BXFileSys updateFileSys; /* a file with changes to the document */
  BXPathName updatePath;
} PDDocOpenParams;

TOVK_API PDDoc PDDocCreate(void);
TOVK_API PDDoc PDDocCreateWithParams(const PDDocCreateParams* params);
/* A file that is open already gives the same document again; close it as often. */
TOVK_API PDDoc PDDocOpen(BXPathName path, BXFileSys fileSys, PDAuthProc authorize, BXBool repair);
TOVK_API PDDoc PDDocOpenEx(BXPathName path, BXFileSys fileSys, PDAuthProc authorize, void* clientData,
                           BXBool repair);
TOVK_API PDDoc PDDocOpenFromBXFile(BXFile file, PDAuthProc authorize, BXBool repair);
TOVK_API PDDoc PDDocOpenFromBXFileEx(BXFile file, PDAuthProc authorize, void* clientData, BXBool repair);
TOVK_API PDDoc PDDocOpenWithParams(const PDDocOpenParams* params);
TOVK_API void PDDocSync(PDDoc doc); /* reads it again from its file; it must have no unsaved changes */
TOVK_API void PDDocAcquire(PDDoc doc);
TOVK_API void PDDocRelease(PDDoc doc);
TOVK_API void PDDocClose(PDDoc doc);

typedef BXBool (*PDDocEnumProc)(PDDoc doc, void* clientData); /* 0 stops */
TOVK_API void PDEnumDocs(PDDocEnumProc procedure, void* clientData);

enum { kPDDocModified = 0x1, kPDDocNewerMajorVersion = 0x20, kPDDocLinearized = 0x400 };

TOVK_API uint32_t PDDocGetFlags(PDDoc doc);
TOVK_API void PDDocSetFlags(PDDoc doc, uint32_t flags);
TOVK_API void PDDocClearFlags(PDDoc doc, uint32_t flags);
TOVK_API KelDoc PDDocGetKelDoc(PDDoc doc);
TOVK_API PDDoc PDDocFromKelDoc(KelDoc doc);
TOVK_API BXFile PDDocGetFile(PDDoc doc); /* NULL for a new document */

/* ---- Saving ---- */

enum {                    /* save flags */
       kPDSaveFull = 0x1, /* a whole new file; without it the document's own file gets an update, if it can */
       kPDSaveLinearized = 0x2, /* for reading over a network; always a whole new file */
       kPDSaveAdopt = 0x4,      /* the document goes on with the written file; always so for its own file */
       kPDSaveKeepIncremental = 0x40, /* an update, although the version changed */
       kPDSaveOptimizeJBIG2 = 0x200,
       kPDSaveUpdateFile = 0x1000 /* the changes alone, as PDDocOpenParams.updatePath reads them */
};

enum { /* which objects go into compressed object streams */
       kPDSaveCompressAll = 0x2,
       kPDSaveCompressStructure = 0x4, /* what only tagged documents have: older readers can do without */
       kPDSaveNoLZW = 0x20
};

enum { /* optimisations */
       kPDSaveMergeFonts = 0x1,
       kPDSaveRemoveDuplicates = 0x2,
       kPDSaveConsolidateBackgrounds = 0x4,
       kPDSaveHybrid = 0x8, /* readers that know no object streams see the document too */
       kPDSaveDecodeASCII85 = 0x10,
       kPDSaveCompressStreams = 0x20,
       kPDSaveReencodeLZW = 0x40
};

/* Makes an object report where it was written. */
typedef struct PDSavePositionsRec {
  uint32_t size;
  BXBool (*reportPosition)(KelObj obj, BXBool on);
} PDSavePositionsRec;

typedef struct PDDocSaveParamsRec {
  uint32_t size; /* sizeof(PDDocSaveParamsRec); the fields up to `optimizations` are required */
  uint32_t flags;
  BXPathName path; /* NULL: the document's own file */
  BXFileSys fileSys;
  const BXProgressMonitorProcs* monitor;
  void* monitorData;
  BXCancelProc cancel;
  void* cancelData;
  uint16_t major; /* the version of the file, 1.3 to 1.6; 0: the document's */
  uint16_t minor;
  uint32_t compression;
  uint32_t optimizations;

  uint32_t revisions; /* an update takes the place of so many earlier ones */
  void (*written)(KelObj obj, uint32_t offset, uint32_t length,
                  void* clientData); /* for objects that ask for it */
  void* writtenData;
  void (*offerPositions)(const PDSavePositionsRec* offer,
                         void* clientData); /* called before anything is written */
  void* offerData;
  uint16_t plainMetadata;  /* metadata that is not made to be changed in place */
  int32_t metadataPadding; /* 0: as much as is usual */
} PDDocSaveParamsRec;

/* A file that exists is replaced in one step, when the new one is complete: a save that fails changes neither
 * the file nor the document. Both go through the table "PDModel", where a plug-in may put procedures of its
 * own. */
TOVK_API void PDDocSave(PDDoc doc, uint32_t flags, BXPathName path, BXFileSys fileSys,
                        const BXProgressMonitorProcs* monitor, void* monitorData);
TOVK_API void PDDocSaveWithParams(PDDoc doc, const PDDocSaveParamsRec* params);
/* What these do when no plug-in has replaced them. */
TOVK_API void PDDocSaveImpl(PDDoc doc, uint32_t flags, BXPathName path, BXFileSys fileSys,
                            const BXProgressMonitorProcs* monitor, void* monitorData);
TOVK_API void PDDocSaveWithParamsImpl(PDDoc doc, const PDDocSaveParamsRec* params);
/* The bytes of the document's file as they are, without its changes. */
TOVK_API void PDDocCopyToFile(PDDoc doc, BXPathName path, BXFileSys fileSys,
                              const BXProgressMonitorProcs* monitor, void* monitorData);

/* ---- What a document says about itself ---- */

enum { /* page modes */
       kPDPageModeNone = 0,
       kPDPageModeUseNone = 1,
       kPDPageModeUseThumbs = 2,
       kPDPageModeUseOutlines = 3,
       kPDPageModeFullScreen = 4,
       kPDPageModeUseOC = 6,
       kPDPageModeUseAttachments = 7
};

enum { /* page layouts */
       kPDLayoutNone,
       kPDLayoutSinglePage,
       kPDLayoutOneColumn,
       kPDLayoutTwoColumnLeft,
       kPDLayoutTwoColumnRight,
       kPDLayoutTwoPageLeft,
       kPDLayoutTwoPageRight
};

TOVK_API void PDDocGetVersion(PDDoc doc, uint16_t* major, uint16_t* minor);
/* The identifiers of the file: 0 the permanent one, 1 the one that each save changes. Answers the bytes
 * copied. */
TOVK_API int32_t PDDocGetID(PDDoc doc, int32_t which, uint8_t* buffer, int32_t size);
TOVK_API int32_t PDDocGetPageMode(PDDoc doc);
TOVK_API void PDDocSetPageMode(PDDoc doc, int32_t mode);
TOVK_API BXBool PDDocGetFullScreen(PDDoc doc);
TOVK_API void PDDocSetFullScreen(PDDoc doc, BXBool on);
TOVK_API int32_t PDDocGetPageLayout(PDDoc doc);
TOVK_API void PDDocSetPageLayout(PDDoc doc, int32_t layout);
TOVK_API KelObj
PDDocGetOpenAction(PDDoc doc); /* an action or a destination; the null object when there is none */
TOVK_API void PDDocSetOpenAction(PDDoc doc, KelObj action);
TOVK_API void PDDocRemoveOpenAction(PDDoc doc);

/* Keys are "Title", "Author", "Subject", "Keywords", "Creator", "Producer", "CreationDate", "ModDate" and
 * others. Values are PDF text strings. Without a buffer PDDocGetInfo answers the length; with one, the bytes
 * copied. */
TOVK_API int32_t PDDocGetInfo(PDDoc doc, const char* key, char* buffer, int32_t size);
TOVK_API void PDDocSetInfo(PDDoc doc, const char* key, const char* value, int32_t length);
TOVK_API BXAtom PDDocGetTrapped(PDDoc doc); /* BXAtomNull when nothing is said */
TOVK_API void PDDocSetTrapped(PDDoc doc, BXAtom trapped);

/* XMP metadata. Destroy the texts with BXTextDestroy. */
TOVK_API BXText PDDocGetXAPMetadata(PDDoc doc);
TOVK_API void PDDocSetXAPMetadata(PDDoc doc, BXText metadata);
TOVK_API BXText PDDocGetXAPMetadataProperty(PDDoc doc, BXText nameSpace, BXText path);
TOVK_API void PDDocSetXAPMetadataProperty(PDDoc doc, BXText nameSpace, BXText prefix, BXText path,
                                          BXText value);
TOVK_API void PDDocCalculateImplicitMetadata(PDDoc doc);
TOVK_API BXText PDDocGetMergedXAPKeywords(PDDoc doc);
TOVK_API void PDDocMergeXAPKeywords(PDDoc doc);

/* ---- Security ---- */

enum { /* permission words */
       kPDPermOpen = 0x1,
       kPDPermOwner = 0x2
};

enum { /* what an operation touches */
       kPDPermObjDocument = 1,
       kPDPermObjPage,
       kPDPermObjLink,
       kPDPermObjBookmark,
       kPDPermObjThumbnail,
       kPDPermObjAnnotation,
       kPDPermObjForm,
       kPDPermObjSignature
};

enum { /* operations */
       kPDPermOprAll = 1,
       kPDPermOprCreate = 2,
       kPDPermOprDelete = 3,
       kPDPermOprModify = 4,
       kPDPermOprCopy = 5,
       kPDPermOprAccessible = 6,
       kPDPermOprSelect = 7,
       kPDPermOprOpen = 8,
       kPDPermOprSecure = 9,
       kPDPermOprPrintHigh = 10,
       kPDPermOprPrintLow = 11,
       kPDPermOprFillIn = 12,
       kPDPermOprRotate = 13,
       kPDPermOprCrop = 14,
       kPDPermOprSummarize = 15,
       kPDPermOprInsert = 16,
       kPDPermOprReplace = 17,
       kPDPermOprReorder = 18,
       kPDPermOprFullSave = 19,
       kPDPermOprImport = 20,
       kPDPermOprExport = 21
};

enum { /* answers to a permission request */
       kPDPermGranted = 0,
       kPDPermNoSuchObject = 1,
       kPDPermNoSuchOperation = 2,
       kPDPermNotApplicable = 3, /* the object has no such operation */
       kPDPermDenied = 0xFFFF
};

/* A security handler, registered under the name that encryption dictionaries call it by. Only `size` and
 * `authorize` are required; a procedure beyond the size, or NULL, is absent. */
typedef struct PDCryptFilterProcs {
  uint32_t size;
  bool (*authorize)(KelDoc doc, BXAtom filter);
  int32_t (*getKey)(KelDoc doc, BXAtom filter,
                    const uint8_t** key); /* answers the length; the key stays yours */
  void (*getInfo)(void* first, void* second, void* info);
} PDCryptFilterProcs;

typedef struct PDCryptHandlerRec {
  uint32_t size; /* sizeof(PDCryptHandlerRec) */
  /* Answers the permission word: which of the wanted ones (1 open, 2 owner, 3 both) the data proves, and
   * rights. */
  uint32_t (*authorize)(PDDoc doc, const void* authData, uint32_t wanted);
  void* reserved2;
  void* reserved3;
  void* (*newSecurityData)(PDDoc doc, KelObj encryptDict); /* read, or the defaults for the null object */
  void (*validateSecurityData)(PDDoc doc, void* data);
  BXBool (*updateSecurityData)(PDDoc doc, void* ignored, void** data);
  void (*newCryptData)(PDDoc doc, uint8_t** key, int32_t* length);
  void (*fillEncryptDict)(PDDoc doc, KelObj encryptDict);
  void* reserved9;
  void* reserved10;
  void* reserved11;
  void (*freeCryptData)(PDDoc doc, uint8_t* key);
  void (*newCryptDataEx)(PDDoc doc, uint8_t** key, int32_t* length, int32_t* version);
  int32_t (*permRequest)(PDDoc doc, int32_t object, int32_t operation, const void* authData); /* 0: granted */
  void* reserved15;
  void* reserved16;
  void (*freeSecurityData)(PDDoc doc, void* data);
  void* reserved18;
  void* reserved19;
  const PDCryptFilterProcs* cryptFilter;
  void (*getNewPermissions)(PDDoc doc, uint16_t (*matrix)[10][29], int32_t* version);
  bool (*encryptsMetadata)(PDDoc doc);
  void* reserved23;
} PDCryptHandlerRec;

/* The security data of documents with passwords, handler "Standard". To protect a document at its next full
 * save:
 *
 *     PDDocSetNewCryptHandler(doc, BXAtomFromString("Standard"));
 *     StdSecData* data = PDDocNewSecurityData(doc);
 *     data->newOwnerPassword = data->hasOwnerPassword = 1;
 *     strcpy(data->ownerPassword, "...");
 *     data->permissions = kPDPermPrint | kPDPermCopy;
 *     PDDocSetNewSecurityData(doc, data);
 */
enum { /* its permission word, beside kPDPermOpen and kPDPermOwner */
       kPDPermPrint = 0x4,
       kPDPermEdit = 0x8,
       kPDPermCopy = 0x10,
       kPDPermEditNotes = 0x20,
       kPDPermFillForms = 0x100,
       kPDPermAccessible = 0x200,
       kPDPermAssemble = 0x400,
       kPDPermPrintHighQuality = 0x800
};

enum { kPDCryptRC4 = 2, kPDCryptAES = 6 };

typedef struct StdSecData {
  uint32_t size;            /* sizeof(StdSecData) */
  uint16_t newUserPassword; /* set it when you give another one */
  uint16_t hasUserPassword;
  char userPassword[256];
  uint16_t newOwnerPassword;
  uint16_t hasOwnerPassword;
  char ownerPassword[256];
  uint32_t permissions;
  int32_t keyLength; /* in bytes, 5 to 16 */
  int32_t revision;  /* 2, 3, or 4 with a cryptMethod */
  uint16_t encryptMetadata;
  uint16_t reserved;
  int32_t cryptMethod;
  uint16_t embeddedFilesOnly;
} StdSecData;

TOVK_API void PDRegisterCryptHandler(const PDCryptHandlerRec* handler, const char* name);
TOVK_API void PDRegisterCryptHandlerEx(const PDCryptHandlerRec* handler, const char* name, void* clientData);
TOVK_API BXAtom PDDocGetCryptHandler(PDDoc doc); /* BXAtomNull: the document is not encrypted */
TOVK_API void* PDDocGetCryptHandlerClientData(PDDoc doc);
TOVK_API void* PDDocGetSecurityData(PDDoc doc);
/* For documents with passwords the authentication data is the password, a zero-terminated string. */
TOVK_API uint32_t PDDocAuthorize(PDDoc doc, uint32_t wanted, const void* authData);
TOVK_API uint32_t PDDocGetPermissions(PDDoc doc);
TOVK_API int32_t PDDocPermRequest(PDDoc doc, int32_t object, int32_t operation,
                                  const void* authData); /* 0: granted */
TOVK_API int32_t PDDocPermRequestNoUB(PDDoc doc, int32_t object, int32_t operation, const void* authData);

/* The security of the next full save. */
TOVK_API BXAtom PDDocGetNewCryptHandler(PDDoc doc);
TOVK_API void PDDocSetNewCryptHandler(PDDoc doc, BXAtom handler); /* BXAtomNull: do not encrypt */
TOVK_API void PDDocSetNewCryptHandlerEx(PDDoc doc, BXAtom handler, void* clientData);
TOVK_API void* PDDocNewSecurityData(PDDoc doc); /* fill it and give it to PDDocSetNewSecurityData */
TOVK_API void PDDocSetNewSecurityData(PDDoc doc, const void* data);
TOVK_API void* PDDocGetNewSecurityData(PDDoc doc);
TOVK_API BXBool PDDocGetNewSecurityInfo(PDDoc doc, uint16_t (*matrix)[10][29], int32_t* version);
TOVK_API void PDDocSetNewCryptFilterMethod(PDDoc doc, BXAtom filter, BXAtom method);
TOVK_API void PDDocSetNewCryptFilterData(PDDoc doc, BXAtom filter, const uint8_t* key, int32_t length);
TOVK_API void PDDocSetNewDefaultFilters(PDDoc doc, BXAtom streamFilter, BXAtom stringFilter);
TOVK_API bool PDCryptAuthorizeFilterAccess(PDDoc doc, BXAtom filter);

/* A handler that binds a document beside its security handler: it is asked when the document's Perms
 * dictionary has an entry of its name and `applies` says so. `release` may be NULL. */
typedef struct PDPermHandlerRec {
  uint32_t size; /* sizeof(PDPermHandlerRec) */
  BXBool (*applies)(PDDoc doc, KelObj entry);
  int32_t (*request)(PDDoc doc, int32_t object, int32_t operation, const void* authData); /* 0: granted */
  void (*release)(PDDoc doc);
} PDPermHandlerRec;

TOVK_API bool PDDocIsSigned(PDDoc doc);
TOVK_API bool PDDocIsCertified(PDDoc doc);
TOVK_API void PDDocRemoveAllSignatures(PDDoc doc);

/* ---- Pages ---- */

enum { kPDBeforeFirstPage = -1, kPDLastPage = -2, kPDAllPages = -3 };

TOVK_API int32_t PDDocGetNumPages(PDDoc doc);
TOVK_API PDPage PDDocAcquirePage(PDDoc doc, int32_t index); /* from 0 */
TOVK_API PDPage PDPageAcquirePage(PDPage page);
TOVK_API void PDPageRelease(PDPage page);
TOVK_API PDPage PDDocCreatePage(PDDoc doc, int32_t after, BXFixedRect mediaBox);
TOVK_API void PDDocDeletePages(PDDoc doc, int32_t first, int32_t last, const BXProgressMonitorProcs* monitor,
                               void* clientData);

TOVK_API PDDoc PDPageGetDoc(PDPage page);
TOVK_API int32_t PDPageGetNumber(PDPage page);
TOVK_API KelObj PDPageGetKelObj(PDPage page);
TOVK_API KelObj PDPageGetKelResources(PDPage page);
TOVK_API KelObj PDDocGetPageObjByNum(PDDoc doc, int32_t index);
TOVK_API int32_t PDPageNumFromKelObj(KelObj page); /* -1: no page of its document */
TOVK_API void PDPageNotifyContentsDidChange(PDPage page);
TOVK_API void PDPageNotifyContentsDidChangeEx(PDPage page, BXBool invalidateViews);

/* Boxes are in units of the page, 1/72 inch unless it says otherwise. */
TOVK_API void PDPageGetMediaBox(PDPage page, BXFixedRect* box);
TOVK_API void PDPageSetMediaBox(PDPage page, BXFixedRect box);
TOVK_API void PDPageGetCropBox(PDPage page, BXFixedRect* box);
TOVK_API void PDPageSetCropBox(PDPage page, BXFixedRect box);
/* MediaBox, CropBox, BleedBox, TrimBox or ArtBox. Answers whether the page has that box; `box` is filled
 * anyway. */
TOVK_API BXBool PDPageGetBox(PDPage page, BXAtom name, BXFixedRect* box);
TOVK_API void PDPageSetBox(PDPage page, BXAtom name, BXFixedRect box);
TOVK_API void PDPageGetSize(PDPage page, BXFixed* width, BXFixed* height); /* as it is seen, turned */
TOVK_API int32_t PDPageGetRotate(PDPage page);
TOVK_API void PDPageSetRotate(PDPage page, int32_t degrees);
TOVK_API float PDPageGetUserUnitSize(PDPage page);
TOVK_API void PDPageSetUserUnitSize(PDPage page, float size);
TOVK_API void PDPageSetKelGroup(PDPage page, KelObj group);

/* ---- Page resources and contents ---- */

TOVK_API void PDPageAddKelResource(PDPage page, const char* category, const char* name, KelObj resource);
TOVK_API void PDPageRemoveKelResource(PDPage page, const char* category, const char* name);
TOVK_API void PDPageAddKelContents(PDPage page, KelObj contents);
TOVK_API void PDPageRemoveKelContents(PDPage page);

/* ---- Page labels ---- */

TOVK_API PDPageLabel PDPageLabelNew(PDDoc doc, BXAtom style, const char* prefix, int32_t prefixLength,
                                    int32_t start);
TOVK_API PDPageLabel PDPageLabelFromKelObj(KelObj obj);
TOVK_API KelObj PDPageLabelGetKelObj(PDPageLabel label);
TOVK_API BXBool PDPageLabelIsValid(PDPageLabel label);
TOVK_API BXBool PDPageLabelEqual(PDPageLabel a, PDPageLabel b);
TOVK_API BXAtom PDPageLabelGetStyle(PDPageLabel label);
TOVK_API const char* PDPageLabelGetPrefix(PDPageLabel label, int32_t* length);
TOVK_API int32_t PDPageLabelGetStart(PDPageLabel label);
/* The label in force on a page, and the page where it begins. */
TOVK_API PDPageLabel PDDocGetPageLabel(PDDoc doc, int32_t index, int32_t* first);
TOVK_API void PDDocSetPageLabel(PDDoc doc, int32_t index, PDPageLabel label);
TOVK_API void PDDocRemovePageLabel(PDDoc doc, int32_t index);
TOVK_API int32_t PDDocGetLabelForPageNum(PDDoc doc, int32_t index, char* buffer, int32_t size);
TOVK_API void PDDocGetLabelForPageNumEx(PDDoc doc, int32_t index, BXText label);
TOVK_API int32_t PDDocFindPageNumForLabel(PDDoc doc, const char* label); /* -1: none */
TOVK_API int32_t PDDocFindPageNumForLabelEx(PDDoc doc, BXText label);

/* ---- Name trees and number trees ---- */

typedef BXBool (*PDTreeEnumProc)(KelObj key, KelObj value, void* clientData); /* 0 stops */

TOVK_API PDNameTree PDNameTreeNew(PDDoc doc);
TOVK_API PDNameTree PDNameTreeFromKelObj(KelObj obj);
TOVK_API KelObj PDNameTreeGetKelObj(PDNameTree tree);
TOVK_API BXBool PDNameTreeIsValid(PDNameTree tree);
TOVK_API BXBool PDNameTreeEqual(PDNameTree a, PDNameTree b);
TOVK_API BXBool PDNameTreeGet(PDNameTree tree, const char* key, int32_t length, KelObj* value);
TOVK_API void PDNameTreePut(PDNameTree tree, KelObj key, KelObj value);
TOVK_API void PDNameTreeRemove(PDNameTree tree, const char* key, int32_t length);
TOVK_API BXBool PDNameTreeEnum(PDNameTree tree, PDTreeEnumProc procedure, void* clientData);
TOVK_API void PDNameTreeNotifyNameAdded(PDNameTree tree, KelObj key, KelObj value);
TOVK_API void PDNameTreeNotifyNameRemoved(PDNameTree tree, KelObj key);

TOVK_API PDNumTree PDNumTreeNew(PDDoc doc);
TOVK_API PDNumTree PDNumTreeFromKelObj(KelObj obj);
TOVK_API KelObj PDNumTreeGetKelObj(PDNumTree tree);
TOVK_API BXBool PDNumTreeIsValid(PDNumTree tree);
TOVK_API BXBool PDNumTreeEqual(PDNumTree a, PDNumTree b);
TOVK_API BXBool PDNumTreeGet(PDNumTree tree, int32_t key, KelObj* value);
TOVK_API void PDNumTreePut(PDNumTree tree, int32_t key, KelObj value);
TOVK_API void PDNumTreeRemove(PDNumTree tree, int32_t key);
TOVK_API BXBool PDNumTreeEnum(PDNumTree tree, PDTreeEnumProc procedure, void* clientData);

/* The trees of the document's Names dictionary, by name: "Dests", "EmbeddedFiles", "JavaScript" ... */
TOVK_API PDNameTree PDDocGetNameTree(PDDoc doc, BXAtom name);
TOVK_API PDNameTree PDDocCreateNameTree(PDDoc doc, BXAtom name);
TOVK_API void PDDocRemoveNameTree(PDDoc doc, BXAtom name);

/* ---- Files that documents name or hold ---- */

/* Takes over the conversion between file specifications and paths for the file systems of a client. */
typedef struct PDFileSpecHandlerRec {
  uint32_t size; /* sizeof(PDFileSpecHandlerRec) */
  KelObj (*newFromPath)(void* clientData, PDDoc doc, BXPathName path, BXPathName relativeTo);
  BXPathName (*acquirePath)(void* clientData, PDFileSpec spec, BXPathName relativeTo);
  void* reserved;
  BXFileSys fileSys; /* of specifications that name this handler's file system */
} PDFileSpecHandlerRec;

TOVK_API void PDRegisterFileSpecHandler(BXFileSys fileSys, const PDFileSpecHandlerRec* handler,
                                        void* clientData);
TOVK_API void PDRegisterFileSpecHandlerByName(BXAtom fileSysName, BXFileSys fileSys,
                                              const PDFileSpecHandlerRec* handler, void* clientData);
TOVK_API BXBool PDFileSpecIsValid(PDFileSpec spec);
TOVK_API PDFileSpec PDFileSpecFromKelObj(KelObj obj);
TOVK_API KelObj PDFileSpecGetKelObj(PDFileSpec spec);
TOVK_API PDDoc PDFileSpecGetDoc(PDFileSpec spec);
TOVK_API BXAtom PDFileSpecGetFileSysName(PDFileSpec spec);
TOVK_API BXFileSys PDFileSpecGetFileSys(PDFileSpec spec); /* NULL: a file system that nobody registered */
/* The path as the document has it. Answers its length; at most `size` - 1 bytes are copied. */
TOVK_API int32_t PDFileSpecGetDIPath(PDFileSpec spec, char* buffer, int32_t size);
TOVK_API BXPathName PDFileSpecAcquireBXPath(PDFileSpec spec,
                                            BXPathName relativeTo); /* release it; may be NULL */
TOVK_API PDFileSpec PDFileSpecNewFromBXPath(PDDoc doc, BXFileSys fileSys, BXPathName path,
                                            BXPathName relativeTo);

/* ---- Destinations ---- */

#define kPDUnspecified ((BXFixed)INT32_MIN) /* a coordinate or zoom that stays as it is */

/* A page and how to show it. Fit types are XYZ, Fit, FitH, FitV, FitR, FitB, FitBH and FitBV. */
TOVK_API PDViewDest PDViewDestCreate(PDDoc doc, PDPage page, BXAtom fitType, const BXFixedRect* rect,
                                     BXFixed zoom);
TOVK_API void PDViewDestDestroy(PDViewDest dest);
TOVK_API BXBool PDViewDestIsValid(PDViewDest dest);
TOVK_API PDViewDest PDViewDestFromKelObj(KelObj obj);
TOVK_API KelObj PDViewDestGetKelObj(PDViewDest dest);
TOVK_API void PDViewDestGetAttr(PDViewDest dest, int32_t* page, BXAtom* fitType, BXFixedRect* rect,
                                BXFixed* zoom);
/* What a named destination stands for; anything else is answered as it is. */
TOVK_API KelObj PDViewDestResolve(KelObj dest, PDDoc doc);
TOVK_API KelObj PDNameTreeLookup(KelObj tree, const char* key, int32_t length);

/* ---- Page transitions ---- */

TOVK_API BXBool PDTransIsValid(PDTrans trans);
TOVK_API PDTrans PDTransNull(void);
TOVK_API PDTrans PDTransFromKelObj(KelObj obj);
TOVK_API KelObj PDTransGetKelObj(PDTrans trans);
TOVK_API BXBool PDTransEqual(PDTrans a, PDTrans b);
TOVK_API PDTrans PDTransNew(PDDoc doc, BXAtom style, BXFixed seconds);
TOVK_API PDTrans PDTransNewFromKelDoc(KelDoc doc, BXAtom style, BXFixed seconds);
TOVK_API BXAtom PDTransGetSubtype(PDTrans trans);
TOVK_API BXFixed PDTransGetDuration(PDTrans trans);
TOVK_API BXBool PDPageHasTransition(PDPage page);
TOVK_API PDTrans PDPageGetTransition(PDPage page);
TOVK_API void PDPageSetTransition(PDPage page, PDTrans trans);
TOVK_API BXFixed
PDPageGetDuration(PDPage page); /* how long it is shown, in seconds; -1: until somebody turns it */
TOVK_API void PDPageSetDuration(PDPage page, BXFixed seconds);

/* ---- Thumbnails ---- */

TOVK_API PDThumb PDPageAcquireThumb(PDPage page); /* NULL when the page has none */
TOVK_API void PDThumbRelease(PDThumb thumb);
/* Its pixels, to be closed with BXStmClose. Any pointer may be NULL. */
TOVK_API BXStm PDThumbGetImageData(PDThumb thumb, int32_t* height, int32_t* width, int32_t* bitsPerComponent,
                                   BXAtom* colorSpace);
/* The colors of an indexed thumbnail; NULL for any other. */
TOVK_API BXStm PDThumbGetIndexedColorSpace(PDThumb thumb, int32_t* highest, BXAtom* base);

/* ---- Tokens of page contents ---- */

enum { kPDTokenNone = 0, kPDTokenInteger = 1, kPDTokenReal = 2, kPDTokenText = 4, kPDTokenString = 5 };

typedef struct PDPageStmToken {
  uint32_t size;
  uint32_t type;
  uint32_t flags; /* 1: a string in hexadecimal form */
  int32_t value;  /* of a number; reals are BXFixed */
  char text[256]; /* a name with its slash, an operator, a delimiter, or the bytes of a string */
  uint32_t length;
} PDPageStmToken;

/* Given a string that does not fit the record. */
typedef void (*PDPageStmStringProc)(const char* bytes, int32_t length, void* clientData);

/* Reads the next token of page contents; flag 1 skips comments. Answers the bytes that it took. */
TOVK_API int32_t PDPageStmGetToken(BXStm stream, uint32_t flags, PDPageStmStringProc overflow,
                                   void* clientData, PDPageStmToken* token);

/* ---- Documents that arrive in pieces ---- */

enum {
  kPDReadAheadForm = 0x1,
  kPDReadAheadWholeFile = 0x2,
  kPDReadAheadPageLabels = 0x4,
  kPDReadAheadStructure = 0x8,
  kPDReadAheadRenditions = 0x10
};

TOVK_API void PDDocReadAhead(PDDoc doc, uint32_t flags);
TOVK_API void PDDocReadAheadPages(PDDoc doc, int32_t first, int32_t count);
TOVK_API void PDDocReadAheadEmbeddedFile(PDDoc doc, KelObj stream);
TOVK_API void PDDocRequestEntireFile(PDDoc doc);
TOVK_API void PDDocRequestPages(PDDoc doc, int32_t first, int32_t count);

/* ---- What the notifications about documents tell (tovk/notifications.h) ---- */

typedef struct PDInsertPagesRec {
  uint32_t size; /* sizeof(PDInsertPagesRec) */
  PDDoc doc;
  int32_t insertAfter;
  PDDoc source; /* NULL: a new page was created */
  int32_t sourceFirst;
  int32_t sourceLast;
  uint16_t flags;
  BXErrorCode error;
} PDInsertPagesRec;

typedef enum PDPagesChange {
  kPDPagesInserted,
  kPDPagesDeleted,
  kPDPagesReplaced,
  kPDPageMoved,
  kPDPagesRotated,
  kPDPagesCropBoxChanged,
  kPDPageResourceAdded,
  kPDPageResourceRemoved,
  kPDPageContentsAdded,
  kPDPageContentsRemoved,
  kPDPagesMediaBoxChanged,
  kPDPagesBleedBoxChanged,
  kPDPagesTrimBoxChanged,
  kPDPagesArtBoxChanged,
  kPDPageTabOrderChanged
} PDPagesChange;

typedef enum PDOCChange {
  kPDOCGroupCreated, /* no group before, the new one after */
  kPDOCGroupChanged,
  kPDOCGroupReplaced,
  kPDOCGroupDestroyed,
  kPDOCConfigCreated = 6,
  kPDOCConfigChanged,
  kPDOCConfigDestroyed,
  kPDOCFlattened
} PDOCChange;

typedef enum PDOCContextChange {
  kPDOCContextStates, /* the data is a NULL-terminated array of the groups concerned */
  kPDOCContextDrawEnumType,
  kPDOCContextNonOCDrawing,
  kPDOCContextIntent,
  kPDOCContextInitialised
} PDOCContextChange;

/* ---- Text of the host ----
 *
 * PDF files hold text in PDFDocEncoding or UTF-16; these turn it into the host's encoding and back. */

TOVK_API void PDSetHostEncoding(uint32_t charset, int32_t reserved);
TOVK_API uint32_t PDGetHostEncoding(void);
TOVK_API int32_t PDHostMBLen(const char* text); /* bytes that follow the first of the character */
TOVK_API void PDXlateToHost(const char* text, char* result, int32_t length);
TOVK_API void PDXlateToPDFDocEnc(const char* text, char* result, int32_t length);
/* Answer the length of the whole result; without a buffer nothing is written. */
TOVK_API int32_t PDXlateToExtHost(const char* text, int32_t length, char* result, int32_t size);
TOVK_API int32_t PDXlateToExtPDFDocEnc(const char* text, int32_t length, BXBool unicode, char* result,
                                       int32_t size);

/* ---- Preferences of the thread ---- */

TOVK_API BXBool PDPrefGet(BXAtom key, void** value);
TOVK_API BXBool PDPrefSet(BXAtom key, void* value);
TOVK_API uint16_t PDPrefGetGreekLevel(void);
TOVK_API void PDPrefSetGreekLevel(uint16_t level);
TOVK_API uint16_t PDPrefGetAntialiasLevel(void);
TOVK_API void PDPrefSetAntialiasLevel(uint16_t level);
TOVK_API float PDPrefGetAnnotZoomFactor(void);
TOVK_API void PDPrefSetAnnotZoomFactor(float factor);
TOVK_API BXBool PDPrefGetDontDrawAnnot(BXAtom subtype);
TOVK_API void PDPrefSetDontDrawAnnot(BXAtom subtype, BXBool on);
TOVK_API void PDPrefSetUseLocalFonts(BXBool on);
TOVK_API void PDFreeMemory(size_t bytes);

#endif
