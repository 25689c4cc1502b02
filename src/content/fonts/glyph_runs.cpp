#include "content/fonts/glyph_runs.h"

#include <algorithm>

#include "content/fonts/pending_work.h"
#include "support/text/unicode.h"

namespace tovk {
namespace {

constexpr uint32_t characterLimit = 0x200000;
constexpr uint32_t lastCodePoint = 0x10FFFF;

template <class T>
std::span<const T> clientArray(const T* values, int32_t count) {
  require(count == 0 || (values && count > 0));
  return {values, static_cast<size_t>(count)};
}

std::span<const int16_t> indicesOf(const PDEGlyphRun& glyph) {
  return clientArray(glyph.characterIndices, glyph.numIndices);
}

/* Returns the length of a code in bytes: 1 for a code below 256 if the encoding has one-byte codes. */
uint8_t lengthOfCode(const PDEFontRec& font, uint32_t code) {
  const PDSysEncodingRec* encoding = convertsText(font) ? font.sysEncoding.get() : nullptr;
  const bool isMultiByte = encoding ? encoding->isMultiByte : font.isMultiByte();
  require(code <= (isMultiByte ? UINT16_MAX : UINT8_MAX));
  if (!isMultiByte) return 1;
  const bool hasShortCodes = encoding ? !encoding->isIdentity() && !encoding->isUnicode
                                      : font.reader.length(codeBytes(code, 1)) == 1;
  return code <= UINT8_MAX && hasShortCodes ? 1 : 2;
}

FontAndCode resolve(PDEFontRec& given, uint32_t code) {
  PDEFontRec& font = given.isComposite() ? PDEFontGetComponent(given, code >> componentShift) : given;
  if (given.isComposite()) code &= UINT16_MAX;
  const uint8_t length = lengthOfCode(font, code);
  if (!convertsText(font)) return {&font, {code, length}};
  const String bytes = codeBytes(code, length);
  std::string_view text = bytes;
  return {&font, {nextGlyph(font, text).glyph, 2}};
}

/* Records the glyph's characters for the font's ToUnicode CMap. Returns false if the CMap cannot express
 * them, or if the font gets no such CMap because it was not created from a system font. */
bool PDEFontRecordGlyphUnicode(const FontAndCode& glyph, std::span<const uint32_t> characters) {
  constexpr size_t mostCharacters = 32;
  PDEFontRec& font = *glyph.font;
  if (!isFromSysFont(font) || characters.size() > mostCharacters) return false;
  String16 text;
  for (uint32_t character : characters) {
    if (character == 0 || character > lastCodePoint) return false;
    appendUTF16(text, character);
  }
  const auto [entry, isNew] = font.source->glyphToUnicode.try_emplace(glyph.code.first, text);
  if (entry->second != text) return false;
  if (isNew || !(font.savedCreateFlags & kPDEFontNeedsToUnicode)) font.createFlags |= kPDEFontNeedsToUnicode;
  font.savedCreateFlags |= kPDEFontNeedsToUnicode;
  return true;
}

/* Appends `cluster`, merging it with the last one if they are adjacent. */
void PDEGlyphClusterListAdd(Vector<PDEGlyphCluster>& list, const PDEGlyphCluster& cluster) {
  if (list.empty() || list.back().firstGlyph + list.back().numGlyphs != cluster.firstGlyph)
    return list.push_back(cluster);
  list.back().numGlyphs += cluster.numGlyphs;
  list.back().numCharacters += cluster.numCharacters;
}

/* Returns the cluster that begins at `firstGlyph`: the shortest sequence of glyphs that shares no
 * character with a later glyph. `lastGlyphOf[i]` is the index of the last glyph that stands for character
 * i. */
PDEGlyphCluster growCluster(const CheckedGlyphs& glyphs, const Vector<int32_t>& lastGlyphOf,
                            int32_t firstGlyph, int32_t firstCharacter) {
  int32_t end = firstGlyph + 1, top = firstCharacter;
  for (int32_t glyph = firstGlyph; glyph < end; ++glyph) {
    for (const int16_t index : indicesOf(glyphs.records[static_cast<size_t>(glyph)])) {
      top = std::max(top, index + 1);
      end = std::max(end, lastGlyphOf[static_cast<size_t>(index)] + 1);
    }
  }
  return {firstGlyph, end - firstGlyph, firstCharacter, top - firstCharacter};
}

/* Records the cluster for the ToUnicode CMap if it is a single glyph with its characters in order. Returns
 * whether it was recorded. */
bool goesIntoCMap(const CheckedGlyphs& glyphs, const PDEGlyphCluster& cluster) {
  const auto glyph = static_cast<size_t>(cluster.firstGlyph);
  const auto indices = indicesOf(glyphs.records[glyph]);
  if (cluster.numGlyphs != 1 || indices.empty() || std::ssize(indices) != cluster.numCharacters) return false;
  int32_t expected = cluster.firstCharacter;
  for (const int16_t index : indices)
    if (index != expected++) return false;
  return PDEFontRecordGlyphUnicode(
      glyphs.codes[glyph], glyphs.characters.subspan(static_cast<size_t>(indices[0]), indices.size()));
}

}  // namespace

CheckedGlyphs checkGlyphs(PDEFontRec& font, const PDEGlyphText* given) {
  require(given);
  CheckedGlyphs glyphs = {clientArray(given->glyphs, given->numGlyphs),
                          clientArray(given->characters, given->numCharacters)};
  for (uint32_t character : glyphs.characters) require(character < characterLimit);
  for (const PDEGlyphRun& glyph : glyphs.records) {
    for (const int16_t index : indicesOf(glyph))
      require(glyphs.characters.empty() || (index >= 0 && index < given->numCharacters));
    glyphs.codes.push_back(resolve(font, glyph.code));
  }
  return glyphs;
}

Vector<PDEGlyphCluster> PDEFontMapGlyphRuns(const CheckedGlyphs& glyphs) {
  constexpr int32_t unused = -1;
  Vector<PDEGlyphCluster> clusters;
  if (glyphs.characters.empty()) return clusters;
  const auto numGlyphs = static_cast<int32_t>(glyphs.records.size());
  Vector<int32_t> lastGlyphOf(glyphs.characters.size(), unused);
  for (int32_t glyph = 0; glyph < numGlyphs; ++glyph)
    for (const int16_t index : indicesOf(glyphs.records[static_cast<size_t>(glyph)]))
      lastGlyphOf[static_cast<size_t>(index)] = glyph;

  for (int32_t glyph = 0, character = 0; glyph < numGlyphs;) {
    const bool hasCharacters = glyphs.records[static_cast<size_t>(glyph)].numIndices > 0;
    while (hasCharacters && character < std::ssize(lastGlyphOf) &&
           lastGlyphOf[static_cast<size_t>(character)] == unused)
      PDEGlyphClusterListAdd(clusters, {glyph, 0, character++, 1});
    const PDEGlyphCluster cluster = growCluster(glyphs, lastGlyphOf, glyph, character);
    if (!goesIntoCMap(glyphs, cluster)) PDEGlyphClusterListAdd(clusters, cluster);
    glyph += cluster.numGlyphs;
    character += cluster.numCharacters;
  }
  return clusters;
}

}  // namespace tovk

using namespace tovk;

/* The list and its clusters are returned in one allocation. */
PDEGlyphClusterList* PDEFontAddGlyphs(PDEFont font, const PDEGlyphText* given) {
  return edge([&]() -> PDEGlyphClusterList* {
    checked(font);
    if (required(given).numGlyphs == 0) return nullptr;
    const CheckedGlyphs glyphs = checkGlyphs(*font, given);
    for (const FontAndCode& glyph : glyphs.codes)
      if (glyph.font->addedCodes.insert(glyph.code).second) PDEFontRestoreFlags(*glyph.font);
    const Vector<PDEGlyphCluster> clusters = PDEFontMapGlyphRuns(glyphs);
    if (clusters.empty()) return nullptr;
    auto* list = static_cast<PDEGlyphClusterList*>(
        BXmallocOrRaise(sizeof(PDEGlyphClusterList) + clusters.size() * sizeof(PDEGlyphCluster)));
    *list = {reinterpret_cast<PDEGlyphCluster*>(list + 1), static_cast<int32_t>(clusters.size())};
    std::copy(clusters.begin(), clusters.end(), list->clusters);
    return list;
  });
}

void PDEReleaseSpan(PDEGlyphClusterList* list) { BXfree(list); }
