#include "graphics/interpreter/nested_content.h"

#include "objects/type_tests.h"

namespace tovk {

void IPMachine::PushExecContext(IPExecContext& context, ContentKind kind, KelObj owner) {
  context.Assign(*execContext_);
  context.kind = kind;
  context.owner = owner;
  if (const KelObj own = dictOf(owner, atoms::Resources); !isNull(own)) {
    context.resources = own;
    context.resourceOwner = owner;
    context.pageFonts = nullptr;
  }
  execContext_ = &context;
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
  machine_.ExecuteParsed();
}

}  // namespace tovk
