/*
 * Inspects objects through their entries, whose state picks the source: a file offset or an object
 * stream. In any other state nothing is parsed and peeking returns false.
 */
#include "objects/syntax/peek.h"

#include "objects/document.h"
#include "objects/loading.h"
#include "objects/streams/object_stream.h"
#include "objects/xref/xref_section.h"

namespace tovk {

bool KelObjEntryPeek(KelIndirectEntry* entry, ObjTree& tree) {
  bool parsed = false;
  if (entry->state == kelAtOffset) parsed = !unlessDamaged([&] { KelObjEntryParse(entry, tree); });
  if (entry->state == kelInObjStm) unlessDamaged([&] { parsed = KelObjStmParseMember(entry, tree); });
  return parsed;
}

bool KelObjMayHaveKey(KelObj object, std::string_view key) {
  KelObjEntry* entry = object.indirect ? KelObjGetEntryAny(object) : nullptr;
  if (!entry || entry->state != kelInObjStm) return true;
  const std::string_view text = KelObjStmMemberText(asIndirect(entry));
  // Escapes can hide a key, as `/T#79pe` does `Type`, so a '#' anywhere means "maybe", as does
  // empty text.
  return text.empty() || text.find(key) != text.npos || text.find('#') != text.npos;
}

bool KelObjPeek(KelObj object, ObjTree& tree) {
  KelObjEntry* entry = object.indirect ? KelObjGetEntryAny(object) : nullptr;
  return entry && KelObjEntryPeek(static_cast<KelIndirectEntry*>(entry), tree);
}

bool KelObjIsNullInFile(KelObj reference) {
  ObjTree tree;
  // An object that cannot be parsed gives false here, which keeps damage distinct from a real
  // null.
  return KelObjPeek(reference, tree) && tree.root.type == kelNull;
}

}  // namespace tovk
