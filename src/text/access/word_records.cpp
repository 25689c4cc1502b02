/* The cached pages of a text-access object (text_access.h), and the lists in which their words are handed
 * out. */
#include "support/errors.h"
#include "support/time/clock.h"
#include "text/access/text_access.h"
#include "text/error_codes.h"

using namespace tovk;

namespace {

/* Three durations, in units of BXTickCount. `lifetime`: how long a released page stays cached.
 * `betweenPurges`: the least time between two purges of the cache. `longestPause`: after this long without
 * a purge, expired pages get a new lifetime instead of being dropped. */
constexpr int32_t lifetime = 900, betweenPurges = 60, longestPause = 300;
/* Expired pages are dropped only while the cache holds at least this many bytes. */
constexpr size_t cacheKeptAnyway = 10000;

// Masks let through the attribute bits that both records share. The other flags are translated one
// by one, and the last byte's type alone decides endsInIgnorable.
uint16_t flagsOf(const PDWordRec& word, const PDTextWordInfo& info) {
  uint16_t flags = (word.attr & PDTextWordRec::fromAttr) | (word.attrEx & PDTextWordRec::fromAttrEx);
  if (word.attrEx & kPDWordHasEncodingProblem) flags |= PDTextWordRec::hasEncodingProblem;
  if (info.alwaysVisible) flags |= PDTextWordRec::alwaysVisible;
  if (word.bytes().back().type & kPDCharTypeIgnorable) flags |= PDTextWordRec::endsInIgnorable;
  if (word.attrEx2 & kPDWordRightToLeft) flags |= PDTextWordRec::rightToLeft;
  return flags;
}

/* Receives the words of one page from a text handler, and stores them in `record`. */
struct Collection {
  void add(const PDWordRec& word, const PDTextWordInfo& info) {
    const String bytes = filteredText(word, kPDCharTypeIgnorable);
    // One UTF-16 unit takes two bytes, so 10 bytes give 5 units. The copy below is cut to whole
    // units, and the bytes keep the order they came in.
    PDTextWordRec entry = {String16(bytes.size() / 2, 0), flagsOf(word, info), info,
                           RangeList(new PDTextRangeNode)};
    bytes.copy(reinterpret_cast<char*>(entry.text.data()), 2 * entry.text.size());
    const auto addOffsets = [&](OffsetRange offsets) {
      addRange(*entry.ranges,
               {{}, key.page, key.kind, key.part, shortOffset(offsets.first), shortOffset(offsets.last)});
    };
    for (const OffsetRange offsets : offsetRangesOf(word)) addOffsets(offsets);
    for (const PDWordRange* merged = word.ranges; merged; merged = merged->next) addOffsets(merged->offsets);
    // An estimate that purge() sums up: the entry and its text count, the range nodes do not.
    record.size += sizeof entry + bytes.size();
    record.words.push_back(std::move(entry));
  }

  const PDDocTextObjRec::PageKey key;
  TextPageRecord& record;
  // Stands in for words that arrive without an info. A handler's preparePage can change it before
  // the first word comes.
  PDTextWordInfo settings = defaultWordInfo;
};

BXBool collectWord(PDWordFinder, PDWord word, const PDTextWordInfo* info, void* clientData) {
  return edge([&] {
    Collection& collection = *static_cast<Collection*>(clientData);
    // A word that is not Unicode is skipped, and the enumeration goes on.
    if (required(word).isUnicode()) collection.add(*word, info ? *info : collection.settings);
    return true;
  });
}

// The list shares ownership of the record, which keeps the word pointers valid and raises the use
// count that purge() looks at. The pointers are taken after the page is complete, since a growing
// vector would move its words.
void appendPart(PDTextWordListRec& list, uint16_t kind, uint16_t part) {
  const TextPageRef& record = list.records.emplace_back(list.object->recordOf({list.page, kind, part}));
  for (const PDTextWordRec& word : record->words) list.words.push_back(&word);
}

/* Empties the list and restarts the expiry time of its pages. */
void letGo(PDTextWordListRec& list) {
  for (const TextPageRef& record : list.records) record->expiry = BXTickCount() + lifetime;
  // The words go first because they point into the records. A second call finds no records and so
  // extends no expiry.
  list.words.clear();
  list.records.clear();
}

}  // namespace

TextPageRef PDDocTextObjRec::recordOf(PageKey key) {
  if (const auto found = records.find(key); found != records.end()) return found->second;
  const Kind kind = *usableKind(key.kind);
  const TextPageRef record = std::allocate_shared<TextPageRecord>(Allocator<TextPageRecord>());
  Collection collection = {key, *record, {}};
  // Both handler functions are optional. Without collectPage, an empty page is cached.
  if (kind.handler.preparePage)
    kind.handler.preparePage(kind.instance, key.page, key.part, &collection.settings);
  if (kind.handler.collectPage)
    require(kind.handler.collectPage(kind.instance, flags, key.page, &collection.settings, key.part,
                                     collectWord, &collection),
            err::enumerationCanceled);
  // Stored only after collection has succeeded, so a canceled enumeration leaves no half-filled
  // page to be found later.
  records[key] = record;
  return record;
}

