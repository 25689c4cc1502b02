#include "graphics/images/converters.h"

#include <cstring>

#include "frame/bindings/umv.h"
#include "graphics/color/profiles.h"
#include "objects/images/error_codes.h"

namespace tovk {
namespace {

constexpr size_t chunkPixels = 1024; /* pixels that go to the color engine at a time */
constexpr size_t maxComponents = 4;

size_t componentsOf(const CQELColorProfile& profile) {
  require(static_cast<bool>(profile), err::badColorSpace);
  return static_cast<size_t>(color::channels(profile->space()));
}

const UMVBitDepthConverterInterface& bitDepthConverters() {
  const auto* converters = UMVGetBitDepthConverterInterface();
  require(converters != nullptr, err::badColorSpace);
  return *converters;
}

}  // namespace

void NarrowingConverter::Convert(const uint8_t* source, uint8_t* destination, size_t pixels) {
  const size_t samples = pixels * outputPixelBytes, step = inputPixelBytes / outputPixelBytes;
  for (size_t i = 0; i < samples; ++i) destination[i] = source[step * i];
}

YCCtoRGBConverter::YCCtoRGBConverter(uint32_t profileCode, const CQELColorProfile& destination)
    : ImageDataConverter(3, componentsOf(destination)) {
  if (const CQELColorProfile source = profileFromCode(profileCode))
    transform_ = qel::EngineTransform::make(source, destination, color::Intent::relativeColorimetric);
  require(static_cast<bool>(transform_), err::badColorSpace);
}

void YCCtoRGBConverter::Convert(const uint8_t* source, uint8_t* destination, size_t pixels) {
  transform_->row(source, destination, checkedCast<int>(pixels));
}

MetaImageConverter::MetaImageConverter(const CQELColorProfile& source, const CQELColorProfile& destination)
    : MetaImageConverter(source, destination, 2) {}

MetaImageConverter::MetaImageConverter(const CQELColorProfile& source, const CQELColorProfile& destination,
                                       size_t sampleBytes)
    : ImageDataConverter(sampleBytes * componentsOf(source), componentsOf(destination)),
      sampleBytes_(sampleBytes) {
  require(bitDepthConverters().NewProfileConverter(source.get(), destination.get(), &transform_) == 0,
          err::badColorSpace);
}

MetaImageConverter::MetaImageConverter(uint32_t spaceCode, size_t components,
                                       const CQELColorProfile& destination)
    : ImageDataConverter(2 * components, componentsOf(destination)) {
  require(components <= maxComponents, err::badColorSpace);
  require(bitDepthConverters().NewColorSpaceConverter(spaceCode, destination.get(), &transform_) == 0,
          err::badColorSpace);
}

MetaImageConverter::~MetaImageConverter() { UMVUnReferenceTransform(transform_); }

void MetaImageConverter::Convert(const uint8_t* source, uint8_t* destination, size_t pixels) {
  uint16_t wide[chunkPixels * maxComponents];
  for (size_t done = 0; done < pixels; done += chunkPixels) {
    const size_t count = std::min(chunkPixels, pixels - done);
    /* An 8-bit sample is repeated in both bytes, so that 255 becomes 65535. */
    for (size_t i = 0; i < count * inputPixelBytes / sampleBytes_; ++i, source += sampleBytes_)
      wide[i] = static_cast<uint16_t>(source[0] << 8 | source[sampleBytes_ - 1]);
    const uint32_t failure = bitDepthConverters().Convert(
        transform_, wide, destination + done * outputPixelBytes, static_cast<uint32_t>(count));
    require(failure == 0, err::badColorSpace);
  }
}

void LargePaletteConverter::Convert(const uint8_t* source, uint8_t* destination, size_t pixels) {
  const size_t last = table_.size() / outputPixelBytes - 1;
  for (size_t i = 0; i < pixels; ++i) {
    const size_t index = std::min<size_t>(source[2 * i] << 8 | source[2 * i + 1], last);
    std::memcpy(destination + i * outputPixelBytes, &table_[index * outputPixelBytes], outputPixelBytes);
  }
}

}  // namespace tovk
