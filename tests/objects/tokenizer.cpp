/*
 * Checks KelReadToken on short texts: the tokens it gives, where it leaves the stream, and what it
 * raises. Source feeds a text through a stream, describe() turns one token into a tagged word and
 * all() joins the words of a whole text, so expectations can be plain strings. The last two tests
 * swap the memory stream for read procedures, one without an end and one that gives a single byte
 * per call.
 */
#include "objects/syntax/tokenizer.h"

#include <gtest/gtest.h>

#include <array>
#include <random>

#include "objects/error_codes.h"
#include "raises.h"
#include "support/streams/kinds.h"

using namespace tovk;
using namespace std::literals;

namespace {

struct Source {
  explicit Source(std::string_view text) : stream(BXMemReadStmNew(text.data(), text.size())) {}
  KelToken next(bool skipComments = true) {
    KelToken token;
    passed = KelReadToken(*stream, skipComments, token);
    return token;
  }
  IOStm stream;
  // Bytes before the token of the last next(): for "  % note\r\n 12" it is 11, from 2 blanks, 6 of
  // comment, 2 of line end and 1 blank.
  uint64_t passed = 0;
};

std::string describe(const KelToken& token) {
  switch (token.type) {
    case KelTokenNone: return "end";
    case KelTokenInteger: return "i" + std::to_string(token.integer);
    case KelTokenInteger64: return "l" + std::to_string(token.integer);
    case KelTokenReal: {
      char text[40];
      // 17 digits tell any two doubles apart, so 0.1 must show as r0.10000000000000001.
      std::snprintf(text, sizeof text, "r%.17g", token.real);
      return text;
    }
    case KelTokenString: return (token.hexadecimal ? "h" : "s") + std::string(token.text);
    default: return "w" + std::string(token.text);
  }
}

std::string all(std::string_view text) {
  Source source(text);
  std::string result;
  for (KelToken token = source.next(); token.type != KelTokenNone; token = source.next()) {
    result += describe(token) + "|";
  }
  return result;
}

}  // namespace

// 2147483648 is one past int32_t and turns into "l". A second minus makes an integer 0 but is
// skipped in a real: --5 gives i0, --5.0 gives r-5. 1e999 overflows a double and stays a keyword.
// An octal escape takes at most three digits, so \1234 is "S4", and an odd last hex digit is
// padded with 0: <41 4> is 41 40.
TEST(Tokenizer, Tokens) {
  const struct {
    std::string_view text, tokens;
  } cases[] = {
      {"2147483647 -2147483648 2147483648 +7 -0012", "i2147483647|i-2147483648|l2147483648|i7|i-12|"},
      {"1-2 - --5 --5.0 1.5- .5 -.25 4. . 0000", "i1|i0|i0|r-5|r1.5|r0.5|r-0.25|r4|r0|i0|"},
      {"0.1 123456.789012345678901 3.4028234663852886",
       "r0.10000000000000001|r123456.78901234567|r3.4028234663852888|"},
      {"1e5 -1.5E-2 +.5e+1 1e 1e5m -inf 1e999 e5",
       "r100000|r-0.014999999999999999|r5|w1e|w1e5m|w-inf|w1e999|we5|"},
      {"true/Name[/A#20B/C#2 ]>>", "wtrue|w/Name|w[|w/A B|w/C#2|w]|w>>|"},
      {"<</K<</L(x)>>>>{}", "w<<|w/K|w<<|w/L|sx|w>>|w>>|w{|w}|"},
      {"a\fb \f c \351", "wa|wb|wc|w\351|"},
      {"(a(b)c\\)\\(\\\\) (\\101\\1234\\7z) (a\\\r\nb\\\nc\\n\\q)", "sa(b)c)(\\|sAS4\az|sabc\nq|"},
      {"(a\rb\r\nc\nd)()", "sa\nb\nc\nd|s|"},
      {"<41 4> <> <4a4B>", "hA@|h|hJK|"},
      {"% note (\n7 % x", "i7|"},
      {"/ 1", "w/|i1|"},
  };
  for (auto& item : cases) EXPECT_EQ(all(item.text), item.tokens) << item.text;
}

