/* Font dictionaries as records: what is read, what is refused, and what is repaired. */
#include "font_doc.h"
#include "fonts/records/font_table.h"
#include "fonts/records/metrics.h"
#include "fonts/records/standard_fonts.h"
#include "fonts/records/type3.h"
#include "objects/type_tests.h"
#include "support/geometry/fixed.h"

using namespace tovk;

namespace {

// Tests append entries to this. A key given twice counts with its later value: the 128 letters in
// a second BaseFont are what gets that font refused.
const std::string type1 = "/Subtype/Type1/BaseFont/Face";

TEST(FontRecords, EncodingIndexAndCharacterSet) {
  // An encoding dictionary, even an empty one, makes a nonsymbolic font (32) custom. A symbolic
  // one (4) keeps its built-in encoding unless the dictionary names a base.
  const struct {
    std::string entries;
    int32_t index, charSet;
  } cases[] = {
      {type1 + descriptor(32), kPDStandardEncoding, kPDStandardRomanCharSet},
      {type1 + descriptor(4), kPDBuiltInEncoding, kPDUnknownCharSet},
      {type1 + descriptor(32) + "/Encoding/MacExpertEncoding", kPDMacExpertEncoding, kPDExpertCharSet},
      {type1 + descriptor(32) + "/Encoding<<>>", kPDFirstCustomEncoding, kPDStandardRomanCharSet},
      {type1 + descriptor(4) + "/Encoding<<>>", kPDBuiltInEncoding, kPDUnknownCharSet},
      {type1 + descriptor(4) + "/Encoding<</BaseEncoding/WinAnsiEncoding>>", kPDWinAnsiEncoding,
       kPDUnknownCharSet},
      {"/Subtype/Type1/BaseFont/Symbol", kPDBuiltInEncoding, kPDUnknownCharSet},
      {type0("/Identity-V", "Japan1"), kPDFirstCustomEncoding, kPDUnknownCharSet}};
  for (const auto& test : cases) {
    const FontDoc doc(test.entries);
    EXPECT_EQ(PDFontGetEncodingIndex(doc.font()), test.index) << test.entries;
    EXPECT_EQ(PDFontGetCharSet(doc.font()), test.charSet) << test.entries;
    EXPECT_EQ(doc.notes(), Notes()) << test.entries;
  }
}

TEST(FontRecords, WhatIsNoFontIsRefused) {
  const std::string parent = "/Subtype/Type0/BaseFont/A/Encoding/Identity-H/DescendantFonts";
  // Object 3 is the font itself, so [3 0 R] makes it its own descendant, which must end in a
  // refusal and not in endless recursion. A refused font leaves no record in the table.
  for (const std::string& entries :
       {std::string("/BaseFont/A"), std::string("/Subtype/Type1"), parent + "[]", parent + "[3 0 R]",
        parent + "[null]", type1 + "/BaseFont(" + std::string(128, 'e') + ")"}) {
    const FontDoc doc(entries);
    EXPECT_RAISE(err::badFont, doc.font()) << entries;
    EXPECT_EQ(PDFontTableCount(doc), 0u);
  }
  // Four letters and 123 more make 127, the longest name that is taken; one of 128 is refused
  // above.
  EXPECT_EQ(PDFontGetName(FontDoc(type1 + std::string(123, 'e')).font(), nullptr, 0), 127);

  // The document ends with this statement, and the handle outlives it. Using it raises an error,
  // while a dictionary of a closed document merely gives null.
  PDFont stale = FontDoc(type1).font();
  EXPECT_RAISE(err::badParameter, PDFontGetSubtype(stale));
  const KelObj dictionaryOfClosed = FontDoc(type1).object(3);
  EXPECT_EQ(PDFontFromKelObj(dictionaryOfClosed), nullptr);
}

TEST(FontRecords, OneRecordForEachDictionary) {
  const FontDoc doc(type0("/90ms-RKSJ-V", "Japan1", "", "ABCDEF+#82l#82r"));
  PDFont font = doc.font();
  EXPECT_EQ(doc.font(), font);
  EXPECT_EQ(PDFontTableGetFont(doc, 0), PDFontGetDescendantInt(font));
  EXPECT_EQ(PDFontGetCIDSystemInfo(font), atoms::Adobe_Japan1);
  EXPECT_EQ(PDFontGetWMode(font), 1);
  EXPECT_EQ(PDFontGetFloatBBox(font).x0, -0.5f);
  const TextHolder name(BXTextNew());
  PDFontGetBXTextName(font, true, name.get());
  // The bytes 82 6C 82 72 are two full-width letters in Shift-JIS, and the subset tag is gone.
  EXPECT_TRUE(textUnits(name.get()) == u"ＭＳ");

  PDFont named = PDFontTableFindOrAdd(doc, kelNullObj, "_Face_400");
  EXPECT_EQ(named->subtype, atoms::MMType1);
  EXPECT_EQ(named->name(), "Face_400_");
  int loaded = 0;
  PDDocEnumLoadedFonts(
      doc, [](PDFont, void* count) -> BXBool { return ++*static_cast<int*>(count); }, &loaded);
  EXPECT_EQ(loaded, 2);
}

TEST(FontRecords, AskingChangesNothingAndOneProblemIsNoted) {
  const FontDoc doc(type0("/Identity-H", "Identity", descriptor(0, "/FontFile2 4 0 R")),
                    {{4, streamOf("x")}, {5, "<<" + type1 + descriptor(0) + ">>"}, {6, "<<" + type1 + ">>"}});
  EXPECT_TRUE(PDFontIsEmbedded(doc.font()));
  doc.font(5);
  doc.font(6);
  // Two of the fonts have flags of 0, yet the document gets one note. Stream 4 holds no font at
  // all, but asking whether a font is embedded does not complain about that.
  EXPECT_EQ(doc.notes(), Notes{err::badFontFlags});
  EXPECT_TRUE(isStream(doc.object(4)));
}

TEST(FontRecords, RereadingTakesTheNewWidths) {
  const FontDoc doc(type1 + descriptor(32) + "/FirstChar 65/LastChar 65/Widths[500]",
                    {{4, "<<" + type1 + "2/FirstChar 65/LastChar 65/Widths[700]>>"}});
  PDFont font = doc.font();
  // A reference, kept past the change. Replacing the dictionary has to make a new widths record
  // and leave this one as it was, since a caller may still hold it: it goes on giving 0.5.
  const PDFontWidthsRec& before = PDFontFindOrMakeWidthsRec(font);
  PDFontReplaceDict(font, doc.object(4));
  EXPECT_EQ(doc.font(4), font);
  EXPECT_EQ(font->name(), "Face2");
  EXPECT_FLOAT_EQ(PDFontFindOrMakeWidthsRec(font).advance("A"), 0.7f);
  EXPECT_FLOAT_EQ(before.advance("A"), 0.5f);
}

PDFontMetrics metricsOf(const FontDoc& doc) {
  PDFontMetrics metrics;
  PDFontGetMetrics(doc.font(), &metrics, sizeof metrics);
  return metrics;
}

TEST(FontRecords, AcquiredTablesOutliveARereadDocument) {
  const FontDoc doc("/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[65/Euro/bullet/unheard]>>");
  const PDFont font = doc.font();
  // Euro and bullet become 0x80 and 0x95 in the host encoding. The unknown name gives a space in
  // the string, where the table marks it as unmapped.
  uint8_t host[3];
  EXPECT_TRUE(PDFontXlateString(font, reinterpret_cast<const uint8_t*>("ABC"), host, 3));
  EXPECT_EQ(std::string(host, host + 3), "\x80\x95 ");
  const char* const* names = PDFontAcquireEncodingArray(font);
  const uint16_t* table = PDFontAcquireXlateTable(font);
  // A weak pointer watches the record without keeping it alive. After PDDocSync the two acquired
  // tables hold it: releasing the names leaves it, and releasing the second table lets it go.
  const std::weak_ptr<const void> record = font->encodingRec;

  PDDocSync(doc);
  EXPECT_RAISE(err::badParameter, PDFontGetSubtype(font));
  EXPECT_STREQ(names['B'], PDGetPDFDocEncoding()[128]);
  PDFontEncodingArrayRelease(names);
  EXPECT_EQ(table['C'], kPDUnmappedCode);
  EXPECT_FALSE(record.expired());
  PDFontXlateTableRelease(table);
  EXPECT_TRUE(record.expired());
}

TEST(FontMetrics, BoxesAreInGlyphUnits) {
  const auto boxOf = [](const FontDoc& doc) {
    BXFixedRect box;
    PDFontGetBBox(doc.font(), &box);
    const auto units = [](BXFixed value) { return std::lround(BXFixedToDouble(value)); };
    return std::array{units(box.left), units(box.bottom), units(box.right), units(box.top)};
  };
  using Box = std::array<long, 4>;
  // The box is 2 by 2 in glyph space. The matrix makes that 1 wide and 0.5 downward, so in
  // thousandths the edges are 0, -500, 1000 and 0, with top and bottom exchanged to keep them in
  // order.
  const FontDoc type3("/Subtype/Type3/FontMatrix[0.5 0 0 -0.25 0 0]/FontBBox[0 0 2 2]/CharProcs<<>>");
  EXPECT_EQ(boxOf(type3), (Box{0, -500, 1000, 0}));
  BXFixedMatrix matrix;
  PDFontGetFontMatrix(type3.font(), &matrix);
  EXPECT_EQ(matrix.d, -fixedOne / 4);

  const FontDoc vertical(
      type0("/Identity-V", "Japan1", "/CIDSystemInfo<</Registry(A)/Ordering(B)/Supplement 3>>"));
  // The numbers are those of a box 0 -200 1000 800 moved by -500 and -880, the usual origin of
  // vertical writing.
  EXPECT_EQ(boxOf(vertical), (Box{-500, -1080, 500, -80}));
  EXPECT_EQ(PDFontGetCIDSystemSupplement(vertical.font()), 3);
  EXPECT_RAISE(err::badParameter, PDFontGetFontMatrix(vertical.font(), &matrix));
}

TEST(FontMetrics, UnusableValuesAreRepaired) {
  // Unusable numbers are replaced, not clipped to a limit: an angle of -120 becomes -13 and a stem
  // of 0 becomes 100. The italic flag joins the repaired ones.
  const FontDoc odd(type1 + descriptor(0, "/ItalicAngle -120/StemV 0/Descent 2000/FontBBox[0 0 0 0]"));
  const PDFontMetrics repaired = metricsOf(odd);
  EXPECT_EQ(repaired.flags, uint32_t{kPDFontSerif | kPDFontNonsymbolic | kPDFontItalic});
  EXPECT_EQ(std::tuple(repaired.italicAngle, repaired.stemV, repaired.descent), std::tuple(-13, 100, -4000));
  EXPECT_EQ(repaired.fontBBox.top, 1500 * fixedOne);

  // CapHeight has the wrong type, and the descriptor as a whole gives way: flags 34 are replaced
  // by 0x30, and the box starts at Helvetica's -166.
  const PDFontMetrics helvetica = metricsOf(FontDoc(type1 + descriptor(34, "/CapHeight/None")));
  EXPECT_EQ(helvetica.flags, 0x30u);
  EXPECT_EQ(helvetica.fontBBox.left, -166 * fixedOne);
  EXPECT_RAISE(err::badFont, metricsOf(FontDoc(type1)));
}

TEST(FontMetrics, CIDFontsGetAStyleAndClasses) {
  const std::string classes = descriptor(4, "/FD<</Alphabetic<</Flags 32/StemV 55>>>>");
  // W6 in the name gives the weight 6. Alphabetic has its own stem of 55 in FD; Kana has no entry
  // there and gets 80.
  const FontDoc rounded(type0("/H", "Japan1", classes, "HiraMaruPro-W6-83pv-RKSJ-H"));
  EXPECT_EQ(metricsOf(rounded).panose.weight, 6);
  EXPECT_EQ(metricsOf(rounded).cidShift, -80);
  EXPECT_EQ(PDFontGetCJKStyleClass(rounded.font()), CJKStyleClass::rounded);
  EXPECT_EQ(PDFontFillMetrics(rounded.font(), atomFromText("Alphabetic")).stemV, 55);
  EXPECT_EQ(PDFontFillMetrics(rounded.font(), atomFromText("Kana")).stemV, 80);
  EXPECT_EQ(PDFontGetCJKStyleClass(FontDoc(type0("/H", "Japan1", "", "#82l#82r#20#96#be#92#a9")).font()),
            CJKStyleClass::serif);
  EXPECT_EQ(PDFontGetCJKStyleClass(FontDoc(type0("/H", "Japan1")).font()), CJKStyleClass::sansSerif);
}

TEST(FontMetrics, AreWrittenIntoANewDescriptor) {
  const FontDoc doc("/Subtype/Type1/BaseFont/Arial,Bold");
  PDFontMetrics metrics = metricsOf(doc);
  EXPECT_EQ(metrics.stemV, 140);
  metrics.stemV = 77;
  EXPECT_RAISE(err::badParameter, PDFontSetMetrics(doc.font(), &metrics, sizeof metrics - 1));
  PDFontSetMetrics(doc.font(), &metrics, sizeof metrics);
  EXPECT_EQ(metricsOf(doc).stemV, 77);
  EXPECT_EQ(asInteger(entryOf(PDFontGetFontDescriptor(doc.font()), atoms::StemV)), 77);

  /* When nothing is cached, the numbers must come from the new descriptor. */
  const FontDoc unread("/Subtype/Type1/BaseFont/Arial,Bold");
  PDFontSetMetrics(unread.font(), &metrics, sizeof metrics);
  EXPECT_EQ(std::tuple(metricsOf(unread).stemV, metricsOf(unread).fontBBox.top),
            std::tuple(77, metrics.fontBBox.top));

  int16_t widths[256];
  PDGetBase14Metrics("TimesNewRoman,Italic", &metrics, widths);
  EXPECT_EQ(std::tuple(metrics.fontBBox.left, widths['A'], widths[160]), std::tuple(-169, 611, 500));
}

TEST(Type3Fonts, TheOldestUnlockedGlyphsGiveWay) {
  struct Large : Type3Glyphs {
    size_t byteCount() const override { return 6 << 20; }
  };
  std::map<int, std::string> objects;
  for (int number = 4; number < 8; ++number) objects[number] = "<</Subtype/Type3>>";
  const FontDoc doc(type1, objects);
  // The lock lasts as long as this variable. Those in the loop end with their statement, which
  // leaves fonts 5 to 7 open to removal. Of the 24 MiB in four fonts, 5 goes first as the oldest
  // one unlocked, and 18 MiB stay.
  const Type3Lock inUse = PDFontAcquireType3Font(doc.font(4));
  for (int number = 4; number < 8; ++number)
    PDFontAcquireType3Font(doc.font(number))->glyphs = std::make_unique<Large>();
  EXPECT_TRUE(inUse->glyphs);
  EXPECT_FALSE(doc.font(5)->type3->glyphs);
  EXPECT_TRUE(doc.font(6)->type3->glyphs);
  EXPECT_TRUE(PDDocPurgeType3GlyphCaches(doc));
  EXPECT_TRUE(inUse->glyphs);
  EXPECT_FALSE(doc.font(7)->type3->glyphs);
}

TEST(FontWalks, EachFontOfThePagesIsReportedOnce) {
  // Two dictionaries are left open here, the page and its resources, for the pages below to fill
  // and close.
  const std::string page = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Resources<</Font<</A 3 0 R/Bad<<>>>>";
  // The walk has loops to survive: form 6 lists itself as a resource, and field 8 is its own
  // child. Bad is no font and is passed over. Font 7 is reached through the form on a page and
  // through the field's DR, but is reported once.
  const FontDoc doc(type1,
                    {{1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[8 0 R]>>>>"},
                     {2, "<</Type/Pages/Kids[4 0 R 5 0 R]/Count 2>>"},
                     {4, page + ">>>>"},
                     {5, page + "/XObject<</X 6 0 R>>>>>>"},
                     {6, streamOf("", "/Subtype/Form/Resources<</Font<</B 7 0 R>>/XObject<</X 6 0 R>>>>")},
                     {7, "<<" + type1 + "OfForm>>"},
                     {8, "<</Kids[8 0 R<</DR<</Font<</B 7 0 R>>>>>>]>>"}});
  std::string seen;
  const PDFontEnumProc list = [](PDFont font, PDFontFlags* flags, void* text) -> BXBool {
    static_cast<std::string*>(text)->append(font->name()).append(flags->flags & kPDFontOfForm ? "* " : " ");
    return true;
  };
  PDDocEnumFonts(doc, 0, kPDLastPage, list, &seen, nullptr, nullptr);
  EXPECT_EQ(seen, "Face FaceOfForm* ");

  const PDFontEnumProc fail = [](PDFont, PDFontFlags*, void*) -> BXBool { BXRaise(err::badFont); };
  EXPECT_RAISE(err::badFont, PDDocEnumFonts(doc, 0, 1, fail, nullptr, nullptr, nullptr));
  // Pages count from 0, so 1 is the last of the two and 2 is out of range.
  EXPECT_RAISE(err::badParameter, PDDocEnumFonts(doc, 0, 2, list, &seen, nullptr, nullptr));
}

}  // namespace
