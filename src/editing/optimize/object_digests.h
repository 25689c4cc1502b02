/* Finds indirect objects with equal contents.
 *
 * Each indirect object has a canonical object: the first one seen with the same contents. References are
 * compared by the canonical object of their target, so targets are processed first and each object is read
 * once. A reference back to an object still in progress is compared by identity, so cycles terminate and
 * never make two objects equal. */
#pragma once

#include <array>

#include "objects/value.h"
#include "support/memory.h"

namespace tovk {

using KelObjDigest = std::array<uint8_t, 16>;

/* Returns the MD5 digest of the first `mostBytes` of the stream's own data, without decoding it. */
KelObjDigest digestOfStreamData(KelObj stream, uint64_t mostBytes = UINT64_MAX);

class ObjectDigests {
 public:
  /* Returns an earlier object equal to `obj` that can replace it, or `obj` itself when there is none. */
  KelObj replacementFor(KelObj obj);

 private:
  void digestAllBelow(KelObj obj);
  void findCanonical(KelObj obj);
  KelObj canonical(KelObj obj) const;
  void describe(KelObj obj, String& description) const;

  HashMap<uint64_t, KelObj> canonical_; /* an object's identity -> its canonical object */
  Map<KelObjDigest, KelObj> firstWithDigest_;
};

}  // namespace tovk
