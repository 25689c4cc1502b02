/* How a page with transparency is flattened. A "mark" is one painting operation; a "picture" is an image
 * into which marks are rasterized. */
#pragma once

#include "platform/graphics/ports/display_list.h"

namespace tovk::graphics {

/* Callbacks for printers that do trapping and need to know which marks went into a rasterized picture. */
class FlattenerEvents {
 public:
  virtual ~FlattenerEvents() = default;
  /* Returns a display list, attached to `picture`, that receives the marks shown in it; null when they are
   * not wanted. The built-in flattener passes 0 as `state`. */
  virtual TAVRef<DisplayListPort> NewTrappingDataPort(int state, Paint& picture) = 0;
};

struct FlatSettings : TAVObject {
  enum Options : uint32_t {
    textAsOutlines = 0x1,
    preserveOverprint = 0x10, /* opaque marks overprint in the target instead of being rasterized */
    strokesAsOutlines = 0x20,
    allPictures = 0x40 /* rasterize everything */
  };
  uint32_t options = 0;
  float resolution = 300;     /* of the pictures, in dots per inch */
  float pathResolution = 800; /* precision of stroke outlines, in dots per inch */
  int64_t maxImageSize = 0;   /* maximum bytes per picture; 0: only the built-in limit */
  /* The area of the page in square units, if it is flattened in tiles: they share the pixels that a whole
   * page may have. */
  double tiledArea = 0;

  /* A picture that shows more marks than this counts as a complex region: the opaque marks painted over it
   * are rasterized into the picture too. */
  std::optional<size_t> complexRegionMarks;
  /* Clip pictures to the boxes of their marks, so that more of the page stays vector. */
  bool clipsPictures = false;
  FlattenerEvents* events = nullptr; /* not owned; must outlive the settings */
};
using FlatSettingsRef = TAVRef<FlatSettings>;

}  // namespace tovk::graphics
