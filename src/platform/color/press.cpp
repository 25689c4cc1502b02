/* What four halftoned inks look like, by Neugebauer's equations: the mean of the sixteen ways in which full
 * dots can overlap, each weighted with the area it takes. Dots grow in print, most in the middle tones. The
 * way back, from a color to inks, is found by iteration, with black taking the place of gray made of three
 * inks. */
#include "platform/color/press.h"

#include <lcms2.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "platform/color/table_profile.h"

namespace tovk::color {
namespace {

using Inks = std::array<double, 4>;

/* Solid inks on coated paper under D50, as the printing standards give them. Bits: cyan 1, magenta 2, yellow
 * 4, black 8. */
constexpr cmsCIELab solids[16] = {{95, 0, -2},  {55, -37, -50}, {48, 74, -3}, {24, 17, -46},
                                  {89, -5, 93}, {50, -66, 26},  {47, 68, 48}, {23, 0, 0},
                                  {16, 0, 0},   {12, -3, -5},   {12, 5, 0},   {9, 1, -5},
                                  {15, 0, 4},   {10, -3, 2},    {11, 4, 3},   {8, 0, 0}};
constexpr double growth[4] = {0.14, 0.14, 0.14, 0.17}; /* of a half-tone dot */

class Press {
 public:
  Press() {
    cmsCIEXYZ paper;
    cmsLab2XYZ(nullptr, &paper, &solids[0]);
    for (int i = 0; i < 16; ++i) {
      cmsCIEXYZ v;
      cmsLab2XYZ(nullptr, &v, &solids[i]);
      const cmsCIEXYZ* white = cmsD50_XYZ(); /* the paper is white */
      xyz_[i] = {v.X / paper.X * white->X, v.Y / paper.Y * white->Y, v.Z / paper.Z * white->Z};
    }
  }

  cmsCIELab look(const Inks& inks) const {
    double area[4];
    for (int i = 0; i < 4; ++i) area[i] = inks[i] + 4 * growth[i] * inks[i] * (1 - inks[i]);
    cmsCIEXYZ sum{0, 0, 0};
    for (int i = 0; i < 16; ++i) {
      double weight = 1;
      for (int ink = 0; ink < 4; ++ink) weight *= i >> ink & 1 ? area[ink] : 1 - area[ink];
      sum.X += weight * xyz_[i].X, sum.Y += weight * xyz_[i].Y, sum.Z += weight * xyz_[i].Z;
    }
    cmsCIELab lab;
    cmsXYZ2Lab(nullptr, &lab, &sum);
    return lab;
  }

  Inks inksFor(const cmsCIELab& wanted) const {
    const Inks without = solve(wanted, {0.3, 0.3, 0.3, 0});
    const double gray = std::min({without[0], without[1], without[2]});
    Inks start = without;
    start[3] = gray > 0.2 ? std::pow((gray - 0.2) / 0.8, 1.5) : 0;
    return solve(wanted, start);
  }

 private:
  /* Cyan, magenta and yellow that come nearest to the color, with black as given: damped least squares. */
  Inks solve(const cmsCIELab& wanted, Inks inks) const {
    auto error = [&](const Inks& at) {
      const cmsCIELab lab = look(at);
      return std::array<double, 3>{lab.L - wanted.L, lab.a - wanted.a, lab.b - wanted.b};
    };
    auto squares = [](const std::array<double, 3>& e) { return e[0] * e[0] + e[1] * e[1] + e[2] * e[2]; };
    double damping = 1;
    std::array<double, 3> now = error(inks);
    for (int round = 0; round < 25 && squares(now) > 0.01; ++round) {
      double slope[3][3]; /* by ink, then L a b */
      for (int i = 0; i < 3; ++i) {
        Inks near = inks;
        const double step = inks[i] < 0.5 ? 0.01 : -0.01;
        near[i] += step;
        const std::array<double, 3> e = error(near);
        for (int k = 0; k < 3; ++k) slope[i][k] = (e[k] - now[k]) / step;
      }
      double m[3][4];
      for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j) {
          m[i][j] = slope[i][0] * slope[j][0] + slope[i][1] * slope[j][1] + slope[i][2] * slope[j][2];
          if (i == j) m[i][j] += damping;
        }
        m[i][3] = -(slope[i][0] * now[0] + slope[i][1] * now[1] + slope[i][2] * now[2]);
      }
      for (int i = 0; i < 3; ++i) /* positive definite: no pivoting needed */
        for (int j = 0; j < 3; ++j)
          if (j != i)
            for (int k = 3; k >= i; --k) m[j][k] -= m[j][i] / m[i][i] * m[i][k];
      Inks next = inks;
      for (int i = 0; i < 3; ++i) next[i] = std::clamp(inks[i] + m[i][3] / m[i][i], 0.0, 1.0);
      const std::array<double, 3> then = error(next);
      if (squares(then) < squares(now)) {
        inks = next, now = then, damping *= 0.3;
      } else if ((damping *= 10) > 1e9) {
        break;
      }
    }
    return inks;
  }

  std::array<cmsCIEXYZ, 16> xyz_;
};

}  // namespace

ProfileRef makePressProfile() {
  const Press press;
  return makeTableProfile(
      Space::cmyk, "Coated paper, four inks",
      [&](const double* parts) {
        const cmsCIELab lab = press.look({parts[0], parts[1], parts[2], parts[3]});
        return Lab{lab.L, lab.a, lab.b};
      },
      [&](const Lab& color, double* parts) {
        const Inks inks = press.inksFor({color.L, color.a, color.b});
        std::copy(inks.begin(), inks.end(), parts);
      });
}

}  // namespace tovk::color
