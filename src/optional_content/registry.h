/* The registry of a document's optional content: a handle for each group, membership and configuration
 * dictionary.
 *
 * Handles cache nothing across a change of their dictionary, so clients may edit the dictionaries
 * directly. Context stacks, the visibility cache and clients all point to handles, so no handle's memory
 * is freed before the registry's. Destroying a handle only clears its `dict`; the handle is then called
 * dead. */
#pragma once

#include "document/document.h"
#include "objects/type_tests.h"
#include "optional_content/contexts/vis_cache.h"
#include "optional_content/error_codes.h"
#include "tovk/pdoc/types.h"

namespace tovk {

class OCProperties;

struct KelObjContainer : BXAlloc {
  OCProperties* registry = nullptr;
  KelObj dict = {};

  /* False once the handle is destroyed, or a save has garbage-collected its dictionary. */
  bool alive() const { return isDictOrStream(dict); }
};

}  // namespace tovk

struct PDOCGRec : tovk::KelObjContainer {
  /* Whether the group shares an intent with the context. If not, its state does not affect visibility. */
  bool IsUsedInContext(const PDOCContextRec& context) const;

  uint32_t index = 0; /* the group's position in `states` of every context; never reused */
};

struct PDOCMDRec : tovk::KelObjContainer {
  /* Whether the dictionary is a group, which acts as a membership with that one group. */
  bool IsOCG() const { return tovk::nameOf(dict, tovk::atoms::Type) == tovk::atoms::OCG; }
  /* Returns the OCGs entry, a group dictionary or an array of them. For a group, returns its dictionary. */
  KelObj GetOCGsEntry() const { return IsOCG() ? dict : tovk::entryOf(dict, tovk::atoms::OCGs); }
  /* Returns the visibility expression; the null object unless the VE entry is an array. */
  KelObj GetVE() const { return tovk::arrayOf(dict, tovk::atoms::VE); }
  /* Evaluates the visibility expression if there is one, else the policy. Groups of other intents are
   * ignored, and an undetermined result is visible. The context must be synced and of the same document.
   * Does not allocate. */
  bool IsVisible(const PDOCContextRec& context) const;

  /* The cached result of IsVisible. Valid until the context or any object of the document changes. */
  struct Answer {
    bool visible = true;
    tovk::OCContextStamp askedBy;
    uint64_t objectChanges = 0;
  };
  mutable Answer lastAnswer;
};

struct PDOCConfigRec : tovk::KelObjContainer {
  bool IsDefault() const;
  /* Returns the dictionary. The default configuration does not use `dict`: it returns the current D entry,
   * or the null object. */
  KelObj GetDict() const;
  KelObj GetOrCreateDict();
  /* The null object when the entry or the dictionary is missing. */
  KelObj GetEntry(BXAtom key) const { return tovk::entryOf(GetDict(), key); }
  /* Adds empty Order and RBGroups arrays where the entries are missing. */
  void EnsureOrderAndRBGroups();
};

namespace tovk {

class OCProperties final : public DocumentPart, public BXAlloc {
 public:
  /* Returns the document's registry. The first call reads the catalog's OCProperties, skipping damaged
   * entries. */
  static OCProperties& Get(PDDoc doc);
  /* The registry of a dictionary's document; null for other types, and for objects outside any PDDoc. */
  static OCProperties* FromKelObj(KelObj dict);
  OCProperties();
  ~OCProperties() override;

  PDDoc doc() const { return doc_; }
  KelDoc kelDoc() const { return doc_->kel; }
  KelObj GetOCPropertiesDict() const; /* the null object when the catalog has none */
  KelObj GetOrCreateOCPropertiesDict();
  bool HasOC() const;

  /* A count of changes to the registry. A context compares it with the value it last saw, to detect new
   * groups and changes that may invalidate cached visibility. */
  uint32_t changeCount() const { return changeCount_; }
  void noteChange() { ++changeCount_; }

