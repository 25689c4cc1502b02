/*
 * Checks color conversion from single colors up to rows of pixels: by plain formulas between
 * device spaces, by profiles, and through the tint functions of named inks. Most checks go through
 * ConvertOneColor with a source space, a target space and options, and compare floats within a
 * tolerance, while the tests of Converter and Transform look at the bytes they write. Profiles are
 * also built, read back from their own data, looked up on disk and compared as keys of shared
 * transforms. The tests share nothing but the small helpers, so they can run in any order.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <limits>

#include "platform/color/installed.h"
#include "platform/color/transform.h"
#include "platform/graphics/convert.h"

using namespace tovk;
using namespace tovk::graphics;

namespace {

using Color = std::vector<float>;

ColorSpaceRef device(ColorSpace::Family family) { return ColorSpace::device(family); }
ColorSpaceRef standard(color::Space space) { return ColorSpace::calibrated(color::Profile::standard(space)); }

// The size check returns from this helper alone, which keeps the loop from reading past the
// shorter color; the calling test goes on.
void expectNear(const Color& got, const Color& wanted, float tolerance, const char* what) {
  ASSERT_EQ(got.size(), wanted.size()) << what;
  for (size_t i = 0; i < got.size(); ++i)
    EXPECT_NEAR(got[i], wanted[i], tolerance) << what << ", component " << i;
}

TEST(Colors, AreTheSameFromThePressProfileAsFromItsFile) {
  // The second profile is read from the bytes of the first, so both describe the same press and
  // have to agree for each intent, to within 1e-4, about a fortieth of an 8-bit step.
  const color::ProfileRef press = color::Profile::press(), file = color::Profile::fromIcc(press->data());
  for (const auto intent : {color::Intent::perceptual, color::Intent::relativeColorimetric,
                            color::Intent::saturation, color::Intent::absoluteColorimetric})
    for (const Color& inks : {Color{0, 0, 0, 1}, {1, 1, 1, 1}, {0.2f, 0.7f, 0.4f, 0.5f}}) {
      const auto inRGB = [&](const color::ProfileRef& profile) {
        return ConvertOneColor(ColorSpace::calibrated(profile), standard(color::Space::rgb), inks,
                               {.intent = intent});
      };
      expectNear(inRGB(press), inRGB(file), 1e-4f, "press");
    }
}

TEST(Colors, LabPixelsKeepWhiteAndBlack) {
  // In 8-bit Lab, lightness runs from 0 to 255 and the two color axes have their zero at 128, so
  // these two pixels are white and black.
  const uint8_t lab[] = {255, 128, 128, 0, 128, 128};
  // Room for two pixels of four inks, the larger of the two targets.
  uint8_t out[8];
  const auto convertTo = [&](const color::ProfileRef& profile) {
    color::Transform::get(color::Profile::standard(color::Space::lab), profile,
                          color::Intent::relativeColorimetric)
        ->apply(lab, out, 2);
  };
  convertTo(color::Profile::sRgb());
  EXPECT_EQ(std::vector<int>(out, out + 6), (std::vector{255, 255, 255, 0, 0, 0}));
  convertTo(color::Profile::press());
  // Just the first pixel is compared: white has to come out with no ink at all, while the inks
  // chosen for black are left open.
  EXPECT_EQ(std::vector<int>(out, out + 4), (std::vector{0, 0, 0, 0}));
}

TEST(Colors, ConvertByFormula) {
  // RGB to CMYK takes black as 1 - 0.8 = 0.2 and removes it from the others: 1 - 0.5 - 0.2 = 0.3
  // and 1 - 0.2 - 0.2 = 0.6. Back again, ink and black add up and stop at 1: 0.5 + 0.75 leaves red
  // at 0, and 0 + 0.75 leaves 0.25. In the last case numbers outside 0 to 1 are clamped and NaN
  // becomes 0, even though the family stays the same.
  const struct {
    ColorSpace::Family from, to;
    Color in, out;
  } cases[] = {
      {ColorSpace::rgb, ColorSpace::gray, {1, 0, 0}, {0.3f}},
      {ColorSpace::cmyk, ColorSpace::gray, {0, 0, 0, 0.25f}, {0.75f}},
      {ColorSpace::cmyk, ColorSpace::rgb, {0.5f, 0, 0, 0.75f}, {0, 0.25f, 0.25f}},
      {ColorSpace::rgb, ColorSpace::cmyk, {0.8f, 0.5f, 0.2f}, {0, 0.3f, 0.6f, 0.2f}},
      {ColorSpace::gray, ColorSpace::cmyk, {0.25f}, {0, 0, 0, 0.75f}},
      {ColorSpace::rgb, ColorSpace::rgb, {2, -1, std::numeric_limits<float>::quiet_NaN()}, {1, 0, 0}},
  };
  for (const auto& c : cases)
    expectNear(ConvertOneColor(device(c.from), device(c.to), c.in, {}), c.out, 1e-5f, "formula");
}

TEST(Colors, ConvertByProfile) {
  const ColorSpaceRef rgb = standard(color::Space::rgb), cmyk = standard(color::Space::cmyk);
  const ColorSpaceRef lab = standard(color::Space::lab);
  // Tolerances follow the scale of the target: Lab counts lightness to 100, so 0.5 and 2 are small
  // there, while inks and RGB run from 0 to 1.
  expectNear(ConvertOneColor(rgb, lab, {1, 1, 1}, {}), {100, 0, 0}, 0.5f, "white");
  expectNear(ConvertOneColor(rgb, lab, {1, 0, 0}, {}), {54, 81, 70}, 2, "red");
  expectNear(ConvertOneColor(rgb, cmyk, {1, 1, 1}, {}), {0, 0, 0, 0}, 0.02f, "paper");
  expectNear(ConvertOneColor(cmyk, rgb, {0, 0, 0, 0}, {}), {1, 1, 1}, 0.02f, "paper");
  // Compared exactly, without a tolerance, since even a trace of ink would show as a tint on white
  // paper.
  for (const auto& [space, white] :
       {std::pair(rgb, Color{1, 1, 1}), {standard(color::Space::gray), {1}}, {lab, {100, 0, 0}}})
    EXPECT_EQ(ConvertOneColor(space, cmyk, white, {}), (Color{0, 0, 0, 0})) << "white takes no ink";
  /* Solid inks look as in print, not as the formulas have them. */
  const Color cyan = ConvertOneColor(cmyk, rgb, {1, 0, 0, 0}, {});
  // By formula, full cyan would be 0, 1, 1; through the profile its blue is expected between 0.80
  // and 0.96.
  EXPECT_LT(cyan[0], 0.2f);
  EXPECT_NEAR(cyan[2], 0.88f, 0.08f);
  /* There and back. */
  for (const Color& color : {Color{0.5f, 0.5f, 0.5f}, Color{0.7f, 0.4f, 0.3f}, Color{0.2f, 0.4f, 0.3f}})
    expectNear(ConvertOneColor(cmyk, rgb, ConvertOneColor(rgb, cmyk, color, {}), {}), color, 0.03f,
               "there and back");
  /* A default profile speaks for device colors; numbers of one family stay as they are without one. */
  ColorOptions options;
  // Device RGB gets a meaning in Lab here through the options alone, as the space itself carries
  // no profile.
  options.rgb = color::Profile::sRgb();
  expectNear(ConvertOneColor(device(ColorSpace::rgb), lab, {1, 1, 1}, options), {100, 0, 0}, 0.5f,
             "default profile");
  expectNear(ConvertOneColor(cmyk, device(ColorSpace::cmyk), {1, 0.5f, 0, 0}, {}), {1, 0.5f, 0, 0}, 1e-4f,
             "same family");
}

