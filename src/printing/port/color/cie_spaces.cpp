/* Calibrated and ICC-based color spaces as the CIE-based spaces of PostScript. */
#include <algorithm>

#include "platform/color/engine.h"
#include "printing/port/color/color_spaces.h"
#include "printing/port/print_port.h"

namespace tovk {
namespace {

using Triple = const float (&)[3];

constexpr float d50[3] = {0.9642f, 1, 0.8249f}, noBlackPoint[3] = {};

/* Writes WhitePoint and BlackPoint, and closes the space. PostScript rejects a white point whose Y is not
 * 1 and a negative black point. */
void PSWriteWhiteBlackPoint(PSOutput& out, Triple white, Triple black) {
  out.print("/WhitePoint [%F 1 %F]\n", white[0], white[2]);
  if (*std::max_element(black, black + 3) > 0 && *std::min_element(black, black + 3) >= 0)
    out.print("/BlackPoint [%F %F %F]\n", black[0], black[1], black[2]);
  out.print(">>] ");
}

void PSWriteCIEBasedA(PSOutput& out, const color::CalGray& gray) {
  Triple white = gray.white;
  out.print("[/CIEBasedA <<\n/MatrixA [%F %F %F]\n/RangeLMN [0 %F 0 %F 0 %F]\n", white[0], white[1], white[2],
            white[0], white[1], white[2]);
  if (gray.gamma != 1) out.print("/DecodeA {%F exp}bind\n", gray.gamma);
  PSWriteWhiteBlackPoint(out, white, gray.black);
}

void PSWriteCIEBasedABC(PSOutput& out, const color::CalRgb& rgb) {
  out.print("[/CIEBasedABC <<\n/MatrixLMN [");
  for (const float value : rgb.matrix) out.print("%F ", value);
  out.print("]\n/DecodeLMN [");
  for (const float gamma : rgb.gamma) out.print("{%F exp}bind ", gamma);
  out.print("]\n");
  PSWriteWhiteBlackPoint(out, rgb.white, rgb.black);
}

void PSWriteLabCIEBasedABC(PSOutput& out, const graphics::ColorSpace& space, Triple white, Triple black) {
  const graphics::Interval a = space.GetRange(1), b = space.GetRange(2);
  out.print("[/CIEBasedABC <<\n/RangeABC [0 100 %F %F %F %F]\n", a.low, a.high, b.low, b.high);
  out.print(
      "/DecodeABC [{16 add 116 div} bind {500 div} bind {200 div} bind]\n/MatrixABC [1 1 1 1 0 0 0 0 -1]\n"
      "/RangeLMN [-.12 1.254  .13 1  -.5 1.64]\n/DecodeLMN [\n");
  for (const float factor : white)
    out.print("{dup 6 29 div ge {dup dup mul mul} {4 29 div sub 108 841 div mul} ifelse %F mul} bind\n",
              factor);
  out.print("]\n");
  PSWriteWhiteBlackPoint(out, white, black);
}

/* The color engine refers to a procedure for each tone curve, but does not write those of linear curves. Each
 * name is therefore defined as the identity first, behind the line that saves its old value. Since
 * version 2.16 it uses no names, and writes a linear curve as a procedure that returns 1. */
void defineLinearCurves(String& text) {
  for (size_t at = 0; (at = text.find(" known { ", at)) != String::npos; ++at) {
    const size_t name = text.rfind('/', at);
    text.insert(text.find('\n', at) + 1, text.substr(name, at - name) + " {} def\n");
  }
  constexpr std::string_view one = "{ 1 }";
  for (size_t at = 0; (at = text.find(one, at)) != String::npos;) text.replace(at, one.size(), "{}");
}

/* Writes the profile as a CIE-based space. Returns false, writing nothing, if the profile cannot be
 * converted, or is table-based and the LanguageLevel is below 3. */
bool WriteICCColorSpace(PDPSPrintPortImpl& port, const color::Profile& profile) {
  const UMVInterface2* engine = UMVGetInterface();
  if (!engine || (port.out.level() < 3 && !profile.isSimple())) return false;
  const auto intent =
      static_cast<uint32_t>(port.state().intent.value_or(color::Intent::relativeColorimetric));
  uint32_t size = 0;
  if (engine->ExtractCSA(&profile, intent, nullptr, &size, 0) != 0) return false;
  String text(size + 1, '\0');
  if (engine->ExtractCSA(&profile, intent, text.data(), &size, size + 1) != 0) return false;
  text.resize(std::min<size_t>(size, text.find('\0')));
  /* For a malformed profile the color engine may write "nan" or "inf", which are not PostScript numbers. */
  if (text.find("nan") != String::npos || text.find("inf") != String::npos) return false;
  defineLinearCurves(text);
  port.out.print("%s\n", text);
  return true;
}

bool areModerate(std::span<const float> numbers) {
  constexpr float largest = 10;
  return std::ranges::all_of(numbers, [](float number) { return std::fabs(number) <= largest; });
}

/* Printers divide by the components of the white point. */
bool isUsableWhite(std::span<const float> white) {
  constexpr float least = 0.001f;
  return areModerate(white) && std::ranges::all_of(white, [](float part) { return part >= least; });
}

}  // namespace

bool printerTakesCalibration(const graphics::ColorSpace& space) {
  constexpr float widestLabRange = 1000;
  for (const graphics::Interval& range : space.range)
    if (range.low < -widestLabRange || range.high > widestLabRange || range.low > range.high) return false;
  const auto* parts = space.profile ? &space.profile->parts() : nullptr;
  if (const auto* gray = std::get_if<color::CalGray>(parts))
    return isUsableWhite(gray->white) && areModerate(gray->black);
  if (const auto* rgb = std::get_if<color::CalRgb>(parts))
    return isUsableWhite(rgb->white) && areModerate(rgb->black) && areModerate(rgb->matrix);
  const auto* lab = std::get_if<color::CalLab>(parts);
  return !lab || (isUsableWhite(lab->white) && areModerate(lab->black));
}

bool writeCIEBasedSpace(PDPSPrintPortImpl& port, const graphics::ColorSpace& space) {
  const auto* parts = space.profile ? &space.profile->parts() : nullptr;
  if (const auto* gray = std::get_if<color::CalGray>(parts))
    PSWriteCIEBasedA(port.out, *gray);
  else if (const auto* rgb = std::get_if<color::CalRgb>(parts))
    PSWriteCIEBasedABC(port.out, *rgb);
  else if (const auto* lab = std::get_if<color::CalLab>(parts))
    PSWriteLabCIEBasedABC(port.out, space, lab->white, lab->black);
  else if (space.family == graphics::ColorSpace::lab)
    PSWriteLabCIEBasedABC(port.out, space, d50, noBlackPoint);
  else
    return WriteICCColorSpace(port, *space.profile);
  return true;
}

}  // namespace tovk
