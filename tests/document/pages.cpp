#include <random>

#include "document/pages/page.h"
#include "document/pages/page_tree.h"
#include "objects/error_codes.h"
#include "objects/xref/object_table.h"
#include "pdf.h"
#include "raises.h"
#include "support/notifications.h"
#include "tovk/pd/merging.h"

using namespace tovk;

namespace {

const char catalog[] = "<</Type/Catalog/Pages 2 0 R>>";

std::vector<int> heights(PDDoc doc) {
  std::vector<int> all;
  for (int i = 0; i < PDDocGetNumPages(doc); ++i) all.push_back(pageHeight(doc, i));
  return all;
}

TEST(Pages, KeepTheirOrderThroughInsertionsAndDeletions) {
  PDDoc doc = newDocWithPages(60);
  std::vector<int> expected;
  for (int i = 1; i <= 60; ++i) expected.push_back(i);
  EXPECT_EQ(heights(doc), expected);

  PDPageRelease(PDDocCreatePage(doc, 29, {0, 500 << 16, 100 << 16, 0}));
  expected.insert(expected.begin() + 30, 500);
  PDDocDeletePages(doc, 5, 9, nullptr, nullptr);
  expected.erase(expected.begin() + 5, expected.begin() + 10);
  EXPECT_EQ(heights(doc), expected);
  PDDocDeletePages(doc, kPDAllPages, 0, nullptr, nullptr);
  EXPECT_EQ(PDDocGetNumPages(doc), 0);
  PDDocClose(doc);
}

/* A node that is cut in two keeps what its pages inherit, and contents stay while another page shows them. */
TEST(Pages, ShareWhatTheyInheritAndShow) {
  std::map<int, std::string> objects = {
      {1, catalog}, {30, "<</Type/Font>>"}, {31, "<</Length 5>>stream\n0 0 m\nendstream"}};
  std::string kids;
  for (int number = 3; number < 27; ++number) {
    kids += std::to_string(number) + " 0 R ";
    objects[number] = "<</Type/Page/Parent 2 0 R/Contents 31 0 R>>";
  }
  objects[2] =
      "<</Type/Pages/Count 24/MediaBox[0 0 9 9]/Resources<</Font<</F1 30 0 R>>>>/Kids[" + kids + "]>>";
  TestDoc doc(objects);
  PDPageRelease(PDDocCreatePage(doc, 12, {0, 9 << 16, 9 << 16, 0}));
  PDDocDeletePages(doc, 10, 14, nullptr, nullptr);
  EXPECT_EQ(PDDocGetNumPages(doc), 20);
  for (int index = 0; index < 20; ++index) {
    AcquiredPDPage page(doc, index);
    KelObj fonts = KelDictGet(PDPageGetKelResources(page), atoms::Font);
    EXPECT_EQ(KelObjGetID(KelDictGetKeyString(fonts, "F1")), 30) << index;
    EXPECT_EQ(KelStreamLength(KelDictGet(PDPageGetKelObj(page), atoms::Contents)), 5) << index;
  }
}

TEST(Pages, AHandleFollowsItsPage) {
  PDDoc doc = newDocWithPages(5);
  PDPage held = PDDocAcquirePage(doc, 3), gone = PDDocAcquirePage(doc, 0);
  PDDocDeletePages(doc, 0, 0, nullptr, nullptr);
  EXPECT_EQ(PDPageGetNumber(held), 2);
  held->index = 3;
  held->indexIsStale = true; /* as when the file could not be read for the new index */
  EXPECT_EQ(PDPageGetNumber(held), 2);
  EXPECT_RAISE(err::badParameter, PDPageGetNumber(gone));
  PDPageRelease(gone);
  EXPECT_RAISE(err::notLocked, PDPageRelease(gone));
  PDPageRelease(held);
  PDDocClose(doc);
  EXPECT_RAISE(err::badParameter, PDPageGetNumber(held));
}

TEST(Pages, AllMayBeHeldWhileOthersAreAdded) {
  constexpr int count = 4000;
  PDDoc doc = PDDocCreate();
  std::vector<PDPage> held;
  const clock_t start = clock();
  for (int i = 0; i < count; ++i) held.push_back(PDDocCreatePage(doc, kPDLastPage, letterBox));
  EXPECT_LT(clock() - start, 4 * CLOCKS_PER_SEC);
  held.insert(held.begin() + 1000, PDDocCreatePage(doc, 999, letterBox));
  for (int i = 0; i <= count; ++i) ASSERT_EQ(PDPageGetNumber(held[i]), i);
  for (PDPage page : held) PDPageRelease(page);
  PDDocClose(doc);
}

/* The positions of a huge node's kids are noted, and notes go out of date. */
TEST(Pages, AFlatTreeTellsTheirNumbers) {
  std::map<int, std::string> objects = {{1, catalog}};
  std::string kids;
  for (int number = 3; number < 1203; ++number) {
    kids += std::to_string(number) + " 0 R ";
    objects[number] = "<</Type/Page/Parent 2 0 R>>";
  }
  objects[2] = "<</Type/Pages/Count 1200/Kids[" + kids + "]>>";
  TestDoc doc(objects);
  for (const int deleted : {0, 1, 2}) {
    for (int index = 0; index < PDDocGetNumPages(doc); ++index)
      ASSERT_EQ(PDPageNumFromKelObj(PDDocGetPageObjByNum(doc, index)), index) << deleted;
    PDDocDeletePages(doc, 600, 600, nullptr, nullptr);
  }
}

struct TreeCase {
  const char* what;
  std::map<int, std::string> objects;
  int pages;
};

TEST(Pages, AreFoundInTreesThatAreWrong) {
  const std::string page = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 10 10]>>";
  const auto ten = [](int number) {
    std::string kids = "[";
    for (int n = 0; n < 10; ++n) kids += std::to_string(number) + " 0 R ";
    return kids + "]";
  };
  const TreeCase cases[] = {
      {"a count far too high",
       {{1, catalog},
        {2, "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 1000000>>"},
        {3, page},
        {4, page},
        {5, page}},
       3},
      {"no count", {{1, catalog}, {2, "<</Type/Pages/Kids[3 0 R 4 0 R]>>"}, {3, page}, {4, page}}, 2},
      {"a node that is its own kid",
       {{1, catalog}, {2, "<</Type/Pages/Kids[3 0 R 2 0 R]/Count 2>>"}, {3, page}},
       1},
      {"a node that stands there twice",
       {{1, catalog},
        {2, "<</Type/Pages/Kids[4 0 R 4 0 R]/Count 2>>"},
        {3, page},
        {4, "<</Type/Pages/Parent 2 0 R/Kids[3 0 R]/Count 1>>"}},
       2},
      {"nodes that stand there ten times at each level",
       {{1, catalog},
        {2, "<</Type/Pages/Kids" + ten(3) + "/Count 10000>>"},
        {3, "<</Type/Pages/Parent 2 0 R/Kids" + ten(4) + "/Count 1000>>"},
        {4, "<</Type/Pages/Parent 3 0 R/Kids" + ten(5) + "/Count 100>>"},
        {5, "<</Type/Pages/Parent 4 0 R/Kids" + ten(6) + "/Count 10>>"},
        {6, page}},
       10},
      {"a parent that leads back",
       {{1, catalog}, {2, "<</Type/Pages/Parent 2 0 R/Kids[3 0 R]/Count 1>>"}, {3, page}},
       1},
      {"one page twice", {{1, catalog}, {2, "<</Type/Pages/Kids[3 0 R 3 0 R]/Count 2>>"}, {3, page}}, 2},
  };
  for (const TreeCase& test : cases) {
    SCOPED_TRACE(test.what);
    TestDoc doc(test.objects);
    EXPECT_EQ(PDDocGetNumPages(doc), test.pages);
    for (int i = 0; i < PDDocGetNumPages(doc); ++i) EXPECT_EQ(pageHeight(doc, i), 10);
    EXPECT_FALSE(PDDocGetFlags(doc) & kPDDocModified);
  }
}

