/* Passwords, encryption and permissions.
 *
 * To protect a document with AES-128 from its next save on, which is then a full one:
 *
 *     PDDocSetNewCryptHandler(doc, BXAtomFromString("Standard"));
 *     StdSecData* data = PDDocNewSecurityData(doc);
 *     data->revision = 4;
 *     data->cryptMethod = kPDCryptAES;
 *     data->newUserPassword = data->hasUserPassword = 1;
 *     snprintf(data->userPassword, sizeof data->userPassword, "%s", toOpen);
 *     data->newOwnerPassword = data->hasOwnerPassword = 1;
 *     snprintf(data->ownerPassword, sizeof data->ownerPassword, "%s", toChange);
 *     data->permissions = kPDPermPrint | kPDPermPrintHighQuality | kPDPermCopy | kPDPermAccessible;
 *     PDDocSetNewSecurityData(doc, data);
 *
 * When the document goes on with the saved file (kPDSaveAdopt), it is restricted like one that was opened
 * with the user's password. PDDocAuthorize with the owner's lifts that.
 *
 * A function asks for permission only where its comment names kBXErrNotPermitted. For any other operation the
 * application must call PDDocPermRequest itself. In the function tables that plug-ins get, more functions
 * check permissions. */
#ifndef TOVK_PD_SECURITY_H
#define TOVK_PD_SECURITY_H

#include "tovk/pd/types.h"

/* The bits of a permission word. The first two say whether the user's and the owner's password were given.
 * The others say what the file allows to anybody but its owner. */
enum {
  kPDPermOpen = 0x1,
  kPDPermOwner = 0x2, /* allows everything */
  /* From revision 3 on, it alone allows only coarse pages: images of 150 dots per inch, and no PostScript. */
  kPDPermPrint = 0x4,
  kPDPermEdit = 0x8,              /* change anything but annotations */
  kPDPermCopy = 0x10,             /* take out text and pictures */
  kPDPermEditNotes = 0x20,        /* add and change annotations, and fill in fields */
  kPDPermFillForms = 0x100,       /* fill in fields, even without kPDPermEditNotes */
  kPDPermAccessible = 0x200,      /* take out text for screen readers, even without kPDPermCopy */
  kPDPermAssemble = 0x400,        /* insert, delete and turn pages, even without kPDPermEdit */
  kPDPermPrintHighQuality = 0x800 /* print at full quality; needs kPDPermPrint */
};

/* What an operation acts on. */
enum {
  kPDPermObjDocument = 1,
  kPDPermObjPage,
  kPDPermObjLink,
  kPDPermObjBookmark,
  kPDPermObjThumbnail,
  kPDPermObjAnnotation,
  kPDPermObjForm,
  kPDPermObjSignature
};

/* Operations. */
enum {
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
  kPDPermOprExport = 21,
  kPDPermOprAny = 22,
  kPDPermOprSubmitStandalone = 24,
  kPDPermOprSpawnTemplate = 25
};

/* The results of a permission request. */
enum {
  kPDPermGranted = 0,
  kPDPermNoSuchObject = 1,
  kPDPermNoSuchOperation = 2,
  kPDPermNotApplicable = 3, /* the object has no such operation */
  kPDPermNeedsPassword = 4, /* only the embedded files are encrypted, and their password was not given */
  kPDPermDenied = 0xFFFF
};

/* The procedures of a security handler for the crypt filters of its documents. */
typedef struct PDCryptFilterProcs {
  uint32_t size; /* sizeof(PDCryptFilterProcs) */
  /* Returns whether data under this filter may be read. */
  bool (*authorize)(KelDoc doc, BXAtom filter);
  /* Stores a pointer to the filter's key, which the handler owns, and returns its length in bytes. The key
   * must belong to the settings that PDDocGetNewSecurityData returns during the call. While the library asks
   * for the keys to read a file, those are the file's own settings. */
  int32_t (*getKey)(KelDoc doc, BXAtom filter, const uint8_t** key);
  /* Describes the filter in `info`, a record that begins with its size in bytes as a uint32_t. The library
   * never calls it. The standard handler ignores `first` and `second`, and clears the rest of the record. */
  void (*getInfo)(void* first, void* second, void* info);
} PDCryptFilterProcs;

