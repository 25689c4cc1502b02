#include "frame/bindings/qel.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "frame/bindings/qel_records.h"
#include "frame/bindings/umv.h"
#include "tovk/br.h"

using namespace tovk;

namespace {

TEST(GraphicsBindings, MakeObjectsByName) {
  const CQELColorSpace gray = QELNewBaseColorSpace(qel::ColorSpace::gray, 0);
  ASSERT_TRUE(gray);
  const CQELRasterPort port = QELNewImagePort(QELNewImage({.space = gray, .bounds = {0, 0, 4, 4}}));
  ASSERT_TRUE(port);
  port->Erase();
  port->SetColorServer(QELNewConstantServer(gray, {0.2f}), {}, false);
  port->Rectangle(0, 0, 2, 2);
  port->Fill();
  // The gray server's 0.2 becomes 0.2 * 255 = 51 inside the 2 by 2 rectangle, while the far corner
  // keeps the 255 that Erase left.
  EXPECT_EQ(port->GetImage(0)->row(0)[0], 51);
  EXPECT_EQ(port->GetImage(0)->row(3)[3], 255);
  EXPECT_FALSE(port->GetImage(1));

  // The port is held by its base type here, so the casts below must go by the port's real type and
  // give an empty result on a mismatch.
  const CQELPort any = port;
  EXPECT_TRUE(QELPortAs<qel::RasterPort>(any));
  EXPECT_FALSE(QELPortAs<qel::FlatteningPort>(any));
  EXPECT_EQ(QELNewNullPort()->GetPortType(), qel::Port::null);
}

TEST(GraphicsBindings, AnswerNothingWhenRefusedOrMissing) {
  EXPECT_FALSE(QELNewBaseColorSpace(qel::ColorSpace::separation, 0));
  EXPECT_FALSE(QELNewImage({.space = {}, .bounds = {0, 0, 4, 4}}));
  // Without registration the same request that worked before gives an empty object, and
  // registering again restores it. The final check shows that none of these refusals latches an
  // error.
  QELUnregister();
  EXPECT_FALSE(QELNewBaseColorSpace(qel::ColorSpace::gray, 0));
  QELRegister();
  EXPECT_TRUE(QELNewBaseColorSpace(qel::ColorSpace::gray, 0));
  EXPECT_FALSE(TAVErrorIsLatched());
}

TEST(GraphicsBindings, TileManagerUsesAClientsPorts) {
  // Static storage lets the lambda below count without a capture.
  static int portsMade;
  TAVRegisterProcs(QELFlatteningPortInterface{
      .NewFlatPort = [](CQELFlatSettings settings, CQELColorSpace space, const qel::Rect& bounds) {
        ++portsMade;
        return qel::FlatteningPort::make(settings, space, bounds);
      }});
  const CQELFlatteningPortManager tiles = QELNewFlatteningPortManager(
      QELNewFlatSettings(), QELNewBaseColorSpace(qel::ColorSpace::cmyk, 0), {0, 0, 30, 20}, 3, 2);
  ASSERT_TRUE(tiles);
  // Asking for the current tile's port must go through the registered procedure, and only one port
  // may have been made by then.
  EXPECT_TRUE(tiles->GetFlatteningPortForCurrentTile());
  EXPECT_EQ(portsMade, 1);
  // Registers the usual procedures again, so that the counting one does not serve later tests.
  QELRegister();
}

// Owns one reference to a counted object that a call hands back through a pointer argument. Fill
// it once only, because a second write would lose the first reference unreleased, and do not copy
// it, because both copies would release the same object. If the call fails and writes nothing, the
// pointer stays null and nothing is released.
template <class T>
class Out {
 public:
  ~Out() {
    if (object_) object_->Release();
  }
  // Implicit, so that an Out can be passed directly where a call expects the address to write to.
  operator T**() { return &object_; }
  T* get() const { return object_; }

