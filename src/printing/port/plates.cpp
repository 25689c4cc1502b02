/*
 * Holds the plates of a color-separated job and works out what a color means for each of them.
 * PlateSet checks and copies the client's list. splitIntoPlates turns one color into a tint and a
 * state per plate, while PlateStatesForColorSpace gives just the states for a whole space; both
 * ask NeedsPlateConversion before they match colorants. plateStatusOf combines a state with the
 * current overprint settings, and forEachPlate sends output to the stream of each printing plate
 * in turn.
 */
#include "printing/port/plates.h"

#include <algorithm>

#include "printing/job/comments.h"
#include "printing/port/color/color_setting.h"
#include "printing/port/print_port.h"

namespace tovk {
namespace {

using Space = graphics::ColorSpace;

constexpr int blackIndex = 3;

/* Replaces `space` and `values` by the same color in the port's conversion space, which is CMYK or gray. */
void ConvertColorToConversionSpace(const PDPSPrintPortImpl& port, graphics::ColorSpaceRef& space,
                                   std::vector<float>& values) {
  values = graphics::ConvertOneColor(space, port.conversionSpace(), values, port.colorOptions());
  space = port.conversionSpace();
}

}  // namespace

PlateSet::PlateSet(const PrintPlateListRec* list, bool onHost) {
  // An empty list leaves `onHost_` false, even if host-based separation was requested.
  if (!list || list->count == 0) return;
  // The upper limit matters because PlateStates and PlateColor hold kPDMostPlates entries and are
  // indexed by plate.
  require(list->count > 0 && list->count <= kPDMostPlates && list->plates);
  plates_.assign(list->plates, list->plates + list->count);
  onHost_ = onHost;
  for (const PrintPlateRec& plate : plates_)
    require(plate.processIndex >= -1 && plate.processIndex <= blackIndex);
  if (onHost) NormalizePlateStates();
}

/* Marks each plate that should print but has no output stream as omitted. */
void PlateSet::NormalizePlateStates() {
  for (PrintPlateRec& plate : plates_)
    if (plate.state == kPDPlatePrints && !plate.stream) plate.state = kPDPlateOmitted;
}

// The first match wins if a colorant is listed twice. The result points into the set, so it must
// not outlive it.
const PrintPlateRec* PlateSet::FindPlate(BXAtom colorant) const {
  const auto found =
      std::find_if(begin(), end(), [&](const auto& plate) { return plate.colorant == colorant; });
  return found == end() ? nullptr : &*found;
}

const PrintPlateRec* PlateSet::FindPlateForColorSpace(const Space& space) const {
  return FindPlate(colorantAtom(space.colorants[0]));
}

bool PlateSet::HasConvertedPlateColorant(const Space& space) const {
  return std::any_of(space.colorants.begin(), space.colorants.end(), [&](const CTAVStringAtom& name) {
    const PrintPlateRec* plate = FindPlate(colorantAtom(name));
    return plate && plate->state == kPDPlateToProcess;
  });
}

void forEachPlate(PrintJob& job, const std::function<void(size_t plate)>& write) {
  for (size_t i = 0; i < job.plates.size(); ++i) {
    if (job.plates[i].state != kPDPlatePrints) continue;
    // Each plate that prints must have a stream here, which NormalizePlateStates ensures for
    // host-based lists. The index counts skipped plates too, so it fits the arrays of states and
    // tints.
    const PSOutput::Redirect toPlate(job.out, *job.plates[i].stream);
    write(i);
  }
}

void PSWritePlateColorComments(PrintJob& job, int32_t pageNumber) {
  constexpr int32_t longestLabel = 31;
  const String label = pageLabelText(job.doc(), pageNumber, longestLabel);
  PSOutput& out = job.out;
  forEachPlate(job, [&](size_t index) {
    const BXAtom colorant = job.plates[index].colorant;
    out.print("%%%%PlateColor: %W\n", colorant);
    out.print("PDF begin [/Label %S /PlateColor %S /PAGELABEL PDFMark5 end\n", label, colorant);
    out.print("PELL6_5044_DICT begin\n %N[ ", colorant);
    // After its own colorant, each plate lists the colorants of all plates that print.
    for (const PrintPlateRec& plate : job.plates)
      if (plate.state == kPDPlatePrints) out.print("%N", plate.colorant);
    out.print(" ] SetPlate\nend\n");
  });
}

PlateStatus plateStatusOf(PlateState state, const PDPSPrintPortImpl& port) {
  if (!port.state().overprint)
    return state == PlateState::unnamed ? PlateStatus::knocksOut : PlateStatus::paints;
  // With overprint mode 1, a DeviceCMYK color of 0 0 0 1 leaves the cyan, magenta and yellow
  // plates untouched. In mode 0 they are painted with a tint of 0.
  const bool skipsZero = port.state().overprintMode == 1 && state == PlateState::zeroProcessTint;
  return state == PlateState::unnamed || skipsZero ? PlateStatus::untouched : PlateStatus::paints;
}

bool NeedsPlateConversion(const PDPSPrintPortImpl& port, const Space& space) {
  switch (space.family) {
    case Space::gray: return static_cast<bool>(space.profile);
    case Space::cmyk: return static_cast<bool>(port.conversionSpace()->profile);
    case Space::separation:
    // A color is converted as a whole, so one colorant that goes to process is enough to convert
    // the others with it.
    case Space::deviceN: return port.job.plates.HasConvertedPlateColorant(space);
    // An Indexed space would end up here, so callers pass its base space instead.
    default: return true;
  }
}

int PlateColorantIndex(const PrintPlateRec& plate, const Space& space) {
  if (space.family == Space::gray) return plate.processIndex == blackIndex ? 0 : -1;
  if (space.isProcess()) return plate.processIndex;
  for (size_t i = 0; i < space.colorants.size(); ++i) {
    const BXAtom colorant = colorantAtom(space.colorants[i]);
    // The name All matches every plate only in a Separation space. In DeviceN it is compared like
    // any other name.
    if (colorant == plate.colorant || (colorant == atoms::All && space.family == Space::separation))
      return static_cast<int>(i);
  }
  return -1;
}

PlateStates PlateStatesForColorSpace(const PDPSPrintPortImpl& port, const Space& given) {
  const Space& space = given.family == Space::indexed ? *given.base : given;
  // A color that needs conversion ends up in process inks, so its space counts as process here
  // even if it names spot colorants.
  const bool isProcess = space.isProcess() || NeedsPlateConversion(port, space);
  const bool isBlackOnly = space.family == Space::gray && !space.profile;
  PlateStates states = {};
  for (size_t i = 0; i < port.job.plates.size(); ++i) {
    const PrintPlateRec& plate = port.job.plates[i];
    const bool paints = isBlackOnly ? plate.processIndex == blackIndex
                        : isProcess ? plate.processIndex >= 0
                                    : PlateColorantIndex(plate, space) >= 0;
    if (paints) states[i] = PlateState::painted;
  }
  return states;
}

PlateColor splitIntoPlates(PDPSPrintPortImpl& port, graphics::ColorSpaceRef space,
                           std::vector<float> values) {
  if (space->family == Space::indexed) {
    values = lookUpColor(*space, values[0]);
    space = space->base;
  }
  // Decided before the conversion, so that a zero which only arises from converting another space,
  // such as RGB, still paints in overprint mode 1.
  const bool zeroIsSpecial = space->family == Space::cmyk;
  if (NeedsPlateConversion(port, *space)) ConvertColorToConversionSpace(port, space, values);
  port.job.colors.MarkPlatesUsedByColorSpace(*space, values);
  // Gray runs from black to white but tints from no ink to full ink, so gray 0.25 becomes a black
  // tint of 0.75. MarkPlatesUsedByColorSpace comes first, to get the values as the space defines
  // them.
  if (space->family == Space::gray) values[0] = 1 - values[0];

  PlateColor color;
  for (size_t i = 0; i < port.job.plates.size(); ++i) {
    const PrintPlateRec& plate = port.job.plates[i];
    const int component = PlateColorantIndex(plate, *space);
    /* Gray counts as a process color, so mark every process plate as painted. The cyan, magenta and yellow
     * plates keep their tint of 0. */
    if (space->family == Space::gray && plate.processIndex >= 0) color.states[i] = PlateState::painted;
    if (component < 0) continue;
    color.tints[i] = values[static_cast<size_t>(component)];
    color.states[i] =
        zeroIsSpecial && color.tints[i] == 0 ? PlateState::zeroProcessTint : PlateState::painted;
  }
  return color;
}

}  // namespace tovk
