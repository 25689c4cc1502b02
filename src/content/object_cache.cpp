#include "content/object_cache.h"

#include "content/doc_data.h"
#include "content/kel_utilities.h"
#include "content/state.h"

namespace tovk {
namespace {

/* Returns the cache of the document of `obj`, or null if `obj` has no document. */
PDEObjCache* cacheOf(KelObj obj) {
  const KelDoc doc = PDEKelObjGetDoc(obj);
  return doc ? &PDEDocDataGet(doc).cache : nullptr;
}

void PDEObjCacheRemove(PDEObjCache& cache, PDEObject object) {
  const auto pair = cache.pdeToKel.find(object);
  if (pair == cache.pdeToKel.end()) return;
  const auto reverse = cache.kelToPDE.find({KelObjIdentity(pair->second), object->type});
  if (reverse != cache.kelToPDE.end() && reverse->second == object) cache.kelToPDE.erase(reverse);
  cache.pdeToKel.erase(pair);
}

}  // namespace

void PDEObjCacheReset(PDEObjCache& cache) {
  std::erase_if(cache.kelToPDE, [&](const auto& pair) { return !cache.fontCodeUse.contains(pair.second); });
  std::erase_if(cache.pdeToKel, [&](const auto& pair) { return !cache.fontCodeUse.contains(pair.first); });
}

void PDEObjCacheDropDestroyed(PDEObjCache& cache) {
  Vector<PDEObject> destroyed;
  for (const auto& [object, obj] : cache.pdeToKel)
    if (isNull(obj)) destroyed.push_back(object);
  for (const PDEObject object : destroyed) PDEObjCacheRemove(cache, object);
  std::erase_if(cache.fontsToEmbed, [](const auto& font) { return isNull(font.second); });
}

PDEObject PDEObjCacheLookup(KelObj obj, PDEType type) {
  const PDEObjCache* cache = cacheOf(obj);
  if (!cache) return nullptr;
  const auto found = cache->kelToPDE.find({KelObjIdentity(obj), type});
  return found == cache->kelToPDE.end() ? nullptr : found->second;
}

Vector<PDEObject> PDEObjCacheLookupAll(KelObj obj) {
  Vector<PDEObject> objects;
  const PDEObjCache* cache = cacheOf(obj);
  if (!cache) return objects;
  const uint64_t identity = KelObjIdentity(obj);
  for (auto pair = cache->kelToPDE.lower_bound({identity, kPDEContent});
       pair != cache->kelToPDE.end() && pair->first.first == identity; ++pair)
    objects.push_back(pair->second);
  return objects;
}

KelObj PDEObjCacheGetKelObj(KelDoc doc, PDEObject object) {
  const auto& pairs = PDEDocDataGet(doc).cache.pdeToKel;
  const auto found = pairs.find(object);
  return found == pairs.end() || isNull(found->second) ? kelNullObj : found->second;
}

void PDEObjCacheInsertCopy(KelObj copy, PDEObject object) {
  PDEObjCache* cache = cacheOf(copy);
  if (!cache) return;
  PDEObjCacheRemove(*cache, object);
  cache->pdeToKel.emplace(object, copy);
}

void PDEObjCacheInsert(KelObj obj, PDEObject object) {
  PDEObjCacheInsertCopy(obj, object);
  if (PDEObjCache* cache = cacheOf(obj))
    cache->kelToPDE.emplace(std::pair(KelObjIdentity(obj), object->type), object);
}

void PDEObjCachePurgeObject(PDEObject object, KelDoc except) noexcept {
  for (const auto& [doc, data] : contentState().documents) {
    if (doc == except) continue;
    PDEObjCacheRemove(data->cache, object);
    data->cache.fontCodeUse.erase(object);
  }
}

PDEFontCodeUse* PDEFontCodeUseGetTable(KelDoc doc, PDEObject font) {
  auto& tables = PDEDocDataGet(doc).cache.fontCodeUse;
  const auto found = tables.find(font);
  return found == tables.end() ? nullptr : &found->second;
}

PDEFontCodeUse& PDEFontCodeUseRegister(KelDoc doc, PDEObject font) {
  return PDEDocDataGet(doc).cache.fontCodeUse[font];
}

}  // namespace tovk
