/* The words of one page, and those of them that an optional-content context shows.
 *
 * Both are shared: a loop that calls a client holds its list, which so outlives whatever the client does with
 * the finder or the document. */
#pragma once

#include <memory>

#include "optional_content/visibility.h"
#include "text/words/pool.h"
#include "text/words/word.h"

namespace tovk {

struct WordList : BXAlloc {
  WordList() = default;
  WordList(const WordList&) = delete;
  WordList& operator=(const WordList&) = delete;
  ~WordList() { pool.clear(isProtected); }

  /* Keeps the memory for another page. */
  void clear();
  void makeOrderTable();
  /* Gives each word its place as `serial`. */
  void renumber();

  Vector<PDWordRec> words; /* in reading order */
  Vector<PDWord> xyTable;
  Vector<PDWord> orderTable;
  PDWordStrPool pool;

  bool isProtected = false; /* the document forbids copying: the text is wiped when it goes */
  bool hasOptionalContent = false;
  bool inStructureOrder = false;
  bool hasType0Font = false;
  bool hasFragments = false; /* its producer draws words in pieces */

  /* Of a list of visible words: the list into whose pool they point, and the context that chose them. */
  std::shared_ptr<const WordList> whole;
  OCContextStamp stamp;
};

using WordListRef = std::shared_ptr<WordList>;

inline WordListRef newWordList() { return std::allocate_shared<WordList>(Allocator<WordList>()); }

/* Copies of the words that `context` shows, with tables like those of `whole`. */
WordListRef visibleWordsOf(const WordListRef& whole, int32_t page, PDOCContext context);

}  // namespace tovk
