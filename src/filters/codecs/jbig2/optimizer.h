/* Prunes the JBIG2Globals that several images share, when some of these images are gone. */
#pragma once

#include <optional>
#include <span>

#include "support/memory.h"

namespace tovk {

/* Returns the globals without the dictionaries that no image refers to, and with each unused symbol
 * replaced by a single pixel. Symbols and segments keep their numbers, so the images need no change. Empty
 * when pruning is impossible: an image has dictionaries of its own, or some segments cannot be rewritten. */
std::optional<Vector<uint8_t>> JBIG2OptOptimizeGroup(std::span<const uint8_t> globals,
                                                     std::span<const Vector<uint8_t>> images);

}  // namespace tovk
