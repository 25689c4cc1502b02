/* The vocabulary of PDF and PostScript syntax: numbers, names, strings, comments. Every writer of the library
 * emits its tokens through these. A failed write raises the stream's error. */
#pragma once

#include <cstdarg>
#include <string_view>

#include "support/streams/stream.h"

namespace tovk {

inline void StmWriteBytes(BXStmRec& stream, const void* bytes, size_t count) { stream.Write(bytes, count); }
inline void StmWriteCString(BXStmRec& stream, std::string_view text) {
  stream.Write(text.data(), text.size());
}
inline void StmWriteChar(BXStmRec& stream, char byte) { stream.PutByte(static_cast<uint8_t>(byte)); }
inline void StmWriteSpace(BXStmRec& stream) { stream.PutByte(' '); }
inline void StmWriteCR(BXStmRec& stream) { stream.PutByte('\r'); }
inline void StmWriteCRLF(BXStmRec& stream) { stream.Write("\r\n", 2); }
void StmWriteLine(BXStmRec& stream, std::string_view text); /* appends CR LF */

void StmWriteInt32(BXStmRec& stream, int32_t value);
void StmWriteUns32(BXStmRec& stream, uint32_t value);
void StmWriteInt64(BXStmRec& stream, int64_t value);
void StmWriteUns64(BXStmRec& stream, uint64_t value);
void StmWriteFixed(BXStmRec& stream, BXFixed value); /* at most 5 decimals */

/* Writes six significant digits, always with a point and never with an exponent. Raises for infinity and
 * NaN. */
void StmWriteReal(BXStmRec& stream, double value);
/* Like StmWriteReal, but with the fewest digits that read back as the same float: for the objects of a
 * document. */
void StmWriteFloat(BXStmRec& stream, float value);

void StmWriteAtom(BXStmRec& stream, BXAtom atom); /* the atom's text, without escapes */

/* A PDF name without its slash; a byte that a name cannot hold is written as "#" and two hexadecimal digits.
 */
void StmWriteName(BXStmRec& stream, std::string_view name);
void StmWriteNameAtom(BXStmRec& stream, BXAtom name);

/* Writes a literal string in parentheses. With `raw`, control and non-ASCII bytes are not escaped, except
 * CR and LF. After `lineLength` characters the line is broken with a backslash and CR. */
void StmWriteLiteralString(BXStmRec& stream, std::string_view text, bool raw, int32_t lineLength);
inline void StmWritePSLiteralString(BXStmRec& stream, std::string_view text, bool raw) {
  StmWriteLiteralString(stream, text, raw, 72);
}
void StmWriteOctalEscape(BXStmRec& stream, uint8_t byte);
void StmWriteHex(BXStmRec& stream, std::string_view bytes);
void StmWriteHexString(BXStmRec& stream, std::string_view bytes); /* in angle brackets */

/* A PostScript name and a space. A name with special characters is written as a string followed by "cvn
 * cvlit"; with `plain`, as the string alone. */
void StmWritePSName(BXStmRec& stream, std::string_view name, bool raw, bool plain);
void StmWritePSNameAtom(BXStmRec& stream, BXAtom name, bool raw, bool plain);

/* A text in a document structuring comment, continued on "%%+" lines. */
void StmWriteDSCText(BXStmRec& stream, std::string_view text);

/* Formats with directives for tokens:
 *   %d %u  32 bits    %B %U  64 bits    %f  BXFixed    %F  double    %a  atom
 *   %s  text as it is    %S  text as a literal string    %%  a percent sign
 * A line feed in the format is written as CR LF. */
void StmPrintf(BXStmRec& stream, const char* format, ...);
/* Like StmPrintf, but %F writes a PostScript binary token: the byte 139 and the number as a float, low
 * byte first. Nothing in the library calls it. */
void StmPrintfBinary(BXStmRec& stream, const char* format, ...);
void StmPrintfV(BXStmRec& stream, bool binary, const char* format, va_list arguments);

}  // namespace tovk
