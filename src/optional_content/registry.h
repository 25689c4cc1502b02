/* The optional content of one document: a handle for each group, membership and configuration dictionary.
 *
 * Handles keep nothing from their dictionary across a change of it, so clients may edit the dictionaries
 * themselves. Context stacks, the visibility tree and clients all point to handles; therefore none is deleted
 * before the registry. A destroyed handle only loses its dictionary, and is called dead. */
#pragma once

#include "document/document.h"
#include "objects/type_tests.h"
#include "optional_content/error_codes.h"
#include "optional_content/vis_cache.h"
#include "tovk/pdoc/types.h"

namespace tovk {

class OCProperties;

struct KelObjContainer : BXAlloc {
  OCProperties* registry = nullptr;
  KelObj dict = {};

  /* Also false when a save has collected the dictionary as garbage. */
  bool alive() const { return isDictOrStream(dict); }
};

}  // namespace tovk

struct PDOCGRec : tovk::KelObjContainer {
  uint32_t index = 0; /* of its state in every context; never used again */
};

struct PDOCMDRec : tovk::KelObjContainer {
  /* Whether the dictionary is a group, which stands for a membership of itself alone. */
  bool IsOCG() const { return tovk::nameOf(dict, tovk::atoms::Type) == tovk::atoms::OCG; }

  /* Holds until the context or any object of the document changes. */
  struct Answer {
    bool visible = true;
    tovk::OCContextStamp askedBy;
    uint64_t objectChanges = 0;
  };
  mutable Answer lastAnswer;
};

struct PDOCConfigRec : tovk::KelObjContainer {
  bool IsDefault() const;
  /* The default configuration has no `dict` of its own: it is whatever D is now, or the null object. */
  KelObj GetDict() const;
  KelObj GetOrCreateDict();
};

namespace tovk {

class OCProperties final : public DocumentPart, public BXAlloc {
 public:
  /* The document's registry. The first call reads the catalog; what is damaged there is left out. */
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

  /* Contexts compare this count to see that groups were added, or that their answers may have changed. */
  uint32_t changeCount() const { return changeCount_; }
  void noteChange() { ++changeCount_; }

  /* ---- Groups ---- */
  PDOCG FindOCG(KelObj dict) const;
  PDOCG CreateOCG(KelObj dict); /* also lists it in OCGs */
  void RemoveOCG(PDOCG group);  /* only from the registry */
  Vector<PDOCG> GetOCGs() const;
  size_t groupCount() const { return OCGCache.size(); }
  size_t nextGroupIndex() const { return groups_.size(); }
  /* The known groups among the elements, in order. None when `array` is no array. */
  Vector<PDOCG> OCGListFromKelArray(KelObj array) const;

  /* ---- Memberships ---- */
  /* The one handle of a dictionary of type OCMD or OCG, made at first use; null for any other object. */
  PDOCMD GetOCMDForKelObj(KelObj dict);
  void DestroyOCMD(PDOCMD membership);
  /* The living ones that anybody has asked for, oldest first. */
  Vector<PDOCMD> knownMemberships() const;
  bool knowsMembershipsOfPages = false; /* the pages have been searched for them */

  /* ---- Configurations ---- */
  PDOCConfig GetDefaultConfig() { return &defaultConfig_; }
  PDOCConfig FindConfig(KelObj dict) const;
  PDOCConfig CreateConfig(); /* also lists it in Configs */
  void DestroyConfig(PDOCConfig config);
  Vector<PDOCConfig> alternateConfigs() const;

  /* ---- Contexts ---- */
  PDOCContext GetDocContext() const { return docContext_.get(); }
  PDOCContext NewContext(); /* with one reference, for the caller */
  void forgetContext(PDOCContext context) { OCContextSet.erase(context); }
  uint32_t NextSerial();
  /* Numbers intents in the order of their first use, after All, View and Design. */
  size_t IntentIndex(BXAtom intent);
  OCVisCache visCache;

  /* Takes OCProperties out of the catalog. All handles but the default configuration die. */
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
  Handles<PDOCGRec> groups_; /* by index */
  Handles<PDOCMDRec> memberships_;
  Handles<PDOCConfigRec> configs_;
  ByIdentity<PDOCGRec> OCGCache;
  ByIdentity<PDOCMDRec> OCMDCache;
  ByIdentity<PDOCConfigRec> OCConfigCache;
  PDOCConfigRec defaultConfig_;
  std::unique_ptr<PDOCContextRec> docContext_;
  HashSet<PDOCContext> OCContextSet; /* those of clients, who own them */
  Vector<BXAtom> IntentIdxToAtomVec{atoms::All, atoms::View, atoms::Design};
  uint32_t changeCount_ = 0;
  uint32_t lastSerial_ = 0;
  int32_t listedCount_ = 0; /* the length of OCGs when all its groups were known */
};

/* Raises for a null handle. */
inline OCProperties& registryOf(const KelObjContainer* handle) {
  require(handle);
  return *handle->registry;
}

/* Raises unless the handle belongs to the registry. */
inline void requireMember(const OCProperties& registry, const KelObjContainer* handle) {
  require(&registryOf(handle) == &registry, err::differentDocuments);
}

/* The same for a handle that is about to be changed or stored: it must also be alive. */
inline void requireLivingMember(const OCProperties& registry, const KelObjContainer* handle) {
  requireMember(registry, handle);
  require(handle->alive(), err::badLayerValue);
}

}  // namespace tovk
