/* Drawing that only a broken or a hostile file asks for. It must end soon, and leave a port that still
 * paints. */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "platform/graphics/paints/replay_paint.h"
#include "platform/graphics/paints/shading.h"
#include "platform/graphics/ports/flattener.h"
#include "platform/graphics/raster/raster_port.h"

using namespace tovk;
using namespace tovk::graphics;

namespace {

constexpr double infinite = std::numeric_limits<double>::infinity(),
                 nan = std::numeric_limits<double>::quiet_NaN();

class Hostile : public testing::Test {
 protected:
  Hostile() {
    Image::Parts parts;
    parts.space = ColorSpace::device(ColorSpace::rgb);
    parts.bounds = {0, 0, 200, 200};
    parts.bitsPerPixel = 24;
    image = Image::make(parts);
    port = RasterPort::make(image);
    port->Erase();
  }
  /* Whatever happened, the next mark is painted. */
  ~Hostile() override {
    // Matrix, path, dashes and color are reset here, but not the clip or the transparency, so a
    // test that changes those has to restore them itself.
    port->SetMatrix({});
    port->NewPath();
    port->SetLineDash(0, {});
    color(*port, 0.2f);
    port->Rectangle(10, 10, 20, 20);
    port->Fill();
    // Gray 0.2 * 255 = 51, read at pixel 15, 15 inside the rectangle, at three bytes a pixel.
    EXPECT_EQ(image->row(15)[3 * 15], 51);
    EXPECT_EQ(port->HasError(), reachesLimit);
  }
  static void color(Port& port, float gray) {
    port.SetColorServer(ConstantPaint::make(ColorSpace::device(ColorSpace::gray), {gray}), Matrix{}, false);
  }

