/* The labels of pages: "iv", "A-12". The catalog's PageLabels maps the page where a range begins to how the
 * pages of the range are labeled. */
#include "document/pages/page_labels.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "document/document.h"
#include "document/read_ahead.h"
#include "document/trees.h"
#include "document/until_change.h"
#include "objects/entries.h"
#include "objects/type_tests.h"
#include "support/notifications.h"
#include "support/strings.h"

namespace tovk {
namespace {

constexpr int64_t longestNumeral = 200; /* above this many letters a number is written in digits */

// A label range while it is being edited. `first` is the page index where it begins now, and `key`
// the one it was read under. Shifting changes `first` alone, which lets writeRanges match a range
// to its existing tree entry.
struct Range {
  int32_t first;
  KelObj label;
  int32_t key = -1; /* in the tree; -1 for a new range */
};

KelObj labelTree(PDDocRec& doc) { return dictOf(doc.catalog, atoms::PageLabels); }

bool isLabel(KelObj obj) { return isDict(obj); }

/* Returns the label ranges in page order, skipping values that are not dictionaries. */
Vector<Range> readRanges(PDDocRec& doc) {
  PDDocReadAhead(&doc, kPDReadAheadPageLabels);
  Vector<Range> ranges;
  for (const DictEntry& entry : treeEntries(labelTree(doc))) {
    // A key that is not an integer becomes -1 and is dropped together with the negative ones.
    const int32_t first = asInteger(entry.key).value_or(-1);
    if (first >= 0 && isLabel(entry.value)) ranges.push_back({first, entry.value, first});
  }
  // Lookups rely on this order. The sort is stable so that of two entries with the same key the
  // later one in the tree stays last, which is the one that upper_bound and fillTree pick.
  std::stable_sort(ranges.begin(), ranges.end(),
                   [](const Range& a, const Range& b) { return a.first < b.first; });
  return ranges;
}

/* Like readRanges, but reads them only once until the document changes. */
const Vector<Range>& rangesOf(PDDocRec& doc) {
  // The reference returned is good only until the document changes. Code that edits the ranges
  // therefore works on its own copy from readRanges.
  auto& ranges = UntilChange<std::optional<Vector<Range>>>::of(&doc);
  if (!ranges) ranges = readRanges(doc);
  return *ranges;
}

/* Returns `label`, or a copy if it is direct, since a direct object can have only one container, or if it is
 * of another document. */
KelObj placeable(PDDocRec& doc, KelObj label) {
  const bool isForeign = KelObjGetDoc(label) != doc.kel;
  return label.indirect && !isForeign ? label : KelObjCopy(label, doc.kel, isForeign);
}

DictEntry pairOf(const Range& range) { return {KelNewInteger(nullptr, false, range.first), range.label}; }

/* Gives the PageLabels tree new nodes, and leaves the old ones in the document. */
void fillTree(PDDocRec& doc, const Vector<Range>& ranges) {
  Vector<DictEntry> pairs;
  for (const Range& range : ranges) {
    // Keys must be unique, so of several ranges that begin at the same page the last one wins.
    if (!pairs.empty() && KelIntegerValue(pairs.back().key) == range.first) pairs.pop_back();
    pairs.push_back(pairOf(range));
  }
  PDTreeFill(labelTree(doc), atoms::Nums, pairs);
}

/* Gives the PageLabels tree new ranges in place of `former`, which are written back if anything fails. Its
 * nodes stay, since thousands of changes would fill the document's table of objects with new ones. */
void writeRanges(PDDocRec& doc, const Vector<Range>& ranges, const Vector<Range>& former) {
  // Maps each old key to its new key and label. Ranges that were deleted are absent from it, and
  // new ones have no old key.
  HashMap<int32_t, DictEntry> kept;
  for (const Range& range : ranges)
    if (range.key >= 0) kept.emplace(range.key, pairOf(range));
  const auto restore = onFailure([&] { fillTree(doc, former); });
  // Existing entries move before new ones are put in. When a page is inserted before page 0, the
  // old range moves from 0 to 1 and a new one takes 0; in the other order the new label would land
  // on the entry that has yet to move.
  if (!PDNumTreeRenumber(labelTree(doc), kept)) return fillTree(doc, ranges);
  for (const Range& range : ranges)
    if (range.key < 0) PDNumTreePut(labelTree(doc), range.first, range.label);
}

void notifyLabels(PDDocRec& doc, int32_t first) {
  // The maximum keeps the last index from becoming -1 in a document without pages.
  BXNotifyDocDidChangePageLabels(&doc, first, std::max(0, PDDocGetNumPages(&doc) - 1));
}

/* ---- Numbers as text, and back ---- */

struct Numeral {
  int32_t value;
  const char* text;
};
// Descending, with the subtractive pairs as entries of their own, so that taking the largest value
// that fits gives the usual spelling: 1994 becomes m, cm, xc, iv.
constexpr Numeral numerals[] = {{1000, "m"}, {900, "cm"}, {500, "d"}, {400, "cd"}, {100, "c"},
                                {90, "xc"},  {50, "l"},   {40, "xl"}, {10, "x"},   {9, "ix"},
                                {5, "v"},    {4, "iv"},   {1, "i"}};

String roman(int64_t number) {
  // Only the leading m's are counted: 200999 is still spelled out, and 201000 is written in
  // digits.
  if (number / 1000 > longestNumeral) return toString(number);
  String text;
  for (const Numeral& numeral : numerals) {
    for (; number >= numeral.value; number -= numeral.value) text += numeral.text;
  }
  return text;
}

/* Formats a number in the letter style: a to z, then aa to zz, and so on. */
String letters(int64_t number) {
  // The letter is repeated once more for every full 26: 28 gives length 27 / 26 + 1 = 2 and letter
  // 27 % 26 = 1, hence "bb". The last number in letters is 5200, 200 times "z".
  int64_t length = (number - 1) / 26 + 1;
  if (length > longestNumeral) return toString(number);
  return String(static_cast<size_t>(length), static_cast<char>('a' + (number - 1) % 26));
}

// Any other style, including none, gives an empty text: such a label consists of its prefix alone.
// findLabel uses this to recognize ranges without numbers.
String styled(BXAtom style, int64_t number) {
  String text;
  if (style == atoms::D) return toString(number);
  if (style == atoms::R || style == atoms::r) text = roman(number);
  if (style == atoms::A || style == atoms::a) text = letters(number);
  if (style == atoms::R || style == atoms::A) {
    for (char& letter : text) letter = static_cast<char>(toUpper(letter));
  }
  return text;
}

/* Parses a page number written in `style`. Returns -1 if the text is not one. */
int64_t readStyled(BXAtom style, std::string_view text) {
  if (text.empty()) return -1;
  int64_t number = 0;
  // Digits are read in every style, since roman and letters fall back to them for large numbers.
  if (text[0] >= '0' && text[0] <= '9') {
    auto read = std::from_chars(text.data(), text.data() + text.size(), number);
    if (read.ec != std::errc() || read.ptr != text.data() + text.size()) return -1;
  } else if (style == atoms::A || style == atoms::a) {
    char first = static_cast<char>(text[0] | 32);
    if (first < 'a' || first > 'z') return -1;
    // Only the length and the first letter count here: "cc" gives 26 + 2 + 1 = 29, and "cd" gives
    // the same.
    number = static_cast<int64_t>(text.size() - 1) * 26 + (first - 'a') + 1;
  } else if (style == atoms::R || style == atoms::r) {
    String lower(text);
    for (char& letter : lower) letter = static_cast<char>(letter | 32);
    std::string_view rest = lower;
    for (const Numeral& numeral : numerals) {
      while (rest.substr(0, strlen(numeral.text)) == numeral.text) {
        number += numeral.value;
        rest.remove_prefix(strlen(numeral.text));
      }
    }
  }
  // The parsing above is lenient, and this comparison makes it strict. Whatever styled would not
  // write is refused: "007", "cd" in letters, "iiii" (read as 4, written "iv"), mixed case, or
  // characters left over after a roman number.
  return number > 0 && styled(style, number) == text ? number : -1;
}

/* ---- Labels ---- */

int64_t startOf(PDPageLabel label) {
  // A start that is missing or not an integer counts as 1, and so does one below 1.
  constexpr int64_t highest = int64_t{1} << 40; /* so that adding a page index cannot overflow */
  KelObj start = KelDictGet(label, atoms::St);
  return isInteger(start) ? std::clamp<int64_t>(KelInteger64Value(start), 1, highest) : 1;
}

BXAtom styleOf(PDPageLabel label) { return nameOf(label, atoms::S); }

TextHolder prefixOf(PDPageLabel label) {
  int32_t length = 0;
  const char* bytes = PDPageLabelGetPrefix(label, &length);
  return TextHolder(bytes ? BXTextFromSizedPDText(bytes, length) : BXTextNew());
}

void labelText(PDDocRec& doc, int32_t index, BXText text) {
  require(index >= 0 && index < PDDocGetNumPages(&doc));
  int32_t first = 0;
  // A page in a range that begins at page 4 with start 3 has the number 3 + 6 - 4 = 5 if its index
  // is 6. A page before the first range gets its index plus 1, without a prefix.
  KelObj label = PDDocGetPageLabel(&doc, index, &first);
  String number;
  if (isLabel(label)) {
    BXTextCopy(text, prefixOf(label).get());
    number = styled(styleOf(label), startOf(label) + index - first);
  } else {
    BXTextMakeEmpty(text);
    number = toString(int64_t{index} + 1);
  }
  TextHolder tail(BXTextFromPDText(number.c_str()));
  BXTextCat(text, tail.get());
}

// Returns the lowest matching page index, or -1. Instead of writing out the label of each page, it
// strips the prefix of each range, parses the rest as a number and computes the page from it.
int32_t findLabel(PDDocRec& doc, BXText wanted) {
  int32_t pages = PDDocGetNumPages(&doc);
  const Vector<Range>& ranges = rangesOf(doc);
  std::u16string_view text = textUnits(wanted);
  auto within = [&](std::u16string_view rest, BXAtom style, int64_t start, int32_t first,
                    int32_t end) -> int32_t {
    String ascii;
    for (char16_t unit : rest) {
      // Numbers are plain ASCII. Without this test the cast could turn another character into a
      // digit: U+0131 would be cut to 0x31, which is "1".
      if (unit > 0x7E) return -1;
      ascii += static_cast<char>(unit);
    }
    // All pages of a range without numbers share one label, so the first of them is the answer,
    // provided that the range has pages.
    if (styled(style, 1).empty()) return ascii.empty() && first < end ? first : -1;
    int64_t number = readStyled(style, ascii);
    // For a range of pages 10 to 14 that starts at 3, "6" gives 10 + 6 - 3 = 13, while "8" is 5
    // past the start and falls outside.
    return number >= start && number - start < end - first ? static_cast<int32_t>(first + number - start)
                                                           : -1;
  };
  // Pages before the first range count as decimal from 1, as in labelText. The limit to `pages`
  // matters because a range may begin beyond the last page.
  int32_t before = ranges.empty() ? pages : std::min(pages, ranges[0].first);
  int32_t found = within(text, atoms::D, 1, 0, before);
  for (size_t i = 0; i < ranges.size() && found < 0; ++i) {
    int32_t end = i + 1 < ranges.size() ? std::min(pages, ranges[i + 1].first) : pages;
    TextHolder prefix = prefixOf(ranges[i].label);
    std::u16string_view head = textUnits(prefix.get());
    if (text.substr(0, head.size()) != head) continue;
    found = within(text.substr(head.size()), styleOf(ranges[i].label), startOf(ranges[i].label),
                   ranges[i].first, end);
  }
  return found;
}

KelObj plainDecimal(PDDocRec& doc) { return PDPageLabelNew(&doc, atoms::D, nullptr, 0, 1); }

/* Returns a copy of `label` with another start number (St). */
KelObj withStart(PDDocRec& doc, KelObj label, int64_t start) {
  // A copy, since the original may serve other ranges and is needed unchanged if writeRanges has
  // to restore the former ones.
  KelObj copy = KelObjCopy(label, doc.kel, false);
  KelDictPut(copy, atoms::St, KelNewInteger64(doc.kel, false, start));
  return copy;
}

// New pages join the range that holds page `after` and take part in its numbering. A range that
// would move past the highest index stops there instead of overflowing.
void insertInto(PDDocRec& doc, Vector<Range>& ranges, int32_t after, int32_t count) {
  for (Range& range : ranges) {
    if (range.first > after)
      range.first = static_cast<int32_t>(std::min<int64_t>(int64_t{range.first} + count, INT32_MAX));
  }
  // Keeps a range at page 0. This also applies when pages are inserted at the very beginning,
  // which moves the old first range away from 0.
  if (ranges.empty() || ranges[0].first > 0) ranges.insert(ranges.begin(), {0, plainDecimal(doc)});
}

// Ranges before the deleted pages stay, so their numbering closes the gap, and ranges after them
// move down. `pagesBefore` is the page count before the deletion and serves as the end of the last
// range.
void deleteFrom(PDDocRec& doc, Vector<Range>& ranges, int32_t first, int32_t count, int32_t pagesBefore) {
  Vector<Range> left;
  int64_t end = int64_t{first} + count;
  for (size_t i = 0; i < ranges.size(); ++i) {
    const Range& range = ranges[i];
    if (range.first < first) {
      left.push_back(range);
    } else if (range.first >= end) {
      left.push_back({range.first - count, range.label, range.key});
    } else {
      // A range that begins among the deleted pages survives only if it reaches beyond them.
      // Deleting pages 3 to 5 from a range that begins at 4 with 1 leaves it at page 3 with start
      // 1 + (6 - 4) = 3, the number its page 6 had before.
      int64_t rangeEnd = i + 1 < ranges.size() ? ranges[i + 1].first : pagesBefore;
      if (rangeEnd <= end) continue;
      /* The range's pages after the deleted ones keep their labels. */
      const KelObj rest = withStart(doc, range.label, startOf(range.label) + (end - range.first));
      left.push_back({first, rest, range.key});
    }
  }
  ranges = std::move(left);
}

/* Inserts a range of one page. The surrounding range resumes after it and continues its numbering. */
void insertRange(PDDocRec& doc, Vector<Range>& ranges, int32_t page, KelObj label, int32_t pages) {
  size_t next = 0;
  while (next < ranges.size() && ranges[next].first <= page) ++next;
  // A copy rather than a reference, since the erase below may remove this very element.
  Range around = next > 0 ? ranges[next - 1] : Range{0, plainDecimal(doc)};
  // The new range takes over the same page, and `next` steps back to the freed position.
  if (next > 0 && around.first == page) ranges.erase(ranges.begin() + static_cast<ptrdiff_t>(--next));
  bool more = page + 1 < pages && (next >= ranges.size() || ranges[next].first > page + 1);
  if (more) {
    // The inserted page uses up no number: if the surrounding range begins at 0 with 1 and the
    // page is 3, pages 0 to 2 keep 1 to 3 and page 4 gets 4.
    KelObj rest = withStart(doc, around.label, startOf(around.label) + (page - around.first));
    ranges.insert(ranges.begin() + static_cast<ptrdiff_t>(next), {page + 1, rest});
  }
  ranges.insert(ranges.begin() + static_cast<ptrdiff_t>(next), {page, label});
}

}  // namespace

void PDDocShiftPageLabelsForInsert(PDDoc doc, int32_t after, int32_t count) {
  PDDocRec& it = checked(doc);
  if (!isDict(labelTree(it))) return;
  const Vector<Range> former = readRanges(it);
  Vector<Range> ranges = former;
  // If a range covers page 0 and none begins after the insertion, the new pages just extend the
  // last range, and the tree needs no writing.
  const bool isUnchanged = !ranges.empty() && ranges[0].first == 0 && ranges.back().first <= after;
  if (!isUnchanged) {
    insertInto(it, ranges, after, count);
    writeRanges(it, ranges, former);
  }
  notifyLabels(it, 0);
}

void PDDocShiftPageLabelsForDelete(PDDoc doc, int32_t first, int32_t count) {
  PDDocRec& it = checked(doc);
  if (!isDict(labelTree(it))) return;
  const Vector<Range> former = readRanges(it);
  Vector<Range> ranges = former;
  // The pages must be gone already when this is called, since the former count is worked out as
  // the present one plus `count`.
  deleteFrom(it, ranges, first, count, PDDocGetNumPages(doc) + count);
  writeRanges(it, ranges, former);
  notifyLabels(it, 0);
}

void PDDocMovePageLabels(PDDoc doc, int32_t page, int32_t moveAfter) {
  PDDocRec& it = checked(doc);
  // Moving a page after itself or after its predecessor leaves it in place.
  if (!isDict(labelTree(it)) || moveAfter == page || moveAfter == page - 1) return;
  const Vector<Range> former = readRanges(it);
  Vector<Range> ranges = former;
  const auto nextRange = [&](int32_t index) {
    return std::ranges::upper_bound(ranges, index, {}, &Range::first);
  };
  /* A page that stays in its range leaves the numbers where they are, even if the range began with it. */
  if (nextRange(page) == nextRange(std::max(moveAfter, 0))) return notifyLabels(it, 0);
  int32_t pages = PDDocGetNumPages(doc);
  KelObj own = {}; /* the label of a one-page range, which moves with the page */
  for (size_t i = 0; i < ranges.size(); ++i) {
    int32_t end = i + 1 < ranges.size() ? ranges[i + 1].first : pages;
    if (ranges[i].first == page && end == page + 1) own = ranges[i].label;
  }
  // Taking the page out lowers the indexes behind it by one. Page 2 moved after page 5 is thus
  // inserted after 4 and ends up at 5.
  int32_t after = moveAfter > page ? moveAfter - 1 : moveAfter;
  // A move is treated as a deletion followed by an insertion. The deletion drops a one-page range
  // entirely, which is why its label was saved above and is put back at the new place.
  deleteFrom(it, ranges, page, 1, pages);
  insertInto(it, ranges, after, 1);
  if (isLabel(own)) insertRange(it, ranges, after + 1, own, pages);
  writeRanges(it, ranges, former);
  notifyLabels(it, 0);
}

}  // namespace tovk

