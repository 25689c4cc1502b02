/* Limits the time spent on content that is run repeatedly.
 *
 * Thirty forms that each draw the next one twice make a billion runs from a few kilobytes; patterns, soft
 * masks and Type 3 glyphs can do the same. So each page has a budget. The first run of a stream is free,
 * since its cost is proportional to its size. Every further run is charged for its operators and for the
 * area that it paints, and so is painting an image or building a large resource again. A unit is roughly ten
 * nanoseconds, but the count depends neither on the clock nor on the resolution. */
#pragma once

#include "graphics/interpreter/compiler/compiled_content.h"
#include "objects/value.h"
#include "support/limits.h"

namespace tovk {

namespace cost {

/* Costs in budget units. ofEntering is for starting a form, a glyph, a pattern cell or a soft mask. */
inline constexpr double ofEntering = 256;
inline constexpr double ofOperator = 4;
inline constexpr double ofSegment = 32;
inline constexpr double ofTextByte = 32;
inline constexpr double ofParsedByte = 1;
inline constexpr double ofImageSample = 10.0 / 32, ofDecodedSample = 1;
inline constexpr double ofFault = 512;
inline constexpr double ofRebuiltByte = 1.0 / 4; /* of a large resource that the cache could not keep */
/* Multiplies costs while recording, since a display list takes memory for every operator. */
inline constexpr double recordingFactor = 8;

/* The costs of covering the whole page. */
inline constexpr double ofPlainPaint = 1 << 14;   /* an opaque color, or a clip */
inline constexpr double ofComplexPaint = 1 << 18; /* an image, a shading, a pattern, or transparency */
inline constexpr double ofGroup = 1 << 18;

/* The cost of one run of `content`, excluding the area that it paints. */
inline double ofRunning(const CompiledContent& content) {
  return ofEntering + ofOperator * content.instructions.size() + ofSegment * content.segments.size() +
         ofTextByte * content.bytes.size();
}

}  // namespace cost

class RunBudget {
 public:
  /* Notes a run of the stream `object`, or that the resource of that `kind` was built for `object`. Returns
   * whether that had happened before. */
  bool isRepeated(KelObj object, BXAtom kind = BXAtomNull) {
    constexpr int identityBits = 48;
    return !done_.insert(KelObjIdentity(object) | uint64_t{kind} << identityBits).second;
  }
  /* Returns false once the budget is used up. */
  bool spend(double units) { return (left_ -= units) >= 0; }

 private:
  HashSet<uint64_t> done_;
  double left_ = limits::repeatedWork;
};

}  // namespace tovk
