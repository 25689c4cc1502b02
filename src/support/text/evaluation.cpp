/* Templates: texts with expressions between percent signs ("Page %number + 1% of %count%").
 *
 * Names are entries of a cabinet, which expressions read, write ("n = 5") and call ("f(x: 1)"). Every value
 * is a text; operators on numbers read them from there. Operators are words or signs. A word operator
 * needs no space after it, so no name can begin with "eq", "ne", "gt", "ge", "lt", "le" or "mod".
 *
 * The parser evaluates while it reads. Text with a syntax error stays unchanged in the template, but the
 * assignments made before the error are not undone. */
#include <algorithm>
#include <charconv>
#include <cmath>

#include "support/cabinets/cabinet.h"
#include "support/checked.h"
#include "support/errors.h"
#include "support/limits.h"
#include "support/numbers.h"
#include "support/strings.h"
#include "support/text/host_encodings.h"
#include "support/text/text.h"
#include "support/thread_block.h"

namespace tovk {
namespace {

using View = std::u16string_view;

struct SyntaxError {};

/* ---- Tokens ---- */

enum class TokenKind { end, delimiter /* % */, name, value, sign };

struct Token {
  TokenKind kind = TokenKind::end;
  String16 text;
  bool is(View sign) const { return kind == TokenKind::sign && text == sign; }
};

bool isNameUnit(char16_t c) { return BXisalnum(c) || c == u'_'; }

class BXTextEvalLexer {
 public:
  explicit BXTextEvalLexer(View units) : units_(units) {}

  size_t position() const { return position_; }

  Token next() {
    while (position_ < units_.size() && BXisspace(units_[position_])) ++position_;
    View rest = units_.substr(position_);
    if (rest.empty()) return {};
    char16_t c = rest[0];
    if (c == u'%') return take(TokenKind::delimiter, 1);
    if (c == u'"' || c == u'\'') return quoted(c);
    if (BXisdigit(c)) return take(TokenKind::value, numberLength(rest));
    for (View sign : {u"eq", u"ne", u"gt", u"ge", u"lt", u"le", u"mod", u"->", u"<<", u"<=", u">>", u">=",
                      u"==", u"!=", u"&&", u"||"})
      if (rest.starts_with(sign)) return take(TokenKind::sign, sign.size());
    if (isNameUnit(c)) return take(TokenKind::name, lengthOf(rest, isNameUnit));
    constexpr View signs = u"()[]*+,/.:?^~-<>=!&|";
    return signs.find(c) == View::npos ? Token() : take(TokenKind::sign, 1);
  }

 private:
  template <class Test>
  static size_t lengthOf(View text, Test test) {
    return static_cast<size_t>(std::find_if_not(text.begin(), text.end(), test) - text.begin());
  }
  static size_t numberLength(View text) {
    size_t length = lengthOf(text, BXisdigit);
    if (length < text.size() && text[length] == u'.')
      length += 1 + lengthOf(text.substr(length + 1), BXisdigit);
    return length;
  }

  Token take(TokenKind kind, size_t length) {
    Token token{kind, String16(units_.substr(position_, length))};
    position_ += length;
    return token;
  }

  /* Reads a quoted string. Without a closing quote, the string runs to the end of the input. */
  Token quoted(char16_t quote) {
    Token token{TokenKind::value, {}};
    for (++position_; position_ < units_.size(); ++position_) {
      char16_t c = units_[position_];
      if (c == quote) {
        ++position_;
        break;
      }
      if (c == u'\\' && position_ + 1 < units_.size()) {
        c = units_[++position_];
        c = c == u'n' ? u'\n' : c == u'r' ? u'\r' : c;
      }
      token.text += c;
    }
    return token;
  }

