/* The registry that font merging (font_merging.h) keeps for a document: the fonts, descriptors and
 * encodings into which later duplicates are merged. A registered item is said to "absorb" such a
 * duplicate. */
#pragma once

#include "editing/optimize/font_absorption.h"

namespace tovk {

/* The registered CIDFonts, or descriptors, of one base font. */
template <class Item>
class PDMFSubsetList {
 public:
  void Insert(const Item& item);
  /* Merges `item` into a registered item and returns that item's object; the null object when none accepts
   * it. */
  KelObj FindMergeTarget(const Item& item);

 private:
  Vector<Item> items;                             /* the oldest first */
  Map<KelObjDigest, Vector<size_t>> withProgram_; /* program digest -> indexes into `items` */
  size_t failures_ = 0;                           /* attempts to merge that failed */
};

/* An encoding dictionary in normalized form, independent of how its Differences array is written. */
struct PDMFEncoding {
  /* Returns nullopt for an encoding that cannot be shared: a name, a direct dictionary, or one without
   * valid Differences. */
  static std::optional<PDMFEncoding> of(KelObj encoding);
  bool operator<(const PDMFEncoding& other) const {
    return std::tie(baseEncoding, names) < std::tie(other.baseEncoding, other.names);
  }
  bool operator==(const PDMFEncoding&) const = default;

  BXAtom baseEncoding;
  Map<uint8_t, BXAtom> names;
};

class PDDocMergedFontData {
 public:
  /* Registers the font's descriptor, encoding and descendant fonts, or replaces them by registered ones. */
  void ProcessFont(KelObj font);
  /* The number of references replaced so far. */
  size_t merges() const { return merges_; }

 private:
  template <class Item>
  using ListsByName = Map<String, PDMFSubsetList<Item>>; /* keyed by font name without subset tag */

  /* Each returns the registered object that replaces its argument. If there is none, each registers the
   * argument where possible, and returns the null object. */
  KelObj FindOrAddFont(KelObj cidFont);
  KelObj FindOrAddDesc(KelObj descriptor, KelObj font);
  KelObj FindOrAddEncoding(KelObj encoding);
  template <class Item>
  KelObj findOrAdd(ListsByName<Item>& trueType, ListsByName<Item>& type1, const Item& item);
  /* Returns the cached FindOrAdd result for an object seen before; nullopt for a new one. */
  std::optional<KelObj> knownAbsorber(KelObj obj, KelObj font) const;

  void ProcessFontDescriptor(KelObj font);
  void mergeDescendants(KelObj font);

  ListsByName<PDMFFont> trueTypeFonts, type1Fonts;
  ListsByName<PDMFDesc> trueTypeDescs, type1Descs;
  Map<PDMFEncoding, KelObj> encodings;
  /* Maps an object's identity and font subtype to the object that absorbed it. A registered item maps to
   * itself. */
  Map<std::pair<uint64_t, BXAtom>, KelObj> absorbers_;
  size_t merges_ = 0;
};

}  // namespace tovk
