/* Faults in a resource that leave its meaning plain, such as a lookup table that is a few bytes short. */
#pragma once

#include <span>

#include "support/errors.h"
#include "tovk/kel.h"

namespace tovk {

/* While content runs, reports `code` as a fault of that content and returns; the caller goes on with a sound
 * default. At any other time, and in a run without an error callback, raises it. */
void reportDamage(BXErrorCode code);

/* The same, but never raises: for faults whose remedy the standard itself names. */
void noteDamage(BXErrorCode code);

/* Returns `condition`, after reporting `code` when it is false. */
inline bool expect(bool condition, BXErrorCode code) {
  if (!condition) reportDamage(code);
  return condition;
}

/* Runs a step that a resource can do without; damage that it raises is reported. */
template <class Step>
void optionally(Step&& step) {
  if (const BXErrorCode code = unlessDamaged(step)) reportDamage(code);
}

/* Reads an array of exactly as many numbers as `values` holds. Another length is damage: surplus elements are
 * ignored, and missing ones keep the value that they have. Raises when it is no array of numbers. */
void readNumbersOver(std::span<float> values, KelObj array);

}  // namespace tovk