  View units_;
  size_t position_ = 0;
};

/* ---- Values ---- */

struct EvalValue {
  enum Kind { empty, plain, entry } kind = empty;
  String16 text; /* for kind `plain` */
  String key;    /* for kind `entry`: its key path in the root cabinet */
};

EvalValue plainValue(String16 text) {
  require(text.size() <= limits::evaluatedText, err::tooComplex);
  return {EvalValue::plain, std::move(text), {}};
}

double number(View text) {
  constexpr size_t longest = 1000;
  return BXatofChecked(toHostEncoding(0, text.substr(0, longest)));
}
bool truth(View text) { return number(text) != 0; }
int32_t integer(View text) { return saturate<int32_t>(number(text)); }

String16 numberText(double value) {
  char digits[32];
  return String16(digits, std::to_chars(digits, std::end(digits), value, std::chars_format::general, 6).ptr);
}

int32_t compare(View a, View b) {
  return BXTextCmp(TextHolder(textFromUnits(a)).get(), TextHolder(textFromUnits(b)).get());
}

/* ---- Operators ---- */

struct Operator {
  View sign;
  int precedence;
  double (*apply)(View a, View b); /* null for the operator that concatenates */
};
constexpr Operator operators[] = {
    {u"||", 1, [](View a, View b) -> double { return truth(a) || truth(b); }},
    {u"&&", 2, [](View a, View b) -> double { return truth(a) && truth(b); }},
    {u"|", 3, [](View a, View b) -> double { return integer(a) | integer(b); }},
    {u"^", 4, [](View a, View b) -> double { return integer(a) ^ integer(b); }},
    {u"&", 5, [](View a, View b) -> double { return integer(a) & integer(b); }},
    {u"eq", 6, [](View a, View b) -> double { return compare(a, b) == 0; }},
    {u"ne", 6, [](View a, View b) -> double { return compare(a, b) != 0; }},
    {u"lt", 7, [](View a, View b) -> double { return compare(a, b) < 0; }},
    {u"gt", 7, [](View a, View b) -> double { return compare(a, b) > 0; }},
    {u"le", 7, [](View a, View b) -> double { return compare(a, b) <= 0; }},
    {u"ge", 7, [](View a, View b) -> double { return compare(a, b) >= 0; }},
    {u"==", 8, [](View a, View b) -> double { return number(a) == number(b); }},
    {u"!=", 8, [](View a, View b) -> double { return number(a) != number(b); }},
    {u"<", 9, [](View a, View b) -> double { return number(a) < number(b); }},
    {u">", 9, [](View a, View b) -> double { return number(a) > number(b); }},
    {u"<=", 9, [](View a, View b) -> double { return number(a) <= number(b); }},
    {u">=", 9, [](View a, View b) -> double { return number(a) >= number(b); }},
    {u".", 10, nullptr},
    {u"<<", 11, [](View a, View b) -> double { return integer(a) << (integer(b) & 31); }},
    {u">>", 11, [](View a, View b) -> double { return integer(a) >> (integer(b) & 31); }},
    {u"+", 12, [](View a, View b) { return number(a) + number(b); }},
    {u"-", 12, [](View a, View b) { return number(a) - number(b); }},
    {u"*", 13, [](View a, View b) { return number(a) * number(b); }},
    {u"/", 13, [](View a, View b) { return number(a) / number(b); }},
    {u"mod", 13, [](View a, View b) { return std::fmod(number(a), number(b)); }},
};

const Operator* findOperator(const Token& token) {
  for (const Operator& candidate : operators)
    if (token.is(candidate.sign)) return &candidate;
  return nullptr;
}

/* ---- The parser ---- */

}  // namespace

/* The evaluation of one expression. There is one at a time on a thread. */
struct EvaluationState : NotCopied {
  EvaluationState(View units, BXCab root) : lexer_(units), root_(root) { block().evaluation = this; }
  ~EvaluationState() { block().evaluation = nullptr; }

  /* Evaluates the expression at the start of the input and appends its value to `result`. Returns the
   * expression's length, with both percent signs. */
  size_t BXTextEvalParse(String16& result) {
    advance();
    advance(); /* skip the opening percent sign */
    String16 text = textOf(expression());
    if (token_.kind != TokenKind::delimiter) throw SyntaxError();
    result += text;
    return lexer_.position();
  }

 private:
  /* Limits the nesting of expressions. */
  class Level {
   public:
    explicit Level(int& depth) : depth_(depth) {
      if (depth_ == limits::nesting) throw SyntaxError();
      ++depth_;
    }
    ~Level() { --depth_; }

   private:
    int& depth_;
  };

  void advance() { token_ = lexer_.next(); }
  bool accept(View sign) {
    bool found = token_.is(sign);
    if (found) advance();
    return found;
  }
  void expect(View sign) {
    if (!accept(sign)) throw SyntaxError();
  }
  String16 takeText(bool valueToo) {
    if (token_.kind != TokenKind::name && !(valueToo && token_.kind == TokenKind::value)) throw SyntaxError();
    String16 text = std::move(token_.text);
    advance();
    return text;
  }

  EvalValue expression() {
    EvalValue first = assignment();
    return accept(u",") ? assignment() : first;
  }

  EvalValue assignment() {
    Level level(depth_);
    EvalValue left = unary();
    if (accept(u"=")) {
      EvalValue right = assignment();
      require(left.kind == EvalValue::entry);
      TextHolder text(textFromUnits(textOf(right)));
      BXCabPutText(root_, left.key.c_str(), text.get());
      text.release();
      return left;
    }
    return conditional(binary(std::move(left), 1));
  }

  EvalValue conditional(EvalValue condition) {
    if (!accept(u"?")) return condition;
    Level level(depth_);
    EvalValue yes = expression();
    expect(u":");
    EvalValue no = conditional(binary(unary(), 1));
    return truth(textOf(condition)) ? yes : no;
  }

  /* Parses operators of at least this precedence. */
  EvalValue binary(EvalValue left, int precedence) {
    for (const Operator* sign = findOperator(token_); sign && sign->precedence >= precedence;
         sign = findOperator(token_)) {
      advance();
      EvalValue right = binary(unary(), sign->precedence + 1);
      String16 a = textOf(left), b = textOf(right);
      left = plainValue(sign->apply ? numberText(sign->apply(a, b)) : a + b);
    }
    return left;
  }

