/* What the structure tree of a tagged document says about the marked content of one page: who owns it, where
 * a new block begins, and what is an artifact. The order of the words stays that of the content. */
#pragma once

#include "document/structure/kids.h"
#include "document/structure/parent_tree.h"
#include "text/structure/standard_types.h"
#include "text/walk/run_making.h"

namespace tovk {

class WXEStateMap {
 public:
  WXEStateMap(const WXERoleMap& roles, KelObj page) : roles_(roles), page_(page) {}

  /* A sequence begins in `stream`, which is the page or a form. `control` comes with the values of the
   * enclosing one. Returns the ActualText string of an element that is met for the first time, or null; in
   * the element's later sequences the text is hidden. */
  KelObj beginSequence(PDWordAccessControl& control, BXAtom tag, KelObj properties, KelObj stream);
  /* Text is shown under `control`: tells whether it is an artifact, and whether it starts a block. */
  void MarkTextShown(PDWordAccessControl& control);

 private:
  KelObj blockOf(KelObj element);
  bool startsBlock(KelObj owner, int32_t mcid, KelObj stream);
  const StructKid& firstContentOf(KelObj element);

  const WXERoleMap& roles_;
  const KelObj page_;
  OwnerArrays owners_;
  HashMap<uint64_t, KelObj> blocks_;
  HashMap<uint64_t, StructKid> firstContents_;
  Visited replacedElements_;
  std::optional<KelObj> lastBlock_;
  bool blockIsPending_ = false; /* one has begun, and shown no text yet */
};

}  // namespace tovk
