/* Finds the layers (optional content) in the streams that a page or an annotation paints: forms, images,
 * tiling patterns, soft masks, Type 3 glyphs and appearances. For each object, the graph records which
 * objects refer to it, so that every object on the way to a layer can be copied. No content stream is
 * parsed. */
#pragma once

#include <span>

#include "objects/value.h"
#include "support/memory.h"

namespace tovk {

/* Whether a content stream with these resources can have layers of its own. It can if a Properties entry,
 * or the OC entry of an XObject, is a "membership": an optional content group or membership dictionary. */
bool resourcesNameMembership(KelObj resources);

class LayerGraph {
 public:
  /* How an object is used. An OC entry hides only an XObject or an alternate image; it is ignored on an
   * appearance or a mask. */
  enum class Use { xObject, glyph, other };

  /* An object with an OC entry, or a stream whose resources name a membership. */
  struct Layered {
    KelObj object;
    /* The resources with which to parse the stream; the null object when the stream's content has no
     * layers. */
    KelObj resources;
    Use use;
    Vector<KelObj> holders; /* the dictionaries and arrays that refer to `object` */
  };

  /* `roots` are resource dictionaries and annotations. The OC entries of the roots themselves are ignored. */
  explicit LayerGraph(std::span<const KelObj> roots);

  const Vector<Layered>& layered() const { return layered_; }
  /* Whether the object is in layered(), or refers directly or indirectly to one that is. */
  bool leadsToLayers(KelObj object) const;

 private:
  struct Node {
    KelObj object;
    /* For this many levels of dictionaries and arrays below `object`, every value is followed. At 0, only
     * the keys that lead to painted streams are followed. */
    int listLevels;
    KelObj resources; /* the resources of `object`, or of its nearest ancestor that has any */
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
  HashMap<uint64_t, bool> namesMembership_; /* cache for resourcesNameMembership, by identity */
  Vector<Layered> layered_;
};

}  // namespace tovk
