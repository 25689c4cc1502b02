/* Small conversions between the objects of documents and the records of the page content model. */
#pragma once

#include <optional>
#include <span>

#include "content/geometry.h"
#include "objects/entries.h"
#include "support/memory.h"
#include "support/streams/stream.h"
#include "tovk/pde/objects.h"

namespace tovk {

/* Returns the document of `obj`. Null for a direct null, number, boolean or name, and if the document is
 * closed. */
KelDoc PDEKelObjGetDoc(KelObj obj);

/* Returns a direct name object, which any document can hold. */
inline KelObj nameObj(BXAtom name) { return KelNewName(nullptr, false, name); }

/* These two return nullopt unless `array` holds exactly 4 (rectangle) or 6 (matrix) numbers. The rectangle is
 * normalized. */
std::optional<PDEDoubleRect> PDEKelArrayToRect(KelObj array);
std::optional<PDEDoubleMatrix> PDEKelArrayToMatrix(KelObj array);
/* Reads at most `count` numbers into `values`, and returns how many were read. If `values` is null,
 * returns the array's length. */
int32_t PDEKelArrayToFixeds(KelObj array, BXFixed* values, int32_t count);
/* These three return a new array of numbers. The last two arrays are direct. */
KelObj PDEKelFixedsToArray(KelDoc doc, bool indirect, std::span<const BXFixed> values);
KelObj PDEKelMatrixToArray(KelDoc doc, const BXFixedMatrix& matrix);
KelObj PDEKelRectToArray(KelDoc doc, const BXFixedRect& rect);

/* ---- Filters ---- */

using PDEFilters = Vector<PDEFilterSpec>;

/* Returns an empty list if `array` is null. */
PDEFilters filtersOf(const PDEFilterArray* array);
/* Builds the list from the values of Filter and DecodeParms. */
PDEFilters filtersOf(KelObj filter, KelObj decodeParms);
PDEFilters PDEKelStreamGetFilters(KelObj stream);
/* Returns the stream's filters that can be reused to write page content: ASCII, LZW, Flate and RunLength,
 * without their parameters. */
PDEFilters contentFiltersOf(KelObj stream);

/* Sets or removes Filter and DecodeParms, and returns the parameters to encode with. */
KelObj putFilters(KelObj dict, const PDEFilters& filters);

/* Returns a new direct dictionary with the Filter FlateDecode, to create a compressed stream with. */
KelObj PDEKelStreamAttrsWithFlate(KelDoc doc);

enum class StreamData { decoded, encoded };
/* Creates a stream from the remaining bytes of `data`, with the direct dictionary `dict`. Sets Filter and
 * DecodeParms in `dict` from `filters`. */
KelObj newStream(KelObj dict, const PDEFilters& filters, IOStm data, StreamData form);

}  // namespace tovk
