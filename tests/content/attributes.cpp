/* What clients set on new elements is there again when the written content is parsed. */
#include "content/elements/transparency.h"
#include "optional_content/registry.h"
#include "page.h"
#include "support/streams/kinds.h"
#include "tovk/pdoc.h"

using namespace tovk;

namespace {

BXAtom atom(const char* name) { return atomFromText(name); }

// Writes the element as the sole one of `content` into `doc`, parses the result and returns its
// first element. A test thus sees what survived in the stream and its resources, not the object
// that it set up itself. T must be the type that the parser makes of it. The returned reference
// keeps the element alive after the parsed content is gone.
template <class T>
PDERef<T> reparsed(T* element, KelDoc doc, const ContentRef& content = newContent()) {
  // Replaces whatever the content held, so that index 0 below is this element.
  content->elements = {ElementRef(element)};
  const Written written = write(content, doc, 0);
  return PDERef<T>(elementAt<T>(parse(written.stream, written.resources), 0));
}

// Makes a path of one rectangle, 9 by 9 units from the origin. Callers vary the state and the
// painting and compare the resulting `gstate`.
PDERef<PDEPathRec> newSquare(const PDEGraphicState& state, uint32_t paintOp = kPDEFill) {
  auto path = own(PDEPathCreate());
  PDEPathAddSegment(path.get(), kPDERect, 0, 0, fix(9), fix(9), 0, 0);
  PDEPathSetPaintOp(path.get(), paintOp);
  PDEElementSetGState(path.get(), &state, sizeof state);
  return path;
}

TEST(Attributes, OfExtGStates) {
  const ContentPage page("");
  const auto state = own(PDEExtGStateCreateNew(page.kel()));
  const struct {
    const char* name;
    std::function<int64_t(PDEExtGState)> get;
    std::function<void(PDEExtGState, int64_t)> set;
    // `missing` is what the getter answers while the dictionary lacks the key, `value` is what the
    // test sets. The wide integer holds booleans, fixed numbers and atoms alike.
    int64_t missing, value;
  } parameters[] = {
      {"OPM", PDEExtGStateGetOPM, PDEExtGStateSetOPM, 0, 1},
      {"SA", PDEExtGStateGetSA, PDEExtGStateSetSA, false, true},
      {"OP", PDEExtGStateGetOPStroke, PDEExtGStateSetOPStroke, false, true},
      {"op", PDEExtGStateGetOPFill, PDEExtGStateSetOPFill, true, false}, /* follows OP, which is set above */
      {"CA", PDEExtGStateGetOpacityStroke, PDEExtGStateSetOpacityStroke, fixedOne, fix(0.75)},
      {"ca", PDEExtGStateGetOpacityFill, PDEExtGStateSetOpacityFill, fixedOne, 0},
      {"BM", PDEExtGStateGetBlendMode, PDEExtGStateSetBlendMode, atoms::Normal, atoms::Multiply},
      {"AIS", PDEExtGStateGetAIS, PDEExtGStateSetAIS, false, true},
      {"TK", PDEExtGStateGetTK, PDEExtGStateSetTK, true, false},
  };
  // The default must be read before the setter runs, and the rows depend on their order: with OP
  // set to true, a missing op reads as true. Moved above OP, the row of op would find another
  // default.
  for (const auto& parameter : parameters) {
    SCOPED_TRACE(parameter.name);
    EXPECT_EQ(parameter.get(state.get()), parameter.missing);
    parameter.set(state.get(), parameter.value);
  }
  PDEGraphicState graphics = defaultGraphicState();
  graphics.extGState = state.get();
  const auto path = reparsed(newSquare(graphics).get(), page.kel());
  // In each row the value differs from the default, so a parameter lost in writing or parsing
  // shows up here.
  for (const auto& parameter : parameters) {
    SCOPED_TRACE(parameter.name);
    EXPECT_EQ(parameter.get(path->gstate->extGState), parameter.value);
    EXPECT_TRUE(KelDictKnownKeyString(path->gstate->extGState->kelObj(), parameter.name));
  }
  // An atom alone is not enough: Indexed names a color space and no blend mode, so it is refused.
  EXPECT_RAISE(err::badParameter, PDEExtGStateSetBlendMode(state.get(), atoms::Indexed));
}

TEST(Attributes, OfPathsWithEveryGraphicsParameter) {
  const ContentPage page("/Inks cs 0 0 1 1 re f");
  const ContentRef parsed = page.parse();
  // The color space is borrowed from the parsed content, which therefore has to live as long as
  // the test uses it.
  const PDEColorSpace space = elementAt<PDEPathRec>(parsed, 0)->gstate->fill.space;
  const BXFixed tints[] = {fix(0.25), fix(0.5)};
  const auto colors = own(PDEDeviceNColorsCreate(tints, 2));
  PDEGraphicState given = {.fill = {space, {.deviceNColors = colors.get()}},
                           .stroke = {colorSpaceNamed(atoms::DeviceCMYK).get(), {{0, fix(0.5), 0, fix(1)}}},
                           .dash = {fix(2), 3, {fix(6), fix(2), fix(1)}},
                           .lineWidth = fix(3),
                           .miterLimit = fix(4),
                           .flatness = fix(2),
                           .lineCap = 1,
                           .lineJoin = 2,
                           .renderIntent = atom("Saturation")};
  const auto path = reparsed(newSquare(given, kPDEEoFill | kPDEStroke).get(), page.kel());
  PDEGraphicState found;
  PDEElementGetGState(path.get(), &found, sizeof found);
  ASSERT_TRUE(found.fill.value.deviceNColors);
  EXPECT_EQ(PDEDeviceNColorsGetColorValue(found.fill.value.deviceNColors, 1), fix(0.5));
  // Two tints were given, so 1 is the last index and 2 must raise instead of reading beyond them.
  EXPECT_RAISE(err::badParameter, PDEDeviceNColorsGetColorValue(found.fill.value.deviceNColors, 2));
  // What may differ from the given state is evened out first: the flags are cleared, and the fill,
  // whose tints came back as another object, is replaced. The comparison below then covers dash,
  // widths, caps, joins and intent at once.
  found.wasSetFlags = 0;
  found.fill = given.fill;
  PDEElementSetGState(path.get(), &found, sizeof found);
  EXPECT_EQ(path->gstate, newSquare(given)->gstate);
  EXPECT_EQ(PDEPathGetPaintOp(path.get()), uint32_t{kPDEEoFill | kPDEStroke});
  given.miterLimit = 0; /* no legal operand of M */
  // The element takes 10, the miter limit with which PDF starts, in place of the illegal 0.
  EXPECT_EQ(newSquare(given)->gstate->miterLimit, fix(10));
}

TEST(Attributes, OfSoftMasksAndTheirGroups) {
  const ContentPage page("/Fm Do", "0 0 5 5 re f");
  const ContentRef content = page.parse();
  const PDEForm form = elementAt<PDEFormRec>(content, 0);
  EXPECT_FALSE(PDEFormHasXGroup(form));
  const auto group = own(PDEXGroupCreate(page.kel(), kPDEXGroupTransparency));
  // Only knockout and the color space are set. That the group is not isolated is checked below as
  // the default.
  PDEXGroupSetKnockout(group.get(), true);
  PDEXGroupSetColorSpace(group.get(), deviceGray());
  PDEFormSetXGroup(form, group.get());
  const auto mask = own(PDESoftMaskCreate(page.kel(), kPDESoftMaskAlpha, form));
  const BXFixed backdrop[] = {0, fix(0.5), fix(1)};
  PDESoftMaskSetBackdropColor(mask.get(), backdrop, 3);
  const auto state = own(PDEExtGStateCreateNew(page.kel()));
  PDEExtGStateSetSoftMask(state.get(), mask.get());
  PDEGraphicState graphics = defaultGraphicState();
  graphics.extGState = state.get();

  const auto path = reparsed(newSquare(graphics).get(), page.kel());
  const auto found = own(PDEExtGStateAcquireSoftMask(path->gstate->extGState));
  // A mask with a dictionary of its own has no name. That sets it apart from the mask None further
  // down.
  EXPECT_EQ(PDESoftMaskGetName(found.get()), BXAtomNull);
  // The raw value 1, not fix(1), marks the places that the getter leaves alone. Without a buffer
  // it returns the full count of 3; with room for two it copies two, and values[2] keeps its 1.
  BXFixed values[] = {1, 1, 1};
  EXPECT_EQ(PDESoftMaskGetBackdropColor(found.get(), nullptr, 0), 3);
  EXPECT_EQ(PDESoftMaskGetBackdropColor(found.get(), values, 2), 2);
  EXPECT_EQ(std::pair(values[1], values[2]), std::pair(fix(0.5), 1));
  EXPECT_TRUE(isNull(PDESoftMaskGetTransferFunction(found.get())));
  const auto foundForm = own(PDESoftMaskAcquireForm(found.get(), &fixedIdentity));
  const auto foundGroup = own(PDEFormAcquireXGroup(foundForm.get()));
  EXPECT_TRUE(PDEXGroupGetKnockout(foundGroup.get()));
  EXPECT_FALSE(PDEXGroupGetIsolated(foundGroup.get()));
  EXPECT_EQ(own(PDEXGroupAcquireColorSpace(foundGroup.get())).get(), deviceGray());

  // The null atom gives the mask named None. It can be set and found like another mask, and the
  // state counts as having one, but it has no form. Giving it a backdrop must not raise or change
  // that.
  const auto none = own(PDESoftMaskCreateFromName(BXAtomNull));
  PDESoftMaskSetBackdropColor(none.get(), backdrop, 3);
  PDEExtGStateSetSoftMask(state.get(), none.get());
  EXPECT_TRUE(PDEExtGStateHasSoftMask(state.get()));
  EXPECT_EQ(own(PDEExtGStateAcquireSoftMask(state.get())), none);
  EXPECT_EQ(PDESoftMaskGetName(none.get()), atoms::None);
  EXPECT_FALSE(PDESoftMaskAcquireForm(none.get(), &fixedIdentity));
}

// The same wrong object is treated in two ways. A client that passes it to a constructor gets an
// error, but one found in a document's dictionary reads as if there were no group or mask.
TEST(Attributes, ANumberIsNoMaskAndNoGroup) {
  const ContentPage page("/Fm Do");
  const ContentRef content = page.parse();
  const PDEForm form = elementAt<PDEFormRec>(content, 0);
  const KelObj number = KelNewInteger(nullptr, false, 7);
  EXPECT_RAISE(err::badParameter, PDESoftMaskCreateFromKelObj(&number));
  EXPECT_RAISE(err::badParameter, PDEXGroupCreateFromKelObj(&number));
  KelDictPut(form->kelObj(), atoms::Group, number);
  EXPECT_EQ(PDEFormAcquireXGroup(form), nullptr);
  const auto state = own(PDEExtGStateCreateNew(page.kel()));
  KelDictPut(state->kelObj(), atoms::SMask, number);
  EXPECT_EQ(PDEExtGStateAcquireSoftMask(state.get()), nullptr);
}

TEST(Attributes, OfImages) {
  const ContentPage page("");
  const PDEFilterArray flate = {1, {{.name = atoms::FlateDecode}}};
  const PDEImageAttrs given = {
      .flags = kPDEImageExternal | kPDEImageHaveDecode | kPDEImageInterpolate,
      .width = 2,
      .height = 1,
      .bitsPerComponent = 8,
      .decode = {fixedOne, 0},
      .intent = atom("Perceptual"),
  };
  // Two gray samples of eight bits are the two bytes AB. Image and mask are made alike, so the
  // matte color is what sets the mask apart.
  const auto newImage = [&] {
    return own(PDEImageCreate(&given, sizeof given, &fixedIdentity, 0, deviceGray(), nullptr, &flate, nullptr,
                              "AB", 0));
  };
  const auto image = newImage(), mask = newImage();
  const BXFixed matte = fix(0.25);
  // The matte belongs to the mask and not to the image that uses it, and has one number, as the
  // image is gray.
  PDEImageSetMatteArray(mask.get(), &matte, 1);
  PDEImageSetSMask(image.get(), mask.get());

  const auto found = reparsed(image.get(), page.kel());
  PDEImageAttrs attrs;
  PDEImageGetAttrs(found.get(), &attrs, sizeof attrs);
  // The whole record is compared, so the members that were given no value above must come back as
  // 0.
  EXPECT_EQ(memcmp(&attrs, &given, sizeof attrs), 0);
  ASSERT_TRUE(PDEImageHasSMask(found.get()));
  BXFixed value = 0;
  EXPECT_EQ(PDEImageGetMatteArray(own(PDEImageGetSMask(found.get())).get(), &value, 1), 1);
  EXPECT_EQ(value, matte);
  PDEFilterArray filters;
  EXPECT_EQ(PDEImageGetFilterArray(found.get(), &filters), 1);
  EXPECT_EQ(filters.spec[0].name, atoms::FlateDecode);

  // 256 entries of one gray component make 256 bytes, and the highest index is 255.
  const std::string table(256, 'x');
  const PDEIndexedData indexed = {0, deviceGray(), 255, table.c_str(), 256};
  const PDEColorSpaceData data = {.indexed = &indexed};
  const auto palette = own(PDEColorSpaceCreate(atoms::Indexed, &data));
  EXPECT_EQ(std::pair(PDEColorSpaceGetHiVal(palette.get()), PDEColorSpaceGetBase(palette.get())),
            std::pair(255, atoms::DeviceGray));
  // The flag is derived from the color space: it appears with the palette and goes when gray is
  // set again.
  PDEImageSetColorSpace(found.get(), palette.get());
  PDEImageGetAttrs(found.get(), &attrs, sizeof attrs);
  EXPECT_TRUE(attrs.flags & kPDEImageIsIndexed);
  PDEImageSetColorSpace(found.get(), deviceGray());
  PDEImageGetAttrs(found.get(), &attrs, sizeof attrs);
  EXPECT_FALSE(attrs.flags & kPDEImageIsIndexed);
}

TEST(Attributes, OfMarkedContent) {
  const ContentPage page("");
  const KelObj list = page.object(ContentPage::layer);
  for (const bool isInline : {false, true}) {
    const auto container = own(PDEContainerCreate(atoms::A, nullptr, false));
    const auto place = own(PDEPlaceCreate(atoms::A, nullptr, false));
    // Without a dictionary the getter returns false and has nothing to store, so null pointers do
    // here.
    EXPECT_FALSE(PDEContainerGetDict(container.get(), nullptr, nullptr));
    PDEContainerSetMCTag(container.get(), atoms::B);
    PDEContainerSetDict(container.get(), &list, isInline);
    PDEPlaceSetMCTag(place.get(), atoms::B);
    PDEPlaceSetDict(place.get(), &list, isInline);

    const auto foundContainer = reparsed(container.get(), page.kel());
    const auto foundPlace = reparsed(place.get(), page.kel());
    EXPECT_EQ(PDEContainerGetMCTag(foundContainer.get()), atoms::B);
    EXPECT_EQ(PDEPlaceGetMCTag(foundPlace.get()), atoms::B);
    KelObj found;
    BXBool foundInline;
    EXPECT_TRUE(PDEContainerGetDict(foundContainer.get(), &found, &foundInline));
    // A list that is not inline is referred to, so the very same object comes back. An inline one
    // is written into the content and parsed as a new object, which is not equal to `list`. The
    // Type checked below shows that its entries survived.
    EXPECT_EQ(std::pair(foundInline != 0, KelObjEqual(found, list) != 0), std::pair(isInline, !isInline));
    EXPECT_TRUE(PDEPlaceGetDict(foundPlace.get(), &found, &foundInline));
    EXPECT_EQ(std::pair(nameOf(found, atoms::Type), foundInline != 0), std::pair(atoms::OCG, isInline));
  }
}

TEST(Attributes, TextsOfAClippingGroupClipTogether) {
  const ContentPage page("0 0 9 9 re f BT /F 9 Tf (a)Tj ET 1 1 1 1 re f BT /F 9 Tf (b)Tj ET");
  // The page has path, text, path, text, so indexes 1 and 3 pick out the two texts.
  const ContentRef content = page.parse(), texts = newContent({content->elements[1], content->elements[3]});
  const auto group = own(PDEGroupCreate());
  const auto clip = own(PDEClipCreate());
  // The group has no content yet and is refused. Once it holds the texts, the same call succeeds.
  EXPECT_RAISE(err::badParameter, PDEClipAddElem(clip.get(), kPDEAfterLast, group.get()));
  PDEGroupSetContent(group.get(), texts.get());
  PDEClipAddElem(clip.get(), kPDEAfterLast, group.get());
  const auto path = PDERef<PDEPathRec>(elementAt<PDEPathRec>(content, 0));
  PDEElementSetClip(path.get(), clip.get());
  const auto clipped = reparsed(path.get(), page.kel());
  const PDEClip found = PDEElementGetClip(clipped.get());
  // Separate clips intersect, so a and b apart would leave just the area where both overlap. As a
  // group they add up, which is why a single clip element with two characters is expected.
  ASSERT_EQ(PDEClipGetNumElems(found), 1);
  EXPECT_EQ(PDETextGetNumChars(static_cast<PDEText>(PDEClipGetElem(found, 0))), 2);
}

/* The elements of a page are read and written one by one. */
TEST(Attributes, DefaultColorSpacesOutlastStreaming) {
  // A default color space sits in the resources and is no element. Nothing that passes from the
  // reader to the writer carries it, so the writer has to keep it by itself.
  const ContentPage page("1 0 0 rg 0 0 9 9 re f");
  const PDEContent content = PDPageAcquirePDEContent(page.page, nullptr);
  const PDECalRGBData calibrated = {{1, 1, 1}, {}, {1, 1, 1}, {1, 0, 0, 0, 1, 0, 0, 0, 1}};
  const PDEColorSpaceData data = {.calRGB = &calibrated};
  const auto space = own(PDEColorSpaceCreate(atoms::CalRGB, &data));
  // The setter wants the name of the device space that is replaced and answers 0 to the name of
  // the resource. The getter below is asked by the resource's name.
  EXPECT_EQ(PDEContentSetDefaultColorSpace(content, atoms::DeviceRGB, space.get()), 1);
  EXPECT_EQ(PDEContentSetDefaultColorSpace(content, atoms::DefaultRGB, space.get()), 0);
  PDPageSetPDEContentCanRaise(page.page, nullptr);
  PDPageReleasePDEContent(page.page, nullptr);

  const PDEReader reader = PDEReaderCreateFromPDPage(page.page);
  const PDEWriter writer = PDEWriterCreateFromPDPage(page.page);
  while (PDEReaderHasMoreElements(reader)) PDEWriterPut(writer, own(PDEReaderGetNextElem(reader)).get());
  PDEReaderClose(reader);
  // The page is parsed again only after the writer is closed.
  PDEWriterClose(writer);
  const ContentRef written = page.parse();
  const PDEColorSpace found = PDEContentGetDefaultColorSpace(written.get(), atoms::DefaultRGB);
  ASSERT_TRUE(found);
  EXPECT_EQ(PDEColorSpaceGetName(found), atoms::CalRGB);
  EXPECT_FALSE(PDEContentGetDefaultColorSpace(written.get(), atoms::DefaultGray));
}

TEST(Attributes, HiddenLayersOfAPlacedPageStayHidden) {
  // Layers 5 and 7 are off, but 7 is not used by the page. The first annotation names its layer in
  // its own dictionary, the second in its appearance stream.
  const TestDoc source(
      {{1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R 6 0 R 7 0 R]/D<</OFF[5 0 R 7 0 R]>>>>>>"},
       {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
       {3,
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R"
        "/Resources<</Properties<</A 5 0 R/B 6 0 R>>>>"
        "/Annots[<</Subtype/Stamp/Rect[0 0 9 9]/OC 5 0 R/AP<</N 8 0 R>>>>"
        "<</Subtype/Stamp/Rect[0 0 9 9]/AP<</N 9 0 R>>>>]>>"},
       {4, streamObject("", "/OC/A BDC 0 0 9 9 re f EMC /OC/B BDC 0 0 5 5 re f EMC")},
       {5, "<</Type/OCG/Name(hidden)>>"},
       {6, "<</Type/OCG/Name(shown)>>"},
       {7, "<</Type/OCG/Name(elsewhere)>>"},
       {8, streamObject("/Subtype/Form/BBox[0 0 9 9]/Group<</S/Transparency/I true>>", "0 0 9 9 re f")},
       {9, streamObject("/Subtype/Form/BBox[0 0 9 9]/OC 5 0 R", "0 0 9 9 re f")}});
  const ContentPage target("");
  const ContentRef content = own(PDEContentCreate());
  PDEContentAddPage(content.get(), kPDEAfterLast, target.kel(), AcquiredPDPage(source, 0), nullptr, nullptr,
                    0, nullptr);
  const OCProperties& layers = OCProperties::Get(target.doc);
  // The unused third layer must not come along.
  ASSERT_EQ(layers.groupCount(), 2u);
  for (PDOCG group : layers.GetOCGs()) {
    // The groups are told apart by name, so their order in the new document does not matter.
    const bool isHidden = stringBytes(KelDictGet(group->dict, atoms::Name)) == "hidden";
    EXPECT_EQ(PDOCGGetCurrentState(group, layers.GetDocContext()) != 0, !isHidden);
  }
  // Elements 1 and 2 are the appearances of the two annotations, in their order. The layer of the
  // annotation has moved to the form, as the annotation itself is not part of the content.
  const PDEForm stamp = elementAt<PDEFormRec>(content, 1);
  EXPECT_EQ(stringBytes(entryOf(entryOf(stamp->kelObj(), atoms::OC), atoms::Name)), "hidden");
  EXPECT_TRUE(PDEXGroupGetIsolated(own(PDEFormAcquireXGroup(stamp)).get()));
  /* Drawing ignores the layer of an appearance stream, too. */
  EXPECT_FALSE(KelDictKnown(elementAt<PDEFormRec>(content, 2)->kelObj(), atoms::OC));
}

}  // namespace
