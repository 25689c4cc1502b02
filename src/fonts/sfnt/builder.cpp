/*
 * Builds a TrueType font in memory from glyph paths with cubic curves. TtBuildAddGlyph converts a
 * path to quadratic contours, appends the encoded outline to the builder's glyf bytes, and records
 * where it ends, its box and its point counts; glyph IDs follow the order of these calls.
 * TtBuildFinish then derives the other tables from those records and from the builder's info, so
 * it comes after the last glyph. Several tables have to agree with one another: head and loca
 * share hasLongOffsets, and head, hhea and OS/2 share fontBox.
 */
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
// The range into which makeCmap moves codes 32 to 255 for Windows.
constexpr uint16_t firstSymbol = 0xF020, lastSymbol = 0xF0FF;

struct GlyphPoint {
  int x, y;
  bool onCurve;
};
using Contour = Vector<GlyphPoint>;

template <class Integer>
Integer rounded(double value) {
  // Rounds halves upward: 12.5 gives 13 and -12.5 gives -12. Clamping to 32 bits first keeps the
  // conversion to an integer defined; a value that does not fit Integer, such as 40000 for
  // int16_t, raises badFontProgram.
  return checkedCast<Integer>(saturate<int32_t>(std::floor(value + 0.5)), err::badFontProgram);
}

GlyphPoint pointAt(Point p, bool onCurve) { return {rounded<int16_t>(p.x), rounded<int16_t>(p.y), onCurve}; }

/* The contours of a glyph, while its path is being converted. */
struct Outline {
  Vector<Contour> contours;
  Point start, current; /* the first and the last point of the current subpath */
  bool isOpen = false;  /* the last contour belongs to the current subpath */

  /* Returns the contour of the current subpath. It is begun only now, so that a lone move leaves nothing. */
  Contour& openContour() {
    // The contour begins with `current`, the point that the last move or close left behind. A line
    // that directly follows a close therefore starts a new contour at the old start point.
    if (!std::exchange(isOpen, true)) contours.push_back({pointAt(current, true)});
    return contours.back();
  }
};

void TtBuildMoveTo(Outline& outline, Point to) {
  outline.start = outline.current = to;
  outline.isOpen = false;
}

void TtBuildLineTo(Outline& outline, Point to) {
  outline.openContour().push_back(pointAt(to, true));
  outline.current = to;
}

/* Approximates a cubic curve by quadratic pieces. The error is proportional to `a`, the coefficient of
 * t^3, and inversely proportional to the cube of the number of pieces. */
void TtBuildCurveTo(Outline& outline, Point p1, Point p2, Point p3) {
  const Point p0 = outline.current;
  // The curve in power form, a*t^3 + b*t^2 + c*t + p0, which `place` evaluates.
  const Point a = p3 - p0 + (p1 - p2) * 3, b = (p0 - p1 * 2 + p2) * 3, c = (p1 - p0) * 3;
  // The number of pieces is the smallest whose cube reaches `error`, up to 16. If the larger
  // coordinate of `a` is 1000, `error` is 125 and 5 pieces are used. If `a` is 0, the curve is
  // already quadratic and one piece reproduces it.
  const double error = std::max(std::abs(a.x), std::abs(a.y)) / 8;
  int pieces = 1;
  while (pieces < mostPieces && pieces * pieces * pieces < error) ++pieces;
  const double step = 1.0 / pieces;
  const auto place = [&](double t) { return ((a * t + b) * t + c) * t + p0; };
  // The derivative, scaled by `step` so that it refers to a parameter running from 0 to 1 within
  // one piece.
  const auto tangent = [&](double t) { return ((a * (3 * t) + b * 2) * t + c) * step; };
  Contour& contour = outline.openContour();
  for (int i = 0; i < pieces; ++i) {
    const double from = i * step, to = from + step;
    // The control point would be start + tangent/2 seen from one end of the piece and end -
    // tangent/2 seen from the other; this is the mean of both. No on-curve point is written
    // between pieces, because TrueType implies one midway between two successive control points.
    contour.push_back(pointAt((place(from) + place(to)) * 0.5 + (tangent(from) - tangent(to)) * 0.25, false));
  }
  // The end is taken from the path itself, not computed, so the next segment joins exactly.
  contour.push_back(pointAt(p3, true));
  outline.current = p3;
}