/* Their Parent entries lead round in circles, or to nodes that do not hold them. */
TEST(Pages, MayNameTheWrongParent) {
  TestDoc doc({{1, catalog},
               {2, "<</Type/Pages/Parent 2 0 R/Kids[3 0 R 4 0 R]/Count 3/MediaBox[0 0 10 10]>>"},
               {3, "<</Type/Pages/Parent 4 0 R/Kids[5 0 R 6 0 R]/Count 2>>"},
               {4, "<</Type/Page/Parent 3 0 R>>"},
               {5, "<</Type/Page/Parent 2 0 R>>"},
               {6, "<</Type/Page>>"},
               {7, "<</Type/Page/Parent 3 0 R>>"}});
  const int order[] = {5, 6, 4};
  for (int i = 0; i < 3; ++i)
    EXPECT_EQ(PDPageNumFromKelObj(KelDocGetObjByID(PDDocGetKelDoc(doc), order[i])), i);
  EXPECT_EQ(PDPageNumFromKelObj(KelDocGetObjByID(PDDocGetKelDoc(doc), 7)), -1);
  AcquiredPDPage last(doc, 2);
  for (int i = 0; i < 20; ++i) PDPageRelease(PDDocCreatePage(doc, 1, {0, 1 << 16, 1 << 16, 0}));
  EXPECT_EQ(PDPageGetNumber(last), 22);
  PDDocDeletePages(doc, 0, 21, nullptr, nullptr);
  EXPECT_EQ(PDPageGetNumber(last), 0);
  EXPECT_EQ(PDDocGetNumPages(doc), 1);
}

