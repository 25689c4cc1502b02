/*
 * Wraps color spaces, patterns and DeviceN color values as PDE objects and works out their
 * component counts, base spaces and color tables. Spaces given by name go through
 * `colorSpaceNamed`, which keeps one shared object for each device family in the content state;
 * others go through `PDEResourceFor`. Abbreviated family names are expanded first, so later
 * comparisons need only the full names. Components are counted on first use, so a malformed space
 * can be created and raises unknownPDEColorSpace only when its count is needed.
 */
#include "content/elements/color/color_space.h"

#include <algorithm>

#include "content/state.h"
#include "objects/images/color_components.h"
#include "objects/images/geometry.h"
#include "objects/streams/stream.h"

using namespace tovk;

namespace {

// A family's position here is also its slot in `deviceSpaces` of the content state, which needs a
// slot for each entry.
constexpr BXAtom deviceFamilies[] = {atoms::DeviceGray, atoms::DeviceRGB, atoms::DeviceCMYK};

/* Indices into a color space array. */
enum { baseIndex = 1, hivalIndex = 2, tableIndex = 3 };

BXAtom fullName(BXAtom family) {
  switch (family) {
    case atoms::G: return atoms::DeviceGray;
    case atoms::RGB: return atoms::DeviceRGB;
    case atoms::CMYK: return atoms::DeviceCMYK;
    case atoms::I: return atoms::Indexed;
    default: return family;
  }
}

// Gives the null object for a space that is a bare name, so callers can ask for a base without
// testing the type first.
KelObj elementOf(KelObj space, int32_t index) {
  return isArray(space) ? KelArrayGet(space, index) : kelNullObj;
}

/* Returns the number of color components, or 0 for a malformed space. */
int32_t countComponents(KelObj space) {
  const KelObj base = elementOf(space, baseIndex);
  switch (familyOf(space)) {
    case atoms::CalCMYK: return 4;
    case atoms::ICCBased: {
      const int32_t count = asInteger(entryOf(base, atoms::N)).value_or(0);
      return count == 1 || count == 3 || count == 4 ? count : 0;
    }
    // Here the element at `baseIndex` is the array of colorant names, so two names mean two
    // components.
    case atoms::DeviceN: return lengthOf(base) <= ImageGeometry::maxComponents ? lengthOf(base) : 0;
    // An Indexed color is one number, the table index, whatever its base has.
    case atoms::Indexed: return familyOf(base) == atoms::Indexed || familyOf(base) == atoms::Pattern ? 0 : 1;
    case atoms::Pattern:
      // A Pattern space without a base counts as 1. With one, it has the components of the base,
      // which color an uncolored pattern: 4 over DeviceCMYK. A Pattern base is refused, so the
      // recursion goes one level deep at most.
      if (isNull(base)) return 1;
      return familyOf(base) == atoms::Pattern ? 0 : countComponents(base);
    default: return componentsOfFamily(familyOf(space));
  }
}

KelObj baseOf(const PDEColorSpaceRec& space) {
  require(space.family == atoms::Indexed || space.family == atoms::Pattern, err::unknownPDEColorSpace);
  return space.element(baseIndex);
}

size_t tableSize(PDEColorSpace space) {
  // The high value is the last valid index, hence the + 1: 255 over DeviceRGB gives 256 * 3 = 768
  // bytes.
  return static_cast<size_t>(PDEColorSpaceGetHiVal(space) + 1) * PDEColorSpaceGetBaseNumComps(space);
}

}  // namespace

PDEColorSpaceRec::PDEColorSpaceRec(KelObj space) : PDEResource(kind, space), family(familyOf(space)) {}

void PDEColorSpaceRec::dump(const PDEDump& out) {
  const BXAtom base = family == atoms::Indexed ? familyOf(element(baseIndex)) : atoms::empty;
  out.print(this, "{%s %s}", atomText(family).data(),
            atomText(base == BXAtomNull ? atoms::empty : base).data());
}

bool PDEColorSpaceRec::isDevice() const {
  return family == atoms::DeviceGray || family == atoms::DeviceRGB || family == atoms::DeviceCMYK;
}

int32_t PDEColorSpaceRec::components() const {
  // 0 stands for both "not counted yet" and "malformed", so a malformed space is counted again and
  // raises on each call.
  if (components_ == 0) components_ = countComponents(kelObj());
  require(components_ > 0, err::unknownPDEColorSpace);
  return components_;
}

KelObj PDEColorSpaceRec::element(int32_t index) const { return elementOf(kelObj(), index); }

bool PDEColorSpaceRec::hasDeviceNColors() const {
  return family == atoms::DeviceN ||
         (family == atoms::Pattern && familyOf(element(baseIndex)) == atoms::DeviceN);
}

// The pattern type is tested first, so that a PaintType entry in a shading pattern has no effect.
// A missing PatternType does not rule out an uncolored pattern.
bool PDEPatternRec::isUncolored() const {
  constexpr int32_t shadingPattern = 2, uncolored = 2;
  return asInteger(entryOf(kelObj(), atoms::PatternType)) != shadingPattern &&
         asInteger(entryOf(kelObj(), atoms::PaintType)) == uncolored;
}

