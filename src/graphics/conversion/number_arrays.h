/* Helpers that store graphics-layer numbers in a dictionary as direct arrays of reals. */
#pragma once

#include <span>

#include "frame/bindings/qel.h"
#include "objects/accessors.h"

namespace tovk {

/* Writes nothing when there are no numbers. */
inline void putNumbers(KelObj dict, BXAtom key, std::span<const float> numbers) {
  if (!numbers.empty())
    KelDictPutFloatArray(KelObjGetDoc(dict), dict, key, numbers.data(), static_cast<int32_t>(numbers.size()));
}

inline void putNumbers(KelObj dict, BXAtom key, std::initializer_list<double> numbers) {
  putNumbers(dict, key, Vector<float>(numbers.begin(), numbers.end()));
}

/* Returns the low and the high end of each interval, one after the other. */
inline Vector<float> MakeFloatPairList(const std::vector<qel::Interval>& pairs) {
  Vector<float> numbers;
  for (qel::Interval pair : pairs) numbers.insert(numbers.end(), {pair.low, pair.high});
  return numbers;
}

inline void putPairs(KelObj dict, BXAtom key, const std::vector<qel::Interval>& pairs) {
  putNumbers(dict, key, MakeFloatPairList(pairs));
}

}  // namespace tovk
