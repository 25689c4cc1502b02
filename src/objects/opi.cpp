/*
 * Extracts a KelOPI from an OPI dictionary. versionOf picks the dictionary of one version, and the
 * other entries are then read from that one. Without it, or without its F entry, there is no
 * result.
 */
#include "objects/opi.h"

#include "objects/accessors.h"
#include "objects/names.h"
#include "objects/strings.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

struct Version {
  KelObj dict;
  bool second;
};

// `dict` may itself be the version's dictionary, which its Type shows, or may hold one under "1.3"
// or "2.0". If it has both, 1.3 wins.
Version versionOf(KelObj dict) {
  KelObj type = KelDictGetKeyString(dict, "Type");
  if (isName(type) && KelNameGetString(type) == "OPI") {
    KelObj number = KelDictGetKeyString(dict, "Version");
    return isNull(number) ? Version{} : Version{dict, KelFloatValue(number) >= 2};
  }
  if (KelDictKnownKeyString(dict, "1.3")) return {KelDictGetKeyString(dict, "1.3"), false};
  return {KelDictGetKeyString(dict, "2.0"), true};
}

String stringAt(KelObj dict, const char* key) {
  KelObj string = KelDictGetKeyString(dict, key);
  return isNull(string) ? String() : String(KelStringValueAsView(string));
}

/* Reads the Tags array: each TIFF tag number is followed by a string, or by an array whose first string is
 * taken. */
void readTags(KelObj tags, KelOPI& opi) {
  if (KelObjGetType(tags) != KelTypeArray) return;
  // [270 (a) 271 [(b) (c)]] gives 270 with "a" and 271 with "b". An array that does not start with
  // a string is skipped, but any other value ends the loop, and the tags read so far stay.
  for (int32_t index = 0;; index += 2) {
    KelObj number = KelArrayGet(tags, index), value = KelArrayGet(tags, index + 1);
    if (isNull(number)) return;
    bool isArray = KelObjGetType(value) == KelTypeArray;
    if (isArray) value = KelArrayGet(value, 0);
    if (isString(value))
      opi.tags.emplace_back(KelIntegerValue(number), KelStringValueAsView(value));
    else if (!isArray)
      return;
  }
}

}  // namespace

std::optional<KelOPI> KelReadOPIDict(KelObj dict) {
  if (isNull(dict)) return {};
  Version version = versionOf(dict);
  if (isNull(version.dict)) return {};
  KelObj file = KelDictGetKeyString(version.dict, "F");
  if (isNull(file)) return {};

  // F is either the file name itself or a dictionary with the name under its own F.
  KelOPI opi;
  /* A damaged entry does not affect the others. */
  unlessDamaged([&] { opi.fileName = stringAt(isString(file) ? version.dict : file, "F"); });
  unlessDamaged([&] { KelArrayGetFloats(KelDictGetKeyString(version.dict, "CropRect"), opi.cropRect, 4); });
  // The two numbers go to bounds[2] and bounds[3]; the first two elements are not touched.
  unlessDamaged([&] { KelArrayGetFloats(KelDictGetKeyString(version.dict, "Size"), opi.bounds + 2, 2); });
  unlessDamaged([&] { opi.id = stringAt(version.dict, version.second ? "MainImage" : "ID"); });
  readTags(KelDictGetKeyString(version.dict, "Tags"), opi);
  return opi;
}

}  // namespace tovk
