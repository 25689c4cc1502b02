/*
 * Writes the page information below the bleed box: file name and page number at the left, the date
 * at the right and, if the client has plates, a plate name on a second line. PrintMarksPageInfo
 * prepares the strings once and repeats them in the ink of each plate that it labels, so that they
 * appear on those separations. The text goes through showLine, which picks a font, places the
 * glyphs and shows them in the color that the caller has set beforehand.
 */
#include <algorithm>

#include "document/document.h"
#include "fonts/font_sets.h"
#include "frame/bindings/gv.h"
#include "frame/bindings/qel.h"
#include "printing/error_codes.h"
#include "printing/job/comments.h"
#include "printing/job/marks.h"
#include "printing/port/print_port.h"
#include "support/time/clock.h"
#include "text/engine/bidi.h"

namespace tovk {
namespace {

using graphics::Point;
using graphics::Port;

constexpr double textSize = 6, indent = 18;

// Each byte becomes one UTF-16 unit, which is right only for ASCII.
String16 widened(std::string_view ascii) { return {ascii.begin(), ascii.end()}; }

/* Returns Courier, or a font that covers the script of `text`. Returns null if none is found. */
gv::FontRef PrintMarksPageInfoFont(std::u16string_view text) {
  constexpr int32_t lastScript = 31;
  const TAVRef<gv::FontSet> fonts = PDGetGVFontSet();
  if (!fonts) return {};
  const int32_t script = BXTextGetBestScript(TextHolder(textFromUnits(text)).get(), gv::scriptOther);
  gv::FontRef font;
  // Other values go straight to plain Courier, which is also the fallback when no font is found
  // for the script.
  if (script > gv::scriptOther && script <= lastScript)
    font = fonts->FindFont("Courier", static_cast<gv::WritingScript>(script));
  return font ? font : fonts->FindFontSimple("Courier");
}

/* Shows one line of text whose baseline begins at `start`, in the port's user space. Shows nothing if no
 * font is found. */
void showLine(Port& port, std::u16string_view text, Point start) {
  const gv::FontRef font = PrintMarksPageInfoFont(text);
  if (!font) return;
  std::vector<graphics::Glyph> glyphs;
  // Glyphs are placed from left to right, so the characters must be in visual order first. Widths
  // are for a text size of 1: a width of 0.6 moves `start` by 3.6 points.
  for (const char16_t character : visualOrderOf(text)) {
    glyphs.push_back({font->glyphOfCharacter(character), start});
    start.x += font->width(glyphs.back().id) * textSize;
  }
  const CGVText line = GVNewText(font, {textSize, 0, 0, -textSize, 0, 0}, std::move(glyphs));
  require(static_cast<bool>(line), err::outOfMemory);
  port.Show({line}, Port::showFill, {});
}

String16 informationText(PDPage page) {
  const TextHolder name(BXTextNew());
  PDDocGetFileNameText(PDPageGetDoc(page), name.get());
  // PDPageGetNumber counts from 0, so the first page is shown as 1.
  return String16(textUnits(name.get())) + widened(" " + std::to_string(PDPageGetNumber(page) + 1));
}

String16 dateOfPrinting(const PrintClientRec& client) {
  // The client's text replaces the local date and time entirely.
  if (client.pageInfoDateProc) {
    const TextHolder text(BXTextNew());
    client.pageInfoDateProc(text.get());
    return String16(textUnits(text.get()));
  }
  BXTimeRec now = {};
  BXGetLocalTimeRec(&now);
  return widened(dateText(now) + " " + timeText(now) + " ");
}

String16 message(BXErrorCode code) {
  char text[64];
  return widened(BXGetErrorString(code, text, sizeof text));
}

void showPlateName(Port& port, const graphics::Rect& box, BXAtom colorant) {
  constexpr BXErrorCode names[] = {err::cyanLabel, err::magentaLabel, err::yellowLabel, err::blackLabel};
  // Process names have a column each, so they stay legible when the plates are laid over each
  // other. A spot name begins 18 points right of the middle, whichever spot ink it names.
  constexpr double places[] = {indent, 70, 138, 204};
  const double y = box.y0 - 10;
  if (const int index = processIndexOf(colorant); index >= 0)
    return showLine(port, message(err::processInkLabel) + message(names[index]), {box.x0 + places[index], y});
  const TextHolder name(BXTextFromEncoded(atomText(colorant).data(), PDGetHostEncoding()));
  showLine(port, textUnits(name.get()), {(box.x0 + box.x1) / 2 + indent, y});
}

}  // namespace

void PrintMarksPageInfo(Port& port, const graphics::Rect& box, PDPage page, const PrintClientRec& client) {
  constexpr size_t widestDate = 216;
  const String16 information = informationText(page), date = dateOfPrinting(client);
  // Reserves 4 points a character plus 10, where Courier takes 3.6 at this size. A date of 20
  // characters begins 90 points from the right edge; from 52 characters on, the limit of 216
  // applies.
  const auto dateWidth = static_cast<double>(std::min(4 * date.size() + 10, widestDate));
  auto showInformation = [&] {
    showLine(port, information, {box.x0 + indent, box.y0 - 4});
    showLine(port, date, {box.x1 - dateWidth, box.y0 - 4});
  };
  if (platesOf(client).empty()) {
    // Gray 0 is black. The color is not restored here, but by the saved state in PrintMarksDraw.
    setMarkColor(port, QELNewBaseColorSpace(graphics::ColorSpace::gray, 0), {0});
    showInformation();
  }
  for (const PrintPlateRec& plate : platesOf(client)) {
    // Process plates are labeled whatever their state, spot plates only if they print.
    if (!IsProcessColorantName(plate.colorant) && plate.state != kPDPlatePrints) continue;
    const SavedPortState saved(port);
    setMarkColor(port, markInk(plate.colorant), {1});
    // The information is painted in the same place for each plate, so without overprint a later
    // ink would knock out the earlier ones.
    port.SetOverPrint(true);
    showPlateName(port, box, plate.colorant);
    showInformation();
  }
}

}  // namespace tovk
