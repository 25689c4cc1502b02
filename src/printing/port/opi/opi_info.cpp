/*
 * Turns an OPI dictionary into the plain structs that the comment writers and the client's
 * callback read. The constructor picks the version and runs its parser, which marks the optional
 * entries it finds in `present` and raises on bad values. Strings, tags, inks and gray levels are
 * kept in containers of the object, and the structs point into them. A pointer into a growing
 * vector is therefore taken only after its last element has been added, and the structs are usable
 * only as long as the object lives.
 */
#include "printing/port/opi/opi_info.h"

#include <algorithm>

#include "graphics/error_codes.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/warnings.h"
#include "tovk/pd/files.h"

namespace tovk {
namespace {

KelObj entry(KelObj dict, const char* key) { return KelDictGet(dict, atomFromText(key)); }

void requireRange(bool condition) { require(condition, err::numberOutOfRange); }
void requireLength(bool condition) { require(condition, err::arrayLengthOutOfRange); }

// Reads an array of reals into a field. The count is deduced from the field, so its declared size
// decides which array length is accepted.
template <size_t count>
void readNumbers(KelObj array, float (&values)[count]) {
  requireLength(KelArrayLength(array) == count);
  for (size_t i = 0; i < count; ++i) values[i] = KelFloatValue(KelArrayGet(array, static_cast<int32_t>(i)));
}

/* Reads an array of exactly `count` non-negative integers, or raises. */
template <size_t count>
void readCounts(KelObj array, int32_t (&values)[count]) {
  requireLength(KelArrayLength(array) == count);
  for (size_t i = 0; i < count; ++i) {
    values[i] = KelIntegerValue(KelArrayGet(array, static_cast<int32_t>(i)));
    requireRange(values[i] >= 0);
  }
}

/* Returns the index of `name` in `choices`. Raises if it is not among them. */
int32_t readChoice(KelObj name, std::initializer_list<std::string_view> choices) {
  // Callers store the index as a kind or type, so the order of `choices` matters: of
  // "registration" and "full_color", the second gives 1.
  const auto found = std::find(choices.begin(), choices.end(), atomText(KelNameValue(name)));
  requireRange(found != choices.end());
  return static_cast<int32_t>(found - choices.begin());
}

/* Looks up the optional entries of a dictionary. `has` stores the entry in `value` and, if the entry
 * exists, sets `bit` in the caller's `present` flags. */
class OptionalEntries {
 public:
  OptionalEntries(KelObj dict, uint32_t& present) : dict_(dict), present_(present) {}
  bool has(const char* key, uint32_t bit) {
    value = entry(dict_, key);
    if (!isNull(value)) present_ |= bit;
    return !isNull(value);
  }
  // Holds the entry of the latest `has` call only. The parsers read it through a reference, so
  // each value must be used before the next call.
  KelObj value = {};

