#include "document/document.h"
#include "document/progress.h"
#include "editing/error_codes.h"
#include "editing/optimize/object_digests.h"
#include "editing/optimize/optimizing.h"
#include "graphics/resources/resource_walker.h"
#include "objects/dictionary.h"
#include "objects/guarded_walks.h"
#include "objects/names.h"

namespace tovk {
namespace {

class DuplicateRemover final : public KelResourceEnumerator {
 public:
  DuplicateRemover(const ProgressProcs& progress, ProgressScope& scope)
      : progress_(progress), scope_(scope) {}

  void EnumPage(KelObj page) override {
    scope_.step(pagesDone_++);
    require(!progress_.cancelled(), err::userCanceled);
    const KelObj annots = arrayOf(page, atoms::Annots);
    if (lengthOf(annots) > 0 &&
        nameOf(KelArrayGet(annots, lengthOf(annots) - 1), atoms::Subtype) == atoms::TrapNet)
      return;
    if (isDict(page)) consider(page, KelNewName(KelObjGetDoc(page), false, atoms::Contents));
    KelResourceEnumerator::EnumPage(page);
  }

  /* Property lists may be told apart by their identity, and fonts have a pass of their own. */
  void EnumResourcesDict(KelObj resources) override {
    if (isDict(resources) && !WasVisited(resources)) {
      for (KelObj category : keysOf(resources)) {
        const KelObj entries = KelDictGetKey(resources, category);
        const bool skipped = isName(category, atoms::ProcSet) || isName(category, atoms::Properties) ||
                             isName(category, atoms::Font);
        if (skipped || !isDict(entries) || !categories_.first(entries)) continue;
        for (KelObj name : keysOf(entries)) consider(entries, name);
      }
    }
    KelResourceEnumerator::EnumResourcesDict(resources);
  }

  /* Only after the walk, so that one that fails changes nothing. */
  void apply() const {
    for (const Replacement& replacement : replacements_)
      KelDictPutKey(replacement.dict, replacement.key, replacement.object);
  }

 private:
  struct Replacement {
    KelObj dict, key, object;
  };

  static Vector<KelObj> keysOf(KelObj dict) {
    Vector<KelObj> keys;
    for (const KelDictItem& item : KelDictItems(dict))
      keys.push_back(KelNameFromKey(KelObjGetDoc(dict), item.key));
    return keys;
  }

  void consider(KelObj dict, KelObj key) {
    const KelObj value = KelDictGetKey(dict, key);
    const KelObj replacement = digests_.replacementFor(value);
    if (value.indirect && !KelObjEqual(replacement, value)) replacements_.push_back({dict, key, replacement});
  }

  const ProgressProcs& progress_;
  ProgressScope& scope_;
  int32_t pagesDone_ = 0;
  ObjectDigests digests_;
  Visited categories_;
  Vector<Replacement> replacements_;
};

}  // namespace

void PDDocRemoveDuplicateObjects(PDDoc doc, const ProgressProcs& progress) {
  if (!doc) return;
  ProgressScope scope(progress.monitor, progress.monitorData, PDDocGetNumPages(doc));
  PDProgressMonitorSetErrorText(progress.monitor, err::consolidatingImages, progress.monitorData);
  DuplicateRemover remover(progress, scope);
  remover.EnumDocument(doc->kel);
  remover.apply();
}

}  // namespace tovk
