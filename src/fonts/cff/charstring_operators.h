/* The operators of Type 2 charstrings. A two-byte operator (the byte 12, then a second byte) has the value
 * 0x100 plus its second byte. */
#pragma once

#include <cstddef>
#include <cstdint>

namespace tovk::charstring {

constexpr size_t mostOperands = 48, mostStems = 96;
constexpr uint16_t firstEscaped = 0x100;
/* A 16.16 fixed-point operand follows this byte. */
constexpr uint8_t fixedPrefix = 255;
constexpr double fixedOne = 65536;
/* The flex depth that hflex, hflex1 and flex1 imply, in hundredths of a pixel. */
constexpr double standardFlexDepth = 50;

enum Operator : uint16_t {
  hstem = 1,
  vstem = 3,
  vmoveto = 4,
  rlineto = 5,
  hlineto = 6,
  vlineto = 7,
  rrcurveto = 8,
  callsubr = 10,
  return_ = 11,
  escape = 12,
  endchar = 14,
  hstemhm = 18,
  hintmask = 19,
  cntrmask = 20,
  rmoveto = 21,
  hmoveto = 22,
  vstemhm = 23,
  rcurveline = 24,
  rlinecurve = 25,
  vvcurveto = 26,
  hhcurveto = 27,
  callgsubr = 29,
  vhcurveto = 30,
  hvcurveto = 31,
  dotsection = 0x100,
  and_ = 0x103,
  or_,
  not_,
  abs_ = 0x109,
  add,
  sub,
  div,
  neg = 0x10E,
  eq,
  drop = 0x112,
  put = 0x114,
  get,
  ifelse,
  random,
  mul = 0x118,
  sqrt_ = 0x11A,
  dup,
  exch,
  index,
  roll,
  hflex = 0x122,
  flex,
  hflex1,
  flex1,
  countersAsGiven /* not in the published format; see T2ParseParams::countersAsGiven */
};

}  // namespace tovk::charstring
