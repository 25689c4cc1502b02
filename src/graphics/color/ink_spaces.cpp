/* Reads the color spaces of named colorants: Separation, DeviceN with its attributes, and duotones. */
#include <algorithm>

#include "graphics/color/color_space_readers.h"
#include "graphics/color/profiles.h"
#include "graphics/resources/damage.h"
#include "objects/dictionary.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

using Colorants = std::vector<CTAVStringAtom>;

bool isNone(const CTAVStringAtom& colorant) { return std::string_view(colorant.text()) == "None"; }

// Names from arrays and dictionary keys both pass through here, so that they can be compared as
// the same type.
CTAVStringAtom colorantName(KelObj name) { return KelNameGetString(name).data(); }

// The order of the names is kept, and duplicates too: each name stands for the tint transform's
// input at the same position.
Colorants KelCSDeviceNGetNames(KelObj array) {
  const KelObj names = KelArrayGet(array, 1);
  require(KelArrayLength(names) > 0, err::arrayLengthOutOfRange);
  require(KelArrayLength(names) <= qel::mostComponents, err::tooManyColorComponents);
  Colorants colorants;
  for (KelObj name : elementsOf(names)) colorants.push_back(colorantName(name));
  return colorants;
}

// Separation and DeviceN arrays both hold the alternate space at index 2. It must be a process
// space, and its handle is tested first because it may be empty.
Resource<ColorSpace> KelCSGetAlternate(KelObj array) {
  const Resource<ColorSpace> alternate(KelArrayGet(array, 2));
  require(alternate->space && alternate->space->isProcess(), err::badColorSpace);
  return alternate;
}

Resource<Function> KelCSGetTintTransform(KelObj array, int colorants, const ColorSpace& alternate) {
  const Resource<Function> tint(KelArrayGet(array, 3));
  const qel::Function& function = *tint->function;
  // Too few outputs would leave components of the alternate space without a value, so that raises;
  // surplus ones are only reported. Two colorants over DeviceCMYK need 2 inputs and at least 4
  // outputs.
  require(function.GetDimIn() == colorants && function.GetDimOut() >= alternate.components(),
          err::wrongOperandType);
  expect(function.GetDimOut() == alternate.components(), err::wrongOperandType);
  return tint;
}

DeviceNAttributes readAttributes(KelObj dict) {
  DeviceNAttributes attributes;
  if (const KelObj colorants = KelDictGet(dict, atoms::Colorants); !isNull(colorants))
    attributes.colorants = Resource<DeviceNColorants>(colorants);
  if (const KelObj process = KelDictGet(dict, atoms::Process); !isNull(process))
    attributes.process = Resource<DeviceNComponents>(process);
  attributes.isNChannel = nameOf(dict, atoms::Subtype) == atoms::NChannel;
  // An NChannel space with MixingHints must also have Colorants. Raising here discards the
  // attributes read so far, since readDeviceN assigns them only when this function returns.
  require(!attributes.isNChannel || attributes.colorants || !KelDictKnown(dict, atoms::MixingHints),
          err::badColorSpace);
  return attributes;
}

/* The space of one colorant of an NChannel space: a component of the process space, or a spot color. */
CQELColorSpace channelOf(const CTAVStringAtom& colorant, const DeviceNAttributes& attributes) {
  // Process components are searched before spot colors, so a name found in both is taken as a
  // process component. Its position in the list is the component number.
  if (const DeviceNComponents* process = attributes.process.get())
    for (size_t i = 0; i < process->names.size(); ++i)
      if (atomText(process->names[i]) == colorant.text())
        return QELNewSeparation3ColorSpace(process->processSpace->space, static_cast<int>(i));
  // Looking at the first colorant is enough, because DeviceNColorants::create accepts only
  // Separation spaces.
  if (attributes.colorants)
    for (const Resource<ColorSpace>& entry : attributes.colorants->entries)
      if (entry->space->colorants[0] == colorant) return entry->space;
  // A colorant found in neither list raises, which makes readDeviceN fall back to a plain DeviceN
  // space.
  BXRaise(err::badColorSpace);
}

