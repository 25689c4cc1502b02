/* The dictionaries of ITU-T T.88: symbols for text regions (6.5), patterns for halftone regions (6.7), and
 * the halftone regions themselves (6.6). */
#pragma once

#include <span>

#include "filters/codecs/jbig2/regions.h"
#include "support/memory.h"

namespace tovk {

/* Coding contexts that one dictionary may retain for the next. */
struct JBIG2KeptContexts {
  JBIG2Contexts generic, refinement;
};

/* The header of a symbol dictionary segment. */
struct JBIG2SymbolDictHeader {
  explicit JBIG2SymbolDictHeader(JBIG2ByteReader& in);

  bool huffman, aggregates;                                   /* SDHUFF, SDREFAGG */
  uint8_t heightTable, widthTable, sizeTable, instancesTable; /* selectors of Huffman tables */
  bool takesContexts, keepsContexts; /* "bitmap coding context used" and "retained" */
  JBIG2GenericParameters generic;
  JBIG2RefinementParameters refinement;
  uint32_t exported, added; /* SDNUMEXSYMS, SDNUMNEWSYMS */
};

struct JBIG2SymbolDict {
  Vector<JBIG2Symbol> symbols;
  std::shared_ptr<const JBIG2KeptContexts> contexts;
};

/* The arguments come from the segments that this one refers to: `input` are their symbols, `tables` their
 * code tables, and `contexts` the last coding contexts that one of them retained, or null. */
JBIG2SymbolDict JBIG2SymbolDictDecode(JBIG2Budget& budget, std::span<const uint8_t> data,
                                      Vector<JBIG2Symbol> input, Vector<const JBIG2HuffTable*> tables,
                                      const JBIG2KeptContexts* contexts);

using JBIG2Patterns = Vector<JBIG2Bitmap>;

JBIG2Patterns JBIG2DecodePatternDict(JBIG2Budget& budget, std::span<const uint8_t> data);

/* `in` must be positioned after the region segment information field. */
void JBIG2DecodeHalftoneRegion(JBIG2Budget& budget, JBIG2ByteReader& in, const JBIG2Patterns& patterns,
                               JBIG2Bitmap& bitmap);

}  // namespace tovk
