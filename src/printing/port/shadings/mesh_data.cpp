/* Repacks mesh data with 8 bits per flag, 16 or 32 per coordinate, and 16 per color component. */
#include "platform/graphics/paints/mesh_reader.h"
#include "printing/port/data_writers.h"
#include "printing/port/functions/functions.h"
#include "printing/port/shadings/shading_colors.h"

namespace tovk {
namespace {

using graphics::MeshShading;

// Must be a multiple of 8, because `put` writes whole bytes.
constexpr int componentBits = 16;

// Good for one mesh and one call of CopyMeshRecords, which uses up the reader and moves the bytes
// out. The mesh and the colors are held by reference and must outlive the packer.
class MeshPacker {
 public:
  MeshPacker(const MeshShading& mesh, const ShadingColors& colors)
      : coordinateBits(mesh.source.coordinateBits > 16 ? 32 : 16),
        mesh_(mesh),
        colors_(colors),
        byParameter_(!mesh.parts.functions.empty()),
        reader_(mesh, {}) {}

  // Source coordinates of 12 bits become 16, those of 24 become 32. WriteMeshData prints this
  // value, so the dictionary and the records agree.
  const int coordinateBits;

  /* Returns the repacked records of the whole mesh. */
  Vector<uint8_t> CopyMeshRecords() {
    if (mesh_.kind == MeshShading::triangles)
      packTriangles();
    else if (mesh_.kind == MeshShading::lattice)
      packLattice();
    else
      packPatches();
    // Cuts off a triangle, row or patch that the source data leaves unfinished.
    bytes_.resize(whole_);
    return std::move(bytes_);
  }

 private:
  // Writes the high byte first: a 16-bit sample of 258 becomes the bytes 1 and 2. The shift is
  // done in 64 bits because shifting a 32-bit value by 32 is undefined.
  void put(double value, graphics::Interval range, int bits) {
    const uint32_t sample = sampleOf(value, range, static_cast<uint32_t>((uint64_t{1} << bits) - 1));
    for (int shift = bits - 8; shift >= 0; shift -= 8)
      bytes_.push_back(static_cast<uint8_t>(sample >> shift));
  }

  /* Repacks the color of one vertex, converting it to the space that is written. */
  void ConvertVertexColours() {
    graphics::Vertex vertex;
    reader_.color(vertex);
    // With functions a vertex carries one parameter, as a fraction of its range. It is stored as
    // that fraction, and the Decode entry taken from `mesh.source.colors[0]` expands it again.
    if (byParameter_) return put(vertex.color[0], {0, 1}, componentBits);
    float color[graphics::mostComponents], mapped[graphics::mostComponents];
    // The reader's fractions become real color values, which `map` needs: 0.5 in a range of -100
    // to 100 becomes 0.
    for (int c = 0; c < mesh_.space->NumColorComponents(); ++c) {
      const graphics::Interval range = mesh_.space->GetRange(c);
      color[c] = range.low + vertex.color[static_cast<size_t>(c)] * (range.high - range.low);
    }
    colors_.map(color, mapped);
    for (size_t c = 0; c < colors_.ranges().size(); ++c) put(mapped[c], colors_.ranges()[c], componentBits);
  }

  void copyRecord(int points, int colors) {
    for (int i = 0; i < points; ++i) {
      const graphics::Point point = reader_.point();
      put(point.x, mesh_.source.x, coordinateBits);
      put(point.y, mesh_.source.y, coordinateBits);
    }
    for (int i = 0; i < colors; ++i) ConvertVertexColours();
    // Source records may end within a byte; the rest of that byte is padding.
    reader_.alignToByte();
  }

  // `missing` counts the vertices still needed to finish a triangle. Flags inside a new triangle
  // are written as 0, as is the first of the mesh, and those above 2 become 2. Source flags 1, 2,
  // 0, 2 come out as 0, 0, 0, 2, with `whole_` moved after the third and fourth vertices.
  void packTriangles() {
    for (int missing = 0; reader_.has(1, 1, true);) {
      const int given = reader_.flag();
      const int flag = missing > 0 || whole_ == 0 ? 0 : std::min(given, 2);
      if (missing == 0) missing = flag == 0 ? 3 : 1;
      bytes_.push_back(static_cast<uint8_t>(flag));
      copyRecord(1, 1);
      if (--missing == 0) whole_ = bytes_.size();
    }
  }

  // One row alone encloses no area, so `whole_` first moves at the end of the second. With 3
  // vertices per row it moves at 6 and 9, and a tenth vertex is dropped.
  void packLattice() {
    for (int64_t count = 1; reader_.has(1, 1, false); ++count) {
      copyRecord(1, 1);
      if (count % mesh_.verticesPerRow == 0 && count > mesh_.verticesPerRow) whole_ = bytes_.size();
    }
  }

  /* A patch with a nonzero flag shares four points and two colors with the previous patch. */
  void packPatches() {
    const int allPoints = mesh_.kind == MeshShading::tensorPatches ? 16 : 12;
    // The flag is read first because it decides how much data must follow. The first patch has no
    // predecessor, so it is read and written as a full one whatever its flag says.
    while (reader_.has(0, 0, true)) {
      const int given = reader_.flag(), flag = whole_ == 0 ? 0 : given;
      const int points = flag ? allPoints - 4 : allPoints, colors = flag ? 2 : 4;
      if (!reader_.has(points, colors, false)) break;
      bytes_.push_back(static_cast<uint8_t>(flag));
      copyRecord(points, colors);
      whole_ = bytes_.size();
    }
  }

  const MeshShading& mesh_;
  const ShadingColors& colors_;
  const bool byParameter_;
  graphics::MeshReader reader_;
  Vector<uint8_t> bytes_;
  size_t whole_ = 0; /* how many leading bytes of `bytes_` form complete triangles, rows or patches */
};

}  // namespace

void WriteMeshData(PSOutput& out, const MeshShading& mesh, const ShadingColors& colors) {
  MeshPacker packer(mesh, colors);
  out.print("/BitsPerCoordinate %d /BitsPerComponent %d ", packer.coordinateBits, componentBits);
  mesh.kind == MeshShading::lattice ? out.print("/VerticesPerRow %d\n", mesh.verticesPerRow)
                                    : out.print("/BitsPerFlag 8\n");
  std::vector<graphics::Interval> decode = colors.ranges();
  // Must match what ConvertVertexColours stores: one parameter if there are functions, otherwise
  // the components of the written space. The ranges of x and y go in front of these.
  if (!mesh.parts.functions.empty()) decode = {mesh.source.colors[0]};
  decode.insert(decode.begin(), {mesh.source.x, mesh.source.y});
  writeIntervals(out, "Decode", decode);
  out.print("/DataSource ");
  WriteData(out, packer.CopyMeshRecords());
}

}  // namespace tovk
