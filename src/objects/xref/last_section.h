/* The end of a file, which tells where its newest cross-reference section is: the last "startxref" names it.
 *
 * A program that was killed while it appended an update leaves the beginning of that update behind the last
 * lines, of any length, and the document is then as it was before. Only an update that lacks no more than its
 * own last lines counts. Neither needs a repair. But if the client allows one, it also saves an update that
 * breaks off in its cross-reference section, since all of its objects are there. */
#pragma once

#include "objects/xref/xref_section.h"

namespace tovk {

/* Parses the lines "startxref", offset and "%%EOF" at the stream's position; null when they are not there. */
KelEOFRecord* KelDocReadEOFRecord(KelDoc doc, BXStmRec& stream);

/* Returns the newest section of a file that is complete; raises when the file needs a repair first. With
 * `mayRepair`, that includes a last update that breaks off in its section. */
KelXRefSection* KelDocFindLastXrefSection(KelDoc doc, bool mayRepair = false);

}  // namespace tovk
