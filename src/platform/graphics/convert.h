/* Converts colors from a color space to the inks of a surface. A surface is a pixel buffer; its inks are
 * its color channels: the process components, then any spot colors.
 *
 * Device colors convert by the formulas of the PDF standard. If the source or the target has an ICC
 * profile, the color engine converts instead; a side without a profile then uses the default profile of
 * its family. A Separation or DeviceN colorant goes to the surface's ink of the same name if there is one,
 * and otherwise through the tint transform. */
#pragma once

#include "platform/color/engine.h"
#include "platform/graphics/raster/surface.h"

namespace tovk::graphics {

struct ColorOptions {
  ProfileRef gray, rgb, cmyk; /* default profiles of device colors; null: the formulas are used */
  ProfileRef destination;     /* the profile of a surface that has a device space */
  color::Intent intent = color::Intent::relativeColorimetric;
  FunctionRef undercolorRemoval, blackGeneration;
  bool keepsNumbers = false;    /* skip conversion within one color family, even if the profiles differ */
  bool ignoresProfiles = false; /* use the formulas for all colors but Lab */
  friend bool operator==(const ColorOptions&, const ColorOptions&) = default;
};

/* A transform made by the registered color engine, which a client may have replaced. */
class EngineTransform : public TAVObject {
 public:
  /* Returns null when there is no engine, or it fails. */
  static TAVRef<EngineTransform> make(const ProfileRef& from, const ProfileRef& to, color::Intent intent);
  ~EngineTransform() override;

  /* Converts one color, whose components span 0 to 65535. */
  void one(uint16_t* in, uint16_t* out) const;
  void row(const uint8_t* in, uint8_t* out, int count) const;

 private:
  const UMVInterface2* engine_ = nullptr;
  UMVTransform* transform_ = nullptr;
  color::Space from_, to_;
};

/* Converts colors between two process spaces (gray, RGB, CMYK or Lab). */
class ProcessConverter {
 public:
  ProcessConverter(const ColorSpaceRef& from, const ColorSpaceRef& to, const ColorOptions& options);

  /* Takes components in the source's ranges, and writes the target's, normalized to 0..1. */
  void one(const float* in, float* out) const;
  void row(const uint8_t* in, uint8_t* out, int count) const;

 private:
  void formula(const float* in, float* out) const;
  void labRow(const uint8_t* in, uint8_t* out, int count) const;

  const ColorSpaceRef from_, to_;
  const int inputs_, outputs_;
  bool copies_ = false;
  TAVRef<EngineTransform> transform_;
  FunctionRef undercolorRemoval_, blackGeneration_;
  /* For L, a and b: maps a byte in the range of the space to one in the engine's range. Made on first use. */
  mutable std::vector<std::array<uint8_t, 256>> labCodes_;
};

class Converter {
 public:
  Converter(const ColorSpaceRef& from, const Inks& to, const ColorOptions& options);

  /* Convert one color, given as the operands of a color operator, to all inks of the surface. `exact`
   * writes values from 0 to 1, `one` writes bytes. */
  void exact(const float* in, float* out) const;
  void one(const float* in, uint8_t* out) const;
  /* Converts 8-bit pixels. Samples span the range of their component; indexes are not scaled. */
  void ConvertColors(const uint8_t* in, uint8_t* out, int count) const;

  /* One bit for each ink of the surface that this space paints. Overprinting preserves the others. */
  uint64_t named() const { return named_; }
  /* Whether all colorants are None, so that nothing is painted. */
  bool invisible() const { return invisible_; }

 private:
  int inkNamed(const CTAVStringAtom& colorant, const ColorSpace& source, const Inks& to) const;
  bool matchColorants(const ColorSpace& source, const Inks& to);
  void fromBytes(const uint8_t* in, uint8_t* out) const;
  void lookUpRow(const uint8_t* in, uint8_t* out, int count) const;
  /* These two take at most 256 pixels. */
  void processRow(const uint8_t* in, uint8_t* out, int count) const;
  void tintRow(const uint8_t* in, uint8_t* out, int count) const;

  const ColorSpaceRef from_;
  const int inputs_, inks_, process_;
  const bool additive_;
  std::vector<int> inkOf_; /* for each colorant, the index of its ink on the surface, or -1 */
  bool all_ = false, invisible_ = false;
  bool darkens_ = false; /* the surface is a single colorant, whose tint is 1 - gray */
  uint64_t named_ = 0;
  std::vector<Converter> channels_;         /* one for each NChannel colorant; their results are multiplied */
  std::vector<ProcessConverter> processes_; /* at most one: from `from_`, or its base or alternate */
  mutable std::vector<uint8_t> table_; /* a lookup table for a space of one component, made on first use */
};

/* Converts one color between two spaces. */
std::vector<float> ConvertOneColor(const ColorSpaceRef& from, const ColorSpaceRef& to,
                                   const std::vector<float>& color, const ColorOptions& options);

}  // namespace tovk::graphics
