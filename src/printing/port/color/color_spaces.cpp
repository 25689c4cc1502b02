#include "printing/port/color/color_spaces.h"

#include "graphics/color/color_space.h"
#include "printing/port/color/color_setting.h"
#include "printing/port/data_writers.h"
#include "printing/port/functions/functions.h"
#include "printing/port/print_port.h"
#include "printing/port/resources.h"

namespace tovk {
namespace {

using graphics::ColorSpaceRef;
using Space = graphics::ColorSpace;

void writeDeviceSpace(PSOutput& out, const Space& space) {
  constexpr const char* names[] = {"DeviceGray", "DeviceRGB", "DeviceCMYK"};
  require(space.family <= Space::cmyk, err::badColorSpace);
  out.print("[/%s] ", names[space.family]);
}

void writeRealColorants(PSOutput& out, const Space& space) {
  out.print("[");
  for (const CTAVStringAtom& name : space.colorants)
    if (!isNoneColorant(name)) out.print("%S ", name.text());
  out.print("] ");
}

void writeAlternate(PDPSPrintPortImpl& port, const Space& inks) {
  WriteColorSpace(port, inks.base);
  WritePSFunction(port, inks.tint, ResKind::tintTransform);
  port.out.print("] ");
}

/* PostScript does not allow None among DeviceN colorants. Each is replaced by a dummy name that no device
 * has, which makes the printer use the tint transform. */
void writeDeviceN(PDPSPrintPortImpl& port, const Space& space) {
  PSOutput& out = port.out;
  out.print("[/DeviceN [");
  for (size_t i = 0; i < space.colorants.size(); ++i)
    isNoneColorant(space.colorants[i]) ? out.print("(Dummy%d) ", i)
                                       : out.print("%S ", space.colorants[i].text());
  out.print("] ");
  writeAlternate(port, space);
  if (!HasNoneColorant(space)) return;

  /* Write a second DeviceN space without the None colorants. The printer uses this space only if it has
   * all the remaining inks, so the tint transform is a stub. The stub must still be valid, because a
   * printer may call it. */
  out.print("\n[/DeviceN ");
  writeRealColorants(out, space);
  const auto real = std::ssize(space.colorants) -
                    std::count_if(space.colorants.begin(), space.colorants.end(), isNoneColorant);
  out.print("/DeviceGray {%d {pop} repeat 0}]\n", real);
  writeKnownColorantsTest(out, space);
  out.print("{exch} if pop\n");
}

/* Writes the lookup table of an Indexed space. The bytes of a string can only stand for values from 0 to
 * 1, so a string is written if all base components have that range, and a procedure otherwise. */
void PSWriteIndexedLookup(PSOutput& out, const Space& space) {
  const int components = space.base->NumColorComponents();
  bool hasUnitRanges = true;
  for (int c = 0; c < components; ++c) hasUnitRanges &= space.base->GetRange(c) == graphics::Interval{0, 1};
  if (hasUnitRanges) {
    Vector<uint8_t> table;
    for (int entry = 0; entry < space.entries; ++entry)
      std::copy_n(space.table.data() + entry * space.bytesPerEntry, components, std::back_inserter(table));
    PSWriteString(out, table);
  } else {
    out.print("{{");
    for (int entry = 0; entry < space.entries; ++entry) {
      for (const float value : lookUpColor(space, static_cast<float>(entry))) out.print("%F ", value);
      out.print("\n");
    }
    out.print("} 0 %d 4 3 roll limit cvi %d mul %d getinterval aload pop} bind", space.entries - 1,
              components, components);
  }
}

void WriteIndexedColorSpace(PDPSPrintPortImpl& port, const Space& space) {
  port.out.print("[/Indexed ");
  WriteColorSpace(port, space.base);
  port.out.print("%d\n", space.entries - 1);
  PSWriteIndexedLookup(port.out, space);
  port.out.print("]\n");
}

bool goesAsDeviceSpace(const PDPSPrintPortImpl& port, const Space& space) {
  if (space.family > Space::cmyk) return false;
  if (!space.profile || port.trappingProxy || port.out.level() == 1) return true;
  const bool isICCBased = std::holds_alternative<std::monostate>(space.profile->parts());
  const Resource<ColorSpace> source = Resource<ColorSpace>::ofContainer(&space);
  return (isICCBased && port.job.params.emitSCSA) || (source && source->isWorkingSpace);
}

/* Writes the name of a device space, or a reference to a PDF color space that the job has defined in the
 * printer. Returns false, writing nothing, for any other space. */
bool PSWriteColorSpaceOrDevice(PDPSPrintPortImpl& port, const Space& space) {
  if (goesAsDeviceSpace(port, space)) {
    writeDeviceSpace(port.out, space);
    return true;
  }
  const Resource<ColorSpace> source = Resource<ColorSpace>::ofContainer(&space);
  return source && EmitPSRef(port, source->object(), ResKind::colorSpace);
}

/* Defines the space in the printer under a new name /E<number>, and returns the number. */
int32_t RegisterColorSpaceID(PDPSPrintPortImpl& port, const ColorSpaceRef& space) {
  return defineAhead(port, ResKind::colorSpace, [&] {
    WriteColorSpaceBody(port, space);
    return port.job.levels.AddColorSpace(space);
  });
}

}  // namespace

void writeKnownColorantsTest(PSOutput& out, const Space& space) {
  writeRealColorants(out, space);
  out.print("knownColorants? ");
}

void WriteColorSpaceBody(PDPSPrintPortImpl& port, const ColorSpaceRef& space) {
  switch (space->family) {
    case Space::separation:
      port.out.print("[/Separation %S ", space->colorants[0].text());
      return writeAlternate(port, *space);
    case Space::deviceN: return writeDeviceN(port, *space);
    case Space::indexed: return WriteIndexedColorSpace(port, *space);
    default:
      if (goesAsDeviceSpace(port, *space) || !writeCIEBasedSpace(port, *space))
        writeDeviceSpace(port.out, *space);
  }
}

void WriteColorSpace(PDPSPrintPortImpl& port, const ColorSpaceRef& space) {
  if (PSWriteColorSpaceOrDevice(port, *space)) return;
  int32_t number = port.job.levels.FindColorSpace(*space);
  if (number == 0) number = RegisterColorSpaceID(port, space);
  port.out.print("/E%d /ColorSpace findRes ", number);
}

}  // namespace tovk
