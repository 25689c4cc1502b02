#include "printing/port/print_port.h"
#include "printing/port/text/outlines.h"

namespace tovk {

void PDPSPrintPortImpl::Show(const graphics::TextList& texts, ShowMode mode, const Matrix& toUser) {
  guarded([&] { paintOutlines(*this, texts, mode, toUser); });
}

void PDPSPrintPortImpl::TextClip(const graphics::TextList& texts) {
  guarded([&] {
    NewPath();
    addOutlines(*this, texts, {});
    if (!state().path.empty()) Clip();
    NewPath();
  });
}

}  // namespace tovk
