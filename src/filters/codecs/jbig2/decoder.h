/* Decodes JBIG2 images (ITU-T T.88) as PDF holds them: one stream with the segments of a page, and another
 * (JBIG2Globals) with the segments that several images share. Whole files with one page are read too. */
#pragma once

#include <optional>
#include <span>

#include "filters/codecs/jbig2/dictionaries.h"
#include "support/memory.h"

namespace tovk {

struct JBIG2Segment {
  enum Type : uint8_t {
    symbolDictionary = 0,
    /* Each region type names the intermediate form; add 2 for immediate, 3 for immediate lossless. */
    textRegion = 4,
    patternDictionary = 16,
    halftoneRegion = 20,
    genericRegion = 36,
    refinementRegion = 40,
    pageInformation = 48,
    endOfPage = 49,
    endOfStripe = 50,
    endOfFile = 51,
    profiles = 52,
    codeTable = 53,
    extension = 62,
  };

  uint32_t number = 0;
  uint8_t type = 0;
  uint32_t page = 0; /* 0: belongs to no page */
  Vector<uint32_t> references;
  std::span<const uint8_t> data;
  /* The row count that follows the data of a generic region of unknown length. */
  std::optional<uint32_t> rows;

  /* The segments that `references` name; null for a missing one. */
  Vector<JBIG2Segment*> sources;
  bool needed = false; /* must be decoded */
  bool decoded = false;

  /* The decoded result; the segment's type determines which of these is set. */
  JBIG2SymbolDict symbols;
  JBIG2Patterns patterns;
  std::optional<JBIG2HuffTable> table;
  std::optional<JBIG2Bitmap> region;

  /* Returns the segment type, with immediate region types mapped to the intermediate one. */
  int kind() const { return type < pageInformation ? type & ~3 : type; }
  bool isRegion() const {
    return type < pageInformation && type != symbolDictionary && type != patternDictionary;
  }
  bool isIntermediate() const { return isRegion() && (type & 3) == 0; }
};

/* The result of JBIG2DecoderParse, which splits data into segments up to the first error. */
struct JBIG2Segments {
  Vector<JBIG2Segment> list;
  JBIG2Error error = JBIG2Error::none;
};
JBIG2Segments JBIG2DecoderParse(std::span<const uint8_t> data);

struct JBIG2Image {
  std::optional<JBIG2Bitmap> bitmap; /* the first page, as far as it could be decoded; 1 is black */
  JBIG2Error error = JBIG2Error::none;
};
JBIG2Image JBIG2DecodeToBitmap(std::span<const uint8_t> globals, std::span<const uint8_t> data,
                               JBIG2Budget budget = {});

/* For pruning shared dictionaries: flags the symbols that the text regions of the image `data` use. `used`
 * gets one flag per symbol for each dictionary of `globals` that the image refers to, under the dictionary's
 * segment number. Dictionaries that an earlier call decoded are not decoded again. Returns false when the
 * image has dictionaries of its own or is damaged. */
using JBIG2UsedSymbols = Map<uint32_t, Vector<bool>>;
bool JBIG2MarkUsedSymbols(JBIG2Segments& globals, std::span<const uint8_t> data, JBIG2UsedSymbols& used);

/* Decodes all symbol dictionaries among the segments, and returns whether that succeeded. */
bool JBIG2OptDecodeGlobals(JBIG2Segments& segments);

}  // namespace tovk
