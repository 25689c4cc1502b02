/* The list of runs of a text element, and changes to that list. */
#include "content/elements/text/text.h"

#include <cinttypes>

using namespace tovk;

namespace {

BXFixedRect boundsOf(const PDETextItemRec& item) {
  return PDETextItemGetBBox({item, 0, item.codes.size()}, kPDETextGetBounds);
}

/* Returns the beginning of `codes` for a dump, with unprintable bytes as hexadecimal escapes. */
String printable(std::string_view codes) {
  constexpr size_t longest = 252;
  String text;
  for (size_t i = 0; i < codes.size() && text.size() < longest; ++i) {
    // Room for an escape of three characters and the terminator.
    char piece[4];
    // Without the cast, a byte above 127 could be negative and print as eight hexadecimal digits.
    const auto byte = static_cast<uint8_t>(codes[i]);
    snprintf(piece, sizeof piece, byte >= ' ' && byte <= '}' ? "%c" : "\\%02x", byte);
    text += piece;
  }
  // The loop checks the length before adding a piece, so an escape begun at 251 characters ends at
  // 254 and is cut here.
  return text.substr(0, longest);
}

auto runAt(PDETextRec& text, size_t run) { return text.runs.begin() + static_cast<ptrdiff_t>(run); }

/* Splits a run before the character at `address`. Returns the index of the run that now begins with that
 * character. */
size_t splitAt(PDETextRec& text, TextAddress address) {
  // A run that already begins there is left whole, so no empty head arises.
  if (address.character == 0) return address.run;
  PDETextItemRec& item = *text.runs[address.run];
  const auto [head, tail] = PDETextItemSplit(item, address.character);
  // Inserting comes before trimming, so if it fails the run still has all its characters. `item`
  // refers to the record and not to its place in the list, so it survives the insertion. Splitting
  // run 2, "abcde", at character 2 leaves "ab" in the same record, puts "cde" in run 3 and returns
  // 3.
  text.runs.insert(runAt(text, address.run + 1), tail);
  item.codes = std::move(head->codes);
  item.glyphs = std::move(head->glyphs);
  return address.run + 1;
}

/* Removes `count` characters from `index` on. The first and last affected runs are kept even if they
 * become empty, unless exactly one whole run is removed. */
void removeCharacters(PDETextRec& text, int32_t index, int32_t count) {
  // With a count of 0, the last character below would be the one before `index`.
  if (count == 0) return;
  const TextAddress first = locate(text, kPDETextChar, index);
  // The last character is inclusive, and the sum is made in 64 bits so it can't overflow. Both
  // ends are located before anything is removed, so a range beyond the text raises and changes
  // nothing.
  const TextAddress last =
      locate(text, kPDETextChar, checkedCast<int32_t>(int64_t{index} + count - 1, err::badParameter));
  const auto remove = [&](size_t run, size_t from, size_t to) {
    PDETextItemRemoveChars(text.runs[run].get(), static_cast<int32_t>(from), static_cast<int32_t>(to - from));
  };
  const size_t inFirst = text.runs[first.run]->charCount();
  // Trimming leaves the number of runs alone, so the indices still hold for the erasure of the
  // runs in between. With runs of 3, 4 and 5 characters, removing 8 from index 1 trims the first
  // to 1 and the last to 3, and erases the middle one.
  if (first.run != last.run) {
    remove(first.run, first.character, inFirst);
    remove(last.run, 0, last.character + 1);
    text.runs.erase(runAt(text, first.run + 1), runAt(text, last.run));
  } else if (static_cast<size_t>(count) == inFirst) {
    text.runs.erase(runAt(text, first.run));
  } else {
    remove(first.run, first.character, last.character + 1);
  }
}

}  // namespace

BXFixedRect PDETextRec::bbox() {
  // Returned early so that a text without runs gets a zero box and not `emptyBox`, the starting
  // value for `unite`.
  if (runs.empty()) return {};
  BXFixedRect box = emptyBox;
  for (const TextItemRef& item : runs) box = unite(box, boundsOf(*item));
  return box;
}

ElementRef PDETextRec::copy(uint32_t flags) {
  const auto text = PDEObjectCreate<PDETextRec>();
  for (const TextItemRef& item : runs) text->runs.push_back(PDETextItemCopy(*item, flags));
  return completeCopy(*text, flags);
}

// Graphics states and fonts belong to the runs, so a font that several runs use is visited once
// for each.
void PDETextRec::PDEElementEnumResources(PDEResourceVisitor& visitor) {
  for (const TextItemRef& item : runs) {
    PDEGStateEnumResources(item->gstate, visitor);
    visitor.visit(*item->font);
  }
  PDEElementRec::PDEElementEnumResources(visitor);
}

void PDETextRec::dump(const PDEDump& out) {
  out.print(this, "Num elems: %zu {", runs.size());
  for (const TextItemRef& item : runs) {
    const PDEDoubleMatrix& m = item->placement.textMatrix;
    const BXFixedRect box = boundsOf(*item);
    out.print(this, "font: %" PRIxPTR "\t", reinterpret_cast<uintptr_t>(item->font.get()));
    out.print(this, "matrix: %f %f %f %f %f %f\t", m.a, m.b, m.c, m.d, m.e, m.f);
    out.print(this, "bbox: %d %d %d %d", box.left >> 16, box.bottom >> 16, box.right >> 16, box.top >> 16);
    if (item->gstate) PDEGStateDumpColor(this, item->gstate->fill, "fill", out);
    out.print(this, "%s", printable(item->codes).c_str());
  }
  out.print(this, "}");
  out.nested(clip.get());
}

