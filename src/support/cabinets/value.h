/* The value of a cabinet's entry. The index of each alternative in `BXCabEntry` is its kBXCab type number. */
#pragma once

#include <string_view>
#include <variant>

#include "support/cabinets/cabinet.h"
#include "support/text/text.h"

namespace tovk {

struct Block {
  Block(void* data, int32_t length) : data(data), length(length) {}
  Owned<void> data;
  int32_t length;
};
struct Binary : Block {
  using Block::Block;
};

struct AtomValue {
  explicit AtomValue(BXAtom atom) : atom(atom) {}
  operator BXAtom() const { return atom; }
  BXAtom atom;
};

/* A client's pointer. All entries of a thread that hold the same pointer share one record; the client's
 * destroy procedure runs when the last of them is removed. */
struct BXCabPointerRec : NotCopied {
  BXCabPointerRec(const char* typeName, void* pointer, BXCabPointerDestroyProc destroy);
  ~BXCabPointerRec();

  String typeName;
  void* pointer;
  BXCabPointerDestroyProc destroy;
};
using SharedPointer = std::shared_ptr<BXCabPointerRec>;

using BXCabEntry = std::variant<bool, int32_t, AtomValue, double, Block, TextHolder, Binary, SharedPointer,
                                CabHolder, std::monostate, uint32_t, int64_t, uint64_t>;

template <int type, class... Arguments>
BXCabEntry makeValue(Arguments&&... arguments) {
  return BXCabEntry(std::in_place_index<type>, std::forward<Arguments>(arguments)...);
}
inline int16_t typeOf(const BXCabEntry& value) { return static_cast<int16_t>(value.index()); }

/* Keys made of digits come first, in numeric order; the other keys follow in byte order. */
struct KeyOrder {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const;
};

}  // namespace tovk

struct BXCabRec : tovk::BXAlloc {
  BXCab parent = nullptr; /* the cabinet that this one is a value of */
  int32_t height = 1;     /* levels of nesting, itself included; an upper bound after removals */
  tovk::Map<tovk::String, tovk::BXCabEntry, tovk::KeyOrder> entries;
};

namespace tovk {

bool valuesEqual(const BXCabEntry& a, const BXCabEntry& b);
BXCabEntry copyValue(const BXCabEntry& value);

/* Stores a value under a key path ("outer:inner"). The value is dropped if the path leads through a value
 * that is not a cabinet. */
void putValue(BXCab cabinet, const char* key, BXCabEntry value);

/* The value that a key path leads to, or null. */
BXCabEntry* findValue(BXCab cabinet, const char* key);

/* Like findValue, but also returns null if the value is not of `type`. */
template <int type>
auto* findValueOf(BXCab cabinet, const char* key) {
  BXCabEntry* value = findValue(cabinet, key);
  return value ? std::get_if<type>(value) : nullptr;
}

}  // namespace tovk
