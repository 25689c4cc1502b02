/* Saving documents. */
#ifndef TOVK_PD_SAVING_H
#define TOVK_PD_SAVING_H

#include "tovk/pd/types.h"

/* Save flags. */
enum {
  kPDSaveFull = 0x1,       /* without it, the document's own file gets an incremental update if it can */
  kPDSaveLinearized = 0x2, /* for reading over a network; a document without pages is saved plainly */
  kPDSaveAdopt = 0x4,      /* the document goes on with the written file; always so for its own file */
  kPDSaveKeepIncremental = 0x40, /* an update, although the version changed */
  kPDSaveOptimizeJBIG2 = 0x200,
  kPDSaveUpdateFile = 0x1000 /* the changes alone, as PDDocOpenParams.updatePath reads them */
};

/* `compression`: which objects go into object streams. */
enum {
  kPDSaveCompressAll = 0x2,
  kPDSaveCompressStructure = 0x4, /* only the logical structure, which older readers can do without */
  kPDSaveNoLZW = 0x20             /* when a linearized save splits the first page's contents */
};

/* `optimizations`. The first three change the open document too. */
enum {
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
  uint16_t major; /* 0: the document's version. Files get 1.3 to 1.6, so 1.7 is written as 1.6 */
  uint16_t minor;
  uint32_t compression;
  uint32_t optimizations;

  uint32_t revisions; /* so many earlier updates are cut off before an incremental one is appended */
  /* Called for each object that was told to report its position. */
  void (*written)(KelObj obj, uint32_t offset, uint32_t length, void* clientData);
  void* writtenData;
  /* Called before anything is written, to choose those objects. */
  void (*offerPositions)(const PDSavePositionsRec* offer, void* clientData);
  void* offerData;
  uint16_t plainMetadata;  /* writes a read-only XMP packet, without padding */
  int32_t metadataPadding; /* in bytes; 0 is 2,048 */
} PDDocSaveParamsRec;

/* Saves the document to `path`, or to its own file when that is NULL. `flags` are kPDSave flags; `fileSys`
 * and `monitor` may be NULL. A file that exists is replaced in one step, when the new one is complete, so a
 * save that fails leaves it as it was. Raises kBXErrNotPermitted, the errors of files, and kBXErrBadParameter
 * for a new document without a path. */
TOVK_API void PDDocSave(PDDoc doc, uint32_t flags, BXPathName path, BXFileSys fileSys,
                        const BXProgressMonitorProcs* monitor, void* monitorData);
/* The same with more options. Also raises kBXErrSaveCancelled, kBXErrLinearizingCancelled, and
 * kBXErrNeedsFullSave when an update file cannot hold the changes. */
TOVK_API void PDDocSaveWithParams(PDDoc doc, const PDDocSaveParamsRec* params);
/* What PDDocSave does unless a plug-in has replaced it in the table "PDModel". */
TOVK_API void PDDocSaveImpl(PDDoc doc, uint32_t flags, BXPathName path, BXFileSys fileSys,
                            const BXProgressMonitorProcs* monitor, void* monitorData);
/* The same for PDDocSaveWithParams. */
TOVK_API void PDDocSaveWithParamsImpl(PDDoc doc, const PDDocSaveParamsRec* params);
/* Copies the bytes of the document's file, without the unsaved changes. Raises kBXErrBadParameter for a
 * document without a file. */
TOVK_API void PDDocCopyToFile(PDDoc doc, BXPathName path, BXFileSys fileSys,
                              const BXProgressMonitorProcs* monitor, void* monitorData);

#endif
