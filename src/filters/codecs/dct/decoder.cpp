#include "filters/codecs/dct/decoder.h"

#include <algorithm>

#include "filters/codecs/dct/transform.h"
#include "support/limits.h"

namespace tovk {

namespace {

/* MCU rows whose samples are kept: upsampling needs those above and below too. */
constexpr uint32_t keptMcuRows = 3;
/* Decoding stops when lost MCUs outnumber good ones by more than this. */
constexpr uint64_t mostUnitsLost = 1 << 16;
/* A limit on how often the scans may pass over each coefficient. Valid scans carry each bit of a
 * coefficient only once. */
constexpr uint64_t mostVisits = 16;

}  // namespace

/* ---- Scans ---- */

/* Starts a restart interval, or a scan. */
void DCTDecoder::DCTResetPredictors() {
  for (Scan::Part& part : scan_.parts) part.predictor = 0;
  eobRun_ = 0;
  unitsToRestart_ = restartInterval_;
}

/* Starts an MCU. Returns whether there is data for it. */
bool DCTDecoder::startUnit() {
  if (unitsToFill_ == 0 && restartInterval_ > 0 && unitsToRestart_ == 0) JpegDecodeRestart(true);
  if (unitsToFill_ > 0) {
    --unitsToFill_;
    return false;
  }
  if (restartInterval_ > 0) --unitsToRestart_;
  return true;
}

/* Ends an MCU. Returns whether it was intact. */
bool DCTDecoder::endUnit() {
  if (bits_.failed()) [[unlikely]] {
    JpegDecodeRestart(false);
    return false;
  }
  for (Scan::Part& part : scan_.parts) part.lastIntact = part.predictor;
  ++intactUnits_;
  return true;
}

/* Continues at the next restart marker. After damage (`intact` is false), the marker's number, which counts
 * modulo 8, tells how many restart intervals were lost. Without damage the number is not checked, since
 * some writers number their markers wrongly. */
void DCTDecoder::JpegDecodeRestart(bool intact) {
  intact = bits_.JpegResetBitReader() && intact;
  uint32_t marker = JpegNextMarker(), ahead = 0;
  if (!intact)
    for (;; marker = JpegNextMarker()) {
      ahead = (marker - RST0 - nextRestart_) & 7;
      if (marker < RST0 || marker > RST7 || ahead < 6) break;
      bits_.JpegResetBitReader(); /* an earlier restart number than expected: skip to the next marker */
    }
  unitsToFill_ = unitsToRestart_ + uint64_t{ahead} * restartInterval_;
  unitsLost_ += unitsToFill_;
  if (!intact && !error) error = DCTError::badCode;
  /* Give up when far more MCUs are lost than intact: a file of markers alone must not yield a large image. */
  const bool hopeless = unitsLost_ > intactUnits_ + mostUnitsLost;
  if (marker >= RST0 && marker <= RST7 && restartInterval_ > 0 && !hopeless) {
    nextRestart_ = marker - RST0 + 1;
    DCTResetPredictors();
    return;
  }
  if (marker != endOfData) {
    source_.Unget();
    source_.Unget();
  }
  if (!error) error = DCTError::truncated;
  unitsToFill_ = UINT64_MAX;
  scanOver_ = cutOff_ = true;
}

/* Whether one scan holds the whole image. */
bool DCTDecoder::isWhole() const {
  return frame.process != SOF2 && scan_.parts.size() == frame.components.size();
}

DCTDecoder::BlockDecoder DCTDecoder::blockDecoder() const {
  if (frame.process != SOF2) return &DCTDecoder::decodeSequential;
  if (scan_.first == 0) return scan_.high == 0 ? &DCTDecoder::decodeFirstDC : &DCTDecoder::refineDC;
  return scan_.high == 0 ? &DCTDecoder::decodeFirstAC : &DCTDecoder::refineAC;
}

/* Decodes one row of MCUs of an interleaved scan. */
void DCTDecoder::JpegDecodeBlocks(uint32_t row, BlockDecoder decode) {
  for (uint32_t unit = 0; unit < frame.unitsWide; ++unit) {
    auto eachBlock = [&](BlockDecoder use) {
      for (Scan::Part& part : scan_.parts) {
        DCTComponent& component = *part.component;
        for (uint32_t y = 0; y < component.v; ++y) {
          int16_t* blocks = component.writableRow(row * component.v + y) + size_t{unit} * component.h * 64;
          for (uint32_t x = 0; x < component.h; ++x) (this->*use)(part, blocks + 64 * x);
        }
      }
    };
    if (startUnit()) {
      eachBlock(decode);
      if (endUnit()) continue;
    }
    eachBlock(&DCTDecoder::loseBlock);
  }
}

/* Decodes a non-interleaved scan, which has only the blocks that hold samples, without padding to whole
 * MCUs. */
void DCTDecoder::decodeOwnBlocks(BlockDecoder decode) {
  Scan::Part& part = scan_.parts[0];
  const uint32_t wide = (part.component->width + 7) / 8, high = (part.component->height + 7) / 8;
  for (uint32_t y = 0; y < high && !scanOver_; ++y) {
    /* Only DC scans allocate rows; an AC scan of a row without DC coefficients is an error. Otherwise
     * empty blocks, which cost almost no bits, would allocate memory. */
    int16_t* block = scan_.first == 0 ? part.component->writableRow(y) : part.component->row(y);
    require(block, DCTError::badSegment);
    for (uint32_t x = 0; x < wide; ++x, block += 64) {
      if (startUnit()) {
        (this->*decode)(part, block);
        if (endUnit()) continue;
      }
      loseBlock(part, block);
    }
  }
}

void DCTDecoder::JpegDecodeScanToBuffer() {
  uint64_t blocks = 0;
  for (const Scan::Part& part : scan_.parts)
    blocks += uint64_t{part.component->blocksWide} * part.component->blocksHigh;
  blocksVisited_ += blocks;
  coefficientsVisited_ += blocks * static_cast<uint64_t>(scan_.last - scan_.first + 1);
  require(blocksVisited_ <= limits::dctBlocks && coefficientsVisited_ <= mostVisits * 64 * blocksKept_,
          DCTError::tooBig);
  BlockDecoder decode = blockDecoder();
  if (scan_.parts.size() == 1 && frame.components.size() > 1) {
    decodeOwnBlocks(decode);
  } else {
    for (uint32_t row = 0; row < frame.unitsHigh && !scanOver_; ++row) JpegDecodeBlocks(row, decode);
  }
}

/* Collects the coefficients of all scans. An error is stored, not thrown: what was decoded before it still
 * makes an image. */
void DCTDecoder::decodeAllScans() {
  buffered_ = true;
  try {
    for (const DCTComponent& component : frame.components)
      blocksKept_ += uint64_t{component.blocksWide} * component.blocksHigh;
    require(blocksKept_ <= mostBlocks_, DCTError::tooBig);
    int scans = 0;
    do {
      require(++scans <= limits::progressiveScans, DCTError::tooBig);
      /* Once a scan was cut off, skip the scans that refine AC coefficients (`high` and `first` both
       * nonzero): they cannot be decoded without the lost data. */
      if (!cutOff_ || scan_.high == 0 || scan_.first == 0) JpegDecodeScanToBuffer();
      bits_.JpegResetBitReader();
    } while (JpegReadMarkers());
    require(ended_, DCTError::truncated); /* without EOI, scans may be missing */
  } catch (DCTError caught) {
    if (!error) error = caught;
  }
}

void DCTDecoder::DCTDecodeForTranscode() {
  decodeAllScans();
  if (error) throw *error;
  constexpr DCTQuantTable ones = [] {
    DCTQuantTable table{};
    for (uint16_t& value : table) value = 1;
    return table;
  }();
  for (size_t i = 0; i < frame.components.size(); ++i) {
    quantTables[i] = usedTables_[i].value_or(ones);
    const auto same = std::ranges::find(quantTables, quantTables[i]);
    frame.components[i].quantTable = static_cast<uint8_t>(same - quantTables.begin());
  }
}

/* ---- Samples ---- */

/* Allocates each component's buffer for the samples of `keptMcuRows` rows of MCUs. */
void DCTDecoder::DCTAllocWork() {
  for (const DCTComponent& component : frame.components)
    samples_.emplace_back(size_t{keptMcuRows} * component.v * 8 * component.blocksWide * 8);
}

bool DCTDecoder::DCTDecodeMcuRow() {
  if (row_ == 0 && samples_.empty()) {
    DCTAllocWork();
    if (!isWhole()) decodeAllScans();
  }
  if (row_ >= frame.unitsHigh) return false;
  if (buffered_) {
    if (error && !hasCoefficients(row_)) return false;
  } else {
    const uint64_t intactBefore = intactUnits_;
    if (!scanOver_) JpegDecodeBlocks(0, blockDecoder());
    if (scanOver_ && intactUnits_ == intactBefore) return false;
  }
  DCTReconstructBlocks(row_++);
  if (row_ == frame.unitsHigh && !buffered_ && !scanOver_) {
    /* Skip to EOI without decoding: further scans could only repeat the data. */
    try {
      bits_.JpegResetBitReader();
      while (JpegReadMarkers()) bits_.JpegResetBitReader();
    } catch (DCTError) { /* ignored, since all samples are decoded */
    }
  }
  return true;
}

bool DCTDecoder::hasCoefficients(uint32_t row) {
  return std::ranges::any_of(frame.components,
                             [&](DCTComponent& component) { return component.row(row * component.v); });
}

void DCTDecoder::DCTReconstructBlocks(uint32_t row) {
  for (size_t i = 0; i < frame.components.size(); ++i) {
    DCTComponent& component = frame.components[i];
    const size_t stride = size_t{component.blocksWide} * 8;
    uint8_t* out = samples_[i].data() + (row % keptMcuRows) * component.v * 8 * stride;
    for (uint32_t y = 0; y < component.v; ++y, out += 8 * stride) {
      const int16_t* blocks = component.row((buffered_ ? row * component.v : 0) + y);
      if (!blocks) {
        std::fill_n(out, 8 * stride, uint8_t{128});
        continue;
      }
      for (uint32_t x = 0; x < component.blocksWide; ++x)
        DCTInverseTransform(blocks + size_t{x} * 64, *usedTables_[i], out + 8 * x, stride);
    }
  }
}

const uint8_t* DCTDecoder::line(size_t index, uint32_t y) const {
  const DCTComponent& component = frame.components[index];
  return samples_[index].data() + size_t{y % (keptMcuRows * component.v * 8)} * component.blocksWide * 8;
}

}  // namespace tovk
