/* Finds the layers in the streams that a page or an annotation paints: forms, images, tiling patterns, soft
 * masks, Type 3 glyphs and appearances. Unlike a resource enumerator it remembers who refers to what, so that
 * the ways to those layers can be copied. No content stream is parsed. */
#pragma once

#include <span>

#include "objects/value.h"
#include "support/memory.h"

namespace tovk {

/* Whether a content stream with these resources can have layers of its own: a Properties entry or an
 * XObject's OC entry is a membership. */
bool resourcesNameMembership(KelObj resources);

class LayerGraph {
 public:
  /* Only an XObject or an alternate image is hidden by its OC entry: that of an appearance or a mask is
   * ignored. */
  enum class Use { xObject, glyph, other };

  /* An object with an OC entry, or a stream whose resources name a membership. */
  struct Layered {
    KelObj object;
    KelObj resources; /* to parse it with; the null object when its content has no layers */
    Use use;
    Vector<KelObj> holders; /* the dictionaries and arrays that refer to it */
  };

  /* Looks below resource dictionaries and annotations. Their own entries are not judged. */
  explicit LayerGraph(std::span<const KelObj> roots);

  const Vector<Layered>& layered() const { return layered_; }
  /* Whether the object is layered, or refers to one that is, by whatever way. */
  bool leadsToLayers(KelObj object) const;

 private:
  struct Node {
    KelObj object;
    int listLevels;   /* 0: some keys are followed; 1: all values; 2: all values of all values */
    KelObj resources; /* its own, or the nearest above */
    Use use;
    Vector<size_t> parents;
    bool leadsToLayers = false;
  };

  void expand(size_t index);
  void link(size_t parent, KelObj object, int listLevels, Use use);
  void judge(size_t index);
  void markWithAncestors(size_t index);

  Vector<Node> nodes_;
  HashMap<uint64_t, size_t> indexOf_;
  HashMap<uint64_t, bool> namesMembership_; /* by resource dictionary, which streams may share */
  Vector<Layered> layered_;
};

}  // namespace tovk
