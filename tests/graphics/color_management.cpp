/* The color engine as clients see it. */
#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

#include "platform/color/engine.h"
#include "tovk/br.h"

namespace tovk {
namespace {

// Calls the color engine through its C interface, in which a function returns an error code, zero
// for success, and hands its result out through a pointer. What a call makes is released with the
// BRUnReference function of its type. The tests take profiles from a list, a description, a buffer
// or calibration values, compare them, and run a color through a transform. The later ones check
// the limits: impossible calibrations, buffers that are too short and null pointers.
TEST(ColorManagement, ConvertsBetweenProfilesThatWereListedMadeAndCopied) {
  BRProfileList list;
  ASSERT_EQ(BRMakeProfileList(&list), 0u);
  BRString description = nullptr;
  // The loop needs no count of the list: it ends at the first index that is refused.
  for (uint32_t index = 0, code; BRProfileListItemCode(list, index, &code) == 0; ++index)
    if (code == fourCharacters("sRGB")) BRProfileListItemDescription(list, index, &description);
  BRProfile listed, copied, lab;
  ASSERT_EQ(BRProfileFromDescription(&listed, description), 0u);
  uint32_t size = 0;
  BRProfileSize(listed, &size);
  std::vector<uint8_t> data(size);
  BRProfileData(listed, data.data());
  ASSERT_EQ(BRMakeBufferProfile(&copied, data.data(), size), 0u);
  const BRCalLab calibration = {{0.9642f, 1, 0.8249f}, {}, {-128, 127, -128, 127}};
  ASSERT_EQ(BRMakeCalLab(&lab, &calibration, 0, 0), 0u);
  // Neither true nor false, so the check for 1 shows that the call has written its answer.
  BXBool same = 7;
  BRProfilesMatch(listed, copied, &same);
  EXPECT_EQ(same, 1);
  BRProfilesMatch(listed, lab, &same);
  EXPECT_EQ(same, 0);

  BRTransform transform;
  ASSERT_EQ(BRMakeColorTransform(&transform, lab, copied, 1), 0u);
  // The profiles are released before the transform is used, so the transform must keep what it
  // needs of them.
  for (BRProfile profile : {listed, copied, lab}) BRUnReferenceProfile(profile);
  // 128 of 255 is 50.2 percent for L, and 128 stands for zero in a and b, whose range starts at
  // -128. That gray is about 119 in sRGB.
  const uint8_t middleGray[] = {128, 128, 128}; /* L = 50 */
  uint8_t rgb[4];
  EXPECT_EQ(BRApplyTransform(transform, middleGray, rgb, 1, fourCharacters("lab "), fourCharacters("rgb ")),
            0u);
  for (int c = 0; c < 3; ++c) EXPECT_NEAR(rgb[c], 119, 2);
  // The transform was made for an RGB destination, so a request for another output layout is
  // refused.
  EXPECT_EQ(BRApplyTransform(transform, middleGray, rgb, 1, fourCharacters("lab "), fourCharacters("cmyw")),
            umvGeneralError);
  BRUnReferenceTransform(transform);
  BRUnReferenceString(description);
  BRUnReferenceProfileList(list);
}

// Releases the string it is given, so the caller must be done with it.
std::string textOf(BRString string) {
  char text[100] = "";
  EXPECT_EQ(BRStringASCII(string, text, 0, sizeof text), 0u);
  BRUnReferenceString(string);
  return text;
}

TEST(ColorManagement, FindsWorkingSpacesByTheDescriptionsOfTheirProfiles) {
  for (const int32_t selector : {0, 1, 2}) {
    BRProfile profile, found;
    BRString description;
    ASSERT_EQ(BRGetWorkingSpaceProfile(selector, &profile), 0u);
    ASSERT_EQ(BRProfileDescription(profile, &description), 0u);
    // The search comes before textOf, which releases the description. Its error is checked
    // afterwards, when the name is there for the message.
    const BRError error = BRProfileFromDescription(&found, description);
    const std::string name = textOf(description);
    ASSERT_EQ(error, 0u) << name;
    BXBool same = false;
    BRProfilesMatch(profile, found, &same);
    EXPECT_TRUE(same) << name;
    for (const BRProfile each : {profile, found}) BRUnReferenceProfile(each);
  }
}

TEST(ColorManagement, MakesProfilesOfPossibleCalibrationsWhoseDataDoNotDependOnTheTime) {
  BRCalRGB rgb = {
      {0.95f, 1, 1.09f}, {}, {0.41f, 0.21f, 0.02f, 0.36f, 0.72f, 0.12f, 0.18f, 0.07f, 0.95f}, {2, 2, 2}};
  BRCalGray gray = {{0.95f, 1, 1.09f}, {}, 1.5f};
  BRProfile profiles[2], refused = nullptr;
  ASSERT_EQ(BRMakeCalRGB(&profiles[0], &rgb, 0, 0), 0u);
  ASSERT_EQ(BRMakeCalGray(&profiles[1], &gray, 0, 0), 0u);
  std::string descriptions;
  for (const BRProfile profile : profiles) {
    uint32_t size = 0;
    BRProfileSize(profile, &size);
    std::vector<uint8_t> data(size);
    BRProfileData(profile, data.data());
    // The year is stored high byte first, 7 * 256 + 208 = 2000. A date taken from the clock would
    // make equal calibrations yield different data.
    EXPECT_EQ(data.at(24) << 8 | data.at(25), 2000); /* the year of the profile's date */
    BRString description;
    ASSERT_EQ(BRProfileDescription(profile, &description), 0u);
    descriptions += textOf(description) + ", ";
    BRUnReferenceProfile(profile);
  }
  EXPECT_EQ(descriptions, "Calibrated RGB, Gray Gamma 1.5, ");

  // Both calibrations were accepted above, so the one value changed in each is the reason for the
  // refusal. NaN needs its own case because it compares false with every limit.
  rgb.matrix[4] = NAN;
  gray.gamma = 0;
  EXPECT_EQ(BRMakeCalRGB(&refused, &rgb, 0, 0), umvGeneralError);
  EXPECT_EQ(BRMakeCalGray(&refused, &gray, 0, 0), umvGeneralError);
}

TEST(ColorManagement, CutsStringsToTheirBuffers) {
  BRString string;
  // The byte E4 before the z does not form valid UTF-8 and is read as the single character U+00E4,
  // the same as the correctly encoded one.
  ASSERT_EQ(BRMakeString(&string, "a\xC3\xA4\xE2\x82\xAC\xE4z", 0), 0u);
  char bytes[2];
  BRStringLocalized(string, bytes, 0, sizeof bytes);
  EXPECT_STREQ(bytes, "a");
  // Room for four units and the terminating zero, so the z is cut off.
  char16_t wide[5];
  BRStringUnicode(string, wide, 0, std::size(wide));
  EXPECT_EQ(std::u16string(wide), u"a\u00E4\u20AC\u00E4");
  BRUnReferenceString(string);

  // Each of the two outer characters takes two UTF-16 units. The first pair and the exclamation
  // mark fill three of the four places, and the last place stays unused because it could hold only
  // half of the second pair.
  ASSERT_EQ(BRMakeString(&string, "\xF0\x9F\x98\x80!\xF0\x9F\x98\x80", 0), 0u);
  BRStringUnicode(string, wide, 0, std::size(wide));
  EXPECT_EQ(std::u16string(wide), u"\U0001F600!") << "half a pair";
  BRUnReferenceString(string);
}

TEST(ColorManagement, RefusesNullPointers) {
  BRProfile profile;
  BRPresetList presets;
  // The profile and the preset list are valid, so in the calls that use them the null argument
  // alone is at fault.
  ASSERT_EQ(BRMonitorProfile(&profile, 0), 0u);
  ASSERT_EQ(BRMakePresetList(&presets), 0u);
  BRProfile made;
  BXBool same;
  for (const BRError error :
       {BREngineCount(nullptr), BRMakePresetList(nullptr), BRPresetListCount(presets, nullptr),
        BRMakeCalRGB(&made, nullptr, 0, 0), BRMakeBufferProfile(&made, nullptr, 200),
        BRProfileSize(profile, nullptr), BRProfileColorSpace(profile, nullptr),
        BRProfilesMatch(profile, profile, nullptr), BRProfilesMatch(profile, nullptr, &same),
        BRGetSettingsUnsigned32(nullptr, 0, nullptr), BRUnReferenceTransform(nullptr)})
    EXPECT_EQ(error, umvGeneralError);
  BRUnReferencePresetList(presets);
  BRUnReferenceProfile(profile);
}

}  // namespace
}  // namespace tovk
