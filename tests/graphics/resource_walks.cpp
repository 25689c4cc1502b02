/*
 * Builds small PDF documents from strings and checks which resources a walk reaches and what the
 * page queries conclude about transparency, overprint and inks. The strings given to ObjectsDoc
 * become objects 10, 11 and so on, so a reference such as 11 0 R depends on their order.
 * Enumerator subclasses note a visit in their override and then call the base method, which
 * carries the walk further down.
 */
#include "color_objects.h"
#include "graphics/resources/shown_resources.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

const std::string tint = "<</FunctionType 2/Domain[0 1]/N 1>>";

// The first argument lands inside the Resources dictionary, the second beside it in the stream's
// own dictionary, where a Group belongs.
std::string form(const std::string& resources, const std::string& entries = "") {
  return streamOf("/Subtype/Form/BBox[0 0 1 1]/Resources<<" + resources + ">>" + entries, "");
}

std::string separation(const std::string& name) {
  return "[/Separation/" + name + "/DeviceGray " + tint + "]";
}

TEST(ResourceWalks, ReachEveryKindOnceAndPassOverDamage) {
  struct Recorder : KelResourceEnumerator {
    void EnumForm(KelObj object) override {
      // The check comes before the base call, and a multiset keeps duplicates, so a form entered
      // twice as unvisited would fail the comparison.
      if (!WasVisited(object)) forms.insert(KelObjGetID(object));
      KelResourceEnumerator::EnumForm(object);
    }
    void EnumFunction(KelObj object, ResKind kind) override {
      kinds.insert(kind);
      KelResourceEnumerator::EnumFunction(object, kind);
    }
    std::multiset<int> forms;
    std::set<ResKind> kinds;
  } recorder;
  // Form 10 is reachable three ways: from the page, from its own Self entry and from the widget's
  // Off state. Bad and Worse are no streams and must be passed over.
  const ObjectsDoc doc(
      {form("/XObject<</Self 10 0 R>>/ColorSpace<</C[/Pattern[/Indexed" + separation("A") + " 0<00>]]>>"),
       form(""), form(""), form(""), form(""), form("")},
      "/Resources<</XObject<</Bad<<>>/F 10 0 R/Worse 7>>/Font<</T<</Subtype/Type3/Resources<</XObject<</F 11 "
      "0 R>>>>>>>>"
      "/Pattern<</P<</PatternType 2/Shading<</Function[" +
          tint +
          "]>>/ExtGState<</BG2/Default/SMask<</G 12 0 R>>"
          "/HT<</HalftoneType 5/Default<</HalftoneType 1/SpotFunction/Round>>>>>>>>>>>>"
          "/Annots[<</Subtype/Widget/AP<</N<</On 13 0 R/Off 10 0 R>>>>/MK<</IX 14 0 "
          "R>>>><</Subtype/Text/MK<</I 15 0 R>>>>]");
  recorder.EnumDocument(doc.kel());
  // Form 15 is absent because its MK entry sits in a Text annotation, while 14, under a widget's
  // MK, counts.
  EXPECT_EQ(recorder.forms, (std::multiset<int>{10, 11, 12, 13, 14}));
  EXPECT_EQ(recorder.kinds, (std::set<ResKind>{ResKind::blackGeneration, ResKind::shadingFunction,
                                               ResKind::spotFunction, ResKind::tintTransform}));
}

TEST(ResourceWalks, EndInAChainOfAnyLength) {
  std::vector<std::string> forms;
  // Form i is object i + 10 and names object i + 11, so 10 leads to 11 and so on. A walk that
  // recursed for each form would nest 20000 levels deep and risk the stack.
  for (int i = 0; i < 20000; ++i) forms.push_back(form("/XObject<</F " + std::to_string(i + 11) + " 0 R>>"));
  const ObjectsDoc doc(forms);
  EXPECT_FALSE(PDPageObjHasTransparency(doc.object(), 0));
}

TEST(ResourceWalks, FindTransparencyAndOverprint) {
  // In a BM array the first known name decides: Foo is skipped, then Compatible leaves the first
  // case opaque although Hue follows, while Foo and Hue alone make the third transparent.
  const struct {
    std::string resources;
    bool transparent, overprints;
  } cases[] = {
      {"/ExtGState<</G<</ca 1/BM[/Foo/Compatible/Hue]/SMask/None/OP false>>>>", false, false},
      {"/ExtGState<</G<</CA .9/op true>>>>", true, true},
      {"/ExtGState<</G<</BM[/Foo/Hue]>>>>", true, false},
      {"/XObject<</I<</Subtype/Image/SMaskInData 1>>>>", true, false},
      {"/ExtGState<</G<</Font[<</Subtype/Type3/Resources<</ExtGState<</A<</ca .5>>/B<</OP true>>>>>>>>"
       " 9]>>>>",
       true, true}};
  for (const auto& test : cases) {
    // Every case has a transparency group, and the first still expects false, so a group by itself
    // doesn't count.
    const ObjectsDoc doc({form(test.resources, "/Group<</S/Transparency>>")},
                         "/Resources<</XObject<</F 10 0 R>>>>");
    EXPECT_EQ(PDPageObjHasTransparency(doc.page(), 0), test.transparent) << test.resources;
    EXPECT_EQ(PDPageObjHasOverprint(doc.page(), 0), test.overprints) << test.resources;
  }
}

