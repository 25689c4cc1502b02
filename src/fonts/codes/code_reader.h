/* Cuts the strings of a content stream into character codes, and tells what each stands for.
 *
 * Call next() in a loop until it returns false. A reader is cheap to copy; copies share the CMap. It
 * always advances by at least one byte and never reads past the end. If the string ends in the middle of a
 * code, the remaining bytes form one undefined code. */
#pragma once

#include <memory>

#include "fonts/cmaps/cmap.h"
#include "fonts/encodings/tables.h"

namespace tovk {

using CMapRef = std::shared_ptr<const PDCMap>;

class PDCodeReader {
 public:
  /* Reads one-byte codes and maps them to glyph names. `names` may be null; it must outlive the reader. */
  explicit PDCodeReader(const GlyphNameTable* names = nullptr) : names_(names) {}
  /* Reads codes with a CMap; if `cmap` is null, reads one-byte codes without names. */
  PDCodeReader(CMapRef cmap);

  /* Removes the next code from `text` and decodes it; returns false if `text` is empty. */
  bool next(std::string_view& text, CMapCode& code) const;
  /* Both remove the next code from `text`. copy() returns the code's bytes, and value() the code as a
   * number. */
  std::string_view copy(std::string_view& text) const;
  uint32_t value(std::string_view& text) const;
  /* Returns the length of the next code in bytes, which may exceed the size of `text`; 0 if `text` is
   * empty. */
  size_t length(std::string_view text) const;
  /* Returns the length of the longest prefix of `text` that consists of complete codes. */
  size_t completeLength(std::string_view text) const;

  const PDCMap* cmap() const { return cmap_.get(); }
  /* Whether all codes are two bytes long and equal to their CID. */
  bool isIdentity() const { return isIdentity_; }

 private:
  const GlyphNameTable* names_ = nullptr;
  CMapRef cmap_;
  bool isIdentity_ = false;
};

inline PDCodeReader PDGlyphNameReaderNew(const GlyphNameTable* names) { return PDCodeReader(names); }

}  // namespace tovk
