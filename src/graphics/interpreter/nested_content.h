/* A form or a glyph procedure that runs inside another content, on the same machine. */
#pragma once

#include "graphics/interpreter/machine.h"

namespace tovk {

/* While it lives, the machine has a context of its own for `owner`: its resources if it has any, else those
 * of the enclosing content. The caller saves the graphics state around it. */
class NestedContent {
 public:
  NestedContent(IPMachine& machine, ContentKind kind, KelObj owner) : machine_(machine) {
    machine.PushExecContext(context_, kind, owner);
  }
  ~NestedContent() { machine_.PopExecContext(); }
  NestedContent(const NestedContent&) = delete;
  NestedContent& operator=(const NestedContent&) = delete;

  /* Compiles the content if need be, and runs it. Whatever it leaves open is closed, however it ends. */
  void run(const ParserRef& parser);
  void compile(IPParser& parser) { machine_.Parse(parser); }

 private:
  IPMachine& machine_;
  IPExecContext context_;
};

}  // namespace tovk