TEST(ResourceWalks, CountOnlyTheAnnotationsThatAreDrawn) {
  // Flag value 2 hides an annotation and 4 lets it print, so printing needs the 4. The last case
  // fails because a Highlight is no form field.
  const struct {
    std::string entries;
    uint32_t options;
    bool found;
  } cases[] = {
      {"/AP<</N 10 0 R>>", 0, false},
      {"/AP<</N 10 0 R>>", kPDWalkAnnotations, true},
      {"/AP<</D 10 0 R>>", kPDWalkAnnotations, false},
      {"/AP<</N 10 0 R>>/F 2", kPDWalkAnnotations, false},
      {"/AP<</N 10 0 R>>", kPDWalkAnnotations | kPDWalkForPrinting, false},
      {"/AP<</N 10 0 R>>/F 4", kPDWalkAnnotations | kPDWalkForPrinting, true},
      {"/AP<</N 10 0 R>>/F 4", kPDWalkAnnotations | kPDWalkForPrinting | kPDWalkFormFieldsOnly, false}};
  for (const auto& test : cases) {
    const ObjectsDoc doc({form("/ExtGState<</G<</BM/Multiply>>>>"),
                          "<</Subtype/Highlight/Rect[0 0 1 1]" + test.entries + ">>"},
                         "/Annots[11 0 R]");
    EXPECT_EQ(PDPageObjHasTransparency(doc.page(), test.options), test.found) << test.entries << test.options;
  }
}

TEST(ResourceWalks, ReadAListThatManyFormsShareOnce) {
  struct Counter : ResourceEnumerator {
    using ResourceEnumerator::ResourceEnumerator;
    void EnumForm(KelObj object) override {
      // Counts every call without asking WasVisited, so repeated visits would show.
      ++forms;
      ResourceEnumerator::EnumForm(object);
    }
    int forms = 0;
  } counter(0);
  const std::string shared = "/XObject 10 0 R";
  // The page and both forms name object 10 as their XObject list. Reading it once gives A and B,
  // hence 2; reading it again from each form would raise the count.
  const ObjectsDoc doc({"<</A 11 0 R/B 12 0 R>>", form(shared), form(shared)},
                       "/Resources<<" + shared + ">>");
  counter.EnumOwner(doc.page());
  EXPECT_EQ(counter.forms, 2);
}

TEST(ResourceWalks, ListEachInkOnce) {
  const ObjectsDoc doc(
      {form("/ColorSpace<</A" + separation("Gold") + "/B/DeviceGray>>"),
       streamOf("/FunctionType 4/Domain[0 1 0 1 0 1]/Range[0 1]", "{pop pop}")},
      "/Resources<</ColorSpace<</N[/DeviceN[/Gold/None/Cyan]/DeviceGray 11 0 R]/Bad[/Separation/X]>>"
      "/XObject<</F 10 0 R>>>>");
  // A star marks a process ink. Gold occurs in both the page and the form but is listed once, and
  // None and the incomplete Separation add nothing.
  std::string inks;
  PDPageEnumInks(
      AcquiredPDPage(doc, 0),
      [](const PDPageInkRec* ink, void* list) -> BXBool {
        *static_cast<std::string*>(list) +=
            BXAtomGetString(ink->colorantName) + std::string(ink->isProcessColor ? "* " : " ");
        return true;
      },
      &inks);
  EXPECT_EQ(inks, "Black* Gold Cyan* ");

  std::string spaces;
  // Forty differently named inks yield only 27 spaces, so the size of the result can't be taken as
  // the number of spot inks.
  for (int i = 0; i < 40; ++i) spaces += "/C" + std::to_string(i) + separation("Ink" + std::to_string(i));
  const ObjectsDoc many({"<</ColorSpace<<" + spaces + ">>>>"});
  EXPECT_EQ(PDPageCollectSpotColorSpaces(many.object(), 0).size(), 27u);
}

}  // namespace
}  // namespace tovk
