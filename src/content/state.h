/* What the page content model keeps for a thread, and its start and stop. */
#pragma once

#include <array>

#include "content/object.h"
#include "support/thread_block.h"

namespace tovk {

struct PDEDocData;         /* doc_data.h */
struct PDSysFontList;      /* fonts/system/list.h */
class PDEAttrTable;        /* elements/graphic_state.h */
class PDEWriterCopyMap;    /* kel_copy.h */
class PagePDEContentCache; /* page_cache.h */

struct ContentState : BXAlloc {
  ContentState();
  ~ContentState();

  BXDLList liveList; /* of the objects that belong to no document */
  HashMap<KelDoc, std::unique_ptr<PDEDocData>> documents;
  PDDoc scratch = nullptr;
  bool stopping = false; /* documents close for the last time: nothing is worth saving from them */

  std::unique_ptr<PDEAttrTable> graphicStates;
  std::unique_ptr<PagePDEContentCache> pageCache;
  std::unique_ptr<PDSysFontList> sysFonts;
  PDEWriterCopyMap* copyMap = nullptr; /* of the innermost copy or write */

  /* Objects that stand for a name, of which the thread has one each. */
  std::array<PDERef<PDEObjectRec>, 3> deviceSpaces;
  PDERef<PDEObjectRec> noSoftMask;

  uint16_t optimizeForSpeed = 0;
  uint16_t repairContent = 0;
};

inline ContentState& contentState() { return *block().content; }

void PDFEditInit();
/* Before the documents that are still open are closed. */
void PDFEditWillTerm();
void PDFEditTerm();

}  // namespace tovk
