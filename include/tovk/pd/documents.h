/* Opening, creating and closing documents. A thread can have 256 open at a time.
 *
 * To open a document that is in memory, write it to a file of the RAM file system:
 *
 *     BXFileSys memory = BXGetRamFileSys();
 *     BXPathName path = BXFileSysGetTempPathName(memory, NULL);
 *     BXFile file;
 *     BXErrorCode error = BXFileSysOpenFile(memory, path, kBXFileRead | kBXFileWrite | kBXFileCreate |
 *                                           kBXFileTemporary, &file);
 *     BXFileSysReleasePathName(memory, path);
 *     if (error) BXRaise(error);
 *     BXFileWrite(file, bytes, count);
 *     PDDoc doc = PDDocOpenFromBXFile(file, NULL, 1);
 *     ...
 *     PDDocClose(doc);
 *     BXFileClose(file);
 */
#ifndef TOVK_PD_DOCUMENTS_H
#define TOVK_PD_DOCUMENTS_H

#include "tovk/pd/types.h"

enum { kPDDocCreateNoMetadata = 0x1 }; /* PDDocSetInfo does nothing, and a save writes no XMP metadata */

typedef struct PDDocCreateParams {
  uint32_t size; /* sizeof(PDDocCreateParams) */
  uint32_t flags;
} PDDocCreateParams;

/* Called for a document that needs a password. The procedure tries one or more passwords with PDDocAuthorize,
 * and returns 0 to give up. The document opens only if a password was accepted. */
typedef BXBool (*PDAuthProc)(PDDoc doc, void* clientData);

enum {
  kPDDocOpenRepair = 0x1, /* as `repair` of PDDocOpen */
  /* Streams may take their data from other files that the document names, in its own folder and below.
   * Without this flag such streams are empty. Set it only for documents that may read those files: what is in
   * them shows on pages, and a save can copy it into the document. */
  kPDDocOpenExternalStreams = 0x2
};

typedef struct PDDocOpenParams {
  size_t size; /* sizeof(PDDocOpenParams) */
  uint32_t flags;
  BXFileSys fileSys; /* NULL: the default one */
  BXPathName path;
  BXFile file; /* an open file to read instead of the path; it must outlive the document */
  PDAuthProc authorize;
  void* clientData;
  BXFileSys updateFileSys; /* the file system of `updatePath`; NULL: the default one */
  /* NULL, or the path of an update file (kPDSaveUpdateFile), whose changes are applied to the document. The
   * file need not exist yet. A damaged one raises kBXErrDamaged. One that was made for another state of the
   * document's file raises kBXErrFileChanged: a program that did not know of the update has saved the
   * document since. The changes cannot be applied then; open the document without them, and delete the update
   * file or choose another path before the next update is saved. Ignored if the document is open already: it
   * is returned as it is. */
  BXPathName updatePath;
} PDDocOpenParams;

/* Returns a new document without pages and without a file. Close it with PDDocClose. */
TOVK_API PDDoc PDDocCreate(void);
/* Like PDDocCreate, with the kPDDocCreate flags in `params`. NULL means no flags. */
TOVK_API PDDoc PDDocCreateWithParams(const PDDocCreateParams* params);
/* Opens the file at `path`, which the caller still owns; a NULL `fileSys` is the default one. `authorize` is
 * called when the file needs a password, and may be NULL. With `repair`, damaged cross-reference data is
 * rebuilt, and damaged objects are read as far as they make sense. Without it, such an object raises when it
 * is first needed, which may be in a save. A file that is open already gives the same document again, which
 * then needs one more PDDocClose. Raises kBXErrFileNotFound and the other errors of files, kBXErrDamaged,
 * kBXErrNoPages, kBXErrPasswordNeeded, and kBXErrNewerEncryption for AES-256. */
TOVK_API PDDoc PDDocOpen(BXPathName path, BXFileSys fileSys, PDAuthProc authorize, BXBool repair);
/* As PDDocOpen, with data for `authorize`. */
TOVK_API PDDoc PDDocOpenEx(BXPathName path, BXFileSys fileSys, PDAuthProc authorize, void* clientData,
                           BXBool repair);
/* As PDDocOpen, from a file that is open for reading. The caller closes the file, after the document. A full
 * save of the document leaves `file` as it is: read the result from PDDocGetFile, or copy it with
 * PDDocCopyToFile, before the document is closed. */
TOVK_API PDDoc PDDocOpenFromBXFile(BXFile file, PDAuthProc authorize, BXBool repair);
/* As PDDocOpenFromBXFile, with data for `authorize`. */
TOVK_API PDDoc PDDocOpenFromBXFileEx(BXFile file, PDAuthProc authorize, void* clientData, BXBool repair);
/* As PDDocOpen, and can also apply an update file (kPDSaveUpdateFile). Raises kBXErrBadParameter if `params`
 * has neither a path nor a file. */
TOVK_API PDDoc PDDocOpenWithParams(const PDDocOpenParams* params);
/* Reads the document again from its file, and from its update file if it was opened with one. Pages that are
 * held keep their index; objects of the old state must not be used again. Raises kBXErrBadParameter for a
 * document without a file or with unsaved changes, and what PDDocOpen raises; the document is then as before.
 */
TOVK_API void PDDocSync(PDDoc doc);
/* Adds a reference, which takes one more PDDocClose. */
TOVK_API void PDDocAcquire(PDDoc doc);
/* The same as PDDocClose. */
TOVK_API void PDDocRelease(PDDoc doc);
/* Releases a reference; the last one closes the document and drops its unsaved changes. Pages that are
 * still acquired keep it open; release them first, for after that it closes only when this thread opens or
 * closes another document. NULL is ignored. */
TOVK_API void PDDocClose(PDDoc doc);

typedef BXBool (*PDDocEnumProc)(PDDoc doc, void* clientData); /* returns 0 to stop */
/* Calls `procedure` for each open document of this thread. The procedure may close the document that it
 * receives. */
TOVK_API void PDEnumDocs(PDDocEnumProc procedure, void* clientData);

enum {
  kPDDocModified = 0x1,           /* it has unsaved changes */
  kPDDocNewerMajorVersion = 0x20, /* PDF 2.0 or later */
  kPDDocLinearized = 0x400
};

/* The kPDDoc flags, and any others that the client has set. */
TOVK_API uint32_t PDDocGetFlags(PDDoc doc);
/* Sets these flags and leaves the others. */
TOVK_API void PDDocSetFlags(PDDoc doc, uint32_t flags);
/* Clears these flags and leaves the others. */
TOVK_API void PDDocClearFlags(PDDoc doc, uint32_t flags);
/* The KelDoc that holds the document's objects; NULL if `doc` is NULL. The document owns it: never pass it to
 * KelDocClose. */
TOVK_API KelDoc PDDocGetKelDoc(PDDoc doc);
/* The open document that owns this KelDoc, without a new reference. Raises kBXErrNoSuchDocument. */
TOVK_API PDDoc PDDocFromKelDoc(KelDoc doc);
/* The file that the document reads from, which must not be closed; NULL for a new document. */
TOVK_API BXFile PDDocGetFile(PDDoc doc);

#endif
