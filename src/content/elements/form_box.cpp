#include "content/elements/form_box.h"

#include "content/elements/path.h"
#include "content/elements/text/text.h"
#include "content/parser/parse.h"

namespace tovk {
namespace {

using Boxes = Set<std::array<BXFixed, 4>>;

std::array<BXFixed, 4> keyOf(const BXFixedRect& box) { return {box.left, box.top, box.right, box.bottom}; }

bool isInside(const BXFixedRect& box, const BXFixedRect& outer) {
  return isInsideOut(box) || (box.left >= outer.left && box.right <= outer.right &&
                              box.bottom >= outer.bottom && box.top <= outer.top);
}

/* Returns what the element may paint. For text this is more than its bounding box, since fonts may state a
 * box that is too small. */
BXFixedRect reachOf(PDEElementRec& element) {
  BXFixedRect box = element.bbox();
  if (const PDEText text = PDEObjectAs<PDETextRec>(&element))
    for (const TextItemRef& run : text->runs)
      box = unite(box, PDETextItemGetBBox({*run, 0, run->codes.size()}, kPDETextGetBounds | textCoversLine));
  return box;
}

/* Adds the boxes of the elements that the form has now, as far as its stream can be parsed. */
void addPresentBoxes(const PDEFormRec& form, Boxes& boxes) {
  unlessDamaged([&] {
    const ContentRef present = parseInheriting(form.kelObj(), form.xObject->resources(), form.inherited);
    forEachLeaf(present->elements,
                [&](PDEElementRec& element) { return boxes.insert(keyOf(reachOf(element))), true; });
  });
}

/* Adds `box` to the elements' clips. Elements that share a clip go on sharing one. */
void clipTo(const PDEDoubleRect& box, const Vector<ElementRef>& elements) {
  const auto outline = PDEObjectCreate<PDEPathRec>();
  outline->data = {kPDERect, 0, 0, fixedOne, fixedOne};
  outline->matrix = {box.width(), 0, 0, box.height(), box.x0, box.y0};
  outline->paintOp = kPDEFill;
  HashMap<const void*, ClipRef> narrowed;
  for (const ElementRef& element : elements) {
    const ClipList before = element->clip ? element->clip->elements : ClipList();
    ClipRef& clip = narrowed[before.identity()];
    if (!clip) clip = PDEObjectCreate<PDEClipRec>(before.with(ElementRef(outline.get())));
    element->clip = clip;
  }
}

}  // namespace

std::optional<PDEDoubleRect> boxForContent(const PDEFormRec& form, const PDEContentRec& content) {
  const PDEDoubleRect stated =
      PDEKelArrayToRect(entryOf(form.kelObj(), atoms::BBox)).value_or(PDEDoubleRect{});
  const BXFixedRect old = toFixedRect(stated);
  Vector<ElementRef> beyond;
  forEachLeaf(content.elements, [&](PDEElementRec& element) {
    if (!isInside(reachOf(element), old)) beyond.emplace_back(&element);
    return true;
  });
  if (beyond.empty()) return std::nullopt;

  /* An empty BBox does not crop, but was never set. */
  const bool crops = old.left < old.right && old.bottom < old.top;
  Boxes& cropped = form.xObject->croppedBoxes;
  Boxes known = std::exchange(cropped, {});
  if (crops) addPresentBoxes(form, known);
  BXFixedRect added = emptyBox;
  Vector<ElementRef> kept;
  for (const ElementRef& element : beyond) {
    const BXFixedRect reach = reachOf(*element);
    if (!known.contains(keyOf(reach))) {
      added = unite(added, reach);
      continue;
    }
    kept.push_back(element);
    cropped.insert(keyOf(reach));
  }
  if (isInsideOut(added)) return std::nullopt;
  const PDEDoubleRect more = toRect(added);
  if (!crops) return more;
  clipTo(stated, kept);
  return PDEDoubleRect{std::min(stated.x0, more.x0), std::min(stated.y0, more.y0),
                       std::max(stated.x1, more.x1), std::max(stated.y1, more.y1)};
}

}  // namespace tovk
