/* The value of a string object: its bytes, decrypted. */
#pragma once

#include <string_view>

#include "objects/entry.h"
#include "support/memory.h"

namespace tovk {

struct KelStringRec final : KelValueRec {
  explicit KelStringRec(std::string_view bytes = {}) : text(bytes) {}
  int64_t memorySize() const override { return static_cast<int64_t>(text.size()) + 44; }
  void save(BXStmRec& target) const override;
  void restore(BXStmRec& source) override;

  String text;
};

/* The bytes of a string object, as KelStringValue gives them. */
std::string_view KelStringValueAsView(KelObj obj);

}  // namespace tovk
