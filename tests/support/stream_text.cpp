/*
 * Checks how numbers, names and strings are written to streams as tokens, and how the printf- and
 * scanf-like functions treat their directives. Writers run against a stream that collects into a
 * byte vector, which comes back as a string to compare; scanning runs over a memory stream. Many
 * cases pin down where the behaviour departs from the C library.
 */
#include <cmath>
#include <functional>
#include <limits>
#include <string>

#include "raises.h"
#include "support/streams/format.h"
#include "support/streams/kinds.h"
#include "support/streams/tokens.h"

using namespace tovk;

namespace {

// The stream is finished before the bytes are copied, so that nothing still held back by it is
// missing from the result.
std::string written(const std::function<void(BXStmRec&)>& write) {
  Vector<uint8_t> bytes;
  IOStm stream = BXVectorWriteStmNew(bytes);
  write(*stream);
  stream->Finish();
  return {bytes.begin(), bytes.end()};
}

std::string real(double value) {
  return written([&](BXStmRec& s) { StmWriteReal(s, value); });
}

// Six significant digits are kept and the rest is filled with zeros: 1234567 becomes 1234570.0,
// and 9.9999999 carries over to 10.0. Zero loses its sign, and infinity and NaN raise because they
// have no such form.
TEST(Tokens, RealsAlwaysHaveAPointAndNeverAnExponent) {
  struct {
    double value;
    const char* text;
  } cases[] = {{0.0, "0.0"},
               {-0.0, "0.0"},
               {1, "1.0"},
               {2, "2.0"},
               {100, "100.0"},
               {0.5, "0.5"},
               {123.456, "123.456"},
               {1234567, "1234570.0"},
               {-0.001234, "-0.001234"},
               {1e-10, "0.0000000001"},
               {9.9999999, "10.0"},
               {12.5, "12.5"},
               {5e-324, "0.0"}};
  for (auto& c : cases) EXPECT_EQ(real(c.value), c.text);
  EXPECT_RAISE(err::outOfRange, real(INFINITY));
  EXPECT_RAISE(err::outOfRange, real(NAN));
}

// Here as many digits are written as the float needs to read back equal, so 16777216 keeps all
// eight.
TEST(Tokens, FloatsReadBackAsTheyWere) {
  auto text = [](float value) { return written([&](BXStmRec& s) { StmWriteFloat(s, value); }); };
  EXPECT_EQ(text(0.1f), "0.1");
  EXPECT_EQ(text(-0.0f), "0.0");
  EXPECT_EQ(text(612), "612.0");
  EXPECT_EQ(text(16777216), "16777216.0");
  for (float value : {1 / 3.0f, -1e-9f, 3.4e38f, std::numeric_limits<float>::denorm_min(), 123456.79f}) {
    EXPECT_EQ(std::strtof(text(value).c_str(), nullptr), value);
    EXPECT_EQ(text(value).find('e'), std::string::npos);
  }
}

TEST(Tokens, NamesAndStringsAreEscaped) {
  // The escape character is escaped itself: '#' turns into #23, so "#1" reads "#231".
  EXPECT_EQ(written([](BXStmRec& s) { StmWriteName(s, "A B#1/x\x80"); }), "A#20B#231#2Fx#80");
  // A name that cannot follow a slash, such as an empty one or one with a blank, is written as a
  // string and converted by cvn and cvlit. With plain set, the string alone is written.
  struct {
    std::string_view name;
    bool plain;
    std::string_view text;
  } names[] = {{"Helvetica", false, "/Helvetica "},
               {"a b", false, "(a b) cvn cvlit "},
               {"", false, "() cvn cvlit "},
               {"a b", true, "(a b) "},
               {{"a\0) pop", 7}, false, "(a\\000\\) pop) cvn cvlit "}};
  for (auto& c : names)
    EXPECT_EQ(written([&](BXStmRec& s) { StmWritePSName(s, c.name, false, c.plain); }), c.text);

  // Raw leaves bytes such as 0x01 and 0xFF as they are, but parentheses and line feeds are escaped
  // either way.
  auto literal = [](std::string_view text, bool raw, int32_t line) {
    return written([&](BXStmRec& s) { StmWriteLiteralString(s, text, raw, line); });
  };
  EXPECT_EQ(literal("\x01(\n", false, 255), "(\\001\\(\\n)");
  EXPECT_EQ(literal("\x01(\n\xff", true, 255), "(\x01\\(\\n\xff)");
  // After every third character comes a backslash and a carriage return, which a PostScript reader
  // skips; the break also follows the last full group.
  EXPECT_EQ(literal("abcdef", false, 3), "(abc\\\rdef\\\r)");
  EXPECT_EQ(written([](BXStmRec& s) { StmWriteHexString(s, "\x01\xab"); }), "<01AB>");
  // Text beyond 230 characters goes on in a second string on a %%+ continuation line.
  EXPECT_EQ(written([](BXStmRec& s) { StmWriteDSCText(s, std::string(231, 'x')); }),
            "(" + std::string(230, 'x') + ")\r\n%%+ (x)");
}

TEST(Tokens, DirectivesWriteTokens) {
  // %S escapes and adds parentheses while %s copies as is, a null string writes nothing, and a
  // line feed in the format becomes CR LF.
  EXPECT_EQ(written([](BXStmRec& s) {
              StmPrintf(s, "%d %u %B %U %F %s%s %S%%\n", INT32_MIN, 0u, INT64_MIN, UINT64_MAX, 0.5, "a(b",
                        nullptr, "a(b");
            }),
            "-2147483648 0 -9223372036854775808 18446744073709551615 0.5 a(b (a\\(b)%\r\n");
  // 1.5 is 0x3FC00000, written after the marker byte with its lowest byte first. The blank after
  // the directive is dropped, as a binary token needs no separator.
  EXPECT_EQ(written([](BXStmRec& s) { StmPrintfBinary(s, "%F x", 1.5); }),
            std::string("\x8B\0\0\xC0\x3Fx", 6));
  EXPECT_RAISE(err::writeError, written([](BXStmRec& s) { StmPrintf(s, "%q"); }));
  char small[3];
  EXPECT_RAISE(err::writeError, StmPrintf(*BXMemWriteStmNew(small, 3), "%d", 1234));
}

// Besides returning the text, this checks that the reported count equals the bytes by which the
// stream advanced.
template <class... Arguments>
std::string formatted(const char* format, Arguments... arguments) {
  return written([&](BXStmRec& s) {
    auto before = s.Tell();
    int32_t count = FormatEngineStmPrintf(&s, format, arguments...);
    EXPECT_EQ(s.Tell() - before, static_cast<uint64_t>(count));
  });
}

TEST(Formats, Output) {
  // Zero fill holds even with a minus flag, unlike in C, and a precision of 0 prints zero as
  // nothing.
  EXPECT_EQ(formatted("%5d|%05d|%-05d|%.0d|%-5d|%+d", -42, -42, -42, 0, 7, 7), "  -42|-0042|-0042||7    |+7");
  // %i is no directive here: it prints its letter and takes no argument, so five values serve six
  // directives.
  EXPECT_EQ(formatted("%#x %#o %X %lx %d %i", 0, 8, 255, 255, INT32_MIN), "0 010 FF ff -2147483648 i");
  EXPECT_EQ(formatted("%s %.3s %c%q%5%", static_cast<char*>(nullptr), "abcdef", 'x'), "(null) abc xq    %");
  // A negative width from an argument means left alignment, just as the minus flag does.
  EXPECT_EQ(formatted("%*d|%-*d|", -4, 1, 4, 2), "1   |2   |");
  // Points to keep: ^ drops trailing zeros, a value that rounds to zero loses its sign, infinity
  // prints without one, and the 0 flag pads reals with blanks. 0.1 to 20 places shows 17
  // significant digits and then zeros.
  struct {
    const char* format;
    double value;
    const char* text;
  } reals[] = {{"%f", 0.5, "0.500000"},
               {"%.2f", 0.006, "0.01"},
               {"%.2f", -0.004, "0.00"},
               {"%.2f", -0.006, "-0.01"},
               {"%^.3f", 2.5, "2.5"},
               {"%^.3f", 2.0, "2"},
               {"%08.2f", 3.14159, "    3.14"},
               {"%.2f", 9.996, "10.00"},
               {"%.0f", 0.6, "1"},
               {"%.0f", 99.7, "100"},
               {"%e", 12345.678, "1.234568e+04"},
               {"%E", 0, "0.000000E+00"},
               {"%.2e", 9.999, "1.00e+01"},
               {"%.20e", 1, "1.00000000000000000000e+00"},
               {"%.0g", 5, "5"},
               {"%g", 0, "0"},
               {"%g", 0.0001, "0.0001"},
               {"%g", 0.00001, "1e-05"},
               {"%g", 1234567, "1.23457e+06"},
               {"%g", 100000, "100000"},
               {"%#g", 1, "1.00000"},
               {"%f", -INFINITY, "Infinity"},
               {"%e", NAN, "NaN"},
               {"%.1f", 1e-320, "0.0"},
               {"%.20f", 0.1, "0.10000000000000001000"},
               {"%.1f", 1e300, nullptr},
               {"%.400f", 1e308, nullptr}};
  // Where no text is given, the output is too long to spell out, so it is parsed back and must
  // equal the value.
  for (auto& c : reals) {
    std::string text = formatted(c.format, c.value);
    if (c.text)
      EXPECT_EQ(text, c.text) << c.format;
    else
      EXPECT_EQ(std::stod(text), c.value);
  }
}

template <class... Pointers>
int32_t scanned(std::string_view input, const char* format, Pointers... pointers) {
  return StmScanf(*BXMemReadStmNew(input.data(), input.size()), format, pointers...);
}

TEST(Formats, Input) {
  int32_t a = 0, b = 0;
  char text[20] = "................";
  // Unlike in C, a %d that finds no number does not end the scan: %s still reads "abc", and only
  // it is counted.
  EXPECT_EQ(scanned("abc", "%d%s", &a, text), 1);
  EXPECT_STREQ(text, "abc");
  EXPECT_EQ(scanned("12345", "%3d%d", &a, &b), 2);
  EXPECT_EQ(a, 123);
  EXPECT_EQ(b, 45);
  // The octal directive accepts the digit 9 and computes 1 * 8 + 9 = 17; the hexadecimal one
  // accepts a sign.
  EXPECT_EQ(scanned("19 -7F", "%o%x", &a, &b), 2);
  EXPECT_EQ(a, 17);
  EXPECT_EQ(b, -0x7F);
  EXPECT_EQ(scanned("ab,cd\x80\xff ", "%[^,],%s", text, text + 10), 2);
  EXPECT_STREQ(text, "ab");
  EXPECT_STREQ(text + 10, "cd\x80\xff");
  EXPECT_EQ(scanned("xyz", "%c", text), 1);
  // %c stores one byte and no terminator, so the 'b' from the previous scan is still there.
  EXPECT_EQ(std::string(text, 3), std::string("xb\0", 3));
  EXPECT_EQ(scanned("1 2", "%*d %d", &a), 1);
  EXPECT_EQ(a, 2);
  // Empty input gives 0, where C would return EOF.
  EXPECT_EQ(scanned("", "%d", &a), 0);
  double d = 0;
  float f = 0;
  // The 'e' of "2.5ex" starts no exponent, so it must be left for the literal 'e' in the format.
  EXPECT_EQ(scanned("-1.5e3 2.5ex", "%lf %fe%c", &d, &f, text), 3);
  EXPECT_EQ(d, -1500);
  EXPECT_EQ(f, 2.5f);
  EXPECT_EQ(text[0], 'x');
  EXPECT_EQ(scanned("1e999", "%lf", &d), 1);
  EXPECT_EQ(d, INFINITY);
  uint16_t half = 0;
  // The width stops after "ffee", which fills the 16-bit target, and leaves the 7 for %d.
  EXPECT_EQ(scanned("ffee7", "%04hx%d", &half, &a), 2);
  EXPECT_EQ(half, 0xFFEE);
  EXPECT_EQ(a, 7);
}

}  // namespace
