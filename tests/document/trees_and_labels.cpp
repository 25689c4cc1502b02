#include "document/trees.h"
#include "pdf.h"
#include "raises.h"

using namespace tovk;

namespace {

KelObj nameKey(PDDoc doc, const std::string& text) {
  return KelNewString(PDDocGetKelDoc(doc), false, text.data(), static_cast<int32_t>(text.size()));
}

std::string padded(int number) { return std::to_string(100000 + number); }

BXBool collectInts(KelObj, KelObj value, void* all) {
  static_cast<std::vector<int>*>(all)->push_back(KelIntegerValue(value));
  return true;
}

TEST(Trees, HoldAThousandNamesInOrder) {
  PDDoc doc = PDDocCreate();
  PDNameTree tree = PDNameTreeNew(doc);
  for (int i = 999; i >= 0; --i) PDNameTreePut(tree, nameKey(doc, padded(i)), KelNewInteger(PDDocGetKelDoc(doc), false, i));
  std::vector<int> all, expected;
  for (int i = 0; i < 1000; ++i) {
    expected.push_back(i);
    KelObj value;
    ASSERT_TRUE(PDNameTreeGet(tree, padded(i).data(), 6, &value)) << i;
    EXPECT_EQ(KelIntegerValue(value), i);
  }
  PDNameTreeEnum(tree, collectInts, &all);
  EXPECT_EQ(all, expected);
  for (int i = 0; i < 1000; ++i) PDNameTreeRemove(tree, padded(i).data(), 6);
  EXPECT_FALSE(PDNameTreeGet(tree, padded(5).data(), 6, nullptr));
  PDNameTreePut(tree, nameKey(doc, "again"), KelNewInteger(PDDocGetKelDoc(doc), false, 1));
  EXPECT_TRUE(PDNameTreeGet(tree, "again", 5, nullptr));
  PDDocClose(doc);
}

TEST(Trees, ThatLeadBackToThemselvesEnd) {
  TestDoc doc({{1, "<</Pages 2 0 R/Names<</Dests 3 0 R>>>>"},
               {2, "<</Kids[]/Count 0>>"},
               {3, "<</Kids[3 0 R 4 0 R]>>"},
               {4, "<</Names[(a) 1 (b) 2 (odd)]>>"}});
  PDNameTree tree = PDDocGetNameTree(doc, atoms::Dests);
  KelObj value;
  EXPECT_TRUE(PDNameTreeGet(tree, "b", 1, &value));
  EXPECT_FALSE(PDNameTreeGet(tree, "c", 1, &value));
  std::vector<int> all;
  PDNameTreeEnum(tree, collectInts, &all);
  EXPECT_EQ(all, (std::vector<int>{1, 2}));
  EXPECT_RAISE(0x20010003, PDNameTreePut(tree, nameKey(doc, "x"), value));
}

std::string labelOf(PDDoc doc, int index) {
  char text[300];
  PDDocGetLabelForPageNum(doc, index, text, sizeof text);
  return text;
}

std::string labels(PDDoc doc) {
  std::string all;
  for (int i = 0; i < PDDocGetNumPages(doc); ++i) all += labelOf(doc, i) + " ";
  return all;
}

TEST(PageLabels, CountInEveryStyleAndAreFound) {
  PDDoc doc = newDocWithPages(60);
  PDDocSetPageLabel(doc, 0, PDPageLabelNew(doc, atoms::r, nullptr, 0, 1));
  PDDocSetPageLabel(doc, 4, PDPageLabelNew(doc, atoms::D, "A-", 2, 8));
  PDDocSetPageLabel(doc, 6, PDPageLabelNew(doc, atoms::A, nullptr, 0, 1));
  EXPECT_EQ(labelOf(doc, 3), "iv");
  EXPECT_EQ(labelOf(doc, 5), "A-9");
  EXPECT_EQ(labelOf(doc, 6 + 26), "AA");
  EXPECT_EQ(labelOf(doc, 6 + 52), "AAA");
  EXPECT_EQ(PDDocFindPageNumForLabel(doc, "iv"), 3);
  EXPECT_EQ(PDDocFindPageNumForLabel(doc, "A-9"), 5);
  EXPECT_EQ(PDDocFindPageNumForLabel(doc, "AA"), 32);
  EXPECT_EQ(PDDocFindPageNumForLabel(doc, "xx"), -1);
  PDDocSetPageLabel(doc, 59, PDPageLabelNew(doc, atoms::R, nullptr, 0, 2000000000));
  EXPECT_EQ(labelOf(doc, 59), "2000000000");
  PDDocClose(doc);
}

TEST(PageLabels, StayWithTheirPages) {
  PDDoc doc = newDocWithPages(6);
  PDDocSetPageLabel(doc, 0, PDPageLabelNew(doc, atoms::r, nullptr, 0, 1));
  PDDocSetPageLabel(doc, 4, PDPageLabelNew(doc, atoms::D, nullptr, 0, 1));
  EXPECT_EQ(labels(doc), "i ii iii iv 1 2 ");
  PDDocDeletePages(doc, 3, 4, nullptr, nullptr);
  EXPECT_EQ(labels(doc), "i ii iii 2 ");
  PDPageRelease(PDDocCreatePage(doc, -1, {0, 1 << 16, 1 << 16, 0}));
  EXPECT_EQ(labels(doc), "1 i ii iii 2 ");
  PDDocClose(doc);
}

}  // namespace
