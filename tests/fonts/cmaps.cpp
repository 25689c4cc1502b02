/*
 * Parses short CMaps given as text and checks what their codes become. Codes are read one at a
 * time from the front of a string, either as kind, value and length or as the bytes they map to.
 * CMapParse raises badCMap for input that makes no sense, while CMapParseEmbedded keeps whatever
 * it can use. The last test sends codes through two CMaps in a row, from codes to CIDs and on to
 * text.
 */
#include "fonts/cmaps/builder.h"
#include "fonts/cmaps/named.h"
#include "fonts/cmaps/pair.h"
#include "fonts/cmaps/parser.h"
#include "fonts/error_codes.h"
#include "raises.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

std::shared_ptr<const PDCMap> parse(std::string_view text) {
  return CMapParse(*BXMemReadStmNew(text.data(), text.size()));
}

/* Every code of a string as "kind:value/length". */
std::string decode(const PDCMap& cmap, std::string_view text) {
  std::string all;
  // Each call takes the code it has read off the front of text, which is a copy here. In the
  // expected strings, kind 1 is a mapped value and kind 2 a code without a mapping, with its
  // notdef value or 0.
  for (CMapCode code; CMapDecodeNext(cmap, text, code);) {
    all += std::to_string(static_cast<int>(code.kind)) + ":";
    if (code.kind == CMapKind::longText)
      all += code.text;
    else
      all += std::to_string(code.value);
    all += "/" + std::to_string(code.length) + " ";
  }
  return all;
}

TEST(CMaps, MapCodesOfSeveralLengths) {
  const auto cmap = parse(
      "/CIDSystemInfo 3 dict dup begin /Registry (Adobe) def /Ordering (Japan1) def /Supplement 2 def end "
      "def "
      "/CMapName /Mixed-V def /WMode 1 def "
      "2 begincodespacerange <00> <80> <8140> <9FFC> endcodespacerange "
      "1 beginnotdefrange <00> <1f> 231 endnotdefrange "
      "2 begincidrange <20> <7e> 231 <8140> <82fc> 633 endcidrange 1 begincidchar <80> 97 endcidchar "
      "endcmap");
  EXPECT_EQ(cmap->name, "Mixed-V");
  EXPECT_EQ(cmap->ordering, "Japan1");
  EXPECT_EQ(cmap->supplement, 2);
  EXPECT_TRUE(cmap->vertical);
  // The second byte of a range runs only between its own limits, here 40 to fc, which makes 189
  // codes for each first byte. So 8240 is 633 + 189 = 822. A is 41, which gives 231 + 33 = 264.
  EXPECT_EQ(decode(*cmap, "A\x80\x81\x40\x82\x40\x05"), "1:264/1 1:97/1 1:633/2 1:822/2 2:231/1 ");
  // The second byte of 8420 lies outside the codespace, yet both bytes are used up.
  EXPECT_EQ(decode(*cmap, "\x84\x40\x84\x20"), "2:0/2 2:0/2 ");
  EXPECT_EQ(decode(*cmap, "\x81"), "2:0/2 "); /* cut off */
  std::string_view text = "\x81\x41";
  EXPECT_EQ(CMapCodeLength(*cmap, text), 2u);
  char out[2] = {0, 0};
  // With too little room the call returns the size it needs and writes nothing; a first byte of
  // 634 would have put 2 into out[0]. The code is used up all the same, so text is set again
  // below.
  EXPECT_EQ(CMapMapNext(*cmap, text, out, 1), 2);
  EXPECT_EQ(out[0], 0);
  text = "\x81\x41";
  out[0] = 1;
  EXPECT_EQ(CMapMapNext(*cmap, text, out, 2), 2);
  EXPECT_EQ(out[0] << 8 | static_cast<uint8_t>(out[1]), 634);
  EXPECT_EQ(CMapMapNext(*cmap, text, out, 2), -1);
}

