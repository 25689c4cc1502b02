/* Files inside a document: streams that a file specification holds under EF. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

/* The target of a GoToE action: an embedded file of the document, by name, or a file attachment annotation
 * on one of its pages. A page or annotation is chosen by name if the name is set, otherwise by index. */
struct CPDFileAttachmentOpenParams {
  String fileName;
  int32_t pageIndex = -1;
  String pageName;              /* a named destination */
  int32_t annotationIndex = -1; /* index into Annots, counting annotations of all types */
  String annotationName;
};

extern "C" { /* C linkage: plug-ins reach these through an HFT */

/* Both embed data and return a new file specification for it. `decodeParams` is the null object, a
 * dictionary for one filter, or an array with an element per filter. `filters`, `monitor` and `text` may
 * be null. */
PDFileSpec PDFileAttachmentNewFromFile(KelDoc doc, BXFile file, const BXAtom* filters, int32_t filterCount,
                                       KelObj decodeParams, const BXProgressMonitorProcs* monitor,
                                       BXText text, void* clientData);
PDFileSpec PDFileAttachmentNewFromStream(KelDoc doc, BXStm data, const char* fileName, const char* mimeType,
                                         const BXTimeRec* created, const BXTimeRec* modified,
                                         const BXAtom* filters, int32_t filterCount, KelObj decodeParams,
                                         const BXProgressMonitorProcs* monitor, BXText text,
                                         void* clientData);

/* False when the file is encrypted by a crypt filter whose password was not given. */
bool PDFileAttachmentIsAccessible(PDFileSpec spec);
/* Returns a stream of the decoded file; close it with BXStmClose. */
BXStm PDFileAttachmentOpenStm(PDFileSpec spec);
/* Writes the decoded file to `file`. Raises when its data is damaged, after writing what comes before the
 * damage. */
void PDFileAttachmentSaveToFile(PDFileSpec spec, BXFile file);

/* The caller frees a returned string with BXfree, and destroys a returned BXText. Null means that there is
 * no such value. File names are UTF-8. */
char* PDFileAttachmentGetFileName(PDFileSpec spec);
BXText PDFileAttachmentGetFileNameText(PDFileSpec spec);
char* PDFileAttachmentGetMIMEType(PDFileSpec spec);
/* The extension includes its dot. If the file name has none, it is guessed from the file's type. */
char* PDFileAttachmentGetExtension(PDFileSpec spec, bool* nameHasNone);

/* Gets the Mac OS type and creator codes. `derived` is set if the document does not store them; they are
 * then guessed from the MIME type or the extension. */
void PDFileAttachmentGetMacTypeCreator(PDFileSpec spec, uint32_t* type, uint32_t* creator, BXBool* derived);
/* The size in bytes that the document states for the file; 0 if it states none. */
int64_t PDFileAttachmentGetSize(PDFileSpec spec);
/* Both return false if the document does not store that date. */
bool PDFileAttachmentGetCreationDate(PDFileSpec spec, BXTimeRec* date);
bool PDFileAttachmentGetModDate(PDFileSpec spec, BXTimeRec* date);

/* Returns `spec` if a file can be embedded in it; raises otherwise. */
KelObj PDFileSpecIsEmbeddable(KelObj spec);
bool PDFileSpecHasEmbeddedStream(KelObj spec);

/* Returns the file specification that `target` names, or the null object if there is none. */
PDFileSpec PDFileAttachmentFindTarget(PDDoc doc, const CPDFileAttachmentOpenParams* target);

}  // extern "C"

}  // namespace tovk
