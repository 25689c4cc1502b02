/*
 * Builds a graph breadth-first from the roots, then looks for layers in it. expand() follows the
 * entries of one node at a time and link() appends newly found objects to nodes_, which thus
 * doubles as the work queue. judge() runs once that queue is exhausted, because marking the
 * ancestors of a layered object needs complete parent lists. indexOf_ holds one node per object
 * identity, so shared objects are expanded once and cycles end.
 */
#include "editing/layers/layer_graph.h"

#include "objects/dictionary.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "tovk/pdoc/memberships.h"

namespace tovk {
namespace {

/* The keys that lead to painted streams. The number says through how many levels of dictionaries or arrays
 * below the key every value is followed: 1 for XObject, whose keys are arbitrary names. Below those
 * levels, and in any stream, only the keys of this table are followed. */
constexpr std::pair<const char*, int> followedKeys[] = {
    {"Resources", 0}, {"XObject", 1}, {"Pattern", 1},   {"Font", 1},       {"ExtGState", 1},
    {"SMask", 0},     {"G", 0},       {"CharProcs", 1}, {"Alternates", 1}, {"Image", 0},
    {"AP", 2},        {"MK", 0},      {"I", 0},         {"RI", 0},         {"IX", 0}};

LayerGraph::Use useBelow(BXAtom key) {
  if (key == atoms::XObject || key == atoms::Alternates) return LayerGraph::Use::xObject;
  return key == atoms::CharProcs ? LayerGraph::Use::glyph : LayerGraph::Use::other;
}

Vector<KelObj> valuesOf(KelObj container) {
  Vector<KelObj> values;
  for (KelObj element : elementsOf(container)) values.push_back(element);
  if (!isDict(container)) return values;
  for (const KelDictItem& item : KelDictItems(container)) values.push_back(item.value);
  return values;
}

// Tiling patterns and glyph streams pass as well: they have no such Subtype, and a missing one
// differs from both excluded names.
bool isContentStream(KelObj obj) {
  const BXAtom subtype = nameOf(obj, atoms::Subtype);
  return isStream(obj) && subtype != atoms::Image && subtype != atoms::PS;
}

bool isMembership(KelObj obj) {
  bool found = false;
  unlessDamaged([&] { found = PDOCMDGetFromKelObj(obj) != nullptr; });
  return found;
}

bool hasMembership(KelObj obj) {
  bool found = false;
  unlessDamaged([&] { found = isMembership(entryOf(obj, atoms::OC)); });
  return found;
}

}  // namespace

// For an XObject, only its own OC entry counts here. Layers inside a nested form are found through
// that form's own node.
bool resourcesNameMembership(KelObj resources) {
  return std::ranges::any_of(valuesOf(entryOf(resources, atoms::Properties)), isMembership) ||
         std::ranges::any_of(valuesOf(entryOf(resources, atoms::XObject)), hasMembership);
}

LayerGraph::LayerGraph(std::span<const KelObj> roots) {
  for (KelObj root : roots) {
    if (isDict(root) && indexOf_.try_emplace(KelObjIdentity(root), nodes_.size()).second)
      nodes_.push_back({root, 0, root, Use::other});
  }
  const size_t rootCount = nodes_.size();
  // The size is read anew in each round because expand() appends nodes. Indices stay valid when
  // the vector reallocates; references would not.
  for (size_t i = 0; i < nodes_.size(); ++i) unlessDamaged([&] { expand(i); });
  for (size_t i = rootCount; i < nodes_.size(); ++i) unlessDamaged([&] { judge(i); });
}

bool LayerGraph::leadsToLayers(KelObj object) const {
  const auto found = KelObjHasEntry(object) ? indexOf_.find(KelObjIdentity(object)) : indexOf_.end();
  return found != indexOf_.end() && nodes_[found->second].leadsToLayers;
}

void LayerGraph::expand(size_t index) {
  // Copied rather than referenced, since link() may reallocate nodes_.
  const KelObj object = nodes_[index].object;
  const int listLevels = nodes_[index].listLevels;
  if (listLevels > 0) {
    for (KelObj value : valuesOf(object)) link(index, value, listLevels - 1, nodes_[index].use);
    return;
  }
  for (const auto& [name, levels] : followedKeys) {
    const BXAtom key = atomFromText(name);
    link(index, entryOf(object, key), levels, useBelow(key));
  }
}

void LayerGraph::link(size_t parent, KelObj object, int listLevels, Use use) {
  unlessDamaged([&] {
    if (!isDictOrStream(object) && !isArray(object)) return;
    // A stream can stand where a dictionary of streams is also allowed. If N in AP is a dictionary
    // of states, the levels run AP 2, N 1, state 0; if N is itself a stream, it drops from 1 to 0
    // here, so that its Resources are followed instead of all its values.
    if (isStream(object)) listLevels = 0;
    // Read before the index entry is made: if this raises, indexOf_ has no entry that lacks a
    // node.
    const KelObj own = listLevels == 0 ? dictOf(object, atoms::Resources) : kelNullObj;
    const auto [known, isNew] = indexOf_.try_emplace(KelObjIdentity(object), nodes_.size());
    if (isNew) nodes_.push_back({object, listLevels, isDict(own) ? own : nodes_[parent].resources, use});
    // Any use other than xObject overrides an earlier xObject, whereas a later xObject changes
    // nothing. An object used both ways is therefore not reported as a plain XObject.
    if (use != Use::xObject) nodes_[known->second].use = use;
    nodes_[known->second].parents.push_back(parent);
  });
}

void LayerGraph::judge(size_t index) {
  const Node& node = nodes_[index];
  if (node.listLevels > 0) return;
  bool hasInnerLayers = false;
  if (isContentStream(node.object)) {
    const auto [known, isNew] = namesMembership_.try_emplace(KelObjIdentity(node.resources));
    if (isNew) known->second = resourcesNameMembership(node.resources);
    hasInnerLayers = known->second;
  }
  if (!hasInnerLayers && !hasMembership(node.object)) return;
  Layered& found =
      layered_.emplace_back(Layered{node.object, hasInnerLayers ? node.resources : kelNullObj, node.use});
  for (size_t parent : node.parents) found.holders.push_back(nodes_[parent].object);
  markWithAncestors(index);
}

void LayerGraph::markWithAncestors(size_t index) {
  Vector<size_t> pending{index};
  while (!pending.empty()) {
    Node& node = nodes_[pending.back()];
    pending.pop_back();
    // A node already marked has had its parents queued, so the walk stops there, also in cycles.
    if (!std::exchange(node.leadsToLayers, true))
      pending.insert(pending.end(), node.parents.begin(), node.parents.end());
  }
}

}  // namespace tovk
