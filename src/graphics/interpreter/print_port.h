/* What the PostScript print port can do beyond other ports. The interpreter reaches it through
 * IPMachine::printPort. */
#pragma once

#include "platform/graphics/ports/state_port.h"
#include "tovk/kel.h"

namespace tovk {

class PrintPort : public graphics::StatePort {
 public:
  /* `opi` is the OPI entry of an image or form. Returns whether the proxy is to be drawn; only then EndOPI
   * follows. */
  virtual bool StartOPI(KelObj opi) = 0;
  virtual void EndOPI(KelObj opi) = 0;
  virtual void DoPSXObject(KelObj stream) = 0;
  /* Fills a rectangle of user space with the current color. */
  virtual void RectFill(const graphics::Rect& rect) = 0;
  /* Returns true when the port has written the form itself, so that its content is not to be run. */
  virtual bool DoFormXObject(KelObj form) = 0;
  /* The space that the port converts colors to; empty when it has none. */
  virtual graphics::ColorSpaceRef conversionSpace() const = 0;
};

}  // namespace tovk
