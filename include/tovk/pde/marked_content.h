/* Marked content: sequences (containers), their two ends alone, and points (places).
 *
 * Each has a tag and may have a property list. `dict` is NULL or the null object for none; `isInline` says
 * whether the list is written into the content stream or named in the resources. */
#ifndef TOVK_PDE_MARKED_CONTENT_H
#define TOVK_PDE_MARKED_CONTENT_H

#include "tovk/pde/objects.h"

/* Returns a sequence: BMC or BDC, other elements, EMC. It has no content yet. */
TOVK_API PDEContainer PDEContainerCreate(BXAtom tag, const KelObj* dict, BXBool isInline);
/* Returns the tag of the sequence. */
TOVK_API BXAtom PDEContainerGetMCTag(PDEContainer container);
/* Replaces the tag of the sequence. */
TOVK_API void PDEContainerSetMCTag(PDEContainer container, BXAtom tag);
/* Stores the property list and whether it is inline; either pointer may be NULL. Returns whether there is a
 * list. */
TOVK_API BXBool PDEContainerGetDict(PDEContainer container, KelObj* dict, BXBool* isInline);
/* Replaces the property list, which is not copied; NULL removes it. */
TOVK_API void PDEContainerSetDict(PDEContainer container, const KelObj* dict, BXBool isInline);
/* Returns the elements inside the sequence, borrowed; NULL when it has none. */
TOVK_API PDEContent PDEContainerGetContent(PDEContainer container);
/* Acquires `content`, which may be NULL, as the elements inside the sequence. Raises kBXErrBadParameter for a
 * content that the container is itself part of, and when containers would be nested too deeply. */
TOVK_API void PDEContainerSetContent(PDEContainer container, PDEContent content);
/* Returns the XMP packet of the property list as a new text, empty when there is none. */
TOVK_API BXText PDEContainerGetXAPMetadata(PDEContainer container);
/* Sets the XMP packet of the property list, creating the list if there is none; an empty text removes the
 * packet. From then on the list is named in the resources, not written inline. */
TOVK_API void PDEContainerSetXAPMetadata(PDEContainer container, BXText metadata);

/* Returns an element for a BMC or BDC operator alone, as a PDEReader hands it out. */
TOVK_API PDEBeginContainer PDEBeginContainerCreate(BXAtom tag, const KelObj* dict, BXBool isInline);
/* Returns the tag of the sequence. */
TOVK_API BXAtom PDEBeginContainerGetMCTag(PDEBeginContainer begin);
/* Replaces the tag of the sequence. */
TOVK_API void PDEBeginContainerSetMCTag(PDEBeginContainer begin, BXAtom tag);
/* Stores the property list and whether it is inline; either pointer may be NULL. Returns whether there is a
 * list. */
TOVK_API BXBool PDEBeginContainerGetDict(PDEBeginContainer begin, KelObj* dict, BXBool* isInline);
/* Replaces the property list, which is not copied; NULL removes it. */
TOVK_API void PDEBeginContainerSetDict(PDEBeginContainer begin, const KelObj* dict, BXBool isInline);
/* Returns an element for an EMC operator alone. */
TOVK_API PDEEndContainer PDEEndContainerCreate(void);

/* Returns a point: MP, or DP with a property list. */
TOVK_API PDEPlace PDEPlaceCreate(BXAtom tag, const KelObj* dict, BXBool isInline);
/* Returns the tag of the point. */
TOVK_API BXAtom PDEPlaceGetMCTag(PDEPlace place);
/* Replaces the tag of the point. */
TOVK_API void PDEPlaceSetMCTag(PDEPlace place, BXAtom tag);
/* Stores the property list and whether it is inline; either pointer may be NULL. Returns whether there is a
 * list. */
TOVK_API BXBool PDEPlaceGetDict(PDEPlace place, KelObj* dict, BXBool* isInline);
/* Replaces the property list, which is not copied; NULL removes it. */
TOVK_API void PDEPlaceSetDict(PDEPlace place, const KelObj* dict, BXBool isInline);

#endif
