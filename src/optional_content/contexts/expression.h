/* Reads visibility expressions (VE): a group, or an array of And, Or or Not and its operands.
 *
 * A file can make an expression contain itself, or name the same array twice at every level. The reader
 * therefore limits the depth and the number of nodes; beyond either limit the whole expression is
 * undetermined. */
#pragma once

#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/limits.h"

namespace tovk {

enum class VEOperator { unknown, And, Or, Not };

/* Folds an expression into a `Value`; a default-constructed `Value` stands for "undetermined". The two
 * callbacks are:
 *
 * `Value ofGroup(KelObj dict)`, which returns the value of a group;
 *
 * `void addOperand(Value& result, VEOperator op, Value operand)`, which combines one operand into
 * `result`. `result` starts as undetermined. */
template <class Value, class OfGroup, class AddOperand>
class ExpressionReader {
 public:
  ExpressionReader(OfGroup& ofGroup, AddOperand& addOperand) : ofGroup_(ofGroup), addOperand_(addOperand) {}

  Value read(KelObj expression) {
    Value result = readNode(expression, 0);
    return nodesLeft_ < 0 ? Value() : result;
  }

 private:
  static VEOperator operatorOf(KelObj array) {
    const KelObj name = KelArrayGet(array, 0);
    if (isName(name, atoms::And)) return VEOperator::And;
    if (isName(name, atoms::Or)) return VEOperator::Or;
    return isName(name, atoms::Not) && KelArrayLength(array) == 2 ? VEOperator::Not : VEOperator::unknown;
  }

  Value readNode(KelObj node, int depth) {
    nodesLeft_ = depth < limits::nesting ? nodesLeft_ - 1 : -1;
    if (isDictOrStream(node)) return ofGroup_(node);
    Value result = {};
    const int32_t length = lengthOf(node);
    const VEOperator op = length > 1 ? operatorOf(node) : VEOperator::unknown;
    for (int32_t i = 1; i < length && nodesLeft_ >= 0; ++i)
      addOperand_(result, op, readNode(KelArrayGet(node, i), depth + 1));
    return result;
  }

  OfGroup& ofGroup_;
  AddOperand& addOperand_;
  int nodesLeft_ = limits::visibilityNodes;
};

template <class Value, class OfGroup, class AddOperand>
Value foldExpression(KelObj expression, OfGroup ofGroup, AddOperand addOperand) {
  return ExpressionReader<Value, OfGroup, AddOperand>(ofGroup, addOperand).read(expression);
}

}  // namespace tovk
