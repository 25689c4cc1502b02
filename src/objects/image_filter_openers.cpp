/*
 * Turns the parameter dictionaries of the fax, DCT, JBIG2 and JPX filters into codec settings and
 * opens a decoding or encoding stream with them. The openers share one signature, though none uses
 * the document and only the JBIG2 and JPX decoders use the length. Each moves the stream it is
 * given into the filter that it returns. Entries that are absent take a default, either written
 * here or already set in the codec's settings struct.
 */
#include "objects/image_filter_openers.h"

#include "filters/image_filters.h"
#include "objects/error_codes.h"
#include "objects/filter_params.h"
#include "objects/stream.h"
#include "platform/jpx/encoder.h"
#include "support/atoms.h"
#include "support/checked.h"
#include "support/streams/kinds.h"

namespace tovk {

namespace {

// For sizes and counts, which are unsigned in the codecs. The cast is checked because a plain one
// would turn -1 into 4294967295.
uint32_t count(const KelFilterParams& params, BXAtom key, int32_t usual) {
  return checkedCast<uint32_t>(params.integer(key, usual));
}

}  // namespace

/* ---- Fax ---- */

namespace {

// Serves both the decoder and the encoder, so the same dictionary means the same format in both
// directions. Apart from the three counts, each default is the value that a new CCITTFormat holds.
CCITTFormat faxFormat(const KelFilterParams& params) {
  CCITTFormat format;
  format.k = params.integer(atoms::K, format.k);
  format.columns = count(params, atoms::Columns, 1728);
  format.rows = count(params, atoms::Rows, 0);
  format.damagedRowsAllowed = count(params, atoms::DamagedRowsBeforeError, 0);
  format.endOfLine = params.boolean(atoms::EndOfLine, format.endOfLine);
  format.byteAlign = params.boolean(atoms::EncodedByteAlign, format.byteAlign);
  format.endOfBlock = params.boolean(atoms::EndOfBlock, format.endOfBlock);
  format.blackIs1 = params.boolean(atoms::BlackIs1, format.blackIs1);
  format.uncompressed = params.boolean(atoms::Uncompressed, format.uncompressed);
  return format;
}

}  // namespace

IOStm openFaxDecoder(KelDoc, IOStm stream, KelObj params, uint64_t) {
  return CCITTFaxDecodeFilterNew(std::move(stream), faxFormat(KelFilterParams(params)));
}

IOStm openFaxEncoder(KelDoc, IOStm stream, KelObj params, uint64_t) {
  return CCITTFaxEncodeFilterNew(std::move(stream), true, faxFormat(KelFilterParams(params)));
}

/* ---- DCT ---- */

namespace {

// Keeps an absent entry apart from an explicit 0: the decoder is handed the empty optional, while
// the encoder puts ycc in its place. The range is tested before the cast, so that no value outside
// 0 to 2 becomes a DCTColour.
std::optional<DCTColour> colourTransform(const KelFilterParams& params) {
  KelObj value = params.get(atoms::ColorTransform);
  if (KelObjIsNull(value)) return std::nullopt;
  int32_t transform = KelIntegerValue(value);
  require(transform >= 0 && transform <= 2, err::dctParams);
  return static_cast<DCTColour>(transform);
}

// Overwrites only the factors that the array gives. With [2, 1], the first two change and the last
// two keep the values that the caller had in them; a null array changes nothing.
void readSamples(KelObj array, std::array<uint8_t, 4>& samples) {
  if (KelObjIsNull(array)) return;
  const int32_t length = KelArrayLength(array);
  // Must come before the loop, which would otherwise write past the four elements.
  require(length <= 4, err::dctParams);
  for (int32_t i = 0; i < length; ++i)
    samples[static_cast<size_t>(i)] =
        checkedCast<uint8_t>(KelIntegerValue(KelArrayGet(array, i)), err::dctParams);
}

}  // namespace

IOStm openDCTDecoder(KelDoc, IOStm stream, KelObj params, uint64_t) {
  return DCTDecodeFilterNew(std::move(stream), colourTransform(KelFilterParams(params)));
}

IOStm openDCTEncoder(KelDoc, IOStm stream, KelObj given, uint64_t) {
  KelFilterParams params(given);
  DCTEncodeParams encode;
  encode.width = count(params, atoms::Columns, 0);
  encode.height = count(params, atoms::Rows, 0);
  encode.components = count(params, atoms::Colors, 0);
  encode.coarseness = params.real(atoms::QFactor, encode.coarseness);
  readSamples(params.get(atoms::HSamples), encode.h);
  readSamples(params.get(atoms::VSamples), encode.v);
  encode.colour = colourTransform(params).value_or(DCTColour::ycc);
  return DCTEncodeFilterNew(std::move(stream), true, encode);
}

/* ---- JBIG2 ---- */

namespace {

// A Filter entry can be one name or an array of names, and the name may stand anywhere in the
// array. The type is tested before the name is read, so null and other objects simply do not
// match.
bool usesFilter(KelObj filter, BXAtom name) {
  auto matches = [&](KelObj one) { return KelObjGetType(one) == KelTypeName && KelNameValue(one) == name; };
  if (KelObjGetType(filter) != KelTypeArray) return matches(filter);
  for (int32_t i = KelArrayLength(filter); i-- > 0;)
    if (matches(KelArrayGet(filter, i))) return true;
  return false;
}

/* The segments that several images share. They are never JBIG2 images themselves: such a stream could name
 * itself. */
IOStm openGlobals(KelObj globals) {
  // Without a globals stream the decoder is opened with a null stream, which is no error.
  if (KelObjGetType(globals) != KelTypeStream) return nullptr;
  // Has to precede the opening below. Opening a JBIG2 stream would lead back to openJBIG2Decoder
  // and from there to this function, without end if the globals refer to themselves.
  require(!usesFilter(KelDictGet(KelStreamDict(globals), atoms::Filter), atoms::JBIG2Decode),
          err::unknownFilter);
  return KelStreamGetDataStm(globals, KelStmModeDecoded);
}

}  // namespace

IOStm openJBIG2Decoder(KelDoc, IOStm stream, KelObj params, uint64_t length) {
  // A length of 0 means that it is not known; the decoder may then read to the end of the stream.
  return JBIG2DecodeFilterNew(std::move(stream), length ? length : toTheEnd,
                              openGlobals(KelFilterParams(params).get(atoms::JBIG2Globals)));
}

IOStm openJBIG2Encoder(KelDoc, IOStm stream, KelObj given, uint64_t) {
  KelFilterParams params(given);
  JBIG2EncodeParams encode;
  encode.width = count(params, atoms::Width, 0);
  encode.height = count(params, atoms::Height, 0);
  encode.blackIs1 = params.boolean(atoms::InvertImage, false);
  encode.completeFile = params.boolean(atoms::CompleteJB2File, false);
  return JBIG2EncodeFilterNew(std::move(stream), true, encode);
}

/* ---- JPX ---- */

namespace {

// Decodes the whole stream into memory, since a ColorSpec holds its profile as bytes and not as a
// stream.
std::vector<uint8_t> readAll(KelObj stream) {
  Vector<uint8_t> data;
  IOStm collected = BXVectorWriteStmNew(data);
  IOStmCopyBytes(toTheEnd, *KelStreamGetDataStm(stream, KelStmModeDecoded), collected.get());
  // The writer may still hold bytes back, so it is flushed before the data is copied out.
  collected->Flush();
  return {data.begin(), data.end()};
}

/* Each colour space is a dictionary: a number of the file format, or a stream with an ICC profile. The last
 * one counts most. */
std::vector<jpx::ColorSpec> colourSpaces(KelObj array, int components) {
  std::vector<jpx::ColorSpec> specs;
  if (!KelObjIsNull(array))
    for (int32_t i = 0; i < KelArrayLength(array); ++i) {
      KelObj method = KelDictGet(KelArrayGet(array, i), atoms::Method);
      jpx::ColorSpec spec;
      // Counts from 1 in array order: three entries get 1, 2 and 3, which gives the last one the
      // highest precedence.
      spec.precedence = i + 1;
      if (KelObjGetType(method) == KelTypeStream) {
        spec.method = jpx::ColorMethod::anyIcc;
        spec.icc = readAll(method);
      } else {
        spec.space = checkedCast<uint8_t>(KelIntegerValue(method));
      }
      specs.push_back(std::move(spec));
    }
  // Reached with no specification when the array is null or empty. The space then follows from the
  // number of components: 1 gives gray, 4 gives CMYK, and any other number gives sRGB.
  if (specs.empty()) {
    jpx::ColorSpec usual;
    usual.space = components == 1 ? jpx::graySpace : components == 4 ? jpx::cmykSpace : jpx::sRgbSpace;
    specs.push_back(usual);
  }
  return specs;
}

}  // namespace

IOStm openJPXDecoder(KelDoc, IOStm stream, KelObj, uint64_t length) {
  return JPEG2000DecodeFilterNew(std::move(stream), length ? length : toTheEnd);
}

IOStm openJPXEncoder(KelDoc, IOStm stream, KelObj given, uint64_t) {
  KelFilterParams params(given);
  jpx::EncoderOptions options;
  options.width = params.integer(atoms::Width, 0);
  options.height = params.integer(atoms::Height, 0);
  options.components = params.integer(atoms::Colors, 1);
  options.bits = params.integer(atoms::BitsPerComponent, 8);
  options.tileWidth = params.integer(atoms::TileWidth, 0);
  options.tileHeight = params.integer(atoms::TileHeight, 0);
  options.quality = params.integer(atoms::Quality, options.quality);
  options.lossless = params.boolean(atoms::EncodeLosslessly, false);
  options.mixesComponents = params.boolean(atoms::ColorTransform, true);
  // Needs options.components, set above, to choose a space when the dictionary names none.
  options.header.colors = colourSpaces(params.get(atoms::ColorSpace), options.components);
  return JPEG2000EncodeFilterNew(std::move(stream), true, options);
}

}  // namespace tovk
