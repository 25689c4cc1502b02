/* Inserting, replacing and moving pages. */
#include "tovk/pd/merging.h"

#include <gtest/gtest.h>

#include "document/pdf.h"
#include "document/structure/parent_tree.h"
#include "editing/merge/context.h"

namespace tovk {
namespace {

std::vector<int> heights(PDDoc doc) {
  std::vector<int> result;
  for (int i = 0; i < PDDocGetNumPages(doc); ++i) result.push_back(pageHeight(doc, i));
  return result;
}

void insert(PDDoc target, int after, PDDoc source, int first, int count, uint16_t flags = 0) {
  PDDocInsertPages(target, after, source, first, count, flags, nullptr, nullptr, nullptr, nullptr);
}

/* Two tagged pages. The first links to the second by name, and the outline loops. */
const std::map<int, std::string> linkedPages = {
    {1,
     "<</Type/Catalog/Pages 2 0 R/Outlines 5 0 R/StructTreeRoot 7 0 R/Names<</Dests<</Names[(x)[4 0 "
     "R/Fit]]>>>>>>"},
    {2, "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 7]>>"},
    {3, "<</Type/Page/Parent 2 0 R/StructParents 0/Annots[<</Subtype/Link/Dest(x)>>]>>"},
    {4, "<</Type/Page/Parent 2 0 R/StructParents 1>>"},
    {5, "<</First 6 0 R/Last 6 0 R/Count 1>>"},
    {6, "<</Title(a)/Parent 5 0 R/Next 6 0 R/Dest(x)>>"},
    {7, "<</Type/StructTreeRoot/K[8 0 R 9 0 R]/ParentTree<</Nums[0[8 0 R]1[9 0 R]]>>>>"},
    {8, "<</S/H1/P 7 0 R/Pg 3 0 R/K[0 8 0 R]>>"},
    {9, "<</S/P/P 7 0 R/Pg 4 0 R/K 0>>"}};

TEST(Merging, PagesOfOneDocumentKeepTheirOrder) {
  PDDoc doc = newDocWithPages(3);
  insert(doc, 0, doc, 0, kPDAllPages);
  EXPECT_EQ(heights(doc), (std::vector{1, 1, 2, 3, 2, 3}));
  PDDocMovePage(doc, 4, 0);
  EXPECT_EQ(heights(doc), (std::vector{1, 2, 3, 2, 1, 3}));
  PDDocReplacePages(doc, 1, doc, 0, 3, false, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(heights(doc), (std::vector{1, 1, 2, 3, 1, 3}));
  PDDocClose(doc);
}

TEST(Merging, CancelKeepsTheLastPagesAndFailureNone) {
  PDDoc source = newDocWithPages(3);
  PDDoc target = newDocWithPages(1);
  PDDocInsertPages(
      target, 0, source, 0, 3, 0, nullptr, nullptr,
      [](void* doc) -> BXBool { return PDDocGetNumPages(static_cast<PDDoc>(doc)) > 1; }, target);
  EXPECT_EQ(heights(target), (std::vector{1, 3}));
  putName(PDDocGetPageObjByNum(source, 0), atoms::Type, atoms::Font);
  EXPECT_EQ(attempt([&] { insert(target, 0, source, 0, 3); }), err::noPage);
  EXPECT_EQ(heights(target), (std::vector{1, 3}));
  PDDocClose(source);
  PDDocClose(target);
}

TEST(Merging, ADirectPageBecomesIndirect) {
  const TestDoc source({{1, "<</Type/Catalog/Pages 2 0 R>>"},
                        {2, "<</Type/Pages/Count 1/Kids[<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 7]>>]>>"}});
  PDDoc target = PDDocCreate();
  insert(target, kPDLastPage, source, 0, 1);
  EXPECT_TRUE(KelObjIsIndirect(PDDocGetPageObjByNum(target, 0)));
  EXPECT_EQ(heights(target), std::vector{7});
  PDDocClose(target);
}

TEST(Merging, LinksFollowRenamedDestinations) {
  const TestDoc source(linkedPages);
  PDDoc target = PDDocCreate();
  for (int i = 0; i < 2; ++i) insert(target, kPDLastPage, source, 0, 0, kPDInsertAll);
  const KelObj link = KelArrayGet(entryOf(PDDocGetPageObjByNum(target, 2), atoms::Annots), 0);
  EXPECT_EQ(stringBytes(entryOf(link, atoms::Dest)), "x.000");
  const KelObj bookmark = entryOf(entryOf(PDDocOutlineRoot(target), atoms::Last), atoms::First);
  EXPECT_EQ(stringBytes(entryOf(bookmark, atoms::Dest)), "x.000");
  KelObj destination = kelNullObj;
  ASSERT_TRUE(PDNameTreeGet(PDDocGetNameTree(target, atoms::Dests), "x.000", 5, &destination));
  EXPECT_EQ(PDPageNumFromKelObj(KelArrayGet(destination, 0)), 3);
  PDDocClose(target);
}

TEST(Merging, OnePageBringsOnlyItsOwnTags) {
  const TestDoc source(linkedPages);
  PDDoc target = PDDocCreate();
  insert(target, kPDLastPage, source, 1, 1);
  const KelObj page = PDDocGetPageObjByNum(target, 0);
  const KelObj owner = ownerInSlot(findInParentTree(page, atoms::StructParents), 0);
  EXPECT_EQ(nameOf(owner, atoms::S), atoms::P);
  EXPECT_TRUE(KelObjEqual(entryOf(owner, atoms::Pg), page));
  EXPECT_LE(lengthOf(entryOf(entryOf(owner, atoms::P), atoms::K)), 1);
  EXPECT_EQ(heights(target), std::vector{7});
  PDDocClose(target);
}

}  // namespace
}  // namespace tovk
