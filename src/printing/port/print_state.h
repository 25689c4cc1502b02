/* The printer's graphics state, as far as the port has written it. An empty value means unknown, so the
 * next value that is set is always written. The state that callers have requested is kept separately, in
 * the port's base class StatePort. Both states are saved and restored together. */
#pragma once

#include <optional>

#include "graphics/interpreter/bounds.h"
#include "platform/graphics/ports/state_port.h"
#include "printing/fonts/job_fonts.h"
#include "printing/port/plates.h"

namespace tovk {

/* The current color. */
struct PaintRecord {
  graphics::PaintRef paint;      /* null if unknown */
  graphics::Matrix matrix;       /* maps a pattern or shading to device space */
  graphics::ColorSpaceRef space; /* the current color space; null if unknown */
  std::vector<float> values;
  bool withNzopmsc = false;
  PlateStates plateStates = {};
};

struct FontRecord {
  FontSelection font;
  graphics::Matrix matrix;
};

struct PrintGStateRec {
  graphics::Matrix matrix;
  graphics::Rect clipBox = unboundedRect; /* bounding box of the clip, in device space */
  /* How many steps and points of the current path have been written. */
  size_t pathSteps = 0, pathPoints = 0;

  std::optional<double> lineWidth, miterLimit, flatness, smoothness;
  std::optional<graphics::LineCap> lineCap;
  std::optional<graphics::LineJoin> lineJoin;
  std::optional<std::pair<std::vector<double>, double>> dash;
  std::optional<bool> strokeAdjust, overprint;
  std::optional<color::Intent> intent;
  PaintRecord color;
  std::optional<FontRecord> font;
  /* In the halftone and the functions below, a null reference means the device default. */
  std::optional<graphics::HalftoneRef> halftone;
  std::optional<graphics::FunctionRef> blackGeneration, undercolorRemoval;
  std::optional<graphics::FunctionList> transfer;

  /* The flags below say where the PostScript that is being written will run. */
  bool colorForbidden = false; /* true in an uncolored pattern cell or a cached Type 3 glyph */
  bool inPatternCell = false;
  bool inGlyph = false;
  bool isHidden = false; /* true in a form that the client's OPI procedure has replaced */

  bool setsDeviceFunctions() const { return !colorForbidden && !inPatternCell && !inGlyph; }
};

}  // namespace tovk
