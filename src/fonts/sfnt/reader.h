/* Reads the table directory of TrueType and OpenType fonts. */
#pragma once

#include "fonts/bytes.h"

namespace tovk {

constexpr uint32_t sfntTag(const char (&text)[5]) {
  uint32_t tag = 0;
  for (int i = 0; i < 4; ++i) tag = tag << 8 | static_cast<uint8_t>(text[i]);
  return tag;
}

struct SfntTableEntry {
  uint32_t tag, checksum, offset, length;
};

/* Points into the font's data, which must outlive this object. */
class SfntRead {
 public:
  /* If `data` is a font collection, `font` is the index of the font to read. Raises badFontProgram if
   * `data` is not a TrueType or OpenType font. */
  explicit SfntRead(ByteSpan data, uint32_t font = 0);
  static bool Recognises(ByteSpan data);

  uint32_t version() const { return version_; }
  const Vector<SfntTableEntry>& tables() const { return tables_; }
  const SfntTableEntry* Find(uint32_t tag) const;
  /* A table's bytes; empty when the font does not have it. */
  ByteSpan Table(uint32_t tag) const;

 private:
  ByteSpan data_;
  uint32_t version_;
  Vector<SfntTableEntry> tables_;
};

}  // namespace tovk
