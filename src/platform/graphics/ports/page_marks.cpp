#include "platform/graphics/ports/page_marks.h"

#include <cstring>
#include <map>

#include "platform/graphics/paints/replay_paint.h"

namespace tovk::graphics {
namespace {

/* ---- Looking at marks ---- */

struct Mark {
  IntRect box;
  bool opaque;     /* the target port can paint the mark without rasterizing */
  bool colorful;   /* opaque but not of one color: an image, shading or pattern */
  bool overprints; /* overprint is on, so earlier marks show through */
  bool inked;      /* the mark's color differs from blank paper */
};

/* A marked-content sequence: the index range of the marks between BeginGroup and EndGroup. */
struct Group {
  size_t first, end;
};

Rect boundsOf(const Path& path, const Matrix& matrix) {
  Rect box;
  bool any = false;
  for (Point p : path.points) {
    p = matrix.map(p);
    if (!any) {
      box = {p.x, p.y, p.x, p.y};
      any = true;
    }
    box = {std::min(box.x0, p.x), std::min(box.y0, p.y), std::max(box.x1, p.x), std::max(box.y1, p.y)};
  }
  return box;
}

/* An image mask of single bits: each pixel is painted or not. */
bool isStencil(const Paint& mask) {
  const auto* image = dynamic_cast<const ImagePaint*>(&mask);
  return image && image->picture->parts.bitsPerPixel == 1;
}

/* The color spaces of the open transparency groups, from the outermost inwards. A color is converted to the
 * space of the innermost group, and then from each group's space to that of the next group outside. */
class GroupSpaces {
 public:
  void open(const ColorSpaceRef& space, bool isolated) {
    const bool isOwn = isolated && space && space->family <= ColorSpace::cmyk;
    spaces_.push_back(isOwn ? space : ColorSpaceRef());
  }
  void close() {
    if (!spaces_.empty()) spaces_.pop_back();
  }
  /* Returns the color in `target`, the space of the page. */
  std::vector<float> convert(const ConstantPaint& color, const ColorSpaceRef& target,
                             const ColorOptions& options) const {
    ColorSpaceRef from; /* of `pixel`; null before the first conversion */
    uint8_t pixel[mostComponents], converted[mostComponents];
    const auto convertTo = [&](const ColorSpaceRef& space) {
      const Converter converter(from ? from : color.space, {space, {}}, options);
      if (from)
        converter.ConvertColors(pixel, converted, 1);
      else
        converter.one(color.values.data(), converted);
      std::ranges::copy(converted, pixel);
      from = space;
    };
    for (size_t i = spaces_.size(); i-- > 0;)
      if (spaces_[i]) convertTo(spaces_[i]);
    if (!from) return ConvertOneColor(color.space, target, color.values, options);
    convertTo(target);
    std::vector<float> values;
    for (int i = 0; i < target->NumColorComponents(); ++i)
      values.push_back(target->GetRange(i).atByte(pixel[i]));
    return values;
  }
  /* Whether colors of this family are converted to another one on their way to that of the page. */
  bool change(ColorSpace::Family family, ColorSpace::Family target) const {
    return std::ranges::any_of(spaces_, [&](const ColorSpaceRef& space) {
      return space && space->family != family && space->family != target;
    });
  }

 private:
  std::vector<ColorSpaceRef> spaces_; /* null for a group without a space of its own */
};

/* A port that draws nothing, but records the bounds and kind of each mark (painting operation). */
class MarkFinder : public StatePort {
 public:
  MarkFinder(const IntRect& area, const ColorSpaceRef& space) : paper_(space) { changed().clip.box = area; }
  std::vector<Mark> marks;
  std::vector<Group> groups; /* in the order in which they begin */

