/* Halftones as PostScript. */
#pragma once

namespace tovk {

class PDPSPrintPortImpl;

/* At the start of a page's marks: the screens of the job's plates or inks, if it has a plate list. */
void WritePlateHalftones(PDPSPrintPortImpl& port);

}  // namespace tovk
