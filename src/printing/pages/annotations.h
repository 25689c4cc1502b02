/* Prints a page's annotations. */
#pragma once

#include "printing/pages/page.h"

namespace tovk {

/* Draws the printable annotations in stacking order, sending the will-draw and did-draw notifications for
 * the page and for each annotation. */
void PrintPageAnnots(const PageToPrint& page, const graphics::PortRef& target);

}  // namespace tovk
