/* The decoding procedures of ITU-T T.88, clause 6. They draw into existing bitmaps, so that what was
 * decoded before an error is kept. */
#pragma once

#include <array>
#include <span>

#include "filters/codecs/jbig2/arithmetic.h"
#include "filters/codecs/jbig2/bitmap.h"
#include "filters/codecs/jbig2/huffman.h"
#include "support/memory.h"

namespace tovk {

struct JBIG2Offset {
  int16_t x, y;
};

/* ---- Generic regions (6.2) ---- */

struct JBIG2GenericParameters {
  uint8_t pattern = 0;  /* GBTEMPLATE: which neighbors make the context */
  bool typical = false; /* TPGDON: typical prediction */
  std::array<JBIG2Offset, 4> adaptive = {{{3, -1}, {-3, -1}, {2, -2}, {-2, -2}}};
  const JBIG2Bitmap* skip = nullptr; /* if not null, its black pixels are not coded */
};

inline constexpr int JBIG2GenericContexts = 1 << 16;
constexpr size_t JBIG2AdaptivePixels(uint8_t pattern) { return pattern == 0 ? 4 : 1; }

void JBIG2GenericDecode(JBIG2MqDecoder& decoder, JBIG2Contexts& contexts,
                        const JBIG2GenericParameters& parameters, JBIG2Bitmap& bitmap);
void JBIG2GenericEncode(JBIG2MqEncoder& encoder, JBIG2Contexts& contexts,
                        const JBIG2GenericParameters& parameters, const JBIG2Bitmap& bitmap);

/* MMR (fax) coding; leaves the reader after the data. */
void JBIG2MmrDecode(JBIG2ByteReader& in, JBIG2Bitmap& bitmap);

/* ---- Refinement regions (6.3) ---- */

struct JBIG2RefinementParameters {
  uint8_t pattern = 0;  /* GRTEMPLATE */
  bool typical = false; /* TPGRON: typical prediction */
  std::array<JBIG2Offset, 2> adaptive = {{{-1, -1}, {-1, -1}}};
};

inline constexpr int JBIG2RefinementContexts = 1 << 13;

/* The upper left corner of `reference` lies at pixel (x, y) of `bitmap`. */
void JBIG2RefinementDecode(JBIG2MqDecoder& decoder, JBIG2Contexts& contexts,
                           const JBIG2RefinementParameters& parameters, const JBIG2Bitmap& reference,
                           int64_t x, int64_t y, JBIG2Bitmap& bitmap);

/* ---- Text regions (6.4) ---- */

struct JBIG2TextParameters {
  enum Corner : uint8_t { bottomLeft, topLeft, bottomRight, topRight };

  bool refines = false;                   /* SBREFINE */
  uint8_t logStrips = 0;                  /* LOGSBSTRIPS */
  Corner corner = topLeft;                /* REFCORNER */
  bool transposed = false;                /* the lines of text are vertical */
  JBIG2Operator how = JBIG2Operator::or_; /* SBCOMBOP */
  int32_t spacing = 0;                    /* SBDSOFFSET */
  uint32_t instances = 0;                 /* SBNUMINSTANCES */
  JBIG2RefinementParameters refinement;
};

/* The source of a text region's numbers: arithmetic or Huffman coding. */
class JBIG2TextSource : public BXAlloc {
 public:
  virtual ~JBIG2TextSource() = default;
  /* Empty means out of band (OOB), which only IADS may be. */
  virtual std::optional<int32_t> integer(JBIG2Integer kind) = 0;
  virtual uint32_t stripPosition(int bits) = 0;
  virtual uint32_t symbol() = 0;
  virtual bool refined() = 0;
  virtual void refine(const JBIG2RefinementParameters& parameters, const JBIG2Bitmap& reference, int64_t x,
                      int64_t y, JBIG2Bitmap& bitmap) = 0;
};

class JBIG2TextArithmetic : public JBIG2TextSource {
 public:
  JBIG2TextArithmetic(JBIG2MqDecoder& decoder, JBIG2IntContexts& integers, JBIG2Contexts& refinement)
      : decoder_(decoder), integers_(integers), refinement_(refinement) {}
  std::optional<int32_t> integer(JBIG2Integer kind) override {
    return JBIG2IntDecode(decoder_, integers_, kind);
  }
  uint32_t stripPosition(int bits) override;
  uint32_t symbol() override { return JBIG2SymbolIdDecode(decoder_, integers_); }
  bool refined() override { return integer(IARI).value_or(0) != 0; }
  void refine(const JBIG2RefinementParameters& parameters, const JBIG2Bitmap& reference, int64_t x, int64_t y,
              JBIG2Bitmap& bitmap) override;

 private:
  JBIG2MqDecoder& decoder_;
  JBIG2IntContexts& integers_;
  JBIG2Contexts& refinement_;
};

struct JBIG2TextTables {
  const JBIG2HuffTable *firstS, *deltaS, *deltaT, *refinedWidth, *refinedHeight, *refinedX, *refinedY,
      *refinedSize;
  const JBIG2HuffTable* symbols; /* null: symbol IDs are plain numbers of `symbolCodeLength` bits */
  int symbolCodeLength;
};

class JBIG2TextHuffman : public JBIG2TextSource {
 public:
  JBIG2TextHuffman(JBIG2ByteReader& in, const JBIG2TextTables& tables, JBIG2Contexts& refinement)
      : in_(in), tables_(tables), refinement_(refinement) {}
  std::optional<int32_t> integer(JBIG2Integer kind) override;
  uint32_t stripPosition(int bits) override { return in_.bits(bits); }
  uint32_t symbol() override;
  bool refined() override { return in_.bits(1); }
  void refine(const JBIG2RefinementParameters& parameters, const JBIG2Bitmap& reference, int64_t x, int64_t y,
              JBIG2Bitmap& bitmap) override;

 private:
  JBIG2ByteReader& in_;
  JBIG2TextTables tables_;
  JBIG2Contexts& refinement_;
};

/* Draws the region's symbols into `bitmap`. If `used` is given, nothing is drawn; instead, each symbol that
 * occurs gets its flag in `used` set. */
void JBIG2TextRegionDecode(JBIG2Budget& budget, JBIG2TextSource& source,
                           const JBIG2TextParameters& parameters, std::span<const JBIG2Symbol> symbols,
                           JBIG2Bitmap& bitmap, Vector<bool>* used = nullptr);

/* The bits needed to number `count` things. */
int JBIG2CodeLength(uint64_t count);

}  // namespace tovk
