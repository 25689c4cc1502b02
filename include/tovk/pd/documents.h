/* Opening, creating and closing documents. */
#ifndef TOVK_PD_DOCUMENTS_H
#define TOVK_PD_DOCUMENTS_H

#include "tovk/pd/types.h"

enum { kPDDocCreateNoMetadata = 0x1 }; /* the document keeps no information about itself */

typedef struct PDDocCreateParams {
  uint32_t size; /* sizeof(PDDocCreateParams) */
  uint32_t flags;
} PDDocCreateParams;

/* Called for a document that needs a password: gets one, calls PDDocAuthorize as often as it takes, and
 * answers whether to go on. Only an authorised document opens. */
typedef BXBool (*PDAuthProc)(PDDoc doc, void* clientData);

enum { kPDDocOpenRepair = 0x1 };

typedef struct PDDocOpenParams {
  size_t size; /* sizeof(PDDocOpenParams) */
  uint32_t flags;
  BXFileSys fileSys; /* NULL: the default one */
  BXPathName path;
  BXFile file; /* an open file to read instead of the path; it must outlive the document */
  PDAuthProc authorize;
  void* clientData;
  BXFileSys updateFileSys; /* a file with changes to the document */
  BXPathName updatePath;
} PDDocOpenParams;

TOVK_API PDDoc PDDocCreate(void);
TOVK_API PDDoc PDDocCreateWithParams(const PDDocCreateParams* params);
/* A file that is open already gives the same document again; close it as often. */
TOVK_API PDDoc PDDocOpen(BXPathName path, BXFileSys fileSys, PDAuthProc authorize, BXBool repair);
TOVK_API PDDoc PDDocOpenEx(BXPathName path, BXFileSys fileSys, PDAuthProc authorize, void* clientData,
                           BXBool repair);
TOVK_API PDDoc PDDocOpenFromBXFile(BXFile file, PDAuthProc authorize, BXBool repair);
TOVK_API PDDoc PDDocOpenFromBXFileEx(BXFile file, PDAuthProc authorize, void* clientData, BXBool repair);
TOVK_API PDDoc PDDocOpenWithParams(const PDDocOpenParams* params);
TOVK_API void PDDocSync(PDDoc doc); /* reads it again from its file; it must have no unsaved changes */
TOVK_API void PDDocAcquire(PDDoc doc);
TOVK_API void PDDocRelease(PDDoc doc);
TOVK_API void PDDocClose(PDDoc doc);

typedef BXBool (*PDDocEnumProc)(PDDoc doc, void* clientData); /* 0 stops */
TOVK_API void PDEnumDocs(PDDocEnumProc procedure, void* clientData);

enum { kPDDocModified = 0x1, kPDDocNewerMajorVersion = 0x20, kPDDocLinearized = 0x400 };

TOVK_API uint32_t PDDocGetFlags(PDDoc doc);
TOVK_API void PDDocSetFlags(PDDoc doc, uint32_t flags);
TOVK_API void PDDocClearFlags(PDDoc doc, uint32_t flags);
TOVK_API KelDoc PDDocGetKelDoc(PDDoc doc);
TOVK_API PDDoc PDDocFromKelDoc(KelDoc doc);
TOVK_API BXFile PDDocGetFile(PDDoc doc); /* NULL for a new document */

#endif
