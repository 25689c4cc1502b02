/* Optional content groups that come along with copied page content.
 *
 * A group's dictionary is its identity: viewers show whatever lies in a group that the catalog's OCProperties
 * does not list. So a copied group is registered in its new document, with the state that it had. */
#pragma once

#include "content/kel_copy.h"

namespace tovk {

/* Registers the groups of `source` of which `copies` knows a copy in its target document. Does nothing for
 * those that are registered already. */
void registerLayers(PDDoc source, const PDEWriterCopyMap& copies);
/* Calls registerLayers for each document from which `copies` has copied a group. */
void registerCopiedLayers(const PDEWriterCopyMap& copies);

}  // namespace tovk
