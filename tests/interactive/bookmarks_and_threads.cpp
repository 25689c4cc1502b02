/*
 * Edits outlines and article threads, then walks them again to see that their links still agree.
 * Two helpers do the checking: recount goes down the bookmark tree and compares links and counts,
 * and readingOrder follows the ring of beads. Random edits, incomplete input and a save in between
 * put them to work. Further tests compare the entries that setters leave behind.
 */
#include <random>

#include "helpers.h"
#include "interactive/threads/beads.h"
#include "objects/document.h"

using namespace tovk;

namespace {

/* Checks every link and Count below the item, and returns the rows that opening it shows. */
int recount(PDBookmark item) {
  int rows = 0;
  PDBookmark previous = {};
  for (PDBookmark child = PDBookmarkGetFirstChild(item); !isNull(child); child = PDBookmarkGetNext(child)) {
    EXPECT_TRUE(KelObjEqual(PDBookmarkGetParent(child), item));
    // Compares the item's Prev with the sibling seen before it and remembers the item for the next
    // turn; the first child must have none.
    EXPECT_TRUE(KelObjEqual(PDBookmarkGetPrev(child), std::exchange(previous, child)));
    const int below = recount(child);
    rows += 1 + (PDBookmarkIsOpen(child) ? below : 0);
  }
  EXPECT_TRUE(KelObjEqual(PDBookmarkGetLastChild(item), previous));
  // The sign of Count tells open from closed and is left out here; a missing Count stands for 0.
  EXPECT_EQ(std::abs(asInteger(KelDictGet(item, atoms::Count)).value_or(0)), rows);
  return rows;
}

std::string titlesBelow(PDBookmark item) {
  std::string text;
  for (PDBookmark child = PDBookmarkGetFirstChild(item); !isNull(child); child = PDBookmarkGetNext(child))
    text +=
        stringOf(child, atoms::Title) + (PDBookmarkHasChildren(child) ? "(" + titlesBelow(child) + ")" : "");
  return text;
}

TEST(Bookmarks, LinksAndCountsSurviveAnyEdits) {
  TestDoc doc(withPages({}));
  const PDBookmark root = PDDocGetBookmarkRoot(doc);
  EXPECT_FALSE(KelDocIsDirty(PDDocGetKelDoc(doc)));
  std::mt19937 random(1);
  // Walks at random, going on five times out of six, and adds a first bookmark if there are none.
  auto anyItem = [&] {
    PDBookmark item =
        PDBookmarkHasChildren(root) ? PDBookmarkGetFirstChild(root) : PDBookmarkAddNewChild(root, "x");
    while (random() % 6) {
      const PDBookmark onward = random() % 2 ? PDBookmarkGetNext(item) : PDBookmarkGetFirstChild(item);
      if (!isNull(onward)) item = onward;
    }
    return item;
  };
  void (*const links[])(PDBookmark, PDBookmark) = {PDBookmarkAddChild, PDBookmarkAddNext, PDBookmarkAddPrev};
  for (int step = 0; step < 600 && !HasFailure(); ++step) {
    const PDBookmark item = anyItem();
    switch (random() % 8) {
      case 0: PDBookmarkDestroy(item); break;
      case 1: PDBookmarkSetOpen(item, !PDBookmarkIsOpen(item)); break;
      case 2:
        // Unlinking comes first, so that anyItem can't pick the item itself or something below it
        // as its new place.
        PDBookmarkUnlink(item);
        links[random() % 3](anyItem(), item);
        break;
      case 3: PDBookmarkAddNewSibling(item, "x"); break;
      default: PDBookmarkAddNewChild(item, "x");
    }
    recount(root);
  }
}

TEST(Bookmarks, IncompleteOutlinesLoseNothing) {
  TestDoc doc(withPages({{5, "<</First 6 0 R/Last 6 0 R/Count 1>>"},
                         {6, "<</Title(a)/Parent 5 0 R/First 7 0 R/Count -1>>"},
                         {7, "<</Title(b)/Parent 6 0 R>>"},
                         {8, "<</First 9 0 R/Last 9 0 R>>"},
                         {9, "<</Title(d)/Parent 8 0 R>>"},
                         {10, "<<>>"}},
                        "", "", "/Outlines 5 0 R"));
  const PDBookmark root = PDDocGetBookmarkRoot(doc);
  // Object 6 has no Last, so the end of its children has to be found from First. Object 8, itself
  // without a title, becomes the bookmark c and brings its child d along.
  PDBookmarkAddSubtree(object(doc, 6), object(doc, 8), "c");
  EXPECT_EQ(titlesBelow(root), "a(bc(d))");
  EXPECT_EQ(recount(root), 1);
  EXPECT_EQ(PDBookmarkGetIndent(object(doc, 9)), 2);
  EXPECT_RAISE(err::badOutline, PDBookmarkAddSubtree(root, object(doc, 10), "empty"));
  // Object 9 lies below object 6, so this would close a loop.
  EXPECT_RAISE(err::badOutline, PDBookmarkAddChild(object(doc, 9), object(doc, 6)));

  // Gives d a wrong Parent, which must not mislead the counts when c is destroyed together with d.
  KelDictPut(object(doc, 9), atoms::Parent, root);
  PDBookmarkDestroy(object(doc, 8));
  EXPECT_EQ(titlesBelow(root), "a(b)");
  EXPECT_EQ(recount(root), 1);
}

TEST(Bookmarks, GoBehindTheLastChildEvenIfLastNamesAGrandchild) {
  TestDoc doc(withPages({{5, "<</First 6 0 R/Last 7 0 R/Count 2>>"},
                         {6, "<</Title(a)/Parent 5 0 R/First 7 0 R/Last 7 0 R/Count 1>>"},
                         {7, "<</Title(b)/Parent 6 0 R>>"}},
                        "", "", "/Outlines 5 0 R"));
  const PDBookmark root = PDDocGetBookmarkRoot(doc);
  // Last names b, a child of a, so the true last child has to be found; otherwise c would be
  // linked behind b.
  EXPECT_TRUE(KelObjEqual(PDBookmarkGetLastChild(root), object(doc, 6)));
  PDBookmarkAddNewChild(root, "c");
  EXPECT_EQ(titlesBelow(root), "a(b)c");
  EXPECT_EQ(recount(root), 3);
}

TEST(Bookmarks, TitlesInUTF16AreReadAndFound) {
  TestDoc doc(withPages({}));
  const PDBookmark root = PDDocGetBookmarkRoot(doc);
  // Given in little-endian UTF-16, the title is read back big-endian with its byte order mark.
  const PDBookmark item = PDBookmarkAddNewChild(PDBookmarkAddNewChild(root, "top"), "\xFF\xFEh\0i\0\0");
  // Sizes and the bytes then written. The terminator takes two bytes and characters aren't split:
  // size 6 gives the mark, h and the terminator and returns 4, while 9 has room for the whole 8
  // and returns 6.
  const std::pair<int, std::string> cases[] = {
      {0, ""}, {1, {"\0", 1}}, {2, {"\0\0", 2}}, {6, {"\xFE\xFF\0h\0\0", 6}}, {9, {"\xFE\xFF\0h\0i\0\0", 8}}};
  for (const auto& [size, written] : cases) {
    std::string buffer(10, '?');
    EXPECT_EQ(PDBookmarkGetTitle(item, buffer.data(), size), std::clamp(size - 2, 0, 6));
    EXPECT_EQ(buffer, written + std::string(10 - written.size(), '?'));
  }
  // The last argument limits the depth: the item lies on the second level, so 1 misses it and -1
  // sets no limit.
  EXPECT_TRUE(KelObjEqual(PDBookmarkGetByTitle(root, "hi", 2, -1), item));
  EXPECT_TRUE(isNull(PDBookmarkGetByTitle(root, "hi", 2, 1)));
}

/* The beads of the first thread, each told by the width of its rectangle. */
std::string readingOrder(PDDoc doc) {
  std::string order;
  for (PDBead bead : beadsOf(PDDocGetThread(doc, 0))) {
    BXFixedRect rect;
    PDBeadGetRect(bead, &rect);
    // The text holds one digit for each bead passed, so its length is the current index; this
    // needs widths below 10.
    EXPECT_EQ(PDBeadGetIndex(bead), std::ssize(order));
    EXPECT_TRUE(PDBeadEqual(PDBeadGetPrev(PDBeadGetNext(bead)), bead));
    order += std::to_string(rect.right >> 16);
  }
  return order;
}

TEST(Threads, KeepTheirOrderThroughEditsAndALinearizedSave) {
  TestDoc doc(withPages({}));
  const PDThread thread = PDThreadNew(doc);
  PDDocAddThread(doc, kPDAfterLast, thread);
  std::vector<PDBead> beads;
  for (int i = 0; i < 5; ++i) {
    const BXFixedRect rect = fixedRect(0, 0, i, 1);
    beads.push_back(PDBeadNew(AcquiredPDPage(doc, i % 2), &rect));
    i == 0 ? PDThreadSetFirstBead(thread, beads[0]) : PDBeadInsert(beads[i - 1], beads[i]);
  }
  // Page 0 loses its bead list and bead 4 its page. In the saved file each page lists two beads, 0
  // and 2 on the first and 1 and 3 on the second, while bead 4 stays in the thread.
  KelDictRemove(object(doc, 3), atoms::B);
  KelDictRemove(beads[4], atoms::P);

  const BXPathName path = BXFileSysGetTempPathName(BXGetRamFileSys(), nullptr);
  PDDocSaveParamsRec params = {.size = sizeof params};
  params.flags = kPDSaveLinearized;
  params.path = path;
  params.fileSys = BXGetRamFileSys();
  PDDocSaveWithParams(doc, &params);
  const PDDoc saved = PDDocOpen(path, params.fileSys, nullptr, false);
  EXPECT_EQ(readingOrder(saved), "01234");
  for (int page : {0, 1}) EXPECT_EQ(lengthOf(KelDictGet(PDDocGetPageObjByNum(saved, page), atoms::B)), 2);

  PDBeadDestroy(beadsOf(PDDocGetThread(saved, 0))[2]); /* it has T now, like all of them */
  EXPECT_EQ(readingOrder(saved), "0134");
  PDBeadDestroy(PDThreadGetFirstBead(PDDocGetThread(saved, 0)));
  EXPECT_EQ(readingOrder(saved), "134");
  PDDocRemoveThread(saved, 0);
  EXPECT_FALSE(KelDictKnown(saved->catalog, atoms::Threads));
  EXPECT_EQ(lengthOf(KelDictGet(PDDocGetPageObjByNum(saved, 1), atoms::B)), 0);
  PDDocClose(saved);
  doc.close();
  BXFileSysRemove(params.fileSys, path);
  BXFileSysReleasePathName(params.fileSys, path);
}

TEST(Bookmarks, SettersWriteTheirEntriesAndDefaultsRemoveThem) {
  TestDoc doc(withPages({{5, "<</Dest/Intro>>"}}));
  const PDBookmark item = object(doc, 5);
  const PDColorValueRec red = {kPDDeviceRGB, {1 << 16, 0, 0}};
  PDBookmarkSetTitle(item, "a", 1);
  PDBookmarkSetColor(item, &red);
  PDBookmarkSetFlags(item, kPDBookmarkBold);
  // The action also replaces the Dest that the item came with.
  PDBookmarkSetAction(item, PDActionNew(doc, atoms::Named));
  EXPECT_EQ(show(item), "<</A <</S /Named>>/C [1 0 0]/F 2/Title (a)>>");
  EXPECT_EQ(PDBookmarkGetFlags(item), kPDBookmarkBold);

  PDColorValueRec color;
  EXPECT_TRUE(PDBookmarkGetColor(item, &color));
  // One step outside the range from 0 to 1 in 16.16 fixed point, on either side.
  for (BXFixed beyond : {-1, (1 << 16) + 1}) {
    color.components[1] = beyond;
    EXPECT_RAISE(err::badParameter, PDBookmarkSetColor(item, &color));
  }
  color.components[1] = 0;
  color.components[0] = 1; /* as good as black */
  PDBookmarkSetColor(item, &color);
  PDBookmarkSetFlags(item, 0);
  PDBookmarkRemoveAction(item);
  EXPECT_EQ(show(item), "<</Title (a)>>");
  EXPECT_RAISE(err::badBookmark, PDBookmarkFromKelObj(KelNewNull()));
}

TEST(Threads, HaveInfoAndTheirBeadsMoveBetweenPages) {
  TestDoc doc(withPages({}));
  const PDThread second = PDThreadNew(doc), first = PDThreadNew(doc);
  // A new thread isn't part of the document until it is added.
  EXPECT_EQ(PDDocGetThreadIndex(doc, second), -1);
  PDDocAddThread(doc, kPDAfterLast, second);
  PDDocAddThread(doc, kPDBeforeFirst, first);
  EXPECT_EQ(PDDocGetThreadIndex(doc, second), 1);
  char title[4];
  EXPECT_EQ(PDThreadGetInfo(first, "Title", title, sizeof title), 0);
  PDThreadSetInfo(first, "Title", "Sports", 6);
  EXPECT_EQ(PDThreadGetInfo(first, "Title", title, sizeof title), 3);
  EXPECT_STREQ(title, "Spo");

  const BXFixedRect rect = fixedRect(0, 0, 1, 1);
  const PDBead bead = PDBeadNew(AcquiredPDPage(doc, 0), &rect);
  // Moving the bead takes it off the list of its old page, which stays behind as an empty array.
  PDBeadSetPage(bead, AcquiredPDPage(doc, 1));
  EXPECT_EQ(show(KelDictGet(object(doc, 3), atoms::B)), "[]");
  const PDPage page = PDBeadAcquirePage(bead, doc);
  EXPECT_EQ(PDPageGetNumber(page), 1);
  PDPageRelease(page);
  // Once its page is deleted, the bead has nothing left to acquire, and the call returns null
  // instead of raising an error.
  PDDocDeletePages(doc, 1, 1, nullptr, nullptr);
  EXPECT_EQ(PDBeadAcquirePage(bead, doc), nullptr);
}

}  // namespace
