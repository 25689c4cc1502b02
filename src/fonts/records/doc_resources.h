/* What the font layer keeps for a document and for a thread. Only the font layer includes this. */
#pragma once

#include "document/document.h"
#include "fonts/encodings/encoding_record.h"
#include "fonts/records/widths.h"

namespace tovk {

struct DocResourcesRec : DocumentPart, BXAlloc {
  /* Records stay here when their font is reread, since callers may still be using them. */
  Vector<std::unique_ptr<PDFontEncodingRec>> encodingRecs;
  Vector<std::unique_ptr<PDFontWidthsRec>> widthsRecs;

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
};

void PDFontRecordsInit();
void PDFontRecordsTerm();

}  // namespace tovk
