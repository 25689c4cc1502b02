#include "fonts/cmaps/parser.h"

#include <algorithm>

#include "fonts/cmaps/builder.h"
#include "fonts/cmaps/named.h"
#include "fonts/error_codes.h"
#include "objects/syntax/tokenizer.h"

namespace tovk {
namespace {

/* An embedded CMap is read no further than this many malformed entries, since each costs an exception. */
constexpr size_t mostSkippedEntries = 1000;

struct Code {
  uint32_t value;
  uint8_t length;
};

/* Returns the second byte of a bound of a CMapRange, whose codes start in the highest byte. */
uint8_t secondByte(uint32_t bound) { return static_cast<uint8_t>(bound >> 16); }

/* Drops a variation selector (U+FE00 to U+FE0F, U+E0100 to U+E01EF) from the end of a UTF-16 text. The maps
 * of the CJK collections put one after many common ideographs, to tell which variant of its shape a glyph
 * has. It is invisible, and a search for the ideograph and its neighbor would find nothing. */
std::string_view withoutVariant(std::string_view text) {
  const size_t size = text.size();
  if (size > 4 && text.substr(size - 4, 3) == "\xDB\x40\xDD") return text.substr(0, size - 4);
  if (size > 2 && text[size - 2] == '\xFE' && static_cast<uint8_t>(text[size - 1]) <= 0x0F)
    return text.substr(0, size - 2);
  return text;
}

class CMapParser {
 public:
  explicit CMapParser(BXStmRec& stream) : stream_(stream) {}

  std::shared_ptr<const PDCMap> read() {
    readOperators();
    return finish();
  }

  std::shared_ptr<const PDCMap> readTolerantly(const PDCMap* base) {
    tolerant_ = true;
    token_.acceptsLongNames = true;
    hasBase_ = base != nullptr;
    if (base) CMapImportIntoBuilder(*base, builder_);
    const BXErrorCode error = unlessDamaged([&] { readOperators(); });
    if (builder_.made.mappings.empty()) require(!error && skipped_ == 0, error ? error : err::badCMap);
    dropUselessCodeSpace();
    return finish();
  }

 private:
  using Entry = void (CMapParser::*)();

  void readOperators() {
    KelToken name;       /* the last name or keyword */
    int64_t integer = 0; /* the last integer that was not negative */
    while (next() && !token_.is("endcmap")) {
      if (token_.isCount()) integer = token_.integer;
      if (token_.type != KelTokenWord) {
        keepValue(name.text);
        continue;
      }
      if (token_.is("usecmap")) {
        if (!hasBase_) tolerate([&] { useCMap(name.text); });
      } else if (token_.is("usefont")) {
        require(integer <= 0xFF, err::badCMap);
        CMapBuilderSetFont(builder_, static_cast<uint8_t>(integer));
      } else if (token_.text.ends_with("range") || token_.text.ends_with("char")) {
        readSection(integer);
      } else {
        if (name.text == "/CMapName" && token_.text.starts_with('/')) declared_.name = token_.text.substr(1);
        name.text = token_.text;
      }
    }
  }

  void useCMap(std::string_view name) {
    std::shared_ptr<const PDCMap> base;
    unlessDamaged([&] { base = PDCMapAcquireByName(name.substr(name.starts_with('/'))); });
    require(base != nullptr, err::badCMap);
    CMapImportIntoBuilder(*base, builder_);
  }

  /* If every mapped code is longer than the codespace allows, no code could ever be found. The codespace is
   * then replaced by one for all codes of the shortest mapped length. */
  void dropUselessCodeSpace() {
    PDCMap& made = builder_.made;
    if (made.mappings.empty() || made.codeSpace.empty()) return;
    const uint8_t length = std::ranges::min(made.mappings, {}, &CMapRange::length).length;
    if (length <= std::ranges::max(made.codeSpace, {}, &CMapRange::length).length) return;
    made.codeSpace.clear();
    CMapBuilderAddCodeSpace(builder_, 0, UINT32_MAX >> (32 - 8 * length), length);
  }

  std::shared_ptr<const PDCMap> finish() {
    std::shared_ptr<PDCMap> made = CMapBuilderFinish(builder_);
    made->name = std::move(declared_.name);
    made->registry = std::move(declared_.registry);
    made->ordering = std::move(declared_.ordering);
    made->supplement = declared_.supplement;
    made->vertical = declared_.vertical;
    return made;
  }

