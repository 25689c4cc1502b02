/*
 * Reads typed values out of a parsed tree. A node holds only a count and an index, so elements,
 * pairs and text are looked up in the lists of the tree that the value points to. Integer
 * conversions share one template, which receives the error code to raise for a wrong type.
 */
#include "objects/syntax/parsed_value.h"

#include "support/numbers.h"

namespace tovk {
namespace {

bool isNumber(KelInternalType type) { return type == kelInteger || type == kelInteger64 || type == kelReal; }

// `wrongType` is raised only for a value that is no number; one out of range, such as -1 for
// AsUInt32, fails in the checked conversion instead.
template <class To>
To asInteger(const ObjValue& value, BXErrorCode wrongType) {
  require(isNumber(value.Type()), wrongType);
  const ObjNode& node = value.node();
  return value.Type() == kelReal ? checkedTruncate<To>(node.real) : checkedCast<To>(node.integer);
}

}  // namespace

uint32_t ObjValue::Count() const {
  require(Type() == kelArray, err::parsedNoArray);
  return node_->count;
}

ObjValue ObjValue::GetAt(uint32_t index) const {
  require(index < Count(), err::arrayBounds);
  return {tree_, &tree_->nodes[node_->start + index]};
}

// Keys and values alternate from `start`: if that is 10, pair 3 has its key at 16 and its value at
// 17. The index is widened before doubling, which could wrap in 32 bits.
std::string_view ObjValue::keyAt(uint32_t pair) const {
  return ObjValue(tree_, &tree_->nodes[node_->start + 2 * uint64_t{pair}]).text();
}

ObjValue ObjValue::Get(std::string_view key) const {
  require(Type() == kelDict || Type() == kelStream, err::parsedNoDict);
  // Searched from the end, so the first match is the last one in the file.
  for (uint32_t pair = pairs(); pair-- > 0;)
    if (keyAt(pair) == key) return valueAt(pair);
  return {};
}

int32_t ObjValue::AsInt32() const { return asInteger<int32_t>(*this, err::parsedNoInteger); }
uint32_t ObjValue::AsUInt32() const { return asInteger<uint32_t>(*this, err::parsedNegative); }
int64_t ObjValue::AsInt64() const { return asInteger<int64_t>(*this, err::parsedNoInteger); }
uint64_t ObjValue::AsUInt64() const { return asInteger<uint64_t>(*this, err::parsedNegative); }

double ObjValue::AsReal() const {
  require(isNumber(Type()), err::parsedNoReal);
  return Type() == kelReal ? node_->real : static_cast<double>(node_->integer);
}

bool ObjValue::AsBool() const {
  require(Type() == kelBoolean, err::parsedNoBoolean);
  return node_->integer != 0;
}

std::string_view ObjValue::AsName() const {
  require(Type() == kelName, err::parsedNoName);
  return text();
}

std::string_view ObjValue::AsString() const {
  require(Type() == kelString, err::parsedNoString);
  return text();
}

uint32_t ObjValue::ObjectNumber() const {
  require(Type() == kelReference, err::parsedNoReference);
  return node_->count;
}

uint16_t ObjValue::Generation() const {
  require(Type() == kelReference, err::parsedNoReference);
  return node_->generation;
}

}  // namespace tovk
