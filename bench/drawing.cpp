/* How fast the drawing layer paints, beside Cairo in the same run where that is installed. Times are in ms,
 * for pages of 1275 x 1650 pixels, the best of several runs. The last column tells how far the two pictures
 * are apart: the mean difference, of 255, where either has ink. */
#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H

#include <algorithm>
#include <cstdio>
#include <functional>
#include <random>
#include <vector>

#include "measure.h"
#include "platform/graphics/raster/raster_port.h"
#ifdef HAVE_CAIRO
#include <cairo-ft.h>
#endif

using namespace tovk;
using namespace tovk::graphics;

namespace {

// Paints the same shapes, images and glyphs on raster pages of three kinds and prints the best
// times as a table. Each Row pairs a title with a function that draws on a Port and, for some
// rows, one that draws the same on a cairo_t. milliseconds() runs these on a new page each time,
// and difference() then compares one more pair of pages byte by byte. Shapes, noise and glyphs
// draw on one seeded generator, so the order in which main makes them decides what the pictures
// look like.
constexpr int width = 1275, height = 1650;
constexpr char fontFile[] = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";
constexpr double glyphSize = 25; /* 12 points at 150 dots to the inch */

/* ---- What is drawn ---- */

struct Shape3 {
  Path path;
  float r, g, b;
};

std::mt19937 random(7);
double upTo(double limit) { return std::uniform_real_distribution<>(0, limit)(random); }

// The points of a shape lie within 60 pixels of a random spot, across and down, so a shape takes
// up at most 120 x 120 pixels. Near the edge of the page some of them fall outside it.
std::vector<Shape3> curvedShapes(int count) {
  std::vector<Shape3> shapes(count);
  for (Shape3& shape : shapes) {
    const Point at{upTo(width), upTo(height)};
    auto near = [&] { return at + Point{upTo(120) - 60, upTo(120) - 60}; };
    shape.path.moveTo(near());
    for (int i = 0; i < 6; ++i) {
      // Separate declarations fix the order of the three calls. As arguments of curveTo they could
      // run in any order, and the shapes would depend on the compiler.
      const Point p = near(), q = near(), r = near();
      shape.path.curveTo(p, q, r);
    }
    shape.path.closePath();
    shape.r = static_cast<float>(upTo(1));
    shape.g = static_cast<float>(upTo(1));
    shape.b = static_cast<float>(upTo(1));
  }
  return shapes;
}

// The corners lie anywhere on the page, so the edges are long and may cross, and each shape can
// touch a large part of the rows.
std::vector<Shape3> pagePolygons(int count) {
  std::vector<Shape3> shapes(count);
  for (Shape3& shape : shapes) {
    for (int i = 0; i < 6; ++i) {
      const Point p{upTo(width), upTo(height)};
      i ? shape.path.lineTo(p) : shape.path.moveTo(p);
    }
    shape.path.closePath();
    shape.r = static_cast<float>(upTo(1));
    shape.g = static_cast<float>(upTo(1));
    shape.b = static_cast<float>(upTo(1));
  }
  return shapes;
}

// A random walk from the middle of the page, with steps of up to 10 pixels either way on both
// axes. The clamping holds it on the page. It returns a list of one black shape, so that
// drawShapes can take it like the others.
std::vector<Shape3> longPath(int segments) {
  Shape3 shape;
  Point p{width / 2.0, height / 2.0};
  shape.path.moveTo(p);
  for (int i = 0; i < segments; ++i) {
    p = {std::clamp(p.x + upTo(20) - 10, 0.0, double{width}),
         std::clamp(p.y + upTo(20) - 10, 0.0, double{height})};
    shape.path.lineTo(p);
  }
  shape.path.closePath();
  shape.r = shape.g = shape.b = 0;
  return {shape};
}

/* ---- Ours ---- */

class FaceGlyphs : public GlyphSource {
 public:
  explicit FaceGlyphs(FT_Face face) : face_(face) {}
  // Lets FreeType walk the contours of the glyph and adds each step to out by way of the callbacks
  // below. Returns false if the glyph cannot be loaded or the walk fails.
  bool outline(uint32_t glyph, Path& out) override {
    // This flag keeps the coordinates in font units, so no size has to be set on the face. The
    // unit below then scales them to an em of 1: in a face of 2,048 units, 1,024 becomes 0.5.
    if (FT_Load_Glyph(face_, glyph, FT_LOAD_NO_SCALE)) return false;
    struct Sink {
      Path& path;
      double unit;
      // The current point, in mapped coordinates. Every callback must keep it up to date, because
      // a conic step does not say where its curve starts.
      Point last;
      Point map(const FT_Vector* v) const {
        // y changes its sign because font outlines count upward, while the rows of the page count
        // downward.
        return {static_cast<double>(v->x) * unit, static_cast<double>(v->y) * -unit};
      }
    } sink{out, 1.0 / face_->units_per_EM, {}};
    // FreeType takes plain function pointers, so the lambdas capture nothing and get the sink
    // through their last argument. The zeroed shift and delta leave the coordinates unchanged.
    FT_Outline_Funcs steps{};
    steps.move_to = [](const FT_Vector* to, void* user) {
      Sink& s = *static_cast<Sink*>(user);
      s.path.moveTo(s.last = s.map(to));
      return 0;
    };
    steps.line_to = [](const FT_Vector* to, void* user) {
      Sink& s = *static_cast<Sink*>(user);
      s.path.lineTo(s.last = s.map(to));
      return 0;
    };
    steps.conic_to = [](const FT_Vector* control, const FT_Vector* to, void* user) {
      Sink& s = *static_cast<Sink*>(user);
      const Point c = s.map(control), end = s.map(to);
      // Turns a quadratic curve into the same curve in cubic form: each new control point lies two
      // thirds of the way from an end to the old one. On one axis, a start of 0, a control of 3
      // and an end of 9 give controls of 2 and 5.
      s.path.curveTo(s.last + (c - s.last) * (2.0 / 3), end + (c - end) * (2.0 / 3), end);
      s.last = end;
      return 0;
    };
    steps.cubic_to = [](const FT_Vector* a, const FT_Vector* b, const FT_Vector* to, void* user) {
      Sink& s = *static_cast<Sink*>(user);
      s.path.curveTo(s.map(a), s.map(b), s.map(to));
      s.last = s.map(to);
      return 0;
    };
    return FT_Outline_Decompose(&face_->glyph->outline, &steps, &sink) == 0;
  }

