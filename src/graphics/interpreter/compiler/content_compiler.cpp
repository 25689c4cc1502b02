/*
 * Compiles one operator at a time into the tables of CompiledContent. `compile` looks up the
 * operator's row in `syntaxOf` and calls the parse method named there, which checks the operands
 * on `stack_` and usually ends in `emit`. Arrays and dictionaries move from the stack into
 * `out_.operands` when their bracket closes. State that outlives an operator, such as an open text
 * object, a pending clip or the open marked-content sequences, sits in members, so operators must
 * arrive in stream order. A method that raises leaves the cleanup of the stack to `run`.
 */
#include "graphics/interpreter/compiler/content_compiler.h"

#include "graphics/interpreter/graphics_state.h"
#include "objects/streams/stream.h"
#include "support/limits.h"

namespace tovk {
namespace {

constexpr size_t maxColorComponents = 32;

// The index that the next element pushed will get. Take it before the push, or subtract one
// afterwards as ParseID does.
template <class T>
uint32_t nextIndex(const Vector<T>& table) {
  return static_cast<uint32_t>(table.size());
}

uint16_t paintFlags(Operator op) {
  switch (op) {
    case Operator::closeFillStroke: return PathRecord::close | PathRecord::fill | PathRecord::stroke;
    case Operator::fillStroke: return PathRecord::fill | PathRecord::stroke;
    case Operator::closeEOFillStroke: return PathRecord::close | PathRecord::eoFill | PathRecord::stroke;
    case Operator::eoFillStroke: return PathRecord::eoFill | PathRecord::stroke;
    case Operator::fill:
    case Operator::obsoleteFill: return PathRecord::fill;
    case Operator::eoFill: return PathRecord::eoFill;
    case Operator::closeStroke: return PathRecord::close | PathRecord::stroke;
    case Operator::stroke: return PathRecord::stroke;
    default: return PathRecord::noPaint;
  }
}

/* Returns the value of an operand that must be a number. */
float CoerceOperand(const Operand& operand) {
  require(operand.isNumber(), err::wrongOperandType);
  return operand.number();
}

/* Brackets and constants are in the table of operators, but only build operands. */
bool buildsOperand(Operator op) {
  // The range test relies on the four bracket operators being neighbors in the enum.
  return (op >= Operator::beginArray && op <= Operator::endDictionary) || op == Operator::constantTrue ||
         op == Operator::constantFalse || op == Operator::constantNull;
}

/* Operators that set one number of the text state. Some producers write them inside the array of a TJ. */
bool setsTextNumber(Operator op) {
  switch (op) {
    case Operator::setCharSpacing:
    case Operator::setWordSpacing:
    case Operator::setHorizontalScale:
    case Operator::setTextRise:
    case Operator::setLeading:
    case Operator::setRenderMode: return true;
    default: return false;
  }
}

}  // namespace

struct ContentCompiler::Syntax {
  std::string_view signature;
  void (ContentCompiler::*parse)();
};

// Indexed by the operator's numeric value, so the rows must stand in the order of the enum, with
// ParseUnexpected for value 0.
const ContentCompiler::Syntax ContentCompiler::syntaxOf[] = {
    {"", &ContentCompiler::ParseUnexpected},
#define OPERATOR(constant, keyword, signature, parse, execute) {signature, &ContentCompiler::parse},
#include "graphics/interpreter/operators/operators.def"
#undef OPERATOR
};

ContentCompiler::ContentCompiler(IOStm input, KelDoc doc, KelObj resources, const ParseListener& listener,
                                 CompiledContent& out)
    : input_(std::move(input)), doc_(doc), resources_(resources), listener_(listener), out_(out), path_(out) {
  /* Resource dictionaries keep such names too. */
  token_.acceptsLongNames = true;
  token_.mergesMinusSigns = true;
  token_.skipsWrongDigits = true;
}

void ContentCompiler::compile(Operator op) {
  const Syntax& syntax = syntaxOf[static_cast<size_t>(op)];
  // Set before anything can fail, because the parse methods, the reports and `run` all take the
  // current operator from here.
  op_ = op;
  /* Only the stray operator is left out, not the array's text. */
  if (openMarks_ > 0 && setsTextNumber(op))
    return listener_.report(err::badTextArrayElement, operatorName(op));
  signature_ = syntax.signature;
  (this->*syntax.parse)();
  // Brackets and constants leave their result on the stack for a later operator. If the parse
  // method raises, this line is skipped and `run` drops the operands instead.
  if (!buildsOperand(op)) dropOperands();
}

// Cuts off collections that no instruction refers to. Those below `keptOperands_` belong to
// compiled property lists and must survive.
void ContentCompiler::dropOperands() {
  stack_.clear();
  openMarks_ = 0;
  out_.operands.resize(keptOperands_);
}

void ContentCompiler::EndOfContent() {
  dropOperands();
  // Closes a text object that the content left open, so that each BT has its ET. The first unknown
  // operator was reported when it was met; the line below only adds that there were more.
  if (inText_) emit(Operator::endText);
  if (unknownOperators_ > 1) listener_.report(err::severalParseErrors, nullptr);
}

/* ---- Operands ---- */

/* Returns the top `count` operands. Reports surplus operands; raises when there are too few. */
std::span<const Operand> ContentCompiler::takeOperands(size_t count) {
  if (stack_.size() != count) [[unlikely]] {
    require(stack_.size() > count, err::tooFewOperands);
    listener_.report(err::tooManyArguments, operatorName(op_));
  }
  // With 1 2 3 on the stack and a count of 2, the result is 2 3. The span points into `stack_`, so
  // it is valid only until the stack changes.
  return std::span<const Operand>(stack_).last(count);
}

/* Returns the operator's operands: one for each letter of its signature (operators.def), then one that
 * must be of type `last`. */
std::span<const Operand> ContentCompiler::takeByType(Operand::Type last) {
  // Only the last operand's type is checked here. Numbers before it are checked when they are
  // passed to `emit`.
  const auto operands = takeOperands(signature_.size() + 1);
  require(operands.back().type == last, err::wrongOperandType);
  return operands;
}

void ContentCompiler::emit(Operator op, std::span<const Operand> numbers, uint32_t record) {
  // All operands are checked before the first is stored, so a wrong type leaves neither stray
  // numbers nor half an instruction.
  for (const Operand& operand : numbers) require(operand.isNumber(), err::wrongOperandType);
  const uint32_t first = nextIndex(out_.numbers);
  for (const Operand& operand : numbers) out_.numbers.push_back(operand.number());
  out_.instructions.push_back({op, static_cast<uint8_t>(numbers.size()), first, record});
}

void ContentCompiler::ParseMark() {
  // Bounds how deeply collections can nest, and thereby how many marks the stack can hold.
  require(openMarks_ < limits::nesting, err::tooComplex);
  stack_.push_back({.type = Operand::mark, .op = op_});
  ++openMarks_;
}

/* Replaces the innermost `opening` bracket on the stack, and the operands after it, by one operand of
 * `type`. */
void ContentCompiler::closeCollection(Operator opening, Operand::Type type) {
  // An open mark is certain to be on the stack after this check; without it the search below would
  // run past the bottom.
  require(openMarks_ > 0, err::wrongOperandType);
  auto first = stack_.end();
  while (first[-1].type != Operand::mark) --first;
  require(first[-1].op == opening, err::wrongOperandType);
  // The mark's slot becomes the collection's operand, and its index is taken before the elements
  // are appended. Inner collections close first, so [1 [2 3] 4] in an empty table stores 2 3 at
  // index 0, then 1, the inner array and 4 at index 2, with length 3.
  first[-1] = {
      .type = type, .length = static_cast<uint32_t>(stack_.end() - first), .index = nextIndex(out_.operands)};
  out_.operands.insert(out_.operands.end(), first, stack_.end());
  stack_.erase(first, stack_.end());
  --openMarks_;
}

void ContentCompiler::ParseArrayEnd() { closeCollection(Operator::beginArray, Operand::array); }

void ContentCompiler::ParseDictEnd() {
  closeCollection(Operator::beginDictionary, Operand::dictionary);
  const Operand& dict = stack_.back();
  // Keys and values alternate, so the length must be even and each even position must hold a name.
  // For << /A 1 /B 2 >> the length is 4 and positions 0 and 2 are checked.
  require(dict.length % 2 == 0, err::oddDictionary);
  for (uint32_t key = 0; key < dict.length; key += 2)
    require(out_.operands[dict.index + key].type == Operand::name, err::badDictKey);
}

void ContentCompiler::ParseConstant() {
  // A word read by the tokenizer is compiled before the tokenizer path checks the stack's size, so
  // the limit is enforced here.
  require(stack_.size() < limits::contentOperands, err::tooComplex);
  stack_.push_back({.type = Operand::constant, .op = op_});
}

/* ---- Operators of the graphics state ---- */

/* Compiles an operator whose operands are all given by its signature (operators.def). */
void ContentCompiler::ParsePlain() {
  // The first letter of the signature selects the check: L wants a name, whose index becomes the
  // record; f wants any number; a digit wants a whole number from 0 up to that digit. With 2, the
  // operands 0, 1 and 2.0 pass, 1.5 has the wrong type and 3 is too large. Later letters only
  // count operands, which `emit` requires to be numbers.
  const auto operands = takeOperands(signature_.size());
  const char first = signature_.empty() ? 'f' : signature_[0];
  if (first == 'L') {
    require(operands[0].type == Operand::name, err::wrongOperandType);
    return emit(op_, operands.subspan(1), operands[0].index);
  }
  if (first != 'f') {
    const float value = CoerceOperand(operands[0]);
    require(value == std::floor(value), err::wrongOperandType);
    require(value >= 0, err::numberOutOfRange);
    require(value <= static_cast<float>(first - '0'), err::operandTooLarge);
  }
  emit(op_, operands);
}

void ContentCompiler::ParseNumberAtLeast() {
  const auto operands = takeOperands(1);
  const float least = op_ == Operator::setMiterLimit ? 1 : 0;
  require(CoerceOperand(operands[0]) >= least, err::numberOutOfRange);
  emit(op_, operands);
}

/* Compiles the d operator; its numbers are the dash lengths followed by the phase. */
void ContentCompiler::ParseDash() {
  const auto operands = takeOperands(2);
  const Operand array = operands[0];
  require(array.type == Operand::array, err::wrongOperandType);
  // Must come before the loop, which writes into an array of fixed size. The extra slot there is
  // for the phase.
  require(array.length <= DashPattern::maxLengths, err::arrayLengthOutOfRange);
  Operand numbers[DashPattern::maxLengths + 1];
  // An empty array is valid and means a solid line. Otherwise at least one length must be above
  // zero: [0 3] passes, [0 0] raises. For [3 2] 1 d the numbers emitted are 3 2 1.
  bool marks = array.length == 0;
  for (uint32_t n = 0; n < array.length; ++n) {
    numbers[n] = out_.operands[array.index + n];
    const float length = CoerceOperand(numbers[n]);
    require(length >= 0, err::invalidDash);
    marks |= length > 0;
  }
  require(marks, err::invalidDash);
  numbers[array.length] = operands[1];
  emit(op_, {numbers, array.length + size_t{1}});
}

void ContentCompiler::ParseSetColor() {
  // Gives too few color operands their own error, so `takeOperands` can only find a surplus below.
  // An empty signature means that the whole stack is the color.
  require(stack_.size() >= std::max<size_t>(signature_.size(), 1), err::wrongColorOperandCount);
  if (!signature_.empty()) return emit(op_, takeOperands(signature_.size()));
  require(stack_.size() <= maxColorComponents, err::tooManyColorComponents);
  emit(op_, stack_);
}

void ContentCompiler::ParseSetColorN() {
  require(!stack_.empty(), err::tooFewOperands);
  const bool named = stack_.back().type == Operand::name;
  // `named` counts as 1 here and leaves the name out of the numbers. A name alone, without
  // numbers, is accepted.
  const auto numbers = std::span<const Operand>(stack_).first(stack_.size() - named);
  require(numbers.size() <= maxColorComponents, err::tooManyColorComponents);
  if (named) return emit(op_, numbers, stack_.back().index);
  emit(op_ == Operator::setFillColorN ? Operator::setFillColor : Operator::setStrokeColor, numbers);
}

/* ---- Paths ---- */

void ContentCompiler::ParsePathSegment() {
  expectText(false);
  float coordinates[6];
  float* next = coordinates;
  // The buffer holds the six numbers of a curve, the longest segment. All operands are converted
  // before the path is touched, so a bad one adds nothing to it.
  for (const Operand& operand : takeOperands(signature_.size())) *next++ = CoerceOperand(operand);
  path_.add(op_, coordinates);
}

/* Ends the path. A pending W without a path is dropped here; otherwise the next path painted would clip
 * the rest of the page. */
void ContentCompiler::ParsePathPaint() {
  // W only leaves a flag, which joins those of the next painting operator: W n gives clip and
  // noPaint in one path instruction.
  const uint16_t flags = paintFlags(op_) | std::exchange(pendingClip_, 0);
  if (path_.isOpen()) emit(Operator::path, {}, path_.finish(flags));
}

void ContentCompiler::ParseClip() {
  expectText(false);
  require(pendingClip_ == 0, err::unexpectedOperator);
  pendingClip_ = op_ == Operator::clip ? PathRecord::clip : PathRecord::eoClip;
}

/* ---- Text ---- */

/* `inside` says whether the current operator belongs between BT and ET. A misplaced operator is reported,
 * but still compiled. */
void ContentCompiler::expectText(bool inside) {
  if (inText_ != inside)
    listener_.report(inside ? err::operatorOutsideText : err::operatorInText, operatorName(op_));
}

void ContentCompiler::ParseNotInText() {
  expectText(false);
  ParsePlain();
}

void ContentCompiler::ParseTextOnly() {
  expectText(true);
  ParsePlain();
}

void ContentCompiler::ParseBT() {
  expectText(false);
  // A BT inside a text object ends the open one first, since text objects cannot nest. Likewise,
  // ParseET reports an ET without a BT but emits nothing.
  if (inText_) emit(Operator::endText);
  emit(op_);
  inText_ = true;
}

void ContentCompiler::ParseET() {
  expectText(true);
  if (inText_) emit(op_);
  inText_ = false;
}

void ContentCompiler::emitText(size_t firstElement, std::span<const Operand> numbers) {
  size_t bytes = 0;
  for (const TextElement& element : std::span(out_.textElements).subspan(firstElement))
    bytes += element.length;
  // The elements are already in the table; if this raises, they stay there without an instruction
  // that refers to them.
  require(bytes <= limits::shownBytes, err::tooComplex);
  // The record index is taken before the push in the next statement, so the two must keep this
  // order.
  emit(op_, numbers, nextIndex(out_.texts));
  out_.texts.push_back({static_cast<uint32_t>(firstElement),
                        static_cast<uint32_t>(out_.textElements.size() - firstElement),
                        op_ == Operator::showTextArray});
}

void ContentCompiler::ParseShowText() {
  expectText(true);
  const auto operands = takeByType(Operand::string);
  out_.textElements.push_back({0, operands.back().index, operands.back().length});
  emitText(out_.textElements.size() - 1, operands.first(operands.size() - 1));
}

void ContentCompiler::ParseShowArray() {
  expectText(true);
  const Operand array = takeByType(Operand::array).back();
  const size_t first = out_.textElements.size();
  float adjustment = 0;
  bool followsNumber = false;
  // Adjacent numbers are summed and empty strings skipped: [(A) -50 () -20 (B) 30] gives A with 0,
  // B with -70 and an empty element with 30. `followsNumber` stays true even where the numbers add
  // up to 0. Elements of other types are reported and passed over.
  for (const Operand& element : std::span(out_.operands).subspan(array.index, array.length)) {
    if (element.isNumber()) {
      adjustment += element.number();
      followsNumber = true;
    } else if (element.type != Operand::string) {
      listener_.report(err::badTextArrayElement, nullptr);
    } else if (element.length > 0) {
      out_.textElements.push_back({adjustment, element.index, element.length, followsNumber});
      adjustment = 0;
      followsNumber = false;
    }
  }
  if (adjustment != 0) out_.textElements.push_back({adjustment, 0, 0, true});
  emitText(first, {});
}

/* ---- Marked content ---- */

/* If BMC cannot be compiled, its EMC is dropped too, so that it does not end the enclosing sequence. */
void ContentCompiler::ParseBMC() {
  openSequences_.push_back(false);
  ParsePlain();
  openSequences_.back() = true;
}

void ContentCompiler::ParseMarkedContent() {
  const bool begins = op_ == Operator::beginMarkedContentWithProperties;
  // DP shares this method but opens no sequence, so it must not add an entry that an EMC would
  // then remove.
  if (begins) openSequences_.push_back(false);
  const auto operands = takeOperands(2);
  const Operand::Type type = operands[1].type;
  require(operands[0].type == Operand::name && (type == Operand::name || type == Operand::dictionary),
          err::wrongOperandType);
  emit(op_, {}, nextIndex(out_.markedContent));
  out_.markedContent.push_back({operands[0].index, operands[1]});
  // Protects the property list just stored from `dropOperands`, which runs as soon as this method
  // returns.
  keptOperands_ = out_.operands.size();
  if (begins) openSequences_.back() = true;
}

void ContentCompiler::ParseEMC() {
  if (openSequences_.empty())
    return warnOfContent(listener_.content, err::unexpectedOperator, operatorName(op_));
  // A false entry stands for a BMC or BDC that raised; its EMC emits nothing but still removes the
  // entry.
  if (openSequences_.back()) emit(op_);
  openSequences_.pop_back();
}

/* ---- The rest ---- */

void ContentCompiler::ParseBI() {
  expectText(false);
  KelObj dict = {};
  if (const BXErrorCode fault = unlessDamaged([&] { dict = KelReadInlineImageDict(doc_, input_); })) {
    // Moves past the image before raising again, so that its binary data are not read as
    // operators.
    skipToEndOfInlineImage(*input_);
    BXRaise(fault);
  }
  ParseID(dict);
}

/* Reads the data of an inline image, which follow ID, up to and including EI. Takes ownership of `dict`. */
void ContentCompiler::ParseID(KelObj dict) {
  // Frees `dict` if anything raises before the record is stored in `out_`. Once the record holds
  // it there, the guard is dismissed, ahead of `emit`, so that a later failure cannot free a
  // dictionary still in use.
  auto destroy = onFailure([&] { KelObjDestroyUnacquired(dict, true); });
  auto image = std::make_unique<InlineImageRecord>();
  image->dict = dict;
  image->data = readInlineImage(input_, image->dict, resources_, InlineSamples::keep);
  // A fault in the data is only reported; the image is compiled all the same.
  if (image->data.fault) listener_.report(image->data.fault, nullptr);
  constexpr size_t dictBytes = 512;
  // Counts the samples and a flat allowance for the dictionary. This reads `image`, so it must
  // precede the move below.
  out_.inlineImageBytes += sizeof(InlineImageRecord) + dictBytes + image->data.samples.size();
  out_.inlineImages.push_back(std::move(image));
  destroy.dismiss();
  emit(Operator::inlineImage, {}, nextIndex(out_.inlineImages) - 1);
}

// While the depth is above zero, `unknownKeyword` neither reports nor counts unknown operators.
// Sections may nest.
void ContentCompiler::ParseBX() { ++compatibilityDepth_; }

void ContentCompiler::ParseEX() {
  // Also keeps the unsigned depth from wrapping around below zero.
  require(compatibilityDepth_ > 0, err::unexpectedOperator);
  --compatibilityDepth_;
}

// Checks that the operand is a string, then emits nothing, so the operator has no effect when the
// content runs.
void ContentCompiler::ParsePS() { takeByType(Operand::string); }

void ContentCompiler::ParseUnexpected() { BXRaise(err::unexpectedOperator); }

}  // namespace tovk
