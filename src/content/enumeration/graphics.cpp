/* The exported getters for the text and path handles of a content enumeration. */
#include "content/enumeration/handles.h"
#include "fonts/records/font.h"
#include "support/geometry/fixed.h"
#include "support/records.h"

using namespace tovk;

namespace {

// `fixed` must have room for as many values as the span holds.
void toFixed(std::span<const float> values, BXFixed* fixed) {
  for (const float value : values) *fixed++ = BXFloatToFixed(value);
}

/* Returns the current font, after telling it which resources its Type 3 glyphs may borrow. */
PDFont handOutFont(const IPMachine& machine) {
  const PDFont font = machine.state().text.font;
  // Written at every call, so the font keeps the resources of the context that handed it out last.
  font->ownerResources = machine.execContext().resources;
  return font;
}

const PathRecord& pathOf(PDPath path) {
  // The event carries only an index. The path itself is in the compiled content, and the reference
  // returned here points into it.
  const Operands& operands = checkedHandle(path, HandleType::path).event.operands;
  return operands.content().paths[operands.record()];
}

// Passes on as many points as the operator has: three for curveTo, two for the V and Y curves and
// the rectangle. The short curves are not expanded, so the client must supply the control point
// that V takes from the current point and Y from the end point.
bool reportSegment(Operator segment, const BXFixedPoint* p, const PathEnumMonitor& monitor,
                   void* clientData) {
  const auto call = [&](auto callback, auto... points) {
    return !callback || callback(points..., clientData);
  };
  switch (segment) {
    case Operator::moveTo: return call(monitor.moveToProc, p);
    case Operator::lineTo: return call(monitor.lineToProc, p);
    case Operator::curveTo: return call(monitor.curveToProc, p, p + 1, p + 2);
    case Operator::curveToV: return call(monitor.curveToVProc, p, p + 1);
    case Operator::curveToY: return call(monitor.curveToYProc, p, p + 1);
    case Operator::rectangle: return call(monitor.rectProc, p, p + 1);
    // Every other operator is reported as a closed subpath, and `p` is not read.
    default: return call(monitor.closePathProc);
  }
}

}  // namespace

void PDGraphicGetBBox(PDGraphic graphic, BXFixedRect* box) {
  edge([&] {
    // The type code is not checked, because the text, path and inline image handles are all a
    // PDGraphicRec and have a machine and an event.
    require(graphic && box);
    *box = boundsOf(graphic->machine, graphic->event);
  });
}

void PDGraphicGetCurrentMatrix(PDGraphic graphic, BXFixedMatrix* matrix) {
  edge([&] { required(matrix) = currentMatrixOf(required(graphic).machine); });
}

void PDGraphicGetState(PDGraphic graphic, PDGraphicStateRecord* out, int32_t size) {
  edge([&] {
    // The client must offer the whole record. The comparison respects the sign, so a size of -1 is
    // refused instead of turning into a huge number.
    require(out && std::cmp_greater_equal(size, sizeof *out));
    const IEGStateRec& state = required(graphic).machine.state();
    *out = {.ctm = currentMatrixOf(graphic->machine),
            .fillFamily = state.fill.space->Family(),
            .strokeFamily = state.stroke.space->Family(),
            .flatness = BXFloatToFixed(state.flatness),
            .lineCap = static_cast<int32_t>(state.lineCap),
            .dashPhase = BXFloatToFixed(state.dash.phase),
            .dashCount = std::min<int32_t>(state.dash.count, kPDGraphicDashes),
            .lineJoin = static_cast<int32_t>(state.lineJoin),
            .lineWidth = BXFloatToFixed(state.lineWidth),
            .miterLimit = BXFloatToFixed(state.miterLimit)};
    // Follows the assignment above, which resets the whole record and would wipe the colors. A
    // fixed number of values is copied however many components the space has, so the client must
    // go by the family.
    toFixed(std::span(state.fill.components).first(kPDGraphicColorValues), out->fillColor);
    toFixed(std::span(state.stroke.components).first(kPDGraphicColorValues), out->strokeColor);
    // Uses the count already limited to kPDGraphicDashes, so a longer pattern is cut off and
    // cannot overrun `dash`.
    toFixed(std::span(state.dash.lengths).first(out->dashCount), out->dash);
  });
}