/* Returns a copy of an Indexed space over DeviceN without the None colorants. Its tint transform is a
 * dummy: the space is only used by printers that have the inks. */
CQELColorSpace makeReducedIndexed(const qel::ColorSpace& indexed) {
  using Calculator = qel::PostScriptCalculatorFunction;
  const Colorants& all = indexed.base->colorants;
  Colorants kept;
  std::remove_copy_if(all.begin(), all.end(), std::back_inserter(kept), isNone);
  std::vector<uint8_t> table;
  // The table holds one byte per colorant, entry after entry, so the remainder tells which
  // colorant a byte belongs to. With the colorants Cyan, None and Black, the bytes 10 20 30 40 50
  // 60 become 10 30 40 60.
  for (size_t i = 0; i < indexed.table.size(); ++i)
    if (!isNone(all[i % all.size()])) table.push_back(indexed.table[i]);

  // The program pops every input but the first, which remains as the single gray output; three
  // colorants need two pops. At least one colorant must be left, or the unsigned subtraction wraps
  // around. readIndexed ensures this with DeviceNHasRealColorant.
  const Calculator::Program firstInput(kept.size() - 1,
                                       {Calculator::Token::operation, Calculator::opPop, 0, {}});
  const CQELFunction tint = QELNewPCFunction(std::vector<qel::Interval>(kept.size()), {{0, 1}}, firstInput);
  require(static_cast<bool>(tint), err::invalidFunction);
  const CQELColorSpace gray = QELNewBaseColorSpace(qel::ColorSpace::gray, deviceSpaceFlags);
  // The number of entries is unchanged, because only bytes within each entry were dropped.
  return QELNewIndexedColorSpace(QELNewDeviceNColorSpace(kept, gray, tint), std::move(table), indexed.entries,
                                 static_cast<int>(kept.size()));
}

/* Returns a copy of an Indexed space over DeviceN whose palette has gone through the tint transform. */
CQELColorSpace makeAlternateIndexed(const IndexedCS& indexed) {
  const qel::ColorSpace& deviceN = *indexed.base->space;
  const int components = deviceN.base->NumColorComponents();
  std::vector<uint8_t> table;
  for (int entry = 0; entry < indexed.space->entries; ++entry) {
    ColorComponents color;
    // The tint transform may have more outputs than the alternate space has components; the loop
    // below ignores the surplus.
    deviceN.tint->ApplyFunction(indexed.lookUp(static_cast<float>(entry)).data(), color.data());
    for (int i = 0; i < components; ++i) {
      const qel::Interval range = deviceN.base->GetRange(i);
      // Maps the component's range to 0 to 255 and rounds by adding 0.5. In a range from 0 to 1,
      // the value 0.5 gives 127.5 + 0.5 = 128.
      table.push_back(saturate<uint8_t>((color[i] - range.low) / (range.high - range.low) * 255 + 0.5));
    }
  }
  return QELNewIndexedColorSpace(deviceN.base, std::move(table), indexed.space->entries, components);
}

}  // namespace

Resource<ColorSpace> readSeparation(KelObj array) {
  require(KelArrayLength(array) >= 4, err::arrayLengthOutOfRange);
  // Elements after the fourth are reported and ignored, whereas readDeviceN raises for a length
  // other than 4 or 5.
  expect(KelArrayLength(array) == 4, err::arrayLengthOutOfRange);
  const CTAVStringAtom colorant = colorantName(KelArrayGet(array, 1));
  const Resource<ColorSpace> alternate = KelCSGetAlternate(array);
  const Resource<Function> tint = KelCSGetTintTransform(array, 1, *alternate);
  return makeResource<SeparationCS>(
      QELNewSeparation2ColorSpace(colorant, alternate->space, tint->function, true, 0), alternate, tint);
}

