/* Reads the CIE-based color spaces: CalGray, CalRGB, Lab and ICCBased. */
#include <algorithm>

#include "document/preferences.h"
#include "graphics/color/color_space_readers.h"
#include "graphics/color/process_spaces.h"
#include "graphics/conversion/kel_streams.h"
#include "graphics/resources/damage.h"
#include "objects/accessors.h"
#include "objects/type_tests.h"
#include "support/limits.h"
#include "tovk/pd/preferences.h"

namespace tovk {
namespace {

/* Reads an optional array of numbers; `values` keeps its defaults when the entry is missing. Gamma may be
 * a single number, which then applies to every component. */
void readOptional(KelObj dict, BXAtom key, std::span<float> values) {
  const KelObj entry = entryOf(dict, key);
  if (const std::optional<double> number = asNumber(entry); number && key == atoms::Gamma) {
    expect(values.size() == 1, err::expectedArray);
    std::ranges::fill(values, static_cast<float>(*number));
  } else if (!isNull(entry)) {
    optionally([&] { readNumbersOver(values, entry); });
  }
}

/* Reads WhitePoint. A point whose luminance (Y) is not 1 is reported and scaled to 1. */
void KelCSGetWhitePoint(KelObj dict, std::span<float, 3> white) {
  expect(KelDictKnown(dict, atoms::WhitePoint), err::expectedArray);
  readOptional(dict, atoms::WhitePoint, white);
  const float luminance = white[1];
  if (!expect(luminance == 1, err::numberOutOfRange) && luminance > 0)
    for (float& value : white) value /= luminance;
}

void KelCSGetBlackPoint(KelObj dict, std::span<float, 3> black) {
  readOptional(dict, atoms::BlackPoint, black);
  for (float& value : black)
    if (!expect(value >= 0, err::numberOutOfRange)) value = 0;
}

/* Reads the white point and the black point, and returns the dictionary of the color space `array`. */
template <class Calibration>
KelObj readCommonEntries(KelObj array, Calibration& calibration) {
  expect(KelArrayLength(array) == 2, err::badColorSpace);
  const KelObj dict = KelArrayGet(array, 1);
  KelCSGetWhitePoint(dict, calibration.white);
  KelCSGetBlackPoint(dict, calibration.black);
  return dict;
}

float KelCSCalGrayGetGamma(KelObj dict) {
  float gamma = 1;
  expect(!isArray(entryOf(dict, atoms::Gamma)), err::expectedNumber);
  readOptional(dict, atoms::Gamma, {&gamma, 1});
  expect(gamma > 0, err::numberOutOfRange);
  return gamma;
}

/* Reads the limits of a and b into `range`, which holds the defaults. Some writers give a range far beyond
 * all real colors; that one is replaced by the range that 8-bit samples encode. */
void KelCSLabGetRange(KelObj dict, std::span<float, 4> range) {
  constexpr float unlimited[] = {-500, 500, -200, 200}, encodable[] = {-128, 127, -128, 127};
  const KelObj given = KelDictGet(dict, atoms::Range);
  if (!isNull(given) && expect(KelArrayLength(given) == 4, err::badColorSpace)) readNumbersOver(range, given);
  for (int low : {0, 2})
    if (!expect(range[low] <= range[low + 1], err::numberOutOfRange)) std::swap(range[low], range[low + 1]);
  if (std::ranges::equal(range, unlimited)) std::ranges::copy(encodable, range.begin());
}

/* Falls back to the device space when no profile could be built, as for a white point of [0 1 0]. */
template <class Calibrated>
Resource<ColorSpace> calibratedOrDevice(const CQELColorProfile& profile, int components) {
  if (!profile) return deviceColorSpace(components);
  return makeResource<Calibrated>(profile);
}

/* Stands in the cache for a profile that cannot be used. Thousands of color spaces and annotations may refer
 * to the same one, and decoding it for each would take long. */
struct UnusableProfile : CachedRes {
  static CacheKey keyOf(KelObj stream) { return CacheKeyInit(stream, atoms::DestOutputProfile); }
  static void remember(KelObj stream) { CachedResInsert(keyOf(stream), *makeResource<UnusableProfile>()); }
};

/* Returns the profile in an ICC profile stream; empty when it is known to be unusable. */
CQELColorProfile KelCSICCBasedGetProfile(KelObj stream) {
  if (CachedResLookup(UnusableProfile::keyOf(stream))) return {};
  Vector<uint8_t> data;
  unlessDamaged([&] { data = ReadDecodedData(stream, limits::iccProfile); });
  const CQELColorProfile profile = QELNewICCProfileFromData(data);
  if (!profile) UnusableProfile::remember(stream);
  return profile;
}

/* Returns the component ranges of a Lab profile. Empty for other profiles, whose components the color
 * engine always takes from 0 to 1. */
std::vector<qel::Interval> readICCRange(KelObj stream, int components, const CQELColorProfile& profile) {
  std::vector<qel::Interval> range;
  if (const KelObj array = KelDictGet(stream, atoms::Range); !isNull(array)) {
    range = ReadRangePairs(components, array, true);
    expect(!range.empty(), err::badColorSpace);
  }
  if (!profile || profile->space() != color::Space::lab) return {};
  return range.empty() ? std::vector<qel::Interval>{{0, 100}, {-128, 127}, {-128, 127}} : range;
}

/* Returns the N entry, or the profile's number of channels when N is missing or invalid. */
int KelCSICCBasedGetN(KelObj stream, const CQELColorProfile& profile) {
  int components = 0;
  const BXErrorCode error = unlessDamaged([&] {
    components = KelIntegerValue(KelDictGet(stream, atoms::N));
    require(components == 1 || components == 3 || components == 4, err::numberOutOfRange);
  });
  if (!error) return components;
  require(static_cast<bool>(profile), error);
  reportDamage(error);
  return color::channels(profile->space());
}

Resource<ColorSpace> readICCAlternate(KelObj stream, int components) {
  Resource<ColorSpace> alternate;
  if (const KelObj object = KelDictGet(stream, atoms::Alternate); !isNull(object)) {
    if (const BXErrorCode error = unlessDamaged([&] { alternate = Resource<ColorSpace>(object); }))
      reportDamage(error);
    else if (expect(alternate->components() == components, err::badColorSpace))
      return alternate;
  }
  return deviceColorSpace(components);
}

/* Returns an alternate that refers to no other color space. Otherwise a file could chain any number of
 * spaces through their Alternate entries, and releasing the chain would overflow the stack. */
Resource<ColorSpace> withoutNesting(const Resource<ColorSpace>& alternate) {
  if (alternate->Family() == atoms::ICCBased) return static_cast<const ICCBasedCS&>(*alternate).alternate;
  return alternate->space->isProcess() ? alternate : deviceColorSpace(alternate->components());
}

}  // namespace

Resource<ColorSpace> readCalGray(KelObj array) {
  color::CalGray calibration = {};
  const KelObj dict = readCommonEntries(array, calibration);
  calibration.gamma = KelCSCalGrayGetGamma(dict);
  return calibratedOrDevice<CalGrayCS>(QELNewGrayProfile(calibration), 1);
}

Resource<ColorSpace> readCalRGB(KelObj array) {
  color::CalRgb calibration = {{}, {}, {1, 0, 0, 0, 1, 0, 0, 0, 1}, {1, 1, 1}};
  const KelObj dict = readCommonEntries(array, calibration);
  readOptional(dict, atoms::Gamma, calibration.gamma);
  readOptional(dict, atoms::Matrix, calibration.matrix);
  return calibratedOrDevice<CalRGBCS>(QELNewRGBProfile(calibration), 3);
}

Resource<ColorSpace> readLab(KelObj array) {
  color::CalLab calibration = {{0.9642f, 1, 0.8249f}, {}, {-100, 100, -100, 100}};
  KelCSLabGetRange(readCommonEntries(array, calibration), calibration.range);
  const auto [aLow, aHigh, bLow, bHigh] = calibration.range;
  return makeResource<LabCS>(QELNewLabProfile(calibration), qel::Interval{aLow, aHigh},
                             qel::Interval{bLow, bHigh});
}

Resource<ColorSpace> readICCBased(KelObj object) {
  const bool isBare = isStream(object);
  require(isBare || KelArrayLength(object) >= 2, err::badColorSpace);
  expect(isBare || KelArrayLength(object) == 2, err::badColorSpace);
  const KelObj stream = isBare ? object : KelArrayGet(object, 1);
  /* Many ICCBased arrays may share one stream, so the space is also cached under the stream. */
  if (!isBare && stream.indirect)
    if (CachedRes* known = CachedResLookup(CacheKeyInit(stream, ColorSpace::kind)))
      return Resource<ColorSpace>(static_cast<ColorSpace*>(known));

  CQELColorProfile profile = KelCSICCBasedGetProfile(stream);
  const int components = KelCSICCBasedGetN(stream, profile);
  if (profile && color::channels(profile->space()) != components) {
    noteDamage(err::badColorSpace);
    profile = {};
    UnusableProfile::remember(stream);
  }
  if (PDPrefGetSuppressICCSpaces(components) && !(profile && profile->space() == color::Space::lab))
    return deviceColorSpace(components);

  std::vector<qel::Interval> range = readICCRange(stream, components, profile);
  const Resource<ColorSpace> alternate = readICCAlternate(stream, components);
  require(profile || !isBare, err::badColorSpace);
  if (!profile) return alternate;
  const Resource<ColorSpace> made = makeResource<ICCBasedCS>(
      QELNewCalColorSpace(profile, calibratedSpaceFlags, std::move(range)), withoutNesting(alternate));
  if (!isBare) CachedResInsert(CacheKeyInit(stream, ColorSpace::kind), *made);
  return made;
}

}  // namespace tovk
