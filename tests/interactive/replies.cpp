/*
 * Checks how a page answers for the replies, threads and groups of its annotations, and how the
 * answers follow edits of the IRT entries behind them. Each test builds a document from PDF
 * source, in which the map keys are object numbers, acquires a page and compares strings of such
 * numbers. repliesOf does the comparing for replies and checks the link in both directions as it
 * goes. The last test makes random edits and holds the index against the dictionaries after each
 * one.
 */
#include "interactive/replies/replies.h"

#include <random>

#include "helpers.h"
#include "objects/document.h"

using namespace tovk;

namespace {

// Joins the object numbers in index order, so "98" means 9 before 8; this is readable only while
// the numbers have one digit. A count of -1, given for an annotation that is not on the page,
// skips the loop and yields an empty string.
std::string repliesOf(PDPage page, PDAnnot annot) {
  std::string numbers;
  for (int i = 0; i < PDPageAnnotInfoGetNumReplies(page, annot); ++i) {
    const PDAnnot reply = PDPageAnnotInfoGetReply(page, annot, i);
    EXPECT_EQ(PDPageAnnotInfoGetReplyIndex(page, reply), i);
    EXPECT_TRUE(KelObjEqual(KelDictGet(reply, atoms::IRT), annot));
    numbers += std::to_string(objectNumber(reply));
  }
  return numbers;
}

// Reply 7 is dated 12:00 one hour behind UTC, which is 13:00 and later than 8 at 12:30; 9 has no
// date and comes first. The bare 1 in Annots is no annotation and must not disturb the order.
TEST(Replies, StandOldestFirstAndFollowChanges) {
  TestDoc doc(withPages({{5, note()},
                         {6, note("/IRT 5 0 R/CreationDate(D:21100101120000Z)")},
                         {7, note("/IRT 5 0 R/CreationDate(D:20050101120000-01'00')")},
                         {8, note("/IRT 5 0 R/CreationDate(D:20050101123000Z)/State(Done)")},
                         {9, note("/IRT 5 0 R")}},
                        "/Annots[5 0 R 6 0 R 7 0 R 1 8 0 R 9 0 R]"));
  AcquiredPDPage page(doc, 0);
  EXPECT_EQ(repliesOf(page, object(doc, 5)), "9876");
  EXPECT_TRUE(isNull(PDPageAnnotInfoGetReply(page, object(doc, 5), 4)));
  // 6 moves from 5 to 9. With 6 as the parent of 5 the chain would run 5, 6, 9, 5, so that call
  // must leave 5 as the root.
  PDPageAnnotInfoAddReply(page, object(doc, 9), object(doc, 6));
  PDPageAnnotInfoSetParent(page, object(doc, 5), object(doc, 6)); /* would loop */
  EXPECT_EQ(objectNumber(PDPageAnnotInfoGetThreadRoot(page, object(doc, 6))), 5);
  int32_t index, count;
  // The thread is counted depth first: 5, 9, 6 and 7 take the places 0 to 3. 8 carries a State and
  // is left out, hence a count of 4.
  PDPageAnnotInfoGetThreadPosition(page, object(doc, 7), &index, &count);
  EXPECT_EQ(std::pair(index, count), std::pair(3, 4));

  KelDictRemove(object(doc, 7), atoms::CreationDate);
  // Notified only after the entry is gone. 7 and 9 are now both undated and stand in page order
  // before 8.
  PDAnnotNotifyDidChange(object(doc, 7), atoms::CreationDate, 0);
  EXPECT_EQ(repliesOf(page, object(doc, 5)), "798");
  PDPageRemoveAnnot(page, 0);
  EXPECT_EQ(PDPageAnnotInfoGetNumReplies(page, object(doc, 5)), -1);
  EXPECT_FALSE(KelDictKnown(object(doc, 7), atoms::IRT));
}

TEST(Replies, KnowTheirPlacesInLinearTime) {
  constexpr int count = 10000;
  Objects notes;
  std::string annots;
  for (int i = 0; i < count; ++i) {
    // The first note is the root and the other 9,999 reply to it. Undated replies keep page order,
    // so note 5 + i has place i.
    notes[5 + i] = note(i > 0 ? "/IRT 5 0 R" : "");
    annots += std::to_string(5 + i) + " 0 R ";
  }
  const TestDoc doc(withPages(notes, "/Annots[" + annots + "]"));
  const AcquiredPDPage page(doc, 0);
  // Searching the thread from its start for each note would take some 50 million steps.
  const clock_t start = clock();
  for (int i = 0; i < count; ++i) {
    int32_t index, total;
    PDPageAnnotInfoGetThreadPosition(page, object(doc, 5 + i), &index, &total);
    ASSERT_EQ(std::pair(index, total), std::pair(i, count));
  }
  EXPECT_LT(clock() - start, 4 * CLOCKS_PER_SEC);
}

TEST(Replies, MoveToTheAnnotationThatTakesTheirParentsName) {
  TestDoc doc(withPages({{5, note("/NM(a)/Popup 6 0 R")},
                         {6, "<</Subtype/Popup/Parent 5 0 R>>"},
                         {7, note("/IRT 5 0 R")},
                         {8, note("/NM(a)/IRT 9 0 R")},
                         {9, note()}},
                        "/Annots[5 0 R 6 0 R 7 0 R]", "/Annots[9 0 R]"));
  AcquiredPDPage page(doc, 0);
  // 8 bears the name of 5 and replaces it: 5 and its popup 6 leave, so 3 + 1 - 2 gives 2, and the
  // reply 7 passes to 8.
  PDPageAddAnnot(page, kPDAfterLast, object(doc, 8));
  PDAnnotNotifyDidChange(object(doc, 8), atoms::NM, 0); /* it must not replace itself */
  EXPECT_EQ(PDPageGetNumAnnots(page), 2);
  EXPECT_EQ(repliesOf(page, object(doc, 8)), "7");
  EXPECT_FALSE(KelDictKnown(object(doc, 8), atoms::IRT)); /* that led to another page */
  EXPECT_EQ(objectNumber(PDPageAnnotInfoGetAnnotByName(page, "a", 1)), 8);
}

TEST(Replies, DrawingChangesNothingWhereTheIndexRepairs) {
  TestDoc doc(withPages({{5, note("/NM(a)/IRT 6 0 R")},
                         {6, note("/NM(a)/IRT 5 0 R")},
                         {7, note("/IRT 5 0 R/RT/Group")},
                         {8, note("/IRT 4 0 R")}},
                        "/Annots[8 0 R 7 0 R 6 0 R 5 0 R]"));
  AcquiredPDPage page(doc, 0);
  PageAnnotSet drawn(page);
  // A parent of 0 stands for none. The lookup reports the ring of 5 and 6 as it is written.
  for (auto [annot, parent] : {std::pair(5, 6), {6, 5}, {7, 0}, {8, 0}})
    EXPECT_EQ(objectNumber(PDAnnotInfoLookup(drawn, object(doc, annot))), parent);
  const BXFixedMatrix identity = {1 << 16, 0, 0, 1 << 16, 0, 0};
  const BXFixedRect area = fixedRect(0, 0, 4, 4);
  // 4 by 4 pixels with one gray sample of 8 bits each.
  uint8_t pixels[16];
  PDPageDrawContentsToMemory(page, kPDDrawAnnotations, &identity, nullptr, 0, atoms::DeviceGray, 8, &area,
                             pixels, sizeof pixels, nullptr, nullptr);
  EXPECT_EQ(stringOf(object(doc, 6), atoms::NM), "a");
  EXPECT_TRUE(KelDictKnown(object(doc, 6), atoms::IRT) && KelDictKnown(object(doc, 8), atoms::IRT));

  int32_t length;
  // Asking the page for a name triggers the repairs: 6 gets a name of its own instead of the
  // shared "a" and loses its IRT, which opens the ring and leaves 5 as a reply to 6.
  const Owned<char> name(PDPageAnnotInfoGetName(page, object(doc, 6), &length));
  EXPECT_EQ(length, 36);
  EXPECT_EQ(repliesOf(page, object(doc, 6)) + "," + repliesOf(page, object(doc, 5)), "5,7");
  EXPECT_FALSE(KelDictKnown(object(doc, 6), atoms::IRT) || KelDictKnown(object(doc, 8), atoms::IRT));
  EXPECT_FALSE(KelDocIsDirty(PDDocGetKelDoc(doc)));
}

TEST(Groups, ChangeTheirLeader) {
  TestDoc doc(withPages({{5, note()}, {6, note()}, {7, note()}, {8, note("/IRT 5 0 R")}},
                        "/Annots[5 0 R 6 0 R 7 0 R 8 0 R]"));
  AcquiredPDPage page(doc, 0);
  // With one digit per member, the length of the string is also the expected size. Outside a group
  // the leader is null, which gives "" and 0.
  auto group = [&](int number) {
    std::string numbers;
    for (PDAnnot annot = PDPageAnnotInfoGetGroupLeader(page, object(doc, number)); !isNull(annot);
         annot = PDPageAnnotInfoGetNextGroupMember(page, annot))
      numbers += std::to_string(objectNumber(annot));
    EXPECT_EQ(PDPageAnnotInfoGetGroupSize(page, object(doc, number)), std::ssize(numbers));
    return numbers;
  };
  EXPECT_TRUE(PDPageAnnotInfoAddToGroup(page, object(doc, 5), object(doc, 6)));
  // 7 joins through 6, which is not the leader, and still lands in the group of 5.
  EXPECT_TRUE(PDPageAnnotInfoAddToGroup(page, object(doc, 6), object(doc, 7)));
  EXPECT_EQ(group(7) + "," + group(8), "567,");
  // 8 is only a reply to 5, yet it can be made leader from outside the group. Taking it out again
  // hands the lead back to 5.
  PDPageAnnotInfoSetGroupLeader(page, object(doc, 6), object(doc, 8));
  EXPECT_EQ(group(5), "8567");
  PDPageAnnotInfoRemoveFromGroup(page, object(doc, 8));
  EXPECT_EQ(group(7) + "," + group(8), "567,");
  const PDAnnot annots[] = {object(doc, 7), object(doc, 5), object(doc, 8)};
  EXPECT_TRUE(PDPageAnnotInfoGetCommonGroupLeader(page, nullptr, annots, 2));
  EXPECT_FALSE(PDPageAnnotInfoGetCommonGroupLeader(page, nullptr, annots, 3));
}

/* After every edit, the index agrees with the IRT entries. */
TEST(Groups, RepliesAndLeadersSurviveAnyEdits) {
  constexpr int first = 5, last = 14;
  Objects notes;
  std::string all;
  for (int number = first; number <= last; ++number) {
    notes[number] = note();
    all += " " + std::to_string(number) + " 0 R";
  }
  TestDoc doc(withPages(notes, "/Annots[" + all + "]"));
  const AcquiredPDPage page(doc, 0);
  // A fixed seed and a plain remainder repeat the same edits in each run, so a failing step can be
  // reproduced.
  std::mt19937 random(1);
  auto anyAnnot = [&] { return object(doc, first + static_cast<int>(random() % (last - first + 1))); };
  for (int step = 0; step < 1000 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    const PDAnnot annot = anyAnnot(), other = anyAnnot();
    switch (random() % 6) {
      case 0: PDPageAnnotInfoSetParent(page, annot, other); break;
      case 1: PDPageAnnotInfoSetParent(page, annot, KelNewNull()); break;
      case 2:
        if (!PDPageAnnotInfoAddToGroup(page, annot, other) || KelObjEqual(annot, other)) break;
        EXPECT_TRUE(KelObjEqual(PDPageAnnotInfoGetGroupLeader(page, annot),
                                PDPageAnnotInfoGetGroupLeader(page, other)));
        break;
      case 3:
        PDPageAnnotInfoRemoveFromGroup(page, annot);
        EXPECT_EQ(PDPageAnnotInfoGetGroupSize(page, annot), 0);
        break;
      case 4:
        if (!PDPageAnnotInfoIsInGroup(page, annot)) break;
        PDPageAnnotInfoSetGroupLeader(page, annot, other);
        EXPECT_TRUE(KelObjEqual(PDPageAnnotInfoGetGroupLeader(page, annot), other));
        break;
      default:
        // The place has to be looked up before the removal. Since the annotation returns at once,
        // all ten are on the page when the sums are taken and no -1 enters them.
        PDPageRemoveAnnot(page, PDPageGetAnnotIndex(page, annot));
        PDPageAddAnnot(page, kPDAfterLast, annot);
    }
    int32_t replies = 0, linked = 0;
    for (int number = first; number <= last; ++number) {
      repliesOf(page, object(doc, number)); /* checks each of them */
      replies += PDPageAnnotInfoGetNumReplies(page, object(doc, number));
      linked += KelDictKnown(object(doc, number), atoms::IRT);
    }
    // A link known to only one side makes the sums differ.
    EXPECT_EQ(replies, linked);
  }
}

}  // namespace
