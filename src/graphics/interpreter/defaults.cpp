/* Defaults for steps that a build may come without; any other definition takes their place. */
#include "graphics/interpreter/color_setup.h"

#define DEFAULT __attribute__((weak))

namespace tovk {

DEFAULT void IPMachineSetupColorEnvironment(IPMachine&, KelObj) {}
DEFAULT void IPSetPortColorDefaults(graphics::Port&) {}
DEFAULT ColorEngineScope::ColorEngineScope(const IPMachine&) {}
DEFAULT ColorEngineScope::~ColorEngineScope() {}
DEFAULT bool IPMachine::IPFillColorIsPrimary() const { return false; }
DEFAULT void IPMachine::ResetColors() {}
DEFAULT void IPMachine::SendFillColor(bool) {}
DEFAULT void IPMachine::SendStrokeColor() {}
DEFAULT void IPMachine::SendFillColorText() {}
DEFAULT void IPMachine::SendStrokeColorText() {}
DEFAULT void IPMachine::SendPathFillColor(bool) {}
DEFAULT void IPMachine::SendSoftMask() {}
DEFAULT void IPMachine::DoImageXObject(KelObj) {}
DEFAULT void IPMachine::DrawInlineImage(InlineImageRecord&) {}
DEFAULT void IPMachine::preloadFonts() {}
DEFAULT void IPMachine::endTextKnockout() {}
DEFAULT void IPMachine::PaintPageBackground(const graphics::Rect&, bool) {}
DEFAULT void IPMachine::OpSetFillColorSpace(Operands) {}
DEFAULT void IPMachine::OpSetStrokeColorSpace(Operands) {}
DEFAULT void IPMachine::OpSetFillGray(Operands) {}
DEFAULT void IPMachine::OpSetStrokeGray(Operands) {}
DEFAULT void IPMachine::OpSetFillRGB(Operands) {}
DEFAULT void IPMachine::OpSetStrokeRGB(Operands) {}
DEFAULT void IPMachine::OpSetFillCMYK(Operands) {}
DEFAULT void IPMachine::OpSetStrokeCMYK(Operands) {}
DEFAULT void IPMachine::DoSetFillColor(Operands) {}
DEFAULT void IPMachine::DoSetStrokeColor(Operands) {}
DEFAULT void IPMachine::OpSetFillColorN(Operands) {}
DEFAULT void IPMachine::OpSetStrokeColorN(Operands) {}
DEFAULT void IPMachine::OpShFill(Operands) {}
DEFAULT void IPMachine::OpSetExtGState(Operands) {}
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
DEFAULT void IPMachine::OpShowText(Operands) {}
DEFAULT void IPMachine::OpShowTextArray(Operands) {}
DEFAULT void IPMachine::OpNextLineShowText(Operands) {}
DEFAULT void IPMachine::OpSetSpacingNextLineShowText(Operands) {}

}  // namespace tovk