TEST(Colors, MatchMeasuredPrints) {
  const ColorSpaceRef rgb = standard(color::Space::rgb), cmyk = standard(color::Space::cmyk);
  const ColorSpaceRef lab = standard(color::Space::lab);
  /* Measured for FOGRA39, relative to the paper. */
  const struct {
    // Inks run from 0 to 1, Lab values in their own units; the tolerance of 3 holds for each Lab
    // component by itself.
    Color inks, lab;
  } tints[] = {
      {{0.4f, 0, 0.4f, 0}, {81, -20, 13}},       {{0.7f, 0, 0.4f, 0}, {68, -36, -5}},
      {{0.7f, 0.2f, 0.7f, 0.2f}, {52, -27, 16}}, {{0.7f, 0.7f, 0, 0}, {43, 19, -37}},
      {{0.2f, 0.2f, 0.2f, 0}, {82, 3, 3}},       {{0, 0, 0, 0.4f}, {73, 0, 0}},
  };
  for (const auto& tint : tints)
    expectNear(ConvertOneColor(cmyk, lab, tint.inks, {.intent = color::Intent::absoluteColorimetric}),
               tint.lab, 3, "tint");
  // Just component 0, the lightness, is compared, once by way of the inks and once directly. The
  // hue and strength of such colors may change, so they are not checked.
  for (const Color& vivid : {Color{0.2f, 0.4f, 0.8f}, Color{0, 0.8f, 1}, Color{0.4f, 0.85f, 1}})
    EXPECT_NEAR(ConvertOneColor(cmyk, lab, ConvertOneColor(rgb, cmyk, vivid, {}), {})[0],
                ConvertOneColor(rgb, lab, vivid, {})[0], 6)
        << "a color that no inks can make keeps its lightness";
}

