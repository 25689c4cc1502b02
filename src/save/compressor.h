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

 private:
  bool visit(uint32_t number) {
    return number < visited_.size() && !std::exchange(visited_[number], uint8_t{1});
  }
  void follow(KelObj start, KelSaveGroup& group);
  void addPages(KelSaveGroup& pages, KelSaveGroup& resources);

  PDDocRec& doc_;
  Vector<uint8_t> visited_; /* by object number */
};

}  // namespace tovk
