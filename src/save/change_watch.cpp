#include "save/change_watch.h"

#include "save/saver.h"

namespace tovk {

void ChangeWatch::check() const {
  if (doc_->changeCount == changeCount_) return; /* it also counts what is no change of an object */
  forEachKnownEntry(doc_, [&](const KelIndirectEntry* entry) {
    require(!KelObjEntryModifiedSince(entry, stamp_), err::objectRefuses);
  });
}

}  // namespace tovk
