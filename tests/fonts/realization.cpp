/* Which font draws a PDFont, and which glyph a code. The installed fonts are those that ./dev installs. */
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "document/preferences.h"
#include "font_doc.h"
#include "fonts/cmaps/named.h"
#include "fonts/codes/font_cmaps.h"
#include "fonts/matching/cjk_fonts.h"
#include "fonts/matching/cjk_styles.h"
#include "fonts/matching/font_index.h"
#include "fonts/realization/cid_substitute.h"
#include "fonts/realization/queries.h"
#include "fonts/realization/state.h"
#include "fonts/realization/substitutes.h"
#include "fonts/state.h"
#include "objects/streams/filters.h"
#include "small_font.h"
#include "support/os/file.h"
#include "support/streams/buffered.h"
#include "tovk/library.h"

using namespace tovk;
using namespace std::literals;
namespace fs = std::filesystem;

namespace {

/* Runs `body` on a thread that has just started the library. */
template <class Body>
void onNewThread(Body body, TOVKInitRec start = {}) {
  // The tests count on a thread that starts with empty caches, so what is loaded or left unloaded
  // is their own doing. The captured references stay valid because join waits for the thread.
  std::thread([&] {
    start.size = sizeof start;
    start.flags |= kTOVKInitNoPlugIns;
    ASSERT_EQ(TOVKInit(&start), 0u);
    // attempt turns a raised error into a code. An exception would otherwise leave the thread's
    // function and end the process, and TOVKTerm would not run.
    EXPECT_EQ(attempt(body), 0u);
    TOVKTerm();
  }).join();
}

char32_t characterShown(const FontDoc& doc, std::string_view code) {
  const uint32_t glyph = doc.glyph(code);
  return glyph == noGlyph ? 0 : doc.realized().font->characterOfGlyph(glyph);
}

TEST(EmbeddedFonts, CodesFindTheirGlyphs) {
  const std::string cff = "/Subtype/Type1/BaseFont/Squares",
                    trueType = "/Subtype/TrueType/BaseFont/Triangles";
  const std::string file = "/FontFile2 4 0 R", winAnsi = "/Encoding/WinAnsiEncoding";
  // The two maps lead to different glyphs, so the result tells which one was used. The Macintosh
  // map has A as glyph 1, and the Windows map has 0xF041, which is A plus 0xF000, as glyph 2.
  const auto symbols = makeTrueType(
      {.macintosh = {{'A', 1}}, .windows = {{0xF041, 2}}, .macintoshFormat = 0, .windowsEncoding = 0});
  // Code 0xE8 is egrave in WinAnsi. The Windows map lacks U+00E8, so the name leads through the
  // Macintosh map, where egrave is 0x8F, to glyph 1. Code 0xE9 is eacute and is found in the
  // Windows map as glyph 2.
  const auto text = makeTrueType({.macintosh = {{0xE9, 1}, {0x8F, 1}},
                                  .windows = {{0xE9, 2}},
                                  .macintoshFormat = 0,
                                  .windowsEncoding = 1});
  const auto unicodeOnly = makeTrueType({.windows = {{0x20AC, 2}}, .windowsEncoding = 1});
  // Neighbouring cases often differ in one point. With StandardEncoding as the base, a font
  // flagged 4 (symbolic) still finds d through its program, while one flagged 32 (nonsymbolic)
  // finds A through the base. A TrueType font with no map takes the code itself as the glyph, so
  // code 2 is glyph 2.
  const struct {
    std::string entries;
    std::vector<uint8_t> program;
    std::string_view code;
    uint32_t glyph;
  } cases[] = {
      {cff + descriptor(4, file), makeFont(), "c", 2},
      {cff + descriptor(32, file) + winAnsi, makeFont(), "\xC1", 3},
      {cff + descriptor(32, file) + "/Encoding<</Differences[98/B]>>", makeFont(), "b", 2},
      {cff + descriptor(32, file) + "/Encoding<</Differences[98/B]>>", makeFont(), "d", 3},
      {cff + descriptor(4, file) + "/Encoding<</BaseEncoding/StandardEncoding/Differences[1/B]>>", makeFont(),
       "d", 3},
      {cff + descriptor(32, file) + "/Encoding<</BaseEncoding/StandardEncoding/Differences[1/B]>>",
       makeFont(), "A", 1},
      {cff + descriptor(32, file) + winAnsi, makeFont(), "Z", 0},
      {cff + descriptor(32, file) + winAnsi, makeFont(), " ", noGlyph},
      {trueType + descriptor(4, file) + winAnsi, symbols, "A", 2},
      {trueType + descriptor(32, file) + winAnsi, text, "\xE9", 2},
      {trueType + descriptor(32, file) + winAnsi, text, "\xE8", 1},
      {trueType + descriptor(4, file) + winAnsi, text, "\xE9", 2},
      {trueType + descriptor(4, file) + "/Encoding<</BaseEncoding/WinAnsiEncoding>>", text, "\xE9", 2},
      {trueType + descriptor(4, file) + "/Encoding<</Differences[143/eacute]>>", text, "\x8F", 2},
      {trueType + descriptor(4, file) + "/Encoding<</Differences[1/A]>>", text, "\xE9", 2},
      {trueType + descriptor(4, file), text, "\xE9", 1},
      {trueType + descriptor(4, file) + winAnsi, unicodeOnly, "\x80", 2},
      {trueType + descriptor(4, file), symbols, " ", 0},
      {trueType + descriptor(32, file) + "/Encoding<</Differences[1/A]>>", symbols, "\1", 1},
      {trueType + descriptor(32, file) + "/Encoding<</Differences[1/uniF041]>>", symbols, "\1", 2},
      {trueType + descriptor(4, file), makeTrueType({.windows = {{0xF041, 2}}, .windowsEncoding = 1}), "A",
       2},
      {trueType + descriptor(4, file), makeTrueType({.windows = {{'A', 2}}, .windowsEncoding = 2}), "A", 2},
      {trueType + descriptor(4, file), makeTrueType({}), "\2", 2},
      {trueType + descriptor(32, file) + winAnsi,
       makeTrueType({.windows = {{0x131, 2}}, .windowsEncoding = 1}), "\1", 2},
      {type0("/Identity-H", "Identity", descriptor(4, file)), makeFont(true), "\0\x14"sv, 20},
      {type0("/Identity-H", "Identity", descriptor(4, file)), makeFont(true), "\0\x15"sv, 0},
      {type0("/90msp-RKSJ-H", "Japan1", descriptor(4, file) + "/CIDToGIDMap 5 0 R"), symbols, " ", 2}};
  onNewThread([&] {
    for (const auto& test : cases) {
      // Length1 is 7, far less than the program has, so the cases also show that a wrong length
      // does no harm. Stream 5 maps CID 0 to 0 and CID 1 to 2; the space is CID 1 in 90msp-RKSJ-H
      // and so becomes glyph 2.
      const FontDoc doc(test.entries + "/Widths[0]",
                        {{4, programOf(test.program, "/Length1 7")}, {5, streamOf("\0\0\0\2"sv)}});
      EXPECT_EQ(doc.glyph(test.code), test.glyph) << test.entries << ' ' << test.code;
      EXPECT_TRUE(PDFontWasExtracted(doc.font()));
      EXPECT_EQ(doc.notes(), Notes());
    }
    EXPECT_FALSE(block().fonts->installed) << "the machine's fonts were listed";
  });
}

TEST(EmbeddedFonts, AProgramIsSharedUnderUniqueNames) {
  const std::string entries = "/Subtype/Type1/BaseFont/QWERTZ+Squares" + descriptor(4, "/FontFile3 4 0 R");
  const FontDoc doc(entries, {{4, programOf(makeFont())}, {5, "<<" + entries + ">>"}});
  const PDRealizedFont &first = doc.realized(), &second = *realizedFontOf(doc.font(5));
  // A copy, because the font is unrealized below and the name is compared again after that.
  const std::string name = first.font->GetFontName();
  EXPECT_EQ(withoutSubsetTag(name), "Squares");
  EXPECT_NE(name, second.font->GetFontName());
  EXPECT_EQ(first.font->face(), second.font->face());
  EXPECT_EQ(findAtom("QWERTZ+Squares"),
            BXAtomNull); /* else each document would leave a name with the thread */

  const int32_t handle = first.handle;
  PDFontUnrealize(doc.font());
  EXPECT_EQ(PDRealizedFontLookup(handle), nullptr);
  // The old handle is not used again: the second font holds the number after it, so this
  // realization gets the one after that.
  EXPECT_EQ(PDFontRealize(doc.font()), handle + 2);
  EXPECT_EQ(doc.realized().font->GetFontName(), name);
}

TEST(EmbeddedFonts, AType1ProgramNeedsNeitherLengthsNorTrailer) {
  const ByteSpan file = findInstalledFont("Symbol")->program();
  std::string program;
  // A header is six bytes: 0x80, the kind, and a little-endian length, of which the lower three
  // bytes are read here. Kind 3 marks the end. Dropping the headers leaves the plain form in which
  // a PDF holds the program.
  for (ByteSpan rest = file; rest[0] == 0x80 && rest[1] != 3;) { /* a PFB file has segments with headers */
    const size_t length = rest[2] | rest[3] << 8 | rest[4] << 16;
    program.append(rest.begin() + 6, rest.begin() + 6 + length);
    rest = rest.subspan(6 + length);
  }
  // The cut at the first 64 zeros takes off the trailer, and no Length1 is given, so the encrypted
  // part must be found from the data alone.
  program = "\r\n" + program.substr(0, program.find(std::string(64, '0')));
  const FontDoc doc("/Subtype/Type1/BaseFont/Greek" + descriptor(4, "/FontFile 4 0 R"),
                    {{4, streamOf(program)}});
  EXPECT_EQ(doc.realized().font->glyphName(doc.glyph("a")), "alpha");
  EXPECT_TRUE(doc.realized().has(kRealizedEmbedded));
}

TEST(EmbeddedFonts, ADamagedOrIgnoredProgramIsSubstituted) {
  const std::string entries = "/Subtype/Type1/BaseFont/Face/FirstChar 65/LastChar 65/Widths[900]" +
                              descriptor(32, "/FontFile3 4 0 R");
  // This font looks right at its start and fails later: its maxp table, which tells the number of
  // glyphs, is renamed xaxp and so cannot be found.
  std::vector<uint8_t> withoutGlyphs = makeTrueType({});
  constexpr std::string_view maxp = "maxp";
  *std::search(withoutGlyphs.begin(), withoutGlyphs.end(), maxp.begin(), maxp.end()) = 'x';
  for (const std::string& program : {streamOf("no font"), programOf(withoutGlyphs)}) {
    const FontDoc damaged(entries, {{4, program}});
    EXPECT_EQ(characterShown(damaged, "A"), U'A');
    EXPECT_EQ(damaged.notes(), Notes{err::cannotExtractFont});
    EXPECT_EQ(PDFontRealize(damaged.font()), PDFontRealize(damaged.font()));
  }

  const FontDoc late(entries, {{4, programOf(makeFont())}});
  // With the flag set, the program is passed over and a substitute is made. Clearing it must also
  // drop that substitute, or the last two checks would still see it.
  PDFontSetEmbeddedFlag(late.font(), true);
  EXPECT_EQ(late.realized().font->GetFontName(), "Face$");
  PDFontSetEmbeddedFlag(late.font(), false);
  EXPECT_TRUE(late.realized().has(kRealizedEmbedded));
  EXPECT_FALSE(PDFontWasFauxed(late.font()));
}

/* Data that is not ready behind its first two bytes, until `arrived`. */
struct LateData : BufferIOStm {
  explicit LateData(IOStm data) : source(std::move(data)) {}
  size_t Pull(uint8_t* data, size_t room) override {
    // The first pull gives two bytes and later ones raise, so a reader fails in the middle of the
    // data, not before it starts.
    require(arrived || source->Tell() == 0, err::bytesNotReady);
    return source->Read(data, arrived ? room : 2);
  }
  IOStm source;
  // Static, since the filter creates the streams itself and one switch has to reach both of them.
  static inline bool arrived;
};

TEST(EmbeddedFonts, WhatHasNotArrivedIsReadAgain) {
  const BXAtom filter = atomFromText("Late");
  KelFilterRegister(
      {filter, [](KelDoc, IOStm data, KelObj, uint64_t) { return makeStream<LateData>(data); }});
  const FontDoc doc(
      type0("/Identity-H", "Identity", descriptor(4, "/FontFile2 4 0 R") + "/CIDToGIDMap 5 0 R"),
      {{4, programOf(makeTrueType({}), "/Filter/Late")}, {5, streamOf("\0\0\0\2"sv, "/Filter/Late")}});
  LateData::arrived = false;
  // An error for missing bytes must not count as a damaged font: no substitute is kept and no note
  // made, and the same request succeeds later. CID 1 then reads bytes 2 and 3 of the map, which
  // give glyph 2.
  EXPECT_RAISE(err::bytesNotReady, doc.realized());
  EXPECT_RAISE(err::bytesNotReady, PDFontCIDToGID(doc.font(), 1));
  LateData::arrived = true;
  EXPECT_EQ(doc.glyph("\0\1"sv), 2u);
  EXPECT_EQ(doc.notes(), Notes());
  KelFilterUnregister(filter);
}

TEST(Realization, StandardFontsHaveTheirWidthsWithoutTheIndex) {
  onNewThread([] {
    for (const std::string name : {"Times-Roman", "TimesNewRoman,BoldItalic", "Helvetica-Oblique",
                                   "Arial,Bold", "CourierNew", "Symbol", "ZapfDingbats"}) {
      for (const std::string subtype : {"/Type1", "/TrueType"}) {
        const FontDoc doc("/Subtype" + subtype + "/BaseFont/" + name);
        for (char code = '!'; code <= '~'; ++code)
          ASSERT_NEAR(doc.realized().font->width(doc.glyph({&code, 1})), doc.advance({&code, 1}), 1e-3)
              << name << code;
        // Exactly this flag: a standard font drawn by its installed equivalent does not count as
        // substituted.
        EXPECT_EQ(PDFontGetRealizedFlags(doc.font()), uint32_t{kPDFontRealized});
      }
    }
    EXPECT_FALSE(realizationState().index);
  });
}

TEST(Realization, EachStepOfTheSearch) {
  const std::string widths = "/FirstChar 65/LastChar 65/Widths[900]", winAnsi = "/Encoding/WinAnsiEncoding";
  // A key that a case adds again takes the place of the one here. So flags 34, which are 32 plus 2
  // for serif, lead Gone-Bold to a Roman face, where 32 leads to a Sans one.
  const std::string trueType = "/Subtype/TrueType" + widths + descriptor(32),
                    type1 = "/Subtype/Type1" + widths + descriptor(32);
  // The kind of font decides how much a name is worth. DejaVuSerif is a TrueType face, so a
  // TrueType font gets it by name, while a Type 1 font gets it with WinAnsiEncoding but is
  // substituted without an encoding. Where the search fails, a bullet takes the letter's place.
  const struct {
    std::string entries;
    std::string_view face;
    uint32_t flags = kPDFontRealized;
    char32_t character = 'A';
    bool slanted = false;
  } cases[] = {
      {trueType + "/BaseFont/DejaVu#20Serif", "DejaVuSerif"},
      {trueType + "/BaseFont/DejaVuSerif,Bold", "DejaVuSerif-Bold"},
      {type1 + "/BaseFont/DejaVuSerif" + winAnsi, "DejaVuSerif"},
      {type1 + "/BaseFont/DejaVuSerif", "NimbusSans-Regular", kPDFontRealized | kPDFontSubstituted},
      {type1 + "/BaseFont/P052-Roman,BoldItalic", "P052-Roman", kPDFontRealized | kPDFontSubstituted, 'A',
       true},
      {type1 + "/BaseFont/Gone-Bold" + descriptor(34), "NimbusRoman-Bold",
       kPDFontRealized | kPDFontSubstituted},
      {type1 + "/BaseFont/Gone/Encoding/MacExpertEncoding", "NimbusSans-Regular",
       kPDFontRealized | kPDFontSubstitutionFailed, U'•'},
      {type1 + "/BaseFont/Gone" + descriptor(4) + winAnsi, "NimbusSans-Regular",
       kPDFontRealized | kPDFontSubstituted},
      {type1 + "/BaseFont/Gone" + descriptor(4), "NimbusSans-Regular", kPDFontRealized | kPDFontSubstituted},
      {type1 + "/BaseFont/Gone" + descriptor(4) + "/Encoding<</Differences[66/eacute]>>",
       "NimbusSans-Regular", kPDFontRealized | kPDFontSubstituted},
      {trueType + "/BaseFont/DejaVuSerif" + descriptor(4) + "/Encoding<</Differences[66/eacute]>>",
       "DejaVuSerif"},
      {type1 + "/BaseFont/Gone/Encoding<</Differences[65/G41]>>", "NimbusSans-Regular",
       kPDFontRealized | kPDFontSubstituted},
      {type1 + "/BaseFont/Gone-Dingbats" + descriptor(4), "NimbusSans-Regular",
       kPDFontRealized | kPDFontSubstitutionFailed, U'•'},
      {type1 + "/BaseFont/Gone-Dingbats" + descriptor(4) + "/Encoding<</Differences[0/.notdef]>>",
       "NimbusSans-Regular", kPDFontRealized | kPDFontSubstitutionFailed, U'•'}};
  for (const auto& test : cases) {
    const FontDoc doc(test.entries);
    EXPECT_EQ(doc.realized().font->faceName(), test.face) << test.entries;
    EXPECT_EQ(PDFontGetRealizedFlags(doc.font()), test.flags) << test.entries;
    EXPECT_EQ(characterShown(doc, "A"), test.character) << test.entries;
    EXPECT_NEAR(doc.realized().skew, test.slanted ? -0.24674 : 0, 1e-5);
    EXPECT_EQ(doc.notes(), test.flags & kPDFontSubstitutionFailed ? Notes{err::cannotFindFont} : Notes());
  }

  // The preference holds beyond this document, so it is set back once the font is realized. The
  // substitute stays in place even then, as the query below shows. Its A is fitted to the 900 in
  // Widths, giving 0.9.
  PDPrefSetUseLocalFonts(false);
  const FontDoc faux(trueType + "/BaseFont/DejaVuSerif");
  EXPECT_EQ(faux.realized().font->width(faux.glyph("A")), 0.9);
  PDPrefSetUseLocalFonts(true);
  char name[64];
  BXAtom kind;
  EXPECT_EQ(PDFontGetActualFontInfo(faux.font(), name, sizeof name, &kind),
            kStatusSubstitute | kStatusHasEncoding);
  EXPECT_STREQ(name, "NimbusSans-Regular");
}

TEST(Realization, ASubstitutesLetterHasTheWidthOfTheCodeThatNamesIt) {
  for (int flags : {4, 32}) {
    // Code 65 has the width 300 and code 66 has 900. Since Differences names A at 66, the
    // substitute's A must be fitted to 900 and not to the width at the letter's usual code.
    const FontDoc doc(
        "/Subtype/Type1/BaseFont/Gone/FirstChar 65/LastChar 66/Widths[300 "
        "900]/Encoding<</Differences[66/A]>>" +
        descriptor(flags));
    EXPECT_EQ(characterShown(doc, "B"), U'A');
    EXPECT_NEAR(doc.realized().font->width(doc.glyph("B")), 0.9, 1e-3);
  }
}

TEST(Realization, IdentityFontsWithoutAProgram) {
  const FontDoc installed(type0("/Identity-H", "Identity", "", "DejaVuSans"));
  EXPECT_EQ(installed.glyph("\0\x24"sv), 0x24u);

  // The face that stands in for Times New Roman has another glyph order. The CID is therefore
  // first turned into the character at that place in Times New Roman, 36 for A, and then looked up
  // in the substitute.
  const FontDoc core(type0("/Identity-H", "Identity", "/W[36[722]]", "Times#20New#20Roman"));
  EXPECT_EQ(characterShown(core, "\0\x24"sv), U'A');
  EXPECT_EQ(characterShown(core, "\0\xB3"sv), U'“');
  EXPECT_EQ(characterShown(core, "\0\xFE"sv), U'č');
  EXPECT_EQ(characterShown(core, "\1\x24"sv), U'ů');
  EXPECT_EQ(characterShown(core, "\2\x46"sv), U'М');
  EXPECT_EQ(characterShown(core, "\2\x80"sv), U'ї');
  EXPECT_EQ(core.realized().font->faceName(), "NimbusRoman-Regular");

  // The CIDs of this font mean nothing by themselves, and ToUnicode supplies the character: CID 7
  // is U+0414. DW 444 makes its width 0.444. U+65E5 has to come from a face with ideographs.
  const std::string texts = "1 begincodespacerange <0000> <FFFF> endcodespacerange 1 beginbfchar <0007> ";
  const std::string entries = type0("/Identity-H", "Identity", "/DW 444") + "/ToUnicode 4 0 R";
  const FontDoc latin(entries, {{4, streamOf(texts + "<0414> endbfchar")}});
  EXPECT_EQ(characterShown(latin, "\0\7"sv), U'Д');
  EXPECT_EQ(latin.realized().font->width(latin.glyph("\0\7"sv)), 0.444);
  EXPECT_EQ(characterShown(FontDoc(entries, {{4, streamOf(texts + "<65E5> endbfchar")}}), "\0\7"sv), U'日');
}

TEST(CJKSubstitutes, ShowEveryCharacterThatTheFallbackFontHas) {
  for (const std::string ordering : {"Japan1", "GB1", "CNS1", "Korea1"}) {
    const FontDoc doc(type0("/Identity-H", ordering));
    const PDCodeReader texts = PDCMapAcquireForCollection(doc.font()->cidSystemInfo, CIDTarget::unicode);
    const gv::FontRef fallback = findInstalledFont(PDFindCJKFallbackFont(doc.font()->cidSystemInfo, true));
    int shown = 0, wrong = 0;
    for (uint16_t cid = 1; cid < 8000; ++cid) {
      // The CID goes to a character through the collection's table, and from there to the glyph
      // expected of the fallback font. Glyph numbers cannot be compared, as the document may draw
      // from another font, so both are turned back into characters.
      const uint32_t expected = fallback->glyphOfCharacter(characterOfCode(texts, cid));
      const uint32_t glyph = doc.realized().glyphOf({.cid = cid});
      shown += expected != 0;
      wrong += expected != 0 && (glyph == noGlyph || doc.realized().font->characterOfGlyph(glyph) !=
                                                         fallback->characterOfGlyph(expected));
    }
    // Guards against an empty comparison, in which nothing could be wrong.
    EXPECT_GT(shown, 4000) << ordering;
    /* The Korean code page has some ideographs twice, and reads the second as a compatibility form. */
    EXPECT_LT(wrong, ordering == "Korea1" ? shown / 40 : shown / 100) << ordering;
  }
}

TEST(CJKSubstitutes, LatinLettersKeepTheirWidths) {
  // CID 34 is 777 wide and CIDs 231 to 389 are 500. The two CMaps send A to different CIDs, 34 for
  // proportional letters and 264 for half-width ones, hence 0.777 and 0.5 for the same letter.
  const std::string widths = "/W[34[777]231 389 500]";
  for (const auto& [cmap, width] : {std::pair{"/90msp-RKSJ-H", 0.777}, {"/90ms-RKSJ-H", 0.5}}) {
    const FontDoc doc(type0(cmap, "Japan1", widths, "Missing,BoldItalic"));
    EXPECT_EQ(characterShown(doc, "A"), U'A');
    EXPECT_EQ(doc.realized().font->width(doc.glyph("A")), width);
    EXPECT_EQ(characterShown(doc, "\x82\xA0"), U'あ');
    EXPECT_EQ(doc.realized().style, kFontBold | kFontItalic);
  }
  EXPECT_EQ(PDFontRealizeCIDSubstitute(FontDoc(type0("/Identity-H", "Japan2")).font()), 0);
  onNewThread(
      [] {
        const FontDoc doc(type0("/Identity-H", "Japan1"));
        EXPECT_EQ(PDFontRealizeCIDSubstitute(doc.font()), 0);
        EXPECT_EQ(doc.notes(), (Notes{err::noSubstituteFont, err::needsJapanese}));
      },
      {.flags = kTOVKInitNoSystemFonts});
}

TEST(CJKSubstitutes, WhatTheMatchLacksComesFromOtherFonts) {
  const FontDoc doc(type0("/90ms-RKSJ-H", "Japan1", "/W[231 389 500]", "DejaVuSerif"));
  // W and i are far apart in width in DejaVuSerif, so equal results show that the letters are
  // fitted to the 500 of CIDs 231 to 389.
  for (const char* letter : {"W", "i"}) EXPECT_EQ(doc.realized().font->width(doc.glyph(letter)), 0.5);
  EXPECT_EQ(characterShown(doc, "\x93\xFA"), U'日');
}

TEST(CJKSubstitutes, ATrueTypeMatchMovesToTheUsualBaseline) {
  /* The descriptor puts the top at 0.8 em, where 0.88 is usual. */
  const FontDoc doc(type0("/90ms-RKSJ-H", "Japan1", "", "DejaVuSerif"));
  const gv::FontRef own = findInstalledFont("DejaVuSerif");
  const double top = doc.realized().font->box(doc.glyph("\x83\xB6")).y0; /* of an omega; y grows downward */
  // The shift is 0.88 - 0.8 = 0.08 em upward, and upward is minus here.
  EXPECT_NEAR(top, own->box(own->glyphOfCharacter(U'Ω')).y0 - 0.08, 0.001);
}

TEST(CJKSubstitutes, VerticalTextHasVerticalPunctuation) {
  const FontDoc doc(type0("/UniJIS-UCS2-V", "Japan1"));
  EXPECT_EQ(characterShown(doc, "\x30\x0C"), U'﹁');
  EXPECT_EQ(characterShown(doc, "\x65\xE5"), U'日');
}

TEST(CJKSubstitutes, TheClosestStyleWins) {
  std::vector<PDFontStyleRecord> installed;
  // A short list of known faces makes the result independent of what else is installed.
  for (const PDFontStyleRecord& face : CJKCollectionFontList(atoms::Adobe_Japan1))
    if (face.name == "IPAMincho" || face.name.starts_with("NotoSans")) installed.push_back(face);
  // The list is held by reference, so faces added later take part in the last check. The style is
  // a copy, which leaves the shared constants unchanged.
  const auto closest = [&](PDFontPanose style, uint8_t weight, uint8_t proportion = 0) {
    style.weight = weight;
    style.proportion = proportion;
    return closestCJKStyle(installed, style)->name;
  };
  EXPECT_EQ(closest(sansSerifPanose, 7), "NotoSansCJKjp-Bold");
  EXPECT_EQ(closest(roundedPanose, 5), "NotoSansCJKjp-Regular");
  EXPECT_EQ(closest(brushPanose, 4), "IPAMincho");
  EXPECT_EQ(closest(serifPanose, 4, panoseProportional), "IPAMincho");

  /* The letters of IPAPMincho have other widths than those of most Japanese fonts. */
  for (PDFontStyleRecord face : CJKCollectionFontList(atoms::Adobe_Japan1))
    if (face.name == "IPAPMincho" || (face.isCIDKeyed = face.name == "NotoSerifCJKjp-Regular"))
      installed.push_back(face);
  // The condition above also assigns: the Noto serif face enters as CID-keyed whatever its record
  // says. It then wins over both IPA faces for proportional letters.
  EXPECT_EQ(closest(serifPanose, 4, panoseProportional), "NotoSerifCJKjp-Regular");
}

TEST(FontIndex, ItsFileFollowsTheInstalledFonts) {
  std::string name;
  ASSERT_EQ(os::createTemporaryFolder(name), 0);
  const fs::path folder = fs::path(name) / "fonts", file = fs::path(name) / "index";
  const auto install = [&](const char* font) {
    const ByteSpan program = findInstalledFont(font)->program();
    std::ofstream(folder / (font + ".ttf"s))
        .write(reinterpret_cast<const char*>(program.data()), std::ssize(program));
  };
  const std::u16string folderText = folder.u16string(), fileText = file.u16string();
  const char16_t* folders[] = {folderText.c_str()};
  /* Returns whether the run wrote the file. */
  const auto run = [&](bool hasBold) {
    // Setting the time back by 100 hours makes a write visible: after one, the time is near the
    // present, far past the limit of one hour. Without a write it stays old.
    const fs::file_time_type longAgo = fs::file_time_type::clock::now() - 100h;
    if (fs::exists(file)) fs::last_write_time(file, longAgo);
    onNewThread(
        [&] {
          EXPECT_TRUE(PDFontCacheFindFont("DejaVuSerif", gv::technologyTrueType));
          EXPECT_EQ(bool(PDFontCacheFindFontAnyKind("DejaVuSerif,Bold")), hasBold);
        },
        {.flags = kTOVKInitNoSystemFonts,
         .folders = folders,
         .folderCount = 1,
         .fontPath = fileText.c_str()});
    return fs::last_write_time(file) > longAgo + 1h;
  };
  fs::create_directory(folder);
  install("DejaVuSerif");
  EXPECT_TRUE(run(false));
  EXPECT_FALSE(run(false));
  install("DejaVuSerif-Bold");
  // A time ahead of the clock differs from the earlier one even if the whole test falls within one
  // tick of the file system.
  fs::last_write_time(folder, fs::file_time_type::clock::now() + 1h); /* Fontconfig goes by it */
  EXPECT_TRUE(run(true));
  // From here the file is spoiled while the fonts stay unchanged: it is cut short, replaced by
  // three numbers, and altered in one byte at the same length. After each of these the next run
  // must notice and write it anew, still finding the bold face.
  fs::resize_file(file, fs::file_size(file) - 9);
  EXPECT_TRUE(run(true));
  EXPECT_FALSE(run(true));
  std::ofstream(file) << "3\n1\n2000000000";
  EXPECT_TRUE(run(true));
  std::fstream changed(file); /* one letter of a font's path */
  changed.seekp(20);
  changed.put('x');
  changed.close();
  EXPECT_TRUE(run(true));
  fs::remove_all(name);
}

TEST(FontIndex, HasTheUsersOwnFonts) {
  std::string home;
  ASSERT_EQ(os::createTemporaryFolder(home), 0);
  fs::create_directory(home + "/fonts");
  const std::vector<uint8_t> program = makeFont();
  std::ofstream(home + "/fonts/squares.cff")
      .write(reinterpret_cast<const char*>(program.data()), std::ssize(program));
  // Fontconfig looks for a user's fonts in the fonts folder below this one. The variable belongs
  // to the process, so it is set before the threads start and removed after they end.
  setenv("XDG_DATA_HOME", home.c_str(), 1);
  onNewThread([] { EXPECT_TRUE(findInstalledFont("Squares")); });
  onNewThread([] { EXPECT_FALSE(findInstalledFont("Squares")); }, {.flags = kTOVKInitNoSystemFonts});
  unsetenv("XDG_DATA_HOME");
  fs::remove_all(home);
}

TEST(FontWarnings, OnlyUnrecoverableOnesReachTheDocument) {
  const FontDoc doc("/Subtype/Type1/BaseFont/Courier");
  FontWarning& warnings = doc.realized().warnings;
  warnings.AddItem({.flags = FontWarningItem::recoverable});
  warnings.ReportToDocument();
  EXPECT_EQ(doc.notes(), Notes());
  warnings.AddItem({.flags = FontWarningItem::implementationLimit});
  warnings.ReportToDocument();
  EXPECT_EQ(doc.notes(), (Notes{err::cannotFindFont, err::textTooLarge}));
}

}  // namespace

