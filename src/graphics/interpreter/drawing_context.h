/* The output side of a run: the port, the visible area, and the display options. */
#pragma once

#include <array>

#include "graphics/interpreter/bounds.h"
#include "platform/graphics/ports/port.h"

namespace tovk {

/* High-contrast colors that replace the document's colors, for users with low vision. */
struct ColorReplacement {
  bool on = false;
  bool allColors = false; /* false: replace only white page fills and black marks */
  bool lineArt = false;   /* replace the color of line art too, not only of text */
  std::array<float, 3> page = {};
  std::array<float, 3> foreground = {};
};

struct DrawingContext {
  /* A null port, with the options of the thread's preferences. */
  DrawingContext();
  /* Uses the port's current matrix. `bounds` becomes contentBox. deviceBounds is that box, limited to the
   * image of a raster port. */
  explicit DrawingContext(graphics::PortRef port, std::optional<graphics::Rect> bounds = {},
                          double scale = 0);
  /* Copies the options of `other`, for a pattern cell or a soft mask that is recorded on `port`. */
  DrawingContext(const DrawingContext& other, graphics::PortRef port);

  graphics::PortRef port; /* never empty */
  /* From base space (the user space that the run starts in) to the device. */
  graphics::Matrix matrix;
  graphics::Rect deviceBounds = unboundedRect; /* the area being drawn, in base space */
  graphics::Rect contentBox = unboundedRect;   /* the page's crop box or the form's BBox, in base space */
  /* The zoom factor. Together with greekLevel it decides when small text is drawn as gray bars. */
  double scale = 0;

  float greekLevel = 0;
  uint32_t antialiasLevel = 0;           /* bits of graphics::Port::Options */
  bool deviceDependentRendering = false; /* the port may fit filled text to its pixels */
  bool dropsPageClips = false;           /* ignore rectangular clips that lie near the edges of contentBox */
  ColorReplacement replacement;

  /* Nothing in the library sets these. */
  bool imagePlaceholders = false; /* draw black rectangles instead of images */
  bool blackOnly = false;         /* paint every mark in black */
};

/* Returns the color replacement set in the thread's preferences; `on` is false when there is none. */
ColorReplacement PDPrefGetDocColors();

}  // namespace tovk
