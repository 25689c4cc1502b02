/* The image element, and the attributes read from its dictionary. */
#include "content/elements/images/image.h"

#include "content/doc_data.h"
#include "content/elements/images/jpx_source.h"
#include "content/kel_copy.h"
#include "filters/image_filters.h"
#include "objects/accessors.h"
#include "objects/images/color_components.h"
#include "objects/images/inline_image.h"
#include "objects/streams/filters.h"
#include "objects/streams/stream.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

static_assert(sizeof(PDEImageAttrs) == 52);

constexpr int32_t deliveredBits = 8; /* the most bits per component that clients get */

size_t decodeLength(PDEImageRec& image) {
  return image.isMask() ? 2 : 2 * static_cast<size_t>(required(image.decodedSpace()).components());
}

void takeDecode(KelObj array, PDEImageAttrs& attrs) {
  if (PDEKelArrayToFixeds(array, attrs.decode, std::size(attrs.decode)) > 0)
    attrs.flags |= kPDEImageHaveDecode;
}

bool PDEImageIsJPX(const PDEImageRec& image) {
  if (!image.xObject || image.isMask()) return false;
  const PDEFilters filters = image.filters();
  return !filters.empty() && filters.back().name == atoms::JPXDecode;
}

/* Returns the header of JPEG data. Empty for other images, and when it cannot be read. */
std::optional<DCTDecodeInfo> readJPEGHeader(PDEImageRec& image) {
  std::optional<DCTDecodeInfo> header;
  const PDEFilters filters = image.filters();
  if (!image.xObject || image.isReplaced || filters.empty()) return header;
  if (KelStandardFilter(filters.back().name) != KelStandardFilter(atoms::DCTDecode)) return header;
  unlessDamaged(
      [&] { header = DCTDecodeFilterInfo(*KelStreamGetDataStm(image.kelObj(), KelStmModeDecodedOwnData)); });
  return header;
}

/* Where JPEG data is not as wide as the dictionary says, its rows would be garbled, so its own size counts.
 */
void takeSizeOfJPEG(PDEImageRec& image, PDEImageAttrs& attrs) {
  const auto header = readJPEGHeader(image);
  image.hasSizeOfData = header && static_cast<int32_t>(header->width) != attrs.width;
  if (!image.hasSizeOfData) return;
  attrs.width = static_cast<int32_t>(header->width);
  attrs.height = static_cast<int32_t>(header->height);
}

/* Returns the color space in the dictionary or, where JPEG data has another number of components, the device
 * space with that number. */
ColorSpaceRef readColorSpace(PDEImageRec& image) {
  const ColorSpaceRef stated = colorSpaceOf(image.entry(atoms::ColorSpace));
  const auto header = readJPEGHeader(image);
  const int32_t components = header ? static_cast<int32_t>(header->components) : stated->components();
  if (components == stated->components() || stated->family == atoms::Indexed) return stated;
  for (const BXAtom device : {atoms::DeviceGray, atoms::DeviceRGB, atoms::DeviceCMYK}) {
    if (componentsOfFamily(device) != components) continue;
    image.hasSpaceOfData = true;
    return colorSpaceNamed(device);
  }
  return stated;
}

/* Corrects the size in `attrs`, which is the one that the dictionary states, to that of the samples that
 * clients get. */
void PDEImageReadSize(PDEImageRec& image, PDEImageAttrs& attrs) {
  attrs.bitsPerComponent = std::min(attrs.bitsPerComponent, deliveredBits);
  if (image.ignoresJPX && attrs.bitsPerComponent == 0) attrs.bitsPerComponent = deliveredBits;
  if (const JPXImageSource* source = image.jpx()) {
    attrs.width = source->geometry.width;
    attrs.height = source->geometry.height;
    attrs.bitsPerComponent = source->geometry.bitsPerComponent;
  } else {
    takeSizeOfJPEG(image, attrs);
  }
  require(attrs.width > 0 && attrs.height > 0, err::badImage);
}

