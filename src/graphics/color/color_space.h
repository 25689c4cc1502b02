/* PDF color spaces as cached resources. This is the one reader of color space objects.
 *
 * A ColorSpace holds the graphics layer's space, and adds what the interpreter needs: the PDF family, the
 * ranges of the operands, the initial color, and tests for black and white that need no color conversion.
 * Each family has a subclass, here or in process_spaces.h; Family() tells which. */
#pragma once

#include <array>
#include <span>

#include "graphics/color/function.h"

namespace tovk {

using ColorComponents = std::array<float, qel::mostComponents>;

class ColorSpace;

/* Builds a color space from a family name, an array, or an ICC profile stream. The names __WorkingGray,
 * __WorkingRGB and __WorkingCMYK stand for the thread's working spaces. The result is never empty; a bad
 * object raises. */
Resource<ColorSpace> ColorSpaceResCreate(KelObj object);

class ColorSpace : public CachedRes {
 public:
  static constexpr BXAtom kind = atoms::ColorSpace;
  static constexpr auto create = ColorSpaceResCreate;

  size_t memorySize() const override;

  /* DeviceGray, DeviceRGB, DeviceCMYK, CalGray, CalRGB, Lab, ICCBased, Indexed, Separation, DeviceN or
   * Pattern. */
  BXAtom Family() const { return family_; }
  bool isDevice() const {
    return family_ == atoms::DeviceGray || family_ == atoms::DeviceRGB || family_ == atoms::DeviceCMYK;
  }
  /* The number of operands of a color; 0 for Pattern. */
  int components() const { return components_; }

  /* The default Decode range of a component in images. Color operands are clamped to the same range. */
  qel::Interval DefaultDecode(int component) const { return space->GetRange(component); }
  std::vector<qel::Interval> DefaultDecode() const;

  /* Copies the operands of a color operator, each clamped to its range. Raises err::wrongColorOperandCount
   * for the wrong number of them, and then changes nothing. */
  void ReadColor(std::span<const float> operands, ColorComponents& color) const;
  /* Sets `color` to the initial color that the cs and CS operators select. */
  virtual void InitialColor(ColorComponents& color) const;
  /* Both return false where the answer would need a color conversion, as for Lab and DeviceN. */
  virtual bool IsBlack(const float* /* color */) const { return false; }
  virtual bool IsWhite(const float* /* color */) const { return false; }

  const CQELColorSpace space; /* empty only for Pattern */
  /* True when this space substitutes for a device space, because it was made from a working space, an
   * output intent or a printer profile. */
  bool isWorkingSpace = false;

 protected:
  ColorSpace(BXAtom family, CQELColorSpace space);
  /* Whether the first `count` components are all within 0.001 of `target`. */
  static bool allNear(const float* color, int count, float target);

 private:
  const BXAtom family_;
  const int components_;
};

/* Returns the space that a name alone describes: a device space, a working space or Pattern. */
Resource<ColorSpace> namedColorSpace(BXAtom name);
/* Returns DeviceGray, DeviceRGB or DeviceCMYK for 1, 3 or 4 components; raises for any other number. */
Resource<ColorSpace> deviceColorSpace(int components);

class ICCBasedCS : public ColorSpace {
 public:
  ICCBasedCS(CQELColorSpace space, Resource<ColorSpace> alternate)
      : ColorSpace(atoms::ICCBased, std::move(space)), alternate(std::move(alternate)) {}
  bool IsBlack(const float* color) const override { return alternate->IsBlack(color); }
  bool IsWhite(const float* color) const override { return alternate->IsWhite(color); }

  const Resource<ColorSpace> alternate; /* a device space, CalGray, CalRGB or Lab */
};

/* Makes an ICCBased space that has no PDF object; its alternate is the device space. Empty for an empty
 * profile. */
Resource<ColorSpace> ColorSpaceFromProfile(const CQELColorProfile& profile);

/* A working space of the color settings. Its family is ICCBased. */
class WorkingCS : public ICCBasedCS {
 public:
  explicit WorkingCS(const CQELColorSpace& space);
  void InitialColor(ColorComponents& color) const override;
};

class IndexedCS : public ColorSpace {
 public:
  IndexedCS(CQELColorSpace space, Resource<ColorSpace> base)
      : ColorSpace(atoms::Indexed, std::move(space)), base(std::move(base)) {}
  bool IsBlack(const float* color) const override { return base->IsBlack(lookUp(*color).data()); }
  bool IsWhite(const float* color) const override { return base->IsWhite(lookUp(*color).data()); }
  /* The color of an index, in the base space. */
  ColorComponents lookUp(float index) const;

  const Resource<ColorSpace> base;
};

/* An Indexed space whose base is DeviceN. It carries two other forms of its palette, from which printing
 * chooses. */
class DuotoneCS : public IndexedCS {
 public:
  DuotoneCS(CQELColorSpace space, Resource<ColorSpace> base);

  /* The palette, converted to the alternate space of the DeviceN base. */
  const CQELColorSpace alternateIndexed;
  const CQELColorSpace reducedIndexed; /* the palette without the colorants named None */
};

class SeparationCS : public ColorSpace {
 public:
  SeparationCS(CQELColorSpace space, Resource<ColorSpace> alternate, Resource<Function> tintTransform)
      : ColorSpace(atoms::Separation, std::move(space)),
        alternate(std::move(alternate)),
        tintTransform(std::move(tintTransform)) {}
  bool IsBlack(const float* color) const override;
  bool IsWhite(const float* color) const override;

  const Resource<ColorSpace> alternate;
  const Resource<Function> tintTransform;
};

/* The Colorants dictionary of a DeviceN space. */
class DeviceNColorants : public CachedRes {
 public:
  static constexpr BXAtom kind = atoms::A;
  static Resource<DeviceNColorants> create(KelObj dict);

  Vector<Resource<ColorSpace>> entries; /* Separation spaces */
};

/* The Process dictionary of a DeviceN space. */
class DeviceNComponents : public CachedRes {
 public:
  static constexpr BXAtom kind = atoms::C;
  static Resource<DeviceNComponents> create(KelObj dict);

  Resource<ColorSpace> processSpace;
  Vector<BXAtom> names; /* the colorant name of each component of processSpace */
};

struct DeviceNAttributes {
  Resource<DeviceNColorants> colorants; /* may be empty, as may `process` */
  Resource<DeviceNComponents> process;
  bool isNChannel = false;
};

class DeviceNCS : public ColorSpace {
 public:
  DeviceNCS(CQELColorSpace space, Resource<ColorSpace> alternate, Resource<Function> tintTransform,
            DeviceNAttributes attributes)
      : ColorSpace(atoms::DeviceN, std::move(space)),
        alternate(std::move(alternate)),
        tintTransform(std::move(tintTransform)),
        attributes(std::move(attributes)) {}

  const Resource<ColorSpace> alternate;
  const Resource<Function> tintTransform;
  const DeviceNAttributes attributes;
};

class PatternCS : public ColorSpace {
 public:
  explicit PatternCS(Resource<ColorSpace> underlying)
      : ColorSpace(atoms::Pattern, {}), underlying(std::move(underlying)) {}
  void InitialColor(ColorComponents& color) const override;

  const Resource<ColorSpace> underlying; /* the color space of uncolored patterns; may be empty */
};

/* Sets `color` to the initial color of a graphics-layer space, which depends only on its family. */
void QELInitialColor(const qel::ColorSpace& space, ColorComponents& color);

}  // namespace tovk
