/* TrueType files that are installed for a while, so that they can be asked for by description.
 *
 * They may hold the fonts of encrypted documents, so each thread keeps its own in a private folder, which
 * goes when the thread stops the library. */
#pragma once

#include "fonts/bytes.h"
#include "platform/fonts/described.h"

namespace tovk {

/* One file in the thread's folder. It is uninstalled and deleted when this goes. */
class TemporaryFontFile {
 public:
  /* Chooses a new name; raises when the folder cannot be made. */
  TemporaryFontFile();
  ~TemporaryFontFile();
  TemporaryFontFile(const TemporaryFontFile&) = delete;
  TemporaryFontFile& operator=(const TemporaryFontFile&) = delete;

  const std::string& path() const { return path_; }
  /* The last part of the path, which also serves as the name of the font. */
  std::string_view name() const;
  /* Creates the file; raises when that fails. */
  void write(ByteSpan program);

  /* Installs the file. Returns false when it is no TrueType font, or cannot be found by its own names. */
  bool WinTempFontInstallFile();
  /* Both are set once it is installed. */
  const gv::FontRef& font() const { return font_; }
  const LOGFONTA& description() const { return description_; }

 private:
  std::string path_;
  gv::FontRef font_;
  LOGFONTA description_ = {};
};

/* The temporary or installed font of a description. Raises badFont when there is none. */
gv::FontRef WinFontCacheFind(const LOGFONTA& description);
/* Copies bytes of that font's file and returns how many: 0 from its end on. */
size_t WinFontReadData(const LOGFONTA& description, size_t offset, std::span<uint8_t> out);

struct TemporaryFontFiles {
  ~TemporaryFontFiles();

  gv::DescribedFonts fonts;
  std::string folder; /* empty until the first file */
  uint32_t lastNumber = 0;
};

}  // namespace tovk
