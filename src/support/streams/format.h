/* The library's own printf and scanf, which no locale changes. Size letters do not widen: all integers have 32
 * bits, whatever C's long has. Use them where a format comes from outside or a caller relies on these rules;
 * tokens.h writes PDF and PostScript syntax. */
#pragma once

#include <cstdarg>

#include "support/streams/stream.h"

namespace tovk {

/* Answers the number of characters written. "%^" drops the zeros at the end of a fraction. */
int32_t PDFormatEngine(BXStmRec& stream, const char* format, va_list arguments);
int32_t FormatEngineStmPrintf(BXStmRec& stream, const char* format, ...);

/* Answers the number of values stored. */
int32_t PDScanEngine(BXStmRec& stream, const char* format, va_list arguments);
int32_t StmScanf(BXStmRec& stream, const char* format, ...);

/* Decimal digits of a double: the value is 0.d1d2d3... * 10^decimalPoint. `BXecvt` gives n significant digits,
 * `BXfcvt` n digits after the point. The buffer is terminated, and never gets more than `size` bytes. */
void BXecvt(char* buffer, int32_t size, double value, int32_t digits, int32_t* decimalPoint, int32_t* sign);
void BXfcvt(char* buffer, int32_t size, double value, int32_t digits, int32_t* decimalPoint, int32_t* sign);

}  // namespace tovk
