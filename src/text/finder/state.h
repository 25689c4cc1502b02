/* What text extraction keeps for each thread. */
#pragma once

#include "support/thread_block.h"
#include "text/access/kinds.h"
#include "text/finder/finder.h"

namespace tovk {

/* It outlives a rereading of the document, and so is no DocumentPart. */
struct DocumentText {
  HashSet<DocumentObserver*> observers;
  /* The document's own finders, the latest last. One that was replaced stays, since a client may hold it. */
  Vector<CountedPointer<PDWordFinderRec>> finders;
};

struct TextAccessState : BXAlloc {
  Map<PDDoc, DocumentText> documents;
  TextKinds kinds;
};

inline TextAccessState& textAccessState() { return *block().textAccess; }

}  // namespace tovk
