/* Detects whether a page's resources use transparency or overprint, and which inks they use. */
#include <algorithm>

#include "document/document.h"
#include "graphics/color/color_space.h"
#include "graphics/resources/ext_gstate.h"
#include "graphics/resources/shown_resources.h"
#include "objects/images/color_components.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

constexpr size_t mostSpotColors = 27;
constexpr std::string_view processInks[] = {"Cyan", "Magenta", "Yellow", "Black"};

// The inherited stopped flag doubles as the result: an override sets it when it finds what it is
// looking for. Overrides that pass the object on to the base version keep the walk going into
// nested resources.
class Detector : public ResourceEnumerator {
 public:
  using ResourceEnumerator::ResourceEnumerator;

  // The array is static because the returned span only points to it and is used after this call
  // has ended.
  std::span<const BXAtom> GetCategories() const override {
    static constexpr BXAtom allButProperties[] = {atoms::ExtGState, atoms::ColorSpace, atoms::Pattern,
                                                  atoms::Shading,   atoms::XObject,    atoms::Font};
    return allButProperties;
  }

  // The flag is not reset here, so a detector serves for one walk; a second call would start with
  // the answer of the first.
  bool findsIn(KelObj owner) {
    EnumOwner(owner);
    return stopped;
  }
};

class TransparencyDetector : public Detector {
 public:
  using Detector::Detector;

  void EnumExtGState(KelObj state) override {
    // A missing or non-numeric alpha counts as 1, which is opaque. CA 0.5 is therefore
    // translucent, while CA 1 is not.
    const auto isTranslucent = [&](BXAtom key) { return asNumber(entryOf(state, key)).value_or(1) < 1; };
    const KelObj mask = entryOf(state, atoms::SMask), mode = entryOf(state, atoms::BM);
    // A mask counts unless it is missing or the name None. The blend mode is resolved first, so
    // Compatible is treated like Normal, and an array of an unknown name followed by Multiply
    // counts as transparency.
    if (isTranslucent(atoms::CA) || isTranslucent(atoms::ca) ||
        !(isNull(mask) || isName(mask, atoms::None)) ||
        (!isNull(mode) && EffectiveBlendMode(mode) != graphics::BlendMode::normal))
      stopped = true;
    else
      Detector::EnumExtGState(state);
  }

  void EnumImage(KelObj image) override {
    // A nonzero SMaskInData means that the image data carries its own opacity, so the image can be
    // transparent without an SMask entry.
    if (!isNull(entryOf(image, atoms::SMask)) ||
        asNumber(entryOf(image, atoms::SMaskInData)).value_or(0) != 0)
      stopped = true;
    Detector::EnumImage(image);
  }

  void EnumColorSpace(KelObj, KelObj) override {}
};

class OverprintDetector : public Detector {
 public:
  using Detector::Detector;

  void EnumExtGState(KelObj state) override {
    // Either key is enough, whether for strokes or for fills, and a value that is not a boolean
    // counts as false.
    for (BXAtom key : {atoms::OP, atoms::op})
      if (asBoolean(entryOf(state, key)).value_or(false)) stopped = true;
    Detector::EnumExtGState(state);
  }

  void EnumColorSpace(KelObj, KelObj) override {}
};

/* Returns a Separation space for one colorant of a DeviceN space: its entry in Colorants, or else one
 * built from the tint transform's output for that colorant alone. */
CQELColorSpace separationOf(const DeviceNCS& deviceN, size_t colorant) {
  const qel::ColorSpace& space = *deviceN.space;
  // An entry is matched by its own first colorant, not by its key in the dictionary.
  if (deviceN.attributes.colorants)
    for (const Resource<ColorSpace>& entry : deviceN.attributes.colorants->entries)
      if (entry->space->colorants[0] == space.colorants[colorant]) return entry->space;
  // All tints but one are zero. For the second of three colorants the input is 0, 1, 0, and the
  // output is the look of that ink at full strength.
  ColorComponents tints = {};
  tints[colorant] = 1;
  std::vector<float> fullInk(qel::mostComponents);
  space.tint->ApplyFunction(tints.data(), fullInk.data());
  // The filled fullInk also marks the space as built here; preferSeparation looks for it.
  return QELNewSeparationColorSpace(space.colorants[colorant], space.base, std::move(fullInk), true, 0);
}

class SpotCollector : public Detector {
 public:
  SpotCollector(uint32_t options, size_t limit) : Detector(options), limit_(limit) {}

