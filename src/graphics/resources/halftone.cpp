/*
 * Builds QEL halftones from halftone objects. HalftoneTypeOf selects the reader, which fills a
 * record with its own entries, adds the name and transfer function from readCommonEntries, and
 * hands both to a QEL constructor. A type 5 halftone fetches the halftone of each colorant as a
 * cached resource, so those take the same path one level down. HalftoneResCreate raises when no
 * halftone comes out.
 */
#include "graphics/resources/halftone.h"

#include "frame/bindings/qel_records.h"
#include "graphics/color/function.h"
#include "graphics/conversion/kel_streams.h"
#include "objects/accessors.h"
#include "objects/dictionary.h"
#include "objects/type_tests.h"
#include "support/limits.h"

namespace tovk {
namespace {

enum HalftoneType {
  nameOnly = 0, /* no HalftoneType entry */
  spotScreen = 1,
  perColorant = 5,
  thresholdArray = 6,
  twoSquares = 10,
  twoRectangles = 16
};

int positiveEntry(KelObj dict, BXAtom key) { return KelIntegerValuePositive(KelDictGet(dict, key)); }

qel::HalftoneCommon readCommonEntries(KelObj object, int type) {
  qel::HalftoneCommon common;
  if (isName(object, atoms::Default)) common.halftoneName = "Default";
  if (const KelObj name = entryOf(object, atoms::HalftoneName, KelTypeString); !isNull(name))
    common.halftoneName = String(stringBytes(name)).c_str();
  // A HalftoneName entry has replaced the name Default by now. Only an object without a
  // HalftoneType must have a name, since it has nothing else to describe it.
  require(type != nameOnly || common.halftoneName.text(), err::invalidHalftone);

  const KelObj transfer = entryOf(object, atoms::TransferFunction);
  // A type 5 halftone takes no transfer function of its own; each component reads the one in its
  // own dictionary.
  if (type != nameOnly && type != perColorant && !isNull(transfer))
    common.transfer = readTransferFunction(transfer)->function;
  return common;
}

/* Makes the screen that stands for a halftone which is given only by its name. */
CQELHalftone readNamedHalftone(KelObj object) {
  qel::SpotScreen screen;
  screen.frequency = 40;
  screen.angle = 60;
  return QELNewHalftoneType1(screen, readCommonEntries(object, nameOnly));
}

CQELHalftone readSpotHalftone(KelObj dict) {
  qel::SpotScreen screen;
  screen.frequency = KelFloatValue(KelDictGet(dict, atoms::Frequency));
  // Zero passes; only a negative frequency raises.
  require(screen.frequency >= 0, err::numberOutOfRange);
  screen.angle = KelFloatValue(KelDictGet(dict, atoms::Angle));
  screen.accurateScreens = KelDictGetBool(dict, atoms::AccurateScreens);
  const Resource<Function> spot(KelDictGet(dict, atoms::SpotFunction));
  screen.spot = spot->function;
  if (spot->name != BXAtomNull) screen.spotName = atomText(spot->name).data();
  return QELNewHalftoneType1(screen, readCommonEntries(dict, spotScreen));
}

/* Reads the halftone of one colorant of a type 5 halftone. It must not be of type 5 itself. */
CQELHalftone readComponent(KelObj object) {
  // Tested before the resource is fetched, so a type 5 dictionary that lists itself as a component
  // raises here instead of recursing.
  require(HalftoneTypeOf(object) != perColorant, err::wrongOperandType);
  return Resource<Halftone>(object)->halftone;
}

CQELHalftone readColorantHalftone(KelObj dict) {
  const CQELHalftone byDefault = readComponent(KelDictGet(dict, atoms::Default));
  qel::HalftoneList colorants;
  for (const KelDictItem& item : KelDictItems(dict)) {
    const BXAtom key = KelNameValue(KelNameFromKey(KelObjGetDoc(dict), item.key));
    // Every key but these four counts as a colorant name, so an additional entry must hold a
    // readable halftone or be null.
    const bool isColorant = key != atoms::Type && key != atoms::Default && key != atoms::HalftoneType &&
                            key != atoms::HalftoneName;
    if (isColorant && !isNull(item.value))
      colorants.emplace_back(atomText(key).data(), readComponent(item.value));
  }
  return QELNewHalftoneType5(byDefault, std::move(colorants), readCommonEntries(dict, perColorant));
}

/* Reads a halftone of type 6, 10 or 16. */
CQELHalftone readThresholdHalftone(KelObj stream, int type) {
  qel::ThresholdArray halftone;
  const bool squares = type == twoSquares;
  halftone.width = positiveEntry(stream, squares ? atoms::Xsquare : atoms::Width);
  halftone.height = positiveEntry(stream, squares ? atoms::Ysquare : atoms::Height);
  // Widened before multiplying, because the product of two ints can overflow an int. Even the
  // largest case, four times the square of 2^31 - 1, stays below 2^64.
  const uint64_t width = halftone.width, height = halftone.height;
  // One byte for each threshold: squares of 3 and 4 need 9 + 16 = 25 bytes.
  uint64_t size = squares ? width * width + height * height : width * height;
  if (type == twoRectangles) {
    if (KelDictKnown(stream, atoms::Width2)) halftone.secondWidth = positiveEntry(stream, atoms::Width2);
    if (KelDictKnown(stream, atoms::Height2)) halftone.secondHeight = positiveEntry(stream, atoms::Height2);
    // Type 16 has two bytes for each threshold: rectangles of 4 by 4 and 2 by 3 need (16 + 6) * 2
    // = 44 bytes.
    size = (size + static_cast<uint64_t>(halftone.secondWidth) * halftone.secondHeight) * sizeof(uint16_t);
  }
  // The limit comes before the read, so that large dimensions in the dictionary raise before any
  // data is requested for them.
  require(size <= limits::halftoneThresholds, err::invalidHalftone);
  halftone.thresholds = KelStreamToTAVDataStore(stream, size);
  // A stream with too little data raises here, so the thresholds always cover the dimensions in
  // the record.
  require(halftone.thresholds.size() == size, err::invalidHalftone);
  const qel::HalftoneCommon common = readCommonEntries(stream, type);
  if (type == thresholdArray) return QELNewHalftoneType6(halftone, common);
  return squares ? QELNewHalftoneType10(halftone, common) : QELNewHalftoneType16(halftone, common);
}

CQELHalftone readHalftone(KelObj object, int type) {
  switch (type) {
    case nameOnly: return readNamedHalftone(object);
    case spotScreen: return readSpotHalftone(object);
    case perColorant: return readColorantHalftone(object);
    case thresholdArray:
    case twoSquares:
    case twoRectangles: return readThresholdHalftone(object, type);
    default: BXRaise(err::wrongOperandType);
  }
}

}  // namespace

int32_t HalftoneTypeOf(KelObj object) {
  const KelObj type = entryOf(object, atoms::HalftoneType);
  // The 0 for a missing entry selects nameOnly. An entry that is itself 0 is not positive and
  // raises.
  return isNull(type) ? 0 : KelIntegerValuePositive(type);
}

Resource<Halftone> HalftoneResCreate(KelObj object) {
  const CQELHalftone made = readHalftone(object, HalftoneTypeOf(object));
  require(static_cast<bool>(made), err::invalidHalftone);
  return makeResource<Halftone>(made);
}

}  // namespace tovk
