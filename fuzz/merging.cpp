/* Inserts a hostile document's pages into a small form and the other way round, replaces and moves pages, and
 * saves with all optimizations. Whatever fails, the form must keep its own page. */
#include <cstdlib>

#include "objects/type_tests.h"
#include "open_document.h"
#include "tovk/pd/merging.h"

using namespace tovk;

namespace {

// Opens the input and a small built-in form together and merges them in both directions. The form
// is changed first, checked for its own page and saved; then the input document takes in itself
// and the form, has pages replaced and moved, and is saved too. Most calls have their own error
// guard, so the later ones also meet documents that a failed call left half changed.
constexpr int32_t mostPages = 8;

// There is no cross-reference table in this text, so it relies on being opened with repair. Field
// a is its own widget, object 4, while field b keeps its widget apart as object 6. The page, the
// outline, the named destination and the structure tree refer to one another, which gives a merge
// links to carry over.
constexpr std::string_view smallForm = R"(%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 5 0 R]/CO[4 0 R]/DA(/F 9 Tf)/DR<</Font<</F 7 0 R>>>>>>
/Dests<</x[3 0 R/Fit]>>/StructTreeRoot 8 0 R/Outlines 10 0 R/PageLabels<</Nums[0<</S/r>>]>>>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 99 99]>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/Annots[4 0 R 6 0 R]/StructParents 0/Resources<</Font<</F 7 0 R>>>>>>endobj
4 0 obj<</Subtype/Widget/Rect[0 0 9 9]/T(a)/FT/Tx/V(v)/AA<</C<<>>>>>>endobj
5 0 obj<</T(b)/FT/Btn/Opt[(o)]/Kids[6 0 R]>>endobj
6 0 obj<</Subtype/Widget/Rect[0 0 9 9]/Parent 5 0 R/AS/Off>>endobj
7 0 obj<</Type/Font/Subtype/Type1/BaseFont/Courier>>endobj
8 0 obj<</Type/StructTreeRoot/K 9 0 R/RoleMap<</R/P>>/ClassMap<</C<<>>>>/IDTree<</Names[(i)9 0 R]>>
/ParentTree<</Nums[0[9 0 R]]>>>>endobj
9 0 obj<</S/R/P 8 0 R/Pg 3 0 R/K 0/ID(i)/C/C>>endobj
10 0 obj<</First 11 0 R/Last 11 0 R/Count 1>>endobj
11 0 obj<</Title(t)/Parent 10 0 R/Dest/x>>endobj
trailer<</Root 1 0 R>>
)";

/* All of a small document, or the first pages of a larger one. */
void insertInto(PDDoc target, PDDoc source) {
  // A source of 8 pages still gets kPDInsertAll, one of 9 gets kPDInsertBookmarks.
  const uint16_t flags = PDDocGetNumPages(source) <= mostPages ? kPDInsertAll : kPDInsertBookmarks;
  PDDocInsertPages(target, kPDLastPage, source, 0, mostPages, flags | kPDInsertThreads, nullptr, nullptr,
                   nullptr, nullptr);
}

void saveOptimized(PDDoc doc) {
  // The parameters borrow this path, so it has to live until the save has returned.
  const TempPathName path(BXGetRamFileSys());
  PDDocSaveParamsRec params = {};
  params.size = sizeof params;
  params.flags = kPDSaveFull;
  params.optimizations = kPDSaveMergeFonts | kPDSaveRemoveDuplicates | kPDSaveConsolidateBackgrounds;
  params.fileSys = BXGetRamFileSys();
  params.path = path.Get();
  PDDocSaveWithParams(doc, &params);
}

void mergeBothWays(PDDoc form, PDDoc hostile) {
  // Taken before the first change, as the measure for the check below.
  const KelObj ownPage = PDDocGetPageObjByNum(form, 0);
  ignoreErrors([&] { insertInto(form, hostile); });
  // This insertion and the replacement after it work behind page 0, so the form's own page must
  // still be the first.
  ignoreErrors([&] { PDDocInsertPages(form, 0, hostile, 0, 1, 0, nullptr, nullptr, nullptr, nullptr); });
  ignoreErrors([&] { PDDocReplacePages(form, 1, hostile, 0, 1, true, nullptr, nullptr, nullptr, nullptr); });
  // Starts as false, so that an error while fetching the page counts as a lost page too. The abort
  // stands outside the guard.
  bool keptItsPage = false;
  ignoreErrors([&] { keptItsPage = KelObjEqual(PDDocGetPageObjByNum(form, 0), ownPage); });
  if (!keptItsPage) std::abort();
  ignoreErrors([&] { saveOptimized(form); });

  ignoreErrors([&] { insertInto(hostile, hostile); });
  ignoreErrors([&] { insertInto(hostile, form); });
  ignoreErrors([&] { PDDocReplacePages(hostile, 0, form, 0, 1, true, nullptr, nullptr, nullptr, nullptr); });
  ignoreErrors([&] { PDDocMovePage(hostile, kPDBeforeFirstPage, 1); });
  // Needs no guard of its own: it is the last step, and withDocument ignores what it raises.
  saveOptimized(hostile);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  withDocument(data, size, [](PDDoc hostile) {
    withDocument(smallForm.data(), smallForm.size(), [&](PDDoc form) { mergeBothWays(form, hostile); });
  });
  return 0;
}
