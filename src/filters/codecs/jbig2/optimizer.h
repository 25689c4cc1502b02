/* Keeps the segments small that several JBIG2 images share, when some of these images are gone. */
#pragma once

#include <optional>
#include <span>

#include "support/memory.h"

namespace tovk {

/* The shared segments anew, without the dictionaries that no image refers to, and with a single pixel in the
 * place of each symbol that none uses; the numbers of symbols and segments stay, so that the images can be
 * left as they are. Nothing when the segments must stay too: an image has dictionaries of its own, or there
 * are segments that cannot be written again. */
std::optional<Vector<uint8_t>> JBIG2OptOptimizeGroup(std::span<const uint8_t> globals,
                                                     std::span<const Vector<uint8_t>> images);

}  // namespace tovk