  /* Whether the paint has no transparency. An image is opaque unless its space has alpha; a pattern is
   * opaque if all marks of its cell are. */
  bool isOpaque(const Paint& paint) const {
    if (const auto* constant = dynamic_cast<const ConstantPaint*>(&paint)) return constant->alpha() == 1;
    if (const auto* pattern = dynamic_cast<const PatternPaint*>(&paint)) return isOpaque(*pattern);
    if (paint.type == Paint::image) return !paint.space->HasAlpha();
    return paint.type >= Paint::functionShading && paint.type <= Paint::latticeShading;
  }

  void Fill() override { addPath(0); }
  void EOFill() override { addPath(0); }
  void Stroke() override { addPath(strokeReach()); }
  void DrawImage(ImageRef image, const Matrix& matrix, uint32_t flags) override {
    if (!image) return add({}, {});
    const TAVRef<ImagePaint> paint = ImagePaint::make(image, {}, 0);
    add((matrix * state().matrix).map(rectOf(image->parts.bounds)),
        flags & imageIsStencil ? kindOf(state().color.get(), paint.get())
                               : kindOf(paint.get(), state().mask.get()));
  }
  void ShadingFill(PaintRef shading) override {
    add(rectOf(state().clip.box), kindOf(shading.get(), state().mask.get()));
  }
  void Show(const TextList& texts, ShowMode mode, const Matrix& matrix) override {
    add(boundsOf(texts, matrix), kindOf(state().color.get(), state().mask.get()),
        mode & showStroke ? strokeReach() : 0);
  }

  void Clip() override { clipTo(boundsOf(state().path, state().matrix)); }
  void EOClip() override { Clip(); }
  void TextClip(const TextList& texts) override {
    if (const Rect box = boundsOf(texts, {}); !(box == Rect{})) clipTo(box);
  }

  /* Pushes onto `asOne_` whether the group must be composited as a unit. The marks of such a group count
   * as transparent. The page's own group has nothing below it, so its opaque marks look the same even if they
   * knock out others. */
  void StartTransparencyGroup(const Rect& bounds, ColorSpaceRef space, bool isolated,
                              bool knockout) override {
    const bool isPage = isolated && asOne_.empty() && marks.empty();
    asOne_.push_back((knockout && !isPage) || !isNeutral() || state().mask ||
                     (!asOne_.empty() && asOne_.back()));
    groupSpaces_.open(space, isolated);
    StatePort::StartTransparencyGroup(bounds, std::move(space), isolated, knockout);
  }
  void EndTransparencyGroup() override {
    if (!asOne_.empty()) asOne_.pop_back();
    groupSpaces_.close();
    StatePort::EndTransparencyGroup();
  }

  void BeginGroup(const CTAVStringAtom&, CTAVContainer) override {
    openGroups_.push_back(groups.size());
    groups.push_back({marks.size(), marks.size()});
  }
  void EndGroup(const CTAVStringAtom&) override {
    if (openGroups_.empty()) return;
    groups[openGroups_.back()].end = marks.size();
    openGroups_.pop_back();
  }

 private:
  enum class Kind { transparent, colorful, plain };