TEST(CMaps, LaterRangesCount) {
  const auto cmap = parse(
      "1 begincodespacerange <0000> <ffff> endcodespacerange "
      "3 begincidrange <0010> <0040> 100 <0020> <0022> 500 <0021> <0021> 900 endcidrange "
      "1 begincidrange <003f> <0050> 700 endcidrange endcmap");
  // The later ranges cut pieces out of the first, which goes on behind them: 0023 is still 100 +
  // 19 = 119. 003f belongs to the last range and is 700 instead of 147.
  EXPECT_EQ(decode(*cmap, std::string_view("\0\x1f\0\x20\0\x21\0\x22\0\x23\0\x3e\0\x3f\0\x50\0\x51", 18)),
            "1:115/2 1:500/2 1:900/2 1:502/2 1:119/2 1:146/2 1:700/2 1:717/2 2:0/2 ");

  /* A code that is only partly defined again goes as a whole. */
  const auto mixed = parse("2 begincidrange <00> <ff> 1 <8140> <81fc> 1000 endcidrange endcmap");
  // The two-byte range takes 81 away from the one-byte codes, while 80 and 82 keep their values.
  EXPECT_EQ(decode(*mixed, "\x80\x81\x40\x82"), "1:129/1 1:1000/2 1:131/1 ");
}

TEST(CMaps, MapToTexts) {
  const auto cmap = parse(
      "1 begincodespacerange <00> <ff> endcodespacerange 2 beginbfchar <41> <0061> <45> <> endbfchar "
      "3 beginbfrange <50> <52> <0066006600690041> <60> <61> [<0031> <003200330034>] <51> <51> <0020> "
      "endbfrange endcmap");
  std::string_view codes = "AEPR\x60\x61";
  std::string text;
  char out[16];
  for (int32_t size; (size = CMapMapNext(*cmap, codes, out, sizeof out)) >= 0;)
    text.append(out, static_cast<size_t>(size)) += '|';
  // 45 maps to an empty text, hence the two bars in a row. Within a range the last character
  // counts up, so 52 ends in C. The literal is split before digits because "\01" would be a single
  // octal escape, and the length is given because of the zeros.
  EXPECT_EQ(text, std::string("\0a||\0f\0f\0i\0A|\0f\0f\0i\0C|\0"
                              "1|\0"
                              "2\0"
                              "3\0"
                              "4|",
                              32));
}

TEST(CMaps, RefuseWhatMakesNoSense) {
  for (const char* text :
       {"1 begincidrange <8240> <81fc> 1 endcidrange",            /* backwards */
        "1 begincidrange <0041> <42> 1 endcidrange",              /* lengths */
        "1 begincidrange <01000000> <fefefefe> 1 endcidrange",    /* 16 million blocks */
        "1 beginbfrange <0041> <0141> <004100420043> endbfrange", /* a text over several blocks */
        "1 beginbfrange <41> <41> [<0041> <0042>] endbfrange",    /* too many */
        "1 begincidchar <41> 5 endbfchar", "1 begincidchar <4142434445> 5 endcidchar", "endcidrange",
        "300 usefont"}) {
    EXPECT_RAISE(err::badCMap, parse(text)) << text;
  }
  // 512 digits are 256 bytes, too long for one text.
  EXPECT_RAISE(err::badCMap, parse("1 beginbfchar <41> <" + std::string(512, '0') + "> endbfchar"));
  EXPECT_RAISE(err::badCMap,
               parse("1 begincidrange <00000000> <0EFFFF00> 0 endcidrange")); /* a million runs */
  EXPECT_RAISE(err::badCMap, parse("/No-Such-CMap usecmap"));
}

TEST(CMaps, EmbeddedOnesKeepWhatMakesSense) {
  const std::string space = "1 begincodespacerange <0000> <ffff> endcodespacerange ";
  /* Each maps the code <0102> to CID 7. */
  const std::string cases[] = {
      space + "9 begincidchar <0102> 7 endcidchar", space + "1 begincidchar <0001> 1 <0102> 7 endcidchar",
      space + "1 begincidchar <0102> 7",
      space + "1 begincidchar <0001> 1 begincidrange <0100> <0105> 5 endcidrange",
      space + "2 begincidchar <0001> /none <0102> 7 <0003> endcidchar endcidchar",
      space + "2 begincidrange <0005> <0001> 1 <0100> <0105> 5 endcidrange",
      space + "1 begincidrange <0102> <0102> [7 8] endcidrange",
      space + "1 begincidrange <ff> <0102> 4 endcidrange",
      space + "1 begincidrange <00fe> <0310> 3 endcidrange",
      "1 begincodespacerange <0001> <0103> endcodespacerange 1 begincidrange <0001> <0103> 3 endcidrange",
      "1 begincodespacerange <00> <ff> endcodespacerange 1 begincidchar <0102> 7 endcidchar",
      space + "/No-Such-CMap usecmap 1 begincidchar <0102> 7 endcidchar",
      /* TeX names a CMap after the file of the font. */
      "/CMapName /" + std::string(150, 'x') + " def " + space + "1 begincidchar <0102> 7 endcidchar"};
  // Where the limits of a range do not fit its codes, it counts straight on: from 00fe with 3,
  // 0102 is 3 + 4 = 7, and <ff> counts as 00ff. With the codespace <0001> to <0103>, each first
  // byte has three codes, so 0100 is skipped and 0102 is 3 + 3 + 1 = 7.
  for (const std::string& text : cases) {
    const auto cmap = CMapParseEmbedded(*BXMemReadStmNew(text.data(), text.size()), nullptr);
    EXPECT_EQ(decode(*cmap, "\1\2"), "1:7/2 ") << text;
  }
}