void PDDocTextObjRec::purge() {
  // The unsigned difference stays right when the tick count wraps: from 0xFFFFFFF0 to 5 is 21
  // ticks.
  const uint32_t now = BXTickCount(), pause = now - lastPurge;
  if (pause < betweenPurges) return;
  lastPurge = now;
  size_t total = 0;
  // The total must be complete before anything is dropped. After a pause of 400, a page that
  // expired at 1900 gets 2900 when now is 2000, so the pass below keeps it.
  for (const auto& [key, record] : records) {
    total += record->size;
    if (pause > longestPause && static_cast<int32_t>(now - record->expiry) >= 0)
      record->expiry = now + lifetime;
  }
  std::erase_if(records, [&](const auto& entry) {
    const TextPageRef& record = entry.second;
    // A use count of 1 means that the cache alone holds the page. The total shrinks with each
    // drop: with 12000 bytes and expired pages of 3000 and 4000, the first goes, leaving 9000, and
    // the second stays.
    const bool goes = record.use_count() == 1 && static_cast<int32_t>(now - record->expiry) >= 0 &&
                      total >= cacheKeptAnyway && entry.first.page != currentPage;
    if (goes) total -= record->size;
    return goes;
  });
}

extern "C" {

/* ---- Lists ---- */

PDTextWordList CoreToolTextAccessNewForObj(PDDocTextObj object, int32_t page, uint16_t kind, uint16_t part) {
  return edge([&] {
    require(required(object).hasPage(page) || page == -1);
    // Until release(), the unique_ptr frees the list if a handler fails midway. The list is
    // registered last, so a failed one is not left in object->lists.
    auto list = std::make_unique<PDTextWordListRec>();
    list->object = CountedPointer(object);
    list->page = object->currentPage = page;
    for (uint16_t k = 0; k < object->kinds.size(); ++k) {
      const int32_t parts = kind == k || kind == kPDTextAllKinds ? object->partCount(page, k) : 0;
      // The bound keeps p below kPDTextAllParts, so no real part is mistaken for that value. A
      // part beyond the count gives an empty list, not an error.
      for (uint16_t p = 0; p < std::min<int32_t>(parts, kPDTextAllParts); ++p)
        if (part == p || part == kPDTextAllParts) appendPart(*list, k, p);
    }
    object->lists.insert(list.get());
    return list.release();
  });
}

PDTextWordList PDDocTextObjAcquireKindWords(PDDocTextObj object, int32_t page, uint16_t kind) {
  return CoreToolTextAccessNewForObj(object, page, kind, kPDTextAllParts);
}

PDTextWordList PDDocTextObjAcquirePageWords(PDDocTextObj object, int32_t page) {
  return CoreToolTextAccessNewForObj(object, page, kPDTextAllKinds, kPDTextAllParts);
}

void PDTextWordListRelease(PDTextWordList list) {
  edge([&] {
    // Letting go first lowers the use counts before the purge. The pages just released have a
    // fresh lifetime and survive it. The delete comes last because the list holds a counted
    // pointer to the object used above.
    letGo(required(list));
    list->object->lists.erase(list);
    list->object->purge();
    delete list;
  });
}

/* Empties every word list that the object has handed out. The client must still release the lists. */
void PDDocTextObjReleasePages(PDDocTextObj object) {
  edge([&] {
    for (const PDTextWordList list : required(object).lists) letGo(*list);
    object->purge();
  });
}

int32_t PDTextWordListGetPage(PDTextWordList list) {
  return edge([&] { return required(list).page; });
}

uint32_t PDTextWordListGetCount(PDTextWordList list) {
  return edge([&] { return static_cast<uint32_t>(required(list).words.size()); });
}

const PDTextWordRec* PDTextWordListGetNth(PDTextWordList list, uint32_t index) {
  // The word belongs to the cached page, so the pointer is good only while something keeps that
  // page.
  return edge([&] { return index < required(list).words.size() ? list->words[index] : nullptr; });
}

const PDTextWordRec* PDTextWordListFindOffset(PDTextWordList list, uint16_t kind, uint16_t part,
                                              uint16_t offset, uint32_t* index) {
  return edge([&]() -> const PDTextWordRec* {
    // Searches in list order and returns the first word with a matching range. Both ends count: a
    // range from 10 to 14 contains 14 but not 15. Without a match, *index stays unchanged.
    for (uint32_t n = 0; n < required(list).words.size(); ++n) {
      for (const PDTextRangeNode* range = list->words[n]->ranges.get(); range; range = range->next) {
        if (range->kind != kind || range->part != part || offset < range->first || offset > range->last)
          continue;
        if (index) *index = n;
        return list->words[n];
      }
    }
    return nullptr;
  });
}

}  // extern "C"

/* ---- The fields of a word ---- */

#define GETTER(Type, name, field)                                \
  extern "C" Type name(const PDTextWordRec* word) {              \
    return edge([&]() -> Type { return required(word).field; }); \
  }

// Text and ranges are handed out as pointers into the record, not as copies. The first range can
// speak for the word's kind and part, since add() gives the same page key to each range.
GETTER(const char16_t*, PDTextWordGetText, text.c_str())
GETTER(uint16_t, PDTextWordGetLength, text.size())
GETTER(uint16_t, PDTextWordGetFlags, flags)
GETTER(uint32_t, PDTextWordGetOCTag, info.ocTag)
GETTER(int32_t, PDTextWordGetMCID, info.mcid)
GETTER(int32_t, PDTextWordGetReserved, info.reserved)
GETTER(KelObj, PDTextWordGetObject, info.object)
GETTER(uint16_t, PDTextWordGetKind, ranges->kind)
GETTER(uint16_t, PDTextWordGetPart, ranges->part)
GETTER(const PDTextRangeNode*, PDTextWordGetRanges, ranges.get())
