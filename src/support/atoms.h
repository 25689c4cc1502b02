/* Names as numbers. The names that the library knows have constants here (atoms::Length); their texts are
 * in resources/atoms.def. A constant is named like its text, with `_` for each character that an identifier
 * cannot have. */
#pragma once

#include <string_view>

#include "tovk/bx.h"

namespace tovk {

namespace atoms {
inline constexpr BXAtom empty = 0;
#define ATOM(number, constant, text) inline constexpr BXAtom constant = number;
#define RESERVED(number)
#include "resources/atoms.def"
#undef RESERVED
#undef ATOM
inline constexpr BXAtom last = 1640; /* the highest predefined atom */
}  // namespace atoms

/* Like BXAtomFromString, for text that need not be zero-terminated. A zero byte inside the text ends it. */
BXAtom atomFromText(std::string_view text);

/* The atom of a text if it has one, else BXAtomNull. */
BXAtom findAtom(std::string_view text);

/* The text of an atom; empty for a number not assigned yet. The text is zero-terminated and never moves. */
std::string_view atomText(BXAtom atom);

void BXAtomTableInit();
void BXAtomTableTerm();

}  // namespace tovk
