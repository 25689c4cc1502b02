/*
 * Puts page elements into layers, asks for their visibility, and flattens documents, pages and
 * contents so that what a context hides is removed and the rest no longer depends on layers. Most
 * flattening is checked by drawing: a page consists of bars, and the positions of those seen are
 * compared as a text such as "0 10". One table of cases serves two tests, which flatten the whole
 * document or only its first page. The two pages of a document share their forms, so a change made
 * for one page can show up on the other. Edits to a held content reach the page only when it is
 * written back.
 */
#include <regex>

#include "content/elements/marked_content.h"
#include "content/held_page_content.h"
#include "optional_content/drawing.h"
#include "tovk/pd/annotations.h"
#include "tovk/pde/forms.h"

using namespace tovk;

namespace {

// Its layer b is the one that the context of the flattening cases leaves off.
const std::string hiddenImage =
    stream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/OC@b", "x");

PDEElement first(PDEContent content) { return PDEContentGetElem(content, 0); }

TEST(ElementLayers, AreSetAndRemoved) {
  // Gives three elements: the container P with two bars, the form X and an inline image.
  const LayeredDoc doc = pagesWith("/P BMC" + bar(0) + bar(10) + "EMC /X Do BI/W 1/H 1/BPC 8/CS/G ID x EI",
                                   {{21, stream("/Subtype/Form/BBox[0 0 9 9]/Resources<<>>", "")}});
  const AcquiredPDPage page(doc, 0);
  const HeldPageContent content(page);
  const PDOCMD membership = doc.membership(11);
  for (int32_t index : {0, 1}) PDEElementSetOCMD(PDEContentGetElem(content, index), membership);
  EXPECT_RAISE(err::imageIsInline, PDEElementSetOCMD(PDEContentGetElem(content, 2), membership));
  EXPECT_RAISE(err::differentDocuments,
               PDEElementSetOCMD(PDEContentGetElem(content, 1), LayeredDoc().membership(10)));
  // The form's membership is in its own dictionary at once, before the content is written back.
  EXPECT_EQ(outline(entryOf(doc.object(21), atoms::OC)), "b");

  // The container keeps its tag P, so the membership goes to a new container inside it, which now
  // holds both bars. Asking the outer one therefore yields null.
  const PDEElement wrapper = first(first(content)->innerContent());
  EXPECT_EQ(PDEElementGetOCMD(first(content)), nullptr);
  EXPECT_EQ(PDEElementGetOCMD(wrapper), membership);
  EXPECT_EQ(PDEContentGetNumElems(wrapper->innerContent()), 2);
  content.writeBack();
  EXPECT_EQ(names(PDPageGetOCGs(page)), "b");
  PDEElementRemoveOCMD(wrapper);
  EXPECT_EQ(PDEElementGetOCMD(wrapper), nullptr);
  // The wrapper outlives the removal of its membership and can take one again.
  PDEElementSetOCMD(wrapper, membership);
  EXPECT_EQ(PDEElementGetOCMD(wrapper), membership);
}

TEST(ElementLayers, VisibilityDependsOnEveryPlace) {
  const LayeredDoc doc = pagesWith(inLayer("B", "/X Do") + bar(50), {{21, form("/OC@c", "/X Do" + bar(0))}});
  const AcquiredPDPage page(doc, 0);
  const HeldPageContent content(page);
  const PDEElement form = first(first(content)->innerContent());
  const ContentRef inForm = ContentRef::adopt(PDEFormGetContent(reinterpret_cast<PDEForm>(form)));
  const PDEElement path = PDEContentGetElem(inForm.get(), 1);
  // The path now has two places: inside the form, under the layers b and c, and at the end of the
  // page, under none.
  PDEContentAddElem(content, kPDEAfterLast, path);

  const OCContextHolder context = doc.context("");
  // The 7s show what was written. There are two places but room for one is offered, so the call
  // returns 2, stores 0 for the hidden place and leaves the second value alone.
  BXBool visibilities[2] = {7, 7};
  EXPECT_EQ(PDEElementGetAllVisibilities(path, content, context.get(), visibilities, 1), 2u);
  EXPECT_EQ(std::vector(visibilities, visibilities + 2), (std::vector<BXBool>{0, 7}));
  EXPECT_TRUE(PDEElementIsCurrentlyVisible(path, nullptr, context.get()));
  EXPECT_TRUE(PDEElementMakeVisible(path, content, context.get()));
  // One place was visible already, yet both b and c were switched on, because the path has to be
  // seen in the hidden place too.
  EXPECT_EQ(groupsOn(context.get()), "bc");

  // The bar at 50 belongs to no layer, so this setting alone hides it. Making it visible has to
  // work although there is no group to switch on.
  PDOCContextSetNonOCDrawing(context.get(), false);
  const PDEElement outside = PDEContentGetElem(content, 1);
  EXPECT_FALSE(PDEElementIsCurrentlyVisible(outside, content, context.get()));
  EXPECT_TRUE(PDEElementMakeVisible(outside, content, context.get()));
  EXPECT_TRUE(PDEElementIsCurrentlyVisible(outside, content, context.get()));
}

struct FlatteningCase {
  const char* name;
  std::string content;
  Objects objects;
  // The bars that must be seen with a and c on and b off, on either page.
  const char* bars;
  std::string annots;
  bool nonOC = true;
  PDOCDrawEnumType type = kPDOCDrawVisible;
};

// With b off, only the bar at 10 may remain, so a 20 in a result tells that hidden content got
// through.
const std::string twoLayers = inLayer("A", bar(10)) + inLayer("B", bar(20));

// A bar is seen only if all layers around it are: in "nested" the bar at 30 is in a, but a is
// inside b. Where a form or pattern repeats, the bars do too, so a step of 50 turns 10 into 10 and
// 60. Without non-OC drawing a plain form is skipped with all it holds, but the same form inside
// layer c is drawn, and a plain container is only stripped of its own bars. In "annotations" the
// layer of the third stamp decides, not the b of its appearance form.
const FlatteningCase flatteningCases[] = {
    {"nested",
     bar(0) + inLayer("A", bar(10) + "/P BMC" + inLayer("B", bar(20)) + "EMC") +
         inLayer("B", inLayer("A", bar(30))),
     {},
     "0 10"},
    {"plain form in a layer",
     inLayer("C", "/X Do"),
     {{21, form("", "/Y Do")}, {22, form("", twoLayers)}},
     "10"},
    {"forms and an image with layers",
     "/X Do /Y Do q 4 0 0 100 40 0 cm/I Do Q",
     {{21, form("/OC@a", bar(0))}, {22, form("/OC@b", bar(30))}, {24, hiddenImage}},
     "0"},
    {"nothing but a hidden image", "/I Do", {{24, hiddenImage}}, ""},
    {"clipping form", "/X Do", {{21, stream("/Subtype/Form/BBox[0 0 25 100]", twoLayers + bar(30))}}, "10"},
    {"form used twice without non-OC drawing",
     bar(0) + "/X Do 1 0 0 1 50 0 cm/X Do",
     {{21, form("/OC@a", twoLayers + bar(30))}},
     "10 30 60 80",
     "",
     false},
    {"plain container without non-OC drawing", "/P BMC" + bar(0) + twoLayers + "EMC", {}, "10", "", false},
    {"plain forms are skipped whole without non-OC drawing",
     "/X Do /Z Do" + inLayer("C", "1 0 0 1 50 0 cm/Y Do"),
     {{21, form("", bar(0) + "/Y Do")}, {22, form("", twoLayers + bar(30))}, {23, form("", bar(40))}},
     "60 80",
     "",
     false},
    {"all drawn", inLayer("B", "/X Do"), {{21, form("/OC@b", twoLayers)}}, "10 20", "", true, kPDOCDrawAll},
    {"none drawn",
     bar(0) + twoLayers + "/X Do",
     {{21, form("", bar(30) + inLayer("A", bar(40)))}},
     "0 30",
     "",
     true,
     kPDOCDrawNone},
    {"pattern",
     "/Pattern cs/P scn 0 0 100 100 re f",
     {{25,
       stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 50 100]/XStep 50/YStep 100/Resources 20 0 R",
              twoLayers)}},
     "10 60"},
    {"glyph", "BT/T 1 Tf(a)Tj ET", {{26, stream("", "100 0 d0" + twoLayers)}}, "10"},
    {"soft mask", "/S gs 0 0 100 100 re f", {{27, form("/Group<</S/Transparency>>", twoLayers)}}, "10"},
    {"annotations",
     "",
     {{21, form("", twoLayers)}, {22, form("", bar(30))}, {23, form("/OC@b", bar(40))}},
     "10 40",
     "<</Subtype/Stamp/Rect[0 0 100 100]/AP<</N 21 0 R>>>><</Subtype/Stamp/Rect[0 0 100 100]/OC@b/AP<</N 22 "
     "0 R>>>>"
     "<</Subtype/Stamp/Rect[0 0 100 100]/OC@a/AS/On/AP<</N<</On 23 0 R>>>>>>"},
};

