#include "fonts/cff/charstring_writer.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "fonts/cff/charstring_operators.h"

namespace tovk {

using namespace charstring;

namespace {

bool isMove(uint8_t op) { return op == rmoveto || op == hmoveto || op == vmoveto; }
bool isChain(uint8_t op) { return op == hlineto || op == vlineto || op == vhcurveto || op == hvcurveto; }

}  // namespace

void writeCharstringNumber(ByteWriter& out, double value) {
  require(std::fabs(value) <= 32767, err::badFontProgram);
  const auto whole = static_cast<int32_t>(value);
  if (whole != value) {
    out.u8(255);
    out.u32(static_cast<uint32_t>(static_cast<int32_t>(std::round(value * 65536))));
  } else if (whole >= -107 && whole <= 107) {
    out.u8(static_cast<uint32_t>(whole + 139));
  } else if (std::abs(whole) <= 1131) {
    const uint32_t rest = static_cast<uint32_t>(std::abs(whole) - 108);
    out.u8((whole > 0 ? 247 : 251) + (rest >> 8));
    out.u8(rest);
  } else {
    out.u8(28);
    out.u16(static_cast<uint32_t>(whole));
  }
}

CharstringWriter::Wish CharstringWriter::Begin(const FontGlyphInfo& info) {
  info_ = &info;
  width_ = 0;
  body_.data.clear();
  at_ = {};
  open_ = false;
  pending_ = 0;
  operands_.clear();
  stems_.clear();
  hints_.assign(1, {0, {}});
  counters_.clear();
  return outline;
}

/* ---- The path ---- */

/* How far it is to a point. What cannot be written exactly is rounded, and counted from there on. */
GlyphPoint CharstringWriter::Step(GlyphPoint to) {
  const GlyphPoint by{std::round((to.x - at_.x) * 65536) / 65536, std::round((to.y - at_.y) * 65536) / 65536};
  at_ = {at_.x + by.x, at_.y + by.y};
  return by;
}

void CharstringWriter::Flush() {
  for (double operand : operands_) writeCharstringNumber(body_, operand);
  if (pending_) body_.u8(isChain(pending_) ? chain_ : pending_);
  operands_.clear();
  pending_ = 0;
}

void CharstringWriter::Room(size_t operands) {
  if (operands_.size() + operands > mostOperands) Flush();
}

void CharstringWriter::Pend(uint8_t op, std::initializer_list<double> operands) {
  Flush();
  pending_ = chain_ = op;
  operands_.insert(operands_.end(), operands);
}

/* To what is pending, which `op` takes the place of. */
void CharstringWriter::Add(uint8_t op, std::initializer_list<double> operands) {
  pending_ = op;
  operands_.insert(operands_.end(), operands);
}

void CharstringWriter::WriteNow(uint16_t op, std::initializer_list<double> operands) {
  Flush();
  for (double operand : operands) writeCharstringNumber(body_, operand);
  if (op >= 0x100) body_.u8(escape);
  body_.u8(op & 0xFF);
}

void CharstringWriter::Move(GlyphPoint to) {
  if (isMove(pending_)) { /* the last one led nowhere */
    if (pending_ != vmoveto) at_.x -= operands_.front();
    if (pending_ != hmoveto) at_.y -= operands_.back();
    operands_.clear();
    pending_ = 0;
  }
  const GlyphPoint by = Step(to);
  if (by.x == 0)
    Pend(vmoveto, {by.y});
  else if (by.y == 0)
    Pend(hmoveto, {by.x});
  else
    Pend(rmoveto, {by.x, by.y});
  open_ = true;
}

void CharstringWriter::Line(GlyphPoint to) {
  OpenPath();
  const GlyphPoint by = Step(to);
  Room(2);
  if (by.x == 0)
    pending_ == hlineto ? Add(vlineto, {by.y}) : Pend(vlineto, {by.y});
  else if (by.y == 0)
    pending_ == vlineto ? Add(hlineto, {by.x}) : Pend(hlineto, {by.x});
  else if (pending_ == rlineto)
    Add(rlineto, {by.x, by.y});
  else if (pending_ == rrcurveto)
    Add(rcurveline, {by.x, by.y}), Flush();
  else
    Pend(rlineto, {by.x, by.y});
}

void CharstringWriter::Curve(GlyphPoint p, GlyphPoint q, GlyphPoint r) {
  OpenPath();
  const GlyphPoint a = Step(p), b = Step(q), c = Step(r);
  Room(6);
  if (a.x != 0 && a.y != 0) {
    if (c.x == 0)
      Pend(vvcurveto, {a.x, a.y, b.x, b.y, c.y});
    else if (c.y == 0)
      Pend(hhcurveto, {a.y, a.x, b.x, b.y, c.x});
    else if (pending_ == rlineto)
      Add(rlinecurve, {a.x, a.y, b.x, b.y, c.x, c.y}), Flush();
    else if (pending_ == rrcurveto)
      Add(rrcurveto, {a.x, a.y, b.x, b.y, c.x, c.y});
    else
      Pend(rrcurveto, {a.x, a.y, b.x, b.y, c.x, c.y});
  } else if (a.x != 0) {
    if (c.x == 0)
      pending_ == vhcurveto ? Add(hvcurveto, {a.x, b.x, b.y, c.y}) : Pend(hvcurveto, {a.x, b.x, b.y, c.y});
    else if (c.y == 0)
      pending_ == hhcurveto ? Add(hhcurveto, {a.x, b.x, b.y, c.x}) : Pend(hhcurveto, {a.x, b.x, b.y, c.x});
    else if (pending_ == vhcurveto)
      Add(hvcurveto, {a.x, b.x, b.y, c.y, c.x}), Flush();
    else
      Pend(hvcurveto, {a.x, b.x, b.y, c.y, c.x}), Flush();
  } else {
    if (c.y == 0)
      pending_ == hvcurveto ? Add(vhcurveto, {a.y, b.x, b.y, c.x}) : Pend(vhcurveto, {a.y, b.x, b.y, c.x});
    else if (c.x == 0)
      pending_ == vvcurveto ? Add(vvcurveto, {a.y, b.x, b.y, c.y}) : Pend(vvcurveto, {a.y, b.x, b.y, c.y});
    else if (pending_ == hvcurveto)
      Add(vhcurveto, {a.y, b.x, b.y, c.x, c.y}), Flush();
    else
      Pend(vhcurveto, {a.y, b.x, b.y, c.x, c.y}), Flush();
  }
}

void CharstringWriter::Flex(double depth, const std::array<GlyphPoint, 6>& points) {
  OpenPath();
  const GlyphPoint start = at_;
  std::array<GlyphPoint, 6> d;
  for (size_t i = 0; i < 6; ++i) d[i] = Step(points[i]);
  const double acrossX = std::fabs(at_.x - d[5].x - start.x), acrossY = std::fabs(at_.y - d[5].y - start.y);
  const bool level = at_.y == start.y, upright = at_.x == start.x;
  if (depth == 50 && level && d[2].y == 0 && d[3].y == 0) {
    if (d[0].y == 0 && d[5].y == 0)
      WriteNow(hflex, {d[0].x, d[1].x, d[1].y, d[2].x, d[3].x, d[4].x, d[5].x});
    else
      WriteNow(hflex1, {d[0].x, d[0].y, d[1].x, d[1].y, d[2].x, d[3].x, d[4].x, d[4].y, d[5].x});
  } else if (depth == 50 && ((level && acrossX > acrossY) || (!level && upright && acrossY >= acrossX))) {
    WriteNow(flex1, {d[0].x, d[0].y, d[1].x, d[1].y, d[2].x, d[2].y, d[3].x, d[3].y, d[4].x, d[4].y,
                     level ? d[5].x : d[5].y});
  } else {
    WriteNow(flex, {d[0].x, d[0].y, d[1].x, d[1].y, d[2].x, d[2].y, d[3].x, d[3].y, d[4].x, d[4].y, d[5].x,
                    d[5].y, depth});
  }
}

void CharstringWriter::Accented(GlyphPoint offset, uint8_t base, uint8_t accent) {
  Flush();
  for (double value : {offset.x, offset.y}) writeCharstringNumber(body_, value);
  for (uint8_t code : {base, accent}) writeCharstringNumber(body_, code);
}

/* ---- Hints ---- */

std::optional<size_t> CharstringWriter::NumberOf(bool vertical, double edge, double otherEdge) {
  const double width = otherEdge - edge;
  if (width < 0 && width != -20 && width != -21)
    std::swap(edge, otherEdge); /* those two mark a single edge */
  auto key = [](const StemRecord& stem) { return std::tuple(stem.vertical, stem.edge, stem.otherEdge); };
  const StemRecord stem{vertical, edge, otherEdge, stems_.size()};
  auto place =
      std::lower_bound(stems_.begin(), stems_.end(), stem, [&](auto& a, auto& b) { return key(a) < key(b); });
  if (place != stems_.end() && key(*place) == key(stem)) return place->number;
  if (stems_.size() == mostStems) return std::nullopt;
  return stems_.insert(place, stem)->number;
}

void CharstringWriter::BeginHints() {
  if (!pending_ && hints_.size() > 1 && hints_.back().position == body_.data.size()) {
    hints_.back().mask.reset(); /* nothing was drawn with the last set */
    return;
  }
  Flush();
  hints_.push_back({body_.data.size(), {}});
}

void CharstringWriter::Stem(uint8_t flags, double edge, double otherEdge) {
  if (open_ ? (flags & stemNewHints) || stems_.empty() : (flags & stemNewHints) && !stems_.empty())
    BeginHints();
  const std::optional<size_t> found = NumberOf(flags & stemVertical, edge, otherEdge);
  if (!found) return; /* hints are of use, but not needed */
  const size_t number = *found;
  if (flags & (stemCounterOnly | stemCounterToo)) {
    if ((flags & stemNewCounters) || counters_.empty()) counters_.emplace_back();
    (flags & stemCounterToo ? counters_.front() : counters_.back()).set(number);
  }
  if (!(flags & stemCounterOnly)) hints_.back().mask.set(number);
}

/* At most 23 stems fit one operator; the first one takes what is over. */
void CharstringWriter::WriteStems(ByteWriter& out, bool vertical, bool masked, bool lastIsImplied) const {
  auto first =
      std::find_if(stems_.begin(), stems_.end(), [&](auto& stem) { return stem.vertical == vertical; });
  auto left = static_cast<size_t>(
      std::count_if(first, stems_.end(), [&](auto& stem) { return stem.vertical == vertical; }));
  while (left > 0) {
    const size_t count = (left - 1) % 23 + 1;
    double edge = 0;
    for (size_t i = 0; i < count; ++i, ++first) {
      writeCharstringNumber(out, first->edge - edge);
      writeCharstringNumber(out, first->otherEdge - first->edge);
      edge = first->otherEdge;
    }
    left -= count;
    if (left > 0 || !lastIsImplied) out.u8(vertical ? masked ? vstemhm : vstem : masked ? hstemhm : hstem);
  }
}

void CharstringWriter::WriteMask(ByteWriter& out, uint8_t op, const Mask& mask) const {
  out.u8(op);
  std::array<uint8_t, mostStems / 8> bytes{};
  for (size_t i = 0; i < stems_.size(); ++i)
    if (mask[stems_[i].number]) bytes[i / 8] |= static_cast<uint8_t>(0x80 >> i % 8);
  out.bytes(ByteSpan(bytes).first((stems_.size() + 7) / 8));
}

void CharstringWriter::End() {
  if (isMove(pending_)) {
    pending_ = 0;
    operands_.clear();
  }
  Flush();
  body_.u8(endchar);

  ByteWriter out;
  size_t copied = 0;
  if (!stems_.empty()) {
    Mask written; /* without a mask all stems count */
    for (size_t i = 0; i < stems_.size(); ++i) written.set(i);
    const bool masked =
        std::any_of(hints_.begin(), hints_.end(), [&](const HintSet& set) { return set.mask != written; });
    const bool maskFollows = !counters_.empty() || hints_[0].mask != written ||
                             (hints_.size() > 1 && hints_[1].position == 0 && hints_[1].mask != written);
    WriteStems(out, false, masked, false);
    WriteStems(out, true, masked, maskFollows);
    for (const Mask& group : counters_) WriteMask(out, cntrmask, group);
    for (const HintSet& set : hints_) {
      if (set.mask == written) continue;
      out.bytes(ByteSpan(body_.data).subspan(copied, set.position - copied));
      copied = set.position;
      WriteMask(out, hintmask, set.mask);
      written = set.mask;
    }
  }
  out.bytes(ByteSpan(body_.data).subspan(copied));
  Store(*info_, width_, std::move(out.data));
}

}  // namespace tovk
