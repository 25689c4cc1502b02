/* Turns glyph callbacks into a Type 2 charstring: the shortest operators for the path, the stems sorted,
 * and a hintmask wherever the set of stems changes. Equal glyphs give equal charstrings, even if they come
 * from different font programs. The charstring does not include the width, whose encoding depends on the
 * font's Private DICT. */
#pragma once

#include <bitset>
#include <optional>

#include "fonts/cff/charstring_operators.h"
#include "fonts/cff/glyph_callbacks.h"

namespace tovk {

/* Writes an integer or a 16.16 operand. Raises badFontProgram when it is out of range. */
void writeCharstringNumber(ByteWriter& out, double value);

class CharstringWriter : public GlyphCallbacks {
 public:
  Extent Begin(const FontGlyphInfo& info) override;
  void Width(double width) override { width_ = width; }
  void Move(GlyphPoint to) override;
  void Line(GlyphPoint to) override;
  void Curve(GlyphPoint p, GlyphPoint q, GlyphPoint r) override;
  void Flex(double depth, const std::array<GlyphPoint, 6>& points) override;
  void Stem(uint8_t flags, double edge, double otherEdge) override;
  void NoStems() override {
    if (open_ || !stems_.empty()) beginHints();
  }
  void NoCounters() override { counters_.emplace_back(); }
  void Accented(GlyphPoint offset, uint8_t base, uint8_t accent) override;
  void End() override;

 protected:
  /* Receives each finished glyph from End(). */
  virtual void Store(const FontGlyphInfo& info, double width, Vector<uint8_t> charstring) = 0;

 private:
  using Mask = std::bitset<charstring::mostStems>; /* one bit for each stem, indexed by StemRecord::number */
  struct StemRecord {
    bool vertical;
    double edge, otherEdge;
    size_t number; /* counts the stems in the order in which they were added */
  };
  struct HintSet {
    size_t position; /* the offset in `body_` from which the mask applies */
    Mask mask;
  };

  GlyphPoint deltaTo(GlyphPoint to);
  void flush();
  void makeRoom(size_t operands);
  void beginOperator(uint8_t op, std::initializer_list<double> operands);
  void extendOperator(uint8_t op, std::initializer_list<double> operands);
  /* Extends the pending operator if it is `previous`; otherwise begins another. */
  void appendAfter(uint8_t previous, uint8_t op, std::initializer_list<double> operands);
  void writeOperator(uint16_t op, std::initializer_list<double> operands);
  void openPath() {
    if (!open_) Move({});
  }
  /* Returns the number of the stem, which is added if it is new; nothing when there are too many. */
  std::optional<size_t> findOrAddStem(bool vertical, double edge, double otherEdge);
  void beginHints();
  void writeStems(ByteWriter& out, bool vertical, bool masked, bool lastIsImplied) const;
  void writeMask(ByteWriter& out, uint8_t op, const Mask& mask) const;

  const FontGlyphInfo* info_ = nullptr;
  double width_ = 0;
  ByteWriter body_;
  GlyphPoint current_;
  bool open_ = false;

  /* `pending_` is the last path operator, not yet written because the next segment may extend it; 0 for
   * none. Segments that alternate between horizontal and vertical are written with one operator: that of
   * the first segment, kept in `chain_`. */
  uint8_t pending_ = 0, chain_ = 0;
  Vector<double> operands_;

  Vector<StemRecord> stems_; /* sorted, which is the order in which they are written */
  Vector<HintSet> hints_;    /* the first set applies from the start of the glyph */
  Vector<Mask> counters_;
};

}  // namespace tovk
