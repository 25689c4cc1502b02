/* The words of hidden layers. */
#include "text/pages.h"

using namespace tovk;

TEST(LayeredWords, ThoseOfAHiddenAnnotationCanBeMadeVisibleAfterOtherPages) {
  TextPageParts parts = twoLayers;
  parts.page = "/Annots[<</Subtype/Stamp/Rect[0 0 99 99]/OC 10 0 R/AP<</N 12 0 R>>>>]";
  parts.objects[12] =
      streamOf("BT/F 10 Tf 9 9 Td(hidden)Tj ET", "/BBox[0 0 99 99]/Resources<</Font<</F 7 0 R>>>>");
  parts.objects[13] = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents 14 0 R/Resources<<" +
                      parts.resources + "/Font<</F 7 0 R>>>>>>";
  parts.objects[14] = streamOf("/OC/On BDC BT/F 10 Tf 9 9 Td(other)Tj ET EMC");
  Objects objects = onePage("(plain) Tj", parts);
  // This replaces the page tree of onePage, which would leave the second page, object 13, out of
  // the document.
  objects[2] = "<</Type/Pages/Kids[3 0 R 13 0 R]/Count 2>>";
  const TestDoc doc(objects);
  const Finder finder(doc);
  EXPECT_EQ(finder.text(), "plain");
  // The list of words includes hidden ones, while text leaves them out. The word must stay usable
  // after another Finder has read the second page.
  const PDWord hidden = finder.words().at(1);
  EXPECT_EQ(Finder(doc).text(1), "other");
  EXPECT_FALSE(PDWordIsCurrentlyVisible(hidden, 0, nullptr));
  EXPECT_TRUE(PDWordMakeVisible(hidden, 0, nullptr));
  EXPECT_EQ(finder.text(), "plain\nhidden");
}

// No sequence is closed, so word i lies i + 1 levels deep. Walking up from each word would take
// about five billion steps. The words form rows of 500: word 1234 is at x 234 and y 6. The y is in
// a layer that is ON but inside one that is OFF, so it is hidden.
TEST(LayeredWords, AreJudgedInLinearTimeHoweverDeepTheyLie) {
  std::string content;
  for (int i = 0; i < 100000; ++i)
    content +=
        "/OC/On BDC 1 0 0 1 " + std::to_string(i % 500) + " " + std::to_string(i / 500 * 3) + " Tm(x)Tj ";
  const TestDoc doc(onePage("/F 1 Tf " + content + "/OC/Off BDC/OC/On BDC(y)Tj", twoLayers));
  const clock_t start = clock();
  const std::string text = Finder(doc).text();
  EXPECT_EQ(std::ranges::count(text, 'x'), 100000);
  EXPECT_EQ(std::ranges::count(text, 'y'), 0);
  EXPECT_LT(clock() - start, 20 * CLOCKS_PER_SEC);
}
