/* What the hint stream of a linearized file says: where each page is, which shared objects it uses, and where
 * the objects of the other features are. Offsets are those of the file. */
#pragma once

#include <optional>

#include "save/linearized/hint_bits.h"
#include "tovk/kel.h"

namespace tovk {

/* From the linearization dictionary at the head of the file. */
struct LinearizationParams {
  uint32_t length = 0;   /* of the file when it was written */
  uint32_t mainXref = 0; /* where the entries of the main section begin */
  uint32_t hintOffset = 0;
  uint32_t hintLength = 0;
  uint32_t firstPage = 0; /* its index */
  uint32_t firstPageObj = 0;
  uint32_t firstPageEnd = 0;
  uint32_t pageCount = 0;
};

struct HintedPage {
  uint32_t firstObj = 0;
  uint32_t objects = 0;
  uint32_t offset = 0;
  uint32_t length = 0;
  uint32_t firstReference = 0, references = 0; /* in Hints::usedGroups and Hints::numerators */
};

/* An object that several pages use. */
struct SharedGroup {
  uint32_t obj = 0;
  uint32_t offset = 0;
  uint32_t length = 0;
};

/* The objects of one feature, which are contiguous in the file. */
struct HintedObjects {
  uint32_t firstObj = 0;
  uint32_t objects = 0;
  uint32_t offset = 0;
  uint32_t length = 0;
  Vector<uint32_t> shared; /* the shared groups that it uses */
};

struct HintedThumb {
  uint32_t obj = 0;
  uint32_t offset = 0;
};

struct Hints {
  Vector<HintedPage> pages;
  PackedNumbers usedGroups; /* by the pages, one after the other: indices in `groups` */
  PackedNumbers numerators; /* how far into the page each is first used, in sixteenths */
  Vector<SharedGroup> groups;
  Vector<HintedThumb> thumbs; /* by page */
  std::optional<HintedObjects> outlines, articles, form, namedDests, structure, pageLabels, renditions, info;
  Vector<HintedObjects> embeddedFiles;

  /* The page that an object belongs to, or -1. */
  int32_t pageOf(uint32_t obj) const;
};

/* Reads the decoded hint stream, whose dictionary says which tables it has. `objectCount` bounds every
 * count in the tables. Raises for malformed data. */
Hints readHints(KelObj dict, BXStmRec& data, const LinearizationParams& params, uint32_t objectCount);

}  // namespace tovk
