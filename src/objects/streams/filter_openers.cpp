/* The standard filters, with the parameters that each reads. */
#include <algorithm>

#include "objects/error_codes.h"
#include "objects/streams/filter_params.h"
#include "objects/streams/filters.h"
#include "objects/streams/image_filter_openers.h"
#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {

PredictorParams KelFilterParams::predictor(BXErrorCode code) const {
  PredictorParams params;
  params.predictor = integer(atoms::Predictor, params.predictor);
  params.columns = integer(atoms::Columns, params.columns);
  params.colors = integer(atoms::Colors, params.colors);
  params.bitsPerComponent = integer(atoms::BitsPerComponent, params.bitsPerComponent);
  params.check(code);
  return params;
}

namespace {

IOStm openHexDecoder(KelDoc, IOStm stream, KelObj, uint64_t) {
  return ASCIIHexDecodeFilterNew(std::move(stream));
}
IOStm openHexEncoder(KelDoc, IOStm stream, KelObj, uint64_t) {
  return ASCIIHexEncodeFilterNew(std::move(stream), true);
}
IOStm open85Decoder(KelDoc, IOStm stream, KelObj, uint64_t) {
  return ASCII85DecodeFilterNew(std::move(stream));
}
IOStm open85Encoder(KelDoc, IOStm stream, KelObj, uint64_t) {
  return ASCII85EncodeFilterNew(std::move(stream), true);
}

IOStm openRunLengthDecoder(KelDoc, IOStm stream, KelObj, uint64_t) {
  return RunLengthDecodeFilterNew(std::move(stream));
}

/* `params` is the row length as a number, not a dictionary. */
IOStm openRunLengthEncoder(KelDoc, IOStm stream, KelObj params, uint64_t) {
  require(isNull(params) || isNumber(params), err::filterNotMade);
  int32_t rowLength = KelObjIsNull(params) ? 0 : KelIntegerValue(params);
  return RunLengthEncodeFilterNew(std::move(stream), true, static_cast<uint32_t>(std::max(rowLength, 0)));
}

bool earlyChange(const KelFilterParams& params) {
  int32_t value = params.integer(atoms::EarlyChange, 1);
  require(value == 0 || value == 1, err::lzwParams);
  return value != 0;
}

IOStm openLZWDecoder(KelDoc, IOStm stream, KelObj given, uint64_t) {
  KelFilterParams params(given);
  return LZWDecodeFilterNew(std::move(stream), params.predictor(err::lzwParams), earlyChange(params));
}

IOStm openLZWEncoder(KelDoc, IOStm stream, KelObj given, uint64_t) {
  KelFilterParams params(given);
  return LZWEncodeFilterNew(std::move(stream), true, params.predictor(err::lzwParams), earlyChange(params));
}

/* Columns, Colors and BitsPerComponent must be valid even without a predictor, so they are checked as for
 * predictor 2. */
PredictorParams flatePredictor(const KelFilterParams& given) {
  const PredictorParams params = given.predictor(err::flateParams);
  require(params.predictor > 0, err::flateParams);
  PredictorParams{std::max(params.predictor, 2), params.columns, params.colors, params.bitsPerComponent}
      .check(err::flateParams);
  return params;
}

IOStm openFlateDecoder(KelDoc, IOStm stream, KelObj given, uint64_t) {
  return FlateDecodeFilterNew(std::move(stream), flatePredictor(KelFilterParams(given)));
}

IOStm openFlateEncoder(KelDoc, IOStm stream, KelObj given, uint64_t) {
  KelFilterParams params(given);
  const PredictorParams predictor = flatePredictor(params);
  const int32_t effort = params.integer(atoms::Effort, 6);
  require(effort >= -1 && effort <= 9, err::filterNotMade);
  return FlateEncodeFilterNew(std::move(stream), true, predictor, effort);
}

/* A row of the table below. To add a filter, write the functions that open its decoder and encoder in a
 * new file, and add a row. */
struct StandardFilter {
  KelFilterRec filter;
  BXAtom abbreviation;
};

constexpr StandardFilter standardFilters[] = {
    {{atoms::ASCIIHexDecode, openHexDecoder, openHexEncoder}, atoms::AHx},
    {{atoms::ASCII85Decode, open85Decoder, open85Encoder}, atoms::A85},
    {{atoms::LZWDecode, openLZWDecoder, openLZWEncoder}, atoms::LZW},
    {{atoms::RunLengthDecode, openRunLengthDecoder, openRunLengthEncoder}, atoms::RL},
    {{atoms::CCITTFaxDecode, openFaxDecoder, openFaxEncoder}, atoms::CCF},
    {{atoms::DCTDecode, openDCTDecoder, openDCTEncoder}, atoms::DCT},
    {{atoms::FlateDecode, openFlateDecoder, openFlateEncoder}, atoms::Fl},
    {{atoms::JBIG2Decode, openJBIG2Decoder, openJBIG2Encoder}, atoms::empty},
    {{atoms::JPXDecode, openJPXDecoder, openJPXEncoder}, atoms::empty},
};

}  // namespace

const KelFilterRec* KelStandardFilter(BXAtom name) {
  if (name == atoms::empty) return nullptr;
  for (const StandardFilter& standard : standardFilters) {
    if (standard.filter.name == name || standard.abbreviation == name) return &standard.filter;
  }
  return nullptr;
}

}  // namespace tovk
