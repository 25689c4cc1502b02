#include "frame/configuration.h"

#include "support/atoms.h"
#include "support/errors.h"
#include "support/memory.h"
#include "support/thread_block.h"

namespace tovk {

struct ConfigurationState : BXAlloc {
  Map<BXAtom, uintptr_t> values;
};

void configurationInit() {
  static const char product[] = "Zemra Tovk Library";
  block().configuration = new ConfigurationState;
  BXSetConfiguration(atoms::CanEdit, 1);
  BXSetConfiguration(atoms::Product, reinterpret_cast<uintptr_t>(product));
  BXSetConfiguration(atoms::Variation, reinterpret_cast<uintptr_t>(product));
}

void configurationTerm() {
  delete block().configuration;
  block().configuration = nullptr;
}

void BXSetConfiguration(BXAtom key, uintptr_t value) { block().configuration->values[key] = value; }

}  // namespace tovk

using namespace tovk;

uintptr_t BXGetConfiguration(BXAtom key) {
  if (!threadBlock) return UINTPTR_MAX;
  const auto& values = block().configuration->values;
  auto found = values.find(key);
  return found == values.end() ? UINTPTR_MAX : found->second;
}
