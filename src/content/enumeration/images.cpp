/* The exported getters for the handles of image XObjects and inline images. */
#include "content/enumeration/handles.h"
#include "content/kel_utilities.h"
#include "graphics/error_codes.h"
#include "graphics/images/inline_image.h"
#include "objects/streams/stream.h"
#include "support/records.h"

using namespace tovk;

namespace {

// An index takes at most one byte, so a lookup table has at most 256 entries.
constexpr int32_t highestHival = 255;

void describeColorSpace(const ColorSpace& space, KelObj object, PDImageAttrRecord& attrs) {
  attrs.colorSpace = object;
  attrs.colorSpaceName = space.Family();
  attrs.components = space.components();
  attrs.isIndexed = space.Family() == atoms::Indexed;
  // The highest index is the upper end of the default Decode range. Other spaces leave `hival` as
  // it was.
  if (attrs.isIndexed) attrs.hival = static_cast<int32_t>(space.DefaultDecode(0).high);
}

// Clients get lengths as int32_t. Anything above 2147483647 raises outOfRange instead of wrapping
// to a wrong or negative length.
int32_t toDataLength(uint64_t bytes) {
  require(std::in_range<int32_t>(bytes), err::outOfRange);
  return static_cast<int32_t>(bytes);
}

/* ---- XObjects ---- */

/* BitsPerComponent may be missing in an image mask, where 1 is returned, and in a JPEG 2000 image, where 0
 * is returned. */
int32_t bitsPerComponentOf(KelObj stream, bool isMask) {
  const KelObj bits = KelDictGet(stream, atoms::BitsPerComponent);
  // Tested before the filters, so a mask without the entry gives 1 even if it is a JPEG 2000
  // image.
  if (isNull(bits) && isMask) return 1;
  const PDEFilters filters = PDEKelStreamGetFilters(stream);
  // Only the last filter counts, since it is the one that yields the samples.
  if (isNull(bits) && !filters.empty() && filters.back().name == atoms::JPXDecode) return 0;
  return KelIntegerValue(bits);
}

int32_t dataLengthOf(const PDImageAttrRecord& attrs) {
  const int32_t bits = attrs.bitsPerComponent;
  // Other depths, including the 0 of a JPEG 2000 image, have no length computed and give 0.
  if (bits != 1 && bits != 2 && bits != 4 && bits != 8) return 0;
  // A negative size would turn into a huge unsigned number in the products below.
  require(attrs.width >= 0 && attrs.height >= 0, err::outOfRange);
  // Each row is padded to whole bytes: 5 pixels of one 1-bit component take (5 + 7) / 8 = 1 byte,
  // so 4 such rows take 4. Limiting the row to int32_t also keeps the next product within 64 bits.
  const uint64_t bytesPerRow = toDataLength((uint64_t{1} * attrs.width * attrs.components * bits + 7) / 8);
  return toDataLength(bytesPerRow * attrs.height);
}

/* Returns the length in bytes that the lookup table of [/Indexed base hival lookup] must have. */
int32_t lookupTableLength(KelObj indexed) {
  require(lengthOf(indexed) >= 4 && isName(KelArrayGet(indexed, 0), atoms::Indexed));
  int32_t components = 0;
  // If the base space is damaged, `components` stays 0 and the check below refuses the table.
  unlessDamaged([&] { components = Resource<ColorSpace>(KelArrayGet(indexed, 1))->components(); });
  const int32_t hival = KelIntegerValue(KelArrayGet(indexed, 2));
  require(components > 0 && hival >= 0 && hival <= highestHival);
  // With `hival` 255 and a base of 3 components, the table has 256 * 3 = 768 bytes.
  return (hival + 1) * components;
}

/* ---- Inline images ---- */

InlineImageRecord& recordOf(PDInlineImage image) {
  // Returns a reference that can be changed, because imageOf stores the image it creates in the
  // record.
  const Operands& operands = checkedHandle(image, HandleType::inlineImage).event.operands;
  return operands.content().IPParserGetInlineImage(operands.record());
}

/* Returns the image's color space: the unabbreviated name of a device space, the ColorSpace resource for
 * any other name, or else the image's own (Indexed) array. */
KelObj colorSpaceObjectOf(PDInlineImage image) {
  const KelObj value = inlineImageEntry(recordOf(image).dict, atoms::ColorSpace);
  if (const BXAtom device = inlineDeviceSpace(value); device != BXAtomNull) return nameObj(device);
  return isName(value) ? image->machine.IPMachineLookupResource(atoms::ColorSpace, value) : value;
}

const InlineImage& imageOf(PDInlineImage image) {
  InlineImageRecord& record = recordOf(image);
  // Created on first use and kept in the record, so the color space is looked up for the image
  // only once.
  if (!record.image) record.image = InlineImageCreate(record.dict, colorSpaceObjectOf(image), record.data);
  return *record.image;
}

/* Fills `length` bytes of a client's buffer, with zeros where `bytes` end early. */
void copyToClient(std::span<const uint8_t> bytes, uint64_t length, uint8_t* buffer, int32_t size) {
  // Refuses a buffer that is too small before writing to it. With 10 bytes present and a `length`
  // of 12, 10 are copied and 2 set to zero; the buffer beyond `length` is not touched.
  require(buffer && std::cmp_greater_equal(size, length));
  const size_t present = std::min<uint64_t>(bytes.size(), length);
  std::fill(std::copy_n(bytes.begin(), present, buffer), buffer + length, 0);
}

}  // namespace

