/* Decides whether colors are sent unchanged or converted, and to which space. */
#include <algorithm>
#include <numeric>

#include "graphics/color/color_space.h"
#include "graphics/color/color_state.h"
#include "printing/port/color/color_spaces.h"
#include "printing/port/color/device_space.h"
#include "printing/port/images/masks.h"
#include "printing/port/print_port.h"

namespace tovk {
namespace {

using graphics::ColorSpaceRef;
using Space = graphics::ColorSpace;

constexpr std::string_view fakeGrayInk = "PellFakeGray";

OutputColorSpace asItIs(const ColorSpaceRef& space) { return {false, space, space}; }
OutputColorSpace convertedToDevice(const ColorSpaceRef& space) {
  return {true, deviceSpaceBehind(*space), space};
}

/* Returns `space` with `replace` applied to the process space behind it: to itself, its base or its
 * alternate. */
template <class Replace>
ColorSpaceRef withProcessSpace(const ColorSpaceRef& space, const Replace& replace) {
  if (space->isProcess()) return replace(space);
  const ColorSpaceRef base = withProcessSpace(space->base, replace);
  if (base == space->base) return space;
  switch (space->family) {
    case Space::indexed:
      return QELNewIndexedColorSpace(base, space->table, space->entries, space->bytesPerEntry);
    case Space::separation:
      return QELNewSeparation2ColorSpace(space->colorants[0], base, space->tint, space->isSpot, 0);
    default: return QELNewDeviceNColorSpace(space->colorants, base, space->tint);
  }
}

/* Returns false for a DeviceN space that names All or repeats a colorant, which PostScript rejects. */
bool hasSoundColorants(const Space& inks) {
  HashSet<BXAtom> seen = {atoms::All};
  return inks.family == Space::separation ||
         std::ranges::all_of(inks.colorants, [&](const CTAVStringAtom& name) {
           return isNoneColorant(name) || seen.insert(colorantAtom(name)).second;
         });
}

bool printerTakesInks(const PDPSPrintPortImpl& port, const Space& inks) {
  const PrintParamsRec& params = port.job.params;
  const BXAtom first = colorantAtom(inks.colorants[0]);
  const bool isSeparation = inks.family == Space::separation;
  if (!inks.base || !inks.tint || port.out.level() < (!isSeparation ? 3 : params.separationsEPS ? 1 : 2))
    return false;
  if ((port.out.level() == 1 && inks.base->family == Space::lab) || !hasSoundColorants(inks) ||
      !printerTakesCalibration(*inks.base))
    return false;
  if (isSeparation && (first == atoms::None || first == atoms::All)) return true;
  return keepsSpotInks(port, inks);
}

/* Whether color values are sent unchanged in a device space, without the profile of their own space. */
bool wantsDeviceColors(const PDPSPrintPortImpl& port) {
  const PrintParamsRec& params = port.job.params;
  return port.out.level() == 1 || port.flattening ||
         (params.useColorMgmtMethod && !port.conversionSpace()->profile);
}

/* Whether the values of a calibrated space are proportional to light. */
bool isLinear(const color::Profile& profile) {
  const auto* gray = std::get_if<color::CalGray>(&profile.parts());
  const auto* rgb = std::get_if<color::CalRgb>(&profile.parts());
  return gray ? gray->gamma == 1 : rgb && std::ranges::count(rgb->gamma, 1.0f) == 3;
}

/* Returns `space` with device color in place of calibrated color, if the job wants that. Lab stays, and so
 * does linear color, which would print much too dark. LanguageLevel 1 has no calibrated RGB. */
ColorSpaceRef UncalibratedColorSpace(const PDPSPrintPortImpl& port, const ColorSpaceRef& space) {
  if (!wantsDeviceColors(port)) return space;
  return withProcessSpace(space, [&](const ColorSpaceRef& process) {
    const bool stays = !process->profile || process->family == Space::lab ||
                       (port.out.level() > 1 && isLinear(*process->profile));
    return stays ? process : deviceSpaceBehind(*process);
  });
}

/* Whether a flattened page sends colors of this process space unchanged. DeviceGray is right everywhere. */
bool matchesFlattenedImages(const PDPSPrintPortImpl& port, const Space& process) {
  return !process.profile && (process.family == Space::gray || process.family == port.flattenerSpace->family);
}

/* A printer that lacks a spot ink mixes it from the alternate space. On a flattened page, gives the ink an
 * alternate with the colors that it has in the flattened images, or a frame would show around them. */
ColorSpaceRef mixedAsInImages(PDPSPrintPortImpl& port, const ColorSpaceRef& space) {
  if (space->family == Space::indexed) {
    const ColorSpaceRef base = mixedAsInImages(port, space->base);
    return base == space->base
               ? space
               : QELNewIndexedColorSpace(base, space->table, space->entries, space->bytesPerEntry);
  }
  if (!port.flattening || space->family != Space::separation || matchesFlattenedImages(port, *space->base))
    return space;
  for (const auto& [ink, mixed] : port.mixedInks)
    if (ink == space) return mixed;
  const graphics::IntRect tints{0, 0, 256, 1};
  const int colors = port.flattenerSpace->NumComponents();
  const graphics::ImageRef paper = blankImage(port.flattenerSpace, tints), plate = blankImage(space, tints);
  std::fill_n(paper->row(0), tints.width() * colors, port.flattenerSpace->family <= Space::rgb ? 255 : 0);
  std::iota(plate->row(0), plate->row(0) + tints.width(), uint8_t{0});
  const graphics::ImageRef mixed = QELNewCompositeServer({paper, plate})->ConvertCompositeToProcess();
  require(static_cast<bool>(mixed), err::outOfMemory);
  const graphics::FunctionRef tint =
      QELNewSampledFunction({{0, 1}}, std::vector<graphics::Interval>(colors, {0, 1}),
                            {.sizes = {tints.width()}, .samples = {mixed->parts.buffer}});
  const ColorSpaceRef alternate = deviceSpaceBehind(*port.flattenerSpace);
  port.mixedInks.emplace_back(
      space, QELNewSeparation2ColorSpace(space->colorants[0], alternate, tint, space->isSpot, 0));
  return port.mixedInks.back().second;
}

/* Chooses the output space for a process space, or an Indexed space based on one. */
OutputColorSpace chooseForProcess(PDPSPrintPortImpl& port, const ColorSpaceRef& space) {
  const PrintParamsRec& params = port.job.params;
  const Space& process = *withoutIndexes(space);
  const ColorSpaceRef& target = port.conversionSpace();
  const bool isIndexed = space->family == Space::indexed;
  OutputColorSpace output = asItIs(UncalibratedColorSpace(port, space));
  if (params.useColorMgmtMethod && target->profile) {
    output = convertedToDevice(target);
  } else if (params.useProofProfile) {
    output = {true, target, target};
  } else if (port.flattening) {
    /* On a flattened page, convert paths and text to the color space of the flattened images, so that no
     * seam shows between them. */
    if (!matchesFlattenedImages(port, process)) output = convertedToDevice(port.flattenerSpace);
  } else if (!printerTakesCalibration(process)) {
    output = convertedToDevice(deviceSpaceBehind(process));
  }
  if (output.convert && ColorSpaceEqual(*output.convSpace, *space)) output.convert = false;
  if (port.out.level() > 1) return output;
  if (!output.convert && (isIndexed || process.family == Space::lab))
    return convertedToDevice(deviceSpaceBehind(process));
  output.writeSpace = deviceSpaceBehind(*output.writeSpace);
  return output;
}

/* Chooses the output space for a Separation or DeviceN space that is not sent to the printer. Its colors
 * are converted to its alternate space. */
OutputColorSpace AlternateConversionSpaces(PDPSPrintPortImpl& port, const Space& inks) {
  const bool hasAlternate = inks.base && inks.base->family != Space::lab;
  OutputColorSpace output = chooseForProcess(port, hasAlternate ? inks.base : deviceSpaceBehind(inks));
  output.convert = true;
  return output;
}

}  // namespace

ColorSpaceRef withDefaultProfile(const PDPSPrintPortImpl& port, const ColorSpaceRef& space) {
  const graphics::ColorOptions options = port.colorOptions();
  const graphics::ProfileRef profiles[] = {options.gray, options.rgb, options.cmyk};
  const bool hasDefaults = std::ranges::any_of(profiles, [](const auto& profile) { return bool(profile); });
  if (!hasDefaults || port.job.plates.onHost() || !processSpaceBehind(*space)) return space;
  /* Flattened images mix their inks without default spaces. */
  const Space& inks = *withoutIndexes(space);
  if (port.flattening && !inks.isProcess() && printerTakesInks(port, inks)) return space;
  return withProcessSpace(space, [&](const ColorSpaceRef& process) {
    const bool isDevice = !process->profile && process->family <= Space::cmyk;
    const CQELColorSpace byDefault =
        isDevice ? colorState().spaces.GetICCSpace(profiles[process->family]) : CQELColorSpace();
    return byDefault ? byDefault : process;
  });
}

const Space* processSpaceBehind(const Space& given) {
  const Space* space = &given;
  while (space && !space->isProcess()) space = space->base.get();
  return space;
}

ColorSpaceRef deviceSpaceBehind(const Space& given) {
  const Space* space = processSpaceBehind(given);
  return newDeviceSpace(!space ? Space::cmyk : space->family == Space::lab ? Space::rgb : space->family);
}

const ColorSpaceRef& withoutIndexes(const ColorSpaceRef& space) {
  return space->family == Space::indexed ? space->base : space;
}

bool keepsSpotInks(const PDPSPrintPortImpl& port, const Space& inks) {
  const PrintJob& job = port.job;
  /* An RGB device has no inks of its own, and would not mix a spot color as the flattener does. */
  const bool areMixed = port.flattening && port.flattenerSpace->family == Space::rgb;
  return !areMixed && !job.params.spotToProcess && !job.params.useProofProfile &&
         !job.plates.HasConvertedPlateColorant(inks);
}

bool isNoneColorant(const CTAVStringAtom& name) {
  return name.text() && std::string_view(name.text()) == "None";
}

bool HasNoneColorant(const Space& space) {
  return space.family == Space::deviceN &&
         std::any_of(space.colorants.begin(), space.colorants.end(), isNoneColorant);
}

OutputColorSpace ChooseOutputColorSpace(PDPSPrintPortImpl& port, const ColorSpaceRef& space) {
  const ColorSpaceRef& inks = withoutIndexes(space);
  if (inks->isProcess()) return chooseForProcess(port, space);
  const bool isFakeGray = inks->colorants[0].text() && inks->colorants[0].text() == fakeGrayInk;
  if (isFakeGray) return convertedToDevice(newDeviceSpace(Space::gray));
  if (printerTakesInks(port, *inks))
    return asItIs(UncalibratedColorSpace(port, mixedAsInImages(port, space)));
  return AlternateConversionSpaces(port, *inks);
}

}  // namespace tovk