  EvalValue unary() {
    Level level(depth_);
    if (accept(u"+")) return plainValue(numberText(number(textOf(unary()))));
    if (accept(u"-")) return plainValue(numberText(-number(textOf(unary()))));
    if (accept(u"~")) return plainValue(numberText(~integer(textOf(unary()))));
    if (accept(u"!")) return plainValue(numberText(!truth(textOf(unary()))));
    return postfix(primary());
  }

  EvalValue primary() {
    if (accept(u"(")) {
      EvalValue inner = expression();
      expect(u")");
      return inner;
    }
    bool isName = token_.kind == TokenKind::name;
    String16 text = takeText(true);
    return isName ? entry({}, text) : plainValue(std::move(text));
  }

  EvalValue postfix(EvalValue value) {
    while (true) {
      if (accept(u"[")) {
        String16 key = textOf(expression());
        expect(u"]");
        value = BXTextEvalLookup(value, key);
      } else if (accept(u"->")) {
        value = BXTextEvalLookup(value, takeText(false));
      } else if (accept(u"(")) {
        value = accept(u")") ? EvalValue() : BXTextEvalCall(value, arguments());
      } else {
        return value;
      }
    }
  }

  CabHolder arguments() {
    CabHolder named(BXCabNew());
    do {
      String key = toHostEncoding(0, takeText(true));
      expect(u":");
      TextHolder text(textFromUnits(textOf(assignment())));
      BXCabPutText(named.get(), key.c_str(), text.get());
      text.release();
    } while (accept(u","));
    expect(u")");
    return named;
  }

  EvalValue entry(const String& container, View name) const {
    if (!root_) return {};
    String key = toHostEncoding(0, name);
    return {EvalValue::entry, {}, container.empty() ? key : container + ':' + key};
  }

  /* Evaluates container[name]. An empty `container` stands for the root cabinet; one that is no cabinet
   * gives the empty value. */
  EvalValue BXTextEvalLookup(const EvalValue& container, View name) const {
    if (container.kind == EvalValue::plain) return {};
    if (container.kind == EvalValue::entry && !BXCabGetCab(root_, container.key.c_str())) return {};
    return entry(container.key, name);
  }

  EvalValue BXTextEvalCall(const EvalValue& value, CabHolder arguments) const {
    if (value.kind != EvalValue::entry) return {};
    void* pointer = BXCabGetPointerRaw(root_, value.key.c_str(), "BXTextEvalProc");
    if (!pointer) return {};
    TextHolder result;
    ignoreErrors([&] { result.reset(reinterpret_cast<BXTextEvalProc>(pointer)(arguments.get())); });
    return result ? plainValue(String16(textUnits(result.get()))) : EvalValue();
  }

  String16 textOf(const EvalValue& value) const {
    if (value.kind != EvalValue::entry) return value.text;
    const char* key = value.key.c_str();
    switch (BXCabGetType(root_, key)) {
      case kBXCabBool: return BXCabGetBool(root_, key, false) ? u"1" : u"0";
      case kBXCabInt:
      case kBXCabUns:
      case kBXCabDouble: return numberText(BXCabGetDouble(root_, key, 0));
      case kBXCabString: return fromHostEncoding(0, BXCabGetString(root_, key));
      case kBXCabText: return String16(textUnits(BXCabGetText(root_, key)));
      default: return {};
    }
  }

  BXTextEvalLexer lexer_;
  BXCab root_;
  Token token_;
  int depth_ = 0;
};

namespace {

/* Returns 0 and appends nothing when the text does not begin with a whole expression. */
size_t BXTextEvalExpression(String16& result, View units, BXCab cabinet) {
  if (block().evaluation) return 0;
  try {
    return EvaluationState(units, cabinet).BXTextEvalParse(result);
  } catch (const SyntaxError&) {
    return 0;
  }
}

}  // namespace
}  // namespace tovk

using namespace tovk;

void BXTextEval(BXText text, BXCab cabinet) {
  edge([&] {
    String16 whole(textUnits(text)), result;
    for (View rest = whole; !rest.empty();) {
      size_t plain = std::min(rest.find(u'%'), rest.size());
      result += rest.substr(0, plain);
      rest.remove_prefix(plain);
      if (rest.empty()) break;
      size_t length = rest.starts_with(u"%%") ? 0 : BXTextEvalExpression(result, rest, cabinet);
      if (length == 0) {
        result += u'%';
        length = rest.starts_with(u"%%") ? 2 : 1;
      }
      rest.remove_prefix(length);
      require(result.size() <= whole.size() + limits::evaluatedText, err::tooComplex);
    }
    setTextUnits(text, std::move(result));
    BXTextSetLanguage(text, 0);
    BXTextSetCountry(text, 0);
  });
}
