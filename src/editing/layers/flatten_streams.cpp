#include "editing/layers/flatten_streams.h"

#include "content/parser/parse.h"
#include "content/writer/write.h"
#include "editing/layers/flatten_content.h"
#include "editing/layers/layer_graph.h"
#include "objects/copy.h"
#include "objects/dictionary.h"
#include "optional_content/arrays.h"
#include "optional_content/edits.h"
#include "tovk/pdoc/contexts.h"
#include "tovk/pdoc/memberships.h"

namespace tovk {
namespace {

/* BBox and Matrix, which clip and place the stream, stay as they are. */
void flattenContentOf(const LayerGraph::Layered& stream, PDOCContext context) {
  const ContentRef content = PDEContentParse(stream.object, stream.resources);
  content->inheritsState = true;
  if (!ContentFlattening(content.get(), context, true).apply()) return;
  writeIntoStream(*content, stream.object);
  if (stream.use != LayerGraph::Use::glyph) return;
  /* Not every reader looks for a glyph's resources in its own stream. */
  const KelObj own = entryOf(stream.object, atoms::Resources);
  PDEMergeResourcesDict(&stream.resources, KelObjGetDoc(stream.object), &own);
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

/* Nothing paints a hidden XObject any more, but resource dictionaries may still list it. A form is also
 * emptied, since the logical structure may keep it in the file. */
void discard(const Vector<const LayerGraph::Layered*>& hidden) {
  HashSet<uint64_t> identities;
  Map<uint64_t, KelObj> holders; /* each once: one may list thousands */
  for (const LayerGraph::Layered* each : hidden) {
    if (isStream(each->object) && nameOf(each->object, atoms::Subtype) == atoms::Form)
      writeIntoStream(*newContent(), each->object);
    identities.insert(KelObjIdentity(each->object));
    for (KelObj holder : each->holders) holders.emplace(KelObjIdentity(holder), holder);
  }
  for (const auto& [identity, holder] : holders) removeFrom(holder, identities);
}

/* Copies what leads to layers, each object once, and shares all the rest with the original. */
KelObj copyOfLayeredParts(KelObj root, const LayerGraph& graph) {
  KelCopyOptions options = {};
  options.decide = [](void* data, KelObj child, KelObj, KelObj, int32_t, KelDoc,
                      KelObj* replacement) -> int32_t {
    *replacement = child;
    return static_cast<const LayerGraph*>(data)->leadsToLayers(child) ? kelCopyObject : kelCopyReplace;
  };
  return KelObjCopyToDoc(root, KelObjGetDoc(root), &options, const_cast<LayerGraph*>(&graph));
}

}  // namespace

bool flattenStreamsInPlace(std::span<const KelObj> roots, PDOCContext context) {
  const LayerGraph graph(roots);
  auto isHidden = [&](const LayerGraph::Layered& layered) {
    return layered.use == LayerGraph::Use::xObject &&
           !isDrawn(PDOCMDGetFromKelObj(entryOf(layered.object, atoms::OC)), context);
  };
  for (const LayerGraph::Layered& stream : graph.layered()) {
    if (isDict(stream.resources) && !isHidden(stream)) flattenContentOf(stream, context);
  }
  /* Only now, when all who paint them have been judged. */
  Vector<const LayerGraph::Layered*> hidden;
  for (const LayerGraph::Layered& layered : graph.layered()) {
    if (isHidden(layered)) hidden.push_back(&layered);
  }
  discard(hidden);
  for (const LayerGraph::Layered& layered : graph.layered()) KelDictRemove(layered.object, atoms::OC);
  return !graph.layered().empty();
}

bool flattenStreamCopies(KelObj root, PDOCContext context) {
  const LayerGraph graph({&root, 1});
  if (graph.layered().empty()) return false;
  requireEditPermission(PDOCContextGetPDDoc(context));
  const KelObj copy = copyOfLayeredParts(directCopyOf(root), graph);
  flattenStreamsInPlace({&copy, 1}, context);
  for (const KelDictItem& item : KelDictItems(root)) {
    if (!graph.leadsToLayers(item.value)) continue;
    const KelObj key = KelNameFromKey(KelObjGetDoc(root), item.key);
    KelDictPutKey(root, key, storable(KelDictGetKey(copy, key)));
  }
  return true;
}

}  // namespace tovk
