/* Color separations. In host-based separation, each plate is a grayscale job with its own stream: paths
 * and graphics state go to all plates, and each gets its own tints and painting operators. */
#pragma once

#include <array>
#include <functional>
#include <optional>
#include <span>

#include "platform/graphics/color_space.h"
#include "support/memory.h"
#include "tovk/pd/printing.h"

namespace tovk {

struct _t_PDPrintController;
class PDPSPrintPortImpl;

/* The job's copy of the client's plate list. */
class PlateSet {
 public:
  /* `list` may be null. Raises err::badParameter for an invalid list or more than kPDMostPlates plates. */
  PlateSet(const PrintPlateListRec* list, bool onHost);

  /* Whether separation is host-based. Otherwise the plates only describe the device's colorants. */
  bool onHost() const { return onHost_; }
  bool empty() const { return plates_.empty(); }
  size_t size() const { return plates_.size(); }
  const PrintPlateRec& operator[](size_t index) const { return plates_[index]; }
  auto begin() const { return plates_.begin(); }
  auto end() const { return plates_.end(); }

  /* Returns null if no plate has this colorant. */
  const PrintPlateRec* FindPlate(BXAtom colorant) const;
  /* Returns the plate of the first colorant of a Separation or DeviceN space, or null. */
  const PrintPlateRec* FindPlateForColorSpace(const graphics::ColorSpace& space) const;
  /* Whether any colorant of the space is to be converted to process colors. */
  bool HasConvertedPlateColorant(const graphics::ColorSpace& space) const;

 private:
  void NormalizePlateStates();

  Vector<PrintPlateRec> plates_;
  bool onHost_ = false;
};

/* Calls `write` with the index of each plate that prints, while the job's output goes to that plate alone. */
void forEachPlate(_t_PDPrintController& job, const std::function<void(size_t plate)>& write);
void PSWritePlateColorComments(_t_PDPrintController& job, int32_t pageNumber);

/* Whether a color has a tint for a plate. `unnamed` means that the color space does not include the
 * plate's ink. */
enum class PlateState : uint8_t {
  unnamed,
  painted,
  zeroProcessTint /* a component of DeviceCMYK that is 0, which overprint mode 1 does not paint */
};
using PlateStates = std::array<PlateState, kPDMostPlates>;

/* The effect of a painting operator on a plate. */
enum class PlateStatus : uint8_t { paints, knocksOut, untouched };
/* Returns the effect of painting on a plate in `state`, given the port's overprint settings. */
PlateStatus plateStatusOf(PlateState state, const PDPSPrintPortImpl& port);

/* Returns the index of the component that paints the plate, or -1. NeedsPlateConversion must be false for
 * `space`. */
int PlateColorantIndex(const PrintPlateRec& plate, const graphics::ColorSpace& space);
/* For images and shadings: the plates that colors of the space can paint. */
PlateStates PlateStatesForColorSpace(const PDPSPrintPortImpl& port, const graphics::ColorSpace& space);
/* Whether colors of the space must be converted to `port.conversionSpace()` (CMYK or gray) before they are
 * split into plates. */
bool NeedsPlateConversion(const PDPSPrintPortImpl& port, const graphics::ColorSpace& space);

/* One color split into plates. A tint runs from 0 (no ink) to 1 (full ink). */
struct PlateColor {
  PlateStates states = {};
  std::array<float, kPDMostPlates> tints = {};
};
PlateColor splitIntoPlates(PDPSPrintPortImpl& port, graphics::ColorSpaceRef space, std::vector<float> values);

}  // namespace tovk