  bool isNeutral() const { return state().alpha == 1 && state().blend == BlendMode::normal; }
  Kind kindOf(const Paint* color, const Paint* mask) const {
    if (!isNeutral() || (!asOne_.empty() && asOne_.back())) return Kind::transparent;
    if (color && !isOpaque(*color)) return Kind::transparent;
    const bool isPlain = !color || color->type == Paint::constant;
    if (mask && !(isStencil(*mask) && isPlain)) return Kind::transparent;
    if (!isPlain && isChangedByGroups(*color)) return Kind::transparent;
    return isPlain ? Kind::plain : Kind::colorful;
  }
  /* Whether the colors of an image, shading or pattern look different inside the open groups. The target gets
   * such a mark in its own colors. Gray is left alone, so that scanned text stays sharp. */
  bool isChangedByGroups(const Paint& paint) const {
    ColorSpace::Family family = paper_->family;
    for (const ColorSpace* space = paint.space.get(); space; space = space->base.get())
      family = space->family;
    return family != ColorSpace::gray && groupSpaces_.change(family, paper_->family);
  }
  /* Whether the pattern paints only opaque marks that do not overprint. The result is cached per pattern.
   * Patterns nested more than four deep count as not opaque. */
  bool isOpaque(const PatternPaint& pattern) const {
    const auto [known, isNew] = cells_->try_emplace(&pattern, false);
    if (!isNew || depth_ >= 4) return known->second;
    const TAVRef<MarkFinder> finder = TAVMake<MarkFinder>(IntRect{}, paper_);
    finder->cells_ = cells_;
    finder->depth_ = depth_ + 1;
    pattern.parts.cell->PlayDisplayList(*finder);
    const bool opaque = std::all_of(finder->marks.begin(), finder->marks.end(),
                                    [](const Mark& mark) { return mark.opaque && !mark.overprints; });
    return (*cells_)[&pattern] = opaque && (!pattern.parts.underlying || isOpaque(*pattern.parts.underlying));
  }
  double strokeReach() const {
    const LineStyle& line = state().line;
    const Matrix& m = state().matrix;
    const double corner = line.join == LineJoin::miter ? std::max(line.miterLimit, 1.5) : 1.5;
    return line.width / 2 * corner * std::max(std::hypot(m.a, m.b), std::hypot(m.c, m.d)) + 1;
  }

  void addPath(double reach) {
    add(boundsOf(state().path, state().matrix), kindOf(state().color.get(), state().mask.get()), reach);
    NewPath();
  }
  void add(Rect box, Kind kind, double reach = 0) {
    box = {box.x0 - reach, box.y0 - reach, box.x1 + reach, box.y1 + reach};
    marks.push_back({pixelsOf(box) & state().clip.box, kind != Kind::transparent, kind == Kind::colorful,
                     state().overprint, isInked()});
  }
  bool isInked() const {
    const auto* color = dynamic_cast<const ConstantPaint*>(state().color.get());
    if (!color) return true;
    const std::vector<float> ink = ConvertOneColor(color->space, paper_, color->values, {});
    const float none = paper_->family == ColorSpace::cmyk ? 0.0f : 1.0f;
    return std::any_of(ink.begin(), ink.end(), [&](float v) { return std::fabs(v - none) > 0.002f; });
  }
  void clipTo(const Rect& box) { changed().clip.box = changed().clip.box & pixelsOf(box); }

  /* Returns the device bounds of the glyph outlines. */
  Rect boundsOf(const TextList& texts, const Matrix& matrix) {
    Path corners;
    for (const TextRef& text : texts) {
      if (!text || !text->font) continue;
      for (const Glyph& glyph : text->glyphs) {
        const auto [known, isNew] = glyphs_.try_emplace({text->font, glyph.id});
        Path outline;
        if (isNew && text->font->outline(glyph.id, outline)) known->second = graphics::boundsOf(outline, {});
        const Rect& box = known->second;
        if (box == Rect{}) continue;
        Path rectangle;
        rectangle.rect(box.x0, box.y0, box.x1, box.y1);
        corners.append(rectangle, text->glyphMatrix(glyph) * matrix);
      }
    }
    return graphics::boundsOf(corners, state().matrix);
  }
  static Rect boundsOf(const Path& path, const Matrix& matrix) { return graphics::boundsOf(path, matrix); }

  const ColorSpaceRef paper_;
  std::vector<bool> asOne_;
  GroupSpaces groupSpaces_;
  std::vector<size_t> openGroups_;
  std::shared_ptr<std::map<const PatternPaint*, bool>> cells_ =
      std::make_shared<std::map<const PatternPaint*, bool>>();
  int depth_ = 0;
  struct ByAddress {
    using Key = std::pair<TAVRef<GlyphSource>, uint32_t>;
    bool operator()(const Key& a, const Key& b) const {
      return std::pair(a.first.get(), a.second) < std::pair(b.first.get(), b.second);
    }
  };
  std::map<ByAddress::Key, Rect, ByAddress> glyphs_;
};

/* ---- Places ---- */

/* A coarse grid over the page that records which cells hold marks. */
class Map {
 public:
  explicit Map(const IntRect& area)
      : area_(area),
        cell_(std::max({8, (area.width() + most - 1) / most, (area.height() + most - 1) / most})),
        columns_((area.width() + cell_ - 1) / cell_),
        rows_((area.height() + cell_ - 1) / cell_),
        cells_(static_cast<size_t>(columns_) * rows_) {}

