/* Watermarks, and combining forms. */
#include "tovk/pd/watermarks.h"

#include <gtest/gtest.h>

#include "content/held_page_content.h"
#include "document/pdf.h"
#include "editing/form_xobjects.h"
#include "editing/merge/context.h"
#include "objects/streams/stream.h"
#include "support/text/text.h"
#include "support/text/unicode.h"
#include "tovk/pd/enumeration.h"
#include "tovk/pde.h"

namespace tovk {
namespace {

// Stamps pages and text onto documents as watermarks, and joins several placements of a form into
// one. Most tests build a document from the object texts in the map below, add a mark through the
// public calls, and then read the result back as page elements, raw streams or enumeration
// callbacks. Coordinates are fixed-point numbers with 16 fraction bits, so expected values are
// multiples of this constant. Pages and contents are held by scoped objects, which must be gone
// before a document that a test closes by hand is closed.
constexpr BXFixed unit = 1 << 16;

// Object 4 serves twice: as the contents of the page and, through the catalog's Square key, as a
// form with its own box. The rectangle is 9 wide in a box of 10, which lets a test tell what is
// painted from what the box allows. Tests that need something else copy the map and replace
// entries.
const std::map<int, std::string> square = {
    {1, "<</Type/Catalog/Pages 2 0 R/Square 4 0 R>>"},
    {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
    {3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 10 10]/Resources<<>>/Contents 4 0 R>>"},
    {4, "<</Subtype/Form/BBox[0 0 10 10]/Resources<<>>/Length 12>>stream\n0 0 9 9 re f\nendstream"}};

// One form serves the upright page and the turned one, so the turn must lie in the matrix with
// which each page places it.
TEST(Watermarks, PagesShareOneUprightForm) {
  const TestDoc source(square);
  PDDoc doc = newDocWithPages(2);
  PDPageSetRotate(AcquiredPDPage(doc, 1), 90);
  PDWatermarkParamsRec params = {};
  params.size = sizeof params;
  params.lastPage = kPDLastPage;
  params.opacity = 0.5f;
  params.verticalOffset = unit / 2;
  PDDocAddWatermarkFromPDPage(doc, AcquiredPDPage(source, 0), &params);
  // The new pages have no other XObject, so the first entry is the mark.
  const auto formOn = [&](int index) {
    return dictEntries(entryOf(entryOf(PDDocGetPageObjByNum(doc, index), atoms::Resources), atoms::XObject))
        .at(0)
        .value;
  };
  EXPECT_TRUE(KelObjEqual(formOn(0), formOn(1)));
  {
    // The inner block releases the content and then the page before the document is closed.
    const AcquiredPDPage page(doc, 1);
    const HeldPageContent content(page);
    BXFixedMatrix matrix;
    PDEElementGetMatrix(PDEContentGetElem(content, 0), &matrix);
    // The turned matrix maps (x, y) to (h - y, v + x). The mark's center (5, 5) has to reach 50,
    // the middle of a page 100 wide, which gives h = 55. On a page turned by 90 degrees, up on the
    // screen is left in page space, so the offset of one half is subtracted from h.
    EXPECT_EQ(matrix.b, unit);
    EXPECT_EQ(matrix.h, 55 * unit - unit / 2);
  }
  PDDocClose(doc);
}

// The content acquired first does not know of the mark that is added afterwards. Setting it must
// report failure, because writing it would drop the mark.
TEST(Watermarks, StayWhenAnEditorGoesOnWithTheOldContent) {
  const TestDoc doc(square), source(square);
  const AcquiredPDPage page(doc, 0);
  PDPageAcquirePDEContent(page, nullptr);
  const PDWatermarkParamsRec params = {.size = sizeof params, .onTop = true};
  PDDocAddWatermarkFromPDPage(doc, AcquiredPDPage(source, 0), &params);
  EXPECT_FALSE(PDPageSetPDEContent(page, nullptr));
  // Acquiring again gives the page's own rectangle and the mark, and that content can be set.
  EXPECT_EQ(PDEContentGetNumElems(PDPageAcquirePDEContent(page, nullptr)), 2);
  EXPECT_TRUE(PDPageSetPDEContent(page, nullptr));
  // The content was acquired twice, so it is released twice.
  for (int i = 0; i < 2; ++i) PDPageReleasePDEContent(page, nullptr);
}

/* Contents that cannot be parsed stay as they are, and the mark is painted in the initial state. */
TEST(Watermarks, DamagedPagesAreMarkedToo) {
  // The text before and after must bring any content back to the initial state. Two open q and the
  // added one need three Q. A stray Q uses up one saved state, so that case starts with two q. In
  // "(a (b) (c \( (d" three parentheses stay open, as the escaped one does not count. The q inside
  // the inline image is data and gets no Q.
  const struct {
    std::string content, before, after;
  } cases[] = {
      {"1 2 3 w 9 0 0 9 0 0 cm", "q ", "Q "},       {"q q 1 0 0 1 9 9 cm BT /A BMC", "q ", "ET EMC Q Q Q "},
      {"Q 2 0 0 2 0 0 cm", "q q ", "Q "},           {"BT [(a) (b \\) ", "q ", ") ] ET Q "},
      {"BT (a (b) (c \\( (d", "q ", ") ) ) ET Q "}, {"BI /W 1/H 1/BPC 8/CS/G ID q EI", "q ", "Q "},
      {"0 g % a comment to the end", "q ", "Q "}};
  const TestDoc source(square);
  for (const auto& test : cases) {
    SCOPED_TRACE(test.content);
    std::map<int, std::string> objects = square;
    // The same page object stands twice in the tree, and marking it per position would wrap it
    // twice.
    objects[2] = "<</Type/Pages/Kids[3 0 R 3 0 R]/Count 2>>";
    objects[3] =
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 10 10]/Contents 5 0 R"
        "/Resources<</XObject 6 0 R/ProcSet[/PDF]>>>>";
    // The length is computed from each text, so the damage lies in the operators alone and not in
    // the stream.
    objects[5] =
        "<</Length " + std::to_string(test.content.size()) + ">>stream\n" + test.content + "\nendstream";
    // The XObject dictionary is an object of its own, as if other pages shared it, and its Fm0
    // forces the mark to take another name.
    objects[6] = "<</Fm0 4 0 R>>";
    const TestDoc doc(objects);
    const PDWatermarkParamsRec params = {
        .size = sizeof params, .lastPage = kPDLastPage, .onTop = true, .opacity = 0.5f};
    PDDocAddWatermarkFromPDPage(doc, AcquiredPDPage(source, 0), &params);

    const KelObj page = PDDocGetPageObjByNum(doc, 0), contents = entryOf(page, atoms::Contents);
    ASSERT_EQ(KelArrayLength(contents), 3); /* once, though the page stands twice in the page tree */
    const auto dataOf = [&](int32_t index) {
      const IOStm stream = KelStreamGetDataStm(KelArrayGet(contents, index), KelStmModeDecoded);
      std::string data(1000, ' ');
      data.resize(stream->Read(data.data(), data.size()));
      return data;
    };
    EXPECT_EQ(dataOf(0), test.before);
    EXPECT_EQ(dataOf(1), test.content);
    // The leading line break ends a comment that the content may have left open, which would
    // otherwise swallow the operators. Mark and page have the same size, so the matrix moves
    // nothing.
    EXPECT_EQ(dataOf(2), "\n" + test.after + "q 1 0 0 1 0 0 cm /GS0 gs /Fm1 Do Q");
    const KelObj resources = entryOf(page, atoms::Resources);
    EXPECT_TRUE(isStream(KelDictGetKeyString(entryOf(resources, atoms::XObject), "Fm1")));
    EXPECT_EQ(lengthOf(entryOf(resources, atoms::ProcSet)), 1);
    // The new name went into a copy. Adding it to object 6 would change the resources of whatever
    // else refers to that object.
    EXPECT_TRUE(isNull(KelDictGetKeyString(KelDocGetObjByID(PDDocGetKelDoc(doc), 6), "Fm1")));
  }
}

TEST(Watermarks, APageIsShownAsItIsDisplayed) {
  std::map<int, std::string> objects = square;
  // The crop box is 10 wide and 20 high and starts away from the origin. Turned by 90 degrees, the
  // page is displayed 20 wide and 10 high, and the mark must have that shape.
  objects[3] =
      "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/CropBox[20 40 30 60]/Rotate 90/Contents 4 0 R>>";
  objects[4] = "<</Length 15>>stream\n25 50 1 2 re f \nendstream";
  const TestDoc source(objects);
  PDDoc doc = newDocWithPages(2);
  const PDWatermarkParamsRec params = {.size = sizeof params, .firstPage = 1, .lastPage = 1};
  PDDocAddWatermarkFromPDPage(doc, AcquiredPDPage(source, 0), &params);
  // The callbacks are plain function pointers and cannot capture, so they report through this
  // record. A later path replaces an earlier one.
  struct Seen {
    BXFixedRect path;
    int forms;
  } seen = {};
  const ContentEnumMonitor monitor = {.size = sizeof monitor,
                                      .pathProc =
                                          [](PDPath path, void* data) {
                                            PDGraphicGetBBox(path, &static_cast<Seen*>(data)->path);
                                            return BXBool{true};
                                          },
                                      .xobjectProc =
                                          [](const char*, const BXFixedRect* box, void* data) {
                                            /* Half of 20 by 10 on each side of the page's center, 50 by 0.5.
                                             */
                                            EXPECT_EQ(box->left, 40 * unit);
                                            EXPECT_EQ(box->top, 6 * unit);
                                            return BXBool{++static_cast<Seen*>(data)->forms > 0};
                                          }};
  PDPageEnumContents(AcquiredPDPage(doc, 1), &monitor, &seen);
  // The expectations on the box run once for each of the two forms.
  EXPECT_EQ(seen.forms, 2);
  /* The rectangle is 5 to the right and 10 above the crop box's corner, before the page is rotated. */
  EXPECT_EQ(seen.path.left, 50 * unit);
  // The turn makes the crop box's left side the top. The rectangle starts 5 from that side, so its
  // upper edge is 5 below the mark's top: 6 - 5 = 1.
  EXPECT_EQ(seen.path.top, unit);
  PDDocClose(doc);
}

// The first columns are the request and the others the font that must come out. Greek text passes
// with code page 1253 and is refused with 1252, which has no Greek letters. Text that the font
// cannot show and empty text are refused too. In right-to-left lines, numbers and Latin words keep
// their inner order while the words around them are reversed.
TEST(Watermarks, TextComesInAFontThatCanShowIt) {
  const struct {
    const char *font, *text;
    int32_t codePage;
    const char* subtype; /* null: refused */
    bool embedded;
    const char* onLine = nullptr; /* the text from left to right, where that is not the order of reading */
  } cases[] = {{"Helvetica", "Draft", 0, "Type1", false},
               {"Helvetica", "Черновик", 0, "Type0", true},
               {"DejaVuSerif", "Entwürfe", 0, "TrueType", true},
               {"DejaVuSerif", "Σχέδιο", 1253, "Type0", true},
               {"DroidSansFallback", "草稿", 0, "Type0", true},
               {"DejaVuSans", "טיוטה 12.5 (abc) [סודי]", 0, "Type0", true, "[ידוס] (abc) 12.5 הטויט"},
               {"DejaVuSans", "Draft: שׁלום 2!", 0, "Type0", true, "Draft: 2 םולׁש!"},
               {"DejaVuSerif", "(1) 2 / 3, 4 - 5", 0, "TrueType", true},
               {"DejaVuSans", "1 2 Draft: שלום", 0, "Type0", true, "1 2 Draft: םולש"},
               {"DejaVuSans", "مسودة", 0, "Type0", true, "ةدوسم"},
               {"DejaVuSerif", "Σχέδιο", 1252},
               {"DejaVuSerif", "草稿"},
               {"DejaVuSerif", ""}};
  for (const auto& [name, utf8, codePage, subtype, embedded, onLine] : cases) {
    SCOPED_TRACE(utf8);
    const TestDoc doc(square);
    const PDEFontAttrs wanted = {.name = atomFromText(name)};
    const TextHolder characters(BXTextFromUnicode(utf8, kBXTextUTF8));
    // Zero means that no encoding is passed, and the choice is left to the call.
    const PDEHolder<PDSysEncoding> encoding(codePage ? PDSysEncodingCreateFromCodePage(codePage, 0)
                                                     : nullptr);
    const PDWatermarkTextParamsRec text = {sizeof text, characters.get(),
                                           PDFindSysFont(&wanted, sizeof wanted, 0), encoding.get(), unit};
    const PDWatermarkParamsRec params = {.size = sizeof params, .onTop = true};
    ASSERT_EQ(attempt([&] { PDDocAddWatermarkFromText(doc, &text, &params); }),
              subtype ? 0 : err::badParameter);
    if (!subtype) continue;

    const AcquiredPDPage page(doc, 0);
    const HeldPageContent content(page);
    // The mark is on top, so it follows the page's rectangle as element 1, and the text lies
    // inside this form.
    const PDEElement form = PDEContentGetElem(content, 1);
    const PDEHolder<PDEContent> mark(PDEFormGetContent(PDEForm(form)));
    const auto line = PDEText(PDEContentGetElem(mark.get(), 0));
    const PDEFont font = PDETextGetFont(line, kPDETextRun, 0);
    PDEFontAttrs attrs;
    PDEFontGetAttrs(font, &attrs, sizeof attrs);
    EXPECT_EQ(atomText(attrs.type), subtype);
    EXPECT_EQ(PDEFontIsEmbedded(font) != 0, embedded);
    BXFixedRect box;
    BXFixedMatrix matrix;
    PDETextGetBBox(line, kPDETextRun, 0, &box);
    PDEElementGetMatrix(form, &matrix);
    // The text's box is in the form's space, so the form's shift is added before its middle is
    // compared with 5, the middle of the page.
    EXPECT_NEAR(matrix.h + (box.left + box.right) / 2, 5 * unit, unit / 100);
    if (!embedded) continue;
    // The longest text has 23 characters, 46 bytes in UTF-16, so both buffers suffice. The zeros
    // that fill the second one end the converted text.
    char codes[64], unicode[64] = {};
    const auto length = static_cast<uint32_t>(PDETextGetText(line, kPDETextRun, 0, codes));
    PDEFontTranslateGlyphIdsToUnicode(font, codes, length, unicode, sizeof unicode);
    const TextHolder shown(BXTextFromUnicode(unicode, kBXTextUTF16BE));
    // The codes come in the order in which they are painted, so a right-to-left text is compared
    // with its line from left to right.
    EXPECT_STREQ(writeUnicode(textUnits(shown.get()), kBXTextUTF8).c_str(), onLine ? onLine : utf8);
  }
}

/* An edited page is written with the filters of its first stream, which may be one of the watermark's. */
TEST(Watermarks, EditedPagesStayCompressed) {
  for (const BXBool onTop : {false, true}) {
    const TestDoc doc(square), source(square);
    const AcquiredPDPage page(doc, 0);
    const PDWatermarkParamsRec params = {.size = sizeof params, .onTop = onTop};
    PDDocAddWatermarkFromPDPage(doc, AcquiredPDPage(source, 0), &params);
    {
      // The mark is the last element when on top and the first otherwise. Removing it leaves the
      // page's rectangle, and the block gives the content back before it is read anew.
      const HeldPageContent content(page);
      ASSERT_EQ(PDEContentGetNumElems(content), 2);
      PDEContentRemoveElem(content, onTop ? 1 : 0);
      PDPageSetPDEContentCanRaise(page, nullptr);
    }
    const KelObj contents = entryOf(PDPageGetKelObj(page), atoms::Contents);
    // The page's own stream had no filter, so the compression has to survive from the mark's
    // streams wherever they stood.
    EXPECT_EQ(nameOf(contents, atoms::Filter), atoms::FlateDecode);
    const HeldPageContent content(page);
    EXPECT_EQ(PDEContentGetNumElems(content), 1);
  }
}

// The form's matrix turns its box 0 to 10 into 1 to 21, and the second placement, three times as
// large and moved by 20, turns that into 23 to 83. The painted rectangle alone would end at 77, so
// the right edge shows that the box is kept as the clip.
TEST(CombinedForms, HoldEveryPlacementWithItsClip) {
  auto objects = square;
  objects[4].insert(2, "/Matrix[2 0 0 2 1 0]");
  const TestDoc doc(objects);
  const KelObj form = KelDictGetKeyString(doc.catalog(), "Square");
  // The placements form a linked list, so the second is declared before the first, which points to
  // it.
  const PDFormPlacement second = {nullptr, 0, form, {3 * unit, 0, 0, 3 * unit, 20 * unit, 0}};
  const PDFormPlacement first = {&second, 0, form, {unit, 0, 0, unit, 0, 0}};
  const BXFixedRect bbox = {0, 10 * unit, 30 * unit, 0};
  const KelObj combined = PDCombineForms(PDDocGetKelDoc(doc), &bbox, &first);
  const KelObj resources = entryOf(combined, atoms::Resources);
  const PDEHolder<PDEContent> content(PDEContentCreateFromKelObj(&combined, &resources));
  ASSERT_EQ(PDEContentGetNumElems(content.get()), 2);
  BXFixedRect box;
  PDEElementGetBBox(PDEContentGetElem(content.get(), 1), &box);
  EXPECT_NEAR(box.left, 23 * unit, unit / 100);
  EXPECT_NEAR(box.right, 83 * unit, unit / 100);
}

}  // namespace
}  // namespace tovk
