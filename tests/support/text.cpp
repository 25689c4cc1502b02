/* Texts: the encodings they come and go in, and what is done to them. */
#include "support/text/text.h"

#include "raises.h"
#include "support/errors.h"

using namespace tovk;
using namespace std::string_literals;

namespace {

std::u16string units(BXText text) { return std::u16string(textUnits(text)); }
TextHolder text(std::u16string_view units) { return TextHolder(textFromUnits(units)); }

// Passes the size along, since the strings may contain zero bytes.
TextHolder fromPD(const std::string& bytes) {
  return TextHolder(BXTextFromSizedPDText(bytes.data(), static_cast<int32_t>(bytes.size())));
}
// The copy belongs to the caller and is freed on return. Its length comes separately because
// UTF-16 has zero bytes inside; the terminator lies behind that length.
std::string toPD(BXText text) {
  int32_t length;
  Owned<char> bytes(BXTextGetPDTextCopy(text, &length));
  EXPECT_EQ(bytes.get()[length], 0);
  return std::string(bytes.get(), static_cast<size_t>(length));
}

}  // namespace

TEST(Text, ReadsTextStringsOfFiles) {
  // Language and country are two letters in one number: "en" is 0x65 and 0x6E, so 0x656E. In the
  // bytes they stand between two escape characters (0x1B), which do not become part of the text.
  // Cases that leave them out expect 0.
  struct {
    std::string bytes;
    std::u16string expected;
    uint16_t language = 0, country = 0;
  } cases[] = {
      {"abc", u"abc"},
      {"\x93\x80\xA0\x1E", u"fi\u2022\u20AC\u02DA"},
      {"a\0b"s, u"a"},
      {"\xFE\xFF\0\x1B\x65n\0\x1B\0H\0i"s, u"Hi", 0x656E},
      {"\xFE\xFF\0\x1B\x65nUS\0\x1B\0H"s, u"H", 0x656E, 0x5553},
      {"\xFF\xFEH\0i\0"s, u"Hi"},
      {"\xFF\xFE\x1B\0ne\x1B\0H\0"s, u"H", 0x656E},
      {"\xFE\xFF\xD8\x3D\xDE\0\0!\0"s, u"\U0001F600!"}, /* an odd byte at the end */
      {"\xFE\xFF\xD8\x3D\0A"s, u"A"},
      {"\xFE", u"\u00FE"},
      {"\xEF\xBB\xBF\xC3\xA9", u"\u00E9"},
  };
  for (const auto& [bytes, expected, language, country] : cases) {
    TextHolder text = fromPD(bytes);
    EXPECT_EQ(units(text.get()), expected);
    EXPECT_EQ(BXTextGetLanguage(text.get()), language);
    EXPECT_EQ(BXTextGetCountry(text.get()), country);
  }
  // Without a size a UTF-16 string ends at two zero bytes. Here the second one is the terminator
  // that the compiler adds to the literal.
  EXPECT_EQ(units(TextHolder(BXTextFromPDText("\xFE\xFF\0A\0B\0")).get()), u"AB");
  // A null pointer makes an empty text.
  EXPECT_TRUE(BXTextIsEmpty(TextHolder(BXTextFromPDText(nullptr)).get()));
}

TEST(Text, WritesTextStringsThatReadBackEqual) {
  // A text that PDFDocEncoding can hold is written with one byte for each character. Otherwise it
  // is UTF-16 with the high byte first, behind the mark FE FF.
  struct {
    std::u16string units;
    std::string expected;
  } cases[] = {
      {u"abc", "abc"},
      {u"", ""},
      {u"a\u202B\u0062", "ab"}, /* marks of writing direction go */
      {u"\u4E00", "\xFE\xFF\x4E\0"s},
      {u"\u0132", "\xFE\xFF\x01\x32"}, /* "IJ" would be another text */
  };
  for (const auto& [units, expected] : cases) EXPECT_EQ(toPD(text(units).get()), expected);

  /* What PDFDocEncoding would lose or turn into something else goes as UTF-16. */
  for (std::u16string characters :
       {u"\u00FE\u00FFx", u"\u00FF\u00FEx", u"\u00EF\u00BB\u00BFx", u"x\u0018", u"x\u001F", u"x\u007F",
        u"x\u0081", u"x\u009F", u"x\uFFFD", u"x\u00AD", u"\u02DA\u2022\u20AC", u"n\u00BA\u00A0\u0031",
        u"\uFB01n", u"\uFB02y", u"\uFFE1"})
    EXPECT_EQ(units(fromPD(toPD(text(characters).get())).get()), characters);

  TextHolder english = text(u"Hi");
  // The letters of "Hi" would fit into single bytes, but the language needs the escape sequence,
  // and that exists only in the Unicode form.
  BXTextSetLanguage(english.get(), 0x656E);
  EXPECT_EQ(toPD(english.get()), "\xFE\xFF\0\x1B\x65n\0\x1B\0H\0i"s);
}

