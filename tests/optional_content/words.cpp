/* The words of hidden layers. */
#include "text/pages.h"

using namespace tovk;

TEST(LayeredWords, ThoseOfAHiddenAnnotationCanBeMadeVisibleAfterOtherPages) {
  PageParts parts = twoLayers;
  parts.page = "/Annots[<</Subtype/Stamp/Rect[0 0 99 99]/OC 10 0 R/AP<</N 12 0 R>>>>]";
  parts.objects[12] =
      streamOf("BT/F 10 Tf 9 9 Td(hidden)Tj ET", "/BBox[0 0 99 99]/Resources<</Font<</F 7 0 R>>>>");
  parts.objects[13] = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents 14 0 R/Resources<<" +
                      parts.resources + "/Font<</F 7 0 R>>>>>>";
  parts.objects[14] = streamOf("/OC/On BDC BT/F 10 Tf 9 9 Td(other)Tj ET EMC");
  Objects objects = onePage("(plain) Tj", parts);
  objects[2] = "<</Type/Pages/Kids[3 0 R 13 0 R]/Count 2>>";
  const TestDoc doc(objects);
  const Finder finder(doc);
  EXPECT_EQ(finder.text(), "plain");
  const PDWord hidden = finder.words().at(1);
  EXPECT_EQ(Finder(doc).text(1), "other");
  EXPECT_FALSE(PDWordIsCurrentlyVisible(hidden, 0, nullptr));
  EXPECT_TRUE(PDWordMakeVisible(hidden, 0, nullptr));
  EXPECT_EQ(finder.text(), "plain\nhidden");
}
