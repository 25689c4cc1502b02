/* The words of one page, or the subset visible in an optional-content context.
 *
 * Lists are reference-counted. A loop that calls a client holds a reference, so the list stays valid
 * whatever the client does with the finder or the document. */
#pragma once

#include <memory>

#include "optional_content/contexts/visibility.h"
#include "text/words/pool.h"
#include "text/words/word.h"

namespace tovk {

struct WordList : BXAlloc, NotCopied {
  WordList() = default;
  ~WordList() { pool.PDWordStrPoolClear(isProtected); }

  /* Empties the list but keeps its memory for another page. */
  void clear();
  void makeOrderTable();
  /* Sets each word's `serial` to its index in `words`. */
  void renumber();

  Vector<PDWordRec> words; /* in reading order */
  Vector<PDWord> xyTable;
  Vector<PDWord> orderTable;
  PDWordStrPool pool;

  bool isProtected = false; /* the document forbids copying text: overwrite the pool when it is cleared */
  bool hasOptionalContent = false;
  bool inStructureOrder = false;
  bool hasType0Font = false;
  bool hasFragments = false; /* the page seems to draw its words in pieces, out of order */

  /* These two are set only in a list of visible words. `whole` is the page's full list, whose pool these
   * words point into. `stamp` tells whether the optional-content context that selected the words has
   * changed since. */
  std::shared_ptr<const WordList> whole;
  OCContextStamp stamp;
};

using WordListRef = std::shared_ptr<WordList>;

inline WordListRef newWordList() { return std::allocate_shared<WordList>(Allocator<WordList>()); }

/* Returns a new list with copies of the words visible in `context`, and its own xyTable and orderTable. */
WordListRef visibleWordsOf(const WordListRef& whole, int32_t page, PDOCContext context);

}  // namespace tovk
