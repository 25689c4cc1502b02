/* A model of CMYK halftone printing by the Neugebauer equations: a color is the mean of the sixteen
 * overprints of solid inks, weighted by their areas, with dot gain that peaks in the midtones. The mean is
 * taken of square roots (the Yule-Nielsen correction), since light spreads between the dots within the paper.
 * The inverse, from a color to inks, is found by iteration, with gray component replacement. */
#include "platform/color/press.h"

#include <lcms2.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "platform/color/table_profile.h"

namespace tovk::color {
namespace {

using Inks = std::array<double, 4>;

/* Lab colors of the overprints of solid inks on coated paper under D50, as measured for FOGRA39. The index
 * has a bit for each ink: cyan 1, magenta 2, yellow 4, black 8. */
constexpr cmsCIELab solids[16] = {{95, 0, -2},  {55, -37, -50}, {48, 74, -3}, {24, 22, -46},
                                  {89, -5, 93}, {50, -65, 27},  {47, 68, 48}, {23, 0, 0},
                                  {16, 0, 0},   {10, -8, -10},  {10, 14, 1},  {8, 6, -6},
                                  {16, -3, 12}, {11, -13, 4},   {11, 9, 7},   {9, 0, 2}};
/* The dot gain of each ink at a tint of 50 %, fitted to the same measurements. */
constexpr double growth[4] = {0.05, 0.02, 0, -0.01};

using Triple = std::array<double, 3>;
using Overlaps = std::array<Triple, 8>;

double areaOf(int ink, double tone) { return tone + 4 * growth[ink] * tone * (1 - tone); }

Triple between(const Triple& from, const Triple& to, double part) {
  return {from[0] + (to[0] - from[0]) * part, from[1] + (to[1] - from[1]) * part,
          from[2] + (to[2] - from[2]) * part};
}

/* A color in XYZ, with its derivatives by cyan, magenta and yellow. */
struct Mixture {
  Triple color;
  Triple slopes[3];
};

Mixture mixColors(const Overlaps& overlaps, const Inks& inks) {
  const double cyan = areaOf(0, inks[0]), magenta = areaOf(1, inks[1]), yellow = areaOf(2, inks[2]);
  auto mixed = [&](int first, int u, double alongU, int v, double alongV) {
    return between(between(overlaps[first], overlaps[first + u], alongU),
                   between(overlaps[first + v], overlaps[first + u + v], alongU), alongV);
  };
  const Triple ends[3][2] = {{mixed(0, 2, magenta, 4, yellow), mixed(1, 2, magenta, 4, yellow)},
                             {mixed(0, 1, cyan, 4, yellow), mixed(2, 1, cyan, 4, yellow)},
                             {mixed(0, 1, cyan, 2, magenta), mixed(4, 1, cyan, 2, magenta)}};
  const Triple roots = between(ends[0][0], ends[0][1], cyan);
  Mixture mixture{{roots[0] * roots[0], roots[1] * roots[1], roots[2] * roots[2]}, {}};
  for (int ink = 0; ink < 3; ++ink)
    for (int k = 0; k < 3; ++k)
      mixture.slopes[ink][k] =
          2 * roots[k] * (ends[ink][1][k] - ends[ink][0][k]) * (1 + 4 * growth[ink] * (1 - 2 * inks[ink]));
  return mixture;
}

/* Returns the cube-root function f(t) of the CIE Lab formulas at t = `part`, and its derivative there. */
std::pair<double, double> lightness(double part) {
  constexpr double knee = 6.0 / 29, lowSlope = 1 / (3 * knee * knee);
  if (part <= knee * knee * knee) return {part * lowSlope + 4.0 / 29, lowSlope};
  const double root = std::cbrt(static_cast<float>(part));
  return {root, root / (3 * part)};
}

cmsCIELab labOf(const Triple& color) {
  const cmsCIEXYZ* white = cmsD50_XYZ();
  const cmsCIEXYZ xyz{color[0] * white->X, color[1] * white->Y, color[2] * white->Z};
  cmsCIELab lab;
  cmsXYZ2Lab(nullptr, &lab, &xyz);
  return lab;
}

/* The difference between a mixture and a color in Lab, with its derivatives by each ink. Differences in
 * saturation count half, so that a color that no inks can make keeps its lightness and hue. */
struct Fit {
  Triple error;
  Triple slopes[3];
  double squares;
};

double dot(const Triple& a, const Triple& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }

Fit fitOf(const Mixture& mixture, const cmsCIELab& wanted) {
  const auto [x, xSlope] = lightness(mixture.color[0]);
  const auto [y, ySlope] = lightness(mixture.color[1]);
  const auto [z, zSlope] = lightness(mixture.color[2]);
  const double squaredChroma = wanted.a * wanted.a + wanted.b * wanted.b + 1; /* never 0, even for gray */
  auto weighted = [&](double l, double a, double b) {
    const double part = (a * wanted.a + b * wanted.b) / squaredChroma / 2;
    return Triple{l, a - part * wanted.a, b - part * wanted.b};
  };
  Fit fit{weighted(116 * y - 16 - wanted.L, 500 * (x - y) - wanted.a, 200 * (y - z) - wanted.b), {}, 0};
  for (int ink = 0; ink < 3; ++ink) {
    const Triple& slope = mixture.slopes[ink];
    const double dx = slope[0] * xSlope, dy = slope[1] * ySlope, dz = slope[2] * zSlope;
    fit.slopes[ink] = weighted(116 * dy, 500 * (dx - dy), 200 * (dy - dz));
  }
  fit.squares = dot(fit.error, fit.error);
  return fit;
}

/* One step of damped least squares. An ink at 0 or 1 that would leave this range is held in place by a
 * huge damping term. */
Inks stepFrom(Inks inks, const Fit& fit, double damping) {
  constexpr double immovable = 1e15;
  double m[3][4];
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) m[i][j] = dot(fit.slopes[i], fit.slopes[j]);
    m[i][3] = -dot(fit.slopes[i], fit.error);
    m[i][i] += inks[i] == (m[i][3] < 0 ? 0 : 1) ? immovable : damping;
  }
  for (int i = 0; i < 3; ++i) /* positive definite: no pivoting needed */
    for (int j = 0; j < 3; ++j) {
      const double factor = m[j][i] / m[i][i];
      for (int k = i; j != i && k < 4; ++k) m[j][k] -= factor * m[i][k];
    }
  for (int i = 0; i < 3; ++i) inks[i] = std::clamp(inks[i] + m[i][3] / m[i][i], 0.0, 1.0);
  return inks;
}

