/* The read-only walks over content and resources, and the handles that they give out. */
#include "content/page.h"
#include "graphics/error_codes.h"
#include "tovk/pd.h"
#include "tovk/pdoc.h"

using namespace tovk;

namespace {

/* Callbacks write what they see here. */
struct Log {
  std::ostringstream text;
  // A countdown to the entry at which the walk is told to stop. The default of -1 moves away from
  // zero with each entry, so such a walk runs to its end.
  int stopAfter = -1;

  template <class... Values>
  static BXBool add(void* data, const Values&... values) {
    Log& log = *static_cast<Log*>(data);
    ((log.text << values << ' '), ...);
    // The decrement comes before the comparison. With stopAfter at 2, the first entry leaves 1 and
    // returns true, and the second leaves 0 and returns false. The entry that stops the walk is
    // therefore still written.
    return --log.stopAfter != 0;
  }
  // Swaps in an empty stream, so that one Log can be read and then filled again.
  std::string take() { return oneLine(std::exchange(text, {}).str()); }
};

// Two decimals hide what fixed point cannot hold exactly. A TJ number of 100 becomes a shift of
// -0.1, which has no exact binary fraction.
double real(BXFixed value) { return std::round(BXFixedToDouble(value) * 100) / 100; }

// Lines have no callback here, so "3 4 l" leaves no trace in the log. The others write just enough
// to tell the operators apart: a rectangle gives its size without its corner, and a curve the x of
// one point.
const PathEnumMonitor segmentMonitor = {
    .moveToProc = [](auto* p, void* log) { return Log::add(log, real(p->h), real(p->v), "m"); },
    .curveToProc = [](auto*, auto*, auto* end, void* log) { return Log::add(log, real(end->h), "c"); },
    .curveToVProc = [](auto* control, auto*, void* log) { return Log::add(log, real(control->h), "v"); },
    .rectProc = [](auto*, auto* size,
                   void* log) { return Log::add(log, real(size->h), real(size->v), "re"); },
    .closePathProc = [](void* log) { return Log::add(log, "h"); }};

// The bytes come with a length, so the string is built from both and does not rely on a
// terminator.
BXBool logString(PDFont, const char* bytes, int32_t length, BXFixed adjustment, void* log) {
  return Log::add(log, std::string(bytes, length), real(adjustment));
}

// One callback for each kind of event, all writing to the Log passed as client data. The size
// member tells the walk how much of the structure it may read, which MonitorsChooseAndStop relies
// on.
const ContentEnumMonitor allCallbacks = {
    .size = sizeof(ContentEnumMonitor),
    .textProc = [](PDText text, void* log) { return PDTextEnum(text, logString, log); },
    .pathProc =
        [](PDPath path, void* log) {
          // Segments are written before their paint operator, so "0 0 3 4 re b" reads "3 4 re
          // paint 7". Each segment also uses up one count of stopAfter.
          PDPathEnum(path, &segmentMonitor, log);
          return Log::add(log, "paint", PDPathGetPaintOp(path));
        },
    .xobjectProc = [](const char* name, auto* box,
                      void* log) { return Log::add(log, name, real(box->right)); },
    .saveProc = [](void* log) { return Log::add(log, "q"); },
    .restoreProc = [](void* log) { return Log::add(log, "Q"); },
    .glyphWidthProc = [](auto* operands, void* log) { return Log::add(log, real(operands[0]), "d0"); },
    .xobjectMatrixProc = [](auto* matrix, void* log) { return Log::add(log, real(matrix->a), "cm"); },
    .markedContentProc = [](int32_t kind, BXAtom tag, KelObj properties,
                            void* log) { return Log::add(log, atomText(tag), kind, isDict(properties)); },
    .annotationProc = [](PDAnnot, void* log) { return Log::add(log, "annot"); },
    .xobjectRecordProc = [](BXAtom name, KelObj, auto*, const void*, void*,
                            void* log) { return Log::add(log, "record", atomText(name)); }};

std::string walk(PDPage page, const ContentEnumMonitor& monitor = allCallbacks, int stopAfter = -1) {
  Log log = {.stopAfter = stopAfter};
  PDPageEnumContents(page, &monitor, &log);
  return log.take();
}

/* Calls `visit` with the handle of each text, path and inline image, and returns how many there were. */
int forEachGraphic(PDPage page, std::function<void(PDGraphic)> visit) {
  int count = 0;
  // The callback gets its context as a void pointer and casts it back to exactly this
  // std::function type. The variable must therefore keep this declared type; a plain lambda here
  // would make the cast wrong.
  std::function<void(PDGraphic)> counted = [&](PDGraphic graphic) {
    ++count;
    visit(graphic);
  };
  // Without captures the lambda converts to a plain function pointer. The same one serves text,
  // paths and images, since their handles share a type as far as the compiler can tell.
  const auto proc = [](PDGraphic graphic, void* data) -> BXBool {
    (*static_cast<decltype(counted)*>(data))(graphic);
    return true;
  };
  // Filled by position: the size, then the first three callbacks. This depends on the order in
  // which ContentEnumMonitor declares them. The remaining callbacks stay null.
  const ContentEnumMonitor monitor = {sizeof monitor, proc, proc, proc};
  PDPageEnumContents(page, &monitor, &counted);
  return count;
}

/* Calls `visit` with the page's XObject of that name. */
void withXObject(PDPage page, const std::string& wanted, std::function<void(PDXObject)> visit) {
  std::function<bool(PDXObject, const char*)> select = [&](PDXObject xobject, const char* name) {
    // Empties `visit` before calling it. An empty `visit` is thus the sign, checked after the
    // walk, that the name was found.
    if (name == wanted) std::exchange(visit, nullptr)(xobject);
    // False ends the enumeration at the wanted name, so `visit` is not called a second time after
    // it has been emptied.
    return name != wanted;
  };
  const ResourceEnumMonitor monitor = {.xobjectResourceProc = [](PDXObject x, const char* name, void* data) {
    return BXBool{(*static_cast<decltype(select)*>(data))(x, name)};
  }};
  PDPageEnumResources(page, &monitor, &select);
  EXPECT_FALSE(visit) << wanted;
}

struct LayerWalk {
  // The choice of layers for the walk. Null is passed on as it is, and the layer content of
  // docWithXObjects' counterpart below is then reported.
  PDOCContext context;
  Log log;
};

/* Writes the paths of a form or glyph to a LayerWalk. */
template <class Handle>
BXBool walkPaths(void (*enumerate)(Handle, PDContentEnumParams*), Handle handle, void* data) {
  const ContentEnumMonitor paths = {.size = sizeof paths, .pathProc = allCallbacks.pathProc};
  LayerWalk& walk = *static_cast<LayerWalk*>(data);
  // The client data is the Log inside the walk, not the walk itself, because the borrowed path
  // callback casts its pointer to Log.
  PDContentEnumParams params = {.ocContext = walk.context, .monitor = &paths, .clientData = &walk.log};
  enumerate(handle, &params);
  return true;
}

// Form 4 serves three purposes: it is the XObject Fm, the appearance of the annotation, and the
// colour table of Short. Changing its content, box or resources changes the expectations of
// several tests.
TestDoc docWithXObjects() {
  // At one bit per component a row of 10 pixels takes 2 bytes, so 3 rows make the 6 bytes that the
  // Lab image reports as its data length.
  const std::string image = "/Subtype/Image/Width 10/Height 3";
  return TestDoc(
      {{1, "<</Type/Catalog/Pages 2 0 R>>"},
       {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
       {3,
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Annots[<</Subtype/Stamp/Rect[10 10 210 110]/AP<</N 4 "
        "0 "
        "R>>>>]/Resources<</ColorSpace<</C/DeviceRGB>>/ProcSet[/PDF/Text]/XObject<</Fm 4 0 R/Lab 5 0 R/Mask "
        "6 0 "
        "R/Huge 7 0 R/Short 8 0 R>>>>>>"},
       {4, streamObject("/Subtype/Form/FormType 1/BBox[0 0 100 50]/Resources<</ProcSet[/ImageB]/Font<</Own<</"
                        "Subtype/Type1/BaseFont/Symbol>>>>>>",
                        "0 0 1 2 re f")},
       {5,
        streamObject(image + "/BitsPerComponent 1/Decode[1 0]/Filter[/ASCIIHexDecode]/ColorSpace[/Indexed[/"
                             "Lab<</WhitePoint[1 1 1]>>]1(abcdef)]",
                     "414243>")},
       {6, streamObject(image + "/ImageMask true", "")},
       {7,
        streamObject("/Subtype/Image/Width 70000/Height 70000/BitsPerComponent 8/ColorSpace/DeviceGray", "")},
       {8, streamObject(image + "/BitsPerComponent 8/ColorSpace[/Indexed/DeviceRGB 255 4 0 R]", "")}});
}

}  // namespace

TEST(Enumeration, OperatorsReachTheirCallbacks) {
  // In the first case B is shifted by 250/1000 = 0.25, and C repeats that because no number stands
  // between them. F gets 500/1000 times the 50% scale, again 0.25. The trailing 5 is not carried
  // over to F. In the last case the number after a tag is 0 for BMC, 1 for BDC, 2 for EMC and 3
  // for both MP and DP; EMC has no tag to write.
  const std::pair<const char*, const char*> cases[] = {
      {"BT /F 9 Tf [(A) -250 (B) (C) 100.0 (D) 0 (E) 5] TJ 50 Tz [-500 (F)] TJ (G) ' ET",
       "A 0 B 0.25 C 0.25 D -0.1 E 0 F 0.25 G 0"},
      {"1 2 m 3 4 l 1 1 2 2 5 6 c 7 0 8 0 v h B* 0 0 3 4 re b 0 0 1 1 re n 0 0 1 1 re W n",
       "1 2 m 5 c 7 v h paint 10 3 4 re paint 7 1 1 re paint 0 1 1 re paint 16"},
      {"q 3 0 0 3 0 0 cm /Fm Do /Im Do Q", "q 3 cm Fm 60 5 5 re paint 4 3 cm Im 3 Q"},
      {"/A BMC /B MP /C <</K 1>> DP EMC /D <</K 2>> BDC EMC", "A 0 0 B 3 0 C 3 1 2 0 D 1 1 2 0"}};
  for (const auto& [content, expected] : cases)
    EXPECT_EQ(walk(ContentPage(content, "0 0 5 5 re f").page), expected);
}

TEST(Enumeration, MonitorsChooseAndStop) {
  const ContentPage page("q BT /F 9 Tf (a) Tj (b) Tj ET /Im Do Q");
  ContentEnumMonitor monitor = allCallbacks;
  // The second entry is the string "a", whose false return passes through PDTextEnum and textProc
  // and so ends the page walk as well.
  EXPECT_EQ(walk(page.page, monitor, 2), "q a 0");
  EXPECT_EQ(walk(page.page, monitor, 4), "q a 0 b 0 1 cm");
  // The record callback was set before too, but is heard just when xobjectProc is null. The matrix
  // is reported either way.
  monitor.xobjectProc = nullptr;
  EXPECT_EQ(walk(page.page, monitor), "q a 0 b 0 1 cm record Im Q");
  // The size now ends four bytes into pathProc, so the text callback is the last one wholly inside
  // it. The callbacks behind it are still set but count as absent: q, cm, record and Q vanish from
  // the log.
  monitor.size = offsetof(ContentEnumMonitor, pathProc) + 4;
  EXPECT_EQ(walk(page.page, monitor), "a 0 b 0");
  // The compiler accepts a text handle where a path is expected, so the kind is checked at run
  // time.
  EXPECT_RAISE(err::internal, forEachGraphic(page.page, PDPathGetPaintOp));
}

TEST(Enumeration, GraphicsTellTheirState) {
  const ContentPage page(
      "2 0 0 2 0 0 cm 0.5 0 1 rg /Spot CS 3 w 1 J 2 j [1 2 3 4 5 6 7 8 9 10 11] 4 d "
      "BT /F 10 Tf 1 Tc 200 Tz 2 Tr 5 6 Td (a) Tj ET");
  const int count = forEachGraphic(page.page, [](PDText text) {
    PDGraphicStateRecord state;
    // A size one byte below the accepted 132 is refused rather than filled in part.
    EXPECT_RAISE(err::badParameter, PDGraphicGetState(text, &state, 131));
    PDGraphicGetState(text, &state, 132);
    // The line width is told as written, 3, and not scaled by the matrix that doubles everything.
    EXPECT_EQ(
        std::tie(state.ctm.a, state.fillColor[0], state.fillFamily, state.strokeFamily, state.lineWidth),
        std::tuple(fix(2), fix(0.5), atoms::DeviceRGB, atoms::Separation, fix(3)));
    // The content sets 11 dash lengths, but the record reports 10, so dash[9] is the last one
    // told.
    EXPECT_EQ(std::tie(state.lineCap, state.lineJoin, state.dashCount, state.dash[9], state.dashPhase),
              std::tuple(1, 2, 10, fix(10), fix(4)));

    // Zeroed first, because the size passed next ends just before textMatrix.v. The 6 from "5 6
    // Td" must not be written, and v must still be 0 afterwards.
    PDTextStateRecord textState = {};
    PDTextGetState(text, &textState, offsetof(PDTextStateRecord, textMatrix.v));
    EXPECT_EQ(std::tie(textState.horizontalScale, textState.renderMode, textState.textMatrix.h,
                       textState.textMatrix.v),
              std::tuple(fix(2), 2, fix(5), 0));
    EXPECT_EQ(nameOf(PDFontGetKelObj(textState.font), atoms::BaseFont), atomFromText("Courier"));
  });
  // Without this count, a walk that found no text would pass with none of the checks above having
  // run.
  EXPECT_EQ(count, 1);
}

TEST(Enumeration, InlineImagesTellTheirData) {
  const ContentPage indexed("BI /W 2/H 1/BPC 8/CS[/I/RGB 1(abcdef)] ID xy EI");
  PDImageAttrRecord attrs = {};
  // Two sample bytes, six bytes of colour table and a zero that ends the string for the comparison
  // below.
  uint8_t bytes[9] = {};
  forEachGraphic(indexed.page, [&](PDInlineImage image) {
    PDInlineImageGetAttrs(image, &attrs, 80);
    // Buffers that are too short are refused: the data needs 2 bytes, and the table needs two
    // entries of three bytes, so 6.
    EXPECT_RAISE(err::badParameter, PDInlineImageGetData(image, bytes, 1));
    EXPECT_RAISE(err::badParameter, PDInlineImageColorSpaceGetIndexLookup(image, bytes, 5));
    PDInlineImageGetData(image, bytes, 2);
    PDInlineImageColorSpaceGetIndexLookup(image, bytes + 2, 6);
  });
  EXPECT_STREQ(reinterpret_cast<char*>(bytes), "xyabcdef");
  EXPECT_EQ(std::tie(attrs.colorSpaceName, attrs.hival, attrs.dataLength), std::tuple(atoms::Indexed, 1, 2));

  // The temporary page lives until the end of this whole statement, which covers the walk.
  forEachGraphic(ContentPage("BI /W 8/H 1/IM true/D[1 0] ID x EI").page,
                 [&](PDInlineImage image) { PDInlineImageGetAttrs(image, &attrs, 80); });
  EXPECT_EQ(std::tie(attrs.imageMask, attrs.components, attrs.decode[0], attrs.decode[1]),
            std::tuple(1, 1, fix(1), 0));
}

TEST(Enumeration, AnnotationsArePlacedOnThePage) {
  const TestDoc doc = docWithXObjects();
  const AcquiredPDPage page(doc, 0);
  EXPECT_EQ(walk(page), "annot 1 2 re paint 4");
  // Stopping at the annotation itself also keeps its appearance from being walked.
  EXPECT_EQ(walk(page, allCallbacks, 1), "annot");
  BXFixedRect box = {};
  forEachGraphic(page, [&](PDPath path) { PDGraphicGetBBox(path, &box); });
  // The form's box of 100 by 50 is fitted to a rectangle of 200 by 100 at (10, 10), which doubles
  // both directions. The path of 1 by 2 at the origin therefore covers 10 to 12 and 10 to 14.
  EXPECT_EQ(sides(box), (std::vector<double>{10, 10, 12, 14}));
}

TEST(Enumeration, ResourcesComeByCategory) {
  const ResourceEnumMonitor monitor = {
      .fontProc = [](PDFont, const char* name, void* log) { return Log::add(log, name); },
      .procSetProc = [](const char* name, void* log) { return Log::add(log, name); },
      .colorSpaceProc = [](const char* name, KelObj, void* log) { return Log::add(log, name); }};
  const TestDoc doc = docWithXObjects();
  const AcquiredPDPage page(doc, 0);
  Log log;
  PDPageEnumResources(page, &monitor, &log);
  withXObject(page, "Fm", [&](PDForm form) {
    PDFormEnumResources(form, &monitor, &log);
    PDFormEnumPaintProc(form, &allCallbacks, &log);
    BXFixedRect box;
    PDFormGetBBox(form, &box);
    EXPECT_EQ(sides(box), (std::vector<double>{0, 0, 100, 50}));
    EXPECT_EQ(PDFormGetFormType(form), 1);
    EXPECT_RAISE(err::internal, PDCharProcGetKelObj(reinterpret_cast<PDCharProc>(form)));
  });
  // Fonts come first, then procedure sets, then colour spaces, whatever the order in the
  // dictionaries. The page's own walk does not enter the form: Own and ImageB appear after C, when
  // the form is asked.
  EXPECT_EQ(log.take(), "PDF Text C Own ImageB 1 2 re paint 4");
}

TEST(Enumeration, FormsAndGlyphsFallBackOnThePagesResources) {
  const ContentPage page("", "BT /T3 9 Tf (a) Tj ET");
  const ContentEnumMonitor glyphs = {sizeof glyphs, [](PDText text, void* log) -> BXBool {
                                       PDTextStateRecord state;
                                       PDTextGetState(text, &state, sizeof state);
                                       const auto run = [](const char* name, PDCharProc glyph, void* log) {
                                         PDCharProcEnum(glyph, &allCallbacks, log);
                                         // The glyph's content is walked before its name is
                                         // logged, which is why "a" ends the expected text.
                                         return Log::add(log, name);
                                       };
                                       PDFontEnumCharProcs(state.font, run, log);
                                       return true;
                                     }};
  Log log;
  withXObject(page.page, "Fm", [&](PDForm form) { PDFormEnumPaintProc(form, &glyphs, &log); });
  EXPECT_EQ(log.take(), "50 d0 50 50 re paint 4 a");
}

TEST(Enumeration, FormsAndGlyphsTakeAChoiceOfLayers) {
  const TestDoc doc(
      {{1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[4 0 R]/D<<>>>>>>"},
       {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
       {3,
        "<</Type/Page/Parent 2 0 R/Resources<</Properties<</Layer 4 0 R>>/XObject<</Fm 5 0 R>>/Font<</T3 6 0 "
        "R>>>>>>"},
       {4, "<</Type/OCG/Name(Layer)>>"},
       {5, streamObject("/Subtype/Form/BBox[0 0 9 9]", "/OC/Layer BDC 0 0 1 2 re f EMC 0 0 3 4 re f")},
       {6,
        "<</Type/Font/Subtype/Type3/FontBBox[0 0 9 9]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 97"
        "/Widths[9]/Encoding<</Differences[97/a]>>/CharProcs<</a 7 0 R>>>>"},
       {7, streamObject("", "9 0 d0 /OC/Layer BDC 0 0 5 6 re f EMC 0 0 7 8 re f")}});
  // Neither the form nor the Type 3 font has resources of its own, so the name Layer in their
  // content has to be found in the page's Properties.
  const AcquiredPDPage page(doc, 0);
  const ResourceEnumMonitor resources = {
      .fontProc =
          [](PDFont font, const char*, void* walk) {
            const auto walkGlyph = [](const char*, PDCharProc glyph, void* data) {
              return walkPaths(PDCharProcEnumWithParams, glyph, data);
            };
            PDFontEnumCharProcs(font, walkGlyph, walk);
            return BXBool{true};
          },
      .xobjectResourceProc = [](PDXObject form, const char*,
                                void* walk) { return walkPaths(PDFormEnumPaintProcWithParams, form, walk); }};
  // This context switches every layer off, leaving the paths outside the marked content. It
  // belongs to the test, which frees it after the last walk.
  const PDOCContext nothing = PDOCContextNew(kPDOCInitAllOff, nullptr, nullptr, doc);
  const std::pair<PDOCContext, const char*> cases[] = {
      {nullptr, "5 6 re paint 4 7 8 re paint 4 1 2 re paint 4 3 4 re paint 4"},
      {nothing, "7 8 re paint 4 3 4 re paint 4"}};
  for (const auto& [context, expected] : cases) {
    LayerWalk walk = {.context = context};
    PDPageEnumResources(page, &resources, &walk);
    EXPECT_EQ(walk.log.take(), expected);
  }
  PDOCContextFree(nothing);
}

TEST(Enumeration, ImageXObjectsTellTheirData) {
  const TestDoc doc = docWithXObjects();
  const AcquiredPDPage page(doc, 0);
  PDImageAttrRecord attrs;
  // The zeros matter: the table is later written to the log as a string, which ends at the first
  // zero after "abcdef".
  uint8_t table[768] = {};
  withXObject(page, "Lab", [&](PDImage image) {
    PDImageGetAttrs(image, &attrs, 76);
    EXPECT_EQ(std::tie(attrs.isIndexed, attrs.hival, attrs.dataLength, attrs.decode[0]),
              std::tuple(1, 1, 6, fix(1)));
    PDImageColorSpaceGetIndexLookup(image, table, 6);
    Log log;
    PDXObjectEnumFilters(
        image, [](const char* name, KelObj, void* log) { return Log::add(log, name); }, &log);
    PDXObjectGetData(
        image,
        [](auto* bytes, int32_t count, void* log) { Log::add(log, std::string(bytes, bytes + count)); },
        &log);
    // The length is that of the stored stream, the 7 characters of "414243>", while the data
    // handed out above is decoded to the 3 bytes ABC.
    Log::add(&log, table, PDXObjectGetDataLength(image), atomText(PDXObjectGetSubtype(image)));
    EXPECT_EQ(log.take(), "ASCIIHexDecode ABC abcdef 7 Image");
  });
  withXObject(page, "Mask", [&](PDImage image) { PDImageGetAttrs(image, &attrs, sizeof attrs); });
  // An image mask without BitsPerComponent reports 1 bit, but 0 components and no colour space.
  // The inline mask above reports 1 component.
  EXPECT_EQ(std::tie(attrs.bitsPerComponent, attrs.components, attrs.colorSpaceName), std::tuple(1, 0, 0u));
  // 70000 times 70000 is 4,900,000,000 bytes, more than 32 bits can count.
  withXObject(page, "Huge",
              [&](PDImage image) { EXPECT_RAISE(err::outOfRange, PDImageGetAttrs(image, &attrs, 80)); });
  withXObject(page, "Short", [&](PDImage image) {
    // The buffer is checked first: 256 entries of 3 bytes need 768. With enough room, the error is
    // that of the table itself, whose stream is the short content of the form.
    EXPECT_RAISE(err::badParameter, PDImageColorSpaceGetIndexLookup(image, table, 767));
    EXPECT_RAISE(err::indexedTableTooSmall, PDImageColorSpaceGetIndexLookup(image, table, 768));
  });
}
