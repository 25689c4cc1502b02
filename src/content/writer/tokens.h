/* The tokens of a written content stream. Every operand ends in its own space or delimiter, and lines end
 * in a line feed. Parsing a written number and writing it again with the same number of decimals gives
 * identical text. */
#pragma once

#include <string_view>

#include "content/geometry.h"
#include "support/streams/stream.h"
#include "tovk/kel.h"

namespace tovk {

/* A 16.16 number written with this many decimals is read back unchanged. */
inline constexpr int exactDecimals = 5;

/* Returns the number that is read back after `value` is written with `decimals` decimal places. */
double PDEDoubleRound(double value, int decimals);
PDEDoublePoint PDEPointRound(PDEDoublePoint point, int decimals);
PDEDoubleMatrix PDEMatrixRound(const PDEDoubleMatrix& matrix, int decimals);

/* Returns the extra decimals needed under a matrix that scales by `factor`: one per power of ten. */
int decimalsFor(double factor);

class ContentTokens {
 public:
  explicit ContentTokens(BXStmRec& out) : out_(out) {}

  /* Writes `text` verbatim. */
  ContentTokens& text(std::string_view text);
  ContentTokens& line(std::string_view text) { return this->text(text).text("\n"); }

  /* The next five functions append a space to what they write, and write numbers without trailing zeros. A
   * number beyond the range of a float is clamped; NaN raises outOfRange. */
  ContentTokens& integer(int64_t value) { return bareInteger(value).text(" "); }
  ContentTokens& fixed(BXFixed value, int decimals) { return bareFixed(value, decimals).text(" "); }
  ContentTokens& number(double value, int decimals) { return bareNumber(value, decimals).text(" "); }
  ContentTokens& matrix(const PDEDoubleMatrix& matrix, int decimals);
  ContentTokens& name(BXAtom name);

  /* These append no space. */
  ContentTokens& bareInteger(int64_t value);
  ContentTokens& bareNumber(double value, int decimals);
  ContentTokens& bareFixed(BXFixed value, int decimals);
  ContentTokens& fixedArray(std::span<const BXFixed> values, int decimals);
  ContentTokens& literalString(std::string_view bytes);
  ContentTokens& hexString(std::string_view bytes);
  /* Writes `obj` with all referenced objects inlined. A stream raises badParameter. */
  ContentTokens& object(KelObj obj, int depth = 0);

 private:
  void decimal(int64_t scaled, int decimals);

  BXStmRec& out_;
};

}  // namespace tovk
