#include "content/copied_layers.h"

#include "content/kel_utilities.h"
#include "objects/document.h"
#include "optional_content/copy.h"
#include "optional_content/registry.h"

namespace tovk {

void registerLayers(PDDoc source, const PDEWriterCopyMap& copies) {
  const auto target = static_cast<PDDoc>(KelDocGetPDDoc(copies.target()));
  if (!target || !source || target == source) return;
  HashMap<uint64_t, KelObj> copied;
  for (PDOCG group : OCProperties::Get(source).GetOCGs()) {
    const KelObj copy = copies.PDEWriterCopyMapLookup(group->dict);
    if (isDict(copy) && !OCProperties::Get(target).FindOCG(copy))
      copied.emplace(KelObjIdentity(group->dict), copy);
  }
  if (copied.empty()) return;
  const OCMapProc map = [](KelObj group, KelObj* copy, void* copied) -> BXBool {
    const auto& known = *static_cast<HashMap<uint64_t, KelObj>*>(copied);
    const auto found = known.find(KelObjIdentity(group));
    if (found != known.end()) *copy = found->second;
    return found != known.end();
  };
  PDDocCopyOCFromDoc(target, source, map, &copied, false);
}

void registerCopiedLayers(const PDEWriterCopyMap& copies) {
  Set<PDDoc> sources;
  for (const auto& [group, copy] : copies.copiedGroups())
    if (const KelDoc doc = PDEKelObjGetDoc(group)) sources.insert(static_cast<PDDoc>(KelDocGetPDDoc(doc)));
  for (PDDoc source : sources) registerLayers(source, copies);
}

}  // namespace tovk
