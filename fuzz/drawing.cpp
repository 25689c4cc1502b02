/* Drawing by chance: each byte is a call on a port, and its arguments follow. */
#include <limits>

#include "decode.h"
#include "platform/graphics/paints/replay_paint.h"
#include "platform/graphics/paints/shading.h"
#include "platform/graphics/ports/flattener.h"
#include "platform/graphics/raster/raster_port.h"

using namespace tovk;
using namespace tovk::graphics;

namespace {

// A cursor over the input, which it does not own; the data must outlive it. Copies would read the
// same bytes again, so it is passed by reference.
class Bytes {
 public:
  Bytes(const uint8_t* data, size_t size) : at_(data), end_(data + size) {}
  bool more() const { return at_ < end_; }
  // Past the end it yields 0 without moving, so arguments can be read unchecked. A loop must ask
  // more() itself, or it would not end.
  int next() { return more() ? *at_++ : 0; }
  // Bytes 0 to 9 pick a value from the table, with infinity and NaN among them. The others give
  // halves from -45 to 77.5: byte 100 is 0 and byte 130 is 15.
  double number() {
    static constexpr double odd[] = {0,
                                     -0.0,
                                     1e-9,
                                     1e9,
                                     -1e9,
                                     1e30,
                                     1e300,
                                     std::numeric_limits<double>::infinity(),
                                     std::numeric_limits<double>::quiet_NaN(),
                                     0.5};
    const int v = next();
    return v < 10 ? odd[v] : (v - 100) / 2.0;
  }
  Point point() {
    const double x = number();
    return {x, number()};
  }
  Matrix matrix() {
    // Scaled down so that most factors stay near 1: byte 120 gives 10, and so 0.5. The translation
    // below is left unscaled.
    const double a = number() / 20, b = number() / 20, c = number() / 20, d = number() / 20;
    const Point p = point();
    return {a, b, c, d, p.x, p.y};
  }
  // From 0 to 1, both included, and never one of the odd values.
  float part() { return static_cast<float>(next()) / 255; }

