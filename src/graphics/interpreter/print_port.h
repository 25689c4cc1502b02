/* What the PostScript print port can do beyond other ports. The interpreter reaches it through
 * IPMachine::printPort. */
#pragma once

#include "platform/graphics/ports/state_port.h"
#include "tovk/kel.h"

namespace tovk {

struct IETextInstance;

/* The metrics of one Type 3 glyph, in glyph space. */
struct Type3GlyphMetrics {
  double width;
  graphics::Rect bounds; /* bounding box of the glyph's marks */
};

/* The glyphs of a Type 3 font, for a port that writes them as PostScript procedures. The glyphs set no
 * color. */
class Type3Source {
 public:
  virtual graphics::Matrix fontMatrix() const = 0;
  virtual bool hasGlyph(uint8_t code) = 0;
  virtual Type3GlyphMetrics measure(uint8_t code) = 0;
  /* Runs the glyph procedure into the port, whose user space must be glyph space. */
  virtual void paint(uint8_t code) = 0;

 protected:
  ~Type3Source() = default;
};

class PrintPort : public graphics::StatePort {
 public:
  /* `opi` is the OPI entry of an image or form. Returns whether that image or form (the OPI proxy) is to
   * be drawn; only then is EndOPI called. */
  virtual bool StartOPI(KelObj opi) = 0;
  virtual void EndOPI(KelObj opi) = 0;
  virtual void DoPSXObject(KelObj stream) = 0;
  /* Fills a rectangle of user space with the current color. */
  virtual void RectFill(const graphics::Rect& rect) = 0;
  /* Returns true when the port has written the form itself, so that its content is not to be run. */
  virtual bool DoFormXObject(KelObj form) = 0;
  /* Shows Type 3 text in the current color. Returns false if the glyphs are to be run one by one instead. */
  virtual bool ShowType3(const IETextInstance& text, Type3Source& glyphs) = 0;
  /* The space that the port converts colors to; empty when it has none. */
  virtual graphics::ColorSpaceRef conversionSpace() const = 0;
};

}  // namespace tovk
