/* The marker segments of a JPEG file, before and between its scans. */
#include <algorithm>

#include "filters/codecs/dct/decoder.h"
#include "filters/codecs/dct/typical_codes.h"

namespace tovk {

// Reads a big-endian 16-bit number without checking bounds, so the caller must have made sure that
// `at + 1` lies inside `data`.
static uint32_t JpegGet2(const Vector<uint8_t>& data, size_t at) {
  return uint32_t{data[at]} << 8 | data[at + 1];
}

// Reads up to and including the first scan header. The byte that is read and put back tells empty
// input (truncated) from input that starts with something else (notJPEG).
void DCTDecoder::DCTDecodeAdvance() {
  require(source_.GetByte() >= 0, DCTError::truncated);
  source_.Unget();
  require(JpegNextMarker() == SOI, DCTError::notJPEG);
  require(JpegReadMarkers(), DCTError::truncated);
}

/* Returns the next marker's code. Skips the garbage that some writers leave between segments. */
uint32_t DCTDecoder::JpegNextMarker() {
  // A round ends at a byte other than 0xFF or at a pair FF 00, so the limit bounds the search
  // through data without markers.
  for (int skipped = 0; skipped < 10000; ++skipped) {
    int byte = source_.GetByte();
    if (byte < 0) return endOfData;
    if (byte != 0xFF) continue;
    // Any number of 0xFF fill bytes may stand before a marker's code. A zero after them is a
    // stuffed data byte, not a marker, and the search goes on.
    do byte = source_.GetByte();
    while (byte == 0xFF);
    if (byte < 0) return endOfData;
    if (byte > 0) return static_cast<uint32_t>(byte);
  }
  throw DCTError::truncated;
}

/* Reads to the next scan; false at the end of the image. */
bool DCTDecoder::JpegReadMarkers() {
  for (;;) {
    uint32_t marker = JpegNextMarker();
    // Both ways of ending return false; `ended_` keeps apart a proper EOI and data that ran out.
    ended_ = marker == EOI;
    if (marker == EOI || marker == endOfData) return false;
    readSegment(marker);
    if (marker == SOS) return true;
  }
}

// Loads a whole segment into memory and hands it to the reader for its marker. Restart markers
// return first because they have no length field.
void DCTDecoder::readSegment(uint32_t marker) {
  if (marker >= RST0 && marker <= RST7) {
    bits_.JpegResetBitReader(); /* skip entropy-coded data that belongs to no scan */
    return;
  }
  require(marker != SOI, DCTError::badSegment);
  int high = source_.GetByte(), low = source_.GetByte();
  require(high >= 0 && low >= 0, DCTError::truncated);
  size_t length = static_cast<size_t>(high << 8 | low);
  // The length counts its own two bytes: 2 means an empty segment, and less would make the
  // subtraction below wrap.
  require(length >= 2, DCTError::badSegment);
  Vector<uint8_t> data(length - 2);
  require(source_.Read(data.data(), data.size()) == data.size(), DCTError::truncated);
  switch (marker) {
    case SOF0:
    case SOF1:
    case SOF2: return JpegReadSOF(marker, data);
    case DHT: return JpegReadDHT(data);
    case DQT: return JpegReadDQT(data);
    case APP14: return JpegReadAPP14(data);
    case APP0:
    case COM: return readNotes(marker, data);
    case SOS: return JpegReadSOS(data);
    case DRI:
      require(data.size() >= 2, DCTError::badSegment);
      restartInterval_ = JpegGet2(data, 0);
      return;
    /* Unknown segments are skipped, but other frame types are refused. */
    default: require(marker < SOF0 || marker >= RST0, DCTError::unsupported);
  }
}

void DCTDecoder::JpegReadSOF(uint32_t marker, const Vector<uint8_t>& data) {
  // The components are filled in below, so a second frame header fails here. Six bytes cover the
  // fields up to the component count.
  require(frame.components.empty() && data.size() >= 6, DCTError::badSegment);
  require(data[0] == 8, DCTError::unsupported);
  frame.process = static_cast<DCTMarker>(marker);
  frame.height = JpegGet2(data, 1);
  // A height of 0 means that the header leaves it open. The assumed height then stands in, cut to
  // 16 bits; without one the height stays 0.
  if (frame.height == 0) frame.height = std::min<uint32_t>(assumedHeight_.value_or(0), UINT16_MAX);
  frame.width = JpegGet2(data, 3);
  const size_t count = data[5];
  // Each component takes three bytes: identifier, sampling factors and quantization table. A
  // sampling byte of 0x21 gives h = 2 and v = 1.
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
  DCTSetupFrameGeometry(frame);
}

// One segment may hold several tables, each a byte of precision and number followed by 64 values
// in zigzag order, which are stored in natural order.
void DCTDecoder::JpegReadDQT(const Vector<uint8_t>& data) {
  for (size_t at = 0; at < data.size();) {
    const size_t table = data[at] & 15, bytes = data[at] >> 4 ? 2 : 1;
    ++at;
    // `at` is at most the size here, so the subtraction cannot wrap. The number is checked before
    // it indexes `quantTables`.
    require(table < 4 && data.size() - at >= 64 * bytes, DCTError::badSegment);
    for (size_t i = 0; i < 64; ++i, at += bytes) {
      uint32_t value = bytes == 2 ? JpegGet2(data, at) : data[at];
      // Zero is no valid divisor: it becomes 1 if a height is assumed, and is refused otherwise.
      // As no zero is stored, DCTSetupScanTables can take a zero first entry for a missing table.
      if (value == 0 && assumedHeight_) value = 1;
      require(value > 0, DCTError::badSegment);
      quantTables[table][DCTNaturalOrder[i]] = static_cast<uint16_t>(value);
    }
  }
}

// Each table is a byte of kind and number, 16 counts of codes by length, and the symbols in code
// order. A later table with the same kind and number replaces the earlier one.
void DCTDecoder::JpegReadDHT(const Vector<uint8_t>& data) {
  for (size_t at = 0; at < data.size();) {
    const size_t kind = data[at] >> 4, table = data[at] & 15;
    ++at;
    require(kind <= 1 && table < 4 && data.size() - at >= 16, DCTError::badSegment);
    DCTHuffmanSpec spec;
    std::copy_n(data.begin() + static_cast<ptrdiff_t>(at), 16, spec.counts.begin());
    at += 16;
    const size_t size = spec.size();
    // The counts come from the file, so their sum is checked before it sets the length of the
    // copy.
    require(size <= 256 && size <= data.size() - at, DCTError::badSegment);
    std::copy_n(data.begin() + static_cast<ptrdiff_t>(at), size, spec.values.begin());
    at += size;
    (kind == 0 ? dcTables_ : acTables_)[table].emplace(spec);
  }
}

void DCTDecoder::readNotes(uint32_t marker, const Vector<uint8_t>& data) {
  constexpr uint8_t jfif[] = {'J', 'F', 'I', 'F', 0};
  if (marker == COM) {
    // The first comment that is not empty is kept, whereas a later JFIF header overwrites the
    // density of an earlier one.
    if (notes.comment.empty()) notes.comment = data;
  } else if (data.size() >= 14 && std::equal(std::begin(jfif), std::end(jfif), data.begin())) {
    notes.density = {data[7], static_cast<uint16_t>(JpegGet2(data, 8)),
                     static_cast<uint16_t>(JpegGet2(data, 10))};
  }
}

/* APP14 (ITU-T T.872): an identifier, a version, two words of flags, and the transform. Other blocks may
 * follow. */
void DCTDecoder::JpegReadAPP14(const Vector<uint8_t>& data) {
  constexpr uint8_t identifier[] = {0x41, 0x64, 0x6F, 0x62, 0x65};
  if (data.size() < 12 || !std::equal(std::begin(identifier), std::end(identifier), data.begin())) return;
  const bool leavesColor = JpegGet2(data, 7) & 0x0400; /* flag: ignore the stated transform */
  if (data[11] <= 2 && !leavesColor) color = static_cast<DCTColor>(data[11]);

  // Four bytes hold a type, a length and one byte of data. With fewer left the loop ends, so `at`
  // stays within the data and the subtraction does not wrap.
  for (size_t at = 12; data.size() - at >= 4;) {
    const uint8_t type = data[at++];
    // These types are a single byte with no length after it, so the next byte is a type again.
    if (type <= DCTNotes::lastBlockWithoutData) continue;
    const size_t length = JpegGet2(data, at);
    at += 2;
    // A block that claims more than is left ends the reading, but the notes taken so far stay.
    if (length > data.size() - at) return;
    const auto start = data.begin() + static_cast<ptrdiff_t>(at);
    if (type == DCTNotes::captionBlock) notes.caption.assign(start, start + static_cast<ptrdiff_t>(length));
    if (type == DCTNotes::creatorBlock && length == 2)
      notes.creator = static_cast<uint16_t>(JpegGet2(data, at));
    // The block holds a count, that many single bytes, then as many four-byte numbers: 1 + 5 *
    // count bytes. For a count of 3 that is 16, so a length of 15 fails and the numbers start at
    // `at + 4`.
    if (type == DCTNotes::scansBlock && length > 0 && 5u * data[at] < length) {
      const size_t count = data[at], offsets = at + 1 + count;
      notes.scanEnds.clear();
      for (size_t i = 0; i < count; ++i)
        notes.scanEnds.push_back(
            {data[at + 1 + i], JpegGet2(data, offsets + 4 * i) << 16 | JpegGet2(data, offsets + 4 * i + 2)});
    }
    at += length;
  }
}

/* Finds the next component of `scan`, and its tables. `tableNumbers` holds the number of the DC table in its
 * high four bits, and that of the AC table in its low four bits. */
DCTDecoder::Scan::Part DCTDecoder::DCTSetupScanTables(const Scan& scan, uint8_t componentId,
                                                      uint8_t tableNumbers) {
  /* Some writers give several components one identifier, so those that the scan has already are skipped. */
  const auto component = std::ranges::find_if(frame.components, [&](const DCTComponent& candidate) {
    return candidate.id == componentId &&
           std::ranges::count(scan.parts, &candidate, &Scan::Part::component) == 0;
  });
  require(component != frame.components.end(), DCTError::badSegment);
  const size_t dc = tableNumbers >> 4, ac = tableNumbers & 15;
  require(dc < 4 && ac < 4, DCTError::badSegment);
  // A refinement scan for DC (high above 0) sends plain bits without Huffman codes, and a scan
  // whose last coefficient is 0 has no AC codes.
  const bool needsDC = scan.first == 0 && scan.high == 0, needsAC = scan.last > 0;
  // Only tables 0 and 1 have typical versions, for luminance and chrominance. They fill empty
  // places, so tables from the file take precedence.
  if (assumedHeight_ && dc < 2 && !dcTables_[dc]) dcTables_[dc].emplace(DCTTypicalDCTable(dc == 1));
  if (assumedHeight_ && ac < 2 && !acTables_[ac]) acTables_[ac].emplace(DCTTypicalACTable(ac == 1));
  require((!needsDC || dcTables_[dc]) && (!needsAC || acTables_[ac]), DCTError::missingTable);
  const size_t index = static_cast<size_t>(component - frame.components.begin());
  // The quantization table is copied at the component's first scan, so a later DQT segment that
  // reuses its number does not change this component.
  if (!usedTables_[index]) {
    usedTables_[index] = quantTables[component->quantTable];
    require((*usedTables_[index])[0] > 0, DCTError::missingTable);
  }
  // The part points into the frame and the table arrays instead of copying, so these must stay in
  // place while the scan is in use.
  return {&*component, needsDC ? &*dcTables_[dc] : nullptr, needsAC ? &*acTables_[ac] : nullptr, 0, 0};
}

// Builds the scan in a local variable and replaces `scan_` only after all checks, so a bad header
// leaves the previous scan as it was.
void DCTDecoder::JpegReadSOS(const Vector<uint8_t>& data) {
  require(!frame.components.empty() && !data.empty(), DCTError::missingTable);
  const size_t count = data[0];
  require(count >= 1 && count <= frame.components.size() && data.size() >= 4 + 2 * count,
          DCTError::badSegment);
  Scan scan;
  if (frame.process == SOF2) {
    // The band follows the count and two bytes per component. A third byte of 0x21 gives high = 2
    // and low = 1.
    const uint8_t* band = &data[1 + 2 * count];
    scan.first = band[0];
    scan.last = band[1];
    scan.high = band[2] >> 4;
    scan.low = band[2] & 15;
    require(scan.last < 64 && scan.first <= scan.last && scan.low < 14, DCTError::badSegment);
    // In a progressive image a scan carries either DC coefficients alone, or AC coefficients of a
    // single component.
    require(scan.first > 0 ? count == 1 : scan.last == 0, DCTError::badSegment);
  }
  // The band must be set by now, since it decides which tables are needed. Parts are added one at
  // a time so that each lookup sees the components already taken.
  for (size_t i = 0; i < count; ++i)
    scan.parts.push_back(DCTSetupScanTables(scan, data[1 + 2 * i], data[2 + 2 * i]));
  scan_ = std::move(scan);
  // DC prediction and the count of restarts begin anew with each scan.
  DCTResetPredictors();
  nextRestart_ = 0;
  unitsToFill_ = 0;
  scanOver_ = false;
}

}  // namespace tovk
