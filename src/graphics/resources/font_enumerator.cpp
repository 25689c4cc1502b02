/*
 * Walks the resources of pages and calls a client procedure for each distinct font found. A range
 * walk uses one enumerator for its pages, so a font met on several pages is reported once, and a
 * false return from the procedure ends the walk through `stopped`. PDDocEnumFonts first gathers
 * the identities of the form's font objects, and the walk then looks up each font in that set to
 * fill in its flags. Damage costs only the font or page where it occurs, while an error from the
 * procedure is carried out of the walk and raised.
 */
#include "graphics/resources/font_enumerator.h"

#include "document/document.h"
#include "document/progress.h"
#include "fonts/records/font_table.h"
#include "graphics/resources/resource_walker.h"
#include "objects/dictionary.h"
#include "objects/walks/guarded_walks.h"

namespace tovk {
namespace {

using ObjectSet = HashSet<uint64_t>;

class FontEnumerator : public KelResourceEnumerator {
 public:
  FontEnumerator(PDDoc doc, PDFontEnumProc procedure, void* clientData, const ObjectSet* formFonts)
      : doc_(doc), procedure_(procedure), clientData_(clientData), formFonts_(formFonts) {
    eachListOnce = true;
  }

  /* Enumerates one page's fonts; damage skips only the rest of that page. An error raised by the client's
   * callback is stored and raised after the walk, because the walk would swallow that error as damage. */
  void enumFontsOf(KelObj page) {
    unlessDamaged([&] { EnumPage(page); });
    raiseIf(callbackError_);
  }

  void EnumFont(KelObj name, KelObj dictionary) override {
    PDFont font = nullptr;
    if (stopped || !isDict(dictionary)) return;
    unlessDamaged([&] { font = PDFontTableFindOrAdd(doc_, dictionary); });
    if (font && reported_.insert(font).second) report(font);
    // The base method also runs for a font that was already reported or could not be read; only a
    // stop prevents it.
    if (!stopped) KelResourceEnumerator::EnumFont(name, dictionary);
  }

 private:
  void report(PDFont font) {
    PDFontFlags flags = {};
    if (formFonts_ && formFonts_->contains(KelObjIdentity(font->fontDict))) flags.flags = kPDFontOfForm;
    // Set before the call: if the procedure raises, the assignment inside the lambda never
    // happens, and the walk stays stopped until enumFontsOf raises the stored error.
    stopped = true;
    callbackError_ =
        attempt([&] { stopped = !procedure_(font, formFonts_ ? &flags : nullptr, clientData_); });
  }

  const PDDoc doc_;
  const PDFontEnumProc procedure_;
  void* const clientData_;
  // Null means that the procedure gets no flags. Otherwise the set belongs to the caller and must
  // outlive the walk.
  const ObjectSet* const formFonts_;
  HashSet<PDFont> reported_;
  BXErrorCode callbackError_ = 0;
};

/* The fonts in the default resources of the interactive form and of its fields. */
ObjectSet fontsOfForm(PDDoc doc) {
  ObjectSet fonts;
  const auto collect = [&](KelObj node, Vector<KelObj>& kids) {
    if (const KelObj own = dictOf(entryOf(node, atoms::DR), atoms::Font); isDict(own))
      for (const KelDictItem& item : KelDictItems(own)) fonts.insert(KelObjIdentity(item.value));
    for (BXAtom key : {atoms::Fields, atoms::Kids})
      for (KelObj kid : elementsOf(entryOf(node, key))) kids.push_back(kid);
    return true;
  };
  // Damage ends the search, but the fonts gathered up to that point are kept and still flagged.
  unlessDamaged([&] { walkTree(entryOf(doc->catalog, atoms::AcroForm), collect); });
  return fonts;
}

void enumFonts(FontEnumerator enumerator, PDDoc doc, int32_t first, int32_t last,
               const BXProgressMonitorProcs* monitor, void* monitorData) {
  ProgressScope progress(monitor, monitorData, last - first + 1);
  for (int32_t index = first; index <= last && !enumerator.stopped; ++index) {
    KelObj page = kelNullObj;
    // A page that cannot be fetched is skipped but still counts as progress: for pages 4 to 6 the
    // total is 3 and the steps are 1, 2 and 3.
    if (!unlessDamaged([&] { page = PDDocGetPageObjByNum(doc, index); })) enumerator.enumFontsOf(page);
    progress.step(index - first + 1);
  }
}

}  // namespace

void PDPageEnumFontResources(PDPage page, PDFontEnumProc procedure, void* clientData) {
  require(procedure != nullptr);
  FontEnumerator(PDPageGetDoc(page), procedure, clientData, nullptr).enumFontsOf(PDPageGetKelObj(page));
}

void enumFontsOutsideForm(PDDoc doc, int32_t first, int32_t last, PDFontEnumProc procedure,
                          void* clientData) {
  // An empty set, not null, so the procedure gets a flags pointer with no flag set.
  const ObjectSet none;
  enumFonts({doc, procedure, clientData, &none}, doc, first, last, nullptr, nullptr);
}

}  // namespace tovk

void PDDocEnumFonts(PDDoc doc, int32_t first, int32_t last, PDFontEnumProc procedure, void* clientData,
                    const BXProgressMonitorProcs* monitor, void* monitorData) {
  using namespace tovk;
  edge([&] {
    PDDocCheckValid(doc);
    require(procedure != nullptr);
    int32_t count = 0;
    PDDocCheckPageRange(doc, &first, &last, &count);
    const ObjectSet formFonts = fontsOfForm(doc);
    enumFonts({doc, procedure, clientData, &formFonts}, doc, first, last, monitor, monitorData);
  });
}
