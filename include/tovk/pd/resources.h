/* The resources that pages use: fonts, images, forms, color spaces and the like. */
#ifndef TOVK_PD_RESOURCES_H
#define TOVK_PD_RESOURCES_H

#include "tovk/pd/types.h"

/* Returns 0 to stop. */
typedef BXBool (*PDResourceEnumProc)(KelObj resource, BXAtom category, void* clientData);

/* Calls `procedure` once for each resource of the pages `first` to `last`, both included, and of their
 * annotations. A resource comes after the resources that it uses itself. `category` is a key of a resource
 * dictionary, such as Font, or BXAtomNull for all. Damaged resources are passed over. Raises
 * kBXErrBadParameter for pages that the document does not have. */
TOVK_API void PDDocEnumResources(PDDoc doc, int32_t first, int32_t last, BXAtom category,
                                 PDResourceEnumProc procedure, void* clientData);

#endif
