/* EPS files with a preview: a binary header, the PostScript, and a TIFF file with a picture of the page in
 * 256 colors and a mask of what is not white. */
#pragma once

#include "support/streams/stream.h"
#include "tovk/pd/print_params.h"

namespace tovk {

/* A page that cannot be drawn gets no preview; the file is complete all the same. */
void EPSPreviewWrite(BXStmRec& target, BXStmRec& postScript, PDPage page, const PrintParamsRec& params);

}  // namespace tovk
