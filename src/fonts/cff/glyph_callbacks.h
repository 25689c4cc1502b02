/* The interface between producers and consumers of glyph outlines. A producer makes these calls for one glyph
 * after the other. Coordinates are absolute, in font units. An error raised by a callback ends the series. */
#pragma once

#include <array>

#include "fonts/cff/description.h"

namespace tovk {

struct GlyphPoint {
  double x = 0, y = 0;
};

enum StemFlags : uint8_t {
  stemVertical = 1,
  stemCounterOnly = 2, /* the stem is in a counter mask, but not among the current hints */
  stemCounterToo = 4,  /* the stem is a hint, and one of three evenly spaced stems (hstem3 or vstem3) */
  stemNewHints = 8,    /* the first stem of a set that replaces the hints so far */
  stemNewCounters = 16 /* the first stem of a new counter mask */
};

class GlyphCallbacks {
 public:
  /* How much of a glyph the consumer wants. */
  enum Extent { outline, widthOnly, nothing };

  virtual ~GlyphCallbacks() = default;
  virtual Extent Begin(const FontGlyphInfo& /*info*/) { return outline; }
  virtual void Width(double /*width*/) {}
  virtual void Move(GlyphPoint /*to*/) {}
  virtual void Line(GlyphPoint /*to*/) {}
  virtual void Curve(GlyphPoint /*control1*/, GlyphPoint /*control2*/, GlyphPoint /*to*/) {}
  /* Two curves that are drawn as a straight line if they deviate from it by less than `depth` hundredths
   * of a pixel. */
  virtual void Flex(double /*depth*/, const std::array<GlyphPoint, 6>& p) {
    Curve(p[0], p[1], p[2]);
    Curve(p[3], p[4], p[5]);
  }
  virtual void Stem(uint8_t /*flags*/, double /*edge*/, double /*otherEdge*/) {}
  virtual void NoStems() {}    /* an empty hint mask */
  virtual void NoCounters() {} /* an empty counter mask */
  /* An accented glyph. `base` and `accent` are the StandardEncoding codes of its components, and `offset`
   * is the accent's origin relative to the glyph's. */
  virtual void Accented(GlyphPoint /*offset*/, uint8_t /*base*/, uint8_t /*accent*/) {}
  virtual void End() {}
};

}  // namespace tovk
