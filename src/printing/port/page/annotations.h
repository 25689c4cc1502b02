/* The annotations that a printout shows. */
#pragma once

#include "printing/port/page/page.h"

namespace tovk {

/* Draws them by their layers, between the notifications for the page and for each. */
void PrintPageAnnots(const PageToPrint& page, const graphics::PortRef& target);

}  // namespace tovk
