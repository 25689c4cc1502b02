/* Tells spaces, punctuation and words apart in text that is still in a font's encoding. Every question is
 * about the first character of `text`. */
#pragma once

#include <span>

#include "fonts/codes/code_reader.h"
#include "fonts/codes/collections.h"

namespace tovk {

enum class WordEnd { atSpaceClass = 0, atTab = 1, atBlank = 3 };

class PDTextConverter {
 public:
  /* For one-byte encodings. It knows the space and the carriage return, and takes every character for both
   * punctuation and part of a word. */
  PDTextConverter() = default;
  /* For a CMap to the CIDs of `collection`, or to Unicode when that is BXAtomNull. */
  PDTextConverter(PDCodeReader reader, BXAtom collection);

  /* Of zero-terminated text: in bytes, for Unicode in units of two. */
  size_t length(const char* text) const;

  struct Word {
    std::string_view bytes;
    size_t characters;
  };
  /* Takes a word off `text`, and the space behind it unless a CMap is asked for a tab or a blank. Returns
   * nothing, with `text` emptied, when the text ends before the word does. */
  std::optional<Word> nextWord(std::string_view& text, WordEnd end) const;
  /* Where the last character of `text` starts. */
  size_t lastCharacterOffset(std::string_view text) const;

  /* The CharClass bits; kCharUnlisted where the collection is not known. */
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

}  // namespace tovk
