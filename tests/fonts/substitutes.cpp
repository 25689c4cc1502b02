/* Fonts that stand in for others, and what features do to glyphs. */
#include <filesystem>
#include <fstream>

#include "fonts/font_sets.h"
#include "frame/bindings/gv.h"
#include "masters.h"
#include "small_font.h"
#include "support/os/file.h"

using namespace tovk;

namespace {

// The program calls itself "Squares"; the copy is what gives it the wanted name.
CGVFontDict squares(const char* name = "Squares", bool cidKeyed = false) {
  return GVFontDictNewCopiedFont(gv::Font::fromBytes(makeFont(cidKeyed), {}), {name});
}

TEST(FontSubstitutes, FauxFontsHaveExactlyTheWidths) {
  const CGVFontSet set = GVFontSetNew();
  gv::FauxValues faux;
  gv::GlyphNames names;
  names['a'] = "A";
  names['b'] = "B";
  faux.widths['a'] = 500;
  faux.widths['b'] = 175;
  faux.encoding = GVEncodingNewFromGlyphNames(names, false);
  EXPECT_FALSE(GVFontDictNewFauxFont({}, faux, set, {"Missing"}));

  for (const char* name : {"Helvetica", "Times-BoldItalic"}) set->AddFont(squares(name));
  const CGVFontDict font = GVFontDictNewFauxFont({gv::serif | gv::italic, 140}, faux, set, {"Missing"});
  ASSERT_TRUE(font);
  EXPECT_EQ(font->GetFontName(), "Missing");
  EXPECT_EQ(font->GetFontTechnology(), gv::technologyType1);
  EXPECT_EQ(font->GetNthDefaultT1EncGlyphName('b'), "B");
  const uint32_t a = font->glyphOfName("A"), b = font->glyphOfName("B");
  // A was 250 wide and is stretched to twice that. B goes from 350 to 175, which is half.
  EXPECT_NEAR(font->width(a), 0.5, 1e-9);
  EXPECT_NEAR(font->width(b), 0.175, 1e-9);
  EXPECT_NEAR(font->box(b).x1, 0.15, 1e-9); /* B was 350 wide, and drawn up to 300 */
  // Narrowing leaves the height of 300 alone. Boxes have y pointing down, so the top is negative.
  EXPECT_NEAR(font->box(b).y0, -0.3, 1e-9);
  EXPECT_TRUE(font->program().empty());
  EXPECT_NEAR(GVFontDictNewCopiedFont(font, {"Again"})->width(b), 0.175, 1e-9);
}

/* TeX Live installs an old font that is really called "Courier", and has no euro sign. */
TEST(FontSubstitutes, OldFontsDoNotTakeStandardNames) {
  const CGVFontSet machine = GVFontSetNew();
  machine->AddDirectories({"/usr/share/fonts"});
  const CGVFontDict dingbats = machine->FindFontSimple("D050000L", nullptr, gv::technologyType1);
  ASSERT_TRUE(dingbats);
  std::string program(reinterpret_cast<const char*>(dingbats->program().data()), dingbats->program().size());
  // Both strings have 19 characters, thanks to the space after Courier, so replacing one by the
  // other moves nothing else in the program.
  const std::string own = "/FontName /D050000L", name = "/FontName /Courier ";
  ASSERT_NE(program.find(own), program.npos);
  program.replace(program.find(own), own.size(), name);
  std::string folder;
  ASSERT_EQ(os::createTemporaryFolder(folder), 0);
  std::ofstream(folder + "/old.t1") << program;

  const CGVFontSet set = GVFontSetNew();
  // The folder with the old font is given first, so order alone would not favor the system's
  // fonts.
  set->AddDirectories({folder, "/usr/share/fonts"});
  // The old font has no euro sign, so a glyph other than 0 means that another font was chosen for
  // Courier.
  EXPECT_NE(set->FindFontSimple("Courier")->glyphOfName("Euro"), 0u);
  std::filesystem::remove_all(folder);
}

/* Chooses the second font for CIDs from 100 on, and gives it single letters. */
struct TwoFonts : gv::CMap {
  // Reads two bytes, the high one first, so the text must have at least two. They pass through
  // uint8_t because a char may be signed, and a byte from 0x80 on would spoil the number. CID 101
  // becomes 'A' + 1, the letter B of the second font.
  Code next(std::string_view text) const override {
    const auto cid =
        static_cast<uint32_t>(static_cast<uint8_t>(text[0]) << 8 | static_cast<uint8_t>(text[1]));
    return cid < 100 ? Code{cid, 0, 0, 2} : Code{'A' + cid - 100, 1, 1, 2};
  }
  std::string GetName() const override { return "TwoFonts"; }
  gv::CharacterCollection GetROS() const override { return {"Adobe", "Identity", 0}; }
  bool GetWritingDirection() const override { return false; }
};

TEST(FontSubstitutes, CompositesChooseTheirComponents) {
  const CGVFontDict first = squares("First", true), second = squares("Second");
  const CGVCMap cmap = TAVMake<TwoFonts>();
  // The second font is doubled in size and moved up by 0.1 em; the first is taken as it is.
  const CGVFontDict font =
      GVFontDictNewCompositeFont(cmap, {{first}, {second, {2, 0, 0, 2, 0, 0.1}}},
                                 GVEncodingNewFromGVCMap(GVFontSetNew()->FindCMap("Identity-H")), {"Both"});
  ASSERT_TRUE(font);
  EXPECT_EQ(font->GetFontTechnology(), gv::technologyComposite);
  const CGVFontInstance instance = GVNewFontInstance(font, {}, true, {}, {});
  size_t length;
  // Code 20 is below 100, so it goes to the first font and stays CID 20.
  EXPECT_EQ(instance->GetGlyphID({"\0\x14", 2}, length), 20u);
  const uint32_t b = instance->GetGlyphID({"\0\x65", 2}, length);
  // The index of the component is in the bits above the lower 16, and the component's own glyph is
  // in those. Glyphs of the first font therefore look like plain numbers.
  EXPECT_EQ(b, 0x10000 | second->glyphOfName("B"));
  // 0x70 is 112 and becomes the letter M, which the second font does not have. The result is plain
  // 0, without the index of the component.
  EXPECT_EQ(instance->GetGlyphID({"\0\x70", 2}, length), 0u);
  // B is 0.35 wide, doubled to 0.7. Its height of 0.3 becomes 0.6, and with the shift it reaches
  // from 0.1 to 0.7 above the baseline.
  EXPECT_NEAR(font->width(b), 0.7, 1e-9);
  EXPECT_NEAR(font->box(b).y0, -0.7, 1e-9);
  EXPECT_NEAR(font->box(b).y1, -0.1, 1e-9);          /* moved up */
  EXPECT_NEAR(instance->GetBBox(b).x0, -0.35, 1e-9); /* from the middle, for vertical writing */
  EXPECT_EQ(font->characterOfGlyph(b), U'B');
  // A component without a font makes the whole fail, and so does one that is itself a composite
  // font.
  EXPECT_FALSE(GVFontDictNewCompositeFont(cmap, {{first}, {}}, {}, {}));
  EXPECT_FALSE(GVFontDictNewCompositeFont(cmap, {{font}}, {}, {}));
}

TEST(FontSubstitutes, FeaturesReplaceGlyphs) {
  // Builds a GSUB table by hand. Offsets are counted from the start of the structure that contains
  // them, so adding or removing a word means changing the offsets that reach past it.
  ByteWriter gsub;
  auto words = [&](std::initializer_list<uint32_t> values) {
    for (uint32_t value : values) gsub.u16(value);
  };
  // The header has 10 bytes, the scripts 22 and the features 26, which gives 10, 32 and 58.
  words({1, 0, 10, 32, 58}); /* where scripts, features and lookups are */
  words({1});
  gsub.text("DFLT");
  words({8, 4, 0, 0, 0xFFFF, 2, 0, 1});
  words({2});
  gsub.text("liga");
  words({14});
  gsub.text("vert");
  // The feature liga uses lookup 1 and vert uses lookup 0.
  words({20, 0, 1, 1, 0, 1, 0});
  words({2, 6, 26});
  words({1, 0, 1, 8, 1, 6, 10, 1, 1, 5});                    /* 5 becomes 15 */
  words({4, 0, 1, 8, 1, 8, 1, 14, 1, 1, 7, 1, 4, 9, 2, 15}); /* 7 and 15 become 9 */
  const Vector<uint8_t>& table = gsub.data;
  const gv::Layout layout(table);
  EXPECT_TRUE(layout.has("vert"));
  EXPECT_FALSE(layout.has("smcp"));
  EXPECT_EQ(layout.replaced("vert", 5), 15);
  // The lookup of liga begins with glyph 7, so 5 stays itself.
  EXPECT_EQ(layout.replaced("liga", 5), 5);
  // Glyph 9 needs two steps: vert makes 15 of 5, and then liga joins 7 and 15. A single pass over
  // the given glyphs would miss it.
  EXPECT_EQ(layout.NewFeatureHarvest(std::vector<uint16_t>{5, 7}), (std::vector<uint16_t>{5, 7, 9, 15}));
  // Cuts the table at each possible length. There is no result to compare; reading must just stay
  // inside what is left.
  for (size_t size = 0; size < table.size(); ++size)
    gv::Layout(std::span(table).first(size)).NewFeatureHarvest({});
  // Here each count and offset reads as 65535, far beyond the 4000 bytes.
  std::vector<uint8_t> nonsense(4000, 0xFF);
  gv::Layout(nonsense).NewFeatureHarvest({});
}

TEST(FontSubstitutes, MultipleMasters) {
  const CGVFontSet set = GVFontSetNew();
  const CGVFontDict face = gv::Font::fromBytes(makeMasters(), {});
  ASSERT_TRUE(face);
  ASSERT_EQ(face->GetNumDesignAxes(), 1u);
  EXPECT_NEAR(face->GetDefaultDesignVector().at(0), 500, 0.01);
  EXPECT_NEAR(face->width(face->glyphOfName("A")), 0.4, 1e-9);
  set->AddFont(face);
  // The design value stands between underscores after the name of the font.
  const MMInstance heavy = GVFindFontWithMMInstance(set, "Face_800_");
  // The instance is the installed font itself together with a design vector, not a new font.
  EXPECT_EQ(heavy.font, face);
  EXPECT_EQ(heavy.designVector, std::vector<float>{800});
  const CGVFontInstance instance =
      GVNewFontInstance(face, {1000, 0, 0, 1000, 0, 0}, false, {}, heavy.designVector);
  // The matrix scales to 1000, so widths are in thousandths of an em: 500 at design 800, against
  // 400 at the default of 500.
  EXPECT_NEAR(instance->GetWidth(face->glyphOfName("A")), 500, 1e-6);
  const MMInstance usual = GVFindFontWithMMInstance(set, "Face_500_"); /* exactly the default design */
  const CGVFontInstance usualInstance =
      GVNewFontInstance(face, {1000, 0, 0, 1000, 0, 0}, false, {}, usual.designVector);
  ASSERT_TRUE(usualInstance);
  EXPECT_NEAR(usualInstance->GetWidth(face->glyphOfName("A")), 400, 1e-6);
  // In turn: no design value, no closing underscore, two values for a font with one axis, and a
  // value that is no number.
  for (const char* name : {"Face", "Face_800", "Face_400_500_", "Face_x_"})
    EXPECT_FALSE(GVFindFontWithMMInstance(set, name).font) << name;
}

TEST(FontSubstitutes, InstancesOfMultipleMastersAreNames) {
  const CGVFontSet set = GVFontSetNew();
  set->AddFont(squares("Face"));
  set->AddFont(squares("Face_400_"));
  EXPECT_TRUE(GVFindFontWithMMInstance(set, "Face_400_").font); /* installed as such */
  // These fonts have no design axes. "Face" is installed but names no instance, "Face_500_" asks
  // for a design that Face cannot have, and Nobody is not installed.
  for (const char* name : {"Face", "Face_500_", "Nobody_400_"})
    EXPECT_FALSE(GVFindFontWithMMInstance(set, name).font) << name;
}

TEST(FontSubstitutes, FoldersOfTheCurrentDirectoryAreNotSearched) {
  namespace fs = std::filesystem;
  const fs::path before = fs::current_path(), folder = fs::temp_directory_path() / "tovk-font-folders";
  // The folder has to exist, or a search relative to the current directory would find nothing and
  // the test would prove nothing.
  fs::create_directories(folder / "CIDFont");
  fs::current_path(folder);
  const Vector<String> folders = FontResourceFolders();
  // Restored before the first assertion, so that a failure leaves neither a changed directory nor
  // the folder behind for other tests.
  fs::current_path(before);
  fs::remove_all(folder);
  ASSERT_FALSE(folders.empty());
  for (const String& searched : folders) EXPECT_FALSE(searched.ends_with("/CIDFont"));
  EXPECT_TRUE(PDGetGVFontSet());
  // Repeated calls give the same set, and it is a different one from the set for embedded fonts.
  EXPECT_EQ(PDGetGVFontSet(), PDGetGVFontSet());
  EXPECT_NE(PDGetGVFontSet(), PDGetGVEmbeddedFontSet());
}

}  // namespace
