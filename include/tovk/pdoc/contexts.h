/* Contexts: the current state of every group of one document, and the settings that decide what is drawn.
 *
 * A context lives in memory only; changing it needs no permission. Setters send OCContextWillChange before
 * and OCContextDidChange after the change. Once its document is closed or read again (PDDocSync) a context
 * can only be freed: all else raises kBXErrBadParameter. tovk/pdoc/types.h has the common rules. */
#ifndef TOVK_PDOC_CONTEXTS_H
#define TOVK_PDOC_CONTEXTS_H

#include "tovk/pdoc/types.h"

/* Where a context takes its states from. */
typedef uint8_t PDOCContextInitMode;
enum { kPDOCInitAllOff, kPDOCInitAllOn, kPDOCInitFromContext, kPDOCInitFromConfig };

/* Which optional content is drawn. */
typedef uint8_t PDOCDrawEnumType;
enum { kPDOCDrawVisible /* as the groups say */, kPDOCDrawAll, kPDOCDrawNone };

/* ---- Making and freeing ---- */

/* The document's own context, which starts as the default configuration says. The document frees it. */
TOVK_API PDOCContext PDDocGetOCContext(PDDoc doc);
/* A new context, initialized as by PDOCContextInit. Free it with PDOCContextFree. */
TOVK_API PDOCContext PDOCContextNew(PDOCContextInitMode mode, PDOCContext other, PDOCConfig config,
                                    PDDoc doc);
/* A new context as the default configuration says. */
TOVK_API PDOCContext PDOCContextNewWithInitialState(PDDoc doc);
/* A new context that draws everything, whatever the groups say. */
TOVK_API PDOCContext PDOCContextNewWithOCDisabled(PDDoc doc);
/* A new context with the same states and settings, and an empty membership stack. */
TOVK_API PDOCContext PDOCContextMakeCopy(PDOCContext context);
/* Sets all states anew and empties the membership stack. kPDOCInitFromContext copies the states and settings
 * of `other`, and kPDOCInitFromConfig takes the states and the intents of `config`; if that argument is NULL,
 * the states stay as they are. The other arguments are ignored. */
TOVK_API void PDOCContextInit(PDOCContext context, PDOCContextInitMode mode, PDOCContext other,
                              PDOCConfig config);
/* Frees a context that the client made. Does nothing for NULL and for a document's own context. */
TOVK_API void PDOCContextFree(PDOCContext context);
/* The context's document. */
TOVK_API PDDoc PDOCContextGetPDDoc(PDOCContext context);

/* ---- States and settings ---- */

/* Stores in `states`, for each group of the list, whether it is ON. */
TOVK_API void PDOCContextGetOCGStates(PDOCContext context, const PDOCG* groups, BXBool* states);
/* Switches the groups of the list (which may be NULL), with one pair of notifications. Locks and radio-button
 * groups are for the caller to honor. */
TOVK_API void PDOCContextSetOCGStates(PDOCContext context, const PDOCG* groups, const BXBool* states);
/* Clears the mark of PDOCGSetUserOverride for all groups. */
TOVK_API void PDOCContextClearAllUserOverrides(PDOCContext context);
/* The draw type; kPDOCDrawVisible at first. */
TOVK_API PDOCDrawEnumType PDOCContextGetOCDrawEnumType(PDOCContext context);
/* Sets the draw type. An unknown one counts as kPDOCDrawVisible. */
TOVK_API void PDOCContextSetOCDrawEnumType(PDOCContext context, PDOCDrawEnumType type);
/* Whether content outside all memberships is drawn; true at first. */
TOVK_API BXBool PDOCContextGetNonOCDrawing(PDOCContext context);
/* Sets whether content outside all memberships is drawn. PDOCContextContentIsVisible takes notice only after
 * the next PDOCContextResetOCMDStack. */
TOVK_API void PDOCContextSetNonOCDrawing(PDOCContext context, BXBool draw);
/* A new list of the intents whose groups count. */
TOVK_API BXAtom* PDOCContextGetIntent(PDOCContext context);
/* Sets the intents whose groups count. NULL means All. With an empty list no group counts, and all content is
 * visible. */
TOVK_API void PDOCContextSetIntent(PDOCContext context, const BXAtom* intent);

/* ---- The membership stack ----
 * For clients that walk content themselves: push on entering optional content, pop on leaving it. A
 * document's own context is shared, so pushing and popping it raise kBXErrBadLayerValue; use a copy. */

/* Call this on entering optional content. A NULL membership changes no visibility, but is popped like any
 * other. */
TOVK_API void PDOCContextPushOCMD(PDOCContext context, PDOCMD membership);
/* Takes off the membership pushed last. Does nothing when the stack is empty. */
TOVK_API void PDOCContextPopOCMD(PDOCContext context);
/* Empties the stack. Does nothing for a document's own context. */
TOVK_API void PDOCContextResetOCMDStack(PDOCContext context);
/* Whether content inside all memberships on the stack is drawn. */
TOVK_API BXBool PDOCContextContentIsVisible(PDOCContext context);
/* The same for an XObject at this place, with its own OC entry taken into account. */
TOVK_API BXBool PDOCContextXObjectIsVisible(PDOCContext context, KelObj xObject);

#endif