TEST(Pages, TheirRootMayBeADirectDictionary) {
  TestDoc doc({{1, "<</Type/Catalog/Pages<</Type/Pages/Count 3/Kids[2 0 R 3 0 R]/MediaBox[0 0 9 9]>>>>"},
               {2, "<</Type/Page>>"},
               {3, "<</Type/Page>>"}});
  EXPECT_EQ(heights(doc), (std::vector<int>{9, 9}));
  PDPageRelease(PDDocCreatePage(doc, 0, {0, 5 << 16, 9 << 16, 0}));
  PDDocDeletePages(doc, 0, 0, nullptr, nullptr);
  EXPECT_EQ(heights(doc), (std::vector<int>{5, 9}));
}

TEST(Pages, TheOnlyOneMayBeTheRoot) {
  const MemoryFile file(makePDF({{1, catalog}, {2, "<</Type/Page/MediaBox[0 0 9 7]>>"}}));
  PDDoc doc = PDDocOpenFromBXFile(file, nullptr, false);
  PDPageRelease(PDDocCreatePage(doc, 0, {0, 5 << 16, 9 << 16, 0}));
  PDDocSave(doc, 0, nullptr, nullptr, nullptr, nullptr);
  PDDocClose(doc);
  doc = PDDocOpenFromBXFile(file, nullptr, false);
  EXPECT_EQ(heights(doc), (std::vector<int>{7, 5}));
  PDDocClose(doc);
}

TEST(Pages, MayBeDirectDictionaries) {
  TestDoc doc(
      {{1, catalog},
       {2, "<</Type/Pages/Count 3/MediaBox[0 0 9 9]/Kids[<</Type/Page>>3 0 R<</Type/Page/Parent 2 0 R>>]>>"},
       {3, "<</Type/Page/Parent 2 0 R>>"}});
  for (int i = 0; i < 3; ++i) EXPECT_EQ(PDPageNumFromKelObj(PDPageGetKelObj(AcquiredPDPage(doc, i))), i);
}

