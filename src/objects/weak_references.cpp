/*
 * Lists or destroys the values at a document's weak places, which two maps hold by container id:
 * weakKeys for dictionaries, weakIndices for arrays.
 */
#include "objects/weak_references.h"

#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/document.h"

namespace tovk {

bool KelDocHasWeakReferences(KelDoc doc) { return !doc->weakKeys.empty() || !doc->weakIndices.empty(); }

void KelDocEnumWeakReferences(KelDoc doc, KelObjEnumProc procedure, void* clientData) {
  // The loops run over copies, so a callback that adds or removes marks cannot invalidate their
  // iterators.
  const auto keys = doc->weakKeys;
  const auto indices = doc->weakIndices;
  for (const auto& [id, marked] : keys) {
    KelObj dict = KelObjFromEntry(KelObjGetEntry(id));
    for (KelKey key : marked)
      procedure(KelDictGetKey(dict, KelNameFromKey(doc, key)), kelNullObj, clientData);
  }
  for (const auto& [id, marked] : indices) {
    KelObj array = KelObjFromEntry(KelObjGetEntry(id));
    for (uint32_t index : marked)
      procedure(KelArrayGet(array, static_cast<int32_t>(index)), kelNullObj, clientData);
  }
}

void KelDocDropStaleWeakReferences(KelDoc doc) {
  // Destroying a value can erase marks from the live maps, so the loops walk copies and look each
  // id up again before they resolve its entry.
  const auto keys = doc->weakKeys;
  const auto indices = doc->weakIndices;
  /* A container may itself be in a value that was destroyed before. Then its marks are gone too. */
  for (const auto& [id, marked] : keys)
    if (doc->weakKeys.contains(id))
      KelDictDestroyDirectKeys(KelObjFromEntry(KelObjGetEntry(id)),
                               Vector<KelKey>(marked.begin(), marked.end()));
  for (const auto& [id, marked] : indices)
    if (doc->weakIndices.contains(id))
      KelArrayDestroyDirectAt(KelObjFromEntry(KelObjGetEntry(id)),
                              Vector<uint32_t>(marked.begin(), marked.end()));
}

}  // namespace tovk
