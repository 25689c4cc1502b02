/* Annotation handlers: what a client knows about one subtype, and copy and paste through them. The library
 * has handlers for Link and Watermark. */
#ifndef TOVK_PD_ANNOTATION_HANDLERS_H
#define TOVK_PD_ANNOTATION_HANDLERS_H

#include "tovk/pd/types.h"

/* What GetInfo tells about an annotation. */
typedef struct PDAnnotInfo {
  uint32_t size; /* sizeof(PDAnnotInfo) */
  uint32_t reserved[4];
  int32_t layer; /* lower layers are drawn first; -1: not drawn */
} PDAnnotInfo;

enum { kPDAnnotDefaultLayer = 0x20000 };
enum { kPDAnnotTakesSequenceNumber = 0x1 }; /* a result of GetFlags */

/* Every procedure but GetType may be NULL. */
typedef struct PDAnnotHandler PDAnnotHandler;
struct PDAnnotHandler {
  uint32_t size; /* sizeof(PDAnnotHandler) */
  void* clientData;
  BXAtom (*GetType)(PDAnnotHandler* handler); /* the subtype that it serves */
  /* May return NULL. The record is given back to DeleteInfo. */
  PDAnnotInfo* (*GetInfo)(PDAnnotHandler* handler, PDAnnot annot, PDPage page);
  void (*DeleteInfo)(PDAnnotHandler* handler, PDAnnotInfo* info);
  /* Whether the annotation goes along when notes are exported or imported. */
  BXBool (*CanExport)(PDAnnotHandler* handler, PDAnnot annot, KelObj copy);
  BXBool (*CanImport)(PDAnnotHandler* handler, PDDoc doc, PDPage page, PDAnnot annot);
  BXBool (*CanDraw)(PDAnnotHandler* handler, PDAnnot annot); /* asked when printing, not on a screen */
  uint32_t (*GetFlags)(PDAnnotHandler* handler, PDAnnot annot);
  /* `page` and `center` are those of the caller and may be NULL. `data` is what Copy returned. */
  BXBool (*CanCopy)(PDAnnotHandler* handler, PDPage page, PDAnnot annot);
  void* (*Copy)(PDAnnotHandler* handler, PDPage page, PDAnnot annot);
  BXBool (*CanPaste)(PDAnnotHandler* handler, PDPage page, const BXFixedPoint* center, void* data);
  PDAnnot (*Paste)(PDAnnotHandler* handler, PDPage page, const BXFixedPoint* center, void* data);
  void (*DestroyData)(PDAnnotHandler* handler, void* data);
  void (*Destroy)(PDAnnotHandler* handler); /* when the library stops on the thread */
  void* reserved;
  /* The form to draw in place of the normal appearance. `rect` may be NULL; `mode` is 1 or 2. */
  KelObj (*GetAppearance)(PDAnnotHandler* handler, PDAnnot annot, const BXFixedRect* rect, uint32_t mode);
};

/* Registers it for the calling thread, in place of an earlier handler of the subtype. The record stays the
 * caller's. It must be valid while it is registered, and while clipboard data that it made exists. NULL and a
 * record without GetType are ignored. */
TOVK_API void PDRegisterAnnotHandler(PDAnnotHandler* handler);
/* The calling thread's handler of the subtype; NULL when there is none. */
TOVK_API PDAnnotHandler* PDGetAnnotHandlerByName(BXAtom subtype);

typedef struct PDAnnotClipboardData PDAnnotClipboardData;

/* Whether the annotation has a handler that agrees to copy it. `page` may be NULL. */
TOVK_API BXBool PDAnnotCanCopy(PDPage page, PDAnnot annot);
/* A copy that outlives the document; free it with PDAnnotDestroyClipboardData. NULL when no handler copies
 * the subtype. Ask PDAnnotCanCopy first: the copy of an annotation that its handler refuses cannot be
 * pasted. */
TOVK_API PDAnnotClipboardData* PDAnnotCopy(PDPage page, PDAnnot annot);
/* Whether PDAnnotPaste would be accepted. Never raises. */
TOVK_API BXBool PDAnnotCanPaste(PDPage page, const BXFixedPoint* center, PDAnnotClipboardData* data);
/* Adds an annotation to the page. A link is centered on `center`, or on the crop box when that is NULL.
 * Raises kBXErrCannotPaste without data, and kBXErrTransferNotPermitted for a link that is refused. */
TOVK_API PDAnnot PDAnnotPaste(PDPage page, const BXFixedPoint* center, PDAnnotClipboardData* data);
/* Frees what PDAnnotCopy returned. NULL is ignored. */
TOVK_API void PDAnnotDestroyClipboardData(PDAnnotClipboardData* data);

#endif
