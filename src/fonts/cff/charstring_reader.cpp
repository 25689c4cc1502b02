#include "fonts/cff/charstring_reader.h"

#include <algorithm>
#include <cmath>

#include "fonts/cff/charstring_operators.h"
#include "fonts/cff/numbers.h"
#include "support/limits.h"

namespace tovk {

using namespace charstring;

namespace {

constexpr double largestCoordinate = INT16_MAX;
constexpr size_t transientArraySize = 32;

class Interpreter {
 public:
  Interpreter(const T2ParseParams& params, GlyphCallbacks& glyph, bool widthOnly)
      : params_(params), glyph_(glyph), widthOnly_(widthOnly) {}

  /* Runs a charstring or subroutine. Returns true when the glyph has ended. */
  bool run(ByteSpan code, int depth) {
    requireFont(depth <= limits::charstringNesting);
    ByteReader reader(code);
    while (reader.left() > 0) {
      const uint8_t byte = reader.u8();
      requireFont(++steps_ <= limits::charstringSteps);
      if (byte == fixedPrefix || cffNumbers::startsInteger(byte)) {
        push(byte == fixedPrefix ? static_cast<int32_t>(reader.u32()) / fixedOne
                                 : cffNumbers::readInteger(byte, reader));
        continue;
      }
      const uint16_t op = byte == escape ? static_cast<uint16_t>(firstEscaped + reader.u8()) : byte;
      if (op == return_) return false;
      if (op == callsubr || op == callgsubr) {
        if (run(popSubroutine(op == callsubr ? params_.localSubrs : params_.globalSubrs), depth + 1))
          return true;
      } else if (!calculate(op)) {
        if (execute(op, reader)) return true;
        count_ = 0;
      }
    }
    return false;
  }

  /* Reports the width of a glyph whose charstring lacks endchar. */
  void finish() { takeWidth(1); }
  uint32_t steps() const { return steps_; }

 private:
  struct Stem {
    double edge, otherEdge;
    uint8_t flags;
  };
  using Mask = std::array<uint8_t, mostStems / 8>;

  /* ---- Operands ---- */

  void push(double value) {
    requireFont(count_ < mostOperands);
    stack_[count_++] = value;
  }
  double pop() {
    requireFont(count_ > 0);
    return stack_[--count_];
  }
  void needOperands(size_t operands) const { requireFont(count_ >= operands); }

  double& popTransientElement() {
    const auto element = static_cast<size_t>(saturate<int32_t>(pop()));
    requireFont(element < transientArraySize);
    return transient_[element];
  }

  /* Returns a pseudo-random number above 0 and at most 1 (linear congruential generator). */
  double nextRandom() {
    constexpr uint32_t multiplier = 1103515245, increment = 12345, range = 32768;
    seed_ = seed_ * multiplier + increment;
    return ((seed_ >> 16) % range + 1) / double{range};
  }

  /* Pops a subroutine number and returns that subroutine. The number is an index minus a bias, which
   * depends on the size of `subrs`. */
  ByteSpan popSubroutine(const CffIndex& subrs) {
    constexpr size_t fewSubrs = 1240, manySubrs = 33900;
    const int bias = subrs.size() < fewSubrs    ? cffNumbers::largestInOneByte
                     : subrs.size() < manySubrs ? cffNumbers::largestInTwoBytes
                                                : -INT16_MIN;
    const int64_t number = int64_t{saturate<int32_t>(pop())} + bias;
    requireFont(number >= 0);
    return subrs[static_cast<size_t>(number)];
  }