  void add(const IntRect& box) {
    each(box, [](uint8_t* cells, int count) {
      std::memset(cells, 1, count);
      return false;
    });
  }
  bool touches(const IntRect& box) {
    return each(box, [](uint8_t* cells, int count) { return std::memchr(cells, 1, count) != nullptr; });
  }

  /* Returns boxes, in page pixels, that cover all occupied cells. If that takes more than `mostBoxes`,
   * returns their one bounding box. */
  std::vector<IntRect> boxes(size_t mostBoxes) const {
    std::vector<IntRect> found;
    size_t above = 0; /* index in `found` of the first box that reaches the previous row */
    for (int y = 0; y < rows_; ++y) {
      const size_t first = found.size();
      const uint8_t* row = &cells_[static_cast<size_t>(y) * columns_];
      for (int x = 0; x < columns_; ++x) {
        if (!row[x]) continue;
        const int start = x;
        while (x < columns_ && row[x]) ++x;
        found.push_back({start, y, x, y + 1});
      }
      /* If the row has the same spans as the previous one, extend those boxes downward. */
      const bool alike = first > above && found.size() - first == first - above &&
                         std::equal(found.begin() + first, found.end(), found.begin() + above,
                                    [&](const IntRect& a, const IntRect& b) {
                                      return a.x0 == b.x0 && a.x1 == b.x1 && b.y1 == y;
                                    });
      if (alike) {
        for (size_t i = above; i < first; ++i) found[i].y1 = y + 1;
        found.resize(first);
      } else {
        above = first;
      }
    }
    if (found.size() > mostBoxes) {
      IntRect all;
      for (const IntRect& box : found) all = all | box;
      found = {all};
    }
    for (IntRect& b : found)
      b = IntRect{area_.x0 + b.x0 * cell_, area_.y0 + b.y0 * cell_, area_.x0 + b.x1 * cell_,
                  area_.y0 + b.y1 * cell_} &
          area_;
    return found;
  }

 private:
  static constexpr int most = 256; /* most cells across and down */

  template <class F>
  bool each(const IntRect& box, F&& f) {
    const IntRect b = box & area_;
    if (b.empty()) return false;
    const int left = (b.x0 - area_.x0) / cell_, right = (b.x1 - 1 - area_.x0) / cell_;
    for (int y = (b.y0 - area_.y0) / cell_; y <= (b.y1 - 1 - area_.y0) / cell_; ++y)
      if (f(&cells_[static_cast<size_t>(y) * columns_ + left], right - left + 1)) return true;
    return false;
  }

  const IntRect area_;
  const int cell_, columns_, rows_;
  std::vector<uint8_t> cells_;
};

/* ---- Taking marks apart ---- */

/* For each mark and each group, by index, whether to keep it. An index beyond the end of its vector counts
 * as false. */
struct Selection {
  std::vector<bool> marks, groups;

  bool empty() const { return std::ranges::count(marks, true) + std::ranges::count(groups, true) == 0; }
};

/* Whether the space is gray or RGB, and not one of inks. */
bool isAdditive(const ColorSpace& space) { return space.family <= ColorSpace::rgb; }

/* Whether the color is that of black ink alone. */
bool isBlackInk(const Paint* paint) {
  const auto* color = dynamic_cast<const ConstantPaint*>(paint);
  constexpr float blackInk[] = {0, 0, 0, 1};
  return color && color->space->family == ColorSpace::cmyk && !color->space->profile && color->alpha() == 1 &&
         std::equal(blackInk, blackInk + 4, color->values.begin());
}

/* A display list that records only the selected marks and groups. With `blackIsLight`, opaque marks in black
 * ink get the black of DeviceGray: on a page in gray or RGB, a profile would make it a dark gray, which a
 * printer has to halftone. */
class SomeMarks : public DisplayListPort {
 public:
  explicit SomeMarks(Selection wanted, bool blackIsLight = false) : wanted_(std::move(wanted)) {
    if (blackIsLight) black_ = ConstantPaint::make(ColorSpace::device(ColorSpace::gray), {0});
  }

