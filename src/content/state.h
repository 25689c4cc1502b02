/* The per-thread state of the page content model, and its initialization and shutdown. */
#pragma once

#include <array>

#include "content/object.h"
#include "support/thread_block.h"

namespace tovk {

struct PDEDocData;         /* defined in doc_data.h */
struct PDSysFontList;      /* defined in fonts/system/list.h */
class PDEAttrTable;        /* defined in elements/graphic_state.h */
class PDEWriterCopyMap;    /* defined in kel_copy.h */
class PagePDEContentCache; /* defined in page_cache.h */

struct ContentState : BXAlloc {
  ContentState();
  ~ContentState();

  BXDLList liveList; /* lists the PDE objects that belong to no document */
  HashMap<KelDoc, std::unique_ptr<PDEDocData>> documents;
  PDDoc scratch = nullptr;
  bool stopping = false; /* shutting down: objects of closing documents need not be copied */

  std::unique_ptr<PDEAttrTable> graphicStates;
  std::unique_ptr<PagePDEContentCache> pageCache;
  std::unique_ptr<PDSysFontList> sysFonts;
  uint64_t changes = 0;                /* how often setters have changed a KelObj; see object_cache.h */
  PDEWriterCopyMap* copyMap = nullptr; /* the map of the innermost copy or write in progress, or null */

  /* Per-thread singletons for objects that are just a name: the device color spaces and soft mask None. */
  std::array<PDERef<PDEObjectRec>, 3> deviceSpaces;
  PDERef<PDEObjectRec> noSoftMask;

  uint16_t optimizeForSpeed = 0;
  uint16_t repairContent = 0;
};

inline ContentState& contentState() { return *block().content; }

void PDFEditInit();
/* Called at shutdown, before the remaining open documents are closed. */
void PDFEditWillTerm();
void PDFEditTerm();

}  // namespace tovk
