/*
 * Opens ICC data or builds profiles with lcms, and wraps each handle in a Profile, whose
 * destructor closes it. The `make` functions check their parameters, build a handle, pass it
 * through `adopt` and record the parameters for later comparison. Costly results, namely the
 * handles of a deferred profile and the saved bytes, are computed inside const methods at first
 * use, each under its own once_flag. A failure there is remembered as a null handle or empty data
 * and is not tried again.
 */
#include "platform/color/profile.h"

#include <lcms2.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>

#include "platform/color/description.h"
#include "platform/color/press.h"

namespace tovk::color {
namespace {

std::optional<Space> spaceOf(cmsHPROFILE profile) {
  switch (cmsGetColorSpace(profile)) {
    case cmsSigGrayData: return Space::gray;
    case cmsSigRgbData: return Space::rgb;
    case cmsSigCmykData: return Space::cmyk;
    case cmsSigLabData: return Space::lab;
    default: return std::nullopt;
  }
}

/* Whether the profile works in `direction`. It may have only the perceptual table, which then serves every
 * rendering intent. */
bool converts(cmsHPROFILE profile, cmsUInt32Number direction) {
  // Profiles made of a matrix and curves pass as well, since lcms falls back to looking for those
  // when there is no table.
  return cmsIsIntentSupported(profile, INTENT_RELATIVE_COLORIMETRIC, direction) ||
         cmsIsIntentSupported(profile, INTENT_PERCEPTUAL, direction);
}

cmsCIEXYZ xyz(const float* v) { return {v[0], v[1], v[2]}; }

// Written so that NaN fails every comparison and is rejected; the upper bound also excludes
// infinity.
bool isWhite(const float* v) {
  return v[0] > 0 && v[1] > 0 && v[2] > 0 && v[0] < 10 && v[1] < 10 && v[2] < 10;
}

// Owns a tone curve for the length of one expression. That is enough, since lcms copies a curve
// when it is written to a profile.
class Curve : tovk::NotCopied {
 public:
  explicit Curve(double gamma) : curve_(cmsBuildGamma(nullptr, gamma)) {}
  // lcms reads as many parameters as the type calls for, without knowing the length of the list:
  // type 4 needs five.
  explicit Curve(int type, std::initializer_list<double> parameters)
      : curve_(cmsBuildParametricToneCurve(nullptr, type, parameters.begin())) {}
  ~Curve() { cmsFreeToneCurve(curve_); }
  cmsToneCurve* get() const { return curve_; }

