/* Fonts by name. A set holds the fonts that were added to it, and finds those in its folders; these are
 * opened when they are asked for. Names must match exactly. Only
 * the fourteen standard fonts of PDF have stand-ins with their metrics, which are listed under the standard
 * names.
 *
 * A TrueType font and a PostScript font can share a name. Otherwise the font that was added last wins, and of
 * those in folders the one whose folder was named first. */
#pragma once

#include <functional>
#include <map>

#include "platform/fonts/encoding.h"

namespace tovk::gv {

class FontSet : public TAVObject {
 public:
  static TAVRef<FontSet> make() { return TAVMake<FontSet>(); }

  /* Adds the fonts in these folders and all below them. */
  void AddDirectories(const std::vector<std::string>& folders);
  /* From the next reading of the folders on, those that Fontconfig is configured with follow them: the user's
   * own fonts and the local ones. */
  void includeConfiguredFolders() { withConfiguredFolders_ = true; }
  /* Reads the folders again; fonts that are still there stay the same objects. */
  void Sync();
  void AddFont(const FontRef& font);
  void RemoveFont(const FontRef& font);

  /* By the PostScript name. A name can end in that of a CMap, which is then returned: "Font-Identity-H". */
  FontRef FindFontSimple(std::string_view name, std::string* cmapName = nullptr,
                         std::optional<Technology> technology = {});
  /* One of the family that has the script. */
  FontRef FindFont(std::string_view family, std::optional<WritingScript> script);
  /* By the PostScript name and nothing else. */
  FontRef find(std::string_view name, std::optional<Technology> technology);
  FontRef FindFontByID(std::string_view id);
  CMapRef FindCMap(std::string_view name) { return GVFindCMap(name); }

  /* All fonts, family by family, always in the same order. */
  struct Family {
    std::string name;
    std::vector<FontRef> fonts;
  };
  std::vector<Family> families();
  /* Visits the fonts of the folders in that order, without keeping any open that was not open before. */
  void scanFiles(const std::function<void(const Font&)>& visit) const;
  /* The names, paths and dates of the fonts in the folders, without opening any: it changes when they do. */
  std::string listing() const;

 private:
  struct Key {
    std::string name;
    bool trueType;
    auto operator<=>(const Key&) const = default;
  };
  struct Entry {
    std::string family, path;
    int index = 0;
    FontRef font = {};          /* once it was opened */
    std::string olderPath = {}; /* of the same font in an older format */
  };
  using Entries = std::map<Key, Entry>;

  void addStandardFonts();
  static FontRef load(const Key& key, const Entry& entry);
  /* Loads the font and keeps it in the entry. */
  FontRef open(const Key& key, Entry& entry);

  std::vector<std::string> folders_;
  bool withConfiguredFolders_ = false;
  Entries entries_; /* from the folders */
  std::multimap<Key, FontRef> added_;
};

}  // namespace tovk::gv
