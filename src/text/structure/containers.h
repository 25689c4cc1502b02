/* Marked-content containers as the logical structure sees them: their MCID, and the search for the container
 * of a kid. */
#pragma once

#include <functional>

#include "content/elements/marked_content.h"
#include "document/structure/kids.h"

namespace tovk {

/* All of these take a PDEContainer or a PDEBeginContainer. */

/* -1 when it has none. */
int32_t PDSContainerGetMCID(PDEElement container);
/* Raises badStructureParameter for optional content, whose property list must stay named. */
void requireTaggable(PDEElement container);
/* A named property list is shared, so both give the container a copy to change, inline where that can be. */
void setMCID(PDEElement container, KelDoc doc, int32_t mcid);
bool PDSContainerRemoveMCID(PDEElement container); /* returns whether it had one */

/* Calls `use` with the container of a marked-content kid while the page's content is held. Returns false when
 * the page or the form cannot be read, or has no such container. */
bool PDSFindMCContainer(const StructKid& kid, const std::function<void(PDEContainer)>& use);

/* Plug-ins reach these through a table, so they have C linkage. */
extern "C" {
/* As PDSElementRemoveKidMC for content in a stream, but silent when it is no kid. The stream keeps its key.
 */
void PDSElementRemoveStmMCKid(KelObj element, KelObj stream, PDEContainer container);
/* Takes StructParents off a page whose content came from elsewhere, and the MCIDs out of that content if the
 * document allows exporting. The ParentTree is left alone. Raises when changed content cannot be written. */
void PDSPageRemoveStructParents(PDPage page);
}

}  // namespace tovk
