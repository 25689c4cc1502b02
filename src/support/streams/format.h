/* The library's own printf and scanf, independent of the locale. The size letter "l" does not widen
 * integers: they have 32 bits, whatever C's long has. These functions serve clients' format strings and
 * texts for printing; tokens.h writes PDF and PostScript syntax. */
#pragma once

#include <cstdarg>

#include "support/streams/stream.h"

namespace tovk {

/* Like printf; returns the number of characters written. Real numbers have up to 17 digits, then zeros.
 * "%^f" drops the zeros at the end of a fraction. */
int32_t PDFormatEngine(BXStmRec& stream, const char* format, va_list arguments);
/* PDFormatEngine for plug-ins, which call it through an HFT. Never raises: returns -1 on an error, or if
 * the stream has failed before. */
extern "C" int32_t FormatEngineStmPrintf(BXStm stream, const char* format, ...);

/* Like scanf; returns the number of values stored. A set ("%[^,]") cannot contain ranges. A string field
 * without a width stores up to 30,000 characters, so always give a width. Nothing in the library calls these;
 * it parses with numbers.h and tokens.h. */
int32_t PDScanEngine(BXStmRec& stream, const char* format, va_list arguments);
int32_t StmScanf(BXStmRec& stream, const char* format, ...);

}  // namespace tovk
