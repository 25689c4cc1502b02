/* The handles that all headers of the document layer share. */
#ifndef TOVK_PD_TYPES_H
#define TOVK_PD_TYPES_H

#include "tovk/kel.h"

typedef struct PDDocRec* PDDoc;
typedef struct PDPageRec* PDPage;

/* These handles are PDF objects under other names. They are passed by value, and their document owns them. */
typedef KelObj PDNameTree;
typedef KelObj PDNumTree;
typedef KelObj PDPageLabel;
typedef KelObj PDAnnot;
typedef KelObj PDBookmark;
typedef KelObj PDThread;
typedef KelObj PDFileSpec;
typedef KelObj PDViewDest;
typedef KelObj PDTrans;

typedef struct PDThumbRec* PDThumb;
typedef struct PDOCContextRec* PDOCContext; /* says which optional content is visible */

#endif
