/* Spoolers and OPI servers interpret every line that starts with "%", even inside a string: they may split
 * pages there or insert one of their own files. So bytes from a document must never start such a line. */
#pragma once

#include "support/streams/stream.h"

namespace tovk {

/* The Universal Exit Language command. Wherever it occurs, a printer ends the job and treats what follows
 * as a new one. */
inline constexpr std::string_view exitSequence = "\x1B%-12345X";

/* Returns a stream that copies to `target`, but writes `replacement` for each "%" that starts a line or
 * follows an ESC. It never flushes or closes `target`, which must outlive it. */
IOStm newLineGuard(BXStmRec& target, std::string_view replacement);

/* Writes a literal string, split into short lines and with any unsafe "%" escaped. With `raw`, non-ASCII
 * bytes are not escaped. */
void writeGuardedString(BXStmRec& target, std::string_view bytes, bool raw);

}  // namespace tovk
