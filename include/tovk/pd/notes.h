/* Exchanging notes: annotations travel to an FDF document, from one, or straight between two documents.
 *
 *     KelDoc fdf = PDDocExportNotes(draft, NULL, NULL, NULL, NULL, NULL, NULL);
 *     PDDocImportKelDocNotes(final, fdf, NULL, NULL, NULL, NULL, NULL, NULL);
 *     KelDocClose(fdf);
 *
 * An annotation takes along its pop-up, its link to the annotation that it replies to, and all that it refers
 * to except pages and other annotations. Its appearance is copied only for a stamp or from an FDF document;
 * most viewers make the others anew, but this library does not draw an annotation without one. An annotation
 * on a layer joins the target's layer of the same name; where there is none, or more than one, it is always
 * shown. Link, Movie, Widget, Screen, Watermark and 3D annotations never travel.
 *
 * `monitor` and `filter` may be NULL. The `reserved` arguments are not read. Counts include pop-ups. */
#ifndef TOVK_PD_NOTES_H
#define TOVK_PD_NOTES_H

#include "tovk/pd/types.h"

/* Return 0 to withhold the annotation; its copy is then destroyed. A filter may change the copy. One that
 * raises lets the annotation pass. */
typedef BXBool (*PDDocExportFilterProc)(PDDoc source, PDPage page, PDAnnot annot, KelObj copy);
typedef BXBool (*PDDocImportFilterProc)(PDDoc destination, PDPage page, KelObj copy);

typedef struct PDPageAnnotList {
  int32_t count;
  const PDAnnot* annots;
} PDPageAnnotList;

/* Returns a new FDF document: save it with the header "%FDF-1.2", and close it with KelDocClose. `count` may
 * be NULL. Asks for no permission. */
TOVK_API KelDoc PDDocExportNotes(PDDoc doc, void* reserved1, void* reserved2,
                                 const BXProgressMonitorProcs* monitor, void* monitorData,
                                 PDDocExportFilterProc filter, int32_t* count);
/* The same for chosen annotations. `selection` has one list for each page of the document. */
TOVK_API KelDoc PDDocExportSomeNotes(PDDoc doc, void* reserved1, void* reserved2,
                                     const BXProgressMonitorProcs* monitor, void* monitorData,
                                     PDDocExportFilterProc filter, const PDPageAnnotList* selection,
                                     int32_t* count);

/* Adds the notes of `source` to the pages of `doc` that have the same index, and returns their count. A note
 * replaces one on its page that has the same NM; without an NM, which new annotations lack, it is added each
 * time. Raises kBXErrTransferNotPermitted when either document forbids it. When a page fails, the other pages
 * get their notes before the error is raised. */
TOVK_API int32_t PDDocImportNotes(PDDoc doc, PDDoc source, const BXProgressMonitorProcs* monitor,
                                  void* monitorData, PDDocImportFilterProc filter);
/* The same from an FDF document, which stays the caller's. */
TOVK_API int32_t PDDocImportKelDocNotes(PDDoc doc, KelDoc fdf, void* reserved1, void* reserved2,
                                        void* reserved3, const BXProgressMonitorProcs* monitor,
                                        void* monitorData, PDDocImportFilterProc filter);

#endif
