/* Limits on the time and memory that the graphics layer spends on an untrusted document. Each lies far
 * above what valid files need. */
#pragma once

#include <cstddef>
#include <cstdint>

namespace tovk::graphics::limits {

/* Samples in one function, including its subfunctions. */
inline constexpr size_t functionSamples = size_t{1} << 24;
/* The most calculator instructions to run per pixel, for a shading and for an image. A costlier function
 * is evaluated at fewer pixels. */
inline constexpr int shadingStepsPerPixel = 512;
inline constexpr int imageStepsPerPixel = 2048;
inline constexpr int latticeRow = 1 << 18; /* vertices per row of a lattice mesh */
inline constexpr int functionDepth = 32;   /* nesting of stitching functions and calculator procedures */
inline constexpr size_t calculatorSteps = 1 << 16;      /* instructions in one run of a calculator function */
inline constexpr int savedStates = 10000;               /* nesting of saved graphics states */
inline constexpr size_t clipBytes = size_t{1} << 28;    /* memory of a clip and its enclosing clips */
inline constexpr int64_t imageBytes = int64_t{1} << 32; /* memory of one image or surface */
inline constexpr int64_t groupBytes = int64_t{1} << 31; /* memory of all open transparency groups */
inline constexpr size_t groups = 100;                   /* nesting of transparency groups */
inline constexpr int replayDepth = 32;                  /* nesting of pattern cells and soft masks */
/* Work for one mesh, in steps of about a nanosecond: a fixed part, and what an ordinary mesh needs for each
 * pixel of the picture and each triangle in the data. */
inline constexpr int64_t meshWork = int64_t{1} << 27, meshWorkPerPixel = 64, meshWorkPerTriangle = 128;
/* The same for all meshes of a picture, beside what their triangles allow. */
inline constexpr int64_t allMeshWork = int64_t{1} << 30, allMeshWorkPerPixel = 512;
/* Pixels of a page that is rasterized for flattening; a larger page gets a lower resolution. */
inline constexpr double flattenedPixels = 1e9;
inline constexpr double flattenedSide = 4e6; /* pixels along one side of a flattened page */
/* Display list calls replayed for patterns and masks on one port. */
inline constexpr int64_t replayedCalls = 50000000;

}  // namespace tovk::graphics::limits
