/* Passwords, encryption and permissions. */
#ifndef TOVK_PD_SECURITY_H
#define TOVK_PD_SECURITY_H

#include "tovk/pd/types.h"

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

#endif
