/*
 * Tests annotations in documents built from text: their place on a page, the reading and writing
 * of their entries, the choice and fitting of appearances, and the say that a registered handler
 * has in drawing, exchange and copying. Results are compared as printed dictionaries, change logs,
 * matrices or rendered pixels. Handlers go into global state that the tests share, so TestHandler
 * puts the earlier list back when it goes out of scope.
 */
#include "helpers.h"
#include "interactive/annotations/appearance.h"
#include "interactive/annotations/sequence_marker.h"
#include "interactive/state.h"
#include "objects/document.h"
#include "support/geometry/fixed_geometry.h"

using namespace tovk;

namespace {

constexpr BXFixed one = 1 << 16;
constexpr BXFixedRect anyRect = fixedRect(0, 0, 9, 9);
// Completes a dictionary that the caller has opened, so further entries can be put in front of it.
const std::string emptyStream = "/Length 0>>stream\n\nendstream";

/* Registered for as long as it lives. */
struct TestHandler : PDAnnotHandler {
  explicit TestHandler(BXAtom subtype) : PDAnnotHandler{.size = sizeof(PDAnnotHandler)}, served(subtype) {
    GetType = [](PDAnnotHandler* self) { return static_cast<TestHandler*>(self)->served; };
    GetFlags = [](PDAnnotHandler*, PDAnnot) -> uint32_t { return kPDAnnotTakesSequenceNumber; };
    PDRegisterAnnotHandler(this);
  }
  // Restores the whole list, so handlers whose lifetimes overlap must be destroyed in the reverse
  // order of their creation.
  ~TestHandler() { interactiveState().annotHandlers = before; }
  BXAtom served;
  // Initialized before the constructor's body registers the handler, so the saved list doesn't
  // contain it.
  HandlerList<PDAnnotHandler> before = interactiveState().annotHandlers;
};

TEST(Annotations, AreInsertedAndRemovedByIndex) {
  // Page 0 has a dictionary where an array belongs, which counts as no annotations; on page 1 the
  // nulls keep their positions.
  TestDoc doc(withPages({{5, note()}}, "/Annots<<>>", "/Annots[null 5 0 R null]"));
  AcquiredPDPage page(doc, 0);
  EXPECT_EQ(PDPageGetNumAnnots(page), 0);
  const PDAnnot last = PDPageAddNewAnnot(page, kPDAfterLast, atoms::Text, &anyRect);
  const PDAnnot first = PDPageAddNewAnnot(page, kPDBeforeFirst, atoms::Text, &anyRect);
  // Index 0 means behind the annotation at 0, so this one lands between the other two.
  const PDAnnot middle = PDPageAddNewAnnot(page, 0, atoms::Link, &anyRect);
  int index = 0;
  for (PDAnnot annot : {first, middle, last}) EXPECT_EQ(PDPageGetAnnotIndex(page, annot), index++);
  EXPECT_RAISE(err::badParameter, PDPageRemoveAnnot(page, 3));
  while (index-- > 0) PDPageRemoveAnnot(page, 0);
  EXPECT_FALSE(KelDictKnown(PDPageGetKelObj(page), atoms::Annots));

  PDPageRemoveAnnot(AcquiredPDPage(doc, 1), 2);
  EXPECT_EQ(objectNumber(PDPageGetAnnot(AcquiredPDPage(doc, 1), 1)), 5);
}

TEST(Annotations, FollowToThePageThatTheyAreMovedTo) {
  // The popup isn't listed in Annots, yet its P entry must follow the note that names it.
  TestDoc doc(withPages({{5, note("/P 3 0 R/Popup 6 0 R")}, {6, "<</Subtype/Popup/P 3 0 R/Parent 5 0 R>>"}},
                        "/Annots[5 0 R]"));
  PDPageRemoveAnnot(AcquiredPDPage(doc, 0), 0);
  PDPageAddAnnot(AcquiredPDPage(doc, 1), kPDAfterLast, object(doc, 5));
  for (const int annot : {5, 6}) EXPECT_EQ(objectNumber(KelDictGet(object(doc, annot), atoms::P)), 4);
}

TEST(Annotations, ColorsAreReadAsRGBAndTheDefaultIsNotStored) {
  // Each entry is read through the popup, which takes its color from the parent note. One number
  // is gray, three are RGB and four are CMYK, so 1 0 0 0 gives 0 1 1; 255 and -1 are clamped to 1
  // and 0. The arrays of no or two numbers yield the default, told by its blue part 0x9999, and
  // the result false.
  const std::pair<const char*, std::vector<BXFixed>> cases[] = {{"/C[0.5]", {one / 2, one / 2, one / 2}},
                                                                {"/C[1 0 1]", {one, 0, one}},
                                                                {"/C[1 0 0 0]", {0, one, one}},
                                                                {"/C[255 0 -1]", {one, 0, 0}},
                                                                {"/C[]", {one, one, 0x9999}},
                                                                {"/C[1 1]", {one, one, 0x9999}}};
  for (const auto& [entry, expected] : cases) {
    TestDoc doc(withPages({{5, note(entry)}, {6, "<</Subtype/Popup/Parent 5 0 R>>"}}));
    PDColorValueRec color;
    EXPECT_EQ(PDAnnotGetColor(object(doc, 6), &color), expected[2] != 0x9999) << entry;
    EXPECT_EQ(std::vector(color.components, color.components + 3), expected) << entry;
  }
  TestDoc doc(withPages({{5, note("/C[0 0 0 1]")}}));
  const PDAnnot annot = object(doc, 5);
  ChangeLog log;
  // This yellow differs slightly from the default, 0x9A00 against 0x9999 in blue, yet it is close
  // enough to be dropped instead of stored.
  const PDColorValueRec red = {kPDDeviceRGB, {one, 0, 0}}, yellow = {kPDDeviceRGB, {one, one, 0x9A00}},
                        gray = {};
  PDAnnotSetColor(annot, &red);
  PDAnnotSetColor(annot, &red);
  EXPECT_EQ(show(KelDictGet(annot, atoms::C)), "[1 0 0]");
  EXPECT_EQ(log.take(), "<C C> ");
  PDAnnotSetColor(annot, &yellow);
  EXPECT_FALSE(KelDictKnown(annot, atoms::C));
  EXPECT_RAISE(err::colorNotRGB, PDAnnotSetColor(annot, &gray));
}

TEST(Annotations, TextsFitTheirBuffersAndFailuresAreToldThenRaised) {
  TestDoc doc(withPages({{5, note("/T(abcdefgh)")}, {6, "<</Subtype/Popup/Parent 5 0 R>>"}}));
  const PDAnnot popup = object(doc, 6);
  char buffer[5] = "????";
  // Without a buffer the full length is returned; with one, a byte is kept for the terminator, so
  // size 4 yields abc and size 0 writes nothing.
  EXPECT_EQ(PDAnnotGetTitle(popup, nullptr, 0), 8);
  EXPECT_EQ(PDAnnotGetTitle(popup, buffer, 0), 0);
  EXPECT_STREQ(buffer, "????");
  EXPECT_EQ(PDAnnotGetTitle(popup, buffer, 4), 3);
  EXPECT_STREQ(buffer, "abc");

  ChangeLog log;
  PDTextAnnotSetOpen(popup, true);
  EXPECT_FALSE(KelDocIsDirty(PDDocGetKelDoc(doc)));
  PDTextAnnotSetContents(popup, "a\0b", 3);
  EXPECT_EQ(stringOf(object(doc, 5), atoms::Contents), std::string("a\0b", 3));
  BXTimeRec date;
  EXPECT_TRUE(PDAnnotGetDate(object(doc, 5), &date));
  // The new modification date M is announced within the change of Contents, not after it.
  EXPECT_EQ(log.take(), "<Open Open> <Contents <M M> Contents> ");
  EXPECT_RAISE(err::badAnnotation, PDTextAnnotSetContents(KelNewNull(), "a", 1));
  EXPECT_RAISE(err::badAction, PDLinkAnnotSetAction(popup, KelNewInteger(nullptr, false, 1)));
  // The exclamation mark stands for a change that failed: listeners hear of its end as well as its
  // beginning, although an error is raised.
  EXPECT_EQ(log.take(), "<Contents Contents!> <A A!> ");
}

TEST(Links, BordersHaveDefaultsAndAtMostTenDashes) {
  // An incomplete Border falls back to width 1. In BS, the dashes count when the style S is D, so
  // the same D[1] gives no dash without that style and one dash with it.
  const struct {
    const char* entries;
    int width, dashCount;
  } cases[] = {{"", 1, 0},
               {"/Border[0 0 2[3 1]]", 2, 2},
               {"/Border[0 0]", 1, 0},
               {"/BS<</D[1]>>", 1, 0},
               {"/BS<</W 0/S/D/D[1]>>", 0, 1}};
  for (const auto& test : cases) {
    TestDoc doc(withPages({{5, note(test.entries)}}));
    PDLinkAnnotBorder border;
    PDLinkAnnotGetBorder(object(doc, 5), &border);
    EXPECT_EQ(std::pair(border.width, border.dashCount), std::pair(test.width, test.dashCount))
        << test.entries;
    ChangeLog log;
    // Asks for 12 dashes, of which ten are written: the given 1 and nine zeros.
    border = {.width = 3, .dashCount = 12, .dashes = {one}};
    PDLinkAnnotSetBorder(object(doc, 5), &border);
    EXPECT_EQ(show(KelDictGet(object(doc, 5), atoms::Border)), "[0 0 3 [1 0 0 0 0 0 0 0 0 0]]");
    EXPECT_EQ(log.take(), "<Border Border> BS> ");
  }
}

TEST(Appearances, AreChosenByStateOrByAHandlerThatIsLongEnough) {
  TestDoc doc(withPages({{5, note("/AP<</N<</On 7 0 R/Off 8 0 R>>>>/AS/Off")},
                         {6, note("/AP<</N<</On 7 0 R>>>>")},
                         {7, "<<" + emptyStream},
                         {8, "<<" + emptyStream}}));
  KelObj form;
  EXPECT_FALSE(PDAnnotGetNormalAppearance(object(doc, 6), &form));
  TestHandler handler(atoms::Text);
  handler.GetAppearance = [](PDAnnotHandler*, PDAnnot, const BXFixedRect*, uint32_t) { return KelNewNull(); };
  EXPECT_FALSE(PDAnnotHandlerGetAppearance(object(doc, 5), 1, nullptr, &form));
  // Cuts the declared size just before GetAppearance, so the callback counts as missing and the
  // built-in choice applies: AS names Off, which is object 8. With the full size, the callback's
  // null result meant no appearance.
  handler.size = offsetof(PDAnnotHandler, GetAppearance);
  EXPECT_TRUE(PDAnnotHandlerGetAppearance(object(doc, 5), 1, nullptr, &form));
  EXPECT_EQ(objectNumber(form), 8);
}

/* Bits of the pixels of a page of two squares: 1 for the first and 2 for the second. */
int squaresDrawn(PDPage page, uint32_t flags) {
  const BXFixedMatrix identity = {one, 0, 0, one, 0, 0};
  const BXFixedRect area = fixedRect(0, 0, 8, 4);
  uint8_t pixels[8 * 4];
  memset(pixels, 255, sizeof pixels);
  PDPageDrawContentsToMemory(page, flags, &identity, nullptr, 0, atoms::DeviceGray, 8, &area, pixels,
                             sizeof pixels, nullptr, nullptr);
  // Looks at row 1, columns 1 and 5, which lie inside the first and the second square. The memory
  // starts out white, so a value below 128 means that the square was painted.
  return (pixels[8 + 1] < 128 ? 1 : 0) + (pixels[8 + 5] < 128 ? 2 : 0);
}

TEST(AnnotHandlers, DecideWhatIsDrawnCopiedAndExchanged) {
  const std::string square = "/AP<</N 7 0 R>>/F 4>>";
  TestDoc doc(withPages({{5, "<</Subtype/Square/Rect[0 0 4 4]" + square},
                         {6, "<</Subtype/Circle/Rect[4 0 8 4]" + square},
                         {7, "<</BBox[0 0 4 4]/Length 12>>stream\n0 0 4 4 re f\nendstream"}},
                        "/Annots[5 0 R 6 0 R]"));
  const AcquiredPDPage page(doc, 0);
  constexpr uint32_t onPaper = kPDDrawForPrinting | kPDDrawAnnotations;
  EXPECT_EQ(squaresDrawn(page, kPDDrawAnnotations), 3);
  EXPECT_FALSE(PDAnnotCanCopy(page, object(doc, 5)));
  EXPECT_EQ(PDAnnotCopy(page, object(doc, 5)), nullptr);

  struct Refusing : TestHandler {
    using TestHandler::TestHandler;
    PDAnnotInfo info = {.size = sizeof info, .layer = -1};
    int held = 0;
  } handler(atoms::Square);
  EXPECT_EQ(PDGetAnnotHandlerByName(atoms::Square), &handler);
  handler.CanDraw = [](PDAnnotHandler*, PDAnnot) -> BXBool { return false; };
  // Puts both results into one number: 3 on the screen and 2 on paper, so CanDraw holds the square
  // back in printing but not on the display.
  EXPECT_EQ(squaresDrawn(page, kPDDrawAnnotations) + 10 * squaresDrawn(page, onPaper), 23);
  handler.GetInfo = [](PDAnnotHandler* self, PDAnnot, PDPage) {
    // Counts the infos handed out, and DeleteInfo counts them back, so held must end at 0. The
    // layer of -1 keeps the square off the screen.
    ++static_cast<Refusing*>(self)->held;
    return &static_cast<Refusing*>(self)->info;
  };
  handler.DeleteInfo = [](PDAnnotHandler* self, PDAnnotInfo*) { --static_cast<Refusing*>(self)->held; };
  EXPECT_EQ(squaresDrawn(page, kPDDrawAnnotations), 2);
  EXPECT_EQ(handler.held, 0);

  TestDoc other(withPages({}));
  handler.CanImport = [](PDAnnotHandler*, PDDoc, PDPage, PDAnnot) -> BXBool { return false; };
  // The square is refused and the circle goes through, here and in the export below.
  EXPECT_EQ(PDDocImportNotes(other, doc, nullptr, nullptr, nullptr), 1);
  handler.CanExport = [](PDAnnotHandler*, PDAnnot, KelObj) -> BXBool { return false; };
  int32_t count = 0;
  KelDocClose(PDDocExportNotes(doc, nullptr, nullptr, nullptr, nullptr, nullptr, &count));
  EXPECT_EQ(count, 1);

  handler.CanCopy = [](PDAnnotHandler*, PDPage, PDAnnot) -> BXBool { return true; };
  // The rectangle travels as the handler's own clipboard data, so DestroyData has to free it with
  // the matching type.
  handler.Copy = [](PDAnnotHandler*, PDPage, PDAnnot) -> void* { return new BXFixedRect(anyRect); };
  handler.CanPaste = [](PDAnnotHandler*, PDPage, const BXFixedPoint*, void* rect) {
    return BXBool{rect != nullptr};
  };
  handler.Paste = [](PDAnnotHandler*, PDPage target, const BXFixedPoint*, void* rect) {
    return PDPageAddNewAnnot(target, kPDAfterLast, atoms::Square, static_cast<BXFixedRect*>(rect));
  };
  handler.DestroyData = [](PDAnnotHandler*, void* rect) { delete static_cast<BXFixedRect*>(rect); };
  EXPECT_TRUE(PDAnnotCanCopy(nullptr, object(doc, 5)));
  PDAnnotClipboardData* data = PDAnnotCopy(nullptr, object(doc, 5));
  const AcquiredPDPage target(other, 1);
  EXPECT_TRUE(PDAnnotCanPaste(target, nullptr, data));
  const PDAnnot pasted = PDAnnotPaste(target, nullptr, data);
  EXPECT_TRUE(PDAnnotEqual(pasted, PDPageGetAnnot(target, 0)));
  PDAnnotDestroyClipboardData(data);
}

TEST(Appearances, AreFittedIntoTheirRectangle) {
  // The rectangle is 50 by 25 once sorted, from (10, 10) to (60, 35), so a box of 100 by 50 is
  // scaled by 0.5. A box without width isn't scaled, and nearly equal sizes give exactly 1. Zoom
  // and rotation take effect in the case with both flags and a usable zoom: zoom 2 halves the
  // size, and the upper left corner stays put, as (0, 25) maps to (-0.5 * 25 + 22.5, 35), which is
  // (10, 35).
  const struct {
    const char* form;
    int flags;
    float zoom;
    int rotation;
    std::vector<float> matrix;
  } cases[] = {
      {"/BBox[0 0 100 50]", 0, 2, 90, {0.5, 0, 0, 0.5, 10, 10}},
      {"/BBox[0 0 25 50]/Matrix[0 1 -1 0 0 0]", 0, 1, 0, {0, 1, -1, 0, 60, 10}},
      {"/BBox[5 5 5 50]", 0, 1, 0, {1, 0, 0, 1, 5, 5}},
      {"/BBox[0 0 50.004 24.996]", 0, 1, 0, {1, 0, 0, 1, 10, 10}},
      {"/BBox[0 0 50 25]", kPDAnnotNoZoom | kPDAnnotNoRotate, 2, 90, {0, 0.5, -0.5, 0, 22.5, 35}},
      {"/BBox[0 0 50 25]", kPDAnnotNoZoom | kPDAnnotNoRotate, 0, 45, {1, 0, 0, 1, 10, 10}},
  };
  for (const auto& test : cases) {
    TestDoc doc(withPages({{5, "<</Rect[60 35 10 10]/F " + std::to_string(test.flags) + ">>"},
                           {6, "<<" + (test.form + emptyStream)}}));
    FloatMatrix m;
    PDAnnotGetAppearanceMatrix(object(doc, 5), object(doc, 6), test.zoom, test.rotation, &m, nullptr);
    EXPECT_EQ((std::vector{m.a, m.b, m.c, m.d, m.e, m.f}), test.matrix) << test.form;
  }
  TestDoc doc(withPages({{5, "<</Subtype/Watermark/Rect[100 100 300 200]/FixedPrint<</H 0.5>>>>"}}));
  BXFixedRect rect;
  // H 0.5 of a page width of 612 puts the left edge at 306, and the size of 200 by 100 is kept.
  // With a width of 0 the call returns false.
  const BXFixedRect placed = fixedRect(306, 0, 506, 100);
  EXPECT_FALSE(PDAnnotGetRectEx(object(doc, 5), &rect, 0, 792));
  EXPECT_TRUE(PDAnnotGetRectEx(object(doc, 5), &rect, 612, 792));
  EXPECT_TRUE(BXFixedRectEqual(&rect, &placed));
}

/* Whatever the rotation, the marker lies upright just inside the corner that is displayed at the upper left.
 */
TEST(SequenceMarkers, StandUprightOnRotatedPages) {
  // Gives squares the flag for sequence numbers. Object 5 gets 2, since the square without Rect
  // counts and the note doesn't.
  TestHandler handler(atoms::Square);
  for (int rotation : {0, 90, 180, 270}) {
    TestDoc doc(withPages({{5, "<</Subtype/Square/Rect[100 500 200 600]>>"}, {6, note()}},
                          "/Annots[6 0 R null<</Subtype/Square>>5 0 R]/CropBox[10 20 600 700]/Rotate " +
                              std::to_string(rotation)));
    AcquiredPDPage page(doc, 0);
    EXPECT_EQ(PDPageGetAnnotSequence(page, object(doc, 5)), 2);
    BXFixedRect box, rect;
    BXFixedMatrix matrix, toDisplay;
    EXPECT_TRUE(isNull(PDAnnotGetPlacedSequenceMarker(page, object(doc, 6), &box, &matrix)));
    const KelObj form = PDAnnotGetPlacedSequenceMarker(page, object(doc, 5), &box, &matrix);
    EXPECT_TRUE(KelObjEqual(form, PDAnnotGetPlacedSequenceMarker(page, object(doc, 5), &box, &matrix)));

    PDPageGetDefaultMatrix(page, &toDisplay);
    PDAnnotGetRect(object(doc, 5), &rect);
    BXFixedMatrixTransformRect(&rect, &toDisplay, &rect);
    // Carries the placement over into display coordinates, where an upright marker has the factors
    // 1 0 0 1 whatever the page's rotation.
    BXFixedMatrixConcat(&matrix, &toDisplay, &matrix);
    const BXFixedMatrix expected = {one, 0, 0, one, rect.left + 2 * one, rect.top - 14 * one};
    EXPECT_TRUE(BXFixedMatrixEqual(&matrix, &expected)) << rotation;
  }
}

TEST(PageMatrices, PutTheDisplayedCornerAtTheOrigin) {
  // The page corners that end up at the upper left of the display. Pages turn clockwise, so at 90
  // it is the lower left corner, (10, 20).
  const std::pair<int, BXFixedPoint> upperLeftCorners[] = {{0, {10 * one, 700 * one}},
                                                           {90, {10 * one, 20 * one}},
                                                           {180, {600 * one, 20 * one}},
                                                           {270, {600 * one, 700 * one}}};
  for (auto [rotation, corner] : upperLeftCorners) {
    TestDoc doc(withPages({}, "/CropBox[10 20 600 700]/Rotate " + std::to_string(rotation)));
    BXFixedMatrix matrix;
    PDPageGetFlippedMatrix(AcquiredPDPage(doc, 0), &matrix);
    BXFixedMatrixTransform(&corner, &matrix, &corner);
    EXPECT_EQ(std::pair(corner.h, corner.v), std::pair(0, 0)) << rotation;
  }
}

TEST(Links, PastedIntoAnotherDocumentLeadToTheSamePage) {
  TestDoc source(withPages(
      {{5, "<</Subtype/Link/Rect[0 0 20 10]/Dest[4 0 R/FitH null]/C[0 0 1]/H/P/F 4/PA<</S/URI/URI(x)>>>>"}}));
  PDAnnotClipboardData* data = PDAnnotCopy(nullptr, object(source, 5));
  source.close();
  TestDoc target(withPages({}));
  // Dest turns into a GoTo action on the target's own second page. Without a point to paste at,
  // the link is centered on (306, 396): its width of 20 and height of 10 give 296 to 316 and 391
  // to 401.
  EXPECT_EQ(
      show(PDAnnotPaste(AcquiredPDPage(target, 0), nullptr, data)),
      "<</A <</D [page1 /FitH null]/S /GoTo>>/BS <</S /S/Type /Border/W 1>>/Border [0 0 1]/C [0 0 1]/F 4/H /P"
      "/PA <</S /URI/URI (x)>>/Rect [296 391 316 401]/Subtype /Link/Type /Annot>>");
  // Removes the page that the copied link leads to, so the same data can no longer be pasted.
  PDDocDeletePages(target, 1, 1, nullptr, nullptr);
  EXPECT_FALSE(PDAnnotCanPaste(AcquiredPDPage(target, 0), nullptr, data));
  EXPECT_RAISE(err::transferNotPermitted, PDAnnotPaste(AcquiredPDPage(target, 0), nullptr, data));
  EXPECT_RAISE(3, PDAnnotPaste(AcquiredPDPage(target, 0), nullptr, nullptr));
  PDAnnotDestroyClipboardData(data);
}

TEST(Annotations, SettersWriteTheirEntriesAndEmptyValuesRemoveThem) {
  TestDoc doc(withPages({{5, note("/A<</S/Named>>/Dest/Intro")}, {6, "<</Subtype/Popup/Parent 5 0 R>>"}}));
  const PDAnnot annot = object(doc, 5), popup = object(doc, 6);
  const BXFixedRect rect = fixedRect(3, 4, 1, 2);
  BXTimeRec date = {2005, 1, 2, 3, 4, 5};
  PDAnnotSetRect(annot, &rect);
  PDAnnotSetFlags(annot, kPDAnnotPrint);
  // Title and date are set through the popup but land in its parent note.
  PDAnnotSetTitle(popup, "me", 2);
  PDAnnotSetDate(popup, &date);
  // Takes away Dest along with A, so neither is left in the text below.
  PDLinkAnnotRemoveAction(annot);
  date.month = 13;
  // A month of 13 is refused and leaves M with the earlier date.
  EXPECT_RAISE(err::badParameter, PDAnnotSetDate(popup, &date));
  EXPECT_TRUE(stringOf(annot, atoms::M).starts_with("D:20050102030405"));
  PDAnnotSetDate(popup, nullptr);
  EXPECT_FALSE(PDAnnotGetDate(annot, &date));
  EXPECT_EQ(show(annot), "<</F 4/Rect [3 4 1 2]/Subtype /Text/T (me)>>");
  PDAnnotSetFlags(annot, 0);
  PDAnnotSetTitle(popup, "me", 0);
  EXPECT_EQ(show(annot), "<</Rect [3 4 1 2]/Subtype /Text>>");

  FloatRect displayed;
  PDAnnotSetFlags(annot, kPDAnnotNoZoom);
  // Sorted, the rectangle runs from (1, 2) to (3, 4). At zoom 2 it is halved about its upper left
  // corner (1, 4), which gives x from 1 to 2 and y from 3 to 4.
  PDAnnotGetViewPlacement(&displayed, annot, 2, 0, nullptr, 0, 0);
  EXPECT_EQ((std::vector{displayed.x0, displayed.y0, displayed.x1, displayed.y1}),
            (std::vector<float>{1, 3, 2, 4}));
  EXPECT_RAISE(err::badAnnotation, PDAnnotFromKelObj(popup)); /* it has no Rect */
  EXPECT_RAISE(err::badParameter, PDAnnotSetRect(annot, nullptr));
  EXPECT_FALSE(PDAnnotCanCopy(nullptr, annot));
}

}  // namespace
