#include "content/doc_data.h"

#include "content/fonts/font.h"
#include "content/kel_copy.h"
#include "content/kel_utilities.h"
#include "content/page_cache.h"
#include "content/state.h"
#include "document/document.h"
#include "objects/document.h"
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

bool isScratch(KelDoc doc) { return contentState().scratch && contentState().scratch->kel == doc; }

/* Moves the KelObjs that the document's PDE objects wrap into the scratch document. All KelObjs are copied
 * before any PDE object is switched to its copy, so that shared sub-objects stay shared. A PDE object
 * whose KelObj cannot be copied wraps the null object from then on. */
void PDEDocMoveObjectsToScratch(PDEDocData& data) {
  auto objects = objectsOn(data.liveList);
  std::erase_if(objects, [](const auto& object) { return KelObjIsNullValue(object->kelObj()); });
  if (objects.empty()) return;
  const KelDoc scratch = PDEGetScratchKelDoc();
  const PDEWriterCopyMap copyMap(scratch);
  Vector<KelObj> copies(objects.size());
  for (size_t i = 0; i < objects.size(); ++i)
    ignoreErrors([&] { copies[i] = objects[i]->PDEObjectCopyKelObjToDoc(scratch); });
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
  const bool wasScratch = isScratch(doc);
  if (wasScratch) state.scratch = nullptr;
  if (PDEDocData* data = findDocData(doc)) {
    for (const auto& object : objectsOn(data->liveList)) object->documentCloses();
    if (!wasScratch && !state.stopping) ignoreErrors([&] { PDEDocMoveObjectsToScratch(*data); });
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
  if (auto owner = static_cast<PDDoc>(KelDocGetPDDoc(doc)); owner && !owner->closing)
    documentPart<CloseHook>(*owner, &contentState()).doc = doc;
  return *contentState().documents.emplace(doc, std::make_unique<PDEDocData>()).first->second;
}

/* Does the work of CloseHook for a KelDoc that has no PDDoc. */
void kelDocCloses(KelDoc doc) {
  if (findDocData(doc)) ignoreErrors([&] { documentCloses(doc); });
}

/* Sends a warning for each new font whose program the client has not embedded in the document. */
void warnOfMissingPrograms(KelDoc doc, Map<uint64_t, KelObj>& fontsToEmbed) {
  std::erase_if(fontsToEmbed,
                [](const auto& font) { return isNull(font.second) || !isNull(fontFileOf(font.second)); });
  for (const auto& [identity, font] : fontsToEmbed)
    BXWarningDispatch(kBXWarningFont, kPDEFontNotEmbeddedWarning, reinterpret_cast<uintptr_t>(doc),
                      static_cast<uintptr_t>(KelObjGetID(font)), KelObjGetGeneration(font), nullptr);
}

/* Resets the object cache if the document will continue with the saved file: the save drops unreferenced
 * objects, which may include cached copies. */
void documentWillSave(PDDoc doc, void* params, void*) {
  const auto& save = *static_cast<const PDDocSaveParamsRec*>(params);
  PDEDocData* data = findDocData(doc->kel);
  if (data) warnOfMissingPrograms(doc->kel, data->cache.fontsToEmbed);
  if (data && (save.flags & kPDSaveAdopt || !save.path)) PDEObjCacheReset(data->cache);
}

void documentDidSave(PDDoc doc, BXErrorCode, void*) {
  if (PDEDocData* data = doc ? findDocData(doc->kel) : nullptr) PDEObjCacheDropDestroyed(data->cache);
}

void documentWasReadAgain(PDDoc doc, void*) {
  if (PDEDocData* data = findDocData(doc->kel)) data->cache = {};
}

/* The listeners of clients may edit the document. So documentWillSave runs after them, and documentDidSave
 * before them. */
constexpr int32_t firstPriority = INT32_MIN, lastPriority = INT32_MAX;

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

void PDERequirePermission(KelObj obj, int32_t object, int32_t operation) {
  const KelDoc doc = PDEKelObjGetDoc(obj);
  const auto owner = doc ? static_cast<PDDoc>(KelDocGetPDDoc(doc)) : nullptr;
  bool granted = !owner;
  if (owner) ignoreErrors([&] { granted = PDDocPermRequest(owner, object, operation, nullptr) == 0; });
  require(granted, err::notPermitted);
}

void PDEDocDataInit() {
  kelState().willClose = kelDocCloses;
  BXNotificationRegister(kBXNotifyDocWillSaveEx, nullptr, BXProcedure(documentWillSave), nullptr,
                         lastPriority);
  BXNotificationRegister(kBXNotifyDocDidSave, nullptr, BXProcedure(documentDidSave), nullptr, firstPriority);
  BXNotificationRegister(kBXNotifyDocDidOpen, nullptr, BXProcedure(documentWasReadAgain), nullptr, 0);
}

void PDEDocDataTerm() {
  kelState().willClose = nullptr;
  BWExtensionMgrUnregisterNotification(kBXNotifyDocWillSaveEx, nullptr, BXProcedure(documentWillSave),
                                       nullptr);
  BWExtensionMgrUnregisterNotification(kBXNotifyDocDidSave, nullptr, BXProcedure(documentDidSave), nullptr);
  BWExtensionMgrUnregisterNotification(kBXNotifyDocDidOpen, nullptr, BXProcedure(documentWasReadAgain),
                                       nullptr);
  PDECloseScratchDoc();
  while (!contentState().documents.empty()) documentCloses(contentState().documents.begin()->first);
}

}  // namespace tovk

using namespace tovk;

void PDEPurgeCache(PDDoc doc) {
  edge([&] {
    if (!doc || isScratch(checked(doc).kel)) return;
    contentState().pageCache->dropIdle(doc);
    PDEDocData* data = findDocData(doc->kel);
    if (!data) return;
    PDEDocMoveObjectsToScratch(*data);
    data->cache = {};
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
