/* Reads objects from a file that may be damaged.
 *
 * An object is read where the cross-reference data says that it is. If that fails, the file is searched for
 * its label. With repair allowed, the readable part of a malformed object stays, or null. */
#pragma once

#include "objects/document.h"

namespace tovk {

struct ObjParser;

/* Loads the value of an entry in the state kelAtOffset or kelInObjStm, or what is left of it. */
void loadOrRepair(KelIndirectEntry* entry);

/* Loads an entry's value from the parser's position. `bare`: the object has no label, as in an object
 * stream. */
void KelObjEntryLoadFromParser(KelIndirectEntry* entry, ObjParser& parser, bool bare);
/* Like KelObjEntryLoadFromParser, but loads as much of a damaged object as can be read. */
void KelObjEntrySalvageFromParser(KelIndirectEntry* entry, ObjParser& parser, bool bare);
/* Loads an entry's value from the offset entry->place in the document's file. */
void KelObjEntryLoadFromFile(KelIndirectEntry* entry);
/* Like KelObjEntryLoadFromFile, but loads as much of a damaged object as can be read. */
void KelObjEntrySalvage(KelIndirectEntry* entry);
/* Parses the object at the file offset entry->place into `tree`, and leaves the entry unloaded. */
void KelObjEntryParse(KelIndirectEntry* entry, ObjTree& tree);

/* ---- The work that damage may cost ---- */

/* Wraps the reading of an object or object stream that begins at offset `place` of `stream`. If the read
 * raises, the bytes that it consumed are added to the document's `wastedBytes`. The constructor raises
 * once too many bytes were wasted. */
class KelReadScope : NotCopied {
 public:
  KelReadScope(KelDoc doc, const BXStmRec& stream, uint64_t place);
  ~KelReadScope();

 private:
  KelDoc doc_;
  const BXStmRec& stream_;
  uint64_t place_;
  int exceptions_;
};

/* Calls `read`, which reads from offset `place` of the document's input. Like `unlessDamaged`, returns the
 * code of an error that a damaged file causes, or 0, and raises other errors again. */
template <class F>
BXErrorCode KelTryToRead(KelDoc doc, uint64_t place, F&& read) {
  return unlessDamaged([&] {
    KelReadScope scope(doc, *doc->input, place);
    read();
  });
}
/* The `place` for a read whose wasted bytes are counted by an inner KelReadScope. */
inline constexpr uint64_t kelCountedElsewhere = UINT64_MAX;

}  // namespace tovk
