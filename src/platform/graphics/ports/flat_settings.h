/* How a page with transparency is flattened. */
#pragma once

#include "platform/graphics/ports/display_list.h"

namespace tovk::graphics {

/* For printers that trap: they want to know what went into a picture. */
class FlattenerEvents {
 public:
  virtual ~FlattenerEvents() = default;
  /* A list for the marks that `picture` shows, attached to that paint; empty when nobody asks. */
  virtual TAVRef<DisplayListPort> NewTrappingDataPort(int state, Paint& picture) = 0;
};

struct FlatSettings : TAVObject {
  enum Options : uint32_t {
    textAsOutlines = 0x1,
    preserveOverprint = 0x10, /* opaque marks overprint in the target, and are not mixed into pictures */
    strokesAsOutlines = 0x20,
    allPictures = 0x40 /* nothing but pixels */
  };
  uint32_t options = 0;
  float resolution = 300;     /* of the pictures, in dots per inch */
  float pathResolution = 800; /* to which the outlines of strokes are exact */
  int64_t maxImageSize = 0;   /* bytes of one picture; 0 for no limit of the caller's */

  /* A picture that shows more marks than this is a complex region: it takes in the opaque marks on top too.
   */
  std::optional<size_t> complexRegionMarks;
  bool clipsPictures = false;        /* to the boxes of their marks, so that more of the page stays vectors */
  FlattenerEvents* events = nullptr; /* outlives the settings */
};
using FlatSettingsRef = TAVRef<FlatSettings>;

}  // namespace tovk::graphics
