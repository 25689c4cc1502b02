/* Documents that arrive in pieces. */
#ifndef TOVK_PD_READ_AHEAD_H
#define TOVK_PD_READ_AHEAD_H

#include "tovk/pd/types.h"

enum {
  kPDReadAheadForm = 0x1,
  kPDReadAheadWholeFile = 0x2,
  kPDReadAheadPageLabels = 0x4,
  kPDReadAheadStructure = 0x8,
  kPDReadAheadRenditions = 0x10
};

TOVK_API void PDDocReadAhead(PDDoc doc, uint32_t flags);
TOVK_API void PDDocReadAheadPages(PDDoc doc, int32_t first, int32_t count);
TOVK_API void PDDocReadAheadEmbeddedFile(PDDoc doc, KelObj stream);
TOVK_API void PDDocRequestEntireFile(PDDoc doc);
TOVK_API void PDDocRequestPages(PDDoc doc, int32_t first, int32_t count);

#endif
