/* A look at an indirect object that leaves it in the file. Where thousands of objects are asked one question
 * each, loading them all would cost far more memory than the answers are worth. */
#pragma once

#include "objects/syntax/parsed_value.h"

namespace tovk {

/* Parses the object into `tree`; its strings are not deciphered. Returns false for one that is loaded
 * already, or that can only be had by loading it. */
bool KelObjEntryPeek(KelIndirectEntry* entry, ObjTree& tree);
/* The same for a reference; false for any other object. */
bool KelObjPeek(KelObj object, ObjTree& tree);

}  // namespace tovk
