/* Scenes that Cairo can draw too, drawn by both. Only where Cairo is installed; the library never uses it. */
#ifdef HAVE_CAIRO
#include <cairo.h>
#include <gtest/gtest.h>

#include "platform/graphics/paints/shading.h"
#include "platform/graphics/raster/raster_port.h"
#include "scenes.h"

using namespace tovk;
using namespace tovk::graphics;

namespace {

/* Takes paths in constant colors and axial shadings, and what scenes without groups, masks and images do
 * with them. */
class CairoPort : public StatePort {
 public:
  explicit CairoPort(cairo_t* cairo) : cairo_(cairo) {}

  // Both stacks must move together: the clip lives in Cairo alone and would outlast a GRestore
  // that left Cairo out.
  void GSave() override {
    StatePort::GSave();
    cairo_save(cairo_);
  }
  void GRestore() override {
    StatePort::GRestore();
    cairo_restore(cairo_);
  }
  void Fill() override { fill(CAIRO_FILL_RULE_WINDING); }
  void EOFill() override { fill(CAIRO_FILL_RULE_EVEN_ODD); }
  // Unlike fill and Stroke, this leaves the path in the state, so a scene that goes on to another
  // shape has to call NewPath. Cairo intersects the new clip with the old one.
  void Clip() override {
    trace();
    cairo_set_fill_rule(cairo_, CAIRO_FILL_RULE_WINDING);
    cairo_clip(cairo_);
  }

  void Stroke() override {
    // Cap and join serve as indexes, so both tables must keep the order of their enumerations.
    constexpr cairo_line_cap_t caps[] = {CAIRO_LINE_CAP_BUTT, CAIRO_LINE_CAP_ROUND, CAIRO_LINE_CAP_SQUARE};
    constexpr cairo_line_join_t joins[] = {CAIRO_LINE_JOIN_MITER, CAIRO_LINE_JOIN_ROUND,
                                           CAIRO_LINE_JOIN_BEVEL};
    const LineStyle& line = state().line;
    trace();
    // The paint comes before the pen's matrix, because Caro ties a source to the matrix in force
    // when it is set, and a gradient would be scaled twice.
    choosePaint();
    cairo_set_line_cap(cairo_, caps[static_cast<int>(line.cap)]);
    cairo_set_line_join(cairo_, joins[static_cast<int>(line.join)]);
    cairo_set_miter_limit(cairo_, line.miterLimit);
    cairo_set_dash(cairo_, line.dashes.data(), static_cast<int>(line.dashes.size()), line.phase);
    // The points are already in device units, so the matrix shapes just the pen and the dashes:
    // width 2 under a scale of 3 gives 6 pixels. Width 0 keeps the identity and becomes one pixel
    // at any scale.
    if (const cairo_matrix_t pen = matrixOf(state().matrix); line.width > 0) cairo_set_matrix(cairo_, &pen);
    cairo_set_line_width(cairo_, line.width > 0 ? line.width : 1);
    cairo_stroke(cairo_);
    cairo_identity_matrix(cairo_);
    NewPath();
  }

 private:
  static cairo_matrix_t matrixOf(const Matrix& m) { return {m.a, m.b, m.c, m.d, m.e, m.f}; }

  void fill(cairo_fill_rule_t rule) {
    trace();
    choosePaint();
    cairo_set_fill_rule(cairo_, rule);
    cairo_fill(cairo_);
    NewPath();
  }

  // Maps the points itself, so Cairo's own matrix has to be the identity here. Steps and points
  // are stored apart: move and line take one point, a curve three and close none, so move, line,
  // curve, close use up five.
  void trace() {
    cairo_new_path(cairo_);
    const Path& path = state().path;
    size_t next = 0;
    auto point = [&] { return state().matrix.map(path.points[next++]); };
    for (Path::Step step : path.steps) {
      if (step == Path::close) {
        cairo_close_path(cairo_);
        continue;
      }
      const Point p = point();
      if (step == Path::move) cairo_move_to(cairo_, p.x, p.y);
      if (step == Path::line) cairo_line_to(cairo_, p.x, p.y);
      if (step != Path::curve) continue;
      const Point q = point(), r = point();
      cairo_curve_to(cairo_, p.x, p.y, q.x, q.y, r.x, r.y);
    }
  }