TEST(Text, ReadsAndWritesUnicode) {
  // The same two characters in each format. U+1F600 lies above 0xFFFF, so UTF-16 needs the pair
  // D83D DE00 for it. The formats without BE in their name are expected low byte first.
  struct {
    int16_t format;
    std::string bytes;
    std::u16string expected;
  } valid[] = {
      {kBXTextUTF8, "\xC3\xA9\xF0\x9F\x98\x80", u"\u00E9\U0001F600"},
      {kBXTextUTF16BE, "\0\xE9\xD8\x3D\xDE\0"s, u"\u00E9\U0001F600"},
      {kBXTextUTF16, "\xE9\0\x3D\xD8\0\xDE"s, u"\u00E9\U0001F600"},
      {kBXTextUTF32BE, "\0\0\0\xE9\0\1\xF6\0"s, u"\u00E9\U0001F600"},
      {kBXTextUTF32, "\xE9\0\0\0\0\xF6\1\0"s, u"\u00E9\U0001F600"},
  };
  for (const auto& [format, bytes, expected] : valid) {
    // The size counts bytes, not units.
    TextHolder text(BXTextFromSizedUnicode(bytes.data(), format, static_cast<int32_t>(bytes.size())));
    EXPECT_EQ(units(text.get()), expected);
    Owned<char> copy(static_cast<char*>(BXTextGetUnicodeCopy(text.get(), format)));
    // The copy comes without a length, so the comparison takes as many bytes as went in.
    EXPECT_EQ(std::string(copy.get(), bytes.size()), bytes);
    EXPECT_EQ(units(TextHolder(BXTextFromUnicode(copy.get(), format)).get()),
              expected); /* it is terminated */
  }
  /* What is invalid goes, and reading goes on. */
  for (const char* bytes :
       {"a\xC0\xA9z", "a\x80z", "a\xE2\x82z", "a\xED\xA0\x80z", "a\xF4\x90\x80\x80z", "a\xFFz\xE2\x82"})
    EXPECT_EQ(units(TextHolder(BXTextFromUnicode(bytes, kBXTextUTF8)).get()), u"az");

  EXPECT_TRUE(BXIsValidUTF8("\xE2\x82\xAC", 3));
  // The first two bytes of a character of three are no valid text.
  EXPECT_FALSE(BXIsValidUTF8("\xE2\x82\xAC", 2));
  // A zero byte within the given length makes the text invalid.
  EXPECT_FALSE(BXIsValidUTF8("A\0A", 3));
  EXPECT_RAISE(err::badParameter, BXTextFromUnicode("a", 7));
  EXPECT_RAISE(err::badParameter, BXTextFromSizedUnicode("a", kBXTextUTF8, -1));
  // Asking for an unknown format gives null, while making a text from one raises.
  EXPECT_EQ(BXTextGetUnicodeCopy(text(u"a").get(), -1), nullptr);
}

/* The Japanese script is 1, and its encoding 128. */
TEST(Text, IsMadeAndSetFromBytes) {
  // Two characters of two bytes each: 93 FA is the first and 96 7B the second. The calls with a
  // size of 2 therefore stop after the first.
  const char bytes[] = "\x93\xFA\x96\x7B";
  const TextHolder made[] = {
      TextHolder(BXTextFromEncoded(bytes, 128)), TextHolder(BXTextFromSizedEncoded(bytes, 2, 128)),
      TextHolder(BXTextFromScriptText(bytes, 1)), TextHolder(BXTextFromSizedScriptText(bytes, 2, 1))};
  // Runs parallel to made and setters, so index i means the same way of reading in all three.
  const std::u16string expected[] = {u"日本", u"日", u"日本", u"日"};
  void (*const setters[])(BXText, const char*) = {
      [](BXText text, const char* from) { BXTextSetEncoded(text, from, 128); },
      [](BXText text, const char* from) { BXTextSetSizedEncoded(text, from, 2, 128); },
      [](BXText text, const char* from) { BXTextSetScriptText(text, from, 1); },
      [](BXText text, const char* from) { BXTextSetSizedScriptText(text, from, 2, 1); }};
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(units(made[i].get()), expected[i]) << i;
    TextHolder changed = text(u"old");
    // Setting new characters must leave the language alone, which is checked after the setter has
    // run.
    BXTextSetLanguage(changed.get(), 0x6A61);
    setters[i](changed.get(), bytes);
    EXPECT_EQ(units(changed.get()), expected[i]) << i;
    EXPECT_EQ(BXTextGetLanguage(changed.get()), 0x6A61);
  }
  EXPECT_STREQ(BXTextGetScriptText(made[0].get(), 1), bytes);
  // A character that the encoding lacks becomes one dot, even though it had two bytes.
  EXPECT_STREQ(Owned<char>(BXTextGetScriptTextCopy(made[1].get(), 0)).get(), ".");
  EXPECT_EQ(units(TextHolder(BXTextFromUns32(UINT32_MAX)).get()), u"4294967295");
}

