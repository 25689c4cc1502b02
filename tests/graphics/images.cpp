/*
 * Draws images through the interpreter and compares pixels and reported errors with values worked
 * out beforehand. Most tests build a page from object strings, with the image as number 11, draw
 * it on 20 by 20 pixels and probe a few of these. Others look behind the drawing: at the cache
 * entry that a second drawing fills, at the producer that hands out bands or stored data, and at
 * the choice of an alternate image. Preferences and the function table are shared by the whole
 * process, so the tests that change them put them back.
 */
#include <gtest/gtest.h>

#include "document/globals.h"
#include "filters/image_filters.h"
#include "frame/built_in_tables.h"
#include "graphics/images/image_cache.h"
#include "image_page.h"
#include "support/streams/kinds.h"
#include "tovk/pd/alternate_images.h"

namespace tovk {
namespace {

using namespace std::string_literals;

const std::string gray8 = "/ColorSpace/DeviceGray/BitsPerComponent 8",
                  rgb8 = "/ColorSpace/DeviceRGB/BitsPerComponent 8";

/* Two samples side by side. */
std::string pairOf(const std::string& entries, const std::string& hex) {
  // The > ends the hex data, in which blanks do not count. Stretched over the page, the left
  // sample covers columns 0 to 9 and the right one columns 10 to 19.
  return imageOf("/Width 2/Height 1/Filter/ASCIIHexDecode" + entries, hex + ">");
}
std::string redAndBlue(const std::string& entries = "") { return pairOf(rgb8 + entries, "FF0000 0000FF"); }

/* Large enough for several bands; it grows lighter to the right and downward. */
std::string ramp(int rows = 600, const std::string& entries = "") {
  std::string data;
  for (int y = 0; y < rows; ++y)
    for (int x = 0; x < 500; ++x) data += static_cast<char>(x / 5 + y / 4);
  // The height stays 600 whatever `rows` is, so ramp(300) has a header that promises twice its
  // data. The largest sample is 499 / 5 + 599 / 4 = 99 + 149 = 248, which still fits into a byte.
  return imageOf("/Width 500/Height 600" + gray8 + entries, data);
}

std::string jpegOfRedAndBlue() {
  DCTParams params;
  params.width = 32;
  params.height = 16;
  params.components = 3;
  Vector<uint8_t> coded;
  const IOStm encoder = DCTEncodeFilterNew(BXVectorWriteStmNew(coded), true, params);
  // The length is given because the pixels contain zero bytes. The colors meet at column 16, on
  // the border of two blocks of 8, so neither bleeds into the other.
  for (int i = 0; i < 32 * 16; ++i) encoder->Write(i % 32 < 16 ? "\xFF\0\0" : "\0\0\xFF", 3);
  encoder->Finish();
  return {coded.begin(), coded.end()};
}

TEST(Images, ShowTheirSamplesThroughTheirMasks) {
  // Object 12 is the second one of a case, here `grayGroup`.
  const std::string halfMask = "/ExtGState<</G<</SMask<</S/Luminosity/G 12 0 R>>>>>>";
  // Filling the unit square is enough, because /G gs runs under the matrix that stretches this
  // square over the page. The gray of .5 becomes an opacity of one half.
  const std::string grayGroup =
      streamOf("/Subtype/Form/BBox[0 0 1 1]/Group<</S/Transparency/CS/DeviceGray>>", ".5 g 0 0 1 1 re f");
  // Some of the values: in `Decode` the samples 01 and 11 are 1/3 and 1, turned round to 2/3 and
  // 0, thus 0xAA and black. In `Indexed` the sample 15 is beyond the last index and counts as 1,
  // blue. In `color key of 16 bits` the range is 0x8000 to 0x80FF, so 0x8001 is left out and
  // 0x0080 is painted.
  const struct {
    const char* name;
    std::vector<std::string> objects;
    // Expected at (2, 10) and (17, 10). Masks mix with the white page: in `its own soft mask` the
    // sample 0x80 is both color and opacity, about .5 x .5 + .5 x 1 = .75, thus 0xBF. In `matte`
    // the mask 0x7F is turned round to about .5; the stored 0x80 divided by this is full red,
    // which then shows as 0xFF7F7F.
    uint32_t left, right;
    // Compared as a whole, so the number and order of the errors count too; `its own Mask` expects
    // the same one twice.
    std::vector<BXErrorCode> faults = {};
    std::string content = "/I Do", resources = "";
  } cases[] = {
      {"RGB", {redAndBlue()}, red, blue},
      {"mirrored", {redAndBlue()}, blue, red, {}, "-1 0 0 1 1 0 cm /I Do"},
      {"on its side",
       {imageOf("/Width 1/Height 2" + gray8, "\x40\x80")},
       0x404040,
       0x808080,
       {},
       "0 1 -1 0 1 0 cm /I Do"},
      {"Decode", {pairOf("/ColorSpace/DeviceGray/BitsPerComponent 2/Decode[1 0]", "70")}, 0xAAAAAA, black},
      {"Indexed",
       {pairOf("/ColorSpace[/Indexed/DeviceRGB 1<FF00000000FF>]/BitsPerComponent 4", "1F")},
       blue,
       blue},
      {"16 bits", {pairOf("/ColorSpace/DeviceGray/BitsPerComponent 16", "80FF 20FF")}, 0x808080, 0x202020},
      {"stencil", {pairOf("/ImageMask true", "40")}, red, white, {}, "1 0 0 rg /I Do"},
      {"stencil turned round", {pairOf("/ImageMask true/Decode[1 0]", "40")}, white, black},
      {"stencil under a soft mask",
       {pairOf("/ImageMask true", "40"), grayGroup},
       0x7F7F7F,
       white,
       {},
       "/G gs /I Do",
       halfMask},
      {"color key", {redAndBlue("/Mask[250 255 0 0 0 0]")}, white, blue},
      {"color key of 16 bits",
       {pairOf("/ColorSpace/DeviceGray/BitsPerComponent 16/Mask[32768 33023]", "8001 0080")},
       white,
       black},
      {"explicit mask", {redAndBlue("/Mask 12 0 R"), pairOf("/ImageMask true", "80")}, white, blue},
      {"a gray image as Mask", {redAndBlue("/Mask 12 0 R"), pairOf(gray8, "FF 00")}, red, white},
      {"soft mask before Mask",
       {redAndBlue("/Mask[0 255 0 255 0 255]/SMask 12 0 R"), pairOf(gray8, "80 FF")},
       0xFF7F7F,
       blue},
      {"soft mask of 16 bits, its space indirect",
       {redAndBlue("/SMask 12 0 R"), pairOf("/ColorSpace 13 0 R/BitsPerComponent 16", "00FF FF00"),
        "/DeviceGray"},
       white,
       blue},
      {"16 bits with a gamma of 1 keep their shadows",
       {pairOf("/ColorSpace[/CalGray<</WhitePoint[.9642 1 .8249]>>]/BitsPerComponent 16", "00FF 8000")},
       0x0D0D0D,
       0xBCBCBC},
      {"and so do those of RGB",
       {pairOf("/ColorSpace[/CalRGB<</WhitePoint[.9505 1 1.089]/Matrix[.4124 .2126 .0193 .3576 .7152 .1192 "
               ".1805 .0722 .9505]>>]/BitsPerComponent 16",
               "00FF00FF00FF 800000000000")},
       0x0D0D0D,
       0xBC0000},
      {"a matte in a palette",
       {pairOf("/ColorSpace[/Indexed/DeviceRGB 1<800000 0000FF>]/BitsPerComponent 8/SMask 12 0 R", "00 01"),
        pairOf(gray8 + "/Matte[0 0 0]", "80 FF")},
       0xFF7F7F,
       blue},
      {"a matte in a spot color",
       {pairOf("/ColorSpace[/Separation/Red/DeviceRGB 13 0 R]/BitsPerComponent 8/SMask 12 0 R", "80 FF"),
        pairOf(gray8 + "/Matte[0]", "80 FF"), "<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 0 0]>>"},
       0xFF7F7F,
       red},
      {"matte",
       {pairOf(rgb8 + "/SMask 12 0 R", "800000 0000FF"),
        pairOf(gray8 + "/Matte[0 0 0]/Decode[1 0]", "7F 00")},
       0xFF7F7F,
       blue},
      {"inline", {"null"}, blue, red, {}, "BI /W 2/H 1/BPC 1/CS[/I/RGB 1<FF00000000FF>]/F/AHx ID 80> EI"},
      {"inline, 16 bits", {"null"}, 0x808080, 0x202020, {}, "BI /W 2/H 1/BPC 16/CS/G/F/AHx ID 80FF20FF> EI"},
      {"inline, a named space",
       {"null"},
       red,
       blue,
       {},
       "BI /W 2/H 1/BPC 8/CS/C/F/AHx ID FF00000000FF> EI",
       "/ColorSpace<</C/DeviceRGB>>"},

      {"a few bytes short", {pairOf(rgb8, "0000FF FF")}, blue, red, {err::badImage}},
      {"inline and short",
       {"null"},
       white,
       black,
       {err::imageDataShort},
       "BI /W 2/H 1/BPC 8/CS/G/F/AHx ID FF> EI"},
      {"short Decode", {redAndBlue("/Decode[1 0]")}, red, blue, {err::badDecode}},
      {"its own Mask", {redAndBlue("/Mask 11 0 R")}, red, white, {err::badImage, err::badImage}},
      {"abbreviated keys",
       {imageOf("/W 2/H 1/BPC 8/CS/G/D[1 0]", "\xFF\x7F")},
       black,
       0x808080,
       {err::wrongOperandType}},
      {"a color key beyond the samples", {redAndBlue("/Mask[250 300 -1 0 -1 0]")}, white, blue},
      {"a stencil with another Decode",
       {pairOf("/ImageMask true/Decode[255 0]", "40")},
       white,
       black,
       {err::badDecode}},
      {"a soft mask in RGB",
       {redAndBlue("/SMask 12 0 R"), pairOf(rgb8, "000000 FFFFFF")},
       white,
       blue,
       {err::badImage}},
      {"a soft mask without a space",
       {redAndBlue("/SMask 12 0 R"), pairOf("/BitsPerComponent 8", "00 FF")},
       white,
       blue,
       {err::badImage}},
      {"a small stencil without most of its rows",
       {imageOf("/Width 80/Height 80/ImageMask true", std::string(100, 0))},
       white,
       white,
       {err::badImage}},
      {"its own soft mask", {pairOf(gray8 + "/SMask 11 0 R", "00 80")}, white, 0xBFBFBF, {err::badImage}},
      {"a matte of four values",
       {redAndBlue("/SMask 12 0 R"), pairOf(gray8 + "/Matte[0 0 0 0]", "00 FF")},
       white,
       blue,
       {err::badImage}},
      {"a huge size without data",
       {imageOf("/Width 40000/Height 40000/ImageMask true", "")},
       white,
       white,
       {err::imageDataShort}},
      {"only the image is lost", {pairOf("", "00 00")}, black, white, {err::badImage}, "/I Do 0 0 .5 1 re f"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    // A new page for each case starts with an empty list of errors.
    ImagePage page(test.objects, test.content, test.resources);
    page.draw();
    EXPECT_EQ(page.faults, test.faults);
    page.expectNear(2, 10, test.left);
    page.expectNear(17, 10, test.right);
  }
}

// Here the objects count from 10, so /SMask 11 0 R means the second one. The image of 65536 by
// 65536 has 2^32 pixels, one more than 32 bits can count to.
TEST(Images, RefuseDictionariesThatMakeNoPicture) {
  expectRefused<Resource<ImageXObject>>({
      {err::numberTooSmall, {imageOf("/Width 0/Height 1" + gray8, "")}},
      {err::expectedNumber, {imageOf("/Height 1" + gray8, "")}},
      {err::badImage, {imageOf("/Width 65536/Height 65536" + rgb8, "")}},
      {err::badImage, {pairOf("/ColorSpace/DeviceGray/BitsPerComponent 3", "00")}},
      {err::badImage, {pairOf("/ColorSpace/Pattern/BitsPerComponent 8", "0000")}},
      {err::badImage, {pairOf("/ImageMask true/BitsPerComponent 8", "00")}},
      {err::badDecode, {pairOf("/ImageMask true/Decode[0 .5]", "00")}},
      {err::badImage, {redAndBlue("/Mask[0 1 2 3 4]")}},
      {err::badImage, {redAndBlue("/SMaskInData 1")}},
      {err::badImage, {redAndBlue("/SMask 11 0 R"), redAndBlue()}},
      {err::badImage, {redAndBlue("/SMask 11 0 R"), pairOf(gray8 + "/Matte[0 0 1.5]", "0000")}},
  });
}

// The dictionary says 20 by 20, the data 32 by 16. If the dictionary counted, there would be no
// data for rows 16 to 19; probing rows 0 and 19 shows that the picture fills its place.
TEST(Images, FollowTheHeaderOfJPEGData) {
  ImagePage page({imageOf("/Width 20/Height 20/Filter/DCTDecode" + rgb8, jpegOfRedAndBlue())});
  page.draw();
  for (const int y : {0, 19}) {
    // The tolerance is wider because JPEG does not keep the values exactly.
    page.expectNear(2, y, red, 6);
    page.expectNear(17, y, blue, 6);
  }
  ImagePage indexed({imageOf("/Width 32/Height 16/Filter/DCTDecode/ColorSpace[/Indexed/DeviceGray 1<4080>]",
                             jpegOfRedAndBlue())});
  indexed.draw();
  // Data of three components does not suit a palette, which takes one. The image still appears, in
  // the last color of the palette, and one error is reported.
  indexed.expectNear(2, 10, 0x808080);
  EXPECT_EQ(indexed.faults, std::vector{err::badImage});
}

TEST(Images, TakeTheirDepthFromAFilterThatFixesIt) {
  /* Group 4 data of one white row, which BlackIs1 turns into zeros. */
  const std::string filters = "[/AHx/CCF]", parms = "[null<</K -1/Columns 16/BlackIs1 true>>]",
                    row = "80080080>";
  // Neither entry gives the depth of the data, 1 bit. At 8 bits the row would need 16 bytes, but
  // it decodes to 2.
  for (const char* depth : {"", "/BitsPerComponent 8"}) {
    const std::string entries = "/Width 16/Height 1/ColorSpace/DeviceGray" + std::string(depth);
    ImagePage xobject({imageOf(entries + "/Filter" + filters + "/DecodeParms" + parms, row)});
    // The content draws the inline image; object 11 exists but is not named by it.
    ImagePage inlined({imageOf("", "")},
                      "BI " + entries + "/F" + filters + "/DP" + parms + " ID " + row + " EI");
    for (ImagePage* page : {&xobject, &inlined}) {
      page->draw();
      EXPECT_TRUE(page->faults.empty());
      page->expectNear(10, 10, black);
    }
  }
}

TEST(Images, MakeUpForGapsInAJPEGHeader) {
  /* One gray block: no height, no Huffman tables, and a quantizer of 0. Its first coefficient is 63 x 8. */
  const std::string jpeg = "FFD8 FFDB0043 00 08" + std::string(2 * 63, '0') +
                           "FFC0000B 08 0000 0008 01 011100 FFDA0008 01 0100 003F00 EFEB FFD9>";
  ImagePage page({imageOf("/Width 8/Height 8/Filter[/ASCIIHexDecode/DCTDecode]" + gray8, jpeg)});
  page.draw();
  EXPECT_TRUE(page.faults.empty());
  // The inverse transform divides the coefficient 504 by 8, which gives 63, and JPEG adds 128: 191
  // is 0xBF.
  page.expectNear(10, 10, 0xBFBFBF);
}

TEST(Images, AreTheSameStreamedCachedAndInTiles) {
  ImagePage page({ramp()}, ".9 0 0 .9 .033 .071 cm /I Do");
  // Looks the entry up by the parameters of the image. The entry must exist, so this is called
  // after a first drawing.
  auto keptBytes = [&] {
    return ImageCacheFindItem(Resource<ImageXObject>(page.doc.object(11))->GetParams())->curBytes;
  };
  page.draw();
  // The first drawing streams the image and keeps no samples; the later ones do.
  EXPECT_EQ(keptBytes(), 0u);
  // The middle of pixel 10 falls on sample column 276 and row 331, and 276 / 5 + 331 / 4 = 55 + 82
  // = 137, which is 0x89.
  page.expectNear(10, 10, 0x898989); /* 10.5 of its 19 pixels each way */
  // A copy, because the next draw() replaces the bitmap.
  uint32_t whole[20][20];
  for (int y = 0; y < 20; ++y)
    for (int x = 0; x < 20; ++x) whole[y][x] = page.at(x, y);

  for (const qel::IntRect part : {qel::IntRect{3, 2, 9, 5}, {11, 13, 20, 20}, {0, 0, 20, 20}}) {
    page.draw(part);
    EXPECT_GT(keptBytes(), 0u);
    for (int y = part.y0; y < part.y1; ++y)
      for (int x = part.x0; x < part.x1; ++x) ASSERT_EQ(page.at(x, y), whole[y][x]) << x << ", " << y;
  }
  while (BXMemoryPurgeRound(1 << 20)) continue;
  // The purge takes the samples but leaves the entry, which can still be found.
  EXPECT_EQ(keptBytes(), 0u);
  EXPECT_TRUE(page.faults.empty());
}

/* Their edges are not smoothed. A tile that holds only the tip of a corner must not paint more of it. */
TEST(Images, HaveTheSameEdgesInTilesWhenTurned) {
  ImagePage page({ramp()}, ".7 .31 -.31 .7 .3 .02 cm /I Do");
  page.draw();
  uint32_t whole[20][20];
  for (int y = 0; y < 20; ++y)
    for (int x = 0; x < 20; ++x) whole[y][x] = page.at(x, y);
  // A hundred tiles of 2 by 2 pixels, so small that a corner of the image can be all that one of
  // them holds.
  for (int top = 0; top < 20; top += 2)
    for (int left = 0; left < 20; left += 2) {
      page.draw({left, top, left + 2, top + 2});
      for (int y = top; y < top + 2; ++y)
        for (int x = left; x < left + 2; ++x) ASSERT_EQ(page.at(x, y), whole[y][x]) << x << ", " << y;
    }
}

TEST(Images, ShowTheRowsThatThereAre) {
  ImagePage page({ramp(300)});
  // Drawn repeatedly, because later drawings can take another way than the first; the missing rows
  // must be reported each time.
  for (int time = 0; time < 3; ++time) page.draw();
  EXPECT_EQ(page.faults, std::vector<BXErrorCode>(3, err::imageDataShort));
  // Pixel row 9 is the last one with data: sample 12 of row 285 is 12 / 5 + 285 / 4 = 2 + 71 = 73,
  // or 0x49. Pixel row 10 would begin at sample row 300.
  page.expectNear(0, 9, 0x494949);
  page.expectNear(0, 10, white);
}

/* Its colors and its opacities are read side by side, through one entry of the cache. */
TEST(Images, CanBeTheirOwnSoftMaskWithAMatte) {
  ImagePage page({ramp(600, "/SMask 11 0 R/Matte[1]")});
  page.draw();
  // If v is the stored sample, the matte of 1 makes the color 1 + (v - 1) / v, and with the
  // opacity v this shows on white as v again. In the last pixel v is 487 / 5 + 585 / 4 = 97 + 146
  // = 243, or 0xF3.
  page.expectNear(19, 19, 0xF3F3F3);
}

TEST(Images, BecomePlaceholders) {
  ImagePage page({ramp()});
  // Holds for this drawing alone, since each draw() makes a new machine.
  page.draw({0, 0, 20, 20}, [](IPMachine& machine) { machine.drawingContext.imagePlaceholders = true; });
  page.expectNear(19, 19, black);
  PDGetGlobals()->preferences.largeImages = false;
  page.draw();
  // The preference belongs to the process and must be on again for the tests that follow.
  PDGetGlobals()->preferences.largeImages = true;
  page.expectNear(19, 19, 0x808080);
}

/* The client may draw the same image while it is asked. */
TEST(Images, StopBetweenBandsWhenCancelledAndGoOnNextTime) {
  ImagePage page({ramp()});
  const Resource<ImageXObject> image(page.doc.object(11));
  auto& producer = static_cast<KelImageProducer&>(*image->image->parts.producer);
  int asked = 0, missing = 0;
  ImageReader reader = {[&] {
    page.draw();
    page.expectNear(19, 19, 0xF3F3F3);
    // Answers no the first time and yes the second, so that reading starts but does not reach the
    // end. Before each answer the whole page is drawn with the same producer.
    return ++asked > 1;
  }};
  producer.reader = &reader;
  qel::IntRect covered;
  qel::InstantiateImage(image->image, {}, covered, &missing);
  // Some rows were read and some were not.
  EXPECT_TRUE(missing > 0 && missing < 600) << missing;
  EXPECT_EQ(reader.lastError, 0u);
  // The nested drawings must have put this reader back. It is taken out here because it is a local
  // variable, to which the producer would go on pointing.
  EXPECT_EQ(std::exchange(producer.reader, nullptr), &reader);
  page.draw();
  page.expectNear(19, 19, 0xF3F3F3);
  EXPECT_FALSE(producer.reader);
}

TEST(Images, OfferTheirStoredData) {
  const std::string stored = "81 00 80>";
  const ObjectsDoc doc({imageOf(
      "/Width 100/Height 50/Filter[/ASCIIHexDecode/RunLengthDecode]/DecodeParms[null<</K 7>>]" + gray8,
      stored)});
  qel::ImageProducer& producer = *Resource<ImageXObject>(doc.object())->image->parts.producer;
  TAVRef<VYSDict> params;
  // These calls return an error, so false means success.
  ASSERT_FALSE(producer.GetExistingCompressionParams(params));
  // An entry of another type makes the cast to a reference throw, which fails the test.
  auto number = [](const CVYSObject& dict, const char* key) {
    return dynamic_cast<VYSNumber&>(*IsVYSDict(dict)->Get(key)).value;
  };
  EXPECT_EQ(number(params->Get("Bounds"), "yMax"), 50);
  EXPECT_EQ(dynamic_cast<VYSString&>(*IsVYSArray(params->Get("Filter"))->items.at(1)).value,
            "RunLengthDecode");
  EXPECT_EQ(number(IsVYSArray(params->Get("DecodeParms"))->items.at(1), "K"), 7);

  TAVRef<TAVSimpleStream> stream;
  ASSERT_FALSE(producer.GetExistingCompressionStream(stream));
  char bytes[32];
  size_t count = 0;
  ASSERT_FALSE(stream->Read(count, bytes, sizeof bytes));
  // The bytes come back as stored, with the blanks and the > of the hex filter; neither filter has
  // been applied.
  EXPECT_EQ(std::string(bytes, count), stored);
}

/* A plug-in's choice: the first alternate, in the left half of the image's place. */
KelObj selectAndShrink(KelObj image, BXBool, uint32_t, BXBool* baseUsed, void* context) {
  BXFixedRect clip;
  BXFixedMatrix matrix, toDevice;
  PDImageSelGetGeoAttr(context, &clip, &matrix, &toDevice);
  // The bitmap counts rows downward, so the vertical scale changes its sign on the way to the
  // device.
  EXPECT_EQ(toDevice.d, -matrix.d);
  BXBool isValid = false;
  uint32_t bitsPerPixel = 0;
  BXAtom device = BXAtomNull;
  PDImageSelGetDeviceAttr(context, &isValid, &bitsPerPixel, &device);
  EXPECT_EQ(atomText(device), "Display");
  EXPECT_EQ(bitsPerPixel, 24u);
  // At half the width the two samples take columns 0 to 4 and 5 to 9, and the rest of the page
  // stays white.
  matrix.a /= 2;
  PDImageSelAdjustMatrix(context, matrix);
  *baseUsed = false;
  return KelDictGet(KelArrayGet(KelDictGet(image, atoms::Alternates), 0), atoms::Image);
}

TEST(Images, CanBeChosenAndPlacedByAPlugIn) {
  const HFT table = BXGetHFTByNameAndVersion(atomFromText("PDModel"), 0x70000);
  const auto selector = static_cast<int32_t>(PDModelSelector::selectAlternateImage);
  const auto procedure = reinterpret_cast<BXProcedure>(selectAndShrink);
  HFTReplaceEntry(table, selector, procedure, kHFTEntryReplaceable);
  ImagePage page({redAndBlue("/Alternates[<</Image 12 0 R>>]"), pairOf(gray8, "00 80")});
  page.draw();
  // The table is shared by the whole process, so the entry is put back right after the drawing,
  // before the pixels are checked.
  HFTUnreplaceEntry(table, selector, procedure);
  page.expectNear(2, 10, black);
  page.expectNear(8, 10, 0x808080);
  page.expectNear(17, 10, white);
}

TEST(Images, ReachAPlainPrinterInStripsWhenTheyLieOnTheirSide) {
  struct Printer : graphics::StatePort {
    Type GetPortType() const override { return plainPrinter; }
    void Fill() override { ++fills; }
    int fills = 0;
  };
  // Upright, the image goes out in one fill; turned by 90 degrees, in three. Its data is empty, as
  // just the fills are counted.
  for (const auto& [matrix, fills] : {std::pair("1 0 0 1 0 0", 1), std::pair("0 1 -1 0 1 0", 3)}) {
    const ImagePage page({imageOf("/Width 1000/Height 1000" + gray8, "")}, std::string(matrix) + " cm /I Do");
    const auto printer = TAVMake<Printer>();
    IPMachine machine(IPParser::make(page.doc.page()), DrawingContext(printer));
    machine.settings.printing = true;
    machine.Draw();
    EXPECT_EQ(printer->fills, fills);
  }
}

TEST(Images, HaveAlternatesForPrinting) {
  // Objects count from 10: that is the base image, and 11 is its alternate. An entry with false is
  // passed over. The number 1 in place of true leads to the base, even though a proper alternate
  // follows, and so does an image that is a mere dictionary.
  const struct {
    std::string alternates;
    bool printing, usesBase;
  } cases[] = {
      {"[<</Image 10 0 R/DefaultForPrinting false>><</Image 11 0 R/DefaultForPrinting true>>]", true, false},
      {"[<</Image 11 0 R/DefaultForPrinting true>>]", false, true},
      {"[<</Image 11 0 R/DefaultForPrinting 1>><</Image 11 0 R/DefaultForPrinting true>>]", true, true},
      {"[<</Image<</Subtype/Image>>/DefaultForPrinting true>>]", true, true}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.alternates);
    const ObjectsDoc doc({redAndBlue("/Alternates" + test.alternates), redAndBlue()});
    // Neither true nor false, so that a call that leaves it alone is noticed.
    BXBool baseUsed = 7;
    EXPECT_EQ(KelObjGetID(PDImageSelectAlternate(doc.object(), test.printing, 0, &baseUsed, nullptr)),
              test.usesBase ? 10 : 11);
    EXPECT_EQ(baseUsed, test.usesBase);
  }
}

}  // namespace
}  // namespace tovk
