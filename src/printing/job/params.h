/* The job's own copies of a client's settings. */
#pragma once

#include <cstring>

#include "optional_content/visibility.h"
#include "support/errors.h"
#include "tovk/pd/print_params.h"

namespace tovk {

void PrintParamsInitDefaults(PrintParamsRec* params);

/* Lays a client's record over `copy`, as far as its size word reaches. Raises err::badParameter for a size
 * that no record has. */
template <class Record>
void overlayRecord(Record& copy, const Record* given) {
  constexpr uint32_t largestRecord = 65536;
  require(given && given->size >= 1 && given->size <= largestRecord);
  std::memcpy(&copy, given, std::min<size_t>(given->size, sizeof copy));
  copy.size = sizeof copy;
}

/* A complete record whose values are all in range, with the rules for EPS files applied. */
PrintParamsRec settledParams(const PrintParamsRec* given);
/* The client's, with the defaults and the resolutions of `params` where its record is missing or short. */
FlattenerSettingsRec settledFlattenerSettings(const PrintParamsRec& params);

/* `given`, or for null a copy of the document's with the automatic changes for printing. */
OCContextHolder printingOCContext(PDDoc doc, PDOCContext given = nullptr);

bool PrintParamsHasBoundingBox(const PrintParamsRec& params);

}  // namespace tovk
