/*
 * Keeps the handles that represent a document's groups, memberships and configurations. Each kind
 * has an owning list and an index by object identity, and callers search the index before they add
 * a handle. Destroying a handle removes it from the index and nulls its dictionary but leaves it
 * in the list, so pointers held by clients stay valid as long as the registry. Get loads the
 * registry on first use, and creating a group or an alternate configuration also enters it in the
 * document's OCProperties.
 */
#include "optional_content/registry.h"

#include <algorithm>

#include "interactive/object_lists.h"
#include "objects/document.h"
#include "optional_content/arrays.h"
#include "optional_content/contexts/context.h"

namespace tovk {
namespace {

template <class Index>
auto findIn(const Index& index, KelObj dict) -> typename Index::mapped_type {
  if (!KelObjHasEntry(dict)) return nullptr;
  const auto found = index.find(KelObjIdentity(dict));
  return found == index.end() ? nullptr : found->second;
}

template <class Index>
void kill(KelObjContainer& handle, Index& index) {
  // Must come first, since the key is computed from the dictionary that the next line clears.
  index.erase(KelObjIdentity(handle.dict));
  handle.dict = kelNullObj;
}

template <class Handle>
Vector<Handle*> living(const Vector<std::unique_ptr<Handle>>& handles) {
  Vector<Handle*> result;
  for (const auto& handle : handles) {
    if (!KelObjIsNullValue(handle->dict)) result.push_back(handle.get());
  }
  return result;
}

/* Calls `take` for each dictionary in the array `key` of OCProperties, skipping damaged ones and pages. */
template <class Take>
void forEachListed(const OCProperties& registry, BXAtom key, Take&& take) {
  unlessDamaged([&] {
    for (KelObj element : elementsOf(entryOf(registry.GetOCPropertiesDict(), key))) {
      // The inner guard skips one damaged element and goes on; the outer one ends the walk when
      // the array itself cannot be read.
      unlessDamaged([&] {
        if (isDictOrStream(element) && !isPageOrCatalog(element)) take(element);
      });
    }
  });
}

}  // namespace

OCProperties& OCProperties::Get(PDDoc doc) {
  auto& registry = documentPart<OCProperties>(checked(doc));
  if (!registry.doc_) {
    // load sets doc_ at once, so after a failure a registry left in place would pass for a loaded
    // one. Dropping it makes the next call start afresh.
    auto undo = onFailure([&] { dropDocumentPart<OCProperties>(*doc); });
    registry.load(doc);
  }
  return registry;
}

OCProperties* OCProperties::FromKelObj(KelObj dict) {
  if (!isDictOrStream(dict)) return nullptr;
  const auto doc = static_cast<PDDoc>(KelDocGetPDDoc(KelObjGetDoc(dict)));
  return doc ? &Get(doc) : nullptr;
}

OCProperties::OCProperties() { defaultConfig_.registry = this; }

OCProperties::~OCProperties() {
  // Contexts made by NewContext belong to the caller and may outlive the document, so they are
  // detached and not deleted.
  for (PDOCContext context : OCContextSet) context->detach();
}

void OCProperties::load(PDDoc doc) {
  // Set before anything else because GetOCPropertiesDict reaches the catalog through it.
  doc_ = doc;
  forEachListed(*this, atoms::OCGs, [&](KelObj dict) {
    if (!FindOCG(dict)) AddOCG(dict);
  });
  // Counts the raw elements, including repeated and damaged ones, because CreateOCG compares this
  // number with the raw length of the array.
  unlessDamaged([&] { listedCount_ = lengthOf(entryOf(GetOCPropertiesDict(), atoms::OCGs)); });
  forEachListed(*this, atoms::Configs, [&](KelObj dict) {
    if (!FindConfig(dict)) add(dict, OCConfigSet, OCConfigCache);
  });
  docContext_ = std::make_unique<PDOCContextRec>(*this);
  unlessDamaged([&] { docContext_->InitFromConfig(&defaultConfig_); });
}

template <class Handle>
Handle* OCProperties::add(KelObj dict, Handles<Handle>& handles, ByIdentity<Handle>& index) {
  Handle* handle = handles.emplace_back(std::make_unique<Handle>()).get();
  handle->registry = this;
  index[KelObjIdentity(dict)] = handle;
  handle->dict = dict;
  return handle;
}

KelObj OCProperties::GetOCPropertiesDict() const {
  const KelObj dict = entryOf(doc_->catalog, atoms::OCProperties);
  return isDictOrStream(dict) ? dict : kelNullObj;
}

KelObj OCProperties::GetOrCreateOCPropertiesDict() {
  return OCDictGetOrCreateDict(doc_->catalog, atoms::OCProperties);
}

bool OCProperties::HasOC() const { return lengthOf(entryOf(GetOCPropertiesDict(), atoms::OCGs)) > 0; }

void OCProperties::RemoveOptionalContent() {
  KelDictRemove(doc_->catalog, atoms::OCProperties);
  // The default configuration is not among the handles killed here. It looks up its dictionary on
  // each call, and finds none once the catalog entry is gone.
  for (const auto& group : groups_) kill(*group, OCGCache);
  for (const auto& membership : OCMDSet) kill(*membership, OCMDCache);
  for (const auto& config : OCConfigSet) kill(*config, OCConfigCache);
  noteChange();
}

/* ---- Groups ---- */

PDOCG OCProperties::FindOCG(KelObj dict) const { return findIn(OCGCache, dict); }

PDOCG OCProperties::AddOCG(KelObj dict) {
  const PDOCG group = add(dict, groups_, OCGCache);
  // Destroyed groups keep their place in the list, so an index is not reused: with three groups,
  // one of them destroyed, the next gets index 3.
  group->index = static_cast<uint32_t>(groups_.size() - 1);
  noteChange();
  return group;
}

PDOCG OCProperties::CreateOCG(KelObj dict) {
  const KelObj listed = ensureArray(GetOrCreateOCPropertiesDict(), atoms::OCGs);
  /* If OCGs still has the length we counted, the client has not appended to it, so `dict` cannot be in it
   * and no search is needed. */
  if (lengthOf(listed) == listedCount_) {
    append(listed, dict);
    ++listedCount_;
  } else {
    // listedCount_ stays as it was, so later calls search too for as long as the two lengths
    // differ.
    OCArrayAddUnique(listed, dict);
  }
  /* Only the default configuration gets empty Order and RBGroups arrays: in an alternate configuration
   * they would override those inherited from the default one. */
  defaultConfig_.EnsureOrderAndRBGroups();
  // The handle comes last, so an error while the arrays are being changed leaves no group
  // registered.
  return AddOCG(dict);
}

void OCProperties::RemoveOCG(PDOCG group) {
  // Ends only the handle; the dictionary's references in OCGs and other arrays are not touched
  // here.
  kill(*group, OCGCache);
  noteChange();
}

Vector<PDOCG> OCProperties::GetOCGs() const { return living(groups_); }

Vector<PDOCG> OCProperties::OCGListFromKelArray(KelObj array) const {
  Vector<PDOCG> groups;
  for (KelObj element : elementsOf(array)) {
    if (const PDOCG group = FindOCG(element)) groups.push_back(group);
  }
  return groups;
}

/* ---- Memberships ---- */

PDOCMD OCProperties::GetOCMDForKelObj(KelObj dict) {
  // Memberships are not collected by load but registered when first asked for, and later calls
  // return the same handle.
  if (const PDOCMD known = findIn(OCMDCache, dict)) return known;
  return IsOCMDOrOCG(dict) ? add(dict, OCMDSet, OCMDCache) : nullptr;
}

void OCProperties::DestroyOCMD(PDOCMD membership) { kill(*membership, OCMDCache); }

Vector<PDOCMD> OCProperties::EnumCachedOCMDs() const {
  Vector<PDOCMD> known = living(OCMDSet);
  std::erase_if(known, [](PDOCMD membership) { return !membership->alive(); });
  return known;
}

/* ---- Configurations ---- */

PDOCConfig OCProperties::FindConfig(KelObj dict) const { return findIn(OCConfigCache, dict); }

PDOCConfig OCProperties::CreateConfig() {
  const KelObj dict = KelNewDict(kelDoc(), true, 0);
  append(ensureArray(GetOrCreateOCPropertiesDict(), atoms::Configs), dict);
  return add(dict, OCConfigSet, OCConfigCache);
}

void OCProperties::DestroyConfig(PDOCConfig config) {
  // Saved because kill clears the field, while the steps below still need the dictionary.
  const KelObj dict = config->dict;
  kill(*config, OCConfigCache);
  OCArrayRemoveAll(entryOf(GetOCPropertiesDict(), atoms::Configs), dict);
  /* A file may also list its default configuration in Configs; that dictionary must survive. */
  if (!sameObject(dict, defaultConfig_.GetDict())) KelObjDestroy(dict);
}

Vector<PDOCConfig> OCProperties::alternateConfigs() const { return living(OCConfigSet); }

/* ---- Contexts ---- */

PDOCContext OCProperties::NewContext() {
  auto context = std::make_unique<PDOCContextRec>(*this);
  // Until release, the local pointer owns the context, so a failing insert frees it.
  OCContextSet.insert(context.get());
  return context.release();
}

uint32_t OCProperties::NextSerial() {
  // Zero is skipped when the counter wraps around, so no context or other user of serials receives
  // it.
  if (++lastSerial_ == 0) lastSerial_ = 1;
  return lastSerial_;
}

size_t OCProperties::IntentIndex(BXAtom intent) {
  const auto index =
      static_cast<size_t>(std::ranges::find(IntentIdxToAtomVec, intent) - IntentIdxToAtomVec.begin());
  // An intent not seen before gets the old size as its index: with two known intents, the third
  // gets 2. Appending leaves the earlier indexes valid.
  if (index == IntentIdxToAtomVec.size()) IntentIdxToAtomVec.push_back(intent);
  return index;
}

}  // namespace tovk

using namespace tovk;

bool PDOCConfigRec::IsDefault() const { return this == registry->GetDefaultConfig(); }

KelObj PDOCConfigRec::GetDict() const {
  // `dict` is used only for alternate configurations; the default one follows the D entry, even if
  // that is replaced.
  const KelObj found = IsDefault() ? entryOf(registry->GetOCPropertiesDict(), atoms::D) : dict;
  return isDictOrStream(found) ? found : kelNullObj;
}

KelObj PDOCConfigRec::GetOrCreateDict() {
  return IsDefault() ? OCDictGetOrCreateDict(registry->GetOrCreateOCPropertiesDict(), atoms::D) : dict;
}

void PDOCConfigRec::EnsureOrderAndRBGroups() {
  const KelObj config = GetOrCreateDict();
  for (BXAtom key : {atoms::Order, atoms::RBGroups}) {
    // Tests only whether the key exists, so an entry that is already there is left alone, even if
    // it is not an array.
    if (!KelDictKnown(config, key)) ensureArray(config, key);
  }
}
