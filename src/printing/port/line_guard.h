/* Spoolers and OPI servers act on every line of a job that begins with a percent sign, also inside a string:
 * they cut pages there, or put a file of their machine in its place. No bytes of a document may begin one. */
#pragma once

#include "support/streams/stream.h"

namespace tovk {

/* The Universal Exit Language command. A printer ends the job wherever it stands, and takes what follows for
 * a new one. */
inline constexpr std::string_view exitSequence = "\x1B%-12345X";

/* A stream that passes its bytes on, but writes `replacement` for a percent sign that begins a line or could
 * belong to that command. It never flushes or closes `target`, which must outlive it. */
IOStm newLineGuard(BXStmRec& target, std::string_view replacement);

/* A literal string in lines of limited length. With `raw`, bytes beyond ASCII are not escaped. */
void writeGuardedString(BXStmRec& target, std::string_view bytes, bool raw);

}  // namespace tovk
