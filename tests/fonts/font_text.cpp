/* What the codes of a font mean: glyph names, host codes, Unicode, classes of characters. */
#include "fonts/encodings/font_text.h"

#include "font_doc.h"
#include "fonts/cmaps/named.h"
#include "fonts/cmaps/pair.h"
#include "fonts/codes/translation.h"
#include "fonts/encodings/encoding_record.h"
#include "fonts/encodings/scripts.h"
#include "support/text/characters.h"

using namespace tovk;
using namespace std::literals;

namespace {

// Tests append entries to this, at times a second BaseFont that is meant to replace Helvetica.
const std::string helvetica = "/Subtype/Type1/BaseFont/Helvetica";

// Codes are one byte long, and the entry must be a single pair, since the count before it says 1.
// The target is UTF-16 in hexadecimal, as in <01> <0041>.
std::string toUnicode(const std::string& entry) {
  return streamOf("1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar " + entry + " endbfchar");
}

// Runs a translation into a buffer of 64 bytes and returns as many as it reports. The room may be
// smaller, to see how output is cut, but not larger than the buffer. A negative result must not
// come through here, as it would turn into a huge length; such calls are made directly.
template <class Translate>
std::string translated(Translate translate, PDFont font, std::string_view codes, int32_t room = 64) {
  char out[64];
  const auto* bytes = reinterpret_cast<const uint8_t*>(codes.data());
  return {out, size_t(translate(font, bytes, int32_t(codes.size()), reinterpret_cast<uint8_t*>(out), room))};
}

TEST(FontEncodings, TablesOfHostCodes) {
  // Each case asks for the host code of one font code. Names before the first number start at 1,
  // so /a/b puts b at 2. A number beyond 255 is dropped and not wrapped: 300 would otherwise land
  // on 44, which keeps its comma. A null takes up no code, so b follows a at 66. A name without a
  // host code gives kPDUnmappedCode.
  const struct {
    std::string entries;
    uint8_t code;
    uint16_t host;
  } cases[] = {{"/Encoding/WinAnsiEncoding", 129, 149},
               {"/Encoding/MacRomanEncoding", 0x8E, 0xE9},
               {"/Encoding/MacRomanEncoding", 222, kPDUnmappedCode},
               {"/Encoding/MacExpertEncoding", 135, 225},
               {"/Encoding/MacExpertEncoding", 35, 162},
               {"/Encoding/MacExpertEncoding", 129, 65},
               {"/Encoding<</Differences[128/Euro/bullet]>>", 129, 149},
               {"/Encoding<</Differences[/a/b]>>", 2, 'b'},
               {"/Encoding<</Differences[300/a 65/b]>>", 65, 'b'},
               {"/Encoding<</Differences[300/a]>>", 44, ','},
               {"/Encoding<</Differences[65.0/a null/b]>>", 66, 'b'},
               {"/Encoding<</Differences[65/Aacutf]>>", 65, kPDUnmappedCode},
               {"/BaseFont/Symbol/Encoding<</Differences[1/weierstrass]>>", 1, 195},
               {"/BaseFont/Symbol/Encoding<</Differences[1/weierstrass]>>", 200, 200}};
  for (const auto& test : cases)
    EXPECT_EQ(PDFontAcquireXlateTable(FontDoc(helvetica + test.entries).font())[test.code], test.host)
        << test.entries;
}

TEST(FontEncodings, WidthsByHostCode) {
  // Widths move with their characters: eacute is 0x8E in the font and 0xE9 on the host, so 444
  // moves there and leaves 0 at 0x8E. The space has the same code in both and keeps its 250.
  int16_t widths[256] = {}, host[256];
  widths[' '] = 250;
  widths[0x8E] = 444;
  PDFontXlateWidths(FontDoc(helvetica + "/Encoding/MacRomanEncoding").font(), widths, host);
  EXPECT_EQ(std::tuple(host[' '], host[0xE9], host[0x8E]), std::tuple(250, 444, 0));
}

TEST(FontEncodings, ArraysLeaveOutPlainASCII) {
  const FontDoc doc(helvetica + "/Encoding<</Differences[66/dollaroldstyle]>>");
  const char* const* names = PDFontAcquireEncodingArray(doc.font());
  // A null entry means that the code stands for its own ASCII character. The code 39 is listed
  // because the standard encoding has quoteright there, where ASCII has the straight apostrophe.
  EXPECT_EQ(names['A'], nullptr);
  EXPECT_STREQ(names['B'], "dollaroldstyle");
  EXPECT_STREQ(names['\''], "quoteright");
  // With true as the second argument the array is filled in, so that A has its name as well.
  EXPECT_STREQ(PDFontEncodingArray(doc.font(), true).GetName('A'), "A");
  // One old-style figure among the names is enough for the expert character set.
  EXPECT_EQ(PDFontAcquireEncodingRec(doc.font()).charSet, kPDExpertCharSet);
  EXPECT_EQ(PDFontAcquireEncodingArray(FontDoc(helvetica + "/BaseFont/Symbol").font()), nullptr);

  // The pair made from a font translates its codes to glyph names: the single byte B becomes the
  // 14 letters of dollaroldstyle.
  BXCMapPair pair;
  char out[32];
  BXCMapPairFromFontEncoding(&pair, doc.font());
  EXPECT_EQ(std::string_view(out, BXCMapPairTranslate(&pair, "B", 1, out, sizeof out, nullptr)),
            "dollaroldstyle");
}

TEST(FontEncodings, OnlyTheStartOfHugeDifferencesIsRead) {
  std::string differences = "65/B ";
  // Between the first entry and the last lie 200000 items. If the last were read, the code 65
  // would mean D and the result would be "DC".
  for (int i = 0; i < 100000; ++i) differences += "66/C ";
  const FontDoc doc(helvetica + "/Encoding<</Differences[" + differences + "65/D]>>");
  EXPECT_EQ(translated(PDFontXlateToHost, doc.font(), "AB"), "BC");
}

TEST(FontEncodings, TextInUnicodeAndOnTheHost) {
  const FontDoc simple(helvetica + "/Encoding/MacRomanEncoding");
  // The four codes are A, a bullet, the ligature fi and one without a character, which becomes a
  // space. The result is UTF-16 with the high byte first.
  EXPECT_EQ(translated(PDFontXlateToUCS, simple.font(), "A\xA5\xDE\1"), "\0A\x20\x22\xFB\x01\0 "sv);
  // With room for three bytes the output ends in the middle of B, after its high byte.
  EXPECT_EQ(translated(PDFontXlateToUCS, simple.font(), "AB", 3), "\0A\0"sv);
  EXPECT_EQ(translated(PDFontXlateToHost, simple.font(), "\xA5\xDE"), "\x95 ");

  // The host encoding is shared by the whole process, so it is set back below; otherwise the
  // checks that follow would get Cyrillic codes. This code page has no e with an acute accent,
  // which falls back to the plain letter, and has the euro at 0x88.
  PDSetHostEncoding(204, 0); /* the Cyrillic code page has its euro sign elsewhere */
  EXPECT_EQ(
      translated(PDFontXlateToHost, FontDoc(helvetica + "/Encoding/WinAnsiEncoding").font(), "\xE9\x80"),
      "e\x88");
  PDSetHostEncoding(0, 0);

  // One code stands for three characters here, so two codes become six letters on the host.
  const FontDoc ligature(helvetica + "/ToUnicode 4 0 R", {{4, toUnicode("<01> <006600660069>")}});
  EXPECT_EQ(translated(PDFontXlateToHost, ligature.font(), "\1\1"), "ffiffi");
  // A null buffer without room asks for the size: three characters of two bytes each make 6. With
  // room for only 4 bytes the same number comes back negative.
  EXPECT_EQ(PDFontXlateToUCS(ligature.font(), reinterpret_cast<const uint8_t*>("\1"), 1, nullptr, 0), 6);
  uint8_t tooShort[4];
  EXPECT_EQ(PDFontXlateToUCS(ligature.font(), reinterpret_cast<const uint8_t*>("\1"), 1, tooShort, 4), -6);

  const FontDoc japanese(type0("/EUC-H", "Japan1"));
  EXPECT_EQ(translated(PDFontXlateToUCS, japanese.font(), "\xA4\xA2"), "\x30\x42");
  EXPECT_EQ(translated(PDFontXlateToHost, japanese.font(), "\xA4\xA2"), "\x82\xA0");
  /* The collection's map adds an invisible variation selector to this character. */
  EXPECT_EQ(translated(PDFontXlateToUCS, japanese.font(), "\xB8\xB0"), "\x93\x75");

  // Two bytes of room are offered, and the third stays zero to end the string for the comparison.
  uint8_t unmapped[3] = {};
  EXPECT_TRUE(PDFontXlateString(japanese.font(), reinterpret_cast<const uint8_t*>("\xA4\xA2"), unmapped, 2));
  EXPECT_STREQ(reinterpret_cast<const char*>(unmapped), "  ");

  // With the ordering Identity the codes are only glyph numbers, and the known font name has to
  // tell their meaning. In Arial the numbers of these glyphs are 29 below ASCII: 0x24 is A (0x41)
  // and 0x48 is e (0x65).
  const FontDoc core(type0("/Identity-H", "Identity", "", "ArialMT"));
  EXPECT_EQ(translated(PDFontXlateToUCS, core.font(), "\0\x24\0\x48"sv), "\0A\0e"sv);
  EXPECT_EQ(translated(PDFontXlateToHost, core.font(), "\0\x24\0\x48"sv), "Ae");

  // The advance is fixed-point with 16 bits of fraction, so 0x8000 is one half. When fi is split,
  // f takes its own width, 0.278 or about 18219, and i gets the remaining 14549 or so. The sum
  // must be exact, or the text after it would shift.
  const BXFixedPoint advance = {0x8000, 7};
  const auto split = PDFontXlateToHostWithPositions(simple.font(), "\xDE", {&advance, 1});
  EXPECT_EQ(split->codes, "fi");
  EXPECT_NEAR(split->advances[0].h, 0.278 * 0x10000, 1);
  EXPECT_EQ(split->advances[0].h + split->advances[1].h, advance.h);
}

TEST(FontEncodings, ABadCMapSpoilsOnlyItsFont) {
  // Object 4 is a stream that is no proper CMap, and object 5 is a second, sound font in the same
  // document, which must still be readable after the first one has failed.
  const FontDoc corrupt(type0("4 0 R", "Japan1"),
                        {{4, streamOf("endbfchar")}, {5, "<<" + helvetica + "/BaseFont/Symbol>>"}});
  EXPECT_RAISE(err::badCMap, corrupt.advance("ab"));
  EXPECT_EQ(PDFontAcquireEncodingRec(corrupt.font(5)).reader.length("ab"), 1u);

  const FontDoc missing(type0("/Nowhere-H", "Korea1"));
  EXPECT_RAISE(err::noCMap, missing.advance("ab"));
  // Two notes are left, in this order: the CMap that was not found, then the language that the
  // ordering Korea1 calls for.
  EXPECT_EQ(missing.notes(), (Notes{err::noCMap, err::needsKorean}));
}

TEST(CodeReaders, ACutCodeStillAdvances) {
  const PDCodeReader reader = PDCMapAcquireByName("identity-h");
  std::string_view text = "abc";
  CMapCode code;
  EXPECT_EQ(reader.completeLength(text), 2u);
  // Reading a value moves the text on: the codes are two bytes long, so this takes "ab" as 0x6162
  // and leaves "c".
  EXPECT_EQ(reader.value(text), 0x6162u);
  // The lone byte is still handed out, with length 1 and the kind undefined. Were it refused or
  // given no length, a loop over the text would lose it or never end.
  EXPECT_TRUE(reader.next(text, code));
  EXPECT_EQ(std::tuple(code.code, code.length, code.kind), std::tuple(uint32_t{'c'}, 1, CMapKind::undefined));
  EXPECT_FALSE(reader.next(text, code));
  EXPECT_EQ(PDTextConverterNewCMap(reader, atoms::Adobe_Japan1).lastCharacterOffset("abc"), 2u);
}

TEST(CodeReaders, WordsAndClasses) {
  const PDTextConverter cids =
      PDTextConverterNewCMap(PDCMapAcquireByName("90ms-RKSJ-H"), atoms::Adobe_Japan1);
  // The letter A, a kana, the wide space 0x8140, a comma and the first half of a cut code. The
  // wide space ends the first word, which has three bytes but two characters.
  std::string_view text = "A\x82\xA0\x81\x40,\x82";
  const auto word = cids.nextWord(text, WordEnd::atSpaceClass);
  EXPECT_EQ(std::tuple(word->bytes, word->characters), std::tuple("A\x82\xA0"sv, 2u));
  EXPECT_TRUE(cids.isPunctuation(text));
  EXPECT_EQ(cids.charClass("\x82\xA0"), 0u);
  EXPECT_FALSE(cids.nextWord(text, WordEnd::atBlank));

  // One code can stand for several characters. This one means a space and an a, so its class has
  // the bits of both, while the code 2 is not in the map and counts as unlisted.
  const FontDoc doc(helvetica + "/ToUnicode 4 0 R", {{4, toUnicode("<01> <00200061>")}});
  const PDTextConverter& unicode = PDFontAcquireToUnicodeRec(doc.font()).converter;
  EXPECT_EQ(unicode.charClass("\1") & (kCharSpace | kCharLetter), kCharSpace | kCharLetter);
  EXPECT_EQ(unicode.charClass("\2"), kCharUnlisted);
}

TEST(CodeReaders, ARunEndsWhereTheFontChanges) {
  const PDCodeReader codes = PDCMapAcquireByName("90msp-RKSJ-H"),
                     fonts = PDCMapAcquireByName("Adobe-Japan1-H-Host");
  // There is one place for each byte, not for each character. The second kana starts at the third
  // byte, so its place is 3, and after four bytes the rest begins at 5.
  const BXRealPoint places[] = {{1}, {2}, {3}, {4}, {5}};
  std::span<const BXRealPoint> positions = places;
  std::string_view text = "\x82\xA0\x82\xA2Z";
  const auto run = PDXlateRunWithTwoConverters(codes, &fonts, text, positions);
  EXPECT_EQ(run->codes, "\x82\xA0\x82\xA2");
  EXPECT_EQ(run->positions.at(1).x, 3);
  // The text and the places are both moved past the run, so that the next call could go on with Z.
  EXPECT_EQ(std::tuple(text, positions[0].x), std::tuple("Z"sv, 5));
}

TEST(FontScripts, ComeFromWhatTellsFirst) {
  // Unlike Helvetica, this name tells nothing, so the descriptor and the ToUnicode map have to
  // decide.
  const std::string symbolic = "/Subtype/Type1/BaseFont/Face";
  const std::pair<std::string, int32_t> cases[] = {
      {type0("/Identity-H", "Korea1"), kScriptKorean},
      {helvetica + "/ToUnicode 4 0 R", kScriptRoman},
      {symbolic + descriptor(4) + "/ToUnicode 4 0 R", 7},
      {symbolic + descriptor(4) + "/ToUnicode 5 0 R", kScriptUnicode},
      {symbolic + descriptor(4, "/Lang/sk-SK"), 29},
      {symbolic + descriptor(4, "/Lang/JA"), kScriptNone}};
  // Objects 4 and 5 map the code 1 to a Cyrillic letter and to a Latin A. Helvetica stays Roman in
  // spite of the Cyrillic map, but the symbolic font follows it. The Latin letter settles no
  // script beyond Unicode.
  for (const auto& [entries, script] : cases)
    EXPECT_EQ(PDFontDetectScript(
                  FontDoc(entries, {{4, toUnicode("<01> <0414>")}, {5, toUnicode("<01> <0041>")}}).font()),
              script)
        << entries;

  const FontDoc doc(type0("/EUC-H", "Japan1"));
  const auto* codes = reinterpret_cast<const uint8_t*>("\xA4\xA2");
  // The result is compared as a char16_t, so this function writes Unicode in the byte order of the
  // machine, while PDFontXlateToUCS puts the high byte first.
  char16_t unit;
  auto* out = reinterpret_cast<uint8_t*>(&unit);
  EXPECT_EQ(PDFontXlateToScript(doc.font(), kScriptUnicode, codes, 2, out, 2), 2);
  EXPECT_EQ(unit, u'あ');
  EXPECT_RAISE(err::badParameter,
               PDFontXlateToScript(doc.font(), kScriptSimplifiedChinese, codes, 2, out, 2));
  // The kana needs two bytes in this script, and room for one raises an error instead of returning
  // a cut code.
  EXPECT_RAISE(err::badParameter, PDFontXlateToScript(doc.font(), kScriptJapanese, codes, 2, out, 1));
}

}  // namespace
