/* What the font layer keeps for a document and for a thread. Only the font layer includes this. */
#pragma once

#include "document/document.h"
#include "fonts/encodings/encoding_record.h"
#include "fonts/records/widths.h"

namespace tovk {

struct DocResourcesRec : DocumentPart, BXAlloc {
  /* The encodings and widths of fonts that were reread, which callers may still be using. */
  Vector<std::shared_ptr<const void>> formerRecords;

  Vector<std::unique_ptr<PDFontRec>> fontTable;
  HashMap<uint64_t, PDFont> fontsByDict;
  HashMap<BXAtom, PDFont> fontsByName; /* those without a dictionary */

  HashMap<uint64_t, int32_t> encodingIndexes; /* of the indirect Encoding objects */
  int32_t nextEncodingIndex = kPDFirstCustomEncoding;

  Vector<PDFont> type3Fonts;
  uint64_t type3Clock = 0;
};

/* Made on the first request. */
DocResourcesRec& resourcesOf(PDDoc doc);
/* Null when there has been none, and while the document closes. It allocates nothing. */
DocResourcesRec* findResources(PDDoc doc);

struct PDFontState : BXAlloc {
  HashSet<PDFont> fonts; /* of all open documents */
  uint32_t unnamedType3Fonts = 0;

  struct ClientHold {
    std::shared_ptr<const void> record;
    size_t count = 0;
  };
  HashMap<const void*, ClientHold> clientHolds; /* by the address that the client was given */
};

/* Keeps `record`, which `address` points into, until that address is released as often. It thereby outlives
 * its font, which goes when the document is closed or read again. */
void holdForClient(const void* address, std::shared_ptr<const void> record);
/* Ignores an address that is not held. */
void releaseClientHold(const void* address);

void PDFontRecordsInit();
void PDFontRecordsTerm();

}  // namespace tovk
