/* Code pages, PDFDocEncoding and the tables of characters. */
#include "support/text/host_encodings.h"

#include "raises.h"
#include "support/text/characters.h"
#include "support/text/code_pages.h"

using namespace tovk;

namespace {

// The parts come in the other byte order and end with a zero, so each is swapped. A character
// without parts gives an empty string, whether the call returns null or an empty list.
std::u16string decomposition(char16_t c) {
  std::u16string parts;
  for (const char16_t* part = BXUnicodeDecompose(c); part && *part; ++part) parts += swapUnit(*part);
  return parts;
}

// The function takes and returns units in the other byte order, hence a swap on both sides.
char16_t toUpper(char16_t c) { return swapUnit(BXUnicodeToUpperBE(swapUnit(c))); }

}  // namespace

TEST(HostEncodings, KnowsScriptsAndCodePages) {
  EXPECT_EQ(BXScriptToHostEncoding(25), 134u);
  EXPECT_EQ(BXScriptToHostEncoding(8), 0u);
  EXPECT_EQ(BXScriptToHostEncoding(-1), 0u);
  EXPECT_EQ(BXScriptFromHostEncoding(162), -1);
  EXPECT_EQ(BXCharsetToCodePage(255), 0);
  EXPECT_EQ(BXCodePageToCharset(0), 255u);
  EXPECT_EQ(BXHostMBLen(128, 0x82), 1);
  EXPECT_EQ(BXHostMBLen(0, 0x82), 0);

  EXPECT_EQ(BXCharsetToCodePage(1), 1252);
  // What charset 1 stands for depends on this setting, which is shared by the whole program: code
  // page 1252 before, 949 now. It must go back to 0 at the end, or later tests would see other
  // results.
  setHostEncoding(129);
  EXPECT_EQ(BXCharsetToCodePage(1), 949);
  EXPECT_EQ(BXHostMBLen(255, 0x82), 1);
  setHostEncoding(0);
}

/* Every character that an encoding has comes back from it, and every other one is reported. */
TEST(HostEncodings, GoToUnicodeAndBackWithoutLoss) {
  struct {
    uint32_t charset;
    int atLeast;
  } cases[] = {{0, 255},   {128, 9360}, {134, 23800}, {129, 17300}, {136, 19600},
               {238, 255}, {204, 255},  {161, 252},   {162, 255},   {177, 240},
               {178, 255}, {186, 253},  {163, 255},   {222, 240},   {255, 215}};
  // The numbers beside the charsets are the least count of characters that must survive. Without
  // them an encoding that reported each character as lossy would pass.
  for (const auto& [charset, atLeast] : cases) {
    int kept = 0;
    for (int c = 1; c < 0x10000; ++c) {
      std::u16string unit(1, static_cast<char16_t>(c));
      bool lossy = false;
      String bytes = toHostEncoding(charset, unit, &lossy);
      String16 back = fromHostEncoding(charset, bytes);
      /* PDFDocEncoding folds a few characters on purpose. */
      bool folded = charset == pdfDocEncoding &&
                    (c == 0xA0 || c == 0xFFE1 || c == 0xFB01 || c == 0xFB02 || (c >= 0x202A && c <= 0x202E));
      if (folded) continue;
      // This works in both directions: a character not reported as lossy must come back, and one
      // that is reported must not come back unchanged.
      ASSERT_EQ(std::u16string_view(back) == unit, !lossy) << charset << " " << std::hex << int{c};
      kept += !lossy;
    }
    EXPECT_GE(kept, atLeast) << charset;
  }
}

