#include "content/writer/tokens.h"

#include <charconv>

#include "content/kel_utilities.h"
#include "objects/dictionary.h"
#include "objects/names.h"
#include "support/limits.h"
#include "support/streams/tokens.h"

namespace tovk {
namespace {

constexpr int mostDecimals = 16;

constexpr auto powersOfTen = [] {
  std::array<int64_t, mostDecimals + 1> powers = {1};
  for (size_t i = 1; i < powers.size(); ++i) powers[i] = powers[i - 1] * 10;
  return powers;
}();

int64_t powerOfTen(int decimals) { return powersOfTen[static_cast<size_t>(decimals)]; }

/* Returns `value` × 10^decimals as an integer. Halves round away from zero. */
int64_t scaledFixed(BXFixed value, int decimals) {
  const int64_t magnitude = (std::abs(int64_t{value}) * powerOfTen(decimals) + fixedOne / 2) / fixedOne;
  return value < 0 ? -magnitude : magnitude;
}

/* Reduces `decimals` so that `value` is written with at most the 15 significant digits of a double. */
int usableDecimals(double value, int decimals) {
  decimals = std::clamp(decimals, 0, mostDecimals);
  while (decimals > 0 && std::fabs(value) * static_cast<double>(powerOfTen(decimals)) >= 1e15) --decimals;
  return decimals;
}

/* Writes `scaled` / 10^decimals, without trailing zeros. */
void putDecimal(BXStmRec& out, int64_t scaled, int decimals) {
  out.WriteText([&](char* next, char* last) {
    if (scaled < 0) *next++ = '-';
    const int64_t magnitude = std::abs(scaled), power = powerOfTen(decimals);
    next = std::to_chars(next, last, magnitude / power).ptr;
    if (magnitude % power == 0) return next;
    char* point = next;
    /* Adding `power` puts a 1 before the fraction, so that its leading zeros are printed. The 1 is then
     * overwritten with the decimal point. */
    next = std::to_chars(next, last, magnitude % power + power).ptr;
    *point = '.';
    while (next[-1] == '0') --next;
    return next;
  });
}

}  // namespace

double PDEDoubleRound(double value, int decimals) {
  const auto power = static_cast<double>(powerOfTen(usableDecimals(value, decimals)));
  return std::round(value * power) / power + 0.0; /* adding 0 drops the sign of -0 */
}

PDEDoublePoint PDEPointRound(PDEDoublePoint point, int decimals) {
  return {PDEDoubleRound(point.x, decimals), PDEDoubleRound(point.y, decimals)};
}

PDEDoubleMatrix PDEMatrixRound(const PDEDoubleMatrix& matrix, int decimals) {
  const auto round = [&](double value) { return PDEDoubleRound(value, decimals); };
  return {round(matrix.a), round(matrix.b), round(matrix.c),
          round(matrix.d), round(matrix.e), round(matrix.f)};
}

/* The thresholds (2.345 × 10^n) lie away from common scale factors, so that a matrix gets the same number
 * of decimals before and after it is rounded. */
int decimalsFor(double factor) {
  int decimals = 0;
  for (double step = 2.345; factor > step && decimals < mostDecimals; step *= 10) ++decimals;
  return decimals;
}

int decimalsForShrinking(double factor) { return factor > 0 ? decimalsFor(0.55 / factor) : 0; }

void PDEWriteBufPutCStr(BXStmRec& out, std::string_view text) {
  for (char byte : text) out.PutByte(static_cast<uint8_t>(byte));
}

void PDEWriteBufPutFixedText(BXStmRec& out, BXFixed value, int decimals) {
  /* With `exactDecimals`, the last decimal is left out if the number is read back unchanged without it. */
  if (decimals >= exactDecimals) {
    constexpr int fewer = exactDecimals - 1;
    const double shorter =
        static_cast<double>(scaledFixed(value, fewer)) / static_cast<double>(powerOfTen(fewer));
    decimals = BXFloatToFixed(shorter) == value ? fewer : exactDecimals;
  }
  putDecimal(out, scaledFixed(value, decimals), decimals);
}

/* Values beyond 32 bits are written as reals: viewers parse a number without a point as a 32-bit integer.
 * They keep all digits before the point, because some viewers take even a real modulo 2^32. */
void PDEWriteBufPutDouble(BXStmRec& out, double value, int decimals) {
  constexpr double largest = std::numeric_limits<float>::max(), largestExact = 1e15;
  require(!std::isnan(value), err::outOfRange);
  if (std::fabs(value) > largestExact)
    return StmWriteFloat(out, static_cast<float>(std::clamp(value, -largest, largest)));
  if (std::fabs(value) > INT32_MAX) {
    const int64_t whole = std::llround(value);
    StmWriteInt64(out, whole);
    return PDEWriteBufPutCStr(out, std::in_range<int32_t>(whole) ? "" : ".0");
  }
  decimals = usableDecimals(value, decimals);
  putDecimal(out, std::llround(value * static_cast<double>(powerOfTen(decimals))), decimals);
}

void PDEWriteBufPutMatrix(BXStmRec& out, const PDEDoubleMatrix& matrix, int decimals) {
  for (double value : {matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f}) {
    PDEWriteBufPutDouble(out, value, decimals);
    out.PutByte(' ');
  }
}

void PDEWriteBufPutName(BXStmRec& out, BXAtom name) {
  out.PutByte('/');
  StmWriteNameAtom(out, name);
}

ContentTokens& ContentTokens::PDEWriteBufPutInt(int64_t value) {
  StmWriteInt64(out_, value);
  return *this;
}

ContentTokens& ContentTokens::fixedArray(std::span<const BXFixed> values, int decimals) {
  text("[");
  for (size_t i = 0; i < values.size(); ++i) text(i > 0 ? " " : "").bareFixed(values[i], decimals);
  return text("]");
}

ContentTokens& ContentTokens::PDEWriteBufPutString(std::string_view bytes) {
  StmWritePSLiteralString(out_, bytes, false);
  return *this;
}

ContentTokens& ContentTokens::PDEWriteBufPutHexString(std::string_view bytes) {
  StmWriteHexString(out_, bytes);
  return *this;
}

ContentTokens& ContentTokens::object(KelObj obj, int depth) {
  require(depth < limits::nesting, err::tooComplex);
  switch (KelObjGetType(obj)) {
    case KelTypeNull: return text("null ");
    case KelTypeBoolean: return text(KelBooleanValue(obj) ? "true " : "false ");
    case KelTypeInteger: return integer(KelInteger64Value(obj));
    case KelTypeReal: StmWriteFloat(out_, KelFloatValue(obj)); return text(" ");
    case KelTypeName:
      text("/");
      StmWriteName(out_, KelNameGetString(obj));
      return text(" ");
    case KelTypeString:
      if (KelStringGetHexFlag(obj)) return PDEWriteBufPutHexString(stringBytes(obj));
      StmWritePSLiteralString(out_, stringBytes(obj), true);
      return *this;
    case KelTypeArray:
      text("[");
      for (KelObj element : elementsOf(obj)) object(element, depth + 1);
      return text("]");
    case KelTypeDict: {
      /* Sort the keys, so that the output does not depend on the order in which they were read. */
      auto entries = dictEntries(obj);
      std::sort(entries.begin(), entries.end(), [](const auto& a, const auto& b) {
        return KelNameGetString(a.key) < KelNameGetString(b.key);
      });
      text("<<");
      for (const auto& [key, value] : entries) object(key, depth + 1).object(value, depth + 1);
      return text(">>");
    }
    default: BXRaise(err::badParameter);
  }
}

}  // namespace tovk
