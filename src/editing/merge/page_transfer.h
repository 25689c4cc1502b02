/* The steps that inserting, replacing and moving pages have in common. */
#pragma once

#include "document/document.h"
#include "editing/progress_procs.h"
#include "platform/graphics/geometry.h"

namespace tovk {

/* The number of progress monitor steps that come before the first page is copied. */
inline constexpr int32_t preparationSteps = 3;

/* Raises unless pages may be taken from `source`. */
void checkPageSource(PDDoc target, PDDoc source);
/* Raises when there is not enough disk space or memory for `count` pages. */
void checkRoomForPages(PDDoc target, PDDoc source, int32_t count);
/* Records the target's fonts, if not done yet, so that duplicates among the inserted fonts can be merged
 * into them (optimize/font_merging.h). Returns false when cancelled. */
bool prepareFontMerging(PDDoc target, const ProgressProcs& monitor);
void mergeArrivedFonts(PDDoc target, int32_t first, int32_t count, bool areNew, const ProgressProcs& monitor);
/* Repairs the Count and Type entries of the source's page tree, without marking the source as modified.
 * Reports the preparation steps to the monitor. */
void prepareSource(PDDoc source, const ProgressProcs& monitor);
void raiseVersionToSource(PDDoc target, PDDoc source);

/* The inheritable page attributes that must be preserved when a page gets a new parent. The 16.16 numbers of
 * a BXFixedRect would cut off pages of more than 32,768 units, as plotter files have them. */
struct PDPageInheritedBoxes {
  int32_t rotate;
  graphics::Rect mediaBox, cropBox;
};
PDPageInheritedBoxes PDPageGetInheritedBoxes(KelObj page);
/* Stores in the page those values of `boxes` that differ from what it now has or inherits. */
void PDPageSetInheritedBoxes(PDDoc doc, KelObj page, const PDPageInheritedBoxes& boxes);
void putBox(PDDoc doc, KelObj dict, BXAtom key, const graphics::Rect& box);

/* Runs `step` even after an earlier failure. Stores its error code in `error` unless that is already set. */
template <class Step>
void keepFirstError(BXErrorCode& error, Step&& step) {
  const BXErrorCode code = attempt(step);
  if (!error) error = code;
}

}  // namespace tovk
