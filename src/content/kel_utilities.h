/* Small conversions between the objects of documents and the records of the page content model. */
#pragma once

#include <optional>
#include <span>

#include "content/geometry.h"
#include "objects/type_tests.h"
#include "support/memory.h"
#include "support/streams/stream.h"
#include "tovk/pde/objects.h"

namespace tovk {

/* Null for a direct null, number, boolean or name, and for an object whose document is closed. */
KelDoc PDEKelObjGetDoc(KelObj obj);

/* A direct name that fits into any document. */
inline KelObj nameObj(BXAtom name) { return KelNewName(nullptr, false, name); }

/* The keys (as names) and values of a dictionary or stream; none for anything else. */
Vector<std::pair<KelObj, KelObj>> entriesOf(KelObj dict);

/* Nothing unless the object is an array of exactly 4 or 6 numbers. The rectangle is normalized. */
std::optional<PDEDoubleRect> PDEKelArrayToRect(KelObj array);
std::optional<PDEDoubleMatrix> PDEKelArrayToMatrix(KelObj array);
/* Reads at most `count` numbers and returns how many; with null `values`, how many there are. */
int32_t PDEKelArrayToFixeds(KelObj array, BXFixed* values, int32_t count);
KelObj PDEKelFixedsToArray(KelDoc doc, bool indirect, std::span<const BXFixed> values);
KelObj PDEKelMatrixToArray(KelDoc doc, const BXFixedMatrix& matrix);
KelObj PDEKelRectToArray(KelDoc doc, const BXFixedRect& rect);

/* What the library makes for itself while this lives does not mark the document as changed. */
class PDEKelDocDirtyGuard {
 public:
  explicit PDEKelDocDirtyGuard(KelDoc doc); /* which may be null */
  ~PDEKelDocDirtyGuard();
  PDEKelDocDirtyGuard(const PDEKelDocDirtyGuard&) = delete;
  PDEKelDocDirtyGuard& operator=(const PDEKelDocDirtyGuard&) = delete;

 private:
  KelDoc doc_;
  bool wasDirty_;
};

/* ---- Filters ---- */

using PDEFilters = Vector<PDEFilterSpec>;

/* None for a null array. */
PDEFilters filtersOf(const PDEFilterArray* array);
/* From the values of Filter and DecodeParms. */
PDEFilters filtersOf(KelObj filter, KelObj decodeParms);
PDEFilters PDEKelStreamGetFilters(KelObj stream);
/* Those that page content can be written with again: the ASCII, LZW, Flate and RunLength filters, without
 * parameters. */
PDEFilters contentFiltersOf(KelObj stream);

/* Sets or removes Filter and DecodeParms, and returns the parameters to encode with. */
KelObj putFilters(KelObj dict, const PDEFilters& filters);

enum class StreamData { decoded, encoded };
/* A new stream with all that is left of `data`. `dict` is direct, and gets the filters. */
KelObj newStream(KelObj dict, const PDEFilters& filters, IOStm data, StreamData form);

}  // namespace tovk
