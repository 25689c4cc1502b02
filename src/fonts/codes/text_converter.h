/* Classifies characters (space, punctuation, part of a word) in text that is still in a font's encoding.
 * Each test applies to the first character of `text`. */
#pragma once

#include <span>

#include "fonts/codes/code_reader.h"
#include "fonts/codes/collections.h"

namespace tovk {

/* What ends a word: any character of the class kCharSpace, the byte 9, or the byte 32. */
enum class WordEnd { atSpaceClass = 0, atTab = 1, atBlank = 3 };

class PDTextConverter {
 public:
  /* Makes a converter for one-byte encodings. It recognizes only the space and the carriage return; every
   * character counts as both punctuation and part of a word. */
  PDTextConverter() = default;
  friend PDTextConverter PDTextConverterNewCMap(PDCodeReader reader, BXAtom collection);

  /* Returns the length of zero-terminated text: in bytes, or in 16-bit units for Unicode. */
  size_t length(const char* text) const;

  struct Word {
    std::string_view bytes;
    size_t characters;
  };
  /* Removes the next word from `text`, and also the separator after it. A converter from
   * PDTextConverterNewCMap leaves the separator unless `end` is WordEnd::atSpaceClass. If there is no
   * separator, empties `text` and returns nullopt. Nothing in the library calls it. */
  std::optional<Word> nextWord(std::string_view& text, WordEnd end) const;
  /* Returns the byte offset of the last character of `text`. Nothing in the library calls it. */
  size_t lastCharacterOffset(std::string_view text) const;

  /* Returns the CharClass bits; kCharUnlisted if the character collection is unknown. */
  uint32_t charClass(std::string_view text) const;
  bool isSpace(std::string_view text) const;
  bool isPunctuation(std::string_view text) const;
  bool isWordCharacter(std::string_view text) const;
  bool isLineEnd(std::string_view text) const;

 private:
  enum class Kind { plain, cids, unicode };
  Kind kind_ = Kind::plain;
  PDCodeReader reader_;
  std::span<const CIDClassRange> classes_;
};

/* Returns a converter for text whose codes `reader` maps to CIDs of `collection`, or to Unicode if
 * `collection` is BXAtomNull. */
PDTextConverter PDTextConverterNewCMap(PDCodeReader reader, BXAtom collection);

}  // namespace tovk
