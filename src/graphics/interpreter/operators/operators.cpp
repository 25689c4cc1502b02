#include "graphics/interpreter/operators/operators.h"

#include <array>

namespace tovk {
namespace {

constexpr const char* keywords[] = {
    "",
#define OPERATOR(constant, keyword, ...) keyword,
#include "graphics/interpreter/operators/operators.def"
#undef OPERATOR
};

/* Packs a keyword into one integer, so that a look-up takes one multiplication and a comparison or two. */
constexpr uint64_t pack(std::string_view keyword) {
  uint64_t packed = 0;
  for (char letter : keyword) packed = packed << 8 | static_cast<uint8_t>(letter);
  return packed;
}

constexpr uint8_t IPOperatorNameHash(uint64_t packed) {
  return static_cast<uint8_t>(packed * 0x9E3779B97F4A7C15 >> 56);
}

struct Slot {
  uint64_t keyword = 0;
  Operator op = Operator::none;
};

/* A hash table with linear probing. A uint8_t index wraps around by itself. */
using OperatorTable = std::array<Slot, 256>;

constexpr void IPRegisterOperator(OperatorTable& table, std::string_view keyword, Operator op) {
  uint8_t place = IPOperatorNameHash(pack(keyword));
  while (table[place].keyword != 0) ++place;
  table[place] = {pack(keyword), op};
}

constexpr OperatorTable IPRegisterOperators() {
  OperatorTable table = {};
  for (size_t index = 1; index < std::size(keywords); ++index)
    IPRegisterOperator(table, keywords[index], static_cast<Operator>(index));
  return table;
}

constexpr OperatorTable slots = IPRegisterOperators();

}  // namespace

Operator IPOperatorLookup(std::string_view keyword) {
  if (keyword.size() > sizeof(uint64_t)) return Operator::none;
  const uint64_t packed = pack(keyword);
  uint8_t place = IPOperatorNameHash(packed);
  while (slots[place].keyword != packed && slots[place].keyword != 0) ++place;
  return slots[place].op;
}

const char* operatorName(Operator op) { return keywords[static_cast<size_t>(op)]; }

}  // namespace tovk
