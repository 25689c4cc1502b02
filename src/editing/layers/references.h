/* Finds where pages refer to optional content: the OC entries of XObjects and annotations, and the entries of
 * Properties resources. No content stream is parsed, so unused resources count too. */
#pragma once

#include "support/memory.h"
#include "tovk/pdoc/types.h"

namespace tovk {

struct OCReference {
  PDOCMD membership;
  KelObj holder;
  KelObj key;      /* a name object */
  bool isProperty; /* `key` is a Properties name that content streams use */
};

/* All references in the document, whether they are shown or not; some may come twice. Afterwards the registry
 * knows every membership that is in use. */
Vector<OCReference> PDDocEnumOCMDs(PDDoc doc);

/* Call after changing resources that any page may share: it invalidates the parsed content of all pages. */
void notifyAllPagesChanged(PDDoc doc);

}  // namespace tovk
