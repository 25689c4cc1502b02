#include "graphics/resources/halftone.h"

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

CQELHalftone newHalftone(int type) {
  const CQELHalftone halftone = TAVMake<qel::Halftone>();
  halftone->type = type;
  return halftone;
}

/* The screen that stands for a halftone which is given only by its name. */
CQELHalftone newDefaultHalftone() {
  const CQELHalftone halftone = newHalftone(spotScreen);
  halftone->frequency = 40;
  halftone->angle = 60;
  return halftone;
}

CQELHalftone QELNewHalftoneType1(KelObj dict) {
  const CQELHalftone halftone = newHalftone(spotScreen);
  halftone->frequency = KelFloatValue(KelDictGet(dict, atoms::Frequency));
  require(halftone->frequency >= 0, err::numberOutOfRange);
  halftone->angle = KelFloatValue(KelDictGet(dict, atoms::Angle));
  halftone->accurateScreens = KelDictGetBool(dict, atoms::AccurateScreens);
  const Resource<Function> spot(KelDictGet(dict, atoms::SpotFunction));
  halftone->spot = spot->function;
  if (spot->name != BXAtomNull) halftone->name = atomText(spot->name).data();
  return halftone;
}

/* Reads the halftone of one colorant of a type 5 halftone. It must not be of type 5 itself. */
CQELHalftone readComponent(KelObj object) {
  require(HalftoneTypeOf(object) != perColorant, err::wrongOperandType);
  return Resource<Halftone>(object)->halftone;
}

CQELHalftone QELNewHalftoneType5(KelObj dict) {
  const CQELHalftone halftone = newHalftone(perColorant);
  halftone->standard = readComponent(KelDictGet(dict, atoms::Default));
  for (const KelDictItem& item : KelDictItems(dict)) {
    const BXAtom key = KelNameValue(KelNameFromKey(KelObjGetDoc(dict), item.key));
    const bool isColorant = key != atoms::Type && key != atoms::Default && key != atoms::HalftoneType &&
                            key != atoms::HalftoneName;
    if (isColorant && !isNull(item.value))
      halftone->colorants.emplace_back(atomText(key).data(), readComponent(item.value));
  }
  return halftone;
}

/* Makes a halftone of type 6, 10 or 16. */
CQELHalftone newThresholdHalftone(KelObj stream, int type) {
  const CQELHalftone made = newHalftone(type);
  qel::Halftone& halftone = *made;
  const bool squares = halftone.type == twoSquares;
  halftone.width = positiveEntry(stream, squares ? atoms::Xsquare : atoms::Width);
  halftone.height = positiveEntry(stream, squares ? atoms::Ysquare : atoms::Height);
  const uint64_t width = halftone.width, height = halftone.height;
  uint64_t size = squares ? width * width + height * height : width * height;
  if (halftone.type == twoRectangles) {
    if (KelDictKnown(stream, atoms::Width2)) halftone.secondWidth = positiveEntry(stream, atoms::Width2);
    if (KelDictKnown(stream, atoms::Height2)) halftone.secondHeight = positiveEntry(stream, atoms::Height2);
    size = (size + static_cast<uint64_t>(halftone.secondWidth) * halftone.secondHeight) * sizeof(uint16_t);
  }
  require(size <= limits::halftoneThresholds, err::invalidHalftone);
  halftone.thresholds = KelStreamToTAVDataStore(stream, size);
  require(halftone.thresholds.size() == size, err::invalidHalftone);
  return made;
}

CQELHalftone newHalftoneOfType(KelObj object, int type) {
  switch (type) {
    case nameOnly: return newDefaultHalftone();
    case spotScreen: return QELNewHalftoneType1(object);
    case perColorant: return QELNewHalftoneType5(object);
    case thresholdArray:
    case twoSquares:
    case twoRectangles: return newThresholdHalftone(object, type);
    default: BXRaise(err::wrongOperandType);
  }
}

}  // namespace

int32_t HalftoneTypeOf(KelObj object) {
  const KelObj type = entryOf(object, atoms::HalftoneType);
  return isNull(type) ? 0 : KelIntegerValuePositive(type);
}

Resource<Halftone> HalftoneResCreate(KelObj object) {
  const int32_t type = HalftoneTypeOf(object);
  const CQELHalftone made = newHalftoneOfType(object, type);
  if (isName(object, atoms::Default)) made->halftoneName = "Default";
  if (const KelObj name = entryOf(object, atoms::HalftoneName, KelTypeString); !isNull(name))
    made->halftoneName = String(stringBytes(name)).c_str();
  require(type != nameOnly || made->halftoneName.text(), err::invalidHalftone);

  const KelObj transfer = entryOf(object, atoms::TransferFunction);
  if (type != nameOnly && type != perColorant && !isNull(transfer))
    made->transfer = readTransferFunction(transfer)->function;
  return makeResource<Halftone>(made);
}

}  // namespace tovk
