/* CMaps by name. Those that PDF defines are files in the resource folders, found by the name that they
 * declare themselves, whatever the file is called. They are looked for beside the program, in its "CMap" and
 * "../Resource/CMap", and in the resource folders, once on each thread. The first file with a name counts. */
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
