/*
 * Draws small things through the graphics ports and compares single bytes or states with values
 * worked out by hand. Raster ports paint on images whose rows are read afterwards, while state
 * ports and display lists are asked for what they kept. Further tests cover images that are made
 * on demand, resampled or decoded. The flattener's tests draw on a flattening port, show its page
 * to a recording printer and look at the marks and images that arrive there.
 */
#include <gtest/gtest.h>

#include "platform/graphics/paints/replay_paint.h"
#include "platform/graphics/ports/flattener.h"
#include "platform/graphics/raster/raster_port.h"

using namespace tovk;
using namespace tovk::graphics;

namespace {

// The depth given is that of one component: CMYK at the default 8 has 32 bits per pixel.
ImageRef blank(ColorSpaceRef space, int width, int height, int bits = 8) {
  return Image::make(
      {.space = space, .bounds = {0, 0, width, height}, .bitsPerPixel = bits * space->NumComponents()});
}

// Gives an empty reference when the image is refused. Each call erases the image, so calling it
// again for the same image starts afresh.
TAVRef<RasterPort> paper(const ImageRef& image) {
  const TAVRef<RasterPort> port = RasterPort::make(image);
  if (port) port->Erase();
  return port;
}

void color(Port& port, ColorSpaceRef space, std::vector<float> values) {
  port.SetColorServer(ConstantPaint::make(std::move(space), std::move(values)), Matrix{}, false);
}

TEST(Ports, PaintEveryKindOfImage) {
  const ColorSpaceRef gray = ColorSpace::device(ColorSpace::gray),
                      cmyk = ColorSpace::device(ColorSpace::cmyk);
  // The tint runs from gray 1 without ink down to gray 0 with full ink, so ink is the opposite of
  // gray.
  const FunctionRef tint = InterpolationFunction::make({0, 1}, {}, {{1}, {0}, 1});
  const ColorSpaceRef ink = ColorSpace::makeSeparation("Silver", gray, tint, true);

  // Twelve pixels of one bit need a byte and a half, which tests the unused bits at the end of a
  // row.
  const ImageRef bits = blank(gray, 12, 2, 1);
  const TAVRef<RasterPort> port = paper(bits);
  color(*port, gray, {0});
  port->Rectangle(4, 0, 9, 1);
  port->Fill();
  port->Flush();
  // Pixels 4 to 8 turn black. The first byte keeps four white pixels, 11110000; the second has one
  // black pixel, three white ones and four unused bits at 0, 01110000.
  EXPECT_EQ(bits->row(0)[0], 0xF0);
  EXPECT_EQ(bits->row(0)[1], 0x70); /* nothing stands behind the last pixel */
  EXPECT_EQ(bits->row(1)[0], 0xFF);

  const ImageRef row = blank(ink, 3, 1);
  color(*paper(row), gray, {0});
  const TAVRef<RasterPort> single = paper(row);
  color(*single, ink, {0.5f});
  single->Rectangle(0, 0, 1, 1);
  single->Fill();
  color(*single, gray, {0.25f});
  single->Rectangle(1, 0, 2, 1);
  single->Fill();
  // Half the ink is 127.5, rounded to 128. Gray 0.25 needs 0.75 of the ink, 191. The last pixel is
  // bare paper, which in an ink is 0 and not 255.
  EXPECT_EQ(std::vector<uint8_t>(row->row(0), row->row(0) + 3), (std::vector<uint8_t>{128, 191, 0}));

  const ImageRef four = blank(cmyk, 1, 1);
  const TAVRef<RasterPort> press = paper(four);
  color(*press, ColorSpace::device(ColorSpace::rgb), {1, 1, 0});
  press->Rectangle(0, 0, 1, 1);
  press->Fill();
  // Red and green at full strength are yellow, so the third ink alone is set.
  EXPECT_EQ(std::vector<uint8_t>(four->row(0), four->row(0) + 4), (std::vector<uint8_t>{0, 0, 255, 0}));

  // An empty image and gray with 16 or 4 bits are refused with an empty reference, not with a port
  // in an error state.
  EXPECT_FALSE(RasterPort::make({}));
  EXPECT_FALSE(RasterPort::make(blank(gray, 2, 2, 16)));
  EXPECT_FALSE(RasterPort::make(blank(gray, 2, 2, 4)));
}

/* Each plate gets its own ink of whatever is drawn. */
TEST(Ports, PaintPlatesOfSingleInks) {
  const ColorSpaceRef cmyk = ColorSpace::device(ColorSpace::cmyk);
  const FunctionRef tint = InterpolationFunction::make({0, 1}, {}, {{0, 0, 0, 0}, {0, 0, 1, 0}, 1});
  const ColorSpaceRef gold = ColorSpace::makeSeparation("Gold", cmyk, tint, true);
  // The plates are black, gold and magenta, on purpose not in the order of the inks. Cyan and
  // yellow have no plate, so their parts of a color are dropped.
  const ImageList plates = {blank(ColorSpace::makeProcessInk(cmyk, 3), 2, 1), blank(gold, 2, 1),
                            blank(ColorSpace::makeProcessInk(cmyk, 1), 2, 1)};
  const TAVRef<RasterPort> port = RasterPort::makeComposite(plates, {});
  ASSERT_TRUE(port);
  color(*port, cmyk, {1, 0.2f, 1, 0.4f});
  port->Rectangle(0, 0, 1, 1);
  port->Fill();
  // Gold goes to its own plate as it is, not as the yellow of its tint: 0.6 gives 153 there and 0
  // on the others.
  color(*port, gold, {0.6f});
  port->Rectangle(1, 0, 2, 1);
  port->Fill();
  port->Flush();
  // One row for each plate, one column for each pixel: 0.4 of black is 102, 0.2 of magenta is 51.
  const uint8_t wanted[3][2] = {{102, 0}, {0, 153}, {51, 0}};
  for (int i = 0; i < 3; ++i)
    for (int x = 0; x < 2; ++x) EXPECT_EQ(plates[i]->row(0)[x], wanted[i][x]) << i << ", " << x;

  // A plate whose space has an alpha component besides its color is refused.
  const ColorSpaceRef withAlpha = ColorSpace::device(ColorSpace::gray, 1);
  EXPECT_FALSE(RasterPort::makeComposite({blank(withAlpha, 2, 1)}, {}));
}

TEST(Ports, TellWhetherPaintingTouches) {
  const TAVRef<RasterPort> port = paper(blank(ColorSpace::device(ColorSpace::gray), 100, 100));
  port->SetLineWidth(2);
  port->Rectangle(10, 10, 50, 50);
  port->Rectangle(20, 20, 40, 40);
  /* One path, asked in every way. */
  const IntRect hole{30, 30, 31, 31}, border{9, 30, 10, 31};
  // Both rectangles run the same way, so the hole is wound twice: inside by the nonzero rule,
  // outside by the even-odd rule. The line of width 2 covers 9 to 11 around the edge at 10, which
  // takes in the border pixel but leaves the hole free.
  EXPECT_FALSE(port->InStroke(hole));
  EXPECT_TRUE(port->InFill(hole));
  EXPECT_FALSE(port->InEOFill(hole));
  EXPECT_TRUE(port->InStroke(border));
  EXPECT_FALSE(port->InFill(border));
  port->NewPath();
  port->Rectangle(60, 0, 100, 100);
  port->Clip(); /* nothing is painted outside the clip */
  port->NewPath();
  port->Rectangle(0, 0, 50, 50);
  // The new rectangle does cover the hole, but the clip starts at 60.
  EXPECT_FALSE(port->InFill(hole));
  // Asking must not paint: the pixel on the edge of the first rectangle is still paper.
  EXPECT_EQ(port->GetImage(0)->row(10)[10], 255);
}

TEST(Ports, PaintADotForASubpathOfLengthZero) {
  // The pattern is 3 on and 3 off, so a phase of 4 starts inside the gap.
  constexpr double startsWithDash = 0, startsWithGap = 4;
  struct Case {
    LineCap cap;
    std::vector<double> dashes;
    double phase;
    bool painted;
  };
  // A dot is due for round caps alone, and with dashes just when the pattern starts with one. A
  // point has no direction along which a square cap could be laid.
  const Case cases[] = {
      {LineCap::round, {}, 0, true},
      {LineCap::round, {3, 3}, startsWithDash, true},
      {LineCap::round, {3, 3}, startsWithGap, false},
      {LineCap::square, {}, 0, false},
      {LineCap::square, {3, 3}, startsWithDash, false},
      {LineCap::butt, {3, 3}, startsWithDash, false},
  };
  for (const Case& one : cases)
    for (bool closed : {false, true}) {
      const TAVRef<RasterPort> port = paper(blank(ColorSpace::device(ColorSpace::gray), 20, 20));
      // A dot has a radius of 4 around 10, 10 and so covers the whole pixel that is read below.
      port->SetLineWidth(8);
      port->SetLineCap(one.cap);
      port->SetLineDash(one.phase, one.dashes);
      port->MoveTo({10, 10});
      // A closed point and a line to the same place are both of length zero and must look alike.
      closed ? port->ClosePath() : port->LineTo({10, 10});
      port->Stroke();
      EXPECT_EQ(port->GetImage(0)->row(10)[10], one.painted ? 0 : 255)
          << "cap " << int(one.cap) << ", " << one.dashes.size() << " dashes from " << one.phase;
    }
}

TEST(Ports, PaintTheEndOfALineWithMillionsOfDashes) {
  const TAVRef<RasterPort> port = paper(blank(ColorSpace::device(ColorSpace::gray), 100, 100));
  // A single number serves for dashes and gaps in turn, so half of the line is painted.
  port->SetLineDash(0, {0.1});
  port->MoveTo({0, 10});
  // The 4300 lines of length 100 make 430000 units, or 4.3 million dashes and gaps. The last of
  // them ends at x = 0, from where the path goes on to the line that is checked.
  for (int i = 0; i < 4300; ++i) port->LineTo({i % 2 ? 0.0 : 100.0, 10});
  port->LineTo({0, 90});
  port->LineTo({100, 90});
  port->Stroke();
  // Paper is 255, so about a quarter of the pixel must be inked. If the dashes gave out on the
  // way, it would stay white.
  EXPECT_LT(port->GetImage(0)->row(90)[50], 192);
}

TEST(Ports, JoinALineToACurveAlongItsTangent) {
  const TAVRef<RasterPort> port = paper(blank(ColorSpace::device(ColorSpace::gray), 100, 100));
  port->SetLineWidth(4);
  port->SetMiterLimit(10);
  port->MoveTo({40, 100});
  port->LineTo({50, 50});
  // The curve leaves along its first control point, in the direction 2, 10. Together with the line
  // arriving along 10, -50 this makes a sharp corner that points up.
  port->CurveTo({52, 60}, {90, 62}, {99, 99});
  port->Stroke();
  // Half the corner's angle has a sine of 0.196. The spike is 1 / 0.196 = 5.1 line widths long,
  // within the limit of 10, and reaches 2 / 0.196 = 10.2 above the corner at 50.
  EXPECT_LT(port->GetImage(0)->row(43)[50], 128) << "the spike ends at 40";
}

TEST(Ports, ReportGroupsBeyondTheLimitAndPaintNothingInThem) {
  const TAVRef<RasterPort> port = paper(blank(ColorSpace::device(ColorSpace::gray), 4, 4));
  constexpr int count = 120;
  // The groups are nested, not one after another, so the count goes beyond the depth that the port
  // allows.
  for (int i = 0; i < count; ++i) port->StartTransparencyGroup({0, 0, 4, 4}, {}, true, false);
  port->Rectangle(0, 0, 4, 4);
  port->Fill();
  // Each start gets its end, the refused ones too; otherwise the port would not be back on the
  // page for the second rectangle.
  for (int i = 0; i < count; ++i) port->EndTransparencyGroup();
  EXPECT_TRUE(port->HasError());
  EXPECT_EQ(port->GetImage(0)->row(1)[1], 255);
  port->Rectangle(0, 0, 4, 4);
  port->Fill();
  // The error is kept, but it does not stop painting once the groups are closed.
  EXPECT_EQ(port->GetImage(0)->row(1)[1], 0);
}

TEST(Ports, KeepStatesThatBelongTogether) {
  const TAVRef<StatePort> port = TAVMake<StatePort>();
  port->Concat({2, 0, 0, 3, 5, 7});
  port->GSave();
  port->Concat({1, 0, 0, 1, 10, 10});
  // The new matrix applies first: 2 * 10 + 5 = 25 and 3 * 10 + 7 = 37.
  EXPECT_EQ(port->state().matrix, (Matrix{2, 0, 0, 3, 25, 37}));
  port->StartTransparencyGroup({0, 0, 9, 9}, {}, true, false);
  port->SetAlpha(0.5, false);
  port->GSave();
  port->GRestore();
  port->GRestore();
  port->GRestore(); /* only the group's own */
  EXPECT_EQ(port->state().alpha, 0.5);
  port->EndTransparencyGroup();
  // The end of the group brings back the opacity from before its start, although no GRestore
  // inside did.
  EXPECT_EQ(port->state().alpha, 1);
  port->GRestore();
  // Nothing is saved any more, so this one must leave the matrix alone.
  port->GRestore();
  EXPECT_EQ(port->state().matrix, (Matrix{2, 0, 0, 3, 5, 7}));
  /* A path stays on the device when the matrix changes. */
  port->MoveTo({1, 1});
  port->SetMatrix({});
  // With the matrix of that time, 1, 1 became 2 + 5 = 7 and 3 + 7 = 10.
  EXPECT_EQ(port->state().path.points[0], (Point{7, 10}));
}

TEST(Ports, ReplayListsWithoutTouchingTheTarget) {
  const TAVRef<DisplayListPort> list = TAVMake<DisplayListPort>();
  // These two calls have nothing to close in the list. Passed on as they are, the first would undo
  // the GSave of the target below.
  list->GRestore();
  list->EndTransparencyGroup();
  list->MoveTo({0, 0});
  list->GSave();
  // The group and the saved states around and inside it stay open at the end of the list; playing
  // has to close them.
  list->StartTransparencyGroup({0, 0, 9, 9}, {}, false, false);
  list->GSave();
  list->GSave();
  list->Concat({5, 0, 0, 5, 0, 0});
  const TAVRef<StatePort> target = TAVMake<StatePort>();
  target->SetMatrix({1, 0, 0, 1, 3, 3});
  target->GSave();
  target->SetMatrix({1, 0, 0, 1, 4, 4});
  list->PlayDisplayList(*target);
  // The scaling by 5 is gone, and the matrix is the one set just before playing.
  EXPECT_EQ(target->state().matrix.e, 4);
  EXPECT_EQ(target->state().matrix.a, 1);
  target->GRestore();
  // The target's own saved state is still there to return to, so playing took away neither too few
  // nor too many.
  EXPECT_EQ(target->state().matrix.e, 3);
}

TEST(Ports, NullPortTakesEveryCall) {
  const TAVRef<DisplayListPort> list = TAVMake<DisplayListPort>();
  list->Rectangle(0, 0, 1, 1);
  list->Fill();
  list->Show({}, Port::showFill, {});
  list->TextClip({});
  // The base class can be made by itself: it accepts the calls, does nothing and reports no error.
  Port null;
  list->PlayDisplayList(null);
  EXPECT_EQ(null.GetPortType(), Port::null);
  EXPECT_FALSE(null.GetTAVError());
}

/* ---- Images made on demand ---- */

/* Rows of 1, 2, 3 and so on, three at a time, in tiles of odd sizes; or the picture at half its size. */
class Rows : public ImageProducer {
 public:
  // The first number says how many rows the iterator delivers, which may be fewer than the image
  // has. It plays no part when the image is reduced.
  explicit Rows(int available, bool reduces = false) : available_(available), reduces_(reduces) {}
  // There are two ways to answer: put a finished image in place of the one asked for, or leave the
  // image and hand out an iterator over its tiles.
  CTAVError MakeIterator(ImageRef& image, const ImageRequest&, TAVRef<VirtualImageIterator>& iterator,
                         IntRect& covered) override {
    if (reduces_) {
      // Taken before the image is replaced: the small picture stands for the full area of the
      // original.
      covered = image->parts.bounds;
      Image::Parts parts = image->parts;
      // Without a producer the new image is an ordinary one with a buffer of its own. Its size is
      // rounded down, so 7 by 10 becomes 3 by 5.
      parts.producer = {};
      parts.bounds = {0, 0, parts.bounds.x1 / 2, parts.bounds.y1 / 2};
      image = Image::make(parts);
      std::fill_n(image->parts.buffer.data(), image->parts.buffer.size(), uint8_t{99});
      return {};
    }
    iterator = TAVMake<Iterator>(image->width(), available_);
    return {};
  }

