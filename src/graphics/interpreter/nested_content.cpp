#include "graphics/interpreter/nested_content.h"

#include "objects/type_tests.h"

namespace tovk {

void IPMachine::PushExecContext(IPExecContext& context, ContentKind kind, KelObj owner) {
  IPExecContext& outer = *context_;
  context.kind = kind;
  context.outer = &outer;
  context.parser = outer.parser;
  context.invokingRecord = outer.current;
  context.owner = owner;
  context.annotation = outer.annotation;
  context.resources = dictOf(owner, atoms::Resources);
  context.resourceOwner = owner;
  if (isNull(context.resources)) {
    context.resources = outer.resources;
    context.resourceOwner = outer.resourceOwner;
    context.pageFonts = outer.pageFonts;
  }
  context.startState = outer.startState;
  context.colors = outer.colors;
  context.blendSpace = outer.blendSpace;
  context.inKnockoutGroup = outer.inKnockoutGroup;
  context_ = &context;
}

void NestedContent::run(const ParserRef& parser) {
  const KelObj stream = parser->owner();
  /* If the context's owner is not a stream, the owner is a Type 3 font. A glyph procedure with its own
   * Resources gets a further context, so that they are searched before the font's resources. */
  if (!isStream(context_.owner) && !isNull(dictOf(stream, atoms::Resources)))
    return NestedContent(machine_, context_.kind, stream).run(parser);

  const RecursionGuard guard(stream, atoms::Contents);
  machine_.compileAndCharge(*parser);
  context_.parser = parser;
  machine_.RunContext();
}

}  // namespace tovk
