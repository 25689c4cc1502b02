/* Repair: a file whose cross-reference data is of no use still has its objects, each behind a label "5 0 obj".
 *
 * One pass finds the labels. Objects are read as they are met, which tells where their streams end: what looks
 * like a label inside a stream is none. An object that is defined again later counts as the later one, unless that
 * one cannot be read. Then the object streams say what else there is, and the last trailer with a catalog says
 * which document it all belongs to; without one, any catalog does. */
#include <algorithm>

#include "objects/open.h"
#include "objects/parser.h"
#include "support/atoms.h"
#include "support/limits.h"
#include "support/strings.h"

namespace tovk {
namespace {

/* ---- Keywords in raw bytes ---- */

enum class Found { nothing, label, trailer, table, stream };

struct Keyword {
  Found kind = Found::nothing;
  uint64_t start = 0; /* of the whole label */
  uint64_t end = 0;
  uint32_t number = 0;
  uint16_t generation = 0;
};

/* The label that ends where "obj" begins. */
bool readLabel(std::string_view before, Keyword& label) {
  size_t place = before.size();
  auto skip = [&](uint8_t classes) {
    size_t from = place;
    while (place > 0 && classesOf(static_cast<uint8_t>(before[place - 1])) & classes) --place;
    return from - place;
  };
  auto digits = [&](size_t most, uint64_t& value) {
    size_t end = place;
    while (place > 0 && end - place < most && isDigit(before[place - 1])) --place;
    value = 0;
    for (size_t n = place; n < end; ++n) value = value * 10 + static_cast<uint64_t>(before[n] - '0');
    return end > place;
  };
  uint64_t generation, number;
  skip(kelWhiteSpace);
  if (!digits(5, generation) || !skip(kelWhiteSpace) || !digits(10, number)) return false;
  if (generation > 0xFFFF || number == 0 || number > limits::objectNumber) return false;
  label.kind = Found::label;
  label.start -= before.size() - place;
  label.number = static_cast<uint32_t>(number);
  label.generation = static_cast<uint16_t>(generation);
  return true;
}

/* Searches a file through windows that begin small, since the next label is usually near. */
class KeywordSearch {
 public:
  explicit KeywordSearch(BXStmRec& input) : input_(input) {}
  Keyword next(uint64_t from);

 private:
  static constexpr size_t lookBack = 64;
  bool examine(std::string_view text, size_t place, Keyword& keyword) const;

  BXStmRec& input_;
  Vector<char> window_;
};
}
}
