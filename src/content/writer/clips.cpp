/* Writes clips. */
#include "content/writer/writer.h"

namespace tovk {
namespace {

bool isEndMarker(const ElementRef& element) {
  return element->type == kPDEEndContainer || element->type == kPDEEndGroup;
}

/* Puts what stands between a begin marker and its end marker into one container or group. */
ClipList foldMarkers(const ClipList& clip) {
  // Beginnings are kept as indices because growing `folded` may move its elements. An inner pair
  // closes first and erases only behind the outer beginning, so the outer index stays valid.
  // [path, begin, text, end] becomes [path, container(text)].
  Vector<ElementRef> folded;
  Vector<ptrdiff_t> beginnings;
  for (const ElementRef& element : clip.from(0)) {
    if (element->type == kPDEBeginContainer || element->type == kPDEBeginGroup)
      beginnings.push_back(std::ssize(folded));
    // An end marker with no open beginning is kept as an ordinary element, and so is a begin
    // marker that is never closed.
    if (!isEndMarker(element) || beginnings.empty()) {
      folded.push_back(element);
      continue;
    }
    const auto begin = folded.begin() + beginnings.back();
    beginnings.pop_back();
    const PDEMarkedContent* marked = asMarkedContent(**begin);
    // A container's end must close a container and a group's end a group; crossed pairs raise an
    // error.
    require((marked != nullptr) == (element->type == kPDEEndContainer));
    const ContentRef inside = newContent(Vector<ElementRef>(begin + 1, folded.end()));
    *begin =
        marked ? ElementRef(new PDEContainerRec(marked->mark, inside)) : ElementRef(new PDEGroupRec(inside));
    folded.erase(begin + 1, folded.end());
  }
  ClipList result;
  for (const ElementRef& element : folded) result = result.with(element);
  return result;
}

bool holdsPath(const PDEContentRec& content) {
  return !forEachLeaf(content.elements, [](PDEElementRec& element) { return element.type != kPDEPath; });
}

}  // namespace

/* Makes `clip` the clip in force. Closes the q levels of the present clip back to the prefix that both
 * share, then opens one level for each remaining element of `clip`. */
void PDEContentWriterState::setClip(PDEClip clip) {
  const ClipList none;
  const ClipList& wanted = clip ? clip->elements : none;
  // Lists with the same identity are the same clip, so the open levels already fit.
  if (wanted.identity() == clip_.identity()) return;
  size_t common = wanted.commonLength(clip_);
  Vector<ElementRef> added = wanted.from(common);
  // Each element gets its own q, which would separate a begin marker from its end. Folding stores
  // the result in the clip itself, so later calls start from the folded list. The folded elements
  // are new objects, so the shared prefix is measured again. A null clip adds nothing and cannot
  // get here.
  if (std::any_of(added.begin(), added.end(), isEndMarker)) {
    clip->elements = foldMarkers(wanted);
    common = wanted.commonLength(clip_);
    added = wanted.from(common);
  }
  // Element and state levels lie inside the clip levels, so their Q must come first. Going from
  // [A, B, C] to [A, D] then writes two Q and one q.
  if (common < clip_.size() || !added.empty()) closeStateLevel();
  for (size_t level = clip_.size(); level > common; --level) restore();
  for (const ElementRef& element : added) {
    save();
    writeClipElement(*element, {});
  }
  clip_ = wanted;
}

// Returns whether any element clipped. `|=` does not short-circuit, so the elements after the
// first clipping one are written too.
bool PDEContentWriterState::writeClipElements(const PDEContentRec* content, ClipNesting nesting) {
  bool clipped = false;
  if (!content) return clipped;
  for (const ElementRef& element : content->elements) clipped |= writeClipElement(*element, nesting);
  return clipped;
}

bool PDEContentWriterState::writeClipElement(PDEElementRec& element, ClipNesting nesting) {
  switch (element.type) {
    case kPDEPath: writeClipPath(static_cast<PDEPathRec&>(element)); return true;
    case kPDEText:
      writeText(static_cast<PDETextRec&>(element), TextUse::clip);
      // Text clips take effect at ET. Inside a text group ET is left to the group, so that the
      // shapes of all its texts add up to one clip.
      if (!nesting.inTextGroup) endText();
      return true;
    case kPDEPlace:
      if (nesting.inSequence) writePlace(asMarkedContent(element)->mark);
      return false;
    case kPDEBeginContainer: beginSequence(asMarkedContent(element)->mark); return false;
    case kPDEEndContainer: endSequence(); return false;
    case kPDEUnknown: return false;
    case kPDEContainer: {
      writeMark(asMarkedContent(element)->mark, "BMC ", "BDC ");
      const bool clipped = writeClipElements(element.innerContent(), {nesting.inTextGroup, true});
      // A container directly in a clip must contribute a clipping shape; one nested in another
      // container may hold only marks.
      require(clipped || nesting.inSequence);
      afterShowing().line("EMC ");
      return clipped;
    }
    case kPDEGroup: {
      // A group without paths shares one text object. A path would end that object, so a group
      // holding one opens none.
      const bool opensText = !nesting.inTextGroup && !holdsPath(required(element.innerContent()));
      if (opensText) beginText();
      require(
          writeClipElements(element.innerContent(), {nesting.inTextGroup || opensText, nesting.inSequence}));
      if (opensText) endText();
      return true;
    }
    default: BXRaise(err::badParameter);
  }
}

// Handles text that is painted and then becomes the next element's clip, by showing it once for
// both uses. Returns false before writing anything if the two do not fit together.
bool PDEContentWriterState::writeClippingText(const PDEElementRec& element, const PDEElementRec& next) {
  if (element.type != kPDEText || !next.clip) return false;
  const auto& text = static_cast<const PDETextRec&>(element);
  const ClipList before = text.clip ? text.clip->elements : ClipList();
  // The next clip must be this text's clip plus at least one element, and the first added element
  // must be the clipping text.
  const ClipList after = next.clip->elements.prefix(before.size() + 1);
  if (after.size() == before.size() || after.prefix(before.size()).identity() != before.identity())
    return false;
  const PDEText clipping = PDEObjectAs<PDETextRec>(after.at(before.size()));
  if (!clipping) return false;
  // The clipping runs must occur among the painted runs in the same order, but may skip some: a, c
  // matches a, b, c.
  size_t found = 0;
  for (const TextItemRef& run : text.runs)
    if (found < clipping->runs.size() && showSame(*run, *clipping->runs[found])) ++found;
  // In these cases painting might need a q of its own, and the matching Q would discard the new
  // clip.
  const bool mayNeedLevel =
      inheritsState_ || flags_ & kPDEContentToForm || penIsUnknown() || textStaysOpen_ || hasMaskMatrix(text);
  if (found < clipping->runs.size() || mayNeedLevel) return false;
  setClip(text.clip.get());
  save();
  // Keeps a `gs` between runs from ending the text object, which would apply the clip before all
  // runs are shown.
  textStaysOpen_ = true;
  writeText(text, TextUse::paint, clipping->runs);
  textStaysOpen_ = false;
  endText();
  // The q opened above now counts as the level of the added clip element, so the next `setClip`
  // finds it already in force.
  clip_ = after;
  return true;
}

/* Applies the path's matrix to the coordinates instead of writing `cm`. A `cm` could only be undone by Q,
 * which would also undo the clip. */
void PDEContentWriterState::writeClipPath(const PDEPathRec& path) {
  endText();
  const PDEDoubleMatrix matrix = path.exactMatrix();
  const int decimals = coordinateDecimals(identityMatrix);
  const auto writePoint = [&](PDEDoublePoint point) {
    for (double value : {point.x, point.y}) {
      // A coordinate of 32766.5 goes through fixed point; from 32767 on, values are written
      // directly, without decimals.
      if (std::fabs(value) < INT16_MAX)
        out_.fixed(BXFloatToFixed(value), decimals);
      else
        out_.number(value, 0);
    }
  };
  path.forEachExactSegment([&](PDEPathSegment segment, std::span<const double> operands) {
    const auto pair = [&](size_t i) { return PDEDoublePoint{operands[i], operands[i + 1]}; };
    if (segment != kPDERect) {
      for (size_t i = 0; i < operands.size(); i += 2) writePoint(matrix.map(pair(i)));
      out_.line(pathSegmentKinds[segment].contentOperator);
    } else if (matrix.b == 0 && matrix.c == 0) {
      writePoint(matrix.map(pair(0)));
      writePoint(matrix.mapVector(pair(2)));
      out_.line("re");
    } else {
      // Any other matrix may tilt the rectangle, so its four corners are mapped separately and
      // closed with `h`.
      const PDEDoublePoint size = pair(2);
      const std::pair<PDEDoublePoint, std::string_view> corners[] = {
          {{0, 0}, "m"}, {{size.x, 0}, "l"}, {size, "l"}, {{0, size.y}, "l"}};
      for (const auto& [corner, name] : corners) {
        writePoint(matrix.map(pair(0) + corner));
        out_.line(name);
      }
      out_.line("h");
    }
  });
  // `n` ends the path without painting it. The fill bit selects the nonzero winding rule, and its
  // absence the even-odd rule.
  out_.line(path.paintOp & kPDEFill ? "W n" : "W* n");
}

}  // namespace tovk