/* Builds the XObject dictionary for an inline image. */
KelObj PDEImageBuildDict(PDEImageRec& image, KelDoc doc) {
  const PDEImageAttrs& attrs = image.attributes();
  const KelObj dict = KelNewDict(doc, false, 0);
  putName(dict, atoms::Type, atoms::XObject);
  putName(dict, atoms::Subtype, atoms::Image);
  putName(dict, atoms::Name, atoms::X);
  putInteger(dict, atoms::Width, attrs.width);
  putInteger(dict, atoms::Height, attrs.height);
  putInteger(dict, atoms::BitsPerComponent, attrs.bitsPerComponent);
  if (attrs.intent != BXAtomNull && attrs.intent != atoms::empty) putName(dict, atoms::Intent, attrs.intent);
  if (const auto decode = image.decode(); !decode.empty())
    KelDictPut(dict, atoms::Decode, PDEKelFixedsToArray(doc, false, decode));
  if (attrs.flags & kPDEImageInterpolate) putBoolean(dict, atoms::Interpolate, true);
  if (image.isMask())
    putBoolean(dict, atoms::ImageMask, true);
  else
    KelDictPut(dict, atoms::ColorSpace,
               PDEResourceValueForDoc(doc, required(image.storedSpace()).PDEObjectCopyKelObjToDoc(doc)));
  return dict;
}

/* Returns a new image XObject in `doc` with the attributes of `image` and the samples in `data`. */
KelObj PDEImageBuildXObject(PDEImageRec& image, KelDoc doc, const PDEFilters& filters, const IOStm& data) {
  return newStream(PDEImageBuildDict(image, doc), filters, data,
                   image.isEncoded ? StreamData::encoded : StreamData::decoded);
}

/* Returns a graphics state that sets only the fill color, with which an image mask paints. */
GStateRef paintOf(PDEColorSpace space, const PDEColorValue* color) {
  PDEGraphicState state = defaultGraphicState();
  state.wasSetFlags = kPDEFillColorSpaceWasSet | kPDEFillColorValueWasSet;
  state.fill = {space, color ? *color : PDEColorValue{}};
  return graphicStateFromClient(&state, sizeof state);
}

/* Gives a new image its matrix and the default graphics state. `space` is the image's color space or, for
 * an image mask, the space of `color`, with which the mask paints. */
void place(PDEImageRec& image, const BXFixedMatrix* matrix, PDEColorSpace space, const PDEColorValue* color) {
  image.matrix = PDEMatrixFromFixed(required(matrix));
  image.gstate = PDEAttrIntern(defaultGraphicState());
  if (!image.isMask()) {
    image.colorSpace = checkedOrNull(space);
    require(!space || space->family != atoms::Pattern);
  } else if (space) {
    image.maskPaint = paintOf(space, color);
  }
}

Vector<uint8_t> readExactly(BXStmRec& source, size_t length) {
  Vector<uint8_t> data(length);
  require(source.Read(data.data(), length) == length, err::lessImageData);
  return data;
}

}  // namespace

KelObj PDEImageRec::kelObj() const { return inlineDict ? inlineDict->kelObj() : PDEXObjectElement::kelObj(); }

KelObj PDEImageRec::entry(BXAtom key) const {
  return inlineDict && isDict(kelObj()) ? inlineImageEntry(kelObj(), key) : entryOf(kelObj(), key);
}

int32_t PDEImageRec::integerEntry(BXAtom key) const {
  return saturate<int32_t>(asNumber(entry(key)).value_or(0));
}

bool PDEImageRec::isMask() const {
  return attrs ? attrs->flags & kPDEImageIsMask : asBoolean(entry(atoms::ImageMask)).value_or(false);
}

int32_t PDEImageRec::storedBits() const {
  if (isMask()) return 1;
  const PDEFilters own = filters();
  const int32_t delivered = own.empty() ? 0 : sampleBitsOf(own.back().name);
  return delivered ? delivered : integerEntry(atoms::BitsPerComponent);
}

PDEFilters PDEImageRec::filters() const {
  if (clientFilters) return PDEKelStreamGetFilters(clientFilters->kelObj());
  return filtersOf(entry(atoms::Filter), entry(atoms::DecodeParms));
}

