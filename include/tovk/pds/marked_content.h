/* Reading the kids of an element, and tagging marked content. See tovk/pds/types.h for the common rules.
 *
 * A container that these functions return is borrowed from the page's cached content, which is parsed for it.
 * To keep the container past the next call, hold that content with PDPageAcquirePDEContent first. A changed
 * MCID reaches the file when the client writes the content back. */
#ifndef TOVK_PDS_MARKED_CONTENT_H
#define TOVK_PDS_MARKED_CONTENT_H

#include "tovk/pde/objects.h"
#include "tovk/pds/types.h"

typedef PDEContainer PDSMC;
typedef struct PDSMCRefRec* PDSMCRef;

/* Where a marked-content sequence is. */
typedef struct PDSMCInfo {
  uint32_t size; /* sizeof(PDSMCInfo), set by the caller */
  int32_t mcid;
  BXBool inPage;   /* whether it is in the page's own content; otherwise it is in `stm` */
  KelObj stm;      /* the stream that has the sequence, such as a form; the null object if `inPage` is set */
  KelObj stmOwner; /* the object to which `stm` belongs, such as an annotation, or the null object */
  KelObj page;     /* the dictionary of the page that shows it */
} PDSMCInfo;

/* ---- Reading kids ----
 * These return the kind of the kid: the atom StructElem, MC or OBJR. `kid` gets the element or the object;
 * the MCID, `info` and `container` are stored only for marked content; `page` gets a page dictionary, or the
 * null object for an element. Each output may be NULL. They raise kBXErrBadStructure for an index out of
 * range, and when the page or the container cannot be found. */

/* Returns the kind of kid `index`: StructElem, MC or OBJR. Asking for `container` parses the page. */
TOVK_API BXAtom PDSElementGetKid(PDSElement element, int32_t index, KelObj* kid, PDEContainer* container,
                                 KelObj* page);
/* As PDSElementGetKid, and also stores the MCID of marked content. */
TOVK_API BXAtom PDSElementGetKidEx(PDSElement element, int32_t index, KelObj* kid, int32_t* mcid,
                                   PDEContainer* container, KelObj* page);
/* As PDSElementGetKid, and also stores where marked content lies. */
TOVK_API BXAtom PDSElementGetKidWithMCInfo(PDSElement element, int32_t index, KelObj* kid, PDSMCInfo* info,
                                           PDEContainer* container, KelObj* page);

/* Returns the page of the first marked content or object anywhere below the element. Also stores that kid's
 * kind (MC or OBJR), and its object or container; each output may be NULL. Returns the null object, and
 * stores nothing, when there is no such kid. */
TOVK_API KelObj PDSElementGetFirstPage(PDSElement element, BXAtom* kind, KelObj* object,
                                       PDEContainer* container);

/* ---- From a container to its element ---- */

/* Returns its argument. */
TOVK_API PDEContainer PDSMCGetPDEContainer(PDSMC container);
/* Stores the element that owns a container of a page or form. Raises kBXErrBadStructure when none does. */
TOVK_API void PDSMCGetParent(KelObj pageOrStream, PDSMC container, PDSElement* parent);
/* Stores where a tagged container of a page or form lies, as its owner's K entry records it. Does nothing
 * when `info` is NULL. */
TOVK_API void PDSMCGetInfo(KelObj pageOrStream, PDSMC container, PDSMCInfo* info);

/* ---- Tagging ----
 * `page` is a page dictionary. A new container gets the next free MCID, in a property list of its own. It
 * must have no MCID yet (kBXErrDuplicateEntry), and must not be optional content
 * (kBXErrBadStructureParameter). */

/* Inserts a container of the page's own content as a kid of the element. */
TOVK_API void PDSElementInsertMCAsKid(PDSElement element, KelObj page, PDSMC container, int32_t insertAfter);
/* Inserts a container of `stream`, which is shown on the page, as a kid of the element. `streamOwner`, such
 * as the annotation of an appearance, may be the null object; so may `stream`, for the page's own content. */
TOVK_API void PDSElementInsertMCAsKidEx(PDSElement element, KelObj page, PDSMC container, int32_t insertAfter,
                                        KelObj stream, KelObj streamOwner);
/* Like PDSElementInsertMCAsKidEx, with the arguments in another order. */
TOVK_API void PDSElementInsertStmMCAsKid(PDSElement element, KelObj page, KelObj stream, KelObj streamOwner,
                                         PDSMC container, int32_t insertAfter);
/* Removes the container from the element's kids, and takes its MCID away. Does nothing when the container has
 * no MCID or the element has no kids; otherwise raises kBXErrMissingField when the container is not a kid. */
TOVK_API void PDSElementRemoveKidMC(PDSElement element, KelObj pageOrStream, PDSMC container);
/* Puts another container in a kid's place. Does nothing for an element without kids; raises
 * kBXErrMissingField when the old container is no kid, or is the new one. */
TOVK_API void PDSElementReplaceKidMC(PDSElement element, KelObj oldPage, PDSMC oldContainer, KelObj newPage,
                                     PDSMC newContainer);
/* Replaces a value of K by what PDSElementInsertKid accepts. Replaced marked content loses its MCID. Raises
 * kBXErrMissingField when `oldKid` is no kid. */
TOVK_API void PDSElementReplaceKid(PDSElement element, KelObj oldKid, KelObj newKid);

/* ---- Tagging content before it has a place ----
 * A reference gives a container an MCID of the client's choice. It learns the page, stream and owner when the
 * content is written, or from PDEContentSetPage and its like, and can be made a kid from then on. */

/* Gives `container`, a PDEContainer or a PDEBeginContainer, the MCID, and returns a reference that the caller
 * destroys. Raises kBXErrBadParameter for another element and for an MCID that is negative or above
 * 1,048,576; kBXErrBadStructure when the container has an MCID already; kBXErrBadStructureParameter for
 * optional content. */
TOVK_API PDSMCRef PDSMCRefCreate(PDEElement container, KelDoc doc, int32_t mcid);
/* Releases the result of PDSMCRefCreate. NULL is ignored. */
TOVK_API void PDSMCRefDestroy(PDSMCRef reference);
/* Inserts the referenced container as a kid of the element, and returns true. Raises
 * kBXErrBadStructureParameter while the reference knows neither its page nor its stream, and
 * kBXErrDuplicateEntry when another element owns the MCID there. */
TOVK_API BXBool PDSElementInsertMCRefAsKid(PDSElement element, PDSMCRef reference, int32_t insertAfter);

#endif
