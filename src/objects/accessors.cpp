#include "objects/accessors.h"

#include <algorithm>
#include <cstring>

#include "objects/type_tests.h"
#include "support/numbers.h"

namespace tovk {
namespace {

/* As<T> converts between KelObj and the C++ type T. The typed accessors below use these conversions. */
template <class T>
struct As;

template <>
struct As<bool> {
  static bool read(KelObj obj) { return KelBooleanValue(obj) != 0; }
  static KelObj make(KelDoc doc, bool value) { return KelNewBoolean(doc, false, value); }
};

template <>
struct As<int32_t> {
  static constexpr int32_t missing = 0;
  static int32_t read(KelObj obj) { return KelIntegerValue(obj); }
  static KelObj make(KelDoc doc, int32_t value) { return KelNewInteger(doc, false, value); }
};

template <>
struct As<float> {
  static constexpr float missing = 0;
  static float read(KelObj obj) { return KelFloatValue(obj); }
  static KelObj make(KelDoc doc, float value) { return KelNewFloat(doc, false, value); }
};

template <>
struct As<BXAtom> {
  static constexpr BXAtom missing = BXAtomNull;
  static BXAtom read(KelObj obj) { return KelNameValue(obj); }
  static KelObj make(KelDoc doc, BXAtom value) { return KelNewName(doc, false, value); }
};

/* BXFixed is an int32_t, so this wrapper is needed to tell As<Fixed> from As<int32_t>. */
struct Fixed {
  BXFixed value;
  operator BXFixed() const { return value; }
};

template <>
struct As<Fixed> {
  static constexpr Fixed missing = {0};
  static Fixed read(KelObj obj) { return {KelFixedValue(obj)}; }
};

template <class T>
T readOr(KelObj obj, T missing, bool* found) {
  bool there = !isNull(obj);
  if (found) *found = there;
  return there ? As<T>::read(obj) : missing;
}

KelObj dictValue(KelObj dict, BXAtom key) { return isNull(dict) ? kelNullObj : KelDictGet(dict, key); }
KelObj element(KelObj array, int32_t index) { return isNull(array) ? kelNullObj : KelArrayGet(array, index); }

KelObj flagged(KelObj value, bool* found) {
  const bool there = !isNull(value);
  if (found) *found = there;
  return there ? value : kelNullObj;
}

template <class T, class Stored>
int32_t readList(KelObj array, Stored* values, int32_t count) {
  if (isNull(array)) return -1;
  int32_t length = KelArrayLength(array);
  if (!values) return length;
  count = std::min(count, length);
  for (int32_t index = 0; index < count; ++index)
    values[index] = readOr<T>(KelArrayGet(array, index), As<T>::missing, nullptr);
  return count;
}

template <class T>
bool putList(KelDoc doc, KelObj array, const T* values, int32_t count) {
  if (!values || count < 1 || isNull(array)) return false;
  for (int32_t index = 0; index < count; ++index) KelArrayPut(array, index, As<T>::make(doc, values[index]));
  return true;
}

template <class T>
bool putArray(KelDoc doc, KelObj dict, BXAtom key, const T* values, int32_t count) {
  if (!values || count < 1 || isNull(dict)) return false;
  KelObj array = KelNewArray(doc, false, count);
  putList(doc, array, values, count);
  KelDictPut(dict, key, array);
  return true;
}

}  // namespace

/* ---- Reading ---- */

KelObj KelDictGetWithFlag(KelObj dict, BXAtom key, bool* found) {
  return flagged(dictValue(dict, key), found);
}
KelObj KelArrayGetWithFlag(KelObj array, int32_t index, bool* found) {
  return flagged(element(array, index), found);
}

bool KelDictGetBool(KelObj dict, BXAtom key, bool* found) {
  return readOr<bool>(dictValue(dict, key), false, found);
}
int32_t KelDictGetInt(KelObj dict, BXAtom key, bool* found) {
  return KelDictGetIntOrDefault(dict, key, 0, found);
}
float KelDictGetFloat(KelObj dict, BXAtom key, bool* found) {
  return KelDictGetFloatOrDefault(dict, key, 0, found);
}
BXAtom KelDictGetName(KelObj dict, BXAtom key, bool* found) {
  return KelDictGetNameOrDefault(dict, key, BXAtomNull, found);
}
int32_t KelDictGetIntOrDefault(KelObj dict, BXAtom key, int32_t missing, bool* found) {
  return readOr<int32_t>(dictValue(dict, key), missing, found);
}
float KelDictGetFloatOrDefault(KelObj dict, BXAtom key, float missing, bool* found) {
  return readOr<float>(dictValue(dict, key), missing, found);
}
BXAtom KelDictGetNameOrDefault(KelObj dict, BXAtom key, BXAtom missing, bool* found) {
  return readOr<BXAtom>(dictValue(dict, key), missing, found);
}

int32_t KelArrayGetInt(KelObj array, int32_t index, bool* found) {
  return readOr<int32_t>(element(array, index), 0, found);
}
float KelArrayGetFloat(KelObj array, int32_t index, bool* found) {
  return readOr<float>(element(array, index), 0, found);
}
BXFixed KelArrayGetFixed(KelObj array, int32_t index, bool* found) {
  return readOr<Fixed>(element(array, index), {0}, found);
}
BXAtom KelArrayGetName(KelObj array, int32_t index, bool* found) {
  return readOr<BXAtom>(element(array, index), BXAtomNull, found);
}

int32_t KelArrayGetInts(KelObj array, int32_t* values, int32_t count) {
  return readList<int32_t>(array, values, count);
}
int32_t KelArrayGetFloats(KelObj array, float* values, int32_t count) {
  return readList<float>(array, values, count);
}
int32_t KelArrayGetFixeds(KelObj array, BXFixed* values, int32_t count) {
  return readList<Fixed>(array, values, count);
}
int32_t KelArrayGetNames(KelObj array, BXAtom* values, int32_t count) {
  return readList<BXAtom>(array, values, count);
}

int32_t KelDictGetFloats(KelObj dict, BXAtom key, float* values, int32_t count, bool* found) {
  return KelArrayGetFloats(KelDictGetWithFlag(dict, key, found), values, count);
}

int32_t KelDictGetFixeds(KelObj dict, BXAtom key, BXFixed* values, int32_t count, bool* found) {
  return KelArrayGetFixeds(KelDictGetWithFlag(dict, key, found), values, count);
}

int32_t KelDictGetFloatArray(KelObj dict, BXAtom key, float* values, int32_t count, const float* defaults,
                             bool* found) {
  int32_t read = KelDictGetFloats(dict, key, values, count, found);
  if (read >= 0) return read;
  std::copy_n(defaults, std::max(count, 0), values);
  return count;
}

void KelArrayGetFloatsExact(int32_t count, float* values, KelObj array) {
  require(KelArrayLength(array) == count, err::arrayBounds2);
  for (int32_t index = 0; index < count; ++index) values[index] = KelFloatValue(KelArrayGet(array, index));
}

int32_t KelDictGetStringBytes(KelObj dict, BXAtom key, char* buffer, int32_t size) {
  KelObj string = dictValue(dict, key);
  if (isNull(string)) return -1;
  int32_t length;
  const char* bytes = KelStringValue(string, &length);
  if (buffer) std::copy_n(bytes, std::clamp(size, 0, length), buffer);
  return length;
}

char* KelDictGetStringCopy(KelObj dict, BXAtom key, int32_t* length) {
  *length = 0;
  KelObj string = dictValue(dict, key);
  if (isNull(string)) return nullptr;
  const char* bytes = KelStringValue(string, length);
  if (!*length) return nullptr;
  auto* copy = static_cast<char*>(BXcallocOrRaise(static_cast<size_t>(*length) + 1, 1));
  return static_cast<char*>(std::memcpy(copy, bytes, static_cast<size_t>(*length)));
}

const char* KelDictGetStringByName(KelObj dict, const char* key, int32_t* length) {
  *length = 0;
  if (!isDict(dict)) return nullptr;
  KelObj string = KelDictGetKeyString(dict, key);
  return isString(string) ? KelStringValue(string, length) : nullptr;
}

char* KelStringDupCString(KelObj string) {
  int32_t length;
  const char* bytes = KelStringValue(string, &length);
  auto* copy = static_cast<char*>(BXcallocOrRaise(static_cast<size_t>(length) + 1, 1));
  std::memcpy(copy, bytes, strnlen(bytes, static_cast<size_t>(length)));
  return copy;
}

BXFixed KelNumberToFixedClamped(KelObj number) {
  double value = KelFloatValue(number);
  if (value <= -32768) return INT32_MIN;
  return value < 32768 ? BXFloatToFixedChecked(value) : INT32_MAX;
}

int16_t KelIntegerValueInt16(KelObj integer) { return checkedCast<int16_t>(KelIntegerValue(integer)); }

int32_t KelIntegerValuePositive(KelObj integer) {
  int32_t value = KelIntegerValue(integer);
  require(value > 0, err::numberTooSmall);
  return value;
}

bool KelDictGetRect(KelObj dict, BXAtom key, BXFixedRect* rect) {
  *rect = {};
  KelObj array = KelDictGet(dict, key);
  if (isNull(array)) return false;
  require(KelArrayLength(array) == 4, err::objectRefuses);
  BXFixed* const sides[] = {&rect->left, &rect->bottom, &rect->right, &rect->top};
  for (int32_t side = 0; side < 4; ++side) *sides[side] = KelNumberToFixedClamped(KelArrayGet(array, side));
  return true;
}

bool KelDictGetFixedMatrix(KelObj dict, BXAtom key, BXFixedMatrix* matrix) {
  KelObj array = KelDictGet(dict, key);
  if (isNull(array)) return false;
  BXFixed values[6];
  for (int32_t index = 0; index < 6; ++index) values[index] = KelFixedValue(KelArrayGet(array, index));
  *matrix = {values[0], values[1], values[2], values[3], values[4], values[5]};
  return true;
}

/* ---- Writing ---- */

KelObj KelObjForDoc(KelDoc target, KelObj obj, bool* failed) {
  *failed = false;
  if (!KelObjHasEntry(obj) || KelObjGetDoc(obj) == target) return obj;
  KelObj copy = obj;
  *failed = attempt([&] { copy = KelObjCopy(obj, target, true); }) != 0;
  return copy;
}

bool KelDictPutCopy(KelObj dict, BXAtom key, KelObj value) {
  if (isNull(dict) || isNull(value)) return false;
  bool failed;
  value = KelObjForDoc(KelObjGetDoc(dict), value, &failed);
  if (!failed) KelDictPut(dict, key, value);
  return !failed;
}

bool KelArrayPutCopy(KelObj array, int32_t index, KelObj value) {
  if (isNull(array) || isNull(value)) return false;
  bool failed;
  value = KelObjForDoc(KelObjGetDoc(array), value, &failed);
  if (!failed) KelArrayPut(array, index, value);
  return !failed;
}

bool KelDictPutBool(KelDoc doc, KelObj dict, BXAtom key, bool value) {
  return KelDictPutCopy(dict, key, As<bool>::make(doc, value));
}
bool KelDictPutInt(KelDoc doc, KelObj dict, BXAtom key, int32_t value) {
  return KelDictPutCopy(dict, key, As<int32_t>::make(doc, value));
}
bool KelDictPutFloat(KelDoc doc, KelObj dict, BXAtom key, float value) {
  return KelDictPutCopy(dict, key, As<float>::make(doc, value));
}
void KelDictPutIntIfNonZero(KelObj dict, BXAtom key, int32_t value) {
  if (value) KelDictPut(dict, key, KelNewInteger(nullptr, false, value));
}
bool KelArrayPutBool(KelDoc doc, KelObj array, int32_t index, bool value) {
  return KelArrayPutCopy(array, index, As<bool>::make(doc, value));
}
bool KelArrayPutInt(KelDoc doc, KelObj array, int32_t index, int32_t value) {
  return KelArrayPutCopy(array, index, As<int32_t>::make(doc, value));
}
bool KelArrayPutFloat(KelDoc doc, KelObj array, int32_t index, float value) {
  return KelArrayPutCopy(array, index, As<float>::make(doc, value));
}
bool KelArrayPutName(KelDoc doc, KelObj array, int32_t index, BXAtom value) {
  return KelArrayPutCopy(array, index, As<BXAtom>::make(doc, value));
}

bool KelArrayPutBools(KelDoc doc, KelObj array, const bool* values, int32_t count) {
  return putList(doc, array, values, count);
}
bool KelArrayPutInts(KelDoc doc, KelObj array, const int32_t* values, int32_t count) {
  return putList(doc, array, values, count);
}
bool KelArrayPutFloats(KelDoc doc, KelObj array, const float* values, int32_t count) {
  return putList(doc, array, values, count);
}
bool KelArrayPutNames(KelDoc doc, KelObj array, const BXAtom* values, int32_t count) {
  return putList(doc, array, values, count);
}
bool KelDictPutBoolArray(KelDoc doc, KelObj dict, BXAtom key, const bool* values, int32_t count) {
  return putArray(doc, dict, key, values, count);
}
bool KelDictPutIntArray(KelDoc doc, KelObj dict, BXAtom key, const int32_t* values, int32_t count) {
  return putArray(doc, dict, key, values, count);
}
bool KelDictPutFloatArray(KelDoc doc, KelObj dict, BXAtom key, const float* values, int32_t count) {
  return putArray(doc, dict, key, values, count);
}

void KelDictPutRect(KelDoc doc, KelObj dict, BXAtom key, const BXFixedRect* rect) {
  KelObj array = KelNewArray(doc, false, 4);
  const BXFixed sides[] = {rect->left, rect->bottom, rect->right, rect->top};
  for (int32_t side = 0; side < 4; ++side) KelArrayPut(array, side, KelNewFixed(doc, false, sides[side]));
  KelDictPut(dict, key, array);
}

void KelDictPutStringByName(KelObj dict, const char* key, const char* bytes, int32_t length) {
  KelDictPutKeyString(dict, key, KelNewString(KelObjGetDoc(dict), false, bytes, length));
}

KelObj KelNewNameOrNameArray(KelDoc doc, int32_t count, const BXAtom* names) {
  if (count == 1) return KelNewName(doc, false, names[0]);
  KelObj array = KelNewArray(doc, false, count);
  putList(doc, array, names, count);
  return array;
}

}  // namespace tovk