OCContextHolder contextFor(const LayeredDoc& doc, const FlatteningCase& test) {
  OCContextHolder context = doc.context("ac");
  PDOCContextSetNonOCDrawing(context.get(), test.nonOC);
  PDOCContextSetOCDrawEnumType(context.get(), test.type);
  return context;
}

TEST(Flattening, ADocumentLooksTheSameWithoutItsLayers) {
  for (const FlatteningCase& test : flatteningCases) {
    SCOPED_TRACE(test.name);
    // The folder is declared outside the inner block, so the file is still there when it is opened
    // again, after the first document has been closed.
    const Folder folder;
    {
      const LayeredDoc doc = pagesWith(test.content, test.objects, test.annots);
      const OCContextHolder context = contextFor(doc, test);
      if (!test.objects.contains(27)) { /* drawing shows all layers of a soft mask */
        EXPECT_EQ(barsOn(doc, 0, context.get()), test.bars);
      }
      ChangeLog log;
      EXPECT_TRUE(PDDocFlattenOC(doc, context.get()));
      EXPECT_EQ(log.take(), "<9 9>");
      EXPECT_EQ(PDDocGetNumOCGs(doc), 0);
      save(doc, folder / "flat.pdf");
    }
    const OpenDoc flat(folder / "flat.pdf");
    // Drawn without a context, as the choice of layers must now be part of the content.
    for (int32_t page : {0, 1}) EXPECT_EQ(barsOn(flat, page), test.bars);
    EXPECT_FALSE(std::regex_search(bytesOf(folder / "flat.pdf"), std::regex("/OC \\d|/OCProperties")));
  }
}

