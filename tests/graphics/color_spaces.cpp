/*
 * Builds small documents out of object text, reads color spaces from them, and checks their
 * clamping, round trips, refusals and caching. The objects of a document are numbered from 10, so
 * the space under test is usually object 10 and names its helpers as 11 0 R. Further tests change
 * the process-wide color settings, lay out separation plates, and move a filter list between
 * streams. Shared text fragments at the top supply the white point, the tint functions and the ICC
 * data. Tests that change preferences must put them back, because later tests read the same ones.
 */
#include <malloc.h>

#include "document/preferences.h"
#include "drawn_page.h"
#include "graphics/color/color_settings.h"
#include "graphics/color/color_space.h"
#include "graphics/color/monitor.h"
#include "graphics/color/separation_images.h"
#include "graphics/conversion/color_space_to_object.h"
#include "graphics/conversion/kel_color_space.h"
#include "graphics/conversion/kel_streams.h"
#include "objects/images/color_components.h"

namespace tovk {
namespace {

using Numbers = std::vector<float>;

// The middle number, Y, has to be exactly 1: the refusal cases show that 1.0001 is already out of
// range.
const std::string whitePoint = "/WhitePoint[.9505 1 1.089]";
// Tint 0 gives white and tint 1 gives red. It has three results, so it fits an RGB alternate and
// is refused for a CMYK one.
const std::string toRGB = "<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 0 0]>>";
// For inputs x and y this leaves 0.25x + 0.5y. The unequal weights show whether the two colorants
// were swapped or one was lost.
const std::string twoToGray =
    streamOf("/FunctionType 4/Domain[0 1 0 1]/Range[0 1]", "{0.5 mul exch 0.25 mul add}");

// The data is an RGB profile whatever the entries say, so "/N 1" makes a stream whose component
// count contradicts its profile.
std::string profileStream(const std::string& entries) {
  const std::vector<uint8_t>& data = GetMonitorProfile()->data();
  return streamOf(entries, {data.begin(), data.end()});
}

// The expected family is that of the space actually made, which can differ from the one written:
// an ICC stream with an unusable profile falls back to the device space for its /N. Initial colors
// are the nearest allowed value to 0, so a Lab range of 10 to 50 starts at 10. A wider Lab range
// is cut to -128 to 127, which turns 400 into 127. An Indexed space declared up to 256 with 256
// bytes of table clamps index 256 to 255.
TEST(ColorSpaces, ClampOperandsStartWithTheirInitialColorAndSurviveBeingWrittenBack) {
  const struct {
    std::vector<std::string> objects;
    BXAtom family;
    Numbers initial, operands, clamped;
  } cases[] = {
      {{"/DeviceGray"}, atoms::DeviceGray, {0}, {NAN}, {0}},
      {{"[/DeviceCMYK]"}, atoms::DeviceCMYK, {0, 0, 0, 1}, {-1, 2, 0.5, 0}, {0, 1, 0.5, 0}},
      {{"[/CalGray<<" + whitePoint + "/Gamma 2.2>>]"}, atoms::CalGray, {0}, {2}, {1}},
      {{"[/CalRGB<<" + whitePoint + ">>]"}, atoms::CalRGB, {0, 0, 0}, {1, 2, 3}, {1, 1, 1}},
      {{"[/Lab<<" + whitePoint + "/Range[10 50 -60 60]>>]"},
       atoms::Lab,
       {0, 10, 0},
       {50, 70, -70},
       {50, 50, -60}},
      {{"[/Lab<<" + whitePoint + "/Range[-500 500 -200 200]>>]"},
       atoms::Lab,
       {0, 0, 0},
       {0, 400, -150},
       {0, 127, -128}},
      {{"[/ICCBased 11 0 R]", profileStream("/N 3")}, atoms::ICCBased, {0, 0, 0}, {0, 1, 2}, {0, 1, 1}},
      {{"[/ICCBased 11 0 R]", profileStream("/N 1")}, atoms::DeviceGray, {0}, {1}, {1}},
      {{"[/ICCBased 11 0 R]", streamOf("/N 3", "rubbish")},
       atoms::DeviceRGB,
       {0, 0, 0},
       {0, 0, 1},
       {0, 0, 1}},
      {{"[/I/DeviceRGB 1<000000FFFFFF00>]"}, atoms::Indexed, {0}, {7}, {1}},
      {{"[/Indexed/DeviceGray 256 11 0 R]", streamOf("", std::string(256, 'x'))},
       atoms::Indexed,
       {0},
       {256},
       {255}},
      {{"[/Separation/Spot/DeviceRGB " + toRGB + "]"}, atoms::Separation, {1}, {0.5}, {0.5}},
      {{"[/DeviceN[/A/B]/DeviceGray 11 0 R]", twoToGray}, atoms::DeviceN, {1, 1}, {0, 9}, {0, 1}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.objects[0]);
    const ObjectsDoc doc(test.objects);
    const Resource<ColorSpace> space(doc.object());
    EXPECT_EQ(space->Family(), test.family);
    ColorComponents color;
    // A ColorComponents has room for more numbers than most spaces use, so just the leading ones
    // are compared. The capture is by reference, so each call sees what the latest read left in
    // color.
    const auto used = [&] { return Numbers(color.begin(), color.begin() + space->components()); };
    space->InitialColor(color);
    EXPECT_EQ(used(), test.initial);
    space->ReadColor(test.operands, color);
    EXPECT_EQ(used(), test.clamped);
    // No case has five components, so this count is wrong for each of them.
    EXPECT_RAISE(err::wrongColorOperandCount, space->ReadColor(Numbers(5), color));

    // The space goes back to an object in the same document and is read again. Where a fallback
    // was made, it is the fallback that gets written, so the family is compared with test.family
    // and not with the original text.
    const KelObj written = QELColorSpaceToKelObj(doc.kel(), space->space);
    EXPECT_EQ(colorSpaceFamily(written), test.family);
    EXPECT_EQ(KelCSNumComponents(written), space->components());
    EXPECT_EQ(Resource<ColorSpace>(written)->DefaultDecode(), space->DefaultDecode());
    // Family and component count would still match if a gamma, a range or a tint function were
    // lost in writing. Converting the same color through both spaces to RGB brings such a loss to
    // light.
    const CQELColorSpace rgb = deviceColorSpace(3)->space;
    EXPECT_EQ(qel::ConvertOneColor(Resource<ColorSpace>(written)->space, rgb, used(), {}),
              qel::ConvertOneColor(space->space, rgb, used(), {}));
  }
}

// Each case gives the expected error and then the objects from 10 on. Several sit just past a
// limit: an Indexed RGB table up to index 1 needs 2 * 3 = 6 bytes and gets 5, while a surplus byte
// is accepted in the clamping test. "/Alternate 10 0 R" and "[/Pattern 10 0 R]" refer to
// themselves and have to end in an error instead of endless recursion. The Colorants case
// describes colorant A by a Separation named B.
TEST(ColorSpaces, RefuseWhatIsNotValid) {
  expectRefused<Resource<ColorSpace>>({
      {err::wrongOperandType, {"/CalRGB"}},
      {err::badColorSpace, {"[/DeviceRGB 1]"}},
      {err::badColorSpace, {"[/CalCMYK<<>>]"}},
      {err::numberOutOfRange, {"[/CalGray<</WhitePoint[.9505 1.0001 1.089]>>]"}},
      {err::numberOutOfRange, {"[/CalGray<<" + whitePoint + "/Gamma 0>>]"}},
      {err::arrayBounds2, {"[/CalRGB<<" + whitePoint + "/Gamma[1]>>]"}},
      {err::numberOutOfRange, {"[/Lab<<" + whitePoint + "/Range[1 0 0 1]>>]"}},
      {err::numberOutOfRange, {"[/ICCBased 11 0 R]", streamOf("/N 2", "")}},
      {err::badColorSpace, {"[/ICCBased 11 0 R]", streamOf("/N 3/Alternate/DeviceCMYK", "")}},
      {err::badNestedContent, {"[/ICCBased 11 0 R]", streamOf("/N 3/Alternate 10 0 R", "")}},
      {err::badColorSpace, {streamOf("/N 3", "rubbish")}},
      {err::wrongOperandType, {"[/Indexed/DeviceGray -1<>]"}},
      {err::wrongOperandType, {"[/Indexed/DeviceGray 256 11 0 R]", streamOf("", std::string(257, 'x'))}},
      {err::expectedEndOfColorSpace, {"[/Indexed/DeviceRGB 1<0000000000>]"}},
      {err::badColorSpace, {"[/Indexed[/Indexed/DeviceGray 0<00>]0<00>]"}},
      {err::arrayLengthOutOfRange, {"[/Separation/Spot/DeviceRGB]"}},
      {err::wrongOperandType, {"[/Separation/Spot/DeviceCMYK " + toRGB + "]"}},
      {err::badColorSpace, {"[/Separation/Spot/Pattern " + toRGB + "]"}},
      {err::arrayLengthOutOfRange, {"[/DeviceN[]/DeviceRGB " + toRGB + "]"}},
      {err::badColorSpace, {"[/DeviceN[/A]/DeviceRGB " + toRGB + "<</Subtype/NChannel>>]"}},
      {err::wrongOperandType,
       {"[/DeviceN[/A]/DeviceRGB 11 0 R<</Colorants<</A[/Separation/B/DeviceRGB 11 0 R]>>>>]", toRGB}},
      {err::badColorSpace, {"[/Pattern[/Pattern/DeviceGray]]"}},
      {err::badNestedContent, {"[/Pattern 10 0 R]"}},
  });
}

// Full cyan, magenta and yellow count as black even without K, but K at 0.998 alone does not. For
// Indexed spaces the table entry decides: index 2 is FF0000, neither black nor white. Separation
// All at full tint is black although its tint function gives red, and a tint of 0.0005 is near
// enough to 0 to be white.
TEST(ColorSpaces, RecognizeBlackAndWhite) {
  const ObjectsDoc doc({"/DeviceCMYK", "[/Indexed/DeviceRGB 2<000000FFFFFFFF0000>]",
                        "[/Separation/All/DeviceRGB " + toRGB + "]",
                        "[/Separation/Cyan/DeviceRGB " + toRGB + "]"});
  const struct {
    int object;
    Numbers color;
    bool black, white;
  } cases[] = {{10, {1, 1, 1, 0}, true, false}, {10, {0, 0, 0, 0.998f}, false, false},
               {10, {0, 0, 0, 0}, false, true}, {11, {0}, true, false},
               {11, {1}, false, true},          {11, {2}, false, false},
               {12, {1}, true, false},          {13, {1}, false, false},
               {13, {0.0005f}, false, true}};
  for (const auto& test : cases) {
    const Resource<ColorSpace> space(doc.object(test.object));
    EXPECT_EQ(space->IsBlack(test.color.data()), test.black) << test.object;
    EXPECT_EQ(space->IsWhite(test.color.data()), test.white) << test.object;
  }
}

// Object 10 is an Indexed space over two colorants, 11 the tint function they share, and 12 an
// NChannel space.
TEST(ColorSpaces, DuotonesAndNChannelKeepWhatPrintingNeeds) {
  const ObjectsDoc doc(
      {"[/Indexed[/DeviceN[/Spot/None]/DeviceGray 11 0 R]1<00FFFF00>]", twoToGray,
       "[/DeviceN[/Cyan/Spot]/DeviceGray 11 0 R<</Subtype/NChannel/Colorants<</Spot[/Separation/Spot"
       "/DeviceRGB " +
           toRGB +
           "]>>/Process<</ColorSpace/DeviceCMYK/Components[/Cyan/Magenta/Yellow"
           "/Black]>>>>]"});
  const Resource<ColorSpace> indexed(doc.object(10));
  // The cast is to a reference, so it throws if the Indexed space was not made into a DuotoneCS,
  // and the checks below cannot run on a wrong type.
  const auto& duotone = dynamic_cast<const DuotoneCS&>(*indexed);
  // The table holds the pairs (00, FF) and (FF, 00). Dropping the None colorant leaves the Spot
  // bytes 0 and 255.
  EXPECT_EQ(duotone.reducedIndexed->table, (std::vector<uint8_t>{0, 255}));
  // The same pairs through the tint function: (0, 1) gives 0.5, or 128 of 255, and (1, 0) gives
  // 0.25, or 64.
  EXPECT_EQ(duotone.alternateIndexed->table, (std::vector<uint8_t>{128, 64}));

  const CQELColorSpace channels = Resource<ColorSpace>(doc.object(12))->space;
  EXPECT_EQ(channels->channels.size(), 2u);
  EXPECT_EQ(channels->base->family, qel::ColorSpace::gray);
  EXPECT_EQ(channels->tint, Resource<Function>(doc.object(11))->function);
}

TEST(ColorSettings, WorkingSpacesTakeOnlyProfilesOfTheirFamily) {
  // The preferences outlive the test, so the RGB space and black point compensation are put back
  // on every way out of the scope, including an exception.
  const auto restore = onExit([] {
    PDPrefSetWorkingRGB_UMV(reinterpret_cast<BRProfile>(GetMonitorProfile().get()));
    PDPrefSetBlackPointCompensation(1);
    PDClearCaches();
  });
  const CUMVProfile other = profileFromCode(fourCharacters("rRGB"));
  const std::vector<uint8_t>& data = other->data();
  const int32_t length = static_cast<int32_t>(data.size());
  const auto working = [](int32_t selector) { return PDAcquireColorSettings()->GetWorkingSpace(selector); };
  // An RGB profile is refused as the CMYK space, and the space in use stays a CMYK one.
  EXPECT_EQ(PDPrefSetWorkingCMYK(data.data(), length), umvBadProfile);
  EXPECT_EQ(working(workingCMYK)->family, qel::ColorSpace::cmyk);
  // Null data with a length is an error, while null with length 0 means going back to the default.
  EXPECT_RAISE(err::badParameter, PDPrefSetWorkingRGB(nullptr, 1));
  EXPECT_EQ(PDPrefSetWorkingRGB(nullptr, 0), 0u);
  EXPECT_TRUE(PDPrefGetUseDefaultWorkingSpace(3));
  EXPECT_EQ(PDPrefSetWorkingRGB(data.data(), length), 0u);
  EXPECT_FALSE(PDPrefGetUseDefaultWorkingSpace(3));
  EXPECT_TRUE(working(workingRGB)->profile->equals(*other));
  EXPECT_EQ(PDPrefSetWorkingRGB(nullptr, 0), 0u);
  EXPECT_EQ(working(workingRGB)->profile, mainMonitorProfile());
  // The profile is set once more so that the monitor's is not in use already. Otherwise the check
  // after BRSetWorkingSpace would pass even if that call did nothing.
  EXPECT_EQ(PDPrefSetWorkingRGB(data.data(), length), 0u);

  EXPECT_EQ(BRSetWorkingSpace(3, "x"), umvGeneralError);
  // The prefix selects the monitor profile; the rest of the name need not match a real monitor.
  EXPECT_EQ(BRSetWorkingSpace(workingRGB, "Monitor RGB - any"), 0u);
  EXPECT_EQ(working(workingRGB)->profile, mainMonitorProfile());
  EXPECT_TRUE(
      PDAcquireColorSettings()->GetWorkingSpaceDescription(workingRGB, true).starts_with("Monitor RGB - "));

  PDPrefSetBlackPointCompensation(0);
  PDPrefSetUseOutputIntents(false);
  PDClearCaches();
  EXPECT_FALSE(PDAcquireColorSettings()->GetBlackPointCompensation());
  EXPECT_TRUE(PDPrefGetUseOutputIntents());
}

// In flat two primaries coincide, so the three span no area; dark has a white without luminance.
// Both are refused, and the record accepted before them must still be the one in force.
TEST(ColorSettings, KeepOnlyAPossibleCalibration) {
  const PDColorCalRec sound = {{20493, 21561}, {41943, 21627}, {19661, 39322}, {9830, 3932},
                               144179,         144179,         144179};
  PDColorCalRec flat = sound, dark = sound, kept;
  flat.red = flat.green;
  dark.white.y = 0;
  EXPECT_TRUE(PDPrefSetColorCal(&sound));
  EXPECT_FALSE(PDPrefSetColorCal(&flat));
  EXPECT_FALSE(PDPrefSetColorCal(&dark));
  // An assertion, because kept has no contents to compare unless the call fills it.
  ASSERT_TRUE(PDPrefGetColorCal(&kept));
  EXPECT_EQ(std::memcmp(&kept, &sound, sizeof kept), 0);
}

TEST(SeparationImages, ShowHideAndFoldPlates) {
  const CQELColorSpace cmyk = deviceColorSpace(4)->space;
  std::vector<CQELColorSpace> spots;
  for (const char* name : {"All", "Gold", "Gold", "Teal", "Rose"})
    spots.push_back(QELNewSeparationColorSpace(name, cmyk, {0, 0, 1, 0}, true, 0));
  // The five spots make four images: the process colors, Gold once despite its two entries, Teal
  // and Rose. All gets no image of its own.
  EXPECT_EQ(IPNewCompositeBitmap({0, 0, 2, 2}, spots, cmyk).images.size(), 4u);
  // A rectangle of height 0 yields no images at all.
  EXPECT_TRUE(IPNewCompositeBitmap({0, 0, 2, 0}, spots, cmyk).images.empty());

  PlateDescriptor plates[] = {{atomFromText("Black"), true, PlateDescriptor::hidden},
                              {atomFromText("Teal"), false, PlateDescriptor::folded},
                              {atomFromText("Gold"), false, PlateDescriptor::shown}};
  SeparationImages made = IPMakeSeparationImages({0, 0, 2, 2}, spots, cmyk, plates);
  // The index counts in plates, where Gold is the one shown. The folded Teal gets no image, which
  // leaves the process colors, Gold and Rose.
  EXPECT_EQ(made.singlePlate, 2);
  ASSERT_EQ(made.images.size(), 3u);
  // A plate shown alone is drawn in gray instead of its own color.
  EXPECT_EQ(made.images[1]->parts.space->base->family, qel::ColorSpace::gray);
  // Rose is not among the plates and counts as hidden: a decode of 0 to 0 turns every sample into
  // no ink.
  EXPECT_EQ(made.images[2]->parts.decode, (std::vector<qel::Interval>{{0, 0}}));

  plates[0].state = PlateDescriptor::shown;
  made = IPMakeSeparationImages({0, 0, 2, 2}, spots, cmyk, plates);
  // With Black shown too there is no single plate, hence -1. In the process image just the fourth
  // component keeps its range of 0 to 1.
  EXPECT_EQ(made.singlePlate, -1);
  EXPECT_EQ(made.images[0]->parts.decode, (std::vector<qel::Interval>{{0, 0}, {0, 0}, {0, 0}, {0, 1}}));
}

// Both names lead to the same stream, whose /N 1 contradicts its RGB profile. The second use must
// find the earlier result, so the fault is reported once and not twice.
TEST(ColorSpaces, ReadAnUnusableProfileOnlyOnce) {
  DrawnPage page("/A cs /B cs", "/ColorSpace<</A[/ICCBased 11 0 R]/B[/ICCBased 11 0 R]>>",
                 {profileStream("/N 1")});
  page.draw();
  EXPECT_EQ(page.faults, std::vector{err::badColorSpace});
}

TEST(ColorSpaces, OfManyPagesStayWithinTheCache) {
  constexpr int count = 1500;
  // 24 MiB over 1500 spaces is about 16.7 KB each; keeping more than that for every one of them
  // fails the test.
  constexpr size_t most = 24 << 20;
  const ObjectsDoc doc(std::vector<std::string>(count, "[/CalRGB<<" + whitePoint + "/Gamma[2.2 2.2 2.2]>>]"));
  // Taken after the document is built, so its own objects are not counted. Each Resource in the
  // loop is released at the end of its statement, so what remains is what the library holds on to.
  const size_t before = mallinfo2().uordblks;
  for (int i = 0; i < count; ++i) Resource<ColorSpace>(doc.object(10 + i));
  EXPECT_LT(mallinfo2().uordblks, before + most);
}

// Object 10 has 11 as its alternate, which in turn has an Indexed space over 12. The alternate
// must come out as plain DeviceGray, so that following it takes one step however long the chain in
// the file is.
TEST(ColorSpaces, FormNoChainsOfAlternates) {
  const std::vector<uint8_t>& icc = color::Profile::sGray()->data();
  const std::string profile(icc.begin(), icc.end());
  const ObjectsDoc doc({streamOf("/N 1/Alternate[/ICCBased 11 0 R]", profile),
                        streamOf("/N 1/Alternate[/Indexed[/ICCBased 12 0 R]0<00>]", profile),
                        streamOf("/N 1", profile)});
  const Resource<ColorSpace> space(doc.object());
  // The static_cast below is valid for this family alone, so the test has to stop here otherwise.
  ASSERT_EQ(space->Family(), atoms::ICCBased);
  EXPECT_EQ(static_cast<const ICCBasedCS&>(*space).alternate->Family(), atoms::DeviceGray);
}

// The null in DecodeParms holds the place of ASCIIHexDecode and must survive, or the Columns entry
// would move to the wrong filter. The bytes 1, 2, 3 are not hexadecimal digits, so reading 1 and 2
// back also shows that they were encoded on the way in.
TEST(FilterLists, GoFromOneStreamToAnother) {
  const ObjectsDoc doc(
      {streamOf("/Filter[/ASCIIHexDecode/FlateDecode]/DecodeParms[null<</Columns 1>>]", "")});
  const uint8_t bytes[] = {1, 2, 3};
  const KelObj stream = QELBytesToKelStream(doc.kel(), bytes, GetFilterList(doc.object()), true);
  EXPECT_EQ(KelArrayLength(KelDictGet(stream, atoms::DecodeParms)), 2);
  EXPECT_EQ(ReadDecodedData(stream, 2), (Vector<uint8_t>{1, 2}));
}

}  // namespace
}  // namespace tovk