TEST(CMaps, AreFoundByName) {
  // The small first letter is accepted. An identity CMap gives the code itself, and 1234 is 4660
  // in decimal.
  EXPECT_EQ(decode(*PDCMapAcquireByName("identity-H"), "\x12\x34"), "1:4660/2 ");
  EXPECT_TRUE(PDCMapAcquireByName("Identity-V")->vertical);
  EXPECT_RAISE(err::noCMap, PDCMapAcquireByName("Nowhere-H"));
  if (CMapFileRead("90ms-RKSJ-V").empty()) GTEST_SKIP() << "no CMap files are installed";
  /* The vertical one builds on the horizontal one. */
  EXPECT_EQ(decode(*PDCMapAcquireByName("90ms-RKSJ-H"), "A\x81\x41"), "1:264/1 1:634/2 ");
  // Only 8141 differs from the horizontal CMap, 7887 instead of 634; the A still comes from there.
  EXPECT_EQ(decode(*PDCMapAcquireByName("90ms-RKSJ-V"), "A\x81\x41\x88\x9f"), "1:264/1 1:7887/2 1:1125/2 ");
}

TEST(CMaps, TranslateInPairs) {
  const PDCodeReader toCID = parse(
      "2 begincodespacerange <00> <80> <8140> <9FFC> endcodespacerange "
      "2 begincidrange <20> <7e> 1 <8140> <817e> 633 endcidrange endcmap");
  const PDCodeReader toText = parse(
      "1 begincodespacerange <0000> <ffff> endcodespacerange "
      "2 beginbfchar <0022> <0041> <0279> <0066006600690020> endbfchar endcmap");
  Owned<BXCMapPair> pair(BXCMapPairNew());
  char out[12];
  int32_t status;
  EXPECT_EQ(BXCMapPairTranslate(pair.get(), "A", 1, out, sizeof out, &status),
            0); /* there is nothing in it yet */
  EXPECT_EQ(status, kPairBadCode);

  pair->first = &toCID;
  // A negative answer is the size that was needed, with as much written as fits: in the second
  // case 0279 loses its last byte, and the answer is -4. Without a second CMap the CIDs come out,
  // two bytes each.
  struct {
    const PDCodeReader* second;
    std::string_view text;
    int32_t size, answer;
    std::string_view expected;
    int32_t status;
  } cases[] = {
      {nullptr, "A\x81\x40", 4, 4, {"\0\x22\x02\x79", 4}, kPairTranslated},
      {nullptr, "A\x07\x81\x40", 3, -4, {"\0\x22\x02", 3}, kPairTranslated}, /* 7 stands for nothing */
      {nullptr, "A\x81", 4, 0, "", kPairBadCode},
      {&toText, "A\x81\x40", 10, 10, {"\0A\0f\0f\0i\0 ", 10}, kPairTranslated},
      {&toText, "", 10, 0, "", kPairTranslated},
  };
  for (const auto& test : cases) {
    pair->second = test.second;
    const int32_t length = static_cast<int32_t>(test.text.size());
    std::fill(out, out + sizeof out, '-');
    EXPECT_EQ(BXCMapPairTranslate(pair.get(), test.text.data(), length, out, test.size, &status),
              test.answer);
    EXPECT_EQ(status, test.status);
    EXPECT_EQ(std::string_view(out, test.expected.size()), test.expected);
    // The byte after the expected output must still be the filler, so out needs room for one more
    // than the longest result.
    EXPECT_EQ(out[test.expected.size()], '-');
    // Without a buffer the call only measures, and the size comes back positive. The status may be
    // null.
    EXPECT_EQ(BXCMapPairTranslate(pair.get(), test.text.data(), length, nullptr, 0, nullptr),
              std::abs(test.answer));
  }
}

}  // namespace
