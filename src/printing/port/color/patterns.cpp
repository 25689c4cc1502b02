#include "printing/port/color/patterns.h"

#include "printing/port/print_port.h"

namespace tovk {

void SetPatternPaint(PDPSPrintPortImpl& port, const graphics::PaintRef&, const graphics::Matrix&) {
  port.out.print("0.5 sg\n");
}

}  // namespace tovk