class Press {
 public:
  Press() {
    cmsCIEXYZ paper;
    cmsLab2XYZ(nullptr, &paper, &solids[0]);
    for (int i = 0; i < 16; ++i) {
      cmsCIEXYZ v;
      cmsLab2XYZ(nullptr, &v, &solids[i]);
      /* Scaled so that the paper is white. */
      roots_[i] = {std::sqrt(v.X / paper.X), std::sqrt(v.Y / paper.Y), std::sqrt(v.Z / paper.Z)};
    }
  }

  cmsCIELab look(const Inks& inks) const { return labOf(mixColors(underBlack(inks[3]), inks).color); }

  Inks inksFor(const cmsCIELab& wanted) const {
    const Inks without = solve(wanted, {0.3, 0.3, 0.3, 0});
    const double gray = std::min({without[0], without[1], without[2]});
    Inks start = without;
    constexpr double mostBlack = 0.97; /* solid black would leave dark colors no room for their hue */
    /* All dark grays need the most of the other inks, so their black follows from the lightness. */
    if (gray > 0.2) start[3] = std::min(mostBlack * std::pow((gray - 0.2) / 0.8, 1.5), 1.04 - wanted.L / 100);
    return start[3] > 0 ? solve(wanted, start) : without;
  }

 private:
  /* Returns the eight overprints of cyan, magenta and yellow, each printed over with the tint `black`, as
   * square roots of XYZ. */
  Overlaps underBlack(double black) const {
    Overlaps overlaps;
    for (int i = 0; i < 8; ++i) overlaps[i] = between(roots_[i], roots_[i + 8], areaOf(3, black));
    return overlaps;
  }

  /* Finds the cyan, magenta and yellow that come nearest to `wanted`, by damped least squares. `inks` is
   * the first guess; its black is not changed. */
  Inks solve(const cmsCIELab& wanted, Inks inks) const {
    const Overlaps overlaps = underBlack(inks[3]);
    Fit now = fitOf(mixColors(overlaps, inks), wanted);
    double damping = 1;
    for (int round = 0; round < 25 && now.squares > 0.01 && damping < 1e9; ++round) {
      const Inks next = stepFrom(inks, now, damping);
      const Fit then = fitOf(mixColors(overlaps, next), wanted);
      if (std::fabs(now.squares - then.squares) < now.squares * 1e-4) break;
      damping *= then.squares < now.squares ? 0.3 : 10;
      if (then.squares >= now.squares) continue;
      inks = next;
      now = then;
    }
    return inks;
  }

  std::array<Triple, 16> roots_; /* of the XYZ of `solids`, relative to the paper */
};

/* The color engine finds the black point of a source profile by converting black to inks and back. This
 * covers the grid nodes that such a conversion reads. */
bool isNearBlack(const Lab& color) {
  return color.L < 15 && std::fabs(color.a) < 20 && std::fabs(color.b) < 20;
}

}  // namespace

ProfileRef makePressProfile(Profile::Use use) {
  const Press press;
  return makeTableProfile(
      Space::cmyk, "Coated paper, four inks",
      [&](const double* parts) {
        const cmsCIELab lab = press.look({parts[0], parts[1], parts[2], parts[3]});
        return Lab{lab.L, lab.a, lab.b};
      },
      [&](const Lab& color, double* parts) {
        if (use == Profile::Use::sourceOnly && !isNearBlack(color)) return;
        const Inks inks = press.inksFor({color.L, color.a, color.b});
        std::copy(inks.begin(), inks.end(), parts);
      });
}

}  // namespace tovk::color
