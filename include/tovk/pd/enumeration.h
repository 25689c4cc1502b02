/* A read-only walk over what a page paints and over its resources. Nothing is built and nothing changes: the
 * content is run, and each object that it meets goes to a callback. To change content, see tovk/pde.h.
 *
 *     static BXBool onPath(PDPath path, void* count) {
 *       ++*(int*)count;
 *       return 1;
 *     }
 *
 *     ContentEnumMonitor monitor = {.size = sizeof monitor, .pathProc = onPath};
 *     PDPageEnumContents(page, &monitor, &count);
 *
 * A callback returns 0 to end the walk. What it raises ends the walk too, and reaches the caller. Handles,
 * texts and pointers that a callback gets are valid until it returns; a PDFont, as long as its document is
 * open. tovk/pd/graphics.h and tovk/pd/xobjects.h read the handles. */
#ifndef TOVK_PD_ENUMERATION_H
#define TOVK_PD_ENUMERATION_H

#include "tovk/pd/graphics.h"
#include "tovk/pd/xobjects.h"

/* ---- Content ---- */

enum {
  kPDMarkedContentBegin,               /* BMC */
  kPDMarkedContentBeginWithProperties, /* BDC */
  kPDMarkedContentEnd,                 /* EMC, with tag 0 */
  kPDMarkedContentPoint                /* MP and DP */
};

/* A callback that is NULL or lies beyond `size` is not called. Boxes are in the space in which the walk
 * began: default user space for a page and its annotations. */
typedef struct ContentEnumMonitor {
  uint32_t size; /* sizeof(ContentEnumMonitor) */
  BXBool (*textProc)(PDText text, void* clientData);
  BXBool (*pathProc)(PDPath path, void* clientData);
  BXBool (*inlineImageProc)(PDInlineImage image, void* clientData);
  /* Do, with the XObject's name in the resources. The content of a form follows. */
  BXBool (*xobjectProc)(const char* name, const BXFixedRect* box, void* clientData);
  BXBool (*saveProc)(void* clientData);    /* q */
  BXBool (*restoreProc)(void* clientData); /* Q */
  /* The two operands of d0, and the six of d1. */
  BXBool (*glyphWidthProc)(const BXFixed* operands, void* clientData);
  BXBool (*glyphMetricsProc)(const BXFixed* operands, void* clientData);
  /* Before each XObject, with the current transformation matrix. */
  BXBool (*xobjectMatrixProc)(const BXFixedMatrix* matrix, void* clientData);
  /* `kind` is a kPDMarkedContent value; `properties` is the null object for an operator without any. */
  BXBool (*markedContentProc)(int32_t kind, BXAtom tag, KelObj properties, void* clientData);
  /* Before the appearance of each annotation. */
  BXBool (*annotationProc)(PDAnnot annot, void* clientData);
  /* In place of xobjectProc when that is NULL. `record` and `machine` are opaque. */
  BXBool (*xobjectRecordProc)(BXAtom name, KelObj stream, const BXFixedRect* box, const void* record,
                              void* machine, void* clientData);
} ContentEnumMonitor;

/* Walks the contents of the page, then the appearances of its annotations, as far as the document's optional
 * content shows them. Damaged operators are skipped and noted on the document. Returns 0. Only a plug-in
 * that calls it through the function table "PDModel" can get another result: when the document does not
 * permit copying, nothing is called and the result is not 0. */
TOVK_API int32_t PDPageEnumContents(PDPage page, const ContentEnumMonitor* monitor, void* clientData);

typedef struct PDContentEnumParams {
  uint32_t size;           /* not read */
  PDOCContext ocContext;   /* which optional content shows; NULL for the document's context */
  PDOCContext usedContext; /* set by the walk: its own copy of that context, valid in callbacks only */
  const ContentEnumMonitor* monitor;
  void* clientData;
} PDContentEnumParams;

/* Walks the content of a form in the form's own space. A form without Resources uses those of its page. The
 * first damaged operator raises. */
TOVK_API void PDFormEnumPaintProc(PDForm form, const ContentEnumMonitor* monitor, void* clientData);

/* As PDFormEnumPaintProc, with a choice of optional content. */
TOVK_API void PDFormEnumPaintProcWithParams(PDForm form, PDContentEnumParams* params);

/* ---- Resources ---- */

/* A callback that is NULL is not called. `name` is the key in the resources. */
typedef struct ResourceEnumMonitor {
  uint32_t size; /* not read */
  BXBool (*fontProc)(PDFont font, const char* name, void* clientData);
  BXBool (*xobjectResourceProc)(PDXObject xobject, const char* name, void* clientData);
  BXBool (*procSetProc)(const char* name, void* clientData);
  BXBool (*colorSpaceProc)(const char* name, KelObj colorSpace, void* clientData);
} ResourceEnumMonitor;

/* Reports the fonts, XObjects, procedure sets and color spaces of the page's Resources, its own or inherited
 * ones, in this order. Raises kBXErrFontResourceNotFound for a font that is no dictionary. Returns as
 * PDPageEnumContents does. */
TOVK_API int32_t PDPageEnumResources(PDPage page, const ResourceEnumMonitor* monitor, void* clientData);

/* As PDPageEnumResources, for a form's own Resources. Nothing is called when it has none. */
TOVK_API void PDFormEnumResources(PDForm form, const ResourceEnumMonitor* monitor, void* clientData);

/* ---- The glyph procedures of Type 3 fonts ---- */

typedef struct PDCharProcRec* PDCharProc;
typedef BXBool (*PDCharProcEnumProc)(const char* glyphName, PDCharProc charProc, void* clientData);

/* Calls `procedure` for each entry of the font's CharProcs; never for a font of another type. */
TOVK_API void PDFontEnumCharProcs(PDFont font, PDCharProcEnumProc procedure, void* clientData);

/* Returns the stream of the glyph procedure. Raises kBXErrInternal for another kind of handle. */
TOVK_API KelObj PDCharProcGetKelObj(PDCharProc charProc);

/* Walks a glyph procedure in glyph space. A font without Resources uses those of the page or form where a
 * walk last met it. The first damaged operator raises; so does another kind of handle, kBXErrInternal. */
TOVK_API void PDCharProcEnum(PDCharProc charProc, const ContentEnumMonitor* monitor, void* clientData);

/* As PDCharProcEnum, with a choice of optional content. */
TOVK_API void PDCharProcEnumWithParams(PDCharProc charProc, PDContentEnumParams* params);

#endif
