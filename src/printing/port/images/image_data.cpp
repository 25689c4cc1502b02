/*
 * Reads placed images into `PSImageInfo` records and prints these as PostScript image dictionaries
 * with their data. A record is filled either with the stored stream, with decoded rows compressed
 * anew, with rows converted to another color space, or with the bits of a stencil. The writers
 * then print the dictionary, its data source and the call that paints it, in that order. Data
 * follows the call in the output where possible; inside a body it has to be held in strings or
 * come from an external file.
 */
#include "printing/port/images/image_data.h"

#include <algorithm>

#include "graphics/resources/damage.h"
#include "printing/port/color/color_spaces.h"
#include "printing/port/images/stored_data.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

using graphics::Interval;
using graphics::Matrix;

/* Gives `image` the stream's data, still compressed. Returns false if the printer cannot decode them. */
bool takeStoredData(PrintJob& job, const PlacedImage& placed, PSImageInfo& image) {
  // No result means that the caller has to decode the rows. A result without data means that the
  // printer reads the external file itself.
  const std::optional<StoredData> stored = storedDataOf(job, *placed.image);
  if (!stored) return false;
  if (stored->data) {
    image.data = std::make_unique<EncodingWriter>(job.out, stored->chain);
    if (unlessDamaged([&] { IOStmCopyBytes(toTheEnd, *stored->data, &image.data->stream()); })) return false;
  }
  // Set only once the data is taken. After a false return, `passedThrough` must still be false,
  // because the caller fills in decoded rows instead.
  image.grid = gridOf(placed);
  image.passedThrough = true;
  image.externalPath = stored->externalPath;
  image.externalChain = stored->chain;
  return true;
}

/* Gives `image` the decoded sample rows, compressed anew. */
void CopyImageRows(PDPSPrintPortImpl& port, const PlacedImage& placed, PSImageInfo& image) {
  ImageSource rows(port, placed);
  // Replaces a partly filled writer that `takeStoredData` may have left behind.
  image.data = std::make_unique<EncodingWriter>(port.out, chainForSamples(port.job, *placed.image));
  while (const uint8_t* row = rows.next()) image.data->stream().Write(row, rows.rowBytes());
  image.grid = rows.grid();
}

/* Writes the image dictionary up to its data source, and leaves the dictionary open. */
void WriteImageDict(PSOutput& out, const PSImageInfo& image) {
  const SampleGrid& grid = image.grid;
  out.print("<< /ImageType %d /Width %d /Height %d /BitsPerComponent %d\n/ImageMatrix ",
            image.colorKey.empty() ? 1 : 4, grid.width, grid.height, image.bits);
  // ImageMatrix maps user space to samples, hence the inverse: 200 samples across 100 units have a
  // scale of 0.5 in `toUser` and 2 here.
  PSWriteMatrix(out, grid.toUser.inverse().value_or(Matrix{}));
  if (grid.interpolated) out.print("/Interpolate true");
  if (!image.colorKey.empty()) {
    out.print("\n/MaskColor [");
    for (const auto& range : image.colorKey) out.print("%d %d ", range.first, range.second);
    out.print("]");
  }
  out.print("\n/Decode [");
  for (const Interval& pair : image.decode) out.print("%F %F ", pair.low, pair.high);
  out.print("]\n");
  if (!image.spaceWithNones) return;
  out.print("/DevNNones [");
  // Lists positions, not names: for Cyan, None and a spot color it prints 1.
  for (size_t i = 0; i < image.spaceWithNones->colorants.size(); ++i)
    if (isNoneColorant(image.spaceWithNones->colorants[i])) out.print("%d ", i);
  out.print("] /UnusedNones ");
  writeKnownColorantsTest(out, *image.spaceWithNones);
}

/* Writes a DataSource entry that does not read `currentfile`: the data is held in strings or in an
 * external file. */
void WriteImageDataOrExternal(PSOutput& out, const PSImageInfo& image) {
  out.print("/DataSource ");
  if (image.data) return image.data->PSWriteBufferAsStringProc();
  out.print("%S pdf_openfile ", image.externalPath);
  PSWriteFilterChain(out, image.externalChain);
}

/* Writes the image's data source, closes as many open PostScript dictionaries as `dictionaries` says (the
 * innermost is the image's), and writes a call of `procedure`, which paints the image. */
void WriteImageData(PrintJob& job, const PSImageInfo& image, int dictionaries, const char* procedure) {
  PSOutput& out = job.out;
  // Code in a body, such as a pattern cell, may run later or repeatedly, when `currentfile` no
  // longer stands at the data. Only outside a body can the data follow the call.
  const bool follows = image.data && !out.inBody();
  if (follows) {
    out.print("/_Filters ");
    image.data->PSWriteBufferAsFilteredData();
  } else {
    WriteImageDataOrExternal(out, image);
  }
  for (int i = 0; i < dictionaries; ++i) out.print(" >>");
  if (!follows) return out.print(" %s\n", procedure);
  // The writer gets the procedure's name because the call must come directly before the data.
  image.data->PSWriteStreamWithBeginData(procedure);
  if (image.passedThrough && job.params.delimitPassThrough) out.print("%%%%EndOfPassThruData\n");
}

}  // namespace

