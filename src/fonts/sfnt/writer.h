/* Puts tables together into a TrueType or OpenType font. */
#pragma once

#include "fonts/sfnt/reader.h"

namespace tovk {

/* The tables by tag. SfntWriteFont writes them in tag order, and computes all checksums. */
using SfntTables = Map<uint32_t, Vector<uint8_t>>;

Vector<uint8_t> SfntWriteFont(uint32_t version, SfntTables tables);

}  // namespace tovk
