/* The quick ways of the raster port must give what the plain ones would. */
#include <gtest/gtest.h>

#include <numbers>
#include <random>

#include "platform/graphics/raster/glyph_cache.h"
#include "platform/graphics/raster/raster_port.h"
#include "platform/graphics/raster/scaler.h"
#include "support/memory.h"

using namespace tovk;
using namespace tovk::graphics;

namespace {

// A picture of 40 by 20 pixels, 8 bits a component, with a raster port that draws into it. The
// image must be declared before the port, because members are made in that order and the port is
// made from the image. Erase gives each test the same blank paper.
struct Canvas {
  explicit Canvas(ColorSpace::Family family = ColorSpace::gray)
      : image(Image::make({.space = ColorSpace::device(family),
                           .bounds = {0, 0, 40, 20},
                           .bitsPerPixel = 8 * ColorSpace::device(family)->NumComponents()})),
        port(RasterPort::make(image)) {
    port->Erase();
  }
  void setGray(float gray) {
    // The color is gray whatever the family of the canvas, so on RGB and CMYK canvases the port
    // has to convert it.
    port->SetColorServer(ConstantPaint::make(ColorSpace::device(ColorSpace::gray), {gray}), {}, false);
  }
  void fill(double x0, double x1) {
    port->Rectangle(x0, 0, x1, 20);
    port->Fill();
  }
  // The two pointers pick the range constructor, so this copies rows 0 to 19. It needs the rows to
  // lie one after another, with row(20) just past the last.
  std::vector<uint8_t> bytes() const { return {image->row(0), image->row(20)}; }