TEST(Flattening, APageLeavesTheOthersTheirLayers) {
  for (const FlatteningCase& test : flatteningCases) {
    SCOPED_TRACE(test.name);
    const LayeredDoc doc = pagesWith(test.content, test.objects, test.annots);
    // Switches on just the layer that the flattening removes. The first page must not react to it
    // any more, while the second must still show what it showed before, so a form used by both
    // cannot be changed in place.
    const OCContextHolder opposite = doc.context("b");
    const std::string before = barsOn(doc, 1, opposite.get());
    EXPECT_TRUE(PDPageFlattenOC(AcquiredPDPage(doc, 0), contextFor(doc, test).get()));
    EXPECT_EQ(barsOn(doc, 0, opposite.get()), test.bars);
    EXPECT_EQ(barsOn(doc, 1, opposite.get()), before);
  }
}

TEST(Flattening, TheStructureOfAPageFollowsTheCopiedForm) {
  const LayeredDoc doc = pagesWith("/X Do", {{21, form("/StructParents 0", twoLayers)},
                                             {30, "<</Type/StructTreeRoot/K<</S/P/K[31 0 R 32 0 R]>>>>"},
                                             {31, "<</Type/MCR/MCID 0/Pg 3 0 R/Stm 21 0 R>>"},
                                             {32, "<</Type/MCR/MCID 0/Pg 4 0 R/Stm 21 0 R>>"}});
  // Object 30 has no link from the catalog until now.
  KelDictPut(KelDocGetRoot(PDDocGetKelDoc(doc)), atoms::StructTreeRoot, doc.object(30));
  EXPECT_TRUE(PDPageFlattenOC(AcquiredPDPage(doc, 0), PDDocGetOCContext(doc)));
  // The first page paints a flattened copy of form 21 under a new name. The marked content that
  // belongs to this page has to refer to the copy, and that of the second page to the original.
  const KelObj painted =
      KelDictGetKeyString(entryOf(entryOf(doc.object(3), atoms::Resources), atoms::XObject), "Fm0");
  EXPECT_FALSE(KelObjEqual(painted, doc.object(21)));
  EXPECT_TRUE(KelObjEqual(entryOf(doc.object(31), atoms::Stm), painted));
  EXPECT_TRUE(KelObjEqual(entryOf(doc.object(32), atoms::Stm), doc.object(21)));
}

