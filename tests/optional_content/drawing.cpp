#include "optional_content/drawing.h"

#include "graphics/drawing/page_run.h"
#include "graphics/interpreter/machine.h"

using namespace tovk;

namespace {

TEST(DrawingLayers, FollowsTheContextThatIsGiven) {
  const LayeredDoc doc = pagesWith(bar(0) + inLayer("A", bar(10) + inLayer("B", bar(20))) + "/X Do",
                                   {{21, form("/OC@c", bar(30))}, {22, form("", bar(40))}},
                                   "<</Subtype/Stamp/Rect[0 0 100 100]/OC@b/AP<</N 22 0 R>>>>");
  EXPECT_EQ(barsOn(doc, 0), "0 10 30");
  EXPECT_EQ(barsOn(doc, 0, doc.context("b").get()), "0 40");
  EXPECT_EQ(barsOn(doc, 0, doc.context("ab").get()), "0 10 20 40");
  const LayeredDoc other;
  EXPECT_RAISE(err::differentDocuments, barsOn(doc, 0, PDDocGetOCContext(other)));
}

TEST(DrawingLayers, TextOfAHiddenAnnotationIsKnownAsHiddenAfterOtherPages) {
  const LayeredDoc doc = pagesWith("", {{22, form("", "BT/T 1 Tf(a)Tj ET")}, {26, stream("", "100 0 d0")}},
                                   "<</Subtype/Stamp/Rect[0 0 100 100]/OC@b/AP<</N 22 0 R>>>>");
  std::vector<uint32_t> nodes;
  auto note = [](IPMachine& machine, const TextItem&, void* all) {
    static_cast<std::vector<uint32_t>*>(all)->push_back(PDOCContextGetVisCacheNode(machine.ocContext()));
    return true;
  };
  for (int32_t index : {0, 1})
    PDPageParseContentsAndAnnotAppearances(AcquiredPDPage(doc, index),
                                           {.textProc = note, .textData = &nodes});
  const AcquiredPDPage page(doc, 0);
  EXPECT_FALSE(PDOCPageContentIsVisible(page, PDDocGetOCContext(doc), nodes.at(0)));
  EXPECT_TRUE(PDOCPageContentMakeVisible(page, PDDocGetOCContext(doc), nodes.at(0)));
  EXPECT_EQ(groupsOn(PDDocGetOCContext(doc)), "abc");
}

}  // namespace
