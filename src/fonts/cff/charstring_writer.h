/* Turns the calls for a glyph into a Type 2 charstring: the shortest operators for its path, its stems in the
 * order that the format wants, and a mask wherever other stems begin to count. Equal glyphs give equal
 * charstrings, whatever program drew them. The width is left out; it depends on the font. */
#pragma once

#include <bitset>
#include <optional>

#include "fonts/cff/glyph_callbacks.h"

namespace tovk {

/* A number as charstrings have it: whole, or in 65536ths. It must fit 16 bits. */
void writeCharstringNumber(ByteWriter& out, double value);

class CharstringWriter : public GlyphCallbacks {
 public:
  Wish Begin(const FontGlyphInfo& info) override;
  void Width(double width) override { width_ = width; }
  void Move(GlyphPoint to) override;
  void Line(GlyphPoint to) override;
  void Curve(GlyphPoint p, GlyphPoint q, GlyphPoint r) override;
  void Flex(double depth, const std::array<GlyphPoint, 6>& points) override;
  void Stem(uint8_t flags, double edge, double otherEdge) override;
  void NoStems() override {
    if (open_ || !stems_.empty()) BeginHints();
  }
  void NoCounters() override { counters_.emplace_back(); }
  void Accented(GlyphPoint offset, uint8_t base, uint8_t accent) override;
  void End() override;

 protected:
  /* Takes a finished glyph. */
  virtual void Store(const FontGlyphInfo& info, double width, Vector<uint8_t> charstring) = 0;

 private:
  static constexpr size_t mostStems = 96;
  using Mask = std::bitset<mostStems>; /* by order of appearance */
  struct StemRecord {
    bool vertical;
    double edge, otherEdge;
    size_t number; /* in order of appearance */
  };
  struct HintSet {
    size_t position; /* in the body */
    Mask mask;
  };

  GlyphPoint Step(GlyphPoint to);
  void Flush();
  void Room(size_t operands);
  void Pend(uint8_t op, std::initializer_list<double> operands);
  void Add(uint8_t op, std::initializer_list<double> operands);
  void WriteNow(uint16_t op, std::initializer_list<double> operands);
  void OpenPath() {
    if (!open_) Move({});
  }
  std::optional<size_t> NumberOf(bool vertical, double edge,
                                 double otherEdge); /* nothing where there are too many */
  void BeginHints();
  void WriteStems(ByteWriter& out, bool vertical, bool masked, bool lastIsImplied) const;
  void WriteMask(ByteWriter& out, uint8_t op, const Mask& mask) const;

  const FontGlyphInfo* info_ = nullptr;
  double width_ = 0;
  ByteWriter body_;
  GlyphPoint at_;
  bool open_ = false;

  /* An operator waits, since the next piece of the path may go with it. Chains of lines and curves that begin
   * in turns horizontally and vertically are written with the operator of their first piece. */
  uint8_t pending_ = 0, chain_ = 0;
  Vector<double> operands_;

  Vector<StemRecord> stems_; /* in the order they are written */
  Vector<HintSet> hints_;    /* the first counts from the start */
  Vector<Mask> counters_;
};

}  // namespace tovk