 private:
  const KelObj dict_;
  uint32_t& present_;
};

// Reports an image with a zero width or height. This is no error, and parsing has already
// succeeded by then. A direct dictionary has no object number, so 0 is passed for it.
void warnOfEmptyImage(KelObj opi) {
  constexpr uint32_t opiWarning = 8;
  constexpr uint32_t information[] = {1, 0, 0};
  if (BXWarningHandlersPresent())
    BXWarningDispatch(opiWarning, 1, reinterpret_cast<uintptr_t>(KelObjGetDoc(opi)),
                      opi.indirect ? static_cast<uintptr_t>(KelObjGetID(opi)) : 0, opi.generation,
                      information);
}

}  // namespace

OPIInfo::OPIInfo(KelObj opi) {
  bool isEmpty = false;
  // If the dictionary has both versions, 1.3 is used and 2.0 is not looked at.
  if (const KelObj older = entry(opi, "1.3"); !isNull(older)) {
    info_.version = kPDOPIVersion13;
    info_.fields.v13 = &v13_;
    PDOPI13Parse(older);
    isEmpty = v13_.size[0] == 0 || v13_.size[1] == 0;
  } else {
    const KelObj newer = entry(opi, "2.0");
    // With neither version there is nothing to describe, so this raises.
    require(!isNull(newer), err::expectedOperandType);
    info_.version = kPDOPIVersion20;
    info_.fields.v20 = &v20_;
    PDOPI20Parse(newer);
    // Size is optional in 2.0 and stays 0 by 0 when absent, so the flag has to be tested first.
    // Otherwise each dictionary without a Size would cause the warning. In 1.3 it is always read.
    isEmpty = v20_.present & kPDOPI20Size && (v20_.size[0] == 0 || v20_.size[1] == 0);
  }
  if (isEmpty) warnOfEmptyImage(opi);
}

// Returns a pointer that stays valid for the object's lifetime. Adding to the end of a deque does
// not move its elements. In a vector, growth would move the strings, and short ones may store
// their characters within themselves.
const char* OPIInfo::keep(std::string_view text) { return texts_.emplace_back(text).c_str(); }

const char* OPIInfo::keepString(KelObj string) {
  int32_t length = 0;
  const char* bytes = KelStringValue(string, &length);
  return keep({bytes, static_cast<size_t>(length)});
}

// Reads the file specification and keeps its path as the name for the comments. The path buffer is
// zeroed, so it is an empty string if no path is stored in it.
PDFileSpec OPIInfo::readFile(KelObj dict) {
  const PDFileSpec file = PDFileSpecFromKelObj(KelDictGet(dict, atoms::F));
  char path[256] = {};
  PDFileSpecGetDIPath(file, path, sizeof path);
  info_.fileName = keep(path);
  return file;
}

void OPIInfo::addTag(int32_t number, Vector<const char*> texts) {
  // The tag points to the storage of the inner vector, not to the vector itself. That storage
  // stays in place when `tagTexts_` grows and moves its elements.
  const Vector<const char*>& kept = tagTexts_.emplace_back(std::move(texts));
  tags_.push_back({number, static_cast<int32_t>(kept.size()), kept.data()});
}

// Reads pairs of a tag number and its value, so an array of length 4 gives two tags, at i = 0 and
// 2. An empty array or an odd length raises.
void OPIInfo::PDOPITagsParse(KelObj array, bool allowStringArrays) {
  const int32_t length = KelArrayLength(array);
  requireLength(length > 0 && length % 2 == 0);
  for (int32_t i = 0; i < length; i += 2) {
    const KelObj value = KelArrayGet(array, i + 1);
    Vector<const char*> texts;
    // Without `allowStringArrays`, the value is read as one string whatever its type. With it, an
    // array of two strings becomes one tag with two texts.
    if (!allowStringArrays || isString(value)) texts.push_back(keepString(value));
    for (const KelObj part : elementsOf(value)) texts.push_back(keepString(part));
    addTag(KelIntegerValue(KelArrayGet(array, i)), std::move(texts));
  }
}

void OPIInfo::readGrayMap(KelObj array) {
  const int32_t length = KelArrayLength(array);
  requireRange(length == 2 || length == 16 || length == 256);
  // Levels outside 0 to 65535 raise instead of being cut to 16 bits.
  for (const KelObj level : elementsOf(array))
    grayMap_.push_back(checkedCast<uint16_t>(KelIntegerValue(level), err::numberOutOfRange));
  v13_.grayMap = grayMap_.data();
  v13_.grayMapLength = static_cast<uint16_t>(length);
}

// Size and Position are read without `has`, because 1.3 treats them as required here. The order of
// the steps matters only where a pointer is taken, as for the tags.
void OPIInfo::PDOPI13Parse(KelObj dict) {
  OptionalEntries optional(dict, v13_.present);
  const KelObj& value = optional.value;
  if (optional.has("Tags", kPDOPI13Tags)) PDOPITagsParse(value, false);
  v13_.tags = tags_.data();
  v13_.numTags = static_cast<int32_t>(tags_.size());
  if (optional.has("Color", kPDOPI13Color)) {
    // Four ink values and then a name, as in [0 0 0 1 (Black)].
    requireLength(KelArrayLength(value) == 5);
    for (int32_t ink = 0; ink < 4; ++ink) v13_.color[ink] = KelFloatValue(KelArrayGet(value, ink));
    v13_.colorName = keepString(KelArrayGet(value, 4));
  }
  if (optional.has("ColorType", kPDOPI13ColorType))
    v13_.colorType = readChoice(value, {"Spot", "Process", "Separation", "Intrinsic"});
  if (optional.has("CropFixed", kPDOPI13CropFixed)) readNumbers(value, v13_.cropFixed);
  if (optional.has("CropRect", kPDOPI13CropRect)) readCounts(value, v13_.cropRect);
  readCounts(entry(dict, "Size"), v13_.size);
  v13_.file = readFile(dict);
  if (optional.has("GrayMap", kPDOPI13GrayMap)) readGrayMap(value);
  if (optional.has("ID", kPDOPI13ID)) v13_.imageID = keepString(value);
  if (optional.has("Overprint", kPDOPI13Overprint)) v13_.overprint = KelBooleanValue(value);
  readNumbers(entry(dict, "Position"), v13_.position);
  v13_.present |= kPDOPI13File | kPDOPI13Position;
  if (optional.has("Resolution", kPDOPI13Resolution)) readNumbers(value, v13_.resolution);
  if (optional.has("Tint", kPDOPI13Tint)) v13_.tint = KelFloatValue(value);
  if (optional.has("Transparency", kPDOPI13Transparency)) v13_.transparency = KelBooleanValue(value);
  if (optional.has("ImageType", kPDOPI13ImageType)) {
    readCounts(value, v13_.imageType);
    // Stricter than readCounts, which lets 0 pass: [1 0] raises here.
    requireRange(v13_.imageType[0] > 0 && v13_.imageType[1] > 0);
  }
  if (optional.has("Comments", kPDOPI13Comments)) v13_.comments = keepString(value);
}

// Accepts either a name or an array that starts with the name monochrome, followed by pairs of ink
// name and tint. A length of 5 thus gives two inks, read at i = 1 and 3.
void OPIInfo::PDOPIInksParse(KelObj inks) {
  if (isName(inks)) {
    // These indexes must match the order of the `kinds` table with which the comment is written.
    v20_.inkKind = readChoice(inks, {"registration", "full_color"});
    return;
  }
  const int32_t length = KelArrayLength(inks);
  requireLength(length >= 3 && length % 2 == 1);
  // The result is not needed. The call raises if the array starts with another name.
  readChoice(KelArrayGet(inks, 0), {"monochrome"});
  for (int32_t i = 1; i < length; i += 2) {
    inks_.push_back({keepString(KelArrayGet(inks, i)), KelFloatValue(KelArrayGet(inks, i + 1))});
    // A NaN fails both comparisons, so it raises as well.
    requireRange(inks_.back().tint >= 0 && inks_.back().tint <= 1);
  }
  v20_.inkKind = kPDOPIMonochrome;
  v20_.inks = inks_.data();
  v20_.numInks = static_cast<int32_t>(inks_.size());
}

void OPIInfo::PDOPI20Parse(KelObj dict) {
  OptionalEntries optional(dict, v20_.present);
  const KelObj& value = optional.value;
  // Points at the field itself, so it shows the values that readNumbers stores there below.
  const float* crop = v20_.cropRect;
  // CropRect has to be read before Size, because the check under Size compares the two. A crop of
  // [0 0 120 50] with a Size of [100 50] raises, since 120 exceeds 100.
  if (optional.has("CropRect", kPDOPI20CropRect)) {
    readNumbers(value, v20_.cropRect);
    requireRange(crop[0] >= 0 && crop[0] < crop[2] && crop[1] >= 0 && crop[1] < crop[3]);
  }
  if (optional.has("Size", kPDOPI20Size)) {
    readNumbers(value, v20_.size);
    /* Reject a CropRect (`crop`) that extends beyond Size. Without a CropRect, `crop` is all 0, so the
     * test only rejects a negative Size. */
    requireRange(crop[2] <= v20_.size[0] && crop[3] <= v20_.size[1]);
  }
  v20_.file = readFile(dict);
  v20_.present |= kPDOPI20File;
  if (optional.has("Inks", kPDOPI20Inks)) PDOPIInksParse(value);
  if (optional.has("Overprint", kPDOPI20Overprint)) v20_.overprint = KelBooleanValue(value);
  if (optional.has("IncludedImageDimensions", kPDOPI20IncludedSize)) readCounts(value, v20_.includedSize);
  if (optional.has("IncludedImageQuality", kPDOPI20IncludedQuality))
    v20_.includedQuality = KelFloatValue(value);
  if (optional.has("MainImage", kPDOPI20MainImage)) v20_.mainImage = keepString(value);
  if (optional.has("Tags", kPDOPI20Tags)) PDOPITagsParse(value, true);
  // Taken after the tags are parsed, as adding tags can move the vector's data.
  v20_.tags = tags_.data();
  v20_.numTags = static_cast<int32_t>(tags_.size());
}

}  // namespace tovk
