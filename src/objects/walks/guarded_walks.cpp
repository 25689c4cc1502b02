/*
 * Tries a node and then its Parent chain; the lambda keeps the value, since findAlong returns only
 * the node.
 */
#include "objects/walks/guarded_walks.h"

#include "support/atoms.h"

namespace tovk {

KelObj KelDictGetInherited(KelObj node, BXAtom key) {
  KelObj entry = kelNullObj;
  findAlong(node, atoms::Parent, [&](KelObj ancestor) {
    entry = KelDictGet(ancestor, key);
    return !isNull(entry);
  });
  return entry;
}

}  // namespace tovk