TEST(HostEncodings, PutTheNearestCharacterForOneTheyLack) {
  bool lossy = false;
  // Accents that are missing are dropped, but á stays since the charset has it. The wide A becomes
  // a plain one, the Greek mu the micro sign, and the ligature three letters. What has no likeness
  // becomes a dot.
  EXPECT_EQ(toHostEncoding(0, u"Dvo\u0159\u00E1k \u0101 \uFF21 \u03BC \u4E2D \uFB03 \u2153", &lossy),
            "Dvor\xE1k a A \xB5 . ffi .");
  EXPECT_TRUE(lossy);
  EXPECT_EQ(toHostEncoding(128, u"\u00A2\u2016", &lossy), "\x81\x91\x81\x61");
}

TEST(HostEncodings, KeepBothAccentsOfVietnameseLetters) {
  for (char16_t c = 0x1EA0; c < 0x1EFA; ++c) {
    std::u16string text;
    // A letter with two accents can come back as an accented letter and a separate mark: U+1EA5 as
    // â and an acute. Each piece is taken apart further so that both sides consist of bare letters
    // and marks.
    for (char16_t kept : fromHostEncoding(163, toHostEncoding(163, std::u16string(1, c), nullptr)))
      text += BXUnicodeDecompose(kept) ? decomposition(kept) : std::u16string(1, kept);
    std::u16string expected = decomposition(c);
    // The marks can come out in another order than in the table, so only the set of parts is
    // compared.
    std::ranges::sort(text);
    std::ranges::sort(expected);
    EXPECT_EQ(text, expected) << std::hex << int{c};
  }
  EXPECT_EQ(toHostEncoding(238, u"\u01C4", nullptr), "DZ"); /* the caron belongs to the second letter */
}

TEST(HostEncodings, ConvertAroundBrokenBytes) {
  EXPECT_EQ(fromHostEncoding(0, "\x80\x81"), u"\u20AC\u0081");
  EXPECT_EQ(fromHostEncoding(177, "a\xD9z"), u"a\uFFFDz");
  // 0x82 starts a pair, but no character belongs to 0x82 with z. Only the first byte is replaced
  // and z is kept. The 0xFC at the end has no second byte.
  EXPECT_EQ(fromHostEncoding(128, "\x82\xA0\x82z\xFC"), u"あ\uFFFDz\uFFFD");

  char16_t units[3];
  int32_t status;
  // Lengths count bytes, not units: two units make 4. The closing zero is written as well but not
  // counted.
  EXPECT_EQ(BXHostEncodingToUCS2(128, "\x82\xA0z", 3, units, sizeof units, &status), 4);
  EXPECT_EQ(status, kConverted);
  EXPECT_EQ(units[0], swapUnit(u'あ'));
  EXPECT_EQ(units[2], 0);

  char bytes[3] = {1, 1, 1};
  // Without a buffer the call tells the length needed, 2 bytes for あ and 1 for z. A buffer that is
  // too short gets the same answer, and the byte behind it stays untouched.
  EXPECT_EQ(BXUCS2ToHostEncoding(128, units, 4, nullptr, 0, &status), 3);
  EXPECT_EQ(status, kConvertedInPart);
  EXPECT_EQ(BXUCS2ToHostEncoding(128, units, 4, bytes, 2, &status), 3);
  EXPECT_EQ(status, kConvertedInPart);
  EXPECT_EQ(bytes[2], 1);
  EXPECT_EQ(BXUCS2ToHostEncoding(0, units, 4, bytes, 3, &status), 2);
  EXPECT_EQ(status, kConvertedLossy);
  EXPECT_STREQ(bytes, ".z");
}

TEST(HostEncodings, FindTheBestForAText) {
  // The preferred charset wins if it can hold the text, as 204 does for "plain". A character that
  // none of them has, such as the emoji, does not keep the rest from deciding.
  struct {
    std::u16string text;
    uint32_t preferred, expected;
  } cases[] = {
      {u"plain", 0, 0},    {u"plain", 204, 204},           {u"Привет", 0, 204},       {u"日本の", 0, 128},
      {u"한국어", 0, 129}, {u"简体中文", 0, 134},          {u"\u05D0\u05D1", 0, 177}, {u"ไทย", 0, 222},
      {u"żółć", 0, 238},   {u"\U0001F600 Привет", 0, 204}, {u"\U0001F600", 0, 0},
  };
  for (const auto& [text, preferred, expected] : cases)
    EXPECT_EQ(BXUCS2BestCharset(text, preferred), expected);

  uint32_t mask;
  // The first two letters share a code page, and the Hebrew one ends the run. The mask names the
  // pages that hold the whole run.
  EXPECT_EQ(WinCodePageRunLength(u"aж\u05D0", &mask), 2);
  EXPECT_TRUE(mask & kCodePage1251);
}

