/* Files inside a document: streams that a file specification holds under EF. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

/* Where the target of a go-to-embedded action lies: among the document's embedded files, by name, or in a
 * file attachment on one of its pages. Pages and attachments are given by number or, when that is set, by
 * name. */
struct CPDFileAttachmentOpenParams {
  String fileName;
  int32_t pageIndex = -1;
  String pageName;              /* a named destination */
  int32_t annotationIndex = -1; /* in Annots: all annotations count */
  String annotationName;
};

extern "C" { /* for plug-ins */

/* The decoding parameters are the null object, a dictionary for one filter, or an array with one for each.
 * `filters`, `monitor` and `text` may be null. */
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
BXStm PDFileAttachmentOpenStm(PDFileSpec spec);
void PDFileAttachmentSaveToFile(PDFileSpec spec, BXFile file);

/* Texts are freed with BXfree, or destroyed; null when there is none. File names are UTF-8. */
char* PDFileAttachmentGetFileName(PDFileSpec spec);
BXText PDFileAttachmentGetFileNameText(PDFileSpec spec);
char* PDFileAttachmentGetMIMEType(PDFileSpec spec);
char* PDFileAttachmentGetExtension(PDFileSpec spec, bool* nameHasNone);
void PDFileAttachmentGetMacTypeCreator(PDFileSpec spec, uint32_t* type, uint32_t* creator, BXBool* derived);
int64_t PDFileAttachmentGetSize(PDFileSpec spec);
bool PDFileAttachmentGetCreationDate(PDFileSpec spec, BXTimeRec* date);
bool PDFileAttachmentGetModDate(PDFileSpec spec, BXTimeRec* date);

/* The object itself if a file may be embedded under it; raises for any other. */
KelObj PDFileSpecIsEmbeddable(KelObj spec);
bool PDFileSpecHasEmbeddedStream(KelObj spec);

/* The null object when there is no such file. */
PDFileSpec PDFileAttachmentFindTarget(PDDoc doc, const CPDFileAttachmentOpenParams& target);

}  // extern "C"

}  // namespace tovk
