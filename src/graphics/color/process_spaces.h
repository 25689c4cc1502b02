/* The color space families that are not defined in terms of another space: the three device spaces, CalGray,
 * CalRGB and Lab. */
#pragma once

#include "graphics/color/color_space.h"
#include "graphics/color/profiles.h"

namespace tovk {

/* A gray or RGB space: its components are amounts of light, so all 0 is black and all 1 is white. */
class AdditiveCS : public ColorSpace {
 public:
  bool IsBlack(const float* color) const override { return allNear(color, components(), 0); }
  bool IsWhite(const float* color) const override { return allNear(color, components(), 1); }

 protected:
  using ColorSpace::ColorSpace;
};

class DeviceGrayCS final : public AdditiveCS {
 public:
  DeviceGrayCS()
      : AdditiveCS(atoms::DeviceGray, QELNewBaseColorSpace(qel::ColorSpace::gray, deviceSpaceFlags)) {}
};

class DeviceRGBCS final : public AdditiveCS {
 public:
  DeviceRGBCS()
      : AdditiveCS(atoms::DeviceRGB, QELNewBaseColorSpace(qel::ColorSpace::rgb, deviceSpaceFlags)) {}
};

class DeviceCMYKCS final : public ColorSpace {
 public:
  DeviceCMYKCS()
      : ColorSpace(atoms::DeviceCMYK, QELNewBaseColorSpace(qel::ColorSpace::cmyk, deviceSpaceFlags)) {}
  /* Black is full black ink, or full cyan, magenta and yellow together. */
  bool IsBlack(const float* color) const override { return allNear(color + 3, 1, 1) || allNear(color, 3, 1); }
  bool IsWhite(const float* color) const override { return allNear(color, 4, 0); }
};

class CalGrayCS final : public AdditiveCS {
 public:
  explicit CalGrayCS(const CQELColorProfile& profile)
      : AdditiveCS(atoms::CalGray, QELNewCalColorSpace(profile, calibratedSpaceFlags, {})) {}
};

class CalRGBCS final : public AdditiveCS {
 public:
  explicit CalRGBCS(const CQELColorProfile& profile)
      : AdditiveCS(atoms::CalRGB, QELNewCalColorSpace(profile, calibratedSpaceFlags, {})) {}
};

class LabCS final : public ColorSpace {
 public:
  /* `a` and `b` are the ranges of the second and third component. */
  LabCS(const CQELColorProfile& profile, qel::Interval a, qel::Interval b)
      : ColorSpace(atoms::Lab, QELNewCalColorSpace(profile, calibratedSpaceFlags, {{0, 100}, a, b})) {}
};

}  // namespace tovk