TEST(Colors, MakeCalibratedProfiles) {
  // White point, black point, matrix and gamma, in this order. The matrix lists X, Y and Z of red,
  // then of green, then of blue, and they add up to the white point: 0.4124 + 0.3576 + 0.1805 =
  // 0.9505 for X. Gamma 2.2 only comes near the sRGB curve, which is why the result may be off by
  // 0.02.
  const color::CalRgb wide{{0.9505f, 1, 1.089f},
                           {0, 0, 0},
                           {0.4124f, 0.2126f, 0.0193f, 0.3576f, 0.7152f, 0.1192f, 0.1805f, 0.0722f, 0.9505f},
                           {2.2f, 2.2f, 2.2f}};
  const auto profile = color::Profile::make(wide);
  ASSERT_TRUE(profile);
  expectNear(
      ConvertOneColor(ColorSpace::calibrated(profile), standard(color::Space::rgb), {0.5f, 0.2f, 0.8f}, {}),
      {0.5f, 0.2f, 0.8f}, 0.02f, "nearly sRGB");
  // A white point of zeros cannot be scaled to, so no profile is made and the result is null.
  EXPECT_FALSE(color::Profile::make(color::CalGray{{0, 0, 0}, {}, 1}));
  /* What comes out can be read again; half of it cannot. */
  const std::vector<uint8_t>& data = profile->data();
  const auto again = color::Profile::fromIcc(data);
  ASSERT_TRUE(again);
  EXPECT_TRUE(again->equals(*profile));
  EXPECT_TRUE(again->isOutput());
  // A hundred bytes are less than the 128 of an ICC header. The next input is long enough, but its
  // bytes are no header either.
  EXPECT_FALSE(color::Profile::fromIcc({data.data(), 100}));
  EXPECT_FALSE(color::Profile::fromIcc(std::vector<uint8_t>(5000, 7)));
}

