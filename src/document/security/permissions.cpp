#include "document/security/permissions.h"

#include <algorithm>

#include "document/document.h"
#include "document/globals.h"
#include "objects/dictionary.h"
#include "objects/type_tests.h"
#include "support/extensions/extension_unload.h"
#include "support/notifications.h"

namespace tovk {
namespace {

DocumentPermissions::Grant* findGrant(PDDocRec& doc, int32_t object, int32_t operation) {
  for (auto& grant : doc.permissions.grants) {
    if (grant.object == object && grant.operation == operation) return &grant;
  }
  return nullptr;
}

int32_t askSecurityHandler(PDDocRec& doc, int32_t object, int32_t operation, const void* authData) {
  const RegisteredCryptHandler* handler = findCryptHandler(doc.security.current.handler);
  if (!handler) return kPDPermGranted;
  if (auto request = TOVK_CRYPT_PROC(handler->record, permRequest))
    return request(&doc, object, operation, authData);
  return judgePermission(doc.security.permissionWord, 3, object, operation);
}

/* Asks a permission handler. A request made from inside that same handler is granted without asking it
 * again. */
int32_t ask(const PDPermHandlerRec* handler, PDDocRec& doc, int32_t object, int32_t operation,
            const void* authData) {
  auto& running = doc.permissions.running;
  if (std::find(running.begin(), running.end(), handler) != running.end()) return kPDPermGranted;
  running.push_back(handler);
  const auto done = onExit([&] { running.pop_back(); });
  return handler->request(&doc, object, operation, authData);
}

KelObj permsDict(PDDocRec& doc) { return dictOf(doc.catalog, atoms::Perms); }

int32_t request(PDDoc doc, int32_t object, int32_t operation, const void* authData, bool usageRights) {
  if (!doc) return kPDPermGranted;
  PDDocRec& it = checked(doc);
  if (findGrant(it, object, operation)) return kPDPermGranted;
  int32_t result = askSecurityHandler(it, object, operation, authData);
  if (result == kPDPermGranted) result = askPermHandlers(it, object, operation, authData);
  if (result == kPDPermGranted && usageRights)
    result = askUsageRightsHandler(it, object, operation, authData);
  return result;
}

/* Calls `visit` for each signature field of the interactive form that has a value. */
template <class F>
void eachSignature(PDDocRec& doc, F visit) {
  KelObj form = KelDictGet(doc.catalog, atoms::AcroForm);
  if (!isDict(form)) return;
  struct Field {
    KelObj obj;
    BXAtom type; /* the parent's FT, unless the field has its own */
  };
  Vector<Field> stack;
  HashSet<int32_t> seen;
  auto push = [&](KelObj kids, BXAtom type) {
    if (!isArray(kids)) return;
    for (int32_t i = KelArrayLength(kids); i-- > 0;) {
      KelObj kid = KelArrayGet(kids, i);
      if (!isDict(kid)) continue;
      if (KelObjIsIndirect(kid) && !seen.insert(KelObjGetID(kid)).second) continue;
      stack.push_back({kid, type});
    }
  };
  push(KelDictGet(form, atoms::Fields), BXAtomNull);
  while (!stack.empty()) {
    Field field = stack.back();
    stack.pop_back();
    KelObj type = KelDictGet(field.obj, atoms::FT);
    if (isName(type)) field.type = KelNameValue(type);
    if (field.type == atoms::Sig && KelDictKnown(field.obj, atoms::V)) {
      if (!visit(field.obj)) return;
    }
    push(KelDictGet(field.obj, atoms::Kids), field.type);
  }
}

}  // namespace

int32_t askPermHandlers(PDDocRec& doc, int32_t object, int32_t operation, const void* authData) {
  const Vector<const PDPermHandlerRec*> handlers = doc.permissions.handlers;
  for (const PDPermHandlerRec* handler : handlers) {
    const int32_t result = ask(handler, doc, object, operation, authData);
    if (result != kPDPermGranted) return result;
  }
  return kPDPermGranted;
}

KelObj usageRightsEntry(PDDocRec& doc) {
  const KelObj current = entryOf(permsDict(doc), atomFromText("UR3"));
  return isNull(current) ? entryOf(permsDict(doc), atomFromText("UR")) : current;
}

int32_t askUsageRightsHandler(PDDocRec& doc, int32_t object, int32_t operation, const void* authData) {
  if (!globals().usageRights || isNull(usageRightsEntry(doc))) return kPDPermGranted;
  return ask(globals().usageRights, doc, object, operation, authData);
}

void PDDocRequirePerm(PDDoc doc, int32_t object, int32_t operation) {
  require(PDDocPermRequest(doc, object, operation, nullptr) == kPDPermGranted, err::notPermitted);
}

PermissionScope::PermissionScope(PDDoc doc, int32_t object, int32_t operation)
    : doc_(doc), object_(object), operation_(operation) {
  if (auto* grant = findGrant(*doc, object, operation)) {
    ++grant->count;
  } else {
    doc->permissions.grants.push_back({object, operation, 1});
  }
}

PermissionScope::~PermissionScope() {
  auto& grants = doc_->permissions.grants;
  auto* grant = findGrant(*doc_, object_, operation_);
  if (grant && --grant->count == 0) grants.erase(grants.begin() + (grant - grants.data()));
}

void applyPermHandlers(PDDocRec& doc) {
  auto& state = doc.permissions;
  bool complete = true;
  for (const DictEntry& entry : dictEntries(permsDict(doc))) {
    const BXAtom name = KelNameValue(entry.key);
    if (!isDict(entry.value) || std::ranges::count(state.appliedNames, name)) continue;
    const PDPermHandlerRec* record = nullptr;
    for (const auto& handler : globals().permHandlers) {
      if (handler.name == name) record = handler.record;
    }
    if (record && record->applies && record->applies(&doc, entry.value)) {
      state.handlers.push_back(record);
      state.appliedNames.push_back(name);
    } else {
      complete = false;
    }
  }
  if (complete && !state.announced) {
    state.announced = true;
    BXNotifyDocPermHandlersReady(&doc);
  }
}

void releasePermissions(PDDocRec& doc) {
  const Vector<const PDPermHandlerRec*> handlers = std::move(doc.permissions.handlers);
  doc.permissions = {};
  for (const PDPermHandlerRec* handler : handlers) {
    if (TOVK_HAS_FIELD(handler, release) && handler->release) ignoreErrors([&] { handler->release(&doc); });
  }
}

void PDRegisterPermHandler(const char* name, const PDPermHandlerRec* handler) {
  edge([&] {
    require(name && *name && handler && TOVK_HAS_FIELD(handler, request) && handler->request);
    BXAtom atom = BXAtomFromString(name);
    for (const auto& known : globals().permHandlers) require(known.name != atom, err::nameInUse);
    globals().permHandlers.push_back({atom, handler, currentPlugIn()});
    const Vector<PDDoc> documents = globals().documents;
    for (PDDoc doc : documents) ignoreErrors([&] { applyPermHandlers(*doc); });
  });
}

void PDRegisterUsageRightsHandler(const PDPermHandlerRec* handler) {
  edge([&] {
    require(handler && TOVK_HAS_FIELD(handler, request) && handler->request);
    require(!globals().usageRights, err::nameInUse);
    globals().usageRights = handler;
    globals().usageRightsOwner = currentPlugIn();
  });
}

}  // namespace tovk