using namespace tovk;

// A null style, an empty prefix and a start of 1 are left out of the dictionary, since the
// functions that read labels take a missing entry to mean just that.
PDPageLabel PDPageLabelNew(PDDoc doc, BXAtom style, const char* prefix, int32_t prefixLength, int32_t start) {
  return edge([&] {
    PDDocRec& it = checked(doc);
    require(start >= 1 && prefixLength >= 0);
    KelObj label = KelNewDict(it.kel, true, 0);
    if (style != BXAtomNull) putName(label, atoms::S, style);
    if (prefix && prefixLength)
      KelDictPut(label, atoms::P, KelNewString(it.kel, false, prefix, prefixLength));
    if (start != 1) putInteger(label, atoms::St, start);
    return label;
  });
}

PDPageLabel PDPageLabelFromKelObj(KelObj obj) {
  return edge([&] {
    require(isLabel(obj));
    return obj;
  });
}

KelObj PDPageLabelGetKelObj(PDPageLabel label) { return label; }

BXBool PDPageLabelIsValid(PDPageLabel label) {
  return edge([&] { return BXBool{isLabel(label)}; });
}

BXBool PDPageLabelEqual(PDPageLabel a, PDPageLabel b) {
  return edge([&]() -> BXBool {
    if (!isLabel(a) || !isLabel(b)) return false;
    // Compares what the labels mean, not their entries: a missing St equals an St of 1.
    return styleOf(a) == styleOf(b) && startOf(a) == startOf(b) &&
           textUnits(prefixOf(a).get()) == textUnits(prefixOf(b).get());
  });
}

