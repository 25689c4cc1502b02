/* Inserting, replacing and moving pages. */
#include "tovk/pd/merging.h"

#include <gtest/gtest.h>

#include "document/catalog.h"
#include "document/pdf.h"
#include "document/structure/parent_tree.h"
#include "editing/error_codes.h"
#include "editing/small_documents.h"
#include "interactive/entries.h"
#include "objects/streams/stream.h"
#include "tovk/pde/page_content.h"
#include "tovk/pdoc.h"

namespace tovk {
namespace {

// The height of a page serves as its identity: newDocWithPages(3) gives the heights 1, 2 and 3, so
// the list shows where a page ended up.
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
  // The document is source and target at once, so the pages to copy must not shift when the new
  // ones go in: 1, then 1 2 3, then 2 3.
  insert(doc, 0, doc, 0, kPDAllPages);
  EXPECT_EQ(heights(doc), (std::vector{1, 1, 2, 3, 2, 3}));
  // The second number is the page that moves, the first the page it goes behind: page 0 leaves the
  // front and lands after the page that was number 4.
  PDDocMovePage(doc, 4, 0);
  EXPECT_EQ(heights(doc), (std::vector{1, 2, 3, 2, 1, 3}));
  // Pages 0 to 2 replace pages 1 to 3 of the same document. Overwriting them one by one would read
  // page 1 after it was replaced and give 1 1 1 1 instead of 1 1 2 3.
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
  // The procedure cancels as soon as the target has two pages. The page that came in has height 3,
  // so pages are inserted from the last to the first.
  EXPECT_EQ(heights(target), (std::vector{1, 3}));
  // Spoils the first source page. A failure, unlike a cancel, must leave none of the three pages
  // behind, so the heights are still 1 and 3.
  putName(PDDocGetPageObjByNum(source, 0), atoms::Type, atoms::Font);
  EXPECT_EQ(attempt([&] { insert(target, 0, source, 0, 3); }), err::noPage);
  EXPECT_EQ(heights(target), (std::vector{1, 3}));
  PDDocClose(source);
  PDDocClose(target);
}

/* As when its user closes both windows meanwhile. */
TEST(Merging, GoesOnWithDocumentsThatACancelProcedureCloses) {
  for (const bool replaces : {false, true}) {
    struct Open {
      PDDoc target, source;
    } open = {newDocWithPages(4), newDocWithPages(4)};
    // Keeps the handles for the call and the last check, since the procedure empties the ones in
    // open.
    const Open both = open;
    const BXCancelProc closeBoth = [](void* data) -> BXBool {
      auto& docs = *static_cast<Open*>(data);
      // Emptying the handle along with closing keeps a second call of the procedure from closing
      // the document again. Returning false lets the operation go on.
      if (docs.target) PDDocClose(std::exchange(docs.target, nullptr));
      if (docs.source) PDDocClose(std::exchange(docs.source, nullptr));
      return false;
    };
    if (replaces)
      PDDocReplacePages(both.target, 0, both.source, 0, 3, false, nullptr, nullptr, closeBoth, &open);
    else
      PDDocInsertPages(both.target, 0, both.source, 0, 3, kPDInsertAll, nullptr, nullptr, closeBoth, &open);
    EXPECT_FALSE(open.target || open.source);
    EXPECT_RAISE(err::badParameter, PDDocGetNumPages(both.target));
  }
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
  // A count of 0 together with kPDInsertAll still brings both pages, so the second round makes
  // pages 2 and 3. Its name x is taken by then and becomes x.000.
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

/* Both pages link to the second one, by its name in the tree and in the dictionary, and so do the bookmarks.
 */
TEST(Merging, ARangeOfPagesKeepsItsLinksByName) {
  const TestDoc source(withPages(
      "/Dests<</d[4 0 R/FitB]>>/Names<</Dests<</Names[(t)<</D[4 0 R/Fit]>>(u)[3 0 R/Fit]]>>>>/Outlines 20 0 "
      "R",
      {"", "/Annots[<</Subtype/Link/Dest(t)>><</Subtype/Link/A<</S/GoTo/D/d>>>><</Subtype/Link/Dest(u)>>]"},
      {{20, "<</First 21 0 R/Last 21 0 R>>"}, {21, "<</Title(a)/Parent 20 0 R/Dest(t)>>"}}));
  const OpenDoc target(PDDocCreate());
  // Only the second page is copied. The links by t and d get an explicit destination on its copy;
  // u led to the first page, so its page becomes null.
  insertPages(target, source, 1, 1, kPDInsertBookmarks);
  EXPECT_EQ(show(onPage(target, 0, "Annots")),
            "[<Dest=[p0 Fit]> <A=<D=[p0 FitB] S=GoTo>> <Dest=[null Fit]>]");
  EXPECT_EQ(show(at(PDDoc(target)->catalog, "Outlines/First/Dest")), "[p0 Fit]");
}

TEST(Merging, LargePagesKeepTheirSize) {
  // Both sides exceed 32767, so the size would be lost on a way through 16.16 fixed-point numbers.
  // The box belongs to the inner node 3, and page 4 just inherits it.
  const std::string box = "[0 0 40000 60000.5]";
  const TestDoc source({{1, "<</Type/Catalog/Pages 2 0 R>>"},
                        {2, "<</Type/Pages/Count 2/Kids[3 0 R 5 0 R]>>"},
                        {3, "<</Type/Pages/Parent 2 0 R/Count 1/Kids[4 0 R]/MediaBox" + box + ">>"},
                        {4, "<</Type/Page/Parent 3 0 R>>"},
                        {5, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 7]>>"}});
  const OpenDoc merged(PDDocCreate());
  insertPages(merged, source, 0, 1);
  PDDocReplacePages(merged, 0, source, 1, 1, false, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(show(PDPageGetInheritedAttr(PDDocGetPageObjByNum(merged, 0), atoms::MediaBox)), "[0 0 9 7]");
  PDDocReplacePages(merged, 0, source, 0, 1, false, nullptr, nullptr, nullptr, nullptr);
  PDDocMovePage(source, 1, 0);
  for (KelObj page : {PDDocGetPageObjByNum(merged, 0), PDDocGetPageObjByNum(source, 1)})
    EXPECT_EQ(show(PDPageGetInheritedAttr(page, atoms::MediaBox)), box);
}

TEST(Merging, ANewDocumentTakesTitleAndAuthorAlsoFromXMP) {
  const TestDoc source(withPages(
      "/Metadata 20 0 R", {""},
      {{20, streamOf("/Type/Metadata/Subtype/XML",
                     "<x:xmpmeta xmlns:x='adobe:ns:meta/'><rdf:RDF "
                     "xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description rdf:about='' "
                     "xmlns:dc='http://purl.org/dc/elements/1.1/'><dc:title><rdf:Alt><rdf:li "
                     "xml:lang='x-default'>A title</rdf:li></rdf:Alt></dc:title><dc:creator><rdf:Seq><rdf:li>"
                     "An author</rdf:li></rdf:Seq></dc:creator></rdf:Description></rdf:RDF></x:xmpmeta>")}}));
  const OpenDoc target(PDDocCreate());
  insertPages(target, source);
  // The source states both values in its XMP stream, yet they must arrive in the information
  // dictionary of the new document.
  for (const auto& [key, value] : {std::pair{"Title", "A title"}, std::pair{"Author", "An author"}})
    EXPECT_EQ(stringBytes(at(KelDocGetInfoDict(PDDoc(target)->kel), key)), value);
}

TEST(Merging, TagsKeepTheLanguageOfTheirDocument) {
  const auto tagged = [](const std::string& language) {
    return TestDoc(withPages("/Lang(" + language + ")/StructTreeRoot 20 0 R", {"/StructParents 0"},
                             {{20, "<</Type/StructTreeRoot/K 21 0 R/ParentTree<</Nums[0[21 0 R]]>>>>"},
                              {21, "<</S/P/P 20 0 R/Pg 3 0 R/K 0>>"}}));
  };
  const TestDoc target = tagged("en");
  // The sources state their language in the catalog, where the target already has its own. The
  // element from the German document therefore gets a Lang entry; the one in the target's language
  // needs none.
  for (const char* language : {"de", "en"}) insertPages(target, tagged(language));
  std::string languages;
  for (KelObj element : elementsOf(at(target.catalog(), "StructTreeRoot/K")))
    languages += show(entryOf(element, atoms::Lang));
  EXPECT_EQ(languages, "null(de)null");
}

TEST(Merging, OnePageBringsOnlyItsOwnTags) {
  const TestDoc source(linkedPages);
  PDDoc target = PDDocCreate();
  // Takes the second page alone. Its paragraph, object 9, has to come, while the heading of the
  // first page stays behind.
  insert(target, kPDLastPage, source, 1, 1);
  const KelObj page = PDDocGetPageObjByNum(target, 0);
  const KelObj owner = ownerInSlot(findInParentTree(page, atoms::StructParents), 0);
  EXPECT_EQ(nameOf(owner, atoms::S), atoms::P);
  EXPECT_TRUE(KelObjEqual(entryOf(owner, atoms::Pg), page));
  EXPECT_LE(lengthOf(entryOf(entryOf(owner, atoms::P), atoms::K)), 1);
  EXPECT_EQ(heights(target), std::vector{7});
  PDDocClose(target);
}

TEST(Merging, OnePageBringsTheBlankCellsOfItsRows) {
  const TestDoc source(withPages("/StructTreeRoot 10 0 R", {"/StructParents 0", "/StructParents 1"},
                                 {{10, "<</K 11 0 R/ParentTree<</Nums[0[14 0 R]1[17 0 R]]>>>>"},
                                  {11, "<</S/Table/P 10 0 R/Pg 3 0 R/K[12 0 R 13 0 R 20 0 R]>>"},
                                  {12, "<</S/TR/P 11 0 R/K[14 0 R 15 0 R]>>"},
                                  {13, "<</S/TR/P 11 0 R/K[16 0 R 17 0 R 18 0 R]>>"},
                                  {14, "<</S/TD/P 12 0 R/K 0>>"},
                                  {15, "<</S/TD/P 12 0 R>>"},
                                  {16, "<</S/TD/P 13 0 R/Pg 4 0 R>>"},
                                  {17, "<</S/TD/P 13 0 R/Pg 4 0 R/K 0>>"},
                                  {18, "<</S/TD/P 13 0 R/K 19 0 R>>"},
                                  {19, "<</S/P/P 18 0 R>>"},
                                  {20, "<</S/Caption/P 11 0 R>>"}}));
  const TestDoc target(withPages("", {""}));
  // Row 13 comes whole, since cell 17 has content on the page: also blank cell 16 and cell 18,
  // whose paragraph is empty. Row 12 with its blank cell 15 and the caption have nothing on that
  // page and stay behind.
  insertPages(target, source, 1, 1);
  EXPECT_EQ(show(at(target.catalog(), "StructTreeRoot/K/K")),
            "<K=[<Pg=p1 S=TD> <K=0 Pg=p1 S=TD> <K=<S=P> S=TD>] S=TR>");
}

TEST(Merging, OnePageBringsNothingOfTheOthers) {
  // Annotation 10 leads out of its page by many ways: a reply to 12, fields to hide, a destination
  // on page object 4 with a structure element, a thread, the catalog. The word secret marks what
  // must not follow along.
  const TestDoc source(withPages(
      "/Threads[20 0 R]",
      {"/B[21 0 R]/Annots[10 0 R 11 0 R]", "/Contents 15 0 R/Annots[12 0 R 13 0 R]/B[22 0 R]",
       "/Contents 15 0 R"},
      {{10,
        "<</Subtype/Link/Rect[0 0 1 1]/P 3 0 R/IRT 12 0 R/A<</S/Hide/T[11 0 R 12 0 R 14 0 R]/Next["
        "<</S/GoTo/D[4 0 R/Fit]/SD[16 0 R]>><</S/Thread/D 20 0 R/B 22 0 R>><</Root 1 0 R/Odd 5 0 R>>]>>>>"},
       {11, "<</Subtype/Text/Rect[0 0 1 1]/Contents(mine)>>"},
       {12, "<</Subtype/Text/Rect[0 0 1 1]/Contents(secret)>>"},
       {13, "<</Subtype/Widget/Rect[0 0 1 1]/Parent 14 0 R>>"},
       {14, "<</T(field)/V(secret)/Kids[13 0 R]>>"},
       {15, streamOf("", "secret")},
       {16, "<</S/P/P 16 0 R/Pg 4 0 R/Alt(secret)>>"},
       {20, "<</F 21 0 R/I<</Title(secret)>>>>"},
       {21, "<</T 20 0 R/N 22 0 R/V 22 0 R/P 3 0 R/R[0 0 1 1]>>"},
       {22, "<</N 21 0 R/V 21 0 R/P 4 0 R/R[0 0 2 2]>>"}}));
  // The action entry Odd leads to this page. With its Type spoilt it can't be told as a page by
  // that entry, and its contents must stay out all the same.
  putName(PDDocGetPageObjByNum(source, 2), atoms::Type, atoms::XObject);
  const OpenDoc target(PDDocCreate());
  insertPages(target, source, 0, 1);
  EXPECT_EQ(savedBytes(target).find("secret"), std::string::npos);
  // Annotation 12 and field 14 belong to the second page, so their places become null and the list
  // keeps its length.
  EXPECT_EQ(show(onPage(target, 0, "Annots/0/A/T")), "[<Contents=(mine)> null null]");
  EXPECT_EQ(show(onPage(target, 0, "Annots/0/P")), "p0");
  EXPECT_EQ(show(onPage(target, 0, "B")), "[null]");
}

TEST(Merging, ThreadsKeepTheBeadsOfInsertedPages) {
  const TestDoc source(
      withPages("/Threads[20 0 R 24 0 R]",
                {"/B[21 0 R]/AA<</O<</S/Thread/D 20 0 R>>>>", "/B[22 0 R]", "/B[23 0 R 25 0 R]"},
                {{20, "<</F 21 0 R/I<</Title(story)>>>>"},
                 {21, "<</T 20 0 R/N 23 0 R/V 22 0 R/P 3 0 R/R[1]>>"},
                 {22, "<</N 23 0 R/V 23 0 R/P 4 0 R/R[2]>>"}, /* never leads back to the first */
                 {23, "<</N 22 0 R/V 21 0 R/P 5 0 R/R[3]>>"},
                 {24, "<</F 25 0 R>>"},
                 {25, "<</N 25 0 R/V 25 0 R/P 5 0 R/R[4]>>"}}));
  const TestDoc target(withPages("", {""}));
  // The chain from bead 21 runs 23, 22, 23 and so on, so a walk that waits for the first bead
  // would not end. Without the third page, beads 21 and 22 form a ring of two, and thread 24,
  // whose one bead lies there, does not come.
  insertPages(target, source, 0, 2, kPDInsertThreads);
  // The sign ^ stands for a reference back to an object that is already being printed.
  EXPECT_EQ(show(at(target.catalog(), "Threads")),
            "[<F=<N=<N=^ R=[2] T=^ V=^> R=[1] T=^ V=<N=^ R=[2] T=^ V=^>> I=<Title=(story)>>]");
  EXPECT_TRUE(KelObjEqual(onPage(target, 2, "B/0"), at(target.catalog(), "Threads/0/F/N")));
  EXPECT_EQ(show(onPage(target, 2, "B/0/P")), "p2");
  EXPECT_TRUE(KelObjEqual(onPage(target, 1, "AA/O/D"), at(target.catalog(), "Threads/0")));
}

TEST(Merging, OnlyActionsWithinTheDocumentFollowNewNames) {
  const TestDoc source(withPages("/Dests<</x[3 0 R/Fit]/x.000[3 0 R/FitB]>>", {"/Annots[10 0 R]"},
                                 {{10, "<</Subtype/Widget/Rect[0 0 1 1]/AA<</U 11 0 R>>>>"},
                                  {11, "<</S/GoToR/D/x/Next[11 0 R<</S/GoTo/D(x)>>]>>"}}));
  const TestDoc target(withPages("/Names<</Dests<</Names[(x)[3 0 R/Fit]]>>>>", {""}));
  // Name x is taken in the target and x.000 in the source itself, so the first round makes x.001;
  // the 120th makes x.120.
  for (int i = 0; i < 120; ++i) insertPages(target, source, 0, 0, kPDInsertAll);
  // GoToR aims into another file, where x keeps its meaning, so its D stays. The GoTo action
  // behind it is within this document and gets the new name.
  EXPECT_EQ(show(onPage(target, 1, "Annots/0/AA/U")), "<D=x Next=[^ <D=(x.001) S=GoTo>] S=GoToR>");
  EXPECT_EQ(show(onPage(target, 120, "Annots/0/AA/U/Next/1/D")), "(x.120)");
  EXPECT_EQ(show(at(target.catalog(), "Dests/x.120")), "[p120 Fit]");
}

TEST(Merging, ADestsDictionaryRepeatsTheTree) {
  const TestDoc target(withPages("/Names<</Dests<</Names[(own)[3 0 R/Fit]]>>>>", {""}));
  const TestDoc withTree(withPages("/Names<</Dests<</Names[(a\\000b)[3 0 R/Fit](t)[3 0 R/FitB]]>>>>", {""}));
  insertPages(target, withTree, 0, 0, kPDInsertAll);
  EXPECT_EQ(show(at(target.catalog(), "Dests")), "null");
  // This source brings a Dests dictionary with d. From then on the dictionary has to cover the
  // tree too, including own and t from before.
  insertPages(target, TestDoc(withPages("/Dests<</d[3 0 R/Fit]>>", {""})), 0, 0, kPDInsertAll);
  insertPages(target, withTree, 0, 0, kPDInsertAll);
  // The names with a zero byte are missing here, as a PDF name cannot contain one.
  EXPECT_EQ(show(at(target.catalog(), "Dests")), "<d=[p2 Fit] own=[p0 Fit] t=[p1 FitB] t.000=[p3 FitB]>");
  // Five pairs of name and value: own, t, t.000 and the two names with a zero byte. The name d
  // stays in the dictionary alone.
  EXPECT_EQ(lengthOf(at(target.catalog(), "Names/Dests/Names")), 2 * 5);
}

TEST(Merging, ALargePageListedManyTimesIsRefused) {
  std::string kids;
  // One page with 60000 bytes, listed 3000 times, would make about 180 MB if each mention became a
  // page of its own.
  for (int i = 0; i < 3000; ++i) kids += "3 0 R ";
  Objects objects = withPages("", {"/Large(" + std::string(60000, 'x') + ")"});
  objects[2] = "<</Type/Pages/Kids[" + kids + "]/Count 3000>>";
  const TestDoc source(objects);
  const TestDoc target(withPages("", {""}));
  EXPECT_EQ(attempt([&] { insertPages(target, source); }), err::tooComplex);
  EXPECT_EQ(PDDocGetNumPages(target), 1);
}

/* The places of the many kids are noted at the first page that is copied. */
TEST(Merging, PagesBringTheirShareOfALongElement) {
  // The parent tree names element 800 before 103, the reverse of their order among the kids of
  // element 20. The copies must follow the kids.
  Objects objects = withPages("/StructTreeRoot 10 0 R", {"", "/StructParents 1"},
                              {{10,
                                "<</Type/StructTreeRoot/K 20 0 R"
                                "/ParentTree<</Nums[1[800 0 R 103 0 R 20 0 R]]>>>>"}});
  std::string kids = "null ";
  for (int i = 0; i < 1200; ++i) {
    const bool isOnSecondPage = i == 3 || i == 700;
    objects[100 + i] = "<</S/P/P 20 0 R/Pg " + std::string(isOnSecondPage ? "4" : "3") + " 0 R/K 0/T(" +
                       std::to_string(i) + ")>>";
    kids += std::to_string(100 + i) + " 0 R ";
    if (i == 500) kids += "<</Type/MCR/Pg 4 0 R/MCID 2>>";
  }
  objects[20] = "<</S/Sect/P 10 0 R/K[" + kids + "]>>";
  const TestDoc source(objects);
  const TestDoc target(withPages("", {""}));
  for (const int page : {1, 2}) {
    insertPages(target, source, 1, 1);
    const std::string name = "Pg=p" + std::to_string(page);
    // A single top element stands in K directly. After the second round K is an array, with the
    // newest copy at page - 1.
    const KelObj top = at(target.catalog(), "StructTreeRoot/K");
    EXPECT_EQ(show(at(isArray(top) ? KelArrayGet(top, page - 1) : top, "K")),
              "[<K=0 " + name + " S=P T=(3)> <MCID=2 " + name + "> <K=0 " + name + " S=P T=(700)>]");
  }
}

/* As in a book of tables. Each element has a thousand marks, most of them on the other page. */
TEST(Merging, PagesBringThousandsOfLongElements) {
  constexpr int elements = 4200;
  std::string references, marks;
  Objects objects = withPages("/StructTreeRoot 10 0 R", {"/StructParents 0", ""});
  // The elements share array 11. Its first mark names page object 3, and the bare zeros belong to
  // the element's Pg, the other page. Reading the array anew for each of the 4200 elements would
  // mean over four million marks.
  for (int i = 0; i < elements; ++i) {
    objects[100 + i] = "<</S/P/P 10 0 R/Pg 4 0 R/K 11 0 R>>";
    references += std::to_string(100 + i) + " 0 R ";
  }
  for (int i = 0; i < 1000; ++i) marks += " 0";
  objects[10] = "<</Type/StructTreeRoot/K[" + references + "]/ParentTree<</Nums[0[" + references + "]]>>>>";
  objects[11] = "[<</Type/MCR/Pg 3 0 R/MCID 7>>" + marks + "]";
  const TestDoc source(objects);
  const TestDoc target(withPages("", {""}));
  insertPages(target, source, 0, 1);
  const KelObj copies = at(target.catalog(), "StructTreeRoot/K");
  ASSERT_EQ(KelArrayLength(copies), elements);
  EXPECT_EQ(show(at(KelArrayGet(copies, elements - 1), "K/MCID")), "7");
}

/* As when a long document is split into its pages. */
TEST(Merging, OnePageIsCopiedInTimeThatDoesNotGrowWithTheOthersTags) {
  // Going through the 100000 entries of a tree for each of the 300 copies would mean 30 million
  // visits.
  constexpr int elements = 100000, copies = 300;
  std::string owners, ids;
  for (int i = 0; i < elements; ++i) {
    owners += std::to_string(i) + " 11 0 R ";
    // Adding elements makes the keys run from 100000 to 199999. With six digits throughout, their
    // order as strings is that of the numbers, which a name tree needs.
    ids += "(" + std::to_string(elements + i) + ")11 0 R ";
  }
  const TestDoc source(
      withPages("/StructTreeRoot 10 0 R", {"/StructParents 7"},
                {{10, "<</K 11 0 R/ParentTree<</Nums[" + owners + "]>>/IDTree<</Names[" + ids + "]>>>>"},
                 {11, "<</S/P/P 10 0 R/Pg 3 0 R/K 0>>"}}));
  const clock_t start = clock();
  for (int i = 0; i < copies; ++i) {
    const OpenDoc target(PDDocCreate());
    insertPages(target, source, 0, 1);
    EXPECT_EQ(PDDocGetNumPages(target), 1);
  }
  EXPECT_LT(clock() - start, 3 * CLOCKS_PER_SEC);
}

Objects taggedTable(const std::string& role, const std::string& cell = "") {
  // The parameter role decides whether two of these documents clash, since the role Cell+2 and
  // both classes depend on it. The text in cell goes into element 12 as it stands.
  return withPages("/StructTreeRoot 10 0 R/MarkInfo<</Marked true>>", {"/StructParents 7/Annots[13 0 R]"},
                   {{10, "<</Type/StructTreeRoot/K 11 0 R/RoleMap<</Cell+2/" + role +
                             "/Same/P>>/ClassMap<</Cell+2<</O/Layout/For/" + role +
                             ">>/Wide[14 0 R]>>/IDTree<</Names[(h)11 0 R]>>"
                             "/ParentTree<</Nums[7[null 12 0 R]8 12 0 R]>>>>"},
                    {11, "<</S/Same/P 10 0 R/ID(h)/Pg 3 0 R/Lang(de)/K 12 0 R>>"},
                    {12,
                     "<</S/Cell+2/P 11 0 R/R 1/C[/Old/Wide 1/Cell+2 1]/A<</O/Table/Headers[(h)]/Far 3 0 R>>"
                     "/K[<</Type/MCR/MCID 1>><</Type/OBJR/Obj 13 0 R>>]" +
                         cell + ">>"},
                    {13, "<</Subtype/Link/Rect[0 0 1 1]/StructParent 8>>"},
                    {14, "<</O/Layout/For/" + role + ">>"}});
}

TEST(Merging, ClashingRolesClassesAndIdsGetNewNames) {
  const TestDoc target(taggedTable("TH"));
  const TestDoc source(taggedTable("TD"));
  insertPages(target, source);
  const KelObj root = at(target.catalog(), "StructTreeRoot");
  // Cell+2 means TD in the source and TH in the target. The new name counts from the bare Cell, so
  // it is Cell+1 and not Cell+2+1. Same means P in both and is shared.
  EXPECT_EQ(show(at(root, "RoleMap")), "<Cell+1=TD Cell+2=TH Same=P>");
  EXPECT_EQ(show(at(root, "ClassMap/Wide+1")), "[<For=TD O=Layout>]");
  // The header reference follows the new id h+1. Class Old, which has no entry in the class map,
  // the revision numbers and the attribute that pointed to the page are not carried over.
  // StructParent 10 lies past the target's keys 7 and 8.
  EXPECT_EQ(show(at(root, "K/1")),
            "<ID=(h+1) K=<A=<Headers=[(h+1)] O=Table> C=[Wide+1 Cell+1] K=[<MCID=1 Pg=p1> "
            "<Obj=<StructParent=10> Pg=p1>] S=Cell+1> Lang=(de) Pg=p1 S=Same>");
  EXPECT_TRUE(KelObjEqual(at(root, "IDTree/Names/3"), at(root, "K/1")));
  EXPECT_TRUE(
      KelObjEqual(findInParentTree(onPage(target, 1, "Annots/0"), atoms::StructParent), at(root, "K/1/K")));
  EXPECT_TRUE(PDDocIsTagged(target));
  // The roles and classes from the first round fit and are used again, but an id must be unique,
  // so h now becomes h+2.
  insertPages(target, source);
  EXPECT_EQ(show(at(root, "IDTree/Names/4")), "(h+2)");
  EXPECT_EQ(show(at(root, "K/2/K/C")), "[Wide+1 Cell+1]");
  EXPECT_EQ(show(at(root, "RoleMap")), "<Cell+1=TD Cell+2=TH Same=P>");
  insertPages(target, TestDoc(withPages("", {""})));
  EXPECT_FALSE(PDDocIsTagged(target));
}

TEST(Merging, CopiesOfOwnPagesShareTheirRolesAndClasses) {
  const TestDoc doc(taggedTable("TH"));
  const KelObj root = at(doc.catalog(), "StructTreeRoot");
  const std::string roles = show(at(root, "RoleMap")), classes = show(at(root, "ClassMap"));
  for (int copy = 1; copy < 4; ++copy) {
    // Source and target have one role map and one class map here, so the copies keep the names
    // Wide and Cell+2 while K grows by one element per round.
    insertPages(doc, doc, 0, 1);
    EXPECT_EQ(KelArrayLength(at(root, "K")), copy + 1);
    EXPECT_EQ(show(at(root, "K/1/K/C")), "[Wide Cell+2]");
  }
  EXPECT_EQ(show(at(root, "RoleMap")), roles);
  EXPECT_EQ(show(at(root, "ClassMap")), classes);
}

TEST(Merging, DocumentsThatExchangePagesShareTheirRolesAndClasses) {
  const TestDoc first(taggedTable("Same")), second(taggedTable("TD")), likeFirst(taggedTable("Same"));
  const auto names = [](const TestDoc& doc) {
    const KelObj root = at(doc.catalog(), "StructTreeRoot");
    return show(at(root, "RoleMap")) + show(at(root, "ClassMap"));
  };
  const std::string before = names(first);
  insertPages(first, likeFirst);
  EXPECT_EQ(names(first), before);
  std::string afterTwo;
  // The first trips may add names where the two documents differ. After the second they must be
  // settled, or pages going to and fro would add more with each trip.
  for (int trip = 1; trip <= 4; ++trip) {
    insertPages(second, first, 0, 1);
    insertPages(first, second, 0, 1);
    if (trip == 2) afterTwo = names(first) + names(second);
  }
  EXPECT_EQ(names(first) + names(second), afterTwo);
}

TEST(Merging, RolesThatLeadBackToThemselvesLeaveThoseOfTheTarget) {
  const auto withRoles = [](const std::string& roles) {
    Objects objects = taggedTable("TH");
    objects[10] =
        "<</Type/StructTreeRoot/K 11 0 R/RoleMap<<" + roles + ">>/ParentTree<</Nums[7[null 12 0 R]]>>>>";
    return objects;
  };
  // In the source One leads to Two and Two back to One, so neither ends at a standard role. The
  // target's map, One to H1 and Two to One, must stay as it is.
  const TestDoc target(withRoles("/One/H1/Two/One")), source(withRoles("/One/Two/Two/One"));
  insertPages(target, source);
  const KelObj roles = at(target.catalog(), "StructTreeRoot/RoleMap");
  EXPECT_EQ(show(at(roles, "One")) + show(at(roles, "Two")), "H1One");
}

TEST(Merging, AClassKeepsTheHeadersOfItsOwnTable) {
  Objects table = taggedTable("TH");
  table[14] = "<</O/Table/Headers[(h)]>>";
  const TestDoc target(table), source(table);
  // Class Wide reads the same in both, but its header id h becomes h+1 in the copy, so it cannot
  // be shared. Class Cell+2 names no id and keeps its name.
  insertPages(target, source);
  const KelObj root = at(target.catalog(), "StructTreeRoot");
  EXPECT_EQ(show(at(root, "K/1/K/C")), "[Wide+1 Cell+2]");
  EXPECT_EQ(show(at(root, "ClassMap/Wide")), "[<Headers=[(h)] O=Table>]");
  EXPECT_EQ(show(at(root, "ClassMap/Wide+1")), "[<Headers=[(h+1)] O=Table>]");
}

TEST(Merging, DamagedTagsLeaveThePagesWithTheirLabels) {
  Objects labelled = taggedTable("TH");
  labelled[1] = "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 10 0 R/PageLabels<</Nums[0<</S/r>>]>>>>";
  const TestDoc target(labelled);
  const std::string tags = show(at(target.catalog(), "StructTreeRoot/K/K/C"));
  // Alt has to be a string, so the number 5 makes the structure fail.
  const TestDoc source(taggedTable("TD", "/Alt 5"));
  EXPECT_RAISE(err::badStructure, PDDocInsertPages(target, kPDBeforeFirstPage, source, 0, 1, 0, nullptr,
                                                   nullptr, nullptr, nullptr));
  // The error comes out although the page stays. The page has no StructParents entry, so it points
  // to no tags, and the target's elements and its one id are untouched.
  EXPECT_EQ(PDDocGetNumPages(target), 2);
  EXPECT_EQ(show(onPage(target, 0, "StructParents")), "null");
  EXPECT_EQ(show(at(target.catalog(), "StructTreeRoot/K/K/C")), tags);
  EXPECT_EQ(lengthOf(at(target.catalog(), "StructTreeRoot/IDTree/Names")), 2);
}

TEST(Merging, LabelsOfLaterPagesMoveWithThem) {
  const TestDoc target(withPages("/PageLabels<</Nums[0<</S/r>>1<</S/D/St 5>>]>>", {"", ""}));
  const auto label = [&](int page) {
    char text[20] = "";
    PDDocGetLabelForPageNum(target, page, text, sizeof text);
    return std::string(text);
  };
  // The old page 1 becomes page 3 and must still be labelled 5, while page 0 keeps the roman i.
  PDDocInsertPages(target, 0, TestDoc(withPages("", {"", ""})), 0, 2, 0, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(label(0) + label(3), "i5");
}

TEST(Merging, HiddenLayersStayHidden) {
  const TestDoc source(withPages("/OCProperties<</OCGs[10 0 R 11 0 R]/D<</OFF[10 0 R 11 0 R]>>>>",
                                 {"/Resources<</Properties<</L 10 0 R>>>>"},
                                 {{10, "<</Type/OCG/Name(used)>>"}, {11, "<</Type/OCG/Name(unused)>>"}}));
  for (bool replace : {false, true}) {
    const TestDoc target(withPages("", {""}));
    // The procedure cancels at its first call, but the page replaced by then must still bring its
    // layer as hidden.
    const BXCancelProc cancel = [](void*) -> BXBool { return true; };
    if (replace)
      PDDocReplacePages(target, 0, source, 0, 1, false, nullptr, nullptr, cancel, nullptr);
    else
      insertPages(target, source);
    EXPECT_EQ(show(at(target.catalog(), "OCProperties/D/OFF")), "[<Name=(used)>]");
    EXPECT_EQ(lengthOf(at(target.catalog(), "OCProperties/OCGs")), 1);
  }
}

/* As when one template makes a page for each customer. */
TEST(Merging, PagesKeepTheLayersThatWereSwitchedForThem) {
  const auto layerOf = [](PDDoc doc, int page) { return onPage(doc, page, "Resources/Properties/L"); };
  for (const bool onTheCopy : {false, true}) {
    const TestDoc source(withPages("/OCProperties<</OCGs[10 0 R]/D<<>>>>",
                                   {"/Resources<</Properties<</L 10 0 R>>>>"},
                                   {{10, "<</Type/OCG/Name(a)>>"}}));
    const TestDoc target(withPages("", {""}));
    insert(target, 0, source, 0, 1);
    const PDDoc switched = onTheCopy ? target : source;
    const PDOCG layer = PDOCGGetFromKelObj(layerOf(switched, onTheCopy ? 1 : 0));
    // Switches the layer off after the first insertion, either in the source or in the copy. The
    // second insertion can't simply share the first copy's layer, since its state now differs from
    // the source's.
    PDOCGSetInitialState(layer, PDDocGetOCConfig(switched), false);
    insert(target, 1, source, 0, 1);
    const KelObj off = at(target.catalog(), "OCProperties/D/OFF");
    ASSERT_EQ(lengthOf(off), 1);
    // Switched on the copy, the layer of page 1 is off and page 2 gets one that is on. Switched in
    // the source, it is the other way round.
    EXPECT_EQ(KelObjEqual(KelArrayGet(off, 0), layerOf(target, 1)), onTheCopy);
    EXPECT_EQ(KelObjEqual(KelArrayGet(off, 0), layerOf(target, 2)), !onTheCopy);
  }
}

/* The client's monitor raises at each of its calls in turn. */
TEST(Merging, AFailureAtAnyStepLeavesADocumentThatSaves) {
  Objects objects = linkedPages;
  objects[1].insert(2, "/Threads[20 0 R]");
  objects[20] = "<</F 21 0 R>>";
  objects[21] = "<</N 21 0 R/V 21 0 R/P 3 0 R/R[0 0 1 1]>>";
  const TestDoc source(objects);
  BXProgressMonitorProcs monitor = {};
  monitor.size = sizeof monitor;
  monitor.setCurrValue = [](int32_t, void* calls) {
    // Raises when the count has come down to 0: a start value of 0 raises at the first call, 3 at
    // the fourth.
    require((*static_cast<int*>(calls))-- != 0, err::userCanceled);
  };
  int failures = 0;
  for (;; ++failures) {
    // Each round starts from a new target, so no earlier failure shows in it. The loop ends with
    // the first insertion that comes through, and failures then equals the number of calls to the
    // monitor.
    const TestDoc target(objects);
    int calls = failures;
    if (!attempt([&] {
          PDDocInsertPages(target, 0, source, 0, 0, kPDInsertAll | kPDInsertThreads, &monitor, &calls,
                           nullptr, nullptr);
        }))
      break;
    const MemoryFile file(savedBytes(target));
    const OpenDoc saved(PDDocOpenFromBXFile(file, nullptr, false));
    ASSERT_EQ(PDDocGetNumPages(saved), 2);
    EXPECT_EQ(show(onPage(saved, 1, "StructParents")), "1");
    EXPECT_EQ(lengthOf(at(target.catalog(), "Threads")), 1);
    EXPECT_TRUE(KelObjEqual(at(target.catalog(), "Outlines/Last"), at(target.catalog(), "Outlines/First")));
  }
  // Fixes the number of calls to the monitor at eight, so a change in the progress steps shows
  // here.
  EXPECT_EQ(failures, 8);
}

TEST(Merging, ReplacingKeepsThePageAndAddsNewNotes) {
  const TestDoc target(
      withPages("", {"/Contents 10 0 R/Rotate 90/Annots[<</Contents(both)>>]", "/Contents 10 0 R"},
                {{10, streamOf("", "old")}}));
  const TestDoc source(withPages("", {"/Contents 10 0 R/Annots[11 0 R 12 0 R 13 0 R 14 0 R]"},
                                 {{10, streamOf("/New true", "")},
                                  {11, "<</Subtype/Text/Rect[0 0 1 1]/Contents(both)>>"},
                                  {12, "<</Subtype/Text/Rect[0 0 1 1]/Contents(new)/Popup 13 0 R/P 3 0 R>>"},
                                  {13, "<</Subtype/Popup/Rect[0 0 1 1]/Parent 12 0 R/Open true>>"},
                                  {14, "<</Subtype/Ink/Rect[0 0 1 1]/Contents(ink)>>"}}));
  const KelObj page = PDDocGetPageObjByNum(target, 0);
  // With this flag set, notes are merged: (both) is not doubled, the new note comes with its
  // popup, and the ink annotation is left out.
  PDDocReplacePages(target, 0, source, 0, 1, true, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(show(at(page, "Annots")), "[<Contents=(both)> <Open=true> <Contents=(new) Popup=<Open=true>>]");
  EXPECT_EQ(show(at(page, "Annots/2/P")) + show(at(page, "Contents/New")) + show(at(page, "Rotate")),
            "p0true0");
  // Both target pages share content stream 10, so replacing the first must not take the stream
  // away from the second.
  EXPECT_TRUE(isStream(onPage(target, 1, "Contents")));
}

TEST(Merging, PagesOfANewerVersionStayInTheirDocument) {
  const TestDoc newer(withPages("/Version/2.0", {""}));
  insertPages(newer, newer);
  EXPECT_EQ(PDDocGetNumPages(newer), 2);
  EXPECT_RAISE(tovk::err::sourceTooNew, insertPages(TestDoc(withPages("", {""})), newer));
}

/* An editor that shows a page leaves its parsed content in the cache. */
TEST(Merging, AReplacedPageShowsItsNewContents) {
  const auto taggedPage = [](const std::string& text) {
    return TestDoc({{1, "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>>"},
                    {2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>"},
                    {3, "<</Type/Page/Parent 2 0 R/StructParents 0/Contents 4 0 R>>"},
                    {4, streamOf("", "/P <</MCID 0>> BDC " + text + " EMC")},
                    {5, "<</Type/StructTreeRoot/K 6 0 R/ParentTree<</Nums[0[6 0 R]]>>>>"},
                    {6, "<</S/P/P 5 0 R/Pg 3 0 R/K 0>>"}});
  };
  const auto plainPage = [](const std::string& text) {
    return TestDoc(withPages("", {"/Contents 10 0 R"}, {{10, streamOf("", text)}}));
  };
  const struct {
    TestDoc target, source;
  } cases[] = {{taggedPage("0 0 1 1 re f"), plainPage("0 0 2 2 re f")},
               {taggedPage("0 0 1 1 re f"), taggedPage("0 0 2 2 re f")},
               {plainPage("0 0 1 1 re f"), taggedPage("0 0 2 2 re f")}};
  for (const auto& [target, source] : cases) {
    const AcquiredPDPage page(target, 0);
    PDPageAcquirePDEContent(page, nullptr);
    PDPageReleasePDEContent(page, nullptr);
    PDDocReplacePages(target, 0, source, 0, 1, false, nullptr, nullptr, nullptr, nullptr);
    std::string contents(1000, ' ');
    const IOStm data = KelStreamGetDataStm(onPage(target, 0, "Contents"), KelStmModeDecoded);
    contents.resize(data->Read(contents.data(), contents.size()));
    EXPECT_NE(contents.find("0 0 2 2 re"), contents.npos) << contents;
    // The replaced page has no mark ids left, even when the new contents came with some.
    EXPECT_EQ(contents.find("MCID"), contents.npos) << contents;
  }
}

TEST(Merging, AnEditorCanTakeUpAPageAsSoonAsItIsReplaced) {
  const TestDoc target(withPages("", {""})), source(withPages("", {""}));
  const AcquiredPDPage page(target, 0);
  const BXNotifyDocDidReplacePagesProc takeUp = [](PDDoc, int32_t, int32_t, PDDoc, int32_t, int32_t,
                                                   BXErrorCode, void* replaced) {
    // Runs while the replacement is being announced and takes the content of the very page object
    // that the test holds. The release at the end of the test belongs to this call.
    PDPageAcquirePDEContent(static_cast<PDPage>(replaced), nullptr);
  };
  BXNotificationRegister(kBXNotifyDocDidReplacePages, nullptr, BXProcedure(takeUp), page, 0);
  PDDocReplacePages(target, 0, source, 0, 1, false, nullptr, nullptr, nullptr, nullptr);
  // Unregistered before the page handle goes, as a later replacement would otherwise call the
  // procedure with it.
  BWExtensionMgrUnregisterNotification(kBXNotifyDocDidReplacePages, nullptr, BXProcedure(takeUp), page);
  EXPECT_TRUE(PDPageSetPDEContent(page, nullptr));
  PDPageReleasePDEContent(page, nullptr);
}

TEST(Merging, AReplacedPageHasTheSizesOfItsNewContents) {
  const TestDoc target(withPages(
      "", {"/MediaBox[0 0 99 99]/CropBox[50 50 60 60]/TrimBox[1 1 2 2]/ArtBox[1 1 2 2]/UserUnit 2"}));
  const TestDoc source(withPages("", {"/TrimBox[3 3 4 4]/Group<</I true>>"}));
  PDDocReplacePages(target, 0, source, 0, 1, false, nullptr, nullptr, nullptr, nullptr);
  std::string entries;
  for (const char* key : {"CropBox", "TrimBox", "ArtBox", "UserUnit", "Group"})
    entries += show(onPage(target, 0, key));
  // TrimBox and Group come from the source. ArtBox and UserUnit, which it lacks, are removed, and
  // the old crop box does not stay either.
  EXPECT_EQ(entries, "[0 0 9 7][3 3 4 4]nullnull<I=true>");
}

}  // namespace
}  // namespace tovk
