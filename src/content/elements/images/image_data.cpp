/* Reading and replacing the samples of an image. */
#include <algorithm>

#include "content/elements/images/image.h"
#include "content/elements/images/jpx_source.h"
#include "objects/streams/filters.h"
#include "objects/streams/stream.h"
#include "support/streams/buffered.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

/* Reduces 16-bit samples to 8 bits by keeping the high byte. */
class HighBytes final : public BufferIOStm {
 public:
  explicit HighBytes(IOStm source) : source_(std::move(source)) {}

 private:
  size_t Pull(uint8_t* data, size_t room) override {
    size_t count = 0;
    for (int high; count < room && (high = source_->GetByte()) >= 0 && source_->GetByte() >= 0;)
      data[count++] = static_cast<uint8_t>(high);
    return count;
  }

  IOStm source_;
};

bool PDEImageIs16Bit(PDEImageRec& image) { return image.storedBits() > 8 && !image.jpx(); }

IOStm openDecoded(PDEImageRec& image) {
  if (const JPXImageSource* source = image.jpx()) return BXVectorReadStmNew(source->samples(image.kelObj()));
  const IOStm data = KelStreamGetDataStm(image.kelObj(), KelStmModeDecodedOwnData);
  return PDEImageIs16Bit(image) ? makeStream<HighBytes>(data) : data;
}

/* Whether the filter cannot be reused to encode new data: the DCT, JBIG2 and JPEG 2000 encoders need
 * parameters that a stream's dictionary does not keep, and DCT would alter the samples. */
bool needsEncodeParms(const PDEFilterSpec& filter) {
  const KelFilterRec* standard = KelStandardFilter(filter.name);
  return standard && (standard->name == atoms::DCTDecode || standard->name == atoms::JBIG2Decode ||
                      standard->name == atoms::JPXDecode);
}

/* Calls `replace`, which replaces the image's data. Damaged JPEG 2000 data does not get in the way. */
template <class Replace>
void withDamagedDataIgnored(PDEImageRec& image, Replace replace) {
  image.ignoresJPX = unlessDamaged([&] { image.jpx(); }) != 0;
  image.isReplaced = true;
  const auto end = onExit([&] {
    image.isReplaced = false;
    if (std::exchange(image.ignoresJPX, false)) image.attrs.reset();
  });
  replace();
}

/* Makes a color key (a Mask array) for samples of more than 8 bits fit 8-bit ones. */
void narrowColorKey(KelObj dict, int extraBits) {
  const KelObj old = KelDictGet(dict, atoms::Mask);
  if (!isArray(old)) return;
  const KelObj narrow = KelNewArray(KelObjGetDoc(dict), false, 0);
  for (const KelObj limit : elementsOf(old))
    KelArrayPut(narrow, lengthOf(narrow),
                KelNewInteger(nullptr, false, asInteger(limit).value_or(0) >> extraBits));
  KelDictPut(dict, atoms::Mask, narrow);
}

/* Updates `dict` to describe new decoded data from a client. That data has the format in which clients
 * read the samples, which for JPEG 2000 and 16-bit images differs from the stored format. Entries that were
 * right stay, since the client may have changed them to describe the new data. */
void describeDeliveredForm(PDEImageRec& image, KelObj dict) {
  const ImageGeometry geometry = image.decodedGeometry();
  const JPXImageSource* jpx = image.jpx();
  const int extraBits = jpx ? jpx->extraBits : PDEImageIs16Bit(image) ? 8 : 0;
  if (extraBits > 0) narrowColorKey(dict, extraBits);
  if (jpx) {
    /* Decode did not count for data that defines its own colors, nor for indexes. */
    const KelObj space = KelDictGet(dict, atoms::ColorSpace);
    if (isNull(space) || familyOf(space) == atoms::Indexed) KelDictRemove(dict, atoms::Decode);
    PDEImageSetColorSpace(&image, ColorSpaceRef(image.decodedSpace()).get());
    putFilters(dict, {{.name = atoms::FlateDecode}});
  } else if (PDEImageIs16Bit(image)) {
    putFilters(dict, contentFiltersOf(dict));
  } else if (std::ranges::any_of(image.filters(), needsEncodeParms)) {
    putFilters(dict, {{.name = atoms::FlateDecode}});
    if (image.hasSpaceOfData) PDEImageSetColorSpace(&image, ColorSpaceRef(image.colorSpace).get());
  } else if (KelDictKnown(dict, atoms::BitsPerComponent)) {
    return;
  }
  if (jpx || image.hasSizeOfData) {
    putInteger(dict, atoms::Width, geometry.width);
    putInteger(dict, atoms::Height, geometry.height);
  }
  putInteger(dict, atoms::BitsPerComponent, geometry.bitsPerComponent);
}

