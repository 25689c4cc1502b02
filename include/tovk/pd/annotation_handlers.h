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

/* The layer of an annotation for which no handler gives a PDAnnotInfo. */
enum { kPDAnnotDefaultLayer = 0x20000 };
/* The bit of GetFlags that makes PDPageGetAnnotSequence count the annotation. */
enum { kPDAnnotTakesSequenceNumber = 0x1 };

/* Every procedure but GetType may be NULL. Without CanExport, CanImport and CanDraw the answer is yes;
 * without CanCopy and CanPaste it is no. */
typedef struct PDAnnotHandler PDAnnotHandler;
struct PDAnnotHandler {
  uint32_t size; /* sizeof(PDAnnotHandler) */
  void* clientData;
  BXAtom (*GetType)(PDAnnotHandler* handler); /* the subtype that it serves */
  /* Returns the annotation's layer, or NULL for kPDAnnotDefaultLayer. DeleteInfo gets the record back. */
  PDAnnotInfo* (*GetInfo)(PDAnnotHandler* handler, PDAnnot annot, PDPage page);
  void (*DeleteInfo)(PDAnnotHandler* handler, PDAnnotInfo* info);
  /* Whether the annotation goes along when notes are exported or imported. */
  BXBool (*CanExport)(PDAnnotHandler* handler, PDAnnot annot, KelObj copy);
  BXBool (*CanImport)(PDAnnotHandler* handler, PDDoc doc, PDPage page, PDAnnot annot);
  /* Whether the annotation is printed. Not called for drawing on a screen. */
  BXBool (*CanDraw)(PDAnnotHandler* handler, PDAnnot annot);
  uint32_t (*GetFlags)(PDAnnotHandler* handler, PDAnnot annot);
  /* `page` and `center` are those of the caller and may be NULL. `data` is what Copy returned. */
  BXBool (*CanCopy)(PDAnnotHandler* handler, PDPage page, PDAnnot annot);
  void* (*Copy)(PDAnnotHandler* handler, PDPage page, PDAnnot annot);
  BXBool (*CanPaste)(PDAnnotHandler* handler, PDPage page, const BXFixedPoint* center, void* data);
  PDAnnot (*Paste)(PDAnnotHandler* handler, PDPage page, const BXFixedPoint* center, void* data);
  void (*DestroyData)(PDAnnotHandler* handler, void* data);
  /* Called when the library stops on the thread, but not when another handler replaces this one. */
  void (*Destroy)(PDAnnotHandler* handler);
  void* reserved;
  /* Returns the form XObject to draw in place of the normal appearance. When printing, the null object leaves
   * the annotation out. On a screen, the null object keeps the normal appearance; there, only annotations
   * that have one are asked for, and 3D annotations. `rect` is the annotation's rectangle, or NULL when the
   * call only asks whether there is a form. `mode` is 1 when the page contents are drawn too, and 2 when only
   * form fields are. */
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
 * Raises kBXErrCannotPaste without data, and kBXErrTransferNotPermitted for a link that may not be pasted. */
TOVK_API PDAnnot PDAnnotPaste(PDPage page, const BXFixedPoint* center, PDAnnotClipboardData* data);
/* Frees what PDAnnotCopy returned. NULL is ignored. */
TOVK_API void PDAnnotDestroyClipboardData(PDAnnotClipboardData* data);

#endif
