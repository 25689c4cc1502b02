/*
 * Keeps a fixed table of color profiles and finds one by its code or its exact description. A
 * lookup scans the table from the top and passes the matching row to a shared cache, which runs
 * the row's maker under a lock. The wide-range RGB and YCC profiles are built from functions that
 * turn device values into Lab through the sRGB curve and matrix. The profile for Lab pictures
 * depends on the caller's numbers, so it bypasses the cache.
 */
#include "platform/color/built_in.h"

#include <lcms2.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>

#include "platform/color/description.h"
#include "platform/color/engine.h"
#include "platform/color/table_profile.h"

namespace tovk::color {
namespace {

/* ---- sRGB and what is built around it ---- */

/* The sRGB curve, extended below 0 and above 1. */
double linear(double v) {
  // The curve works on the magnitude and the sign is put back afterwards, since pow of a negative
  // base would give NaN: -0.5 gives about -0.214.
  const double size = std::fabs(v);
  return std::copysign(size <= 0.04045 ? size / 12.92 : std::pow((size + 0.055) / 1.055, 2.4), v);
}

Lab labOf(double red, double green, double blue) {
  const double r = linear(red), g = linear(green), b = linear(blue);
  /* The matrix holds the sRGB primaries, adapted to D50. */
  const cmsCIEXYZ xyz{0.4360747 * r + 0.3850649 * g + 0.1430804 * b,
                      0.2225045 * r + 0.7168786 * g + 0.0606169 * b,
                      0.0139322 * r + 0.0971045 * g + 0.7141733 * b};
  cmsCIELab lab;
  // A null white point means D50, to which the matrix rows add up, so red, green and blue of 1
  // give L 100 with a and b near 0.
  cmsXYZ2Lab(nullptr, &lab, &xyz);
  return {lab.L, lab.a, lab.b};
}

/* Decodes a component of e-sRGB or e-sYCC, whose range leaves room below black and above white. Black
 * gives 0 and white gives 1. */
double extended(double part) { return (part - 0.375) / 0.498; }

// Both chroma parts must already be centered on 0. When they are 0, red, green and blue all equal
// `y`, a neutral gray.
Lab labOfYcc(double y, double blueness, double redness) {
  return labOf(y + 1.402 * redness, y - 0.344136 * blueness - 0.714136 * redness, y + 1.772 * blueness);
}

ProfileRef extendedRgb() {
  return makeTableProfile(Space::rgb, "e-sRGB", [](const double* p) {
    return labOf(extended(p[0]), extended(p[1]), extended(p[2]));
  });
}
ProfileRef ycc() {
  return makeTableProfile(Space::rgb, "sYCC",
                          [](const double* p) { return labOfYcc(p[0], p[1] - 0.5, p[2] - 0.5); });
}
ProfileRef extendedYcc() {
  return makeTableProfile(Space::rgb, "e-sYCC", [](const double* p) {
    return labOfYcc(extended(p[0]), (p[1] - 0.5) / 0.498, (p[2] - 0.5) / 0.498);
  });
}

/* ---- Others ---- */

ProfileRef rommRgb() {
  const float gamma = 1.8f;
  // The matrix must add up to the white point: for X, 0.7977 + 0.1352 + 0.0313 = 0.9642.
  const ProfileRef profile =
      Profile::make(CalRgb{{0.9642f, 1, 0.8249f},
                           {0, 0, 0},
                           {0.7977f, 0.2880f, 0, 0.1352f, 0.7119f, 0, 0.0313f, 0.0001f, 0.8249f},
                           {gamma, gamma, gamma}});
  if (profile) writeDescription(profile->handle(), "ROMM RGB");
  return profile;
}
ProfileRef gray22() { return Profile::make(CalGray{{0.9642f, 1, 0.8249f}, {0, 0, 0}, 2.2f}); }

constexpr BuiltIn all[] = {
    {fourCharacters("sRGB"), "sRGB IEC61966-2.1", [] { return Profile::sRgb(); }},
    /* The monitor, which is taken to be sRGB. */
    {fourCharacters("mRGB"), nullptr, [] { return Profile::sRgb(); }},
    {fourCharacters("sGra"), "Gray with the curve of sRGB", [] { return Profile::sGray(); }},
    {fourCharacters("GG22"), "Gray Gamma 2.2", gray22},
    {fourCharacters("esRG"), "e-sRGB", extendedRgb},
    {fourCharacters("rRGB"), "ROMM RGB", rommRgb},
    {fourCharacters("sYC8"), nullptr, ycc},
    {fourCharacters("esY8"), nullptr, extendedYcc},
    {0, "Coated paper, four inks", [] { return Profile::press(); }},
    /* These two names stand for it where no installed profile has them. */
    {0, "U.S. Web Coated (SWOP) v2", [] { return Profile::press(); }},
    {0, "U.S. Web Coated (SWOP)", [] { return Profile::press(); }},
};

ProfileRef madeOnce(const BuiltIn& entry) {
  static std::mutex lock;
  // The map is never destroyed, so a lookup during program exit still finds it.
  static auto& made = *new std::map<const BuiltIn*, ProfileRef>;
  std::lock_guard hold(lock);
  ProfileRef& profile = made[&entry];
  // Runs with the lock held, so a maker must not look up a built-in itself. A null result is tried
  // again at the next lookup.
  if (!profile) profile = entry.make();
  return profile;
}

}  // namespace

const std::span<const BuiltIn> builtIns = all;

ProfileRef builtInByCode(uint32_t code) {
  for (const BuiltIn& entry : all)
    if (code != 0 && entry.code == code) return madeOnce(entry);
  return {};
}

ProfileRef builtInByDescription(std::string_view description) {
  for (const BuiltIn& entry : all)
    if (entry.description && entry.description == description) return madeOnce(entry);
  return {};
}

ProfileRef makePictureLab(const uint8_t* depths, const uint32_t* rangesAndOffsets) {
  double range[3], offset[3]; /* `offset`: a fraction of the largest sample */
  for (int i = 0; i < 3; ++i) {
    if (depths[i] < 1 || depths[i] > 32) return {};
    range[i] = rangesAndOffsets[2 * i];
    // With 8 bits and a zero sample of 128 this is 128 / 255, about 0.502. The depth check keeps
    // the divisor at 1 or more.
    offset[i] = rangesAndOffsets[2 * i + 1] / (std::ldexp(1.0, depths[i]) - 1);
  }
  // The function refers to the local arrays, so it must not be called after this function returns.
  return makeTableProfile(Space::rgb, "Lab", [&](const double* p) {
    return Lab{(p[0] - offset[0]) * range[0], (p[1] - offset[1]) * range[1], (p[2] - offset[2]) * range[2]};
  });
}

}  // namespace tovk::color
