#include "document/security/security.h"

#include <cstring>

#include "document/document.h"
#include "document/globals.h"
#include "document/security/filter_settings.h"
#include "objects/accessors.h"
#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/streams/crypt_filters.h"
#include "objects/type_tests.h"
#include "support/extensions/extension_unload.h"

namespace tovk {
namespace {

const PDCryptHandlerRec* handlerRecord(BXAtom name) {
  const RegisteredCryptHandler* handler = findCryptHandler(name);
  return handler ? handler->record : nullptr;
}

/* If the handler has no freeSecurityData callback, the data came from the library's heap. */
void freeSecurityData(PDDoc doc, SecuritySet& set) {
  if (!set.data) return;
  void* data = std::exchange(set.data, nullptr);
  const PDCryptHandlerRec* handler = handlerRecord(set.handler);
  if (auto release = handler ? TOVK_CRYPT_PROC(handler, freeSecurityData) : nullptr) {
    ignoreErrors([&] { release(doc, data); });
  } else {
    wipe(data, *static_cast<const uint32_t*>(data)); /* the data begins with its size */
    BXfree(data);
  }
}

/* Frees the security data for the next save, unless `security.current` shares that data. */
void dropNextData(PDDocRec& doc) {
  if (doc.security.next.data == doc.security.current.data) {
    doc.security.next.data = nullptr;
  } else {
    freeSecurityData(&doc, doc.security.next);
  }
}

/* Returns V of an encryption dictionary; 0 if it has none. */
int32_t versionOf(KelObj encrypt) {
  const KelObj value = KelDictGet(encrypt, atoms::V);
  return isInteger(value) ? KelIntegerValue(value) : 0;
}

/* Whether the object layer already decrypts `doc` with `key`. */
bool hasKey(KelDoc doc, const HandlerKey& key) {
  const KelCryptKey current = doc->crypt.current.key.key();
  return !current.empty() &&
         std::equal(current.data(), current.data() + current.size(), key.bytes, key.bytes + key.length);
}

/* Passes the document's key, and the keys of its crypt filters, to the object layer. */
void takeKey(PDDocRec& doc, const PDCryptHandlerRec& handler, KelObj encrypt) {
  int32_t version = versionOf(encrypt);
  HandlerKey key(&doc, handler, version);
  /* Setting a key reloads every object, and clients may hold some, so an unchanged key is not set again. */
  if (!doc.announced || !hasKey(doc.kel, key))
    KelDocSetNewCryptKey(doc.kel, key.version, key.bytes, key.length);
  if (version == cryptFilterVersion) readCryptFilters(doc, handler, encrypt);
}

/* As takeKey, for a document that may have other security settings for its next save. Handlers return the
 * next save's key, so the file's own settings take the place of those meanwhile. */
void takeKeyOfFile(PDDocRec& doc, const PDCryptHandlerRec& handler) {
  const SecuritySet next = std::exchange(doc.security.next, doc.security.current);
  const auto restore = onExit([&] { doc.security.next = next; });
  takeKey(doc, handler, KelDocGetEncryptDict(doc.kel));
}

/* Sets the document's permission word if it opens without a password. It does not do so just because the
 * handler grants the request: a handler may restrict only some operations, and leave passwords to
 * `authorize`. */
bool opensWithoutPassword(PDDocRec& doc, const PDCryptHandlerRec& handler) {
  auto request = TOVK_CRYPT_PROC(&handler, permRequest);
  if (request && request(&doc, kPDPermObjDocument, kPDPermOprOpen, nullptr) != kPDPermGranted) return false;
  return (PDDocAuthorize(&doc, kPDPermOpen, nullptr) & (kPDPermOpen | kPDPermOwner)) != 0;
}

}  // namespace

const RegisteredCryptHandler* findCryptHandler(BXAtom name) {
  PDGlobals* state = PDGetGlobals();
  if (!state || name == BXAtomNull) return nullptr;
  for (const RegisteredCryptHandler& handler : state->cryptHandlers) {
    if (handler.name == name) return &handler;
  }
  return nullptr;
}

static void freeKey(PDDoc doc, const PDCryptHandlerRec& handler, uint8_t* bytes, int32_t length) {
  if (!bytes) return;
  if (auto release = TOVK_CRYPT_PROC(&handler, freeCryptData)) {
    ignoreErrors([&] { release(doc, bytes); });
  } else {
    wipe(bytes, static_cast<size_t>(length));
    BXfree(bytes);
  }
}

/* Raises keyTooLong for a key that the version does not allow, since no reader could open the file. */
HandlerKey::HandlerKey(PDDoc doc, const PDCryptHandlerRec& handler, int32_t defaultVersion)
    : version(defaultVersion), doc_(doc), handler_(handler) {
  if (auto get = TOVK_CRYPT_PROC(&handler, newCryptDataEx)) {
    get(doc, &bytes, &length, &version);
  } else if (auto getOld = TOVK_CRYPT_PROC(&handler, newCryptData)) {
    getOld(doc, &bytes, &length);
  }
  if (!bytes || length < 0) length = 0;
  const auto undo = onFailure([&] { freeKey(doc, handler, bytes, length); });
  require(length <= KelDecryptGetMaxKeyBytes(version), err::keyTooLong);
  /* In the other versions, crypt filters have keys of their own. */
  require(length > 0 || (version != 1 && version != 2), err::keyTooLong);
}

HandlerKey::~HandlerKey() { freeKey(doc_, handler_, bytes, length); }

void PDDocSetupSecurityOnOpen(PDDoc doc, PDAuthProc authorize, void* clientData) {
  KelObj encrypt = KelDocGetEncryptDict(doc->kel);
  if (!isDict(encrypt)) return;
  int32_t version = versionOf(encrypt);
  require(version <= cryptFilterVersion, err::newerEncryption);
  require(version != 3, err::unsupportedCipher); /* the algorithm of V 3 was never published */
  const RegisteredCryptHandler* handler = findCryptHandler(nameOf(encrypt, atoms::Filter));
  require(handler, err::cannotDecrypt);

  auto newData = TOVK_CRYPT_PROC(handler->record, newSecurityData);
  doc->security.current = {handler->name, handler->clientData, newData ? newData(doc, encrypt) : nullptr};
  doc->security.next = doc->security.current;

  if (!opensWithoutPassword(*doc, *handler->record)) {
    require(authorize && authorize(doc, clientData) &&
                (doc->security.permissionWord & (kPDPermOpen | kPDPermOwner)) != 0,
            err::passwordNeeded);
  } else if (doc->updatePath && authorize && !PDDocMayUseCryptFilters(doc)) {
    authorize(doc, clientData); /* the data in an update file is read at once, and so are embedded files */
  }
  takeKey(*doc, *handler->record, encrypt);
}

void releaseSecurity(PDDocRec& doc) {
  freeSecurityData(&doc, doc.security.offered);
  dropNextData(doc);
  freeSecurityData(&doc, doc.security.current);
  doc.security = {};
}

void commitSecurity(PDDocRec& doc) {
  auto& security = doc.security;
  const bool changed =
      security.current.handler != security.next.handler || security.current.data != security.next.data;
  const uint32_t before = PDDocGetPermissions(&doc);
  if (security.current.data != security.next.data) freeSecurityData(&doc, security.current);
  security.current = security.next;
  const PDCryptHandlerRec* handler = handlerRecord(security.current.handler);
  if (!changed || !handler) return;
  /* Whoever sets a password need not give it. Without one that opens the file, the old rights stay. */
  uint32_t word = 0;
  ignoreErrors([&] { word = handler->authorize(&doc, nullptr, kPDPermOpen); });
  security.permissionWord = word & (kPDPermOpen | kPDPermOwner) ? word : before;
}

bool KelDocIsEncrypted(KelDoc doc) { return isDict(KelDocGetEncryptDict(doc)); }

bool PDDocMayUseCryptFilters(PDDoc doc) {
  KelObj encrypt = KelDocGetEncryptDict(checked(doc).kel);
  if (!isDict(encrypt) || versionOf(encrypt) != cryptFilterVersion) return true;
  return std::ranges::all_of(dictEntries(KelDictGet(encrypt, atoms::CF)), [&](const DictEntry& filter) {
    return PDCryptAuthorizeFilterAccess(doc, KelNameValue(filter.key));
  });
}

}  // namespace tovk

