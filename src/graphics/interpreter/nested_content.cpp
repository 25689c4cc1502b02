#include "graphics/interpreter/nested_content.h"

#include "objects/type_tests.h"

namespace tovk {

NestedContent::NestedContent(IPMachine& machine, ContentKind kind, KelObj owner) : machine_(machine) {
  IPExecContext& outer = machine.context();
  context_.kind = kind;
  context_.outer = &outer;
  context_.parser = outer.parser;
  context_.invokingRecord = outer.current;
  context_.owner = owner;
  context_.annotation = outer.annotation;
  context_.resources = dictOf(owner, atoms::Resources);
  context_.resourceOwner = owner;
  if (isNull(context_.resources)) {
    context_.resources = outer.resources;
    context_.resourceOwner = outer.resourceOwner;
    context_.pageFonts = outer.pageFonts;
  }
  context_.startState = outer.startState;
  context_.colors = outer.colors;
  context_.blendSpace = outer.blendSpace;
  context_.inKnockoutGroup = outer.inKnockoutGroup;
  machine.context_ = &context_;
}

void NestedContent::run(const ParserRef& parser) {
  constexpr int64_t costOfEntering = 64;
  const RecursionGuard guard(parser->owner(), atoms::Contents);
  machine_.Parse(*parser);
  machine_.spendBudget(costOfEntering + std::ssize(parser->content().instructions));
  context_.parser = parser;
  machine_.RunContext();
}

}  // namespace tovk
