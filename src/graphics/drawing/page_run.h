/* Running a page: its contents, then the appearances of its annotations, each placed and clipped. Drawing,
 * printing, enumerating and reading text all come this way. */
#pragma once

#include "graphics/drawing/content.h"

namespace tovk {

/* A fault in one annotation costs only that annotation. The result is that of the contents. */
RunResult PDPageRunContentsAndAnnots(PDPage page, const RunOptions& options);

/* Past a monitor procedure, on a null port: annotations in page order with `ocContext` itself, or in layer
 * order with a copy of it. Null is the document's context. */
void PDPageRunContentsToPort(PDPage page, uint32_t flags, MonitorProc monitorProc, void* monitorData,
                             PDOCContext ocContext, AnnotationProc annotationProc = nullptr);
void PDPageRunContentsToPortLayered(PDPage page, uint32_t flags, MonitorProc monitorProc, void* monitorData,
                                    PDOCContext ocContext);

/* Measures all of the contents, which loads their fonts and gives Type 3 fonts without a box one. */
void PDPageParseContentsOCDisabled(PDPage page);

enum PageParts : uint32_t { pageContents = 0x1, pageAnnotations = 0x2, wholePage = 0x3 };

/* The run for text alone: all optional content, and the normal appearances of the annotations that are not
 * hidden. It decodes no image, makes no paint and realizes no font. In a callback, machine.clientMatrix
 * places an appearance on the page, and PDOCContextGetVisCacheNode(machine.ocContext()) names the current
 * layers. */
void PDPageParseContentsAndAnnotAppearances(PDPage page, const RunCallbacks& callbacks,
                                            PageParts parts = wholePage, bool reportErrors = true);

}  // namespace tovk