void PDEImageRec::noticeEdits() {
  if (!xObject || knownEdits == xObject->contentEdits) return;
  knownEdits = xObject->contentEdits;
  attrs.reset();
  jpxSource.reset();
  colorSpace = {};
  hasSpaceOfData = false;
}

JPXImageSource* PDEImageRec::jpx() {
  noticeEdits();
  if (!jpxSource && !ignoresJPX && PDEImageIsJPX(*this))
    jpxSource = std::make_shared<JPXImageSource>(kelObj());
  return jpxSource.get();
}

PDEColorSpace PDEImageRec::storedSpace() {
  noticeEdits();
  if (!colorSpace && !isMask() && !isNull(entry(atoms::ColorSpace))) colorSpace = readColorSpace(*this);
  return colorSpace.get();
}

PDEColorSpace PDEImageRec::decodedSpace() { return jpx() ? jpx()->colorSpace.get() : storedSpace(); }

ImageGeometry PDEImageRec::decodedGeometry() {
  if (jpx()) return jpx()->geometry;
  const PDEImageAttrs& own = attributes();
  if (isMask()) return {own.width, own.height, 1, 1};
  require(storedSpace() && own.bitsPerComponent > 0, err::badImage);
  return {own.width, own.height, own.bitsPerComponent, storedSpace()->components()};
}

Vector<BXFixed> PDEImageRec::decode() {
  const KelObj array = entry(atoms::Decode);
  if (!isArray(array) && !(attrs && attrs->flags & kPDEImageHaveDecode)) return {};
  Vector<BXFixed> values(decodeLength(*this));
  if (isArray(array))
    values.resize(
        static_cast<size_t>(PDEKelArrayToFixeds(array, values.data(), static_cast<int32_t>(values.size()))));
  else if (values.size() <= std::size(attrs->decode))
    std::copy_n(attrs->decode, values.size(), values.begin());
  else
    values.clear();
  return values;
}

void tovk::keepHighBytes(Vector<uint8_t>& samples) {
  for (size_t i = 0; i < samples.size() / 2; ++i) samples[i] = samples[2 * i];
  samples.resize(samples.size() / 2);
}

PDEImageAttrs tovk::statedAttributes(PDEImageRec& image) {
  PDEImageAttrs attrs = {};
  if (image.xObject) attrs.flags |= kPDEImageExternal;
  if (isArray(image.entry(atoms::Mask))) attrs.flags |= kPDEImageMaskedByColor;
  if (isStream(image.entry(atoms::Mask))) attrs.flags |= kPDEImageMaskedByPosition;
  if (asBoolean(image.entry(atoms::Interpolate)).value_or(false)) attrs.flags |= kPDEImageInterpolate;
  if (image.isMask()) attrs.flags |= kPDEImageIsMask;
  if (image.storedSpace() && image.storedSpace()->family == atoms::Indexed) attrs.flags |= kPDEImageIsIndexed;
  attrs.width = image.integerEntry(atoms::Width);
  attrs.height = image.integerEntry(atoms::Height);
  attrs.bitsPerComponent = image.storedBits();
  attrs.intent = nameOf(image.kelObj(), atoms::Intent);
  takeDecode(image.entry(atoms::Decode), attrs);
  return attrs;
}

const PDEImageAttrs& PDEImageRec::attributes() {
  noticeEdits();
  if (attrs) return *attrs;
  PDEImageAttrs found = statedAttributes(*this);
  PDEImageReadSize(*this, found);
  if (const JPXImageSource* source = jpx()) {
    if (source->colorSpace->family == atoms::Indexed) found.flags |= kPDEImageIsIndexed;
    if (source->colorSpace->family == atoms::ICCBased && !(found.flags & kPDEImageHaveDecode))
      takeDecode(entryOf(source->colorSpace->element(1), atoms::Range), found);
  }
  return attrs.emplace(found);
}

KelObj PDEImageRec::PDEObjectCopyKelObjToDoc(KelDoc target) {
  if (xObject) return xObject->PDEObjectCopyKelObjToDoc(target);
  return PDEImageBuildXObject(*this, target, isEncoded || clientFilters ? filters() : PDEFilters(),
                              BXMemReadStmNew(inlineData.data(), inlineData.size()));
}

