/* The fonts, descriptors and encodings of a document that are registered to absorb others. */
#pragma once

#include "editing/optimize/font_absorption.h"
#include "objects/guarded_walks.h"

namespace tovk {

class PDDocMergedFontData {
 public:
  /* Registers what the font dictionary refers to, or makes it refer to what was registered before. */
  void ProcessFont(KelObj font);
  /* How many references it has replaced so far. */
  size_t merges() const { return merges_; }

 private:
  /* The items of one base font and technology, oldest first. */
  template <class Item>
  using PDMFSubsetList = Vector<Item>;
  using ListKey = std::pair<BXAtom, String>; /* TrueType or Type1, and the name without its subset tag */
  using EncodingKey =
      std::pair<BXAtom, Map<uint8_t, BXAtom>>; /* BaseEncoding, and the names of Differences */

  void shareEncoding(KelObj font);
  void ProcessFontDescriptor(KelObj font);
  void mergeDescendants(KelObj font);
  template <class Item>
  std::optional<KelObj> findOrAdd(Map<ListKey, PDMFSubsetList<Item>>& lists, BXAtom subtype,
                                  const Item& item);

  Map<ListKey, PDMFSubsetList<PDMFFont>> cidFonts_;
  Map<ListKey, PDMFSubsetList<PDMFDesc>> descriptors_;
  Map<EncodingKey, KelObj> encodings_;
  HashMap<uint64_t, KelObj> absorbers_; /* by identity; an item that was registered is its own */
  size_t merges_ = 0;
};

}  // namespace tovk
