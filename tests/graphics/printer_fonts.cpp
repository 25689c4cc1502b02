/* A plain printer gets its text in installed fonts. */
#include "color_objects.h"
#include "graphics/interpreter/machine.h"
#include "platform/fonts/font_instance.h"

using namespace tovk;

namespace {

struct PlainPrinter : qel::Port {
  Type GetPortType() const override { return plainPrinter; }
  // Texts pile up over calls, so the size check below counts whatever the whole drawing shows, not
  // just the last call.
  void Show(const graphics::TextList& shown, ShowMode, const graphics::Matrix&) override {
    texts.insert(texts.end(), shown.begin(), shown.end());
  }
  graphics::TextList texts;
};

TEST(PrinterFonts, TextComesInATemporaryFontUnlessThatIsForbidden) {
  const ObjectsDoc doc({streamOf("", "BT /F 10 Tf (W) Tj ET")},
                       "/Contents 10 0 R/Resources<</Font<</F<</Subtype/Type1/BaseFont/Helvetica>>>>>>");
  // The loop value is both the setting and the expectation: 0 demands a family name starting with
  // ZTR, 1 demands any other.
  for (const uint32_t noBuiltFonts : {0, 1}) {
    const auto printer = TAVMake<PlainPrinter>();
    IPMachine machine(IPParser::make(doc.page()), DrawingContext(printer));
    machine.settings.fontRealizeFlags = noBuiltFonts;
    machine.Draw();
    ASSERT_EQ(printer->texts.size(), 1u);
    const auto& text = static_cast<const gv::Text&>(*printer->texts[0]);
    EXPECT_EQ(text.fontDict->GetFamilyName().starts_with("ZTR"), !noBuiltFonts);
    // Helvetica's W is 944 thousandths of an em wide, and that width must hold whichever font the
    // text ends up in.
    EXPECT_EQ(text.fontDict->width(text.glyphs.at(0).id), 0.944);
  }
}

}  // namespace
