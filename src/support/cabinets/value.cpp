#include "support/cabinets/value.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "support/strings.h"

namespace tovk {

bool KeyOrder::operator()(std::string_view a, std::string_view b) const {
  bool numberA = std::all_of(a.begin(), a.end(), BXisdigit),
       numberB = std::all_of(b.begin(), b.end(), BXisdigit);
  if (numberA != numberB) return numberA;
  if (numberA && a.size() != b.size()) return a.size() < b.size();
  return a < b;
}

namespace {

bool same(double a, double b) { return a == b || std::fabs(a - b) < 1e-6; }
bool same(const TextHolder& a, const TextHolder& b) { return BXTextCmp(a.get(), b.get()) == 0; }
bool same(const CabHolder& a, const CabHolder& b) { return BXCabEqual(a.get(), b.get()); }
template <class T>
bool same(const T& a, const T& b) {
  if constexpr (std::is_base_of_v<Block, T>)
    return a.length == b.length && BXmemcmp(a.data.get(), b.data.get(), static_cast<size_t>(a.length)) == 0;
  else
    return a == b;
}

template <class T>
T copyBlock(const T& block) {
  size_t length = static_cast<size_t>(block.length);
  char* data = static_cast<char*>(BXmallocOrRaise(length + 1)); /* strings keep their terminator */
  std::memcpy(data, block.data.get(), length);
  data[length] = 0;
  return T(data, block.length);
}
Block copy(const Block& string) { return copyBlock(string); }
Binary copy(const Binary& binary) { return copyBlock(binary); }
TextHolder copy(const TextHolder& text) { return TextHolder(BXTextDup(text.get())); }
CabHolder copy(const CabHolder& cabinet) { return CabHolder(BXCabDup(cabinet.get())); }
template <class T>
T copy(const T& value) {
  return value;
}

}  // namespace

bool valuesEqual(const BXCabEntry& a, const BXCabEntry& b) {
  return std::visit(
      [](const auto& x, const auto& y) {
        if constexpr (std::is_same_v<decltype(x), decltype(y)>)
          return same(x, y);
        else
          return false;
      },
      a, b);
}

BXCabEntry copyValue(const BXCabEntry& value) {
  return std::visit(
      [](const auto& v) { return BXCabEntry(std::in_place_type<std::remove_cvref_t<decltype(v)>>, copy(v)); },
      value);
}

}  // namespace tovk
