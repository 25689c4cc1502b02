/* A form or a glyph procedure that runs inside another content, on the same machine. */
#pragma once

#include "graphics/interpreter/machine.h"

namespace tovk {

/* Pushes an execution context for `owner`, and pops it on destruction. The context uses the owner's
 * resources, or else those of the enclosing content. The caller saves and restores the graphics state. */
class NestedContent : NotCopied {
 public:
  NestedContent(IPMachine& machine, ContentKind kind, KelObj owner) : machine_(machine) {
    machine.PushExecContext(context_, kind, owner);
  }
  ~NestedContent() { machine_.PopExecContext(); }

  /* Compiles the content if necessary and runs it. Saves, text objects and marked content left open are
   * closed, also after an error. */
  void run(const ParserRef& parser);
  void compile(IPParser& parser) { machine_.Parse(parser); }

 private:
  IPMachine& machine_;
  IPExecContext context_;
};

}  // namespace tovk
