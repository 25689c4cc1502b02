/* What the structure tree of a tagged document says about the marked content of one page: which structure
 * element owns the content, where a new block-level element ("block") begins, and what is an artifact.
 * Words stay in content order, except for what late_text.h puts back. */
#pragma once

#include "document/structure/kids.h"
#include "document/structure/parent_tree.h"
#include "text/structure/standard_types.h"
#include "text/walk/run_making.h"

namespace tovk {

class WXEStateMap {
 public:
  WXEStateMap(const WXERoleMap& roles, KelObj page) : roles_(roles), page_(page) {}

  /* Call when a marked-content sequence begins in `stream` (the page or a form). Updates `control`, which
   * on entry has the values of the enclosing sequence.
   *
   * If the structure element that owns the sequence has an ActualText, returns that string for the
   * element's first sequence, and sets the flag `hidden` for the later ones. Otherwise returns the null
   * object. */
  KelObj beginSequence(PDWordAccessControl& control, BXAtom tag, KelObj properties, KelObj stream);
  /* Call when text is shown. Sets the flags `artifact` and `startsBlock` in `control` where they apply. */
  void MarkTextShown(PDWordAccessControl& control);
  /* These identify the owner of the last sequence that had one, and its block; 0 if there is none. */
  uint64_t currentElement() const { return KelObjIdentity(lastOwner_); }
  uint64_t currentBlock() const { return lastBlock_ ? KelObjIdentity(*lastBlock_) : 0; }

 private:
  KelObj blockOf(KelObj element);
  bool startsBlock(KelObj owner, int32_t mcid, KelObj stream);
  const StructKid& firstContentOf(KelObj element);

  const WXERoleMap& roles_;
  const KelObj page_;
  OwnerArrays owners_;
  ElementPages pages_;
  /* The results of blockOf and firstContentOf, keyed by the element's identity. */
  HashMap<uint64_t, KelObj> blocks_;
  HashMap<uint64_t, StructKid> firstContents_;
  size_t searchedKids_ = 0;         /* the kids of all elements that firstContentOf has entered */
  Visited replacedElements_;        /* the elements whose ActualText has been used */
  std::optional<KelObj> lastBlock_; /* the block of the previous sequence that had an owner */
  KelObj lastOwner_ = kelNullObj;   /* that owner */
  bool blockIsPending_ = false;     /* a block has begun but has shown no text yet */
};

}  // namespace tovk
