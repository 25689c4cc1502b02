/* Finders, selections and text-access objects belong to clients and may outlive their document. As observers
 * they hear of its edits and of its end, and so never keep a dangling PDDoc. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

enum class TextChange {
  pages,       /* inserted, deleted, moved, replaced, or given another box */
  resources,   /* of a page */
  contents,    /* of a page */
  annotations, /* one was added, removed or changed */
  appearance   /* of an annotation */
};

class DocumentObserver : public BXAlloc {
 public:
  /* Null observes nothing. Raises badParameter unless it is an open document. */
  explicit DocumentObserver(PDDoc document);
  virtual ~DocumentObserver();
  DocumentObserver(const DocumentObserver&) = delete;
  DocumentObserver& operator=(const DocumentObserver&) = delete;

  /* Neither may fail, or make or destroy an observer. */
  virtual void documentChanged(TextChange) {}
  /* The objects and fonts of the document go: it closes, or is read again. */
  virtual void documentDropped() = 0;

  PDDoc doc; /* null once it has closed */
};

void PDDocTextInit();
void PDDocTextTerm();

}  // namespace tovk
