/* Limits the time that a page may take to what its file can ask for.
 *
 * Thirty forms that each draw the next one twice make a billion runs from a few kilobytes; patterns, soft
 * masks and Type 3 glyphs can do the same, and well compressed content needs not even them. So each page has
 * a budget: a fixed part, which is ample for any page of a small file, and more for each byte that the
 * document holds. All work is charged, for what it costs: operators, text, the lengths and areas that are
 * painted, images, and the building of large resources. A unit is roughly ten nanoseconds, but the count
 * depends neither on the clock nor on the resolution. */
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
/* An image that the cache holds is only scaled. A bilevel sample takes a part of the time. */
inline constexpr double ofDecodedSample = 1, ofCachedSample = 10.0 / 32, bilevelPart = 1.0 / 8;
inline constexpr double ofFault = 512;
inline constexpr double ofBuiltByte = 1.0 / 4;   /* of a large resource */
inline constexpr double ofMeshByte = 2;          /* of a shading's data, for each use */
inline constexpr double ofFunctionStep = 2;      /* see graphics::Function::cost */
inline constexpr double printingFactor = 2;      /* for the samples of an image, which are encoded again */
inline constexpr double ofSampleStep = 1.0 / 10; /* the same step, for each sample of an image */
/* Multiplies costs while recording, since a display list takes memory for every operator. */
inline constexpr double recordingFactor = 8;

/* The costs of covering the whole page. */
inline constexpr double ofPlainPaint = 1 << 14;   /* an opaque color, or a clip */
inline constexpr double ofLongLine = 1 << 14;     /* a line from one corner to the opposite one */
inline constexpr double ofAlpha = 1 << 16;        /* transparency in the Normal blend mode */
inline constexpr double ofComplexPaint = 1 << 18; /* an image, a shading, a pattern or a group */
/* A turned image, a knockout group and what is in it, and most blend modes. */
inline constexpr double ofSlowPaint = 1 << 20;
/* The blend modes Hue, Saturation, Color and Luminosity, and a group in a knockout group. */
inline constexpr double ofSlowestPaint = 1 << 22;

/* Transparency is flattened for a printer, in a finer resolution than that of a screen. */
inline constexpr double flatteningFactor = 8;

/* A function-based shading, for each step of its functions, and with very many of them. */
inline constexpr double ofStepOnPage = 1 << 15, ofManySteps = 1 << 27;

/* The cost of one run of `content`, excluding what it paints. */
inline double ofRunning(const CompiledContent& content) {
  return ofEntering + ofOperator * content.instructions.size() + ofSegment * content.segments.size() +
         ofTextByte * content.bytes.size();
}

}  // namespace cost

class RunBudget {
 public:
  /* Without `printing`, it grows less with the size of the document: see cost::flatteningFactor. */
  explicit RunBudget(KelDoc doc, bool printing = false);
  /* Notes that the image is painted. Returns whether that is the first time on this page. */
  bool isFirst(KelObj image) { return images_.insert(KelObjIdentity(image)).second; }
  /* Returns false once the budget is used up. */
  bool spend(double units) { return (left_ -= units) >= 0; }
  bool isUsedUp() const { return left_ < 0; }

  /* What the areas of annotations are parts of, in square points. */
  static constexpr double usualPage = 612 * 792;
  double page = usualPage;

 private:
  double left_;
  HashSet<uint64_t> images_;
};

}  // namespace tovk
