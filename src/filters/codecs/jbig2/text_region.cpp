#include <bit>

#include "filters/codecs/jbig2/regions.h"

namespace tovk {

int JBIG2CodeLength(uint64_t count) { return count < 2 ? 0 : std::bit_width(count - 1); }

/* ---- The two ways of coding ---- */

uint32_t JBIG2TextArithmetic::stripPosition(int) { return static_cast<uint32_t>(integer(IAIT).value_or(0)); }

void JBIG2TextArithmetic::refine(const JBIG2RefinementParameters& parameters, const JBIG2Bitmap& reference,
                                 int64_t x, int64_t y, JBIG2Bitmap& bitmap) {
  JBIG2RefinementDecode(decoder_, refinement_, parameters, reference, x, y, bitmap);
}

std::optional<int32_t> JBIG2TextHuffman::integer(JBIG2Integer kind) {
  switch (kind) {
    case IAFS: return tables_.firstS->decode(in_);
    case IADS: return tables_.deltaS->decode(in_);
    case IADT: return tables_.deltaT->decode(in_);
    case IARDW: return tables_.refinedWidth->decode(in_);
    case IARDH: return tables_.refinedHeight->decode(in_);
    case IARDX: return tables_.refinedX->decode(in_);
    case IARDY: return tables_.refinedY->decode(in_);
    default: throw JBIG2Error::damaged;
  }
}

uint32_t JBIG2TextHuffman::symbol() {
  if (!tables_.symbols) return in_.bits(tables_.symbolCodeLength);
  return static_cast<uint32_t>(tables_.symbols->decodeLine(in_).low);
}

/* Even in a Huffman-coded region, a refinement is coded arithmetically, in a block of bytes preceded by
 * its size. */
void JBIG2TextHuffman::refine(const JBIG2RefinementParameters& parameters, const JBIG2Bitmap& reference,
                              int64_t x, int64_t y, JBIG2Bitmap& bitmap) {
  int32_t size = tables_.refinedSize->decode(in_).value_or(-1);
  require(size >= 0, JBIG2Error::damaged);
  JBIG2MqDecoder decoder(in_.block(static_cast<size_t>(size)));
  JBIG2RefinementDecode(decoder, refinement_, parameters, reference, x, y, bitmap);
}

/* ---- The region ---- */

namespace {

int32_t inBand(std::optional<int32_t> value) {
  require(value.has_value(), JBIG2Error::damaged);
  return *value;
}

/* Positions may lie far outside the region, but must not overflow. */
int64_t checked(int64_t position) {
  require(position >= INT32_MIN && position <= INT32_MAX, JBIG2Error::damaged);
  return position;
}

}  // namespace

void JBIG2TextRegionDecode(JBIG2Budget& budget, JBIG2TextSource& source,
                           const JBIG2TextParameters& parameters, std::span<const JBIG2Symbol> symbols,
                           JBIG2Bitmap& bitmap, Vector<bool>* used) {
  using Parameters = JBIG2TextParameters;
  const Parameters::Corner corner = parameters.corner;
  const bool transposed = parameters.transposed;
  const bool right = corner == Parameters::topRight || corner == Parameters::bottomRight;
  const bool bottom = corner == Parameters::bottomLeft || corner == Parameters::bottomRight;
  const bool cornerIsLast =
      transposed ? bottom : right; /* the reference corner is at the symbol's far end along the line */
  const int64_t strips = int64_t{1} << parameters.logStrips;

  /* The coordinate S runs along the line of text, and T across it; both are in pixels of the region. */
  int64_t stripT = -inBand(source.integer(IADT)) * strips, firstS = 0;
  for (uint32_t instance = 0; instance < parameters.instances;) {
    stripT = checked(stripT + inBand(source.integer(IADT)) * strips);
    firstS = checked(firstS + inBand(source.integer(IAFS)));
    int64_t s = firstS;
    for (bool first = true;; first = false) {
      if (!first) {
        std::optional<int32_t> distance = source.integer(IADS);
        if (!distance) break;
        s = checked(s + *distance + parameters.spacing);
      }
      require(instance++ < parameters.instances, JBIG2Error::damaged);
      int64_t t = stripT + (strips > 1 ? source.stripPosition(parameters.logStrips) : 0);
      uint32_t id = source.symbol();
      require(id < symbols.size(), JBIG2Error::damaged);
      const JBIG2Bitmap* symbol = symbols[id].get();
      JBIG2Bitmap refined;
      if (parameters.refines && source.refined()) {
        int64_t widthMore = inBand(source.integer(IARDW)), heightMore = inBand(source.integer(IARDH));
        int64_t x = (widthMore >> 1) + inBand(source.integer(IARDX));
        int64_t y = (heightMore >> 1) + inBand(source.integer(IARDY));
        int64_t width = symbol->width + widthMore, height = symbol->height + heightMore;
        require(width >= 0 && width <= INT32_MAX && height >= 0 && height <= INT32_MAX, JBIG2Error::damaged);
        refined = JBIG2BitmapCreate(budget, static_cast<uint32_t>(width), static_cast<uint32_t>(height));
        source.refine(parameters.refinement, *symbol, x, y, refined);
        symbol = &refined;
      }
      const int64_t length = (transposed ? symbol->height : symbol->width) - int64_t{1};
      if (cornerIsLast) s = checked(s + length);
      if (used) {
        (*used)[id] = true;
      } else {
        int64_t x = transposed ? t : s, y = transposed ? s : t;
        if (right) x -= symbol->width - int64_t{1};
        if (bottom) y -= symbol->height - int64_t{1};
        budget.spend(64 + uint64_t{symbol->width} * symbol->height / 8);
        JBIG2BitmapCompose(bitmap, *symbol, x, y, parameters.how);
      }
      if (!cornerIsLast) s = checked(s + length);
    }
  }
}

}  // namespace tovk