TEST(Tokenizer, LeavesTheStreamBehindTheToken) {
  Source source("  % note\r\n 12"sv);
  EXPECT_EQ(describe(source.next()), "i12");
  EXPECT_EQ(source.passed, 11u);
  Source comments("  % note\r\n 12"sv);
  EXPECT_EQ(describe(comments.next(false)), "w%");
  EXPECT_EQ(comments.passed, 2u);
  // After "stream" the position is 6, with CR LF unread, because the data of a PDF stream is found
  // from there. After "endstream", which ends at 17, the one blank is taken too, giving 18. A
  // string ends right behind its parenthesis, at 23.
  Source keyword("stream\r\nendstream \r\n(x) y"sv);
  keyword.next();
  EXPECT_EQ(keyword.stream->Tell(), 6u);
  keyword.next();
  EXPECT_EQ(keyword.stream->Tell(), 18u);
  keyword.next();
  EXPECT_EQ(keyword.stream->Tell(), 23u);
}

TEST(Tokenizer, RaisesWhatIsNoToken) {
  const struct {
    std::string text;
    BXErrorCode code;
  } cases[] = {
      {"(abc", err::unterminatedString},
      {"(abc\\", err::unterminatedString},
      {"<41G>", err::notHexadecimal},
      {"<41", err::notHexadecimal},
      {"/A#00", err::badNameCharacter},
      {"1.2.3", err::unknownToken},
      {"1-2.5", err::unknownToken},
      {std::string(309, '9') + ".0", err::unknownToken},
      {"/" + std::string(128, 'n'), err::tokenTooLong},
      {std::string(128, 'w'), err::tokenTooLong},
  };
  for (auto& item : cases) EXPECT_RAISE(item.code, Source(item.text).next()) << item.text;
  // The limit is 127 bytes without the slash, but text includes the slash, hence 128.
  EXPECT_EQ(Source("/" + std::string(127, 'n')).next().text.size(), 128u);
}

TEST(Tokenizer, EndsWhereTheDataHasNoEnd) {
  struct Endless {
    static int32_t read(void* buffer, int32_t size, void* start) {
      auto& text = *static_cast<std::string_view*>(start);
      // Blanks fill the whole buffer and the text goes over its start. The view is then emptied,
      // so later calls give blanks only.
      memset(buffer, ' ', static_cast<size_t>(size));
      text.copy(static_cast<char*>(buffer), text.size());
      text = {};
      return size;
    }
  };
  for (const std::string_view text : {"", "%", "(", "<"}) {
    std::string_view start = text;
    BXProcStmRdExRec procedures = {};
    procedures.size = sizeof procedures;
    procedures.read = Endless::read;
    Source source("");
    source.stream = BXProcReadStmNew(procedures, &start);
    // The procedure never reports an end, so this limit is what stops the read. The first next()
    // raises; the one after it finds the stream broken and answers KelTokenNone.
    source.stream->mostBytes = 100'000;
    EXPECT_RAISE(err::tooComplex, source.next()) << text;
    EXPECT_EQ(source.next().type, KelTokenNone) << text;
    EXPECT_TRUE(source.stream->broken) << text;
  }
}

/* The same tokens, wherever the stream's buffer happens to end. */
TEST(Tokenizer, DoesNotDependOnTheBuffer) {
  // With one byte per call, a buffer can end inside any number, escape or keyword.
  struct Procedures {
    static int32_t read(void* buffer, int32_t, void* data) {
      auto& rest = *static_cast<std::string_view*>(data);
      if (rest.empty()) return 0;
      *static_cast<char*>(buffer) = rest[0];
      rest.remove_prefix(1);
      return 1;
    }
  };
  std::string text = "12 0 obj<</Name#41 (a\\101\r\n)/R -1.25/L[1 2 R]>>% x\n";
  // Seeded by default, so each run tests the same text.
  std::mt19937 random;
  for (int n = 0; n < 5000; ++n) {
    text += std::array{"", "-", "+"}[random() % 3];
    // 1 to 19 digits follow, with a point before digit number `point`. A point beyond the last
    // digit is never written, which leaves an integer.
    const size_t digits = random() % 19, point = random() % 24;
    for (size_t i = 0; i <= digits; ++i)
      text.append(i == point ? "." : "").push_back("0123456789"[random() % 10]);
    text += std::array{" ", "\n", "/", "%\n"}[random() % 4];
  }
  text += "stream";
  std::string_view rest = text;
  BXProcStmRdExRec procedures = {};
  procedures.size = sizeof procedures;
  procedures.read = Procedures::read;
  Source source("");
  source.stream = BXProcReadStmNew(procedures, &rest);
  std::string result;
  for (KelToken token = source.next(); token.type != KelTokenNone; token = source.next()) {
    result += describe(token) + "|";
  }
  EXPECT_EQ(result, all(text));
}
