/* System fonts and encodings, over the fonts that ./dev installs and a few made here. */
#include <set>
#include <thread>

#include "../fonts/font_doc.h"
#include "../fonts/masters.h"
#include "../fonts/small_font.h"
#include "content/fonts/font.h"
#include "content/fonts/system/font.h"
#include "content/fonts/system/match_info.h"
#include "fonts/encodings/differences.h"
#include "fonts/error_codes.h"
#include "fonts/matching/name_parser.h"
#include "fonts/realization/glyph_encodings.h"
#include "frame/bindings/gv.h"
#include "objects/accessors.h"
#include "objects/type_tests.h"
#include "support/text/text.h"
#include "tovk/library.h"

namespace tovk {
namespace {

// The result is null when no font fits, and it is borrowed from the list of system fonts, so
// callers neither release it nor use it after the list changes. `type` and `wMode` are there for
// calls whose flags ask for a match on them.
PDSysFont find(const char* name, uint32_t flags = 0, BXAtom type = BXAtomNull, int16_t wMode = 0) {
  const PDEFontAttrs attrs = {.name = atomFromText(name), .type = type, .wMode = wMode};
  return PDFindSysFont(&attrs, sizeof attrs, flags);
}

// PDSysFontGetAttrs has to fill the whole structure, since it starts out uninitialised. For a font
// whose program can't be read the call raises err::noFontAttrs, and nothing is returned.
PDEFontAttrs attrsOf(PDSysFont font) {
  PDEFontAttrs attrs;
  PDSysFontGetAttrs(font, &attrs, sizeof attrs);
  return attrs;
}

// A failed search becomes the text "none", so a table can expect failure like any other name, and
// attrsOf is not called with null.
std::string_view psNameOf(PDSysFont font) { return font ? atomText(attrsOf(font).psName) : "none"; }

// A null name asks for an encoding without a base, which PDSysEncodingMakeKelObj later writes as a
// null object. The Ref takes over the object just created and releases it when it goes.
SysEncodingRef base(const char* name) {
  return SysEncodingRef::adopt(
      PDSysEncodingCreateFromBaseName(name ? atomFromText(name) : BXAtomNull, nullptr));
}
// A name that no CMap has raises err::noCMap here, before there is anything to adopt.
SysEncodingRef cmap(const char* name) {
  return SysEncodingRef::adopt(PDSysEncodingCreateFromCMapName(atomFromText(name)));
}
SysEncodingRef codePage(int32_t number) {
  return SysEncodingRef::adopt(PDSysEncodingCreateFromCodePage(number, 0));
}

/* While it lives, the system fonts are these. */
class FontContext {
 public:
  // Both members are initialised before this body runs, so `before_` already holds the previous
  // context when the new set replaces it.
  explicit FontContext(std::initializer_list<gv::FontRef> fonts) {
    for (const gv::FontRef& font : fonts) set_->AddFont(font);
    PDSysFontSetFontContext(set_.get());
  }
  // The old context returns while `set_` still exists, because members are destroyed after this
  // body. Contexts must therefore end in the reverse order of their making, as local variables do.
  ~FontContext() { PDSysFontSetFontContext(before_); }