 private:
  // Borrowed: the face must outlive this object, which does not free it.
  FT_Face face_;
};

ImageRef blank(ColorSpace::Family family) {
  Image::Parts parts;
  parts.space = ColorSpace::device(family);
  parts.bounds = {0, 0, width, height};
  // One byte for each component, so 24 bits for RGB and 32 for CMYK. difference() counts on this
  // when it steps through RGB rows by 3.
  parts.bitsPerPixel = 8 * parts.space->NumComponents();
  return Image::make(parts);
}

// The transparent kind paints on a composite of the color image and a separate gray image of the
// same size. Erasing belongs to making the page, so it stays out of the measured time.
TAVRef<RasterPort> page(ColorSpace::Family family, bool transparent) {
  const ImageRef image = blank(family);
  const TAVRef<RasterPort> port =
      transparent ? RasterPort::makeComposite({image}, blank(ColorSpace::gray)) : RasterPort::make(image);
  port->Erase();
  return port;
}

// Replays the recorded paths. The steps tell how many points to take next: one for a move or a
// line, three for a curve, none for a close. The alpha is set once for the whole list, the color
// for each shape.
void drawShapes(Port& port, const std::vector<Shape3>& shapes, double alpha) {
  port.SetAlpha(alpha, false);
  for (const Shape3& shape : shapes) {
    port.SetColorServer(ConstantPaint::make(ColorSpace::device(ColorSpace::rgb), {shape.r, shape.g, shape.b}),
                        Matrix{}, false);
    const Point* p = shape.path.points.data();
    for (Path::Step step : shape.path.steps) {
      if (step == Path::move)
        port.MoveTo(*p++);
      else if (step == Path::line)
        port.LineTo(*p++);
      else if (step == Path::curve) {
        port.CurveTo(p[0], p[1], p[2]);
        p += 3;
      } else
        port.ClosePath();
    }
    port.Fill();
  }
}

#ifdef HAVE_CAIRO
std::unique_ptr<cairo_t, void (*)(cairo_t*)> cairoPage() {
  cairo_surface_t* surface = cairo_image_surface_create(CAIRO_FORMAT_RGB24, width, height);
  cairo_t* cairo = cairo_create(surface);
  // The context holds its own reference to the surface, so this one can go at once, and destroying
  // the context later frees the surface too.
  cairo_surface_destroy(surface);
  // A new image surface is all zero, which is black, so the page has to be painted white first.
  cairo_set_source_rgb(cairo, 1, 1, 1);
  cairo_paint(cairo);
  // Black stays behind as the color for the glyphs, whose Cairo function sets none.
  cairo_set_source_rgb(cairo, 0, 0, 0);
  return {cairo, cairo_destroy};
}

// Must replay steps and points just as the function for ports does, or difference() would compare
// unlike pictures.
void drawShapes(cairo_t* cairo, const std::vector<Shape3>& shapes, double alpha) {
  for (const Shape3& shape : shapes) {
    cairo_set_source_rgba(cairo, shape.r, shape.g, shape.b, alpha);
    const Point* p = shape.path.points.data();
    for (Path::Step step : shape.path.steps) {
      if (step == Path::move) {
        cairo_move_to(cairo, p->x, p->y);
        ++p;
      } else if (step == Path::line) {
        cairo_line_to(cairo, p->x, p->y);
        ++p;
      } else if (step == Path::curve) {
        cairo_curve_to(cairo, p[0].x, p[0].y, p[1].x, p[1].y, p[2].x, p[2].y);
        p += 3;
      } else
        cairo_close_path(cairo);
    }
    // This also clears the path, so the next shape starts with an empty one.
    cairo_fill(cairo);
  }
}
#endif

/* ---- Measuring ---- */

/* The page is made beforehand, and only drawing counts. */
template <class Prepare, class Work>
double milliseconds(Prepare prepare, Work work) {
  double best = 1e9;
  for (int i = 0; i < 7; ++i) {
    auto page = prepare();
    // secondsFor makes a single run here, because a second one would paint over the result of the
    // first. The loop repeats the preparing and the drawing together instead.
    best = std::min(best, secondsFor([&] { work(page); }, 1));
  }
  return best * 1000;
}

#ifdef HAVE_CAIRO
double difference(cairo_t* cairo, RasterPort& port) {
  cairo_surface_t* surface = cairo_get_target(cairo);
  // Cairo may hold drawing back, so it has to finish before the bytes are read directly.
  cairo_surface_flush(surface);
  const ImageRef ours = port.GetImage(0);
  double sum = 0, inked = 0;
  for (int y = 0; y < height; ++y) {
    const uint8_t* theirs = cairo_image_surface_get_data(surface) +
                            static_cast<ptrdiff_t>(y) * cairo_image_surface_get_stride(surface);
    const uint8_t* own = ours->row(y);
    for (int x = 0; x < width; ++x, theirs += 4, own += 3) {
      // Skips pixels that are white in both pictures, where the six components add up to 1,530.
      // Counting them would press the mean down on pages with little ink.
      if (own[0] + own[1] + own[2] + theirs[0] + theirs[1] + theirs[2] == 6 * 255) continue;
      // Cairo keeps a pixel as one 32-bit number, so on a little-endian machine its bytes run
      // blue, green, red. Taking 2 - c sets red against red.
      for (int c = 0; c < 3; ++c) sum += std::abs(own[c] - theirs[2 - c]);
      inked += 3;
    }
  }
  // With no ink anywhere the sum is 0, and the divisor of 1 makes the result 0 too.
  return sum / std::max(inked, 1.0);
}
#endif

/* Small fills, each under a clip as large as the page, as word processors write them. */
void drawClipped(Port& port) {
  for (int i = 0; i < 20000; ++i) {
    port.GSave();
    // The edges lie 0.3 pixels inside the page, so the clip does not fall on whole pixels.
    port.Rectangle(0.3, 0.3, width - 0.3, height - 0.3);
    port.Clip();
    // Starts a new path, so that the fill gets the small rectangle alone.
    port.NewPath();
    port.SetColorServer(ConstantPaint::make(ColorSpace::device(ColorSpace::gray), {i % 7 / 7.0f}), {}, false);
    // A grid of 100 columns and 200 rows: turn 12,345 goes to column 45 and row 123, at x 540 and
    // y 984. The last cell ends at 1,197.5 and 1,597.5, still on the page.
    port.Rectangle(i % 100 * 12, i / 100 * 8, i % 100 * 12 + 9.5, i / 100 * 8 + 5.5);
    port.Fill();
    port.GRestore();
  }
}

/* Noise, which has no blank rows to save time on. */
ImageRef scan(ColorSpace::Family family, int bits, int timesFiner) {
  // The 7 extra pixels keep the scale from being a whole ratio: at four times finer, 5,107 pixels
  // go into 1,275.
  Image::Parts parts{.space = ColorSpace::device(family),
                     .bounds = {0, 0, width * timesFiner + 7, height * timesFiner + 7}};
  parts.bitsPerPixel = bits * parts.space->NumComponents();
  const ImageRef image = Image::make(parts);
  std::generate_n(image->parts.buffer.data(), image->parts.buffer.size(),
                  [] { return static_cast<uint8_t>(random()); });
  return image;
}

void drawScan(Port& port, const ImageRef& image) {
  // The matrix fits an image of any size to the whole page. For 5,107 pixels across, the factor is
  // about 0.25.
  port.DrawImage(image, {double{width} / image->width(), 0, 0, double{height} / image->height(), 0, 0}, 0);
}

// One line of the table. Where cairo is empty, main prints a dash for its time and leaves out the
// difference. Its untyped pointer lets the struct compile without Cairo's headers.
struct Row {
  const char* name;
  std::function<void(Port&)> ours;
  std::function<void(void*)> cairo; /* a cairo_t */
};

}  // namespace

