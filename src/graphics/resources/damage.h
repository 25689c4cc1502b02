/* Faults in a resource that leave its meaning plain, such as a lookup table that is a few bytes short. */
#pragma once

#include "tovk/bx.h"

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

}  // namespace tovk