 private:
  void* const before_ = PDSysFontGetFontContext();
  const CGVFontSet set_ = GVFontSetNew();
};

// The name and the script come from the options, not from the generated program. The script is
// what puts the font in the Japan1 collection and gives it the vertical form "@Mincho".
gv::FontRef japaneseFont() {
  return gv::Font::fromBytes(makeTrueType({}), {.fontName = "Mincho", .writingScript = gv::scriptJapanese});
}

TEST(SystemFonts, AreFoundByAllTheirNames) {
  // A subset tag, a style after a comma and a CMap name at the end are all understood. "-Identity"
  // alone is no CMap name, so it stays part of the name and nothing is found. An "@" asks for a
  // vertical form, which DejaVuSans lacks, and the beginning of a family name, as in "DejaVu",
  // isn't enough.
  const std::pair<const char*, const char*> cases[] = {{"DejaVuSans-Bold", "DejaVuSans-Bold"},
                                                       {"DejaVu Sans,Bold", "DejaVuSans-Bold"},
                                                       {"ABCDEF+DejaVuSans,Bold", "DejaVuSans-Bold"},
                                                       {"DejaVuSerif-Identity-H", "DejaVuSerif"},
                                                       {"DejaVuSerif--83pv-RKSJ-H", "DejaVuSerif"},
                                                       {"Nimbus Sans", "NimbusSans-Regular"},
                                                       {"Helvetica", "Helvetica"},
                                                       {"CourierNew,Italic", "Courier-Oblique"},
                                                       {"DejaVuSerif-Identity", "none"},
                                                       {"@DejaVuSans", "none"},
                                                       {"DejaVu", "none"},
                                                       {"@ ", "none"}};
  for (const auto& [name, expected] : cases) EXPECT_EQ(psNameOf(find(name)), expected) << name;
  // The name of a system font may differ from its PostScript name: here one font has its style
  // after a comma, the other after a hyphen.
  EXPECT_EQ(atomText(PDSysFontGetName(find("DejaVuSans-Bold"))), "DejaVuSans,Bold");
  EXPECT_EQ(atomText(PDSysFontGetName(find("NimbusSans-Bold"))), "NimbusSans-Bold");
  // A TrueType program also answers a request for Type0, as it can serve as the descendant of a
  // composite font. It can't stand in for Type1.
  EXPECT_TRUE(find("DejaVuSans", kPDSysFontMatchFontType, atoms::TrueType));
  EXPECT_TRUE(find("DejaVuSans", kPDSysFontMatchFontType, atoms::Type0));
  EXPECT_FALSE(find("DejaVuSans", kPDSysFontMatchFontType, atoms::Type1));
}

TEST(SystemFonts, EveryListedFontIsFoundAndDescribed) {
  std::set<PDSysFont> fonts;
  // Without captures the lambda converts to a plain callback, so the set travels through the
  // `void*`. A font that is listed twice would make it return false.
  const auto collect = [](PDSysFont font, void* all) -> BXBool {
    EXPECT_TRUE(PDSysFontSetFontContext(nullptr)); /* refused */
    return static_cast<std::set<PDSysFont>*>(all)->insert(font).second;
  };
  PDEnumSysFonts(collect, &fonts);
  EXPECT_GE(fonts.size(), 14u + 35u);
  for (PDSysFont font : fonts) {
    const PDEFontAttrs attrs = attrsOf(font);
    // This asks that the listed name finds some font. The check through the GVFont below is
    // stricter: it must lead back to the very same object, not to an equal one.
    EXPECT_TRUE(find(atomText(attrs.name).data())) << psNameOf(font);
    EXPECT_GT(attrs.fontBBox.top, attrs.fontBBox.bottom) << psNameOf(font);
    EXPECT_EQ(PDSysFontFromGVFont(PDSysFontGetGVFont(font), attrs.psName), font);
  }
  // An error raised in the callback has to pass through the enumeration to the caller.
  EXPECT_RAISE(err::internal,
               PDEnumSysFonts([](PDSysFont, void*) -> BXBool { BXRaise(err::internal); }, nullptr));
  // Zero means that the context was accepted. The enumeration above ended by an error, and this
  // shows that it no longer blocks a change. Setting the current context again leaves the fonts as
  // they were.
  EXPECT_FALSE(PDSysFontSetFontContext(PDSysFontGetFontContext()));
}

TEST(SystemFonts, LiveAsLongAsTheListOrAHolder) {
  SysFontRef held;
  {
    const FontContext context({japaneseFont()});
    PDERelease(find("Mincho")); /* only borrowed */
    // Unlike `find`, this returns a reference that the caller owns, though to the same object that
    // is in the list, as the next line checks.
    held = SysFontRef::adopt(PDSysFontCreateFromGVFont(PDSysFontGetGVFont(find("Mincho")), BXAtomNull));
    EXPECT_EQ(held.get(), find("Mincho"));
    // This empties the list while `context` still lives. From here on `held` alone must keep the
    // font usable, also after the block has ended and the earlier list is back.
    PDSysFontSetFontContext(nullptr);
    EXPECT_FALSE(find("Mincho"));
  }
  EXPECT_EQ(psNameOf(held.get()), "Mincho");
}

TEST(SystemFonts, DescribeLatinAndSymbolFonts) {
  const PDSysFont times = find("Times-Italic"), symbol = find("Symbol");
  const PDEFontAttrs attrs = attrsOf(times);
  EXPECT_EQ(attrs.type, atoms::Type1);
  EXPECT_EQ(attrs.flags, uint32_t{kPDFontSerif | kPDFontItalic | kPDFontNonsymbolic});
  EXPECT_EQ(attrs.encoding, atoms::WinAnsiEncoding);
  EXPECT_EQ(attrs.italicAngle, -15);
  // A supplement of -1 goes with a font that belongs to no character collection.
  EXPECT_EQ(attrs.supplement, -1);
  EXPECT_FALSE(attrs.cantEmbed);
  EXPECT_EQ(attrsOf(symbol).flags & kPDFontSymbolic, uint32_t{kPDFontSymbolic});

  int16_t widths[256];
  PDSysFontGetWidths(times, widths);
  EXPECT_EQ(widths['A'], 611);
  EXPECT_EQ(widths[0x97], 889); /* the em dash of the host encoding */
  PDSysFontGetWidths(symbol, widths);
  EXPECT_EQ(widths['a'], 631); /* alpha */

  PDSysFontInfo info;
  PDSysFontGetInfo(find("DejaVuSans"), &info, sizeof info);
  EXPECT_EQ(info.type, atoms::TrueType);
  EXPECT_EQ(atomText(info.charSet), "Roman");
  BXAtom encoding;
  // Symbol has an encoding of its own that no standard name describes, hence the null atom.
  PDSysFontGetEncoding(symbol, &encoding);
  EXPECT_EQ(encoding, BXAtomNull);

  // Each acquired description is released before `data` is used for the next one, or the first
  // would be lost.
  PDSysFontPlatformData* data = PDSysFontAcquirePlatformData(find("DejaVuSerif,Bold"));
  EXPECT_STREQ(data->description->lfFaceName, "DejaVu Serif");
  EXPECT_EQ(data->description->lfWeight, 700);
  PDSysFontReleasePlatformData(data);
  data = PDSysFontAcquirePlatformData(find("DroidSansFallback")); /* it has no Latin letters */
  EXPECT_EQ(data->description->lfCharSet, 128);
  EXPECT_EQ(data->description->lfPitchAndFamily, kLogFontVariablePitch | kLogFontFamilySwiss);
  PDSysFontReleasePlatformData(data);
}

TEST(SystemFonts, CJKFontsHaveACollectionAndAVerticalForm) {
  const FontContext context({japaneseFont(), gv::Font::fromBytes(makeFont(true), {})});
  const PDEFontAttrs vertical = attrsOf(find("@Mincho"));
  EXPECT_EQ(vertical.type, atoms::Type0);
  EXPECT_EQ(vertical.cidFontType, atoms::CIDFontType2);
  EXPECT_EQ(vertical.ordering, atoms::Japan1);
  EXPECT_EQ(atomText(vertical.encoding), "90ms-RKSJ-V");
  // With this flag the writing mode decides and the "@" doesn't count: mode 0 leads from "@Mincho"
  // to the horizontal font, and mode 1 leads from "Mincho" to the vertical one.
  EXPECT_EQ(find("@Mincho", kPDSysFontMatchWritingMode), find("Mincho"));
  EXPECT_EQ(find("Mincho", kPDSysFontMatchWritingMode, BXAtomNull, 1), find("@Mincho"));
  int16_t widths[256];
  // The table has one width for each of 256 single-byte codes, which doesn't suit a font with
  // multi-byte codes, so the call raises instead of filling it.
  EXPECT_RAISE(err::noFontWidths, PDSysFontGetWidths(find("Mincho"), widths));
  // This font was given no script, so it has no collection to choose a CMap by and falls back to
  // Identity-H.
  EXPECT_EQ(attrsOf(find("Squares")).encoding, atoms::Identity_H);
}

TEST(SystemFonts, CombineWithSomeEncodingsOnly) {
  // PDSysFontNew makes a font outside the list, so the variables below must own what it returns,
  // whereas the results of `find` are borrowed.
  const auto unlisted = [](const gv::FontRef& font) { return PDSysFontNew(BXAtomNull, font); };
  const SysFontRef mincho = unlisted(japaneseFont()), cid = unlisted(gv::Font::fromBytes(makeFont(true), {}));
  // The same program as `cid`, but with a script. That alone changes the verdict on 90ms-RKSJ-H
  // from -1 to 1, since the CIDs of that CMap mean something only in the Japanese collection.
  const SysFontRef ownCIDs =
      unlisted(gv::Font::fromBytes(makeFont(true), {.writingScript = gv::scriptJapanese}));
  const PDSysFont trueType = find("DejaVuSans"), type1 = find("Helvetica"), cjk = find("DroidSansFallback");
  const std::span<const uint8_t> latin = trueType->gvFont->program();
  // The bytes are DejaVuSans again, now declared Japanese. Code page 1251 must still work, because
  // the font does have the Cyrillic letters.
  const SysFontRef japaneseWithCyrillic =
      unlisted(gv::Font::fromBytes({latin.begin(), latin.end()}, {.writingScript = gv::scriptJapanese}));
  // In both columns -1 is a refusal, but the two answers are separate: `cid` with 90ms-RKSJ-H gets
  // the flags 0x63 and still the verdict -1. Mincho is refused GBK-EUC-H because that CMap belongs
  // to the Chinese collection and the font to the Japanese one.
  const struct {
    PDSysFont font;
    SysEncodingRef encoding;
    int32_t flags, verdict;
  } cases[] = {{type1, base("WinAnsiEncoding"), 0, 0},
               {type1, cmap("Identity-H"), 0x41, 0},
               {trueType, cmap("Identity-H"), 0x43, 1}, /* more than 4096 glyphs */
               {trueType, codePage(1251), 0x63, 1},
               {trueType, codePage(1252), 0, 0},
               {trueType, codePage(932), -1, -1},
               {trueType, cmap("UniJIS-UTF16-H"), -1, -1},
               {cjk, cmap("UniJIS-UTF16-H"), 0, 1},
               {cjk, cmap("UniJIS-UTF8-H"), -1, -1}, /* not one of the PDF standard */
               {mincho.get(), cmap("90ms-RKSJ-H"), 0, 1},
               {mincho.get(), cmap("GBK-EUC-H"), -1, -1},
               {japaneseWithCyrillic.get(), codePage(1251), 0x63, 1},
               {cid.get(), base(nullptr), -1, -1},
               {cid.get(), codePage(1252), -1, -1},
               {trueType, codePage(437), -1, -1},
               {cid.get(), cmap("Identity-V"), 0x41, 0},
               {cid.get(), cmap("90ms-RKSJ-H"), 0x63, -1},
               {ownCIDs.get(), cmap("90ms-RKSJ-H"), 0x63, 1}};
  for (const auto& [font, encoding, flags, verdict] : cases) {
    SCOPED_TRACE(&font - &cases[0].font);
    EXPECT_EQ(PDSysFontGetCreateFlags(font, encoding.get()), flags);
    EXPECT_EQ(PDSysFontVerifyEncoding(font, encoding.get()), verdict);
  }
  // The cast hands over a font as an encoding. The kind of the object is checked when the call
  // runs, so this raises and doesn't read it as the wrong type.
  EXPECT_RAISE(err::wrongPDEObjectType,
               PDSysFontVerifyEncoding(type1, reinterpret_cast<PDSysEncoding>(type1)));
}

TEST(SystemFonts, MultipleMastersComeWithTheirDesign) {
  const FontContext context({gv::Font::fromBytes(makeMasters(), {})});
  // The plain search has no way to return a design, so it doesn't offer a multiple master font.
  // PDFindSysFontEx finds it and reports one axis, at about 500.
  EXPECT_FALSE(find("Face"));
  const PDEFontAttrs attrs = {.name = atomFromText("Face")};
  BXFixed design[4];
  int32_t length;
  const PDSysFont face = PDFindSysFontEx(&attrs, sizeof attrs, 0, design, &length);
  ASSERT_TRUE(face);
  EXPECT_EQ(attrsOf(face).type, atoms::MMType1);
  EXPECT_EQ(length, 1);
  EXPECT_NEAR(BXFixedToDouble(design[0]), 500, 0.01);

  // One value for the one axis. The widths read below must be those of this variant, not of the
  // face it was made from.
  const float heaviest[] = {800};
  const SysFontRef heavy = PDSysFontCreateVariant(*face, BXAtomNull, heaviest);
  EXPECT_FALSE(PDSysFontGetDesignVector(*heavy).isDefault);
  int16_t widths[256];
  PDSysFontGetWidths(heavy.get(), widths);
  EXPECT_EQ(widths['A'], 500);
  // A font without design axes can't have variants.
  EXPECT_RAISE(err::badParameter,
               PDSysFontCreateVariant(*PDSysFontNew(BXAtomNull, japaneseFont()), BXAtomNull, {}));
}

#ifndef TOVK_SANITIZED /* there the heap is the system's, and reports what is left open */
// The library is started and stopped inside a separate thread, and `isFreed` is read for the last
// time after `join`, so the two threads never touch it at once.
TEST(SystemFonts, LeftOpenAreFreedWhenTheThreadStops) {
  bool isFreed = false;
  std::thread([&] {
    TOVKInitRec start = {.size = sizeof start};
    ASSERT_EQ(TOVKInit(&start), 0u);
    {
      const gv::FontRef font = gv::Font::fromBytes(makeFont(), {});
      // The callback runs when the GVFont is destroyed, which makes its end visible through the
      // flag.
      font->RegisterInstance("test", &isFreed, [](void* flag) { *static_cast<bool*>(flag) = true; });
      // `detach` gives up ownership without releasing, and the PDEFont made next isn't kept
      // either. Once the inner block has dropped `font`, these two objects hold the program until
      // TOVKTerm frees them.
      const PDSysFont leftOpen = PDSysFontNew(atomFromText("Squares"), font).detach();
      PDEFontCreateFromSysFont(leftOpen, kPDEFontCreateSubset);
    }
    EXPECT_FALSE(isFreed);
    TOVKTerm();
  }).join();
  EXPECT_TRUE(isFreed);
}
#endif

TEST(SystemFonts, AreMadeFromEmbeddedPrograms) {
  const FontDoc doc("", {{4, programOf(makeFont())}, {5, streamOf("no font")}});
  const SysFontRef font = PDSysFontCreateFromEmbeddedFont(doc.object(4));
  EXPECT_EQ(PDSysFontGetName(font.get()), BXAtomNull);
  // The first six characters are the subset tag, which may vary, so the comparison starts at the
  // plus sign.
  EXPECT_EQ(font->gvFont->GetFontName().substr(6), "+Squares");
  // The descriptor takes the name passed in, not the one in the program.
  const KelObj descriptor = PDSysFontMakeFontDescriptor(*font, PDDocGetKelDoc(doc), atoms::Symbol);
  EXPECT_EQ(nameOf(descriptor, atoms::FontName), atoms::Symbol);
  EXPECT_EQ(KelDictGetInt(descriptor, atoms::Flags), kPDFontSymbolic);

  // Creation succeeds even though the stream holds no font. The failure shows on use, and
  // differently each time: an error for the attributes, -1 for the flags, null for the platform
  // data.
  const SysFontRef unreadable = PDSysFontCreateFromEmbeddedFont(doc.object(5));
  EXPECT_RAISE(err::noFontAttrs, attrsOf(unreadable.get()));
  EXPECT_EQ(PDSysFontGetCreateFlags(unreadable.get(), base(nullptr).get()), -1);
  EXPECT_FALSE(PDSysFontAcquirePlatformData(unreadable.get()));
}

// Number 3 is the document's main font, whose entries are FontDoc's first argument. Other numbers
// are the extra objects that a test adds.
FontRef pdeFontOf(const FontDoc& doc, int number) {
  const KelObj dict = doc.object(number);
  return FontRef::adopt(PDEFontCreateFromKelObj(&dict));
}

TEST(SystemFonts, AreEmbeddedUnderTheEncodingOfTheFont) {
  // This tail completes the dictionaries of objects 4 and 5, including the closing brackets.
  const std::string rest = "/FirstChar 65/LastChar 65/Widths[1]" + descriptor(32) + ">>";
  const FontDoc doc("/Subtype/Type1/BaseFont/Times-Roman/Encoding<</Differences[65/emdash]>>",
                    {{4, "<</Type/Font/Subtype/Type1/BaseFont/DejaVuSans/Encoding/MacRomanEncoding" + rest},
                     {5, "<</Type/Font/Subtype/Type1/BaseFont/Missing" + rest},
                     {6, "<</Type/Font" + type0("/Identity-H", "Identity", "", "DejaVuSans") + ">>"}});
  EXPECT_FALSE(PDFontIsEmbedded(doc.font()));
  const FontRef times = pdeFontOf(doc, 3), sans = pdeFontOf(doc, 4);
  PDEmbedSysFontForPDEFont(times.get(), 0);
  EXPECT_TRUE(PDFontIsEmbedded(doc.font()));
  // The Differences turn "A" into an em dash, which is 1000 wide, while "B" keeps its 667.
  // Embedding must not lose that change.
  EXPECT_EQ(PDEFontSumWidths(times.get(), "AB", 2), 1000 + 667);
  EXPECT_NE(PDFindSysFontForPDEFont(times.get(), 0), find("Times-Roman")); /* now it has its own */

  // The dictionary says Type1 but DejaVuSans is TrueType, so a search that insists on the type
  // finds nothing. Without the flag the font is embedded, and its Subtype is corrected to match.
  EXPECT_RAISE(err::noFontToEmbed, PDEmbedSysFontForPDEFont(sans.get(), kPDSysFontMatchFontType));
  PDEmbedSysFontForPDEFont(sans.get(), 0);
  EXPECT_EQ(nameOf(doc.object(4), atoms::Subtype), atoms::TrueType);
  EXPECT_TRUE(isStream(entryOf(PDEFontGetFontDescriptor(*sans), atoms::FontFile2)));
  EXPECT_EQ(PDEFontSumWidths(sans.get(), "\xD1", 1), 1000); /* the em dash of that encoding */

  // No system font is called Missing, whereas the composite font in object 6 is turned down as a
  // parameter even though DejaVuSans exists.
  EXPECT_RAISE(err::noFontToEmbed, PDEmbedSysFontForPDEFont(pdeFontOf(doc, 5).get(), 0));
  EXPECT_RAISE(err::badParameter, PDEmbedSysFontForPDEFont(pdeFontOf(doc, 6).get(), 0));
}

// WinAnsiEncoding names a glyph for each code, and a font that lacks the name falls back to its
// own code. In Symbol, "a" and 0xB7 (periodcentered) have no such glyph and give alpha, 631, and
// bullet, 460. 0xD7 is multiply, which Symbol does have, so its width is 549 and not that of
// Symbol's own 0xD7.
TEST(SystemFonts, SymbolsInALatinEncodingKeepTheirWidthsWhenTheyAreEmbedded) {
  const struct {
    const char* name;
    std::vector<int32_t> widths;
  } cases[] = {{"Symbol", {631, 460, 549}}, /* alpha, bullet, multiply */
               {"ZapfDingbats", {789, 788, 458}}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    const FontDoc doc("/Subtype/Type1/Encoding/WinAnsiEncoding/BaseFont/" + std::string(test.name));
    const FontRef font = pdeFontOf(doc, 3);
    PDEmbedSysFontForPDEFont(font.get(), 0);
    std::vector<int32_t> widths;
    for (const char* code : {"a", "\xB7", "\xD7"}) widths.push_back(PDEFontSumWidths(font.get(), code, 1));
    EXPECT_EQ(widths, test.widths);
    EXPECT_NE(doc.glyph("a"), 0u);
  }
}

TEST(SystemFonts, SymbolFontsKeepTheirOwnCodes) {
  const FontContext context({gv::Font::fromBytes(makeSymbolFont(), {.fontName = "Wings"})});
  const PDSysFont wings = find("Wings");
  EXPECT_EQ(attrsOf(wings).flags, uint32_t{kPDFontSymbolic});
  // Code page 1252 needs Latin characters, which a font known only by its own codes can't promise.
  EXPECT_EQ(PDSysFontGetCreateFlags(wings, codePage(1252).get()), -1);
  const FontRef font = FontRef::adopt(PDEFontCreateFromSysFont(wings, kPDEFontCreateEmbed));
  EXPECT_FALSE(KelDictKnown(font->kelObj(), atoms::Encoding));

  /* A document that names an encoding all the same: viewers go by the codes. */
  const FontDoc doc(
      "/Subtype/TrueType/BaseFont/Wings/Encoding/WinAnsiEncoding/FirstChar 65/LastChar 65/Widths[1]" +
      descriptor(4));
  const gv::EncodingRef shown = PDFontBuildEncoding(doc.font(), *wings->gvFont);
  size_t length;
  // In WinAnsiEncoding 0xFC is udieresis, yet glyph 2 is the one that the font itself has at that
  // code. The same must hold in the document after embedding.
  EXPECT_EQ(shown->glyph(*wings->gvFont, "\xFC", length), 2u);
  EXPECT_EQ(shown->glyph(*wings->gvFont, "A", length), 1u);
  PDEmbedSysFontForPDEFont(pdeFontOf(doc, 3).get(), 0);
  EXPECT_EQ(doc.glyph("\xFC"), 2u);
}

TEST(SystemFonts, GiveTheWidthsOfTheirCIDs) {
  // Both flags start with the opposite of what Mincho should give, so the checks fail if the call
  // leaves either one unset.
  BXBool hasDW = false, hasDW2 = true;
  int32_t dw = 0;
  KelObj w = kelNullObj;
  const auto measure = [&](const char* name) {
    PDSysFontGetType0Widths(find(name), nullptr, &hasDW, &dw, &w, &hasDW2, nullptr, nullptr);
  };
  // These two come before the FontContext, as neither font could be found while it lives.
  EXPECT_RAISE(err::badParameter, measure("Symbol"));
  EXPECT_RAISE(err::noFontWidths, measure("Helvetica"));
  const FontContext context({japaneseFont()});
  measure("Mincho");
  EXPECT_TRUE(hasDW && !hasDW2);
  EXPECT_EQ(dw, 1000);
  // One group in a W array takes at least two entries, such as a first CID and its array of
  // widths.
  EXPECT_GE(KelArrayLength(w), 2);
}

TEST(SystemEncodings, KnowTheirCollectionAndWritingMode) {
  // A null ordering goes with supplement -1. Code page 1250 counts as multi-byte although its own
  // codes are single bytes, because no simple PDF encoding covers it and it is written as
  // Identity-H. 1252 equals WinAnsiEncoding and stays single-byte.
  const struct {
    SysEncodingRef encoding;
    BXAtom ordering;
    int32_t supplement;
    bool vertical, multiByte, unicode;
  } cases[] = {{cmap("V"), atoms::Japan1, 1, true, true, false},
               {cmap("UniKS-UTF16-H"), atoms::Korea1, 1, false, true, true},
               {cmap("KSCpc-EUC-V"), BXAtomNull, -1, true, true, false},
               {codePage(kPDCodePageMacSimplifiedChinese), atoms::GB1, 2, false, true, false},
               {codePage(1250), BXAtomNull, -1, false, true, false},
               {codePage(1252), BXAtomNull, -1, false, false, false}};
  for (const auto& [encoding, ordering, supplement, vertical, multiByte, unicode] : cases) {
    EXPECT_EQ(encoding->collection.ordering, ordering);
    EXPECT_EQ(encoding->collection.supplement, supplement);
    EXPECT_EQ(PDSysEncodingGetWMode(encoding.get()), vertical);
    EXPECT_EQ(PDSysEncodingIsMultiByte(encoding.get()), multiByte);
    EXPECT_EQ(encoding->isUnicode, unicode);
    EXPECT_FALSE(PDSysEncodingIsIdentity(encoding.get()));
  }
  EXPECT_RAISE(err::noCMap, cmap("Nowhere-H"));
  EXPECT_RAISE(err::badParameter, codePage(0));
}

TEST(SystemEncodings, AreWrittenAsTheyWereRead) {
  const FontDoc doc("", {{4, "<</BaseEncoding/MacRomanEncoding/Differences[/one 65/x/y 255/z/beyond]>>"}});
  const KelDoc target = PDDocGetKelDoc(doc);
  const SysEncodingRef read = PDSysEncodingCreateFromKelObj(doc.object(4));
  const KelObj written = PDSysEncodingMakeKelObj(*read, target);
  // The seven entries are 1 /one 65 /x /y 255 /z. A name before any number gets code 1, /y follows
  // /x at 66, and /beyond would be code 256, so it is dropped. Code 128 isn't listed and comes
  // from the base encoding.
  EXPECT_EQ(lengthOf(entryOf(written, atoms::Differences)), 7);
  const GlyphNameTable names = *PDSysEncodingGetGlyphNames(*PDSysEncodingCreateFromKelObj(written));
  for (auto [code, name] : {std::pair{0, ".notdef"}, {1, "one"}, {66, "y"}, {128, "Adieresis"}, {255, "z"}})
    EXPECT_STREQ(names[code], name);
  EXPECT_TRUE(isNull(PDSysEncodingMakeKelObj(*base(nullptr), target)));
  EXPECT_TRUE(isName(PDSysEncodingMakeKelObj(*codePage(1252), target), atoms::WinAnsiEncoding));
  EXPECT_TRUE(isName(PDSysEncodingMakeKelObj(*codePage(1250), target), atoms::Identity_H));
  /* MacRomanEncoding lacks 15 of the Macintosh's characters. */
  const KelObj mac = PDSysEncodingMakeKelObj(*codePage(kPDCodePageMacRoman), target);
  std::set<std::string_view> added;
  for (const EncodingDifference& entry : readDifferences(entryOf(mac, atoms::Differences)))
    added.insert(atomText(entry.name));
  // The sixteenth is Euro: the Macintosh code page has it at 0xDB, where MacRomanEncoding has the
  // currency sign.
  EXPECT_EQ(added.size(), 16u);
  EXPECT_TRUE(added.contains("pi") && added.contains("Euro"));
}

TEST(SystemEncodings, FindTheGlyphsThatAViewerWill) {
  const struct {
    const char* font;
    SysEncodingRef encoding;
    std::string_view code;
    char32_t character;
  } cases[] = {{"Helvetica", base(nullptr), "'", U'’'}, /* StandardEncoding, not the host's */
               {"Helvetica", base("WinAnsiEncoding"), "'", U'\''},
               {"DejaVuSans", codePage(kPDCodePageMacRoman), "\xDB", U'€'},
               {"DejaVuSans", codePage(1251), "\xC6", U'Ж'},
               {"DroidSansFallback", cmap("UniJIS-UTF16-V"), "\x65\xE5", U'日'},
               {"DroidSansFallback", cmap("90ms-RKSJ-V"), "\x81\x41", U'、'}};
  for (const auto& [name, encoding, code, character] : cases) {
    const PDSysFont font = find(name);
    size_t length;
    const uint32_t glyph =
        PDSysEncodingAcquireGVEncoding(*encoding, font)->glyph(*font->gvFont, code, length);
    // Both sides of the comparison below would be 0 if the font lacked the character, so a missing
    // glyph has to be ruled out first.
    EXPECT_NE(glyph, 0u) << name;
    EXPECT_EQ(glyph, font->gvFont->glyphOfCharacter(character)) << name;
  }
  EXPECT_RAISE(err::badParameter, PDSysEncodingAcquireGVEncoding(*codePage(932), find("Helvetica")));
}

TEST(FontMatching, NamesTellFamilyAndStyle) {
  // A subset tag needs its plus sign, so "ABCDEF-Helvetica" is read as a family ABCDEF. "SmBdCnIt"
  // splits into weight 600, width 3 and italic, but "Bdx" is no known style and stays in the
  // family. Width 5 and weight 400 are what a name gets when it says nothing.
  const struct {
    const char *name, *family, *shortFamily;
    int width, weight;
    uint32_t styles;
  } cases[] = {{"ABCDEF+Helvetica-BoldOblique", "Helvetica", "Helvetica", 5, 700, nameOblique},
               {"ABCDEF-Helvetica", "ABCDEF", "ABCDEF", 5, 400, 0},
               {"TimesNewRomanPS-BoldItalicMT", "Times New Roman PS", "Times New Roman PS", 5, 700,
                nameItalic | nameRoman | nameSerif},
               {"MTGaramondNo3-SmBdCnIt", "Monotype Garamond No 3", "Garamond", 3, 600, nameItalic},
               {"Font12Bdx", "Font 12 Bdx", "Font 12 Bdx", 5, 400, 0},
               {"", "", "", 5, 400, 0}};
  for (const auto& [name, family, shortFamily, width, weight, styles] : cases) {
    const ParsedFontName parsed = FontNameParse(name);
    EXPECT_EQ(parsed.family, family);
    EXPECT_EQ(parsed.shortFamily, shortFamily);
    EXPECT_EQ(std::tuple(parsed.width, parsed.weight, parsed.styles), std::tuple(width, weight, styles))
        << name;
  }
}

TEST(FontMatching, TheDescriptorCountsMostAndTheNameLeast) {
  // `shortFamily` starts with a marker value. When `size` covers just the first 16 bytes, the call
  // must leave the fields beyond them alone, so the marker has to survive.
  const auto infoOf = [](const std::string& entries, bool lookUp, uint32_t size = sizeof(FontMatchInfo)) {
    const FontDoc doc("/Subtype/TrueType/BaseFont/DejaVuSansMono-Bold" + descriptor(34, entries));
    FontMatchInfo info = {.size = size, .shortFamily = atoms::Type};
    PDEFontGetMatchInfo(PDEFontCreateFromKelDict(doc.object(3)).get(), &info, lookUp);
    return info;
  };
  // The name alone can only be split at its capitals, which breaks "DejaVu" in two. With the
  // lookup, the installed font supplies the true spelling.
  EXPECT_EQ(atomText(infoOf("", false).family), "Deja Vu Sans Mono");
  EXPECT_EQ(infoOf("", false).genericFamily, atoms::monospace);
  EXPECT_EQ(atomText(infoOf("", true).family), "DejaVu Sans Mono");
  // The string is UTF-16 with a byte order mark and reads "ä". Weight 449 becomes 400, the nearest
  // hundred, and wins over the Bold in the font's name. Wide is not a value that PDF allows for
  // FontStretch, so the stretch stays null.
  const FontMatchInfo described = infoOf("/FontFamily<FEFF00E4>/FontWeight 449/FontStretch/Wide", true);
  EXPECT_EQ(atomText(described.shortFamily), "ä");
  EXPECT_EQ(described.weight, 400);
  EXPECT_EQ(described.stretch, BXAtomNull);
  EXPECT_EQ(infoOf("", false, 16).shortFamily, atoms::Type);

  const PDSysFont bold = find("DejaVuSerif-Bold");
  FontMatchInfo info = {.size = sizeof info};
  PDSysFontGetMatchInfo(bold, &info);
  EXPECT_EQ(std::tuple(info.weight, info.genericFamily, info.family),
            std::tuple(700, atoms::serif, PDSysFontGetFamilyAtom(bold)));
  EXPECT_EQ(PDSysFontGetStyleBits(bold), kSysFontBold);
  const TextHolder text(BXTextNew());
  // The menu name is the family without its style; the boldness is reported by the style bits
  // above.
  PDSysFontGetMenuName(bold, text.get());
  EXPECT_TRUE(textUnits(text.get()) == u"DejaVu Serif");
}

}  // namespace
}  // namespace tovk
