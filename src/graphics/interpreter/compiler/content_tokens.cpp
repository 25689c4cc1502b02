/* The part of ContentCompiler that reads tokens.
 *
 * Most tokens of a content stream are short numbers, operators, names and strings without escapes. Those
 * are read straight from the stream's buffer; everything else goes through the object layer's tokenizer. */
#include <cfloat>

#include "graphics/error_codes.h"
#include "graphics/interpreter/compiler/content_compiler.h"
#include "objects/document.h"
#include "support/limits.h"

namespace tovk {
namespace {

constexpr size_t bytesPerStep = 1 << 16; /* bytes read between two cancel checks */
constexpr int exactDigits = 15;          /* a double holds so many decimal digits exactly */

std::string_view textOf(const uint8_t* start, const uint8_t* end) {
  return {reinterpret_cast<const char*>(start), static_cast<size_t>(end - start)};
}

bool isDigitByte(uint8_t byte) { return static_cast<uint8_t>(byte - '0') < 10; }

/* Returns the end of a run of regular characters; null when the run contains a # escape or reaches the end
 * of the buffer. */
const uint8_t* wordEnd(const uint8_t* at, const uint8_t* end) {
  while (at < end && !(classesOf(*at) & (kelEndsToken | kelNameEscape))) ++at;
  return at < end && *at != '#' ? at : nullptr;
}

/* Some producers leave out the space between a number and its operator, as in "0 0 5 5re". */
bool isOperatorAfterDigit(const uint8_t* at, const uint8_t* end) {
  const uint8_t* word = isDigitByte(at[-1]) ? wordEnd(at, end) : nullptr;
  return word && IPOperatorLookup(textOf(at, word)) != Operator::none;
}

/* Reads a number made of an optional minus, digits and an optional fraction. Returns the end of the
 * number, or null when the text has another form. */
const uint8_t* readNumber(const uint8_t* at, const uint8_t* end, double& value, bool& isInteger) {
  static constexpr double powers[exactDigits + 1] = {1,   1e1, 1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                                     1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};
  const bool negative = *at == '-';
  at += negative;
  const uint8_t* first = at;
  uint64_t digits = 0;
  while (at < end && isDigitByte(*at)) digits = digits * 10 + (*at++ - '0');
  isInteger = at == end || *at != '.';
  const uint8_t* fraction = isInteger ? at : ++at;
  while (at < end && isDigitByte(*at)) digits = digits * 10 + (*at++ - '0');
  if (at == end || at - first > exactDigits) return nullptr;
  if (!(classesOf(*at) & kelEndsToken) && (at == first || !isOperatorAfterDigit(at, end))) return nullptr;
  value = static_cast<double>(static_cast<int64_t>(digits));
  if (!isInteger) value /= powers[at - fraction];
  if (negative) value = -value;
  return at;
}

/* Returns the closing parenthesis of a string without escapes, nested parentheses or carriage returns;
 * otherwise null. */
const uint8_t* plainStringEnd(const uint8_t* at, const uint8_t* end) {
  while (at < end && *at != ')' && *at != '(' && *at != '\\' && *at != '\r') ++at;
  return at < end && *at == ')' ? at : nullptr;
}

}  // namespace

void ContentCompiler::run() {
  const uint64_t mostMemory = KelDocLimit(doc_, limits::compiledContent),
                 mostBytes = KelDocLimit(doc_, limits::contentBytes);
  for (bool more = true; more;) {
    require(!listener_.cancels || !listener_.cancels(), err::userCanceled);
    const BXErrorCode fault = unlessDamaged([&] { more = Parse(); });
    if (fault) {
      const bool brokenToken = std::exchange(inTokenizer_, false);
      listener_.report(fault, brokenToken ? nullptr : operatorName(op_));
      if (brokenToken) more = skipBrokenToken();
      if (!brokenToken || openMarks_ == 0) dropOperands();
    }
    out_.sourceBytes = input_->Tell();
    require(out_.memorySize() <= mostMemory && out_.sourceBytes <= mostBytes, err::tooComplex);
  }
  EndOfContent();
}

/* Compiles about bytesPerStep bytes of the content. Returns false at the end of the data. */
bool ContentCompiler::Parse() {
  const uint64_t stop = input_->Tell() + bytesPerStep;
  while (input_->Tell() < stop) {
    const uint8_t* start;
    inTokenizer_ = true;
    const size_t size = input_->Peek(start);
    inTokenizer_ = false;
    if (size == 0) return false;

    const uint8_t* end = start + std::min(size, bytesPerStep);
    const uint8_t* at = start;
    Operator op = Operator::none;
    while (at < end && op == Operator::none) {
      if (classesOf(*at) & kelWhiteSpace) {
        ++at;
      } else if (const uint8_t* next = readPlainToken(at, end, op)) {
        at = next;
      } else {
        break;
      }
    }
    input_->Consume(static_cast<size_t>(at - start));
    if (op != Operator::none) {
      compile(op);
    } else if (at < end && !readWithTokenizer()) {
      return false;
    }
  }
  return true;
}

/* Pushes an operand, or sets `op`. Returns the end of the token; null when the tokenizer has to read it. */
inline const uint8_t* ContentCompiler::readPlainToken(const uint8_t* start, const uint8_t* end,
                                                      Operator& op) {
  if (stack_.size() >= limits::contentOperands) return nullptr;
  const uint8_t first = *start;
  const uint8_t* next;
  if (classesOf(first) & kelRealPart) {
    double value;
    bool isInteger;
    if ((next = readNumber(start, end, value, isInteger))) pushNumber(value, isInteger);
  } else if (first == '(') {
    if ((next = plainStringEnd(start + 1, end))) pushString(textOf(start + 1, next++));
  } else if (first == '/') {
    next = wordEnd(start + 1, end);
    if (next && static_cast<size_t>(next - start) > kelLongestName) return nullptr;
    if (next) pushName(textOf(start + 1, next));
  } else if (first == '[' || first == ']') {
    op = first == '[' ? Operator::beginArray : Operator::endArray;
    next = start + 1;
  } else {
    if ((next = wordEnd(start, end))) op = IPOperatorLookup(textOf(start, next));
    if (op == Operator::none) return nullptr;
  }
  return next;
}

bool ContentCompiler::readWithTokenizer() {
  inTokenizer_ = true;
  token_.guessed = false;
  KelReadToken(*input_, true, token_);
  inTokenizer_ = false;
  if (token_.guessed) listener_.report(err::notHexadecimal, nullptr);
  if (token_.type == KelTokenNone) return false;
  const Operator op = token_.type == KelTokenWord ? IPOperatorLookup(token_.text) : Operator::none;
  if (op != Operator::none) {
    compile(op);
    return true;
  }
  op_ = Operator::none;
  require(stack_.size() < limits::contentOperands, err::tooComplex);
  if (token_.type == KelTokenString) {
    pushString(token_.text);
  } else if (token_.type == KelTokenReal) {
    require(std::fabs(token_.real) <= FLT_MAX, err::unknownPageToken);
    pushNumber(token_.real, false);
  } else if (token_.isNumber()) {
    pushNumber(static_cast<double>(token_.integer), true);
  } else if (token_.text.starts_with('/')) {
    pushName(std::string_view(token_.text).substr(1));
  } else {
    unknownKeyword(token_.text.c_str());
  }
  return true;
}

/* Reads on to white space or a delimiter. Returns false when the data ends or cannot be read. */
bool ContentCompiler::skipBrokenToken() {
  int byte = -1;
  const BXErrorCode fault = unlessDamaged([&] {
    do byte = input_->GetByte();
    while (classesOf(byte) & kelWhiteSpace);
    if (byte >= 0) {
      do byte = input_->GetByte();
      while (!(classesOf(byte) & kelEndsToken));
    }
    if (byte >= 0) input_->Unget();
  });
  return fault == 0 && byte >= 0;
}

inline void ContentCompiler::pushNumber(double value, bool isInteger) {
  Operand& operand = stack_.emplace_back();
  if (isInteger && std::fabs(value) <= INT32_MAX) {
    operand.type = Operand::integer;
    operand.integerValue = static_cast<int32_t>(value);
  } else {
    operand.type = Operand::real;
    operand.realValue = static_cast<float>(value);
  }
}

void ContentCompiler::pushName(std::string_view text) {
  stack_.push_back({.type = Operand::name, .index = static_cast<uint32_t>(out_.names.size())});
  out_.names.push_back(KelNameFromKey(doc_, doc_->names.add(text)));
}

void ContentCompiler::pushString(std::string_view bytes) {
  require(bytes.size() <= static_cast<size_t>(limits::compiledContent.most), err::unknownPageToken);
  stack_.push_back({.type = Operand::string,
                    .length = static_cast<uint32_t>(bytes.size()),
                    .index = static_cast<uint32_t>(out_.bytes.size())});
  out_.bytes.append(bytes);
}

/* Handles an unknown operator. Inside an array it is most likely a garbled number, so the operands read so
 * far are kept. */
void ContentCompiler::unknownKeyword(const char* keyword) {
  if (openMarks_ == 0) dropOperands();
  if (compatibilityDepth_ == 0 && unknownOperators_++ == 0) listener_.report(err::unknownOperator, keyword);
}

}  // namespace tovk