/* Takes minutes when the repeated nodes are taken out one by one. */
TEST(Pages, ANodeMayStandThereVeryOften) {
  std::string kids = "3 0 R ";
  for (int i = 0; i < 500000; ++i) kids += "4 0 R ";
  kids += "5 0 R";
  const std::string page = "<</Type/Page/MediaBox[0 0 10 10]>>";
  TestDoc doc({{1, catalog},
               {2, "<</Type/Pages/Kids[" + kids + "]/Count 7>>"},
               {3, page},
               {4, "<</Kids[6 0 R]/Count 1>>"},
               {5, page},
               {6, page}});
  EXPECT_EQ(PDDocGetNumPages(doc), 3);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(pageHeight(doc, i), 10);
}

/* With thousands of such nodes, each would be searched for the others below all before it. */
TEST(Pages, NodesMayShareTheirKids) {
  const std::string node = "<</Type/Pages/Kids 3 0 R/Count 5>>";
  TestDoc doc({{1, catalog},
               {2, node},
               {3, "[4 0 R 5 0 R 6 0 R]"},
               {4, node},
               {5, node},
               {6, "<</Type/Page/MediaBox[0 0 10 10]>>"}});
  EXPECT_EQ(heights(doc), std::vector<int>{10});
}

TEST(Pages, BoxesAreInheritedAndCut) {
  TestDoc doc({{1, catalog},
               {2, "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/Rotate -90/MediaBox[200 100 0 0]>>"},
               {3, "<</Type/Page/Parent 2 0 R/CropBox[50 50 500 500]>>"},
               {4, "<</Type/Page/Parent 2 0 R/CropBox[300 300 500 500]/MediaBox[0 0 (text) 5]>>"}});
  AcquiredPDPage first(doc, 0), second(doc, 1);
  BXFixedRect box;
  PDPageGetCropBox(first, &box);
  EXPECT_EQ(box.left >> 16, 50);
  EXPECT_EQ(box.right >> 16, 200);
  EXPECT_EQ(box.top >> 16, 100);
  EXPECT_EQ(PDPageGetRotate(first), 270);
  BXFixed width, height;
  PDPageGetSize(first, &width, &height);
  EXPECT_EQ(width >> 16, 50);
  EXPECT_EQ(height >> 16, 150);
  PDPageGetCropBox(second, &box);
  EXPECT_EQ(box.top >> 16, 500);
  EXPECT_FALSE(PDPageGetBox(first, atoms::ArtBox, &box));
  EXPECT_RAISE(err::badParameter, PDPageSetRotate(first, 45));
  EXPECT_RAISE(err::badParameter, PDPageSetMediaBox(first, {10, 10, 10, 10}));
}

/* A client may edit the dictionaries as objects, also those that the page inherits from. */
TEST(Pages, BoxesAndRotationFollowTheirObjects) {
  TestDoc doc({{1, catalog},
               {2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 30 40]>>"},
               {3, "<</Type/Page/Parent 2 0 R>>"}});
  const KelObj root = static_cast<PDDoc>(doc)->pagesRoot;
  AcquiredPDPage held(doc, 0);
  KelDictPutKeyString(root, "Rotate", KelNewInteger(PDDocGetKelDoc(doc), false, 90));
  EXPECT_EQ(PDPageGetRotate(AcquiredPDPage(doc, 0)), 90);
  EXPECT_EQ(PDPageGetRotate(held), 90);

  KelArrayPut(KelDictGet(root, atoms::MediaBox), 3, KelNewInteger(PDDocGetKelDoc(doc), false, 50));
  PDPageNotifyContentsDidChange(held);
  BXFixed width, height;
  PDPageGetSize(held, &width, &height);
  EXPECT_EQ(width >> 16, 50);
  EXPECT_EQ(height >> 16, 30);
}

TEST(Pages, ANewPageHasTheSizeThatWasAskedFor) {
  TestDoc doc({{1, catalog}, {2, "<</Type/Pages/Kids[]/Count 0/Rotate 90/CropBox[0 0 10 10]>>"}});
  PDPage page = PDDocCreatePage(doc, kPDLastPage, {0, 200 << 16, 100 << 16, 0});
  BXFixed width, height;
  PDPageGetSize(page, &width, &height);
  EXPECT_EQ(width >> 16, 100);
  EXPECT_EQ(height >> 16, 200);
  PDPageRelease(page);
}

