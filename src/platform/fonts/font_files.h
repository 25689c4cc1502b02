/* Lists the font files of the machine. */
#pragma once

#include <memory>
#include <string>
#include <vector>

namespace tovk::gv {

struct FontFile {
  size_t folder; /* the index of the folder that holds the file; see listFontFiles */
  std::string path;
  int index; /* of the font in a font collection */
  std::string name, family, format;
  bool hasEuro;

  bool isOld() const { return format == "Type 1"; }
};
using FontFiles = std::shared_ptr<const std::vector<FontFile>>;

/* Returns the scalable fonts in the folders and all below them; with `withConfiguredFolders`, those in
 * Fontconfig's folders too. Fonts of earlier folders come first, and within a folder Type 1 fonts come last.
 *
 * The process keeps each list until a font is added or removed, since making one takes 10 ms and more. In
 * Fontconfig's folders that may go unnoticed for a second. Any thread may call this. */
FontFiles listFontFiles(const std::vector<std::string>& folders, bool withConfiguredFolders);

}  // namespace tovk::gv
