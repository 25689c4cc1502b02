/* The functions that clients call seldom, used as their headers describe them. */
#include "content/elements/transparency.h"
#include "content/per_page_cache.h"
#include "page.h"
#include "platform/graphics/color_space.h"
#include "tovk/pd.h"

using namespace tovk;

/* Only the tables name these. */
extern "C" {
// Taking the type from the ordinary function gives each Checked entry exactly the same signature,
// and extern "C" gives it the unmangled name to link against.
decltype(PDEContentCreateFromKelObj) PDEContentCreateFromKelObjChecked;
decltype(PDPageAcquirePDEContent) PDPageAcquirePDEContentChecked;
decltype(PDPageSetPDEContent) PDPageSetPDEContentChecked;
decltype(PDPageSetPDEContentCanRaise) PDPageSetPDEContentCanRaiseChecked;
decltype(PDPageEnumContents) PDPageEnumContentsChecked;
}

namespace {

// The void pointer must be a std::string. Text is added rather than assigned, since a dump may
// deliver its output in several pieces.
void append(PDEObject, const char* text, void* all) { *static_cast<std::string*>(all) += text; }

// Depth 1 stops at the content's own line, while depth 3 goes on into the path, its colour and its
// clip. The clip is not counted as an element, so the page has 2: the filled path and the XObject.
// The red component 1 appears as 10000, which is 16.16 fixed point in hexadecimal.
TEST(Dumps, DescribeObjectsDownToTheirDepth) {
  const ContentPage page("0 0 9 9 re W n 1 0 0 rg 1 2 3 4 re f /Im Do");
  const ContentRef content = page.parse();
  std::string shallow, deep, living;
  PDEObjectDump(content.get(), 1, append, &shallow);
  PDEObjectDump(content.get(), 3, append, &deep);
  // This log takes no object to start from, so content has to be alive here for its XObject to be
  // listed.
  PDELogDump(append, &living);
  EXPECT_TRUE(shallow.starts_with("Content (0) #1 0x") && shallow.ends_with("flags: none\tNum elems: 2"));
  for (const char* part : {"Op: fill \tSize: 20\tbbox 0 1 4 6 { ", "{DeviceRGB }fill: 10000 0 0 0",
                           "Rect: 1 2 3 4 \t}", "Num elems: 1 {(2) ", "CSpace: DeviceGray\tbbox 0 0 1 1"})
    EXPECT_NE(deep.find(part), deep.npos) << part;
  EXPECT_NE(living.find("XObject (6)"), living.npos);
}

// The form lives in source while the group, mask and graphics state are made for target. Writing
// the target page must therefore carry the form's stream and the transfer function across.
TEST(Transparency, AMaskIsBuiltFromAFormOfAnotherDocument) {
  ContentPage source("/Fm Do", "0 0 5 5 re f");
  const ContentPage target("0 0 1 1 re f");
  const ContentRef forms = source.parse(), content = target.parse();
  const PDEForm form = elementAt<PDEFormRec>(forms, 0);
  const PDEXGroup group = PDEXGroupCreate(target.kel(), kPDEXGroupTransparency);
  PDEXGroupSetIsolated(group, true);
  PDEXGroupSetColorSpace(group, own(PDEColorSpaceCreateFromName(atoms::RGB)).get());
  PDEFormSetXGroup(form, group);
  // The form holds its own reference to the group by now, so the creator's reference can go before
  // the mask is built.
  PDERelease(reinterpret_cast<PDEObject>(group));

  const PDESoftMask mask = PDESoftMaskCreate(target.kel(), kPDESoftMaskLuminosity, form);
  // One value for each component of the group's RGB space, which is why BC has 3 entries in the
  // written mask.
  const BXFixed backdrop[] = {0, fix(0.5), fix(1)};
  PDESoftMaskSetBackdropColor(mask, backdrop, 3);
  PDESoftMaskSetTransferFunction(mask, source.object(10));
  const auto state = own(PDEExtGStateCreateNew(target.kel()));
  PDEExtGStateSetSoftMask(state.get(), mask);
  PDERelease(reinterpret_cast<PDEObject>(mask));
  PDEGraphicState graphics = defaultGraphicState();
  // Only the extGState field differs from the default state. The local state still owns its
  // reference, so it must live until the element has taken the structure over.
  graphics.extGState = state.get();
  PDEElementSetGState(PDEContentGetElem(content.get(), 0), &graphics, sizeof graphics);
  // Closing the source before writing proves that the mask no longer needs that document: the
  // form's data must already be within the target's reach.
  source.close();

  const KelObj written =
      KelDictGet(write(content, target.kel()).resource(atoms::ExtGState, "GS0"), atoms::SMask);
  // G is the mask's form and Group its transparency dictionary. The space created under the name
  // RGB is written as DeviceRGB.
  const KelObj ofGroup = KelDictGet(KelDictGet(written, atoms::G), atoms::Group);
  EXPECT_EQ(dataOf(KelDictGet(written, atoms::G)), "0 0 5 5 re f");
  EXPECT_EQ(nameOf(ofGroup, atoms::CS), atoms::DeviceRGB);
  EXPECT_EQ(asBoolean(KelDictGet(ofGroup, atoms::I)), true);
  EXPECT_EQ(lengthOf(KelDictGet(written, atoms::BC)), 3);
  EXPECT_EQ(asInteger(entryOf(KelDictGet(written, atoms::TR), atoms::FunctionType)), 2);
}

// A Separation space is converted to a graphics manager object and back. The page sets no tint,
// and the colorant name has to survive the round trip.
TEST(Colors, SpacesComeBackFromTheGraphicsManager) {
  const ContentPage page("/Spot cs 0 0 1 1 re f");
  const ContentRef content = page.parse();
  auto* converted = static_cast<graphics::ColorSpace*>(
      PDEColorSpaceGetQELColorSpace(elementAt<PDEPathRec>(content, 0)->gstate->fill.space));
  const ColorSpaceRef back = own(PDEColorSpaceCreateFromQELColorSpace(converted));
  // The converted object is reference counted and this gives up the caller's reference, so
  // everything checked afterwards rests on back alone.
  converted->Release();
  // In a Separation array, element 0 is the family name and element 1 is the colorant.
  EXPECT_TRUE(isName(back->element(1), atomFromText("Gold")));
  BXFixed red, green, blue;
  PDEColorSpecTosRGBValues({back.get(), {{fixedOne}}}, &red, &green, &blue);
  // The rectangle only serves to compare three numbers at once. Its fields run left, top, right,
  // bottom, but sides lists left, bottom, right, top, so the result reads red 1, green 0.5, blue 0
  // and the unused 0.
  EXPECT_EQ(sides({red, 0, blue, green}), (std::vector<double>{1, 0.5, 0, 0}));
  // A Pattern space has no counterpart in the graphics manager, so the conversion yields null.
  EXPECT_FALSE(PDEColorSpaceGetQELColorSpace(own(PDEColorSpaceCreateFromName(atoms::Pattern)).get()));
}

TEST(CheckedEntries, AskTheDocumentFirst) {
  // Static storage keeps the record alive until the program ends, so the registration cannot be
  // left pointing at a dead object.
  static const PDPermHandlerRec refusing = {
      sizeof refusing, [](PDDoc, KelObj) -> BXBool { return true; },
      [](PDDoc, int32_t, int32_t operation, const void*) -> int32_t {
        // Only export and modify are denied. Every other operation is granted, so the refusals
        // below come from these two alone.
        return operation == kPDPermOprExport || operation == kPDPermOprModify ? kPDPermDenied
                                                                              : kPDPermGranted;
      }};
  // The name must equal the key in the catalog's Perms dictionary below, for that is what ties the
  // handler to the document.
  PDRegisterPermHandler("Sealed", &refusing);
  const TestDoc sealed({{1, "<</Type/Catalog/Pages 2 0 R/Perms<</Sealed<<>>>>>>"},
                        {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
                        {3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>"}});
  const AcquiredPDPage page(sealed, 0);
  const KelObj dict = PDPageGetKelObj(page);
  const ContentEnumMonitor monitor = {sizeof monitor};
  // A refusal is reported in the way each entry can: the creating and CanRaise functions raise
  // notPermitted, acquire and the plain set return a false value, and the enumeration returns the
  // denied code.
  EXPECT_RAISE(err::notPermitted, PDEContentCreateFromKelObjChecked(&dict, nullptr));
  EXPECT_RAISE(err::notPermitted, PDEReaderCreateFromPDPage(page));
  EXPECT_RAISE(err::notPermitted, PDPageSetPDEContentCanRaiseChecked(page, nullptr));
  EXPECT_FALSE(PDPageAcquirePDEContentChecked(page, nullptr));
  EXPECT_FALSE(PDPageSetPDEContentChecked(page, nullptr));
  EXPECT_EQ(PDPageEnumContentsChecked(page, &monitor, nullptr), kPDPermDenied);

  // The same entries are called on a document without the handler, to show that they pass the call
  // on when nothing forbids it. The acquire comes before the set so that there is content to
  // write, and the release at the end balances it.
  const ContentPage open("");
  EXPECT_EQ(PDPageEnumContentsChecked(open.page, &monitor, nullptr), 0);
  EXPECT_TRUE(PDPageAcquirePDEContentChecked(open.page, nullptr));
  EXPECT_TRUE(PDPageSetPDEContentChecked(open.page, nullptr));
  PDPageReleasePDEContent(open.page, nullptr);
}

TEST(Images, TheFlateViewGivesTheStoredForm) {
  const ContentPage page("/Im Do");
  const ContentRef content = page.parse();
  const PDEImage image = elementAt<PDEImageRec>(content, 0);
  // The view exists only for data stored with Flate, so the image yields null until its data is
  // replaced below.
  EXPECT_FALSE(PDEImageAcquireImageFlate(image));
  const PDEFilterArray flate = {1, {{.name = atoms::FlateDecode}}};
  PDEImageSetDataStm(image, 0, &flate, BXMemStmRdOpen("xy", 2));

  const PDEImageFlate view = PDEImageAcquireImageFlate(image);
  PDEImageAttrs attrs = {.height = -1};
  // The size passed ends just before height, so flags and width are filled in and height keeps its
  // -1. The second call passes the whole size and also gets the intent.
  PDEImageFlateGetAttrs(view, &attrs, offsetof(PDEImageAttrs, height));
  EXPECT_EQ(std::tie(attrs.flags, attrs.width, attrs.height), std::tuple(uint32_t{kPDEImageExternal}, 2, -1));
  PDEImageFlateGetAttrs(view, &attrs, sizeof attrs);
  EXPECT_STREQ(BXAtomGetString(attrs.intent), "RelativeColorimetric");
  // Flags 0 reads the decoded bytes. The encoded flag reads the stored zlib stream, which starts
  // with 0x78 and is longer than two bytes, since its header and checksum alone take six.
  const std::pair<uint32_t, std::string> beginnings[] = {{0, "xy"}, {kPDEImageEncodedData, "\x78"}};
  for (const auto& [flags, beginning] : beginnings) {
    const BXStm data = PDEImageFlateGetDataStm(view, flags);
    std::string bytes(64, 0);
    // The buffer is cut to the number of bytes read, which makes the size comparison below
    // meaningful.
    bytes.resize(BXStmRead(bytes.data(), 1, 64, data));
    BXStmClose(data);
    EXPECT_TRUE(bytes.starts_with(beginning) && (bytes.size() == 2) == (flags == 0));
  }
  PDERelease(reinterpret_cast<PDEObject>(view));
}

// The annotations are a visible stamp, a hidden stamp (F 2), an ink annotation and the number 5,
// which is no dictionary. The type list lets only stamps through, and the hidden one comes along
// only when all are asked for.
TEST(Sharing, APlacedPageBringsTheAnnotationsThatAreAskedFor) {
  const TestDoc source(
      {{1, "<</Type/Catalog/Pages 2 0 R>>"},
       {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
       {3,
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Annots["
        "<</Subtype/Stamp/Rect[10 20 30 60]/AP<</N 4 0 R>>>>"
        "<</Subtype/Stamp/F 2/Rect[0 0 9 9]/AP<</N 4 0 R>>>>"
        "<</Subtype/Ink/Rect[0 0 9 9]/AP<</N 4 0 R>>>> 5]>>"},
       {4, streamObject("/Subtype/Form/BBox[0 0 4 2]/Matrix[0 1 -1 0 0 0]", "0 0 4 2 re f")}});
  const ContentPage target("");
  // The list of wanted subtypes carries no count, so the null atom has to end it.
  const BXAtom stamps[] = {atoms::Stamp, BXAtomNull};
  const BXFixedMatrix moved = {fixedOne, 0, 0, fixedOne, fix(100), 0};
  for (const uint32_t flags : {0u, uint32_t{kPDEAllAnnots}}) {
    const ContentRef content = own(PDEContentCreate());
    PDEContentAddPage(content.get(), kPDEAfterLast, target.kel(), AcquiredPDPage(source, 0), &moved, stamps,
                      flags, nullptr);
    // One element stands for the page itself, even though it has no contents. Flags 0 adds the
    // visible stamp for 2, and kPDEAllAnnots adds the hidden one for 3.
    EXPECT_EQ(PDEContentGetNumElems(content.get()), flags ? 3 : 2);
    // The form's matrix turns its 4 by 2 box into one 2 wide and 4 high. Scaling by 10 fits it to
    // the Rect 10 20 30 60, and the placement then moves it right by 100.
    EXPECT_EQ(sides(elementAt<PDEFormRec>(content, 1)->bbox()), (std::vector<double>{110, 20, 130, 60}));
  }
}

// F 16 is the NoRotate flag: the note keeps its upper left corner and its upright shape while the
// page turns around it.
TEST(Sharing, ANoteStaysUprightOnAPlacedPageThatIsTurned) {
  const TestDoc source({{1, "<</Type/Catalog/Pages 2 0 R>>"},
                        {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
                        {3,
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Rotate 90"
                         "/Annots[<</Subtype/Text/F 16/Rect[10 20 30 60]/AP<</N 4 0 R>>>>]>>"},
                        {4, streamObject("/Subtype/Form/BBox[0 0 2 4]", "0 0 2 4 re f")}});
  const ContentPage target("");
  const ContentRef content = own(PDEContentCreate());
  PDEContentAddPage(content.get(), kPDEAfterLast, target.kel(), AcquiredPDPage(source, 0), nullptr, nullptr,
                    0, nullptr);
  // Turning the 99 by 99 page by 90 degrees takes (x, y) to (y, 99 - x), so the corner (10, 60)
  // lands on (60, 89). From there the note keeps its width of 20 and height of 40, giving 60 49 80
  // 89.
  EXPECT_EQ(sides(elementAt<PDEFormRec>(content, 1)->bbox()), (std::vector<double>{60, 49, 80, 89}));
}

// The appearance has no Resources, and the page only inherits its own from the Pages node. The
// font F must be found that way and then written into the form under a new name.
TEST(Sharing, APlacedAppearanceWithoutResourcesUsesThePages) {
  const TestDoc source(
      {{1, "<</Type/Catalog/Pages 2 0 R>>"},
       {2, "<</Type/Pages/Kids[3 0 R]/Count 1/Resources<</Font<</F<</Subtype/Type1/BaseFont/Courier>>>>>>>>"},
       {3,
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]"
        "/Annots[<</Subtype/Stamp/Rect[0 0 9 9]/AP<</N 4 0 R>>>>]>>"},
       {4, streamObject("/Subtype/Form/BBox[0 0 9 9]", "BT /F 9 Tf (a)Tj ET")}});
  const ContentPage target("");
  const ContentRef content = own(PDEContentCreate());
  PDEContentAddPage(content.get(), kPDEAfterLast, target.kel(), AcquiredPDPage(source, 0), nullptr, nullptr,
                    0, nullptr);
  const KelObj resources = entryOf(elementAt<PDEFormRec>(content, 1)->kelObj(), atoms::Resources);
  EXPECT_EQ(nameOf(entryOf(entryOf(resources, atoms::Font), atomFromText("T1_0")), atoms::BaseFont),
            atomFromText("Courier"));
}

// Metadata is attached to one container with an inline property list and to one with none. Both
// must end up as BDC with a named entry in Properties, the first keeping its key K.
TEST(MarkedContent, MetadataMakesThePropertyListAResource) {
  const ContentPage page("/A <</K 1>> BDC EMC /B BMC EMC");
  const ContentRef content = page.parse();
  const BXText packet = BXTextFromUnicode("<x:xmpmeta xmlns:x='adobe:ns:meta/'/>", kBXTextUTF8);
  for (const int32_t index : {0, 1})
    PDEContainerSetXAPMetadata(elementAt<PDEContainerRec>(content, index), packet);
  // Destroying the packet before writing shows that the containers do not depend on the caller's
  // text.
  BXTextDestroy(packet);

  const Written written = write(content, page.kel());
  EXPECT_EQ(written.text(), "/A /MC0 BDC EMC /B /MC1 BDC EMC");
  EXPECT_TRUE(KelDictKnown(written.resource(atoms::Properties, "MC0"), atoms::K));
  // Reading back from the written stream checks what was stored, not what the first content still
  // holds. The text returned belongs to the caller, who destroys it.
  const BXText back =
      PDEContainerGetXAPMetadata(elementAt<PDEContainerRec>(parse(written.stream, written.resources), 1));
  EXPECT_FALSE(BXTextIsEmpty(back));
  BXTextDestroy(back);
}

// The parts are added flat, and the begin and end markers make a container of what lies between
// them. The clip goes to the first element only, so the output closes it with Q before the second
// path.
TEST(Clips, AClientBuildsOneFromMarkersAndPaths) {
  const ContentPage page("0 0 9 9 re f 1 1 2 2 re f*");
  const ContentRef content = page.parse();
  const auto clip = own(PDEClipCreate());
  const ElementRef parts[] = {ElementRef::adopt(PDEBeginContainerCreate(atoms::A, nullptr, false)),
                              own(PDEElementCopy(PDEContentGetElem(content.get(), 1), kPDECopyForClip)),
                              ElementRef::adopt(PDEPlaceCreate(atoms::B, nullptr, false)),
                              ElementRef::adopt(PDEEndContainerCreate())};
  for (const ElementRef& part : parts) PDEClipAddElem(clip.get(), kPDEAfterLast, part.get());
  PDEElementSetClip(PDEContentGetElem(content.get(), 0), clip.get());
  EXPECT_EQ(write(content, page.kel()).text(),
            "q /A BMC 1 1 2 2 re W* n /B MP EMC 1 i 0 0 9 9 re f Q 1 i 1 1 2 2 re f*");

  int leaves = 0;
  // The incremented count doubles as the return value. It is never zero here, so the enumeration
  // goes on.
  const auto count = [](PDEElement, void* leaves) -> BXBool { return ++*static_cast<int*>(leaves); };
  EXPECT_TRUE(PDEClipFlattenedEnumElems(own(PDEClipCopy(clip.get())).get(), count, &leaves));
  // Four parts went in, but the top level holds a single container. The flattened enumeration of
  // the copy reports one leaf, although the container has both a path and a place in it.
  EXPECT_EQ(std::pair(PDEClipGetNumElems(clip.get()), leaves), std::pair(1, 1));
}

TEST(Forms, AWriterMakesOneAndItsCloneIsIndependent) {
  const ContentPage page("0 0 4 4 re f");
  // The writer's bbox becomes that of the form. The fields run left, top, right, bottom, so this
  // is 0 0 4 4.
  const PDEContentAttrs attrs = {.bbox = {0, fix(4), fix(4), 0}};
  const PDEWriter writer = PDEWriterCreateFromKelDocEx(page.kel(), &attrs, sizeof attrs);
  const KelObj dict = page.object(ContentPage::pageObject);
  // The client pointer is the writer itself, so each page element goes straight into it. Returning
  // true asks for the next one.
  const auto put = [](PDEElement element, void* writer) -> BXBool {
    PDEWriterPut(static_cast<PDEWriter>(writer), element);
    return true;
  };
  PDEEnumElements(&dict, nullptr, 0, put, writer);
  Written written;
  PDEWriterToKelObj(writer, kPDEContentToForm, 0, nullptr, &written.stream, &written.resources);
  PDEWriterClose(writer);

  const auto form = own(PDEFormCreateFromKelObj(&written.stream, &written.resources, &fixedIdentity));
  const auto clone = own(PDEFormCreateClone(form.get()));
  PDEFormSetContent(clone.get(), own(PDEContentCreate()).get());
  // With the document's cache purged, the checks below cannot be met by content left over from
  // before the clone was emptied.
  PDEPurgeCache(page.doc);
  EXPECT_EQ(KelObjGetDoc(form->kelObj()), page.kel());
  EXPECT_EQ(oneLine(dataOf(form->kelObj())), "0 g 1 i 0 0 4 4 re f");
  EXPECT_EQ(sides(form->bbox()), (std::vector<double>{0, 0, 4, 4}));
  EXPECT_EQ(dataOf(clone->kelObj()), "");
}

/* A BBox that crops must go on doing so. */
TEST(Forms, NewContentShowsNothingThatWasCropped) {
  // The fill reaches to 50 while the form's box ends at 10, so most of it is cropped. It would
  // show if the box simply grew.
  const std::string cropped = "0 0 50 50 re f ";
  const struct {
    const char *what, *added;
    std::vector<double> box;
    const char* written;
  } cases[] = {{"nothing new", "", {0, 0, 10, 10}, "q 0 0 50 50 re f Q"},
               {"inside", "2 2 3 3 re f", {0, 0, 10, 10}, "q 0 0 50 50 re f 0 g 1 i 2 2 3 3 re f Q"},
               {"outside",
                "5 5 10 3 re f",
                {0, 0, 15.25, 10},
                "q 0 0 10 10 re W n q 0 0 50 50 re f Q Q q 0 g 1 i 5 5 10 3 re f Q"},
               {"text in a font with a wrong box",
                "BT /Flat 10 Tf 0 8 Td (aa)Tj ET",
                {0, 0, 10, 18},
                "q 0 0 10 10 re W n q 0 0 50 50 re f Q Q q 0 g 1 i BT /TT0 10 Tf 0 Tc 0 Tw 0 Ts 100 Tz "
                "0 Tr 0 8 TD (aa)Tj ET Q"}};
  // New content inside the old box is just appended. When it reaches outside, the box grows and
  // the old content is first clipped to 0 0 10 10. For the text, the top becomes 18, which is the
  // baseline at 8 plus the font size of 10, whatever the font's own box says.
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    const ContentPage page("/Fm Do", cropped), source(test.added);
    const ContentRef outer = page.parse(), added = source.parse();
    const PDEForm form = elementAt<PDEFormRec>(outer, 0);
    const ContentRef content = own(PDEFormGetContent(form));
    for (const ElementRef& element : added->elements)
      PDEContentAddElem(content.get(), kPDEAfterLast, element.get());
    // Setting the same content twice must give the same result as once, with no second clip around
    // the old part and no further growth of the box.
    for (int pass = 0; pass < 2; ++pass) PDEFormSetContent(form, content.get());
    EXPECT_EQ(oneLine(dataOf(form->kelObj())), test.written);
    EXPECT_EQ(sides(toFixedRect(*PDEKelArrayToRect(entryOf(form->kelObj(), atoms::BBox)))), test.box);
  }
}

/* As the appearances of some annotations come. */
TEST(Forms, OneWithoutSubtypeIsPaintedByThePage) {
  const ContentPage page("0 0 1 1 re f");
  const KelObj stream = page.object(ContentPage::form);
  // The entry is removed before the form is made from the stream, so creation, writing and the
  // later parse all have to cope without it.
  KelDictRemove(stream, atoms::Subtype);
  const PDEContent content = PDPageAcquirePDEContent(page.page, nullptr);
  PDEContentAddElem(content, kPDEAfterLast,
                    own(PDEFormCreateFromKelObj(&stream, nullptr, &fixedIdentity)).get());
  PDPageSetPDEContentCanRaise(page.page, nullptr);
  PDPageReleasePDEContent(page.page, nullptr);
  // Equality with the original stream shows that the page refers to that very object and that
  // parsing still takes it for a form.
  EXPECT_TRUE(KelObjEqual(elementAt<PDEFormRec>(page.parse(), 1)->kelObj(), stream));
}

TEST(Forms, ACloneHasItsOwnGroup) {
  const ContentPage page("");
  const KelObj stream = page.object(ContentPage::form);
  const auto form = own(PDEFormCreateFromKelObj(&stream, nullptr, &fixedIdentity));
  PDEFormSetXGroup(form.get(), own(PDEXGroupCreate(page.kel(), kPDEXGroupTransparency)).get());
  const auto clone = own(PDEFormCreateClone(form.get()));
  // Acquiring hands out a new reference, which own releases. The change must be visible through a
  // second acquire from the clone and absent from the original's group.
  PDEXGroupSetKnockout(own(PDEFormAcquireXGroup(clone.get())).get(), true);
  EXPECT_TRUE(PDEXGroupGetKnockout(own(PDEFormAcquireXGroup(clone.get())).get()));
  EXPECT_FALSE(PDEXGroupGetKnockout(own(PDEFormAcquireXGroup(form.get())).get()));
}

// Both elements name the same form, unlike a clone. The other element's content is read before the
// edit, so that a copy kept from that reading would be noticed.
TEST(Forms, EveryElementSeesTheNewContent) {
  const ContentPage page("/Fm Do /Fm Do", "0 0 1 1 re f");
  const ContentRef content = page.parse();
  const PDEForm edited = elementAt<PDEFormRec>(content, 0), other = elementAt<PDEFormRec>(content, 1);
  EXPECT_EQ(PDEContentGetNumElems(own(PDEFormGetContent(other)).get()), 1);
  PDEFormSetContent(edited, own(PDEContentCreate()).get());
  EXPECT_EQ(PDEContentGetNumElems(own(PDEFormGetContent(other)).get()), 0);
}

TEST(PageCache, FiltersAndSuspensionAreThePagesOwn) {
  const ContentPage page("0 0 1 1 re f");
  const BXAtom filters[] = {atoms::ASCIIHexDecode, atoms::FlateDecode};
  // Nothing has been acquired yet, so there is no cached content to take the filters and the call
  // reports false.
  EXPECT_FALSE(PDPageSetPDEContentFilters(page.page, 2, filters));
  const PDEContent content = PDPageAcquirePDEContent(page.page, nullptr);
  PDPageSetPDEContentFilters(page.page, 2, filters);
  PDPageSetPDEContentFlags(page.page, kPDEContentOmitInitial);
  // Between suspend and resume, a change notice must not discard the cached content. The next
  // acquire therefore returns the same pointer and adds a second reference.
  PDPageSuspendPDEContentChanged(page.page);
  PDPageNotifyContentsDidChange(page.page);
  PDPageResumePDEContentChanged(page.page);
  EXPECT_EQ(PDPageAcquirePDEContent(page.page, nullptr), content);

  PDPageSetPDEContentCanRaise(page.page, nullptr);
  const KelObj contents = KelDictGet(page.object(ContentPage::pageObject), atoms::Contents);
  // Both filters are on the stream, and the data still decodes to the plain page text.
  EXPECT_EQ(lengthOf(KelDictGet(contents, atoms::Filter)), 2);
  EXPECT_EQ(oneLine(dataOf(contents)), "1 i 0 0 1 1 re f");
  // The two acquires need two releases, leaving 1 and then 0.
  for (const int32_t left : {1, 0}) EXPECT_EQ(PDPageReleasePDEContent(page.page, nullptr), left);
}

// The cache has room for two entries. Each release callback counts in its own slot, so the array
// shows which values were let go and how often.
TEST(PerPageCache, DropsWhatWasInsertedFirst) {
  const ContentPage one(""), other("");
  CPerPageCache* cache = CPerPageCacheNew(2);
  int releases[4] = {};
  const auto insert = [&](PDDoc doc, int32_t page, int which) {
    CPerPageCacheInsertEntry(
        cache, doc, page, [](void* count) { ++*static_cast<int*>(count); }, &releases[which]);
  };
  insert(one.doc, 0, 0);
  insert(other.doc, 0, 1);
  // Inserting the same value under the same key releases nothing and does not make the entry
  // younger, so it is still the first to go.
  insert(one.doc, 0, 0);
  PDPerPageCacheValue value;
  EXPECT_TRUE(CPerPageCacheLookupEntry(cache, one.doc, 0, &value) && value.argument == &releases[0]);
  // The third key exceeds the limit of two and drops page 0 of one, raising slot 0 to 1.
  insert(one.doc, 1, 2);
  EXPECT_FALSE(CPerPageCacheLookupEntry(cache, one.doc, 0, &value));
  // A different value under an existing key replaces the old one, which is released at once: slot
  // 2 becomes 1, and the entry of other stays.
  insert(one.doc, 1, 3);
  EXPECT_EQ(std::vector(releases, releases + 4), (std::vector{1, 0, 1, 0}));
  // Deleting the cache releases the two values still in it, slots 1 and 3, so each value has been
  // released exactly once.
  CPerPageCacheDelete(cache);
  EXPECT_EQ(std::vector(releases, releases + 4), (std::vector{1, 1, 1, 1}));
}

}  // namespace
