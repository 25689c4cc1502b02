#include "fonts/cff/charstring_reader.h"

#include <algorithm>
#include <cmath>

#include "fonts/cff/charstring_operators.h"
#include "support/limits.h"

namespace tovk {

using namespace charstring;

namespace {

void check(bool condition) { require(condition, err::badFontProgram); }

constexpr size_t mostStems = 96;
constexpr double farthest = 32767; /* coordinates are 16 bits wide */

class Interpreter {
 public:
  Interpreter(const T2ParseParams& params, GlyphCallbacks& glyph, bool widthOnly)
      : params_(params), glyph_(glyph), widthOnly_(widthOnly) {}

  /* Runs to the end of the routine; true when the glyph is done. */
  bool Run(ByteSpan code, int depth) {
    check(depth <= limits::charstringNesting);
    ByteReader reader(code);
    while (reader.left() > 0) {
      const uint8_t byte = reader.u8();
      check(++steps_ <= limits::charstringSteps);
      if (byte >= 32 || byte == 28) {
        Push(Operand(byte, reader));
        continue;
      }
      const uint16_t op = byte == escape ? static_cast<uint16_t>(0x100 + reader.u8()) : byte;
      if (op == return_) return false;
      if (op == callsubr || op == callgsubr) {
        if (Run(Subroutine(op == callsubr ? params_.localSubrs : params_.globalSubrs), depth + 1))
          return true;
      } else if (!Calculate(op)) {
        if (Execute(op, reader)) return true;
        count_ = 0;
      }
    }
    return false;
  }

  /* The width of a glyph whose program never told it. */
  void Finish() { TakeWidth(1); }
  uint32_t steps() const { return steps_; }

 private:
  struct Stem {
    double edge, otherEdge;
    uint8_t flags;
  };
  using Mask = std::array<uint8_t, mostStems / 8>;

  /* ---- Operands ---- */

  static double Operand(uint8_t byte, ByteReader& reader) {
    if (byte == 28) return reader.i16();
    if (byte <= 246) return byte - 139;
    if (byte <= 250) return (byte - 247) * 256 + reader.u8() + 108;
    if (byte <= 254) return -(byte - 251) * 256 - reader.u8() - 108;
    return static_cast<int32_t>(reader.u32()) / 65536.0;
  }
  void Push(double value) {
    check(count_ < mostOperands);
    stack_[count_++] = value;
  }
  double Pop() {
    check(count_ > 0);
    return stack_[--count_];
  }
  void Need(size_t operands) const { check(count_ >= operands); }

  ByteSpan Subroutine(const CffIndex& subrs) {
    const int bias = subrs.size() < 1240 ? 107 : subrs.size() < 33900 ? 1131 : 32768;
    const int64_t number = int64_t{saturate<int32_t>(Pop())} + bias;
    check(number >= 0);
    return subrs[static_cast<size_t>(number)];
  }

