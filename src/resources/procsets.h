/* The PostScript procedures that a print job sends ahead of its pages. Each procset is a folder below
 * procsets/, compiled in without its comments. */
#pragma once

#include <string>
#include <string_view>

namespace tovk {

/* Procset numbers, as passed to a client's `procsetProc`. 5, 8 to 12, 15 and 16 are valid too, but empty. */
enum class Procset {
  level3Check = 1,
  level2Check = 2,
  variables = 3,
  utilities = 4,
  operators = 6, /* LanguageLevel 1 versions of the procedures that pages call */
  text = 7,
  placement = 13,
  separationConventions = 14,
  level1Separations = 17,
  level2 = 18,
  level3 = 19,
  spotFunctions = 20,
  plates = 21,
  macRomanEncoding = 101, /* this and the next are generated from the encoding tables */
  winAnsiEncoding = 102
};

/* Returns the text of procset 1 to 21, wrapped in %%BeginResource and %%EndResource; empty for other
 * numbers. */
std::string procsetText(Procset id);

/* Returns the procedures for trapping hints, without resource comments. */
std::string_view trappingProcedures();

}  // namespace tovk
