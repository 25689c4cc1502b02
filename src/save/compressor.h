/* Chooses which objects go into object streams together, so that a reader that wants one page need not unpack
 * the whole document. */
#pragma once

#include "document/document.h"
#include "save/saver.h"

namespace tovk {

class Compressor {
 public:
  explicit Compressor(PDDocRec& doc);

  /* Returns the groups of objects to compress together: for all objects with `everything`, else one group
   * for the structure tree. */
  Vector<KelSaveGroup> Run(bool everything);

  /* What Run has found on the way. */
  KelFollowed followed;

 private:
  /* Returns whether the object is new. */
  bool visit(uint32_t number, uint8_t mark = KelFollowed::inFull) {
    if (number >= followed.marks.size() || followed.marks[number]) return false;
    followed.marks[number] = mark;
    return true;
  }
  void follow(KelObj start, KelSaveGroup& group);
  void openEntry(KelKey key, KelObj value);
  void openParsed(ObjValue value, KelKey key = kelNoKey);
  void addPages(KelSaveGroup& pages, KelSaveGroup& resources);

  PDDocRec& doc_;
  const KelKey parent_;
  Vector<KelObj> open_; /* found, but not followed yet */
  ObjTree tree_;
};

}  // namespace tovk
