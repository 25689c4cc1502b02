/* Converts optional content to value objects (CVYSObject), the form in which it is passed to a port. */
#pragma once

#include "platform/values/values.h"
#include "tovk/pdoc/types.h"

namespace tovk {

/* Converts an object and everything it refers to. Streams are not converted. */
CVYSObject KelObjToVYS(KelObj obj);

/* A dictionary with OCGs, D and Configs, in which each group has its index as OCGID. Empty for a document
 * without optional content. */
CVYSObject PDDocOCPropertiesToVYS(PDDoc doc);

/* {Type "OCG", OCGID} for a group used directly, else {Type "OCMD", OCGs, P} with the indexes of the groups.
 * Empty for a null membership, and in a document without optional content. */
CVYSObject PDOCMDToVYSProperties(PDOCMD membership);

}  // namespace tovk
