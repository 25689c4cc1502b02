/* Puts text that a tagged page draws late back into its line.
 *
 * Browsers draw text that a style sheet has moved or made transparent after all other text: the raised digit
 * of "25 m²", for example. They may draw a drop cap before all other text. The structure element of such text
 * tells which paragraph it belongs to, and its place on the page where it fits in there. */
#pragma once

#include "text/engine/runs.h"

namespace tovk {

/* Holds the runs of a page back until all are known, then hands them to the engine in their new order. */
class LateText {
 public:
  LateText(RunChain& chain, WordEngine& engine) : chain_(chain), engine_(engine) {}

  /* Takes note of the run just appended to the chain. Its characters start at index `first`. */
  void add(size_t first);
  /* With `wiping`, the memory of the characters is overwritten afterwards. */
  void handOn(bool wiping);

 private:
  /* Runs of one block that were drawn one after the other and leave no gaps. */
  struct Phrase {
    bool wasMoved() const { return position != firstRun + 1; }
    void moveBehind(const Phrase& neighbor) {
      position = neighbor.position;
      if (neighbor.wasMoved()) order = neighbor.order;
    }

    /* Phrases are read in the order of their positions. Until it is moved, a phrase has the number of its
     * first run, which counts from 1. So the index of that run is the position right before the phrase. */
    size_t position;
    /* Phrases that share a position are read as they were drawn: by their first run, or by that of the moved
     * phrase that they were put behind. */
    size_t order;
    size_t firstRun, lastRun, firstCharacter; /* indexes in the chain */
    size_t previous;              /* the phrase before it in its block; its own index if there is none */
    bool followsLateText = false; /* in its block */
  };

  /* Where the last phrase belongs in its block; both are null if the search found no place. */
  struct Neighbors {
    Phrase* before = nullptr; /* the phrase goes behind this one */
    Phrase* after = nullptr;  /* or before this one */
    /* Something stands between the last two pieces of late text, or closely behind the first of them. */
    bool setApart = false;
  };

  void findPlace();
  Neighbors findNeighbors(bool isNextDrawn, bool mayPrecede);
  bool isBesideDropCap(const Phrase& initial) const;
  void moveBefore(const Phrase& successor);
  bool belongsBehind(const Phrase& neighbor, bool isNextDrawn) const;

  RunChain& chain_;
  WordEngine& engine_;
  Vector<Phrase> phrases_;
  HashMap<uint64_t, size_t> lastInBlock_; /* by PDTextRun::block */
  /* Whether the page has shown Hebrew or Arabic. Office programs draw such lines in pieces, each to the left
   * of the one before, which is no late text. */
  bool hasRightToLeft_ = false;
  size_t searched_ = 0; /* the phrases that findNeighbors has looked at */
};

}  // namespace tovk
