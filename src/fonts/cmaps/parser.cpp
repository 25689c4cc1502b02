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

  std::shared_ptr<const PDCMap> Read() {
    KelToken name;
    int64_t integer = 0;
    while (Next() && !token_.is("endcmap")) {
      if (token_.isCount()) integer = token_.integer;
      if (token_.type != KelTokenWord) {
        KeepValue(name.text);
        continue;
      }
      if (token_.is("usecmap")) {
        std::shared_ptr<const PDCMap> base;
        unlessDamaged([&] {
          base = PDCMapAcquireByName(std::string_view(name.text).substr(name.text.starts_with('/')));
        });
        require(base != nullptr, err::badCMap);
        builder_.Import(*base);
      } else if (token_.is("usefont")) {
        require(integer <= 0xFF, err::badCMap);
        builder_.SetFont(static_cast<uint8_t>(integer));
      } else if (token_.text.ends_with("range") || token_.text.ends_with("char")) {
        ReadSection(integer);
      } else {
        if (name.text == "/CMapName" && token_.text.starts_with('/')) declared_.name = token_.text.substr(1);
        name.text = token_.text;
      }
    }
    std::shared_ptr<PDCMap> made = builder_.Finish();
    made->name = std::move(declared_.name);
    made->registry = std::move(declared_.registry);
    made->ordering = std::move(declared_.ordering);
    made->supplement = declared_.supplement;
    made->vertical = declared_.vertical;
    return made;
  }

 private:
  using Entry = void (CMapParser::*)();

  bool Next() {
    KelReadToken(stream_, true, token_);
    return token_.type != KelTokenNone;
  }

  /* Stores the current token if it is the value of WMode, Supplement, Registry or Ordering; `name` is the
   * key before it. */
  void KeepValue(std::string_view name) {
    if (token_.isCount() && name == "/WMode") declared_.vertical = token_.integer == 1;
    if (token_.isCount() && name == "/Supplement")
      declared_.supplement = saturate<int32_t>(static_cast<double>(token_.integer));
    if (token_.type == KelTokenString && name == "/Registry") declared_.registry = token_.text;
    if (token_.type == KelTokenString && name == "/Ordering") declared_.ordering = token_.text;
  }

  void ReadSection(int64_t entries) {
    static constexpr struct {
      std::string_view name;
      Entry entry;
    } sections[] = {{"codespacerange", &CMapParser::CodeSpaceRange},
                    {"cidrange", &CMapParser::CidRange},
                    {"cidchar", &CMapParser::CidChar},
                    {"notdefrange", &CMapParser::NotdefRange},
                    {"notdefchar", &CMapParser::NotdefChar},
                    {"bfrange", &CMapParser::BfRange},
                    {"bfchar", &CMapParser::BfChar}};
    for (const auto& section : sections) {
      if (!token_.text.ends_with(section.name)) continue;
      const auto prefix = std::string_view(token_.text).substr(0, token_.text.size() - section.name.size());
      if (prefix != "begin" && prefix != "end") continue;
      require(prefix == "begin", err::badCMap);
      for (; entries > 0; --entries) (this->*section.entry)();
      require(Next() && token_.type == KelTokenWord && token_.text.starts_with("end") &&
                  std::string_view(token_.text).substr(3) == section.name,
              err::badCMap);
      return;
    }
  }

  Code TakeCode() {
    require(Next() && token_.type == KelTokenString && !token_.text.empty() && token_.text.size() <= 4,
            err::badCMap);
    return {NumberOf(token_.text), static_cast<uint8_t>(token_.text.size())};
  }
  static uint32_t NumberOf(std::string_view text) {
    uint32_t value = 0;
    for (char c : text) value = value << 8 | static_cast<uint8_t>(c);
    return value;
  }
  void TakeRange(Code& low, Code& high) {
    low = TakeCode();
    high = TakeCode();
    require(low.length == high.length, err::badCMap);
  }
  uint32_t Cid() const {
    require(token_.isCount() && token_.integer <= 0xFFFFFFFF, err::badCMap);
    return static_cast<uint32_t>(token_.integer);
  }

  /* Reads a range and what it maps to: one value for the whole range, or an array with a value for each
   * code (the array may be shorter). Calls `add` while each value is the current token. */
  template <class Add>
  void ValuesOfRange(Add add) {
    Code low, high;
    TakeRange(low, high);
    Next();
    if (!token_.is("[")) return add(low.value, high.value, low.length);
    for (uint64_t code = low.value; Next() && !token_.is("]"); ++code) {
      require(code <= high.value, err::badCMap);
      add(static_cast<uint32_t>(code), static_cast<uint32_t>(code), low.length);
    }
    require(token_.is("]"), err::badCMap);
  }

  void AddCids(uint32_t low, uint32_t high, uint8_t length, CMapKind kind) {
    builder_.AddRange(low, high, length, Cid(), 2, kind);
  }
  void AddText(uint32_t low, uint32_t high, uint8_t length) {
    require(token_.type == KelTokenString, err::badCMap);
    if (token_.text.size() > 4) return builder_.AddStringRange(low, high, length, token_.text);
    builder_.AddRange(low, high, length, NumberOf(token_.text), static_cast<uint8_t>(token_.text.size()),
                      CMapKind::text);
  }

  void CodeSpaceRange() {
    Code low, high;
    TakeRange(low, high);
    builder_.AddCodeSpace(low.value, high.value, low.length);
  }
  void CidRange() {
    ValuesOfRange(
        [&](uint32_t low, uint32_t high, uint8_t length) { AddCids(low, high, length, CMapKind::cid); });
  }
  void BfRange() {
    ValuesOfRange([&](uint32_t low, uint32_t high, uint8_t length) { AddText(low, high, length); });
  }
  void CidChar() {
    const Code code = TakeCode();
    Next();
    AddCids(code.value, code.value, code.length, CMapKind::cid);
  }
  void BfChar() {
    const Code code = TakeCode();
    Next();
    AddText(code.value, code.value, code.length);
  }
  void NotdefChar() {
    const Code code = TakeCode();
    Next();
    AddCids(code.value, code.value, code.length, CMapKind::undefined);
  }
  void NotdefRange() {
    Code low, high;
    TakeRange(low, high);
    Next();
    AddCids(low.value, high.value, low.length, CMapKind::undefined);
  }

  BXStmRec& stream_;
  KelToken token_;
  CMapBuilder builder_;
  PDCMap declared_;
};

}  // namespace

std::shared_ptr<const PDCMap> CMapParse(BXStmRec& stream) { return CMapParser(stream).Read(); }

}  // namespace tovk