BXAtom PDPageLabelGetStyle(PDPageLabel label) {
  return edge([&] { return isLabel(label) ? styleOf(label) : BXAtomNull; });
}

const char* PDPageLabelGetPrefix(PDPageLabel label, int32_t* length) {
  return edge([&]() -> const char* {
    required(length) = 0;
    KelObj prefix = entryOf(label, atoms::P);
    return isString(prefix) ? KelStringValue(prefix, length) : nullptr;
  });
}

int32_t PDPageLabelGetStart(PDPageLabel label) {
  return edge([&] {
    // startOf can return up to 2 to the power of 40, more than the result type holds.
    return isLabel(label) ? checkedCast<int32_t>(std::min<int64_t>(startOf(label), INT32_MAX)) : 1;
  });
}

PDPageLabel PDDocGetPageLabel(PDDoc doc, int32_t index, int32_t* first) {
  return edge([&] {
    PDDocRec& it = checked(doc);
    require(index >= 0 && index < PDDocGetNumPages(doc));
    const Vector<Range>& ranges = rangesOf(it);
    // Finds the first range that begins after the page; the one before it holds the page. With
    // ranges at 0 and 4, index 6 gives the one at 4. If there is none before it, the label is null
    // and `first` is -1.
    const auto next = std::ranges::upper_bound(ranges, index, {}, &Range::first);
    const Range found = next == ranges.begin() ? Range{-1, KelNewNull()} : *std::prev(next);
    if (first) *first = found.first;
    return found.label;
  });
}

