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
/* Returns the extra decimals that keep the significant digits of a matrix that scales by `factor`: one from
 * a factor of about 1/4 down, and one more for each further power of ten. */
int decimalsForShrinking(double factor);

/* Writes `text` verbatim. */
void PDEWriteBufPutCStr(BXStmRec& out, std::string_view text);
/* These two write a number with at most `decimals` decimals and without trailing zeros. A double beyond the
 * range of a float is clamped; NaN raises outOfRange. */
void PDEWriteBufPutFixedText(BXStmRec& out, BXFixed value, int decimals);
void PDEWriteBufPutDouble(BXStmRec& out, double value, int decimals);
/* Writes six numbers, each followed by a space. */
void PDEWriteBufPutMatrix(BXStmRec& out, const PDEDoubleMatrix& matrix, int decimals);
/* Writes a slash and the name, with the escapes that it needs. */
void PDEWriteBufPutName(BXStmRec& out, BXAtom name);

/* Lets an operator be written with its operands in one expression: `out.name(font).number(9, 0).line("Tf")`.
 */
class ContentTokens {
 public:
  explicit ContentTokens(BXStmRec& out) : out_(out) {}

  ContentTokens& text(std::string_view text) { return put(PDEWriteBufPutCStr, text); }
  ContentTokens& line(std::string_view text) { return this->text(text).text("\n"); }

  /* These five append a space to what they write. */
  ContentTokens& integer(int64_t value) { return PDEWriteBufPutInt(value).text(" "); }
  ContentTokens& fixed(BXFixed value, int decimals) { return bareFixed(value, decimals).text(" "); }
  ContentTokens& number(double value, int decimals) { return bareNumber(value, decimals).text(" "); }
  ContentTokens& matrix(const PDEDoubleMatrix& value, int decimals) {
    return put(PDEWriteBufPutMatrix, value, decimals);
  }
  ContentTokens& name(BXAtom name) { return put(PDEWriteBufPutName, name).text(" "); }

  /* These six append no space. */
  ContentTokens& PDEWriteBufPutInt(int64_t value);
  ContentTokens& bareNumber(double value, int decimals) { return put(PDEWriteBufPutDouble, value, decimals); }
  ContentTokens& bareFixed(BXFixed value, int decimals) {
    return put(PDEWriteBufPutFixedText, value, decimals);
  }
  ContentTokens& fixedArray(std::span<const BXFixed> values, int decimals);
  ContentTokens& PDEWriteBufPutString(std::string_view bytes);
  ContentTokens& PDEWriteBufPutHexString(std::string_view bytes);

  /* Writes `obj` with all referenced objects inlined. A stream raises badParameter. */
  ContentTokens& object(KelObj obj, int depth = 0);

 private:
  template <class Write, class... Arguments>
  ContentTokens& put(Write write, const Arguments&... arguments) {
    write(out_, arguments...);
    return *this;
  }

  BXStmRec& out_;
};

}  // namespace tovk