  /* Calls `read`. In an embedded CMap, damage is counted instead of raised. */
  template <class Read>
  void tolerate(Read read) {
    if (!tolerant_) return read();
    if (unlessDamaged(read)) require(++skipped_ <= mostSkippedEntries, err::badCMap);
  }

  bool next() {
    if (!std::exchange(repeatToken_, false)) KelReadToken(stream_, true, token_);
    return token_.type != KelTokenNone;
  }

  /* Stores the current token if it is the value of WMode, Supplement, Registry or Ordering; `name` is the
   * key before it. */
  void keepValue(std::string_view name) {
    if (token_.isCount() && name == "/WMode") declared_.vertical = token_.integer == 1;
    if (token_.isCount() && name == "/Supplement")
      declared_.supplement = saturate<int32_t>(static_cast<double>(token_.integer));
    if (token_.type == KelTokenString && name == "/Registry") declared_.registry = token_.text;
    if (token_.type == KelTokenString && name == "/Ordering") declared_.ordering = token_.text;
  }

  /* If the current token begins a section, such as "begincidrange", reads that many `entries` and the token
   * that ends the section. An end token outside a section raises badCMap. */
  void readSection(int64_t entries) {
    static constexpr struct {
      std::string_view name;
      Entry entry;
    } sections[] = {{"codespacerange", &CMapParser::readCodeSpaceRange},
                    {"cidrange", &CMapParser::readCidRange},
                    {"cidchar", &CMapParser::readCidChar},
                    {"notdefrange", &CMapParser::readNotdefRange},
                    {"notdefchar", &CMapParser::readNotdefChar},
                    {"bfrange", &CMapParser::readBfRange},
                    {"bfchar", &CMapParser::readBfChar}};
    for (const auto& section : sections) {
      if (!token_.text.ends_with(section.name)) continue;
      const auto prefix = std::string_view(token_.text).substr(0, token_.text.size() - section.name.size());
      if (prefix != "begin" && prefix != "end") continue;
      if (prefix == "end") return tolerate([] { BXRaise(err::badCMap); });
      if (tolerant_) return readUncountedEntries(section.entry);
      for (; entries > 0; --entries) (this->*section.entry)();
      require(next() && token_.type == KelTokenWord && token_.text.starts_with("end") &&
                  std::string_view(token_.text).substr(3) == section.name,
              err::badCMap);
      return;
    }
  }

  /* Whether the current token is an operator that ends a section, or begins the next one. */
  bool isAtSectionEnd() const {
    return token_.type == KelTokenWord &&
           (token_.text.starts_with("end") || token_.text.starts_with("begin"));
  }

  /* Reads entries up to the end of the section, skipping the malformed ones. */
  void readUncountedEntries(Entry entry) {
    while (next() && !isAtSectionEnd()) {
      repeatToken_ = true;
      tolerate([&] { (this->*entry)(); });
      if (isAtSectionEnd()) break;
    }
    /* Where the section's own end operator is missing, the caller must see the operator that follows. */
    repeatToken_ = token_.is("endcmap") || token_.text.starts_with("begin");
  }

  Code takeCode() {
    require(next() && token_.type == KelTokenString && !token_.text.empty() && token_.text.size() <= 4,
            err::badCMap);
    return {numberOf(token_.text), static_cast<uint8_t>(token_.text.size())};
  }
  static uint32_t numberOf(std::string_view text) {
    uint32_t value = 0;
    for (char c : text) value = value << 8 | static_cast<uint8_t>(c);
    return value;
  }
  void takeRange(Code& low, Code& high) {
    low = takeCode();
    high = takeCode();
    require(low.length == high.length || tolerant_, err::badCMap);
    low.length = high.length = std::max(low.length, high.length);
  }
  uint32_t currentCID() const {
    require(token_.isCount() && token_.integer <= 0xFFFFFFFF, err::badCMap);
    return static_cast<uint32_t>(token_.integer);
  }

