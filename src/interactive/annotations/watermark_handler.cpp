/* The built-in handler of Watermark annotations, which has them drawn below all other annotations. */
#include "interactive/state.h"
#include "support/atoms.h"
#include "tovk/pd/annotation_handlers.h"

namespace tovk {
namespace {

/* One static record serves every watermark, so DeleteInfo has nothing to free. */
constinit PDAnnotInfo watermarkInfo = {.size = sizeof(PDAnnotInfo), .layer = 0};

constinit PDAnnotHandler watermarkHandler = {
    .size = sizeof(PDAnnotHandler),
    .GetType = [](PDAnnotHandler*) { return atoms::Watermark; },
    .GetInfo = [](PDAnnotHandler*, PDAnnot, PDPage) { return &watermarkInfo; },
    .DeleteInfo = [](PDAnnotHandler*, PDAnnotInfo*) {},
    .CanDraw = [](PDAnnotHandler*, PDAnnot) -> BXBool { return true; },
};

}  // namespace

void PDWatermarkAnnotHandlerRegister() { interactiveState().annotHandlers.addBuiltIn(&watermarkHandler); }

}  // namespace tovk
