/* Reporting of recoverable errors in a resource, such as a lookup table that is a few bytes short. */
#pragma once

#include <span>

#include "support/errors.h"
#include "tovk/kel.h"

namespace tovk {

/* While content runs, reports `code` as an error of that content and returns; the caller goes on with a
 * default. At any other time, and in a run without an error callback, raises `code`. */
void reportDamage(BXErrorCode code);

/* As reportDamage, but never raises. For errors whose handling the PDF standard prescribes. */
void noteDamage(BXErrorCode code);

/* Returns `condition`, after reporting `code` when it is false. */
inline bool expect(bool condition, BXErrorCode code) {
  if (!condition) reportDamage(code);
  return condition;
}

/* Runs a step that is not essential to the resource. A damaged-file error from it goes to reportDamage. */
template <class Step>
void optionally(Step&& step) {
  if (const BXErrorCode code = unlessDamaged(step)) reportDamage(code);
}

/* Reads an array of numbers into `values`. A different length goes to reportDamage; surplus elements are
 * then ignored, and values without an element stay unchanged. Raises when `array` is not an array of
 * numbers. */
void readNumbersOver(std::span<float> values, KelObj array);

}  // namespace tovk
