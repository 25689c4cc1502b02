/* Turns the coefficients of one scan into Huffman symbols and their extra bits. `Out` receives them: a
 * counter, to optimize the tables, or a writer.
 *
 * Huffman tables come in pairs: pair n has table 2n for DC and table 2n + 1 for AC. */
#pragma once

#include <bit>
#include <cstdlib>

#include "filters/codecs/dct/entropy.h"
#include "filters/codecs/dct/scans.h"

namespace tovk {

/* How often each code of each table is needed. */
struct DCTCodeCounter {
  void code(size_t table, int value, uint32_t, int) { ++counts[table][static_cast<size_t>(value)]; }
  void bits(uint32_t, int) {}
  void restart(uint32_t) {}

  std::array<std::array<uint32_t, 256>, 8> counts{};
};

struct DCTCodeWriter {
  DCTCodeWriter(BXStmRec& target, const std::array<DCTHuffmanSpec, 8>& specs) : target(target), out(target) {
    for (const DCTHuffmanSpec& spec : specs) tables.push_back(JpegBuildEncodeTable(spec));
  }
  void code(size_t table, int value, uint32_t extra, int size) {
    const auto symbol = static_cast<uint8_t>(value);
    out.JpegPutBits(tables[table].codes[symbol], tables[table].lengths[symbol]);
    if (size > 0) out.JpegPutBits(extra, size);
  }
  void bits(uint32_t value, int size) { out.JpegPutBits(value, size); }
  void restart(uint32_t number) {
    out.finish();
    target.PutByte(0xFF);
    target.PutByte(static_cast<uint8_t>(RST0 + number % 8));
  }

  BXStmRec& target;
  DCTBitWriter out;
  Vector<DCTEncodeTable> tables;
};

template <class Out>
class DCTScanCoder {
 public:
  /* Unless `interval` is 0, a restart marker follows every `interval` MCUs. */
  DCTScanCoder(DCTFrame& frame, const DCTScan& scan, uint32_t interval, Out& out)
      : frame_(frame), scan_(scan), interval_(interval), out_(out), coder_(coderFor(frame, scan)) {}

  void JpegEncodeScanFromBuffer() {
    if (scan_.components.size() == 1 && frame_.components.size() > 1) {
      codeOwnBlocks();
    } else {
      for (uint32_t row = 0; row < frame_.unitsHigh; ++row) JpegEncodeBlocks(row);
    }
    JpegFlushEobRun();
  }

  /* Codes one row of MCUs of an interleaved scan. */
  void JpegEncodeBlocks(uint32_t row) {
    for (uint32_t unit = 0; unit < frame_.unitsWide; ++unit) {
      JpegEncodeRestart();
      for (size_t i : scan_.components) {
        DCTComponent& component = frame_.components[i];
        for (uint32_t y = 0; y < component.v; ++y) {
          const int16_t* blocks = component.row(row * component.v + y);
          for (uint32_t x = 0; x < component.h; ++x)
            (this->*coder_)(i, blocks ? blocks + (size_t{unit} * component.h + x) * 64 : empty);
        }
      }
    }
  }

 private:
  using BlockCoder = void (DCTScanCoder::*)(size_t component, const int16_t* block);
  static constexpr int16_t empty[64] = {};
  static constexpr int endOfBlock = 0x00, sixteenZeros = 0xF0; /* the AC symbols EOB and ZRL */
  static constexpr uint32_t longestEobRun = 0x7FFF;

  static BlockCoder coderFor(const DCTFrame& frame, const DCTScan& scan) {
    if (frame.process != SOF2) return &DCTScanCoder::codeBlock;
    if (scan.first == 0) return scan.high == 0 ? &DCTScanCoder::codeFirstDC : &DCTScanCoder::refineDC;
    return scan.high == 0 ? &DCTScanCoder::codeFirstAC : &DCTScanCoder::refineAC;
  }

  /* Codes a non-interleaved scan, which has only the blocks that hold samples, without padding to whole
   * MCUs. */
  void codeOwnBlocks() {
    const size_t i = scan_.components[0];
    DCTComponent& component = frame_.components[i];
    for (uint32_t y = 0; y < (component.height + 7) / 8; ++y) {
      const int16_t* blocks = component.row(y);
      for (uint32_t x = 0; x < (component.width + 7) / 8; ++x) {
        JpegEncodeRestart();
        (this->*coder_)(i, blocks ? blocks + size_t{x} * 64 : empty);
      }
    }
  }

  /* Starts an MCU. Writes a restart marker first, if one is due. */
  void JpegEncodeRestart() {
    if (interval_ > 0 && units_ == interval_) {
      JpegFlushEobRun();
      out_.restart(restarts_++);
      predictors_ = {};
      units_ = 0;
    }
    ++units_;
  }

