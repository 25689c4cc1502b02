/* A document part that holds something computed from the document's objects. It starts anew when any of them
 * has changed, so asking in a loop takes linear time. */
#pragma once

#include "document/document.h"
#include "objects/document.h"

namespace tovk {

template <class Value>
class UntilChange final : public DocumentPart {
 public:
  /* `key` is that of documentPart. */
  static Value& of(PDDoc doc, const void* key) {
    UntilChange& self = documentPart<UntilChange>(*doc, key);
    const uint64_t changeCount = doc->kel->changeCount;
    if (std::exchange(self.changeCount_, changeCount) != changeCount) self.value_ = {};
    return self.value_;
  }
  /* Keeps the value despite a change that was just made and that it accounts for. */
  static void keep(PDDoc doc, const void* key) {
    documentPart<UntilChange>(*doc, key).changeCount_ = doc->kel->changeCount;
  }

 private:
  Value value_ = {};
  uint64_t changeCount_ = 0;
};

}  // namespace tovk
