/* A document part that holds something computed from the document's objects. It starts anew when any of them
 * has changed, so asking in a loop takes linear time. A document has one for each type of value, so each use
 * has a type of its own. */
#pragma once

#include "document/document.h"
#include "objects/document.h"

namespace tovk {

template <class Value>
class UntilChange final : public DocumentPart {
 public:
  static Value& of(PDDoc doc) {
    UntilChange& self = documentPart<UntilChange>(*doc);
    const uint64_t changeCount = doc->kel->changeCount;
    if (std::exchange(self.changeCount_, changeCount) != changeCount) self.value_ = {};
    return self.value_;
  }
  /* Keeps the value despite a change that was just made and that it accounts for. */
  static void keep(PDDoc doc) { documentPart<UntilChange>(*doc).changeCount_ = doc->kel->changeCount; }

 private:
  Value value_ = {};
  uint64_t changeCount_ = 0;
};

}  // namespace tovk