// A transform is shared by what the profiles contain, not by which objects they are: two profiles
// read or made separately from the same values have to get one transform, and different gammas or
// kinds must not.
TEST(Colors, CopiesOfAProfileShareATransform) {
  const auto fromData = [](const color::ProfileRef& profile) {
    return color::Profile::fromIcc(profile->data());
  };
  const auto calibrated = [](float gamma) {
    return color::Profile::make(color::CalGray{{0.9505f, 1, 1.089f}, {0, 0, 0}, gamma});
  };
  const color::ProfileRef &sRgb = color::Profile::sRgb(), &sGray = color::Profile::sGray();
  const struct {
    color::ProfileRef first, second;
    bool shared;
  } cases[] = {
      {fromData(sRgb), fromData(sRgb), true},
      {calibrated(2), calibrated(2), true},
      {fromData(sRgb), fromData(sGray), false},
      {calibrated(2), calibrated(3), false},
      {sGray, calibrated(2), false},
      {sGray, color::Profile::lab(), false},
  };
  for (const auto& c : cases) {
    const auto transform = [](const color::ProfileRef& from) {
      return color::Transform::get(from, color::Profile::press(), color::Intent::perceptual);
    };
    // Both transforms are held until the comparison is done, so equal addresses mean one object
    // and not memory used twice. The message is the index of the case.
    EXPECT_EQ(transform(c.first).get() == transform(c.second).get(), c.shared) << &c - cases;
  }
}

TEST(Colors, FindInstalledProfiles) {
  // The process number keeps test runs at the same time out of each other's folder.
  const std::filesystem::path folder =
      std::filesystem::temp_directory_path() / ("icc-" + std::to_string(getpid()));
  std::filesystem::create_directories(folder / "below");
  const std::vector<uint8_t>& data = color::Profile::press()->data();
  // Two copies under profile extensions, one of them in a subfolder and one in capitals, are
  // expected to give one entry. The third has a profile's bytes but the wrong extension, and
  // broken.icc the reverse.
  for (const char* name : {"below/press.icc", "again.ICM", "text.txt"})
    std::ofstream(folder / name, std::ios::binary)
        .write(reinterpret_cast<const char*>(data.data()), static_cast<std::streamsize>(data.size()));
  std::ofstream(folder / "broken.icc") << "no profile";
  const auto found = color::findProfiles(folder.string());
  // Removed before the first check that can end the test, so that a failure leaves no files
  // behind. The last check relies on it too: a folder that is gone gives an empty list.
  std::filesystem::remove_all(folder);
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0].description, color::Profile::press()->description());
  EXPECT_TRUE(color::findProfiles(folder.string()).empty());
}

// Exponent 1 makes a straight line: halfway from 0, 0, 0, 0 to 0, 0.5, 1, 0 lies 0, 0.25, 0.5, 0.
FunctionRef between(Color from, Color to) { return InterpolationFunction::make({0, 1}, {}, {from, to, 1}); }

