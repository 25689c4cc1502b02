/* Printer's marks: what a print shop needs outside the trimmed page. They are drawn through a port as any
 * other paths and texts are. Boxes are in points. */
#pragma once

#include "platform/graphics/ports/port.h"
#include "tovk/pd/printing.h"

namespace tovk {

/* Draws the marks that the client's parameters ask for. */
void PrintMarksDraw(graphics::Port& port, const graphics::Rect& pageBox, PDPage page,
                    const PrintClientRec& client);

/* File name, page number and date below the bleed box, and the names of the plates. */
void PrintMarksPageInfo(graphics::Port& port, const graphics::Rect& bleedBox, PDPage page,
                        const PrintClientRec& client);

/* A Separation space whose alternate has the tint in all four inks. That of All marks every plate. */
graphics::ColorSpaceRef markInk(BXAtom colorant);
void setMarkColor(graphics::Port& port, const graphics::ColorSpaceRef& space, std::vector<float> values);
/* Empty without a plate list. */
std::span<const PrintPlateRec> platesOf(const PrintClientRec& client);

}  // namespace tovk
