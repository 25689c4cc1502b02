/* Draws a JBIG2 text region: symbols of the dictionaries, placed one after the other in strips. */
#include <bit>

#include "filters/codecs/jbig2/regions.h"

namespace tovk {

// The width of the largest number, count - 1: 5 things need 3 bits, 8 also 3, and 9 need 4. The
// test keeps a count of 0 from wrapping around.
int JBIG2CodeLength(uint64_t count) { return count < 2 ? 0 : std::bit_width(count - 1); }

/* ---- The two ways of coding ---- */

uint32_t JBIG2TextArithmetic::stripPosition(int) { return static_cast<uint32_t>(integer(IAIT).value_or(0)); }

void JBIG2TextArithmetic::refine(const JBIG2RefinementParameters& parameters, const JBIG2Bitmap& reference,
                                 int64_t x, int64_t y, JBIG2Bitmap& bitmap) {
  JBIG2RefinementDecode(decoder_, refinement_, parameters, reference, x, y, bitmap);
}

std::optional<int32_t> JBIG2TextHuffman::integer(JBIG2Integer kind) {
  switch (kind) {
    case IAFS: return tables_.firstS->JBIG2HuffDecodeValue(in_);
    case IADS: return tables_.deltaS->JBIG2HuffDecodeValue(in_);
    case IADT: return tables_.deltaT->JBIG2HuffDecodeValue(in_);
    case IARDW: return tables_.refinedWidth->JBIG2HuffDecodeValue(in_);
    case IARDH: return tables_.refinedHeight->JBIG2HuffDecodeValue(in_);
    case IARDX: return tables_.refinedX->JBIG2HuffDecodeValue(in_);
    case IARDY: return tables_.refinedY->JBIG2HuffDecodeValue(in_);
    // Strip positions and refinement flags are plain bits here, read by methods of their own, so
    // no other kind has a table.
    default: throw JBIG2Error::damaged;
  }
}

uint32_t JBIG2TextHuffman::symbol() {
  if (!tables_.symbols) return in_.bits(tables_.symbolCodeLength);
  return static_cast<uint32_t>(tables_.symbols->JBIG2HuffDecodeSymbol(in_).low);
}

/* Even in a Huffman-coded region, a refinement is coded arithmetically, in a block of bytes preceded by
 * its size. */
void JBIG2TextHuffman::refine(const JBIG2RefinementParameters& parameters, const JBIG2Bitmap& reference,
                              int64_t x, int64_t y, JBIG2Bitmap& bitmap) {
  int32_t size = tables_.refinedSize->JBIG2HuffDecodeValue(in_).value_or(-1);
  require(size >= 0, JBIG2Error::damaged);
  // Each refined instance starts a new arithmetic decoder, but refinement_ is shared, so what the
  // contexts have learned carries over to the next one.
  JBIG2MqDecoder decoder(in_.block(static_cast<size_t>(size)));
  JBIG2RefinementDecode(decoder, refinement_, parameters, reference, x, y, bitmap);
}

/* ---- The region ---- */

namespace {

/* Positions may lie far outside the region, but must not overflow. */
int64_t checked(int64_t position) {
  // Callers add 32-bit numbers to an already checked position in 64 bits, so the sum itself cannot
  // wrap before this test.
  require(position >= INT32_MIN && position <= INT32_MAX, JBIG2Error::damaged);
  return position;
}

/* Decodes a refined instance of `symbol`. */
JBIG2Bitmap refineInstance(JBIG2Budget& budget, JBIG2TextSource& source,
                           const JBIG2RefinementParameters& parameters, const JBIG2Bitmap& symbol) {
  const int64_t deltaWidth = inBand(source.integer(IARDW)), deltaHeight = inBand(source.integer(IARDH));
  // Half of the growth goes before the old symbol, rounded down: a difference of 5 moves it by 2,
  // one of -5 by -3. The coded offset is added to that.
  const int64_t x = (deltaWidth >> 1) + inBand(source.integer(IARDX));
  const int64_t y = (deltaHeight >> 1) + inBand(source.integer(IARDY));
  const int64_t width = symbol.width + deltaWidth, height = symbol.height + deltaHeight;
  require(width >= 0 && width <= INT32_MAX && height >= 0 && height <= INT32_MAX, JBIG2Error::damaged);
  JBIG2Bitmap refined =
      JBIG2BitmapCreate(budget, static_cast<uint32_t>(width), static_cast<uint32_t>(height));
  budget.spendRefinement(refined.width, refined.height);
  source.refine(parameters, symbol, x, y, refined);
  return refined;
}

}  // namespace

// With `used`, the whole region is still decoded, refinements included, because each number's
// place in the stream depends on those before it. `used` must already have an element for each
// symbol.
void JBIG2TextRegionDecode(JBIG2Budget& budget, JBIG2TextSource& source,
                           const JBIG2TextParameters& parameters, std::span<const JBIG2Symbol> symbols,
                           JBIG2Bitmap& bitmap, Vector<bool>* used) {
  using Parameters = JBIG2TextParameters;
  const Parameters::Corner corner = parameters.corner;
  const bool transposed = parameters.transposed;
  const bool right = corner == Parameters::topRight || corner == Parameters::bottomRight;
  const bool bottom = corner == Parameters::bottomLeft || corner == Parameters::bottomRight;
  /* Whether the reference corner is at the symbol's far end along the line of text. */
  const bool cornerIsLast = transposed ? bottom : right;
  const int64_t strips = int64_t{1} << parameters.logStrips;

  /* The coordinate S runs along the line of text, and T across it; both are in pixels of the region. */
  int64_t stripT = -inBand(source.integer(IADT)) * strips, firstS = 0;
  // The inner loop does the counting. Each strip holds at least one instance, so every round of
  // this loop makes progress or throws.
  for (uint32_t instance = 0; instance < parameters.instances;) {
    // T advances in whole strips: with logStrips 2, a difference of 3 means 12 pixels.
    stripT = checked(stripT + inBand(source.integer(IADT)) * strips);
    // Relative to the first symbol of the previous strip, not to its last.
    firstS = checked(firstS + inBand(source.integer(IAFS)));
    int64_t s = firstS;
    for (bool first = true;; first = false) {
      if (!first) {
        // Also read after the region's last instance, where it must be out of band; any other
        // value fails the count below.
        std::optional<int32_t> distance = source.integer(IADS);
        if (!distance) break;
        s = checked(s + *distance + parameters.spacing);
      }
      require(instance++ < parameters.instances, JBIG2Error::damaged);
      budget.spendStep();
      int64_t t = stripT + (strips > 1 ? source.stripPosition(parameters.logStrips) : 0);
      uint32_t id = source.symbol();
      require(id < symbols.size(), JBIG2Error::damaged);
      const JBIG2Bitmap* symbol = symbols[id].get();
      // Declared outside the `if`, since `symbol` may point to it until the drawing is done.
      JBIG2Bitmap refined;
      if (parameters.refines && source.refined()) {
        refined = refineInstance(budget, source, parameters.refinement, *symbol);
        symbol = &refined;
      }
      const int64_t length = (transposed ? symbol->height : symbol->width) - int64_t{1};
      // S moves over the symbol before drawing if the corner is at the far end, otherwise after
      // it; either way it ends on the symbol's last pixel. From S = 100, a width of 10 leads to
      // 109, and for a right corner x goes back by 9 to 100.
      if (cornerIsLast) s = checked(s + length);
      if (used) {
        (*used)[id] = true;
      } else {
        int64_t x = transposed ? t : s, y = transposed ? s : t;
        if (right) x -= symbol->width - int64_t{1};
        if (bottom) y -= symbol->height - int64_t{1};
        budget.spend((symbol->stride + 1) * symbol->height);
        JBIG2BitmapCompose(bitmap, *symbol, x, y, parameters.how);
      }
      if (!cornerIsLast) s = checked(s + length);
    }
  }
}

}  // namespace tovk
