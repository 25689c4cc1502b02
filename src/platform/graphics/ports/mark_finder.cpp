/*
 * Follows the graphics state while a page is played into it, and turns each painting call into one
 * mark: a pixel box cut to the clip's box, and flags for how it can be painted. The state, the
 * open groups and the paint together decide the kind. Marks stay in painting order, and
 * marked-content groups are index ranges into them. A pattern is judged by playing its cell into a
 * nested finder, which shares the cache of results.
 */
#include "platform/graphics/ports/mark_finder.h"

namespace tovk::graphics {

bool isStencil(const Paint& mask) {
  const auto* image = dynamic_cast<const ImagePaint*>(&mask);
  return image && image->picture->parts.bitsPerPixel == 1;
}

/* ---- The colors of groups ---- */

void GroupSpaces::open(const ColorSpaceRef& space, bool isolated) {
  // Other groups push null, so that each `close` still removes exactly one entry.
  const bool isOwn = isolated && space && space->family <= ColorSpace::cmyk;
  spaces_.push_back(isOwn ? space : ColorSpaceRef());
}

std::vector<float> GroupSpaces::convert(const ConstantPaint& color, const ColorSpaceRef& target,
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
  // Innermost first: an RGB color in a CMYK group inside a gray group goes to CMYK, then gray,
  // then `target`. Only the first step starts from the exact values; later ones start from bytes.
  for (size_t i = spaces_.size(); i-- > 0;)
    if (spaces_[i]) convertTo(spaces_[i]);
  // Without a group space there is no detour through bytes, so the color keeps its precision.
  if (!from) return ConvertOneColor(color.space, target, color.values, options);
  convertTo(target);
  std::vector<float> values;
  for (int i = 0; i < target->NumColorComponents(); ++i)
    values.push_back(target->GetRange(i).atByte(pixel[i]));
  return values;
}

// For an RGB image on a CMYK page, a gray group gives true. An RGB or CMYK group alone gives
// false, as the colors then only make the step to the page's space.
bool GroupSpaces::change(ColorSpace::Family family, ColorSpace::Family target) const {
  return std::ranges::any_of(spaces_, [&](const ColorSpaceRef& space) {
    return space && space->family != family && space->family != target;
  });
}

/* ---- The port's calls ---- */

void MarkFinder::DrawImage(ImageRef image, const Matrix& matrix, uint32_t flags) {
  // Still adds a mark, so that marks and painting calls stay one to one. The empty kind is the
  // first of the enum, transparent.
  if (!image) return add({}, {});
  const TAVRef<ImagePaint> paint = ImagePaint::make(image, {}, 0);
  // A stencil is the mask through which the current color is painted; any other image is itself
  // the color.
  add((matrix * state().matrix).map(rectOf(image->parts.bounds)),
      flags & imageIsStencil ? kindOf(state().color.get(), paint.get())
                             : kindOf(paint.get(), state().mask.get()));
}

void MarkFinder::ShadingFill(PaintRef shading) {
  // A shading has no outline of its own, so it reaches as far as the clip.
  add(rectOf(state().clip.box), kindOf(shading.get(), state().mask.get()));
}

void MarkFinder::Show(const TextList& texts, ShowMode mode, const Matrix& matrix) {
  add(boundsOf(texts, matrix), kindOf(state().color.get(), state().mask.get()),
      mode & showStroke ? strokeReach() : 0);
}

void MarkFinder::TextClip(const TextList& texts) {
  if (const Rect box = boundsOf(texts, {}); !(box == Rect{})) clipTo(box);
}

/* The marks of a group that must be composited as a unit count as transparent. The page's own group has
 * nothing below it, so its opaque marks look the same even if they knock out others. */
void MarkFinder::StartTransparencyGroup(const Rect& bounds, ColorSpaceRef space, bool isolated,
                                        bool knockout) {
  const bool isPage = isolated && asOne_.empty() && marks.empty();
  // A group at half opacity is blended once as a whole, so its marks cannot be sent one by one.
  // Groups inside it inherit this. The state is read before the base class opens the group, since
  // it is the group itself that is painted with it.
  asOne_.push_back((knockout && !isPage) || !isNeutral() || state().mask ||
                   (!asOne_.empty() && asOne_.back()));
  // Must come before the base call, which moves `space` away.
  groupSpaces_.open(space, isolated);
  StatePort::StartTransparencyGroup(bounds, std::move(space), isolated, knockout);
}

void MarkFinder::EndTransparencyGroup() {
  if (!asOne_.empty()) asOne_.pop_back();
  groupSpaces_.close();
  StatePort::EndTransparencyGroup();
}

void MarkFinder::BeginGroup(const CTAVStringAtom&, CTAVContainer) {
  openGroups_.push_back(groups.size());
  // With three marks so far and two more before EndGroup, the range becomes 3 to 5. A sequence
  // that is never ended stays empty.
  groups.push_back({marks.size(), marks.size()});
}

// The tag is ignored: the sequence begun last ends first.
void MarkFinder::EndGroup(const CTAVStringAtom&) {
  if (openGroups_.empty()) return;
  groups[openGroups_.back()].end = marks.size();
  openGroups_.pop_back();
}

/* ---- What kind of mark it is ---- */

MarkFinder::Kind MarkFinder::kindOf(const Paint* color, const Paint* mask) const {
  if (!isNeutral() || (!asOne_.empty() && asOne_.back())) return Kind::transparent;
  if (color && !isOpaque(*color)) return Kind::transparent;
  const bool isPlain = !color || color->type == Paint::constant;
  // One color through a stencil can be painted directly; an image or shading through a mask
  // cannot.
  if (mask && !(isStencil(*mask) && isPlain)) return Kind::transparent;
  if (!isPlain && isChangedByGroups(*color)) return Kind::transparent;
  return isPlain ? Kind::plain : Kind::colorful;
}

/* Whether the colors of an image, shading or pattern look different inside the open groups. The target gets
 * such a mark in its own colors. Gray is left alone, so that scanned text stays sharp. */
bool MarkFinder::isChangedByGroups(const Paint& paint) const {
  // The last space in the chain of bases decides. A paint without a space counts as being in the
  // page's family.
  ColorSpace::Family family = paper_->family;
  for (const ColorSpace* space = paint.space.get(); space; space = space->base.get()) family = space->family;
  return family != ColorSpace::gray && groupSpaces_.change(family, paper_->family);
}

bool MarkFinder::isOpaque(const Paint& paint) const {
  if (const auto* constant = dynamic_cast<const ConstantPaint*>(&paint)) return constant->alpha() == 1;
  if (const auto* pattern = dynamic_cast<const PatternPaint*>(&paint)) return isOpaque(*pattern);
  if (paint.type == Paint::image) return !paint.space->HasAlpha();
  // Relies on the shading types being neighbours in the enum. Paints of other types count as not
  // opaque.
  return paint.type >= Paint::functionShading && paint.type <= Paint::latticeShading;
}

/* Whether the pattern paints only opaque marks that do not overprint. The result is cached per pattern.
 * Patterns nested more than four deep count as not opaque. */
bool MarkFinder::isOpaque(const PatternPaint& pattern) const {
  // The entry is false until the result is known, so a pattern that contains itself finds it and
  // the recursion ends.
  const auto [known, isNew] = cells_->try_emplace(&pattern, false);
  if (!isNew || depth_ >= 4) return known->second;
  // The area can be empty, because only the flags of these marks are read, not their boxes.
  const TAVRef<MarkFinder> finder = TAVMake<MarkFinder>(IntRect{}, paper_);
  finder->cells_ = cells_;
  finder->depth_ = depth_ + 1;
  pattern.parts.cell->PlayDisplayList(*finder);
  // True for a cell without marks.
  const bool opaque = std::all_of(finder->marks.begin(), finder->marks.end(),
                                  [](const Mark& mark) { return mark.opaque && !mark.overprints; });
  return (*cells_)[&pattern] = opaque && (!pattern.parts.underlying || isOpaque(*pattern.parts.underlying));
}

bool MarkFinder::isInked() const {
  const auto* color = dynamic_cast<const ConstantPaint*>(state().color.get());
  if (!color) return true;
  const std::vector<float> ink = ConvertOneColor(color->space, paper_, color->values, {});
  // Blank paper is no ink in CMYK, but full light in gray and RGB, where 0.999 still counts as
  // blank and 0.99 does not.
  const float none = paper_->family == ColorSpace::cmyk ? 0.0f : 1.0f;
  return std::any_of(ink.begin(), ink.end(), [&](float v) { return std::fabs(v - none) > 0.002f; });
}

/* ---- Where it lies ---- */

void MarkFinder::addPath(double reach) {
  add(boxOf(state().path, state().matrix), kindOf(state().color.get(), state().mask.get()), reach);
  // Painting uses up the path, so its box is taken first.
  NewPath();
}

void MarkFinder::add(Rect box, Kind kind, double reach) {
  // `reach` is in device pixels: 10 to 20 with a reach of 2 becomes 8 to 22, and a clip ending at
  // 15 leaves 8 to 15.
  box = {box.x0 - reach, box.y0 - reach, box.x1 + reach, box.y1 + reach};
  marks.push_back({pixelsOf(box) & state().clip.box, kind != Kind::transparent, kind == Kind::colorful,
                   state().overprint, isInked()});
}

double MarkFinder::strokeReach() const {
  const LineStyle& line = state().line;
  const Matrix& m = state().matrix;
  // A miter's tip lies at most half the line width times the limit from the path. The 1.5 covers
  // the corners of square caps, at about 1.41.
  const double corner = line.join == LineJoin::miter ? std::max(line.miterLimit, 1.5) : 1.5;
  // Width 4, miter limit 10 and scale 2 give 4 / 2 * 10 * 2 + 1 = 41 pixels. The added pixel gives
  // a line of width 0 some reach too.
  return line.width / 2 * corner * std::max(std::hypot(m.a, m.b), std::hypot(m.c, m.d)) + 1;
}

/* Returns the device bounds of the glyph outlines. */
Rect MarkFinder::boundsOf(const TextList& texts, const Matrix& matrix) {
  Path corners;
  for (const TextRef& text : texts) {
    if (!text || !text->font) continue;
    for (const Glyph& glyph : text->glyphs) {
      // Boxes are in ems, so one entry serves all text sizes. A glyph whose outline fails keeps an
      // empty box and is not tried again.
      const auto [known, isNew] = glyphs_.try_emplace({text->font, glyph.id});
      Path outline;
      if (isNew && text->font->outline(glyph.id, outline)) known->second = boxOf(outline, {});
      const Rect& box = known->second;
      // A glyph without an outline would otherwise stretch the bounds to its origin.
      if (box == Rect{}) continue;
      Path rectangle;
      rectangle.rect(box.x0, box.y0, box.x1, box.y1);
      // All four corners are mapped, since rotated text turns the box as well.
      corners.append(rectangle, text->glyphMatrix(glyph) * matrix);
    }
  }
  return boxOf(corners, state().matrix);
}

}  // namespace tovk::graphics
