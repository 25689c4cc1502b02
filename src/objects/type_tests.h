/* Tests of an object's type, and reading that tolerates the wrong type.
 *
 * Any entry of a file may have any type. These functions treat a container of the wrong type like a
 * missing one, where the exported functions raise. They still raise when an object cannot be loaded. */
#pragma once

#include <optional>
#include <string_view>

#include "objects/value.h"

namespace tovk {

inline bool isNull(KelObj obj) { return typeOf(obj) == KelTypeNull; }
inline bool isBoolean(KelObj obj) { return typeOf(obj) == KelTypeBoolean; }
inline bool isInteger(KelObj obj) { return typeOf(obj) == KelTypeInteger; }
inline bool isName(KelObj obj) { return typeOf(obj) == KelTypeName; }
inline bool isString(KelObj obj) { return typeOf(obj) == KelTypeString; }
inline bool isArray(KelObj obj) { return typeOf(obj) == KelTypeArray; }
inline bool isDict(KelObj obj) { return typeOf(obj) == KelTypeDict; }
inline bool isStream(KelObj obj) { return typeOf(obj) == KelTypeStream; }
/* An integer or a real. */
bool isNumber(KelObj obj);
bool isDictOrStream(KelObj obj);
inline bool isName(KelObj obj, BXAtom name) { return isName(obj) && KelNameValue(obj) == name; }

/* The entry of a dictionary or of a stream's dictionary; the null object when `container` is neither. */
KelObj entryOf(KelObj container, BXAtom key);
/* Like the function above, but also returns the null object when the entry is not of `type`. */
KelObj entryOf(KelObj container, BXAtom key, KelType type);
inline KelObj dictOf(KelObj container, BXAtom key) { return entryOf(container, key, KelTypeDict); }
inline KelObj arrayOf(KelObj container, BXAtom key) { return entryOf(container, key, KelTypeArray); }
/* BXAtomNull when the entry is missing or no name. */
BXAtom nameOf(KelObj container, BXAtom key);

/* These return the object's value, or nothing when it has another type. */
std::optional<double> asNumber(KelObj obj);
std::optional<int32_t> asInteger(KelObj obj);
std::optional<bool> asBoolean(KelObj obj);
/* The bytes of a string object; empty for any other type. They stay valid as long as the result of
 * KelStringValue would. */
std::string_view stringBytes(KelObj obj);

/* 0 when `array` is no array. */
inline int32_t lengthOf(KelObj array) { return isArray(array) ? KelArrayLength(array) : 0; }

/* The elements of an array for a range-based loop; none when it is no array. The length is read once.
 *
 *     for (KelObj kid : elementsOf(entryOf(node, atoms::Kids))) ...
 */
class ArrayElements {
 public:
  struct Iterator {
    KelObj array;
    int32_t index;
    KelObj operator*() const { return KelArrayGet(array, index); }
    void operator++() { ++index; }
    bool operator!=(const Iterator& other) const { return index != other.index; }
  };
  explicit ArrayElements(KelObj array) : array_(array) {}
  Iterator begin() const { return {array_, 0}; }
  Iterator end() const { return {array_, lengthOf(array_)}; }

 private:
  KelObj array_;
};
inline ArrayElements elementsOf(KelObj array) { return ArrayElements(array); }

}  // namespace tovk
