/* Per-document and per-thread font state. Private to src/fonts. */
#pragma once

#include "document/document.h"
#include "fonts/encodings/encoding_record.h"
#include "fonts/records/widths.h"

namespace tovk {

struct DocResourcesRec : DocumentPart, BXAlloc {
  /* The encoding and widths records that PDFontReread has replaced. They are kept since callers may still
   * be using them. */
  Vector<std::shared_ptr<const void>> formerRecords;

  Vector<std::unique_ptr<PDFontRec>> fontTable;
  HashMap<uint64_t, PDFont> fontsByDict;
  Map<String, PDFont> fontsByName; /* fonts that have no dictionary */

  /* The encoding index assigned to each indirect Encoding object, by KelObjIdentity. */
  HashMap<uint64_t, int32_t> encodingObjects;
  int32_t nextEncodingIndex = kPDFirstCustomEncoding;

  Vector<PDFont> type3Fonts;
  uint64_t type3Clock = 0;
};

/* Returns the document's font state, creating it on first use. */
DocResourcesRec& resourcesOf(PDDoc doc);
/* Returns null if the state has not been created, or while the document closes. Never allocates. */
DocResourcesRec* findResources(PDDoc doc);

struct PDFontState : BXAlloc {
  HashSet<PDFont> fonts; /* the fonts of all open documents */
  uint32_t unnamedType3Fonts = 0;

  struct ClientHold {
    std::shared_ptr<const void> record;
    size_t count = 0;
  };
  /* Keyed by the address that the client was given; see holdForClient. */
  HashMap<const void*, ClientHold> clientHolds;
};

/* Keeps `record` alive until each call of this function has been matched by releaseClientHold(address).
 * `address` is the pointer into `record` that the client is given. The record can thus outlive its font,
 * which is destroyed when the document is closed or reloaded. */
void holdForClient(const void* address, std::shared_ptr<const void> record);
/* Ignores an address that is not held. */
void releaseClientHold(const void* address);

void PDFontRecordsInit();
void PDFontRecordsTerm();

}  // namespace tovk