/* Adds no line back to the start, since TrueType contours are always closed. */
void TtBuildClosePath(Outline& outline) { TtBuildMoveTo(outline, outline.start); }

/* Converts a path to contours. The points are reversed, since TrueType contours run in the opposite
 * direction to those of PostScript fonts. */
Vector<Contour> contoursOf(const Path& path) {
  Outline outline;
  // A move or line consumes one point, a curve three and a close none, so `points` must hold as
  // many as the steps call for.
  const Point* next = path.points.data();
  for (Path::Step step : path.steps) {
    if (step == Path::move) TtBuildMoveTo(outline, *next++);
    if (step == Path::line) TtBuildLineTo(outline, *next++);
    if (step == Path::close) TtBuildClosePath(outline);
    if (step != Path::curve) continue;
    TtBuildCurveTo(outline, next[0], next[1], next[2]);
    next += 3;
  }
  std::ranges::reverse(outline.contours);
  // Contours end with an on-curve point, be it of a line or of a curve, so they also begin with
  // one after the reversal.
  for (Contour& contour : outline.contours) std::ranges::reverse(contour);
  return std::move(outline.contours);
}

/* Writes each value as 16 bits. */
void words(ByteWriter& out, std::initializer_list<int> values) {
  for (int value : values) out.u16(static_cast<uint16_t>(value));
}

void zeros(ByteWriter& out, size_t bytes) { out.data.resize(out.data.size() + bytes); }

// Writes each coordinate as the difference from the previous point, the first one from 0: 100,
// 150, 120 become 100, 50, -30. The difference runs on from one contour to the next. Two neighbors
// more than 16 bits apart, such as -20000 and 20000, raise an error.
void writeDeltas(ByteWriter& out, const Contour& points, int GlyphPoint::* coordinate) {
  int previous = 0;
  for (const GlyphPoint& point : points) {
    words(out, {rounded<int16_t>(point.*coordinate - previous)});
    previous = point.*coordinate;
  }
}

/* Appends a glyph's outline to the glyf table, and fills in the fields of `glyph` that describe it. */
void TtBuildEndGlyph(TtBuild& builder, TtBuild::Glyph& glyph, const Vector<Contour>& contours) {
  Contour points;
  for (const Contour& contour : contours) points.insert(points.end(), contour.begin(), contour.end());
  // Point indices are stored in 16 bits.
  requireFont(points.size() <= INT16_MAX);
  // A glyph without an outline, such as a space, adds no bytes, and its `end` stays equal to that
  // of the glyph before it.
  if (points.empty()) return;
  // The box spans the control points as well as the points on the curve.
  const auto [left, right] = std::ranges::minmax(points, {}, &GlyphPoint::x);
  const auto [bottom, top] = std::ranges::minmax(points, {}, &GlyphPoint::y);
  ByteWriter out;
  words(out, {static_cast<int>(contours.size()), left.x, bottom.y, right.x, top.y});
  // Each contour is described by the index of its last point: sizes 4 and 3 give 3 and 6.
  int last = -1;
  for (const Contour& contour : contours) words(out, {last += static_cast<int>(contour.size())});
  out.u16(0); /* instructionLength: no instructions */
  // Only the on-curve bit is ever set. With the bits for short and repeated coordinates clear, a
  // reader expects a 16-bit difference for each coordinate, which is what writeDeltas produces.
  for (const GlyphPoint& point : points) out.u8(point.onCurve);
  writeDeltas(out, points, &GlyphPoint::x);
  writeDeltas(out, points, &GlyphPoint::y);
  // An even length is needed because the short loca format stores half of each offset.
  zeros(out, out.data.size() % 2);
  // The shared table grows only here, after the steps that can reject the outline.
  builder.glyf.bytes(out.data);
  glyph = {builder.glyf.data.size(),
           glyph.advance,
           {left.x, bottom.y, right.x, top.y},
           points.size(),
           contours.size()};
}

/* ---- The other tables: each function returns the bytes of the table that it is named after ---- */

using Box = TtBuild::Box;
using Glyph = TtBuild::Glyph;

Box fontBox(const TtBuild& builder) {
  // The start values make xMax at least 0 and yMax at least lowestTop, whatever the glyphs are.
  Box all = {INT16_MAX, INT16_MAX, 0, lowestTop};
  for (const Glyph& glyph : builder.glyphs)
    all = {std::min(all.xMin, glyph.box.xMin), std::min(all.yMin, glyph.box.yMin),
           std::max(all.xMax, glyph.box.xMax), std::max(all.yMax, glyph.box.yMax)};
  return all;
}

