/* Finds the marks (painting operations) of a recorded page, and tells which of them a target without
 * transparency can paint itself. */
#pragma once

#include <map>

#include "platform/graphics/paints/replay_paint.h"
#include "platform/graphics/ports/state_port.h"

namespace tovk::graphics {

struct Mark {
  IntRect box;
  bool opaque;     /* the target port can paint the mark without rasterizing */
  bool colorful;   /* opaque but not of one color: an image, shading or pattern */
  bool overprints; /* overprint is on, so earlier marks show through */
  bool inked;      /* the mark's color differs from blank paper */
};

/* A marked-content sequence: the index range of the marks between BeginGroup and EndGroup. */
struct MarkGroup {
  size_t first, end;
};

/* Whether a soft mask is an image of single bits: each pixel is painted or not. */
bool isStencil(const Paint& mask);

/* The color spaces of the open transparency groups, from the outermost inwards. A color is converted to the
 * space of the innermost group, and then from each group's space to that of the next group outside. */
class GroupSpaces {
 public:
  void open(const ColorSpaceRef& space, bool isolated);
  void close() {
    if (!spaces_.empty()) spaces_.pop_back();
  }
  /* Returns the color in `target`, the space of the page. */
  std::vector<float> convert(const ConstantPaint& color, const ColorSpaceRef& target,
                             const ColorOptions& options) const;
  /* Whether colors of this family are converted to another one on their way to that of the page. */
  bool change(ColorSpace::Family family, ColorSpace::Family target) const;

 private:
  std::vector<ColorSpaceRef> spaces_; /* null for a group without a space of its own */
};

/* A port that draws nothing, but records the bounds and kind of each mark. */
class MarkFinder : public StatePort {
 public:
  MarkFinder(const IntRect& area, const ColorSpaceRef& space) : paper_(space) { changed().clip.box = area; }
  std::vector<Mark> marks;
  std::vector<MarkGroup> groups; /* in the order in which they begin */

  /* Whether the paint has no transparency. An image is opaque unless its space has alpha; a pattern is
   * opaque if all marks of its cell are. */
  bool isOpaque(const Paint& paint) const;

  void Fill() override { addPath(0); }
  void EOFill() override { addPath(0); }
  void Stroke() override { addPath(strokeReach()); }
  void DrawImage(ImageRef image, const Matrix& matrix, uint32_t flags) override;
  void ShadingFill(PaintRef shading) override;
  void Show(const TextList& texts, ShowMode mode, const Matrix& matrix) override;

  void Clip() override { clipTo(boxOf(state().path, state().matrix)); }
  void EOClip() override { Clip(); }
  void TextClip(const TextList& texts) override;

  void StartTransparencyGroup(const Rect& bounds, ColorSpaceRef space, bool isolated, bool knockout) override;
  void EndTransparencyGroup() override;

  void BeginGroup(const CTAVStringAtom& tag, CTAVContainer properties) override;
  void EndGroup(const CTAVStringAtom& tag) override;

 private:
  enum class Kind { transparent, colorful, plain };

  bool isNeutral() const { return state().alpha == 1 && state().blend == BlendMode::normal; }
  Kind kindOf(const Paint* color, const Paint* mask) const;
  bool isChangedByGroups(const Paint& paint) const;
  bool isOpaque(const PatternPaint& pattern) const;
  double strokeReach() const;

  void addPath(double reach);
  void add(Rect box, Kind kind, double reach = 0);
  bool isInked() const;
  void clipTo(const Rect& box) { changed().clip.box = changed().clip.box & pixelsOf(box); }
  Rect boundsOf(const TextList& texts, const Matrix& matrix);

  const ColorSpaceRef paper_;
  std::vector<bool> asOne_; /* whether each open transparency group must be composited as a unit */
  GroupSpaces groupSpaces_;
  std::vector<size_t> openGroups_; /* indexes in `groups` */
  /* Whether the patterns seen so far are opaque. */
  std::shared_ptr<std::map<const PatternPaint*, bool>> cells_ =
      std::make_shared<std::map<const PatternPaint*, bool>>();
  int depth_ = 0; /* nesting of pattern cells */
  struct ByAddress {
    using Key = std::pair<TAVRef<GlyphSource>, uint32_t>;
    bool operator()(const Key& a, const Key& b) const {
      return std::pair(a.first.get(), a.second) < std::pair(b.first.get(), b.second);
    }
  };
  std::map<ByAddress::Key, Rect, ByAddress> glyphs_; /* the boxes of glyph outlines, in ems */
};

}  // namespace tovk::graphics
