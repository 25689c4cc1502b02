/* Finds objects that are equal by what they hold.
 *
 * Every indirect object has a canonical one: the first that was met with the same digest. A digest names what
 * its object refers to by those canonical objects, so it is computed after theirs, once. A reference that
 * leads back to an object still in progress names just that object: loops end, and never make two objects
 * alike. */
#pragma once

#include <array>

#include "objects/value.h"
#include "support/memory.h"

namespace tovk {

using KelObjDigest = std::array<uint8_t, 16>;

/* Of the stream's own data as it is encoded. */
KelObjDigest digestOfStreamData(KelObj stream);

class ObjectDigests {
 public:
  /* An object that is equal to `obj` and can take its place; `obj` itself when none was met before. */
  KelObj replacementFor(KelObj obj);

 private:
  class Digester;
  void digestAllBelow(KelObj obj);
  KelObj canonical(KelObj obj) const;

  HashMap<uint64_t, KelObj> canonical_; /* by identity */
  Map<KelObjDigest, KelObj> firstWithDigest_;
  HashMap<uint64_t, bool> confirmed_; /* whether the object really equals its canonical one */
};

}  // namespace tovk
