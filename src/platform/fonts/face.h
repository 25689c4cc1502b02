/* A face of FreeType, with the bytes that it reads from. */
#pragma once

#include <ft2build.h>
#include FT_FREETYPE_H

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/fonts/layout.h"
#include "platform/fonts/mapped_file.h"
#include "support/errors.h"

namespace tovk::gv {

inline constexpr size_t largestProgram = 1 << 28;

class Face : tovk::NotCopied {
 public:
  /* Null when the data is not a readable font. */
  static std::shared_ptr<Face> open(std::vector<uint8_t> program, int index = 0);
  static std::shared_ptr<Face> openFile(const std::string& path, int index);
  /* For a file that is known to be a readable font: it is opened when something is first asked of the face.
   * If it has gone by then, that raises resourceMissing. */
  static std::shared_ptr<Face> openFileLater(const std::string& path, int index);
  Face() = default;
  ~Face();

  FT_Face operator->() { return get(); }
  FT_Face get() {
    if (!face_) require(openNow(), err::resourceMissing);
    return face_;
  }

  /* indexOf converts a glyph number (the CID in a CID-keyed font, else the glyph ID) to FreeType's glyph
   * index; numberOf converts back. */
  FT_UInt indexOf(uint32_t glyph);
  uint32_t numberOf(FT_UInt index);
  bool has(uint32_t glyph);

  /* The size of the em in the font units of load and advance. */
  int unitsPerEm() {
    get();
    return unitsPerEm_;
  }
  /* Loads a glyph, in font units, into the face's glyph slot; returns false on failure. */
  bool load(uint32_t glyph);
  FT_Fixed advance(uint32_t glyph); /* in font units; 0 for a glyph that cannot be read */
  /* Returns the highest glyph number plus 1. CIDs can have gaps, so this may exceed the number of glyphs. */
  uint32_t glyphCount();
  uint32_t glyphOfName(std::string_view name); /* uses only the glyph names in the font program; 0 for none */
  char32_t characterOfGlyph(uint32_t glyph);
  const Layout& layout();

  /* Returns the whole font program, unpacked if it is a web font; a font file is read on the first call. */
  const std::vector<uint8_t>& program();

  bool isCIDKeyed() {
    get();
    return isCIDKeyed_;
  }

  std::string path;
  int index = 0;
  bool redesigned = false; /* the design vector differs from the program's default */

 private:
  /* Returns false, and stays closed, unless the program is a readable font with outlines. */
  bool openNow();
  void close();
  std::vector<uint8_t> unpacked();
  void chooseUnits();
  bool isScaled() { return unitsPerEm() != get()->units_per_EM; }
  bool hasOwnIndex() { return isCIDKeyed() && FT_IS_SFNT(face_); }
  uint32_t cidOf(FT_UInt index);
  template <class F>
  bool withTimeLimit(F&& read);
  const std::unordered_map<uint32_t, FT_UInt>& indices();

  std::vector<uint8_t> program_;
  MappedFileRef file_;
  FT_Library library_ = nullptr;
  FT_Face face_ = nullptr; /* null until the program is opened; use get() */
  int unitsPerEm_ = 0;
  bool isCIDKeyed_ = false;
  double secondsLost_ = 0; /* CPU time spent on slow glyphs; see withTimeLimit */

  /* The remaining members are computed on first use. */
  uint32_t glyphCount_ = 0;
  std::unordered_map<uint32_t, FT_UInt> indices_; /* CID -> FreeType glyph index */
  struct HashText {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
  };
  std::unordered_map<std::string, uint32_t, HashText, std::equal_to<>> glyphsOfNames_;
  std::unordered_map<uint32_t, char32_t> charactersOfGlyphs_;
  std::optional<Layout> layout_;
};

}  // namespace tovk::gv
