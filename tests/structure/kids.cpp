/*
 * Checks that edits of a structure tree keep its two directions in step: the kids that elements
 * list, and the P entries, keys and ParentTree that lead back. The tests build small documents
 * from raw objects, edit them or delete a page, and then look at the printed tree, at single
 * entries or at the links both ways. In print, 0.1 is MCID 1 on the first page and 0.s1 is MCID 1
 * of a form drawn there. Objects 3 and 4 are the pages, and 5 is the root.
 */
#include <random>

#include "document/structure/kid_edits.h"
#include "document/structure/page_removal.h"
#include "document/structure/values.h"
#include "objects/streams/stream.h"
#include "structure/tagged.h"
#include "support/limits.h"
#include "text/structure/element_points.h"
#include "text/structure/standard_types.h"

using namespace tovk;

namespace {

TEST(Kids, MarkedContentIsBareOnlyWhereNoOtherKidMoves) {
  const TaggedDoc doc("/K 10 0 R",
                      {{10, "<</S/Sect/P 5 0 R/Pg 3 0 R/K 11 0 R>>"}, {11, "<</S/P/P 10 0 R/K 7>>"}});
  const PDSElement fresh = doc.addElement();
  // The first insertion settles the page of the element, so the third, on the same page, can be a
  // bare integer. The second, on another page, cannot.
  for (int page : {3, 4, 3}) insertMarkedContentKid(fresh, {doc.object(page)}, kPDSAfterLast);
  EXPECT_EQ(kidsOf(fresh), "0.0 1.0 0.1");
  EXPECT_TRUE(isInteger(KelArrayGet(entryOf(fresh, atoms::K), 2)));

  // Object 11 has no Pg, so its bare 7 lies on the page its parent names. Setting the second page
  // as its Pg for the new kid would move the 7 there too, but it must still print as 0.7.
  insertMarkedContentKid(doc.object(11), {doc.object(4)}, kPDSBeforeFirst);
  EXPECT_EQ(kidsOf(doc.object(11)), "1.1 0.7");
  // The move takes the inherited page away from object 11, whose content must keep it. The 0 is
  // the index of the kid to insert after, so object 11 lands behind 0.0.
  PDSElementRemoveKid(doc.object(10), doc.object(11));
  PDSElementInsertKid(fresh, doc.object(11), 0);
  EXPECT_EQ(kidsOf(doc.root()), "Sect[] P[0.0 P[1.1 0.7] 1.0 0.1]");
}

TEST(Kids, NewKeysAvoidThoseInUse) {
  // Expected is one more than the highest key in use, unless ParentTreeNextKey is higher still.
  // The link's key 6 is in no tree but counts too, so the empty root gives 7. In the second case
  // the tree ends at 7, so the stated next key 1 is passed over for 8. In the third, 40 is free
  // and taken as it stands.
  const struct {
    const char* root;
    int32_t key;
  } cases[] = {{"/ParentTree<</Nums[0[]9[]]>>", 10},
               {"/ParentTree<</Kids[20 0 R 21 0 R]>>/ParentTreeNextKey 1", 8},
               {"/ParentTree<</Nums[0[]]>>/ParentTreeNextKey 40", 40},
               {"", 7}};
  for (const auto& [root, key] : cases) {
    const TaggedDoc doc(root, {{4, "<</Type/Page/Parent 2 0 R/StructParents 1/Annots[22 0 R]>>"},
                               {20, "<</Limits[0 0]/Nums[0[]]>>"},
                               {21, "<</Limits[7 7]/Nums[7[]]>>"},
                               {22, "<</Subtype/Link/StructParent 6>>"}});
    PDSElementInsertOBJAsKid(doc.addElement(), doc.object(4), doc.object(22), kPDSAfterLast);
    EXPECT_EQ(asInteger(entryOf(doc.object(22), atoms::StructParent)), key) << root;
    EXPECT_EQ(asInteger(entryOf(doc.root(), atoms::ParentTreeNextKey)), key + 1) << root;
    expectSoundLinks(doc);
  }
}

/* Some programs enter a link's OBJR in the ParentTree, and tag no element with it. */
TEST(Kids, AReferenceToAnObjectIsNotItsOwner) {
  const TaggedDoc doc("/ParentTree<</Nums[2 21 0 R]>>",
                      {{20, "<</Subtype/Link/StructParent 2>>"}, {21, "<</Type/OBJR/Pg 3 0 R/Obj 20 0 R>>"}});
  // Key 2 leads to the OBJR and not to an element, so the link has no owner. For the same reason
  // the insertion below is not refused as a duplicate.
  EXPECT_RAISE(err::badStructure, PDSOBJGetParent(doc.object(20), nullptr));
  const PDSElement link = doc.addElement();
  PDSElementInsertOBJAsKid(link, doc.object(3), doc.object(20), kPDSAfterLast);
  PDSElement owner;
  PDSOBJGetParent(doc.object(20), &owner);
  EXPECT_TRUE(KelObjEqual(owner, link));
}

TEST(Kids, RefusedEditsChangeNothing) {
  const TaggedDoc doc("/K[10 0 R 11 0 R]/ParentTree<</Nums[0[10 0 R]2 11 0 R]>>",
                      {{10, "<</S/P/P 5 0 R/Pg 3 0 R/K 0>>"},
                       {11, "<</S/Link/P 5 0 R/K<</Type/OBJR/Pg 3 0 R/Obj 20 0 R>>>>"},
                       {12, "<</S/Div/K 13 0 R>>"},
                       {13, "<</S/P/P 12 0 R>>"},
                       {20, "<</Subtype/Link/StructParent 2>>"}});
  const TaggedDoc other;
  const KelObj paragraph = doc.object(10), link = doc.object(11), page = doc.object(3);
  // In order: a kid that its supposed parent does not have; a new kid that has a parent, is the
  // root or is no element; the bad position -2; a parent put below its own kid; content that has
  // an owner already; the MCID INT32_MAX; and an object that is direct or of another document.
  // Object 12 has no P, so its two cases fail for the position and the loop alone.
  const std::pair<BXErrorCode, std::function<void()>> cases[] = {
      {err::missingField, [&] { PDSElementRemoveKid(paragraph, link); }},
      {err::missingField, [&] { PDSTreeRootReplaceKid(doc.root(), doc.object(13), doc.object(12)); }},
      {err::badStructureParameter, [&] { PDSElementInsertKid(paragraph, link, 0); }},
      {err::badStructureParameter, [&] { PDSTreeRootReplaceKid(doc.root(), link, doc.object(13)); }},
      {err::badStructureParameter, [&] { PDSElementInsertKid(paragraph, doc.root(), 0); }},
      {err::badStructureParameter, [&] { PDSElementInsertKid(paragraph, page, 0); }},
      {err::badStructureParameter, [&] { PDSElementInsertKid(paragraph, doc.object(12), -2); }},
      {err::badStructureParameter, [&] { PDSElementInsertKid(doc.object(13), doc.object(12), 0); }},
      {err::duplicateEntry, [&] { PDSElementInsertOBJAsKid(paragraph, page, doc.object(20), 0); }},
      {err::duplicateEntry, [&] { insertMarkedContentKid(link, {.page = page, .mcid = 0}, 0); }},
      {err::badStructure,
       [&] { insertMarkedContentKid(link, {.page = doc.object(4), .mcid = INT32_MAX}, 0); }},
      {err::hasContainer, [&] { PDSElementInsertKid(paragraph, entryOf(link, atoms::K), 0); }},
      {err::hasContainer, [&] { insertMarkedContentKid(link, {other.object(3)}, 0); }},
  };
  // Taken once, before the loop, so that a change left by one case also shows in those after it.
  const std::string before = doc.description();
  for (const auto& refused : cases) {
    EXPECT_RAISE(refused.first, refused.second()) << &refused - cases;
    EXPECT_EQ(doc.description(), before) << &refused - cases;
  }
}

TEST(Kids, RandomEditsKeepBothDirectionsInStep) {
  Objects objects = {{30, streamOf("/Subtype/Form/BBox[0 0 1 1]", "")}};
  for (int i = 20; i < 26; ++i) objects[i] = "<</Subtype/Link>>";
  const TaggedDoc doc("", objects);
  std::vector<KelObj> elements(8);
  for (KelObj& element : elements) element = doc.addElement();
  std::mt19937 random(7);
  auto below = [&](size_t count) { return static_cast<int32_t>(random() % std::max<size_t>(count, 1)); };
  int succeeded = 0;
  for (int step = 0; step < 1500 && !HasFailure(); ++step) {
    const KelObj element = elements[below(8)], other = elements[below(8)];
    const KelObj page = doc.object(3 + below(2)), object = doc.object(20 + below(6));
    const int32_t index = below(PDSNodeGetNumKids(element));
    const KelObj kid = PDSDictGetNthValue(element, atoms::K, index);
    const std::function<void()> edits[] = {
        [&] { PDSElementInsertKid(element, other, index - 1); },
        [&] { PDSElementRemoveKid(element, kid); },
        [&] { PDSElementRemoveKid(element, other); },
        [&] { PDSElementReplaceKidOBJ(element, object, doc.object(20 + below(6)), page); },
        [&] { PDSElementInsertOBJAsKid(element, page, object, index); },
        [&] { PDSElementRemoveKidOBJ(element, object); },
        [&] { PDSNodeReplaceKid(element, kid, other); },
        [&] { PDSTreeRootInsertKid(doc.root(), element, index); },
        [&] { PDSTreeRootRemoveKid(doc.root(), element); },
        [&] { insertMarkedContentKid(element, {page, below(3) ? kelNullObj : doc.object(30)}, index); },
    };
    const std::string before = doc.description();
    if (attempt(edits[below(std::size(edits))]) == 0) {
      ++succeeded;
    } else {
      EXPECT_EQ(doc.description(), before) << step;
    }
    // Removed elements have no P and hang on nothing, so they are handed over apart from the tree.
    std::vector<KelObj> loose;
    std::ranges::copy_if(elements, std::back_inserter(loose),
                         [](KelObj each) { return !KelDictKnown(each, atoms::P); });
    expectSoundLinks(doc, loose);
  }
  // Guards against a run in which nearly all edits are refused and little is tested.
  EXPECT_GT(succeeded, 700);
  // Loose elements go back under the root, so that the last check can find them by walking the
  // tree.
  for (KelObj element : elements) {
    if (!KelDictKnown(element, atoms::P)) PDSTreeRootInsertKid(doc.root(), element, 0);
  }
  PDDocDeletePages(doc, 0, 0, nullptr, nullptr);
  expectSoundLinks(doc);
}

TEST(DeletingPages, DropsTheirKidsAndKeepsWhatOtherPagesShare) {
  // Objects 11 and 12 have no Pg and take the first page from object 10. All of 11 lies there and
  // goes. Object 12 loses MCID 1 and the link, but keeps MCID 0 of the second page, which prints
  // as 0.0 once that page is the first. Object 13 draws the same form on the page that stays, so
  // its 0.s1 stays, though slot 1 of the form names object 11 at first.
  const TaggedDoc doc(
      "/K[10 0 R null 13 0 R]/ParentTree<</Nums[0[11 0 R 12 0 R]1[12 0 R]2 12 0 R 3[11 0 R 11 0 R]]>>",
      {{10, "<</S/Sect/P 5 0 R/Pg 3 0 R/K[11 0 R 12 0 R]>>"},
       {11, "<</S/P/P 10 0 R/K[0<</Type/MCR/Stm 30 0 R/MCID 0>><</Type/MCR/Stm 30 0 R/MCID 1>>]>>"},
       {12, "<</S/P/P 10 0 R/K[1<</Type/OBJR/Obj 20 0 R>><</Type/MCR/Pg 4 0 R/MCID 0>>]>>"},
       {13, "<</S/Figure/P 5 0 R/Pg 4 0 R/K<</Type/MCR/Stm 30 0 R/MCID 1>>>>"},
       {20, "<</Subtype/Link/StructParent 2>>"},
       {30, streamOf("/Subtype/Form/StructParents 3", "")}});
  EXPECT_TRUE(PDPageHasStructureRefs(AcquiredPDPage(doc, 0)));
  PDDocDeletePages(doc, 0, 0, nullptr, nullptr);
  EXPECT_EQ(kidsOf(doc.object(10)) + kidsOf(doc.object(13)), "P[0.0]0.s1");
  EXPECT_FALSE(KelDictKnown(doc.object(20), atoms::StructParent));
  expectSoundLinks(doc);
}

TEST(DeletingPages, KeepsTheBlankCellsOfTheRowsThatStay) {
  // Cell 16 is blank and inherits the deleted page from the table, but its row keeps cell 15 on
  // the other page, so the cell stays. Blank cell 14 goes with its row.
  const TaggedDoc doc("/K 10 0 R/ParentTree<</Nums[0[13 0 R]1[15 0 R]]>>",
                      {{10, "<</S/Table/P 5 0 R/Pg 3 0 R/K[11 0 R 12 0 R]>>"},
                       {11, "<</S/TR/P 10 0 R/K[13 0 R 14 0 R]>>"},
                       {12, "<</S/TR/P 10 0 R/K[15 0 R 16 0 R]>>"},
                       {13, "<</S/TD/P 11 0 R/K 0>>"},
                       {14, "<</S/TD/P 11 0 R>>"},
                       {15, "<</S/TD/P 12 0 R/Pg 4 0 R/K 0>>"},
                       {16, "<</S/TD/P 12 0 R>>"}});
  PDDocDeletePages(doc, 0, 0, nullptr, nullptr);
  EXPECT_EQ(kidsOf(doc.root()), "Table[TR[TD[0.0] TD[]]]");
  expectSoundLinks(doc);
}

TEST(DeletingPages, DropsTheBlankCellsOfTheRowsThatGo) {
  // Row 11 has content on the first page alone, so it goes whole, with blank cell 14 and cell 17,
  // whose paragraph is empty. The section at 20 is just as empty, but loses nothing by the
  // deletion and stays.
  const TaggedDoc doc("/K[10 0 R 20 0 R]/ParentTree<</Nums[0[13 0 R]1[15 0 R]]>>",
                      {{10, "<</S/Table/P 5 0 R/K[11 0 R 12 0 R]>>"},
                       {11, "<</S/TR/P 10 0 R/K[13 0 R 14 0 R 17 0 R]>>"},
                       {12, "<</S/TR/P 10 0 R/K[15 0 R 16 0 R]>>"},
                       {13, "<</S/TD/P 11 0 R/Pg 3 0 R/K 0>>"},
                       {14, "<</S/TD/P 11 0 R>>"},
                       {15, "<</S/TD/P 12 0 R/Pg 4 0 R/K 0>>"},
                       {16, "<</S/TD/P 12 0 R>>"},
                       {17, "<</S/TD/P 11 0 R/K 18 0 R>>"},
                       {18, "<</S/P/P 17 0 R>>"},
                       {20, "<</S/Sect/P 5 0 R/K 21 0 R>>"},
                       {21, "<</S/P/P 20 0 R>>"}});
  PDDocDeletePages(doc, 0, 0, nullptr, nullptr);
  EXPECT_EQ(kidsOf(doc.root()), "Table[TR[TD[0.0] TD[]]] Sect[P[]]");
  expectSoundLinks(doc);
}

TEST(DeletingPages, MakesNoSlotForAnMCIDThatHadNone) {
  // The form has no StructParents, so neither element has a slot. Recording MCID 1000000 for the
  // element that stays would need an array of 1000001 slots, and none may appear.
  const std::string kid = "/K<</Type/MCR/Stm 30 0 R/MCID 1000000>>>>";
  const TaggedDoc doc("/K[10 0 R 11 0 R]", {{10, "<</S/P/P 5 0 R/Pg 3 0 R" + kid},
                                            {11, "<</S/P/P 5 0 R/Pg 4 0 R" + kid},
                                            {30, streamOf("/Subtype/Form", "")}});
  PDDocDeletePages(doc, 0, 0, nullptr, nullptr);
  EXPECT_EQ(lengthOf(findInParentTree(doc.object(30), atoms::StructParents)), 0);
}

TEST(DeletingPages, ADuplicateTakesNotTheKeyOfItsOriginal) {
  // Both pages carry key 0. Its slot 0 belongs to object 10 on the first page, so deleting the
  // second page must leave the entry in place.
  const TaggedDoc doc(
      "/K 10 0 R/ParentTree<</Nums[0[10 0 R]]>>",
      {{4, "<</Type/Page/Parent 2 0 R/StructParents 0>>"}, {10, "<</S/P/P 5 0 R/Pg 3 0 R/K 0>>"}});
  PDDocDeletePages(doc, 1, 1, nullptr, nullptr);
  expectSoundLinks(doc);
}

/* All that walks up or down from an element. Any call may raise; none may hang or overflow the stack. */
void callEverything(const TaggedDoc& doc, PDSElement element) {
  const AcquiredPDPage page(doc, 0);
  KelObj kid, onPage, stream = KelNewEmptyStream(KelObjGetDoc(element));
  PDEContainer container;
  PDSMCInfo info = {sizeof info};
  const auto goOn = [](KelObj, KelObj, void*) -> BXBool { return true; };
  const std::function<void()> calls[] = {
      [&] { PDSElementGetKidWithMCInfo(element, 1, &kid, &info, &container, &onPage); },
      [&] { PDSElementGetFirstPage(element, nullptr, &kid, &container); },
      [&] { PDSElementEnumKidsWithUserProperties(element, goOn, nullptr); },
      [&] { PDSTreeRootReplaceStreamRef(doc.root(), stream, stream); },
      [&] { PDSElementInsertOBJAsKid(element, doc.object(3), stream, 0); },
      [&] { PDSElementReplaceKidOBJ(element, stream, doc.object(2), doc.object(4)); },
      [&] { PDSElementRemoveKidOBJ(element, doc.object(2)); },
      [&] { PDSElementInsertKid(element, doc.object(10), 0); },
      [&] { PDSTreeRootRemoveKid(doc.root(), element); },
      [&] { PDSTreeRootInsertKid(doc.root(), element, 0); },
      [&] { PDPageFindElementAtPoint(page, 0, 0); },
      [&] { WXERoleMap{doc}; }};
  // Errors are swallowed one call at a time, so each call still runs on what the earlier ones left
  // of the tree.
  for (const auto& call : calls) ignoreErrors(call);
}

TEST(HostileTrees, EndInEveryCall) {
  Objects deep;
  // A chain of 100001 elements, deep enough to exhaust the stack if each level were a nested call.
  for (int i = 10; i < 100'010; ++i)
    deep[i] =
        "<</S/P/P " + std::to_string(i == 10 ? 5 : i - 1) + " 0 R/K[" + std::to_string(i + 1) + " 0 R 0]>>";
  deep[100'010] = "<</S/P/P 100009 0 R>>";
  // After the chain come elements that are each other's parent and kid, an array that holds itself
  // by way of an element, and an element that is its own parent, with kids that lack an MCID or
  // name unfit objects.
  const Objects trees[] = {
      deep,
      {{10, "<</S/P/P 11 0 R/K[11 0 R 5 0 R 10 0 R 0]>>"}, {11, "<</S/P/P 10 0 R/K 10 0 R>>"}},
      {{10, "<</S/P/P 5 0 R/K 9 0 R>>"}, {9, "[<</S/P/Pg 3 0 R/K 9 0 R>> 2147483647 (text)]"}},
      {{10,
        "<</S/P/P 10 0 R/Pg 3 0 R/K[<</Type/MCR>><</Type/OBJR/Obj 7>><</Type/MCR/MCID -4/Stm 2 0 R>>]>>"}},
  };
  for (const Objects& objects : trees) {
    // The entry for key 0 is a number where an array or element belongs, and the role map runs in
    // a circle from B to C and back.
    const TaggedDoc doc("/K 10 0 R/ParentTree<</Nums[0 7]>>/RoleMap<</A/B/B/C/C/B>>", objects);
    const KelObj last = doc.object(objects.rbegin()->first);
    EXPECT_TRUE(isNull(PDSElementFindAncestorWithUserProperties(last)));
    EXPECT_TRUE(PDDocEnumElementsWithUserProperties(
        doc, [](KelObj, KelObj, void*) -> BXBool { return false; }, nullptr));
    insertMarkedContentKid(last, {doc.object(4)}, kPDSAfterLast);
    // The calls start from both ends, since some walks go down from an element and others go up.
    for (const PDSElement element : {doc.object(10), last}) callEverything(doc, element);
    PDDocDeletePages(doc, 0, 0, nullptr, nullptr);
    EXPECT_EQ(PDDocGetNumPages(doc), 1);
  }
}

}  // namespace
