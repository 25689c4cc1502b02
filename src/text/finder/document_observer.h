/* Word finders, selections and text-access objects belong to clients and may outlive their document. As
 * observers they are notified when the document is edited or closed, and so never keep a dangling PDDoc. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

enum class TextChange {
  pages,       /* pages were inserted, deleted, moved or replaced, or a page box changed */
  resources,   /* a page's resources changed */
  contents,    /* a page's contents changed */
  annotations, /* an annotation was added, removed or changed */
  appearance   /* an annotation's appearance changed */
};

class DocumentObserver : public BXAlloc, NotCopied {
 public:
  /* `document` may be null. Raises badParameter if it is neither null nor an open document. */
  explicit DocumentObserver(PDDoc document);
  virtual ~DocumentObserver();

  /* Neither this nor documentDropped may raise, or create or destroy an observer. */
  virtual void documentChanged(TextChange) {}
  /* Called when the document's objects and fonts are freed, because it is closed or reloaded. */
  virtual void documentDropped() = 0;

  PDDoc doc; /* null once the document is closed */
};

/* These two create and destroy the thread's text state, and its notification listeners. */
void PDDocTextInit();
void PDDocTextTerm();

}  // namespace tovk
