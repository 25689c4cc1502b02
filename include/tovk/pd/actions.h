/* Actions: what happens when a link or a bookmark is clicked.
 *
 * A PDAction is a dictionary with an S entry, or a bare destination (an array, a name or a string), which
 * counts as a GoTo action. It belongs to its document and is never released. */
#ifndef TOVK_PD_ACTIONS_H
#define TOVK_PD_ACTIONS_H

#include "tovk/pd/types.h"

typedef KelObj PDAction;

/* A new indirect action of the subtype, such as URI. Add its other entries with KelDictPut. */
TOVK_API PDAction PDActionNew(PDDoc doc, BXAtom subtype);
/* A GoTo action when `destDoc` is `doc`, else a GoToR action that names the file of `destDoc`. A direct
 * `dest` of `doc` becomes part of the action, so it can be used only once. Raises kBXErrNotPermitted when
 * `doc` may not be modified, and kBXErrBadAction when the other document has no file. */
TOVK_API PDAction PDActionNewFromDest(PDDoc doc, PDViewDest dest, PDDoc destDoc);
/* A new action whose F entry is the file specification. */
TOVK_API PDAction PDActionNewFromFileSpec(PDDoc doc, BXAtom subtype, PDFileSpec file);
/* Destroys the action's object; references to it then read as the null object. */
TOVK_API void PDActionDestroy(PDAction action);

/* Whether the object is a dictionary with an S entry, or a destination. Takes any object. */
TOVK_API BXBool PDActionIsValid(PDAction action);
/* Whether both are the same object. */
TOVK_API BXBool PDActionEqual(PDAction action, PDAction other);
/* The action's object; the null object when the action is not valid. */
TOVK_API KelObj PDActionGetKelObj(PDAction action);
/* The object as an action. Raises kBXErrBadAction when it is not a valid one. */
TOVK_API PDAction PDActionFromKelObj(KelObj obj);
/* The S entry, such as URI; GoTo for a bare destination. BXAtomNull when the object is not an action. */
TOVK_API BXAtom PDActionGetSubtype(PDAction action);
/* The D entry, or the bare destination itself. PDViewDestResolve looks up a named one. */
TOVK_API PDViewDest PDActionGetDest(PDAction action);
/* The F entry of an action dictionary; the null object when there is none. Raises for a bare destination. */
TOVK_API PDFileSpec PDActionGetFileSpec(PDAction action);

/* ---- Copy and paste ----
 * An action travels with those that follow it by Next. The library has handlers for GoTo, GoToR, GoToE, URI,
 * Named, Hide, Launch, Thread and SetOCGState. */

typedef struct PDActionClipboardData PDActionClipboardData;

/* Whether the document allows copying and each action of the chain has a handler that agrees. */
TOVK_API BXBool PDActionCanCopy(PDAction action);
/* Copies the chain up to the first action without a handler. The copy outlives the document; free it with
 * PDActionDestroyClipboardData. NULL when the action is not valid. */
TOVK_API PDActionClipboardData* PDActionCopy(PDAction action);
/* Whether `doc` may be modified, the copy is complete, and each of its actions fits `doc`. */
TOVK_API BXBool PDActionCanPaste(PDDoc doc, PDActionClipboardData* data);
/* Makes the actions in `doc`, as one linear chain, and returns the first; the null object when none has a
 * handler. A named destination stays a name, and leads nowhere in a document without that name. Raises
 * kBXErrCannotPaste for NULL, when `doc` may not be modified, for an action that the library's handler
 * refused to copy, and for a destination on a page that `doc` does not have. */
TOVK_API PDAction PDActionPaste(PDDoc doc, PDActionClipboardData* data);
/* Frees what PDActionCopy returned. NULL is ignored. */
TOVK_API void PDActionDestroyClipboardData(PDActionClipboardData* data);

/* Copies and pastes one subtype. Every procedure but GetType may be NULL, but without CanCopy and CanPaste
 * the answer to these two questions is no. `data` is what Copy returned. */
typedef struct PDActionHandler PDActionHandler;
struct PDActionHandler {
  uint32_t size; /* sizeof(PDActionHandler) */
  void* clientData;
  BXAtom (*GetType)(PDActionHandler* handler);
  BXBool (*CanCopy)(PDActionHandler* handler, PDAction action);
  void* (*Copy)(PDActionHandler* handler, PDAction action);
  BXBool (*CanPaste)(PDActionHandler* handler, PDDoc doc, void* data);
  PDAction (*Paste)(PDActionHandler* handler, PDDoc doc, void* data);
  void (*DestroyData)(PDActionHandler* handler, void* data);
  /* Called when another handler replaces this one, and when the library stops on the thread. */
  void (*Destroy)(PDActionHandler* handler);
};

/* Registers it for the calling thread, in place of an earlier handler of the subtype. The record stays the
 * caller's. It must be valid while it is registered, and while clipboard data that it made exists. NULL and a
 * record without GetType are ignored. */
TOVK_API void PDRegisterActionHandler(PDActionHandler* handler);

/* ---- Web addresses ---- */

/* The address is valid during the call. Return 0 to stop. */
typedef BXBool (*PDURLProc)(const char* address, int32_t length, void* clientData);
typedef BXBool (*PDURLRichProc)(int32_t page, PDAnnot annot, const char* address, int32_t length,
                                void* clientData);

/* Reports the URI actions of all annotations in page order, each action once. A relative address is joined to
 * the document's base address. Returns 0 when the procedure stopped it. */
TOVK_API BXBool PDDocEnumURL(PDDoc doc, PDURLProc procedure, void* clientData);
/* The same with the page index and the annotation of each address; an action that annotations share is
 * reported for each of them. */
TOVK_API BXBool PDDocEnumURLRich(PDDoc doc, PDURLRichProc procedure, void* clientData);

#endif
