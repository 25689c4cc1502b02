/* Marked-content containers as the logical structure sees them: their MCID, and the search for the container
 * of a kid. */
#pragma once

#include <functional>

#include "content/elements/marked_content.h"
#include "document/structure/kids.h"

namespace tovk {

/* All of these take a PDEContainer or a PDEBeginContainer. */

/* Returns -1 when the container has no MCID. */
int32_t PDSContainerGetMCID(PDEElement container);
/* Raises badStructureParameter for optional content, whose property list must stay named. */
void requireTaggable(PDEElement container);
/* A named property list is shared, so both functions change a copy of it, which is inline where possible. */
void setMCID(PDEElement container, KelDoc doc, int32_t mcid);
bool PDSContainerRemoveMCID(PDEElement container); /* returns whether the container had an MCID */

/* Calls `use` with the container of a marked-content kid while the page's content is held. Returns false when
 * the page or the form cannot be read, or has no such container. */
bool PDSFindMCContainer(const StructKid& kid, const std::function<void(PDEContainer)>& use);

/* Plug-ins reach these through a table, so they have C linkage. */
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
