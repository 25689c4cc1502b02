/* How glyphs travel: whoever has outlines calls these for one glyph after the other, whoever wants them
 * derives from this. Coordinates are absolute, in the font's own units. An error that a call raises ends the
 * whole journey. */
#pragma once

#include <array>

#include "fonts/cff/description.h"

namespace tovk {

struct GlyphPoint {
  double x = 0, y = 0;
};

/* What a stem hint is. */
enum StemFlags : uint8_t {
  stemVertical = 1,
  stemCounterOnly = 2, /* belongs to a group of counters, and is no hint for the outline now */
  stemCounterToo = 4,  /* one of three evenly spaced stems */
  stemNewHints = 8,    /* first of a set that replaces the hints so far */
  stemNewCounters = 16 /* first of another group of counters */
};

class GlyphCallbacks {
 public:
  enum Wish { outline, widthOnly, nothing };

  virtual ~GlyphCallbacks() = default;
  virtual Wish Begin(const FontGlyphInfo&) { return outline; }
  virtual void Width(double) {}
  virtual void Move(GlyphPoint) {}
  virtual void Line(GlyphPoint) {}
  virtual void Curve(GlyphPoint, GlyphPoint, GlyphPoint) {}
  /* Two curves that are shown as a line where their depth is less than so many hundredths of a pixel. */
  virtual void Flex(double /*depth*/, const std::array<GlyphPoint, 6>& p) {
    Curve(p[0], p[1], p[2]);
    Curve(p[3], p[4], p[5]);
  }
  virtual void Stem(uint8_t /*flags*/, double /*edge*/, double /*otherEdge*/) {}
  virtual void NoStems() {}    /* the stems so far count no longer, and no others do */
  virtual void NoCounters() {} /* a group of counters without any */
  /* A glyph made of two others, by their codes in the standard encoding. */
  virtual void Accented(GlyphPoint /*offset*/, uint8_t /*base*/, uint8_t /*accent*/) {}
  virtual void End() {}
};

}  // namespace tovk
