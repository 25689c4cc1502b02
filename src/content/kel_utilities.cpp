/*
 * Converts between KelObjs and numbers, rectangles, matrices and filter lists, and creates streams
 * from such lists. A rectangle or matrix is read whole or not at all, while PDEKelArrayToFixeds
 * takes as many elements as it can. For filters, filtersOf pairs each one with its parameters,
 * putFilters writes the list to a dictionary, and newStream hands the encoding parameters it
 * returns to the new stream. Filters and parameters are matched by position, so their order must
 * be kept.
 */
#include "content/kel_utilities.h"

#include <algorithm>
#include <array>

#include "content/kel_copy.h"
#include "objects/accessors.h"
#include "objects/dictionary.h"
#include "objects/streams/filters.h"
#include "objects/streams/stream.h"
#include "support/atoms.h"
#include "support/limits.h"

namespace tovk {
namespace {

template <size_t count>
std::optional<std::array<double, count>> exactNumbers(KelObj array) {
  // A longer array is refused too: five numbers do not make a rectangle out of the first four.
  if (lengthOf(array) != count) return std::nullopt;
  std::array<double, count> numbers;
  for (size_t i = 0; i < count; ++i) {
    const auto number = asNumber(KelArrayGet(array, static_cast<int32_t>(i)));
    if (!number) return std::nullopt;
    numbers[i] = *number;
  }
  return numbers;
}

/* Builds a Filter or DecodeParms value: a single value for one filter, an array for several, the null
 * object if `valueOf` is null for all. */
template <class ValueOf>
KelObj valuePerFilter(KelDoc doc, const PDEFilters& filters, ValueOf valueOf) {
  // This also holds for an empty list, so the code below has at least one filter.
  if (std::all_of(filters.begin(), filters.end(),
                  [&](const auto& filter) { return isNull(valueOf(filter)); }))
    return kelNullObj;
  if (filters.size() == 1) return PDEResourceValueForDoc(doc, valueOf(filters[0]));
  const KelObj array = KelNewArray(doc, false, 0);
  int32_t index = 0;
  // A filter without a value still takes its place: if only the second of two has parameters, the
  // array is [null parms].
  for (const PDEFilterSpec& filter : filters)
    KelArrayPut(array, index++, PDEResourceValueForDoc(doc, valueOf(filter)));
  return array;
}

// Accepts full names only. Abbreviations such as Fl and image filters such as DCTDecode are
// refused.
bool isContentFilter(BXAtom name) {
  return name == atoms::FlateDecode || name == atoms::LZWDecode || name == atoms::RunLengthDecode ||
         name == atoms::ASCII85Decode || name == atoms::ASCIIHexDecode;
}

}  // namespace

// An object without an entry gives null, so a caller that compares the result with its target
// takes it for foreign.
KelDoc PDEKelObjGetDoc(KelObj obj) { return KelObjHasEntry(obj) ? KelDocFromIndex(obj.value) : nullptr; }

std::optional<PDEDoubleRect> PDEKelArrayToRect(KelObj array) {
  const auto numbers = exactNumbers<4>(array);
  if (!numbers) return std::nullopt;
  const auto [left, bottom, right, top] = *numbers;
  return PDEDoubleRect{left, bottom, right, top}.normalized();
}

std::optional<PDEDoubleMatrix> PDEKelArrayToMatrix(KelObj array) {
  const auto numbers = exactNumbers<6>(array);
  if (!numbers) return std::nullopt;
  const auto [a, b, c, d, e, f] = *numbers;
  return PDEDoubleMatrix{a, b, c, d, e, f};
}

int32_t PDEKelArrayToFixeds(KelObj array, BXFixed* values, int32_t count) {
  // Without a buffer the call only reports the length, so that a client can allocate one.
  if (!values) return lengthOf(array);
  // With four elements, a count of 6 stores four values and leaves the last two of the buffer
  // untouched; a count of -1 stores none.
  count = std::clamp(count, 0, lengthOf(array));
  for (int32_t i = 0; i < count; ++i) values[i] = KelNumberToFixedClamped(KelArrayGet(array, i));
  return count;
}

KelObj PDEKelFixedsToArray(KelDoc doc, bool indirect, std::span<const BXFixed> values) {
  const KelObj array = KelNewArray(doc, indirect, checkedCast<int32_t>(values.size()));
  int32_t index = 0;
  for (BXFixed value : values) KelArrayPut(array, index++, KelNewFixed(doc, false, value));
  return array;
}

KelObj PDEKelMatrixToArray(KelDoc doc, const BXFixedMatrix& matrix) {
  return PDEKelFixedsToArray(doc, false,
                             std::array{matrix.a, matrix.b, matrix.c, matrix.d, matrix.h, matrix.v});
}

KelObj PDEKelRectToArray(KelDoc doc, const BXFixedRect& rect) {
  // BXFixedRect holds left, top, right, bottom, but a PDF rectangle begins with its lower left
  // corner, so the order changes here.
  return PDEKelFixedsToArray(doc, false, std::array{rect.left, rect.bottom, rect.right, rect.top});
}

PDEFilters filtersOf(const PDEFilterArray* array) {
  if (!array || array->numFilters <= 0) return {};
  // The limit is checked before any filter is read from the client's array.
  require(array->numFilters <= limits::filterChain, err::tooComplex);
  const PDEFilterSpec* first = array->spec;
  return PDEFilters(first, first + array->numFilters);
}

PDEFilters filtersOf(KelObj filter, KelObj decodeParms) {
  if (isName(filter)) {
    // A single filter name may come with an array of parameters, of which the first applies.
    const KelObj parms = isArray(decodeParms) ? KelArrayGet(decodeParms, 0) : decodeParms;
    return {{parms, kelNullObj, KelNameValue(filter), 0}};
  }
  require(lengthOf(filter) <= limits::filterChain, err::tooComplex);
  PDEFilters filters;
  for (int32_t i = 0; i < lengthOf(filter); ++i) {
    const KelObj parms = isArray(decodeParms) ? KelArrayGet(decodeParms, i) : kelNullObj;
    filters.push_back({parms, kelNullObj, KelNameValue(KelArrayGet(filter, i)), 0});
  }
  // Handles [/FlateDecode] with a plain dictionary as DecodeParms, for which the loop has stored
  // null. With two filters the dictionary cannot be matched to either and is left out.
  if (filters.size() == 1 && isDict(decodeParms)) filters[0].decodeParms = decodeParms;
  return filters;
}

PDEFilters PDEKelStreamGetFilters(KelObj stream) {
  return filtersOf(entryOf(stream, atoms::Filter), entryOf(stream, atoms::DecodeParms));
}

PDEFilters contentFiltersOf(KelObj stream) {
  // The parameters are left out, so the result may not describe how the stream's own data is
  // decoded.
  PDEFilters filters = filtersOf(entryOf(stream, atoms::Filter), kelNullObj);
  std::erase_if(filters, [](const PDEFilterSpec& filter) { return !isContentFilter(filter.name); });
  return filters;
}

KelObj putFilters(KelObj dict, const PDEFilters& filters) {
  const KelDoc doc = KelObjGetDoc(dict);
  /* The filters may come from an inline image, which abbreviates their names. */
  const auto name = [](const PDEFilterSpec& filter) {
    const KelFilterRec* standard = KelStandardFilter(filter.name);
    return nameObj(standard ? standard->name : filter.name);
  };
  const auto decodeParms = [](const PDEFilterSpec& filter) { return filter.decodeParms; };
  const auto encodeParms = [](const PDEFilterSpec& filter) {
    // Filters read from a dictionary have no encoding parameters, so the decoding ones are used
    // for both directions.
    return isNull(filter.encodeParms) ? filter.decodeParms : filter.encodeParms;
  };
  // Both keys are put even if the value is null, so that older entries of `dict` do not remain in
  // force beside the new list.
  KelDictPut(dict, atoms::Filter, valuePerFilter(doc, filters, name));
  KelDictPut(dict, atoms::DecodeParms, valuePerFilter(doc, filters, decodeParms));
  return valuePerFilter(doc, filters, encodeParms);
}

KelObj PDEKelStreamAttrsWithFlate(KelDoc doc) {
  const KelObj dict = KelNewDict(doc, false, 0);
  putName(dict, atoms::Filter, atoms::FlateDecode);
  return dict;
}

KelObj newStream(KelObj dict, const PDEFilters& filters, IOStm data, StreamData form) {
  // Must come before the stream is made, which needs both the completed dictionary and the
  // returned parameters.
  const KelObj encodeParms = putFilters(dict, filters);
  return KelNewStreamInternal(KelObjGetDoc(dict), std::move(data), -1, form == StreamData::decoded, dict,
                              encodeParms, -1, false);
}

}  // namespace tovk