using namespace tovk;

int32_t PDDocPermRequest(PDDoc doc, int32_t object, int32_t operation, const void* authData) {
  return edge([&] { return request(doc, object, operation, authData, true); });
}

int32_t PDDocPermRequestNoUB(PDDoc doc, int32_t object, int32_t operation, const void* authData) {
  return edge([&] { return request(doc, object, operation, authData, false); });
}

bool PDDocIsSigned(PDDoc doc) {
  return edge([&] {
    bool isSigned = false;
    eachSignature(checked(doc), [&](KelObj field) {
      isSigned = isDict(KelDictGet(field, atoms::V));
      return !isSigned;
    });
    return isSigned;
  });
}

bool PDDocIsCertified(PDDoc doc) {
  return edge([&] {
    KelObj perms = permsDict(checked(doc));
    return isDict(perms) && isDict(KelDictGetKeyString(perms, "DocMDP"));
  });
}

void PDDocRemoveAllSignatures(PDDoc doc) {
  edge([&] {
    PDDocRec& it = checked(doc);
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify);
    eachSignature(it, [](KelObj field) {
      KelDictRemove(field, atoms::V);
      return true;
    });
    KelDictRemove(it.catalog, atoms::Perms);
    KelObj form = KelDictGet(it.catalog, atoms::AcroForm);
    if (isDict(form)) KelDictRemoveKeyString(form, "SigFlags");
  });
}