  /* The alternate space of a Separation or DeviceN space is not printed, so it is not visited. */
  void EnumColorSpace(KelObj name, KelObj object) override {
    const BXAtom family = colorSpaceFamily(object);
    // Gray needs only black, whereas RGB and CMYK are both taken to need all four process inks.
    usesBlack |= family == atoms::DeviceGray;
    usesAllProcessInks |= family == atoms::DeviceRGB || family == atoms::DeviceCMYK;
    if (family != atoms::Separation && family != atoms::DeviceN)
      return Detector::EnumColorSpace(name, object);
    // The object is marked before it is read, so a space shared by several resources is collected
    // once and a damaged one is not tried again.
    if (WasVisited(object)) return;
    MarkVisited(object);
    skippingDamage([&] { collect(*Resource<ColorSpace>(object)); });
  }

  SpotColorSpaceList spots;
  bool usesBlack = false, usesAllProcessInks = false;

 private:
  void collect(const ColorSpace& space) {
    const std::vector<CTAVStringAtom>& colorants = space.space->colorants;
    for (size_t i = 0; i < colorants.size() && !stopped; ++i) {
      // Insertion fails for a name seen before, and also for All and None, which names_ holds from
      // the start so that they never become spots.
      if (!names_.insert(colorants[i].text()).second) {
        preferSeparation(space);
        continue;
      }
      const CQELColorSpace spot = space.Family() == atoms::DeviceN
                                      ? separationOf(static_cast<const DeviceNCS&>(space), i)
                                      : space.space;
      if (spot) spots.push_back(spot);
      stopped = spots.size() == limit_;
    }
  }

  /* A Separation space says how its ink looks. It replaces one that was built from a DeviceN space. */
  void preferSeparation(const ColorSpace& space) {
    if (space.Family() != atoms::Separation) return;
    // Only a space with a fullInk gives way, so among real Separation spaces for one ink the first
    // found is kept.
    for (CQELColorSpace& spot : spots)
      if (spot->colorants == space.space->colorants && !spot->fullInk.empty()) spot = space.space;
  }

  const size_t limit_;
  Set<String> names_ = {"All", "None"};
};

bool isProcessInk(std::string_view name) {
  return std::find(std::begin(processInks), std::end(processInks), name) != std::end(processInks);
}

Vector<BXAtom> inksOf(KelObj page, uint32_t options) {
  SpotCollector collector(options, SIZE_MAX);
  collector.EnumOwner(page);
  Vector<BXAtom> inks;
  for (std::string_view name : processInks)
    if (collector.usesAllProcessInks || (collector.usesBlack && name == "Black"))
      inks.push_back(atomFromText(name));
  // This copy holds just the process inks that device spaces added. A page with DeviceCMYK and a
  // Separation named Black thus lists Black once. Spots need no comparison with each other, as
  // names_ has already made them distinct.
  const Vector<BXAtom> ofDeviceSpaces = inks;
  for (const CQELColorSpace& spot : collector.spots) {
    const BXAtom name = atomFromText(spot->colorants[0].text());
    if (std::count(ofDeviceSpaces.begin(), ofDeviceSpaces.end(), name) == 0) inks.push_back(name);
  }
  return inks;
}

}  // namespace

bool PDPageObjHasTransparency(KelObj owner, uint32_t options) {
  return TransparencyDetector(options).findsIn(owner);
}
bool PDPageObjHasOverprint(KelObj owner, uint32_t options) {
  return OverprintDetector(options).findsIn(owner);
}

bool PDPageHasOverprint(PDPage page) {
  return PDPageObjHasOverprint(PDPageGetKelObj(page), kPDWalkAnnotations | kPDWalkForPrinting);
}

SpotColorSpaceList PDPageCollectSpotColorSpaces(KelObj owner, uint32_t options) {
  SpotCollector collector(options, mostSpotColors);
  collector.EnumOwner(owner);
  // The explicit move is needed because a member of a local object is otherwise copied on return.
  return std::move(collector.spots);
}

}  // namespace tovk

using namespace tovk;

BXBool PDPageHasTransparency(PDPage page, BXBool includeAnnotations) {
  return edge([&]() -> BXBool {
    return PDPageObjHasTransparency(PDPageGetKelObj(page), includeAnnotations ? kPDWalkAnnotations : 0);
  });
}

void PDPageEnumInks(PDPage page, PDPageEnumInksProc procedure, void* clientData) {
  PDPageEnumInksEx(page, 0, procedure, clientData);
}

void PDPageEnumInksEx(PDPage page, uint32_t options, PDPageEnumInksProc procedure, void* clientData) {
  edge([&] {
    require(procedure);
    for (BXAtom name : inksOf(PDPageGetKelObj(page), options)) {
      // The process flag goes by name alone, so a Separation named Cyan is reported as a process
      // ink too.
      const PDPageInkRec ink = {sizeof ink, name, isProcessInk(atomText(name))};
      // A false result from the procedure ends the enumeration early. The list is complete before
      // the first call, so the callback never runs in the middle of the walk.
      if (!procedure(&ink, clientData)) return;
    }
  });
}
