/* Loads the predefined CMaps by name. They are files, found by the CMapName that they declare, whatever
 * the file is called. Each thread searches once: first "../Resource/CMap" and "CMap", relative to the folder
 * of the library and then to that of the executable, and last FontResourceFolders(). If several files declare
 * a name, the first wins. */
#pragma once

#include "fonts/cmaps/cmap.h"

namespace tovk {

/* Raises noCMap if there is no usable CMap of that name. "Identity-H" and "Identity-V" need no file. */
std::shared_ptr<const PDCMap> PDCMapAcquireByName(std::string_view name);

/* Returns the bytes of the CMap file that declares `name`; empty if there is none, or it cannot be read. */
Vector<uint8_t> CMapFileRead(std::string_view name);

/* Clears the thread's list of CMap files and its cache of CMaps, so that the next look-up searches again. */
void CMapFileCacheFree();

}  // namespace tovk
