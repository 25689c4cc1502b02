/* Finds where pages refer to optional content: the OC entries of XObjects and annotations, and the entries of
 * Properties resources. No content stream is parsed, so unused resources count too. */
#pragma once

#include "support/memory.h"
#include "tovk/pdoc/types.h"

namespace tovk {

struct FixupDictsEntry {
  PDOCMD membership;
  KelObj holder;
  KelObj key;      /* a name object */
  bool isProperty; /* `key` is a Properties name that content streams use */
};

/* Returns all references in the document, to visible content or not; some may come twice. As a side
 * effect, the document's OCProperties then knows every PDOCMD that is in use. */
Vector<FixupDictsEntry> PDDocEnumOCMDs(PDDoc doc);

/* Invalidates the parsed content of all pages. Call it after changing resources that any page may share. */
void notifyAllPagesChanged(PDDoc doc);

}  // namespace tovk