  void Fill() override {
    mark([&] { DisplayListPort::Fill(); }, endsPath);
  }
  void EOFill() override {
    mark([&] { DisplayListPort::EOFill(); }, endsPath);
  }
  void Stroke() override {
    mark([&] { recordStroke(); }, endsPath);
  }
  void DrawImage(ImageRef image, const Matrix& matrix, uint32_t flags) override {
    mark([&] { DisplayListPort::DrawImage(image, matrix, flags); }, keepsPath);
  }
  void ShadingFill(PaintRef shading) override {
    mark([&] { DisplayListPort::ShadingFill(shading); }, keepsPath);
  }
  void Show(const TextList& texts, ShowMode mode, const Matrix& matrix) override {
    mark([&] { recordText(texts, mode, matrix); }, keepsPath);
  }

  void BeginGroup(const CTAVStringAtom& tag, CTAVContainer properties) override {
    openGroups_.push_back(takeNext(wanted_.groups, nextGroup_));
    if (openGroups_.back()) DisplayListPort::BeginGroup(tag, std::move(properties));
  }
  void EndGroup(const CTAVStringAtom& tag) override {
    if (openGroups_.empty()) return;
    if (openGroups_.back()) DisplayListPort::EndGroup(tag);
    openGroups_.pop_back();
  }

 protected:
  virtual void recordMark(const std::function<void()>& record) { record(); }
  virtual void recordStroke() { DisplayListPort::Stroke(); }
  virtual void recordText(const TextList& texts, ShowMode mode, const Matrix& matrix) {
    DisplayListPort::Show(texts, mode, matrix);
  }

 private:
  enum PathUse { keepsPath, endsPath };

  static bool takeNext(const std::vector<bool>& wanted, size_t& next) {
    return next < wanted.size() && wanted[next++];
  }
  void mark(const std::function<void()>& record, PathUse use) {
    if (!takeNext(wanted_.marks, nextMark_)) {
      if (use == endsPath) NewPath();
      return;
    }
    const DrawingState& state = *drawingState();
    const bool isOpaque = state.alpha == 1 && !state.mask && state.blend == BlendMode::normal;
    if (!black_ || !isOpaque || !isBlackInk(state.color.get())) return recordMark(record);
    const PaintRef own = state.color;
    DisplayListPort::SetColorServer(black_, {}, false);
    recordMark(record);
    DisplayListPort::SetColorServer(own, {}, false);
  }

  const Selection wanted_;
  PaintRef black_; /* replaces black ink; may be null */
  size_t nextMark_ = 0, nextGroup_ = 0;
  std::vector<bool> openGroups_; /* whether each open group is selected */
};

/* Records opaque marks, without the calls that set up transparency. With `matchesPictures`, constant
 * colors are converted in the same way as in the rasterized parts of the page ("pictures"). A color then
 * looks the same inside and outside a picture. */
class OpaqueMarks : public SomeMarks {
 public:
  OpaqueMarks(Selection wanted, const TAVRef<MarkFinder>& finder, const SortOptions& options,
              bool matchesPictures)
      : SomeMarks(std::move(wanted), isAdditive(*options.space)),
        finder_(finder),
        options_(options),
        matchesPictures_(matchesPictures) {}

