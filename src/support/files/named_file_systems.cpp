/* The file systems that plug-ins and clients register on a thread, to be found by their names. */
#include <algorithm>

#include "support/atoms.h"
#include "support/files/file_system.h"
#include "support/thread_block.h"

namespace tovk {
namespace {

Vector<NamedFileSys>& registered() { return block().files->registered; }

}  // namespace

bool BXFileSysIsRegistered(BXFileSys fileSys) {
  const auto& all = registered();
  return fileSys == BXGetDefaultFileSys() || fileSys == BXGetRamFileSys() ||
         std::any_of(all.begin(), all.end(),
                     [&](const NamedFileSys& named) { return named.fileSys == fileSys; });
}

void forgetFileSystemsOf(BXExtension owner) {
  FileState& state = *block().files;
  const Vector<NamedFileSys> all = registered();
  std::erase_if(registered(), [&](const NamedFileSys& named) { return named.owner == owner; });
  for (const auto& [fileSys, its] : all) {
    /* The RAM file system stays, whoever registered it. */
    if (its != owner || fileSys == BXGetRamFileSys()) continue;
    closeFilesOn(fileSys);
    if (state.temporary == fileSys) state.temporary = nullptr;
    if (state.defaultTempFileSys == fileSys) BXFileSysSetDefaultTempPath(nullptr, nullptr);
  }
}

}  // namespace tovk

using namespace tovk;

BXBool BXFileRegisterFileSys(BXExtension owner, BXFileSys fileSys) {
  return edge([&]() -> BXBool {
    if (BXFileGetFileSysByName(BXFileSysGetName(fileSys))) return false;
    registered().push_back({fileSys, owner});
    return true;
  });
}

BXBool BXFileUnregisterFileSys(BXExtension, BXFileSys fileSys) {
  if (!threadBlock) return false;
  return std::erase_if(registered(), [&](const NamedFileSys& named) { return named.fileSys == fileSys; }) > 0;
}

BXFileSys BXFileGetFileSysByName(BXAtom name) {
  return edge([&]() -> BXFileSys {
    for (const NamedFileSys& named : registered()) {
      if (BXFileSysGetName(named.fileSys) == name) return named.fileSys;
    }
    /* The default file system is found under both names, Unix and DOS. */
    return name == atoms::Unix || name == atoms::DOS ? BXGetDefaultFileSys() : nullptr;
  });
}
