/* Looks up fonts by exact name. A set holds the fonts passed to AddFont, and the fonts in its folders,
 * which are opened on demand. The 14 standard PDF fonts are listed under their standard names, backed by
 * substitutes with the same metrics.
 *
 * A TrueType font and a PostScript font can share a name. If other fonts share a name, the one last passed
 * to AddFont wins. Among fonts in folders, the one whose folder was added first wins. */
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
  /* Makes later scans also search Fontconfig's configured folders (the user's and the local fonts), after
   * the folders that were added. */
  void includeConfiguredFolders() { withConfiguredFolders_ = true; }
  /* Rescans the folders; open fonts that are still installed keep their Font objects. */
  void Sync();
  void AddFont(const FontRef& font);
  void RemoveFont(const FontRef& font);

  /* Finds a font by PostScript name. The name may end in a CMap name, as in "Font-Identity-H"; `cmapName`
   * then receives that part. */
  FontRef FindFontSimple(std::string_view name, std::string* cmapName = nullptr,
                         std::optional<Technology> technology = {});
  /* Returns a font of `family` that covers `script` (any font of it for nullopt); null if there is none. */
  FontRef FindFont(std::string_view family, std::optional<WritingScript> script);
  /* Finds a font by its exact PostScript name; null if there is none. */
  FontRef find(std::string_view name, std::optional<Technology> technology);
  FontRef FindFontByID(std::string_view id);
  CMapRef FindCMap(std::string_view name) { return GVFindCMap(name); }

  /* One element of the result of families(), which returns all fonts, grouped by family and in a stable
   * order. */
  struct Family {
    std::string name;
    std::vector<FontRef> fonts;
  };
  std::vector<Family> families();
  /* Calls `visit` for each font in the folders, family by family. Fonts opened for this are closed again. */
  void scanFiles(const std::function<void(const Font&)>& visit) const;
  /* Returns the names, paths and modification times of the fonts in the folders, for detecting changes.
   * Opens no font. */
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
    FontRef font = {};          /* null until opened */
    std::string olderPath = {}; /* the Type 1 file of the same font, if any */
  };
  using Entries = std::map<Key, Entry>;

  void addStandardFonts();
  static FontRef load(const Key& key, const Entry& entry);
  /* Loads the font and keeps it in the entry. */
  FontRef open(const Key& key, Entry& entry);

  std::vector<std::string> folders_;
  bool withConfiguredFolders_ = false;
  Entries entries_; /* the fonts found in the folders */
  std::multimap<Key, FontRef> added_;
};

}  // namespace tovk::gv
