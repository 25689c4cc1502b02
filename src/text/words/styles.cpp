/*
 * Keeps each distinct combination of font, size and color once and answers clients' questions
 * about the styles in a word. Words hold just an index into the StyleTable; a PDStyle also names
 * the finder that owns the table, which is how the getters get from a style to its entry. The
 * style of the first byte is not in a word's list of changes, so the functions that walk the list
 * put a record in front of it.
 */
#include "text/words/styles.h"

#include <tuple>

#include "fonts/records/font_table.h"
#include "support/errors.h"
#include "text/finder/finder.h"

namespace tovk {
namespace {

// Equality and order both use this tuple, so the map and the lastMatch_ shortcut agree on which
// styles are the same. All four components count, whatever the color space.
auto fieldsOf(const PDWordStyleEntry& style) {
  const BXFixed* components = style.color.components;
  return std::tie(style.fontIndex, style.fontSize, style.color.space, components[0], components[1],
                  components[2], components[3]);
}

const PDWordStyleEntry* entryOf(PDStyle style) { return required(style).finder->styles.find(style->style); }

/* Returns the style of the word's first byte. Words keep no record for it, so it is built in the finder,
 * where the next call overwrites it. */
PDStyle PDWordGetFirstStyle(PDWordFinderRec& finder, const PDWordRec& word) {
  finder.firstStyle = {word.styleRuns, word.style, 0, &finder};
  return &finder.firstStyle;
}

}  // namespace

bool StyleTable::Less::operator()(const PDWordStyleEntry& a, const PDWordStyleEntry& b) const {
  return fieldsOf(a) < fieldsOf(b);
}

uint32_t StyleTable::PDWordRegisterStyle(const PDWordStyleEntry& style) {
  // A repeat of the last result skips the map. The test for an empty table is needed because
  // lastMatch_ starts at 0, where no entry exists yet.
  if (!entries_.empty() && fieldsOf(entries_[lastMatch_]) == fieldsOf(style)) return lastMatch_;
  auto found = indexes_.find(style);
  if (found == indexes_.end()) {
    entries_.push_back(style);
    found = indexes_.emplace(style, static_cast<uint32_t>(entries_.size() - 1)).first;
  }
  lastMatch_ = found->second;
  return lastMatch_;
}

}  // namespace tovk

using namespace tovk;

int16_t PDWordGetStyleTransition(PDWord word, uint16_t* firstBytes, uint16_t size) {
  return edge([&] {
    require(word && firstBytes);
    int16_t count = 0;
    // Its firstByte is 0, so changes at bytes 3 and 7 give 0, 3, 7 or, with a size of 2, just 0,
    // 3.
    const PDStyleRec first = {.next = word->styleRuns};
    for (const PDStyleRec* run = &first; run && count < size; run = run->next)
      firstBytes[count++] = run->firstByte;
    return count;
  });
}

PDStyle PDWordGetNthCharStyle(PDWordFinder finder, PDWord word, int32_t byte) {
  return edge([&]() -> PDStyle {
    require(finder && word && byte >= 0);
    if (byte >= word->length) return nullptr;
    PDStyle style = PDWordGetFirstStyle(*finder, *word);
    while (style->next && style->next->firstByte <= byte) style = style->next;
    return style;
  });
}

PDFont PDStyleGetFont(PDStyle style) {
  return edge([&]() -> PDFont {
    const PDWordStyleEntry* entry = entryOf(style);
    return entry ? PDFontTableGetFont(style->finder->doc, entry->fontIndex) : nullptr;
  });
}

BXFixed PDStyleGetFontSize(PDStyle style) {
  return edge([&] {
    const PDWordStyleEntry* entry = entryOf(style);
    return entry ? entry->fontSize : 0;
  });
}

void PDStyleGetColor(PDStyle style, PDColorValue color) {
  edge([&] {
    // Without an entry, the caller's color stays as it was.
    if (const PDWordStyleEntry* entry = entryOf(style)) required(color) = entry->color;
  });
}