  /* Arithmetic, which leaves its result on the stack; false for other operators. */
  bool Calculate(uint16_t op) {
    auto unary = [&](auto f) { Push(f(Pop())); };
    auto binary = [&](auto f) {
      const double b = Pop(), a = Pop();
      Push(f(a, b));
    };
    switch (op) {
      case and_: binary([](double a, double b) { return a != 0 && b != 0; }); break;
      case or_: binary([](double a, double b) { return a != 0 || b != 0; }); break;
      case not_: unary([](double a) { return a == 0; }); break;
      case abs_: unary([](double a) { return std::fabs(a); }); break;
      case add: binary([](double a, double b) { return a + b; }); break;
      case sub: binary([](double a, double b) { return a - b; }); break;
      case div: binary([](double a, double b) { return a / b; }); break;
      case neg: unary([](double a) { return -a; }); break;
      case eq: binary([](double a, double b) { return a == b; }); break;
      case mul: binary([](double a, double b) { return a * b; }); break;
      case sqrt_: unary([](double a) { return check(a >= 0), std::sqrt(a); }); break;
      case drop: Pop(); break;
      case dup: Need(1), Push(stack_[count_ - 1]); break;
      case exch: Need(2), std::swap(stack_[count_ - 1], stack_[count_ - 2]); break;
      case random: seed_ = seed_ * 1103515245 + 12345, Push(((seed_ >> 16 & 0x7FFF) + 1) / 32768.0); break;
      case put: {
        const auto place = saturate<int32_t>(Pop());
        check(place >= 0 && place < 32);
        transient_[static_cast<size_t>(place)] = Pop();
        break;
      }
      case get: {
        const auto place = saturate<int32_t>(Pop());
        check(place >= 0 && place < 32);
        Push(transient_[static_cast<size_t>(place)]);
        break;
      }
      case ifelse: {
        const double s = Pop(), r = Pop(), q = Pop(), p = Pop();
        Push(r <= s ? p : q);
        break;
      }
      case index: {
        const auto depth = static_cast<size_t>(std::max(saturate<int32_t>(Pop()), 0));
        check(depth < count_);
        Push(stack_[count_ - 1 - depth]);
        break;
      }
      case roll: {
        const auto by = saturate<int32_t>(Pop()), size = saturate<int32_t>(Pop());
        check(size >= 0 && static_cast<size_t>(size) <= count_);
        if (size == 0) break;
        double* end = stack_.data() + count_;
        std::rotate(end - size, end - (by % size + size) % size, end);
        break;
      }
      case countersAsGiven: countersAsGiven_ = true; break;
      default: return false;
    }
    return true;
  }

  /* ---- The width ---- */

  /* It stands in front of the first operands, whose number is then one more than it should be. Answers how
   * many operands it takes. */
  size_t TakeWidth(size_t oddCount) {
    if (widthTaken_) return 0;
    widthTaken_ = true;
    const bool given = count_ > 0 && count_ % 2 == oddCount;
    if (std::exchange(widthTold_, true)) return given;
    const double width = given ? params_.nominalWidth + stack_[0] : params_.defaultWidth;
    check(std::fabs(width) <= farthest);
    glyph_.Width(width);
    return given;
  }

  /* ---- Everything else; true when the glyph is done ---- */

  bool Execute(uint16_t op, ByteReader& reader) {
    switch (op) {
      case hstem:
      case hstemhm:
      case vstem:
      case vstemhm: {
        const size_t first = TakeWidth(1);
        AddStems(op == vstem || op == vstemhm, first);
        break;
      }
      case hintmask:
      case cntrmask: TakeMask(op == hintmask, reader); break;
      case rmoveto: Need(2), TakeWidth(1), Move(stack_[count_ - 2], stack_[count_ - 1]); break;
      case hmoveto: Need(1), TakeWidth(0), Move(stack_[count_ - 1], 0); break;
      case vmoveto: Need(1), TakeWidth(0), Move(0, stack_[count_ - 1]); break;
      case endchar: EndGlyph(); return true;
      case dotsection: break;
      default: Draw(op);
    }
    return widthOnly_ && widthTold_;
  }

  GlyphPoint Advance(double dx, double dy) {
    at_ = {at_.x + dx, at_.y + dy};
    check(std::fabs(at_.x) <= farthest && std::fabs(at_.y) <= farthest);
    return at_;
  }
  void Line(double dx, double dy) { glyph_.Line(Advance(dx, dy)); }
  void Curve(double dx1, double dy1, double dx2, double dy2, double dx3, double dy3) {
    const GlyphPoint a = Advance(dx1, dy1), b = Advance(dx2, dy2);
    glyph_.Curve(a, b, Advance(dx3, dy3));
  }
  void Flex(double depth, const std::array<double, 12>& d) {
    std::array<GlyphPoint, 6> points;
    for (size_t i = 0; i < 6; ++i) points[i] = Advance(d[2 * i], d[2 * i + 1]);
    glyph_.Flex(depth, points);
  }

