/*
 * Keeps an index of the fonts in folders beside the fonts added by hand, and answers lookups by
 * name, family or ID from them. Sync rebuilds the index from the list of font files, lets
 * addStandardFonts give the standard names to substitutes, and then carries over the fonts that
 * are already open. Files are opened when a lookup first needs them, and the font stays in its
 * entry. A change to the folder settings has no effect on lookups until Sync has run.
 */
#include "platform/fonts/font_set.h"

#include <algorithm>
#include <array>
#include <filesystem>

#include "platform/fonts/font_files.h"
#include "platform/fonts/installed_font.h"

namespace tovk::gv {
namespace {

struct StandIns {
  const char *standard, *family;
  /* The PostScript names of substitutes for the standard font, the best first. The last one has wider
   * glyphs than the standard font, but is nearly always installed. */
  std::array<const char*, 3> fonts;
  /* If a substitute is installed both as Type 1 and as OpenType, use the Type 1 file: only that file has
   * the symbol encoding. */
  bool forSymbols = false;
};

// Each row needs all three names, because addStandardFonts makes a std::string of each name it
// tries and a missing one would be a null pointer. The symbol rows repeat a name for that reason.
constexpr StandIns standIns[] = {
    {"Courier", "Courier", {"NimbusMonoPS-Regular", "LiberationMono", "DejaVuSansMono"}},
    {"Courier-Bold", "Courier", {"NimbusMonoPS-Bold", "LiberationMono-Bold", "DejaVuSansMono-Bold"}},
    {"Courier-Oblique", "Courier", {"NimbusMonoPS-Italic", "LiberationMono-Italic", "DejaVuSansMono"}},
    {"Courier-BoldOblique",
     "Courier",
     {"NimbusMonoPS-BoldItalic", "LiberationMono-BoldItalic", "DejaVuSansMono-Bold"}},
    {"Helvetica", "Helvetica", {"NimbusSans-Regular", "LiberationSans", "DejaVuSans"}},
    {"Helvetica-Bold", "Helvetica", {"NimbusSans-Bold", "LiberationSans-Bold", "DejaVuSans-Bold"}},
    {"Helvetica-Oblique", "Helvetica", {"NimbusSans-Italic", "LiberationSans-Italic", "DejaVuSans"}},
    {"Helvetica-BoldOblique",
     "Helvetica",
     {"NimbusSans-BoldItalic", "LiberationSans-BoldItalic", "DejaVuSans-Bold"}},
    {"Times-Roman", "Times", {"NimbusRoman-Regular", "LiberationSerif", "DejaVuSerif"}},
    {"Times-Bold", "Times", {"NimbusRoman-Bold", "LiberationSerif-Bold", "DejaVuSerif-Bold"}},
    {"Times-Italic", "Times", {"NimbusRoman-Italic", "LiberationSerif-Italic", "DejaVuSerif"}},
    {"Times-BoldItalic",
     "Times",
     {"NimbusRoman-BoldItalic", "LiberationSerif-BoldItalic", "DejaVuSerif-Bold"}},
    {"Symbol", "Symbol", {"StandardSymbolsPS", "DejaVuSans", "DejaVuSans"}, true},
    {"ZapfDingbats", "ZapfDingbats", {"D050000L", "DejaVuSans", "DejaVuSans"}, true},
};

/* Whether the font is called like a standard text font, but is an old one without euro sign, Greek and
 * Cyrillic. TeX Live installs such a "Courier". The substitutes are better. */
bool isOldStandardFont(const FontFile& font) {
  // Symbol fonts are exempt, so one without a euro sign is kept. A "Courier" that has the euro
  // sign is kept too, and addStandardFonts does not overwrite it.
  return !font.hasEuro && std::ranges::any_of(standIns, [&](const StandIns& known) {
    return !known.forSymbols && font.name == known.standard;
  });
}

}  // namespace

void FontSet::addStandardFonts() {
  for (const StandIns& font : standIns) {
    for (const char* standIn : font.fonts) {
      auto found = entries_.find({standIn, false});
      if (found == entries_.end()) found = entries_.find({standIn, true});
      if (found == entries_.end()) continue;
      Entry& source = found->second;
      // This changes the substitute's own entry as well, so looking it up by its own name also
      // opens the Type 1 file.
      if (font.forSymbols && !source.olderPath.empty()) source.path = source.olderPath;
      // The key takes the technology of the substitute: if only a TrueType LiberationSans is
      // found, the entry is "Helvetica" as TrueType. An installed font that already has this key
      // stays.
      entries_.try_emplace({font.standard, found->first.trueType},
                           Entry{font.family, source.path, source.index});
      break;
    }
  }
}

void FontSet::AddDirectories(const std::vector<std::string>& folders) {
  for (const std::string& folder : folders)
    if (std::find(folders_.begin(), folders_.end(), folder) == folders_.end()) folders_.push_back(folder);
  // The scan runs even if no folder is new, so a call with known folders still picks up changed
  // files.
  Sync();
}

void FontSet::Sync() {
  const FontFiles files = listFontFiles(folders_, withConfiguredFolders_);
  Entries before;
  before.swap(entries_);
  for (const FontFile& font : *files) {
    if (isOldStandardFont(font)) continue;
    // The list is sorted by folder, with Type 1 last in each, so the first font with a key wins.
    // OpenType fonts with PostScript outlines and Type 1 fonts share the key with trueType false,
    // which is how a Type 1 duplicate gets noted below.
    const auto [entry, isNew] = entries_.try_emplace({font.name, font.format == "TrueType"},
                                                     Entry{font.family, font.path, font.index});
    if (!isNew && font.isOld() && entry->second.olderPath.empty()) entry->second.olderPath = font.path;
  }
  // This must come before the fonts are carried over: it adds entries and may switch paths, and an
  // open font may only be kept if the final path and index match.
  addStandardFonts();
  for (auto& [key, entry] : entries_) {
    const auto old = before.find(key);
    if (old != before.end() && old->second.path == entry.path && old->second.index == entry.index)
      entry.font = old->second.font;
  }
}

void FontSet::AddFont(const FontRef& font) {
  if (font) added_.emplace(Key{font->GetFontName(), font->GetFontTechnology() == technologyTrueType}, font);
}

/* Removes one occurrence: a font that was added twice stays in the set. */
void FontSet::RemoveFont(const FontRef& font) {
  if (!font) return;
  const auto [first, end] =
      added_.equal_range({font->GetFontName(), font->GetFontTechnology() == technologyTrueType});
  const auto found = std::find_if(first, end, [&](const auto& entry) { return entry.second == font; });
  // The earliest occurrence goes. After adding A, B and A, removing A leaves B and A, so A still
  // wins in find.
  if (found != end) added_.erase(found);
}

FontRef FontSet::load(const Key& key, const Entry& entry) {
  if (entry.font) return entry.font;
  const FontRef font = openInstalledFont(entry.path, entry.index);
  // A substitute carries its own name, so "Helvetica" backed by NimbusSans-Regular becomes a copy
  // named "Helvetica".
  return font && font->GetFontName() != key.name ? Font::copy(font, {key.name}) : font;
}

// A failed load stores null, which counts as not opened, so the next lookup tries the file again.
FontRef FontSet::open(const Key& key, Entry& entry) { return entry.font = load(key, entry); }

FontRef FontSet::find(std::string_view name, std::optional<Technology> technology) {
  auto suits = [&](const FontRef& font) {
    return font && (!technology || font->GetFontTechnology() == *technology);
  };
  // Both sources are searched for one technology before the next. Without a requested technology,
  // a PostScript font in a folder therefore comes before an added TrueType font of the same name.
  for (bool trueType : {false, true}) {
    if (technology && trueType != (*technology == technologyTrueType)) continue;
    const Key key{std::string(name), trueType};
    const auto [first, end] = added_.equal_range(key);
    // A multimap keeps equal keys in the order they were inserted, so going backward finds the
    // font added last.
    for (auto last = end; last != first;)
      if (--last; suits(last->second)) return last->second;
    const auto entry = entries_.find(key);
    if (entry == entries_.end()) continue;
    if (const FontRef font = open(key, entry->second); suits(font)) return font;
  }
  return {};
}

FontRef FontSet::FindFontSimple(std::string_view name, std::string* cmapName,
                                std::optional<Technology> technology) {
  if (cmapName) cmapName->clear();
  if (const FontRef font = find(name, technology)) return font;
  // The full name was tried first, since font names contain dashes too. "Times-Roman-Identity-H"
  // is split as "Times" and "Roman-Identity-H", then as "Times-Roman" and "Identity-H", until both
  // the font and the CMap exist.
  for (size_t dash = name.find('-'); dash != name.npos; dash = name.find('-', dash + 1)) {
    const std::string_view cmap = name.substr(dash + 1);
    const FontRef font = find(name.substr(0, dash), technology);
    if (!font || !FindCMap(cmap)) continue;
    if (cmapName) *cmapName = cmap;
    return font;
  }
  return {};
}

FontRef FontSet::FindFont(std::string_view family, std::optional<WritingScript> script) {
  for (const auto& [key, font] : added_)
    if (font->GetFamilyName() == family && (!script || font->hasScript(*script))) return font;
  for (auto& [key, entry] : entries_) {
    if (entry.family != family) continue;
    // The script can only be checked on an open font, so several fonts of the family may be
    // opened, and they stay open.
    const FontRef font = open(key, entry);
    if (font && (!script || font->hasScript(*script))) return font;
  }
  return {};
}

FontRef FontSet::FindFontByID(std::string_view id) {
  const std::string name(id.substr(0, id.find('|')));
  for (bool trueType : {false, true}) {
    const auto entry = entries_.find({name, trueType});
    const FontRef font = entry == entries_.end() ? FontRef() : open(entry->first, entry->second);
    // The name before the bar only finds a candidate. The whole ID must match, or another font of
    // the same name would be returned.
    if (font && font->GetFontID() == id) return font;
  }
  return {};
}

std::string FontSet::listing() const {
  std::string text;
  for (const auto& [key, entry] : entries_) {
    std::error_code ignored;
    const auto changed = std::filesystem::last_write_time(entry.path, ignored).time_since_epoch().count();
    text += key.name + '|' + entry.path + '@' + std::to_string(changed) + '\n';
  }
  return text;
}

void FontSet::scanFiles(const std::function<void(const Font&)>& visit) const {
  // The keys and pointers refer into entries_, so `visit` must not cause a Sync of this set.
  std::multimap<std::string_view, const Entries::value_type*> byFamily;
  for (const auto& named : entries_) byFamily.emplace(named.second.family, &named);
  // Using load instead of open leaves the entries as they are, so a font opened here is not kept
  // by the set.
  for (const auto& [family, named] : byFamily)
    if (const FontRef font = load(named->first, named->second)) visit(*font);
}

std::vector<FontSet::Family> FontSet::families() {
  std::map<std::string, std::vector<FontRef>> byFamily;
  for (auto& [key, font] : added_) byFamily[font->GetFamilyName()].push_back(font);
  for (auto& [key, entry] : entries_)
    if (FontRef font = open(key, entry)) byFamily[entry.family].push_back(std::move(font));
  std::vector<Family> all;
  for (auto& [family, fonts] : byFamily) all.push_back({family, std::move(fonts)});
  return all;
}

}  // namespace tovk::gv
