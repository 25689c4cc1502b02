/* Mends the faults of embedded font programs that keep FreeType from reading glyphs which are intact. */
#pragma once

#include <cstdint>
#include <vector>

namespace tovk {

/* Repairs a TrueType, OpenType, CFF or Type 1 program in place. A sound program is left unchanged, and so is
 * one that is beyond repair. */
void repairFontProgram(std::vector<uint8_t>& program);

}  // namespace tovk