  size_t dcTable(size_t component) const { return 2 * size_t{frame_.components[component].codeTable}; }
  /* The AC table of a progressive scan. */
  size_t bandTable() const { return 2 * size_t{scan_.acTable} + 1; }

  /* A symbol holds the run of zeros before the value, and the value's size in bits. */
  void putValue(size_t table, int zeros, int32_t value) {
    const int size = std::bit_width(static_cast<uint32_t>(std::abs(value)));
    require(size < 16, DCTError::badCode);
    out_.code(table, zeros << 4 | size,
              static_cast<uint32_t>(value < 0 ? value - 1 : value) & ((1u << size) - 1), size);
  }

  void putDC(size_t component, int32_t value) {
    putValue(dcTable(component), 0, value - predictors_[component]);
    predictors_[component] = value;
  }

  void codeBlock(size_t component, const int16_t* block) {
    putDC(component, block[0]);
    const size_t table = dcTable(component) + 1;
    int zeros = 0;
    for (size_t at = 1; at < 64; ++at) {
      const int32_t value = block[DCTNaturalOrder[at]];
      if (value == 0) {
        ++zeros;
        continue;
      }
      for (; zeros > 15; zeros -= 16) out_.code(table, sixteenZeros, 0, 0);
      putValue(table, zeros, value);
      zeros = 0;
    }
    if (zeros > 0) out_.code(table, endOfBlock, 0, 0);
  }

  /* ---- Progressive ---- */

  void codeFirstDC(size_t component, const int16_t* block) { putDC(component, block[0] >> scan_.low); }

  void refineDC(size_t, const int16_t* block) { out_.bits(block[0] >> scan_.low & 1, 1); }

  void codeFirstAC(size_t, const int16_t* block) {
    int zeros = 0;
    for (size_t at = scan_.first; at <= scan_.last; ++at) {
      const int32_t whole = block[DCTNaturalOrder[at]], size = std::abs(whole) >> scan_.low;
      if (size == 0) {
        ++zeros;
        continue;
      }
      JpegFlushEobRun();
      for (; zeros > 15; zeros -= 16) out_.code(bandTable(), sixteenZeros, 0, 0);
      putValue(bandTable(), zeros, whole < 0 ? -size : size);
      zeros = 0;
    }
    if (zeros > 0 && ++eobRun_ == longestEobRun) JpegFlushEobRun();
  }

  /* AC refinement: a coefficient that is already nonzero gets one correction bit, written after the next
   * symbol. A newly nonzero coefficient is coded as 1 or -1. */
  void refineAC(size_t, const int16_t* block) {
    auto sizeAt = [&](size_t at) { return std::abs(int32_t{block[DCTNaturalOrder[at]]}) >> scan_.low; };
    size_t newest = 0;
    for (size_t at = scan_.first; at <= scan_.last; ++at)
      if (sizeAt(at) == 1) newest = at;
    int zeros = 0;
    auto put = [&](int value, uint32_t extra, int size) {
      JpegFlushEobRun();
      out_.code(bandTable(), value, extra, size);
      putBits(corrections_);
    };
    for (size_t at = scan_.first; at <= scan_.last; ++at) {
      const int32_t size = sizeAt(at);
      if (size == 0) {
        ++zeros;
        continue;
      }
      for (; zeros > 15 && at <= newest; zeros -= 16) put(sixteenZeros, 0, 0);
      if (size > 1) {
        corrections_.push_back(size & 1);
      } else {
        put(zeros << 4 | 1, block[DCTNaturalOrder[at]] > 0, 1);
        zeros = 0;
      }
    }
    if (zeros == 0 && corrections_.empty()) return;
    eobRunCorrections_.insert(eobRunCorrections_.end(), corrections_.begin(), corrections_.end());
    corrections_.clear();
    if (++eobRun_ == longestEobRun) JpegFlushEobRun();
  }

  /* Writes the pending EOBRUN: the count of blocks with nothing more in this band. */
  void JpegFlushEobRun() {
    if (eobRun_ == 0) return;
    const int size = std::bit_width(eobRun_) - 1;
    out_.code(bandTable(), size << 4, eobRun_ & ((1u << size) - 1), size);
    eobRun_ = 0;
    putBits(eobRunCorrections_);
  }

  void putBits(Vector<uint8_t>& bits) {
    for (uint8_t bit : bits) out_.bits(bit, 1);
    bits.clear();
  }

  DCTFrame& frame_;
  const DCTScan& scan_;
  const uint32_t interval_;
  Out& out_;
  const BlockCoder coder_;
  std::array<int32_t, 4> predictors_{};
  uint32_t units_ = 0, restarts_ = 0;
  uint32_t eobRun_ = 0;
  /* Correction bits of the current block, which follow its next symbol, and of the blocks that the pending
   * EOBRUN counts. */
  Vector<uint8_t> corrections_, eobRunCorrections_;
};

}  // namespace tovk
