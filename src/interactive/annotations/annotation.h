/* Annotations, for the rest of the library: the check that every operation makes, the notifications around
 * every change, and tests that drawing and printing use. */
#pragma once

#include "interactive/entries.h"
#include "support/memory.h"
#include "support/notifications.h"
#include "tovk/pd/annotation_handlers.h"
#include "tovk/pd/annotations.h"

namespace tovk {

/* Returns its argument; raises badAnnotation unless that is a dictionary. */
PDAnnot checkedAnnot(PDAnnot annot);

/* Runs `change` between the AnnotWillChange and AnnotDidChange notifications. If `change` fails,
 * AnnotDidChange is still sent, with the error code, and the error is then raised. */
template <class F>
void changeAnnot(PDAnnot annot, BXAtom key, F&& change) {
  BXNotifyAnnotWillChange(annot, key);
  const BXErrorCode error = attempt(change);
  BXNotifyAnnotDidChange(annot, key, error);
  raiseIf(error);
}

/* Returns the parent of a pop-up, and any other annotation unchanged. Has C linkage because plug-ins call
 * it through a function table. */
extern "C" PDAnnot PDAnnotPopupOwner(PDAnnot annot);
bool PDAnnotIsPopupWithParent(PDAnnot annot);

/* These return false for an object that is not a valid annotation. */
bool PDAnnotIsWidget(PDAnnot annot);
bool PDAnnotIsScreen(PDAnnot annot);
bool PDAnnotIsTrapNetOrPrinterMark(PDAnnot annot);
/* A FreeText annotation with the typewriter intent. Raises badAnnotation unless it is a dictionary. */
bool PDAnnotIsTypewriter(PDAnnot annot);

/* As PDTextAnnotSetContents, without notifications for Contents. */
void PDTextAnnotSetContentsInternal(PDAnnot annot, std::string_view contents);
/* As PDAnnotGetDate, for CreationDate. */
bool PDAnnotGetCreationDate(PDAnnot annot, BXTimeRec* date);
/* The H entry of a link, its highlighting mode: N, I, O or P. */
BXAtom PDAnnotGetHighlightMode(PDAnnot annot);
void PDAnnotSetHighlightMode(PDAnnot annot, BXAtom mode);

/* The set of a page's annotations, for one drawing of the page. It is filled at the first call of
 * `contains`. */
class PageAnnotSet {
 public:
  explicit PageAnnotSet(PDPage page) : page_(page) {}
  bool contains(PDAnnot annot);

 private:
  PDPage page_;
  bool read_ = false;
  HashSet<uint64_t> identities_;
};

/* Returns the annotation in `page` that `annot` replies to (IRT), or the null object. An annotation whose
 * RT is Group does not count as a reply. Changes no object. */
PDAnnot PDAnnotInfoLookup(PageAnnotSet& page, PDAnnot annot);

}  // namespace tovk
