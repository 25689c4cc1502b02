/* Scans a file for its objects without using its cross-reference data: each begins with a label, "5 0
 * obj". */
#pragma once

#include <cstdint>

#include "objects/value.h"
#include "support/memory.h"

namespace tovk {

struct KelLabel {
  uint64_t offset;
  uint16_t generation;
};

struct KelFileScan {
  struct Trailer {
    uint64_t offset; /* where the dictionary begins, or the label of a cross-reference stream */
    bool isStream;
  };

  HashMap<uint32_t, KelLabel> objects; /* by object number; the last definition wins */
  Vector<Trailer> trailers;            /* in the order of the file */
  Vector<uint32_t> objStms;
  Vector<uint32_t> catalogs;
  Vector<uint32_t> encryptDicts;
  Vector<uint64_t> deflated; /* data offsets of the first few Flate streams */
};

KelFileScan KelScanFile(KelDoc doc);

/* The real offset of an object whose cross-reference entry is wrong; null when it is not in the file. The
 * file is scanned once. */
const KelLabel* KelDocFindLabel(KelDoc doc, uint32_t number);

}  // namespace tovk