  void SetColorServer(PaintRef paint, const Matrix& matrix, bool alphaIsShape) override {
    if (paint && finder_->isOpaque(*paint)) SomeMarks::SetColorServer(std::move(paint), matrix, alphaIsShape);
  }
  void SetAlphaServer(PaintRef mask, const Matrix& matrix, bool alphaIsShape) override {
    if (mask && !isStencil(*mask)) mask = {};
    SomeMarks::SetAlphaServer(std::move(mask), matrix, alphaIsShape);
  }
  void SetAlpha(double, bool) override {}
  void SetBlendingMode(BlendMode) override {}
  void StartTransparencyGroup(const Rect&, ColorSpaceRef space, bool isolated, bool) override {
    groupSpaces_.open(space, isolated);
    lastConversion_ = {};
    GSave();
  }
  void EndTransparencyGroup() override {
    groupSpaces_.close();
    lastConversion_ = {};
    GRestore();
  }

 private:
  bool has(FlatSettings::Options option) const { return options_.settings.options & option; }

  /* Whether the space has the colorant All, or a spot color that the target prints on its own plate. */
  bool namesInk(const ColorSpace& space) const {
    static const auto& all = *new CTAVStringAtom("All");
    const ColorSpace& inks = space.family == ColorSpace::indexed ? *space.base : space;
    return std::ranges::any_of(inks.colorants, [&](const CTAVStringAtom& colorant) {
      return colorant == all || std::ranges::any_of(options_.spots, [&](const ColorSpaceRef& spot) {
               return spot->colorants[0] == colorant;
             });
    });
  }

  /* Records a mark, converting its constant color if needed. A color that overprints in the target is not
   * converted, because its color space decides which inks overprinting preserves. */
  void recordMark(const std::function<void()>& record) override {
    const DrawingState& state = *drawingState();
    const PaintRef own = state.color;
    const auto* color = dynamic_cast<const ConstantPaint*>(own.get());
    if (!color || !matchesPictures_ || namesInk(*color->space) ||
        (state.overprint && has(FlatSettings::preserveOverprint)))
      return record();
    const Conversion conversion{own, state.intent, state.blackGeneration, state.undercolorRemoval};
    if (std::exchange(lastConversion_, conversion) != conversion) {
      ColorOptions options;
      takeColorOptions(state, options);
      lastMatch_ = ConstantPaint::make(options_.space, groupSpaces_.convert(*color, options_.space, options));
    }
    SomeMarks::SetColorServer(lastMatch_, {}, false);
    record();
    SomeMarks::SetColorServer(own, {}, false);
  }

  /* Whether a glyph can be visible. A string may have a million of them, most of which lie beside the page.
   */
  bool isNearPage(const Path& outline, const Matrix& toUser) const {
    constexpr int margin = 100; /* for a stroke, in pixels */
    const double scale = options_.scale;
    const IntRect& area = options_.area;
    const Rect box = boundsOf(outline, toUser * drawingState()->matrix * Matrix{scale, 0, 0, scale, 0, 0});
    return box.x1 >= area.x0 - margin && box.x0 <= area.x1 + margin && box.y1 >= area.y0 - margin &&
           box.y0 <= area.y1 + margin;
  }

  /* Records a stroke, as an outline if the settings ask for that. A line of width 0 has no outline and
   * stays a stroke. */
  void recordStroke() override {
    const DrawingState& state = *drawingState();
    const double scale = options_.settings.pathResolution / 72.0, zoom = scale / options_.scale;
    const Matrix toDots = state.matrix * Matrix{scale, 0, 0, scale, 0, 0};
    const std::optional<Matrix> toUser = toDots.inverse();
    if (!has(FlatSettings::strokesAsOutlines) || state.line.width == 0 || !toUser)
      return SomeMarks::recordStroke();

    constexpr double tolerance = 0.5; /* in dots of `pathResolution` */
    const IntRect& area = options_.area;
    Polygons outline;
    stroke(state.path, state.line, toDots,
           pixelsOf({area.x0 * zoom, area.y0 * zoom, area.x1 * zoom, area.y1 * zoom}), tolerance, outline);
    NewPath();
    uint32_t next = 0;
    for (const Polygons::Chain& chain : outline.chains) {
      MoveTo(toUser->map(outline.points[next++]));
      while (next < chain.end) LineTo(toUser->map(outline.points[next++]));
      ClosePath();
    }
    DisplayListPort::Fill();
  }

