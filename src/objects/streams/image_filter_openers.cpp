/*
 * Turns the parameter dictionaries of the fax, DCT, JBIG2 and JPX filters into the settings of
 * their codecs, and creates the decoders and encoders around the given stream. The openers read
 * entries through KelFilterParams, which supplies a default for an absent one. Helpers hold the
 * conversions that two directions share or that need checks of their own. Opening a JBIG2 decoder
 * or a JPX encoder can also read other streams of the document, namely globals and ICC profiles,
 * whose own filters then run first. JPX encoding always passes through JPXEncodeImageOpen, with or
 * without an image dictionary.
 */
#include "objects/streams/image_filter_openers.h"

#include <algorithm>

#include "filters/image_filters.h"
#include "objects/error_codes.h"
#include "objects/names.h"
#include "objects/streams/filter_params.h"
#include "objects/streams/stream.h"
#include "objects/strings.h"
#include "objects/type_tests.h"
#include "platform/jpx/encoder.h"
#include "support/atoms.h"
#include "support/checked.h"
#include "support/streams/kinds.h"

namespace tovk {

namespace {

// Reads an entry that must not be negative: -1 raises instead of wrapping to 4294967295.
uint32_t count(const KelFilterParams& params, BXAtom key, int32_t usual) {
  return checkedCast<uint32_t>(params.integer(key, usual));
}

}  // namespace

/* ---- Fax ---- */

namespace {

// Used for decoding and encoding alike. Fields that pass their own value as the default keep what
// CCITTFaxParams sets. A negative Columns raises, whereas a negative Rows is tolerated.
CCITTFaxParams faxFormat(const KelFilterParams& params) {
  CCITTFaxParams format;
  format.k = params.integer(atoms::K, format.k);
  format.columns = count(params, atoms::Columns, 1728);
  /* A negative Rows or DamagedRowsBeforeError counts as 0. */
  format.rows = static_cast<uint32_t>(std::max(params.integer(atoms::Rows, 0), 0));
  format.damagedRowsAllowed =
      static_cast<uint32_t>(std::max(params.integer(atoms::DamagedRowsBeforeError, 0), 0));
  format.endOfLine = params.boolean(atoms::EndOfLine, format.endOfLine);
  format.byteAlign = params.boolean(atoms::EncodedByteAlign, format.byteAlign);
  format.endOfBlock = params.boolean(atoms::EndOfBlock, format.endOfBlock);
  format.blackIs1 = params.boolean(atoms::BlackIs1, format.blackIs1);
  format.uncompressed = params.boolean(atoms::Uncompressed, format.uncompressed);
  return format;
}

}  // namespace

IOStm CCITTFaxDecodeFilterOpen(KelDoc, IOStm stream, KelObj params, uint64_t) {
  return CCITTFaxDecodeFilterNew(std::move(stream), faxFormat(KelFilterParams(params)));
}

IOStm CCITTFaxEncodeFilterOpen(KelDoc, IOStm stream, KelObj params, uint64_t) {
  return CCITTFaxEncodeFilterNew(std::move(stream), true, faxFormat(KelFilterParams(params)));
}

/* ---- DCT ---- */

namespace {

// Returns no value if the entry is absent, -1 or 0x3FFF. Otherwise 0 to 2 are cast directly, so
// the enumerators of DCTColor must keep matching these numbers; 3 raises.
std::optional<DCTColor> colorTransform(const KelFilterParams& params) {
  KelObj value = params.get(atoms::ColorTransform);
  if (isNull(value)) return std::nullopt;
  constexpr int32_t notGiven = -1, asItIs = 0x3FFF; /* both mean that the JPEG data decides */
  const int32_t transform = KelIntegerValue(value);
  if (transform == notGiven || transform == asItIs) return std::nullopt;
  require(transform >= 0 && transform <= 2, err::filterNotMade);
  return static_cast<DCTColor>(transform);
}

// Reads a width or height of at most 32767; 32768 raises. An absent entry gives 0, which is passed
// on to the encoder.
uint32_t side(const KelFilterParams& params, BXAtom key) {
  const uint32_t pixels = count(params, key, 0);
  require(pixels <= INT16_MAX, err::outOfRange);
  return pixels;
}

// Overwrites only as many factors as the array has: with two elements, the last two samples keep
// their defaults. The length is checked before the loop because `samples` has room for four. A
// factor such as 256 raises `dctParams`.
void readSamples(KelObj array, std::array<uint8_t, 4>& samples) {
  if (isNull(array)) return;
  const int32_t length = KelArrayLength(array);
  require(length <= 4, err::dctParams);
  for (int32_t i = 0; i < length; ++i)
    samples[static_cast<size_t>(i)] =
        checkedCast<uint8_t>(KelIntegerValue(KelArrayGet(array, i)), err::dctParams);
}

}  // namespace

// ColorTransform is the only entry read for decoding.
IOStm DCTDecodeFilterOpen(KelDoc doc, IOStm stream, KelObj params, uint64_t) {
  return DCTDecodeFilterNew(std::move(stream), colorTransform(KelFilterParams(params)), nullptr,
                            KelDocLimit(doc, limits::dctBlocksKept));
}

IOStm DCTEncodeFilterOpen(KelDoc, IOStm stream, KelObj given, uint64_t) {
  KelFilterParams params(given);
  DCTParams encode;
  encode.width = side(params, atoms::Columns);
  encode.height = side(params, atoms::Rows);
  encode.components = count(params, atoms::Colors, 0);
  encode.qFactor = params.real(atoms::QFactor, encode.qFactor);
  readSamples(params.get(atoms::HSamples), encode.h);
  readSamples(params.get(atoms::VSamples), encode.v);
  // The encoder needs a definite transform, so an undecided one becomes `ycc`.
  encode.color = colorTransform(params).value_or(DCTColor::ycc);
  IOStm filter;
  // The error is caught so that `badParameter` can be reported as `filterNotMade`, the code that
  // clients expect. Other errors are raised again unchanged.
  const BXErrorCode error = attempt([&] { filter = DCTEncodeFilterNew(std::move(stream), true, encode); });
  if (error) BXRaise(error == err::badParameter ? err::filterNotMade : error);
  return filter;
}

/* ---- JBIG2 ---- */

namespace {

// Accepts both forms of a Filter entry, a single name or an array. An empty array gives false.
bool usesFilter(KelObj filter, BXAtom name) {
  if (!isArray(filter)) return isName(filter, name);
  for (int32_t i = KelArrayLength(filter); i-- > 0;)
    if (isName(KelArrayGet(filter, i), name)) return true;
  return false;
}

/* Opens the JBIG2Globals stream, which must not be JBIG2-encoded itself: it could name itself as its
 * globals. */
IOStm openGlobals(KelObj globals) {
  if (!isStream(globals)) return nullptr;
  // This must precede the opening below, which is the step that would start the recursion.
  // JBIG2Decode is refused at any position in the filter array.
  require(!usesFilter(KelDictGet(KelStreamDict(globals), atoms::Filter), atoms::JBIG2Decode),
          err::unknownFilter);
  return KelStreamGetDataStm(globals, KelStmModeDecoded);
}

}  // namespace

// A `length` of 0 means unknown, as for a filter that is not first in its chain, so the decoder
// then reads to the end of its input.
IOStm JBIG2DecodeFilterOpen(KelDoc, IOStm stream, KelObj params, uint64_t length) {
  return JBIG2DecodeFilterNew(
      std::move(stream),
      {length ? length : toTheEnd, openGlobals(KelFilterParams(params).get(atoms::JBIG2Globals))});
}

// Absent sizes become 0, and halftone coding is on unless the dictionary turns it off.
IOStm JBIG2EncodeFilterOpen(KelDoc, IOStm stream, KelObj given, uint64_t) {
  KelFilterParams params(given);
  JBIG2EncodeParams encode;
  encode.width = count(params, atoms::Width, 0);
  encode.height = count(params, atoms::Height, 0);
  encode.blackIs1 = params.boolean(atoms::InvertImage, false);
  encode.completeFile = params.boolean(atoms::CompleteJB2File, false);
  encode.halftones = params.boolean(atoms::DoHalftoneCoding, true);
  /* Only validated: the encoding is always lossless. */
  checkedCast<uint8_t>(params.integer(atoms::JB2Quality, 10));
  return JBIG2EncodeFilterNew(std::move(stream), true, encode);
}

/* ---- JPX ---- */

namespace {

// Returns the whole decoded content of a stream. The flush must come before `data` is copied,
// since the writing stream may still hold bytes back.
std::vector<uint8_t> readAll(KelObj stream) {
  Vector<uint8_t> data;
  IOStm collected = BXVectorWriteStmNew(data);
  IOStmCopyBytes(toTheEnd, *KelStreamGetDataStm(stream, KelStmModeDecoded), collected.get());
  collected->Flush();
  return {data.begin(), data.end()};
}

/* The JPEG 2000 code of an illuminant, given as a name or as a color temperature; 0 for an unknown name. */
uint32_t illuminant(KelObj value) {
  // A color temperature must fit a signed 16-bit integer and not be negative: 5000 is combined
  // with the mark, while 40000 and -1 raise.
  if (!isName(value))
    return jpx::temperatureMark | checkedCast<uint32_t>(checkedCast<int16_t>(KelIntegerValue(value)));
  uint32_t code = 0;
  // Packs the characters into one number, the first one highest: D50 becomes 0x443530. Only a code
  // listed in `jpx::illuminants` is returned.
  for (char character : KelNameGetString(value)) code = code << 8 | static_cast<uint8_t>(character);
  return std::ranges::count(jpx::illuminants, code) ? code : 0;
}

/* Reads Range and Illuminant into `spec.lab`. Without a Range, the a and b components get the JPEG 2000
 * defaults for samples of `bits` bits. */
void readLab(KelObj dict, int bits, jpx::ColorSpec& spec) {
  KelObj range = KelDictGet(dict, atoms::Range), light = KelDictGet(dict, atoms::Illuminant);
  // With neither entry, `spec.lab` stays unset.
  if (isNull(range) && isNull(light)) return;
  // Keeps the shift below within range, as 0 bits would shift by -1.
  require(bits >= 1 && bits <= 16);
  const uint32_t middle = 1u << (bits - 1);
  // The layout is a range and an offset for each of the three components, then the illuminant.
  // With 8 bits, `middle` is 128 and the offsets of a and b are 128 and 96.
  spec.lab = {100, 0, 170, middle, 200, middle / 4 * 3, jpx::illuminants[0]};
  // Range replaces the first six values only, so the default illuminant survives unless Illuminant
  // is given too.
  if (!isNull(range)) {
    require(KelArrayLength(range) == 6, err::objectRefuses);
    for (int32_t i = 0; i < 6; ++i)
      (*spec.lab)[static_cast<size_t>(i)] = static_cast<uint32_t>(KelIntegerValue(KelArrayGet(range, i)));
  }
  if (!isNull(light)) spec.lab->back() = illuminant(light);
}

/* Each color space is a dictionary with an enumerated JPEG 2000 color space or an ICC profile stream. The
 * last one has the highest precedence. */
std::vector<jpx::ColorSpec> colorSpaces(KelObj array, int bits) {
  // A null array gives an empty list; any other value that is not an array raises.
  std::vector<jpx::ColorSpec> specs;
  if (!isNull(array)) {
    require(isArray(array), err::objectRefuses);
    for (int32_t i = 0; i < KelArrayLength(array); ++i) {
      KelObj dict = KelArrayGet(array, i), method = KelDictGet(dict, atoms::Method);
      jpx::ColorSpec spec;
      // The type of Method makes the choice: a stream is an ICC profile, copied whole into the
      // spec, and anything else is read as the number of an enumerated space, which must fit 8
      // bits.
      if (isStream(method)) {
        spec.method = jpx::ColorMethod::anyIcc;
        spec.icc = readAll(method);
      } else {
        spec.space = checkedCast<uint8_t>(KelIntegerValue(method));
        if (spec.space == jpx::labSpace || spec.space == jpx::jabSpace) readLab(dict, bits, spec);
      }
      specs.push_back(std::move(spec));
    }
  }
  return specs;
}

/* Reads a palette from an array: the number of entries, the bits per value, and a string of values for
 * each color component. */
jpx::Palette palette(KelObj array) {
  require(isArray(array), err::objectRefuses);
  // The first two elements are the entry count and the depth, so an array of five elements
  // describes three components.
  const int32_t columns = KelArrayLength(array) - 2;
  require(columns >= 1 && columns <= 10, err::objectRefuses);
  jpx::Palette palette;
  palette.entries = KelIntegerValue(KelArrayGet(array, 0));
  const int32_t bits = KelIntegerValue(KelArrayGet(array, 1));
  // Checked before the casts and allocations below, where a negative entry count would become a
  // huge size.
  require(palette.entries >= 1 && palette.entries <= 1024 && bits >= 1 && bits <= 16, err::objectRefuses);
  const size_t bytes = bits > 8 ? 2 : 1, count = static_cast<size_t>(palette.entries);
  for (int32_t i = 0; i < columns; ++i) {
    const std::string_view values = KelStringValueAsView(KelArrayGet(array, i + 2));
    // A longer string is accepted, and its surplus bytes are ignored.
    require(values.size() >= count * bytes, err::objectRefuses);
    std::vector<uint16_t>& column = palette.columns.emplace_back(count);
    // Values deeper than 8 bits take two bytes, high byte first: 0x01 and 0x2C give 1, then 1 << 8
    // | 0x2C = 300. With one byte per value, the shift acts on 0 and has no effect.
    for (size_t at = 0; at < count * bytes; ++at)
      column[at / bytes] = static_cast<uint16_t>(column[at / bytes] << 8 | static_cast<uint8_t>(values[at]));
    palette.depths.push_back(bits);
  }
  return palette;
}

bool isIndexed(KelObj colorSpace) {
  return isArray(colorSpace) && isName(KelArrayGet(colorSpace, 0), atoms::Indexed);
}

}  // namespace

// The parameters are ignored; a zero `length` means to read to the end.
IOStm JPXDecodeFilterOpen(KelDoc doc, IOStm stream, KelObj, uint64_t length) {
  return JPEG2000DecodeFilterNew(std::move(stream), length ? length : toTheEnd, nullptr,
                                 KelDocLimit(doc, limits::jpxTileSamples));
}

// Without an image dictionary, the depth defaults to 8 and encoding is lossless only on request.
IOStm JPXEncodeFilterOpen(KelDoc, IOStm stream, KelObj params, uint64_t) {
  return JPXEncodeImageOpen(kelNullObj, std::move(stream), params);
}

// The entries in `given` take precedence over those of the image. A null `image` is allowed,
// because KelFilterParams then answers with defaults.
IOStm JPXEncodeImageOpen(KelObj image, IOStm stream, KelObj given) {
  const KelFilterParams params(given), described(image);
  jpx::EncoderOptions options;
  options.width = params.integer(atoms::Width, 0);
  options.height = params.integer(atoms::Height, 0);
  options.components = params.integer(atoms::Colors, 1);
  // If `given` has no depth and the image says 4, the result is 4; if both are silent, it is 8.
  options.bits = params.integer(atoms::BitsPerComponent, described.integer(atoms::BitsPerComponent, 8));
  options.tileWidth = params.integer(atoms::TileWidth, 0);
  options.tileHeight = params.integer(atoms::TileHeight, 0);
  options.quality = params.integer(atoms::Quality, options.quality);
  /* A palette index that is only nearly right is another color. */
  options.lossless =
      params.boolean(atoms::EncodeLosslessly, false) || isIndexed(described.get(atoms::ColorSpace));
  options.mixesComponents = params.boolean(atoms::ColorTransform, false);
  options.smallestSize = params.integer(atoms::ResProgressionSize, 0);
  // Counts the channels after any palette is applied: one component with a three-column palette
  // makes 3. The color spaces describe these channels, so `completeColors` must run after the
  // palette has been read.
  int channels = options.components;
  if (KelObj colors = params.get(atoms::Palette); !isNull(colors)) {
    require(channels == 1, err::objectRefuses); /* the samples are palette indexes */
    options.header.palette = palette(colors);
    channels = static_cast<int>(options.header.palette->columns.size());
  }
  options.header.colors = colorSpaces(params.get(atoms::ColorSpace), options.bits);
  jpx::completeColors(options.header.colors, channels);
  return JPEG2000EncodeFilterNew(std::move(stream), true, options);
}

}  // namespace tovk
