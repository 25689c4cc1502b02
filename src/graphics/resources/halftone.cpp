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
  spotScreen = 1,
  perColorant = 5,
  thresholdArray = 6,
  twoSquares = 10,
  twoRectangles = 16
};

int positiveEntry(KelObj dict, BXAtom key) { return KelIntegerValuePositive(KelDictGet(dict, key)); }

void setDefaultScreen(qel::Halftone& halftone) {
  halftone.frequency = 40;
  halftone.angle = 60;
}

void readSpotScreen(KelObj dict, qel::Halftone& halftone) {
  halftone.frequency = KelFloatValue(KelDictGet(dict, atoms::Frequency));
  require(halftone.frequency >= 0, err::numberOutOfRange);
  halftone.angle = KelFloatValue(KelDictGet(dict, atoms::Angle));
  halftone.accurateScreens = KelDictGetBool(dict, atoms::AccurateScreens);
  const Resource<Function> spot(KelDictGet(dict, atoms::SpotFunction));
  halftone.spot = spot->function;
  if (spot->name != BXAtomNull) halftone.name = atomText(spot->name).data();
}

CQELHalftone readComponent(KelObj object) {
  require(HalftoneTypeOf(object) != perColorant, err::wrongOperandType);
  return Resource<Halftone>(object)->halftone;
}

void readColorants(KelObj dict, qel::Halftone& halftone) {
  halftone.standard = readComponent(KelDictGet(dict, atoms::Default));
  for (const KelDictItem& item : KelDictItems(dict)) {
    const BXAtom key = KelNameValue(KelNameFromKey(KelObjGetDoc(dict), item.key));
    const bool isColorant = key != atoms::Type && key != atoms::Default && key != atoms::HalftoneType &&
                            key != atoms::HalftoneName;
    if (isColorant && !isNull(item.value))
      halftone.colorants.emplace_back(atomText(key).data(), readComponent(item.value));
  }
}

void readThresholds(KelObj stream, qel::Halftone& halftone) {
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
  const Vector<uint8_t> data = ReadDecodedData(stream, size);
  require(data.size() == size, err::invalidHalftone);
  halftone.thresholds = sharedCopy(data);
}

}  // namespace

int32_t HalftoneTypeOf(KelObj object) {
  const KelObj type = entryOf(object, atoms::HalftoneType);
  return isNull(type) ? 0 : KelIntegerValuePositive(type);
}

Resource<Halftone> Halftone::create(KelObj object) {
  const CQELHalftone made = TAVMake<qel::Halftone>();
  if (isName(object, atoms::Default)) made->halftoneName = "Default";
  if (const KelObj name = entryOf(object, atoms::HalftoneName, KelTypeString); !isNull(name))
    made->halftoneName = String(stringBytes(name)).c_str();

  const int32_t type = HalftoneTypeOf(object);
  made->type = type == 0 ? spotScreen : type;
  switch (type) {
    case 0:
      require(made->halftoneName.text(), err::invalidHalftone);
      setDefaultScreen(*made);
      break;
    case spotScreen: readSpotScreen(object, *made); break;
    case perColorant: readColorants(object, *made); break;
    case thresholdArray:
    case twoSquares:
    case twoRectangles: readThresholds(object, *made); break;
    default: BXRaise(err::wrongOperandType);
  }
  const KelObj transfer = entryOf(object, atoms::TransferFunction);
  if (type != 0 && type != perColorant && !isNull(transfer))
    made->transfer = readTransferFunction(transfer)->function;
  return makeResource<Halftone>(made);
}

}  // namespace tovk
