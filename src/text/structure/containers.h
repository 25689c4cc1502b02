/* Marked-content containers as the logical structure sees them: their MCID, and the search for the
 * container that a structure element's kid refers to. */
#pragma once

#include <functional>

#include "content/elements/marked_content.h"
#include "document/structure/kids.h"

namespace tovk {

/* In the next four functions, `container` is a PDEContainer or a PDEBeginContainer. */

/* Returns -1 when the container has no MCID. */
int32_t PDSContainerGetMCID(PDEElement container);
/* Raises badStructureParameter for a container with the tag OC: its property list must stay the entry of
 * the Properties resources that identifies the layer, so it cannot take an MCID. */
void requireTaggable(PDEElement container);
/* A property list in the Properties resources may be shared, so the next two functions give the container a
 * changed copy, which is written inline where possible. */
void setMCID(PDEElement container, KelDoc doc, int32_t mcid);
bool PDSContainerRemoveMCID(PDEElement container); /* returns whether the container had an MCID */

/* Calls `use` with the container of a marked-content kid; the page's parsed content is kept alive during
 * the call. Returns false when the page or the form cannot be read, or has no such container. */
bool PDSFindMCContainer(const StructKid& kid, const std::function<void(PDEContainer)>& use);
/* Returns the highest MCID in the page's own content or, if `stream` is not the null object, in that form on
 * the page. Returns -1 if there is none, or if the page cannot be read. */
int32_t highestMCID(KelObj page, KelObj stream);

/* Plug-ins call these through an HFT, so they have C linkage. */
extern "C" {
/* Like PDSElementRemoveKidMC for content in a stream, but does nothing if the container is not a kid of
 * `element`. The stream keeps its StructParents key. */
void PDSElementRemoveStmMCKid(KelObj element, KelObj stream, PDEContainer container);
/* Removes StructParents from a page whose content came from elsewhere, and the MCIDs from that content if
 * the document allows exporting. The ParentTree is left alone. Raises when changed content cannot be
 * written. */
void PDSPageRemoveStructParents(PDPage page);
}

}  // namespace tovk