TEST(Flattening, AContentChangesNothingUntilItIsWrittenBack) {
  const LayeredDoc doc = pagesWith(inLayer("B", bar(0)) + "/X Do", {{21, form("/OC@a", twoLayers)}});
  const OCContextHolder all = doc.context("abc");
  const AcquiredPDPage page(doc, 0);
  const HeldPageContent content(page);
  EXPECT_TRUE(PDEContentFlattenOC(content, PDDocGetOCContext(doc)));
  // Nothing is left to remove the second time, and the result says so, although the page itself
  // has not changed yet.
  EXPECT_FALSE(PDEContentFlattenOC(content, PDDocGetOCContext(doc)));
  EXPECT_EQ(barsOn(doc, 0, all.get()), "0 10 20");
  content.writeBack();
  EXPECT_EQ(barsOn(doc, 0, all.get()), "10");
  EXPECT_EQ(barsOn(doc, 1, all.get()), "0 10 20");
}

TEST(Flattening, NothingKeepsAHiddenNoteInTheFile) {
  const Folder folder;
  {
    // Three things besides the page lead to the note: the Parent of its popup, the popup's own
    // place in Annots, and the object reference in the structure tree. If one remained, the note
    // would be saved with its text.
    const LayeredDoc doc =
        pagesWith("",
                  {{30, "<</Subtype/Text/Rect[0 0 9 9]/OC@b/Contents(secret)/Popup 31 0 R>>"},
                   {31, "<</Subtype/Popup/Rect[0 0 9 9]/Parent 30 0 R>>"},
                   {32, "<</Type/StructTreeRoot/K<</S/Annot/K<</Type/OBJR/Pg 3 0 R/Obj 30 0 R>>>>>>"}},
                  "30 0 R 31 0 R");
    KelDictPut(KelDocGetRoot(PDDocGetKelDoc(doc)), atoms::StructTreeRoot, doc.object(32));
    EXPECT_TRUE(PDDocFlattenOC(doc, nullptr));
    for (int32_t page : {0, 1}) EXPECT_EQ(PDPageGetNumAnnots(AcquiredPDPage(doc, page)), 0);
    save(doc, folder / "flat.pdf");
  }
  EXPECT_EQ(bytesOf(folder / "flat.pdf").find("secret"), std::string::npos);
}

TEST(Flattening, HiddenFieldsLeaveTheFormAndTheFile) {
  const Folder folder;
  {
    // Field one is a hidden widget itself, three has only a hidden kid, and two has one hidden and
    // one visible kid. So one and three must go, and two stays with kid 33 and its value.
    const LayeredDoc doc = pagesWith("",
                                     {{30, "<</Subtype/Widget/Rect[0 0 9 9]/OC@b/FT/Tx/T(one)/V(secret)>>"},
                                      {31, "<</FT/Tx/T(two)/V(both)/Kids[32 0 R 33 0 R]>>"},
                                      {32, "<</Subtype/Widget/Rect[0 0 9 9]/OC@b/Parent 31 0 R>>"},
                                      {33, "<</Subtype/Widget/Rect[0 0 9 9]/Parent 31 0 R>>"},
                                      {34, "<</FT/Btn/T(three)/V/secret/Kids[35 0 R]>>"},
                                      {35, "<</Subtype/Widget/Rect[0 0 9 9]/OC@b/Parent 34 0 R>>"},
                                      {36, "<</Fields[30 0 R 31 0 R 34 0 R]/CO[30 0 R 31 0 R]>>"}},
                                     "30 0 R 32 0 R 33 0 R 35 0 R");
    KelDictPut(KelDocGetRoot(PDDocGetKelDoc(doc)), atoms::AcroForm, doc.object(36));
    EXPECT_TRUE(PDDocFlattenOC(doc, nullptr));
    // The first element is spelled out as a tuple because the type of the list is deduced from it
    // alone.
    for (const auto& [holder, key, kept] :
         {std::tuple(36, atoms::Fields, 31), {36, atoms::CO, 31}, {31, atoms::Kids, 33}}) {
      const KelObj left = entryOf(doc.object(holder), key);
      EXPECT_EQ(lengthOf(left), 1);
      EXPECT_TRUE(sameObject(KelArrayGet(left, 0), doc.object(kept)));
    }
    save(doc, folder / "flat.pdf");
  }
  EXPECT_EQ(bytesOf(folder / "flat.pdf").find("secret"), std::string::npos);
}

