/* The records that notifications about documents carry (tovk/notifications.h). */
#ifndef TOVK_PD_EVENTS_H
#define TOVK_PD_EVENTS_H

#include "tovk/pd/types.h"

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
  kPDOCContextInitialized
} PDOCContextChange;

#endif
