/* The PostScript procedures that a print job sends ahead of its pages. Each procset is a folder below
 * procsets/, compiled in without its comments. */
#pragma once

#include <string>
#include <string_view>

namespace tovk {

/* The numbers by which a client's `procsetProc` knows them. 5, 8 to 12, 15 and 16 exist too, and are empty.
 */
enum class Procset {
  level3Check = 1,
  level2Check = 2,
  variables = 3,
  utilities = 4,
  operators = 6, /* a LanguageLevel 1 form of everything */
  text = 7,
  placement = 13,
  separationConventions = 14,
  level1Separations = 17,
  level2 = 18,
  level3 = 19,
  spotFunctions = 20,
  plates = 21,
  macRomanEncoding = 101, /* these two are made from the tables of the fonts */
  winAnsiEncoding = 102
};

/* One of 1 to 21, between its resource comments; empty for any other. */
std::string procsetText(Procset id);

/* The procedures for trapping hints, which are no resource. */
std::string_view trappingProcedures();

}  // namespace tovk
