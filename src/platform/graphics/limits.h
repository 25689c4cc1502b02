/* What the drawing layer is willing to do for a document from a stranger. Each limit lies far above what
 * sound files need. */
#pragma once

#include <cstddef>
#include <cstdint>

namespace tovk::graphics::limits {

inline constexpr size_t functionSamples = size_t{1} << 26;
inline constexpr int functionDepth = 32; /* stitching functions and calculator procedures inside each other */
inline constexpr size_t calculatorSteps = 1 << 16;
inline constexpr int savedStates = 10000;
inline constexpr int64_t imageBytes = int64_t{1} << 32;
inline constexpr int64_t groupBytes = int64_t{1} << 31; /* of all open groups; further ones draw directly */
inline constexpr int replayDepth = 32;                  /* patterns and masks inside each other's cells */
inline constexpr int64_t tiles = 1 << 18;               /* of one pattern fill that are drawn one by one */

}  // namespace tovk::graphics::limits
