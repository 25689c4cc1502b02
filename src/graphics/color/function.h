/* PDF functions as cached resources. This is the one reader of function objects; the graphics layer
 * evaluates what it builds. */
#pragma once

#include "frame/bindings/qel.h"
#include "graphics/resources/resource.h"

namespace tovk {

class Function;

/* Builds a function from a dictionary, a stream, or one of these names: Identity, Default, and those of the
 * predefined spot functions. Raises err::invalidFunction, or the object layer's error for an entry of the
 * wrong type. */
Resource<Function> FunctionResCreate(KelObj object);

class Function : public CachedRes {
 public:
  static constexpr BXAtom kind = atoms::Function;
  static constexpr auto create = FunctionResCreate;

  Function(CQELFunction function, BXAtom name);
  size_t memorySize() const override;

  const CQELFunction function; /* never empty; its `type` is sampled, exponential, stitching or calculator */
  /* The PDF name that the function was made from. Every identity function has the name Identity; other
   * functions that were not made from a name have BXAtomNull. */
  const BXAtom name;
};

/* Returns the graphics layer's function; empty for an empty handle. */
inline CQELFunction functionOf(const Resource<Function>& resource) {
  return resource ? resource->function : CQELFunction();
}

/* Reads a function of one input and one output, both from 0 to 1. Raises err::invalidFunction for others. */
Resource<Function> readTransferFunction(KelObj object);

/* Whether `function` is an exponential function that is the identity on [0, 1]. */
bool IsIdentityFunction(const qel::Function& function);

/* Reads `count` pairs of numbers. Returns an empty vector when the array has another length, or when
 * `checkOrder` is set and a pair descends. Raises when `array` is not an array of numbers. */
std::vector<qel::Interval> ReadRangePairs(int count, KelObj array, bool checkOrder);

/* Whether `bits` is a valid sample width (1, 2, 4, 8, 12, 16, 24 or 32) and at most `most`. */
bool isSampleWidth(int bits, int most);

/* Returns the function that gives 0 for every input: the default black generation and undercolor removal. */
CQELFunction zeroFunction();
/* Returns the function x^gamma, where gamma is the blending gamma of the preferences; empty when gamma is
 * 1. */
CQELFunction gammaFunction();

/* Removes the resource of that `kind` for `object` from the cache. Has C linkage because plug-ins call it
 * through a function table. */
extern "C" void PDRemoveCachedResource(uintptr_t unused, KelObj object, BXAtom kind);

}  // namespace tovk
