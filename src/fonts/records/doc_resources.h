/* Per-document and per-thread font state. Private to src/fonts. */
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
  HashMap<BXAtom, PDFont> fontsByName; /* fonts that have no dictionary */

  HashMap<uint64_t, int32_t> encodingIndexes; /* by the identity of an indirect Encoding object */
  int32_t nextEncodingIndex = kPDFirstCustomEncoding;

  Vector<PDFont> type3Fonts;
  uint64_t type3Clock = 0;
};

/* Returns the document's font state, creating it on first use. */
DocResourcesRec& resourcesOf(PDDoc doc);
/* Returns null if the state has not been created, or while the document closes. Never allocates. */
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

/* Keeps `record`, which `address` points into, alive until releaseClientHold(address) has been called once
 * for each hold. The record can thus outlive its font, which is destroyed when the document is closed or
 * reloaded. */
void holdForClient(const void* address, std::shared_ptr<const void> record);
/* Ignores an address that is not held. */
void releaseClientHold(const void* address);

void PDFontRecordsInit();
void PDFontRecordsTerm();

}  // namespace tovk
