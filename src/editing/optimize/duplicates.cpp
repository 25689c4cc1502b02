/* Finds equal resources and content streams by their digests, and keeps one of each. */
#include "document/document.h"
#include "document/progress.h"
#include "editing/containers.h"
#include "editing/error_codes.h"
#include "editing/optimize/font_absorption.h"
#include "editing/optimize/object_digests.h"
#include "editing/optimize/optimizing.h"
#include "graphics/resources/resource_walker.h"
#include "objects/walks/guarded_walks.h"

namespace tovk {
namespace {

class DuplicateRemover final : public KelResourceEnumerator {
 public:
  DuplicateRemover(const ProgressProcs& progress, ProgressScope& scope) : progress_(progress), scope_(scope) {
    eachListOnce = true;
  }

  void EnumPage(KelObj page) override {
    scope_.step(pagesDone_++);
    require(!progress_.cancelled(), err::userCanceled);
    const KelObj annots = arrayOf(page, atoms::Annots);
    if (lengthOf(annots) > 0 &&
        nameOf(KelArrayGet(annots, lengthOf(annots) - 1), atoms::Subtype) == atoms::TrapNet)
      return;
    if (isDict(page)) considerContents(page);
    KelResourceEnumerator::EnumPage(page);
  }

  /* Looks for duplicates among the resources. Skips Properties, since equal property lists may be
   * distinguished by object identity, and fonts, which EnumFont handles. */
  void EnumResourcesDict(KelObj resources) override {
    if (isFirstVisit(resources)) {
      for (const auto& [category, entries] : dictEntries(resources)) {
        const bool skipped = isName(category, atoms::ProcSet) || isName(category, atoms::Properties) ||
                             isName(category, atoms::Font);
        if (skipped || !isFirstVisit(entries)) continue;
        for (const DictEntry& entry : dictEntries(entries)) consider({entries, entry.key}, entry.value);
      }
    }
    KelResourceEnumerator::EnumResourcesDict(resources);
  }

  /* Font dictionaries are not merged here; only their Widths, ToUnicode, Type 3 glyphs and programs are
   * shared. */
  void EnumFont(KelObj name, KelObj font) override {
    if (isDict(font) && isFirstVisit(font)) {
      for (const auto& [key, value] : dictEntries(font)) {
        if (isName(key, atoms::Widths) || isName(key, atoms::ToUnicode)) consider({font, key}, value);
        if (isName(key, atoms::CharProcs)) considerGlyphs({font, key}, value);
        if (isName(key, atoms::FontDescriptor)) considerProgram(value);
        if (isName(key, atoms::DescendantFonts))
          for (KelObj cidFont : elementsOf(value)) considerProgram(entryOf(cidFont, atoms::FontDescriptor));
      }
    }
    KelResourceEnumerator::EnumFont(name, font);
  }

  /* Makes the replacements. Called after the walk, so that a failed walk changes nothing. */
  void apply() const {
    for (const auto& [place, object] : replacements_) {
      if (isArray(place.container))
        KelArrayPut(place.container, place.index, object);
      else
        KelDictPutKey(place.container, place.key, object);
    }
  }

 private:
  struct Place {
    KelObj container, key;
    int32_t index = 0; /* used when `container` is an array */
  };

  bool isFirstVisit(KelObj list) {
    return KelObjHasEntry(list) && lists_.insert(KelObjIdentity(list)).second;
  }

  void consider(const Place& place, KelObj value) {
    const KelObj replacement = digests_.replacementFor(value);
    if (value.indirect && !KelObjEqual(replacement, value)) replacements_.emplace_back(place, replacement);
  }

  /* Equal font programs are shared here because the font merging pass (font_merging.h) skips descriptors
   * without Type, which old producers wrote. */
  void considerProgram(KelObj descriptor) {
    const BXAtom key = fontFileKey(descriptor);
    if (key != BXAtomNull)
      consider({descriptor, KelNewName(KelObjGetDoc(descriptor), false, key)}, KelDictGet(descriptor, key));
  }

  void considerGlyphs(const Place& place, KelObj glyphs) {
    consider(place, glyphs);
    if (!isFirstVisit(glyphs)) return;
    for (const DictEntry& glyph : dictEntries(glyphs)) consider({glyphs, glyph.key}, glyph.value);
  }

  /* Shares content streams but never a Contents array, since a client may append to one page's array. */
  void considerContents(KelObj page) {
    const KelObj contents = KelDictGet(page, atoms::Contents);
    if (isStream(contents))
      consider({page, KelNewName(KelObjGetDoc(page), false, atoms::Contents)}, contents);
    if (!isFirstVisit(contents)) return;
    for (int32_t i = 0; i < lengthOf(contents); ++i)
      consider({contents, kelNullObj, i}, KelArrayGet(contents, i));
  }

  const ProgressProcs& progress_;
  ProgressScope& scope_;
  int32_t pagesDone_ = 0;
  ObjectDigests digests_;
  HashSet<uint64_t> lists_; /* identities of the dictionaries and arrays already visited */
  Vector<std::pair<Place, KelObj>> replacements_;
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
