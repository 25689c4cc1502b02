/* The kinds of text that are registered: see tovk/text_kinds.h. */
#pragma once

#include "support/memory.h"
#include "tovk/text_kinds.h"

namespace tovk {

inline constexpr PDTextWordInfo defaultWordInfo = {
    .size = sizeof(PDTextWordInfo), .alwaysVisible = true, .mcid = -1, .reserved = -1};

extern const PDTextKindRec builtInTextKind;

/* The kinds registered on one thread. */
class TextKinds {
 public:
  TextKinds() { add(builtInTextKind); }

  /* Registers a copy of the record, replacing a kind of the same name. A record without a name or with too
   * large a `size` is ignored. */
  void add(const PDTextKindRec& record);
  /* Returns a zeroed record for an unknown name. */
  PDTextKindRec find(BXAtom name) const;

  /* All kinds, and those with `isDefault`. Pointers into these vectors are valid until the next `add`. */
  Vector<PDTextKindPair> all, defaults;

 private:
  Vector<PDTextKindRec> records_; /* the record of each entry of `all`, at the same index */
};

}  // namespace tovk
