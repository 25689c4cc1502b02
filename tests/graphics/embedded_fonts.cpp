/* Pages whose fonts are all embedded. */
#include <fstream>
#include <iterator>
#include <thread>

#include "drawn_page.h"
#include "fonts/matching/font_index.h"
#include "fonts/realization/state.h"
#include "fonts/state.h"
#include "tovk/library.h"

using namespace tovk;

namespace {

// Looks the font up among the installed ones, so it needs DejaVuSerif and has to be called before
// any check that installed fonts stay unlisted.
std::string trueTypeProgram() {
  const std::span<const uint8_t> bytes = findInstalledFont("DejaVuSerif")->program();
  return {bytes.begin(), bytes.end()};
}

// Widths covers just code 65, the A; g and \344 take the MissingWidth of 500. More than 100 fully
// black pixels show that glyphs were really drawn.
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
  // The new thread starts the library for itself and so begins with font state in which nothing is
  // listed. The program was fetched outside, since fetching it here would itself list the fonts.
  std::thread([&] {
    TOVKInitRec start = {.size = sizeof start, .flags = kTOVKInitNoPlugIns};
    // A failure returns from the lambda, so TOVKTerm is not reached without a successful start.
    ASSERT_EQ(TOVKInit(&start), 0u);
    EXPECT_EQ(attempt([&] { drawText(program); }), 0u);
    EXPECT_FALSE(block().fonts->installed);
    TOVKTerm();
  }).join();
}

TEST(EmbeddedFontPages, DrawTheSameThroughTemporaryFiles) {
  const Picture fromMemory = drawText(trueTypeProgram());
  const uint32_t filesBefore = realizationState().temporaryFiles.lastNumber;
  // Switched off again below, because the setting outlasts this test.
  PDFontStateSetActive(true);
  EXPECT_EQ(drawText(trueTypeProgram()).pixels, fromMemory.pixels);
  PDFontStateSetActive(false);
  // Without this, equal pixels would prove nothing, as the second drawing might have come from
  // memory too.
  EXPECT_GT(realizationState().temporaryFiles.lastNumber, filesBefore);
}

/* Producers that do not know the characters of a subset let ToUnicode repeat the codes. */
TEST(EmbeddedFontPages, DrawLettersThatToUnicodeCallsLineEnds) {
  std::ifstream source("/usr/share/fonts/type1/urw-base35/C059-Bold.t1", std::ios::binary);
  std::string program((std::istreambuf_iterator<char>(source)), {});
  const std::string usual = "/Encoding StandardEncoding def";
  // Fills the encoding with .notdef and puts the letter A at code 13. If the file or the usual
  // line is absent, find gives npos and replace throws, so the test cannot go on with an unchanged
  // font.
  program.replace(program.find(usual), usual.size(),
                  "/Encoding 256 array 0 1 255 {1 index exch /.notdef put} for dup 13 /A put readonly def");
  // The string holds code 13, which the bfrange maps to U+000D, a line end. The glyph must be
  // drawn all the same.
  DrawnPage page("BT /T 20 Tf 1 2 Td (\\r) Tj ET", "",
                 {"<</Subtype/Type1/BaseFont/Own/FirstChar 13/LastChar 13/Widths[700]/ToUnicode 13 0 R"
                  "/FontDescriptor<</Flags 32/FontFile 12 0 R>>>>",
                  streamOf("", program),
                  streamOf("",
                           "begincmap 1 begincodespacerange <00> <FF> endcodespacerange "
                           "1 beginbfrange <00> <FF> <0000> endbfrange endcmap")});
  EXPECT_GT(std::ranges::count(page.draw(80).pixels, 0), 100);
}

}  // namespace
