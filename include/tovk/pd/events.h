/* The records that notifications about documents carry (tovk/notifications.h). */
#ifndef TOVK_PD_EVENTS_H
#define TOVK_PD_EVENTS_H

#include "tovk/pd/types.h"

/* Describes an insertion of pages into `doc`. */
typedef struct PDInsertPagesRec {
  uint32_t size; /* sizeof(PDInsertPagesRec) */
  PDDoc doc;
  int32_t insertAfter; /* index of the page before the new ones, or kPDBeforeFirstPage */
  PDDoc source;        /* NULL: a new page was created */
  int32_t sourceFirst; /* index of the first copied page in `source` */
  int32_t sourceLast;  /* index of the last one */
  uint16_t flags;      /* kPDInsert flags */
  BXErrorCode error;   /* after the insertion: 0 if it succeeded */
} PDInsertPagesRec;

/* What happens to a range of pages, in the notifications DocWillChangePages and DocDidChangePages. */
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

/* What happens to a document's optional content groups or their configurations. */
typedef enum PDOCChange {
  kPDOCGroupCreated, /* only the notification after the change carries the group */
  kPDOCGroupChanged,
  kPDOCGroupReplaced, /* content now depends on another group (PDDocReplaceOCG) */
  kPDOCGroupDestroyed,
  kPDOCConfigCreated = 6,
  kPDOCConfigChanged,
  kPDOCConfigDestroyed,
  kPDOCFlattened /* all optional content became ordinary content (PDDocFlattenOC) */
} PDOCChange;

/* Which setting of an optional content context changes. */
typedef enum PDOCContextChange {
  kPDOCContextStates,       /* the notification's data is a NULL-terminated array of the groups concerned */
  kPDOCContextDrawEnumType, /* see PDOCContextSetOCDrawEnumType */
  kPDOCContextNonOCDrawing, /* see PDOCContextSetNonOCDrawing */
  kPDOCContextIntent,       /* see PDOCContextSetIntent */
  kPDOCContextInitialized   /* all states are set anew (PDOCContextInit) */
} PDOCContextChange;

#endif