  void Draw(uint16_t op) {
    const double* a = stack_.data();
    size_t i = 0;
    const size_t n = count_;
    switch (op) {
      case rlineto:
        for (Need(2); i + 2 <= n; i += 2) Line(a[i], a[i + 1]);
        break;
      case hlineto:
      case vlineto:
        Need(1);
        for (bool horizontal = op == hlineto; i < n; ++i, horizontal = !horizontal)
          horizontal ? Line(a[i], 0) : Line(0, a[i]);
        break;
      case rrcurveto:
      case rcurveline:
        for (Need(op == rrcurveto ? 6 : 8); i + 6 <= n; i += 6)
          Curve(a[i], a[i + 1], a[i + 2], a[i + 3], a[i + 4], a[i + 5]);
        if (op == rcurveline && i + 2 <= n) Line(a[i], a[i + 1]);
        break;
      case rlinecurve:
        for (Need(8); i + 6 < n; i += 2) Line(a[i], a[i + 1]);
        if (i + 6 <= n) Curve(a[i], a[i + 1], a[i + 2], a[i + 3], a[i + 4], a[i + 5]);
        break;
      case vvcurveto:
      case hhcurveto: {
        Need(4);
        double across = n % 4 == 1 ? a[i++] : 0;
        for (; i + 4 <= n; i += 4, across = 0) {
          if (op == vvcurveto)
            Curve(across, a[i], a[i + 1], a[i + 2], 0, a[i + 3]);
          else
            Curve(a[i], across, a[i + 1], a[i + 2], a[i + 3], 0);
        }
        break;
      }
      case vhcurveto:
      case hvcurveto:
        Need(4);
        for (bool horizontal = op == hvcurveto; i + 4 <= n; i += 4, horizontal = !horizontal) {
          const double last = n - i == 5 ? a[i + 4] : 0;
          if (horizontal)
            Curve(a[i], 0, a[i + 1], a[i + 2], last, a[i + 3]);
          else
            Curve(0, a[i], a[i + 1], a[i + 2], a[i + 3], last);
        }
        break;
      case hflex: Need(7), Flex(50, {a[0], 0, a[1], a[2], a[3], 0, a[4], 0, a[5], -a[2], a[6], 0}); break;
      case flex:
        Need(13), Flex(a[12], {a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7], a[8], a[9], a[10], a[11]});
        break;
      case hflex1:
        Need(9),
            Flex(50, {a[0], a[1], a[2], a[3], a[4], 0, a[5], 0, a[6], a[7], a[8], -(a[1] + a[3] + a[7])});
        break;
      case flex1: {
        Need(11);
        const double dx = a[0] + a[2] + a[4] + a[6] + a[8], dy = a[1] + a[3] + a[5] + a[7] + a[9];
        const bool horizontal = std::fabs(dx) > std::fabs(dy);
        Flex(50, {a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7], a[8], a[9], horizontal ? a[10] : -dx,
                  horizontal ? -dy : a[10]});
        break;
      }
      default: check(false);
    }
  }

  void Move(double dx, double dy) {
    if (widthOnly_) return;
    if (counters_ == waiting) TellCounters(true);
    if (!stemsTold_) TellStems(std::exchange(newHints_, false));
    glyph_.Move(Advance(dx, dy));
  }

  /* An accented glyph has its two parts' codes and the place of the accent in front of endchar. */
  void EndGlyph() {
    TakeWidth(1);
    if (widthOnly_ || count_ < 2) return;
    Need(4);
    const double* a = stack_.data() + count_ - 4;
    const GlyphPoint offset{a[0], a[1]};
    const auto base = saturate<uint8_t>(a[2]), accent = saturate<uint8_t>(a[3]);
    if (!params_.component) return glyph_.Accented(offset, base, accent);
    check(!std::exchange(inParts_, true)); /* which are no accented glyphs themselves */
    for (const uint8_t code : {base, accent}) {
      count_ = 0;
      widthTaken_ = false;
      const ByteSpan component = params_.component(code);
      check(!component.empty());
      Run(component, 1);
      accent_ = true;
      accentOffset_ = at_ = offset;
      stemCount_ = 0;
      stemsTold_ = false;
      newHints_ = true;
      counters_ = none;
    }
  }

  /* ---- Hints ---- */

  void AddStems(bool vertical, size_t first) {
    check(stemCount_ + (count_ - first) / 2 <= mostStems);
    const double shift = !accent_ ? 0 : vertical ? accentOffset_.x : accentOffset_.y;
    double edge = 0;
    for (size_t i = first; i + 2 <= count_; i += 2) {
      const double begin = edge + stack_[i];
      edge = begin + stack_[i + 1];
      stems_[stemCount_++] = {begin + shift, edge + shift, static_cast<uint8_t>(vertical ? stemVertical : 0)};
    }
  }