TEST(Pages, LastPageOfALargeTreeLoadsNoOther) {
  std::map<int, std::string> objects = {{1, catalog}};
  std::string kids;
  for (int i = 3; i < 3003; ++i) {
    kids += std::to_string(i) + " 0 R ";
    objects[i] = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 10 " + std::to_string(i) + "]>>";
  }
  objects[2] = "<</Type/Pages/Count 3000/Kids[" + kids + "]>>";
  TestDoc doc(objects);
  EXPECT_EQ(pageHeight(doc, 2999), 3002);
  EXPECT_FALSE(KelDocLookupIndirect(PDDocGetKelDoc(doc), 1500)->isLoaded());
}

TEST(Pages, AddedResourcesLeaveOtherPagesAlone) {
  TestDoc doc({{1, catalog},
               {2, "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/Resources<</ProcSet[/PDF]/Font<</F1 5 0 R>>>>>>"},
               {3, "<</Type/Page/Parent 2 0 R>>"},
               {4, "<</Type/Page/Parent 2 0 R>>"},
               {5, "<</Type/Font>>"}});
  AcquiredPDPage first(doc, 0), second(doc, 1);
  PDPageAddKelResource(first, "Font", "F2",
                       KelDictGet(KelDictGet(PDPageGetKelResources(first), atoms::Font), atomFromText("F1")));
  KelObj own = KelDictGet(PDPageGetKelResources(first), atoms::Font);
  EXPECT_TRUE(KelDictKnownKeyString(own, "F1"));
  EXPECT_TRUE(KelDictKnownKeyString(own, "F2"));
  EXPECT_FALSE(KelDictKnownKeyString(KelDictGet(PDPageGetKelResources(second), atoms::Font), "F2"));
  EXPECT_RAISE(err::expectedDict, PDPageAddKelResource(first, "ProcSet", "Text", KelNewNull()));
  EXPECT_EQ(KelArrayLength(KelDictGetKeyString(PDPageGetKelResources(first), "ProcSet")), 1);
}

/* What listeners hear of changes, as text. */
class Heard {
 public:
  Heard() {
    add(kBXNotifyDocWillChangePages, will);
    add(kBXNotifyDocDidChangePages, did);
    add(kBXNotifyPageAreaDidChange, area);
  }
  ~Heard() {
    remove(kBXNotifyDocWillChangePages, will);
    remove(kBXNotifyDocDidChangePages, did);
    remove(kBXNotifyPageAreaDidChange, area);
  }
  std::string text() { return std::exchange(text_, ""); }

 private:
  template <class F>
  void add(int32_t event, F* hear) {
    BXNotificationRegister(event, nullptr, reinterpret_cast<BXProcedure>(hear), this, 0);
  }
  template <class F>
  void remove(int32_t event, F* hear) {
    BWExtensionMgrUnregisterNotification(event, nullptr, reinterpret_cast<BXProcedure>(hear), this);
  }
  static void say(void* heard, std::initializer_list<int64_t> words) {
    for (int64_t word : words) static_cast<Heard*>(heard)->text_ += std::to_string(word) + " ";
  }
  static void will(PDDoc, PDPagesChange change, int32_t first, int32_t last, void* heard) {
    say(heard, {23, change, first, last});
  }
  static void did(PDDoc, PDPagesChange change, int32_t first, int32_t last, BXErrorCode code, void* heard) {
    say(heard, {24, change, first, last, code});
  }
  static void area(PDDoc, uint32_t areas, int32_t first, int32_t last, void* heard) {
    say(heard, {93, areas, first, last});
  }
  std::string text_;
};