  ImageRef image;
  TAVRef<RasterPort> port;
  // It counts both ways: a test that sets it fails if the port reports nothing, and one that
  // leaves it false fails if an error remains.
  bool reachesLimit = false; /* whether the port has to report that something was left out */
};

TEST_F(Hostile, Coordinates) {
  // The loops pair each value with each, 121 pairs: no numbers, infinities, values whose products
  // overflow, values beyond the integers, and one close to zero.
  const double odd[] = {nan, infinite, -infinite, 1e300, -1e300, 1e30, 1e9, -1e9, 1e-300, 0, 100};
  port->SetLineWidth(3);
  port->SetLineJoin(LineJoin::round);
  port->SetLineCap(LineCap::round);
  for (double x : odd)
    for (double y : odd) {
      // Painting uses up the path, so it is built again for the fill and for the stroke.
      for (void (Port::*paint)() : {&Port::Fill, &Port::Stroke}) {
        port->MoveTo({50, 50});
        port->LineTo({x, y});
        port->CurveTo({y, x}, {x, 3}, {7, y});
        port->ClosePath();
        ((*port).*paint)();
      }
      // Without saving, the odd matrix and the clip would stay for the following pairs and for the
      // final mark.
      port->GSave();
      port->Concat({x, 0, y, 1, y, x});
      port->Rectangle(0, 0, 1, 1);
      port->Stroke();
      port->Rectangle(0, 0, x, y);
      port->Clip();
      port->Fill();
      port->GRestore();
    }
}

TEST_F(Hostile, Strokes) {
  // About 1.4e9 units of line at 1e-5 for each dash are some 1e14 dashes, far too many to walk
  // through one after the other.
  port->SetLineDash(0, {1e-5});
  port->MoveTo({0, 0});
  port->LineTo({1e9, 1e9});
  port->Stroke();
  // A phase of 1e30 does not change when 0.2 or 0.1 is subtracted from it, so a loop that steps
  // down to the first dash would not end.
  port->SetLineDash(1e30, {0.2, 0.1});
  port->MoveTo({0, 5});
  port->LineTo({1e12, 5});
  port->Stroke();
  port->SetLineDash(nan, {nan, 3});
  port->MoveTo({0, 0});
  port->LineTo({100, 100});
  port->Stroke();
  // Dashes that add up to 0 make no progress along the line.
  port->SetLineDash(0, {0, 0});
  port->MoveTo({0, 0});
  port->LineTo({100, 100});
  port->Stroke();
  for (double width : {nan, infinite, -5.0, 1e30}) {
    port->SetLineWidth(width);
    port->MoveTo({0, 0});
    // A segment without length has no direction from which to derive a cap or a join.
    port->LineTo({0, 0});
    port->LineTo({9, 9});
    port->Stroke();
  }
}

TEST_F(Hostile, ShortDashesFarFromTheStartOfTheirLine) {
  // Seen on the page, the line is 10 pixels wide at y = 50, ends at x = 100, and has dashes and
  // gaps of one pixel. It starts 1e11 units to the left, where neighboring doubles are about
  // 1.5e-5 apart, or 15 pixels. Distances counted from the start are thus too coarse to place a
  // dash, yet pixel 50, 50 has to get some color.
  port->Concat({1e6, 0, 0, 1e6, -1e12, 0});
  port->SetLineWidth(1e-5);
  port->SetLineDash(0, {1e-6});
  port->MoveTo({-1e11, 5e-5});
  port->LineTo({1e6 + 1e-4, 5e-5});
  port->Stroke();
  EXPECT_NE(image->row(50)[3 * 50], 255);
}

TEST_F(Hostile, NestedStatesAndGroups) {
  reachesLimit = true;
  // The two flags run through all four combinations.
  for (int i = 0; i < 3000; ++i) port->StartTransparencyGroup({0, 0, 200, 200}, {}, i % 2, i % 3 == 0);
  port->Rectangle(0, 0, 100, 100);
  port->Fill();
  // A thousand more ends than starts, and below as many restores without a save; the extra ones
  // must leave the port usable.
  for (int i = 0; i < 4000; ++i) port->EndTransparencyGroup();
  for (int i = 0; i < 5000; ++i) port->GSave();
  for (int i = 0; i < 6000; ++i) port->GRestore();
  // The clip lies outside the page, so a fill and a group have to cope with an empty area. The
  // GRestore at the end brings the clip back for the final mark.
  port->GSave();
  port->Rectangle(300, 300, 400, 400);
  port->Clip();
  port->NewPath();
  port->Rectangle(0, 0, 100, 100);
  port->Fill();
  port->StartTransparencyGroup({0, 0, 200, 200}, {}, true, false);
  port->EndTransparencyGroup();
  port->GRestore();
}

TEST_F(Hostile, PatternsWithoutEnd) {
  reachesLimit = true;
  TAVRef<DisplayListPort> cell = TAVMake<DisplayListPort>();
  cell->Rectangle(0, 0, 1, 1);
  cell->Fill();
  PatternPaint::Parts parts;
  parts.cell = cell;
  parts.box = {0, 0, 10, 10};
  // At a step of 1e-6 a single row across the page takes 200 million cells. The maker may refuse a
  // step, and such a paint is skipped.
  for (double step : {1e-6, 1e-300, 1e300, 0.0, nan}) {
    parts.xStep = step;
    if (const auto paint = PatternPaint::make(parts)) {
      port->SetColorServer(paint, Matrix{}, false);
      port->Rectangle(0, 0, 200, 200);
      port->Fill();
    }
  }
  /* Each cell is full of the one before. */
  parts.xStep = parts.yStep = 2;
  parts.box = {0, 0, 2, 2};
  // Each cell fills itself ten times with the pattern before it, so 40 levels would ask for at
  // least 10 to the power of 40 fills of the innermost cell. The paint is made first, while parts
  // still holds the previous cell.
  for (int i = 0; i < 40; ++i) {
    const auto paint = PatternPaint::make(parts);
    cell = TAVMake<DisplayListPort>();
    cell->SetColorServer(paint, {0.5, 0, 0, 0.5, 0, 0}, false);
    for (int k = 0; k < 10; ++k) {
      cell->Rectangle(0, 0, 200, 200);
      cell->Fill();
    }
    parts.cell = cell;
  }
  port->SetColorServer(PatternPaint::make(parts), Matrix{}, false);
  port->Rectangle(0, 0, 200, 200);
  port->Fill();
}

/* Cells this large are not kept as tiles, so that each level doubles the pixels to paint. */
TEST_F(Hostile, LargeCellsThatUseTheNextTwice) {
  reachesLimit = true;
  PatternPaint::Parts parts;
  parts.box = {0, 0, 900, 900};
  parts.xStep = parts.yStep = 900;
  PaintRef paint;
  // Two uses on each of 28 levels make 2 to the power of 28, about 268 million fills at the
  // bottom. The first level has no paint yet and fills with the plain color.
  for (int level = 0; level < 28; ++level) {
    const auto cell = TAVMake<DisplayListPort>();
    for (int use = 0; use < 2; ++use) {
      if (paint) cell->SetColorServer(paint, Matrix{1, 0, 0, 1, -1.0 * use, 0}, false);
      cell->Rectangle(0, 0, 200, 200);
      cell->Fill();
    }
    parts.cell = cell;
    paint = PatternPaint::make(parts);
  }
  port->SetColorServer(paint, Matrix{}, false);
  port->Rectangle(0, 0, 200, 200);
  port->Fill();
}

TEST_F(Hostile, Meshes) {
  reachesLimit = true;
  ShadingParts parts;
  parts.space = ColorSpace::device(ColorSpace::gray);
  MeshSource source;
  // The bytes are filled with a fixed scramble, the same in each run, so flags, coordinates and
  // colors are arbitrary but a failure can be repeated.
  source.data = CTAVSharedBuff(1 << 16);
  for (size_t i = 0; i < source.data.size(); ++i)
    source.data.data()[i] = static_cast<uint8_t>(i * 2654435761u >> 13);
  source.x = source.y = {-1e6f, 1e6f};
  source.colors = {{0, 1}};
  source.flagBits = 8;
  const MeshShading::Kind kinds[] = {MeshShading::triangles, MeshShading::lattice, MeshShading::coonsPatches,
                                     MeshShading::tensorPatches};
  for (const auto kind : kinds) port->ShadingFill(MeshShading::make(parts, kind, source, 3));
  // A row length this large exceeds the data by far, and adding to it or multiplying it would
  // overflow an int.
  port->ShadingFill(MeshShading::make(parts, MeshShading::lattice, source, std::numeric_limits<int>::max()));

  /* A triangle whose one corner lies beyond all numbers: colors along its rows are none. */
  const uint8_t corners[] = {0, 0, 0, 0, 0, 255, 5, 9, 0, 0, 10, 99};
  source.data = CTAVSharedBuff(sizeof corners);
  std::copy(std::begin(corners), std::end(corners), source.data.data());
  source.x = {0, 3e38f};
  source.y = {0, 255};
  // The top of the x range, 3e38, times 1e300 passes the largest double, about 1.8e308, and
  // becomes infinite.
  parts.matrix = {1e300, 0, 0, 1, 0, 0};
  parts.functions = {InterpolationFunction::make({0, 1}, {}, {{0}, {1}, 1})};
  port->ShadingFill(MeshShading::make(parts, MeshShading::triangles, source));
}

/* A mesh of many small triangles is painted whole. Many triangles that each cover everything are not, and
 * that is an error. */
TEST_F(Hostile, LargeMeshes) {
  // The lattice has 1.44 million corners and so 2 * 1199 * 1199, nearly 2.9 million triangles,
  // each less than a tenth of a pixel wide.
  constexpr int side = 1200, hugeTriangles = 20000;
  ShadingParts parts;
  parts.space = ColorSpace::device(ColorSpace::gray);
  MeshSource source;
  source.x = source.y = {0, 100};
  source.colors = {{0, 0}};
  source.coordinateBits = 16;
  source.flagBits = 8;
  // Two coordinates of 16 bits and a color of 8 make 5 bytes for each corner; a lattice stores no
  // flags.
  source.data = CTAVSharedBuff(5 * side * side);
  uint8_t* next = source.data.data();
  for (int i = 0; i < side * side; ++i) {
    for (const int place : {i % side, i / side}) {
      // Spreads places 0 to 1199 over 0 to 65535, so the last row and column lie exactly on the
      // far edge of the range.
      const int value = place * 0xFFFF / (side - 1);
      *next++ = static_cast<uint8_t>(value >> 8);
      *next++ = static_cast<uint8_t>(value);
    }
    *next++ = 0;
  }
  port->ShadingFill(MeshShading::make(parts, MeshShading::lattice, source, side));
  EXPECT_FALSE(port->HasError());
  EXPECT_EQ(image->row(99)[3 * 99], 0);

  // The length is given because the bytes contain zeros, at which a plain C string would end. Each
  // of the three corners takes 6 bytes: flag, two coordinates and color.
  const std::string triangle("\0\0\0\0\0\0\0\xFF\xFF\0\0\0\0\0\0\xFF\xFF\0", 18);
  source.data = CTAVSharedBuff(triangle.size() * hugeTriangles);
  for (int i = 0; i < hugeTriangles; ++i)
    std::ranges::copy(triangle, source.data.data() + i * triangle.size());
  port->ShadingFill(MeshShading::make(parts, MeshShading::triangles, source));
  // Taking the error also clears it, so reachesLimit stays false and the final check expects none.
  EXPECT_TRUE(port->takeError());
  EXPECT_EQ(image->row(20)[3 * 20], 0) << "painted as far as the limit allows";
}

/* Functions that take or make more than the one number that tells of black. */
TEST_F(Hostile, FunctionsOfBlack) {
  // Black needs one number, but this function makes 30, which must not be written past the room
  // for one. The result has to be the same as without such functions.
  const FunctionRef wide =
      InterpolationFunction::make({0, 1}, {}, {std::vector<float>(30, 0.5f), std::vector<float>(30, 1), 1});
  const ColorSpaceRef rgb = ColorSpace::deviceRgbWithBlack(wide, wide),
                      cmyk = ColorSpace::device(ColorSpace::cmyk);
  const std::vector<float> usual =
      ConvertOneColor(ColorSpace::device(ColorSpace::rgb), cmyk, {0.5f, 0.25f, 0}, {});
  EXPECT_EQ(ConvertOneColor(rgb, cmyk, {0.5f, 0.25f, 0}, {}), usual);
}

TEST_F(Hostile, PagesWithoutEnd) {
  const ColorSpaceRef cmyk = ColorSpace::device(ColorSpace::cmyk);
  for (const double size : {1e-9, 1e7, 1e30, infinite}) {
    // The maker may refuse a size. A page that it does make has to go all the way through
    // flattening, which the half transparent fill asks for.
    const auto page = FlatteningPort::make(TAVMake<FlatSettings>(), cmyk, {0, 0, size, size});
    if (!page) continue;
    page->SetAlpha(0.5, false);
    page->Rectangle(0, 0, 10, 10);
    page->Fill();
    page->ShowPageB(*TAVMake<Port>(), nullptr);
  }
  /* Nearly no area, but rows that would take gigabytes. */
  const auto thread = FlatteningPort::make(TAVMake<FlatSettings>(), cmyk, {0, 0, 1e9, 1e-3});
  thread->SetAlpha(0.5, false);
  thread->Rectangle(0, 0, 1e9, 1);
  thread->Fill();
  thread->ShowPageB(*TAVMake<Port>(), nullptr);
}

TEST_F(Hostile, Images) {
  Image::Parts parts;
  parts.space = ColorSpace::device(ColorSpace::gray);
  EXPECT_FALSE(Image::make(parts));
  // The width times the height is about 4.6e18, which no 32-bit count can hold.
  parts.bounds = {0, 0, std::numeric_limits<int>::max(), std::numeric_limits<int>::max()};
  EXPECT_FALSE(Image::make(parts));
  parts.bounds = {0, 0, 10, 10};
  // Ten rows of ten bytes need 100, so this buffer is one byte short; further down, rows of 9
  // bytes are too short for their ten pixels.
  parts.buffer = CTAVSharedBuff(99);
  EXPECT_FALSE(Image::make(parts));
  parts.buffer = CTAVSharedBuff(100);
  parts.rowBytes = 9;
  EXPECT_FALSE(Image::make(parts));
  // With 0 the row length follows from the width, and the 100 bytes fit.
  parts.rowBytes = 0;
  const ImageRef sound = Image::make(parts);
  // The matrices shrink the image to nothing, blow it up beyond the page, hold NaN, or have no
  // inverse, as with 1 * 1 - 1 * 1 = 0. The last has the ordinary determinant 1e9 * 1e-9 = 1 and
  // yet stretches the image to a thread, so a look at the determinant alone does not catch it.
  for (const Matrix& matrix :
       {Matrix{0, 0, 0, 0, 0, 0}, Matrix{1e-30, 0, 0, 1e-30, 0, 0}, Matrix{1e30, 0, 0, 1e30, 0, 0},
        Matrix{nan, 0, 0, 1, 0, 0}, Matrix{1, 1, 1, 1, 0, 0}, Matrix{1e9, 0, 0, 1e-9, -5e9, 3}})
    port->DrawImage(sound, matrix, 0);
}

}  // namespace
