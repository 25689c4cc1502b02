/* The steps that inserting, replacing and moving pages have in common. */
#pragma once

#include "document/document.h"
#include "editing/progress_procs.h"

namespace tovk {

/* Progress steps that come before the first page. */
inline constexpr int32_t preparationSteps = 3;

/* Raises unless pages may be taken from `source`. */
void checkPageSource(PDDoc target, PDDoc source);
/* Raises when disk space or memory will not do for `count` pages. */
void checkRoomForPages(PDDoc target, PDDoc source, int32_t count);
/* Registers the fonts that the target has, once, so that arriving ones merge into them. False: cancelled. */
bool prepareFontMerging(PDDoc target, const ProgressProcs& monitor);
void mergeArrivedFonts(PDDoc target, int32_t first, int32_t count, const ProgressProcs& monitor);
/* Makes the counts and types of the source's page tree right, without marking it as modified. Reports
 * the preparation steps. */
void prepareSource(PDDoc source, const ProgressProcs& monitor);
void raiseVersionToSource(PDDoc target, PDDoc source);

/* What a page may inherit, and must keep under other ancestors. */
struct PDPageInheritedBoxes {
  int32_t rotate;
  BXFixedRect mediaBox, cropBox;
};
PDPageInheritedBoxes PDPageGetInheritedBoxes(KelObj page);
/* Writes those values onto the page that it does not have or inherit already. */
void PDPageSetInheritedBoxes(PDDoc doc, KelObj page, const PDPageInheritedBoxes& boxes);

/* Runs a step that is due even after a failure. Only the first error counts. */
template <class Step>
void keepFirstError(BXErrorCode& error, Step&& step) {
  const BXErrorCode code = attempt(step);
  if (!error) error = code;
}

}  // namespace tovk
