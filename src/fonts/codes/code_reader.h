/* Cuts the strings of a content stream into character codes, and tells what each stands for.
 *
 *     CMapCode code;
 *     while (reader.next(text, code)) ...
 *
 * A reader is a small value that shares its CMap. It always advances by at least one byte and never reads
 * past the end: a code that the string cuts off takes the bytes that are left, and is undefined. */
#pragma once

#include <memory>

#include "fonts/cmaps/cmap.h"
#include "fonts/encodings/tables.h"

namespace tovk {

using CMapRef = std::shared_ptr<const PDCMap>;

class PDCodeReader {
 public:
  /* One byte for each code, which stands for a glyph name. The table may be null; it must outlive the reader.
   */
  explicit PDCodeReader(const GlyphNameTable* names = nullptr) : names_(names) {}
  /* By a CMap; as above when it is null. */
  PDCodeReader(CMapRef cmap);

  /* Takes the next code off `text`; false at its end. */
  bool next(std::string_view& text, CMapCode& code) const;
  /* Takes the next code off, and returns its bytes or its number. */
  std::string_view copy(std::string_view& text) const;
  uint32_t value(std::string_view& text) const;
  /* The bytes that the next code needs, which may be more than `text` has; 0 at its end. */
  size_t length(std::string_view text) const;
  /* The bytes of `text` that form whole codes. */
  size_t completeLength(std::string_view text) const;

  const PDCMap* cmap() const { return cmap_.get(); }
  /* Two bytes for each code, which is its own CID. */
  bool isIdentity() const { return isIdentity_; }

 private:
  const GlyphNameTable* names_ = nullptr;
  CMapRef cmap_;
  bool isIdentity_ = false;
};

inline PDCodeReader PDGlyphNameReaderNew(const GlyphNameTable* names) { return PDCodeReader(names); }

}  // namespace tovk
