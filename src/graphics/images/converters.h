/* Converters for samples that the graphics layer cannot take directly: YCC and Lab data, indexes into
 * large palettes, and 16-bit samples. All deliver 8 bits per component. They raise badColorSpace when the
 * color engine fails. */
#pragma once

#include <memory>

#include "frame/bindings/qel.h"
#include "support/memory.h"

namespace tovk {

class ImageDataConverter : public BXAlloc {
 public:
  virtual ~ImageDataConverter() = default;

  /* Source samples of 16 bits have their high byte first. The two buffers must not overlap. */
  virtual void Convert(const uint8_t* source, uint8_t* destination, size_t pixels) = 0;

  /* Convert between the sizes in bytes of the same pixels before and after the conversion. */
  size_t InputSize(size_t outputBytes) const { return outputBytes / outputPixelBytes * inputPixelBytes; }
  size_t OutputSize(size_t inputBytes) const { return inputBytes / inputPixelBytes * outputPixelBytes; }

  const size_t inputPixelBytes, outputPixelBytes;

 protected:
  ImageDataConverter(size_t input, size_t output) : inputPixelBytes(input), outputPixelBytes(output) {}
};

using ImageDataConverterRef = std::shared_ptr<ImageDataConverter>;

/* Keeps the first byte of each sample. By default that reduces 16 bits to 8, without color conversion. */
class NarrowingConverter final : public ImageDataConverter {
 public:
  explicit NarrowingConverter(size_t components, size_t sampleBytes = 2)
      : ImageDataConverter(sampleBytes * components, components) {}
  void Convert(const uint8_t* source, uint8_t* destination, size_t pixels) override;
};

/* Converts 8-bit YCC pixels from the built-in profile `profileCode` to `destination`. */
class YCCtoRGBConverter final : public ImageDataConverter {
 public:
  YCCtoRGBConverter(uint32_t profileCode, const CQELColorProfile& destination);
  void Convert(const uint8_t* source, uint8_t* destination, size_t pixels) override;

 private:
  TAVRef<qel::EngineTransform> transform_;
};

/* Converts 16-bit samples to the `destination` profile. The source is a profile or a color engine space
 * code. */
class MetaImageConverter : public ImageDataConverter {
 public:
  MetaImageConverter(const CQELColorProfile& source, const CQELColorProfile& destination);
  MetaImageConverter(uint32_t spaceCode, size_t components, const CQELColorProfile& destination);
  ~MetaImageConverter() override;
  void Convert(const uint8_t* source, uint8_t* destination, size_t pixels) override;

 protected:
  MetaImageConverter(const CQELColorProfile& source, const CQELColorProfile& destination, size_t sampleBytes);

 private:
  const size_t sampleBytes_ = 2;
  UMVTransform* transform_ = nullptr;
};

/* A MetaImageConverter for 8-bit Lab samples. */
class LabImageConverter final : public MetaImageConverter {
 public:
  LabImageConverter(const CQELColorProfile& source, const CQELColorProfile& destination)
      : MetaImageConverter(source, destination, 1) {}
};

/* Looks up 16-bit palette indexes. An index beyond the table gives the last entry. */
class LargePaletteConverter final : public ImageDataConverter {
 public:
  /* `table` has `components` bytes for each entry, and at least one entry. */
  LargePaletteConverter(Vector<uint8_t> table, size_t components)
      : ImageDataConverter(2, components), table_(std::move(table)) {}
  void Convert(const uint8_t* source, uint8_t* destination, size_t pixels) override;

 private:
  const Vector<uint8_t> table_;
};

}  // namespace tovk
