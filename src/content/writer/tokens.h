/* The tokens of a written content stream. Every operand ends in its own space or delimiter, and lines end in
 * a line feed. A number that is read and written again with as many decimals gives the same text. */
#pragma once

#include <string_view>

#include "content/geometry.h"
#include "support/streams/stream.h"
#include "tovk/kel.h"

namespace tovk {

/* With so many decimals, a 16.16 number is read back unchanged. */
inline constexpr int exactDecimals = 5;

/* The number that is read back when `value` is written with so many decimals. */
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

  /* The next five end with a space, and write numbers without trailing zeros. A value beyond the range of
   * a float raises outOfRange. */
  ContentTokens& integer(int64_t value) { return bareInteger(value).text(" "); }
  ContentTokens& fixed(BXFixed value, int decimals) { return bareFixed(value, decimals).text(" "); }
  ContentTokens& number(double value, int decimals);
  ContentTokens& matrix(const PDEDoubleMatrix& matrix, int decimals);
  ContentTokens& name(BXAtom name);

  ContentTokens& bareInteger(int64_t value);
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