ElementRef PDEImageRec::copy(uint32_t flags) {
  noticeEdits();
  const auto image = PDEObjectCreate<PDEImageRec>(xObject);
  image->inlineDict = inlineDict;
  image->clientFilters = clientFilters;
  image->inlineData = inlineData;
  image->isEncoded = isEncoded;
  if (!xObject) image->attrs = attrs;
  image->colorSpace = colorSpace;
  image->hasSpaceOfData = hasSpaceOfData;
  image->maskPaint = maskPaint;
  return completeCopy(*image, flags);
}

void PDEImageRec::PDEElementEnumResources(PDEResourceVisitor& visitor) {
  PDEColorEnumResources(maskPaint ? maskPaint->fill : PDEColorSpec{storedSpace()}, visitor);
  if (xObject) visitor.visit(*xObject);
  if (clip) PDEClipEnumResources(*clip, visitor);
}

void PDEImageRec::dump(const PDEDump& out) {
  const BXAtom family = colorSpace ? colorSpace->family : familyOf(entry(atoms::ColorSpace));
  const BXFixedRect box = bbox();
  out.print(this, "CSpace: %s\tbbox %d %d %d %d",
            family == BXAtomNull ? "Unknown color space type!" : atomText(family).data(), box.left >> 16,
            box.bottom >> 16, box.right >> 16, box.top >> 16);
  out.nested(clip.get());
}

PDEImage PDEImageCreateFromKelObj(const KelObj* stream, const BXFixedMatrix* matrix, PDEColorSpace space,
                                  const PDEColorValue* color) {
  return edge([&] {
    require(isStream(required(stream)));
    auto image = PDEObjectCreate<PDEImageRec>(PDEXObjectNew(*stream));
    place(*image, matrix, space, color);
    return image.detach();
  });
}

PDEImage PDEImageCreate(const PDEImageAttrs* attrs, uint32_t attrsSize, const BXFixedMatrix* matrix,
                        uint32_t flags, PDEColorSpace space, const PDEColorValue* color,
                        const PDEFilterArray* filters, BXStm dataStream, const void* data,
                        int32_t encodedLength) {
  return edge([&] {
    auto image = PDEObjectCreate<PDEImageRec>();
    image->attrs = takeRecord(attrs, attrsSize);
    require(image->attrs->width > 0 && image->attrs->height > 0);
    if (image->isMask()) image->attrs->bitsPerComponent = 1;
    place(*image, matrix, &checked(space), color);
    image->isEncoded = flags & kPDEImageEncodedData;
    require((data || dataStream) && (!image->isEncoded || encodedLength >= 0));
    const size_t length =
        image->isEncoded ? static_cast<size_t>(encodedLength) : image->decodedGeometry().dataLength;
    const bool isExternal = image->attrs->flags & kPDEImageExternal;
    const IOStm source =
        dataStream && (isExternal || !data) ? IOStm(dataStream) : BXMemReadStmNew(data, length);
    const PDEFilters given = filtersOf(filters);
    if (!isExternal) {
      image->inlineData = readExactly(*source, length);
      if (!image->isEncoded && image->attrs->bitsPerComponent > deliveredBits) {
        keepHighBytes(image->inlineData);
        image->attrs->bitsPerComponent = deliveredBits;
      }
      if (!given.empty()) {
        image->clientFilters = PDEObjectCreate<PDEKelObj>(KelNewDict(PDEGetScratchKelDoc(), false, 0));
        putFilters(image->clientFilters->kelObj(), given);
      }
      return image.detach();
    }
    const BXAtom encoder = image->isEncoded || given.empty() ? BXAtomNull : given.back().name;
    const int32_t encodable = sampleBitsOf(encoder);
    require(encodable == 0 || encodable == image->attrs->bitsPerComponent);
    require(encoder != atoms::JBIG2Decode || image->decodedGeometry().components == 1);
    const KelObj stream = PDEImageBuildXObject(*image, PDEGetScratchKelDoc(), given, source);
    require(image->isEncoded || source->Tell() >= length, err::lessImageData);
    return PDEImageCreateFromKelObj(&stream, matrix, space, color);
  });
}
