/* Huffman tables of ITU-T T.88, Annex B: the fifteen standard ones, custom ones from code table segments,
 * and ones given only by code lengths. */
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "filters/codecs/jbig2/common.h"
#include "support/memory.h"

namespace tovk {

/* A table line stands for the values from `low` on; `rangeLength` bits after the code give the offset. */
struct JBIG2HuffLine {
  enum Kind : uint8_t { range, below /* from `low` downwards */, outOfBand };
  uint8_t prefixLength; /* 0: the line has no code */
  uint8_t rangeLength;
  int32_t low;
  Kind kind = range;
};

/* Codes are looked up by their length, so that a long one costs no more memory than a short one. */
class JBIG2HuffTable {
 public:
  explicit JBIG2HuffTable(std::span<const JBIG2HuffLine> lines);

  /* Reads a code, and returns its line. */
  const JBIG2HuffLine& JBIG2HuffDecodeSymbol(JBIG2ByteReader& in) const;
  /* Reads a code and its range bits, and returns the value; empty for out of band (OOB). */
  std::optional<int32_t> JBIG2HuffDecodeValue(JBIG2ByteReader& in) const;

 private:
  /* Sorted by code. A std::vector, since the static standard tables outlive any thread's heap. */
  std::vector<JBIG2HuffLine> lines_;
  std::array<uint32_t, 33> counts_{}; /* the number of codes of each length */
};

/* Tables B.1 to B.15. */
const JBIG2HuffTable& JBIG2StdTable(int number);

/* The table of a code table segment. */
JBIG2HuffTable JBIG2DecodeTablesSegment(JBIG2Budget& budget, std::span<const uint8_t> data);

/* Codes for the numbers from 0 on, given by their lengths. */
JBIG2HuffTable JBIG2HuffTableFromLengths(std::span<const uint8_t> lengths);

/* Chooses tables as the flags of a segment ask: a standard one, or the next custom table that it refers
 * to. */
class JBIG2HuffTableSelect {
 public:
  explicit JBIG2HuffTableSelect(Vector<const JBIG2HuffTable*> custom) : custom_(std::move(custom)) {}
  const JBIG2HuffTable* operator()(uint32_t selector, std::initializer_list<int> standard);

 private:
  Vector<const JBIG2HuffTable*> custom_;
  size_t next_ = 0;
};

}  // namespace tovk
