#include "filters/codecs/dct/decoder.h"

#include <algorithm>

#include "filters/codecs/dct/transform.h"
#include "support/limits.h"

namespace tovk {

namespace {

constexpr uint32_t kept =
    3; /* unit rows whose samples are kept: the one above and the one below are needed too */
constexpr uint32_t endOfData = 0x100;
constexpr uint64_t mostUnitsLost = 1 << 16; /* beyond as many as were sound */

uint32_t number16(const Vector<uint8_t>& data, size_t at) { return uint32_t{data[at]} << 8 | data[at + 1]; }

}  // namespace

/* ---- Segments ---- */

void DCTDecoder::readHeader() {
  require(source_.GetByte() >= 0, DCTError::truncated);
  source_.Unget();
  require(readMarker() == SOI, DCTError::notJPEG);
  require(readSegments(), DCTError::truncated);
}

/* The next marker. Some writers leave garbage between segments. */
uint32_t DCTDecoder::readMarker() {
  for (int skipped = 0; skipped < 10000; ++skipped) {
    int byte = source_.GetByte();
    if (byte < 0) return endOfData;
    if (byte != 0xFF) continue;
    do byte = source_.GetByte();
    while (byte == 0xFF);
    if (byte < 0) return endOfData;
    if (byte > 0) return static_cast<uint32_t>(byte);
  }
  throw DCTError::truncated;
}

/* Reads to the next scan; false at the end of the image. */
bool DCTDecoder::readSegments() {
  for (;;) {
    uint32_t marker = readMarker();
    ended_ = marker == EOI;
    if (marker == EOI || marker == endOfData) return false;
    readSegment(marker);
    if (marker == SOS) return true;
  }
}

void DCTDecoder::readSegment(uint32_t marker) {
  if (marker >= RST0 && marker <= RST7) {
    bits_.finish(); /* data without a scan */
    return;
  }
  require(marker != SOI, DCTError::badSegment);
  int high = source_.GetByte(), low = source_.GetByte();
  require(high >= 0 && low >= 0, DCTError::truncated);
  size_t length = static_cast<size_t>(high << 8 | low);
  require(length >= 2, DCTError::badSegment);
  Vector<uint8_t> data(length - 2);
  require(source_.Read(data.data(), data.size()) == data.size(), DCTError::truncated);
  switch (marker) {
    case SOF0:
    case SOF1:
    case SOF2:
      return readFrame(marker, data);
    case DHT:
      return readHuffmanTables(data);
    case DQT:
      return readQuantTables(data);
    case APP14:
      return readColour(data);
    case APP0:
    case COM:
      return readNotes(marker, data);
    case SOS:
      return readScan(data);
    case DRI:
      require(data.size() >= 2, DCTError::badSegment);
      restartInterval_ = number16(data, 0);
      return;
    default:
      require(marker < SOF0 || marker >= RST0, DCTError::unsupported); /* another process */
  }
}

void DCTDecoder::readFrame(uint32_t marker, const Vector<uint8_t>& data) {
  require(frame.components.empty() && data.size() >= 6, DCTError::badSegment);
  require(data[0] == 8, DCTError::unsupported);
  frame.process = static_cast<DCTMarker>(marker);
  frame.height = number16(data, 1);
  frame.width = number16(data, 3);
  const size_t count = data[5];
  require(count >= 1 && count <= 4 && data.size() >= 6 + 3 * count, DCTError::badSegment);
  frame.components.resize(count);
  for (size_t i = 0; i < count; ++i) {
    DCTComponent& component = frame.components[i];
    component.id = data[6 + 3 * i];
    component.h = data[7 + 3 * i] >> 4;
    component.v = data[7 + 3 * i] & 15;
    component.quantTable = data[8 + 3 * i];
    require(component.quantTable < 4, DCTError::badSegment);
  }
  frame.layOut();
}

void DCTDecoder::readQuantTables(const Vector<uint8_t>& data) {
  for (size_t at = 0; at < data.size();) {
    const size_t table = data[at] & 15, bytes = data[at] >> 4 ? 2 : 1;
    ++at;
    require(table < 4 && data.size() - at >= 64 * bytes, DCTError::badSegment);
    for (size_t i = 0; i < 64; ++i, at += bytes) {
      uint32_t value = bytes == 2 ? number16(data, at) : data[at];
      require(value > 0, DCTError::badSegment);
      quantTables[table][DCTNaturalOrder[i]] = static_cast<uint16_t>(value);
    }
  }
}

void DCTDecoder::readHuffmanTables(const Vector<uint8_t>& data) {
  for (size_t at = 0; at < data.size();) {
    const size_t kind = data[at] >> 4, table = data[at] & 15;
    ++at;
    require(kind <= 1 && table < 4 && data.size() - at >= 16, DCTError::badSegment);
    DCTHuffmanSpec spec;
    std::copy_n(data.begin() + static_cast<ptrdiff_t>(at), 16, spec.counts.begin());
    at += 16;
    const size_t size = spec.size();
    require(size <= 256 && size <= data.size() - at, DCTError::badSegment);
    std::copy_n(data.begin() + static_cast<ptrdiff_t>(at), size, spec.values.begin());
    at += size;
    (kind == 0 ? dcTables_ : acTables_)[table].emplace(spec);
  }
}

void DCTDecoder::readNotes(uint32_t marker, const Vector<uint8_t>& data) {
  constexpr uint8_t jfif[] = {'J', 'F', 'I', 'F', 0};
  if (marker == COM) {
    if (notes.comment.empty()) notes.comment = data;
  } else if (data.size() >= 14 && std::equal(std::begin(jfif), std::end(jfif), data.begin())) {
    notes.density = {data[7], static_cast<uint16_t>(number16(data, 8)),
                     static_cast<uint16_t>(number16(data, 10))};
  }
}

/* The colour transform of ITU-T T.872: an identifier, a version, two words of flags, and the transform.
 * Blocks of other things may follow. */
void DCTDecoder::readColour(const Vector<uint8_t>& data) {
  constexpr uint8_t identifier[] = {0x41, 0x64, 0x6F, 0x62, 0x65};
  if (data.size() < 12 || !std::equal(std::begin(identifier), std::end(identifier), data.begin())) return;
  const bool leavesColour = number16(data, 7) & 0x0400; /* to whoever reads the file */
  if (data[11] <= 2 && !leavesColour) colour = static_cast<DCTColour>(data[11]);

  for (size_t at = 12; data.size() - at >= 4;) {
    const uint8_t type = data[at++];
    if (type <= DCTNotes::lastBlockWithoutData) continue;
    const size_t length = number16(data, at);
    at += 2;
    if (length > data.size() - at) return;
    const auto start = data.begin() + static_cast<ptrdiff_t>(at);
    if (type == DCTNotes::captionBlock) notes.caption.assign(start, start + static_cast<ptrdiff_t>(length));
    if (type == DCTNotes::creatorBlock && length == 2)
      notes.creator = static_cast<uint16_t>(number16(data, at));
    if (type == DCTNotes::scansBlock && length > 0 && 5u * data[at] < length) {
      const size_t count = data[at], offsets = at + 1 + count;
      notes.scanEnds.clear();
      for (size_t i = 0; i < count; ++i)
        notes.scanEnds.push_back(
            {data[at + 1 + i], number16(data, offsets + 4 * i) << 16 | number16(data, offsets + 4 * i + 2)});
    }
    at += length;
  }
}

void DCTDecoder::readScan(const Vector<uint8_t>& data) {
  require(!frame.components.empty() && !data.empty(), DCTError::missingTable);
  const size_t count = data[0];
  require(count >= 1 && count <= frame.components.size() && data.size() >= 4 + 2 * count,
          DCTError::badSegment);
  Scan scan;
  if (frame.process == SOF2) {
    const uint8_t* band = &data[1 + 2 * count];
    scan.first = band[0];
    scan.last = band[1];
    scan.high = band[2] >> 4;
    scan.low = band[2] & 15;
    require(scan.last < 64 && scan.first <= scan.last && scan.low < 14, DCTError::badSegment);
    require(scan.first > 0 ? count == 1 : scan.last == 0, DCTError::badSegment);
  }
  for (size_t i = 0; i < count; ++i) {
    auto component = std::ranges::find(frame.components, data[1 + 2 * i], &DCTComponent::id);
    require(component != frame.components.end(), DCTError::badSegment);
    /* A scan that named one twice would seem to hold the whole image, and leave another without its table. */
    require(std::ranges::find(scan.parts, &*component, &Scan::Part::component) == scan.parts.end(),
            DCTError::badSegment);
    const size_t dc = data[2 + 2 * i] >> 4, ac = data[2 + 2 * i] & 15;
    require(dc < 4 && ac < 4, DCTError::badSegment);
    const bool needsDC = scan.first == 0 && scan.high == 0, needsAC = scan.last > 0;
    require((!needsDC || dcTables_[dc]) && (!needsAC || acTables_[ac]), DCTError::missingTable);
    const size_t index = static_cast<size_t>(component - frame.components.begin());
    if (!usedTables_[index]) {
      usedTables_[index] = quantTables[component->quantTable];
      require((*usedTables_[index])[0] > 0, DCTError::missingTable);
    }
    scan.parts.push_back(
        {&*component, needsDC ? &*dcTables_[dc] : nullptr, needsAC ? &*acTables_[ac] : nullptr, 0, 0});
  }
  scan_ = std::move(scan);
  startRestartInterval();
  nextRestart_ = 0;
  lostUnits_ = 0;
  scanOver_ = false;
}

/* ---- Scans ---- */

void DCTDecoder::startRestartInterval() {
  for (Scan::Part& part : scan_.parts) part.before = 0;
  bandsToSkip_ = 0;
  unitsToRestart_ = restartInterval_;
}

/* Whether there is data for the next unit. */
bool DCTDecoder::startUnit() {
  if (lostUnits_ == 0 && restartInterval_ > 0 && unitsToRestart_ == 0) restart(true);
  if (lostUnits_ > 0) {
    --lostUnits_;
    return false;
  }
  if (restartInterval_ > 0) --unitsToRestart_;
  return true;
}

/* Whether the unit was sound. */
bool DCTDecoder::endUnit() {
  if (bits_.failed()) [[unlikely]] {
    restart(false);
    return false;
  }
  for (Scan::Part& part : scan_.parts) part.sound = part.before;
  ++soundUnits_;
  return true;
}

/* Goes on at the next restart marker. These count through eight numbers, which tell how much is lost when the
 * data before was not sound; otherwise they are not compared, since some writers do not count. */
void DCTDecoder::restart(bool sound) {
  sound = bits_.finish() && sound;
  uint32_t marker = readMarker(), ahead = 0;
  if (!sound)
    for (;; marker = readMarker()) {
      ahead = (marker - RST0 - nextRestart_) & 7;
      if (marker < RST0 || marker > RST7 || ahead < 6) break;
      bits_.finish(); /* this one was there before */
    }
  lostUnits_ = unitsToRestart_ + uint64_t{ahead} * restartInterval_;
  unitsLost_ += lostUnits_;
  if (!sound && !error) error = DCTError::badCode;
  /* A file of markers alone must not make a large image. */
  const bool hopeless = unitsLost_ > soundUnits_ + mostUnitsLost;
  if (marker >= RST0 && marker <= RST7 && restartInterval_ > 0 && !hopeless) {
    nextRestart_ = marker - RST0 + 1;
    startRestartInterval();
    return;
  }
  if (marker != endOfData) source_.Unget(), source_.Unget();
  if (!error) error = DCTError::truncated;
  lostUnits_ = UINT64_MAX;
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

/* One row of units, each with the blocks of all components in the scan. */
void DCTDecoder::decodeUnits(uint32_t row, BlockDecoder decode) {
  for (uint32_t unit = 0; unit < frame.unitsWide; ++unit) {
    auto eachBlock = [&](BlockDecoder use) {
      for (Scan::Part& part : scan_.parts) {
        DCTComponent& component = *part.component;
        for (uint32_t y = 0; y < component.v; ++y) {
          int16_t* blocks = component.writeRow(row * component.v + y) + size_t{unit} * component.h * 64;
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

/* The scan of a single component has only the blocks that hold samples. */
void DCTDecoder::decodeOwnBlocks(BlockDecoder decode) {
  Scan::Part& part = scan_.parts[0];
  const uint32_t wide = (part.component->width + 7) / 8, high = (part.component->height + 7) / 8;
  for (uint32_t y = 0; y < high && !scanOver_; ++y) {
    /* A row that has no first coefficients yet gets no others: blocks without any cost next to no bits. */
    int16_t* block = scan_.first == 0 ? part.component->writeRow(y) : part.component->row(y);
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

void DCTDecoder::decodeScan() {
  uint64_t blocks = 0;
  for (const Scan::Part& part : scan_.parts)
    blocks += uint64_t{part.component->blocksWide} * part.component->blocksHigh;
  blocksVisited_ += blocks;
  require(blocksVisited_ <= limits::dctBlocks, DCTError::tooBig);
  BlockDecoder decode = blockDecoder();
  if (scan_.parts.size() == 1 && frame.components.size() > 1) {
    decodeOwnBlocks(decode);
  } else {
    for (uint32_t row = 0; row < frame.unitsHigh && !scanOver_; ++row) decodeUnits(row, decode);
  }
}

/* What was decoded before an error still makes an image. */
void DCTDecoder::decodeAllScans() {
  buffered_ = true;
  try {
    uint64_t blocks = 0;
    for (const DCTComponent& component : frame.components)
      blocks += uint64_t{component.blocksWide} * component.blocksHigh;
    require(blocks <= limits::dctBlocksKept, DCTError::tooBig);
    int scans = 0;
    do {
      require(++scans <= limits::progressiveScans, DCTError::tooBig);
      /* Bits that refine are spread by what earlier scans have left. */
      if (!cutOff_ || scan_.high == 0 || scan_.first == 0) decodeScan();
      bits_.finish();
    } while (readSegments());
    require(ended_, DCTError::truncated); /* scans may be missing */
  } catch (DCTError caught) {
    if (!error) error = caught;
  }
}

void DCTDecoder::decodeCoefficients() {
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

/* ---- Blocks ---- */

/* The first coefficient of a block is told as a difference. Broken ones may not fit, and wrap. */
inline void DCTDecoder::readFirst(Scan::Part& part) {
  part.before = static_cast<int16_t>(part.before + bits_.number(part.dc->decode(bits_) & 15));
}

void DCTDecoder::decodeSequential(Scan::Part& part, int16_t* block) {
  std::fill_n(block, 64, int16_t{0});
  readFirst(part);
  block[0] = static_cast<int16_t>(part.before);
  for (size_t at = 1; at < 64; ++at) {
    const uint8_t code = part.ac->decode(bits_);
    const int size = code & 15, zeros = code >> 4;
    if (size == 0) {
      if (zeros < 15) break;
      at += 15;
      continue;
    }
    at += static_cast<size_t>(zeros);
    int32_t value = bits_.number(size);
    if (at < 64) block[DCTNaturalOrder[at]] = static_cast<int16_t>(value);
  }
}

void DCTDecoder::decodeFirstDC(Scan::Part& part, int16_t* block) {
  readFirst(part);
  block[0] = static_cast<int16_t>(static_cast<uint32_t>(part.before) << scan_.low);
}

void DCTDecoder::refineDC(Scan::Part&, int16_t* block) {
  if (bits_.take(1)) block[0] = static_cast<int16_t>(block[0] | 1 << scan_.low);
}

void DCTDecoder::decodeFirstAC(Scan::Part& part, int16_t* block) {
  if (bandsToSkip_ > 0) {
    --bandsToSkip_;
    return;
  }
  for (int at = scan_.first; at <= scan_.last; ++at) {
    const uint8_t code = part.ac->decode(bits_);
    const int size = code & 15, zeros = code >> 4;
    if (size == 0 && zeros < 15) {
      bandsToSkip_ = (1u << zeros) - 1 + bits_.take(zeros);
      return;
    }
    at += zeros;
    if (size == 0) continue;
    int32_t value = bits_.number(size);
    if (at < 64)
      block[DCTNaturalOrder[static_cast<size_t>(at)]] =
          static_cast<int16_t>(static_cast<uint32_t>(value) << scan_.low);
  }
}

/* Between the new coefficients stand those that have a value already: each gets one more bit. */
void DCTDecoder::refineAC(Scan::Part& part, int16_t* block) {
  const int step = 1 << scan_.low;
  /* Goes on to the next place without a value, after `zeros` of them, and refines what it passes. */
  auto pass = [&](int at, int zeros) {
    for (; at <= scan_.last; ++at) {
      int16_t& value = block[DCTNaturalOrder[static_cast<size_t>(at)]];
      if (value == 0) {
        if (zeros-- == 0) break;
      } else if (bits_.take(1) && !(value & step)) {
        value = static_cast<int16_t>(value + (value > 0 ? step : -step));
      }
    }
    return at;
  };
  int at = scan_.first;
  while (bandsToSkip_ == 0 && at <= scan_.last) {
    const uint8_t code = part.ac->decode(bits_);
    const int size = code & 15, zeros = code >> 4;
    if (size == 0 && zeros < 15) {
      bandsToSkip_ = (1u << zeros) + bits_.take(zeros);
      break;
    }
    const int value = size == 0 ? 0 : bits_.take(1) ? step : -step;
    at = pass(at, zeros);
    if (at <= scan_.last && value != 0)
      block[DCTNaturalOrder[static_cast<size_t>(at)]] = static_cast<int16_t>(value);
    ++at;
  }
  if (bandsToSkip_ > 0) {
    pass(at, 64);
    --bandsToSkip_;
  }
}

/* A lost block goes on with the last sound colour, where a scan brings that. */
void DCTDecoder::loseBlock(Scan::Part& part, int16_t* block) {
  if (scan_.first > 0 || scan_.high > 0) return;
  if (frame.process != SOF2) std::fill_n(block, 64, int16_t{0});
  block[0] = static_cast<int16_t>(static_cast<uint32_t>(part.sound) << scan_.low);
}

/* ---- Samples ---- */

bool DCTDecoder::decodeUnitRow() {
  if (row_ == 0 && samples_.empty()) {
    for (const DCTComponent& component : frame.components)
      samples_.emplace_back(size_t{kept} * component.v * 8 * component.blocksWide * 8);
    if (!isWhole()) decodeAllScans();
  }
  if (row_ >= frame.unitsHigh) return false;
  if (buffered_) {
    if (error && !hasCoefficients(row_)) return false;
  } else {
    const uint64_t soundBefore = soundUnits_;
    if (!scanOver_) decodeUnits(0, blockDecoder());
    if (scanOver_ && soundUnits_ == soundBefore) return false;
  }
  transformUnitRow(row_++);
  if (row_ == frame.unitsHigh && !buffered_ && !scanOver_) {
    /* Further scans could only say the same again. */
    try {
      bits_.finish();
      while (readSegments()) bits_.finish();
    } catch (DCTError) { /* all samples are there */
    }
  }
  return true;
}

bool DCTDecoder::hasCoefficients(uint32_t row) {
  return std::ranges::any_of(frame.components,
                             [&](DCTComponent& component) { return component.row(row * component.v); });
}

void DCTDecoder::transformUnitRow(uint32_t row) {
  for (size_t i = 0; i < frame.components.size(); ++i) {
    DCTComponent& component = frame.components[i];
    const size_t stride = size_t{component.blocksWide} * 8;
    uint8_t* out = samples_[i].data() + (row % kept) * component.v * 8 * stride;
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
  return samples_[index].data() + size_t{y % (kept * component.v * 8)} * component.blocksWide * 8;
}

}  // namespace tovk