using namespace tovk;

void PDRegisterCryptHandler(const PDCryptHandlerRec* handler, const char* name) {
  PDRegisterCryptHandlerEx(handler, name, nullptr);
}

void PDRegisterCryptHandlerEx(const PDCryptHandlerRec* handler, const char* name, void* clientData) {
  edge([&] {
    require(handler && TOVK_HAS_FIELD(handler, authorize) && handler->authorize && name && *name);
    BXAtom atom = BXAtomFromString(name);
    require(!findCryptHandler(atom), err::nameInUse);
    globals().cryptHandlers.push_back({atom, handler, clientData, currentPlugIn()});
  });
}

BXAtom PDDocGetCryptHandler(PDDoc doc) {
  return edge([&] { return checked(doc).security.current.handler; });
}

void* PDDocGetCryptHandlerClientData(PDDoc doc) {
  return edge([&] { return checked(doc).security.current.clientData; });
}

void* PDDocGetSecurityData(PDDoc doc) {
  return edge([&] { return checked(doc).security.current.data; });
}

uint32_t PDDocAuthorize(PDDoc doc, uint32_t wanted, const void* authData) {
  return edge([&]() -> uint32_t {
    PDDocRec& it = checked(doc);
    const PDCryptHandlerRec* handler = handlerRecord(it.security.current.handler);
    if (!handler) return ~0u;
    const uint32_t roles = wanted & (kPDPermOpen | kPDPermOwner);
    uint32_t result = handler->authorize(doc, authData, roles ? roles : uint32_t{kPDPermOpen});
    if (!(result & (kPDPermOpen | kPDPermOwner))) return result;
    it.security.permissionWord = result;
    it.permissions.grants.clear();
    /* A password given after opening may make more keys available, so fetch the keys again. */
    if (it.announced) takeKeyOfFile(it, *handler);
    return result;
  });
}

