/* The resources of a set of pages: each once, after those that it uses, with the pages that use it. The tree
 * holds objects of the document, and must go before that does. */
#pragma once

#include <span>

#include "graphics/resources/shown_resources.h"
#include "printing/job/save_levels.h"

namespace tovk {

struct CPDRes : BXAlloc {
  CPDRes(KelObj object, ResKind kind) : object(object), kind(kind) {}

  /* Whether it has no name that could be referred to at this LanguageLevel. */
  bool isInline(int languageLevel) const;

  const KelObj object;
  const ResKind kind;
  int32_t firstUser = -1, lastUser = -1; /* page numbers, in the order in which the pages were added */
  bool singlePage = true;
  bool perPage = false; /* it is a direct object, or uses one */
  int32_t useCount = 0; /* how often a form is drawn, if the pre-scan has counted */
  SaveMark defined;     /* holds while the printer has it by name */
  Vector<CPDRes*> children;
};

class CPDResTree : private ResourceEnumerator {
 public:
  /* `options` holds kPDWalk flags. */
  explicit CPDResTree(uint32_t options = kPDWalkForPrinting) : ResourceEnumerator(options) {}

  /* Adds what the page's resources reach, and the appearances that will be drawn on it. A page that is there
   * already only becomes the last user of its resources again. Damaged resources are passed over. */
  void AddPage(PDPage page, std::span<const KelObj> appearances = {});

  /* Null when there is none. */
  CPDRes* Find(KelObj object, ResKind kind) const;
  /* Both have each resource after those that it uses. */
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

  template <class Walk>
  void add(KelObj object, ResKind kind, Walk&& walk);

  HashMap<Key, std::unique_ptr<CPDRes>, KeyHash> nodes_;
  Vector<CPDRes*> all_;
  Vector<CPDRes*>* siblings_ = nullptr; /* of the resource that the walk meets next */
  Vector<Vector<CPDRes*>> lists_;       /* neighboring pages with the same resources share one */
  HashMap<int32_t, size_t> listOfPage_;
};

}  // namespace tovk