TEST(Pages, ListenersHearOfEveryChange) {
  PDDoc doc = newDocWithPages(4);
  AcquiredPDPage page(doc, 2);
  const BXFixedRect half = {0, 1 << 15, 50 << 16, 0};
  Heard heard;
  PDPageSetCropBox(page, half);
  EXPECT_EQ(heard.text(), "23 5 2 2 24 5 2 2 0 93 3 2 2 ");
  PDPageSetBox(page, atoms::ArtBox, half);
  EXPECT_EQ(heard.text(), "23 13 2 2 24 13 2 2 0 ");
  PDPageRelease(PDDocCreatePage(doc, 1, half));
  EXPECT_EQ(heard.text(), "24 0 1 2 0 ");

  /* A deletion that is stopped half-way: what is gone stays gone, and nobody loses count. */
  BXProgressMonitorProcs monitor = {};
  monitor.size = sizeof monitor;
  monitor.setCurrValue = [](int32_t value, void*) {
    if (value == 2) BXRaise(77);
  };
  EXPECT_RAISE(77, PDDocDeletePages(doc, 0, 3, &monitor, nullptr));
  EXPECT_EQ(heard.text(), "23 1 0 3 24 1 0 3 77 ");
  EXPECT_EQ(heights(doc), (std::vector<int>{1, 2, 4}));
  EXPECT_RAISE(err::badParameter, PDPageGetNumber(page));
  page.Release();
  PDDocClose(doc);
}

TEST(Pages, AMonitorSeesTheRemainingPagesOfADeletion) {
  static PDDoc doc;
  static std::vector<std::vector<int>> seen;
  doc = newDocWithPages(4);
  BXProgressMonitorProcs monitor = {};
  monitor.size = sizeof monitor;
  monitor.setCurrValue = [](int32_t, void*) { seen.push_back(heights(doc)); };
  PDDocDeletePages(doc, 1, 2, &monitor, nullptr);
  EXPECT_EQ(seen, (std::vector<std::vector<int>>{{1, 2, 4}, {1, 4}}));
  PDDocClose(doc);
}

TEST(PageTree, AsManyKidsAsPagesDoesNotMakeANodeFlat) {
  for (int padding : {0, 100}) {
    /* A page, an empty node, a page, a node of two, and further pages. Each is as high as its number. */
    std::map<int, std::string> objects = {{1, "<</Type/Catalog/Pages 2 0 R>>"},
                                          {3, "<</Type/Pages/Parent 2 0 R/Kids[]/Count 0>>"},
                                          {4, "<</Type/Pages/Parent 2 0 R/Kids[13 0 R 14 0 R]/Count 2>>"}};
    const int count = 5 + padding;
    std::string kids = "11 0 R 3 0 R 12 0 R 4 0 R";
    for (int page = 1; page <= count; ++page) {
      objects[10 + page] = std::string("<</Type/Page/Parent ") + (page == 3 || page == 4 ? "4" : "2") +
                           " 0 R/MediaBox[0 0 9 " + std::to_string(page) + "]>>";
      if (page > 4) kids += " " + std::to_string(10 + page) + " 0 R";
    }
    objects[2] = "<</Type/Pages/Kids[" + kids + "]/Count " + std::to_string(count) + ">>";
    TestDoc doc(objects);
    for (int index : {2, 1, 3, 0, count - 1}) {
      EXPECT_EQ(pageHeight(doc, index), index + 1);
      EXPECT_EQ(PDPageNumFromKelObj(PDDocGetPageObjByNum(doc, index)), index);
    }
    PDDocDeletePages(doc, 2, 2, nullptr, nullptr);
    PDDocDeletePages(doc, 0, 0, nullptr, nullptr);
    ASSERT_EQ(PDDocGetNumPages(doc), count - 2);
    for (int index = 0; index < count - 2; ++index) EXPECT_EQ(pageHeight(doc, index), index ? index + 3 : 2);
  }
}

/* Moves a page behind another by the functions for objects alone, as a client may do it. */
void movePageObject(PDDoc doc, KelObj page, KelObj neighbor) {
  const auto change = [&](KelObj listed, int added) {
    const KelObj parent = KelDictGet(listed, atoms::Parent), kids = KelDictGet(parent, atoms::Kids);
    int index = 0;
    while (!KelObjEqual(KelArrayGet(kids, index), listed)) ++index;
    added > 0 ? KelArrayInsert(kids, index + 1, page) : KelArrayRemoveNth(kids, index);
    for (KelObj node = parent; KelObjGetType(node) == KelTypeDict; node = KelDictGet(node, atoms::Parent)) {
      const int count = KelIntegerValue(KelDictGet(node, atoms::Count)) + added;
      KelDictPut(node, atoms::Count, KelNewInteger(PDDocGetKelDoc(doc), false, count));
    }
    return parent;
  };
  change(page, -1);
  KelDictPut(page, atoms::Parent, change(neighbor, 1));
}

