/* Temporarily installed TrueType files, which can be looked up by face name, weight and slant (a LOGFONTA
 * record).
 *
 * They may hold fonts from encrypted documents, so each thread keeps its files in a private folder, which
 * is deleted when the thread stops the library. */
#pragma once

#include "fonts/bytes.h"
#include "platform/fonts/described.h"

namespace tovk {

/* One file in the thread's folder. The destructor uninstalls and deletes it. */
class TemporaryFontFile : NotCopied {
 public:
  /* Chooses a new name; raises when the folder cannot be made. */
  TemporaryFontFile();
  ~TemporaryFontFile();

  const std::string& path() const { return path_; }
  /* The last part of the path, which also serves as the name of the font. */
  std::string_view name() const;
  /* Creates the file; raises when that fails. */
  void write(ByteSpan program);

  /* Installs the file. Returns false if the file is not a TrueType font, or if a look-up by the font's own
   * family or full name does not find that font. */
  bool WinTempFontInstallFile();
  /* Both are valid after WinTempFontInstallFile has succeeded. */
  const gv::FontRef& font() const { return font_; }
  const LOGFONTA& description() const { return description_; }

 private:
  std::string path_;
  gv::FontRef font_;
  LOGFONTA description_ = {};
};

/* Returns the temporary or installed font that matches a description. Raises badFont if there is none. */
gv::FontRef WinFontCacheFind(const LOGFONTA& description);
/* Copies bytes to `out` from the file of the font that matches `description`, starting at byte `offset`.
 * Returns the number copied; 0 at or past the end of the file. Nothing in the library calls it. */
size_t WinFontReadData(const LOGFONTA& description, size_t offset, std::span<uint8_t> out);

struct TemporaryFontFiles {
  ~TemporaryFontFiles();

  gv::DescribedFonts fonts;
  std::string folder; /* empty until the first TemporaryFontFile is made */
  uint32_t lastNumber = 0;
};

}  // namespace tovk