 private:
  const uint8_t *at_, *end_;
};

// Static, so that paints, the raster plate and the flattener's spot plate all refer to one and the
// same space. Tint 0 is no ink and tint 1 is full magenta and yellow; 0.5 gives half of both.
ColorSpaceRef ink() {
  static const ColorSpaceRef space = ColorSpace::makeSeparation(
      "Spot", ColorSpace::device(ColorSpace::cmyk),
      InterpolationFunction::make({0, 1}, {}, {{0, 0, 0, 0}, {0, 1, 1, 0}, 1}), true);
  return space;
}

ImageRef blank(ColorSpaceRef space, int size, int bits = 8) {
  // A pixel holds all components: with 8 bits, RGB takes 24 and CMYK 32.
  return Image::make(
      {.space = space, .bounds = {0, 0, size, size}, .bitsPerPixel = bits * space->NumComponents()});
}

// Declared ahead because paint and draw call each other: a pattern or mask contains drawing, which
// may set further paints.
void draw(Port& port, Bytes& bytes, int depth);

// The first four bytes go to the shading parts even when the chosen kind has no use for them; the
// fifth chooses the kind. Changing what is read here changes the meaning of every saved input.
PaintRef paint(Bytes& bytes, int depth) {
  const ColorSpaceRef rgb = ColorSpace::device(ColorSpace::rgb);
  ShadingParts parts;
  parts.space = rgb;
  // The two colors fade between blue with some red and pure green of some strength. The exponent
  // runs from 0 to 4: byte 255 gives 4.
  parts.functions = {InterpolationFunction::make(
      {0, 1}, {}, {{bytes.part(), 0, 1}, {0, bytes.part(), 0}, bytes.part() * 4})};
  if (bytes.next() % 4 == 0) parts.background = {1, 0, 0};
  switch (bytes.next() % 8) {
    case 0:
      return AxialShading::make(parts, {bytes.point(), bytes.point(), {0, 1}, bytes.next() % 2 == 1, true});
    case 1: {
      const Point from = bytes.point(), to = bytes.point();
      return RadialShading::make(
          parts, {from, bytes.number(), to, bytes.number(), {0, 1}, true, bytes.next() % 2 == 1});
    }
    case 2: {
      MeshSource mesh;
      mesh.data = CTAVSharedBuff(60);
      // All 60 bytes are filled even if the input ends early; the rest are then zeros.
      for (int i = 0; i < 60; ++i) mesh.data.data()[i] = static_cast<uint8_t>(bytes.next());
      // Coordinates reach 20 beyond each side of the 64-pixel page, so meshes are also clipped at
      // its edges.
      mesh.x = mesh.y = {-20, 84};
      mesh.colors = {{0, 1}};
      mesh.flagBits = 2;
      // Gives 4 to 7, the numbers PDF uses for its mesh shadings; the last argument runs from 2 to
      // 5.
      return MeshShading::make(parts, static_cast<MeshShading::Kind>(4 + bytes.next() % 4), mesh,
                               2 + bytes.next() % 4);
    }
    case 3: {
      const ImageRef image = blank(rgb, 1 + bytes.next() % 9);
      // A fixed pattern that spends no input: the product wraps at 256, so byte 7 holds 259 - 256
      // = 3.
      for (size_t i = 0; i < image->parts.buffer.size(); ++i)
        image->parts.buffer.data()[i] = static_cast<uint8_t>(i * 37);
      return ImagePaint::make(image, bytes.matrix(), static_cast<uint32_t>(bytes.next()));
    }
    case 4: return ConstantPaint::make(ink(), {bytes.part()});
    case 5:
    case 6: {
      const TAVRef<DisplayListPort> list = TAVMake<DisplayListPort>();
      // Ends the recursion: at depth 3 the list stays empty, but the pattern or mask around it is
      // still made.
      if (depth < 3) draw(*list, bytes, depth + 1);
      const Rect box{0, 0, bytes.number(), bytes.number()};
      if (bytes.next() % 2)
        return PatternPaint::make({list, bytes.matrix(), box, bytes.number(), bytes.number()});
      return SoftMaskPaint::make(
          {list, {}, box, static_cast<SoftMaskPaint::Kind>(bytes.next() % 2), rgb, {}, {}});
    }
    default: return ConstantPaint::make(rgb, {bytes.part(), bytes.part(), bytes.part()});
  }
}

void draw(Port& port, Bytes& bytes, int depth) {
  // Does at most 60 calls, so a nested list cannot swallow all of a long input; the outermost
  // caller starts again while bytes are left. Byte 33 gives 1, a LineTo.
  for (int calls = 0; calls < 60 && bytes.more(); ++calls) switch (bytes.next() % 32) {
      case 0: port.MoveTo(bytes.point()); break;
      case 1:
      case 2: port.LineTo(bytes.point()); break;
      case 3: port.CurveTo(bytes.point(), bytes.point(), bytes.point()); break;
      case 4: port.ClosePath(); break;
      // Two labels for one call make it twice as likely; construction, filling and painting would
      // otherwise be rare among the state changes.
      case 5:
      case 6: {
        const Point p = bytes.point(), q = bytes.point();
        port.Rectangle(p.x, p.y, q.x, q.y);
        break;
      }
      case 7:
      case 8: port.Fill(); break;
      case 9: port.EOFill(); break;
      case 10:
      case 11: port.Stroke(); break;
      case 12: port.Clip(); break;
      case 13: port.EOClip(); break;
      case 14: port.GSave(); break;
      case 15: port.GRestore(); break;
      case 16: port.Concat(bytes.matrix()); break;
      case 17: port.SetLineWidth(bytes.number()); break;
      case 18: port.SetLineCap(static_cast<LineCap>(bytes.next() % 3)); break;
      case 19: port.SetLineJoin(static_cast<LineJoin>(bytes.next() % 3)); break;
      case 20: port.SetLineDash(bytes.number(), {bytes.number(), bytes.number()}); break;
      case 21: port.SetMiterLimit(bytes.number()); break;
      case 22: port.SetAlpha(bytes.part(), bytes.next() % 2); break;
      case 23: port.SetBlendingMode(static_cast<BlendMode>(bytes.next() % 16)); break;
      case 24:
      case 25: port.SetColorServer(paint(bytes, depth), bytes.matrix(), false); break;
      case 26: port.SetAlphaServer(paint(bytes, depth), {}, bytes.next() % 2); break;
      // Takes the soft mask or alpha paint away again, so that later calls are not bound to one
      // set earlier.
      case 27: port.SetAlphaServer({}, {}, false); break;
      case 28: {
        const int kind = bytes.next();
        // One byte carries three choices: the lowest two bits are the flags, the rest the space.
        // Byte 9 sets the first flag, clears the second, and 9 / 4 % 3 picks family 2.
        const ColorSpaceRef space = ColorSpace::device(static_cast<ColorSpace::Family>(kind / 4 % 3));
        port.StartTransparencyGroup({0, 0, 50, 50}, space, kind & 1, kind & 2);
        break;
      }
      case 29: port.EndTransparencyGroup(); break;
      case 30:
        port.SetOverPrint(bytes.next() % 2);
        port.SetOverPrintMode(bytes.next() % 2);
        break;
      case 31:
        // The shift is at most 19, so even byte 255 stays within 32 bits.
        port.PortOptions(Port::OptionsChange::replace, static_cast<uint32_t>(bytes.next())
                                                           << bytes.next() % 20);
        break;
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  startLibrary();
  Bytes bytes(data, size);
  constexpr int side = 64;
  TAVRef<RasterPort> port;
  // Its lowest bit picks the raster port and the next bit whether to flatten. For example, 1 draws
  // straight to RGB and 2 goes through the flattener to the composite port.
  const int kind = bytes.next();
  if (kind % 2)
    port = RasterPort::make(blank(ColorSpace::device(ColorSpace::rgb), side));
  else
    port = RasterPort::makeComposite({blank(ColorSpace::device(ColorSpace::cmyk), side), blank(ink(), side)},
                                     blank(ColorSpace::device(ColorSpace::gray), side));
  // The images start out blank, so the port is erased before anything is painted on it.
  port->Erase();
  if (kind % 4 < 2) {
    while (bytes.more()) draw(*port, bytes, 0);
    return 0;
  }
  const FlatSettingsRef settings = TAVMake<FlatSettings>();
  settings->resolution = 72;
  const TAVRef<FlatteningPort> page =
      FlatteningPort::make(settings, ColorSpace::device(ColorSpace::cmyk), {0, 0, side, side});
  // Named before any drawing, and with the very space that paint uses for its constant spot color.
  page->DefineSpotColorPlate(ink());
  while (bytes.more()) draw(*page, bytes, 0);
  // Until here the drawing went to the flattening port alone; this passes its page on to the
  // raster port.
  page->ShowPageB(*port, nullptr);
  return 0;
}