namespace tovk {

// If both flags are set, the run flag wins. Characters are found by subtracting run lengths: with
// runs of 3, 0 and 4, index 5 is character 2 of run 2. Empty runs are skipped, and an index equal
// to the total raises, so callers that append must handle the end themselves.
TextAddress locate(const PDETextRec& text, uint32_t flags, int32_t index) {
  require(index >= 0 && flags & (kPDETextRun | kPDETextChar));
  auto rest = static_cast<size_t>(index);
  if (flags & kPDETextRun) {
    require(rest < text.runs.size());
    return {rest, 0};
  }
  for (size_t run = 0; run < text.runs.size(); ++run) {
    const size_t count = text.runs[run]->charCount();
    if (rest < count) return {run, rest};
    rest -= count;
  }
  BXRaise(err::badParameter);
}

void PDETextAddRun(PDETextRec& text, uint32_t flags, int32_t index, std::span<const TextItemRef> items) {
  require(flags & (kPDETextRun | kPDETextChar));
  /* Reserve first, so that no insertion can fail after a run has been split. */
  text.runs.reserve(std::bit_ceil(text.runs.size() + items.size() + 1));
  // This is the final position for a run index, and for a character index of 0 or less, which
  // means the front.
  size_t position = std::min(static_cast<size_t>(std::max(index, 0)), text.runs.size());
  // `locate` would raise at the end of the text, so such an index appends instead. With runs of 3
  // and 4 characters, index 5 splits run 1 after two characters and inserts at position 2.
  if (!(flags & kPDETextRun) && index > 0)
    position =
        index < PDETextGetNumChars(&text) ? splitAt(text, locate(text, flags, index)) : text.runs.size();
  text.runs.insert(runAt(text, position), items.begin(), items.end());
}

}  // namespace tovk

PDEText PDETextCreate() {
  return edge([&] { return PDEObjectCreate<PDETextRec>().detach(); });
}

// The list refers to the client's item itself, not to a copy. A negative `run` inserts at the
// front and one past the end appends.
void PDETextAddItem(PDEText text, int32_t run, PDETextItem item) {
  edge([&] { PDETextAddRun(checked(text), kPDETextRun, run, std::array{TextItemRef(&checked(item))}); });
}

PDETextItem PDETextGetItem(PDEText text, int32_t run) {
  return edge([&] {
    checked(text);
    // A negative index gives null, but one past the end raises. No reference is added for the
    // caller.
    return run < 0 ? nullptr : text->runs[locate(*text, kPDETextRun, run).run].get();
  });
}

void PDETextRemoveItems(PDEText text, int32_t run, int32_t count) {
  edge([&] {
    auto& runs = checked(text).runs;
    require(run >= 0 && run <= std::ssize(runs) && count >= 0);
    // A count that reaches past the end is cut: with 5 runs, removing 10 from run 3 removes two.
    runs.erase(runs.begin() + run,
               runs.begin() + std::min<ptrdiff_t>(ptrdiff_t{run} + count, std::ssize(runs)));
  });
}

void PDETextRemove(PDEText text, uint32_t flags, int32_t index, int32_t count) {
  edge([&] {
    checked(text);
    require(count >= 0 && flags & (kPDETextRun | kPDETextChar));
    // Runs tolerate an excessive count, whereas characters raise for one.
    if (flags & kPDETextRun) return PDETextRemoveItems(text, index, count);
    removeCharacters(*text, index, count);
  });
}

void PDETextReplaceChars(PDEText text, uint32_t flags, int32_t index, const void* codes, int32_t length) {
  edge([&] {
    const TextAddress address = locate(checked(text), flags, index);
    const PDETextItem item = text->runs[address.run].get();
    if (flags & kPDETextRun) return PDETextItemReplaceText(item, codes, length);
    PDETextItemReplaceChars(item, static_cast<int32_t>(address.character), codes, length);
  });
}

// Does nothing if the character already begins a run.
void PDETextSplitRunAt(PDEText text, int32_t character) {
  edge([&] { splitAt(*text, locate(checked(text), kPDETextChar, character)); });
}

int32_t PDETextGetNumRuns(PDEText text) {
  return edge([&] { return static_cast<int32_t>(checked(text).runs.size()); });
}

// The sum raises if it exceeds 32 bits.
int32_t PDETextGetNumChars(PDEText text) {
  return edge([&] {
    size_t count = 0;
    for (const TextItemRef& item : checked(text).runs) count += item->charCount();
    return checkedCast<int32_t>(count);
  });
}

int32_t PDETextRunGetNumChars(PDEText text, int32_t run) {
  return edge([&] {
    const size_t found = locate(checked(text), kPDETextRun, run).run;
    return checkedCast<int32_t>(text->runs[found]->charCount());
  });
}

// Adds up the runs before this one: with runs of 3, 4 and 5 characters, run 2 starts at 7.
int32_t PDETextRunGetCharOffset(PDEText text, int32_t run) {
  return edge([&] {
    size_t count = 0;
    for (size_t i = locate(checked(text), kPDETextRun, run).run; i > 0; --i)
      count += text->runs[i - 1]->charCount();
    return checkedCast<int32_t>(count);
  });
}

// The inverse of `PDETextRunGetCharOffset` for runs that aren't empty: in that example, character
// 7 gives run 2.
int32_t PDETextGetRunForChar(PDEText text, int32_t character) {
  return edge([&] { return static_cast<int32_t>(locate(checked(text), kPDETextChar, character).run); });
}
