/* Which standard structure type (ISO 32000-1, 14.8.4) a document's type stands for, and how that lays out
 * text. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

enum class StructCategory {
  other, /* parts of tables, and whatever is no standard type */
  grouping,
  block,
  inlineLevel /* illustrations too */
};

/* A document's role map, resolved in advance. Later changes of the document are not seen. */
class WXERoleMap : public BXAlloc {
 public:
  explicit WXERoleMap(PDDoc doc);

  /* Stores the standard type and returns true, or stores BXAtomNull. The document's mapping wins, even for a
   * type that is standard itself. */
  bool ResolveRole(BXAtom type, BXAtom* standard) const;
  StructCategory GetCategory(BXAtom standard) const;

 private:
  void ResolveChain(KelObj roleMap, BXAtom type);

  HashMap<BXAtom, StructCategory> categories_;
  HashMap<BXAtom, BXAtom> resolved_; /* BXAtomNull: the chain leads to no standard type */
};

}  // namespace tovk
