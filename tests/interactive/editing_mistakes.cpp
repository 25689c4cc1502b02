/* Edits of damaged structures, and edits that a careless client makes: nothing may be lost silently. */
#include "helpers.h"
#include "interactive/replies/replies.h"
#include "interactive/threads/beads.h"
#include "objects/document.h"
#include "objects/walks/guarded_walks.h"

using namespace tovk;

namespace {

constexpr BXFixedRect someRect = fixedRect(0, 0, 9, 9);

// The titles are collected along First and then Next alone, the way a viewer walks an outline.
// Prev, Last and Count play no part, so an item that is lost, doubled or out of order shows in the
// string.
std::string childTitles(PDBookmark parent) {
  std::string titles;
  forEachAlong(PDBookmarkGetFirstChild(parent), atoms::Next,
               [&](PDBookmark child) { titles += stringOf(child, atoms::Title); });
  return titles;
}

// The outline starts as "abc" under 5, and 9 is a loose item that some edits bring in.
TEST(DamagedOutlines, LoseNoSiblings) {
  /* No item has Prev, and Last is stale. */
  const Objects outline = {{5, "<</First 6 0 R/Last 6 0 R/Count 3>>"},
                           {6, "<</Title(a)/Parent 5 0 R/Next 7 0 R>>"},
                           {7, "<</Title(b)/Parent 5 0 R/Next 8 0 R>>"},
                           {8, "<</Title(c)/Parent 5 0 R>>"},
                           {9, "<</Title(x)>>"}};
  // Each edit is paired with the titles expected afterwards, in order. An item that is linked
  // already is moved and not doubled: adding a to its own parent puts it last, "bca", and adding c
  // before a gives "cab".
  const std::pair<void (*)(PDDoc), std::string> cases[] = {
      {[](PDDoc doc) { PDBookmarkDestroy(object(doc, 7)); }, "ac"},
      {[](PDDoc doc) {
         // Now b names its sibling a as its parent, although it hangs in the chain of 5.
         // Destroying it must still close the chain of 5 and lower the count there, not at a.
         KelDictPut(object(doc, 7), atoms::Parent, object(doc, 6));
         PDBookmarkDestroy(object(doc, 7));
       },
       "ac"},
      {[](PDDoc doc) { PDBookmarkAddPrev(object(doc, 8), object(doc, 9)); }, "abxc"},
      {[](PDDoc doc) { PDBookmarkAddChild(object(doc, 5), object(doc, 9)); }, "abcx"},
      /* Items that are linked already. */
      {[](PDDoc doc) { PDBookmarkAddNext(object(doc, 6), object(doc, 7)); }, "abc"},
      {[](PDDoc doc) { PDBookmarkAddChild(object(doc, 5), object(doc, 6)); }, "bca"},
      {[](PDDoc doc) { PDBookmarkAddPrev(object(doc, 6), object(doc, 8)); }, "cab"},
  };
  for (const auto& [edit, titles] : cases) {
    // Each case gets a fresh document, so that no edit builds on the damage or the repairs of the
    // one before.
    TestDoc doc(withPages(outline, "", "", "/Outlines 5 0 R"));
    edit(doc);
    EXPECT_EQ(childTitles(object(doc, 5)), titles);
    // Every title is one letter, so the length of the string is also the number of items: "abxc"
    // asks for a Count of 4, "ac" for 2.
    EXPECT_EQ(PDBookmarkGetCount(object(doc, 5)), std::ssize(titles));
  }
}

// The root is a direct dictionary in the catalog, so it has no object number that a Parent entry
// could refer to, and 5 indeed has no Parent. Item 5 has a child but no Count.
TEST(DamagedOutlines, ADirectRootTakesItemsAndAnItemWithoutCountOpens) {
  TestDoc doc(withPages({{5, "<</Title(a)/First 6 0 R/Last 6 0 R>>"}, {6, "<</Title(b)/Parent 5 0 R>>"}}, "",
                        "", "/Outlines<</First 5 0 R/Last 5 0 R/Count 1>>"));
  const PDBookmark root = PDDocGetBookmarkRoot(doc);
  PDBookmarkAddNewSibling(object(doc, 5), "c");
  EXPECT_EQ(childTitles(PDDocGetBookmarkRoot(doc)), "ac");
  // An item with children but without Count is taken as closed, so its child b is not yet counted
  // in the root.
  EXPECT_FALSE(PDBookmarkIsOpen(object(doc, 5)));
  PDBookmarkSetOpen(object(doc, 5), true);
  EXPECT_TRUE(PDBookmarkIsOpen(object(doc, 5)));
  // The root began with 1 for a; c made it 2, and opening a shows b, which makes it 3.
  EXPECT_EQ(PDBookmarkGetCount(root), 3);

  // With the entry gone there is no old number to adjust. After d has come and gone, the count
  // must again cover a, its visible child b, and c.
  KelDictRemove(root, atoms::Count);
  PDBookmarkDestroy(PDBookmarkAddNewChild(root, "d"));
  EXPECT_EQ(PDBookmarkGetCount(root), 3);

  TestDoc other(withPages({}));
  // Here an item is offered to an outline of another document. The refusal must come before the
  // item is taken from its old place, which the next check confirms.
  EXPECT_RAISE(err::badBookmark, PDBookmarkAddChild(PDDocGetBookmarkRoot(other), object(doc, 5)));
  EXPECT_EQ(childTitles(root), "ac");
}

// The ring runs 6, 7, 8, 9 and back to 6 along N. Only 9 has a V, and only 6 names its thread and
// its page.
TEST(DamagedThreads, LoseNoBeads) {
  TestDoc doc(withPages({{5, "<</F 6 0 R>>"},
                         {6, "<</R[]/T 5 0 R/N 7 0 R/P 3 0 R>>"},
                         {7, "<</R[]/N 8 0 R>>"},
                         {8, "<</R[]/N 9 0 R>>"},
                         {9, "<</R[]/N 6 0 R/V 8 0 R>>"}},
                        "/B[6 0 R]", "", "/Threads[5 0 R]"));
  // The object numbers of the beads are strung together in reading order. They have one digit
  // each, so "689" can be read in one way only.
  auto order = [&] {
    std::string numbers;
    for (PDBead bead : beadsOf(object(doc, 5))) numbers += std::to_string(objectNumber(bead));
    return numbers;
  };
  // Bead 7 does not say what comes before it, yet N of 6 has to be led on to 8, or the ring would
  // break.
  PDBeadDestroy(object(doc, 7)); /* which has no V */
  EXPECT_EQ(order(), "689");
  // Bead 8 is put behind 9. It must leave its old place first, so 6 8 9 becomes 6 9 8 and 8 does
  // not appear twice.
  PDBeadInsert(object(doc, 9), object(doc, 8)); /* which is in the ring already */
  EXPECT_EQ(order(), "698");
  // A bead cannot follow itself: taking it out first would leave no place to put it back.
  EXPECT_RAISE(err::badBead, PDBeadInsert(object(doc, 9), object(doc, 9)));

  TestDoc other(withPages({}));
  // The page belongs to another document. The bead must not have left its old page by the time
  // this fails, so B of page 3 still has its one entry.
  EXPECT_RAISE(err::hasContainer, PDBeadSetPage(object(doc, 6), AcquiredPDPage(other, 0)));
  EXPECT_EQ(lengthOf(KelDictGet(object(doc, 3), atoms::B)), 1);

  EXPECT_RAISE(err::badThread, PDDocAddThread(doc, kPDAfterLast, KelNewNull()));
  PDThreadDestroy(object(doc, 5));
  // The entry is removed after its thread has been destroyed, so the removal has to cope with an
  // entry that no longer leads to a thread.
  PDDocRemoveThread(doc, 0);
  EXPECT_EQ(PDDocGetNumThreads(doc), 0);
}

// The array lists the page tree and then one thread twice. Each removal takes index 0, so the
// steps are [2 5 5], [5 5], [5] and empty.
TEST(DamagedThreads, AreDestroyedOnlyWithTheirLastEntry) {
  TestDoc doc(withPages({{5, "<</F 6 0 R>>"}, {6, "<</R[]/T 5 0 R/N 6 0 R/V 6 0 R/P 3 0 R>>"}}, "/B[6 0 R]",
                        "", "/Threads[2 0 R 5 0 R 5 0 R]"));
  // This entry leads to no thread. Only the entry may go; destroying its object would take the
  // pages along.
  PDDocRemoveThread(doc, 0);
  EXPECT_TRUE(isDict(object(doc, 2))); /* the page tree */
  // Thread 5 is still listed once more, so it must keep its bead.
  PDDocRemoveThread(doc, 0);
  EXPECT_EQ(beadsOf(object(doc, 5)).size(), 1u);
  // With the last entry the thread is destroyed, and its bead with it.
  PDDocRemoveThread(doc, 0);
  EXPECT_TRUE(isNull(object(doc, 5)) && isNull(object(doc, 6)));
}

// Both threads start with a single bead that is a ring of its own.
TEST(Threads, LoseTheBeadsThatAnotherTakes) {
  TestDoc doc(withPages({{5, "<</F 7 0 R>>"},
                         {6, "<</F 8 0 R>>"},
                         {7, "<</R[]/T 5 0 R/N 7 0 R/V 7 0 R/P 3 0 R>>"},
                         {8, "<</R[]/T 6 0 R/N 8 0 R/V 8 0 R/P 3 0 R>>"}},
                        "/B[7 0 R 8 0 R]", "", "/Threads[5 0 R 6 0 R]"));
  // Bead 7 goes behind 8 and so changes from thread 5 to thread 6. Thread 5 must forget it as its
  // first bead, or both threads would claim it.
  PDBeadInsert(object(doc, 8), object(doc, 7));
  EXPECT_TRUE(isNull(PDThreadGetFirstBead(object(doc, 5))));
  EXPECT_EQ(objectNumber(PDBeadGetThread(object(doc, 7))), 6);
  // Thread 5 is destroyed here. It owns no bead any more, so 7 has to survive in thread 6.
  PDDocRemoveThread(doc, 0);
  EXPECT_EQ(beadsOf(object(doc, 6)).size(), 2u);

  const PDThread heir = PDThreadNew(doc);
  // Bead 7 brings its whole ring along, so 8 changes its thread too, although only 7 is named.
  PDThreadSetFirstBead(heir, object(doc, 7));
  // Index 0 is now thread 6, whose beads belong to the heir and must outlive it.
  PDDocRemoveThread(doc, 0);
  EXPECT_EQ(beadsOf(heir).size(), 2u);
  EXPECT_TRUE(KelObjEqual(PDBeadGetThread(object(doc, 8)), heir));

  // Null as first bead lets all beads of the thread go. An integer, as below, is neither null nor
  // a bead and is refused.
  PDThreadSetFirstBead(heir, kelNullObj);
  EXPECT_TRUE(isNull(PDBeadGetThread(object(doc, 7))) && isNull(PDBeadGetThread(object(doc, 8))));
  EXPECT_RAISE(err::badBead, PDThreadSetFirstBead(heir, KelNewInteger(nullptr, false, 3)));
}

// The first child of item 6 is the page tree. Destroying an item takes its children along, so it
// must be noticed that this one is no bookmark.
TEST(DamagedOutlines, DestroyNoPages) {
  TestDoc doc(withPages({{5, "<</First 6 0 R>>"}, {6, "<</Title(a)/Parent 5 0 R/First 2 0 R>>"}}, "", "",
                        "/Outlines 5 0 R"));
  PDBookmarkDestroy(object(doc, 6));
  EXPECT_TRUE(isNull(object(doc, 6)));
  EXPECT_EQ(show(KelDictGet(object(doc, 2), atoms::Kids)), "[page0 page1]");
  EXPECT_RAISE(err::badBookmark, PDBookmarkDestroy(object(doc, 2)));
}

TEST(Outlines, KeepTheirRootWhereItIs) {
  TestDoc doc(withPages({}));
  const PDBookmark root = PDDocGetBookmarkRoot(doc);
  const PDBookmark item = PDBookmarkAddNewChild(root, "a");
  // The root has no parent in which it could have siblings, so nothing can be put beside it.
  EXPECT_RAISE(err::badOutline, PDBookmarkAddNext(root, item));
  EXPECT_RAISE(err::badOutline, PDBookmarkAddNewSibling(root, "b"));
  const PDBookmark loose = PDBookmarkAddNewChild(root, "c");
  // The item is unlinked so that the root is not already above it. The next two refusals are then
  // about the root itself and not only about a circle.
  PDBookmarkUnlink(loose);
  EXPECT_RAISE(err::badOutline, PDBookmarkAddNext(loose, root));
  EXPECT_RAISE(err::badOutline, PDBookmarkAddChild(loose, root));
  EXPECT_EQ(childTitles(root), "a");
}

TEST(Annotations, ARefusedAdditionLeavesThePageAsItWas) {
  TestDoc doc(withPages({}));
  const AcquiredPDPage page(doc, 0);
  // Null, an index outside the array and a note of another document are each refused in turn, on a
  // page that starts without Annots.
  EXPECT_RAISE(err::badAnnotation, PDPageAddAnnot(page, kPDAfterLast, KelNewNull()));
  EXPECT_RAISE(err::arrayBounds, PDPageAddAnnot(page, -3, PDPageCreateAnnot(page, atoms::Text, &someRect)));
  EXPECT_RAISE(err::badParameter, PDPageRemoveAnnot(page, 0));
  TestDoc other(withPages({{5, note()}}));
  EXPECT_RAISE(err::hasContainer, PDPageAddAnnot(page, kPDAfterLast, object(other, 5)));
  // Not even an empty array may be left behind by the attempts.
  EXPECT_FALSE(KelDictKnown(PDPageGetKelObj(page), atoms::Annots));
}

TEST(Annotations, WhatAListenerChangesWhileANoteOpensIsStillSaved) {
  TestDoc doc(withPages({{5, note()}}));
  // The key is checked so that the listener does not answer its own change of the title.
  const BXNotifyAnnotDidChangeProc markAsRead = [](PDAnnot annot, BXAtom key, BXErrorCode, void*) {
    if (key == atoms::Open) PDAnnotSetTitle(annot, "read", 4);
  };
  const auto listener = reinterpret_cast<BXProcedure>(markAsRead);
  BWExtensionMgrRegisterNotification(kBXNotifyAnnotDidChange, nullptr, listener, nullptr);
  PDTextAnnotSetOpen(object(doc, 5), true);
  // The same arguments as in the registration are needed to find the listener, which would
  // otherwise go on changing titles in later tests.
  BWExtensionMgrUnregisterNotification(kBXNotifyAnnotDidChange, nullptr, listener, nullptr);
  EXPECT_TRUE(PDTextAnnotIsOpen(object(doc, 5)));
  // The title was set in the middle of the change of Open. Whatever ends that change must leave
  // the document marked as changed, or a save could pass over the title.
  EXPECT_TRUE(KelDocIsDirty(PDDocGetKelDoc(doc)));
}

TEST(Replies, StillWaitForTheirParentAfterACopyIsSaved) {
  TestDoc doc(withPages({{5, note()}, {6, note()}}, "/Annots[5 0 R 6 0 R]"));
  const AcquiredPDPage page(doc, 0);
  // No annotation is called "late" yet, so the link to the parent can only be remembered for now.
  PDPageAnnotInfoSetParentByName(page, object(doc, 5), "late", 4);
  const BXFileSys fileSys = BXGetRamFileSys();
  const BXPathName path = BXFileSysGetTempPathName(fileSys, nullptr);
  PDDocSave(doc, kPDSaveFull, path, fileSys, nullptr, nullptr);
  BXFileSysRemove(fileSys, path);
  BXFileSysReleasePathName(fileSys, path);

  // A name that is merely waited for does not count as used and can still be given to a note.
  EXPECT_FALSE(PDPageAnnotInfoIsNameUsed(page, "late", 4));
  // Giving the name to 6 completes the remembered link, which must have outlived the save.
  PDPageAnnotInfoSetName(page, object(doc, 6), "late", 4);
  EXPECT_EQ(objectNumber(PDPageAnnotInfoGetParent(page, object(doc, 5))), 6);
  PDPageAnnotInfoRemoveReply(page, object(doc, 6), 0);
  EXPECT_FALSE(KelDictKnown(object(doc, 5), atoms::IRT));
}

TEST(Errors, OutOfMemoryIsNeverTakenForADamagedObject) {
  // A lambda that only raises would return void, hence the written result type. An ordinary error
  // gives the fallback value, whereas lack of memory passes through readOr and keeps its own code
  // in reportErrorsAs.
  EXPECT_FALSE(readOr(false, []() -> bool { BXRaise(err::objectRefuses); }));
  EXPECT_RAISE(err::outOfMemory, readOr(false, []() -> bool { BXRaise(err::outOfMemory); }));
  EXPECT_RAISE(err::outOfMemory, reportErrorsAs(err::badAction, [] { BXRaise(err::outOfMemory); }));
}

}  // namespace
