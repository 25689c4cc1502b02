/* The passes that make a document smaller. */
#include "editing/optimize/optimizing.h"

#include <gtest/gtest.h>

#include "document/pdf.h"
#include "editing/optimize/font_merging.h"
#include "objects/accessors.h"
#include "objects/dictionary.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

std::string streamOf(const std::string& entries, const std::string& data) {
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>stream\n" + data + "\nendstream";
}

/* The number of the object that the keys lead to from the page. */
int numberAt(PDDoc doc, std::initializer_list<const char*> keys) {
  KelObj object = PDDocGetPageObjByNum(doc, 0);
  for (const char* key : keys) object = KelDictGet(object, BXAtomFromString(key));
  return KelObjGetID(object);
}

std::map<int, std::string> pageWith(const std::string& resources, std::map<int, std::string> objects) {
  objects[1] = "<</Type/Catalog/Pages 2 0 R>>";
  objects[2] = "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>";
  objects[3] = "<</Type/Page/Parent 2 0 R/Resources<<" + resources + ">>>>";
  return objects;
}

TEST(Optimizing, OnlyEqualResourcesBecomeOne) {
  const std::string image = "/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray";
  TestDoc doc(pageWith("/XObject<</A 4 0 R/B 5 0 R/Data 6 0 R/Decode 7 0 R/Loop 8 0 R>>",
                       {{4, streamOf(image, "ab")},
                        {5, streamOf(image, "ab")},
                        {6, streamOf(image, "ac")},
                        {7, streamOf(image + "/Decode[1 0]", "ab")},
                        {8, streamOf("/Subtype/Form/Resources<</XObject<</X 8 0 R>>>>", "/X Do")}}));
  PDDocRemoveDuplicateObjects(doc, {});
  const auto number = [&](const char* name) { return numberAt(doc, {"Resources", "XObject", name}); };
  EXPECT_EQ(number("A"), number("B"));
  EXPECT_EQ(number("Data"), 6);
  EXPECT_EQ(number("Decode"), 7);
  EXPECT_EQ(number("Loop"), 8);
}

TEST(Optimizing, FontsShareAnEncodingOnlyWhenItIsTheSame) {
  const std::string font = "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding ";
  TestDoc doc(pageWith("/Font<</A 4 0 R/B 5 0 R/C 6 0 R>>", {{4, font + "7 0 R>>"},
                                                             {5, font + "8 0 R>>"},
                                                             {6, font + "9 0 R>>"},
                                                             {7, "<</Differences[1/a/b]>>"},
                                                             {8, "<</Differences[1/a 2/b]>>"},
                                                             {9, "<</Differences[1/b/a]>>"}}));
  PDDocMergeFontsForSave(doc, {});
  const auto encoding = [&](const char* name) {
    return numberAt(doc, {"Resources", "Font", name, "Encoding"});
  };
  EXPECT_EQ(encoding("A"), encoding("B"));
  EXPECT_EQ(encoding("C"), 9);
}

}  // namespace
}  // namespace tovk
