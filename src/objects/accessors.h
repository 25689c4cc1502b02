/* Dictionaries and arrays read and written as plain values, under their older names. New code reads with
 * entryOf, asInteger and their like (type_tests.h), and writes with putInteger and its like (entries.h).
 *
 * A value is missing when the container is null, has no such entry, or the entry's object was destroyed.
 * Then the result is 0 (-1 for a name, a count or a length) and `*found`, where given, is false. A value
 * of the wrong type raises. */
#pragma once

#include <string_view>

#include "objects/value.h"
#include "support/memory.h"
#include "support/streams/stream.h"

namespace tovk {

/* ---- Reading ---- */

KelObj KelDictGetWithFlag(KelObj dict, BXAtom key, bool* found);
bool KelDictGetBool(KelObj dict, BXAtom key, bool* found = nullptr);
int32_t KelDictGetInt(KelObj dict, BXAtom key, bool* found = nullptr);
float KelDictGetFloat(KelObj dict, BXAtom key, bool* found = nullptr);
int32_t KelDictGetIntOrDefault(KelObj dict, BXAtom key, int32_t missing, bool* found = nullptr);
float KelDictGetFloatOrDefault(KelObj dict, BXAtom key, float missing, bool* found = nullptr);

/* These copy up to `count` elements into `values` and return how many they copied. If `values` is null,
 * they return the length of the array. */
int32_t KelArrayGetFloats(KelObj array, float* values, int32_t count);
int32_t KelDictGetFloats(KelObj dict, BXAtom key, float* values, int32_t count, bool* found = nullptr);
/* Raises unless the array has `count` elements. */
void KelArrayGetFloatsExact(int32_t count, float* values, KelObj array);

/* A number clamped to the range of a BXFixed. */
BXFixed KelNumberToFixedClamped(KelObj number);
int32_t KelIntegerValuePositive(KelObj integer);

/* Rectangles are arrays [left bottom right top]. */
bool KelDictGetRect(KelObj dict, BXAtom key, BXFixedRect* rect);
bool KelDictGetFixedMatrix(KelObj dict, BXAtom key, BXFixedMatrix* matrix);

/* ---- Writing ----
 * Every object made here is direct. The functions with a bool result return whether they stored the value. */

/* Returns `obj` if the document `target` can hold it as it is, else a copy in `target` with all that it
 * refers to. Sets `*failed` when the copy raises. */
KelObj KelObjForDoc(KelDoc target, KelObj obj, bool* failed);
bool KelDictPutCopy(KelObj dict, BXAtom key, KelObj value);
bool KelArrayPutCopy(KelObj array, int32_t index, KelObj value);

bool KelDictPutBool(KelDoc doc, KelObj dict, BXAtom key, bool value);
bool KelDictPutInt(KelDoc doc, KelObj dict, BXAtom key, int32_t value);
bool KelDictPutFloat(KelDoc doc, KelObj dict, BXAtom key, float value);
void KelDictPutIntIfNonZero(KelObj dict, BXAtom key, int32_t value);
bool KelArrayPutInt(KelDoc doc, KelObj array, int32_t index, int32_t value);
bool KelArrayPutName(KelDoc doc, KelObj array, int32_t index, BXAtom value);

bool KelArrayPutInts(KelDoc doc, KelObj array, const int32_t* values, int32_t count);
bool KelArrayPutNames(KelDoc doc, KelObj array, const BXAtom* values, int32_t count);
bool KelDictPutBoolArray(KelDoc doc, KelObj dict, BXAtom key, const bool* values, int32_t count);
bool KelDictPutIntArray(KelDoc doc, KelObj dict, BXAtom key, const int32_t* values, int32_t count);
bool KelDictPutFloatArray(KelDoc doc, KelObj dict, BXAtom key, const float* values, int32_t count);

void KelDictPutRect(KelDoc doc, KelObj dict, BXAtom key, const BXFixedRect* rect);
void KelDictPutStringByName(KelObj dict, const char* key, const char* bytes, int32_t length);
/* Returns a name if `count` is 1, else an array of names. */
KelObj KelNewNameOrNameArray(KelDoc doc, int32_t count, const BXAtom* names);

/* ---- The rest of the family, for every type of value. Nothing in the library calls these. ---- */

BXAtom KelDictGetName(KelObj dict, BXAtom key, bool* found = nullptr);
BXAtom KelDictGetNameOrDefault(KelObj dict, BXAtom key, BXAtom missing, bool* found = nullptr);
KelObj KelArrayGetWithFlag(KelObj array, int32_t index, bool* found);
int32_t KelArrayGetInt(KelObj array, int32_t index, bool* found = nullptr);
float KelArrayGetFloat(KelObj array, int32_t index, bool* found = nullptr);
BXFixed KelArrayGetFixed(KelObj array, int32_t index, bool* found = nullptr);
BXAtom KelArrayGetName(KelObj array, int32_t index, bool* found = nullptr);
int16_t KelIntegerValueInt16(KelObj integer);

/* Like KelArrayGetFloats and KelDictGetFloats. */
int32_t KelArrayGetInts(KelObj array, int32_t* values, int32_t count);
int32_t KelArrayGetFixeds(KelObj array, BXFixed* values, int32_t count);
int32_t KelArrayGetNames(KelObj array, BXAtom* values, int32_t count);
int32_t KelDictGetFixeds(KelObj dict, BXAtom key, BXFixed* values, int32_t count, bool* found = nullptr);
/* Copies `defaults` into `values` when the entry is missing. */
int32_t KelDictGetFloatArray(KelObj dict, BXAtom key, float* values, int32_t count, const float* defaults,
                             bool* found = nullptr);

/* Copies up to `size` bytes of a string into `buffer`, and returns the length of the whole string. */
int32_t KelDictGetStringBytes(KelObj dict, BXAtom key, char* buffer, int32_t size);
/* A zero-terminated copy, which the caller frees with BXfree; null when the string is empty or missing. */
char* KelDictGetStringCopy(KelObj dict, BXAtom key, int32_t* length);
const char* KelDictGetStringByName(KelObj dict, const char* key, int32_t* length);
/* Returns a copy of the string up to its first zero byte, which the caller frees with BXfree. */
char* KelStringDupCString(KelObj string);

bool KelArrayPutBool(KelDoc doc, KelObj array, int32_t index, bool value);
bool KelArrayPutFloat(KelDoc doc, KelObj array, int32_t index, float value);
bool KelArrayPutBools(KelDoc doc, KelObj array, const bool* values, int32_t count);
bool KelArrayPutFloats(KelDoc doc, KelObj array, const float* values, int32_t count);

}  // namespace tovk