// Short offsets are halved and stored in 16 bits, so they reach 131070 bytes; a glyf table of
// 131072 bytes needs the long format.
bool hasLongOffsets(const TtBuild& builder) { return builder.glyf.data.size() / 2 > UINT16_MAX; }

Vector<uint8_t> makeHead(const TtBuild& builder) {
  constexpr uint32_t magicNumber = 0x5F0F3CF5;
  constexpr int sideBearingAtZero = 2, lowestRecPPEM = 1, leftToRight = 2;
  const Box box = fontBox(builder);
  ByteWriter out;
  out.u32(version1);
  zeros(out, 8); /* revision and checksum */
  out.u32(magicNumber);
  words(out, {sideBearingAtZero, builder.info.unitsPerEm});
  zeros(out, 16); /* dates */
  // The two fields after leftToRight are the loca format, 0 for short and 1 for long, and the
  // glyph data format.
  words(out,
        {box.xMin, box.yMin, box.xMax, box.yMax, 0, lowestRecPPEM, leftToRight, hasLongOffsets(builder), 0});
  return std::move(out.data);
}

Vector<uint8_t> makeHhea(const TtBuild& builder) {
  int widest = 0, leftBearing = INT16_MAX, rightBearing = INT16_MAX;
  for (const Glyph& glyph : builder.glyphs) {
    widest = std::max<int>(widest, glyph.advance);
    leftBearing = std::min(leftBearing, glyph.box.xMin);
    // The space between the box and the advance: an advance of 600 and an xMax of 550 leave 50.
    rightBearing = std::min(rightBearing, glyph.advance - glyph.box.xMax);
  }
  constexpr int caretRise = 1, caretRun = 0;
  ByteWriter out;
  out.u32(version1);
  words(out, {builder.info.ascender, builder.info.descender, builder.info.lineGap, widest, leftBearing,
              rightBearing, fontBox(builder).xMax, caretRise, caretRun});
  zeros(out, 12); /* from caretOffset to metricDataFormat */
  // The number of full entries in hmtx. It equals the glyph count because makeHmtx writes an
  // advance for every glyph.
  words(out, {static_cast<int>(builder.glyphs.size())});
  return std::move(out.data);
}

Vector<uint8_t> makeHmtx(const TtBuild& builder) {
  ByteWriter out;
  // The left side bearing is xMin, as the sideBearingAtZero flag in head promises.
  for (const Glyph& glyph : builder.glyphs) words(out, {glyph.advance, glyph.box.xMin});
  return std::move(out.data);
}

Vector<uint8_t> makeLoca(const TtBuild& builder) {
  const size_t bytes = hasLongOffsets(builder) ? 4 : 2, unit = hasLongOffsets(builder) ? 1 : 2;
  ByteWriter out;
  // There is one entry more than there are glyphs: the leading 0, then the end of each glyph,
  // which is also the start of the next. Glyphs of 20, 0 and 34 bytes give 0, 10, 10, 27 in the
  // short format.
  out.number(bytes, 0);
  for (const Glyph& glyph : builder.glyphs) out.number(bytes, static_cast<uint32_t>(glyph.end / unit));
  return std::move(out.data);
}

Vector<uint8_t> makeMaxp(const TtBuild& builder) {
  const auto most = [&](size_t Glyph::* count) {
    // Needs at least one glyph, which TtBuildFinish ensures.
    return static_cast<int>(std::ranges::max(builder.glyphs, {}, count).*count);
  };
  constexpr int zones = 1, instructions = 1, components = 1, componentDepth = 0;
  ByteWriter out;
  out.u32(version1);
  words(out,
        {static_cast<int>(builder.glyphs.size()), most(&Glyph::points), most(&Glyph::contours), 0, 0, zones});
  zeros(out, 10); /* the limits for instructions, from maxTwilightPoints to maxStackElements */
  words(out, {instructions, components, componentDepth});
  return std::move(out.data);
}

