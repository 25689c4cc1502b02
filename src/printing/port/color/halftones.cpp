/*
 * Writes halftones as PostScript dictionaries, either those that the document sets or the screens
 * configured for the job's plates. A document halftone is first tested against what the printer's
 * language level can take, and the default is put in its place if it fails. It is then written as
 * a reference where possible and otherwise inline, and a halftone with one entry per colorant
 * repeats this path for each entry. The port's written state records the last document halftone,
 * so that setting it again writes nothing. In host-based separation, each plate gets a halftone of
 * its own.
 */
#include "printing/port/color/halftones.h"

#include <algorithm>

#include "graphics/resources/halftone.h"
#include "printing/port/data_writers.h"
#include "printing/port/functions/functions.h"
#include "printing/port/print_port.h"
#include "printing/port/resources.h"

namespace tovk {
namespace {

using graphics::HalftoneRef;

// These values are compared with the type of a halftone and also written as its HalftoneType, so
// they must keep the PostScript numbers.
enum HalftoneType {
  spotScreen = 1,
  thresholdString = 3,
  perColorant = 5,
  thresholdArray = 6,
  twoSquares = 10,
  twoRectangles = 16
};

// Whether the default must stand in for this halftone, because it is missing, asks for the default
// by name, or cannot be expressed at this language level.
bool IsDefaultHalftone(const PDPSPrintPortImpl& port, const HalftoneRef& halftone) {
  if (!halftone || (halftone->type == spotScreen && !halftone->spot)) return true;
  if (halftone->halftoneName.text() && std::string_view(halftone->halftoneName.text()) == "Default")
    return true;
  switch (halftone->type) {
    // A spot function maps the two coordinates of a point in the cell to one value; a function of
    // another shape cannot be used.
    case spotScreen: return halftone->spot->GetDimIn() != 2 || halftone->spot->GetDimOut() != 1;
    case perColorant: return port.out.level() == 1 && !port.job.params.type5HalftonesAtLevel1;
    // A threshold array that fits in a string can be sent as type 3, which LanguageLevel 2 has. A
    // longer one needs type 6, and so LanguageLevel 3.
    case thresholdArray: return port.out.level() < (isReusable(*halftone) ? 2 : 3);
    default: return port.out.level() < 3;
  }
}

// Leaves one halftone on the operand stack, for a dictionary entry or for pdf_sethalftone to take.
void WriteHalftone(PDPSPrintPortImpl& port, const HalftoneRef& halftone) {
  const Resource<Halftone> source = Resource<Halftone>::ofContainer(halftone.get());
  if (!source || !EmitPSRef(port, source->object(), ResKind::halftone)) WriteHalftoneInline(port, halftone);
}

void WriteHalftoneType1(PDPSPrintPortImpl& port, const graphics::Halftone& halftone) {
  port.out.print("/HalftoneType 1 /Frequency %F /Angle %F\n/SpotFunction ", halftone.frequency,
                 halftone.angle);
  WritePSFunction(port, halftone.spot, ResKind::spotFunction);
  if (halftone.accurateScreens) port.out.print("/AccurateScreens true ");
}

// Each entry goes through WriteHalftone, so one that the printer cannot take becomes the default
// without affecting the others.
void WriteHalftoneType5(PDPSPrintPortImpl& port, const graphics::Halftone& halftone) {
  port.out.print("/HalftoneType 5\n/Default ");
  WriteHalftone(port, halftone.standard);
  for (const auto& colorant : halftone.colorants) {
    port.out.print("%N", colorant.first.text());
    WriteHalftone(port, colorant.second);
  }
}

void writeThresholds(PSOutput& out, const graphics::Halftone& halftone) {
  // Type 6 reads its thresholds from a file and type 3 from a string, so the form of the data
  // decides the number written. Types 10 and 16 keep theirs.
  const bool asString = isReusable(halftone);
  out.print("/HalftoneType %d ",
            asString && halftone.type == thresholdArray ? thresholdString : halftone.type);
  out.print(halftone.type == twoSquares ? "/Xsquare %d /Ysquare %d\n" : "/Width %d /Height %d\n",
            halftone.width, halftone.height);
  if (halftone.secondWidth && halftone.secondHeight)
    out.print("/Width2 %d /Height2 %d\n", halftone.secondWidth, halftone.secondHeight);
  out.print("/Thresholds ");
  if (asString) return PSWriteStreamAsString(out, {halftone.thresholds.data(), halftone.thresholds.size()});
  EncodingWriter data(out, compressingChain(out));
  data.stream().Write(halftone.thresholds.data(), halftone.thresholds.size());
  data.PSWriteBufferAsStringProc();
  if (!out.compresses) out.print("0 () /SubFileDecode filter ");
}

// A plate whose colorant has no entry of its own gets the standard halftone.
const HalftoneRef& halftoneOfPlate(const graphics::Halftone& halftone, BXAtom plate) {
  for (const auto& colorant : halftone.colorants)
    if (colorantAtom(colorant.first) == plate) return colorant.second;
  return halftone.standard;
}

// A frequency or angle of -1 means unset, and one of them is enough to leave the plate without a
// screen.
bool hasScreen(const PrintPlateRec& plate) {
  return plate.state == kPDPlatePrints && plate.frequency != -1 && plate.angle != -1;
}

void writeScreen(PSOutput& out, const PrintPlateRec& plate) {
  out.print("<< /HalftoneType 1 /Frequency %F /Angle %F /SpotFunction /Round /Function findRes >>\n",
            plate.frequency, plate.angle);
}

void PSWritePlateScreens(PrintJob& job) {
  forEachPlate(job, [&](size_t plate) {
    // Only a PostScript comment is written here, so the printer's own halftone stays in force for
    // this plate.
    if (!hasScreen(job.plates[plate])) return job.out.print("%% Plate %d using built-in halftone\n", plate);
    job.out.print("%% Plate %d Default Halftone\n", plate);
    writeScreen(job.out, job.plates[plate]);
    job.out.print("pdf_sethalftone\n");
  });
}

// Combines the screens of all inks in one dictionary for composite output. Inks without a screen
// fall under Default, which repeats the first screen found. If no ink has a screen, nothing is
// written.
void PSWriteType5Halftone(PSOutput& out, const PlateSet& inks) {
  const auto first = std::find_if(inks.begin(), inks.end(), hasScreen);
  if (first == inks.end()) return;
  out.print("<< /HalftoneType 5\n");
  for (const PrintPlateRec& ink : inks) {
    if (!hasScreen(ink)) continue;
    out.print("%N", ink.colorant);
    writeScreen(out, ink);
  }
  out.print("/Default ");
  writeScreen(out, *first);
  out.print(">> pdf_sethalftone\n");
}

}  // namespace

// Whether the thresholds can be held in a string, which can be read repeatedly, unlike inline file
// data. A per-colorant halftone qualifies only if every part does.
bool isReusable(const graphics::Halftone& halftone) {
  if (halftone.type != perColorant)
    return halftone.type != twoRectangles && halftone.thresholds.size() < longestPSString;
  return isReusable(*halftone.standard) &&
         std::all_of(halftone.colorants.begin(), halftone.colorants.end(),
                     [](const auto& colorant) { return isReusable(*colorant.second); });
}

void WriteHalftoneInline(PDPSPrintPortImpl& port, const HalftoneRef& halftone) {
  PSOutput& out = port.out;
  // This also covers null, so the code below can dereference the halftone.
  if (IsDefaultHalftone(port, halftone)) return out.write("_defaulthalftone ");
  out.print("<< ");
  if (const char* name = halftone->halftoneName.text(); name && *name) out.print("/HalftoneName %N", name);
  if (halftone->type == spotScreen)
    WriteHalftoneType1(port, *halftone);
  else if (halftone->type == perColorant)
    WriteHalftoneType5(port, *halftone);
  else
    writeThresholds(out, *halftone);
  if (halftone->transfer) {
    out.print("/TransferFunction ");
    WritePSFunction(port, halftone->transfer, ResKind::transferFunction);
  }
  PSWriteDictEnd(out);
}

void PDPSPrintPortImpl::SetHalftone(HalftoneRef halftone) {
  if (!job.params.emitHalftones || !written().setsDeviceFunctions()) return;
  guarded([&] {
    // When split by plate, the type 5 dictionary itself is never written, so the LanguageLevel 1
    // limit on it does not apply. Each plate's own entry is still tested when it is written.
    const bool byPlate = job.plates.onHost() && halftone && halftone->type == perColorant;
    // All forms of the default become null, so changing from one to another writes nothing.
    if (!byPlate && IsDefaultHalftone(*this, halftone)) halftone = {};
    if (written().halftone == halftone) return;
    auto set = [&](const HalftoneRef& chosen) {
      WriteHalftone(*this, chosen);
      out.print("pdf_sethalftone\n");
    };
    if (byPlate)
      forEachPlate(job, [&](size_t plate) { set(halftoneOfPlate(*halftone, job.plates[plate].colorant)); });
    else
      set(halftone);
    written().halftone = halftone;
  });
}

void WritePlateHalftones(PDPSPrintPortImpl& port) {
  if (port.job.plates.onHost())
    PSWritePlateScreens(port.job);
  else
    PSWriteType5Halftone(port.out, port.job.plates);
}

}  // namespace tovk
