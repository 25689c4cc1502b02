/* Colors of one space in the inks of a surface.
 *
 * Device colors convert by the formulas of the PDF standard, unless a profile speaks for one side: then the
 * color engine converts, and the other side takes the default profile of its family. Separations go to inks
 * of their own where the surface has them, and through their tint function where it has not. */
#pragma once

#include "platform/color/engine.h"
#include "platform/graphics/raster/surface.h"

namespace tovk::graphics {

struct ColorOptions {
  ProfileRef gray, rgb, cmyk; /* for device colors; none: the formulas */
  ProfileRef destination;     /* what the device colors of the surface mean */
  color::Intent intent = color::Intent::relativeColorimetric;
  FunctionRef undercolorRemoval, blackGeneration;
  bool keepsNumbers = false; /* within one family, whatever the profiles say */
  friend bool operator==(const ColorOptions&, const ColorOptions&) = default;
};

/* A transform of whoever answers for the color engine, which may be a client. */
class EngineTransform : public TAVObject {
 public:
  /* Empty when the engine refuses, or there is none. */
  static TAVRef<EngineTransform> make(const ProfileRef& from, const ProfileRef& to, color::Intent intent);
  ~EngineTransform() override;

  /* One color, each number over its whole range. */
  void one(uint16_t* in, uint16_t* out) const;
  void row(const uint8_t* in, uint8_t* out, int count) const;

 private:
  const UMVInterface2* engine_ = nullptr;
  UMVTransform* transform_ = nullptr;
  color::Space from_, to_;
};

/* From one process family to another. */
class ProcessConverter {
 public:
  ProcessConverter(const ColorSpaceRef& from, const ColorSpaceRef& to, const ColorOptions& options);

  /* Numbers in the source's range become parts of the target's, 0 to 1. */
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
  /* For L, a and b: a byte over the range of the space as a byte over that of the engine. Made on first use.
   */
  mutable std::vector<std::array<uint8_t, 256>> labCodes_;
};

class Converter {
 public:
  Converter(const ColorSpaceRef& from, const Inks& to, const ColorOptions& options);

  /* Numbers as PDF operators give them become all inks of the surface: as parts of their ranges, 0 to 1, or
   * as bytes over them. */
  void exact(const float* in, float* out) const;
  void one(const float* in, uint8_t* out) const;
  /* Pixels of a byte for each component, over its range (indexes as they are). */
  void row(const uint8_t* in, uint8_t* out, int count) const;

  /* The inks that the space speaks of, a bit each. Overprinting leaves the others alone. */
  uint64_t named() const { return named_; }
  /* Colors of inks called None mark nothing. */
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
  std::vector<int> inkOf_; /* where each colorant has an ink of its own; else empty */
  bool all_ = false, invisible_ = false;
  bool darkens_ = false; /* the surface's only ink takes what would be gray */
  uint64_t named_ = 0;
  std::vector<Converter> channels_;         /* of inks that each have a space, mixed by dimming each other */
  std::vector<ProcessConverter> processes_; /* one, of the space itself or its base */
  mutable std::vector<uint8_t>
      table_; /* the results of all 256 values of a single component, once asked for */
};

/* A color of one space in the numbers of another. */
std::vector<float> convertColor(const ColorSpaceRef& from, const ColorSpaceRef& to,
                                const std::vector<float>& color, const ColorOptions& options);

}  // namespace tovk::graphics
