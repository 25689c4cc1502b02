/* Files that link in circles or grow without end. */
#include <ctime>
#include <functional>

#include "helpers.h"
#include "interactive/replies/replies.h"
#include "interactive/rich_text/rich_text.h"
#include "interactive/threads/beads.h"
#include "support/text/text.h"

using namespace tovk;

namespace {

// Processor time is measured, so waiting for other programs does not count. The limit is checked
// when the work has returned, and sanitized builds get more time because their checks slow
// everything down.
void expectQuick(const char* subject, const std::function<void()>& work) {
#ifdef TOVK_SANITIZED
  constexpr int seconds = 20;
#else
  constexpr int seconds = 1;
#endif
  const std::clock_t start = std::clock();
  work();
  EXPECT_LT(std::clock() - start, seconds * CLOCKS_PER_SEC) << subject;
}

// The leading space lets references follow a key or each other directly, as in "/IRT 5 0 R".
std::string reference(int number) { return " " + std::to_string(number) + " 0 R"; }

TEST(HostileFiles, LoopsEnd) {
  Objects doubling, longThread;
  // Each of the 40 actions names its successor twice, and 44 leads back to 5. A walk that forgets
  // where it has been would double its work at every step, up to 2 to the power of 40.
  for (int i = 5; i < 45; ++i)
    doubling[i] = "<</S/Named/N/A/Next[" + reference(5 + (i - 4) % 40) + reference(5 + (i - 4) % 40) + "]>>";
  std::string all;
  for (int i = 5; i < 10005; ++i) {
    // The replies form one circle: 5 answers 6, and so on until 10004 answers 5.
    longThread[i] = note("/IRT" + reference(5 + (i - 4) % 10000));
    all += reference(i);
  }
  // The two items are each other's parent and first child, and each is its own next sibling, so a
  // walk in any of these directions comes back.
  const Objects outline = {{5, "<</Title(a)/Parent 6 0 R/First 6 0 R/Next 5 0 R/Count 1>>"},
                           {6, "<</Title(b)/Parent 5 0 R/First 5 0 R/Next 6 0 R/Count 1>>"}};
  const struct {
    const char* subject;
    Objects objects;
    std::function<void(PDDoc)> use;
  } cases[] = {
      {"Next", withPages(doubling), [](PDDoc doc) { EXPECT_TRUE(PDActionCanCopy(object(doc, 5))); }},
      {"beads",
       withPages({{5, "<</F 6 0 R>>"},
                  {6, "<</R[]/N 7 0 R/P 3 0 R>>"},
                  {7, "<</R[]/N 7 0 R>>"},
                  {8, "<</R[]/N 6 0 R>>"}},
                 "", "", "/Threads[5 0 R]"),
       [](PDDoc doc) {
         // The beads never return to the first: 6 leads to 7, and 7 to itself. Bead 8 points at 6,
         // but nothing leads to 8, hence the index of -1 below.
         EXPECT_TRUE(isNull(PDBeadGetThread(object(doc, 6))));
         PDDocFixBeadThreadLinks(doc);
         PDDocBuildBeadArrays(doc);
         EXPECT_EQ(PDBeadGetIndex(object(doc, 8)), -1);
         PDDocRemoveThread(doc, 0);
       }},
      {"outline", withPages(outline),
       [](PDDoc doc) {
         const PDBookmark item = object(doc, 5);
         PDBookmarkGetIndent(item);
         // No item has this title, so the search cannot stop early and has to get through the
         // circles.
         EXPECT_TRUE(isNull(PDBookmarkGetByTitle(item, "c", 1, -1)));
         PDBookmarkAddNewChild(item, "c");
         PDBookmarkDestroy(item);
         EXPECT_TRUE(isNull(item));
       }},
      {"IRT", withPages(longThread, "/Annots[" + all + "]"),
       [](PDDoc doc) {
         TestDoc target(withPages({}));
         PDDocImportNotes(target, doc, nullptr, nullptr, nullptr);
         // Both documents are asked, as the import must keep all 10000 notes in one thread. Any
         // index would do, since each note of the circle belongs to it.
         for (PDDoc each : {doc, PDDoc(target)}) {
           const AcquiredPDPage page(each, 0);
           int32_t count = 0;
           PDPageAnnotInfoGetThreadPosition(page, PDPageGetAnnot(page, 7), nullptr, &count);
           EXPECT_EQ(count, 10000);
         }
       }},
      {"groups in groups",
       withPages({{5, note()}, {6, note("/IRT 5 0 R/RT/Group")}, {7, note("/IRT 6 0 R/RT/Group")}},
                 "/Annots[5 0 R 6 0 R 7 0 R]"),
       [](PDDoc doc) { PDPageAnnotInfoRemoveFromGroup(AcquiredPDPage(doc, 0), object(doc, 6)); }},
  };
  for (const auto& test : cases) {
    // The document is made before the clock starts, so that only the use of it is timed.
    TestDoc doc(test.objects);
    expectQuick(test.subject, [&] { test.use(doc); });
  }
}

TEST(HostileFiles, RichTextStaysSmall) {
  std::string entities = "<!DOCTYPE p [<!ENTITY e0 'x'>", starts, ends, breaks;
  // Each entity stands for the one before it, so e100000 needs 100000 steps to resolve. The tags
  // nest just as deep, while the line breaks are as many but lie flat.
  for (int i = 1; i <= 100000; ++i) {
    entities += "<!ENTITY e" + std::to_string(i) + " '&e" + std::to_string(i - 1) + ";'>";
    starts += "<b>";
    ends += "</b>";
    breaks += "<br/>";
  }
  const struct {
    const char* subject;
    std::string markup;
    // The parser returns true for a refusal, so this is compared with its result as it is. Only
    // depth is refused; many flat elements or an attribute of 4 MiB must pass.
    bool refused;
  } cases[] = {{"entities", entities + "]><p>&e100000;</p>", true},
               {"nesting", starts + ends, true},
               {"line breaks", "<p>" + breaks + "</p>", false},
               {"a long attribute", "<p id='" + std::string(4 << 20, 'x') + "'/>", false}};
  for (const auto& test : cases) {
    const BXCab runs = BXCabNew();
    const BXStm stream = BXMemStmRdOpen(test.markup.data(), test.markup.size());
    expectQuick(test.subject,
                [&] { EXPECT_EQ(PDRichTextParseStm(stream, runs, nullptr), test.refused) << test.subject; });
    BXStmClose(stream);
    BXCabDestroy(runs);
  }
}

}  // namespace