void replaceData(PDEImageRec& image, uint32_t flags, const PDEFilterArray* filters, const IOStm& data) {
  const KelObj stream = image.kelObj();
  const bool encode = !(flags & kPDEImageEncodedData);
  const KelObj dict = KelStreamDict(stream);
  const KelObj before = KelObjCopy(dict, image.xObject->doc(), false);
  const auto undo = onFailure([&] {
    for (BXAtom key : {atoms::Filter, atoms::DecodeParms, atoms::BitsPerComponent, atoms::Width,
                       atoms::Height, atoms::SMaskInData, atoms::Decode, atoms::Mask})
      if (const KelObj old = KelDictGet(before, key); !isStream(old))
        KelDictPut(dict, key, KelObjCopy(old, image.xObject->doc(), false));
  });
  if (encode) describeDeliveredForm(image, dict);
  const PDEFilters used = filters ? filtersOf(filters) : image.filters();
  /* Only JPEG 2000 data that the client has encoded can hold an alpha channel. */
  if (encode || used.empty() || used.back().name != atoms::JPXDecode) KelDictRemove(dict, atoms::SMaskInData);
  const KelObj encodeParms = putFilters(dict, used);
  KelStreamSetDataInternal(stream, data, -1, encode, dict, encodeParms, -1, false);
  image.xObject->put(atoms::F, kelNullObj); /* F names an external file, which no longer holds the data */
  image.jpxSource.reset();
  if (std::exchange(image.hasSpaceOfData, false)) image.colorSpace = {};
  image.attrs.reset();
  image.countEdit();
}

}  // namespace

BXBool PDEImageDataIsEncoded(PDEImage image, uint32_t* encodedLength) {
  return edge([&] {
    if (checked(image).isEncoded && encodedLength)
      *encodedLength = checkedCast<uint32_t>(image->inlineData.size());
    return image->isEncoded;
  });
}

int32_t PDEImageGetDataLen(PDEImage image) {
  return edge([&] { return checkedCast<int32_t>(checked(image).decodedGeometry().dataLength); });
}

void PDEImageGetData(PDEImage image, uint32_t, void* buffer) {
  edge([&] {
    const Vector<uint8_t>& own = checked(image).inlineData;
    require(buffer);
    const size_t length = image->isEncoded ? own.size() : static_cast<size_t>(PDEImageGetDataLen(image));
    const IOStm data = image->xObject ? openDecoded(*image) : BXMemReadStmNew(own.data(), own.size());
    require(data->Read(buffer, length) == length, err::lessImageData);
  });
}

void PDEImageSetData(PDEImage image, uint32_t flags, const void* data, int32_t encodedLength) {
  edge([&] {
    checked(image);
    const bool isEncoded = flags & kPDEImageEncodedData;
    require(data && (!isEncoded || encodedLength >= 0));
    withDamagedDataIgnored(*image, [&] {
      const auto length = static_cast<size_t>(isEncoded ? encodedLength : PDEImageGetDataLen(image));
      if (image->xObject) return replaceData(*image, flags, nullptr, BXMemReadStmNew(data, length));
      const auto* bytes = static_cast<const uint8_t*>(data);
      image->inlineData.assign(bytes, bytes + length);
      image->isEncoded = isEncoded;
    });
  });
}

BXStm PDEImageGetDataStm(PDEImage image, uint32_t flags) {
  return edge([&] {
    require(static_cast<bool>(checked(image).xObject));
    const bool asStored = flags & kPDEImageEncodedData && !PDEImageIs16Bit(*image);
    return BXIOStmToStm(asStored ? KelStreamGetDataStm(image->kelObj(), KelStmModeDecryptedOwnData)
                                 : openDecoded(*image));
  });
}

void PDEImageSetDataStm(PDEImage image, uint32_t flags, const PDEFilterArray* filters, BXStm stream) {
  edge([&] {
    const IOStm data = BXStmToIOStm(stream, false);
    require(checked(image).xObject && data);
    withDamagedDataIgnored(*image, [&] { replaceData(*image, flags, filters, data); });
  });
}