  ImageRef image;
  TAVRef<RasterPort> port;
};

// Gives the same triangle for every glyph number and counts the requests, which shows whether the
// port asked again for an outline it had already.
struct Triangles : GlyphSource {
  bool outline(uint32_t, Path& out) override {
    ++outlinesMade;
    out.moveTo({0, 0});
    out.lineTo({0.9, 0});
    out.lineTo({0.3, -1});
    return true;
  }
  int outlinesMade = 0;
};

TextList textOf(const TAVRef<GlyphSource>& font, double size, std::vector<Glyph> glyphs) {
  return {TAVMake<Text>(font, Matrix{size, 0, 0, size, 0, 0}, std::move(glyphs))};
}

/* The mean of the samples under a window, worked out the slow way. */
double meanUnder(const std::function<double(int)>& sample, int samples, int pixels, int pixel) {
  // The window is as wide as one pixel in samples but never under one sample, centered on the
  // pixel and pushed back inside at the edges. From 40 samples to 10 pixels, pixel 0 is the mean
  // of samples 0 to 3. When enlarging, the window of one sample usually lies over two neighbors
  // and mixes them by their share.
  const double step = double(samples) / pixels, window = std::max(step, 1.0);
  const double left = std::clamp((pixel + 0.5) * step - window / 2, 0.0, samples - window);
  double sum = 0;
  for (int i = 0; i < samples; ++i)
    sum += sample(i) * std::max(0.0, std::min(i + 1.0, left + window) - std::max(double(i), left));
  return sum / window;
}

TEST(Scaler, TakesTheMeanUnderEachPixel) {
  const struct {
    int width, height, toWidth, toHeight, channels;
  } cases[] = {{40, 30, 10, 10, 1}, {41, 29, 12, 9, 1},  {40, 7, 3, 20, 3},
               {9, 31, 25, 30, 4},  {30, 30, 17, 11, 5}, {1, 1, 3, 2, 3}};
  // The fixed seed gives the same samples in every run, so a failure can be repeated.
  std::mt19937 random(5);
  for (const auto& c : cases) {
    std::vector<uint8_t> samples(c.width * c.height * c.channels), row(c.toWidth * c.channels);
    std::generate(samples.begin(), samples.end(), [&] { return static_cast<uint8_t>(random()); });
    auto axis = [](int from, int to) {
      // The step and the window are worked out as in meanUnder, or the two results could not be
      // compared.
      return ScalerAxis{0, from, 0, double(from) / to, std::max(1.0, double(from) / to), 0, to};
    };
    Scaler scaler(axis(c.width, c.toWidth), axis(c.height, c.toHeight));
    int lastRead = -1;
    scaler.start(c.channels, [&](int y, uint8_t* out) {
      // The exchange stores the new row and returns the old one, so each source row may be asked
      // for once at most, and only in rising order.
      EXPECT_GT(y, std::exchange(lastRead, y));
      std::copy_n(&samples[y * c.width * c.channels], c.width * c.channels, out);
      return true;
    });
    for (int y = 0; y < c.toHeight; ++y) {
      ASSERT_TRUE(scaler.row(y, row.data()));
      for (int i = 0; i < std::ssize(row); ++i) {
        // The slow answer is a mean down the column of means along each row. Samples are
        // interleaved, so i / channels is the pixel and i % channels the channel.
        auto scaledRow = [&](int sy) {
          return meanUnder([&](int sx) { return samples[(sy * c.width + sx) * c.channels + i % c.channels]; },
                           c.width, c.toWidth, i / c.channels);
        };
        // The 3, out of 255, leaves room for rounding.
        ASSERT_NEAR(row[i], meanUnder(scaledRow, c.height, c.toHeight, y), 3)
            << c.width << " by " << c.height;
      }
    }
  }
}

TEST(Polygons, LeaveOutOnlyWhatCannotBeSeen) {
  constexpr IntRect visible{0, 0, 60, 40};
  constexpr double tolerance = 0.1;
  std::mt19937 random(7);
  // Curves end near the window but have handles up to 3000 away, so most of their length is out of
  // sight while parts still cross it.
  std::uniform_real_distribution<double> place(-3000, 3000), near(-20, 80);
  const auto anywhere = [&] { return Point{place(random), place(random)}; };
  Rasterizer rasterizer;
  size_t all = 0, kept = 0;
  for (int round = 0; round < 200; ++round) {
    Path path;
    path.moveTo({near(random), near(random)});
    for (int i = 0; i < 3; ++i) path.curveTo(anywhere(), anywhere(), {near(random), near(random)});
    path.curveTo(anywhere(), anywhere(), anywhere());
    path.closePath();
    LineStyle line;
    line.width = 5;
    line.join = static_cast<LineJoin>(round % 3);
    Polygons whole, simple, wholeStroke, simpleStroke;
    flatten(path, {}, tolerance, whole);
    // Only this call is told what can be seen and may simplify the rest. The points may then
    // differ, so the test compares the coverage inside the window instead.
    flatten(path, {}, tolerance, simple, rectOf(visible));
    all += whole.points.size();
    kept += simple.points.size();
    // This window reaches far past all the points, so it gives the full stroke to compare with.
    stroke(path, line, {}, {-9000, -9000, 9000, 9000}, tolerance, wholeStroke);
    stroke(path, line, {}, visible, tolerance, simpleStroke);
    const auto expectSame = [&](const Polygons& a, const Polygons& b, bool evenOdd) {
      Shape first, second;
      rasterizer.fill(a, evenOdd, visible, first);
      rasterizer.fill(b, evenOdd, visible, second);
      for (int y = visible.y0; y < visible.y1; ++y)
        EXPECT_TRUE(std::ranges::equal(first.row(y), second.row(y),
                                       [](const graphics::Run& r, const graphics::Run& s) {
                                         return r.x == s.x && r.length == s.length &&
                                                r.coverage == s.coverage;
                                       }))
            << "round " << round << ", row " << y;
    };
    // Both rules are tried, as a loop lost outside the window could change the winding count
    // inside it and show under just one of them.
    expectSame(whole, simple, false);
    expectSame(whole, simple, true);
    expectSame(wholeStroke, simpleStroke, false);
  }
  // Equal pictures alone would also pass if nothing were left out, so at least nine tenths of the
  // points must go.
  EXPECT_LT(10 * kept, all);
}

TEST(Polygons, KeepToTheLineWhereAStrokeGoesBackOnItself) {
  std::mt19937 random(5);
  std::uniform_real_distribution<double> place(0, 100);
  for (int round = 0; round < 300; ++round) {
    const Point from{place(random), place(random)}, to{place(random), place(random)};
    Path path;
    path.moveTo(from);
    if (round % 2) {
      // With both handles at the far point the curve runs out along the line, turns at three
      // quarters of the way and comes back.
      path.curveTo(to, to, from);
    } else {
      path.lineTo(to);
      path.lineTo(from + (to - from) * (place(random) / 100));
    }
    LineStyle line;
    line.width = 6;
    line.join = static_cast<LineJoin>(round % 3);
    Polygons outline;
    stroke(path, line, {}, {-200, -200, 300, 300}, 0.1, outline);
    const Point way = to - from;
    const double length = std::hypot(way.x, way.y);
    for (const Point& point : outline.points) {
      // Splits each outline point into its distance from the line and its place along it. The half
      // width is 3, so no point may lie farther aside. Past the far end a join may add as much,
      // but before the start there is nothing to draw.
      const double aside = cross(way, point - from) / length, along = dot(way, point - from) / length;
      EXPECT_LE(std::fabs(aside), 3.001) << "round " << round;
      EXPECT_TRUE(along >= -0.001 && along <= length + 3.001) << "round " << round;
    }
  }
}

/* Within a curve there are no joins, however sharply it turns. */
TEST(Polygons, GiveACurveNoSpikes) {
  std::mt19937 random(11);
  std::uniform_real_distribution<double> place(0, 100);
  const auto anywhere = [&] { return Point{place(random), place(random)}; };
  LineStyle line;
  line.width = 6;
  for (int round = 0; round < 300; ++round) {
    const Point p[] = {anywhere(), anywhere(), anywhere(), anywhere()};
    Path path;
    path.moveTo(p[0]);
    path.curveTo(p[1], p[2], p[3]);
    std::vector<Point> curve;
    // A step of 1/256 is exact in binary, so t reaches 1 and the end of the curve is included.
    for (double t = 0; t <= 1; t += 1.0 / 256) {
      const double u = 1 - t;
      curve.push_back(p[0] * (u * u * u) + p[1] * (3 * u * u * t) + p[2] * (3 * u * t * t) +
                      p[3] * (t * t * t));
    }
    Polygons outline;
    stroke(path, line, {}, {-200, -200, 300, 300}, 0.1, outline);
    double farthest = 0;
    for (const Point& point : outline.points) {
      const auto distance = [&](Point q) { return length(point - q); };
      // The distance to the nearest of the 257 curve points stands for the distance to the curve.
      farthest = std::max(farthest, distance(*std::ranges::min_element(curve, {}, distance)));
    }
    // The edge should lie 3 from the curve, and 4.5 allows for flattening and sharp bends. A spike
    // from a join would go beyond it.
    EXPECT_LT(farthest, 1.5 * line.width / 2) << "round " << round;
  }
}

TEST(Polygons, ShowTheBeginningOfADashThatEndsOutOfSight) {
  constexpr IntRect visible{0, 0, 60, 10};
  LineStyle line;
  line.width = 2;
  line.dashes = {20, 10};
  Rasterizer rasterizer;
  for (int start = -100; start < 60; ++start)
    for (const bool toTheRight : {true, false}) {
      // Going left, the line is mirrored about the window, so the same dashes are tried from the
      // other side. Pixel x covers x to x + 1, which is why its mirror below is 59 - x and not 60
      // - x.
      const auto place = [&](int x) { return Point{toTheRight ? x : 60.0 - x, 5}; };
      Path path;
      path.moveTo(place(start));
      path.lineTo(place(start + 1000));
      Polygons outline;
      stroke(path, line, {}, visible, 0.1, outline);
      Shape shape;
      rasterizer.fill(outline, false, visible, shape);
      std::string drawn(60, '.'), expected = drawn;
      for (const graphics::Run& run : shape.row(5)) std::fill_n(drawn.begin() + run.x, run.length, '#');
      // Dashes repeat every 30 units. From a start of -100, pixel 0 is 10 into a dash, so pixels 0
      // to 9 are drawn and 10 to 19 are not. Nothing is expected before the start, as no cap is
      // asked for.
      for (int x = std::max(start, 0); x < 60; ++x)
        if ((x - start) % 30 < 20) expected[toTheRight ? x : 59 - x] = '#';
      EXPECT_EQ(drawn, expected) << "from " << start;
    }
}

/* Covered twice, its smoothed edges would look thicker. */
TEST(Polygons, CoverALineThatReturnsOnce) {
  LineStyle line;
  line.width = 2;
  // The line is 50 long and 2 wide, so its area is 100 when covered once and 200 when covered
  // there and back. The middle point must not add any.
  const Point start{0, 0}, middle{20, 0}, end{50, 0};
  struct {
    std::vector<Point> points;
    bool closed;
  } const cases[] = {{{start, end}, true},
                     {{start, end, start}, false},
                     {{start, middle, end, middle}, true},
                     {{start, middle, end, middle, start}, false}};
  for (const auto& test : cases)
    for (int degrees = 0; degrees < 360; ++degrees) {
      const double angle = degrees * std::numbers::pi / 180, c = std::cos(angle), s = std::sin(angle);
      Path path;
      for (const Point& point : test.points) {
        const Point to = Matrix{c, s, -s, c, 10, 20}.map(point);
        // Only the first point finds the path empty and begins it.
        path.steps.empty() ? path.moveTo(to) : path.lineTo(to);
      }
      if (test.closed) path.closePath();
      Polygons outline;
      stroke(path, line, {}, {-200, -200, 200, 200}, 0.1, outline);
      double area = 0;
      uint32_t begin = 0;
      for (const Polygons::Chain& chain : outline.chains) {
        // Sums the signed area of each chain, with its last point joined to its first. A chain
        // stores only where it ends, so it begins where the one before ended.
        for (uint32_t i = begin; i < chain.end; ++i)
          area += cross(outline.points[i], outline.points[i + 1 < chain.end ? i + 1 : begin]) / 2;
        begin = chain.end;
      }
      // The difference of the pointers is the number of the case.
      EXPECT_NEAR(std::fabs(area), 100, 0.001) << &test - cases << ", " << degrees << " degrees";
    }
}

TEST(Polygons, HaveEveryJoinWhereALineReturnsSeveralTimes) {
  const LineStyle line = {.width = 8};
  // Goes from the hub to each end and back, so the hub meets several joins while the path keeps
  // returning to it.
  const auto boundsOf = [&](std::initializer_list<Point> ends) {
    const Point hub{36, 40};
    Path path;
    path.moveTo(hub);
    for (const Point& end : ends) {
      path.lineTo(end);
      path.lineTo(hub);
    }
    path.closePath();
    Polygons outline;
    stroke(path, line, {}, {-200, -200, 200, 200}, 0.1, outline);
    return outline.bounds();
  };
  const Point a{16, 16}, b{32, 20}, c{20, 16};
  // All three ends lie up and to the left of the hub, so the joins there decide the right and
  // lower edges. Visiting the ends in reverse must not lose one of them.
  const Rect there = boundsOf({a, b, c}), back = boundsOf({c, b, a});
  EXPECT_NEAR(there.x1, back.x1, 0.01);
  EXPECT_NEAR(there.y1, back.y1, 0.01);
}

TEST(Polygons, DrawNoSquareCapWhereADashWouldOnlyBegin) {
  LineStyle line;
  line.width = 4;
  line.cap = LineCap::square;
  line.dashes = {10, 10};
  // All three ends are 100 from the origin, so the last dash runs from 80 to 90 and the next would
  // begin exactly at the end. The square cap adds 2, which makes 92 the limit; a dash begun at 100
  // would reach 102.
  for (const Point& end : {Point{100, 0}, Point{60, 80}, Point{-28, 96}}) {
    Path path;
    path.moveTo({});
    path.lineTo(end);
    Polygons outline;
    stroke(path, line, {}, {-200, -200, 200, 200}, 0.1, outline);
    for (const Point& point : outline.points) EXPECT_LE(dot(point, end) / 100, 92.001);
  }
  /* Only the first of two closing steps closes a path. */
  line.phase = 15;
  line.cap = LineCap::round;
  Path path;
  // The rectangle closes itself, so the step after it is the second. A phase of 15 starts in a
  // gap, the first dash begins 5 from the corner, and its round cap comes back to 3. A mark left
  // by the extra step would be nearer.
  path.rect(0, 0, 50, 50);
  path.closePath();
  Polygons outline;
  stroke(path, line, {}, {-200, -200, 200, 200}, 0.1, outline);
  for (const Point& point : outline.points) EXPECT_GE(std::hypot(point.x, point.y), 2.999);
}

TEST(Polygons, DrawNoJoinWhereADashBeginsOrEndsAtACorner) {
  LineStyle line;
  // One entry serves for both dash and gap. The sides are two and three entries long, so every
  // corner falls exactly where a dash begins or ends, and positions in thirds and sevenths let
  // rounding tip it either way.
  line.dashes = {4 / 3.0};
  for (int at = 0; at < 100; ++at) {
    const double left = at / 3.0, bottom = at / 7.0, right = left + 8 / 3.0, top = bottom + 4;
    Path path;
    path.rect(left, bottom, right, top);
    Polygons outline;
    stroke(path, line, {}, {-200, -200, 200, 200}, 0.1, outline);
    for (const Point& point : outline.points) {
      // A dash that stops at a corner can stick out on one side only, by half its width. A point
      // outside in both directions must come from a join.
      const bool beside = point.x < left - 0.1 || point.x > right + 0.1;
      const bool beyond = point.y < bottom - 0.1 || point.y > top + 0.1;
      EXPECT_FALSE(beside && beyond) << at;
    }
  }
}

TEST(ColorTransforms, GiveRowsTheColorsOfSinglePixels) {
  using color::Profile;
  const color::CalRgb wide{{0.9642f, 1, 0.8249f},
                           {},
                           {0.61f, 0.31f, 0.02f, 0.205f, 0.626f, 0.06f, 0.149f, 0.063f, 0.745f},
                           {2.2f, 2.2f, 2.2f}};
  const std::pair<ProfileRef, ProfileRef> ends[] = {
      {Profile::press(), Profile::sRgb()},
      {Profile::press(), Profile::sGray()},
      {Profile::fromIcc(Profile::sRgb()->data()), Profile::sRgb()},
      {Profile::sRgb(), Profile::make(wide)}};
  std::mt19937 random(3);
  for (const auto& [from, to] : ends) {
    const color::TransformRef transform =
        color::Transform::get(from, to, color::Intent::relativeColorimetric);
    constexpr int count = 500;
    double difference = 0;
    for (int i = 0; i < count; ++i) {
      uint8_t in[4], out[3];
      uint16_t wideIn[4], wideOut[3];
      for (int c = 0; c < 4; ++c) {
        // The first 16 colors are all mixes of empty and full channels: i = 5 fills channels 0 and
        // 2. The others are random.
        in[c] = i < 16 ? (i >> c & 1) * 255 : static_cast<uint8_t>(random());
        // 257 widens a byte exactly, so 255 becomes 65535.
        wideIn[c] = static_cast<uint16_t>(in[c] * 257);
      }
      transform->apply(in, out, 1);
      // The row call may take quick ways; this result for a single pixel is the measure for it.
      transform->applyToOne(wideIn, wideOut);
      for (int c = 0; c < color::channels(to->space()); ++c) {
        difference += std::fabs(out[c] - wideOut[c] / 257.0);
        ASSERT_NEAR(out[c], wideOut[c] / 257.0, i < 16 ? 1 : 20); /* most where a color leaves the gamut */
      }
    }
    // The differences of all channels are added up but divided only by the number of colors, so
    // the limit is for the channels together.
    EXPECT_LT(difference / count, 2);
  }
}

TEST(RasterPort, StampsGlyphsAsItPaintsTheirRuns) {
  const auto font = TAVMake<Triangles>();
  // Fractions in the positions try placement between pixels, and the last glyph reaches x = 44.1,
  // past the edge of the canvas at 40.
  const TextList text = textOf(font, 9, {{1, {1.3, 12}}, {1, {12.6, 12}}, {1, {31, 19}}, {1, {36, 5}}});
  for (const auto family : {ColorSpace::gray, ColorSpace::rgb, ColorSpace::cmyk}) {
    Canvas stamped(family), united(family);
    stamped.setGray(0.3f);
    stamped.port->Show(text, Port::showFill, {});
    united.setGray(0.3f);
    // So near to 1, this alpha changes a byte by less than 0.03 and rounds away, yet it sends the
    // text down the other way.
    united.port->SetAlpha(0.9999, false); /* makes one shape of all glyphs */
    united.port->Show(text, Port::showFill, {});
    EXPECT_EQ(stamped.bytes(), united.bytes());
    // Two blank canvases would be equal as well, so something must have been painted.
    EXPECT_NE(stamped.bytes(), Canvas(family).bytes());
  }
  // Six calls with four glyphs each ask for one outline in all, so it has to outlast a canvas and
  // be shared between color families.
  EXPECT_EQ(font->outlinesMade, 1);
}

TEST(GlyphCache, KeepsToItsBudgetAndYieldsToAPurge) {
  const auto font = TAVMake<Triangles>();
  Canvas canvas;
  // Every glyph number is new, so nothing can be reused and the cache has to drop old entries to
  // stay under the limit.
  for (uint32_t i = 0; i < 4000; ++i)
    canvas.port->Show(textOf(font, 150 + i % 40, {{i, {0, 0}}}), Port::showFill, {});
  EXPECT_GT(GlyphCache::bytesInUse(), 1u << 20);
  EXPECT_LT(GlyphCache::bytesInUse(), 5u << 20);
  while (BXMemoryPurgeRound(1)) continue;
  // The loop above runs until a round reports nothing more to do, and by then the cache must have
  // given up all it held.
  EXPECT_EQ(GlyphCache::bytesInUse(), 0u);
}

TEST(RasterPort, PaintsWithTheColorThatARestoreBringsBack) {
  Canvas canvas;
  canvas.setGray(0.2f);
  canvas.fill(0, 1);
  // Goes around twice, so the color is set anew after a restore has brought the old one back.
  for (int x = 1; x < 7; x += 3) {
    canvas.port->GSave();
    canvas.setGray(0.6f);
    canvas.fill(x, x + 1);
    canvas.port->StartTransparencyGroup({0, 0, 40, 20}, {}, true, false);
    canvas.fill(x + 1, x + 2);
    canvas.port->EndTransparencyGroup();
    canvas.port->GRestore();
    canvas.fill(x + 2, x + 3);
  }
  // 0.2 is 51 and 0.6 is 153. Pixel 0 has the first color, 1 and 2 the second, directly and
  // through the group, and 3 the first again after the restore. Pixels 4 to 6 repeat this, and 7
  // stays blank.
  EXPECT_EQ(std::vector(canvas.image->row(3), canvas.image->row(3) + 8),
            (std::vector<uint8_t>{51, 153, 153, 51, 153, 153, 51, 255}));
}

TEST(RasterPort, ClipsToTheWholePixelsOfARectangle) {
  Canvas canvas;
  // The corners come in reverse order and must be sorted. The left edge at 0.7 takes in all of
  // pixel 0, but 3.0001 passes 3 by too little to take in pixel 3.
  canvas.port->Rectangle(3.0001, 20, 0.7, -5);
  canvas.port->Clip();
  canvas.port->NewPath();
  canvas.fill(0, 40);
  EXPECT_EQ(std::vector(canvas.image->row(3), canvas.image->row(3) + 4),
            (std::vector<uint8_t>{0, 0, 0, 255}));
}

/* Fitted to whole pixels, its 2.5 pixels would become 2 or 3. */
TEST(RasterPort, KeepsTheInkOfASmallStencil) {
  const ImageRef stencil = Image::make({.space = ColorSpace::device(ColorSpace::gray),
                                        .bounds = {0, 0, 10, 16},
                                        .bitsPerPixel = 1,
                                        .decode = {{1, 0}},
                                        .isStencil = true});
  Canvas canvas;
  // Turning smoothing off must not cost the stencil its partly covered pixels.
  canvas.port->PortOptions(Port::OptionsChange::turnOff, Port::smoothLines);
  // At a quarter of its size the stencil runs from x = 1.25 to 3.75. Pixels 1 and 3 are three
  // quarters covered, which leaves 64 of 255, and pixel 2 is fully black.
  canvas.port->DrawImage(stencil, {0.25, 0, 0, 0.25, 1.25, 1}, Port::imageIsStencil);
  EXPECT_EQ(std::vector(canvas.image->row(3), canvas.image->row(3) + 5),
            (std::vector<uint8_t>{255, 64, 0, 64, 255}));
}

}  // namespace
