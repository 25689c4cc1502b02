/* The per-thread state of text extraction. */
#pragma once

#include "support/thread_block.h"
#include "text/access/kinds.h"
#include "text/finder/finder.h"

namespace tovk {

/* The text state of one document. It must survive a reload of the document, so it is not a DocumentPart. */
struct DocumentText {
  HashSet<DocumentObserver*> observers;
  /* The word finders that the document owns; the most recently requested one is last. A finder stays here
   * when another version is requested, since a client may still hold it. */
  Vector<CountedPointer<PDWordFinderRec>> finders;
};

struct TextAccessState : BXAlloc {
  Map<PDDoc, DocumentText> documents;
  TextKinds kinds;
};

inline TextAccessState& textAccessState() { return *block().textAccess; }

}  // namespace tovk