TEST(Characters, HaveClasses) {
  EXPECT_EQ(BXUnicodeCharClass(u'A'), kCharLetter | kCharUpperCase | kCharLeftToRight);
  EXPECT_EQ(BXUnicodeCharClass(u' ') & (kCharSpace | kCharNeutral), kCharSpace | kCharNeutral);
  EXPECT_TRUE(BXUnicodeCharClass(0x5D0) & kCharHebrew);
  EXPECT_TRUE(BXUnicodeCharClass(0x1E00) & kCharLetter);
  EXPECT_EQ(BXUnicodeCharClass(0x4E00), kCharUnlisted | kCharLeftToRight);
  EXPECT_EQ(BXUnicodeCharClass(0xFFFF), kCharUnlisted | kCharLeftToRight);
  EXPECT_EQ(BXUCS2BECharClass(swapUnit(u'7')), kCharDigit);
}

TEST(Characters, HavePartners) {
  EXPECT_EQ(toUpper(u'ā'), u'Ā');
  EXPECT_EQ(toUpper(u'α'), u'Α');
  EXPECT_EQ(toUpper(0xE9), 0xC9);
  EXPECT_EQ(toUpper(0x131), u'I');
  // The division sign lies among the small letters of Latin-1 but is no letter, so subtracting
  // 0x20 would be wrong here.
  EXPECT_EQ(toUpper(0xF7), 0xF7);
  EXPECT_EQ(toUpper(0xFF41), 0xFF21);
  for (char16_t c : {0x100, 0x345, 0x3C2, 0x4E00, 0x24EA}) EXPECT_EQ(toUpper(c), c);

  char16_t partner;
  EXPECT_TRUE(BXUnicodeMirrorChar(u'(', &partner) && partner == u')');
  EXPECT_TRUE(BXUnicodeMirrorChar(0x2243, &partner) && partner == 0x22CD);
  EXPECT_FALSE(BXUnicodeMirrorChar(u'a', &partner));
  EXPECT_TRUE(BXUnicodeNormalizeChar(0x2126, &partner) && partner == 0x3A9);
  // The character in front decides: after a Thai letter the private code has a meaning, after a
  // Latin one it has none.
  EXPECT_TRUE(BXUnicodePrivateUseMap(0xE01, 0xF71A, &partner) && partner == 0xE3A);
  EXPECT_FALSE(BXUnicodePrivateUseMap(0xE01, 0xF71B, &partner));
  EXPECT_FALSE(BXUnicodePrivateUseMap(u'a', 0xF700, &partner));
}

TEST(Characters, ComeApart) {
  struct {
    char16_t c;
    std::u16string parts;
  } cases[] = {
      {0xA8, u" \u0308"},
      {0xF900, u""},
      {0x30A2, u"\u3042"},
      {0xC6, u"AE"},
      {0xBD, u"1/2"},
      {0x386, u"\u0391\u030D"},
      {0x3355, u"\u30EC\u30E0"},
      {0x3133, u"\u11A8\u11BA"},
      {0xA0, u" "},
      {0xFFEE, u"\u25CB"},
      {0x9F, u""},
      {0xFC5E, u"\u0651\u064C"},
      {0x116B, u"\u1169\u1161\u1175"},
  };
  for (const auto& [c, parts] : cases) EXPECT_EQ(decomposition(c), parts) << std::hex << int{c};
}
