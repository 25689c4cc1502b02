/* What the hint stream of a linearized file says: where each page is, which shared objects it uses, and
 * where the outlines, the form and so on are. Offsets count bytes from the file's header. */
#pragma once

#include <optional>

#include "save/linearized/hint_bits.h"
#include "tovk/kel.h"

namespace tovk {

/* From the linearization dictionary at the head of the file. */
struct LinearizationParams {
  uint32_t length = 0;   /* L: the length of the file when it was written */
  uint32_t mainXref = 0; /* T: the file offset just before the first entry of the main section */
  uint32_t hintOffset = 0;
  uint32_t hintLength = 0;
  uint32_t firstPage = 0; /* P: the index of the page that is shown first */
  uint32_t firstPageObj = 0;
  uint32_t firstPageEnd = 0;
  uint32_t pageCount = 0;
};

struct HintedPage {
  uint32_t firstObj = 0;
  uint32_t objects = 0;
  uint32_t offset = 0;
  uint32_t length = 0;
  /* The page's range of indices in Hints::usedGroups and Hints::numerators. */
  uint32_t firstReference = 0, references = 0;
};

/* An object that several pages use. */
struct SharedGroup {
  uint32_t obj = 0;
  uint32_t offset = 0;
  uint32_t length = 0;
};

/* The objects of one feature of the document (outlines, form and so on), which are contiguous in the file. */
struct HintedObjects {
  uint32_t firstObj = 0;
  uint32_t objects = 0;
  uint32_t offset = 0;
  uint32_t length = 0;
  Vector<uint32_t> shared; /* indices in Hints::groups of the shared objects that these objects use */
};

struct HintedThumb {
  uint32_t obj = 0;
  uint32_t offset = 0;
};

struct Hints {
  Vector<HintedPage> pages;
  PackedNumbers usedGroups; /* indices in `groups`: those that each page uses, page after page */
  /* For each item of `usedGroups`: how far into the page the group is first used, in sixteenths of the
   * page's length. */
  PackedNumbers numerators;
  Vector<SharedGroup> groups;
  Vector<HintedThumb> thumbs; /* by page index */
  std::optional<HintedObjects> outlines, articles, form, namedDests, structure, pageLabels, renditions, info;
  Vector<HintedObjects> embeddedFiles;

  /* Returns the index of the page that object number `obj` belongs to, or -1. */
  int32_t PageOfObject(uint32_t obj) const;
};

/* Reads the decoded hint stream, whose dictionary says which tables it has. `objectCount` bounds every
 * count in the tables. Raises for malformed data. */
Hints ParseHintStream(KelObj dict, BXStmRec& data, const LinearizationParams& params, uint32_t objectCount);

}  // namespace tovk