  void choosePaint() {
    constexpr cairo_operator_t operators[] = {
        CAIRO_OPERATOR_OVER,          CAIRO_OPERATOR_MULTIPLY,       CAIRO_OPERATOR_SCREEN,
        CAIRO_OPERATOR_DIFFERENCE,    CAIRO_OPERATOR_DARKEN,         CAIRO_OPERATOR_LIGHTEN,
        CAIRO_OPERATOR_COLOR_DODGE,   CAIRO_OPERATOR_COLOR_BURN,     CAIRO_OPERATOR_EXCLUSION,
        CAIRO_OPERATOR_HARD_LIGHT,    CAIRO_OPERATOR_OVERLAY,        CAIRO_OPERATOR_SOFT_LIGHT,
        CAIRO_OPERATOR_HSL_HUE,       CAIRO_OPERATOR_HSL_SATURATION, CAIRO_OPERATOR_HSL_COLOR,
        CAIRO_OPERATOR_HSL_LUMINOSITY};
    const DrawingState& s = state();
    cairo_set_operator(cairo_, operators[static_cast<int>(s.blend)]);
    if (const auto* constant = dynamic_cast<const ConstantPaint*>(s.color.get())) {
      const std::vector<float>& rgb = constant->values;
      return cairo_set_source_rgba(cairo_, rgb[0], rgb[1], rgb[2], s.alpha);
    }
    // Any paint other than these two makes the cast throw std::bad_cast, which fails the test
    // instead of drawing something else.
    const auto& shading = dynamic_cast<const AxialShading&>(*s.color);
    const AxialShading::Axis& axis = shading.axis;
    cairo_pattern_t* gradient =
        cairo_pattern_create_linear(axis.start.x, axis.start.y, axis.end.x, axis.end.y);
    // Cairo blends evenly between the two stops, so the pictures agree just for shadings whose
    // functions are linear from 0 to 1.
    for (float place : {0.0f, 1.0f}) {
      float rgb[mostComponents];
      applyAll(shading.parts.functions, &place, rgb);
      cairo_pattern_add_color_stop_rgba(gradient, place, rgb[0], rgb[1], rgb[2], s.alpha);
    }
    // Cairo's pattern matrix leads from the page back to the pattern, hence the inverse: if the
    // color matrix doubles, an axis ending at 100 has to end at 200 on the page.
    const cairo_matrix_t back = matrixOf(*s.colorMatrix.inverse());
    cairo_pattern_set_matrix(gradient, &back);
    cairo_pattern_set_extend(gradient, CAIRO_EXTEND_PAD);
    cairo_set_source(cairo_, gradient);
    // The context holds its own reference to the gradient, so this drops just the one from its
    // creation.
    cairo_pattern_destroy(gradient);
  }

  cairo_t* cairo_;
};

TEST(Scenes, LookAsCairoDrawsThem) {
  for (const Scene& scene : scenes()) {
    if (scene.name != "strokes" && scene.name != "fills" && scene.name != "clips" && scene.name != "blending")
      continue;
    SCOPED_TRACE(scene.name);
    cairo_surface_t* surface = cairo_image_surface_create(CAIRO_FORMAT_RGB24, scene.width, scene.height);
    cairo_t* cairo = cairo_create(surface);
    cairo_set_source_rgb(cairo, 1, 1, 1);
    cairo_paint(cairo);
    scene.draw(*TAVMake<CairoPort>(cairo));
    cairo_destroy(cairo);
    // Pending drawing has to reach the memory before the pixels are read directly.
    cairo_surface_flush(surface);

    Image::Parts parts;
    parts.space = ColorSpace::device(ColorSpace::rgb);
    parts.bounds = {0, 0, scene.width, scene.height};
    parts.bitsPerPixel = 24;
    const ImageRef image = Image::make(parts);
    const TAVRef<RasterPort> port = RasterPort::make(image);
    port->Erase();
    scene.draw(*port);

    double sum = 0, visible = 0;
    for (int y = 0; y < scene.height; ++y) {
      const uint8_t* theirs = cairo_image_surface_get_data(surface) +
                              static_cast<ptrdiff_t>(y) * cairo_image_surface_get_stride(surface);
      const uint8_t* ours = image->row(y);
      for (int x = 0; x < scene.width; ++x, theirs += 4, ours += 3)
        for (int c = 0; c < 3; ++c) {
          // Cairo keeps a pixel as a 32-bit number in the machine's byte order, on little-endian
          // machines blue, green, red and an unused byte, so red, c = 0, is byte 2.
          const int difference = std::abs(ours[c] - theirs[2 - c]);
          sum += difference;
          visible += difference > 24;
        }
    }
    cairo_surface_destroy(surface);
    // For a scene of 100 by 100 there are 30000 numbers: the differences must add up to less than
    // 15000, and at most 29 may exceed 24.
    const double numbers = 3.0 * scene.width * scene.height;
    EXPECT_LT(sum / numbers, 0.5);
    EXPECT_LT(visible / numbers, 0.001);
  }
}

}  // namespace
#endif