TEST(Flattening, AGlyphFindsItsResourcesInTheFontToo) {
  const LayeredDoc doc = pagesWith(
      "BT/T 1 Tf(a)Tj ET",
      {{21, form("", bar(30))}, {22, form("", bar(40))}, {26, stream("", "100 0 d0" + twoLayers + "/X Do")}});
  const KelObj shared = entryOf(doc.object(20), atoms::XObject);
  // The names are taken by a form with the bar at 40. If the glyph's copy of X were entered under
  // one of them, the glyph would paint 40 instead of 30.
  for (const char* taken : {"Fm0", "S26Fm0"}) KelDictPutKeyString(shared, taken, doc.object(22));
  EXPECT_TRUE(PDDocFlattenOC(doc, nullptr));
  // Without resources of its own the glyph is looked up in those of the font, where the new name
  // must be found as well.
  KelDictRemove(KelStreamDict(doc.object(26)), atoms::Resources);
  EXPECT_EQ(barsOn(doc, 0), "10 30");
}

TEST(Flattening, EndsOnAFormThatPaintsItself) {
  // X names form 21 inside form 21, so following the forms has to stop at one already met. The
  // first call deals with one page, the second still finds layers on the other, and the third
  // finds none.
  const LayeredDoc doc = pagesWith("/X Do", {{21, form("", twoLayers + "/X Do")}});
  EXPECT_TRUE(PDPageFlattenOC(AcquiredPDPage(doc, 0), PDDocGetOCContext(doc)));
  EXPECT_TRUE(PDDocFlattenOC(doc, nullptr));
  EXPECT_FALSE(PDDocFlattenOC(doc, nullptr));
}

TEST(Flattening, UnlistsManyHiddenXObjectsInLinearTime) {
  Objects objects = {{3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Resources<</XObject<</X 20 0 R>>>>>>"},
                     {20, stream("/Subtype/Form/BBox[0 0 1 1]/Resources<</XObject 21 0 R>>", "")}};
  // Enters 39978 hidden images in one dictionary. If each removal searched it from the start, that
  // would take about 800 million steps.
  for (int number = 22; number < 40000; ++number) {
    objects[number] = hiddenImage;
    objects[21] += "/I" + std::to_string(number) + " " + std::to_string(number) + " 0 R";
  }
  objects[21] = "<<" + objects[21] + ">>";
  const LayeredDoc doc("/D<</OFF[@b]>>", objects);
  const clock_t start = clock();
  EXPECT_TRUE(PDDocFlattenOC(doc, nullptr));
  EXPECT_EQ(KelDictGetCount(doc.object(21)), 0);
  EXPECT_LT(clock() - start, 20 * CLOCKS_PER_SEC);
}

TEST(Flattening, NeverUncoversWhatItCouldNotRead) {
  // The unfinished string in the inline image makes the content unreadable. The call has to raise
  // and keep the layers, since without them the hidden bar at 20 would appear. The hidden stamp of
  // the first page is removed by then.
  const LayeredDoc doc = pagesWith(twoLayers + "BI/W(", {}, "<</Subtype/Stamp/OC@b>>");
  EXPECT_NE(attempt([&] { PDDocFlattenOC(doc, nullptr); }), 0u);
  EXPECT_TRUE(PDDocHasOC(doc));
  EXPECT_EQ(lengthOf(entryOf(doc.object(3), atoms::Annots)), 0);

  forbidEverything(doc);
  // Without permission the call for a document returns false while the one for a page raises.
  // Neither may touch the second page, which keeps its stamp.
  EXPECT_FALSE(PDDocFlattenOC(doc, nullptr));
  EXPECT_RAISE(err::notPermitted, PDPageFlattenOC(AcquiredPDPage(doc, 1), PDDocGetOCContext(doc)));
  EXPECT_EQ(lengthOf(entryOf(doc.object(4), atoms::Annots)), 1);
}

}  // namespace
