/* Defaults for steps that a build may come without; any other definition takes their place. */
#include "fonts/records/font_table.h"
#include "graphics/interpreter/machine.h"

// The linker prefers an ordinary definition to a weak one and falls back on the weak one without
// an error. A replacement must match the signature exactly, or both exist side by side. A linker
// does not pull a member out of a static library merely to replace a weak definition.
#define DEFAULT __attribute__((weak))

namespace tovk {

// Callers get a null font for every request in a build that keeps this default.
DEFAULT PDFont PDFontTableFindOrAdd(PDDoc, KelObj, std::string_view) { return nullptr; }
DEFAULT void IPMachine::preloadFonts() {}
DEFAULT void IPMachine::endTextKnockout() {}
DEFAULT void IPMachine::OpBeginText(Operands) {}
DEFAULT void IPMachine::OpEndText(Operands) {}
DEFAULT void IPMachine::OpSetCharSpacing(Operands) {}
DEFAULT void IPMachine::OpSetWordSpacing(Operands) {}
DEFAULT void IPMachine::OpSetHorizScale(Operands) {}
DEFAULT void IPMachine::OpSetLeading(Operands) {}
DEFAULT void IPMachine::OpSetTextRise(Operands) {}
DEFAULT void IPMachine::OpSetFont(Operands) {}
DEFAULT void IPMachine::OpSetRenderMode(Operands) {}
DEFAULT void IPMachine::OpSetTextMatrix(Operands) {}
DEFAULT void IPMachine::OpMoveText(Operands) {}
DEFAULT void IPMachine::OpMoveTextSetLeading(Operands) {}
DEFAULT void IPMachine::OpNextLine(Operands) {}
DEFAULT void IPMachine::OpSetCharWidth(Operands) {}
DEFAULT void IPMachine::OpSetCacheDevice(Operands) {}
// With these defaults, showing text draws nothing and moves nothing.
DEFAULT void IPMachine::OpShowText(Operands) {}
DEFAULT void IPMachine::OpShowTextArray(Operands) {}
DEFAULT void IPMachine::OpNextLineShowText(Operands) {}
DEFAULT void IPMachine::OpSetSpacingNextLineShowText(Operands) {}

}  // namespace tovk
