#include "graphics/images/image_xobject.h"

#include "filters/image_filters.h"
#include "frame/bindings/qel_records.h"
#include "graphics/color/monitor.h"
#include "graphics/images/matte.h"
#include "graphics/resources/damage.h"
#include "objects/accessors.h"
#include "objects/images/inline_image.h"
#include "objects/opi.h"
#include "objects/streams/filters.h"
#include "objects/streams/stream.h"
#include "objects/type_tests.h"
#include "platform/graphics/convert.h"

namespace tovk {
namespace {

constexpr uint64_t smallImageBytes = 4096; /* an image with fewer bytes of samples is decoded at once */
enum SMaskInData { noMaskInData, opacityInData, premultipliedInData };

/* Some writers give an XObject the abbreviated keys of an inline image. */
KelObj imageEntry(KelObj stream, BXAtom key) {
  const KelObj value = entryOf(stream, key);
  return isNull(value) && isStream(stream) ? inlineImageEntry(KelStreamDict(stream), key) : value;
}

bool isImageMask(KelObj stream) { return asBoolean(imageEntry(stream, atoms::ImageMask)).value_or(false); }
bool has(KelObj stream, BXAtom key) { return !isNull(entryOf(stream, key)); }

/* Whether the image has a Decode array, a color key or a matte. Each of them describes the samples as they
 * are stored, and would be wrong for converted ones. */
bool refersToStoredSamples(KelObj stream) {
  return !isNull(imageEntry(stream, atoms::Decode)) || isArray(entryOf(stream, atoms::Mask)) ||
         has(entryOf(stream, atoms::SMask), atoms::Matte);
}

/* Whether the darkest 8-bit grays of a gray or RGB space are visibly far apart, as in a space of gamma 1. */
bool hasCoarseShadows(const CQELColorSpace& space) {
  constexpr float step = 1.0f / 255, visibleStep = 3 * step;
  const CQELColorSpace sRGB = PDGetDefaultRGBColorSpace();
  if (!sRGB) return false;
  const auto brightness = [&](float gray) {
    return qel::ConvertOneColor(space, sRGB, std::vector(space->NumColorComponents(), gray), {})[1];
  };
  return brightness(step) - brightness(0) > visibleStep;
}

CQELOPI readOPI(KelObj stream) {
  std::optional<KelOPI> opi;
  if (const KelObj dict = dictOf(stream, atoms::OPI); !isNull(dict))
    optionally([&] { opi = KelReadOPIDict(dict); });
  if (!opi) return {};
  const CQELOPI record = QELNewOPI(std::string(opi->fileName), std::string(opi->id),
                                   {opi->bounds[0], opi->bounds[1], opi->bounds[2], opi->bounds[3]},
                                   {opi->cropRect[0], opi->cropRect[1], opi->cropRect[2], opi->cropRect[3]});
  if (!record) return {};
  for (const auto& [tag, text] : opi->tags)
    record->tiffFields.emplace_back(tag, std::vector<uint8_t>(text.begin(), text.end()));
  return record;
}

}  // namespace

/* ---- What all kinds have ---- */

Resource<ImageXObject> ImageXObjectCreate(KelObj stream) {
  if (isImageMask(stream)) return makeResource<ImageMaskXObject>(stream);
  return makeResource<ColorImageXObject>(stream);
}

ImageXObject::ImageXObject(KelObj stream, Role role) {
  require(isStream(stream), err::expectedStream);
  streamObject = layout_.object = stream;
  geometry.width = KelIntegerValuePositive(imageEntry(stream, atoms::Width));
  geometry.height = KelIntegerValuePositive(imageEntry(stream, atoms::Height));
  imageMask = isOpacity = isImageMask(stream);
  interpolate = asBoolean(entryOf(stream, atoms::Interpolate)).value_or(false);
  const KelObj space = imageEntry(stream, atoms::ColorSpace);
  if (imageMask) {
    expect(asInteger(entryOf(stream, atoms::BitsPerComponent)).value_or(1) == 1, err::badImage);
    expect(isNull(space) || isName(space, atoms::DeviceGray), err::badImage);
  } else if (!isNull(space)) {
    SetColorSpace(Resource<ColorSpace>(space));
  } else if (role == Role::mask && lastFilterOf(stream) != atoms::JPXDecode) {
    reportDamage(err::badImage);
    colorSpace = deviceColorSpace(1);
  }

  const JPXStream jpxStream = JP2KStreamOpenImage(stream);
  if (jpxStream)
    readJPXLayout(*jpxStream);
  else
    readPlainLayout(role);
  if (role == Role::mask && geometry.components > 1) keepFirstComponent();
  layout_.geometry = geometry;
  /* Decode is ignored for JPEG 2000 data without a ColorSpace entry. It is also ignored for JPEG 2000
   * palette indexes, which are widened to a byte without scaling, so the array may assume the wrong bit
   * depth. */
  const bool ignoreDecode = jpxStream && !imageMask && (isNull(space) || jpxStream->format().indexes);
  ReadDecode(ignoreDecode ? kelNullObj : imageEntry(stream, atoms::Decode));
}

/* Reduces a mask that was stored as a 3-component image to its first component; all three hold the same
 * gray. */
void ImageXObject::keepFirstComponent() {
  require(geometry.components == 3 && sourceBitsPerComponent == 8 && !layout_.converter, err::badImage);
  reportDamage(err::badImage);
  layout_.converter = std::make_shared<NarrowingConverter>(1, geometry.components);
  geometry = geometry.withSamples(8, 1);
  colorSpace = deviceColorSpace(1);
}

void ImageXObject::readJPXLayout(JPXDecodeStream& data) {
  if (imageMask) {
    data.format() = {{data.format().components[0]}, 1, false};
  } else if (colorSpace && expect(jpxSuitsColorSpace(data, *colorSpace), err::badColorSpace)) {
    layout_.converter = fitJPXToColorSpace(data, *colorSpace);
  } else {
    const JPXColorSetup colors = SetupJPXColorSpace(data);
    colorSpace = colors.space;
    layout_.converter = colors.converter;
  }
  layout_.jpx = data.format();
  const int bits = data.format().bits;
  sourceBitsPerComponent = bits > 8 ? JP2KImageGetMaxBitDepth(data) : bits;
  const jpx::Box box = JP2KImageGetResBox(data);
  geometry = {box.width(), box.height(), std::min(bits, 8), imageMask ? 1 : colorSpace->components()};
  const size_t delivered =
      layout_.converter ? layout_.converter->outputPixelBytes : data.format().components.size();
  require(delivered == static_cast<size_t>(geometry.components), err::badColorSpace);
}

/* Reads the sample format of any image but a JPEG 2000 one. */
void ImageXObject::readPlainLayout(Role role) {
  sourceBitsPerComponent = 1;
  if (!imageMask) {
    followJPEGHeader();
    sourceBitsPerComponent = sampleBitsOf(lastFilterOf(streamObject));
    const KelObj bits = imageEntry(streamObject, atoms::BitsPerComponent);
    require(colorSpace && (sourceBitsPerComponent > 0 || !isNull(bits)), err::badImage);
    if (sourceBitsPerComponent == 0) sourceBitsPerComponent = KelIntegerValuePositive(bits);
  }
  const int components = imageMask ? 1 : colorSpace->components();
  geometry = {geometry.width, geometry.height, sourceBitsPerComponent, components};
  if (sourceBitsPerComponent < 16) return;
  layout_.converter = std::make_shared<NarrowingConverter>(components);
  geometry = geometry.withSamples(8, components);
  if (role == Role::colors) convertToWorkingSpace();
}

/* Makes 16-bit calibrated gray or RGB samples go to the working space before they are cut to 8 bits. That is
 * slow, so it is done only where cutting them first would show. */
void ImageXObject::convertToWorkingSpace() {
  const qel::ColorSpace& space = *colorSpace->space;
  if (!space.profile || space.family > qel::ColorSpace::rgb || refersToStoredSamples(streamObject)) return;
  if (!hasCoarseShadows(colorSpace->space)) return;
  const Resource<ColorSpace> working = workingColorSpace(geometry.components);
  unlessDamaged([&] {
    layout_.converter = std::make_shared<MetaImageConverter>(space.profile, working->space->profile);
    colorSpace = working;
  });
}

/* Takes the width and the number of components from the JPEG header when the dictionary disagrees;
 * otherwise the rows would be garbled. */
void ImageXObject::followJPEGHeader() {
  if (KelStandardFilter(lastFilterOf(streamObject)) != KelStandardFilter(atoms::DCTDecode)) return;
  layout_.geometry.height = geometry.height;
  const auto header = DCTDecodeFilterInfo(*layout_.OpenDataStream());
  if (!header) return;
  const int width = static_cast<int>(header->width), components = static_cast<int>(header->components);
  if (width != geometry.width) {
    noteDamage(err::badImage);
    geometry.width = width;
    geometry.height = static_cast<int>(header->height);
  }
  if (expect(colorSpace && colorSpace->components() == components, err::badImage)) return;
  if (colorSpace && colorSpace->Family() == atoms::Indexed) /* each component holds the same index */
    layout_.converter = std::make_shared<NarrowingConverter>(1, components);
  else
    colorSpace = deviceColorSpace(components);
}

ImageXObject::ImageXObject(const ImageSourceLayout& colors) {
  require(colors.jpx.has_value(), err::badImage);
  const JPXStream data = colors.openJPX();
  ImageDataConverterRef converter;
  require(JP2KFilterSelectTransparency(*data, converter), err::badImage);
  streamObject = colors.object;
  sourceBitsPerComponent = 8;
  geometry = colors.geometry.withSamples(sourceBitsPerComponent, 1);
  colorSpace = deviceColorSpace(1);
  layout_ = {.object = streamObject,
             .geometry = geometry,
             .converter = converter,
             .jpx = data->format(),
             .opacityOnly = true};
  ReadDecode(kelNullObj);
}

/* Returns the number of rows to paint when the data is short: all of them if only a few bytes are missing
 * (these become zeros), else only the rows with data. */
int ImageXObject::rowsToPaint(int rowsWithData) const {
  constexpr size_t fewBytes = 64;
  if ((geometry.height - rowsWithData) * geometry.bytesPerRow <= fewBytes) return geometry.height;
  require(rowsWithData > 0, err::imageDataShort);
  return rowsWithData;
}

void ImageXObject::attachSamples(qel::Image::Parts parts) {
  if (geometry.dataLength < smallImageBytes) {
    BandReader reader(layout_);
    parts.buffer = reader.read(geometry.height).buffer; /* an empty buffer means all zeros */
    if (!expect(!reader.isShort(), err::badImage)) parts.bounds.y1 = rowsToPaint(reader.nextRow());
  } else {
    producer_ = TAVMake<KelImageProducer>(layout_);
    parts.producer = producer_;
  }
  makeImage(std::move(parts));
  SetContainer(image.get());
}

size_t ImageXObject::memorySize() const { return 2 * typicalSize + image->parts.buffer.size(); }

void ImageXObject::listProducers(Vector<KelImageProducer*>& list) const {
  if (producer_) list.push_back(producer_.get());
}

/* ---- Masks ---- */

ImageMaskXObject::ImageMaskXObject(KelObj stream) : ImageXObject(stream, Role::mask) {
  require(geometry.components == 1, err::badImage);
  expect(!has(stream, atoms::SMask) && !has(stream, atoms::Mask), err::badImage);
  isOpacity = true;
  attachSamples(imageParts());
}

Resource<SoftMaskImage> SoftMaskImageCreate(KelObj stream) { return makeResource<SoftMaskImage>(stream); }

SoftMaskImage::SoftMaskImage(KelObj stream) : ImageXObject(stream, Role::mask) {
  require(geometry.components == 1 && !(colorSpace && colorSpace->Family() == atoms::Indexed), err::badImage);
  const bool isGray = colorSpace && colorSpace->space->family == qel::ColorSpace::gray;
  expect(isGray && !has(stream, atoms::SMask) && !has(stream, atoms::Mask), err::badImage);
  isOpacity = true;
  for (const KelObj value : elementsOf(entryOf(stream, atoms::Matte))) {
    if (matte.size() > ImageGeometry::maxComponents) break;
    matte.push_back(static_cast<float>(asNumber(value).value_or(0)));
  }
  attachSamples(imageParts());
}

SoftMaskImage::SoftMaskImage(const ImageSourceLayout& colors) : ImageXObject(colors) {
  isOpacity = true;
  attachSamples(imageParts());
}

/* ---- Color images ---- */

ColorImageXObject::ColorImageXObject(KelObj stream) : ImageXObject(stream, Role::colors) {
  readIntent(KelDictGet(stream, atoms::Intent));
  std::vector<float> matte;
  optionally([&] { matte = SetUpSoftMask(); });
  if (!softMask) optionally([&] { readMask(KelDictGet(stream, atoms::Mask)); });

  qel::Image::Parts parts = imageParts();
  parts.colorKey = colorKey;
  parts.opi = readOPI(stream);
  attachSamples(std::move(parts));
  if (!matte.empty()) optionally([&] { removeMatte(std::move(matte)); });
}

std::vector<float> ColorImageXObject::SetUpSoftMask() {
  const int32_t inData = asInteger(entryOf(streamObject, atoms::SMaskInData)).value_or(noMaskInData);
  if (const KelObj stream = KelDictGet(streamObject, atoms::SMask); !isNull(stream) && !isName(stream)) {
    expect(inData == noMaskInData, err::badImage);
    softMask = Resource<SoftMaskImage>(stream);
    return softMask->matte;
  }
  if (inData == noMaskInData) return {};
  require(inData == opacityInData || inData == premultipliedInData, err::badImage);
  softMask = makeResource<SoftMaskImage>(layout_);
  /* Premultiplied colors are preblended with a matte of zeros. A palette's colors cannot be premultiplied. */
  const bool hasMatte = inData == premultipliedInData && colorSpace->Family() != atoms::Indexed;
  return std::vector<float>(hasMatte ? geometry.components : 0, 0.0f);
}

void ColorImageXObject::readMask(KelObj value) {
  if (isStream(value) && isImageMask(value)) {
    mask = Resource<ImageXObject>(value);
  } else if (isStream(value)) {
    /* A Mask stream without an ImageMask entry is still read as an image mask. If it were read as a color
     * image, it could have masks of its own, nested without limit. */
    mask = makeResource<ImageMaskXObject>(value);
  } else if (isArray(value)) {
    require(lengthOf(value) >= 2 * geometry.components, err::badImage);
    expect(lengthOf(value) == 2 * geometry.components, err::badImage);
    const int shift = std::max(sourceBitsPerComponent - 8, 0), highest = (1 << geometry.bitsPerComponent) - 1;
    auto sample = [&](int index) {
      return static_cast<uint8_t>(
          std::clamp(KelIntegerValue(KelArrayGet(value, index)) >> shift, 0, highest));
    };
    std::vector<std::pair<uint8_t, uint8_t>> ranges;
    for (int c = 0; c < geometry.components; ++c) ranges.emplace_back(sample(2 * c), sample(2 * c + 1));
    colorKey = std::move(ranges);
  }
}

/* Replaces `image` by one that is painted without the color `matte` of the soft mask. */
void ColorImageXObject::removeMatte(std::vector<float> matte) {
  const qel::ColorSpace& given = *colorSpace->space;
  const qel::ColorSpace& blendedIn = given.family == qel::ColorSpace::indexed ? *given.base : given;
  require(std::ssize(matte) == blendedIn.NumColorComponents(), err::badImage);
  require(softMask->image->parts.bounds == image->parts.bounds, err::badImage);
  for (int c = 0; c < std::ssize(matte); ++c)
    require(matte[c] >= blendedIn.GetRange(c).low && matte[c] <= blendedIn.GetRange(c).high, err::badImage);

  image = (given.isProcess() ? withOpacityAndMatte : withoutMatte)(image, softMask->image, std::move(matte));
  SetContainer(image.get());
  prematted = given.isProcess();
}

size_t ColorImageXObject::memorySize() const {
  return ImageXObject::memorySize() + (softMask ? softMask->memorySize() : 0) +
         (mask ? mask->memorySize() : 0);
}

void ColorImageXObject::SetOnPort(uint32_t paintFlags, bool alphaIsShape, qel::Port& port) const {
  ImageXObject::SetOnPort(paintFlags, alphaIsShape, port);
  if (mask)
    mask->SetOnPort(paintFlags, alphaIsShape, port);
  else if (prematted) /* the opacity in the pixels replaces the soft mask of the graphics state */
    port.SetAlphaServer({}, {}, alphaIsShape);
  else if (softMask)
    softMask->SetOnPort(paintFlags, alphaIsShape, port);
}

void ColorImageXObject::listProducers(Vector<KelImageProducer*>& list) const {
  ImageXObject::listProducers(list);
  if (mask) mask->listProducers(list);
  if (softMask) softMask->listProducers(list);
}

}  // namespace tovk
