#include "printing/port/images/image_emission.h"

namespace tovk {

void EmitImage(PDPSPrintPortImpl&, const PlacedImage&) {}

void EmitMaskedImage(PDPSPrintPortImpl& port, const PlacedImage& image, const PlacedImage&) {
  EmitImage(port, image);
}

}  // namespace tovk