 private:
  // Each strip of up to three rows comes as two tiles, left and right; second tells which one is
  // next.
  struct Iterator : VirtualImageIterator {
    Iterator(int width, int available) : width(width), available(available) {}
    CTAVError Next(VirtualImageTile& tile) override {
      // A tile left untouched, without an error, means that there are no more.
      if (y >= available) return {};
      // A width of 7 is split into 0 to 3 and 3 to 7. Ten rows come as strips of 3, 3, 3 and 1.
      const int left = second ? width / 2 : 0, right = second ? width : width / 2,
                rows = std::min(3, available - y);
      tile.bounds = {left, y, right, y + rows};
      // Two spare bytes in each row make sure that the reader steps by rowBytes and not by the
      // width.
      tile.rowBytes = right - left + 2;
      tile.buffer = CTAVSharedBuff(static_cast<size_t>(tile.rowBytes) * rows);
      for (int row = 0; row < rows; ++row)
        std::fill_n(tile.buffer.data() + row * tile.rowBytes, right - left,
                    static_cast<uint8_t>(y + row + 1));
      // The strip is finished only after its right half, so y must not move before.
      if (second) y += rows;
      second = !second;
      return {};
    }
    const int width, available;
    int y = 0;
    bool second = false;
  };
  const int available_;
  const bool reduces_;
};

TEST(Images, ComeFromProducers) {
  Image::Parts parts{.space = ColorSpace::device(ColorSpace::gray), .bounds = {0, 0, 7, 10}};
  parts.producer = TAVMake<Rows>(10);
  IntRect covered;
  const ImageRef whole = InstantiateImage(Image::make(parts), {}, covered);
  ASSERT_TRUE(whole);
  EXPECT_FALSE(whole->IsVirtual());
  // Each row holds its number counted from 1, in both halves; a tile put in the wrong place would
  // show.
  for (int y = 0; y < 10; ++y)
    for (int x = 0; x < 7; ++x) EXPECT_EQ(whole->row(y)[x], y + 1);

  /* What is not there yet is not painted. */
  parts.producer = TAVMake<Rows>(4);
  const ImageRef page = blank(ColorSpace::device(ColorSpace::gray), 7, 10);
  const TAVRef<RasterPort> port = paper(page);
  port->DrawImage(Image::make(parts), {}, 0);
  // Four of the ten rows exist: the last of them holds 4, and the row after it is still paper.
  EXPECT_EQ(page->row(3)[6], 4);
  EXPECT_EQ(page->row(4)[0], 255);

  parts.producer = TAVMake<Rows>(0, true);
  paper(page)->DrawImage(Image::make(parts), {}, 0);
  EXPECT_EQ(page->row(0)[0], 99);
  // The picture of 3 by 5 is stretched over the full 7 by 10, so the last pixel has its value as
  // well.
  EXPECT_EQ(page->row(9)[6], 99);
}

TEST(Images, ResampleByMeans) {
  const ImageRef image = blank(ColorSpace::device(ColorSpace::gray), 4, 4);
  for (int y = 0; y < 4; ++y)
    for (int x = 0; x < 4; ++x) image->row(y)[x] = static_cast<uint8_t>(10 * x + 40 * y);
  const ImageRef half = Resample(image, 2, 2);
  // The first block holds 0, 10, 40 and 50, with a mean of 25; the last holds 100, 110, 140 and
  // 150, with a mean of 125.
  EXPECT_EQ(half->row(0)[0], 25);
  EXPECT_EQ(half->row(1)[1], 125);
  // A width of 0 gives an empty reference.
  EXPECT_FALSE(Resample(image, 0, 2));
}

TEST(Images, ResampleDeepSamples) {
  const ImageRef image = blank(ColorSpace::device(ColorSpace::gray), 2, 1, 16);
  const uint8_t samples[] = {0x12, 0x34, 0x12, 0x38};
  std::copy_n(samples, 4, image->row(0));
  const ImageRef one = Resample(image, 1, 1, true);
  // With the last argument set, both bytes of a sample are kept, the high one first: the mean of
  // 0x1234 and 0x1238 is 0x1236. Without it the result has 8 bits.
  EXPECT_EQ(one->row(0)[0] << 8 | one->row(0)[1], 0x1236);
  EXPECT_EQ(Resample(image, 1, 1)->row(0)[0], 0x12);
}

/* A preview of separations leaves inks out by the way their images decode. */
TEST(Images, CompositesHideInks) {
  const ColorSpaceRef cmyk = ColorSpace::device(ColorSpace::cmyk);
  const FunctionRef tint = InterpolationFunction::make({0, 1}, {}, {{0, 0, 0, 0}, {0, 0, 1, 0}, 1});
  const ColorSpaceRef gold = ColorSpace::makeSeparation("Gold", cmyk, tint, true);
  // Makes an image of one pixel. An empty decode leaves the samples as they are.
  auto plate = [](const ColorSpaceRef& space, std::vector<Interval> decode, std::vector<uint8_t> samples) {
    const ImageRef made = Image::make({.space = space,
                                       .bounds = {0, 0, 1, 1},
                                       .bitsPerPixel = 8 * space->NumComponents(),
                                       .decode = std::move(decode)});
    std::copy(samples.begin(), samples.end(), made->row(0));
    return made;
  };
  // An interval from 0 to 0 turns any sample into 0, which hides that ink whatever its plate
  // holds.
  const std::vector<Interval> onlyMagenta = {{0, 0}, {0, 1}, {0, 0}, {0, 0}};
  for (const bool showsGold : {true, false}) {
    const auto paint = CompositePaint::make(
        {plate(cmyk, onlyMagenta, {200, 100, 50, 25}),
         plate(gold, showsGold ? std::vector<Interval>{} : std::vector<Interval>{{0, 0}}, {255})});
    const ImageRef four = blank(cmyk, 1, 1);
    const TAVRef<RasterPort> port = paper(four);
    port->SetColorServer(paint, {}, false);
    port->Rectangle(0, 0, 1, 1);
    port->Fill();
    // Of the first plate just the 100 of magenta is left. Full gold adds full yellow through its
    // tint, or nothing when its interval is 0 to 0.
    EXPECT_EQ(std::vector<uint8_t>(four->row(0), four->row(0) + 4),
              (std::vector<uint8_t>{0, 100, static_cast<uint8_t>(showsGold ? 255 : 0), 0}));
  }
}

/* Opacity comes first, and the colors were mixed with the matte by it. */
TEST(Images, GetTheirMatteTakenOut) {
  Image::Parts parts{.space = ColorSpace::device(ColorSpace::gray), .bounds = {0, 0, 2, 1}};
  parts.space = ColorSpace::device(ColorSpace::gray, 1);
  // Two components of 8 bits each, opacity and gray.
  parts.bitsPerPixel = 16;
  parts.matte = {1};
  const ImageRef image = Image::make(parts);
  /* Black by half over white; and fully opaque. */
  const uint8_t samples[] = {128, 127, 255, 77};
  std::copy_n(samples, 4, image->row(0));
  const ImageRef page = blank(ColorSpace::device(ColorSpace::rgb), 2, 1);
  const TAVRef<RasterPort> port = paper(page);
  port->DrawImage(image, {}, 0);
  // Without the matte the color is 255 + (127 - 255) * 255 / 128 = 0, and half of black over white
  // is 127 again. Painting the stored 127 as it is would give about 191.
  EXPECT_NEAR(page->row(0)[0], 127, 1); /* as it was over white */
  EXPECT_EQ(page->row(0)[3], 77);
}

/* ---- Flattening ---- */

/* Keeps what a printer would get. */
class Printer : public StatePort {
 public:
  Type GetPortType() const override { return postScript; }
  // The color and matrix are noted before the base class handles the fill, so they are those in
  // force at the call.
  void Fill() override {
    marks.push_back(state().color);
    matrices.push_back(state().matrix);
    StatePort::Fill();
  }
  void DrawImage(ImageRef image, const Matrix&, uint32_t) override { images.push_back(std::move(image)); }
  // Flattened pages hold no transparency, so this call and the next two fail the test that causes
  // them.
  void SetAlpha(double, bool) override { ADD_FAILURE(); }
  void SetBlendingMode(BlendMode) override { ADD_FAILURE(); }
  void StartTransparencyGroup(const Rect&, ColorSpaceRef, bool, bool) override { ADD_FAILURE(); }
  std::vector<PaintRef> marks;
  std::vector<Matrix> matrices;
  ImageList images;
};

// Full ink stands for half magenta and full yellow.
ColorSpaceRef orange() {
  const FunctionRef tint = InterpolationFunction::make({0, 1}, {}, {{0, 0, 0, 0}, {0, 0.5f, 1, 0}, 1});
  return ColorSpace::makeSeparation("Orange", ColorSpace::device(ColorSpace::cmyk), tint, true);
}

TEST(Flattener, SendsPicturesOfItsInks) {
  const ColorSpaceRef cmyk = ColorSpace::device(ColorSpace::cmyk), spot = orange();
  const FlatSettingsRef settings = TAVMake<FlatSettings>();
  // There are 144 / 72 = 2 pixels per unit, so the page of 10 units becomes 20 pixels wide.
  settings->resolution = 144;
  const TAVRef<FlatteningPort> port = FlatteningPort::make(settings, cmyk, {0, 0, 10, 10});
  ASSERT_TRUE(port);
  port->DefineSpotColorPlate(spot);
  EXPECT_TRUE(port->IsSpotColorCs(*spot));
  port->SetAlpha(0.5, false);
  color(*port, cmyk, {1, 0, 0, 0});
  port->Rectangle(0, 0, 5, 10);
  port->Fill();
  color(*port, spot, {1});
  port->Rectangle(5, 0, 10, 10);
  port->Fill();

  Printer printer;
  EXPECT_TRUE(port->ShowPageB(printer, nullptr));
  ASSERT_EQ(printer.marks.size(), 1u);
  const auto* picture = dynamic_cast<const CompositePaint*>(printer.marks[0].get());
  ASSERT_TRUE(picture);
  ASSERT_EQ(picture->images.size(), 2u);
  EXPECT_EQ(picture->images[0]->width(), 20);
  // Half of cyan is 127.5, rounded to 128. The left half of the page has no orange; pixel 15 lies
  // at 7.5 units, in the orange half.
  EXPECT_EQ(picture->images[0]->row(5)[0], 128);
  EXPECT_EQ(picture->images[1]->row(5)[0], 0);
  EXPECT_EQ(picture->images[1]->row(5)[15], 128);
  EXPECT_EQ(picture->GetPaintServerFromComposite(1)->space->family, ColorSpace::separation);
  // Each pixel of the picture is half a unit wide on the page.
  EXPECT_EQ(printer.matrices[0].a, 0.5);

  struct Impatient : TAVProgress {
    // Returning false asks the flattener to stop, and ShowPageB then reports false.
    bool Update(float, uintptr_t, uintptr_t) override { return false; }
  } impatient;
  EXPECT_FALSE(port->ShowPageB(printer, &impatient));
  // A page cannot be flattened to a spot color as its main space.
  EXPECT_FALSE(FlatteningPort::make(settings, spot, {0, 0, 10, 10}));

  FlatteningPortManager tiles(settings, cmyk, {0, 0, 30, 20}, 3, 2);
  int count = 0;
  // The first tile is current from the start, so it is counted before NextTile is asked. Three by
  // two tiles make 6.
  do ++count;
  while (tiles.GetFlatteningPortForCurrentTile() && tiles.NextTile());
  EXPECT_EQ(count, 6);
}

TEST(Flattener, LeavesOpaqueMarksAsTheyAre) {
  const ColorSpaceRef cmyk = ColorSpace::device(ColorSpace::cmyk), rgb = ColorSpace::device(ColorSpace::rgb),
                      spot = orange();
  const FlatSettingsRef settings = TAVMake<FlatSettings>();
  settings->resolution = 72;
  const TAVRef<FlatteningPort> port = FlatteningPort::make(settings, cmyk, {0, 0, 800, 800});
  port->DefineSpotColorPlate(spot);
  auto box = [&](ColorSpaceRef space, std::vector<float> ink, double x, double y, double size) {
    color(*port, std::move(space), std::move(ink));
    port->Rectangle(x, y, x + size, y + size);
    port->Fill();
  };
  port->StartTransparencyGroup({0, 0, 800, 800}, rgb, true, false);
  box(rgb, {1, 0, 0}, 0, 0, 300); /* under the glass: stays, and shows in the picture as well */
  port->GSave();
  port->SetAlpha(0.5, false);
  box(rgb, {0, 0, 0}, 100, 100, 50);
  port->GRestore();
  box(spot, {0.5f}, 110, 110, 10); /* on top */
  port->SetOverPrint(true);
  box(cmyk, {0, 0, 0, 1}, 600, 600, 50);  /* over paper, where overprinting changes nothing */
  box(cmyk, {1, 0, 0, 0}, 620, 620, 100); /* and over ink */
  port->EndTransparencyGroup();

  Printer printer;
  EXPECT_TRUE(port->ShowPageB(printer, nullptr));
  std::vector<Paint::Type> types;
  for (const PaintRef& mark : printer.marks) types.push_back(mark->type);
  // Opaque marks that lie below come first, then one picture for the glass and one for the
  // overprinted box, and last the orange that was drawn on top of the glass.
  EXPECT_EQ(types, (std::vector{Paint::constant, Paint::constant, Paint::composite, Paint::composite,
                                Paint::constant}));
  auto values = [&](size_t i) { return dynamic_cast<const ConstantPaint&>(*printer.marks[i]).values; };
  EXPECT_EQ(values(0), (std::vector<float>{0, 1, 1, 0}));
  EXPECT_EQ(printer.marks[4]->space, spot);
  const auto& glass = dynamic_cast<const CompositePaint&>(*printer.marks[2]).images[0];
  // The picture is cut to the glass, 50 units wide, and does not cover the page of 800.
  EXPECT_LT(glass->width(), 60);
  // The row is named in page coordinates, but the column counts from the left edge of the picture.
  // Each pixel has four inks, and 1 is magenta.
  EXPECT_EQ(glass->row(125)[4 * (125 - glass->parts.bounds.x0) + 1], 127); /* half of the red */

  /* Images stay whole: as they are, or pixels altogether. */
  const ImageRef image = blank(rgb, 100, 100);
  for (const bool covered : {false, true}) {
    const TAVRef<FlatteningPort> other = FlatteningPort::make(settings, cmyk, {0, 0, 800, 800});
    other->DrawImage(image, {}, 0);
    other->SetAlpha(0.5, false);
    // The image covers 0 to 100: at 50 the glass lies on it, at 300 beside it.
    const double x = covered ? 50 : 300;
    other->Rectangle(x, x, x + 10, x + 10);
    other->Fill();
    Printer press;
    EXPECT_TRUE(other->ShowPageB(press, nullptr));
    // An image that stays is passed on as the same object. A covered one goes into the picture, so
    // in both cases there is one mark.
    EXPECT_EQ(press.images, covered ? ImageList() : ImageList{image});
    EXPECT_EQ(press.marks.size(), 1u);
  }

  /* A pattern is as opaque as its cell. */
  for (const double alpha : {1.0, 0.5}) {
    const TAVRef<FlatteningPort> other = FlatteningPort::make(settings, cmyk, {0, 0, 800, 800});
    const TAVRef<DisplayListPort> cell = TAVMake<DisplayListPort>();
    cell->SetAlpha(alpha, false);
    cell->Rectangle(0, 0, 3, 3);
    cell->Fill();
    other->SetColorServer(PatternPaint::make({.cell = cell, .box = {0, 0, 5, 5}, .xStep = 5, .yStep = 5}), {},
                          false);
    other->Rectangle(0, 0, 90, 90);
    other->Fill();
    Printer press;
    EXPECT_TRUE(other->ShowPageB(press, nullptr));
    ASSERT_EQ(press.marks.size(), 1u);
    // The half opaque cell cannot stay a pattern for a printer without transparency, so it arrives
    // as an image.
    EXPECT_EQ(press.marks[0]->type, alpha == 1 ? Paint::pattern : Paint::image);
  }

  printer.marks.clear();
  // The port shares the settings and looks at them when it shows the page, so the change works on
  // marks drawn earlier.
  settings->options = FlatSettings::allPictures;
  EXPECT_TRUE(port->ShowPageB(printer, nullptr));
  EXPECT_EQ(printer.marks.size(), 1u);
}

/* What went into a picture goes along with it. */
TEST(Flattener, TellsTrappersWhatItPainted) {
  struct Events : FlattenerEvents {
    // Called for a picture on its way out. The list returned here is what the flattener fills with
    // the marks behind that picture.
    TAVRef<DisplayListPort> NewTrappingDataPort(int, Paint& picture) override {
      pictures.push_back(&picture);
      return list = TAVMake<DisplayListPort>();
    }
    std::vector<Paint*> pictures;
    TAVRef<DisplayListPort> list;
  } events;
  const FlatSettingsRef settings = TAVMake<FlatSettings>();
  // The settings keep a plain pointer, so events has to outlive the showing of the page.
  settings->events = &events;
  const TAVRef<FlatteningPort> port =
      FlatteningPort::make(settings, ColorSpace::device(ColorSpace::cmyk), {0, 0, 90, 90});
  port->SetAlpha(0.5, false);
  port->Rectangle(0, 0, 9, 9);
  port->Fill();
  Printer printer;
  EXPECT_TRUE(port->ShowPageB(printer, nullptr));
  ASSERT_EQ(events.pictures.size(), 1u);
  // The trapper is given the very object that the printer gets, not a copy.
  EXPECT_EQ(events.pictures[0], printer.marks[0].get());
  EXPECT_GT(events.list->size(), 0u);
}

}  // namespace