 private:
  T* object_ = nullptr;
};

TEST(ColorEngine, FindsProfilesAndConverts) {
  Out<UMVString> name;
  ASSERT_EQ(UMVMakeString(name, "U.S. Web Coated (SWOP) v2", 0), 0u);
  Out<UMVProfile> cmyk, rgb;
  ASSERT_EQ(UMVProfileFromDescription(cmyk, name.get()), 0u);
  ASSERT_EQ(UMVMainMonitorProfile(rgb), 0u);
  uint32_t answer = 0;
  EXPECT_EQ(UMVProfileColorSpace(cmyk.get(), &answer), 0u);
  EXPECT_EQ(answer, 0x434D594Bu);
  Out<UMVTransform> transform;
  ASSERT_EQ(UMVMakeColorTransform(transform, cmyk.get(), rgb.get(), 1), 0u);
  // No ink at all leaves white paper, so the green sample must come out close to 255.
  const uint8_t ink[4] = {0, 0, 0, 0};
  uint8_t light[3];
  EXPECT_EQ(UMVApplyTransform(transform.get(), ink, light, 1, fourCharacters("cmyw"), fourCharacters("rgb ")),
            0u);
  EXPECT_GT(light[1], 250);
  // A one-channel layout does not fit the four-channel source, so the call must fail rather than
  // read the ink wrongly.
  EXPECT_EQ(UMVApplyTransform(transform.get(), ink, light, 1, fourCharacters("g8k0"), fourCharacters("rgb ")),
            umvGeneralError);

  uint32_t length = 0;
  // Asked with a null buffer, the call only reports the length needed; the second call then fills
  // a string of exactly that size.
  ASSERT_EQ(UMVExtractCSA(cmyk.get(), 1, nullptr, &length, 0), 0u);
  std::string text(length, ' ');
  EXPECT_EQ(UMVExtractCSA(cmyk.get(), 1, text.data(), &length, length), 0u);
  EXPECT_NE(text.find("/CIEBasedDEFG"), text.npos);
}

/* The spaces of JPEG 2000 pictures, against colors that are known. */
TEST(ColorEngine, KnowsThePicturesSpaces) {
  Out<UMVProfile> rgb;
  ASSERT_EQ(UMVProfileFromCode(rgb, fourCharacters("sRGB")), 0u);
  const struct {
    const char* code;
    // For full red, luma is 0.299 * 255 = 76, blue difference 128 - 0.169 * 255 = 85, and red
    // difference is clipped to 255. In the extended encoding 96 stands for 0 and about 127 steps
    // more for full intensity, so 223, 96, 96 is the same red. The tolerance of 12 below absorbs
    // rounding.
    uint8_t in[3], out[3];
  } cases[] = {{"sYC8", {76, 85, 255}, {255, 0, 0}},
               {"sYC8", {128, 128, 128}, {128, 128, 128}},
               {"esRG", {223, 96, 96}, {255, 0, 0}}};
  for (const auto& c : cases) {
    Out<UMVProfile> from;
    ASSERT_EQ(UMVProfileFromCode(from, fourCharacters(c.code)), 0u) << c.code;
    Out<UMVTransform> transform;
    ASSERT_EQ(UMVMakeColorTransform(transform, from.get(), rgb.get(), 1), 0u);
    uint8_t out[3];
    ASSERT_EQ(
        UMVApplyTransform(transform.get(), c.in, out, 1, fourCharacters("abc "), fourCharacters("rgb ")), 0u);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(out[i], c.out[i], 12) << c.code;
  }
  Out<UMVProfile> lab;
  const uint8_t depths[] = {8, 8, 8};
  // The first six numbers are range and offset pairs for L, a and b. A sample decodes as (sample -
  // offset) * range / 255, so 137 gives L = 137 * 100 / 255 = 53.7, and 128 and 96 equal their
  // offsets and give a = b = 0. That neutral is about 128 in sRGB.
  const uint32_t parameters[] = {100, 0, 170, 128, 200, 96, 0x00443530};
  ASSERT_EQ(UMVProfileFromJPXLabParams(lab, depths, parameters), 0u);
  Out<UMVTransform> transform;
  ASSERT_EQ(UMVMakeColorTransform(transform, lab.get(), rgb.get(), 1), 0u);
  const uint8_t gray[] = {137, 128, 96}; /* L 53.7 */
  uint8_t out[3];
  ASSERT_EQ(UMVApplyTransform(transform.get(), gray, out, 1, fourCharacters("abc "), fourCharacters("rgb ")),
            0u);
  for (int v : out) EXPECT_NEAR(v, 128, 4);
}

TEST(ColorEngine, KeepsSettings) {
  Out<UMVSettings> settings;
  ASSERT_EQ(UMVMakeSettings(settings, fourCharacters("AsCs")), 0u);
  const uint32_t key = static_cast<uint32_t>(UMVWorkingSpaceCode(1));
  uint32_t number = 7;
  Out<UMVString> text;
  // A key that was never set is an error, not a default value. Once it holds a number, reading it
  // as a string fails too.
  EXPECT_NE(UMVGetSettingsUnsigned32(settings.get(), key, &number), 0u);
  EXPECT_EQ(UMVSetSettingsUnsigned32(settings.get(), key, 5), 0u);
  EXPECT_EQ(UMVGetSettingsUnsigned32(settings.get(), key, &number), 0u);
  EXPECT_EQ(number, 5u);
  EXPECT_NE(UMVGetSettingsString(settings.get(), key, text), 0u);
  EXPECT_EQ(UMVWorkingSpaceCode(3), -1);

  // The settings object is still alive, yet calls on it must fail while the engine is withdrawn.
  // Registration returns before the Out destructors run at the end of the test.
  UMVUnregister();
  EXPECT_FALSE(UMVAvailable());
  EXPECT_EQ(UMVSetSettingsUnsigned32(settings.get(), key, 9), umvGeneralError);
  UMVRegister();
  EXPECT_TRUE(UMVAvailable());
}

TEST(ColorEngine, HasWorkingSpaces) {
  // Indexed by working space number. The blank in "RGB " fills the code up to four characters.
  const char* const codes[] = {"GRAY", "RGB ", "CMYK"};
  for (int i = 0; i < 3; ++i) {
    BRProfile profile = nullptr;
    ASSERT_EQ(BRGetWorkingSpaceProfile(i, &profile), 0u);
    uint32_t code = 0;
    EXPECT_EQ(BRProfileColorSpace(profile, &code), 0u);
    EXPECT_EQ(code, fourCharacters(codes[i]));
    BRUnReferenceProfile(profile);
  }
  BRProfile untouched = nullptr;
  // An index past the end and a negative one give different errors, and neither may write to the
  // result.
  EXPECT_EQ(BRGetWorkingSpaceProfile(3, &untouched), fourCharacters("gen "));
  EXPECT_EQ(BRGetWorkingSpaceProfile(-1, &untouched), fourCharacters("bPro"));
  EXPECT_FALSE(untouched);
}

TEST(ColorEngine, ServesClients) {
  BRProfileList list = nullptr;
  uint32_t count = 0, code = 0;
  ASSERT_EQ(BRMakeProfileList(&list), 0u);
  ASSERT_EQ(BRProfileListCount(list, &count), 0u);
  ASSERT_GT(count, 0u);
  // Valid indexes end at count - 1, so count itself is the first one refused.
  EXPECT_EQ(BRProfileListItemCode(list, count, &code), umvGeneralError);
  BRString name = nullptr;
  ASSERT_EQ(BRProfileListItemDescription(list, 0, &name), 0u);
  BRProfile found = nullptr, copy = nullptr;
  ASSERT_EQ(BRProfileFromDescription(&found, name), 0u);

  /* A profile that is read from its own data is the same. */
  uint32_t size = 0;
  ASSERT_EQ(BRProfileSize(found, &size), 0u);
  std::vector<uint8_t> data(size);
  ASSERT_EQ(BRProfileData(found, data.data()), 0u);
  ASSERT_EQ(BRMakeBufferProfile(&copy, data.data(), size), 0u);
  BXBool same = 0;
  EXPECT_EQ(BRProfilesMatch(found, copy, &same), 0u);
  EXPECT_EQ(same, 1);
  // 100 bytes cannot hold even the 128-byte header of an ICC profile. The release of copy below
  // relies on this refused call leaving the earlier reference in place.
  EXPECT_NE(BRMakeBufferProfile(&copy, data.data(), 100), 0u);

  // Room for the four letters and the terminating zero, which the comparison below needs.
  char16_t text[5];
  EXPECT_EQ(BRStringUnicode(name, text, 0, 5), 0u);
  EXPECT_EQ(std::u16string(text), u"sRGB");
  EXPECT_EQ(BRProfileSize(nullptr, &size), umvGeneralError);
  EXPECT_EQ(BRUnReferenceString(nullptr), umvGeneralError);
  BRUnReferenceProfile(copy);
  BRUnReferenceProfile(found);
  BRUnReferenceString(name);
  BRUnReferenceProfileList(list);
}

/* An engine of a client's own, which knows one color. */
int transforms = 0;
// Reports success with a null transform, so callers must judge by the returned code and not by the
// pointer. The counter goes up here and down in releaseNothing, which shows whether each transform
// made is also released.
uint32_t makeNothing(UMVTransform** made, UMVProfile*, UMVProfile*, uint32_t) {
  ++transforms;
  *made = nullptr;
  return 0u;
}
// Ignores the source and fills 8-bit samples with 51, four to a pixel for "cmyw" and three
// otherwise; two CMYK pixels make 8 bytes.
uint32_t applySame(const UMVTransform*, const void*, void* to, uint32_t pixels, uint32_t, uint32_t layout) {
  std::memset(to, 51, pixels * (layout == fourCharacters("cmyw") ? 4 : 3));
  return 0u;
}
// Writes one 16-bit sample per channel whatever the pixel count, which is enough for a single
// color. 13107 is 51 * 257, so it reduces to the same 51 in 8 bits.
uint32_t applySameGeneral(const UMVTransform*, const BRSampleLayout*, const BRSampleLayout* to, uint32_t) {
  for (uint32_t i = 0; i < to->components; ++i) *static_cast<uint16_t*>(to->channels[i].base) = 13107;
  return 0;
}
uint32_t releaseNothing(UMVTransform*) {
  --transforms;
  return 0u;
}

// Picks a replacement by method name alone, comparing text and not pointers. Null means that the
// method is not replaced. The casts drop the signatures, so each function must match exactly the
// type through which the engine calls it.
BXProcedure replaceTransforms(const char*, const char* method, const char*, BXProcedure, void*) {
  const std::pair<std::string_view, BXProcedure> own[] = {
      {"MakeColorTransform", reinterpret_cast<BXProcedure>(makeNothing)},
      {"ApplyTransform", reinterpret_cast<BXProcedure>(applySame)},
      {"ApplyGeneral", reinterpret_cast<BXProcedure>(applySameGeneral)},
      {"UnReferenceTransform", reinterpret_cast<BXProcedure>(releaseNothing)}};
  for (const auto& [name, procedure] : own)
    if (name == method) return procedure;
  return nullptr;
}

TEST(ColorEngine, OfAClientServesDrawingToo) {
  TAVOffer(replaceTransforms, nullptr);
  const CQELColorSpace rgb = QELNewBaseColorSpace(qel::ColorSpace::rgb, 0);
  {
    // The offer must come first, so that this constructor already finds the replaced procedures.
    // The inner scope destroys the converter before the count is checked for zero.
    const qel::Converter converter(rgb, {QELNewBaseColorSpace(qel::ColorSpace::cmyk, 0), {}},
                                   {.rgb = color::Profile::sRgb()});
    EXPECT_EQ(transforms, 1);
    const uint8_t pixels[6] = {0, 0, 0, 255, 255, 255};
    uint8_t inks[8] = {};
    converter.ConvertColors(pixels, inks, 2);
    // Black and white both turn into 51, which no real conversion would give, so the client's
    // procedure must have done the work.
    EXPECT_EQ(std::count(inks, inks + 8, 51), 8);
    const float white[3] = {1, 1, 1};
    uint8_t one[4] = {};
    converter.one(white, one);
    EXPECT_EQ(std::count(one, one + 4, 51), 4);
  }
  EXPECT_EQ(transforms, 0);
  // Withdrawing and registering again clears the client's procedures away for later tests.
  UMVUnregister();
  UMVRegister();
}

}  // namespace
