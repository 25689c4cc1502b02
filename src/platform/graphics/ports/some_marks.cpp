/*
 * Keeps or drops each painting call of a replayed page by its position: the n-th mark and the n-th
 * group take the n-th flags of the selection. The counters are never reset, so one list serves one
 * replay, which must meet the marks in the order the selection was built from. State calls still
 * reach the list when a mark is dropped, so later marks find the right state. A kept mark goes
 * through mark() to recordMark(), then to the recording call, where OpaqueMarks converts colors
 * and turns strokes and text into outlines.
 */
#include "platform/graphics/ports/some_marks.h"

namespace tovk::graphics {
namespace {

/* Whether the color is that of black ink alone. */
bool isBlackInk(const Paint* paint) {
  // A null paint fails the cast and counts as not black. The family is tested before the values,
  // so four components are there to compare.
  const auto* color = dynamic_cast<const ConstantPaint*>(paint);
  constexpr float blackInk[] = {0, 0, 0, 1};
  return color && color->space->family == ColorSpace::cmyk && !color->space->profile && color->alpha() == 1 &&
         std::equal(blackInk, blackInk + 4, color->values.begin());
}

// With flags {true, false}, successive calls give true, false, false, and `next` stops at 2.
bool takeNext(const std::vector<bool>& wanted, size_t& next) {
  return next < wanted.size() && wanted[next++];
}

}  // namespace

/* ---- Some marks ---- */

SomeMarks::SomeMarks(MarkSelection wanted, bool blackIsLight) : wanted_(std::move(wanted)) {
  // Otherwise `black_` stays null, which turns the replacement in mark() off.
  if (blackIsLight) black_ = ConstantPaint::make(ColorSpace::device(ColorSpace::gray), {0});
}

void SomeMarks::Fill() {
  mark([&] { DisplayListPort::Fill(); }, endsPath);
}
void SomeMarks::EOFill() {
  mark([&] { DisplayListPort::EOFill(); }, endsPath);
}
void SomeMarks::Stroke() {
  mark([&] { recordStroke(); }, endsPath);
}
void SomeMarks::DrawImage(ImageRef image, const Matrix& matrix, uint32_t flags) {
  mark([&] { DisplayListPort::DrawImage(image, matrix, flags); }, keepsPath);
}
void SomeMarks::ShadingFill(PaintRef shading) {
  mark([&] { DisplayListPort::ShadingFill(shading); }, keepsPath);
}
void SomeMarks::Show(const TextList& texts, ShowMode mode, const Matrix& matrix) {
  mark([&] { recordText(texts, mode, matrix); }, keepsPath);
}

void SomeMarks::BeginGroup(const CTAVStringAtom& tag, CTAVContainer properties) {
  // A dropped group also uses up an index and an entry on the stack, so that its EndGroup is
  // dropped with it.
  openGroups_.push_back(takeNext(wanted_.groups, nextGroup_));
  if (openGroups_.back()) DisplayListPort::BeginGroup(tag, std::move(properties));
}

void SomeMarks::EndGroup(const CTAVStringAtom& tag) {
  // An end without a begin is ignored, since back() needs an entry.
  if (openGroups_.empty()) return;
  if (openGroups_.back()) DisplayListPort::EndGroup(tag);
  openGroups_.pop_back();
}

void SomeMarks::mark(const std::function<void()>& record, PathUse use) {
  // A dropped fill or stroke must still clear the path, or its segments would join the next
  // painted path.
  if (!takeNext(wanted_.marks, nextMark_)) {
    if (use == endsPath) NewPath();
    return;
  }
  const DrawingState& state = *drawingState();
  const bool isOpaque = state.alpha == 1 && !state.mask && state.blend == BlendMode::normal;
  if (!black_ || !isOpaque || !isBlackInk(state.color.get())) return recordMark(record);
  // `state` is the live state, so the page's color is held here before the swap. The swap precedes
  // recordMark(), so an override sees the gray black, not the ink.
  const PaintRef own = state.color;
  DisplayListPort::SetColorServer(black_, {}, false);
  recordMark(record);
  DisplayListPort::SetColorServer(own, {}, false);
}

/* ---- Opaque marks ---- */

OpaqueMarks::OpaqueMarks(MarkSelection wanted, const TAVRef<MarkFinder>& finder, const SortOptions& options,
                         bool matchesPictures)
    : SomeMarks(std::move(wanted), isAdditive(*options.space)),
      finder_(finder),
      options_(options),
      matchesPictures_(matchesPictures) {}

// A rejected paint leaves the previous color in force.
void OpaqueMarks::SetColorServer(PaintRef paint, const Matrix& matrix, bool alphaIsShape) {
  if (paint && finder_->isOpaque(*paint)) SomeMarks::SetColorServer(std::move(paint), matrix, alphaIsShape);
}

void OpaqueMarks::SetAlphaServer(PaintRef mask, const Matrix& matrix, bool alphaIsShape) {
  // Unlike a rejected color, a rejected mask becomes null, which removes the mask set before.
  if (mask && !isStencil(*mask)) mask = {};
  SomeMarks::SetAlphaServer(std::move(mask), matrix, alphaIsShape);
}

void OpaqueMarks::StartTransparencyGroup(const Rect&, ColorSpaceRef space, bool isolated, bool) {
  // The group itself is not recorded, but its space affects conversion. That space is not part of
  // the `Conversion` key, so the cached result is dropped here and at the end of the group.
  groupSpaces_.open(space, isolated);
  lastConversion_ = {};
  GSave();
}

void OpaqueMarks::EndTransparencyGroup() {
  groupSpaces_.close();
  lastConversion_ = {};
  GRestore();
}

/* Whether the space has the colorant All, or a spot color that the target prints on its own plate. */
bool OpaqueMarks::namesInk(const ColorSpace& space) const {
  static const auto& all = *new CTAVStringAtom("All");
  // An indexed color is an entry in a table of base colors, so the base names the inks.
  const ColorSpace& inks = space.family == ColorSpace::indexed ? *space.base : space;
  return std::ranges::any_of(inks.colorants, [&](const CTAVStringAtom& colorant) {
    return colorant == all || std::ranges::any_of(options_.spots, [&](const ColorSpaceRef& spot) {
             return spot->colorants[0] == colorant;
           });
  });
}

/* Records a mark, converting its constant color if needed. A color that overprints in the target is not
 * converted, because its color space decides which inks overprinting preserves. */
void OpaqueMarks::recordMark(const std::function<void()>& record) {
  const DrawingState& state = *drawingState();
  const PaintRef own = state.color;
  const auto* color = dynamic_cast<const ConstantPaint*>(own.get());
  if (!color || !matchesPictures_ || namesInk(*color->space) ||
      (state.overprint && has(FlatSettings::preserveOverprint)))
    return record();
  const Conversion conversion{own, state.intent, state.blackGeneration, state.undercolorRemoval};
  // The exchange stores the new key and compares the old one, so a run of marks with equal inputs
  // converts once. A cleared key has a null paint and cannot match.
  if (std::exchange(lastConversion_, conversion) != conversion) {
    ColorOptions options;
    takeColorOptions(state, options);
    lastMatch_ = ConstantPaint::make(options_.space, groupSpaces_.convert(*color, options_.space, options));
  }
  SomeMarks::SetColorServer(lastMatch_, {}, false);
  record();
  SomeMarks::SetColorServer(own, {}, false);
}

/* Whether a glyph can be visible. A string may have a million, nearly all of them beside the page. */
bool OpaqueMarks::isNearPage(const Path& outline, const Matrix& toUser) const {
  constexpr int margin = 100; /* for a stroke, in pixels */
  const double scale = options_.scale;
  const IntRect& area = options_.area;
  // The matrices apply from left to right: outline to user space, to page units, to pixels.
  const Rect box = boxOf(outline, toUser * drawingState()->matrix * Matrix{scale, 0, 0, scale, 0, 0});
  return box.x1 >= area.x0 - margin && box.x0 <= area.x1 + margin && box.y1 >= area.y0 - margin &&
         box.y0 <= area.y1 + margin;
}

/* Records a stroke, as an outline if the settings ask for that. A line of width 0 has no outline and stays a
 * stroke. */
void OpaqueMarks::recordStroke() {
  const DrawingState& state = *drawingState();
  // For example, a resolution of 720 and 2 pixels per unit give 10 dots per unit and a zoom of 5,
  // so 100 pixels span 500 dots.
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
  // The old path is cleared only after stroke() has read it through `state`.
  NewPath();
  uint32_t next = 0;
  // `chain.end` is one past the chain's last point: ends of 4 and 7 give points 0 to 3, then 4 to
  // 6.
  for (const Polygons::Chain& chain : outline.chains) {
    MoveTo(toUser->map(outline.points[next++]));
    while (next < chain.end) LineTo(toUser->map(outline.points[next++]));
    ClosePath();
  }
  // The qualified call bypasses mark(). The virtual Fill() would use up another mark index and
  // shift the selection for the rest of the page.
  DisplayListPort::Fill();
}

void OpaqueMarks::recordText(const TextList& texts, ShowMode mode, const Matrix& matrix) {
  // One run without a font sends the whole call to the plain recording, because it counts as one
  // mark.
  const bool haveOutlines =
      std::ranges::all_of(texts, [](const TextRef& text) { return text && text->font; });
  if (!has(FlatSettings::textAsOutlines) || !haveOutlines) return SomeMarks::recordText(texts, mode, matrix);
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
  // The fill has cleared the path, so it is drawn again. The stroke may itself become an outline.
  if (mode & showStroke) {
    drawPath(path, *this);
    recordStroke();
  }
}

}  // namespace tovk::graphics
