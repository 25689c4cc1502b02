/* CCITT fax coding of black and white rows, by ITU-T T.4 (Group 3) and T.6 (Group 4).
 *
 * A row is held as its changing elements: the columns where the color changes, starting from white.
 * Encoder and decoder keep the previous row, which is the reference line of two-dimensional coding. */
#pragma once

#include <cstdint>

#include "filters/bits.h"
#include "support/memory.h"

namespace tovk {

struct CCITTFaxParams {
  /* K: below 0 two-dimensional; 0 one-dimensional; above 0 mixed, with a tag bit before each row. */
  int32_t k = 0;
  uint32_t columns = 1728;
  /* 0: until the data ends. With `endOfBlock`, a decoder goes on beyond this number until the end mark. */
  uint32_t rows = 0;
  uint32_t damagedRowsAllowed = 0;
  bool endOfLine = false; /* an EOL code before each row */
  bool byteAlign = false; /* rows begin, or their EOLs end, on a byte boundary */
  bool endOfBlock = true; /* RTC or EOFB after the last row */
  bool blackIs1 = false;
  bool uncompressed = false; /* rows may use uncompressed mode */

  /* Raises unless the number of columns is within the limits. */
  void check() const;
  size_t rowBytes() const { return (columns + 7) / 8; }
};

/* The positions of a row's changing elements, followed by four copies of the row's width as sentinels. */
using CCITTChanges = Vector<uint32_t>;

/* Checks the parameters, and returns the reference line for the first row, which is all white. */
CCITTChanges CCITTSetup(const CCITTFaxParams& format);

class CCITTDecoder {
 public:
  CCITTDecoder(const CCITTFaxParams& format, BXStmRec& source);

  enum class Result {
    row,     /* a row was decoded */
    end,     /* the data ended properly */
    damaged, /* the data is truncated or cannot be read any further */
  };

  /* Writes the next row; bits past its width are 0. Damaged rows are replaced as far as the format allows. */
  Result decodeRow(uint8_t* row);

  /* Returns the bytes that were read ahead to the source stream. */
  void giveBack() { BitReaderGiveBack(in_); }

  /* For MMR data inside other formats: skips an EOFB, if there is one, and the rest of the last byte. */
  void finishBlock();

 private:
  enum class Start { row, end, damaged };

  Start CCITTRowStart();
  Start CCITTFindEOL();
  bool CCITTIsEndOfBlock(int marks, bool last);
  bool decodeCodes();
  bool CCITTDecode2DRow();
  bool CCITTDecode1DRow();
  bool CCITTDecodeUncompressed();
  bool startUncompressed(int codeLength);
  int64_t run(bool black);
  bool extend(int64_t to, bool black);
  void CCITTRowDone(uint8_t* row);
  bool replaceRow(uint8_t* row);

  CCITTFaxParams format_;
  BitReader in_;
  CCITTChanges reference_, changes_;
  uint32_t position_ = 0;     /* number of pixels decoded in the current row */
  bool black_ = false;        /* the color of the next run */
  bool uncompressed_ = false; /* in uncompressed mode */
  bool ended_ = false;
  uint32_t rows_ = 0, damagedRows_ = 0;
  uint32_t damagedInARow_ = 0; /* damaged rows since the last good one */
};

class CCITTEncoder {
 public:
  CCITTEncoder(const CCITTFaxParams& format, BXStmRec& target);

  /* Encodes one row. Rows beyond CCITTFaxParams::rows, if that is set, are dropped. */
  void encodeRow(const uint8_t* row);
  void finish();

 private:
  struct Code {
    uint16_t bits;
    uint16_t length;
  };
  using Codes = Vector<Code>;

  void CCITTFillBits();
  void encodeRun(Codes& codes, uint32_t length, bool black);
  void CCITTEncode1DRow(Codes& codes);
  void CCITTEncode2DRow(Codes& codes);

  CCITTFaxParams format_;
  BitWriter out_;
  CCITTChanges reference_, changes_;
  Codes oneDimensional_, twoDimensional_;
  uint32_t rows_ = 0;
  int32_t twoDimensionalRowsLeft_ = 0;
};

}  // namespace tovk
