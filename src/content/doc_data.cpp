#include "content/doc_data.h"

#include "content/copied_layers.h"
#include "content/fonts/font.h"
#include "content/kel_utilities.h"
#include "content/page_cache.h"
#include "content/state.h"
#include "document/document.h"
#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/lifetime.h"
#include "objects/walks/guarded_walks.h"
#include "support/notifications.h"
#include "support/warnings.h"
#include "tovk/pde/new_fonts.h"

namespace tovk {
namespace {

PDEDocData* findDocData(KelDoc doc) {
  auto found = contentState().documents.find(doc);
  return found == contentState().documents.end() ? nullptr : found->second.get();
}

/* Returns the objects of `list`, newest first. The references keep them alive while the caller iterates. */
Vector<PDERef<PDEObjectRec>> objectsOn(BXDLList& list) {
  Vector<PDERef<PDEObjectRec>> objects;
  for (BXDLList* node = BXDLListNext(&list, nullptr); node; node = BXDLListNext(&list, node))
    objects.emplace_back(static_cast<PDEObject>(node));
  return objects;
}

bool isWrapper(const PDERef<PDEObjectRec>& object) { return !KelObjIsNullValue(object->kelObj()); }

enum class Losses { accepted, refused };

/* Moves the KelObjs that the PDE objects wrap into the scratch document, and registers the copied layers
 * there. All KelObjs are copied before any PDE object is switched to its copy, so that shared sub-objects
 * stay shared. A PDE object whose KelObj cannot be copied wraps the null object from then on. If losses are
 * refused, only damaged objects may end so: any other error is raised, and nothing has changed. */
void PDEDocMoveObjectsToScratch(PDEDocData& data, const Vector<PDERef<PDEObjectRec>>& objects,
                                Losses losses) {
  if (objects.empty()) return;
  const KelDoc scratch = PDEGetScratchKelDoc();
  const PDEWriterCopyMap copyMap(scratch);
  const auto tryTo = [&](auto&& step) {
    if (losses == Losses::accepted)
      ignoreErrors(step);
    else
      unlessDamaged(step);
  };
  Vector<KelObj> copies(objects.size());
  for (size_t i = 0; i < objects.size(); ++i)
    tryTo([&] { copies[i] = objects[i]->PDEObjectCopyKelObjToDoc(scratch); });
  tryTo([&] { registerCopiedLayers(copyMap); });
  for (const auto& [group, copy] : copyMap.copiedGroups()) data.originalGroups[KelObjIdentity(copy)] = group;
  for (const auto& object : objects) ignoreErrors([&] { PDEObjCacheForgetOldCopies(object.get()); });
  for (size_t i = 0; i < objects.size(); ++i)
    ignoreErrors([&] { objects[i]->PDEObjectSetKelObj(copies[i]); });
}

/* Does nothing if there is no scratch document. `documentCloses` then clears the pointer to it. */
void PDECloseScratchDoc() { PDDocClose(contentState().scratch); }

void PDECloseScratchDocIfUnused() {
  ContentState& state = contentState();
  if (!state.scratch || state.scratch->closing) return;
  PDEDocData* data = findDocData(state.scratch->kel);
  if (!data || !BXDLListNext(&data->liveList, nullptr)) PDECloseScratchDoc();
}

/* Detaches all PDE objects from `doc`, and destroys its data. The objects continue with copies in the
 * scratch document, unless that is the one closing or the library is shutting down. */
void documentCloses(KelDoc doc) {
  ContentState& state = contentState();
  const bool wasScratch = PDEIsScratchKelDoc(doc);
  if (wasScratch) {
    state.scratch = nullptr;
    for (const auto& [other, data] : state.documents) data->originalGroups.clear();
  }
  if (PDEDocData* data = findDocData(doc)) {
    for (const auto& object : objectsOn(data->liveList)) object->documentCloses();
    if (!wasScratch && !state.stopping) {
      auto objects = objectsOn(data->liveList);
      std::erase_if(objects, [](const auto& object) { return !isWrapper(object); });
      ignoreErrors([&] { PDEDocMoveObjectsToScratch(*data, objects, Losses::accepted); });
    }
    for (const auto& object : objectsOn(data->liveList)) {
      ignoreErrors([&] { object->PDEObjectSetKelObj(kelNullObj); });
      PDELiveListMove(*object, nullptr);
    }
    state.documents.erase(doc);
  }
  if (!wasScratch && !state.stopping) PDECloseScratchDocIfUnused();
}

/* Calls documentCloses before the other document parts of a PDDoc are destroyed, while the document's
 * streams can still be decrypted. */
struct CloseHook : DocumentPart {
  ~CloseHook() override {
    ignoreErrors([&] { documentCloses(doc); });
  }
  bool goesFirst() const override { return true; }
  KelDoc doc = nullptr;
};

PDEDocData& PDEDocDataCreate(KelDoc doc) {
  require(doc);
  if (auto owner = static_cast<PDDoc>(KelDocGetPDDoc(doc)); owner && !owner->closing)
    documentPart<CloseHook>(*owner).doc = doc;
  return *contentState().documents.emplace(doc, std::make_unique<PDEDocData>()).first->second;
}

/* Does the work of CloseHook for a KelDoc that has no PDDoc. */
void kelDocCloses(KelDoc doc) {
  if (findDocData(doc)) ignoreErrors([&] { documentCloses(doc); });
}

/* Returns `obj` if it is indirect, else the indirect object that it lies in, or the null object. */
KelObj indirectHolderOf(KelObj obj) {
  while (!KelObjIsNullValue(obj) && !obj.indirect) obj = KelObjGetContainer(obj);
  return obj;
}

/* Whether the value of `obj` will be gone once the indirect objects flagged in `dropped` are. An object that
 * no document object holds stays, but may refer to dropped ones. */
bool losesValue(KelObj obj, const Vector<uint8_t>& dropped) {
  const auto isDropped = [&](KelObj indirect) {
    const uint32_t number = numberOf(indirect);
    return number < dropped.size() && dropped[number];
  };
  if (const KelObj holder = indirectHolderOf(obj); !KelObjIsNullValue(holder)) return isDropped(holder);
  return !walkTree(obj, [&](KelObj value, Vector<KelObj>& kids) {
    if (value.indirect) return !isDropped(value);
    for (KelObj element : elementsOf(value)) kids.push_back(element);
    if (isDict(value))
      for (const auto& entry : dictEntries(value)) kids.push_back(entry.value);
    return true;
  });
}

/* Lets the PDE objects for whose KelObjs `isLost` returns true continue with copies in the scratch document.
 * All others stay where they are, so that pages go on sharing them. */
void rescue(PDEDocData& data, Losses losses, const std::function<bool(KelObj)>& isLost) {
  auto objects = objectsOn(data.liveList);
  std::erase_if(objects, [&](const auto& object) { return !isWrapper(object) || !isLost(object->kelObj()); });
  PDEDocMoveObjectsToScratch(data, objects, losses);
  PDEObjCacheForget(data.cache, isLost);
}

/* Called before a full save drops objects. */
void documentWillDrop(KelDoc doc, const Vector<uint8_t>& dropped) {
  if (PDEDocData* data = findDocData(doc))
    rescue(*data, Losses::refused, [&](KelObj obj) { return losesValue(obj, dropped); });
}

/* Deleting a page destroys the direct objects inside it, such as a color space in its Resources. What they
 * refer to stays until the next full save. */
void pagesWillGo(PDDoc doc, int32_t first, int32_t last, void*) {
  PDEDocData* data = findDocData(doc->kel);
  if (!data || !BXDLListNext(&data->liveList, nullptr)) return;
  Visited pages;
  for (int32_t index = first; index <= last; ++index)
    unlessDamaged([&] { pages.first(PDDocGetPageObjByNum(doc, index)); });
  rescue(*data, Losses::accepted, [&](KelObj obj) { return pages.contains(indirectHolderOf(obj)); });
}

/* Sends a warning for each new font whose program the client has not embedded in the document. */
void warnOfMissingPrograms(KelDoc doc, Map<uint64_t, KelObj>& fontsToEmbed) {
  std::erase_if(fontsToEmbed,
                [](const auto& font) { return isNull(font.second) || !isNull(fontFileOf(font.second)); });
  for (const auto& [identity, font] : fontsToEmbed)
    BXWarningDispatch(kBXWarningFont, kPDEFontNotEmbeddedWarning, reinterpret_cast<uintptr_t>(doc),
                      static_cast<uintptr_t>(KelObjGetID(font)), KelObjGetGeneration(font), nullptr);
}

void documentWillSave(PDDoc doc, void*, void*) {
  if (PDEDocData* data = findDocData(doc->kel)) warnOfMissingPrograms(doc->kel, data->cache.fontsToEmbed);
}

void documentDidSave(PDDoc doc, BXErrorCode, void*) {
  if (PDEDocData* data = doc ? findDocData(doc->kel) : nullptr) PDEObjCacheForget(data->cache, isNull);
}

void documentWasReadAgain(PDDoc doc, void*) {
  if (PDEDocData* data = findDocData(doc->kel)) data->cache = {};
}

/* The listeners of clients may edit the document, so documentDidSave runs before them. */
constexpr int32_t firstPriority = INT32_MIN;
/* They may also copy elements of a page that is about to be deleted, so pagesWillGo runs after them. */
constexpr int32_t lastPriority = INT32_MAX;

}  // namespace

PDEDocData& PDEDocDataGet(KelDoc doc) {
  PDEDocData* data = findDocData(doc);
  return data ? *data : PDEDocDataCreate(doc);
}

BXDLList& PDELiveListGet(KelDoc doc) { return doc ? PDEDocDataGet(doc).liveList : contentState().liveList; }

KelDoc PDEGetScratchKelDoc() {
  ContentState& state = contentState();
  if (!state.scratch) {
    const PDDocCreateParams params = {sizeof params, kPDDocCreateNoMetadata};
    state.scratch = PDDocCreateWithParams(&params);
    const auto undo = onFailure([&] { PDDocClose(std::exchange(state.scratch, nullptr)); });
    PDEDocDataGet(state.scratch->kel);
  }
  return state.scratch->kel;
}

bool PDEIsScratchKelDoc(KelDoc doc) { return contentState().scratch && contentState().scratch->kel == doc; }

KelObj PDEDocDataOriginalGroup(KelDoc doc, KelObj copy) {
  const PDEDocData* data = findDocData(doc);
  if (!data || !copy.indirect) return kelNullObj;
  const auto found = data->originalGroups.find(KelObjIdentity(copy));
  return found == data->originalGroups.end() ? kelNullObj : found->second;
}

void PDERequirePermission(KelObj obj, int32_t object, int32_t operation) {
  const KelDoc doc = PDEKelObjGetDoc(obj);
  const auto owner = doc ? static_cast<PDDoc>(KelDocGetPDDoc(doc)) : nullptr;
  require(!owner || PDDocPermRequest(owner, object, operation, nullptr) == 0, err::notPermitted);
}

void PDEDocDataInit() {
  kelState().willClose = kelDocCloses;
  kelState().willDrop = documentWillDrop;
  BXNotificationRegister(kBXNotifyDocWillSaveEx, nullptr, BXProcedure(documentWillSave), nullptr, 0);
  BXNotificationRegister(kBXNotifyDocDidSave, nullptr, BXProcedure(documentDidSave), nullptr, firstPriority);
  BXNotificationRegister(kBXNotifyDocDidOpen, nullptr, BXProcedure(documentWasReadAgain), nullptr, 0);
  BXNotificationRegister(kBXNotifyDocWillDeletePages, nullptr, BXProcedure(pagesWillGo), nullptr,
                         lastPriority);
}

void PDEDocDataTerm() {
  kelState().willClose = nullptr;
  kelState().willDrop = nullptr;
  BWExtensionMgrUnregisterNotification(kBXNotifyDocWillSaveEx, nullptr, BXProcedure(documentWillSave),
                                       nullptr);
  BWExtensionMgrUnregisterNotification(kBXNotifyDocDidSave, nullptr, BXProcedure(documentDidSave), nullptr);
  BWExtensionMgrUnregisterNotification(kBXNotifyDocDidOpen, nullptr, BXProcedure(documentWasReadAgain),
                                       nullptr);
  BWExtensionMgrUnregisterNotification(kBXNotifyDocWillDeletePages, nullptr, BXProcedure(pagesWillGo),
                                       nullptr);
  PDECloseScratchDoc();
  while (!contentState().documents.empty()) documentCloses(contentState().documents.begin()->first);
  for (const auto& object : objectsOn(contentState().liveList)) object->threadStops();
}

}  // namespace tovk

using namespace tovk;

void PDEPurgeCache(PDDoc doc) {
  edge([&] {
    if (!doc || PDEIsScratchKelDoc(checked(doc).kel)) return;
    contentState().pageCache->dropIdle(doc);
    PDEDocData* data = findDocData(doc->kel);
    if (!data) return;
    PDEObjCacheReset(data->cache);
  });
}

void PDELogDump(PDEObjectDumpProc procedure, void* clientData) {
  edge([&] {
    Vector<BXDLList*> lists = {&contentState().liveList};
    for (const auto& [doc, data] : contentState().documents) lists.push_back(&data->liveList);
    for (BXDLList* list : lists) {
      for (BXDLList* node = BXDLListNext(list, nullptr); node; node = BXDLListNext(list, node)) {
        const auto object = static_cast<PDEObject>(node);
        if (object->type != kPDEKelObj) PDEObjectDump(object, 1, procedure, clientData);
      }
    }
  });
}
