/* Expressions in texts. */
#include "raises.h"
#include "support/cabinets/cabinet.h"
#include "support/strings.h"
#include "support/text/text.h"

using namespace tovk;

namespace {

// The text is evaluated in place, while assignments in it go to the cabinet.
std::u16string evaluate(std::u16string_view text, BXCab cabinet) {
  TextHolder holder(textFromUnits(text));
  BXTextEval(holder.get(), cabinet);
  return std::u16string(textUnits(holder.get()));
}

BXText joinArguments(BXCab arguments) {
  // The result is a duplicate, because the arguments still belong to their cabinet.
  BXText result = BXTextDup(BXCabGetText(arguments, "x"));
  if (BXText second = BXCabGetText(arguments, "y")) BXTextCat(result, second);
  return result;
}

CabHolder sample() {
  CabHolder cab(BXCabNew());
  BXCabPutInt(cab.get(), "a", 3);
  BXCabPutText(cab.get(), "b", textFromUnits(u"x"));
  BXCabPutText(cab.get(), "c:d", textFromUnits(u"y"));
  BXCabPutBool(cab.get(), "t", true);
  // The byte E9 must come out as é, so this value also covers the conversion from a byte string.
  BXCabPutString(cab.get(), "s", BXstrdupOrRaise("caf\xE9"));
  // A function is a raw pointer filed under this type name, which marks it as callable in an
  // expression.
  BXCabPutPointerRaw(cab.get(), "f", "BXTextEvalProc", reinterpret_cast<void*>(joinArguments), nullptr);
  BXCabPutPointerRaw(cab.get(), "bad", "BXTextEvalProc",
                     reinterpret_cast<void*>(+[](BXCab) -> BXText { BXRaise(err::internal); }), nullptr);
  return cab;
}

}  // namespace

// Numbers are written with six significant digits. Shift counts wrap at 32, so 1 << 33 is 2, and
// 9999999999 is held to 2147483647 before a bit operation. Calling a value that is no function, or
// one that raises, gives empty text.
TEST(Evaluation, FillsTemplates) {
  struct {
    std::u16string text, expected;
  } cases[] = {
      {u"Total: %a * 2%", u"Total: 6"},
      {u"%a / 4% %a mod 2% %-a% %~a% %+'4x'%", u"0.75 1 -3 -4 4"},
      {u"%1234567 + 0%", u"1.23457e+06"},
      {u"%'nancy' + 1% %'infinite' + 1% %'0x10' + 0% %' \t-.5e1cm' * 2%", u"1 1 0 -10"},
      {u"%b . 'z'%%c->d%%c['d']%%s%", u"xzyycafé"},
      {u"%a == 3%%a < 10%%'abc' lt 'abd'%%t%%!t%", u"11110"},
      {u"%a ? 'yes' : 'no'%%0 ? 'yes' : 0 ? 'no' : 'or'%", u"yesor"},
      {u"%n = 5%%n + 1%", u"56"},
      {u"%n = m = 2, n + m%", u"4"},
      {u"%1 + 2 * 3 - 4 - 5%%(1 + 2) * 3%%1 . 2 + 3%%2 == 2 . ''%", u"-29151"},
      {u"%1 << 33%%-8 >> 1%%6 & 3 | 8 ^ 1%%9999999999 | 0%", u"2-4112.14748e+09"},
      {u"%f(x: 1)%%f(x: 'p', 'y': b)%%f()%%bad(x: 1)%%b(x: 1)%", u"1px"},
      {u"%'a\\'\\n%'%", u"a'\n%"},
      {u"%b['k']%%none%%c%", u""},
      {u"100%% %name%", u"100% "},
      /* What is no expression stays. */
      {u"50% off", u"50% off"},
      {u"%1, 2, 3% %a%", u"%1, 2, 3% 3"},
      {u"%equal% %1 +% %\u20AC% %", u"%equal% %1 +% %\u20AC% %"},
  };
  // Each case gets a cabinet of its own, so names assigned in one are unknown to the next.
  for (const auto& [text, expected] : cases) EXPECT_EQ(evaluate(text, sample().get()), expected);
  // Without a cabinet names are simply empty.
  EXPECT_EQ(evaluate(u"(%a%)", nullptr), u"()");
}

TEST(Evaluation, RaisesWhatCannotBeAssigned) {
  CabHolder cab = sample();
  EXPECT_RAISE(err::badParameter, evaluate(u"%1 = 2%", cab.get()));
  EXPECT_RAISE(err::badParameter, evaluate(u"%a['-'] = 2%", nullptr));
  EXPECT_EQ(evaluate(u"%a%", cab.get()), u"3"); /* and is ready again */
  // Assigning to c replaces the cabinet that held d. Even the first c->d then adds nothing, so the
  // result is not "ygone".
  EXPECT_EQ(evaluate(u"%c->d . (c = 'gone') . c->d%", cab.get()), u"gone");
}

TEST(Evaluation, HasLimits) {
  // Nesting this deep must be turned down as no expression, leaving the text as it was, instead of
  // using up the stack.
  std::u16string parentheses(100000, u'('), signs(100000, u'-'), doubling = u"%a = 'xxxxxxxx'%";
  EXPECT_EQ(evaluate(u"%" + parentheses, nullptr), u"%" + parentheses);
  EXPECT_EQ(evaluate(u"%" + signs + u"1%", nullptr), u"%" + signs + u"1%");
  // Each step doubles the eight letters; 40 steps would need 8 * 2^40 of them, so the limit has to
  // stop it on the way.
  for (int i = 0; i < 40; ++i) doubling += u"%a = a . a%";
  EXPECT_RAISE(err::tooComplex, evaluate(doubling, sample().get()));
}
