/* The exception frames of plug-ins (BRPushExceptionFrame). */
#pragma once

#include "support/errors.h"

namespace tovk {

void plugInFramesInit();
void plugInFramesTerm();

}  // namespace tovk