/* A security handler. Only `size` and `authorize` are required; a procedure beyond the size, or NULL, is
 * absent. Its security data begins with its own size as a uint32_t. Data and keys are from BXmalloc unless
 * the handler has procedures to free them. */
typedef struct PDCryptHandlerRec {
  uint32_t size; /* sizeof(PDCryptHandlerRec) */
  /* Tests `authData`, such as a password, for the roles in `wanted` (kPDPermOpen, kPDPermOwner). Returns a
   * permission word: the roles that were proved, and the rights that go with them. */
  uint32_t (*authorize)(PDDoc doc, const void* authData, uint32_t wanted);
  void* reserved2;
  void* reserved3;
  /* Returns new security data, read from `encryptDict`, or with default settings if that is the null object.
   */
  void* (*newSecurityData)(PDDoc doc, KelObj encryptDict);
  /* Checks and completes the data that a client gave to PDDocSetNewSecurityData. */
  void (*validateSecurityData)(PDDoc doc, void* data);
  /* Stores in `data` a copy of the security data of the next save. The library never calls it. */
  BXBool (*updateSecurityData)(PDDoc doc, void* ignored, void** data);
  /* Stores a new copy of the document's key, and its length in bytes. More than 5 bytes need a V that allows
   * them, such as 2, from newCryptDataEx or fillEncryptDict. As with `getKey` above, the key must belong to
   * the settings that PDDocGetNewSecurityData returns during the call. */
  void (*newCryptData)(PDDoc doc, uint8_t** key, int32_t* length);
  /* Writes the handler's entries into the encryption dictionary of a save. With V 4, the file is encrypted by
   * the crypt filters that it writes there: CF, StmF and StrF. Those that a client has set are there already.
   * Their keys come from `cryptFilter`. */
  void (*fillEncryptDict)(PDDoc doc, KelObj encryptDict);
  void* reserved9;
  void* reserved10;
  void* reserved11;
  void (*freeCryptData)(PDDoc doc, uint8_t* key);
  /* Called in place of newCryptData; also stores the algorithm's version, which becomes V of the encryption
   * dictionary. If fillEncryptDict writes another V, the save raises kBXErrUnsupportedCipher. */
  void (*newCryptDataEx)(PDDoc doc, uint8_t** key, int32_t* length, int32_t* version);
  /* Returns what PDDocPermRequest is to return: kPDPermGranted, or the reason why not. While a document is
   * opened, it is asked for kPDPermOprOpen on kPDPermObjDocument without `authData`. The document opens
   * without a password if that is granted and `authorize` proves a role without `authData`. */
  int32_t (*permRequest)(PDDoc doc, int32_t object, int32_t operation, const void* authData);
  void* reserved15;
  void* reserved16;
  void (*freeSecurityData)(PDDoc doc, void* data);
  void* reserved18;
  void* reserved19;
  const PDCryptFilterProcs* cryptFilter;
  /* Implements PDDocGetNewSecurityInfo. */
  void (*getNewPermissions)(PDDoc doc, uint16_t (*matrix)[10][29], int32_t* version);
  bool (*encryptsMetadata)(PDDoc doc);
  void* reserved23;
} PDCryptHandlerRec;

enum { kPDCryptRC4 = 2, kPDCryptAES = 6 };

/* The security data of the handler "Standard". By default it is RC4 with 128 bits, without passwords, and
 * allows everything. Three mistakes raise no error, but give less protection than intended:
 *
 * - `cryptMethod` counts only with `revision` 4. Without that, the file gets RC4.
 * - A password is used only when both its flags are set. If its `new...` flag is 0, the earlier password
 * stays; if only its `has...` flag is 0, the password is removed.
 * - Without an owner password, or with an empty one, whoever can open the file can lift its `permissions`. */
