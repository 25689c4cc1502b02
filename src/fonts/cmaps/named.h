/* CMaps by name. Those that PDF defines are files in the resource folders, found by the name that they declare
 * themselves, whatever the file is called. The folders are searched once on each thread. */
#pragma once

#include "fonts/cmaps/cmap.h"

namespace tovk {

/* Raises noCMap when there is none. "Identity-H" and "Identity-V" need no file. */
std::shared_ptr<const PDCMap> PDCMapAcquireByName(std::string_view name);

/* The file's bytes; nothing when no file declares the name, or it cannot be read. */
Vector<uint8_t> CMapFileRead(std::string_view name);

/* Forgets what was found, so that the next look-up searches again. */
void CMapFileCacheFree();

}  // namespace tovk
