/* The annotation handlers that every thread starts with. */
#pragma once

namespace tovk {

/* Copies and pastes links, with their actions. */
void PDLinkAnnotHandlerRegister();
/* Draws watermarks below all other annotations. */
void PDWatermarkAnnotHandlerRegister();

}  // namespace tovk