void PDDocSetPageLabel(PDDoc doc, int32_t index, PDPageLabel label) {
  edge([&] {
    PDDocRec& it = checked(doc);
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify);
    require(isLabel(label) && index >= 0 && index < PDDocGetNumPages(doc));
    if (!isDict(labelTree(it))) KelDictPut(it.catalog, atoms::PageLabels, PDNumTreeNew(doc));
    // Labeling a later page first gives page 0 a plain decimal range, so that the pages before
    // `index` belong to a range too.
    if (index > 0 && !PDNumTreeGet(labelTree(it), 0, nullptr))
      PDNumTreePut(labelTree(it), 0, plainDecimal(it));
    PDNumTreePut(labelTree(it), index, placeable(it, label));
    notifyLabels(it, index);
  });
}

void PDDocRemovePageLabel(PDDoc doc, int32_t index) {
  edge([&] {
    PDDocRec& it = checked(doc);
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify);
    require(index >= 0 && index < PDDocGetNumPages(doc));
    if (!isDict(labelTree(it)) || !PDNumTreeGet(labelTree(it), index, nullptr)) return;
    // The range at page 0 is replaced and not removed, so that the tree still covers the first
    // pages. Removing any other range lets the preceding one run on.
    if (index == 0) {
      PDNumTreePut(labelTree(it), 0, plainDecimal(it));
    } else {
      PDNumTreeRemove(labelTree(it), index);
    }
    notifyLabels(it, index);
  });
}

int32_t PDDocGetLabelForPageNum(PDDoc doc, int32_t index, char* buffer, int32_t size) {
  return edge([&] {
    TextHolder text(BXTextNew());
    labelText(checked(doc), index, text.get());
    // Without a buffer the result is the length needed, not counting the terminating zero. With
    // one it is the length of what was stored.
    if (!buffer || size <= 0)
      return static_cast<int32_t>(strlen(BXTextGetEncoded(text.get(), PDGetHostEncoding())));
    BXTextCopyEncodedToBuffer(text.get(), PDGetHostEncoding(), buffer, size);
    return static_cast<int32_t>(strlen(buffer));
  });
}

void PDDocGetLabelForPageNumEx(PDDoc doc, int32_t index, BXText label) {
  edge([&] { labelText(checked(doc), index, label); });
}

int32_t PDDocFindPageNumForLabel(PDDoc doc, const char* label) {
  return edge([&] {
    TextHolder text(BXTextFromEncoded(label, PDGetHostEncoding()));
    return findLabel(checked(doc), text.get());
  });
}

int32_t PDDocFindPageNumForLabelEx(PDDoc doc, BXText label) {
  return edge([&] { return findLabel(checked(doc), label); });
}
