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
    uint64_t offset;  /* file offset of the dictionary, or of a cross-reference stream's label */
    uint64_t section; /* file offset of the cross-reference table or stream */
    bool isStream;
  };

  HashMap<uint32_t, KelLabel> objects; /* by object number; the last definition wins */
  /* The numbers that tables list as free -> the last such table's offset, and the number's next generation.
   */
  HashMap<uint32_t, KelLabel> freed;
  Vector<Trailer> trailers; /* in the order of the file */
  /* The object numbers of the object streams, catalogs and so on, in the order of the file. */
  Vector<uint32_t> objStms;
  Vector<uint32_t> catalogs;
  Vector<uint32_t> encryptDicts;
  Vector<uint32_t> infos;     /* information dictionaries, judged by their Producer */
  Vector<uint64_t> deflated;  /* file offsets of the data of the first few Flate streams */
  uint64_t lastStartxref = 0; /* file offset of the last keyword "startxref", or 0 */
  /* File offset of the first label whose stream the file's end breaks off. */
  uint64_t unfinishedStream = UINT64_MAX;
  /* File offset of the last cross-reference section, or 0. It may break off. That of a file inside the
   * unfinished stream does not count. */
  uint64_t lastSection = 0;
};

/* Scans the file from the offset `from` on. */
KelFileScan KelScanFile(KelDoc doc, uint64_t from = 0);

/* Finds the label of an object whose cross-reference entry is wrong; null when the file has no such label.
 * Only the first call scans the file. */
const KelLabel* KelDocFindLabel(KelDoc doc, uint32_t number);

}  // namespace tovk
