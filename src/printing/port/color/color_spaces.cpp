/* All colors are sent as device colors. */
#include "printing/port/color/color_spaces.h"

#include "graphics/error_codes.h"
#include "printing/port/print_port.h"

namespace tovk {

using Space = graphics::ColorSpace;

OutputColorSpace ChooseOutputColorSpace(PDPSPrintPortImpl&, const graphics::ColorSpaceRef& space) {
  const Space* process = space.get();
  while (!process->isProcess()) process = process->base.get();
  const graphics::ColorSpaceRef device =
      Space::device(process->family == Space::lab ? Space::rgb : process->family);
  const bool convert = space->family > Space::cmyk;
  return {convert, device, convert ? device : space};
}

void WriteColorSpace(PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space) {
  constexpr const char* names[] = {"DeviceGray", "DeviceRGB", "DeviceCMYK"};
  require(space->family <= Space::cmyk);
  port.out.print("[/%s] ", names[space->family]);
}

}  // namespace tovk
