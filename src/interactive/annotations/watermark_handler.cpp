/* The built-in handler of watermarks, which puts them on the lowest drawing layer. */
#include "interactive/state.h"
#include "support/atoms.h"
#include "tovk/pd/annotation_handlers.h"

namespace tovk {
namespace {

/* The same for every watermark, so there is nothing to free. */
constinit PDAnnotInfo watermarkInfo = {.size = sizeof(PDAnnotInfo), .layer = 0};

constinit PDAnnotHandler watermarkHandler = {
    .size = sizeof(PDAnnotHandler),
    .GetType = [](PDAnnotHandler*) { return atoms::Watermark; },
    .GetInfo = [](PDAnnotHandler*, PDAnnot, PDPage) { return &watermarkInfo; },
    .DeleteInfo = [](PDAnnotHandler*, PDAnnotInfo*) {},
    .CanDraw = [](PDAnnotHandler*, PDAnnot) -> BXBool { return true; },
};

}  // namespace

void PDWatermarkAnnotHandlerRegister() { PDRegisterAnnotHandler(&watermarkHandler); }

}  // namespace tovk