PSImageInfo unchangedImage(PDPSPrintPortImpl& port, const PlacedImage& placed) {
  // Depth and Decode array are the image's own and hold for both ways of getting the data, as
  // neither changes the samples.
  PSImageInfo image{.bits = placed.image->bitsPerComponent(), .decode = decodeOf(*placed.image)};
  if (!takeStoredData(port.job, placed, image)) CopyImageRows(port, placed, image);
  return image;
}

PSImageInfo convertedImage(PDPSPrintPortImpl& port, const PlacedImage& placed,
                           const graphics::ColorSpaceRef& space) {
  ColorTransformReader rows(port, placed, space);
  PSImageInfo image{.data = std::make_unique<EncodingWriter>(port.out, compressingChain(port.out))};
  for (auto row = rows.next(); !row.empty(); row = rows.next())
    image.data->stream().Write(row.data(), row.size());
  image.grid = rows.grid();
  // The converted samples need the default ranges of the new space, not the image's own Decode
  // array. `bits` keeps its initial 8.
  image.decode = DefaultDecodeRanges(*space);
  return image;
}

PSImageInfo stencilImage(PDPSPrintPortImpl& port, const PlacedImage& mask) {
  // An image mask paints where the decoded value is 0, so [0 1] paints zeros and [1 0] paints
  // ones.
  constexpr Interval zeroPaints{0, 1}, onePaints{1, 0};
  const std::array<bool, 256> paints = paintingSamples(*mask.image);
  // A one-bit mask needs only the right Decode array. If both sample values paint, or neither
  // does, no Decode array can express that, and the bits are built below.
  if (mask.image->parts.bitsPerPixel == 1 && paints[0] != paints[1]) {
    PSImageInfo stencil = unchangedImage(port, mask);
    stencil.isStencil = true;
    stencil.decode = {paints[0] ? zeroPaints : onePaints};
    return stencil;
  }
  PSImageInfo stencil{.bits = 1, .isStencil = true, .decode = {onePaints}};
  stencil.data = std::make_unique<EncodingWriter>(port.out, compressingChain(port.out));
  ImageSource rows(port, mask);
  Vector<uint8_t> bits;
  while (const uint8_t* samples = rows.nextUnpacked()) {
    // Rows are padded to whole bytes: 10 samples take 2 bytes. Clearing them for each row matters,
    // since the loop only sets bits.
    bits.assign((static_cast<size_t>(rows.width()) + 7) / 8, 0);
    // Only the first component of each sample counts. Sample 10 sets bit 0x80 >> 2 = 0x20 of byte
    // 1.
    for (int x = 0; x < rows.width(); ++x, samples += mask.image->components())
      if (paints[*samples]) bits[static_cast<size_t>(x / 8)] |= static_cast<uint8_t>(0x80 >> x % 8);
    stencil.data->stream().Write(bits.data(), bits.size());
  }
  stencil.grid = rows.grid();
  return stencil;
}

void writeImage(PrintJob& job, const PSImageInfo& image) {
  if (image.empty()) return;
  WriteImageDict(job.out, image);
  WriteImageData(job, image, 1, image.isStencil ? "pdf_imagemask" : "pdf_image");
}

bool canBeOneMaskedImage(const PSOutput& out, const PSImageInfo& image, const PSImageInfo& stencil) {
  auto toUnitSquare = [](const SampleGrid& grid) {
    return Matrix{1.0 * grid.width, 0, 0, 1.0 * grid.height} * grid.toUser;
  };
  // Goes from the image's unit square through user space to the stencil's, so it is the identity
  // if both cover the same area, whatever their resolutions: 100 samples of 1 unit match 200 of
  // 0.5. A stencil matrix without an inverse gives zeros, which fail the test.
  const Matrix m =
      toUnitSquare(image.grid) * toUnitSquare(stencil.grid).inverse().value_or(Matrix{0, 0, 0, 0});
  // Absolute values keep offsets of opposite sign from canceling out.
  return out.level() >= 3 && PSNearlyEqual(m.a, 1) && PSNearlyEqual(m.d, 1) &&
         PSNearlyZero(std::fabs(m.b) + std::fabs(m.c) + std::fabs(m.e) + std::fabs(m.f));
}

void writeMaskedImage(PrintJob& job, const PSImageInfo& image, const PSImageInfo& stencil) {
  PSOutput& out = job.out;
  out.print("<< /ImageType 3 /InterleaveType 3\n/MaskDict ");
  WriteImageDict(out, stencil);
  // The stencil's data must not be read from `currentfile`, because the image's own data may
  // follow the call there.
  WriteImageDataOrExternal(out, stencil);
  out.print(">>\n/DataDict ");
  WriteImageDict(out, image);
  // Closes two dictionaries, DataDict and the outer one; MaskDict is closed already.
  WriteImageData(job, image, 2, "pdf_maskedImage");
}

}  // namespace tovk