int main() {
  // Declared first, so that it ends last, after the images, the font and the rows below are gone.
  const StartedLibrary started;
  FT_Library library;
  FT_Face face = nullptr;
  FT_Init_FreeType(&library);
  if (FT_New_Face(library, fontFile, 0, &face)) std::printf("(no text: %s is missing)\n", fontFile);

  const auto curves = curvedShapes(5000), polygons = pagePolygons(300), path = longPath(400000);
  const ImageRef bilevel = scan(ColorSpace::gray, 1, 4), photo = scan(ColorSpace::rgb, 8, 2);
  std::vector<Row> rows = {
      {"5,000 curved shapes, half transparent", [&](Port& p) { drawShapes(p, curves, 0.5); }, {}},
      {"300 polygons of page size, half transparent", [&](Port& p) { drawShapes(p, polygons, 0.5); }, {}},
      {"one path of 400,000 segments", [&](Port& p) { drawShapes(p, path, 1); }, {}},
      {"20,000 small fills, each clipped to the page", drawClipped, {}},
      {"a black and white scan of 600 dpi", [&](Port& p) { drawScan(p, bilevel); }, {}},
      {"a color scan of 300 dpi", [&](Port& p) { drawScan(p, photo); }, {}},
  };
#ifdef HAVE_CAIRO
  // These indexes follow the order of the list above. They must be used before the row of glyphs
  // goes in front, which moves the others down by one.
  rows[0].cairo = [&](void* c) { drawShapes(static_cast<cairo_t*>(c), curves, 0.5); };
  rows[1].cairo = [&](void* c) { drawShapes(static_cast<cairo_t*>(c), polygons, 0.5); };
  rows[2].cairo = [&](void* c) { drawShapes(static_cast<cairo_t*>(c), path, 1); };
#endif

  std::vector<Glyph> glyphs;
  TAVRef<GlyphSource> font;
  if (face) {
    font = TAVMake<FaceGlyphs>(face);
    // Ids run from this one to 57 beyond it, as many as there are characters from A to z.
    const FT_UInt first = FT_Get_Char_Index(face, 'A');
    for (int i = 0; i < 100000; ++i)
      glyphs.push_back({first + static_cast<uint32_t>(upTo(58)), {upTo(width), upTo(height)}});
    rows.insert(rows.begin(), {"100,000 glyphs of 12 pt",
                               [&](Port& p) {
                                 // Built inside the measured work, as Cairo's list of glyphs and
                                 // its font face are below.
                                 const TextRef text =
                                     TAVMake<Text>(font, Matrix{glyphSize, 0, 0, glyphSize, 0, 0}, glyphs);
                                 p.Show({text}, Port::showFill, Matrix{});
                               },
                               {}});
#ifdef HAVE_CAIRO
    rows[0].cairo = [&](void* c) {
      cairo_t* cairo = static_cast<cairo_t*>(c);
      // Hinting is off because our outlines come unhinted, and the two pictures should differ only
      // by the painting.
      cairo_font_face_t* cairoFace = cairo_ft_font_face_create_for_ft_face(face, FT_LOAD_NO_HINTING);
      cairo_set_font_face(cairo, cairoFace);
      cairo_set_font_size(cairo, glyphSize);
      std::vector<cairo_glyph_t> list;
      for (const Glyph& glyph : glyphs) list.push_back({glyph.id, glyph.origin.x, glyph.origin.y});
      // Each call reads 100 glyphs, so their number must remain a multiple of 100, as 100,000 is.
      for (size_t i = 0; i < list.size(); i += 100) cairo_show_glyphs(cairo, &list[i], 100);
      cairo_font_face_destroy(cairoFace);
    };
#endif
  }

  std::printf("%-46s%12s%12s%12s%12s%12s\n", "", "Cairo, RGB", "ours, RGB", "RGB+alpha", "CMYK+alpha",
              "difference");
  for (const Row& row : rows) {
    std::printf("%-46s", row.name);
    if (row.cairo) {
#ifdef HAVE_CAIRO
      std::printf("%12.0f", milliseconds(cairoPage, [&](auto& cairo) { row.cairo(cairo.get()); }));
#endif
    } else {
      std::printf("%12s", "-");
    }
    std::printf("%12.0f", milliseconds([] { return page(ColorSpace::rgb, false); },
                                       [&](auto& port) { row.ours(*port); }));
    std::printf("%12.0f", milliseconds([] { return page(ColorSpace::rgb, true); },
                                       [&](auto& port) { row.ours(*port); }));
    std::printf("%12.0f", milliseconds([] { return page(ColorSpace::cmyk, true); },
                                       [&](auto& port) { row.ours(*port); }));
#ifdef HAVE_CAIRO
    if (row.cairo) {
      // Both sides draw once more on new pages, outside the timing. Only plain RGB is compared,
      // since difference() reads three bytes a pixel from our image.
      const auto theirs = cairoPage();
      row.cairo(theirs.get());
      const TAVRef<RasterPort> own = page(ColorSpace::rgb, false);
      row.ours(*own);
      std::printf("%12.1f", difference(theirs.get(), *own));
    }
#endif
    std::printf("\n");
  }
}
