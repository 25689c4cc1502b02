#include "graphics/images/inline_image.h"

#include "objects/type_tests.h"

namespace tovk {
namespace {

/* Returns the color space of an inline image. An array has already been validated, when the geometry was
 * read, as Indexed over a device space. */
Resource<ColorSpace> ResolveColorSpace(KelObj value, KelObj namedSpace) {
  if (const BXAtom device = inlineDeviceSpace(value); device != BXAtomNull) return namedColorSpace(device);
  if (isName(value)) {
    require(!isNull(namedSpace), err::badColorSpace);
    return Resource<ColorSpace>(namedSpace);
  }
  const Resource<ColorSpace> base = namedColorSpace(inlineDeviceSpace(KelArrayGet(value, 1)));
  const int entries = KelIntegerValue(KelArrayGet(value, 2)) + 1;
  const std::string_view table = stringBytes(KelArrayGet(value, 3)).substr(0, entries * base->components());
  const CQELColorSpace indexed = QELNewIndexedColorSpace(
      base->space, std::vector<uint8_t>(table.begin(), table.end()), entries, base->components());
  require(static_cast<bool>(indexed), err::badColorSpace);
  return makeResource<IndexedCS>(indexed, base);
}

/* Returns the number of rows to allocate: all of them if only a few bytes are missing (these become
 * zeros), else only the rows with data, so that a false Height cannot exhaust memory. */
int rowsToHold(const InlineImageData& data) {
  constexpr uint64_t mostZeros = 4096;
  const ImageGeometry& geometry = data.geometry;
  if (geometry.dataLength - data.samples.size() <= mostZeros) return geometry.height;
  require(data.samples.size() >= geometry.bytesPerRow, err::imageDataShort);
  return static_cast<int>(data.samples.size() / geometry.bytesPerRow);
}

class InlineColorImage final : public InlineImage {
 public:
  InlineColorImage(KelObj dict, KelObj namedSpace, const InlineImageData& data) : InlineImage(dict, data) {
    SetColorSpace(ResolveColorSpace(inlineImageEntry(dict, atoms::ColorSpace), namedSpace));
    require(colorSpace->components() == geometry.components, err::badColorSpace);
    readIntent(KelDictGet(dict, atoms::Intent));
    takeSamples(dict, data);
  }
};

class InlineImageMask final : public InlineImage {
 public:
  InlineImageMask(KelObj dict, const InlineImageData& data) : InlineImage(dict, data) {
    imageMask = isOpacity = true;
    takeSamples(dict, data);
  }
};

}  // namespace

std::shared_ptr<InlineImage> InlineImageCreate(KelObj dict, KelObj namedSpace, const InlineImageData& data) {
  if (isInlineImageMask(dict)) return std::make_shared<InlineImageMask>(dict, data);
  return std::make_shared<InlineColorImage>(dict, namedSpace, data);
}

InlineImage::InlineImage(KelObj dict, const InlineImageData& data) {
  sourceBitsPerComponent = data.geometry.bitsPerComponent;
  geometry = data.geometry.withSamples(std::min(sourceBitsPerComponent, 8), data.geometry.components);
  interpolate = asBoolean(inlineImageEntry(dict, atoms::Interpolate)).value_or(false);
}

void InlineImage::takeSamples(KelObj dict, const InlineImageData& data) {
  ReadDecode(inlineImageEntry(dict, atoms::Decode));

  qel::Image::Parts parts = imageParts();
  parts.bounds.y1 = rowsToHold(data);
  parts.buffer = CTAVSharedBuff(geometry.bytesPerRow * parts.bounds.y1);
  require(static_cast<bool>(parts.buffer), err::outOfMemory);
  const size_t sampleBytes = sourceBitsPerComponent > 8 ? 2 : 1; /* only the high byte is kept */
  const size_t count = std::min(data.samples.size() / sampleBytes, parts.buffer.size());
  uint8_t* out = parts.buffer.data();
  for (size_t i = 0; i < count; ++i) out[i] = data.samples[i * sampleBytes];
  makeImage(std::move(parts));
}

}  // namespace tovk
