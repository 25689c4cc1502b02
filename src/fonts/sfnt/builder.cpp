#include "fonts/sfnt/builder.h"

#include <algorithm>
#include <cmath>

#include "fonts/sfnt/cmap_table.h"
#include "fonts/sfnt/name_table.h"
#include "fonts/sfnt/writer.h"
#include "platform/fonts/sfnt_ids.h"

namespace tovk {
namespace {

using graphics::Path;
using graphics::Point;

constexpr uint32_t version1 = 0x00010000;
constexpr int mostPieces = 16; /* the most quadratic pieces that one cubic curve is split into */
constexpr int lowestTop = 505; /* the smallest yMax that the font's bounding box gets, in font units */
constexpr uint16_t firstSymbol = 0xF020, lastSymbol = 0xF0FF;

struct GlyphPoint {
  int x, y;
  bool onCurve;
};
using Contour = Vector<GlyphPoint>;

template <class Integer>
Integer rounded(double value) {
  return checkedCast<Integer>(saturate<int32_t>(std::floor(value + 0.5)), err::badFontProgram);
}

GlyphPoint pointAt(Point p, bool onCurve) { return {rounded<int16_t>(p.x), rounded<int16_t>(p.y), onCurve}; }

/* Approximates a cubic curve by quadratic pieces. The error is proportional to `a`, the coefficient of
 * t^3, and inversely proportional to the cube of the number of pieces. */
void addCurve(Contour& contour, Point p0, Point p1, Point p2, Point p3) {
  const Point a = p3 - p0 + (p1 - p2) * 3, b = (p0 - p1 * 2 + p2) * 3, c = (p1 - p0) * 3;
  const double error = std::max(std::abs(a.x), std::abs(a.y)) / 8;
  int pieces = 1;
  while (pieces < mostPieces && pieces * pieces * pieces < error) ++pieces;
  const double step = 1.0 / pieces;
  const auto place = [&](double t) { return ((a * t + b) * t + c) * t + p0; };
  const auto tangent = [&](double t) { return ((a * (3 * t) + b * 2) * t + c) * step; };
  for (int i = 0; i < pieces; ++i) {
    const double from = i * step, to = from + step;
    contour.push_back(pointAt((place(from) + place(to)) * 0.5 + (tangent(from) - tangent(to)) * 0.25, false));
  }
  contour.push_back(pointAt(p3, true));
}

/* Converts a path to contours. The points are reversed, since TrueType contours run in the opposite
 * direction to those of PostScript fonts. */
Vector<Contour> contoursOf(const Path& outline) {
  Vector<Contour> contours;
  bool open = false;
  Point current, start;
  const Point* next = outline.points.data();
  for (Path::Step step : outline.steps) {
    if (step == Path::move || step == Path::close) {
      current = start = step == Path::move ? *next++ : start;
      open = false;
      continue;
    }
    if (!std::exchange(open, true)) contours.push_back({pointAt(current, true)});
    if (step == Path::curve) {
      addCurve(contours.back(), current, next[0], next[1], next[2]);
      next += 2;
    } else {
      contours.back().push_back(pointAt(*next, true));
    }
    current = *next++;
  }
  std::ranges::reverse(contours);
  for (Contour& contour : contours) std::ranges::reverse(contour);
  return contours;
}

void words(ByteWriter& out, std::initializer_list<int> values) {
  for (int value : values) out.u16(static_cast<uint16_t>(value));
}

void zeros(ByteWriter& out, size_t bytes) { out.data.resize(out.data.size() + bytes); }

void writeDeltas(ByteWriter& out, const Contour& points, int GlyphPoint::*coordinate) {
  int previous = 0;
  for (const GlyphPoint& point : points) {
    words(out, {rounded<int16_t>(point.*coordinate - previous)});
    previous = point.*coordinate;
  }
}

}  // namespace

void TtBuild::AddGlyph(uint8_t code, double advance, const Path& outline) {
  const Vector<Contour> contours = contoursOf(outline);
  Contour points;
  for (const Contour& contour : contours) points.insert(points.end(), contour.begin(), contour.end());
  require(points.size() <= INT16_MAX && glyphs_.size() < UINT16_MAX, err::badFontProgram);
  Glyph glyph = {glyf_.data.size(), rounded<uint16_t>(advance), {}, points.size(), contours.size()};
  if (!points.empty()) {
    const auto [left, right] = std::ranges::minmax(points, {}, &GlyphPoint::x);
    const auto [bottom, top] = std::ranges::minmax(points, {}, &GlyphPoint::y);
    glyph.box = {left.x, bottom.y, right.x, top.y};
    ByteWriter out;
    words(out, {static_cast<int>(contours.size()), left.x, bottom.y, right.x, top.y});
    int last = -1;
    for (const Contour& contour : contours) words(out, {last += static_cast<int>(contour.size())});
    out.u16(0); /* instructionLength: no instructions */
    for (const GlyphPoint& point : points) out.u8(point.onCurve);
    writeDeltas(out, points, &GlyphPoint::x);
    writeDeltas(out, points, &GlyphPoint::y);
    zeros(out, out.data.size() % 2);
    glyf_.bytes(out.data);
    glyph.end = glyf_.data.size();
  }
  if (glyphs_.size() <= UINT8_MAX) MapCode(code, static_cast<uint8_t>(glyphs_.size()));
  glyphs_.push_back(glyph);
}

TtBuild::Box TtBuild::fontBox() const {
  Box all = {INT16_MAX, INT16_MAX, 0, lowestTop};
  for (const Glyph& glyph : glyphs_)
    all = {std::min(all.xMin, glyph.box.xMin), std::min(all.yMin, glyph.box.yMin),
           std::max(all.xMax, glyph.box.xMax), std::max(all.yMax, glyph.box.yMax)};
  return all;
}

bool TtBuild::hasLongOffsets() const { return glyf_.data.size() / 2 > UINT16_MAX; }

Vector<uint8_t> TtBuild::head() const {
  constexpr uint32_t magicNumber = 0x5F0F3CF5;
  constexpr int sideBearingAtZero = 2, lowestRecPPEM = 1, leftToRight = 2;
  const Box box = fontBox();
  ByteWriter out;
  out.u32(version1);
  zeros(out, 8); /* revision and checksum */
  out.u32(magicNumber);
  words(out, {sideBearingAtZero, info_.unitsPerEm});
  zeros(out, 16); /* dates */
  words(out, {box.xMin, box.yMin, box.xMax, box.yMax, 0, lowestRecPPEM, leftToRight, hasLongOffsets(), 0});
  return std::move(out.data);
}

Vector<uint8_t> TtBuild::hhea() const {
  int widest = 0, leftBearing = INT16_MAX, rightBearing = INT16_MAX;
  for (const Glyph& glyph : glyphs_) {
    widest = std::max<int>(widest, glyph.advance);
    leftBearing = std::min(leftBearing, glyph.box.xMin);
    rightBearing = std::min(rightBearing, glyph.advance - glyph.box.xMax);
  }
  constexpr int caretRise = 1, caretRun = 0;
  ByteWriter out;
  out.u32(version1);
  words(out, {info_.ascender, info_.descender, info_.lineGap, widest, leftBearing, rightBearing,
              fontBox().xMax, caretRise, caretRun});
  zeros(out, 12);
  words(out, {static_cast<int>(glyphs_.size())});
  return std::move(out.data);
}

Vector<uint8_t> TtBuild::hmtx() const {
  ByteWriter out;
  for (const Glyph& glyph : glyphs_) words(out, {glyph.advance, glyph.box.xMin});
  return std::move(out.data);
}

Vector<uint8_t> TtBuild::loca() const {
  const size_t bytes = hasLongOffsets() ? 4 : 2, unit = hasLongOffsets() ? 1 : 2;
  ByteWriter out;
  out.number(bytes, 0);
  for (const Glyph& glyph : glyphs_) out.number(bytes, static_cast<uint32_t>(glyph.end / unit));
  return std::move(out.data);
}

Vector<uint8_t> TtBuild::maxp() const {
  const auto most = [&](size_t Glyph::*count) {
    return static_cast<int>(std::ranges::max(glyphs_, {}, count).*count);
  };
  constexpr int zones = 1, instructions = 1, components = 1, componentDepth = 0;
  ByteWriter out;
  out.u32(version1);
  words(out, {static_cast<int>(glyphs_.size()), most(&Glyph::points), most(&Glyph::contours), 0, 0, zones});
  zeros(out, 10); /* the limits for instructions, from maxTwilightPoints to maxStackElements */
  words(out, {instructions, components, componentDepth});
  return std::move(out.data);
}

Vector<uint8_t> TtBuild::os2() const {
  const Box box = fontBox();
  ByteWriter out;
  words(out, {0, info_.xAvgCharWidth, info_.usWeightClass, info_.usWidthClass, info_.fsType});
  for (const TtBuildInfo::Script& script : {info_.subscript, info_.superscript})
    words(out, {script.xSize, script.ySize, script.xOffset, script.yOffset});
  words(out, {info_.yStrikeoutSize, info_.yStrikeoutPosition, 0});
  zeros(out, 30); /* PANOSE, Unicode ranges and vendor */
  words(out, {info_.fsSelection, firstSymbol, lastSymbol, info_.sTypoAscender, info_.sTypoDescender,
              info_.sTypoLineGap, box.yMax, std::abs(box.yMin)});
  return std::move(out.data);
}

Vector<uint8_t> TtBuild::post() const {
  constexpr uint32_t withoutGlyphNames = 0x00030000;
  ByteWriter out;
  out.u32(withoutGlyphNames);
  out.u32(0); /* italic angle */
  words(out, {info_.underlinePosition, info_.underlineThickness});
  zeros(out, 20);
  return std::move(out.data);
}

Vector<uint8_t> TtBuild::cmap() const {
  CmapTable table = {.macintoshFormat = 0, .windowsEncoding = sfnt::windowsSymbol};
  for (uint16_t code = 0; code < codes_.size(); ++code) {
    if (codes_[code] == 0) continue;
    table.macintosh[code] = codes_[code];
    if (code >= ' ') table.windows[static_cast<uint16_t>(firstSymbol + code - ' ')] = codes_[code];
  }
  return writeCmap(table);
}

Vector<uint8_t> TtBuild::name() const {
  NameRecords records, wide;
  for (uint16_t id = 0; id < info_.names.size(); ++id) {
    if (info_.names[id].empty()) continue;
    records.push_back({sfnt::macintosh, sfnt::macRoman, sfnt::macEnglish, id, info_.names[id]});
    wide.push_back({sfnt::windows, sfnt::windowsSymbol, sfnt::windowsEnglish, id, {}});
    for (char c : info_.names[id]) wide.back().text.append({'\0', c});
  }
  records.insert(records.end(), wide.begin(), wide.end());
  return writeNames(records);
}

Vector<uint8_t> TtBuild::Finish() const {
  require(!glyphs_.empty());
  return SfntWrite(version1, {{sfntTag("OS/2"), os2()},
                              {sfntTag("cmap"), cmap()},
                              {sfntTag("glyf"), glyf_.data},
                              {sfntTag("head"), head()},
                              {sfntTag("hhea"), hhea()},
                              {sfntTag("hmtx"), hmtx()},
                              {sfntTag("loca"), loca()},
                              {sfntTag("maxp"), maxp()},
                              {sfntTag("name"), name()},
                              {sfntTag("post"), post()}});
}

}  // namespace tovk
