/* Shadings: axial, radial, function-based and meshes. */
#pragma once

#include "platform/graphics/paints/paint.h"

namespace tovk::graphics {

/* What all shadings have. The functions turn the parameter or the coordinates of a point into its color. */
struct ShadingParts {
  ColorSpaceRef space;
  FunctionList functions; /* one in all, or one per component; a mesh may have none */
  Matrix matrix;          /* from the shading to the paint's space */
  std::vector<float> background;
  std::optional<Rect> box; /* clips the shading and its background */
  bool antiAlias = false;
};

/* A lookup table from a shading's parameter to colors in a surface's inks. Entries are computed on first
 * use. */
class ColorRamp {
 public:
  ColorRamp(const ShadingParts& parts, Interval domain, const ShaderTarget& target);
  bool suits(const ShaderTarget& target) const { return inks_ == target.inks && options_ == target.options; }

  /* `part` runs from 0 to 1 along the domain; NaN counts as 0. */
  const uint8_t* at(double part) const {
    const int step = part > 0 ? static_cast<int>(std::min(part, 1.0) * steps + 0.5) : 0;
    if (!known_[step]) [[unlikely]]
      compute(step);
    return &colors_[static_cast<size_t>(step) * inkCount_];
  }

 private:
  static constexpr int steps = 1024;
  void compute(int step) const;

  const FunctionList functions_;
  const Interval domain_;
  const Inks inks_;
  const ColorOptions options_;
  const int inkCount_;
  const Converter converter_;
  mutable std::vector<uint8_t> colors_;
  mutable bool known_[steps + 1] = {};
};

class Shading : public Paint {
 public:
  const ShadingParts parts;

  std::unique_ptr<Shader> shader(const ShaderTarget& target) const final;
  /* Like `shader`, but without clipping to the shading's BBox. */
  virtual std::unique_ptr<Shader> unboundedShader(const ShaderTarget& target) const = 0;

  /* Returns the color ramp of the functions, cached for the most recent target. `domain` must be the same
   * in every call. */
  std::shared_ptr<const ColorRamp> ramp(Interval domain, const ShaderTarget& target) const;

 protected:
  Shading(Type type, ShadingParts given) : Paint(type, given.space), parts(std::move(given)) {}
  /* Whether the functions have `inputs` inputs, and together one output for each color component. */
  static bool suits(const ShadingParts& parts, int inputs);

 private:
  mutable std::shared_ptr<const ColorRamp> ramp_;
};

class AxialShading : public Shading {
 public:
  struct Axis {
    Point start, end;
    Interval domain;
    bool extendStart = false, extendEnd = false;
  };
  static TAVRef<AxialShading> make(ShadingParts parts, const Axis& axis);
  const Axis axis;
  std::unique_ptr<Shader> unboundedShader(const ShaderTarget& target) const override;

  AxialShading(ShadingParts parts, const Axis& axis) : Shading(axialShading, std::move(parts)), axis(axis) {}
};

class RadialShading : public Shading {
 public:
  struct Circles {
    Point start;
    double startRadius = 0;
    Point end;
    double endRadius = 0;
    Interval domain;
    bool extendStart = false, extendEnd = false;
  };
  static TAVRef<RadialShading> make(ShadingParts parts, const Circles& circles);
  const Circles circles;
  std::unique_ptr<Shader> unboundedShader(const ShaderTarget& target) const override;

  RadialShading(ShadingParts parts, const Circles& circles)
      : Shading(radialShading, std::move(parts)), circles(circles) {}
};

class FunctionShading : public Shading {
 public:
  static TAVRef<FunctionShading> make(ShadingParts parts, const Matrix& fromDomain, const Rect& domain);
  const Matrix fromDomain;
  const Rect domain;
  std::unique_ptr<Shader> unboundedShader(const ShaderTarget& target) const override;

  FunctionShading(ShadingParts parts, const Matrix& fromDomain, const Rect& domain)
      : Shading(functionShading, std::move(parts)), fromDomain(fromDomain), domain(domain) {}
};

/* Packed vertices, as mesh shadings of PDF files have them. */
struct MeshSource {
  CTAVSharedBuff data;
  int coordinateBits = 8;
  Interval x, y;
  int componentBits = 8;
  std::vector<Interval> colors;
  int flagBits = 0; /* 0 for a lattice mesh, which has no edge flags */
  /* Null, or an Indexed space whose base is the shading's space; vertices then hold indexes into it. */
  ColorSpaceRef palette;
};

class MeshShading : public Shading {
 public:
  enum Kind { triangles = 4, lattice = 5, coonsPatches = 6, tensorPatches = 7 };
  static TAVRef<MeshShading> make(ShadingParts parts, Kind kind, MeshSource source, int verticesPerRow = 0);
  const Kind kind;
  const MeshSource source;
  const int verticesPerRow;
  std::unique_ptr<Shader> unboundedShader(const ShaderTarget& target) const override;

  MeshShading(ShadingParts parts, Kind kind, MeshSource source, int verticesPerRow)
      : Shading(kind == lattice ? latticeShading : meshShading, std::move(parts)),
        kind(kind),
        source(std::move(source)),
        verticesPerRow(verticesPerRow) {}
};

}  // namespace tovk::graphics