Resource<ColorSpace> readDeviceN(KelObj array) {
  const int32_t length = KelArrayLength(array);
  require(length == 4 || length == 5, err::arrayLengthOutOfRange);
  const Colorants colorants = KelCSDeviceNGetNames(array);
  const Resource<ColorSpace> alternate = KelCSGetAlternate(array);
  const Resource<Function> tint =
      KelCSGetTintTransform(array, static_cast<int>(colorants.size()), *alternate);

  /* The tint transform suffices for painting, so damaged attributes are reported and ignored. */
  DeviceNAttributes attributes;
  std::vector<CQELColorSpace> channels;
  // Covers the attributes and the channels together, so that damage in either gives an error code
  // here and does not abandon the whole space.
  const BXErrorCode error = unlessDamaged([&] {
    if (const KelObj dict = KelArrayGet(array, 4); !isNull(dict)) attributes = readAttributes(dict);
    if (attributes.isNChannel)
      for (const CTAVStringAtom& colorant : colorants) channels.push_back(channelOf(colorant, attributes));
  });
  if (error) reportDamage(error);
  CQELColorSpace space;
  // The error must be tested as well: if the second of three colorants was not found, `isNChannel`
  // is still set but `channels` holds just one space.
  if (attributes.isNChannel && !error)
    space = QELNewNChannelColorSpace(channels, alternate->space, tint->function);
  // Records what was really built. After a failed channel lookup the Colorants and Process entries
  // stay available, but the space counts as plain DeviceN.
  attributes.isNChannel = static_cast<bool>(space);
  if (!space) space = QELNewDeviceNColorSpace(colorants, alternate->space, tint->function);
  return makeResource<DeviceNCS>(space, alternate, tint, attributes);
}

Resource<DeviceNColorants> DeviceNColorants::create(KelObj dict) {
  const Resource<DeviceNColorants> made = makeResource<DeviceNColorants>();
  for (const KelDictItem& item : KelDictItems(dict)) {
    if (isNull(item.value)) continue;
    const Resource<ColorSpace> entry(item.value);
    require(entry->Family() == atoms::Separation, err::wrongOperandType);
    // The key must match the colorant of its own space, since channelOf searches by that colorant
    // and never sees the key.
    require(entry->space->colorants[0] == colorantName(KelNameFromKey(KelObjGetDoc(dict), item.key)),
            err::wrongOperandType);
    made->entries.push_back(entry);
  }
  return made;
}

Resource<DeviceNComponents> DeviceNComponents::create(KelObj dict) {
  const Resource<DeviceNComponents> made = makeResource<DeviceNComponents>();
  made->processSpace = Resource<ColorSpace>(KelDictGet(dict, atoms::ColorSpace));
  const KelObj names = KelDictGet(dict, atoms::Components);
  require(made->processSpace->space && made->processSpace->space->isProcess() && !isNull(names),
          err::badColorSpace);
  require(KelArrayLength(names) > 0, err::arrayLengthOutOfRange);
  // One name per component, so that the index of a name is a valid component number in channelOf.
  // A DeviceCMYK process space needs four names.
  require(KelArrayLength(names) == made->processSpace->components(), err::badColorSpace);
  for (KelObj name : elementsOf(names)) made->names.push_back(KelNameValue(name));
  return made;
}

// An empty list of colorants gives false too, so a true result guarantees that makeReducedIndexed
// keeps at least one.
bool DeviceNHasRealColorant(const ColorSpace& deviceN) {
  return !std::all_of(deviceN.space->colorants.begin(), deviceN.space->colorants.end(), isNone);
}

// The IndexedCS part is complete before the two members are made, so makeAlternateIndexed may use
// its base, space and lookUp through `*this`. The `indexed` parameter has been moved from by then,
// which is why the last initializer reads `space`.
DuotoneCS::DuotoneCS(CQELColorSpace indexed, Resource<ColorSpace> deviceN)
    : IndexedCS(std::move(indexed), std::move(deviceN)),
      alternateIndexed(makeAlternateIndexed(*this)),
      reducedIndexed(makeReducedIndexed(*space)) {
  require(alternateIndexed && reducedIndexed, err::badColorSpace);
}

}  // namespace tovk