void PDTextGetState(PDText text, PDTextStateRecord* out, int32_t size) {
  edge([&] {
    // A record that ends before `textMatrix` is accepted too, so the matrix is an optional last
    // part.
    require(out && std::cmp_greater_equal(size, offsetof(PDTextStateRecord, textMatrix)));
    const IPMachine& machine = checkedHandle(text, HandleType::text).machine;
    const TextParameters& state = machine.state().text;
    // The text matrix is the line matrix moved to the current position. If the line starts at (72,
    // 700) and text has advanced to (100, 700), only `e` changes, from 72 to 100.
    graphics::Matrix matrix = state.lineMatrix;
    matrix.e = state.position.x;
    matrix.f = state.position.y;
    const PDTextStateRecord record = {.font = handOutFont(machine),
                                      .charSpacing = BXFloatToFixed(state.charSpacing),
                                      .wordSpacing = BXFloatToFixed(state.wordSpacing),
                                      .horizontalScale = BXFloatToFixed(state.horizontalScale),
                                      .leading = BXFloatToFixed(state.leading),
                                      .rise = BXFloatToFixed(state.rise),
                                      .fontSize = BXFloatToFixed(state.fontSize),
                                      .renderMode = static_cast<int32_t>(state.renderMode),
                                      .textMatrix = toFixedMatrix(matrix)};
    // The record is completed before anything is handed over, so an error on the way leaves `out`
    // untouched.
    giveRecord(record, out, static_cast<size_t>(size));
  });
}

BXBool PDTextEnum(PDText text, PDStringEnumProc procedure, void* clientData) {
  return edge([&] {
    require(procedure);
    const IPMachine& machine = checkedHandle(text, HandleType::text).machine;
    const CompiledContent& content = text->event.operands.content();
    const TextRecord& record = content.texts[text->event.operands.record()];
    const PDFont font = handOutFont(machine);
    BXFixed adjustment = 0;
    for (const TextElement& element : content.elementsOf(record)) {
      // The number is in thousandths and moves against the writing direction, hence the factor
      // -0.001. With a horizontalScale of 1, -120 becomes 0.12. The font size is not included.
      if (element.followsNumber)
        adjustment = BXFloatToFixed(machine.state().text.horizontalScale * element.adjustment * -0.001);
      // An empty string in an array is not reported, but the number before it has been taken by
      // now. In [(A) -50 () (B)], B is therefore reported with 0.05. An empty string outside an
      // array is still reported.
      if (record.isArray && element.length == 0) continue;
      const std::string_view bytes = content.bytesOf(element);
      // The client must go by the length, as the bytes are a view into the content. If the
      // procedure returns false, the enumeration stops and returns false too.
      if (!procedure(font, bytes.data(), checkedCast<int32_t>(bytes.size()), adjustment, clientData))
        return false;
    }
    return true;
  });
}

void PDPathEnum(PDPath path, const PathEnumMonitor* monitor, void* clientData) {
  edge([&] {
    const PathRecord& record = pathOf(path);
    path->event.operands.content().EnumPathRecord(record, [&](Operator segment, const float* coordinates) {
      // Three points are enough for the longest segment, a curve with six coordinates. Closing a
      // path has none, so the array is then left unfilled and unread.
      BXFixedPoint points[3];
      for (int i = 0; i < coordinateCount(segment) / 2; ++i)
        points[i] = {BXFloatToFixed(coordinates[2 * i]), BXFloatToFixed(coordinates[2 * i + 1])};
      return reportSegment(segment, points, required(monitor), clientData);
    });
  });
}

uint32_t PDPathGetPaintOp(PDPath path) {
  // Pairs the interpreter's own flags with the public ones, so that the two sets of bits need not
  // agree.
  static constexpr std::pair<uint16_t, uint32_t> publicFlags[] = {
      {PathRecord::close, kPDPathClose}, {PathRecord::stroke, kPDPathStroke},
      {PathRecord::fill, kPDPathFill},   {PathRecord::eoFill, kPDPathEOFill},
      {PathRecord::clip, kPDPathClip},   {PathRecord::eoClip, kPDPathEOClip}};
  return edge([&] {
    // The flags add up: a path that is closed, filled and stroked gives all three public bits, and
    // one with none of the listed flags gives 0.
    uint32_t flags = 0;
    for (const auto& [own, given] : publicFlags)
      if (pathOf(path).flags & own) flags |= given;
    return flags;
  });
}
