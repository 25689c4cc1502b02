/* The operand stack. Numbers, names, strings and the arrays of TJ and d are plain values in reused
 * buffers; only dictionaries become objects of the document. */
#pragma once

#include <span>

#include "content/geometry.h"
#include "objects/syntax/tokenizer.h"
#include "objects/value.h"

namespace tovk {

struct PDEParserOperand {
  enum Kind : uint8_t { number, name, string, array, dictionary, other };

  Kind kind;
  double value = 0;
  /* For a name or string, the range of its bytes in OperandStack::text_. For an array, the range of its
   * elements in OperandStack::elements_. */
  size_t first = 0, count = 0;
  KelObj dict = {};
};

/* Each pop raises operandStackUnderflow for an empty stack, and expectedNumber or the like for an operand
 * of another type. What a pop returns is valid until `reset`. */
class OperandStack {
 public:
  /* With `repairs`, stray keywords inside an array are skipped. The operands may take `mostBytes`. */
  OperandStack(KelDoc doc, bool repairs, size_t mostBytes)
      : doc_(doc), repairs_(repairs), mostBytes_(mostBytes) {}

  /* Pushes the operand that `token` is or begins. Returns false for an operator. */
  bool PDEParserReadOperand(KelToken& token, BXStmRec& source);
  void reset();
  /* Returns roughly how many bytes of KelObjs were created since the last call. */
  size_t takeObjectBytes() { return std::exchange(objectBytes_, 0); }

  size_t size() const { return stack_.size(); }
  bool topIs(PDEParserOperand::Kind kind) const { return !stack_.empty() && stack_.back().kind == kind; }

  double popNumber() { return pop(PDEParserOperand::number, err::expectedNumber).value; }
  BXFixed popFixed() { return BXFloatToFixed(popNumber()); }
  int32_t popInteger();
  PDEDoublePoint popPoint();
  PDEDoubleMatrix popMatrix();
  /* Returns the name without its slash, zero-terminated. */
  std::string_view popName() { return textOf(pop(PDEParserOperand::name, err::expectedName)); }
  std::string_view popString() { return textOf(pop(PDEParserOperand::string, err::expectedString)); }
  std::span<const PDEParserOperand> popArray();
  KelObj popDictionary() { return pop(PDEParserOperand::dictionary, err::badParameter).dict; }

  std::string_view textOf(const PDEParserOperand& operand) const {
    return {text_.data() + operand.first, operand.count};
  }

 private:
  PDEParserOperand pop(PDEParserOperand::Kind kind, BXErrorCode otherwise);
  PDEParserOperand withText(PDEParserOperand::Kind kind, std::string_view text);
  bool readPlain(const KelToken& token, Vector<PDEParserOperand>& list);
  void readArray(KelToken& token, BXStmRec& source);
  KelObj readObject(KelToken& token, BXStmRec& source, int depth);

  const KelDoc doc_;
  const bool repairs_;
  const size_t mostBytes_;
  size_t objectBytes_ = 0;
  Vector<PDEParserOperand> stack_;
  Vector<PDEParserOperand> elements_; /* the elements of the arrays on the stack */
  String text_;
};

}  // namespace tovk
