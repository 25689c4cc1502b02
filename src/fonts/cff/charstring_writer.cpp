/*
 * Encodes one glyph, received as callbacks between Begin() and End(), as a compact charstring.
 * Path segments become rounded deltas, held in operands_ under a pending operator until nothing
 * more can extend it; flush() then moves them to body_. Stems and hint masks are collected apart,
 * each mask with the offset in body_ where it takes effect. Stems may still arrive during drawing,
 * so only End() can write them, weave the masks into the body and call Store().
 */
#include "fonts/cff/charstring_writer.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "fonts/cff/numbers.h"

namespace tovk {

using namespace charstring;

namespace {

constexpr size_t stemsPerOperator = (mostOperands - 1) / 2; /* leaves room for the width */

bool isMove(uint8_t op) { return op == rmoveto || op == hmoveto || op == vmoveto; }
bool isChain(uint8_t op) { return op == hlineto || op == vlineto || op == vhcurveto || op == hvcurveto; }

}  // namespace

void writeCharstringNumber(ByteWriter& out, double value) {
  // NaN fails this test too, so the cast below is defined. The limit also keeps the scaled 16.16
  // value within 32 bits.
  requireFont(std::fabs(value) <= INT16_MAX);
  const auto whole = static_cast<int32_t>(value);
  if (whole != value) {
    out.u8(fixedPrefix);
    out.u32(static_cast<uint32_t>(static_cast<int32_t>(std::round(value * fixedOne))));
  } else {
    cffNumbers::writeInteger(out, whole);
  }
}

CharstringWriter::Extent CharstringWriter::Begin(const FontGlyphInfo& info) {
  info_ = &info;
  width_ = 0;
  body_.data.clear();
  current_ = {};
  open_ = false;
  pending_ = 0;
  operands_.clear();
  stems_.clear();
  hints_.assign(1, {0, {}});
  counters_.clear();
  return outline;
}

/* ---- The path ---- */

/* Returns the delta from the current point to `to`, rounded to 16.16. The current point moves by the
 * rounded delta, so that errors do not add up. */
GlyphPoint CharstringWriter::deltaTo(GlyphPoint to) {
  const GlyphPoint by{std::round((to.x - current_.x) * fixedOne) / fixedOne,
                      std::round((to.y - current_.y) * fixedOne) / fixedOne};
  current_ = {current_.x + by.x, current_.y + by.y};
  return by;
}

void CharstringWriter::flush() {
  for (double operand : operands_) writeCharstringNumber(body_, operand);
  // In a chain, pending_ is the operator of the last segment, but the first one must be written:
  // 10 across, then 20 up gives 10 20 hlineto, although vlineto is pending.
  if (pending_) body_.u8(isChain(pending_) ? chain_ : pending_);
  operands_.clear();
  pending_ = 0;
}

void CharstringWriter::makeRoom(size_t operands) {
  // A flush leaves pending_ at 0, so callers must make room before they compare pending_ with an
  // operator they could extend.
  if (operands_.size() + operands > mostOperands) flush();
}

void CharstringWriter::beginOperator(uint8_t op, std::initializer_list<double> operands) {
  flush();
  pending_ = chain_ = op;
  operands_.insert(operands_.end(), operands);
}

/* Appends to the pending operands; `op` replaces the pending operator. */
void CharstringWriter::extendOperator(uint8_t op, std::initializer_list<double> operands) {
  pending_ = op;
  operands_.insert(operands_.end(), operands);
}

// In chains `previous` is the other direction: a vertical line extends a pending hlineto, but
// after another vertical line it begins a new vlineto.
void CharstringWriter::appendAfter(uint8_t previous, uint8_t op, std::initializer_list<double> operands) {
  if (pending_ == previous) return extendOperator(op, operands);
  beginOperator(op, operands);
}

void CharstringWriter::writeOperator(uint16_t op, std::initializer_list<double> operands) {
  flush();
  for (double operand : operands) writeCharstringNumber(body_, operand);
  if (op >= firstEscaped) body_.u8(escape);
  body_.u8(op & 0xFF);
}

void CharstringWriter::Move(GlyphPoint to) {
  /* Two moves in a row: drop the pending move, and restore the current point from before it. */
  if (isMove(pending_)) {
    // From (0, 0), a move to (10, 5) and then one to (10, 0) leave only 10 hmoveto. A move that
    // was already flushed is not undone.
    if (pending_ != vmoveto) current_.x -= operands_.front();
    if (pending_ != hmoveto) current_.y -= operands_.back();
    operands_.clear();
    pending_ = 0;
  }
  const GlyphPoint by = deltaTo(to);
  if (by.x == 0)
    beginOperator(vmoveto, {by.y});
  else if (by.y == 0)
    beginOperator(hmoveto, {by.x});
  else
    beginOperator(rmoveto, {by.x, by.y});
  open_ = true;
}

void CharstringWriter::Line(GlyphPoint to) {
  openPath();
  const GlyphPoint by = deltaTo(to);
  makeRoom(2);
  if (by.x == 0) return appendAfter(hlineto, vlineto, {by.y});
  if (by.y == 0) return appendAfter(vlineto, hlineto, {by.x});
  if (pending_ != rrcurveto) return appendAfter(rlineto, rlineto, {by.x, by.y});
  extendOperator(rcurveline, {by.x, by.y});
  flush();
}

/* Chooses the shortest operator for the curve. The branches that reach the final flush() have written a
 * form that no further segment can extend. */
void CharstringWriter::Curve(GlyphPoint p, GlyphPoint q, GlyphPoint r) {
  openPath();
  const GlyphPoint a = deltaTo(p), b = deltaTo(q), c = deltaTo(r);
  makeRoom(6);
  if (a.x != 0 && a.y != 0) {
    // The extra operand of vvcurveto and hhcurveto is allowed only before the first curve, so both
    // begin a new operator, which later curves can extend.
    if (c.x == 0) return beginOperator(vvcurveto, {a.x, a.y, b.x, b.y, c.y});
    if (c.y == 0) return beginOperator(hhcurveto, {a.y, a.x, b.x, b.y, c.x});
    if (pending_ != rlineto) return appendAfter(rrcurveto, rrcurveto, {a.x, a.y, b.x, b.y, c.x, c.y});
    extendOperator(rlinecurve, {a.x, a.y, b.x, b.y, c.x, c.y});
  } else if (a.x != 0) {
    if (c.x == 0) return appendAfter(vhcurveto, hvcurveto, {a.x, b.x, b.y, c.y});
    if (c.y == 0) return appendAfter(hhcurveto, hhcurveto, {a.x, b.x, b.y, c.x});
    // The curve ends at a slant. Its fifth operand is allowed only on the last curve of a chain,
    // hence the flush below.
    appendAfter(vhcurveto, hvcurveto, {a.x, b.x, b.y, c.y, c.x});
  } else {
    if (c.y == 0) return appendAfter(hvcurveto, vhcurveto, {a.y, b.x, b.y, c.x});
    if (c.x == 0) return appendAfter(vvcurveto, vvcurveto, {a.y, b.x, b.y, c.y});
    appendAfter(hvcurveto, vhcurveto, {a.y, b.x, b.y, c.x, c.y});
  }
  flush();
}

void CharstringWriter::Flex(double depth, const std::array<GlyphPoint, 6>& points) {
  openPath();
  const GlyphPoint start = current_;
  std::array<GlyphPoint, 6> d;
  for (size_t i = 0; i < 6; ++i) d[i] = deltaTo(points[i]);
  // The distances covered by the first five deltas. A reader of flex1 compares them to tell
  // whether the last operand is x or y, with y on a tie, and returns the other coordinate to its
  // start.
  const double acrossX = std::fabs(current_.x - d[5].x - start.x),
               acrossY = std::fabs(current_.y - d[5].y - start.y);
  const bool level = current_.y == start.y, upright = current_.x == start.x;
  if (depth == standardFlexDepth && level && d[2].y == 0 && d[3].y == 0) {
    if (d[0].y == 0 && d[5].y == 0)
      writeOperator(hflex, {d[0].x, d[1].x, d[1].y, d[2].x, d[3].x, d[4].x, d[5].x});
    else
      writeOperator(hflex1, {d[0].x, d[0].y, d[1].x, d[1].y, d[2].x, d[3].x, d[4].x, d[4].y, d[5].x});
  } else if (depth == standardFlexDepth &&
             ((level && acrossX > acrossY) || (!level && upright && acrossY >= acrossX))) {
    // If the first five deltas add up to (80, 5) and the flex ends at (100, 0) from its start, the
    // last operand is 20 and the reader derives -5 for y.
    writeOperator(flex1, {d[0].x, d[0].y, d[1].x, d[1].y, d[2].x, d[2].y, d[3].x, d[3].y, d[4].x, d[4].y,
                          level ? d[5].x : d[5].y});
  } else {
    writeOperator(flex, {d[0].x, d[0].y, d[1].x, d[1].y, d[2].x, d[2].y, d[3].x, d[3].y, d[4].x, d[4].y,
                         d[5].x, d[5].y, depth});
  }
}

void CharstringWriter::Accented(GlyphPoint offset, uint8_t base, uint8_t accent) {
  // The four operands must directly precede the endchar that End() adds, which then draws both
  // components, so no path may follow this call.
  flush();
  for (double value : {offset.x, offset.y}) writeCharstringNumber(body_, value);
  for (uint8_t code : {base, accent}) writeCharstringNumber(body_, code);
}

/* ---- Hints ---- */

std::optional<size_t> CharstringWriter::findOrAddStem(bool vertical, double edge, double otherEdge) {
  const double width = otherEdge - edge;
  constexpr double topEdgeHint = -20, bottomEdgeHint = -21;
  // Reversed edges are swapped, so 100, 40 becomes 40, 100. Widths of exactly -20 and -21 mark a
  // hint for a single edge and must keep their sign.
  if (width < 0 && width != topEdgeHint && width != bottomEdgeHint) std::swap(edge, otherEdge);
  auto key = [](const StemRecord& stem) { return std::tuple(stem.vertical, stem.edge, stem.otherEdge); };
  const StemRecord stem{vertical, edge, otherEdge, stems_.size()};
  auto place =
      std::lower_bound(stems_.begin(), stems_.end(), stem, [&](auto& a, auto& b) { return key(a) < key(b); });
  // The key leaves out the number, so a repeated stem is found under its first number, even when
  // the list is full.
  if (place != stems_.end() && key(*place) == key(stem)) return place->number;
  if (stems_.size() == mostStems) return std::nullopt;
  // Inserting shifts the stems behind it, but their numbers stay, so masks that are already set
  // remain valid.
  return stems_.insert(place, stem)->number;
}

void CharstringWriter::beginHints() {
  if (!pending_ && hints_.size() > 1 && hints_.back().position == body_.data.size()) {
    hints_.back().mask.reset(); /* nothing was drawn with the last hint set, so reuse it */
    return;
  }
  flush();
  hints_.push_back({body_.data.size(), {}});
}

void CharstringWriter::Stem(uint8_t flags, double edge, double otherEdge) {
  // On an open path the first stem also begins a set, so that it does not apply to what is already
  // drawn. Before that, the flag matters only if stems exist.
  if (open_ ? (flags & stemNewHints) || stems_.empty() : (flags & stemNewHints) && !stems_.empty())
    beginHints();
  const std::optional<size_t> found = findOrAddStem(flags & stemVertical, edge, otherEdge);
  if (!found) return; /* too many stems; the glyph can be drawn without this one */
  const size_t number = *found;
  // A stemCounterToo stem joins the first group and is an ordinary hint as well; a stemCounterOnly
  // stem joins the latest group and stays out of the hint mask.
  if (flags & (stemCounterOnly | stemCounterToo)) {
    if ((flags & stemNewCounters) || counters_.empty()) counters_.emplace_back();
    (flags & stemCounterToo ? counters_.front() : counters_.back()).set(number);
  }
  if (!(flags & stemCounterOnly)) hints_.back().mask.set(number);
}

/* Writes the horizontal or the vertical stems. If they need several operators, each operator takes
 * stemsPerOperator stems, except the first, which takes the rest. `lastIsImplied` omits the last operator,
 * because a hintmask or cntrmask that follows implies it. */
void CharstringWriter::writeStems(ByteWriter& out, bool vertical, bool masked, bool lastIsImplied) const {
  auto first =
      std::find_if(stems_.begin(), stems_.end(), [&](auto& stem) { return stem.vertical == vertical; });
  auto left = static_cast<size_t>(
      std::count_if(first, stems_.end(), [&](auto& stem) { return stem.vertical == vertical; }));
  while (left > 0) {
    // With 23 stems to an operator, 30 stems are written as 7 and then 23.
    const size_t count = (left - 1) % stemsPerOperator + 1;
    double edge = 0;
    for (size_t i = 0; i < count; ++i) {
      const StemRecord& stem = *first++;
      writeCharstringNumber(out, stem.edge - edge);
      writeCharstringNumber(out, stem.otherEdge - stem.edge);
      edge = stem.otherEdge;
    }
    left -= count;
    if (left > 0 || !lastIsImplied) out.u8(vertical ? masked ? vstemhm : vstem : masked ? hstemhm : hstem);
  }
}

void CharstringWriter::writeMask(ByteWriter& out, uint8_t op, const Mask& mask) const {
  out.u8(op);
  std::array<uint8_t, mostStems / 8> bytes{};
  // Mask bits follow the sorted order of stems_, highest bit first, so numbers are translated
  // here. With ten stems, the last one sets 0x40 in the second byte.
  for (size_t i = 0; i < stems_.size(); ++i)
    if (mask[stems_[i].number]) bytes[i / 8] |= static_cast<uint8_t>(0x80 >> i % 8);
  out.bytes(ByteSpan(bytes).first((stems_.size() + 7) / 8));
}

void CharstringWriter::End() {
  if (isMove(pending_)) {
    pending_ = 0;
    operands_.clear();
  }
  flush();
  body_.u8(endchar);

  ByteWriter out;
  size_t copied = 0;
  if (!stems_.empty()) {
    Mask written; /* the stems in effect so far; before the first hintmask, all of them */
    for (size_t i = 0; i < stems_.size(); ++i) written.set(i);
    const bool masked =
        std::any_of(hints_.begin(), hints_.end(), [&](const HintSet& set) { return set.mask != written; });
    // True if a mask directly follows the stems. Only the first two sets can have position 0,
    // because beginHints() reuses the second while nothing is drawn.
    const bool maskFollows = !counters_.empty() || hints_[0].mask != written ||
                             (hints_.size() > 1 && hints_[1].position == 0 && hints_[1].mask != written);
    writeStems(out, false, masked, false);
    writeStems(out, true, masked, maskFollows);
    for (const Mask& group : counters_) writeMask(out, cntrmask, group);
    for (const HintSet& set : hints_) {
      // A set equal to the one in effect needs no mask; its part of the body is copied with the
      // next piece.
      if (set.mask == written) continue;
      out.bytes(ByteSpan(body_.data).subspan(copied, set.position - copied));
      copied = set.position;
      writeMask(out, hintmask, set.mask);
      written = set.mask;
    }
  }
  out.bytes(ByteSpan(body_.data).subspan(copied));
  Store(*info_, width_, std::move(out.data));
}

}  // namespace tovk