TEST(Colors, InksGoToTheirPlanesOrThroughTheirTint) {
  const ColorSpaceRef cmyk = device(ColorSpace::cmyk);
  const ColorSpaceRef orange =
      ColorSpace::makeSeparation("Orange", cmyk, between({0, 0, 0, 0}, {0, 0.5f, 1, 0}), true);
  // The named inks follow the process inks, so with Orange there are five planes and Orange is
  // plane 4.
  const Inks withOrange{cmyk, {"Orange"}}, without{cmyk, {}};
  const float half = 0.5f;
  uint8_t out[5];

  const Converter own(orange, withOrange, {});
  // The ink has a plane of its own, so its tint function is not used: 0.5 * 255 = 127.5 is rounded
  // to 128 there, and the mask names plane 4 alone.
  own.one(&half, out);
  EXPECT_EQ(std::vector<uint8_t>(out, out + 5), (std::vector<uint8_t>{0, 0, 0, 0, 128}));
  EXPECT_EQ(own.named(), 0b10000u);

  const Converter mixed(orange, without, {});
  // Without such a plane the tint function decides: 0.25 * 255 = 63.75 gives 64 and 0.5 gives 128.
  // The mask then covers all four process planes, even those that get 0.
  mixed.one(&half, out);
  EXPECT_EQ(std::vector<uint8_t>(out, out + 4), (std::vector<uint8_t>{0, 64, 128, 0}));
  EXPECT_EQ(mixed.named(), 0b1111u);

  const FunctionRef any = between({0, 0, 0, 0}, {1, 1, 1, 1});
  // All puts the tint on each of the five planes, including Orange, which its tint function knows
  // nothing of.
  const Converter all(ColorSpace::makeSeparation("All", cmyk, any, false), withOrange, {});
  all.one(&half, out);
  EXPECT_EQ(std::vector<uint8_t>(out, out + 5), std::vector<uint8_t>(5, 128));
  EXPECT_TRUE(Converter(ColorSpace::makeSeparation("None", cmyk, any, false), withOrange, {}).invisible());
  const Converter black(ColorSpace::makeSeparation("Black", cmyk, any, false), withOrange, {});
  // Black is found among the process inks by name and sets plane 3 only, though its tint function
  // would set four.
  black.one(&half, out);
  EXPECT_EQ(std::vector<uint8_t>(out, out + 5), (std::vector<uint8_t>{0, 0, 0, 128, 0}));

  const ColorSpaceRef pair = ColorSpace::makeNChannel({orange, ColorSpace::makeProcessInk(cmyk, 0)});
  const float inks[] = {1, half};
  // Full orange gives 0, 128, 255, 0 through its tint, and half of process ink 0 adds 128 to the
  // first plane.
  Converter(pair, without, {}).one(inks, out);
  EXPECT_EQ(std::vector<uint8_t>(out, out + 4), (std::vector<uint8_t>{128, 128, 255, 0}));
}

TEST(Colors, RowsAreWhatSingleColorsAre) {
  // Converts the same three pixels as a row of bytes and one by one as floats; the two ways may
  // differ a little by rounding, but not more.
  const ColorSpaceRef rgb = device(ColorSpace::rgb);
  const ColorSpaceRef spaces[] = {
      device(ColorSpace::gray),
      rgb,
      device(ColorSpace::cmyk),
      standard(color::Space::rgb),
      standard(color::Space::lab),
      standard(color::Space::cmyk),
      ColorSpace::makeIndexed(rgb, {1, 2, 3, 250, 9, 77}, 2, 3),
      ColorSpace::makeSeparation("Spot", rgb, between({1, 1, 1}, {0, 0.5f, 0.2f}), true)};
  for (const ColorSpaceRef& from : spaces)
    for (const Inks& to : {Inks{rgb, {}}, Inks{device(ColorSpace::cmyk), {"Spot"}}}) {
      const Converter converter(from, to, {});
      const int n = from->NumColorComponents(), inks = to.count();
      uint8_t in[4 * 3], row[5 * 3], single[5];
      // The palette has two entries, so indexes alternate between 0 and 1. Other bytes are spread
      // out and wrap at 256: i = 7 gives 279, stored as 23.
      for (int i = 0; i < n * 3; ++i)
        in[i] = static_cast<uint8_t>(from->family == ColorSpace::indexed ? i % 2 : i * 37 + 20);
      converter.ConvertColors(in, row, 3);
      for (int pixel = 0; pixel < 3; ++pixel) {
        float values[4];
        for (int c = 0; c < n; ++c) {
          const Interval range = from->GetRange(c);
          const float v = in[pixel * n + c];
          // Spreads a byte over the range of its component: 0 is the low end and 255 the high end.
          // An index is passed as it is, since it counts entries.
          values[c] =
              from->family == ColorSpace::indexed ? v : range.low + v / 255 * (range.high - range.low);
        }
        converter.one(values, single);
        for (int ink = 0; ink < inks; ++ink)
          EXPECT_NEAR(row[pixel * inks + ink], single[ink], from->family == ColorSpace::lab ? 5 : 3)
              << "family " << from->family;
      }
    }
}

}  // namespace
