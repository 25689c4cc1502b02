/* Converts a client's string or glyphs to text runs. All runs are built before any is inserted, so an
 * error leaves the text unchanged.
 *
 * Most strings become one run. There are two exceptions:
 * - A "composite font", which here means a font assembled from component fonts and not a Type 0 font,
 *   needs a new run wherever the component changes.
 * - A horizontal font used for vertical writing needs a run for each glyph, "stacked" below the previous
 *   one. */
#include "content/elements/text/text.h"
#include "content/fonts/font_source.h"
#include "content/fonts/glyph_runs.h"

using namespace tovk;

namespace {

/* Builds consecutive runs, tracking the text position. */
struct Pen {
  GStateRef gstate;
  ExactTextState tstate;
  PDEDoubleMatrix matrix; /* the text matrix, translated to the origin of the next run */
  Vector<TextItemRef> runs;

  /* Adds a run at the current position, without advancing. */
  PDETextItemRec& add(std::string_view codes, PDEFontRec& font) {
    runs.push_back(PDEObjectCreate<PDETextItemRec>(codes, FontRef(&font)));
    runs.back()->gstate = gstate;
    runs.back()->tstate = tstate;
    runs.back()->placement = {matrix};
    return *runs.back();
  }
  void advance(PDEDoublePoint by) { matrix = PDEMatrixTranslate(matrix, by); }
};

Pen penFromClient(const PDEGraphicState* state, uint32_t stateSize, const PDETextState* textState,
                  uint32_t textStateSize, const BXFixedMatrix* matrix) {
  return {state ? graphicStateFromClient(state, stateSize) : GStateRef(),
          textStateFromClient(textState, textStateSize),
          matrix ? PDEMatrixFromFixed(*matrix) : identityMatrix};
}

PDEDoublePoint advanceOf(const PDETextItemRec& run) { return TextSpan{run, 0, run.codes.size()}.advance(); }

/* Moves a run of one glyph of a horizontal font so that the run's origin is at the top center of the
 * glyph, as in vertical writing. */
void hangFromOrigin(PDETextItemRec& run) {
  std::string_view codes = run.codes;
  const double width = run.font->widthOf(run.font->next(codes));
  const PDEDoublePoint inEms = {-width / 2000, -PDEFontGetVerticalOriginY(*run.font)};
  PDEDoubleMatrix& matrix = run.placement.textMatrix;
  matrix = PDEMatrixTranslate(matrix, fontMatrixOf(run.tstate).mapVector(inEms));
}

void addStacked(Pen& pen, std::string_view codes, PDEFontRec& font) {
  require(!font.reader.isIdentity() || codes.size() % 2 == 0);
  while (!codes.empty()) {
    hangFromOrigin(pen.add(font.next(codes).bytes, font));
    pen.advance(stackedAdvance(pen.tstate));
  }
}

/* ---- Composite fonts ---- */

/* Whether the composite font's settings for `component` ask for each character to be a run of its own. The
 * advance of such a run is not scaled by the component's matrix. */
bool standsAlone(const PDEFontRec& composite, size_t component) {
  const CFMAEntry entry = PDSysFontGetCFMAEntry(*composite.source->sysFont, component);
  constexpr uint32_t oneRunPerCharacter = 1;
  return (composite.wMode == 1 ? entry.verticalFlags : entry.horizontalFlags) & oneRunPerCharacter;
}

bool isStacked(const PDEFontRec& composite, size_t component) {
  return composite.wMode == 1 && !PDEFontGetComponent(composite, component).isVertical;
}

/* Returns the offset, in text space, that keeps a component's glyphs centered after `scaling`. The offset
 * is 0 on an axis for which `entry`, the component's placement settings, does not ask for centering. */
PDEDoublePoint centeringOffset(const CFMAEntry& entry, const PDEDoubleMatrix& scaling, PDEDoublePoint advance,
                               bool vertical, double fontSize) {
  /* The height of an ideograph's center above its origin, in ems. */
  const double centerY = vertical ? -0.5 : 0.38;
  const PDEDoublePoint center = {0, centerY * fontSize};
  return {!vertical && entry.horizontalCentering == 1 ? (advance.x - scaling.mapVector(advance).x) / 2 : 0,
          entry.verticalShift == 1 ? center.y - scaling.mapVector(center).y : 0};
}

/* Adds one run for `given`, consecutive codes of one component, scaled and shifted as the composite font
 * prescribes for that component. */
void addStretch(Pen& pen, const PDEFontRec& composite, size_t component, std::string_view given) {
  const PDSysFontRec& sysFont = *composite.source->sysFont;
  PDEFontRec& font = PDEFontGetComponent(composite, component);
  const bool vertical = composite.wMode == 1;
  const double fontSize = pen.tstate.fontSize;
  PDEDoubleMatrix scaling = PDSysFontGetKRTComponent(sysFont, component);
  if (vertical && PDSysFontGetCFMAFlags(sysFont) & cfmaSwapsOffsetsVertically)
    std::swap(scaling.e, scaling.f);
  scaling.e *= fontSize; /* converts the translation from ems to text space */
  scaling.f *= fontSize;

  PDETextItemRec& run = pen.add(dictionaryCodes(font, given), font);
  const PDEDoublePoint advance =
      isStacked(composite, component) ? stackedAdvance(pen.tstate) : advanceOf(run);
  const PDEDoublePoint offset =
      centeringOffset(PDSysFontGetCFMAEntry(sysFont, component), scaling, advance, vertical, fontSize);
  run.placement = {scaling * PDEMatrixTranslate(pen.matrix, offset)};
  if (isStacked(composite, component)) hangFromOrigin(run);
  pen.advance(standsAlone(composite, component) ? advance : scaling.mapVector(advance));
}

/* Returns the code for `glyph`, or code 0 if the component's encoding has none. */
String componentCodeOf(const PDEFontRec& font, uint32_t glyph) {
  const String code = givenCodeOf(font, glyph);
  return code.empty() ? String(font.sysEncoding->isUnicode ? 2 : 1, '\0') : code;
}

void addComposite(Pen& pen, std::string_view text, const PDEFontRec& font) {
  require(font.source && (!font.sysEncoding->isIdentity() || text.size() % 4 == 0));
  String stretch;
  size_t current = 0;
  while (!text.empty()) {
    const uint32_t glyph = nextGlyph(font, text).glyph;
    const size_t component =
        glyph >> componentShift < font.source->components.size() ? glyph >> componentShift : 0;
    const bool joins = component == current && !standsAlone(font, component) && !isStacked(font, component);
    if (!joins && !stretch.empty()) addStretch(pen, font, current, std::exchange(stretch, {}));
    current = component;
    stretch += componentCodeOf(PDEFontGetComponent(font, component), glyph & UINT16_MAX);
  }
  if (!stretch.empty()) addStretch(pen, font, current, stretch);
}

void PDETextAddString(Pen& pen, std::string_view text, PDEFontRec& font) {
  if (font.isComposite())
    addComposite(pen, text, font);
  else if (font.stacksGlyphs())
    addStacked(pen, dictionaryCodes(font, text), font);
  else
    pen.add(dictionaryCodes(font, text), font);
}

/* ---- Glyphs ---- */

/* Adds one run for the glyphs from `first` on, up to `end` or the first change of font. Returns the index
 * after the last glyph added. */
size_t addGlyphRun(Pen& pen, const CheckedGlyphs& glyphs, size_t first, size_t end,
                   std::span<const uint32_t> characters) {
  PDEFontRec& font = *glyphs.codes[std::min(first, glyphs.codes.size() - 1)].font;
  PDETextItemRec& run = pen.add({}, font);
  run.glyphs = std::make_unique<PDEGlyphData>();
  run.glyphs->unicodes.assign(characters.begin(), characters.end());
  size_t glyph = first;
  for (; glyph < end && glyphs.codes[glyph].font == &font; ++glyph) {
    const PDEDoublePoint position = {glyphs.records[glyph].x, glyphs.records[glyph].y};
    const String code = codeBytes(glyphs.codes[glyph].code.first, glyphs.codes[glyph].code.second);
    run.glyphs->glyphOffsets.push_back(checkedCast<uint32_t>(run.codes.size()));
    run.glyphs->glyphPositions.push_back(position);
    run.codes += code;
    if (position != PDEDoublePoint{}) pen.matrix = withOrigin(pen.matrix, position);
    pen.advance(PDETextCodesAdvance(font, pen.tstate, code));
  }
  return glyph;
}

/* Returns the clusters that are written with ActualText. A glyph without characters, such as an accent that a
 * font has apart from its letter, would show up in the text as what the font has for it. An ActualText of its
 * own could only be empty, which some programs take for a gap between words, so it shares that of its
 * neighbor: the glyph before it, or the next one at the start. */
Vector<PDEGlyphCluster> replacedClusters(const CheckedGlyphs& glyphs) {
  const auto charactersOf = [&](int32_t glyph) {
    return glyphs.records[static_cast<size_t>(glyph)].numIndices;
  };
  Vector<PDEGlyphCluster> clusters;
  for (PDEGlyphCluster cluster : PDEFontMapGlyphRuns(glyphs)) {
    const bool isBlank = cluster.numCharacters == 0;
    if (isBlank && !clusters.empty() &&
        clusters.back().firstGlyph + clusters.back().numGlyphs == cluster.firstGlyph) {
      clusters.back().numGlyphs += cluster.numGlyphs;
      continue;
    }
    if (isBlank && cluster.firstGlyph > 0) {
      --cluster.firstGlyph;
      ++cluster.numGlyphs;
      cluster.numCharacters = charactersOf(cluster.firstGlyph);
      cluster.firstCharacter -= cluster.numCharacters;
    } else if (isBlank && cluster.numGlyphs < std::ssize(glyphs.records)) {
      cluster.numCharacters = charactersOf(cluster.numGlyphs++);
    }
    clusters.push_back(cluster);
  }
  return clusters;
}

void addGlyphs(Pen& pen, const CheckedGlyphs& glyphs) {
  size_t next = 0;
  const auto addUpTo = [&](size_t end) {
    while (next < end) next = addGlyphRun(pen, glyphs, next, end, {});
  };
  for (const PDEGlyphCluster& cluster : replacedClusters(glyphs)) {
    addUpTo(static_cast<size_t>(cluster.firstGlyph));
    const size_t end = next + static_cast<size_t>(cluster.numGlyphs);
    next = addGlyphRun(pen, glyphs, next, end,
                       glyphs.characters.subspan(static_cast<size_t>(cluster.firstCharacter),
                                                 static_cast<size_t>(cluster.numCharacters)));
    addUpTo(end);
  }
  addUpTo(glyphs.codes.size());
}

}  // namespace

void PDETextAdd(PDEText text, uint32_t flags, int32_t index, const void* codes, int32_t length, PDEFont font,
                const PDEGraphicState* state, uint32_t stateSize, const PDETextState* textState,
                uint32_t textStateSize, const BXFixedMatrix* matrix) {
  edge([&] {
    checked(text);
    require(codes || length == 0);
    Pen pen = penFromClient(state, stateSize, textState, textStateSize, matrix);
    PDETextAddString(pen, codesFromClient(codes, length), checked(font));
    PDETextAddRun(*text, flags, index, pen.runs);
  });
}

void PDETextAddGlyphs(PDEText text, uint32_t flags, int32_t index, const PDEGlyphText* glyphs, PDEFont font,
                      const PDEGraphicState* state, uint32_t stateSize, const PDETextState* textState,
                      uint32_t textStateSize, const BXFixedMatrix* matrix) {
  edge([&] {
    checked(text);
    const CheckedGlyphs given = checkGlyphs(checked(font), glyphs);
    if (given.codes.empty()) return;
    Pen pen = penFromClient(state, stateSize, textState, textStateSize, matrix);
    addGlyphs(pen, given);
    PDETextAddRun(*text, flags, index, pen.runs);
  });
}
