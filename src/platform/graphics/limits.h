/* Limits on the time and memory that the drawing layer spends on an untrusted document. Each lies far above
 * what valid files need. */
#pragma once

#include <cstddef>
#include <cstdint>

namespace tovk::graphics::limits {

/* Of one function, with those of its parts. */
inline constexpr size_t functionSamples = size_t{1} << 24;
/* Calculator steps for each pixel of a shading and of an image. A costlier function is evaluated at fewer
 * pixels. */
inline constexpr int shadingStepsPerPixel = 512;
inline constexpr int imageStepsPerPixel = 2048;
inline constexpr int latticeRow = 1 << 18; /* vertices */
inline constexpr int functionDepth = 32; /* stitching functions and calculator procedures inside each other */
inline constexpr size_t calculatorSteps = 1 << 16;
inline constexpr int savedStates = 10000;
inline constexpr size_t clipBytes = size_t{1} << 28; /* of a clip and of those that it was made within */
inline constexpr int64_t imageBytes = int64_t{1} << 32;
inline constexpr int64_t groupBytes = int64_t{1} << 29; /* of all open groups; further ones draw directly */
inline constexpr size_t groups = 100;                   /* inside each other; likewise */
inline constexpr int replayDepth = 32;                  /* patterns and masks inside each other's cells */
inline constexpr int64_t meshWork = int64_t{1}
                                    << 27; /* pixels painted for one mesh, and as much for its triangles */
inline constexpr double flattenedPixels = 1e9;     /* of a page; a larger one gets fewer dots to the inch */
inline constexpr double flattenedSide = 4e6;       /* likewise */
inline constexpr int64_t replayedCalls = 50000000; /* of patterns and masks on one port */

}  // namespace tovk::graphics::limits
