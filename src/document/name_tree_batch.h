/* Puts many names into a name tree at once.
 *
 * If they are many beside those that the tree has, the tree is listed once and then written anew. That takes
 * a fraction of the time of single searches and insertions. */
#pragma once

#include "objects/dictionary.h"
#include "tovk/pd/trees.h"

namespace tovk {

class NameTreeBatch {
 public:
  /* `tree` may be null. `count` is the number of names to come, roughly. */
  NameTreeBatch(PDNameTree tree, size_t count);

  /* Whether the tree has the name already. */
  bool has(const String& name) const;
  /* Does the same as PDNameTreePut for each entry. Call it once. If it fails in between, the tree still has
   * the names that it had. */
  void put(PDNameTree tree, const Vector<DictEntry>& added);

 private:
  PDNameTree tree_;
  bool listed_ = false;
  Map<String, DictEntry> pairs_; /* if `listed_`: what is in the tree */
};

}  // namespace tovk
