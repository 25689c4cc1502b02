#include "editing/layers/flatten_streams.h"

#include "content/parser/parse.h"
#include "content/writer/write.h"
#include "editing/layers/flatten_content.h"
#include "editing/layers/layer_graph.h"
#include "objects/dictionary.h"
#include "objects/entries.h"
#include "objects/walks/copy.h"
#include "optional_content/edits.h"
#include "tovk/pdoc/contexts.h"
#include "tovk/pdoc/memberships.h"

namespace tovk {
namespace {

/* Rewrites the stream without its hidden content. Its BBox and Matrix are not changed. */
void PDEFormFlattenOC(const LayerGraph::Layered& stream, PDOCContext context) {
  const ContentRef content = parseInheriting(stream.object, {stream.resources});
  if (!ContentFlattening(content.get(), context, true).apply()) return;
  /* Not every PDF reader looks for a Type 3 glyph's resources in the glyph's stream, so add them to the
   * enclosing resources too. */
  const bool isGlyph = stream.use == LayerGraph::Use::glyph;
  writeIntoStream(*content, stream.object, isGlyph ? stream.resources : kelNullObj);
}

/* Takes the objects with these identities out of a dictionary or an array. */
void removeFrom(KelObj holder, const HashSet<uint64_t>& identities) {
  const auto goes = [&](KelObj value) {
    return KelObjHasEntry(value) && identities.contains(KelObjIdentity(value));
  };
  for (int32_t i = lengthOf(holder) - 1; i >= 0; --i) {
    if (goes(KelArrayGet(holder, i))) KelArrayRemoveNth(holder, i);
  }
  if (!isDict(holder)) return;
  for (const KelDictItem& item : KelDictItems(holder)) {
    if (goes(item.value)) KelDictRemoveKey(holder, KelNameFromKey(KelObjGetDoc(holder), item.key));
  }
}

/* Removes hidden XObjects from the dictionaries and arrays that still list them. A hidden form is also
 * emptied, since a reference from the structure tree may keep it in the file. */
void discard(const Vector<const LayerGraph::Layered*>& hidden) {
  HashSet<uint64_t> identities;
  /* Keyed by identity, so that each holder is searched only once: a holder may list thousands of XObjects. */
  Map<uint64_t, KelObj> holders;
  for (const LayerGraph::Layered* each : hidden) {
    if (isStream(each->object) && nameOf(each->object, atoms::Subtype) == atoms::Form)
      writeIntoStream(*newContent(), each->object);
    identities.insert(KelObjIdentity(each->object));
    for (KelObj holder : each->holders) holders.emplace(KelObjIdentity(holder), holder);
  }
  for (const auto& [identity, holder] : holders) removeFrom(holder, identities);
}

/* Copies the objects from which layers can be reached, each once. All other objects are shared with the
 * original. */
KelObj copyOfLayeredParts(KelObj root, const LayerGraph& graph, TaggedCopies& tagged) {
  struct Copying {
    const LayerGraph& graph;
    TaggedCopies& tagged;
  } copying = {graph, tagged};
  KelCopyOptions options = {};
  options.decide = [](void* data, KelObj child, [[maybe_unused]] KelObj parent, [[maybe_unused]] KelObj key,
                      [[maybe_unused]] int32_t index, [[maybe_unused]] KelDoc target,
                      KelObj* replacement) -> int32_t {
    *replacement = child;
    return static_cast<Copying*>(data)->graph.leadsToLayers(child) ? kelCopyObject : kelCopyReplace;
  };
  options.copied = [](void* data, KelObj source, KelObj copy) {
    if (!isStream(source)) return;
    if (!isNull(entryOf(source, atoms::StructParents)) || !isNull(entryOf(source, atoms::StructParent)))
      static_cast<Copying*>(data)->tagged.emplace(KelObjIdentity(source), copy);
  };
  return KelObjCopyToDoc(root, KelObjGetDoc(root), &options, &copying);
}

}  // namespace

bool flattenStreamsInPlace(std::span<const KelObj> roots, PDOCContext context) {
  const LayerGraph graph(roots);
  auto isHidden = [&](const LayerGraph::Layered& layered) {
    return layered.use == LayerGraph::Use::xObject &&
           !isDrawn(PDOCMDGetFromKelObj(entryOf(layered.object, atoms::OC)), context);
  };
  for (const LayerGraph::Layered& stream : graph.layered()) {
    if (isDict(stream.resources) && !isHidden(stream)) PDEFormFlattenOC(stream, context);
  }
  /* Discard hidden XObjects and OC entries only now: flattening the streams that paint them needed those
   * entries. */
  Vector<const LayerGraph::Layered*> hidden;
  for (const LayerGraph::Layered& layered : graph.layered()) {
    if (isHidden(layered)) hidden.push_back(&layered);
  }
  discard(hidden);
  for (const LayerGraph::Layered& layered : graph.layered()) KelDictRemove(layered.object, atoms::OC);
  return !graph.layered().empty();
}

bool flattenStreamCopies(KelObj root, PDOCContext context, TaggedCopies& tagged) {
  const LayerGraph graph({&root, 1});
  if (graph.layered().empty()) return false;
  requireEditPermission(PDOCContextGetPDDoc(context));
  const KelObj copy = copyOfLayeredParts(directCopyOf(root), graph, tagged);
  flattenStreamsInPlace({&copy, 1}, context);
  for (const KelDictItem& item : KelDictItems(root)) {
    if (!graph.leadsToLayers(item.value)) continue;
    const KelObj key = KelNameFromKey(KelObjGetDoc(root), item.key);
    KelDictPutKey(root, key, storable(KelDictGetKey(copy, key)));
  }
  return true;
}

}  // namespace tovk
