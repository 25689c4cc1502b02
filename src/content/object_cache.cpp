/*
 * Keeps the two maps between KelObjs and PDE objects for each document, and decides whether a
 * recorded copy may still be used. PDEObjCacheNoteChange gives each change a number from one
 * counter that the documents share, and PDEObjCacheGetKelObj compares such numbers with the one at
 * which it last checked an entry. The maps hold bare pointers, so an object must be purged before
 * its memory is freed.
 */
#include "content/object_cache.h"

#include "content/doc_data.h"
#include "content/kel_utilities.h"
#include "content/state.h"
#include "objects/dictionary.h"
#include "objects/walks/guarded_walks.h"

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
  const auto reverse = cache.kelToPDE.find({KelObjIdentity(pair->second.obj), object->type});
  // The first object inserted for a KelObj and type keeps that place, so the reverse entry may
  // belong to another object and must then stay.
  if (reverse != cache.kelToPDE.end() && reverse->second == object) cache.kelToPDE.erase(reverse);
  cache.pdeToKel.erase(pair);
}

/* Fonts and color spaces have no setters that change their KelObj. */
bool canChange(PDEType type) { return type != kPDEFont && type != kPDEColorSpace; }

/* Whether a setter has changed `obj`, or an object that it refers to, after the change number `since`. */
bool changedSince(KelObj obj, uint64_t since) {
  const PDEObjCache* cache = cacheOf(obj);
  // `lastChange` is the highest number in this document. If it is not above `since`, the walk can
  // be skipped.
  if (!cache || cache->lastChange <= since) return false;
  return !walkTree(obj, [&](KelObj value, Vector<KelObj>& kids) {
    if (!KelObjHasEntry(value)) return true;
    const auto change = cache->changedAt.find(KelObjIdentity(value));
    // Returning false ends the walk, which makes changedSince true. Changes numbered `since` or
    // lower were already covered by the last check.
    if (change != cache->changedAt.end() && change->second > since) return false;
    for (KelObj element : elementsOf(value)) kids.push_back(element);
    if (isDictOrStream(value))
      for (const auto& entry : dictEntries(value)) kids.push_back(entry.value);
    return true;
  });
}

}  // namespace

bool PDEObjCacheIsCopiedElsewhere(PDEObject object, KelDoc doc) {
  for (const auto& [other, data] : contentState().documents)
    if (other != doc && !PDEIsScratchKelDoc(other) && data->cache.pdeToKel.contains(object)) return true;
  return false;
}

void PDEObjCacheShareCopies(PDEObject object, PDEObject copy) {
  for (const auto& [doc, data] : contentState().documents) {
    // Asking through PDEObjCacheGetKelObj leaves out outdated copies, and is why the new entry may
    // carry the current change number.
    const KelObj known = PDEObjCacheGetKelObj(doc, object);
    if (!KelObjIsNullValue(known))
      data->cache.pdeToKel.try_emplace(copy, PDEObjCache::Known{known, contentState().changes});
  }
}

void PDEObjCacheNoteChange(KelObj obj) {
  PDEObjCache* cache = cacheOf(obj);
  // If the counter stands at 7, both fields become 8, and entries checked at 7 are examined again
  // when next used.
  if (cache) cache->changedAt[KelObjIdentity(obj)] = cache->lastChange = ++contentState().changes;
}

void PDEObjCacheReset(PDEObjCache& cache) {
  std::erase_if(cache.kelToPDE, [&](const auto& pair) { return !cache.fontCodeUse.contains(pair.second); });
  std::erase_if(cache.pdeToKel, [&](const auto& pair) { return !cache.fontCodeUse.contains(pair.first); });
}

void PDEObjCacheForget(PDEObjCache& cache, const std::function<bool(KelObj)>& isGone) {
  // Collects first, because PDEObjCacheRemove erases from the map that the loop reads.
  Vector<PDEObject> gone;
  for (const auto& [object, known] : cache.pdeToKel)
    if (isGone(known.obj)) gone.push_back(object);
  for (const PDEObject object : gone) PDEObjCacheRemove(cache, object);
  std::erase_if(cache.fontsToEmbed, [&](const auto& font) { return isGone(font.second); });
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
  // Keys sort by identity and then by type, so the objects of one KelObj are neighbours, and the
  // range starts at the first type code.
  for (auto pair = cache->kelToPDE.lower_bound({identity, kPDEContent});
       pair != cache->kelToPDE.end() && pair->first.first == identity; ++pair)
    objects.push_back(pair->second);
  return objects;
}

KelObj PDEObjCacheGetKelObj(KelDoc doc, PDEObject object) {
  auto& pairs = PDEDocDataGet(doc).cache.pdeToKel;
  const auto found = pairs.find(object);
  if (found == pairs.end() || isNull(found->second.obj)) return kelNullObj;
  auto& [obj, checkedAt] = found->second;
  if (checkedAt == contentState().changes || !canChange(object->type)) return obj;
  // An object that wraps `obj` itself cannot be out of step with it. Otherwise a change on either
  // side, original or copy, makes the copy unusable.
  if (!sameBits(obj, object->kelObj()) &&
      (changedSince(object->kelObj(), checkedAt) || changedSince(obj, checkedAt)))
    return kelNullObj;
  // With checkedAt 3 and a counter of 5, finding no change above 3 moves checkedAt to 5, so both
  // walks are skipped until the next change.
  checkedAt = contentState().changes;
  return obj;
}

void PDEObjCacheForgetOldCopies(PDEObject object) {
  for (const auto& [doc, data] : contentState().documents)
    if (isNull(PDEObjCacheGetKelObj(doc, object))) PDEObjCacheRemove(data->cache, object);
}

void PDEObjCacheInsertCopy(KelObj copy, PDEObject object) {
  PDEObjCache* cache = cacheOf(copy);
  if (!cache) return;
  // `emplace` would keep an older entry, so that one goes first, together with its reverse entry.
  PDEObjCacheRemove(*cache, object);
  cache->pdeToKel.emplace(object, PDEObjCache::Known{copy, contentState().changes});
}

void PDEObjCacheInsert(KelObj obj, PDEObject object) {
  PDEObjCacheInsertCopy(obj, object);
  if (PDEObjCache* cache = cacheOf(obj))
    cache->kelToPDE.emplace(std::pair(KelObjIdentity(obj), object->type), object);
}

void PDEObjCachePurgeObject(PDEObject object) noexcept {
  for (const auto& [doc, data] : contentState().documents) {
    PDEObjCacheRemove(data->cache, object);
    // Otherwise a new object at the same address would inherit the codes of this one.
    data->cache.fontCodeUse.erase(object);
  }
}

PDEFontCodeUse* PDEFontCodeUseGetTable(KelDoc doc, PDEObject font) {
  auto& tables = PDEDocDataGet(doc).cache.fontCodeUse;
  const auto found = tables.find(font);
  return found == tables.end() ? nullptr : &found->second;
}

PDEFontCodeUse& PDEFontCodeUseRegister(KelDoc doc, PDEObject font) {
  // Creates an empty table if there is none. From then on PDEObjCacheReset keeps the font's
  // entries.
  return PDEDocDataGet(doc).cache.fontCodeUse[font];
}

void PDEFontCodeUseAdopt(KelDoc source, KelDoc target, PDEObject font) {
  const PDEFontCodeUse* use = source == target ? nullptr : PDEFontCodeUseGetTable(source, font);
  // `insert` keeps the codes that the target already has and adds the others.
  if (use) PDEFontCodeUseRegister(target, font).insert(use->begin(), use->end());
}

}  // namespace tovk