TEST(PageTree, IsTheSameInEveryOrderAfterEveryKindOfChange) {
  std::mt19937 random(1);
  const auto below = [&](size_t count) { return static_cast<int>(random() % count); };
  PDDoc doc = newDocWithPages(60);
  std::vector<int> expected = heights(doc);
  for (int step = 0; step < 600; ++step) {
    const int count = static_cast<int>(expected.size()), from = below(expected.size());
    const int after = below(expected.size()), height = 1000 + step;
    const auto moveInModel = [&] {
      const int moved = expected[static_cast<size_t>(from)];
      expected.erase(expected.begin() + from);
      expected.insert(expected.begin() + after + (after < from), moved);
    };
    switch (from == after ? 0 : below(4)) {
      case 0:
        PDPageRelease(PDDocCreatePage(doc, after, {0, height << 16, 9 << 16, 0}));
        expected.insert(expected.begin() + after + 1, height);
        break;
      case 1:
        if (count < 20) break;
        PDDocDeletePages(doc, from, from, nullptr, nullptr);
        expected.erase(expected.begin() + from);
        break;
      case 2:
        PDDocMovePage(doc, after, from);
        moveInModel();
        break;
      default: {
        const KelObj page = PDDocGetPageObjByNum(doc, from);
        movePageObject(doc, page, PDDocGetPageObjByNum(doc, after));
        moveInModel();
      }
    }
    const int last = PDDocGetNumPages(doc) - 1;
    for (int index : {std::min(after, last), std::max(after - 1, 0), below(expected.size())}) {
      ASSERT_EQ(pageHeight(doc, index), expected[static_cast<size_t>(index)]) << step;
    }
  }
  EXPECT_EQ(heights(doc), expected);
  PDDocClose(doc);
}

/* A client's own change of Kids may leave Count as it was. Any order of look-ups must find the same pages. */
TEST(PageTree, CountDecidesWhereItDiffersFromTheKids) {
  TestDoc doc({{1, catalog},
               {2, "<</Type/Pages/Count 4/Kids[3 0 R 4 0 R]>>"},
               {3, "<</Type/Pages/Count 2/Parent 2 0 R/Kids[5 0 R 6 0 R]>>"},
               {4, "<</Type/Pages/Count 2/Parent 2 0 R/Kids[7 0 R 8 0 R]>>"},
               {5, "<</Type/Page/MediaBox[0 0 9 1]>>"},
               {6, "<</Type/Page/MediaBox[0 0 9 2]>>"},
               {7, "<</Type/Page/MediaBox[0 0 9 3]>>"},
               {8, "<</Type/Page/MediaBox[0 0 9 4]>>"}});
  PDPageTreePrepareChange(doc);
  const KelObj node = KelDocGetObjByID(PDDocGetKelDoc(doc), 3);
  KelArrayInsert(KelDictGet(node, atoms::Kids), 2, PDDocGetPageObjByNum(doc, 3));
  EXPECT_EQ(heights(doc), (std::vector<int>{1, 2, 3, 4}));
}

TEST(Pages, NullResultsAreBadParameters) {
  PDDoc doc = newDocWithPages(1);
  EXPECT_RAISE(err::badParameter, PDPageGetMediaBox(AcquiredPDPage(doc, 0), nullptr));
  EXPECT_RAISE(err::badParameter, PDDocGetVersion(doc, nullptr, nullptr));
  EXPECT_RAISE(err::badParameter, KelDocGetRoot(nullptr));
  PDDocClose(doc);
}

}  // namespace