TEST(Text, KeepsItsCharactersWhateverEncodingIsAskedFor) {
  TextHolder text(BXTextFromEncoded("\x93\xFA\x96\x7B", 128)); /* Japanese */
  EXPECT_EQ(units(text.get()), u"日本");
  // Looking at the text in an encoding without these characters gives dots, but must not change
  // the text: the original bytes are asked for again below.
  EXPECT_STREQ(BXTextGetEncoded(text.get(), 0), "..");
  EXPECT_EQ(BXTextGetBestScript(text.get(), 0), 1);
  EXPECT_FALSE(BXTextIsEmpty(text.get()));
  EXPECT_STREQ(BXTextGetEncoded(text.get(), 128), "\x93\xFA\x96\x7B");

  /* A text may be set to a part of itself. */
  BXTextSetEncoded(text.get(), BXTextGetEncoded(text.get(), 128) + 2, 128);
  EXPECT_EQ(units(text.get()), u"本");
  BXTextSetUnicode(text.get(), BXTextGetUnicode(text.get()), kBXTextUTF16);
  EXPECT_EQ(units(text.get()), u"本");

  char buffer[4];
  BXTextSetEncoded(text.get(), "abcdef", 0);
  // The size includes the terminator, so three of the six letters fit.
  BXTextCopyEncodedToBuffer(text.get(), 0, buffer, sizeof buffer);
  EXPECT_STREQ(buffer, "abc");
  BXTextSetUnicode(text.get(), u"日本", kBXTextUTF16);
  // The second character would fill bytes 2 and 3 and leave no room for the terminator, so it is
  // left out whole.
  BXTextCopyEncodedToBuffer(text.get(), 128, buffer, sizeof buffer);
  EXPECT_STREQ(buffer, "\x93\xFA"); /* no half of the second */
}

TEST(Text, Compares) {
  // The first is made from a byte and the second from units, yet they are equal. The third writes
  // the accent as a character of its own.
  TextHolder western(BXTextFromEncoded("caf\xE9", 0)), unicode = text(u"café"), other = text(u"cafe\u0301");
  EXPECT_EQ(BXTextCmp(western.get(), unicode.get()), 0);
  EXPECT_NE(BXTextCmp(unicode.get(), other.get()), 0); /* only equal units are equal */
  // Exchanging the texts turns the sign, as a sort needs it.
  EXPECT_EQ(BXTextCmp(unicode.get(), other.get()), -BXTextCmp(other.get(), unicode.get()));
  EXPECT_LT(BXTextCmp(text(u"abc").get(), text(u"abd").get()), 0);
  EXPECT_GT(BXTextCaseSensitiveCmp(text(u"b").get(), text(u"B").get()), 0);
  EXPECT_RAISE(err::badParameter, BXTextCmp(unicode.get(), nullptr));
}

