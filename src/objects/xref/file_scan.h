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
    uint64_t offset; /* of its dictionary, or of the cross-reference stream whose dictionary it is */
    bool isStream;
  };

  HashMap<uint32_t, KelLabel> objects; /* by number; the last one of a number */
  Vector<Trailer> trailers;            /* in the order of the file */
  Vector<uint32_t> objStms;
  Vector<uint32_t> catalogs;
  Vector<uint32_t> encryptDicts;
  Vector<uint64_t> deflated; /* where the data of the first compressed streams begins */
};

KelFileScan KelScanFile(KelDoc doc);

/* The real offset of an object whose cross-reference entry is wrong; null when it is not in the file. The
 * file is scanned once. */
const KelLabel* KelDocFindLabel(KelDoc doc, uint32_t number);

}  // namespace tovk
