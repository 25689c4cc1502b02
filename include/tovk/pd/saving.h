/* Saving documents. */
#ifndef TOVK_PD_SAVING_H
#define TOVK_PD_SAVING_H

#include "tovk/pd/types.h"

enum {                    /* save flags */
       kPDSaveFull = 0x1, /* a whole new file; without it the document's own file gets an update, if it can */
       kPDSaveLinearized = 0x2, /* for reading over a network; always a whole new file */
       kPDSaveAdopt = 0x4,      /* the document goes on with the written file; always so for its own file */
       kPDSaveKeepIncremental = 0x40, /* an update, although the version changed */
       kPDSaveOptimizeJBIG2 = 0x200,
       kPDSaveUpdateFile = 0x1000 /* the changes alone, as PDDocOpenParams.updatePath reads them */
};

enum { /* which objects go into compressed object streams */
       kPDSaveCompressAll = 0x2,
       kPDSaveCompressStructure = 0x4, /* what only tagged documents have: older readers can do without */
       kPDSaveNoLZW = 0x20
};

enum { /* optimisations */
       kPDSaveMergeFonts = 0x1,
       kPDSaveRemoveDuplicates = 0x2,
       kPDSaveConsolidateBackgrounds = 0x4,
       kPDSaveHybrid = 0x8, /* readers that know no object streams see the document too */
       kPDSaveDecodeASCII85 = 0x10,
       kPDSaveCompressStreams = 0x20,
       kPDSaveReencodeLZW = 0x40
};

/* Makes an object report where it was written. */
typedef struct PDSavePositionsRec {
  uint32_t size;
  BXBool (*reportPosition)(KelObj obj, BXBool on);
} PDSavePositionsRec;

typedef struct PDDocSaveParamsRec {
  uint32_t size; /* sizeof(PDDocSaveParamsRec); the fields up to `optimizations` are required */
  uint32_t flags;
  BXPathName path; /* NULL: the document's own file */
  BXFileSys fileSys;
  const BXProgressMonitorProcs* monitor;
  void* monitorData;
  BXCancelProc cancel;
  void* cancelData;
  uint16_t major; /* the version of the file, 1.3 to 1.6; 0: the document's */
  uint16_t minor;
  uint32_t compression;
  uint32_t optimizations;

  uint32_t revisions; /* an update takes the place of so many earlier ones */
  void (*written)(KelObj obj, uint32_t offset, uint32_t length,
                  void* clientData); /* for objects that ask for it */
  void* writtenData;
  void (*offerPositions)(const PDSavePositionsRec* offer,
                         void* clientData); /* called before anything is written */
  void* offerData;
  uint16_t plainMetadata;  /* metadata that is not made to be changed in place */
  int32_t metadataPadding; /* 0: as much as is usual */
} PDDocSaveParamsRec;

/* A file that exists is replaced in one step, when the new one is complete: a save that fails changes neither
 * the file nor the document. Both go through the table "PDModel", where a plug-in may put procedures of its
 * own. */
TOVK_API void PDDocSave(PDDoc doc, uint32_t flags, BXPathName path, BXFileSys fileSys,
                        const BXProgressMonitorProcs* monitor, void* monitorData);
TOVK_API void PDDocSaveWithParams(PDDoc doc, const PDDocSaveParamsRec* params);
/* What these do when no plug-in has replaced them. */
TOVK_API void PDDocSaveImpl(PDDoc doc, uint32_t flags, BXPathName path, BXFileSys fileSys,
                            const BXProgressMonitorProcs* monitor, void* monitorData);
TOVK_API void PDDocSaveWithParamsImpl(PDDoc doc, const PDDocSaveParamsRec* params);
/* The bytes of the document's file as they are, without its changes. */
TOVK_API void PDDocCopyToFile(PDDoc doc, BXPathName path, BXFileSys fileSys,
                              const BXProgressMonitorProcs* monitor, void* monitorData);

#endif