TEST(Text, JoinsAndReplaces) {
  // A null replacement deletes what is found. Matches are taken from the left and do not overlap,
  // so "aaa" with "aa" for "b" is "ba". What was put in is not searched again, or "a" for "aa"
  // would not end. An empty target changes nothing.
  struct {
    std::u16string text, target;
    const char16_t* replacement;
    std::u16string expected;
  } cases[] = {
      {u"aaa", u"a", u"aa", u"aaaaaa"}, {u"aaa", u"a", nullptr, u""}, {u"aaa", u"aa", u"b", u"ba"},
      {u"abc", u"", u"x", u"abc"},      {u"abc", u"d", u"x", u"abc"},
  };
  for (const auto& [original, target, replacement, expected] : cases) {
    TextHolder changed = text(original), with = replacement ? text(replacement) : nullptr;
    BXTextReplace(changed.get(), text(target).get(), with.get());
    EXPECT_EQ(units(changed.get()), expected);
  }

  TextHolder joined = text(u"a");
  // The null ends the list. The text is also added to itself, as it is at that moment: "a" becomes
  // "ab", and then "abab".
  BXTextCatMany(joined.get(), text(u"b").get(), joined.get(), nullptr);
  EXPECT_EQ(units(joined.get()), u"abab");
  // The replacement is the text being changed, and must be used as it was before: a, abab, a,
  // abab.
  BXTextReplace(joined.get(), text(u"b").get(), joined.get());
  EXPECT_EQ(units(joined.get()), u"aababaabab");

  // One pass takes out four times "ab" and leaves the two letters between them.
  BXTextReplaceASCII(joined.get(), "ab", nullptr);
  EXPECT_EQ(units(joined.get()), u"aa");

  /* A text keeps its language, and takes one over when it has none. */
  TextHolder english(BXTextNew()), german = text(u"ja"), none(BXTextNew());
  // English, and below German, each as two letters in one number.
  BXTextSetLanguage(english.get(), 0x656E);
  BXTextSetLanguage(german.get(), 0x6465);
  BXTextCatMany(english.get(), german.get(), german.get(), nullptr);
  BXTextCat(none.get(), german.get());
  EXPECT_EQ(units(english.get()), u"jaja");
  EXPECT_EQ(BXTextGetLanguage(english.get()), 0x656E);
  EXPECT_EQ(BXTextGetLanguage(none.get()), 0x6465);

  /* A backslash that is half of a character stays. */
  TextHolder path(BXTextFromEncoded("\x95\x5C\\x", 128));
  // The bytes are 95 5C 5C 78. The first 5C is the second half of a character and stays; the next
  // is a backslash and is replaced.
  BXTextReplaceBadChars(path.get(), "/:\\", '_');
  EXPECT_EQ(units(path.get()), u"表_x");

  // INT32_MIN has no positive counterpart in 32 bits, so turning the sign first would fail.
  EXPECT_EQ(units(TextHolder(BXTextFromInt32(INT32_MIN)).get()), u"-2147483648");
}

TEST(Text, SharesUntilItIsChanged) {
  BXTextObj first;
  BXTextSetEncoded(first.MakeUnique(), "one", 0);
  // The copy shares the text, so both give the same handle until MakeUnique is called on one of
  // them. Writing without that call would change the text for both.
  BXTextObj second = first;
  EXPECT_EQ(first.GetText(), second.GetText());
  BXTextSetEncoded(second.MakeUnique(), "two", 0);
  EXPECT_EQ(units(first.GetText()), u"one");
  EXPECT_EQ(units(second.GetText()), u"two");
}

TEST(Text, IsFiltered) {
  // Filter 2 also changes the letters of a format such as %d, while 4 leaves formats alone and 3
  // replaces only the letters outside them. Filter 5 drops single ampersands and a key in
  // brackets, and makes one of a double. Filters 1 and 7 count a return with its newline as one
  // break.
  struct {
    int16_t filter;
    std::u16string text, expected;
  } cases[] = {
      {0, u"a\n", u"a\n"},
      {1, u"a\r\nb\nc\rd", u"a\r\nb\r\nc\r\nd"},
      {2, u"done: é %d", u"DONE: É %D"},
      {3, u"Hello %s", u"Xxxxx %s"},
      {3, u"100%%done %NAME% %-5.2lf %z", u"100%%xxxx %NAME% %-5.2lf %x"},
      {4, u"done: %5.2f", u"DONE: %5.2f"},
      {5, u"Save (&S)", u"Save "},
      {5, u"&File && Edit & so on", u"File & Edit & so on"},
      {6, u"\uFF21\uFF42", u"Ab"},
      {7, u"a\r\nb\nc\rd", u"a b c d"},
      {1000, u"the cat", u"zee cet"},
      {1000, u"Hello %s", u"Hellu %s"},
      {1000, u"A nation's division \U0001F600 $one$ one", u"A neshun's deefisiun \U0001F600 $one$ oone"},
  };
  for (const auto& [filter, original, expected] : cases) {
    TextHolder changed = text(original);
    BXTextFilter(changed.get(), filter);
    EXPECT_EQ(units(changed.get()), expected);
  }
  // 8 lies between the known filters and must not pass silently.
  EXPECT_RAISE(err::badParameter, BXTextFilter(text(u"a").get(), 8));
}
