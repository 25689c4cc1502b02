/* The names that a document uses, in addition to the atoms that exist at start-up.
 *
 * Most names of most files are known when the library starts, and are atoms. Any other name goes into a
 * list of the document that uses it, and is freed with that document; it becomes an atom only when a
 * caller asks for one. So a name has exactly one key in a document, and equal names have equal keys: the
 * atom, or the list index with the top bit set. */
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <string_view>

#include "objects/value.h"
#include "support/memory.h"

namespace tovk {

/* The key of a name in one document, also called its string atom. */
using KelKey = uint32_t;

inline constexpr KelKey kelNoKey = 0xFFFFFFFF;
/* In bytes: the longest name that the PDF standard allows and a client can make, and the longest that is kept
 * when a file has it. */
inline constexpr size_t kelLongestName = 127, kelLongestNameRead = 1023;

class KelNames {
 public:
  KelKey add(std::string_view text);
  KelKey find(std::string_view text) const; /* kelNoKey when the document has no such name */
  KelKey add(BXAtom atom);
  KelKey find(BXAtom atom) const;

  std::string_view text(KelKey key) const;
  BXAtom atom(KelKey key);         /* creates the atom when there is none yet */
  uint32_t hash(KelKey key) const; /* the hash by which the entries of a dictionary are ordered */

 private:
  struct LongName {
    String text;
    uint32_t hash;
    BXAtom atom;
  };
  /* A cache of the names added last: the same few come again and again. */
  struct Recent {
    std::string_view text;
    KelKey key;
  };

  std::deque<LongName, Allocator<LongName>> list_; /* a deque, so that the texts never move */
  HashMap<std::string_view, uint32_t> places_;
  std::array<Recent, 256> recent_ = {};
};

struct KelState;
/* Registers the atoms that exist at start-up as the names that every document knows. */
void KelHashCommonNames(KelState& state);

/* Returns the direct name object that `key` stands for in `doc`. */
KelObj KelNameFromKey(KelDoc doc, KelKey key);
/* Returns the key that the name object has in `doc`, and adds the name to the document if it is new. */
KelKey KelNameObjGetStringAtom(KelDoc doc, KelObj name);
/* Like KelNameObjGetStringAtom, but returns kelNoKey for a name that the document does not have. */
KelKey KelFindKeyOfName(KelDoc doc, KelObj name);
/* Makes a direct or indirect name object from a key of `doc`. */
KelObj KelNewNameFromStringAtom(KelDoc doc, bool indirect, KelKey key);
/* The text of a name object, zero-terminated; valid as long as its document. */
std::string_view KelNameGetString(KelObj obj);

}  // namespace tovk
