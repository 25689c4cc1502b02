/* The memberships and the visibility of page content. See tovk/pdoc/types.h for the common rules.
 *
 * Forms, image XObjects and containers tagged OC can have a membership; the setters ignore other elements,
 * and raise kBXErrImageIsInline for an inline image. That of an XObject holds wherever it is painted. That of
 * a container reaches the file when the client writes the content back.
 *
 * An image from PDEImageCreate is in no document yet, and raises kBXErrDifferentDocuments: put it into a
 * container that has the membership. */
#ifndef TOVK_PDOC_ELEMENTS_H
#define TOVK_PDOC_ELEMENTS_H

#include "tovk/pde/objects.h"
#include "tovk/pdoc/types.h"

/* The element's membership; NULL when it has none. */
TOVK_API PDOCMD PDEElementGetOCMD(PDEElement element);
/* Sets the element's membership. A container with a membership, or with the tag OC and no property list, gets
 * this one. Any other keeps its tag, and its elements move into a new OC container inside it. */
TOVK_API void PDEElementSetOCMD(PDEElement element, PDOCMD membership);
/* Removes the element's membership. A container keeps its tag OC, and loses its property list. */
TOVK_API void PDEElementRemoveOCMD(PDEElement element);

/* Whether the context draws the element at its first place in `content`; false when it is not there. With a
 * NULL `content`, whether the element's own membership is visible. */
TOVK_API BXBool PDEElementIsCurrentlyVisible(PDEElement element, PDEContent content, PDOCContext context);
/* Returns at how many places the element stands in `content` (0 when either is NULL), and stores for the
 * first `capacity` of them whether it is drawn there. `visibilities` may be NULL. */
TOVK_API uint32_t PDEElementGetAllVisibilities(PDEElement element, PDEContent content, PDOCContext context,
                                               BXBool* visibilities, uint32_t capacity);
/* Changes the context so that it draws the element at its first place. Returns 0 when the element is not in
 * `content`, or no states of the groups show it. */
TOVK_API BXBool PDEElementMakeVisible(PDEElement element, PDEContent content, PDOCContext context);

#endif
