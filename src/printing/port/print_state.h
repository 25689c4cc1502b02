/* What the printer's graphics state holds, as far as the port has written it. An empty value is unknown, and
 * is written when it is next set. What callers want is in StatePort's state; the two are saved together. */
#pragma once

#include <optional>

#include "graphics/interpreter/bounds.h"
#include "platform/graphics/ports/state_port.h"
#include "printing/fonts/job_fonts.h"
#include "printing/port/plates.h"

namespace tovk {

/* The current color. */
struct PaintRecord {
  graphics::PaintRef paint;      /* empty: unknown */
  graphics::Matrix matrix;       /* of a pattern or shading, to the device */
  graphics::ColorSpaceRef space; /* the current color space; empty when unknown */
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
  size_t pathSteps = 0, pathPoints = 0;   /* how much of the path the printer has */

  std::optional<double> lineWidth, miterLimit, flatness, smoothness;
  std::optional<graphics::LineCap> lineCap;
  std::optional<graphics::LineJoin> lineJoin;
  std::optional<std::pair<std::vector<double>, double>> dash;
  std::optional<bool> strokeAdjust, overprint;
  std::optional<color::Intent> intent;
  PaintRecord color;
  std::optional<FontRecord> font;
  std::optional<graphics::HalftoneRef> halftone; /* an empty reference is the device's, here and below */
  std::optional<graphics::FunctionRef> blackGeneration, undercolorRemoval;
  std::optional<graphics::FunctionList> transfer;

  /* The context in which the PostScript will run. */
  bool colorForbidden = false; /* in an uncolored pattern cell, or a glyph that is cached */
  bool inPatternCell = false;
  bool inGlyph = false;
  bool isHidden = false; /* in a form that the client's OPI procedure has replaced */

  bool setsDeviceFunctions() const { return !colorForbidden && !inPatternCell && !inGlyph; }
};

}  // namespace tovk
