/* Functions about a document's security that are not exported: plug-ins reach them through the HFT
 * "CoreTool". */
#include <algorithm>

#include "document/document.h"
#include "document/globals.h"
#include "objects/document.h"
#include "objects/type_tests.h"

using namespace tovk;

namespace {

constexpr int32_t objectKinds = 10, operations = 29;
using PermTable = uint16_t[objectKinds][operations];

template <class Judge>
void fillTable(PermTable* table, Judge&& judge) {
  require(table);
  for (int32_t object = 0; object < objectKinds; ++object) {
    for (int32_t operation = 0; operation < operations; ++operation)
      (*table)[object][operation] = static_cast<uint16_t>(judge(object, operation));
  }
}

}  // namespace

extern "C" {

/* ---- The security handler ---- */

/* Null when nothing is registered under the name. */
const PDCryptHandlerRec* PDGetCryptHandlerRec(BXAtom name) {
  const RegisteredCryptHandler* handler = findCryptHandler(name);
  return handler ? handler->record : nullptr;
}

/* Whether the security handler has its own permRequest callback; otherwise the permission bits decide. */
BXBool PDDocCryptHandlerJudgesRequests(PDDoc doc) {
  return edge([&]() -> BXBool {
    const PDCryptHandlerRec* handler = PDGetCryptHandlerRec(checked(doc).security.current.handler);
    return handler && TOVK_CRYPT_PROC(handler, permRequest);
  });
}

KelObj PDDocGetEncryptDict(PDDoc doc) {
  return edge([&] { return KelDocGetEncryptDict(checked(doc).kel); });
}

BXBool PDDocIsEncrypted(PDDoc doc) {
  return edge([&]() -> BXBool { return KelDocIsEncrypted(checked(doc).kel); });
}

BXBool PDDocCheckCryptFilters(PDDoc doc) {
  return edge([&]() -> BXBool { return PDDocMayUseCryptFilters(&checked(doc)); });
}

/* ---- Requests ---- */

void PDDocCheckPerm(PDDoc doc, int32_t object, int32_t operation) {
  edge([&] { PDDocRequirePerm(doc, object, operation); });
}

void PDDocCheckPermNoUB(PDDoc doc, int32_t object, int32_t operation) {
  edge([&] {
    require(PDDocPermRequestNoUB(doc, object, operation, nullptr) == kPDPermGranted, err::notPermitted);
  });
}

/* The result of PDDocPermRequest for every object kind and operation. */
void PDDocGetPermTable(PDDoc doc, PermTable* table) {
  edge([&] {
    fillTable(table, [&](int32_t object, int32_t operation) {
      return PDDocPermRequest(doc, object, operation, nullptr);
    });
  });
}

/* Like PDDocGetPermTable, for a document with this permission word. */
void PDGetPermTableOfWord(uint32_t word, int32_t revision, PermTable* table) {
  edge([&] {
    fillTable(table, [&](int32_t object, int32_t operation) {
      return judgePermission(word, revision, object, operation);
    });
  });
}

/* ---- Permission handlers ---- */

int32_t PDGetNumPermHandlers() { return static_cast<int32_t>(globals().permHandlers.size()); }

BXAtom PDGetPermHandlerName(int32_t index) {
  return index >= 0 && index < PDGetNumPermHandlers()
             ? globals().permHandlers[static_cast<size_t>(index)].name
             : BXAtomNull;
}

const PDPermHandlerRec* PDGetPermHandler(BXAtom name) {
  const auto& handlers = globals().permHandlers;
  const auto found = std::ranges::find(handlers, name, &RegisteredPermHandler::name);
  return found == handlers.end() ? nullptr : found->record;
}

void PDDocApplyPermHandlers(PDDoc doc) {
  edge([&] { applyPermHandlers(checked(doc)); });
}

BXBool PDDocPermHandlersAreReady(PDDoc doc) {
  return edge([&]() -> BXBool { return checked(doc).permissions.announced; });
}

int32_t PDDocGetNumPermHandlers(PDDoc doc) {
  return edge([&] { return static_cast<int32_t>(checked(doc).permissions.appliedNames.size()); });
}

BXAtom PDDocGetPermHandlerName(PDDoc doc, int32_t index) {
  return edge([&] {
    require(index >= 0 && index < PDDocGetNumPermHandlers(doc));
    return doc->permissions.appliedNames[static_cast<size_t>(index)];
  });
}

int32_t PDDocAskPermHandlers(PDDoc doc, int32_t object, int32_t operation, const void* authData) {
  return edge([&] { return askPermHandlers(checked(doc), object, operation, authData); });
}

/* ---- Usage rights ---- */

const PDPermHandlerRec* PDGetUsageRightsHandler() { return globals().usageRights; }

int32_t PDDocAskUsageRightsHandler(PDDoc doc, int32_t object, int32_t operation, const void* authData) {
  return edge([&] { return askUsageRightsHandler(checked(doc), object, operation, authData); });
}

/* This and the next function return the null object if the catalog lacks the entry. */
KelObj PDDocGetPermsDict(PDDoc doc) {
  return edge([&] { return dictOf(checked(doc).catalog, atoms::Perms); });
}

KelObj PDDocGetUsageRights(PDDoc doc) {
  return edge([&] { return usageRightsEntry(checked(doc)); });
}

BXBool PDDocHasUsageRights(PDDoc doc) { return !isNull(PDDocGetUsageRights(doc)); }

BXBool PDDocUsageRightsAreHandled(PDDoc doc) { return PDDocHasUsageRights(doc) && globals().usageRights; }

void PDDocSetUsageRights(PDDoc doc, KelObj signature) {
  edge([&] {
    PDDocRequirePerm(&checked(doc), kPDPermObjDocument, kPDPermOprModify);
    require(isDict(signature));
    if (!isDict(PDDocGetPermsDict(doc)))
      KelDictPut(doc->catalog, atoms::Perms, KelNewDict(doc->kel, false, 1));
    KelDictPutKeyString(PDDocGetPermsDict(doc), "UR3", signature);
  });
}

void PDDocRemoveUsageRights(PDDoc doc) {
  edge([&] {
    PDDocRequirePerm(&checked(doc), kPDPermObjDocument, kPDPermOprModify);
    const KelObj perms = PDDocGetPermsDict(doc);
    if (!isDict(perms)) return;
    for (const char* key : {"UR3", "UR"}) KelDictRemoveKeyString(perms, key);
  });
}

}  // extern "C"