  /* Runs an arithmetic or stack operator. Returns false for other operators. */
  bool calculate(uint16_t op) {
    auto unary = [&](auto f) { push(f(pop())); };
    auto binary = [&](auto f) {
      const double b = pop(), a = pop();
      push(f(a, b));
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
      case sqrt_:
        requireFont(count_ > 0 && stack_[count_ - 1] >= 0);
        unary([](double a) { return std::sqrt(a); });
        break;
      case drop: pop(); break;
      case dup:
        needOperands(1);
        push(stack_[count_ - 1]);
        break;
      case exch:
        needOperands(2);
        std::swap(stack_[count_ - 1], stack_[count_ - 2]);
        break;
      case random: push(nextRandom()); break;
      case put: {
        double& element = popTransientElement();
        element = pop();
        break;
      }
      case get: push(popTransientElement()); break;
      case ifelse: {
        const double s = pop(), r = pop(), q = pop(), p = pop();
        push(r <= s ? p : q);
        break;
      }
      case index: {
        const auto depth = static_cast<size_t>(std::max(saturate<int32_t>(pop()), 0));
        requireFont(depth < count_);
        push(stack_[count_ - 1 - depth]);
        break;
      }
      case roll: {
        const auto by = saturate<int32_t>(pop()), size = saturate<int32_t>(pop());
        requireFont(size >= 0 && static_cast<size_t>(size) <= count_);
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

  /* Reports the glyph's width, which is an optional extra operand of the first operator. The width is
   * present if the operand count modulo 2 equals `oddCount`. Returns the number of operands that the width
   * takes: 0 or 1. */
  size_t takeWidth(size_t oddCount) {
    if (widthTaken_) return 0;
    widthTaken_ = true;
    const bool given = count_ > 0 && count_ % 2 == oddCount;
    if (std::exchange(widthReported_, true)) return given;
    const double width = given ? params_.nominalWidth + stack_[0] : params_.defaultWidth;
    requireFont(std::fabs(width) <= largestCoordinate);
    glyph_.Width(width);
    return given;
  }

  /* ---- Paths ---- */

  /* Runs an operator that clears the stack. Returns true when the glyph has ended. */
  bool execute(uint16_t op, ByteReader& reader) {
    switch (op) {
      case hstem:
      case hstemhm:
      case vstem:
      case vstemhm: {
        const size_t first = takeWidth(1);
        addStems(op == vstem || op == vstemhm, first);
        break;
      }
      case hintmask:
      case cntrmask: readMask(op == hintmask, reader); break;
      case rmoveto:
        needOperands(2);
        takeWidth(1);
        moveBy(stack_[count_ - 2], stack_[count_ - 1]);
        break;
      case hmoveto:
        needOperands(1);
        takeWidth(0);
        moveBy(stack_[count_ - 1], 0);
        break;
      case vmoveto:
        needOperands(1);
        takeWidth(0);
        moveBy(0, stack_[count_ - 1]);
        break;
      case endchar: endGlyph(); return true;
      case dotsection: break;
      default: draw(op);
    }
    return widthOnly_ && widthReported_;
  }

  GlyphPoint advance(double dx, double dy) {
    current_ = {current_.x + dx, current_.y + dy};
    requireFont(std::fabs(current_.x) <= largestCoordinate && std::fabs(current_.y) <= largestCoordinate);
    return current_;
  }
  void lineBy(double dx, double dy) { glyph_.Line(advance(dx, dy)); }
  void curveBy(double dx1, double dy1, double dx2, double dy2, double dx3, double dy3) {
    const GlyphPoint a = advance(dx1, dy1), b = advance(dx2, dy2);
    glyph_.Curve(a, b, advance(dx3, dy3));
  }
  void flexBy(double depth, const std::array<double, 12>& d) {
    std::array<GlyphPoint, 6> points;
    for (size_t i = 0; i < 6; ++i) points[i] = advance(d[2 * i], d[2 * i + 1]);
    glyph_.Flex(depth, points);
  }

  /* The operands on the stack, of which there must be at least `least`. */
  std::span<const double> operands(size_t least) const {
    needOperands(least);
    return {stack_.data(), count_};
  }
  /* Draws a line for each pair of operands, until at most `operandsToKeep` are left. Returns those left. */
  std::span<const double> linesBy(std::span<const double> a, size_t operandsToKeep = 1) {
    for (; a.size() > operandsToKeep; a = a.subspan(2)) lineBy(a[0], a[1]);
    return a;
  }
  /* Draws a curve for every six operands. Returns the operands that are left. */
  std::span<const double> curvesBy(std::span<const double> a) {
    for (; a.size() >= 6; a = a.subspan(6)) curveBy(a[0], a[1], a[2], a[3], a[4], a[5]);
    return a;
  }

  /* Runs hlineto or vlineto: lines that are horizontal and vertical in turn. */
  void alternatingLines(bool horizontal) {
    for (double distance : operands(1)) {
      lineBy(horizontal ? distance : 0, horizontal ? 0 : distance);
      horizontal = !horizontal;
    }
  }

  /* Runs hhcurveto or vvcurveto: curves that begin and end in one direction. An extra first operand turns
   * the beginning of the first curve away from that direction. */
  void parallelCurves(bool horizontal) {
    std::span<const double> a = operands(4);
    const bool hasExtra = a.size() % 4 == 1;
    double across = hasExtra ? a[0] : 0;
    for (a = a.subspan(hasExtra); a.size() >= 4; a = a.subspan(4)) {
      if (horizontal)
        curveBy(a[0], std::exchange(across, 0), a[1], a[2], a[3], 0);
      else
        curveBy(std::exchange(across, 0), a[0], a[1], a[2], 0, a[3]);
    }
  }

  /* Runs hvcurveto or vhcurveto: curves that begin horizontally and vertically in turn, and end in the other
   * direction. An extra last operand turns the end of the last curve away from that direction. */
  void alternatingCurves(bool horizontal) {
    for (std::span<const double> a = operands(4); a.size() >= 4; a = a.subspan(4)) {
      const double last = a.size() == 5 ? a[4] : 0;
      if (horizontal)
        curveBy(a[0], 0, a[1], a[2], last, a[3]);
      else
        curveBy(0, a[0], a[1], a[2], a[3], last);
      horizontal = !horizontal;
    }
  }

  /* Runs an operator that draws lines or curves. Raises badFontProgram for an unknown operator. */
  void draw(uint16_t op) {
    switch (op) {
      case rlineto: linesBy(operands(2)); break;
      case rrcurveto: curvesBy(operands(6)); break;
      case rcurveline:
        if (const auto rest = curvesBy(operands(8)); rest.size() >= 2) lineBy(rest[0], rest[1]);
        break;
      case rlinecurve: curvesBy(linesBy(operands(8), 6)); break;
      case hlineto:
      case vlineto: alternatingLines(op == hlineto); break;
      case hhcurveto:
      case vvcurveto: parallelCurves(op == hhcurveto); break;
      case hvcurveto:
      case vhcurveto: alternatingCurves(op == hvcurveto); break;
      default: drawFlex(op);
    }
  }

  void drawFlex(uint16_t op) {
    const double* a = stack_.data();
    switch (op) {
      case hflex:
        needOperands(7);
        flexBy(standardFlexDepth, {a[0], 0, a[1], a[2], a[3], 0, a[4], 0, a[5], -a[2], a[6], 0});
        break;
      case flex:
        needOperands(13);
        flexBy(a[12], {a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7], a[8], a[9], a[10], a[11]});
        break;
      case hflex1:
        needOperands(9);
        flexBy(standardFlexDepth,
               {a[0], a[1], a[2], a[3], a[4], 0, a[5], 0, a[6], a[7], a[8], -(a[1] + a[3] + a[7])});
        break;
      case flex1: {
        needOperands(11);
        const double dx = a[0] + a[2] + a[4] + a[6] + a[8], dy = a[1] + a[3] + a[5] + a[7] + a[9];
        const bool horizontal = std::fabs(dx) > std::fabs(dy);
        flexBy(standardFlexDepth, {a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7], a[8], a[9],
                                   horizontal ? a[10] : -dx, horizontal ? -dy : a[10]});
        break;
      }
      default: requireFont(false);
    }
  }

  void moveBy(double dx, double dy) {
    if (widthOnly_) return;
    if (counters_ == waiting) reportCounters(true);
    if (!stemsReported_) reportStems(std::exchange(newHints_, false));
    glyph_.Move(advance(dx, dy));
  }

  /* Runs endchar. With four operands, endchar makes an accented glyph; the operands are the accent's x and
   * y offset from the glyph origin, then the StandardEncoding codes of the base and the accent. */
  void endGlyph() {
    takeWidth(1);
    if (widthOnly_ || count_ < 2) return;
    needOperands(4);
    const double* a = stack_.data() + count_ - 4;
    const GlyphPoint offset{a[0], a[1]};
    const auto base = saturate<uint8_t>(a[2]), accent = saturate<uint8_t>(a[3]);
    if (!params_.component) return glyph_.Accented(offset, base, accent);
    requireFont(!std::exchange(inComponents_, true)); /* components must not be accented themselves */
    for (const uint8_t code : {base, accent}) {
      count_ = 0;
      widthTaken_ = false;
      const ByteSpan component = params_.component(code);
      requireFont(!component.empty());
      run(component, 1);
      inAccent_ = true;
      accentOffset_ = current_ = offset;
      stemCount_ = 0;
      stemsReported_ = false;
      newHints_ = true;
      counters_ = none;
    }
  }

  /* ---- Hints ---- */

  void addStems(bool vertical, size_t first) {
    requireFont(stemCount_ + (count_ - first) / 2 <= mostStems);
    const double shift = !inAccent_ ? 0 : vertical ? accentOffset_.x : accentOffset_.y;
    double edge = 0;
    for (size_t i = first; i + 2 <= count_; i += 2) {
      const double begin = edge + stack_[i];
      edge = begin + stack_[i + 1];
      stems_[stemCount_++] = {begin + shift, edge + shift, static_cast<uint8_t>(vertical ? stemVertical : 0)};
    }
  }

  void readMask(bool isHints, ByteReader& reader) {
    if (counters_ == waiting) reportCounters(isHints);
    addStems(true, takeWidth(1));
    requireFont(stemCount_ > 0);
    mask_ = {};
    const ByteSpan bytes = reader.bytes((stemCount_ + 7) / 8);
    std::copy(bytes.begin(), bytes.end(), mask_.begin());
    /* Some fonts set bits beyond the stems. */
    mask_[bytes.size() - 1] &= ~(0xFF >> ((stemCount_ - 1) % 8 + 1));
    if (widthOnly_) return;
    if (isHints && std::all_of(mask_.begin(), mask_.end(), [](uint8_t byte) { return byte == 0; })) {
      glyph_.NoStems();
      stemsReported_ = true;
    } else if (isHints) {
      reportSelected(0, stemsReported_ || std::exchange(newHints_, false) ? stemNewHints : 0);
      stemsReported_ = true;
    } else if (counters_ == none) {
      counters_ = waiting;
    } else {
      reportCounters(false);
    }
  }

  bool isSelected(size_t stem) const { return mask_[stem / 8] >> (7 - stem % 8) & 1; }

  /* Reports the stems that `mask_` selects, with these StemFlags added. */
  void reportSelected(uint8_t flagsOfAll, uint8_t flagsOfFirst) {
    for (size_t i = 0; i < stemCount_; ++i) {
      if (!isSelected(i)) continue;
      glyph_.Stem(stems_[i].flags | flagsOfAll | flagsOfFirst, stems_[i].edge, stems_[i].otherEdge);
      flagsOfFirst = 0;
    }
  }
  void reportStems(bool newHints) {
    mask_.fill(0xFF);
    reportSelected(0, newHints ? stemNewHints : 0);
    stemsReported_ = true;
  }

  /* Reports the stems that the current counter mask selects.
   * With `threeCanBeMarked`, a mask that selects exactly three stems in each direction it uses is treated
   * like Type 1 hstem3 or vstem3. Those stems are not reported here; they only get the flag
   * stemCounterToo. */
  void reportCounters(bool threeCanBeMarked) {
    size_t selected[2] = {0, 0};
    for (size_t i = 0; i < stemCount_; ++i) selected[stems_[i].flags & stemVertical] += isSelected(i);
    auto isGroup = [](size_t a, size_t b) { return a == 3 && (b == 0 || b == 3); };
    const bool empty = selected[0] + selected[1] == 0;
    if (threeCanBeMarked && !countersAsGiven_ &&
        (isGroup(selected[0], selected[1]) || isGroup(selected[1], selected[0]))) {
      for (size_t i = 0; i < stemCount_; ++i)
        if (isSelected(i)) stems_[i].flags |= stemCounterToo;
    } else if (empty) {
      glyph_.NoCounters();
    } else {
      reportSelected(stemCounterOnly, stemNewCounters);
    }
    counters_ = reported;
  }

  const T2ParseParams& params_;
  GlyphCallbacks& glyph_;
  const bool widthOnly_;
  /* Each component of an accented glyph has a width to take off the stack, but only one is reported. */
  bool widthTaken_ = false;
  bool widthReported_ = false;

  std::array<double, mostOperands> stack_;
  size_t count_ = 0;
  std::array<double, transientArraySize> transient_{};
  uint32_t seed_ = 1; /* every glyph starts from this seed, so `random` gives repeatable outlines */
  uint32_t steps_ = 0;
  GlyphPoint current_;

  std::array<Stem, mostStems> stems_;
  size_t stemCount_ = 0;
  bool stemsReported_ = false;
  bool newHints_ = false; /* the next stems replace those of an accented glyph's base */
  /* The state of the first counter mask. It is reported late, since the operator after it decides whether
   * the mask can stand for hstem3 or vstem3. */
  enum { none, waiting, reported } counters_ = none;
  Mask mask_{}; /* the last hint mask or counter mask read */

  bool countersAsGiven_ = params_.countersAsGiven;
  bool inComponents_ = false;
  bool inAccent_ = false;
  GlyphPoint accentOffset_;
};

}  // namespace

uint32_t T2ParseGlyph(ByteSpan charstring, const T2ParseParams& params, GlyphCallbacks& glyph,
                      bool widthOnly) {
  Interpreter interpreter(params, glyph, widthOnly);
  if (!interpreter.run(charstring, 0)) interpreter.finish();
  return interpreter.steps();
}

}  // namespace tovk
