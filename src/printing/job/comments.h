/* Helpers for the DSC header comments, shared with page comments and printer's marks. */
#pragma once

#include "printing/port/output.h"
#include "tovk/pd/print_params.h"

namespace tovk {

/* Whether pages use fonts or resources that an earlier page has defined. A print queue must not reorder or
 * leave out such pages. */
bool pagesNeedTheirOrder(const PrintParamsRec& params);

/* These two format a time as "13:05:09" and a date as "12/31/04", whatever the locale. */
String timeText(const BXTimeRec& time);
String dateText(const BXTimeRec& time);

/* Returns the page label, cut to `longest` bytes, or the 1-based page number if the labels are damaged. */
String pageLabelText(PDDoc doc, int32_t page, int32_t longest);

/* Writes the BoundingBox (rounded to points) and HiResBoundingBox comments. `prefix` is "Page" or empty. */
void writeBoundingBox(PSOutput& out, const char* prefix, const graphics::Rect& box);

}  // namespace tovk
