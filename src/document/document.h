/* A document as clients hold it: a counted record over the objects of one file, with what the layers above
 * keep about it.
 *
 * Clients and handles (pages, thumbnails, fonts) hold references alike, so a page handle stays usable after
 * the client closed its document. The last reference of a client ends the document; one that a handle gives
 * back last leaves it open, until the thread next opens or closes a document. */
#pragma once

#include <memory>

#include "document/error_codes.h"
#include "document/pages/page.h"
#include "document/security/permissions.h"
#include "document/security/security.h"
#include "support/atoms.h"
#include "support/memory.h"
#include "support/text/text.h"
#include "tovk/pd/destinations.h"
#include "tovk/pd/documents.h"
#include "tovk/pd/events.h"
#include "tovk/pd/files.h"
#include "tovk/pd/metadata.h"
#include "tovk/pd/pages.h"
#include "tovk/pd/preferences.h"
#include "tovk/pd/read_ahead.h"
#include "tovk/pd/saving.h"
#include "tovk/pd/security.h"
#include "tovk/pd/trees.h"

namespace tovk {

class PDLinFileRec; /* document/read_ahead.h */

/* What a part of the library keeps with a document. It goes before the document's objects do. */
struct DocumentPart {
  virtual ~DocumentPart() = default;
  /* True for a part whose destructor still needs the others, such as the fonts. */
  virtual bool goesFirst() const { return false; }
};

struct NotedError {
  BXErrorCode code;
  TextHolder text; /* may be null */
};

}  // namespace tovk

struct PDDocRec : tovk::BXAlloc {
  PDDocRec();
  ~PDDocRec();

  uint32_t serial = 0;
  int32_t references = 1;
  KelDoc kel = nullptr;
  BXFile file = nullptr;
  bool ownsFile = false;
  uint32_t flags = 0; /* all but the modified flag, which the objects keep */
  uint32_t creationFlags = 0;
  bool announced = false; /* listeners were told that it opened */
  bool closing = false;
  bool saving = false;

  KelObj catalog = {};
  KelObj pagesRoot = {};
  int32_t pageCount = -1; /* -1: not known */
  tovk::PageCache pages;

  tovk::DocumentSecurity security;
  tovk::DocumentPermissions permissions;

  std::shared_ptr<tovk::PDLinFileRec> linearized;
  tovk::Map<const void*, std::unique_ptr<tovk::DocumentPart>>
      parts; /* by an address that their owner chose */

  BXFileSys updateFileSys = nullptr; /* a file beside it that takes its changes */
  BXPathName updatePath = nullptr;

  uint32_t notedOnce = 0; /* problems that are noted a single time */
  tovk::Vector<tovk::NotedError> notedErrors;
  bool guardFlag = false; /* a linearized save leaves the first page's contents in one piece */
};

namespace tovk {

/* Raises unless it is one of the thread's open documents. Nothing is read through a pointer before it is
 * found. */
void PDDocCheckValid(PDDoc doc);
PDDocRec& checked(PDDoc doc);

void PDDocAddRef(PDDoc doc);
void PDDocDropRef(PDDoc doc); /* never closes */
void PDDocCloseAll();

uint32_t PDDocGetSerial(PDDoc doc);
void PDDocGetFileNameText(PDDoc doc, BXText text);
KelObj PDDocOutlineRoot(PDDoc doc); /* the null object when there is none */

void PDDocNoteError(PDDoc doc, BXErrorCode code,
                    BXText text); /* keeps the first three, with copies of the texts */
void PDDocNoteErrorString(PDDoc doc, BXErrorCode code, const char* text);

/* Plug-ins reach these through a table, so they have C linkage. */
extern "C" {
PDDoc PDDocOpenFromBXFileSimply(BXFile file); /* only if it needs no password and no repair */
void PDDocSetNotedOnce(PDDoc doc, uint32_t bits);
uint32_t PDDocGetNotedOnce(PDDoc doc);
void PDDocClearNotedOnce(PDDoc doc, uint32_t bits);
BXBool PDDocGetGuardFlag(PDDoc doc);
void PDDocSetGuardFlag(PDDoc doc, BXBool on);
}

/* Adds a new record to the thread's list, or takes it out and frees it with everything it holds. */
PDDoc newDocument();
void tearDown(PDDoc doc);
/* Destroys all DocumentParts, also those that are made meanwhile. */
void dropParts(PDDocRec& doc);
/* Ends documents that nothing refers to any more. */
void closeUnreferenced();

/* After the objects were read: the catalog, and what hangs on it. */
void readCatalog(PDDocRec& doc);

/* The record that is kept under `key`, made when it is first asked for. */
template <class Part>
Part& documentPart(PDDocRec& doc, const void* key) {
  auto& slot = doc.parts[key];
  if (!slot) slot = std::make_unique<Part>();
  return static_cast<Part&>(*slot);
}

}  // namespace tovk
