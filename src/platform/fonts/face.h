/* An open face of FreeType, with the bytes that it reads from. */
#pragma once

#include <ft2build.h>
#include FT_FREETYPE_H

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

namespace tovk::gv {

class Face {
 public:
  /* Null when this is no font that can be read. */
  static std::shared_ptr<Face> open(std::vector<uint8_t> program, int index = 0, std::string path = {});
  Face() = default;
  ~Face();
  Face(const Face&) = delete;
  Face& operator=(const Face&) = delete;

  FT_Face operator->() const { return face_; }
  FT_Face get() const { return face_; }

  /* Leaves the glyph in the face's slot, in font units. */
  bool load(uint32_t glyph) const;
  uint32_t glyphOfCID(uint32_t cid);
  char32_t characterOfGlyph(uint32_t glyph);

  std::vector<uint8_t> program;
  std::string path;
  int index = 0;

 private:
  FT_Library library_ = nullptr;
  FT_Face face_ = nullptr;
  /* Made when they are first needed. */
  std::unordered_map<uint32_t, uint32_t> glyphsOfCIDs_;
  std::unordered_map<uint32_t, char32_t> charactersOfGlyphs_;
};

}  // namespace tovk::gv
