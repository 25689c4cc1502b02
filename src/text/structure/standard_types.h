/* Maps a document's structure types to the standard types (ISO 32000-1, 14.8.4), and those to their layout
 * category. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

enum class StructCategory {
  other, /* parts of tables, and non-standard types */
  grouping,
  block,
  inlineLevel /* includes illustration types */
};

/* A document's role map, resolved in advance. Later changes of the document are not seen. */
class WXERoleMap : public BXAlloc {
 public:
  explicit WXERoleMap(PDDoc doc);

  /* Stores the standard type for `type` and returns true, or stores BXAtomNull and returns false. The role
   * map applies even to a type that is itself standard. */
  bool ResolveRole(BXAtom type, BXAtom* standard) const;
  StructCategory GetCategory(BXAtom standard) const;

 private:
  void ResolveChain(KelObj roleMap, BXAtom type);

  HashMap<BXAtom, StructCategory> categories_;
  HashMap<BXAtom, BXAtom> resolved_; /* type -> standard type; BXAtomNull if the role map leads to none */
};

}  // namespace tovk
