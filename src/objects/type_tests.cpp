/*
 * Reads types through typeOf and calls the typed accessors only once the type fits, so a mismatch
 * ends as a null object, BXAtomNull, an empty view or no value.
 */
#include "objects/type_tests.h"

namespace tovk {

bool isNumber(KelObj obj) {
  const KelType type = typeOf(obj);
  return type == KelTypeInteger || type == KelTypeReal;
}

bool isDictOrStream(KelObj obj) {
  const KelType type = typeOf(obj);
  return type == KelTypeDict || type == KelTypeStream;
}

KelObj entryOf(KelObj container, BXAtom key) {
  return isDictOrStream(container) ? KelDictGet(container, key) : kelNullObj;
}

// typeOf looks through a reference, so an indirect entry is judged by the object it names.
KelObj entryOf(KelObj container, BXAtom key, KelType type) {
  const KelObj entry = entryOf(container, key);
  return typeOf(entry) == type ? entry : kelNullObj;
}

BXAtom nameOf(KelObj container, BXAtom key) {
  const KelObj entry = entryOf(container, key);
  return isName(entry) ? KelNameValue(entry) : BXAtomNull;
}

std::optional<double> asNumber(KelObj obj) {
  switch (typeOf(obj)) {
    case KelTypeInteger: return static_cast<double>(KelInteger64Value(obj));
    case KelTypeReal: return KelFloatValue(obj);
    default: return std::nullopt;
  }
}

std::optional<int32_t> asInteger(KelObj obj) {
  if (!isInteger(obj)) return std::nullopt;
  const int64_t value = KelInteger64Value(obj);
  // isInteger also accepts integers stored in 64 bits, so 3000000000 gets this far and yields
  // nothing instead of being cut to 32 bits.
  if (!std::in_range<int32_t>(value)) return std::nullopt;
  return static_cast<int32_t>(value);
}

std::optional<bool> asBoolean(KelObj obj) {
  if (!isBoolean(obj)) return std::nullopt;
  return KelBooleanValue(obj) != 0;
}

std::string_view stringBytes(KelObj obj) {
  if (!isString(obj)) return {};
  int32_t length = 0;
  const char* bytes = KelStringValue(obj, &length);
  return {bytes, static_cast<size_t>(length)};
}

}  // namespace tovk