  void TakeMask(bool isHints, ByteReader& reader) {
    if (counters_ == waiting) TellCounters(isHints);
    AddStems(true, TakeWidth(1));
    check(stemCount_ > 0);
    mask_ = {};
    const ByteSpan bytes = reader.bytes((stemCount_ + 7) / 8);
    std::copy(bytes.begin(), bytes.end(), mask_.begin());
    check((bytes.back() & (0xFF >> ((stemCount_ - 1) % 8 + 1))) == 0);
    if (widthOnly_) return;
    if (isHints && std::all_of(bytes.begin(), bytes.end(), [](uint8_t byte) { return byte == 0; })) {
      glyph_.NoStems();
      stemsTold_ = true;
    } else if (isHints) {
      TellSelected(0, stemsTold_ ? stemNewHints : std::exchange(newHints_, false) ? stemNewHints : 0);
      stemsTold_ = true;
    } else if (counters_ == none) {
      counters_ = waiting;
    } else {
      TellCounters(false);
    }
  }

  bool Selected(size_t stem) const { return mask_[stem / 8] >> (7 - stem % 8) & 1; }

  void TellSelected(uint8_t all, uint8_t first) {
    for (size_t i = 0; i < stemCount_; ++i) {
      if (!Selected(i)) continue;
      glyph_.Stem(stems_[i].flags | all | first, stems_[i].edge, stems_[i].otherEdge);
      first = 0;
    }
  }
  void TellStems(bool newHints) {
    mask_.fill(0xFF);
    TellSelected(0, newHints ? stemNewHints : 0);
    stemsTold_ = true;
  }

  /* The first group often stands for three evenly spaced stems, which are marked instead. */
  void TellCounters(bool threeCanBeMarked) {
    size_t selected[2] = {0, 0};
    for (size_t i = 0; i < stemCount_; ++i) selected[stems_[i].flags & stemVertical] += Selected(i);
    auto isGroup = [](size_t a, size_t b) { return a == 3 && (b == 0 || b == 3); };
    const bool empty = selected[0] + selected[1] == 0;
    if (threeCanBeMarked && !countersAsGiven_ &&
        (isGroup(selected[0], selected[1]) || isGroup(selected[1], selected[0]))) {
      for (size_t i = 0; i < stemCount_; ++i)
        if (Selected(i)) stems_[i].flags |= stemCounterToo;
    } else if (empty) {
      glyph_.NoCounters();
    } else {
      TellSelected(stemCounterOnly, stemNewCounters);
    }
    counters_ = told;
  }

  const T2ParseParams& params_;
  GlyphCallbacks& glyph_;
  const bool widthOnly_;
  bool widthTaken_ = false; /* by the program; the parts of an accented glyph have widths that do not count */
  bool widthTold_ = false;

  std::array<double, mostOperands> stack_;
  size_t count_ = 0;
  std::array<double, 32> transient_{};
  uint32_t seed_ = 1; /* the same for each glyph, so that equal glyphs stay equal */
  uint32_t steps_ = 0;
  GlyphPoint at_;

  std::array<Stem, mostStems> stems_;
  size_t stemCount_ = 0;
  bool stemsTold_ = false;
  bool newHints_ = false; /* the next stems replace those of an accented glyph's base */
  enum { none, waiting, told } counters_ = none;
  Mask mask_{};

  bool countersAsGiven_ = params_.countersAsGiven;
  bool inParts_ = false; /* of an accented glyph */
  bool accent_ = false;  /* in the second one */
  GlyphPoint accentOffset_;
};

}  // namespace

uint32_t T2ParseGlyph(ByteSpan charstring, const T2ParseParams& params, GlyphCallbacks& glyph,
                      bool widthOnly) {
  Interpreter interpreter(params, glyph, widthOnly);
  if (!interpreter.Run(charstring, 0)) interpreter.Finish();
  return interpreter.steps();
}

}  // namespace tovk