  /* Reads a range and what it maps to: one value for the whole range, or an array with a value for each
   * code (the array may be shorter). Calls `add` while each value is the current token. */
  template <class Add>
  void valuesOfRange(Add add) {
    Code low, high;
    takeRange(low, high);
    next();
    if (!token_.is("[")) return add(low.value, high.value, low.length);
    for (uint64_t code = low.value; next() && !token_.is("]"); ++code) {
      require(code <= high.value || tolerant_, err::badCMap);
      if (code <= high.value) add(static_cast<uint32_t>(code), static_cast<uint32_t>(code), low.length);
    }
    require(token_.is("]"), err::badCMap);
  }

  /* Whether some two-byte codespace range restricts the second byte, as those of CJK encodings do. */
  bool codeSpaceHasGaps() const {
    return std::ranges::any_of(builder_.made.codeSpace, [](const CMapRange& range) {
      return range.length == 2 && (secondByte(range.low) != 0 || secondByte(range.high) != UINT8_MAX);
    });
  }

  /* A range varies each byte on its own, so <00F0> <0110> is malformed. In an embedded CMap whose codespace
   * has no gaps, such a range of two-byte codes is taken to mean all numbers from `low` to `high`. */
  void addRange(uint32_t low, uint32_t high, uint8_t length, uint32_t value, uint8_t size, CMapKind kind) {
    constexpr uint32_t lastByte = 0xFF;
    const auto addUpTo = [&](uint32_t last) {
      CMapBuilderAddRange(builder_, low, last, length, value, size, kind);
      if (kind != CMapKind::undefined) value += last - low + 1;
      low = last + 1;
    };
    if (tolerant_ && length == 2 && (low | lastByte) < high && !codeSpaceHasGaps()) {
      if ((low & lastByte) != 0) addUpTo(low | lastByte);
      if ((low | lastByte) < high && (high & lastByte) != lastByte) addUpTo((high & ~lastByte) - 1);
    }
    addUpTo(high);
  }

  void addCids(uint32_t low, uint32_t high, uint8_t length, CMapKind kind) {
    addRange(low, high, length, currentCID(), 2, kind);
  }
  void addText(uint32_t low, uint32_t high, uint8_t length) {
    require(token_.type == KelTokenString, err::badCMap);
    const std::string_view text = tolerant_ ? token_.text : withoutVariant(token_.text);
    if (text.size() > 4) return CMapBuilderAddStringRange(builder_, low, high, length, text);
    addRange(low, high, length, numberOf(text), static_cast<uint8_t>(text.size()), CMapKind::text);
  }

  void readCodeSpaceRange() {
    Code low, high;
    takeRange(low, high);
    CMapBuilderAddCodeSpace(builder_, low.value, high.value, low.length);
  }
  void readCidRange() {
    valuesOfRange(
        [&](uint32_t low, uint32_t high, uint8_t length) { addCids(low, high, length, CMapKind::cid); });
  }
  void readBfRange() {
    valuesOfRange([&](uint32_t low, uint32_t high, uint8_t length) { addText(low, high, length); });
  }
  void readCidChar() {
    const Code code = takeCode();
    next();
    addCids(code.value, code.value, code.length, CMapKind::cid);
  }
  void readBfChar() {
    const Code code = takeCode();
    next();
    addText(code.value, code.value, code.length);
  }
  void readNotdefChar() {
    const Code code = takeCode();
    next();
    addCids(code.value, code.value, code.length, CMapKind::undefined);
  }
  void readNotdefRange() {
    Code low, high;
    takeRange(low, high);
    next();
    addCids(low.value, high.value, low.length, CMapKind::undefined);
  }

  BXStmRec& stream_;
  KelToken token_;
  CMapBuilder builder_;
  PDCMap declared_;          /* holds only the CMapName, CIDSystemInfo and WMode */
  bool tolerant_ = false;    /* the CMap is embedded in a document; see CMapParseEmbedded */
  bool hasBase_ = false;     /* UseCMap has supplied the CMap that usecmap names */
  bool repeatToken_ = false; /* next() keeps the current token once */
  size_t skipped_ = 0;       /* malformed entries and operators so far */
};

}  // namespace

std::shared_ptr<const PDCMap> CMapParse(BXStmRec& stream) { return CMapParser(stream).read(); }

std::shared_ptr<const PDCMap> CMapParseEmbedded(BXStmRec& stream, const PDCMap* base) {
  return CMapParser(stream).readTolerantly(base);
}

}  // namespace tovk
