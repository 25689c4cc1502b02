/*
 * Builds color space resources from PDF objects. ColorSpaceResCreate picks the reader: a name goes
 * to readName, a bare stream is read as an ICCBased space, and an array is dispatched on the name
 * in its first element. Readers of nested spaces construct a Resource<ColorSpace> from the inner
 * object and then check its family, so that unsuitable nesting is refused. Two kinds of check run
 * through the code: `require` raises and gives up the space, while `expect` reports damage and
 * lets reading go on.
 */
#include "graphics/color/color_space_readers.h"

#include "graphics/color/color_settings.h"
#include "graphics/color/process_spaces.h"
#include "graphics/conversion/kel_streams.h"
#include "graphics/resources/damage.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

Resource<ColorSpace> makeWorking(WorkingSpace selector) {
  const CQELColorSpace space = PDAcquireColorSettings()->GetWorkingSpace(selector);
  // The settings may yield an empty space for this selector, so it is checked before a resource is
  // made of it.
  require(static_cast<bool>(space), err::badColorSpace);
  return makeResource<WorkingCS>(space);
}

Resource<ColorSpace> readName(BXAtom name) {
  switch (name) {
    case atoms::DeviceGray: return makeResource<DeviceGrayCS>();
    case atoms::DeviceRGB: return makeResource<DeviceRGBCS>();
    case atoms::DeviceCMYK: return makeResource<DeviceCMYKCS>();
    case atoms::__WorkingGray: return makeWorking(workingGray);
    case atoms::__WorkingRGB: return makeWorking(workingRGB);
    case atoms::__WorkingCMYK: return makeWorking(workingCMYK);
    case atoms::Pattern: return makeResource<PatternCS>(nullptr);
  }
  /* Invalid names that are read as a device space: inline-image abbreviations, and CIE-based families
   * given without their dictionary. */
  constexpr std::pair<BXAtom, int> nearestDevice[] = {{atoms::G, 1},      {atoms::RGB, 3},
                                                      {atoms::CMYK, 4},   {atoms::CalGray, 1},
                                                      {atoms::CalRGB, 3}, {atoms::CalCMYK, 4}};
  // The search compares the first member of each pair; the second is the number of components. RGB
  // thus gives 3 and becomes the three-component device space, while a name that is not in the
  // table raises.
  const auto* nearest = std::ranges::find(nearestDevice, name, &std::pair<BXAtom, int>::first);
  require(nearest != std::end(nearestDevice), err::wrongOperandType);
  reportDamage(err::wrongOperandType);
  return deviceColorSpace(nearest->second);
}

/* Reads the lookup table of an Indexed space: `hival` + 1 entries of `entrySize` bytes, but at most 256. A
 * table that is too short is padded with zeros. */
std::vector<uint8_t> KelCSIndexedGetLookup(KelObj lookup, int32_t hival, size_t entrySize) {
  constexpr int32_t mostEntries = 256;
  require(isString(lookup) || isStream(lookup), err::wrongOperandType);
  // A negative value becomes 0, which means one entry. The cast to size_t below would turn -5 into
  // a huge size.
  if (!expect(hival >= 0, err::wrongOperandType)) hival = 0;
  // Limiting before adding 1 rules out overflow, but leaves room for one entry too many. With 3
  // components, `hival` 255 gives 768 bytes and 256 gives 771. A stream of 768 bytes with `hival`
  // 256 is then one entry short, and so is recognized below as giving a count.
  size_t size = (static_cast<size_t>(std::min(hival, mostEntries)) + 1) * entrySize;
  std::vector<uint8_t> table;
  if (isStream(lookup)) {
    const Vector<uint8_t> data = ReadDecodedData(lookup, size);
    table.assign(data.begin(), data.end());
    /* Some writers give the number of entries in place of the highest index. */
    if (hival > 0 && table.size() == size - entrySize) size = table.size();
  } else {
    const std::string_view bytes = stringBytes(lookup).substr(0, size);
    table.assign(bytes.begin(), bytes.end());
  }
  // The checks are chained, so a damaged table is reported at most once. A stream with `hival` 256
  // passes if it holds 256 entries; if it holds 257, the last check reports it.
  const bool hivalFits = hival < mostEntries || (hival == mostEntries && isStream(lookup));
  if (expect(hivalFits, err::wrongOperandType) && expect(table.size() == size, err::expectedEndOfColorSpace))
    expect(size <= mostEntries * entrySize, err::wrongOperandType);
  // The size is a whole number of entries here, which readIndexed relies on when it divides by the
  // entry size.
  table.resize(std::min(size, mostEntries * entrySize));
  return table;
}

