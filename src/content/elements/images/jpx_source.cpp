/*
 * Decodes a JPEG 2000 stream into rows of at most 8 bits per component. The constructor opens the
 * stream to settle the geometry and the color space, and `samples` opens it again to read and
 * convert the rows. Both go through `open`, so they choose the same converter as long as the data
 * and its ColorSpace entry stay the same.
 */
#include "content/elements/images/jpx_source.h"

#include "content/doc_data.h"
#include "graphics/conversion/color_space_to_object.h"
#include "graphics/images/jpx_image.h"

namespace tovk {
namespace {

struct OpenImage {
  JPXStream data;
  JPXColorSetup colors;
  bool usesNamedSpace;
};

/* Opens the JPEG 2000 data and sets up its color conversion. A Lab ColorSpace entry is ignored: JPEG 2000
 * Lab data has its own ranges, which the entry does not describe. */
OpenImage open(KelObj stream) {
  const KelObj named = entryOf(stream, atoms::ColorSpace);
  OpenImage image = {JP2KStreamOpenImage(stream), {}, !isNull(named) && familyOf(named) != atoms::Lab};
  require(static_cast<bool>(image.data));
  if (image.usesNamedSpace) {
    image.colors.space = Resource<ColorSpace>(named);
    image.colors.converter = fitJPXToColorSpace(*image.data, *image.colors.space);
  } else {
    image.colors = SetupJPXColorSpace(*image.data);
  }
  // Data of more than 8 bits that needs no color conversion still gets a converter, so a null
  // converter means that the rows can be copied unchanged.
  if (!image.colors.converter && image.data->format().bits > 8)
    image.colors.converter = std::make_shared<NarrowingConverter>(image.colors.space->components());
  return image;
}

/* Returns the color space that the dictionary names, or else the one that the JPEG 2000 data specifies. */
ColorSpaceRef PDEImageJPXColorSpace(KelObj stream, const OpenImage& image) {
  return colorSpaceOf(image.usesNamedSpace
                          ? entryOf(stream, atoms::ColorSpace)
                          : QELColorSpaceToKelObj(PDEGetScratchKelDoc(), image.colors.space->space));
}

}  // namespace

JPXImageSource::JPXImageSource(KelObj stream) {
  const OpenImage image = open(stream);
  const jpx::Box box = JP2KImageGetResBox(*image.data);
  geometry = {box.width(), box.height(), image.colors.converter ? 8 : image.data->format().bits,
              image.colors.space->components()};
  colorSpace = PDEImageJPXColorSpace(stream, image);
  // Tells clients how much precision was lost: 12-bit samples give 4. Data that is delivered in 8
  // bits or fewer gives 0.
  extraBits = image.data->format().bits > 8 ? std::max(JP2KImageGetMaxBitDepth(*image.data) - 8, 0) : 0;
}

Vector<uint8_t> JPXImageSource::samples(KelObj stream) const {
  const OpenImage image = open(stream);
  ImageDataConverter* converter = image.colors.converter.get();
  const auto pixels = static_cast<size_t>(geometry.width);
  // Convert writes a full output row into `samples`, so its length must equal the one settled by
  // the constructor: 100 pixels of three components take 300 bytes. A ColorSpace entry with
  // another number of components would break this.
  require(!converter || converter->outputPixelBytes * pixels == geometry.bytesPerRow, err::badImage);
  // The buffer has the size of an input row, which can be larger than the output: 600 bytes for
  // those 100 pixels in 16 bits.
  Vector<uint8_t> row(converter ? converter->inputPixelBytes * pixels : geometry.bytesPerRow);
  Vector<uint8_t> samples(geometry.dataLength);
  for (size_t offset = 0; offset < samples.size(); offset += geometry.bytesPerRow) {
    // A row that ends early raises, so callers never get a partly filled image.
    require(image.data->Read(row.data(), row.size()) == row.size(), err::lessImageData);
    if (converter)
      converter->Convert(row.data(), &samples[offset], pixels);
    else
      std::copy(row.begin(), row.end(), &samples[offset]);
  }
  return samples;
}

}  // namespace tovk
