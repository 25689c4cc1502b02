/* Printer's marks (crop marks, registration targets, color bars, page information) outside the trimmed
 * page. They are drawn through a port like ordinary paths and text. Boxes are in points. */
#pragma once

#include "platform/graphics/ports/port.h"
#include "tovk/pd/printing.h"

namespace tovk {

/* Draws the marks that the client's parameters ask for. */
void PrintMarksDraw(graphics::Port& port, const graphics::Rect& pageBox, PDPage page,
                    const PrintClientRec& client);

/* Draws the file name, page number, date and plate names below the bleed box. */
void PrintMarksPageInfo(graphics::Port& port, const graphics::Rect& bleedBox, PDPage page,
                        const PrintClientRec& client);

/* Returns a Separation space for `colorant` whose tint transform sets all four CMYK components to the
 * tint. The colorant All paints on every plate. */
graphics::ColorSpaceRef markInk(BXAtom colorant);
void setMarkColor(graphics::Port& port, const graphics::ColorSpaceRef& space, std::vector<float> values);
/* Returns the client's plates; empty if it has no plate list. */
std::span<const PrintPlateRec> platesOf(const PrintClientRec& client);

}  // namespace tovk
