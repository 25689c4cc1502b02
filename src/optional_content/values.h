/* Converts optional content to value objects (CVYSObject: the platform layers' reference-counted
 * dictionaries, arrays, numbers and strings), the form in which a port receives it. */
#pragma once

#include "platform/values/values.h"
#include "tovk/pdoc/types.h"

namespace tovk {

/* Converts an object and everything it refers to. Streams are not converted. */
CVYSObject KelObjToVYS(KelObj obj);

/* A dictionary with OCGs, D and Configs, in which each group has its index as OCGID. Empty for a document
 * without optional content. */
CVYSObject PDDocOCPropertiesToVYS(PDDoc doc);

/* Returns {Type "OCG", OCGID} for a group used as a membership, else {Type "OCMD", OCGs, P}; OCGID and
 * OCGs hold group indexes. Empty for a null membership, and in a document without optional content. */
CVYSObject PDOCMDToVYSProperties(PDOCMD membership);

}  // namespace tovk
