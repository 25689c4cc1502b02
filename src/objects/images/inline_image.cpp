#include "objects/images/inline_image.h"

#include <algorithm>

#include "objects/accessors.h"
#include "objects/images/color_components.h"
#include "objects/streams/filters.h"
#include "objects/streams/stream.h"
#include "objects/syntax/tokenizer.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/limits.h"

namespace tovk {
namespace {

/* ---- The dictionary ---- */

constexpr struct {
  BXAtom key;
  BXAtom abbreviation;
} abbreviations[] = {{atoms::Width, atoms::W},       {atoms::Height, atoms::H},
                     {atoms::Interpolate, atoms::I}, {atoms::BitsPerComponent, atoms::BPC},
                     {atoms::ColorSpace, atoms::CS}, {atoms::Decode, atoms::D},
                     {atoms::ImageMask, atoms::IM},  {atoms::Filter, atoms::F},
                     {atoms::DecodeParms, atoms::DP}};

/* The number of components of a color space from the resources. The rest of the color space is validated
 * when the image is drawn. */
int32_t componentsOf(KelObj space) {
  const BXAtom family = colorSpaceFamily(space);
  require(family != BXAtomNull, err::badColorSpace);
  switch (family) {
    case atoms::ICCBased: return asInteger(entryOf(KelArrayGet(space, 1), atoms::N)).value_or(0);
    case atoms::DeviceN: return lengthOf(KelArrayGet(space, 1));
    case atoms::Pattern: BXRaise(err::badImage);
    default: break;
  }
  const int32_t components = componentsOfFamily(family);
  require(components > 0, err::badColorSpace);
  return components;
}

int32_t deviceComponents(BXAtom space) {
  require(space != BXAtomNull, err::badColorSpace);
  return space == atoms::DeviceGray ? 1 : space == atoms::DeviceRGB ? 3 : 4;
}

/* The only array that an inline image may have for a color space is Indexed over a device space. */
void checkIndexed(KelObj space) {
  require(lengthOf(space) >= 4, err::badColorSpace);
  const KelObj family = KelArrayGet(space, 0);
  require(isName(family, atoms::Indexed) || isName(family, atoms::I), err::badColorSpace);
  const int32_t components = deviceComponents(inlineDeviceSpace(KelArrayGet(space, 1)));
  const int32_t highest = asInteger(KelArrayGet(space, 2)).value_or(-1);
  require(highest >= 0 && highest <= 255, err::badColorSpace);
  require(std::ssize(stringBytes(KelArrayGet(space, 3))) >= (highest + 1) * components, err::badColorSpace);
}

int32_t inlineComponents(KelObj space, KelObj resources) {
  require(!isNull(space), err::badImage);
  if (!isName(space)) {
    checkIndexed(space);
    return 1;
  }
  if (const BXAtom device = inlineDeviceSpace(space); device != BXAtomNull) return deviceComponents(device);
  const KelObj spaces = dictOf(resources, atoms::ColorSpace);
  require(!isNull(spaces), err::badColorSpace);
  return componentsOf(KelDictGetKey(spaces, space));
}

int32_t sizeEntry(KelObj dict, BXAtom key) {
  const KelObj value = inlineImageEntry(dict, key);
  require(!isNull(value), err::badImage);
  return KelIntegerValuePositive(value);
}

/* ---- The end of the data ---- */

constexpr int strayWordsAllowed = 1;

bool isWhite(int byte) { return byte >= 0 && (classesOf(byte) & kelWhiteSpace); }

/* Whether the next bytes look like operators and not like more samples. Consumes nothing. */
bool textFollows(BXStmRec& content) {
  bool text = true;
  size_t taken = 0;
  for (int byte; text && taken < BXStmRec::pushBack && (byte = content.GetByte()) >= 0; ++taken)
    text = (byte >= ' ' && byte <= '~') || (byte != 0 && isWhite(byte));
  while (taken-- > 0) content.Unget();
  return text;
}

/* Reads one word: up to white space, or up to a delimiter after "EI". Returns whether it is "EI". */
bool readsEI(BXStmRec& content, int first) {
  int byte = first;
  if (byte == 'E' && (byte = content.GetByte()) == 'I') {
    byte = content.GetByte();
    if (byte < 0 || isWhite(byte)) return true;
    if (classesOf(byte) & kelDelimiter) {
      content.Unget();
      return true;
    }
  }
  while (byte >= 0 && !isWhite(byte)) byte = content.GetByte();
  return false;
}

int firstAfterWhiteSpace(BXStmRec& content) {
  int byte = content.GetByte();
  while (isWhite(byte)) byte = content.GetByte();
  return byte;
}

/* Consumes the expected EI; false when something else is there. */
bool takeEI(BXStmRec& content) {
  for (int word = 0; word <= strayWordsAllowed; ++word)
    if (readsEI(content, firstAfterWhiteSpace(content))) return true;
  return false;
}

/* Searches for an EI that is followed by operators. Returns the offset of that EI in `content`, or the
 * offset of the end if there is none. */
uint64_t searchEI(BXStmRec& content) {
  for (int first; (first = firstAfterWhiteSpace(content)) >= 0;) {
    const uint64_t place = content.Tell() - 1;
    if (readsEI(content, first) && textFollows(content)) return place;
  }
  return content.Tell();
}

/* Finds the end of an image whose data does not match its dictionary. */
uint64_t recoverEnd(BXStmRec& content, uint64_t start) {
  if (content.CanSeek()) content.SeekTo(start);
  return searchEI(content);
}

/* ---- The data ---- */

/* Skips a line feed before Flate or JPEG data, which never begins with one. ID should be followed by a
 * single byte of white space, but some writers put CR LF there. */
void skipLineFeed(BXStmRec& content, KelObj filter) {
  if (isArray(filter)) filter = KelArrayGet(filter, 0);
  if (!isName(filter)) return;
  const KelFilterRec* first = KelStandardFilter(KelNameValue(filter));
  if (first != KelStandardFilter(atoms::FlateDecode) && first != KelStandardFilter(atoms::DCTDecode)) return;
  const int byte = content.GetByte();
  if (byte >= 0 && byte != '\n') content.Unget();
}

IOStm openFilters(const IOStm& content, KelObj dict) {
  skipLineFeed(*content, inlineImageEntry(dict, atoms::Filter));
  IOStm decoded;
  const BXErrorCode code =
      attempt([&] { decoded = KelStreamOpenDecodeFilters(dict, kelNullObj, true, content, true); });
  require(code == 0,
          code == err::unknownFilter2 || code == err::noDecodeFilter2 ? err::unknownImageFilter : code);
  return decoded;
}

/* Reads up to `length` bytes and returns how many. The buffer grows with the data, not with the length
 * that the dictionary claims. */
uint64_t readSamples(BXStmRec& source, uint64_t length, Vector<uint8_t>& samples) {
  constexpr uint64_t firstStep = 1 << 16;
  while (samples.size() < length) {
    const size_t have = samples.size();
    samples.resize(std::min(length, have + std::max(have, firstStep)));
    const size_t got = source.Read(samples.data() + have, samples.size() - have);
    if (have + got == samples.size()) continue;
    samples.resize(have + got);
    break;
  }
  return samples.size();
}

/* Reads the samples and the EI after them. */
InlineImageData ReadData(const IOStm& content, KelObj dict, const ImageGeometry& geometry,
                         InlineSamples samples) {
  require(geometry.dataLength <= limits::filterInput, err::badImage);
  InlineImageData image;
  image.geometry = geometry;
  image.start = content->Tell();
  const IOStm decoded = openFilters(content, dict);
  const bool filtered = decoded.get() != content.get();
  const uint64_t length = samples == InlineSamples::keep
                              ? readSamples(*decoded, geometry.dataLength, image.samples)
                              : decoded->Skip(geometry.dataLength);
  if (length < geometry.dataLength) image.fault = err::imageDataShort;
  /* Consumes the filter's end-of-data mark and surplus rows. */
  if (filtered) decoded->Skip(geometry.dataLength);
  image.encodedLength = content->Tell() - image.start;
  if (takeEI(*content)) return image;

  const uint64_t realLength = recoverEnd(*content, image.start) - image.start;
  if (realLength < image.encodedLength) { /* bytes after the image were read as image data */
    image.encodedLength = realLength;
    if (!filtered) {
      image.samples.resize(std::min<uint64_t>(image.samples.size(), realLength > 0 ? realLength - 1 : 0));
      image.fault = err::imageDataShort;
    }
  } else if (image.fault == 0) {
    image.fault = err::expectedEI;
  }
  return image;
}

/* Calls `read`. If that fails on damage, skips to the end of the image before the error is raised again. */
template <class Read>
InlineImageData endingBehindImage(BXStmRec& content, Read read) {
  const uint64_t start = content.Tell();
  InlineImageData image;
  if (const BXErrorCode code = unlessDamaged([&] { image = read(); })) {
    recoverEnd(content, start);
    BXRaise(code);
  }
  return image;
}

}  // namespace

KelObj inlineImageEntry(KelObj dict, BXAtom key) {
  for (const auto& entry : abbreviations) {
    if (entry.key != key) continue;
    if (const KelObj value = KelDictGet(dict, entry.abbreviation); !isNull(value)) return value;
  }
  return KelDictGet(dict, key);
}

bool isInlineImageMask(KelObj dict) {
  return asBoolean(inlineImageEntry(dict, atoms::ImageMask)).value_or(false);
}

BXAtom inlineDeviceSpace(KelObj name) {
  switch (isName(name) ? KelNameValue(name) : BXAtomNull) {
    case atoms::G:
    case atoms::DeviceGray: return atoms::DeviceGray;
    case atoms::RGB:
    case atoms::DeviceRGB: return atoms::DeviceRGB;
    case atoms::CMYK:
    case atoms::DeviceCMYK: return atoms::DeviceCMYK;
    default: return BXAtomNull;
  }
}

static int32_t inlineSampleBits(KelObj dict) {
  KelObj filter = inlineImageEntry(dict, atoms::Filter);
  if (isArray(filter) && lengthOf(filter) > 0) filter = KelArrayGet(filter, lengthOf(filter) - 1);
  const int32_t delivered = isName(filter) ? sampleBitsOf(KelNameValue(filter)) : 0;
  return delivered ? delivered : KelIntegerValuePositive(inlineImageEntry(dict, atoms::BitsPerComponent));
}

ImageGeometry inlineImageGeometry(KelObj dict, KelObj resources) {
  const int32_t width = sizeEntry(dict, atoms::Width);
  const int32_t height = sizeEntry(dict, atoms::Height);
  const KelObj depth = inlineImageEntry(dict, atoms::BitsPerComponent);
  const KelObj space = inlineImageEntry(dict, atoms::ColorSpace);
  if (isInlineImageMask(dict)) {
    require(isNull(depth) || asInteger(depth) == 1, err::deepImageMask);
    require(isNull(space) || inlineDeviceSpace(space) == atoms::DeviceGray, err::badImage);
    return {width, height, 1, 1};
  }
  return {width, height, inlineSampleBits(dict), inlineComponents(space, resources)};
}

InlineImageData readInlineImage(const IOStm& content, KelObj dict, KelObj resources, InlineSamples samples) {
  return endingBehindImage(
      *content, [&] { return ReadData(content, dict, inlineImageGeometry(dict, resources), samples); });
}

InlineImageData readInlineImage(const IOStm& content, KelObj dict, const ImageGeometry& geometry,
                                InlineSamples samples) {
  return endingBehindImage(*content, [&] { return ReadData(content, dict, geometry, samples); });
}

void skipToEndOfInlineImage(BXStmRec& content) { searchEI(content); }

bool skipInlineImage(KelDoc doc, const IOStm& content, KelObj resources) {
  KelObj dict = kelNullObj;
  if (unlessDamaged([&] { dict = KelReadInlineImageDict(doc, content); })) {
    searchEI(*content);
    return false;
  }
  const auto destroy = onExit([&] { KelObjDestroy(dict); });
  BXErrorCode fault = 0;
  const BXErrorCode code =
      unlessDamaged([&] { fault = readInlineImage(content, dict, resources, InlineSamples::drop).fault; });
  return code == 0 && fault == 0;
}

}  // namespace tovk