void PDImageGetAttrs(PDImage image, PDImageAttrRecord* out, int32_t size) {
  edge([&] {
    // Accepts a shorter record that ends before `components`, so the color space fields and what
    // follows them are optional.
    require(out && std::cmp_greater_equal(size, offsetof(PDImageAttrRecord, components)));
    const KelObj stream = PDXObjectGetKelObj(image);
    const auto flag = [&](BXAtom key) { return asBoolean(KelDictGet(stream, key)).value_or(false); };
    const KelObj decode = arrayOf(stream, atoms::Decode);
    PDImageAttrRecord attrs = {.width = KelIntegerValue(KelDictGet(stream, atoms::Width)),
                               .height = KelIntegerValue(KelDictGet(stream, atoms::Height)),
                               .bitsPerComponent = bitsPerComponentOf(stream, flag(atoms::ImageMask)),
                               .imageMask = flag(atoms::ImageMask),
                               .interpolate = flag(atoms::Interpolate),
                               .hasDecode = !isNull(decode)};
    PDEKelArrayToFixeds(decode, attrs.decode, kPDImageDecodeValues);
    if (const KelObj space = KelDictGet(stream, atoms::ColorSpace); !isNull(space))
      describeColorSpace(*Resource<ColorSpace>(space), space, attrs);
    // Must come after describeColorSpace, which fills in the component count that the row length
    // depends on.
    attrs.dataLength = dataLengthOf(attrs);
    giveRecord(attrs, out, static_cast<size_t>(size));
  });
}

void PDImageColorSpaceGetIndexLookup(PDImage image, uint8_t* buffer, int32_t size) {
  edge([&] {
    const KelObj indexed = KelDictGet(PDXObjectGetKelObj(image), atoms::ColorSpace);
    const int32_t length = lookupTableLength(indexed);
    require(buffer && length <= size);
    const KelObj lookup = KelArrayGet(indexed, 3);
    if (isStream(lookup)) {
      // A stream has to deliver the full computed length; if it ends early, indexedTableTooSmall
      // is raised.
      const size_t read = KelStreamGetDataStm(lookup, KelStmModeDecodedOwnData)->Read(buffer, length);
      return require(std::cmp_equal(read, length), err::indexedTableTooSmall);
    }
    const std::string_view table = stringBytes(lookup);
    // A string is copied whole, whatever the computed length, so its own size is measured against
    // the buffer.
    require(isString(lookup) && std::cmp_less_equal(table.size(), size));
    std::copy(table.begin(), table.end(), buffer);
  });
}

void PDInlineImageGetAttrs(PDInlineImage handle, PDImageAttrRecord* out, int32_t size) {
  edge([&] {
    require(out && std::cmp_greater_equal(size, sizeof *out));
    const InlineImage& image = imageOf(handle);
    const ImageGeometry& geometry = recordOf(handle).data.geometry;
    *out = {.width = geometry.width,
            .height = geometry.height,
            .bitsPerComponent = geometry.bitsPerComponent,
            .imageMask = image.imageMask,
            .interpolate = image.interpolate,
            .hasDecode = image.hasDecode,
            .dataLength = toDataLength(geometry.dataLength)};
    // The limit is halved because it counts single values, while `decode` holds pairs. Pair 1 goes
    // to entries 2 and 3, and pairs beyond the limit are dropped.
    for (size_t i = 0; i < std::min<size_t>(image.decode.size(), kPDImageDecodeValues / 2); ++i) {
      out->decode[2 * i] = BXFloatToFixed(image.decode[i].low);
      out->decode[2 * i + 1] = BXFloatToFixed(image.decode[i].high);
    }
    if (!image.imageMask) return describeColorSpace(*image.colorSpace, colorSpaceObjectOf(handle), *out);
    /* `image.decode` holds the Decode pair of an image mask in reverse order, so swap it back for the
     * client. */
    std::swap(out->decode[0], out->decode[1]);
    // An image mask has no color space of its own, so it is described to the client as DeviceGray
    // with one component.
    describeColorSpace(*deviceColorSpace(1), nameObj(atoms::DeviceGray), *out);
  });
}

void PDInlineImageGetData(PDInlineImage image, uint8_t* buffer, int32_t size) {
  edge([&] {
    // Reads the record directly instead of going through imageOf, so the samples can be had
    // without resolving the color space.
    const InlineImageData& data = recordOf(image).data;
    copyToClient(data.samples, data.geometry.dataLength, buffer, size);
  });
}

void PDInlineImageColorSpaceGetIndexLookup(PDInlineImage image, uint8_t* buffer, int32_t size) {
  edge([&] {
    const Resource<ColorSpace>& space = imageOf(image).colorSpace;
    // The null test comes first because an image need not have a color space, as with a mask.
    require(space && space->Family() == atoms::Indexed);
    copyToClient(space->space->table, space->space->table.size(), buffer, size);
  });
}
