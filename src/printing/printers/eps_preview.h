/* EPS files with a preview: a binary header, the PostScript, and a TIFF file with a picture of the page in
 * 256 colors and a mask of what is not white. */
#pragma once

#include "support/streams/stream.h"
#include "tovk/pd/printing.h"

namespace tovk {

/* Writes the header, `postScript` and the preview to `target`. If the page cannot be rendered, the file is
 * written without a preview. */
void EPSPreviewWrite(BXStmRec& target, BXStmRec& postScript, PDPage page, PrintClientRec& client);

}  // namespace tovk
