/* What the library uses of cabinets (BXCab) in addition to the exported functions. */
#pragma once

#include <memory>

#include "support/memory.h"
#include "tovk/bx.h"

namespace tovk {

struct CabDestroyer {
  void operator()(BXCab cabinet) const;
};
/* Owns a cabinet. */
using CabHolder = std::unique_ptr<BXCabRec, CabDestroyer>;

/* Raises for an invalid key. Each name of the colon-separated path must have 1 to 1,023 letters, digits,
 * spaces or underscores, without a space at either end. */
void BXCabValidateKey(const char* key);

/* Like BXCabGetPathNameCopy, but the cabinet keeps owning the path name. Has C linkage because plug-ins
 * call it through an HFT. */
extern "C" void BXCabGetPathName(BXCab cabinet, const char* key, BXFileSys* fileSys, BXPathName* path);

void cabinetsStart();
void cabinetsStop();

}  // namespace tovk
