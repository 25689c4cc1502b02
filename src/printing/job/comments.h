/* Pieces of the header comments that pages and their marks need too. */
#pragma once

#include "printing/port/output.h"
#include "tovk/pd/types.h"

namespace tovk {

/* In the forms of the C locale: "13:05:09" and "12/31/04". */
String timeText(const BXTimeRec& time);
String dateText(const BXTimeRec& time);

/* At most `longest` bytes of the label. Where the labels are damaged, the page's number from 1. */
String pageLabelText(PDDoc doc, int32_t page, int32_t longest);

/* In whole points, and then exactly. `prefix` is "Page" or empty. */
void writeBoundingBox(PSOutput& out, const char* prefix, const graphics::Rect& box);

}  // namespace tovk
