/* Flattens the layers (optional content) in the streams that resource dictionaries and annotations lead
 * to: each stream once, however often it is used. */
#pragma once

#include <span>

#include "objects/value.h"
#include "tovk/pdoc/types.h"

namespace tovk {

/* Changes the streams in place, which affects every user of them. Returns whether there were any layers.
 * Raises when a stream with layers cannot be parsed. */
bool flattenStreamsInPlace(std::span<const KelObj> roots, PDOCContext context);

/* Leaves all existing streams as they are: the entries of `root` that lead to layers are replaced by
 * flattened copies. `root` itself must not be shared. */
bool flattenStreamCopies(KelObj root, PDOCContext context);

}  // namespace tovk