  void recordText(const TextList& texts, ShowMode mode, const Matrix& matrix) override {
    const bool haveOutlines =
        std::ranges::all_of(texts, [](const TextRef& text) { return text && text->font; });
    if (!has(FlatSettings::textAsOutlines) || !haveOutlines)
      return SomeMarks::recordText(texts, mode, matrix);
    Path path;
    for (const TextRef& text : texts)
      for (const Glyph& glyph : text->glyphs)
        if (Path outline;
            text->font->outline(glyph.id, outline) && isNearPage(outline, text->glyphMatrix(glyph) * matrix))
          path.append(outline, text->glyphMatrix(glyph) * matrix);
    NewPath();
    if (mode & showFill) {
      drawPath(path, *this);
      DisplayListPort::Fill();
    }
    if (mode & showStroke) {
      drawPath(path, *this);
      recordStroke();
    }
  }

  const TAVRef<MarkFinder> finder_;
  const SortOptions options_;
  const bool matchesPictures_;
  GroupSpaces groupSpaces_;
  using Conversion = std::tuple<PaintRef, std::optional<color::Intent>, std::optional<FunctionRef>,
                                std::optional<FunctionRef>>;
  Conversion lastConversion_;
  PaintRef lastMatch_; /* the converted color for the inputs in `lastConversion_` */
};

template <class Kind>
TAVRef<DisplayListPort> pick(const DisplayListPort& page, TAVRef<Kind> marks) {
  page.PlayDisplayList(*marks);
  return marks;
}

/* ---- Sorting ---- */

/* Flags marks that overprint earlier marks as not opaque, so that they are rasterized together. */
void mixOverprintingMarks(std::vector<Mark>& marks, const IntRect& area) {
  Map earlier(area);
  for (Mark& mark : marks) {
    if (mark.overprints && earlier.touches(mark.box)) mark.opaque = false;
    if (mark.inked) earlier.add(mark.box);
  }
}

/* Assigns each mark to a layer in `layers.marks`, and puts the areas to rasterize in `layers.pictures`. */
void assignLayers(const std::vector<Mark>& marks, const IntRect& area, PageLayers& layers) {
  Map covering(area), pictured(area);
  layers.marks.resize(marks.size());
  for (size_t i = marks.size(); i-- > 0;) {
    const Mark& mark = marks[i];
    /* A mark is rasterized if it is transparent. So is an opaque image, shading or pattern (`colorful`)
     * that lies under a later mark outside the top layer. If only a part of it were rasterized, the
     * target's color conversion and ours would meet in a visible seam. */
    const Layer layer = mark.opaque && !covering.touches(mark.box) ? Layer::above
                        : mark.opaque && !mark.colorful            ? Layer::below
                                                                   : Layer::picture;
    layers.marks[i] = {mark.box, layer};
    if (layer != Layer::above) covering.add(mark.box);
    if (layer == Layer::picture) pictured.add(mark.box);
  }
  /* Each picture replays the whole page, so their number is limited. */
  constexpr size_t mostCalls = 20000000, mostPictures = 200;
  layers.pictures =
      pictured.boxes(std::clamp<size_t>(mostCalls / (layers.page->size() + 1), 1, mostPictures));
}

/* A complex region is a picture that shows more than `mostMarks` marks. Flags the top-layer marks inside
 * one as not opaque, so that they are rasterized too. Returns whether any mark changed. */
bool takeIntoComplexRegions(std::vector<Mark>& marks, const PageLayers& layers, size_t mostMarks) {
  bool changed = false;
  for (const IntRect& picture : layers.pictures) {
    const auto shown = std::ranges::count_if(layers.marks, [&](const PageLayers::SortedMark& mark) {
      return mark.layer != Layer::above && !(mark.box & picture).empty();
    });
    if (static_cast<size_t>(shown) <= mostMarks) continue;
    for (size_t i = 0; i < marks.size(); ++i) {
      const IntRect& box = marks[i].box;
      if (layers.marks[i].layer != Layer::above || box.empty() || !((box & picture) == box)) continue;
      marks[i].opaque = false;
      changed = true;
    }
  }
  return changed;
}

/* Selects the marks of `layer`, and the groups whose marks all lie in that layer. An empty group goes to
 * the top layer. */
Selection selectionOf(Layer layer, const PageLayers& layers, const std::vector<Group>& groups) {
  Selection selection;
  std::vector<size_t> othersBefore = {0};
  for (const PageLayers::SortedMark& mark : layers.marks) {
    selection.marks.push_back(mark.layer == layer);
    othersBefore.push_back(othersBefore.back() + (mark.layer != layer));
  }
  for (const Group& group : groups)
    selection.groups.push_back(group.first == group.end
                                   ? layer == Layer::above
                                   : othersBefore[group.first] == othersBefore[group.end]);
  return selection;
}

}  // namespace

PageLayers sortMarks(const DisplayListPort& page, const SortOptions& options) {
  const FlatSettings& settings = options.settings;
  const TAVRef<MarkFinder> finder = TAVMake<MarkFinder>(options.area, options.space);
  finder->SetMatrix({options.scale, 0, 0, options.scale, 0, 0});
  page.PlayDisplayList(*finder);
  std::vector<Mark>& marks = finder->marks;
  if (!(settings.options & FlatSettings::preserveOverprint)) mixOverprintingMarks(marks, options.area);
  if (settings.options & FlatSettings::allPictures)
    for (Mark& mark : marks) mark.opaque = false;

  PageLayers layers;
  layers.page = &page;
  assignLayers(marks, options.area, layers);
  if (settings.complexRegionMarks && takeIntoComplexRegions(marks, layers, *settings.complexRegionMarks))
    assignLayers(marks, options.area, layers);
  if (settings.options & FlatSettings::allPictures) layers.pictures = {options.area};

  const bool matchesPictures =
      !layers.pictures.empty() || !options.spots.empty() || std::ranges::any_of(marks, &Mark::overprints);
  auto opaqueLayer = [&](Layer layer) -> TAVRef<DisplayListPort> {
    Selection wanted = selectionOf(layer, layers, finder->groups);
    if (wanted.empty()) return {};
    return pick(page, TAVMake<OpaqueMarks>(std::move(wanted), finder, options, matchesPictures));
  };
  layers.below = opaqueLayer(Layer::below);
  layers.above = opaqueLayer(Layer::above);
  Selection pictured = {.marks = selectionOf(Layer::above, layers, {}).marks};
  pictured.marks.flip();
  if (!layers.pictures.empty())
    layers.pictured = pick(page, TAVMake<SomeMarks>(std::move(pictured), isAdditive(*options.space)));
  return layers;
}

TAVRef<DisplayListPort> PageLayers::picturedIn(const IntRect& box) const {
  Selection wanted;
  for (const SortedMark& mark : marks)
    wanted.marks.push_back(mark.layer != Layer::above && !(mark.box & box).empty());
  return pick(*page, TAVMake<SomeMarks>(std::move(wanted)));
}

std::vector<IntRect> PageLayers::outlineOf(const IntRect& box) const {
  constexpr size_t mostBoxes = 100; /* printers limit the length of a clipping path */
  std::vector<IntRect> outline;
  for (const SortedMark& mark : marks) {
    if (mark.layer != Layer::picture || (mark.box & box).empty()) continue;
    if (outline.size() == mostBoxes) return {box};
    outline.push_back(mark.box & box);
  }
  return outline;
}

}  // namespace tovk::graphics
