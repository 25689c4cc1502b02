/* A finder's character classes and expansions (such as ligatures). The client's tables override the
 * built-in ones. */
#pragma once

#include "support/memory.h"
#include "tovk/pdword.h"

namespace tovk {

class CharacterTables {
 public:
  /* Copies the two tables of the options. Raises badParameter for a malformed one. */
  explicit CharacterTables(const PDWordFinderOptionsRec& options);

  /* Returns the CharClass bits (support/text/characters.h) of a code point. */
  uint32_t classOf(char32_t code) const;
  /* Appends the characters that replace `code`, or else `code` itself. */
  void appendExpansion(Vector<char32_t>& out, char32_t code) const;

 private:
  struct ClassRange {
    char32_t first, last;
    uint16_t type;
  };

  void readExpansions(std::u16string_view table);
  void readClasses(std::u16string_view table);

  HashMap<char32_t, Vector<char32_t>> expansions_;
  Vector<ClassRange> classes_; /* sorted by `first` */
};

/* Removes the first code point from `text`, which must not be empty, and returns it. An unpaired surrogate
 * is returned as it is. */
char32_t takeCodePoint(std::u16string_view& text);

}  // namespace tovk
