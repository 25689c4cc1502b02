/* Embedded font programs as streams. */
#pragma once

#include "support/streams/stream.h"

namespace tovk {

/* Merges two subsets of one font into a single program, renamed if `newName` is not empty. Returns a null
 * stream if they conflict; the caller must then keep both. In a CFF font without CIDs, glyphs keep their
 * names and codes but not their IDs, so the result is unusable for a font that selects glyphs by ID. */
IOStm MergeCFFFontPrograms(BXStmRec& first, BXStmRec& second, std::string_view newName = {});
IOStm MergeTrueTypeFontPrograms(BXStmRec& first, BXStmRec& second, std::string_view newName = {});

/* Whether `program` is a CID-keyed CFF font; false if it cannot be read. */
bool isCIDKeyedCFF(BXStmRec& program);

/* Writes a TrueType program to `path`, renamed to `newName`. On failure, returns false and removes any
 * partly written file. */
bool WriteRenamedTrueTypeStream(BXStmRec& program, std::string_view newName, const char* path);

}  // namespace tovk
