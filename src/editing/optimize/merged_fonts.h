/* The fonts, descriptors and encodings of a document that are registered to absorb others. */
#pragma once

#include "editing/optimize/font_absorption.h"

namespace tovk {

/* The registered items of one base font. */
template <class Item>
class PDMFSubsetList {
 public:
  void Insert(const Item& item);
  /* The object of an item that has absorbed this one; the null object when none would. */
  KelObj FindMergeTarget(const Item& item);

 private:
  Vector<Item> items;                             /* the oldest first */
  Map<KelObjDigest, Vector<size_t>> withProgram_; /* indexes of the items that hold a program */
};

/* What an encoding dictionary says, however its Differences are written. */
struct PDMFEncoding {
  /* Nothing for what cannot be shared: a name, a direct dictionary, one without sound Differences. */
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
  /* Registers what the font dictionary refers to, or makes it refer to what was registered before. */
  void ProcessFont(KelObj font);
  /* How many references it has replaced so far. */
  size_t merges() const { return merges_; }

 private:
  template <class Item>
  using ListsByName = Map<String, PDMFSubsetList<Item>>; /* the name without its subset tag */

  /* Each returns the registered object that now stands for the item. When there is none, it registers the
   * item if it can, and returns the null object. */
  KelObj FindOrAddFont(KelObj cidFont);
  KelObj FindOrAddDesc(KelObj descriptor, KelObj font);
  KelObj FindOrAddEncoding(KelObj encoding);
  template <class Item>
  KelObj findOrAdd(ListsByName<Item>& trueType, ListsByName<Item>& type1, const Item& item);
  /* The same answer for an object that was met before; nothing for a new one. */
  std::optional<KelObj> knownAbsorber(KelObj obj, KelObj font) const;

  void ProcessFontDescriptor(KelObj font);
  void mergeDescendants(KelObj font);

  ListsByName<PDMFFont> trueTypeFonts, type1Fonts;
  ListsByName<PDMFDesc> trueTypeDescs, type1Descs;
  Map<PDMFEncoding, KelObj> encodings;
  /* By identity and font subtype; an item that was registered is its own. */
  Map<std::pair<uint64_t, BXAtom>, KelObj> absorbers_;
  size_t merges_ = 0;
};

}  // namespace tovk
