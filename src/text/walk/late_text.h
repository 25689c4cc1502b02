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
  /* Runs are read in the order of their places. Those that were moved share `position` with the run that they
   * are read behind, and follow it as they were drawn. */
  struct Place {
    size_t position; /* counts from 1 */
    size_t drawn;    /* the index of the run */
    bool wasMoved() const { return position != drawn + 1; }
    auto operator<=>(const Place&) const = default;
  };
  struct Block {
    size_t last; /* the index of its last run so far */
    bool hasLateText = false;
  };

  bool isContinued(size_t run) const;
  void findPlace(size_t run);

  RunChain& chain_;
  WordEngine& engine_;
  /* For each run: its first character, its place, and the last run before it in its block (its own index if
   * there is none). */
  Vector<size_t> firstCharacters_;
  Vector<Place> places_;
  Vector<size_t> previousInBlock_;
  HashMap<uint64_t, Block> blocks_; /* by PDTextRun::block */
  size_t searched_ = 0;             /* the runs that findPlace has looked at */
};

}  // namespace tovk
