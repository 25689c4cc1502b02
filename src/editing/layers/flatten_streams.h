/* Flattens the layers (optional content) in the streams that resource dictionaries and annotations lead
 * to: each stream once, however often it is used. */
#pragma once

#include <span>

#include "objects/value.h"
#include "support/memory.h"
#include "tovk/pdoc/types.h"

namespace tovk {

/* Changes the streams in place, which affects every user of them. Returns whether there were any layers.
 * Raises when a stream with layers cannot be parsed. */
bool flattenStreamsInPlace(std::span<const KelObj> roots, PDOCContext context);

/* The flattened copies of streams that the structure tree may refer to, by KelObjIdentity of the original. */
using TaggedCopies = HashMap<uint64_t, KelObj>;

/* Leaves all existing streams as they are: the entries of `root` that lead to layers are replaced by
 * flattened copies. `root` itself must not be shared. Copies of tagged streams are added to `tagged`. */
bool flattenStreamCopies(KelObj root, PDOCContext context, TaggedCopies& tagged);

}  // namespace tovk
