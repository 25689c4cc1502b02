/* The graphics state of the PDF standard as the interpreter keeps it, and the stack of q and Q.
 *
 * "Base space" is the user space in which a machine starts: default user space for a page, pattern space
 * for a cell. Only the port holds the transformation from base space to the device. */
#pragma once

#include <array>

#include "graphics/color/color_record.h"
#include "graphics/interpreter/bounds.h"
#include "graphics/resources/resource.h"
#include "graphics/text/render_mode.h"
#include "platform/graphics/ports/port.h"

struct PDFontRec;

namespace tovk {

class Function;
class Halftone;
class SoftMask;

struct DashPattern {
  static constexpr size_t maxLengths = 24;
  float phase = 0;
  uint32_t count = 0;
  std::array<float, maxLengths> lengths = {};

  void sendTo(graphics::Port& port) const {
    port.SetLineDash(phase, {lengths.begin(), lengths.begin() + count});
  }
  friend bool operator==(const DashPattern&, const DashPattern&) = default;
};

struct TextParameters {
  PDFontRec* font = nullptr; /* belongs to the document */
  float fontSize = 0;
  float charSpacing = 0;
  float wordSpacing = 0;
  float horizontalScale = 1; /* as a fraction */
  float leading = 0;         /* the operand of TL: how far T* moves down */
  float rise = 0;
  TextRenderMode renderMode = TextRenderMode::fill;
  bool knockout = true;

  graphics::Matrix lineMatrix;
  /* The origin of the next glyph, in user space. The text matrix is lineMatrix with this point as its
   * translation. */
  graphics::Point position;

  bool fills() const { return static_cast<int>(renderMode) % 2 == 0; }
  bool strokes() const {
    return static_cast<int>(renderMode) % 4 == 1 || static_cast<int>(renderMode) % 4 == 2;
  }
  bool clips() const { return renderMode >= TextRenderMode::fillClip; }
};

/* Which of the two colors the port has as its one current color. */
enum class InstalledColor : uint8_t { none, fill, stroke };

struct IEGStateRec : BXAlloc {
  graphics::Matrix ctm;                      /* user space to base space */
  graphics::Rect clipBounds = unboundedRect; /* bounding box of the clip, in base space */

  IEColorRec fill;
  IEColorRec stroke;
  InstalledColor installedColor = InstalledColor::none;

  float lineWidth = 1;
  float miterLimit = 10;
  graphics::LineCap lineCap = graphics::LineCap::butt;
  graphics::LineJoin lineJoin = graphics::LineJoin::miter;
  DashPattern dash;

  graphics::BlendMode blendMode = graphics::BlendMode::normal;
  Resource<SoftMask> softMask;
  graphics::Matrix softMaskMatrix; /* the CTM when the mask was set */
  bool softMaskIsShape = false;
  bool alphaIsShape = false;

  color::Intent intent = color::Intent::relativeColorimetric;
  int32_t overprintMode = 0;
  bool strokeAdjust = false;
  float flatness = 1;
  float smoothness = -1; /* negative: never set */
  Resource<Function> blackGeneration;
  Resource<Function> undercolorRemoval;
  std::array<Resource<Function>, 4> transfer;
  Resource<Halftone> halftone;
  std::array<int32_t, 2> halftonePhase = {};

  TextParameters text;

  bool colorIgnored = false; /* in an uncolored pattern cell, or in a glyph after d1 */
  /* In a pattern cell: flatness, smoothness, halftone and transfer are not sent to the port. */
  bool patternCell = false;
  bool inGlyph = false; /* in a Type 3 glyph: halftone and transfer are not sent to the port */

  graphics::Rect userClipBounds() const { return unmapBounds(clipBounds, ctm); }
  /* Multiplies the CTM as the cm operator does. Returns false, and empties clipBounds, when the CTM becomes
   * singular: nothing can be visible then. */
  bool IEGStateConcat(const graphics::Matrix& matrix);
  /* Intersects clipBounds with `rect`, which is in user space, after growing it by `margin` in base space. */
  void IEGStateUpdateClipBounds(const graphics::Rect& rect, double margin = 0) {
    clipBounds = clipBounds & outset(ctm.map(rect), margin);
  }
  bool hasInitialLineStyle() const;
  /* All that a tiling pattern's cell inherits from the content that uses the pattern; for comparing. */
  auto lineStyle() const { return std::tuple(lineWidth, miterLimit, lineCap, lineJoin, dash, strokeAdjust); }
  /* After this, the next mark sends its color to the port again. */
  void ForgetInstalledColor() { installedColor = InstalledColor::none; }
  bool setsDeviceParameters() const { return !colorIgnored && !patternCell && !inGlyph; }
  /* Resets to alpha 1, no soft mask and the Normal blend mode, as at the start of a group or a pattern
   * cell. */
  void ResetTransparency();
};

/* Whether alpha or the blend mode makes the state transparent. The soft mask is not considered. */
inline bool IPStateIsTransparent(const IEGStateRec& state) {
  return state.fill.alpha != 1 || state.stroke.alpha != 1 || state.blendMode != graphics::BlendMode::normal;
}

/* The q/Q stack, copy-on-write: a saved state shares its record with the current state until the current
 * state is changed. Records never move in memory, and later saves reuse them. */
class IEGStackRec {
 public:
  IEGStackRec();

  const IEGStateRec& Top() const { return top_->state; }
  IEGStateRec& ChangeTop() {
    if (top_->sharingSaves) unshare();
    return top_->state;
  }
  void Push();
  /* Raises err::invalidRestore when nothing is saved. */
  void Pop();
  size_t depth() const { return depth_; }

 private:
  struct Level : BXAlloc {
    IEGStateRec state;
    size_t sharingSaves = 0; /* how many saved states are this record too */
  };
  void unshare();

  Vector<std::unique_ptr<Level>> gstatePool;
  size_t topIndex_ = 0;
  Level* top_ = nullptr;
  size_t depth_ = 0;
};

/* Converts between rendering intents and their names. An unknown value gives RelativeColorimetric. */
color::Intent RenderIntentFromName(BXAtom name);
BXAtom RenderIntentToAtom(color::Intent intent);

/* Sends the blend mode, line parameters, flatness, smoothness, halftone and transfer of `state` to `port`. */
void IPMachineApplyStrokeParams(const IEGStateRec& state, graphics::Port& port, bool zeroWidthLines);

}  // namespace tovk
