#include "fonts/matching/font_index.h"

#include <algorithm>

#include "fonts/font_sets.h"
#include "fonts/matching/font_names.h"
#include "fonts/realization/state.h"
#include "frame/start_record.h"
#include "support/strings.h"

namespace tovk {
namespace {

constexpr size_t longestIndexedName = 63;

/* Adds a font to the index. A Type 1 font replaces a TrueType font of the same name, and a real name
 * replaces an alias (a name made from a family and a style). */
void PDFontCacheRecord(FontLookupCache& index, const String& name, const gv::Font& font, bool isAlias) {
  const gv::Technology technology = font.GetFontTechnology();
  if (name.empty() || name.size() > longestIndexedName) return;
  if (technology == gv::technologyType1) FontLookupCacheRemove(index, {name, gv::technologyTrueType});
  const gv::Font* chosen = &font;
  gv::FontRef byName;
  if (const FontLookupCache::Value* entry = FontLookupCacheFind(index, name, technology)) {
    const bool isOwnEntry = std::string_view(index.identifiers[entry->index]) == font.GetFontID();
    if (!entry->isAlias || isAlias) {
      if (isOwnEntry) return;
      byName = findInstalledFont(name, technology);
      if (!byName) return;
      chosen = &*byName;
    }
    FontLookupCacheRemove(index, {name, technology});
  }
  FontLookupCacheAdd(index, {name, technology}, chosen->GetFontID(), isAlias);
}

void recordNames(FontLookupCache& index, const gv::Font& font) {
  const auto record = [&](std::string_view name, std::string_view style = {}) {
    PDFontCacheRecordFamilyStyle(index, style, font, name);
  };
  const std::string name = font.GetFontName();
  if (font.GetFontTechnology() != gv::technologyTrueType) return record(name);

  const bool isCJK = font.GetWritingScript() != gv::scriptOther;
  const std::string style = font.GetStyleName();
  record(font.GetFullName());
  record(name);
  if (const auto stem = PDFontNameStripSuffixes({"-Big5"}, name)) record(*stem);
  const String face = clientFontName(font);
  if (isCJK) record(face);
  record(face, style);
  if (!isCJK && !style.empty()) record(font.GetFamilyName(), style);
}

/* Loads the index from the cache file, or rebuilds it if the installed fonts have changed. Returns true if
 * it was rebuilt. */
bool PDFontIndexRebuild() {
  std::optional<FontLookupCache>& index = realizationState().index;
  const TAVRef<gv::FontSet> fonts = PDGetGVFontSet();
  require(static_cast<bool>(fonts), err::noFontServer);
  const String& path = startRecord().fontPath;
  const String digest = digestOf(fonts->listing());
  if (!index && !path.empty()) index = FontLookupCacheLoad(path);
  if (index && index->auxiliary[0] == digest) return false;

  index.reset();
  FontLookupCache built;
  built.auxiliary[0] = digest;
  fonts->scanFiles([&](const gv::Font& font) { recordNames(built, font); });
  if (!path.empty()) FontLookupCacheSave(built, path);
  index = std::move(built);
  return true;
}

const FontLookupCache& fontIndex() {
  if (!realizationState().index) PDFontIndexRebuild();
  return *realizationState().index;
}

gv::FontRef findInIndex(std::string_view name, int32_t selector) {
  const String* identifier = FontLookupCacheGetID(fontIndex(), name, selector);
  return identifier ? PDGetGVFontSet()->FindFontByID(*identifier) : gv::FontRef();
}

}  // namespace

gv::FontRef PDFontCacheFindFont(std::string_view name, gv::Technology technology) {
  return findInIndex(name, technology);
}

gv::FontRef PDFontCacheFindFontAnyKind(std::string_view name) { return findInIndex(name, anyFontKind); }

gv::FontRef findInstalledFont(std::string_view name, std::optional<gv::Technology> technology) {
  const TAVRef<gv::FontSet> fonts = PDGetGVFontSet();
  return fonts ? fonts->find(name, technology) : gv::FontRef();
}

void PDFontCacheRecordFamilyStyle(FontLookupCache& index, std::string_view style, const gv::Font& font,
                                  std::string_view family) {
  const String name = PDFontNameStripSpaces(family), word = PDFontNameStripSpaces(style);
  const auto isOneOf = [&](std::initializer_list<const char*> words) {
    return std::ranges::any_of(words, [&](const char* other) { return BXstricmp(word.c_str(), other) == 0; });
  };
  if (name.empty()) return;
  if (isOneOf({"", "medium", "light"}))
    PDFontCacheRecord(index, name, font, false);
  else if (isOneOf({"regular", "roman", "normal", "plain"}))
    PDFontCacheRecord(index, name, font, true);
  else if (isOneOf({"bold", "italic", "bolditalic"}))
    PDFontCacheRecord(index, name + ',' + word, font, true);
}

bool PDFontListRefresh() {
  const TAVRef<gv::FontSet> fonts = PDGetGVFontSet();
  if (!fonts || std::exchange(realizationState().indexRefreshed, true)) return false;
  fonts->Sync();
  return PDFontIndexRebuild();
}

gv::FontRef PDGetDefaultTextFont() {
  gv::FontRef& font = realizationState().defaultTextFont;
  for (std::string_view name : {"ArialMT", "Helvetica", "Arial", "ZemraSansMM", "ZemraSerifMM"})
    if (!font) font = findInstalledFont(name);
  if (!font && !fontIndex().identifiers.empty())
    font = PDGetGVFontSet()->FindFontByID(fontIndex().identifiers[0]);
  return font;
}

}  // namespace tovk