Resource<ColorSpace> KelCSIndexedGetBase(KelObj array) {
  const Resource<ColorSpace> base(KelArrayGet(array, 1));
  require(base->Family() != atoms::Indexed && base->Family() != atoms::Pattern, err::badColorSpace);
  return base;
}

Resource<ColorSpace> readIndexed(KelObj array) {
  require(KelArrayLength(array) >= 4, err::wrongOperandType);
  expect(KelArrayLength(array) == 4, err::wrongOperandType);
  const int32_t hival = KelIntegerValue(KelArrayGet(array, 2));
  // The base is read before the table because its component count is the size of an entry.
  const Resource<ColorSpace> base = KelCSIndexedGetBase(array);
  const int entrySize = base->components();
  std::vector<uint8_t> table = KelCSIndexedGetLookup(KelArrayGet(array, 3), hival, entrySize);
  // Counted from the table, since `hival` may have been negative, too large or a count. This must
  // come before the table is moved from.
  const int entries = static_cast<int>(table.size()) / entrySize;
  const CQELColorSpace space = QELNewIndexedColorSpace(base->space, std::move(table), entries, entrySize);
  // A duotone needs a colorant other than None, because makeReducedIndexed drops the None ones and
  // subtracts 1 from the number left.
  if (base->Family() == atoms::DeviceN && DeviceNHasRealColorant(*base))
    return makeResource<DuotoneCS>(space, base);
  return makeResource<IndexedCS>(space, base);
}

Resource<ColorSpace> readPattern(KelObj array) {
  const int32_t length = KelArrayLength(array);
  require(length <= 2, err::wrongOperandType);
  // An array that holds just the name means the same as the name alone. A second element is the
  // space for the colors of uncolored patterns.
  if (length == 1) return namedColorSpace(atoms::Pattern);
  const Resource<ColorSpace> underlying(KelArrayGet(array, 1));
  require(underlying->Family() != atoms::Pattern, err::badColorSpace);
  return makeResource<PatternCS>(underlying);
}

}  // namespace

Resource<ColorSpace> ColorSpaceResCreate(KelObj object) {
  if (isName(object)) return readName(KelNameValue(object));
  if (isStream(object)) return readICCBased(object);
  require(isArray(object), err::wrongOperandType);
  switch (const BXAtom family = KelNameValue(KelArrayGet(object, 0))) {
    case atoms::DeviceGray:
    case atoms::DeviceRGB:
    case atoms::DeviceCMYK:
      expect(KelArrayLength(object) == 1, err::badColorSpace);
      return namedColorSpace(family);
    case atoms::CalGray: return readCalGray(object);
    case atoms::CalRGB: return readCalRGB(object);
    case atoms::CalCMYK: /* obsolete; the standard says to treat it as DeviceCMYK */
      reportDamage(err::badColorSpace);
      return namedColorSpace(atoms::DeviceCMYK);
    case atoms::Lab: return readLab(object);
    case atoms::ICCBased: return readICCBased(object);
    // The inline-image abbreviation is accepted in arrays without a report, unlike the
    // abbreviations in readName.
    case atoms::I:
    case atoms::Indexed: return readIndexed(object);
    case atoms::Separation: return readSeparation(object);
    case atoms::DeviceN: return readDeviceN(object);
    case atoms::Pattern: return readPattern(object);
    default: BXRaise(err::badColorSpace);
  }
}

}  // namespace tovk
