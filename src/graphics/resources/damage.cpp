#include "graphics/resources/damage.h"

#include "graphics/interpreter/machine.h"
#include "graphics/state.h"
#include "objects/accessors.h"

namespace tovk {
namespace {

struct FailedResource : CachedRes {
  explicit FailedResource(BXErrorCode error) : error(error) {}
  const BXErrorCode error;
};

/* Returns the key under which a failure to build a resource is cached until the end of the run. */
CacheKey failureKey(CacheKey key, const IPMachine& machine) {
  key.kind += atoms::last;
  key.context = &machine.topContext();
  return key;
}

}  // namespace

void raiseIfDamaged(const CacheKey& key) {
  if (const IPMachine* machine = graphicsState().runningMachine)
    if (const CachedRes* failed = CachedResLookup(failureKey(key, *machine)))
      BXRaise(static_cast<const FailedResource*>(failed)->error);
}

void rememberAndRaise(const CacheKey& key, BXErrorCode error) {
  /* A nesting error is not cached: the same resource may be valid at a shallower depth. */
  if (const IPMachine* machine = graphicsState().runningMachine;
      machine && isDamage(error) && error != err::badNestedContent)
    CachedResInsert(failureKey(key, *machine), *makeResource<FailedResource>(error));
  BXRaise(error);
}

void reportDamage(BXErrorCode code) {
  IPMachine* machine = graphicsState().runningMachine;
  require(machine, code);
  machine->ReportError(code);
}

void noteDamage(BXErrorCode code) {
  IPMachine* machine = graphicsState().runningMachine;
  if (machine && machine->callbacks.errorProc) machine->ReportError(code);
}

void readNumbersOver(std::span<float> values, KelObj array) {
  const int32_t length = KelArrayLength(array), wanted = static_cast<int32_t>(values.size());
  expect(length == wanted, err::arrayBounds2);
  for (int32_t i = 0; i < std::min(length, wanted); ++i) values[i] = KelFloatValue(KelArrayGet(array, i));
}

}  // namespace tovk