  /* ---- Groups ---- */
  PDOCG FindOCG(KelObj dict) const;
  PDOCG CreateOCG(KelObj dict); /* also appends `dict` to the OCGs array */
  void RemoveOCG(PDOCG group);  /* leaves the document's objects unchanged */
  Vector<PDOCG> GetOCGs() const;
  size_t groupCount() const { return OCGCache.size(); }
  size_t nextGroupIndex() const { return groups_.size(); }
  /* Returns the registered groups among the array's elements, in order. Empty when `array` is not an
   * array. */
  Vector<PDOCG> OCGListFromKelArray(KelObj array) const;

  /* ---- Memberships ---- */
  /* The one handle of a dictionary of type OCMD or OCG, made at first use; null for any other object. */
  PDOCMD GetOCMDForKelObj(KelObj dict);
  void DestroyOCMD(PDOCMD membership);
  /* Returns the live membership handles created so far, oldest first. */
  Vector<PDOCMD> EnumCachedOCMDs() const;
  size_t membershipCount() const { return OCMDCache.size(); }
  bool knowsMembershipsOfPages = false; /* all pages have been scanned for memberships */

  /* ---- Configurations ---- */
  PDOCConfig GetDefaultConfig() { return &defaultConfig_; }
  PDOCConfig FindConfig(KelObj dict) const;
  PDOCConfig CreateConfig(); /* also appends the new dictionary to the Configs array */
  void DestroyConfig(PDOCConfig config);
  Vector<PDOCConfig> alternateConfigs() const;

  /* ---- Contexts ---- */
  PDOCContext GetDocContext() const { return docContext_.get(); }
  PDOCContext NewContext(); /* the caller owns the one reference */
  void forgetContext(PDOCContext context) { OCContextSet.erase(context); }
  uint32_t NextSerial();
  /* Returns the intent's index. All, View and Design come first; other intents are numbered in order of
   * first use. */
  size_t IntentIndex(BXAtom intent);
  OCVisCache visCache;

  /* Removes OCProperties from the catalog. All handles but that of the default configuration become dead. */
  void RemoveOptionalContent();

 private:
  template <class Handle>
  using Handles = Vector<std::unique_ptr<Handle>>;
  template <class Handle>
  using ByIdentity = HashMap<uint64_t, Handle*>;

  void load(PDDoc doc);
  template <class Handle>
  Handle* add(KelObj dict, Handles<Handle>& handles, ByIdentity<Handle>& index);
  PDOCG AddOCG(KelObj dict);

  PDDoc doc_ = nullptr;
  Handles<PDOCGRec> groups_; /* indexed by PDOCGRec::index */
  Handles<PDOCMDRec> OCMDSet;
  Handles<PDOCConfigRec> OCConfigSet;
  ByIdentity<PDOCGRec> OCGCache;
  ByIdentity<PDOCMDRec> OCMDCache;
  ByIdentity<PDOCConfigRec> OCConfigCache;
  PDOCConfigRec defaultConfig_;
  std::unique_ptr<PDOCContextRec> docContext_;
  HashSet<PDOCContext> OCContextSet; /* contexts owned by clients */
  Vector<BXAtom> IntentIdxToAtomVec{atoms::All, atoms::View, atoms::Design};
  uint32_t changeCount_ = 0;
  uint32_t lastSerial_ = 0;
  /* The length of the OCGs array, not counting groups that a client appended directly. */
  int32_t listedCount_ = 0;
};

/* Whether the object is a dictionary of type OCMD or OCG. */
inline bool IsOCMDOrOCG(KelObj dict) {
  const BXAtom type = nameOf(dict, atoms::Type);
  return type == atoms::OCMD || type == atoms::OCG;
}

/* Raises for a null handle. */
inline OCProperties& registryOf(const KelObjContainer* handle) {
  require(handle);
  return *handle->registry;
}

/* Raises unless the handle belongs to the registry. */
inline void requireMember(const OCProperties& registry, const KelObjContainer* handle) {
  require(&registryOf(handle) == &registry, err::differentDocuments);
}

/* Like requireMember, and raises badLayerValue for a dead handle. For handles about to be changed or
 * stored. */
inline void requireLivingMember(const OCProperties& registry, const KelObjContainer* handle) {
  requireMember(registry, handle);
  require(handle->alive(), err::badLayerValue);
}

}  // namespace tovk
