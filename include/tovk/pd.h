/* PDF documents: pages, annotations, bookmarks, and everything else that a document holds. */
#ifndef TOVK_PD_H
#define TOVK_PD_H

#include "tovk/bx.h"
#include "tovk/kel.h"

typedef struct PDDocRec* PDDoc;
typedef struct PDPageRec* PDPage;
typedef struct PDOCContextRec* PDOCContext; /* which optional content shows */

/* These are the objects themselves, compared with their own Equal functions. */
typedef KelObj PDAnnot;
typedef KelObj PDBookmark;
typedef KelObj PDThread; /* an article */
typedef KelObj PDNameTree;
typedef KelObj PDNumTree;

/* ---- What the notifications about documents tell (tovk/notifications.h) ---- */

typedef struct PDInsertPagesRec {
  uint32_t size; /* sizeof(PDInsertPagesRec) */
  PDDoc doc;
  int32_t insertAfter;
  PDDoc source; /* NULL: a new page was created */
  int32_t sourceFirst;
  int32_t sourceLast;
  uint16_t flags;
  BXErrorCode error;
} PDInsertPagesRec;

typedef enum PDPagesChange {
  kPDPagesInserted,
  kPDPagesDeleted,
  kPDPagesReplaced,
  kPDPageMoved,
  kPDPagesRotated,
  kPDPagesCropBoxChanged,
  kPDPageResourceAdded,
  kPDPageResourceRemoved,
  kPDPageContentsAdded,
  kPDPageContentsRemoved,
  kPDPagesMediaBoxChanged,
  kPDPagesBleedBoxChanged,
  kPDPagesTrimBoxChanged,
  kPDPagesArtBoxChanged,
  kPDPageTabOrderChanged
} PDPagesChange;

typedef enum PDOCChange {
  kPDOCGroupCreated, /* no group before, the new one after */
  kPDOCGroupChanged,
  kPDOCGroupReplaced,
  kPDOCGroupDestroyed,
  kPDOCConfigCreated = 6,
  kPDOCConfigChanged,
  kPDOCConfigDestroyed,
  kPDOCFlattened
} PDOCChange;

typedef enum PDOCContextChange {
  kPDOCContextStates, /* the data is a NULL-terminated array of the groups concerned */
  kPDOCContextDrawEnumType,
  kPDOCContextNonOCDrawing,
  kPDOCContextIntent,
  kPDOCContextInitialised
} PDOCContextChange;

#endif
