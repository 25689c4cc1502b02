#include "platform/graphics/ports/page_marks.h"

#include <cstring>

#include "platform/graphics/ports/some_marks.h"

namespace tovk::graphics {
namespace {

/* A coarse grid over the page that records which cells hold marks. */
class MarkGrid {
 public:
  explicit MarkGrid(const IntRect& area)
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

template <class Kind>
TAVRef<DisplayListPort> pick(const DisplayListPort& page, TAVRef<Kind> marks) {
  page.PlayDisplayList(*marks);
  return marks;
}

/* Flags marks that overprint earlier marks as not opaque, so that they are rasterized together. */
void mixOverprintingMarks(std::vector<Mark>& marks, const IntRect& area) {
  MarkGrid earlier(area);
  for (Mark& mark : marks) {
    if (mark.overprints && earlier.touches(mark.box)) mark.opaque = false;
    if (mark.inked) earlier.add(mark.box);
  }
}

/* Assigns each mark to a layer in `layers.marks`, and puts the areas to rasterize in `layers.pictures`. */
void assignLayers(const std::vector<Mark>& marks, const IntRect& area, PageLayers& layers) {
  MarkGrid covering(area), pictured(area);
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
MarkSelection selectionOf(Layer layer, const PageLayers& layers, const std::vector<MarkGroup>& groups) {
  MarkSelection selection;
  std::vector<size_t> othersBefore = {0};
  for (const PageLayers::SortedMark& mark : layers.marks) {
    selection.marks.push_back(mark.layer == layer);
    othersBefore.push_back(othersBefore.back() + (mark.layer != layer));
  }
  for (const MarkGroup& group : groups)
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
    MarkSelection wanted = selectionOf(layer, layers, finder->groups);
    if (wanted.empty()) return {};
    return pick(page, TAVMake<OpaqueMarks>(std::move(wanted), finder, options, matchesPictures));
  };
  layers.below = opaqueLayer(Layer::below);
  layers.above = opaqueLayer(Layer::above);
  MarkSelection pictured = {.marks = selectionOf(Layer::above, layers, {}).marks};
  pictured.marks.flip();
  if (!layers.pictures.empty())
    layers.pictured = pick(page, TAVMake<SomeMarks>(std::move(pictured), isAdditive(*options.space)));
  return layers;
}

TAVRef<DisplayListPort> PageLayers::picturedIn(const IntRect& box) const {
  MarkSelection wanted;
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