Vector<uint8_t> makeOs2(const TtBuild& builder) {
  const Box box = fontBox(builder);
  ByteWriter out;
  words(out, {0, builder.info.xAvgCharWidth, builder.info.usWeightClass, builder.info.usWidthClass,
              builder.info.fsType});
  for (const TtBuildInfo::Script& script : {builder.info.subscript, builder.info.superscript})
    words(out, {script.xSize, script.ySize, script.xOffset, script.yOffset});
  words(out, {builder.info.yStrikeoutSize, builder.info.yStrikeoutPosition, 0});
  zeros(out, 30); /* PANOSE, Unicode ranges and vendor */
  // The last two values are the Windows ascent and descent. The descent is stored without its
  // sign, so a yMin of -210 gives 210.
  words(out, {builder.info.fsSelection, firstSymbol, lastSymbol, builder.info.sTypoAscender,
              builder.info.sTypoDescender, builder.info.sTypoLineGap, box.yMax, std::abs(box.yMin)});
  return std::move(out.data);
}

Vector<uint8_t> makePost(const TtBuild& builder) {
  constexpr uint32_t withoutGlyphNames = 0x00030000;
  ByteWriter out;
  out.u32(withoutGlyphNames);
  out.u32(0); /* italic angle */
  words(out, {builder.info.underlinePosition, builder.info.underlineThickness});
  zeros(out, 20); /* isFixedPitch and the four memory estimates */
  return std::move(out.data);
}

Vector<uint8_t> makeCmap(const TtBuild& builder) {
  CmapTable table = {.macintoshFormat = 0, .windowsEncoding = sfnt::windowsSymbol};
  for (uint16_t code = 0; code < builder.codes.size(); ++code) {
    // Glyph 0 stands for a code without a glyph, so such codes are left out.
    if (builder.codes[code] == 0) continue;
    table.macintosh[code] = builder.codes[code];
    // Code 65 becomes 0xF041. Codes below 32 are reachable only through the Macintosh table.
    if (code >= ' ') table.windows[static_cast<uint16_t>(firstSymbol + code - ' ')] = builder.codes[code];
  }
  return writeCmap(table);
}

Vector<uint8_t> makeName(const TtBuild& builder) {
  // Name records are ordered by platform, Macintosh before Windows, so the Windows ones are
  // collected apart and appended at the end.
  NameRecords records, wide;
  for (uint16_t id = 0; id < builder.info.names.size(); ++id) {
    if (builder.info.names[id].empty()) continue;
    records.push_back({sfnt::macintosh, sfnt::macRoman, sfnt::macEnglish, id, builder.info.names[id]});
    wide.push_back({sfnt::windows, sfnt::windowsSymbol, sfnt::windowsEnglish, id, {}});
    // Windows names are big-endian UTF-16, so each byte gets a zero byte in front: "A" becomes 00
    // 41.
    for (char c : builder.info.names[id]) wide.back().text.append({'\0', c});
  }
  records.insert(records.end(), wide.begin(), wide.end());
  return writeNames(records);
}

}  // namespace

void TtBuildAddGlyph(TtBuild& builder, uint8_t code, double advance, const Path& outline) {
  const size_t id = builder.glyphs.size();
  // Keeps the glyph count within the 16 bits that maxp and hhea have for it.
  requireFont(id < UINT16_MAX);
  // `end` starts at the current size of glyf, which is already right for an empty outline. A
  // negative advance raises an error.
  Glyph glyph = {builder.glyf.data.size(), rounded<uint16_t>(advance)};
  TtBuildEndGlyph(builder, glyph, contoursOf(outline));
  // Codes map to one-byte glyph IDs, so glyphs from 256 on are stored but get no code.
  if (id <= UINT8_MAX) TtBuildMapCode(builder, code, static_cast<uint8_t>(id));
  builder.glyphs.push_back(glyph);
}

Vector<uint8_t> TtBuildFinish(const TtBuild& builder) {
  require(!builder.glyphs.empty());
  return SfntWriteFont(version1, {{fourCharacters("OS/2"), makeOs2(builder)},
                                  {fourCharacters("cmap"), makeCmap(builder)},
                                  {fourCharacters("glyf"), builder.glyf.data},
                                  {fourCharacters("head"), makeHead(builder)},
                                  {fourCharacters("hhea"), makeHhea(builder)},
                                  {fourCharacters("hmtx"), makeHmtx(builder)},
                                  {fourCharacters("loca"), makeLoca(builder)},
                                  {fourCharacters("maxp"), makeMaxp(builder)},
                                  {fourCharacters("name"), makeName(builder)},
                                  {fourCharacters("post"), makePost(builder)}});
}

}  // namespace tovk