typedef struct StdSecData {
  uint32_t size; /* sizeof(StdSecData) */
  uint16_t newUserPassword;
  uint16_t hasUserPassword;
  char userPassword[256]; /* PDFDocEncoding, terminated; the first 32 bytes count */
  uint16_t newOwnerPassword;
  uint16_t hasOwnerPassword;
  char ownerPassword[256];
  uint32_t permissions;     /* kPDPermPrint and the bits after it */
  int32_t keyLength;        /* in bytes, 5 to 16; always 16 in revision 4 */
  int32_t revision;         /* 4; a lower one becomes 2 for a 5-byte key, and 3 for any other */
  uint16_t encryptMetadata; /* 0 leaves the XMP metadata readable; revision 4 only */
  uint16_t reserved;
  int32_t cryptMethod;        /* kPDCryptRC4 or kPDCryptAES */
  uint16_t embeddedFilesOnly; /* encrypts nothing but embedded files; revision 4 only */
} StdSecData;

/* ---- The security of the open document ---- */

/* Registers a handler for this thread under the Filter name of its encryption dictionaries. The record must
 * live until the library stops. Raises kBXErrNameInUse, and kBXErrBadParameter for a record without
 * `authorize`. */
TOVK_API void PDRegisterCryptHandler(const PDCryptHandlerRec* handler, const char* name);
/* Like PDRegisterCryptHandler, with data that PDDocGetCryptHandlerClientData returns. */
TOVK_API void PDRegisterCryptHandlerEx(const PDCryptHandlerRec* handler, const char* name, void* clientData);
/* The name of the handler that protects the document; BXAtomNull when it is not encrypted. */
TOVK_API BXAtom PDDocGetCryptHandler(PDDoc doc);
/* The client data of the handler that protects the document, or NULL. */
TOVK_API void* PDDocGetCryptHandlerClientData(PDDoc doc);
/* What the handler read from the file: a StdSecData for "Standard". The document owns it; never free it.
 * NULL when the document is not encrypted. */
TOVK_API void* PDDocGetSecurityData(PDDoc doc);
/* Tries a password, which for "Standard" is a zero-terminated string in PDFDocEncoding. `wanted` is
 * kPDPermOpen, kPDPermOwner or both. Returns the permission word, which has neither bit when the password is
 * wrong; then nothing changes. All bits are set for a document that is not encrypted. */
TOVK_API uint32_t PDDocAuthorize(PDDoc doc, uint32_t wanted, const void* authData);
/* The permission word in force. All bits are set for a document that is not encrypted. */
TOVK_API uint32_t PDDocGetPermissions(PDDoc doc);
/* Asks whether a kPDPermOpr is allowed on a kPDPermObj, and returns kPDPermGranted (0) or the reason why not.
 * `authData` is a password to try, or NULL. Everything is granted for a NULL document. */
TOVK_API int32_t PDDocPermRequest(PDDoc doc, int32_t object, int32_t operation, const void* authData);
/* Like PDDocPermRequest, but does not ask the handler that a viewer may have registered for usage rights (UR3
 * in the catalog's Perms). */
TOVK_API int32_t PDDocPermRequestNoUB(PDDoc doc, int32_t object, int32_t operation, const void* authData);

/* ---- The security of the next save ---- */

/* The handler of the next save; BXAtomNull when that save will not encrypt. */
TOVK_API BXAtom PDDocGetNewCryptHandler(PDDoc doc);
/* Chooses the handler of the next save, which raises kBXErrNotPermitted unless the document allows
 * kPDPermOprSecure on kPDPermObjDocument. If the handler already protects the document, its present settings
 * stay; otherwise it starts with its default settings. BXAtomNull removes the encryption. Raises
 * kBXErrBadParameter for a name that is not registered. */