 private:
  cmsToneCurve* curve_;
};

bool isGamma(float gamma) { return gamma > 0.01f && gamma < 100; }

// Takes ownership of the handle in every case: it is closed here if the color space is not one of
// ours. A null handle gives null, so callers can pass on the result of lcms untested.
ProfileRef adopt(cmsHPROFILE handle) {
  if (!handle) return {};
  const std::optional<Space> space = spaceOf(handle);
  if (!space) {
    cmsCloseProfile(handle);
    return {};
  }
  return TAVMake<Profile>(handle, *space);
}

ProfileRef grayProfile(cmsToneCurve* curve, const char* description) {
  cmsHPROFILE handle = cmsCreateGrayProfile(cmsD50_xyY(), curve);
  if (handle) writeDescription(handle, description);
  return adopt(handle);
}

/* Gives ICC data a fixed date in place of the time when they were made, so that equal profiles have equal
 * data. */
void fixCreationDate(std::vector<uint8_t>& data) {
  // Big-endian 16-bit numbers: 2000 becomes the bytes 7 and 208, as 7 * 256 + 208 = 2000. The date
  // starts at byte 24 of the ICC header.
  constexpr uint8_t date[] = {2000 >> 8, 2000 & 0xFF, 0, 1, 0, 1, 0, 0, 0, 0, 0, 0}; /* January 1, 0:00 */
  constexpr size_t offset = 24;
  if (data.size() >= offset + sizeof date) std::ranges::copy(date, data.begin() + offset);
}

}  // namespace

template <class Parts>
ProfileRef Profile::withParts(ProfileRef profile, const Parts& parts) {
  if (profile) profile->parts_ = parts;
  return profile;
}

Profile::~Profile() {
  if (handle_) cmsCloseProfile(handle_);
}

void* Profile::handle() const {
  if (make_)
    std::call_once(made_, [this] {
      // The handle is taken out of the temporary profile, whose destructor would otherwise close
      // it.
      if (const ProfileRef made = make_(Use::any)) handle_ = std::exchange(made->handle_, nullptr);
    });
  return handle_;
}

// The quicker handle is kept apart from the full one, so a deferred profile that serves as both
// source and destination is computed twice.
void* Profile::handleAsSource() const {
  if (!make_) return handle_;
  std::call_once(sourceMade_, [this] { source_ = make_(Use::sourceOnly); });
  return source_ ? source_->handle_ : nullptr;
}

ProfileRef Profile::fromIcc(std::span<const uint8_t> data) {
  constexpr size_t largest = size_t{1} << 28;
  // An ICC header alone takes 128 bytes. The upper limit also keeps the size within the 32 bits
  // that lcms accepts.
  if (data.size() < 128 || data.size() > largest) return {};
  cmsHPROFILE handle = cmsOpenProfileFromMem(data.data(), static_cast<cmsUInt32Number>(data.size()));
  if (!handle) return {};
  const std::optional<Space> space = spaceOf(handle);
  const cmsProfileClassSignature kind = cmsGetDeviceClass(handle);
  const bool usable = space && kind != cmsSigLinkClass && kind != cmsSigNamedColorClass &&
                      converts(handle, LCMS_USED_AS_INPUT);
  if (!usable) {
    cmsCloseProfile(handle);
    return {};
  }
  // Keeping the bytes marks the profile as read, so `data` returns them unchanged and `isCopyOf`
  // can compare them.
  return TAVMake<Profile>(handle, *space, std::vector<uint8_t>(data.begin(), data.end()));
}

ProfileRef Profile::make(const CalGray& parts) {
  if (!isWhite(parts.white) || !isGamma(parts.gamma)) return {};
  // At most 15 characters are written, which leaves a zero at the end, as `to_chars` adds none. A
  // gamma of 2.2 gives "Gray Gamma 2.2".
  char gamma[16] = {};
  std::to_chars(gamma, std::end(gamma) - 1, parts.gamma);
  return withParts(grayProfile(Curve(parts.gamma).get(), ("Gray Gamma " + std::string(gamma)).c_str()),
                   parts);
}

/* A CalRGB matrix is relative to its own white point; ICC profiles are relative to D50. */
ProfileRef Profile::make(const CalRgb& parts) {
  if (!isWhite(parts.white) || !std::ranges::all_of(parts.gamma, isGamma) ||
      !std::ranges::all_of(parts.matrix, [](float value) { return std::isfinite(value); }))
    return {};
  cmsHPROFILE handle = cmsCreateProfilePlaceholder(nullptr);
  if (!handle) return {};
  cmsSetProfileVersion(handle, 2.4);
  cmsSetDeviceClass(handle, cmsSigDisplayClass);
  cmsSetColorSpace(handle, cmsSigRgbData);
  cmsSetPCS(handle, cmsSigXYZData);
  writeDescription(handle, "Calibrated RGB");
  const cmsCIEXYZ white = xyz(parts.white);
  bool sound = cmsWriteTag(handle, cmsSigMediaWhitePointTag, cmsD50_XYZ());
  const cmsTagSignature colorants[] = {cmsSigRedColorantTag, cmsSigGreenColorantTag, cmsSigBlueColorantTag};
  const cmsTagSignature curves[] = {cmsSigRedTRCTag, cmsSigGreenTRCTag, cmsSigBlueTRCTag};
  for (int i = 0; i < 3; ++i) {
    const cmsCIEXYZ primary = xyz(parts.matrix + 3 * i);
    cmsCIEXYZ adapted;
    // After one failure the remaining steps are skipped. Each primary is adapted from the space's
    // own white to D50, which is why D50 is written as the media white above.
    sound = sound && cmsAdaptToIlluminant(&adapted, &white, cmsD50_XYZ(), &primary) &&
            cmsWriteTag(handle, colorants[i], &adapted) &&
            cmsWriteTag(handle, curves[i], Curve(parts.gamma[i]).get());
  }
  if (!sound) {
    cmsCloseProfile(handle);
    return {};
  }
  return withParts(adopt(handle), parts);
}

ProfileRef Profile::make(const CalLab& parts) {
  if (!isWhite(parts.white)) return {};
  // The white, black and range do not affect the handle: all CalLab spaces get the same Lab
  // profile and differ only in `parts`.
  return withParts(adopt(cmsCreateLab4Profile(nullptr)), parts);
}

const ProfileRef& Profile::sRgb() {
  // Never deleted, so that the reference stays valid while static objects are destroyed at exit.
  static const auto& profile = *new ProfileRef([] {
    cmsHPROFILE handle = cmsCreate_sRGBProfile();
    if (handle) writeDescription(handle, "sRGB IEC61966-2.1");
    return adopt(handle);
  }());
  return profile;
}

const ProfileRef& Profile::sGray() {
  // Type 4 is (a * x + b) ^ g from d upward and c * x below, with the parameters in the order g,
  // a, b, c, d. For x = 0.5 it gives about 0.214; for x = 0.02, 0.02 / 12.92 = 0.0015.
  static const auto& profile = *new ProfileRef(grayProfile(
      Curve(4, {2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045}).get(), "Gray with the curve of sRGB"));
  return profile;
}

const ProfileRef& Profile::lab() {
  static const auto& profile = *new ProfileRef(adopt(cmsCreateLab4Profile(nullptr)));
  return profile;
}

const ProfileRef& Profile::press() {
  // Only the function is stored here; the tables are computed when a handle is first asked for.
  static const auto& profile = *new ProfileRef(TAVMake<Profile>(makePressProfile, Space::cmyk));
  return profile;
}

const ProfileRef& Profile::standard(Space space) {
  switch (space) {
    case Space::gray: return sGray();
    case Space::rgb: return sRgb();
    case Space::cmyk: return press();
    default: return lab();
  }
}

const std::vector<uint8_t>& Profile::data() const {
  std::call_once(saved_, [this] {
    cmsUInt32Number size = 0;
    // Bytes that the profile was read from are left alone, including their date. The call without
    // a buffer only finds the size.
    if (!data_.empty() || !handle() || !cmsSaveProfileToMem(handle(), nullptr, &size)) return;
    data_.resize(size);
    if (!cmsSaveProfileToMem(handle(), data_.data(), &size)) data_.clear();
    fixCreationDate(data_);
  });
  return data_;
}

std::string Profile::description() const {
  if (!handle()) return {};
  const cmsUInt32Number size = cmsGetProfileInfoASCII(handle(), cmsInfoDescription, "en", "US", nullptr, 0);
  // The size includes the final zero, so anything below 2 means an empty description.
  if (size < 2 || size > 4096) return {};
  std::string text(size, '\0');
  cmsGetProfileInfoASCII(handle(), cmsInfoDescription, "en", "US", text.data(), size);
  text.resize(text.find('\0') == text.npos ? text.size() : text.find('\0'));
  return text;
}

bool Profile::isOutput() const { return handle() && converts(handle(), LCMS_USED_AS_OUTPUT); }

bool Profile::isSimple() const { return handle() && cmsIsMatrixShaper(handle()) != 0; }

}  // namespace tovk::color
