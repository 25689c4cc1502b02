/* The resources of a set of pages. Each is listed once, after the resources it depends on, and records the
 * first and last page that use it. The tree holds objects of the document, so destroy the tree before
 * closing the document. */
#pragma once

#include <span>

#include "graphics/resources/shown_resources.h"
#include "printing/job/save_levels.h"

namespace tovk {

struct CPDRes : BXAlloc {
  CPDRes(KelObj object, ResKind kind) : object(object), kind(kind) {}

  /* Whether the resource must be written at each use because it cannot be defined by name at this
   * LanguageLevel. */
  bool isInline(int languageLevel) const;

  const KelObj object;
  const ResKind kind;
  /* Page numbers of the first and the last page, in the order of the AddPage calls, that use the resource. */
  int32_t firstUser = -1, lastUser = -1;
  bool singlePage = true;
  /* The resource or one of its children is a direct object, so it is not shared between pages. */
  bool perPage = false;
  int32_t useCount = 0; /* how often a form is drawn, if the pre-scan has counted */
  SaveMark defined;     /* the save level in which the resource was defined in the printer */
  Vector<CPDRes*> children;
};

class CPDResTree : private ResourceEnumerator {
 public:
  /* `options` holds kPDWalk flags. */
  explicit CPDResTree(uint32_t options = kPDWalkForPrinting) : ResourceEnumerator(options) {
    eachListOnce = false; /* every page needs its own list, even if pages share a Resources dictionary */
  }

  /* Adds the resources reachable from the page and from its annotation `appearances`. Adding a page again
   * only updates `lastUser`. Damaged resources are skipped. */
  void AddPage(PDPage page, std::span<const KelObj> appearances = {});

  /* Returns null if the resource is not in the tree. */
  CPDRes* Find(KelObj object, ResKind kind) const;
  /* Both lists are in dependency order: a resource follows those it uses. */
  std::span<CPDRes* const> all() const { return all_; }
  std::span<CPDRes* const> ofPage(int32_t page) const;

 private:
  using Key = std::pair<uint64_t, ResKind>;
  struct KeyHash {
    size_t operator()(const Key& key) const { return key.first * 31 + static_cast<size_t>(key.second); }
  };

  void EnumColorSpace(KelObj name, KelObj space) override;
  void EnumExtGState(KelObj state) override;
  void EnumFont(KelObj name, KelObj font) override;
  void EnumForm(KelObj form) override;
  void EnumFunction(KelObj function, ResKind kind) override;
  void EnumHalftone(KelObj halftone) override;
  void EnumImage(KelObj image) override;
  void EnumPattern(KelObj pattern) override;
  void EnumShading(KelObj shading) override;
  void EnumProperties(KelObj key, KelObj propertyList, KelObj categoryDict) override;

  void AddPageResources(KelObj page);
  template <class Walk>
  void add(KelObj object, ResKind kind, Walk&& walk);

  HashMap<Key, std::unique_ptr<CPDRes>, KeyHash> nodes_;
  Vector<CPDRes*> all_;
  Vector<CPDRes*>* siblings_ = nullptr; /* the list to which the next visited resource is added */
  /* The pages' resource lists; consecutive pages with equal lists share one. */
  Vector<Vector<CPDRes*>> lists_;
  HashMap<int32_t, size_t> listOfPage_;
};

}  // namespace tovk
