/* The cache of compiled Type 3 glyph procedures. The content interpreter compiles them; this cache owns
 * them, and evicts them when a document exceeds its budget or memory runs short. */
#pragma once

#include <bitset>

#include "fonts/records/font.h"

namespace tovk {

/* Base class of the interpreter's compiled glyphs. */
struct Type3Glyphs : BXAlloc {
  virtual ~Type3Glyphs() = default;
  /* Returns the approximate memory use, in bytes. */
  virtual size_t byteCount() const = 0;
};

struct Type3Font : BXAlloc {
  std::unique_ptr<Type3Glyphs> glyphs; /* null until the glyphs are compiled, and after they were evicted */
  bool unusable = false;               /* a glyph procedure failed: the font shows nothing */
  /* The number of Type3Lock objects; above 0 the glyphs are not evicted. */
  int lockCount = 0;
  uint64_t lastUse = 0;
};

/* Prevents a font's glyphs from being evicted while the lock exists. */
class Type3Lock : NotCopied {
 public:
  explicit Type3Lock(Type3Font& font) : font_(font) { ++font_.lockCount; }
  ~Type3Lock() { --font_.lockCount; }

  Type3Font* operator->() const { return &font_; }
  Type3Font& operator*() const { return font_; }

 private:
  Type3Font& font_;
};

/* Returns the locked cache entry of a Type 3 font. If the entry has no glyphs yet, those of the least
 * recently used fonts may be evicted to make room. */
Type3Lock PDFontAcquireType3Font(PDFont font);

/* These evict the glyphs of one font or of all fonts of a document, except locked ones. They return
 * whether anything was evicted. */
bool PDFontPurgeType3GlyphCache(PDFont font);
bool PDDocPurgeType3GlyphCaches(PDDoc doc);

/* Returns the font's FontMatrix in floating point. Raises badType3Font if the matrix is missing or has
 * fewer than six numbers. */
FloatMatrix type3FontMatrix(PDFont font);

/* Which codes of each Type 3 font a page shows, so that printing sends only those fonts. */
class PageT3Usage : public BXAlloc {
 public:
  using Codes = std::bitset<256>;

  /* `fontIndex` is the font's `tableIndex`. Returns null if the page does not use the font. */
  const Codes* Find(uint32_t fontIndex) const;
  void AddCodes(uint32_t fontIndex, std::string_view codes);

 private:
  Map<uint32_t, Codes> records_;
};

}  // namespace tovk
