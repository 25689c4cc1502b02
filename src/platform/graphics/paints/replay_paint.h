/* Paints that are made by replaying a display list: tiling patterns, and soft masks from transparency
 * groups. */
#pragma once

#include "platform/graphics/ports/display_list.h"

namespace tovk::graphics {

struct PatternTile;

class PatternPaint : public Paint {
 public:
  enum Flags { tilingTypes = 0x700, colored = 0x1000, uncolored = 0x2000 };
  struct Parts {
    TAVRef<DisplayListPort> cell;
    Matrix matrix; /* from pattern space to the space that the paint is used in */
    Rect box;
    double xStep = 1, yStep = 1; /* may be negative */
    PaintRef underlying;         /* the color of an uncolored pattern */
    int64_t serial = 0;          /* identifies the pattern for a client's implementation; not used here */
    uint32_t flags = colored;
    /* Cache of the most recently rendered cell. `make` creates it; paints made from a copy of these parts
     * share it. */
    std::shared_ptr<PatternTile> tile = {};
  };
  static TAVRef<PatternPaint> make(Parts parts);
  const Parts parts;

  std::unique_ptr<Shader> shader(const ShaderTarget& target) const override;
  uint64_t namedInks(const ShaderTarget& target) const override;

  explicit PatternPaint(Parts parts) : Paint(pattern, {}), parts(std::move(parts)) {}
};

class SoftMaskPaint : public Paint {
 public:
  enum Kind { luminosity, alpha };
  struct Parts {
    TAVRef<DisplayListPort> group;
    Matrix matrix; /* the group's Matrix, already applied in its display list */
    Rect box;
    Kind kind = luminosity;
    ColorSpaceRef space;
    std::vector<float> backdrop; /* the backdrop color (BC) of a luminosity mask */
    FunctionRef transfer;
  };
  static TAVRef<SoftMaskPaint> make(Parts parts);
  const Parts parts;

  std::unique_ptr<Shader> shader(const ShaderTarget& target) const override;

  explicit SoftMaskPaint(Parts parts) : Paint(softMask, parts.space), parts(std::move(parts)) {}
};

}  // namespace tovk::graphics
