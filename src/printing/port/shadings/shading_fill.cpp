#include "printing/port/print_port.h"

namespace tovk {

void PDPSPrintPortImpl::ShadingFill(graphics::PaintRef) {}

}  // namespace tovk
