/* A document as clients hold it: a reference-counted record over the objects of one file, with the state
 * that higher layers attach to it.
 *
 * Clients and handles (pages, thumbnails, fonts) share one reference count, so a page handle stays usable
 * after the client closed its document. If PDDocClose drops the last reference, the document is destroyed
 * at once; if a handle drops it, only when the thread next opens or closes a document. */
#pragma once

#include <memory>

#include "document/error_codes.h"
#include "document/pages/page.h"
#include "document/security/permissions.h"
#include "document/security/security.h"
#include "objects/file_mark.h"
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

/* State that a higher layer attaches to a document. It is destroyed before the document's PDF objects. */
struct DocumentPart {
  virtual ~DocumentPart() = default;
  /* True for a part that must be destroyed first, because its destructor uses other parts (the fonts,
   * say). */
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

  uint32_t serial = 0; /* unlike the record's address, never used for another document of the thread */
  int32_t references = 1;
  KelDoc kel = nullptr;
  BXFile file = nullptr;
  bool ownsFile = false;
  bool isTemporary = false;   /* the client opened the file as one to be deleted at the end */
  uint32_t flags = 0;         /* kPDDoc flags; kPDDocModified is kept by `kel` instead */
  uint32_t creationFlags = 0; /* kPDDocCreate flags */
  bool announced = false;     /* the DocDidOpen notification was sent */
  bool closing = false;
  bool saving = false;

  KelObj catalog = {};
  KelObj pagesRoot = {};
  int32_t pageCount = -1; /* -1: not known */
  tovk::PageCache pages;

  tovk::DocumentSecurity security;
  tovk::DocumentPermissions permissions;

  std::shared_ptr<tovk::PDLinFileRec> linearized;
  /* By the address that stands for the type; see documentPart. */
  tovk::Map<const void*, std::unique_ptr<tovk::DocumentPart>> parts;

  /* The file system and path of a separate file that holds the changes to this document. `updatePath` is
   * null if there is no such file. */
  BXFileSys updateFileSys = nullptr;
  BXPathName updatePath = nullptr;
  tovk::FileMark updateMark; /* that file as the document last read or wrote it */

  uint32_t notedOnce = 0; /* a bit for each problem that was reported already */
  tovk::Vector<tovk::NotedError> notedErrors;
  bool guardFlag = false; /* If set, a linearized save does not split the content stream of the first page. */

  /* KelDocument::changeCount when the changes in the update file were read or saved. They mark the document
   * as modified, but only later ones can be lost. */
  uint64_t savedChanges = 0;
};

namespace tovk {

/* Raises unless `doc` is one of the thread's open documents. A dangling pointer is safe to pass. `checked`
 * also returns the record. */
void PDDocCheckValid(PDDoc doc);
PDDocRec& checked(PDDoc doc);

void PDDocAddRef(PDDoc doc);
void PDDocDropRef(PDDoc doc); /* does not close the document, even at a count of 0 */
void PDDocCloseAll();

/* Keeps a document open. If a client's callback closes the document meanwhile, it is closed when the hold
 * ends. */
class DocHold : NotCopied {
 public:
  explicit DocHold(PDDoc doc) : doc_(doc) { PDDocAddRef(doc); }
  ~DocHold();

 private:
  PDDoc doc_;
};

uint32_t PDDocGetSerial(PDDoc doc);
/* Sets `text` to the name of the document's file. */
void PDDocGetFileNameText(PDDoc doc, BXText text);
/* Returns the catalog's Outlines, or the null object. */
KelObj PDDocOutlineRoot(PDDoc doc);

/* Records an error and a copy of its text in notedErrors, unless three are there already. */
void PDDocNoteError(PDDoc doc, BXErrorCode code, BXText text);
void PDDocNoteErrorString(PDDoc doc, BXErrorCode code, const char* text);

/* Plug-ins reach these through an HFT, so they have C linkage. */
extern "C" {
PDDoc PDDocOpenFromBXFileSimply(BXFile file); /* raises if the file needs a password or repair */
/* Accessors of PDDocRec::notedOnce and PDDocRec::guardFlag. */
void PDDocSetNotedOnce(PDDoc doc, uint32_t bits);
uint32_t PDDocGetNotedOnce(PDDoc doc);
void PDDocClearNotedOnce(PDDoc doc, uint32_t bits);
BXBool PDDocGetGuardFlag(PDDoc doc);
void PDDocSetGuardFlag(PDDoc doc, BXBool on);
}

/* newDocument adds an empty record to the thread's list of documents; tearDown removes one and frees it
 * with everything it holds. */
PDDoc newDocument();
void tearDown(PDDoc doc);
/* Destroys all DocumentParts, including any that a part's destructor creates. */
void dropParts(PDDocRec& doc);
/* Destroys the documents whose reference count is 0. */
void closeUnreferenced();

/* Sets `catalog` and `pagesRoot`, once the cross-reference data was read. Raises if either is missing. */
void readCatalog(PDDocRec& doc);

/* A document has at most one part of each type. The address of this variable is the type's key. */
template <class Part>
inline constexpr char documentPartKey = 0;

/* Returns the document's part of this type, or null if it has none. */
template <class Part>
Part* findDocumentPart(PDDocRec& doc) {
  const auto found = doc.parts.find(&documentPartKey<Part>);
  return found == doc.parts.end() ? nullptr : static_cast<Part*>(found->second.get());
}

/* Returns the document's part of this type. On first use it is made from `arguments`. */
template <class Part, class... Arguments>
Part& documentPart(PDDocRec& doc, Arguments... arguments) {
  auto& slot = doc.parts[&documentPartKey<Part>];
  if (!slot) slot = std::make_unique<Part>(arguments...);
  return static_cast<Part&>(*slot);
}

/* Destroys the document's part of this type. Returns false if it has none. */
template <class Part>
bool dropDocumentPart(PDDocRec& doc) {
  return doc.parts.erase(&documentPartKey<Part>) > 0;
}

}  // namespace tovk
