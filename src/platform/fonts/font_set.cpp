#include "platform/fonts/font_set.h"

#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <array>
#include <tuple>

namespace tovk::gv {
namespace {

std::string textOf(FcPattern* pattern, const char* key) {
  FcChar8* text = nullptr;
  return FcPatternGetString(pattern, key, 0, &text) == FcResultMatch ? reinterpret_cast<const char*>(text) : "";
}

struct StandIns {
  const char *standard, *family;
  std::array<const char*, 3> fonts; /* the best first; the last ones are wider, but nearly always there */
};

constexpr StandIns standIns[] = {
    {"Courier", "Courier", {"NimbusMonoPS-Regular", "LiberationMono", "DejaVuSansMono"}},
    {"Courier-Bold", "Courier", {"NimbusMonoPS-Bold", "LiberationMono-Bold", "DejaVuSansMono-Bold"}},
    {"Courier-Oblique", "Courier", {"NimbusMonoPS-Italic", "LiberationMono-Italic", "DejaVuSansMono"}},
    {"Courier-BoldOblique", "Courier", {"NimbusMonoPS-BoldItalic", "LiberationMono-BoldItalic", "DejaVuSansMono-Bold"}},
    {"Helvetica", "Helvetica", {"NimbusSans-Regular", "LiberationSans", "DejaVuSans"}},
    {"Helvetica-Bold", "Helvetica", {"NimbusSans-Bold", "LiberationSans-Bold", "DejaVuSans-Bold"}},
    {"Helvetica-Oblique", "Helvetica", {"NimbusSans-Italic", "LiberationSans-Italic", "DejaVuSans"}},
    {"Helvetica-BoldOblique", "Helvetica", {"NimbusSans-BoldItalic", "LiberationSans-BoldItalic", "DejaVuSans-Bold"}},
    {"Times-Roman", "Times", {"NimbusRoman-Regular", "LiberationSerif", "DejaVuSerif"}},
    {"Times-Bold", "Times", {"NimbusRoman-Bold", "LiberationSerif-Bold", "DejaVuSerif-Bold"}},
    {"Times-Italic", "Times", {"NimbusRoman-Italic", "LiberationSerif-Italic", "DejaVuSerif"}},
    {"Times-BoldItalic", "Times", {"NimbusRoman-BoldItalic", "LiberationSerif-BoldItalic", "DejaVuSerif-Bold"}},
    {"Symbol", "Symbol", {"StandardSymbolsPS", "DejaVuSans", "DejaVuSans"}},
    {"ZapfDingbats", "ZapfDingbats", {"D050000L", "DejaVuSans", "DejaVuSans"}},
};

}  // namespace

void FontSet::addStandardFonts() {
  for (const StandIns& font : standIns) {
    for (const char* standIn : font.fonts) {
      const auto found = entries_.find(standIn);
      if (found == entries_.end() || found->second.path.empty()) continue;
      entries_.try_emplace(font.standard, Entry{font.family, found->second.path, found->second.index});
      break;
    }
  }
}

void FontSet::AddDirectories(const std::vector<std::string>& folders) {
  folders_.insert(folders_.end(), folders.begin(), folders.end());
  Sync();
}

/* Fontconfig reads the fonts' heads, and remembers them for the next time. */
void FontSet::Sync() {
  std::erase_if(entries_, [](const auto& entry) { return !entry.second.path.empty(); });
  FcConfig* config = FcInitLoadConfig();
  if (!config) return;
  struct Found {
    std::string name;
    Entry entry;
  };
  std::vector<Found> found;
  for (const std::string& folder : folders_) FcConfigAppFontAddDir(config, reinterpret_cast<const FcChar8*>(folder.c_str()));
  const FcFontSet* fonts = FcConfigGetFonts(config, FcSetApplication);
  for (int i = 0; fonts && i < fonts->nfont; ++i) {
    FcPattern* pattern = fonts->fonts[i];
    int index = 0;
    FcBool scalable = FcFalse;
    FcPatternGetInteger(pattern, FC_INDEX, 0, &index);
    FcPatternGetBool(pattern, FC_SCALABLE, 0, &scalable);
    if (scalable && index <= 0xFFFF) /* above are instances of variable fonts */
      found.push_back({textOf(pattern, FC_POSTSCRIPT_NAME), {textOf(pattern, FC_FAMILY), textOf(pattern, FC_FILE), index}});
  }
  FcConfigDestroy(config);
  std::sort(found.begin(), found.end(), [](const Found& a, const Found& b) {
    return std::tie(a.entry.path, a.entry.index) < std::tie(b.entry.path, b.entry.index);
  });
  for (Found& font : found)
    if (!font.name.empty() && !font.entry.path.empty()) entries_.try_emplace(std::move(font.name), std::move(font.entry));
  addStandardFonts();
}

void FontSet::AddFont(const FontRef& font) {
  if (font) entries_.insert_or_assign(font->GetFontName(), Entry{font->GetFamilyName(), {}, 0, font});
}

void FontSet::RemoveFont(const FontRef& font) {
  std::erase_if(entries_, [&](const auto& entry) { return font && entry.second.font == font; });
}

FontRef FontSet::open(const std::string& name, Entry& entry) {
  if (!entry.font) {
    entry.font = Font::fromFile(entry.path, entry.index);
    if (entry.font && entry.font->GetFontName() != name) entry.font = Font::copy(entry.font, {name});
  }
  return entry.font;
}

FontRef FontSet::FindFontSimple(std::string_view name, std::string* cmapName, std::optional<Technology> technology) {
  if (cmapName) cmapName->clear();
  auto accepted = [&](const FontRef& font) { return font && (!technology || font->GetFontTechnology() == *technology); };
  if (auto entry = entries_.find(name); entry != entries_.end()) {
    const FontRef font = open(entry->first, entry->second);
    return accepted(font) ? font : FontRef();
  }
  for (size_t dash = name.find('-'); dash != name.npos; dash = name.find('-', dash + 1)) {
    auto entry = entries_.find(name.substr(0, dash));
    if (entry == entries_.end() || !FindCMap(name.substr(dash + 1))) continue;
    const FontRef font = open(entry->first, entry->second);
    if (!accepted(font)) continue;
    if (cmapName) *cmapName = name.substr(dash + 1);
    return font;
  }
  return {};
}

FontRef FontSet::FindFont(std::string_view family, std::optional<WritingScript> script) {
  for (auto& [name, entry] : entries_) {
    if (entry.family != family) continue;
    const FontRef font = open(name, entry);
    if (font && (!script || font->GetWritingScript() == *script)) return font;
  }
  return {};
}

FontRef FontSet::FindFontByID(std::string_view id) {
  const auto entry = entries_.find(id.substr(0, id.find('|')));
  if (entry == entries_.end()) return {};
  const FontRef font = open(entry->first, entry->second);
  return font && font->GetFontID() == id ? font : FontRef();
}

std::vector<FontSet::Family> FontSet::families() const {
  std::map<std::string, std::vector<std::string>> byFamily;
  for (const auto& [name, entry] : entries_) byFamily[entry.family].push_back(name);
  std::vector<Family> all;
  for (auto& [family, fonts] : byFamily) all.push_back({family, std::move(fonts)});
  return all;
}

}  // namespace tovk::gv
