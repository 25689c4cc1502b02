/* Embedded font programs as streams. */
#pragma once

#include "support/streams/stream.h"

namespace tovk {

/* Two subsets of one font as a single program, under a new name when one is given. An empty stream when they
 * conflict: then both have to stay. The glyphs of a CFF font without CIDs keep their names and
 * codes, but not their numbers, so it cannot serve a font that selects glyphs by ID. */
IOStm MergeCFFFontPrograms(BXStmRec& first, BXStmRec& second, std::string_view newName = {});
IOStm MergeTrueTypeFontPrograms(BXStmRec& first, BXStmRec& second, std::string_view newName = {});

/* False also for a program that cannot be read. */
bool isCIDKeyedCFF(BXStmRec& program);

/* Writes a TrueType program into a file under another name; false when that does not work, and then there is
 * no file. */
bool WriteRenamedTrueTypeStream(BXStmRec& program, std::string_view newName, const char* path);

}  // namespace tovk
