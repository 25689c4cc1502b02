/* Finds objects that are equal by what they hold.
 *
 * Every indirect object has a canonical one: the first that was met with the same contents. The contents name
 * what an object refers to by those canonical objects, so they are known after theirs, and each object is
 * read once. A reference that leads back to an object still in progress names just that object: loops end,
 * and never make two objects alike. */
#pragma once

#include <array>

#include "objects/value.h"
#include "support/memory.h"

namespace tovk {

using KelObjDigest = std::array<uint8_t, 16>;

/* Of the stream's own data as it is encoded, up to `mostBytes`. */
KelObjDigest digestOfStreamData(KelObj stream, uint64_t mostBytes = UINT64_MAX);

class ObjectDigests {
 public:
  /* An object that is equal to `obj` and can take its place; `obj` itself when none was met before. */
  KelObj replacementFor(KelObj obj);

 private:
  void digestAllBelow(KelObj obj);
  void findCanonical(KelObj obj);
  KelObj canonical(KelObj obj) const;
  void describe(KelObj obj, String& description) const;

  HashMap<uint64_t, KelObj> canonical_; /* by identity */
  Map<KelObjDigest, KelObj> firstWithDigest_;
};

}  // namespace tovk
