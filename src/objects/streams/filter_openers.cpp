/* The standard filters, with the parameters that each reads. */
#include <algorithm>

#include "objects/error_codes.h"
#include "objects/streams/filter_params.h"
#include "objects/streams/filters.h"
#include "objects/streams/image_filter_openers.h"
#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {

// Each field passes its own default to the getter, so an absent entry leaves it as PredictorParams
// sets it. The check runs after all four are read, so it sees the complete set.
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

IOStm ASCIIHexDecodeFilterOpen(KelDoc, IOStm stream, KelObj, uint64_t) {
  return ASCIIHexDecodeFilterNew(std::move(stream));
}
IOStm ASCIIHexEncodeFilterOpen(KelDoc, IOStm stream, KelObj, uint64_t) {
  return ASCIIHexEncodeFilterNew(std::move(stream), true);
}
IOStm ASCII85DecodeFilterOpenDefault(KelDoc, IOStm stream, KelObj, uint64_t) {
  return ASCII85DecodeFilterNew(std::move(stream));
}
IOStm ASCII85EncodeFilterOpen(KelDoc, IOStm stream, KelObj, uint64_t) {
  return ASCII85EncodeFilterNew(std::move(stream), true);
}

IOStm RunLengthDecodeFilterOpen(KelDoc, IOStm stream, KelObj, uint64_t) {
  return RunLengthDecodeFilterNew(std::move(stream));
}

/* `params` is the row length as a number, not a dictionary. */
IOStm RunLengthEncodeFilterOpen(KelDoc, IOStm stream, KelObj params, uint64_t) {
  // Unlike the openers that use KelFilterParams, this one raises for a dictionary instead of
  // taking it as no parameters.
  require(isNull(params) || isNumber(params), err::filterNotMade);
  int32_t rowLength = KelObjIsNull(params) ? 0 : KelIntegerValue(params);
  // Clamping comes before the cast: a row length of -5 becomes 0 and not 4294967291.
  return RunLengthEncodeFilterNew(std::move(stream), true, static_cast<uint32_t>(std::max(rowLength, 0)));
}

// Shared by the decoder and the encoder, so one dictionary means the same in both directions. An
// absent EarlyChange counts as 1, and a value such as 2 raises.
LZWParams readLZWParams(const KelFilterParams& params) {
  const int32_t earlyChange = params.integer(atoms::EarlyChange, 1);
  require(earlyChange == 0 || earlyChange == 1, err::lzwParams);
  return {params.predictor(err::lzwParams), earlyChange != 0};
}

IOStm LZWDecodeFilterOpen(KelDoc, IOStm stream, KelObj params, uint64_t) {
  return LZWDecodeFilterNew(std::move(stream), readLZWParams(KelFilterParams(params)));
}

IOStm LZWEncodeFilterOpen(KelDoc, IOStm stream, KelObj params, uint64_t) {
  return LZWEncodeFilterNew(std::move(stream), true, readLZWParams(KelFilterParams(params)));
}

/* Columns, Colors and BitsPerComponent must be valid even without a predictor, so they are checked as for
 * predictor 2. */
PredictorParams flatePredictor(const KelFilterParams& given) {
  const PredictorParams params = given.predictor(err::flateParams);
  // This test must come before the `std::max` below, which would turn a predictor of 0 into 2 and
  // so hide it.
  require(params.predictor > 0, err::flateParams);
  // Only a temporary gets the raised predictor. Predictor 1 is checked as 2 but returned as 1, so
  // the data is still coded without prediction.
  PredictorParams{std::max(params.predictor, 2), params.columns, params.colors, params.bitsPerComponent}
      .check(err::flateParams);
  return params;
}

IOStm FlateDecodeFilterOpen(KelDoc, IOStm stream, KelObj given, uint64_t) {
  return FlateDecodeFilterNew(std::move(stream), flatePredictor(KelFilterParams(given)));
}

IOStm FlateEncodeFilterOpen(KelDoc, IOStm stream, KelObj given, uint64_t) {
  KelFilterParams params(given);
  const PredictorParams predictor = flatePredictor(params);
  const int32_t effort = params.integer(atoms::Effort, 6);
  // An effort outside -1 to 9 raises `filterNotMade`, while bad predictor entries have already
  // raised `flateParams`.
  require(effort >= -1 && effort <= 9, err::filterNotMade);
  return FlateEncodeFilterNew(std::move(stream), true, {predictor, effort});
}

/* A row of the table below. To add a filter, write the functions that open its decoder and encoder in a
 * new file, and add a row. */
struct KelFilterTableEntry {
  KelFilterRec filter;
  // `atoms::empty` if the filter has no short name.
  BXAtom abbreviation;
};

// The searches compare both names in each row, so a new row must not reuse a name or abbreviation
// that is already here.
constexpr KelFilterTableEntry standardFilters[] = {
    {{atoms::ASCIIHexDecode, ASCIIHexDecodeFilterOpen, ASCIIHexEncodeFilterOpen}, atoms::AHx},
    {{atoms::ASCII85Decode, ASCII85DecodeFilterOpenDefault, ASCII85EncodeFilterOpen}, atoms::A85},
    {{atoms::LZWDecode, LZWDecodeFilterOpen, LZWEncodeFilterOpen}, atoms::LZW},
    {{atoms::RunLengthDecode, RunLengthDecodeFilterOpen, RunLengthEncodeFilterOpen}, atoms::RL},
    {{atoms::CCITTFaxDecode, CCITTFaxDecodeFilterOpen, CCITTFaxEncodeFilterOpen}, atoms::CCF},
    {{atoms::DCTDecode, DCTDecodeFilterOpen, DCTEncodeFilterOpen}, atoms::DCT},
    {{atoms::FlateDecode, FlateDecodeFilterOpen, FlateEncodeFilterOpen}, atoms::Fl},
    {{atoms::JBIG2Decode, JBIG2DecodeFilterOpen, JBIG2EncodeFilterOpen}, atoms::empty},
    {{atoms::JPXDecode, JPXDecodeFilterOpen, JPXEncodeFilterOpen}, atoms::empty},
};

}  // namespace

// The empty name is refused first, because it would otherwise match the empty abbreviation of the
// JBIG2Decode row. The result points into a constant table, so it stays valid and callers need not
// release it. KelFilterLookup asks here before it searches the registered filters, so a standard
// name takes precedence.
const KelFilterRec* KelStandardFilter(BXAtom name) {
  if (name == atoms::empty) return nullptr;
  for (const KelFilterTableEntry& standard : standardFilters) {
    if (standard.filter.name == name || standard.abbreviation == name) return &standard.filter;
  }
  return nullptr;
}

// Going through the table makes abbreviations work: CCF gives 1 just as CCITTFaxDecode does.
// Registered filters are not searched and give 0, as do unknown names.
int32_t sampleBitsOf(BXAtom filter) {
  const KelFilterRec* standard = KelStandardFilter(filter);
  switch (standard ? standard->name : BXAtomNull) {
    case atoms::DCTDecode: return 8;
    case atoms::CCITTFaxDecode:
    case atoms::JBIG2Decode: return 1;
    default: return 0;
  }
}

}  // namespace tovk
