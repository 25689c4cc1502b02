/*
 * Parses UTF-16 tables into a map of character expansions and a sorted list of class ranges, then
 * answers lookups from both. The constructor does all the reading. Tables are consumed from the
 * front through a shrinking view, so one that ends in the middle of an entry raises.
 */
#include "text/finder/character_tables.h"

#include <algorithm>

#include "support/errors.h"
#include "support/text/characters.h"

namespace tovk {
namespace {

using namespace std::literals;

// Each entry is a character, its replacement and a zero. The `sv` suffix keeps the embedded zeros,
// at which a view made from a plain pointer would end.
constexpr std::u16string_view builtInExpansions =
    u"\uFB00"
    u"ff\0"
    u"\uFB01"
    u"fi\0"
    u"\uFB02"
    u"fl\0"
    u"\uFB03"
    u"ffi\0"
    u"\uFB04"
    u"ffl\0"
    u"\uFB06"
    u"st\0"
    u"\u0152"
    u"OE\0"
    u"\u0153"
    u"oe\0"sv;

constexpr char32_t firstHighSurrogate = 0xD800, firstLowSurrogate = 0xDC00, lastSurrogate = 0xDFFF;
constexpr char32_t firstSupplementary = 0x10000;

// An odd last byte is dropped, and a null table counts as empty whatever its byte count.
String16 unitsOf(const uint16_t* table, uint32_t byteCount) {
  return table ? String16(table, table + byteCount / 2) : String16();
}

/* Removes the next code point from a client's table. Raises badParameter at the end of the table and for an
 * unpaired surrogate. */
char32_t takeFromTable(std::u16string_view& table) {
  require(!table.empty());
  const char32_t code = takeCodePoint(table);
  require(code < firstHighSurrogate || code > lastSurrogate);
  return code;
}

}  // namespace

char32_t takeCodePoint(std::u16string_view& text) {
  const char32_t high = text[0], low = text.size() > 1 ? text[1] : 0;
  const bool isPair = high >= firstHighSurrogate && high < firstLowSurrogate && low >= firstLowSurrogate &&
                      low <= lastSurrogate;
  text.remove_prefix(isPair ? 2 : 1);
  // For example, D83D DE00 gives 0x10000 + (0x3D << 10) + 0x200 = 0x1F600.
  return isPair ? firstSupplementary + ((high - firstHighSurrogate) << 10) + (low - firstLowSurrogate) : high;
}

CharacterTables::CharacterTables(const PDWordFinderOptionsRec& options) {
  // The client's entries go in first, because `emplace` leaves an existing key alone.
  readExpansions(unitsOf(options.decompositionTable, options.decompositionTableBytes));
  if (!options.noBuiltinLigatureExpansion) readExpansions(builtInExpansions);
  readClasses(unitsOf(options.charTypeTable, options.charTypeTableBytes));
}

/* If a character has several entries, the first one wins. */
void CharacterTables::readExpansions(std::u16string_view table) {
  while (!table.empty()) {
    const char32_t key = takeFromTable(table);
    // Stays empty if a zero directly follows the key; `appendExpansion` then adds nothing for that
    // character.
    Vector<char32_t> replacement;
    while (const char32_t code = takeFromTable(table)) replacement.push_back(code);
    expansions_.emplace(key, std::move(replacement));
  }
}

void CharacterTables::readClasses(std::u16string_view table) {
  while (!table.empty()) {
    const char32_t first = takeFromTable(table), last = takeFromTable(table);
    require(!table.empty());
    classes_.push_back({first, last, table[0]});
    table.remove_prefix(1);
  }
  std::ranges::sort(classes_, {}, &ClassRange::first);
}

uint32_t CharacterTables::classOf(char32_t code) const {
  constexpr uint32_t typeBits = 0xFFFF;
  const uint32_t builtIn =
      code < firstSupplementary ? BXUnicodeCharClass(static_cast<char16_t>(code)) : uint32_t{kCharUnlisted};
  // Only the last range that starts at or before `code` is tested. With the single range 0x41 to
  // 0x5A, 0x5B lies beyond `last` and keeps its built-in class. A match replaces just the low 16
  // bits.
  const auto after = std::ranges::upper_bound(classes_, code, {}, &ClassRange::first);
  return after != classes_.begin() && code <= after[-1].last ? (builtIn & ~typeBits) | after[-1].type
                                                             : builtIn;
}

void CharacterTables::appendExpansion(Vector<char32_t>& out, char32_t code) const {
  const auto found = expansions_.find(code);
  if (found == expansions_.end())
    out.push_back(code);
  else
    out.insert(out.end(), found->second.begin(), found->second.end());
}

}  // namespace tovk