TOVK_API void PDDocSetNewCryptHandler(PDDoc doc, BXAtom handler);
/* Like PDDocSetNewCryptHandler, with client data for the handler. */
TOVK_API void PDDocSetNewCryptHandlerEx(PDDoc doc, BXAtom handler, void* clientData);
/* Returns the new handler's default settings, to be filled in and given to PDDocSetNewSecurityData. The
 * document owns them, and frees them at the next call of either function: never free them. Raises
 * kBXErrBadParameter without a new handler. */
TOVK_API void* PDDocNewSecurityData(PDDoc doc);
/* Copies the settings, which begin with their size. Raises kBXErrBadParameter without a new handler; after
 * any error the earlier settings hold. */
TOVK_API void PDDocSetNewSecurityData(PDDoc doc, const void* data);
/* The settings of the next save, which the document owns; NULL when that save will not encrypt. */
TOVK_API void* PDDocGetNewSecurityData(PDDoc doc);
/* Returns whether the next save encrypts. If it does, (*matrix)[object][operation] becomes 1 for each
 * kPDPermOpr that the saved file will allow on a kPDPermObj, and 0 for the others. That of kPDPermOprOpen can
 * be 0 although the file will open without a password. `version` receives a number that the handler gives its
 * matrix: 3 for "Standard". Both pointers may be NULL. */
TOVK_API BXBool PDDocGetNewSecurityInfo(PDDoc doc, uint16_t (*matrix)[10][29], int32_t* version);
/* Sets the method of a crypt filter: V2, AESV2 or None. Call it before PDDocSetNewCryptFilterData. Raises
 * kBXErrUnsupportedCipher and kBXErrNotPermitted.
 *
 * This function and the next two are for the handlers of clients, with version 4. "Standard" always uses its
 * own filter, StdCF, with the method and key of its settings. */
TOVK_API void PDDocSetNewCryptFilterMethod(PDDoc doc, BXAtom filter, BXAtom method);
/* Sets the key of a crypt filter to a copy of `key`, which is used in place of the security handler's. Raises
 * kBXErrBadParameter for a key of more than 16 bytes, and kBXErrNotPermitted. */
TOVK_API void PDDocSetNewCryptFilterData(PDDoc doc, BXAtom filter, const uint8_t* key, int32_t length);
/* Sets the crypt filters that encrypt streams and strings by default (StmF and StrF). Raises
 * kBXErrNotPermitted. */
TOVK_API void PDDocSetNewDefaultFilters(PDDoc doc, BXAtom streamFilter, BXAtom stringFilter);
/* Whether data under this crypt filter may be read. Always true for Identity and without encryption. */
TOVK_API bool PDCryptAuthorizeFilterAccess(PDDoc doc, BXAtom filter);

/* ---- Signatures and permission handlers ---- */

/* A handler that restricts a document beyond its security handler. It is asked when the catalog's Perms
 * dictionary has an entry of its name for which `applies` is true. `release` may be NULL. Register it with
 * selector 239 of the table "CoreTool": void (*)(const char* name, const PDPermHandlerRec* handler). */
typedef struct PDPermHandlerRec {
  uint32_t size; /* sizeof(PDPermHandlerRec) */
  BXBool (*applies)(PDDoc doc, KelObj entry);
  /* Returns what PDDocPermRequest is to return: kPDPermGranted, or the reason why not. */
  int32_t (*request)(PDDoc doc, int32_t object, int32_t operation, const void* authData);
  void (*release)(PDDoc doc);
} PDPermHandlerRec;

/* Whether a signature field has a value. No signature is verified. */
TOVK_API bool PDDocIsSigned(PDDoc doc);
/* Whether the catalog's Perms dictionary has a DocMDP signature. It is not verified. */
TOVK_API bool PDDocIsCertified(PDDoc doc);
/* Removes the values of all signature fields, the catalog's Perms and the form's SigFlags. The fields stay.
 * Raises kBXErrNotPermitted. */
TOVK_API void PDDocRemoveAllSignatures(PDDoc doc);

#endif
