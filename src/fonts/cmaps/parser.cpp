#include "fonts/cmaps/parser.h"

#include "fonts/cmaps/builder.h"
#include "fonts/cmaps/named.h"
#include "fonts/error_codes.h"
#include "objects/syntax/tokenizer.h"

namespace tovk {
namespace {

struct Code {
  uint32_t value;
  uint8_t length;
};

class CMapParser {
 public:
  explicit CMapParser(BXStmRec& stream) : stream_(stream) {}

  std::shared_ptr<const PDCMap> read() {
    KelToken name;       /* the last name or keyword */
    int64_t integer = 0; /* the last integer that was not negative */
    while (next() && !token_.is("endcmap")) {
      if (token_.isCount()) integer = token_.integer;
      if (token_.type != KelTokenWord) {
        keepValue(name.text);
        continue;
      }
      if (token_.is("usecmap")) {
        std::shared_ptr<const PDCMap> base;
        unlessDamaged([&] {
          base = PDCMapAcquireByName(std::string_view(name.text).substr(name.text.starts_with('/')));
        });
        require(base != nullptr, err::badCMap);
        CMapImportIntoBuilder(*base, builder_);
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
    std::shared_ptr<PDCMap> made = CMapBuilderFinish(builder_);
    made->name = std::move(declared_.name);
    made->registry = std::move(declared_.registry);
    made->ordering = std::move(declared_.ordering);
    made->supplement = declared_.supplement;
    made->vertical = declared_.vertical;
    return made;
  }

 private:
  using Entry = void (CMapParser::*)();

  bool next() {
    KelReadToken(stream_, true, token_);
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
      require(prefix == "begin", err::badCMap);
      for (; entries > 0; --entries) (this->*section.entry)();
      require(next() && token_.type == KelTokenWord && token_.text.starts_with("end") &&
                  std::string_view(token_.text).substr(3) == section.name,
              err::badCMap);
      return;
    }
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
    require(low.length == high.length, err::badCMap);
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
      require(code <= high.value, err::badCMap);
      add(static_cast<uint32_t>(code), static_cast<uint32_t>(code), low.length);
    }
    require(token_.is("]"), err::badCMap);
  }

  void addCids(uint32_t low, uint32_t high, uint8_t length, CMapKind kind) {
    CMapBuilderAddRange(builder_, low, high, length, currentCID(), 2, kind);
  }
  void addText(uint32_t low, uint32_t high, uint8_t length) {
    require(token_.type == KelTokenString, err::badCMap);
    if (token_.text.size() > 4) return CMapBuilderAddStringRange(builder_, low, high, length, token_.text);
    CMapBuilderAddRange(builder_, low, high, length, numberOf(token_.text),
                        static_cast<uint8_t>(token_.text.size()), CMapKind::text);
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
  PDCMap declared_; /* holds only the CMapName, CIDSystemInfo and WMode */
};

}  // namespace

std::shared_ptr<const PDCMap> CMapParse(BXStmRec& stream) { return CMapParser(stream).read(); }

}  // namespace tovk
