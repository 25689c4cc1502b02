/* The library's own printf and scanf, independent of the locale. The size letter "l" does not widen
 * integers: they have 32 bits, whatever C's long has. These functions serve clients' format strings and
 * texts for printing; tokens.h writes PDF and PostScript syntax. */
#pragma once

#include <cstdarg>

#include "support/streams/stream.h"

namespace tovk {

/* As printf; returns the number of characters written. Real numbers have up to 17 digits, then zeros.
 * "%^f" drops the zeros at the end of a fraction. */
int32_t PDFormatEngine(BXStmRec& stream, const char* format, va_list arguments);
/* The same for plug-ins, which reach it through a table. It never raises but returns -1, also after an
 * earlier error of the stream. */
extern "C" int32_t FormatEngineStmPrintf(BXStm stream, const char* format, ...);

/* As scanf; returns the number of values stored. A set ("%[^,]") has no ranges. A string field takes up to
 * 30,000 characters, so give widths. */
int32_t PDScanEngine(BXStmRec& stream, const char* format, va_list arguments);
int32_t StmScanf(BXStmRec& stream, const char* format, ...);

}  // namespace tovk
