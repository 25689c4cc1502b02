/* Pages whose fonts are all embedded. */
#include <thread>

#include "drawn_page.h"
#include "fonts/matching/font_index.h"
#include "fonts/realization/state.h"
#include "fonts/state.h"
#include "tovk/library.h"

using namespace tovk;

namespace {

std::string trueTypeProgram() {
  const std::span<const uint8_t> bytes = findInstalledFont("DejaVuSerif")->program();
  return {bytes.begin(), bytes.end()};
}

Picture drawText(const std::string& program) {
  DrawnPage page(
      "BT /T 12 Tf 1 5 Td (Ag\\344) Tj ET", "",
      {"<</Subtype/TrueType/BaseFont/Own/Encoding/WinAnsiEncoding/FirstChar 65/LastChar 65/Widths[700]"
       "/FontDescriptor<</Flags 32/MissingWidth 500/FontFile2 12 0 R>>>>",
       streamOf("", program)});
  const Picture picture = page.draw(80);
  EXPECT_GT(std::ranges::count(picture.pixels, 0), 100);
  return picture;
}

TEST(EmbeddedFontPages, DoNotListTheInstalledFonts) {
  const std::string program = trueTypeProgram();
  std::thread([&] {
    TOVKInitRec start = {.size = sizeof start, .flags = kTOVKInitNoPlugIns};
    ASSERT_EQ(TOVKInit(&start), 0u);
    EXPECT_EQ(attempt([&] { drawText(program); }), 0u);
    EXPECT_FALSE(block().fonts->installed);
    TOVKTerm();
  }).join();
}

TEST(EmbeddedFontPages, DrawTheSameThroughTemporaryFiles) {
  const Picture fromMemory = drawText(trueTypeProgram());
  const uint32_t filesBefore = realizationState().temporaryFiles.lastNumber;
  PDFontStateSetActive(true);
  EXPECT_EQ(drawText(trueTypeProgram()).pixels, fromMemory.pixels);
  PDFontStateSetActive(false);
  EXPECT_GT(realizationState().temporaryFiles.lastNumber, filesBefore);
}

}  // namespace