uint32_t PDDocGetPermissions(PDDoc doc) {
  return edge([&]() -> uint32_t {
    PDDocRec& it = checked(doc);
    return it.security.current.handler == BXAtomNull ? ~0u : it.security.permissionWord;
  });
}

/* ---- The next full save ---- */

BXAtom PDDocGetNewCryptHandler(PDDoc doc) {
  return edge([&] { return checked(doc).security.next.handler; });
}

void PDDocSetNewCryptHandler(PDDoc doc, BXAtom handler) { PDDocSetNewCryptHandlerEx(doc, handler, nullptr); }

void PDDocSetNewCryptHandlerEx(PDDoc doc, BXAtom name, void* clientData) {
  edge([&] {
    PDDocRec& it = checked(doc);
    auto& security = it.security;
    SecuritySet next;
    if (name == security.current.handler) {
      next = security.current;
      if (clientData) next.clientData = clientData;
    } else if (name != BXAtomNull) {
      const RegisteredCryptHandler* handler = findCryptHandler(name);
      require(handler);
      auto newData = TOVK_CRYPT_PROC(handler->record, newSecurityData);
      next = {name, clientData ? clientData : handler->clientData,
              newData ? newData(doc, KelNewNull()) : nullptr};
    }
    dropNextData(it);
    security.next = next;
    PDDocSetFlags(doc, kPDDocModified);
  });
}

void* PDDocNewSecurityData(PDDoc doc) {
  return edge([&]() -> void* {
    PDDocRec& it = checked(doc);
    const PDCryptHandlerRec* handler = handlerRecord(it.security.next.handler);
    require(handler);
    auto newData = TOVK_CRYPT_PROC(handler, newSecurityData);
    SecuritySet offered = {it.security.next.handler, nullptr, newData ? newData(doc, KelNewNull()) : nullptr};
    freeSecurityData(doc, it.security.offered);
    it.security.offered = offered;
    return offered.data;
  });
}

void PDDocSetNewSecurityData(PDDoc doc, const void* data) {
  edge([&] {
    PDDocRec& it = checked(doc);
    const PDCryptHandlerRec* handler = handlerRecord(it.security.next.handler);
    auto newData = handler ? TOVK_CRYPT_PROC(handler, newSecurityData) : nullptr;
    require(newData && data);
    SecuritySet fresh = {it.security.next.handler, it.security.next.clientData, newData(doc, KelNewNull())};
    require(fresh.data);
    BXErrorCode code = attempt([&] {
      /* Both structs begin with their size; the client's may be shorter. */
      uint32_t size =
          std::min(*static_cast<const uint32_t*>(data), *static_cast<const uint32_t*>(fresh.data));
      require(size >= sizeof size);
      memcpy(static_cast<char*>(fresh.data) + sizeof size, static_cast<const char*>(data) + sizeof size,
             size - sizeof size);
      if (auto validate = TOVK_CRYPT_PROC(handler, validateSecurityData)) validate(doc, fresh.data);
    });
    if (code) {
      freeSecurityData(doc, fresh);
      BXRaise(code);
    }
    dropNextData(it);
    it.security.next = fresh;
    freeSecurityData(doc, it.security.offered);
    PDDocSetFlags(doc, kPDDocModified);
  });
}

void* PDDocGetNewSecurityData(PDDoc doc) {
  return edge([&] { return checked(doc).security.next.data; });
}

BXBool PDDocGetNewSecurityInfo(PDDoc doc, uint16_t (*matrix)[10][29], int32_t* version) {
  return edge([&]() -> BXBool {
    const PDCryptHandlerRec* handler = handlerRecord(checked(doc).security.next.handler);
    if (!handler) return false;
    uint16_t unused[10][29] = {};
    int32_t unusedVersion = 0;
    if (auto get = TOVK_CRYPT_PROC(handler, getNewPermissions)) {
      get(doc, matrix ? matrix : &unused, version ? version : &unusedVersion);
    }
    return true;
  });
}

bool PDCryptAuthorizeFilterAccess(PDDoc doc, BXAtom filter) {
  return edge([&] {
    PDDocRec& it = checked(doc);
    if (filter == atoms::Identity || !KelDocIsEncrypted(it.kel)) return true;
    const PDCryptHandlerRec* handler = handlerRecord(it.security.current.handler);
    const PDCryptFilterProcs* procs = handler ? TOVK_CRYPT_PROC(handler, cryptFilter) : nullptr;
    return procs && TOVK_HAS_FIELD(procs, authorize) && procs->authorize && procs->authorize(it.kel, filter);
  });
}
