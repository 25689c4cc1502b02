/*
 * Turns the tokens of a content stream into operands, which the operators then take back from the
 * end, the last one first. PDEParserReadOperand pushes one operand per call. Strings, names and
 * arrays put only an offset and a count on the stack, so an operand keeps its meaning while text_
 * and elements_ grow behind it. Dictionaries go through readObject instead, which builds document
 * objects recursively and adds up their size until takeObjectBytes collects it. The operands of
 * one operator must be popped before reset, which empties the stack and both buffers.
 */
#include "content/parser/operands.h"

#include "content/error_codes.h"
#include "objects/lifetime.h"
#include "support/limits.h"
#include "support/numbers.h"

namespace tovk {
namespace {

bool isNameToken(const KelToken& token) { return token.type == KelTokenWord && token.text[0] == '/'; }

/* Reads the next token of an array or dictionary. Returns false if that token is `closing`. */
bool readUnless(std::string_view closing, KelToken& token, BXStmRec& source) {
  KelReadToken(source, true, token);
  // The end of the stream raises here, so the loops over arrays and dictionaries need no test of
  // their own to terminate.
  require(token.type != KelTokenNone, err::unterminatedOperand);
  return !token.is(closing);
}

}  // namespace

bool OperandStack::PDEParserReadOperand(KelToken& token, BXStmRec& source) {
  if (readPlain(token, stack_)) return true;
  if (token.text[0] == '[')
    readArray(token, source);
  else if (token.is("<<"))
    stack_.push_back({.kind = PDEParserOperand::dictionary, .dict = readObject(token, source, 0)});
  else
    return false;
  return true;
}

void OperandStack::reset() {
  stack_.clear();
  elements_.clear();
  text_.clear();
}

bool OperandStack::readPlain(const KelToken& token, Vector<PDEParserOperand>& list) {
  // Tested before the kind of token is known, so it also covers the arrays, dictionaries and
  // placeholders that callers push after this returns false.
  require(list.size() < limits::parsedOperands, err::tooComplex);
  if (token.isNumber())
    list.push_back({PDEParserOperand::number,
                    token.type == KelTokenReal ? token.real : static_cast<double>(token.integer)});
  else if (token.type == KelTokenString)
    list.push_back(withText(PDEParserOperand::string, token.text));
  else if (isNameToken(token))
    list.push_back(withText(PDEParserOperand::name, std::string_view(token.text).substr(1)));
  else
    return false;
  return true;
}

PDEParserOperand OperandStack::withText(PDEParserOperand::Kind kind, std::string_view text) {
  require(text_.size() < mostBytes_, err::tooComplex);
  const PDEParserOperand operand = {.kind = kind, .first = text_.size(), .count = text.size()};
  // `count` leaves out the zero byte: in an empty buffer, /F1 gets first 0 and count 2, and the
  // next text starts at 3.
  text_.append(text).push_back('\0');
  return operand;
}

/* Keeps the values of numbers, strings and names. Any other element becomes a placeholder of kind `other`,
 * since no operator uses it. */
void OperandStack::readArray(KelToken& token, BXStmRec& source) {
  // Arrays of one operator lie one after another: [1 2] [3] gives first 0, count 2 and then first
  // 2, count 1.
  const size_t first = elements_.size();
  while (readUnless("]", token, source)) {
    if (readPlain(token, elements_)) continue;
    // A TJ in here means that the closing bracket is missing. Skipping it like other stray words
    // would swallow the operators that follow.
    if (repairs_ && token.is("TJ")) BXRaise(err::unterminatedOperand);
    if (repairs_ && !token.is("[") && !token.is("<<")) continue;
    // A nested array or dictionary has to be read to its end to find the next element. Depth 1
    // counts the enclosing array.
    KelObjDestroyUnacquired(readObject(token, source, 1), true);
    elements_.push_back({PDEParserOperand::other});
  }
  stack_.push_back({.kind = PDEParserOperand::array, .first = first, .count = elements_.size() - first});
}

KelObj OperandStack::readObject(KelToken& token, BXStmRec& source, int depth) {
  constexpr size_t bytesPerObject = 96;
  // Added before the object is created and summed over the whole nesting: a dictionary with one
  // entry counts at least 3 * 96 = 288 bytes.
  objectBytes_ += bytesPerObject + token.text.size();
  require(depth < limits::nesting && objectBytes_ <= mostBytes_, err::tooComplex);
  // Reals are numbers too, so this test must come before isNumber, or their integer field would be
  // used.
  if (token.type == KelTokenReal) return KelNewFloat(doc_, false, BXCheckedFloat(token.real));
  if (token.isNumber()) return KelNewInteger64(doc_, false, token.integer);
  if (token.type == KelTokenString) {
    const KelObj string =
        KelNewString(doc_, false, token.text.data(), checkedCast<int32_t>(token.text.size()));
    if (token.hexadecimal) KelStringSetHexFlag(string, true);
    return string;
  }
  if (isNameToken(token)) return KelNewNameFromString(doc_, false, token.text.c_str() + 1);
  if (token.is("true") || token.is("false")) return KelNewBoolean(doc_, false, token.is("true"));
  if (token.is("null")) return kelNullObj;
  if (token.is("[")) {
    const KelObj array = KelNewArray(doc_, false, 0);
    for (int32_t index = 0; readUnless("]", token, source); ++index)
      KelArrayPut(array, index, readObject(token, source, depth + 1));
    return array;
  }
  require(token.is("<<"), err::parsedNoName);
  const KelObj dict = KelNewDict(doc_, false, 0);
  while (readUnless(">>", token, source)) {
    require(isNameToken(token), err::badDictKey);
    const KelObj key = readObject(token, source, depth + 1);
    // The key is built before this call overwrites its token. A closing >> here means a key
    // without a value.
    if (!readUnless(">>", token, source)) BXRaise(err::parsedNoName);
    KelDictPutKey(dict, key, readObject(token, source, depth + 1));
  }
  return dict;
}

PDEParserOperand OperandStack::pop(PDEParserOperand::Kind kind, BXErrorCode otherwise) {
  require(!stack_.empty(), err::operandStackUnderflow);
  const PDEParserOperand operand = stack_.back();
  // Raises before pop_back, so an operand of the wrong kind stays on the stack.
  require(operand.kind == kind, otherwise);
  stack_.pop_back();
  return operand;
}

int32_t OperandStack::popInteger() { return BXDoubleToInt32Rounded(popNumber()); }

PDEDoublePoint OperandStack::popPoint() {
  const double y = popNumber();
  return {popNumber(), y};
}

PDEDoubleMatrix OperandStack::popMatrix() {
  // The last operands come off first: 1 0 0 1 72 720 gives origin (72, 720), then yAxis (0, 1),
  // then xAxis (1, 0).
  const PDEDoublePoint origin = popPoint();
  const PDEDoublePoint yAxis = popPoint();
  const PDEDoublePoint xAxis = popPoint();
  return {xAxis.x, xAxis.y, yAxis.x, yAxis.y, origin.x, origin.y};
}

std::span<const PDEParserOperand> OperandStack::popArray() {
  const PDEParserOperand array = pop(PDEParserOperand::array, err::expectedArray);
  return std::span(elements_).subspan(array.first, array.count);
}

}  // namespace tovk
