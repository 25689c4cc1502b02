/*
 * Builds the subset of a page's words that an optional-content context shows, and tells or changes
 * whether a single word's layers are visible. A subset copies the word records but not the pool
 * they point into, so it holds a reference to the full list. The tables hold pointers into
 * `words`, so they are filled once `words` has stopped growing.
 */
#include "text/words/word_list.h"

#include "document/pages/page.h"
#include "support/errors.h"
#include "tovk/pdoc/contexts.h"

namespace tovk {
namespace {

bool isVisible(uint32_t ocTag, PDPage page, PDOCContext context) {
  // A word outside all layers stays visible even with kPDOCDrawNone.
  if (ocTag == 0) return true;
  const PDOCDrawEnumType mode = PDOCContextGetOCDrawEnumType(context);
  return mode == kPDOCDrawAll || (mode != kPDOCDrawNone && PDOCPageContentIsVisible(page, context, ocTag));
}

PDOCContext contextFor(const PDWordRec& word, PDOCContext context) {
  return context ? context : PDDocGetOCContext(word.doc);
}

}  // namespace

void WordList::clear() {
  words.clear();
  xyTable.clear();
  orderTable.clear();
  // Must come before isProtected is reset, or protected text would not be overwritten.
  pool.PDWordStrPoolClear(isProtected);
  isProtected = hasOptionalContent = inStructureOrder = hasType0Font = hasFragments = false;
}

void WordList::makeOrderTable() {
  orderTable.resize(words.size());
  for (size_t n = 0; n < words.size(); ++n) orderTable[n] = &words[n];
}

void WordList::renumber() {
  uint32_t serial = 0;
  for (PDWordRec& word : words) word.serial = serial++;
}

WordListRef visibleWordsOf(const WordListRef& whole, int32_t pageNumber, PDOCContext context) {
  constexpr uint32_t hidden = UINT32_MAX;
  const AcquiredPDPage page(PDOCContextGetPDDoc(context), pageNumber);
  const WordListRef list = newWordList();
  list->whole = whole;
  list->hasType0Font = whole->hasType0Font;

  Vector<uint32_t> copies; /* for each word of `whole`, its index in `list`, or `hidden` */
  // Visible, hidden, visible makes `copies` 0, hidden, 1. A hidden word hands its separator to the
  // last visible word before it, or drops it if there is none.
  for (const PDWordRec& word : whole->words) {
    const bool visible = isVisible(word.ocTag, page, context);
    copies.push_back(visible ? static_cast<uint32_t>(list->words.size()) : hidden);
    if (visible)
      list->words.push_back(word);
    else if (!list->words.empty())
      passOnSeparator(word, list->words.back());
  }
  list->renumber();
  list->makeOrderTable();
  // Serials in `whole` must be indexes into its `words`. Walking its xyTable keeps the order by
  // position without sorting again.
  for (const PDWord word : whole->xyTable)
    if (copies[word->serial] != hidden) list->xyTable.push_back(&list->words[copies[word->serial]]);
  PDOCContextCheckChanged(context, &list->stamp);
  return list;
}

}  // namespace tovk

using namespace tovk;

BXBool PDWordIsCurrentlyVisible(PDWord word, int32_t page, PDOCContext context) {
  return edge([&] {
    if (required(word).ocTag == 0) return true;
    context = contextFor(*word, context);
    // The temporary holds the page until the call has returned.
    return isVisible(word->ocTag, AcquiredPDPage(PDOCContextGetPDDoc(context), page), context);
  });
}

BXBool PDWordMakeVisible(PDWord word, int32_t page, PDOCContext context) {
  return edge([&] {
    if (required(word).ocTag == 0) return true;
    context = contextFor(*word, context);
    return PDOCPageContentMakeVisible(AcquiredPDPage(PDOCContextGetPDDoc(context), page), context,
                                      word->ocTag);
  });
}