namespace tovk {

BXAtom familyOf(KelObj space) { return fullName(colorSpaceFamily(space)); }

ColorSpaceRef colorSpaceNamed(BXAtom family) {
  family = fullName(family);
  const BXAtom* device = std::find(std::begin(deviceFamilies), std::end(deviceFamilies), family);
  // Only the device families are shared; another name gets an object made for this call.
  if (device == std::end(deviceFamilies)) return PDEObjectCreate<PDEColorSpaceRec>(nameObj(family));
  PDERef<PDEObjectRec>& single = contentState().deviceSpaces[static_cast<size_t>(device - deviceFamilies)];
  if (!single) single = PDERef<PDEObjectRec>(new PDEColorSpaceRec(nameObj(family)));
  return ColorSpaceRef(static_cast<PDEColorSpace>(single.get()));
}

ColorSpaceRef colorSpaceOf(KelObj space) {
  require(familyOf(space) != BXAtomNull);
  // Names take the route through `colorSpaceNamed`, so that a device space given as an object is
  // the same shared one as when given by atom.
  return isName(space) ? colorSpaceNamed(KelNameValue(space)) : PDEResourceFor<PDEColorSpaceRec>(space);
}

// The handle is borrowed. It outlives the temporary reference because the content state holds
// another.
PDEColorSpace deviceGray() { return colorSpaceNamed(atoms::DeviceGray).get(); }

// Returns at most `tableSize` bytes: a longer source is cut, and a shorter one gives a shorter
// table, so callers must check the size.
Vector<uint8_t> colorTableOf(const PDEColorSpaceRec& space) {
  const size_t size = tableSize(const_cast<PDEColorSpace>(&space));
  const KelObj source = space.element(tableIndex);
  if (isStream(source)) {
    Vector<uint8_t> table(size);
    table.resize(KelStreamGetDataStm(source, KelStmModeDecodedOwnData)->Read(table.data(), size));
    return table;
  }
  const std::string_view bytes = stringBytes(source).substr(0, size);
  return Vector<uint8_t>(bytes.begin(), bytes.end());
}

// Takes the values from the fixed array, or from the DeviceN list if there is one and the space
// uses it. The result has exactly as many values as the space has components: surplus ones are
// dropped and missing ones are zero, so 3 listed values in a space of 5 end in two zeros.
Vector<BXFixed> componentsOf(const PDEColorSpec& color) {
  Vector<BXFixed> values(std::begin(color.value.color), std::end(color.value.color));
  if (color.value.deviceNColors && color.space->hasDeviceNColors())
    values = color.value.deviceNColors->values;
  values.resize(static_cast<size_t>(color.space->components()));
  return values;
}

}  // namespace tovk

PDEColorSpace PDEColorSpaceCreateFromName(BXAtom family) {
  return edge([&] { return colorSpaceNamed(family).detach(); });
}

PDEColorSpace PDEColorSpaceCreateFromKelObj(const KelObj* space) {
  return edge([&] { return colorSpaceOf(required(space)).detach(); });
}

BXAtom PDEColorSpaceGetName(PDEColorSpace space) {
  return edge([&] { return checked(space).family; });
}

void PDEColorSpaceGetKelObj(PDEColorSpace space, KelObj* obj) {
  edge([&] { required(obj) = checked(space).kelObj(); });
}

int32_t PDEColorSpaceGetNumComps(PDEColorSpace space) {
  return edge([&] { return checked(space).components(); });
}

BXAtom PDEColorSpaceGetBase(PDEColorSpace space) {
  return edge([&] { return familyOf(baseOf(checked(space))); });
}

uint32_t PDEColorSpaceGetBaseNumComps(PDEColorSpace space) {
  return edge([&] {
    const int32_t count = countComponents(baseOf(checked(space)));
    // The space itself must be valid too. For Indexed over Indexed the base alone counts as 1, and
    // only `components()` refuses it.
    require(count > 0 && space->components() > 0, err::unknownPDEColorSpace);
    return static_cast<uint32_t>(count);
  });
}

int32_t PDEColorSpaceGetHiVal(PDEColorSpace space) {
  return edge([&] {
    require(checked(space).family == atoms::Indexed);
    const int32_t hival = KelIntegerValue(space->element(hivalIndex));
    // This range also keeps the product in `tableSize` small.
    require(hival >= 0 && hival <= UINT8_MAX, err::badHiVal);
    return hival;
  });
}

// `table` must have room for the full table size. If the source is too short, the bytes that exist
// are copied before colorTableShort is raised.
void PDEColorSpaceGetCTable(PDEColorSpace space, uint8_t* table) {
  edge([&] {
    const Vector<uint8_t> bytes = colorTableOf(checked(space));
    std::copy(bytes.begin(), bytes.end(), &required(table));
    require(bytes.size() == tableSize(space), err::colorTableShort);
  });
}

PDEDeviceNColors PDEDeviceNColorsCreate(const BXFixed* values, int32_t count) {
  return edge([&] {
    // A null `values` is accepted with a count of 0 and gives an empty list.
    require(count == 0 || (count > 0 && values));
    return PDEObjectCreate<PDEDeviceNColorsRec>(Vector<BXFixed>(values, values + count)).detach();
  });
}

BXFixed PDEDeviceNColorsGetColorValue(PDEDeviceNColors colors, int32_t index) {
  return edge([&] {
    require(index >= 0 && index < std::ssize(checked(colors).values));
    return colors->values[static_cast<size_t>(index)];
  });
}

PDEPattern PDEPatternCreate(const KelObj* pattern) {
  return edge([&] { return PDEResourceFor<PDEPatternRec>(required(pattern)).detach(); });
}

void PDEPatternGetKelObj(PDEPattern pattern, KelObj* obj) {
  edge([&] { required(obj) = checked(pattern).kelObj(); });
}
