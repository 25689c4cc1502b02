/* Saving documents. To save to memory, give a path of BXGetRamFileSys and that file system, and read the file
 * from there. */
#ifndef TOVK_PD_SAVING_H
#define TOVK_PD_SAVING_H

#include "tovk/pd/types.h"

/* Save flags. */
enum {
  /* Write the whole file anew. Without this flag, a save to the document's own file appends an incremental
   * update where that is possible. */
  kPDSaveFull = 0x1,
  /* Linearize the file, for reading over a network. A document without pages, or with a damaged page tree, is
   * saved without linearization. Raises kBXErrFileTooBig if the file would be larger than 2 GB: readers
   * accept no larger one as linearized. Raises kBXErrBadMasterIndex for more than 8 million direct strings,
   * arrays and dictionaries, which a save without this flag can write. */
  kPDSaveLinearized = 0x2,
  /* After the save, the open document continues with the written file. A save to its own file always does
   * that. */
  kPDSaveAdopt = 0x4,
  /* Append an incremental update even if the PDF version changed, which otherwise causes a full save. */
  kPDSaveKeepIncremental = 0x40,
  /* Remove the symbols that no JBIG2 image uses any more from the JBIG2Globals streams. */
  kPDSaveOptimizeJBIG2 = 0x200,
  /* Write only the changes, into a file that PDDocOpenParams.updatePath reads. With a NULL path, that is the
   * one that the document was opened with. A save to the document's own file empties it, since its changes
   * are in that file then. After a save to another file with kPDSaveAdopt, the document has none. */
  kPDSaveUpdateFile = 0x1000
};

/* Flags of `compression`. */
enum {
  kPDSaveCompressAll = 0x2, /* put all objects that may be there into object streams */
  kPDSaveCompressStructure =
      0x4, /* only those of the logical structure, which older readers can do without */
  /* If a linearized save splits the first page's contents, the parts use Flate even where the original used
   * LZW. */
  kPDSaveNoLZW = 0x20
};

/* `optimizations`. The first three change the open document too. */
enum {
  kPDSaveMergeFonts = 0x1,       /* merge embedded subsets of the same font */
  kPDSaveRemoveDuplicates = 0x2, /* keep one of several equal images, forms, font programs and the like */
  /* compress page contents with Flate; small streams that several pages share are copied for each */
  kPDSaveConsolidateBackgrounds = 0x4,
  /* write a cross-reference table besides the stream that kPDSaveCompressAll needs. A reader that does not
   * know object streams still cannot open the document; use kPDSaveCompressStructure for it */
  kPDSaveHybrid = 0x8,
  kPDSaveDecodeASCII85 = 0x10,   /* store streams without their ASCII85 filter */
  kPDSaveCompressStreams = 0x20, /* compress streams that have no filter */
  kPDSaveReencodeLZW = 0x40      /* compress LZW streams with Flate instead */
};

/* What `offerPositions` receives: reportPosition(obj, 1) makes the save call `written` for that object, and
 * reportPosition(obj, 0) takes that back. */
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
  /* The PDF version of a full save; 0: the document's version. It is limited to 1.3 (1.5 with object streams)
   * to 1.6, so 1.7 becomes 1.6. */
  uint16_t major;
  uint16_t minor;
  uint32_t compression;
  uint32_t optimizations;

  uint32_t revisions; /* how many earlier updates to cut off before an incremental one is appended */
  /* Called for each object that was chosen with reportPosition, except those that go into object streams. */
  void (*written)(KelObj obj, uint32_t offset, uint32_t length, void* clientData);
  void* writtenData;
  /* Called before anything is written, to choose the objects of which `written` is told. */
  void (*offerPositions)(const PDSavePositionsRec* offer, void* clientData);
  void* offerData;
  uint16_t plainMetadata;  /* writes a read-only XMP packet, without padding */
  int32_t metadataPadding; /* in bytes; 0 is 2,048 */
} PDDocSaveParamsRec;

/* Saves the document to `path`, or to its own file when that is NULL. `flags` are kPDSave flags; `fileSys`
 * and `monitor` may be NULL. A full save replaces an existing file in one step, when the new one is complete.
 * An incremental save appends to the file, and cuts the update off again if it fails. It raises
 * kBXErrFileInUse while another program or thread has the document open with this library; a full save does
 * not.
 *
 * Raises kBXErrFileChanged if another program has cut off or rewritten the document's file, so that the
 * document is no longer complete. A save to its own file or to an update file also raises it if another
 * program has saved something new in the place of that file, or of the update file that the document was
 * opened with. Nothing is written then, and the program can choose:
 * - Keep both: make a full save to another path.
 * - Keep what is there: clear kPDDocModified, and let PDDocSync read it. The document's changes are dropped.
 * - Keep the document: make a full save to the path of its file, with kPDSaveAdopt. What another program has
 *   put into the update file no longer fits then; delete that file.
 *
 * Also raises kBXErrNotPermitted, the errors of files, and kBXErrBadParameter for a new document without a
 * path, and while the document is being saved: in its callbacks and notifications, up to DocDidSave, where
 * PDDocCopyToFile can make a copy. New security settings need the permission kPDPermOprSecure. */
TOVK_API void PDDocSave(PDDoc doc, uint32_t flags, BXPathName path, BXFileSys fileSys,
                        const BXProgressMonitorProcs* monitor, void* monitorData);
/* The same with more options. Also raises kBXErrSaveCancelled, kBXErrLinearizingCancelled or
 * kBXErrUserCanceled when it is cancelled, kBXErrNeedsFullSave when an update file cannot hold the changes,
 * and kBXErrObjectRefuses when a procedure in `params` changes the document while it is written. */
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
