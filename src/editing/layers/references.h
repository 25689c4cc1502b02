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
  bool isProperty; /* content streams know it by that name */
};

/* All references in the document, whether they are shown or not; some may come twice. Afterwards the registry
 * knows every membership that is in use. */
Vector<OCReference> PDDocEnumOCMDs(PDDoc doc);

/* After resources changed that any page may share: what was parsed from the pages is out of date. */
void notifyAllPagesChanged(PDDoc doc);

}  // namespace tovk