/* A server can have too many open files for a moment. What it does not find then must not stay missing. */
TEST(InstalledFonts, AreBackWhenFilesCanBeOpenedAgain) {
  const auto read = [] { return !CMapFileRead("90ms-RKSJ-V").empty(); };
  const auto find = [] {
    return findInstalledFont("DejaVuSerif") && findInstalledFont("DejaVuSerif")->width(40);
  };
  const bool hasCMaps = read();
  rlimit before = {};
  getrlimit(RLIMIT_NOFILE, &before);
  // dup takes the lowest free number, and closing it shows where the next file will go. If that is
  // 5, a limit of 7 leaves room for at most two files, 5 and 6.
  const int next = dup(STDERR_FILENO);
  close(next);
  for (rlim_t room = 0; room <= 4; ++room) {
    SCOPED_TRACE(room);
    setenv("XDG_DATA_HOME", ("/none" + std::to_string(room)).c_str(),
           1); /* so the process lists its fonts anew */
    onNewThread([&] {
      // The soft limit alone is lowered. The hard one stays, or the limit could not be raised
      // again below.
      const rlimit few = {static_cast<rlim_t>(next) + room, before.rlim_max};
      setrlimit(RLIMIT_NOFILE, &few);
      const BXErrorCode ofFont = attempt(find), ofCMap = attempt(read);
      setrlimit(RLIMIT_NOFILE, &before);
      // Finding the font takes room for four files, and with less the error must say so instead of
      // the font seeming absent. The CMap is pinned down for no room alone; with some, it may be
      // read.
      EXPECT_EQ(ofFont, room < 4 ? err::systemTooManyFiles : 0);
      EXPECT_TRUE(ofCMap == err::systemTooManyFiles || room > 0);
      EXPECT_TRUE(find());
      // What could not be opened under the limit must not be remembered as missing. A machine
      // without CMaps gives false both times.
      EXPECT_EQ(read(), hasCMaps);
    });
  }
  unsetenv("XDG_DATA_HOME");
}
