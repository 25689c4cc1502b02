#include "graphics/images/image.h"

#include "graphics/interpreter/graphics_state.h"
#include "graphics/resources/damage.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

/* The two ranges that map the samples of an image mask to opacity. */
constexpr qel::Interval zeroPaints{1, 0}, onePaints{0, 1};

/* Reads `count` pairs of numbers from the start of the array; empty unless there are that many. */
std::vector<qel::Interval> readPairs(KelObj array, int count) {
  std::vector<qel::Interval> pairs;
  for (int i = 0; i < count && lengthOf(array) >= 2 * count; ++i) {
    const auto low = asNumber(KelArrayGet(array, 2 * i)), high = asNumber(KelArrayGet(array, 2 * i + 1));
    if (!low || !high) return {};
    pairs.push_back({static_cast<float>(*low), static_cast<float>(*high)});
  }
  return pairs;
}

}  // namespace

void Image::SetOnPort(uint32_t paintFlags, bool alphaIsShape, qel::Port& port) const {
  const qel::Matrix imageMatrix = ImageUnitSquareMatrix(geometry.width, geometry.height);
  const CQELPaint paint = QELNewImageServer(image, imageMatrix, paintFlags);
  require(static_cast<bool>(paint), err::badImage);
  if (isOpacity)
    port.SetAlphaServer(paint, {}, alphaIsShape || imageMask);
  else
    port.SetColorServer(paint, {}, alphaIsShape);
}

void Image::SetColorSpace(Resource<ColorSpace> space) {
  require(space->Family() != atoms::Pattern, err::badImage);
  colorSpace = std::move(space);
}

void Image::ReadDecode(KelObj array) {
  if (!isNull(array)) {
    decode = readPairs(array, geometry.components);
    hasDecode = expect(!decode.empty(), err::badDecode);
    if (hasDecode && imageMask) expect(decode[0] == zeroPaints || decode[0] == onePaints, err::badDecode);
  }
  if (imageMask)
    decode = {hasDecode && decode[0].low > decode[0].high ? onePaints : zeroPaints};
  else if (!hasDecode && colorSpace->Family() == atoms::Indexed)
    decode = {{0, static_cast<float>((1 << geometry.bitsPerComponent) - 1)}};
  else if (!hasDecode)
    decode = colorSpace->DefaultDecode();
}

void Image::readIntent(KelObj name) {
  if (isName(name)) intent = RenderIntentFromName(KelNameValue(name));
}

qel::Image::Parts Image::imageParts() const {
  return {.space = isOpacity ? deviceColorSpace(1)->space : colorSpace->space,
          .bounds = {0, 0, geometry.width, geometry.height},
          .bitsPerPixel = geometry.bitsPerPixel(),
          .decode = decode,
          .isStencil = imageMask};
}

void Image::makeImage(qel::Image::Parts parts) {
  image = QELNewImage(std::move(parts));
  require(static_cast<bool>(image), err::badImage);
}

}  // namespace tovk
