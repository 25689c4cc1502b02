/*
 * Builds JPEG files along two paths. DCTWriteFile has all coefficients at hand, so it counts
 * symbols, derives Huffman tables, codes the scans into a buffer and writes the header last.
 * DCTRowWriter gets one row of MCUs at a time, so it uses built-in tables and sends its header at
 * construction. Both go through JpegWriteFrameHeader, which also sets `frame.process`. The frame's
 * geometry and the table numbers from DCTAssignTables must be in place before either path starts.
 */
#include "filters/codecs/dct/file_writer.h"

#include <algorithm>

#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* ---- Segments ---- */

using Bytes = Vector<uint8_t>;

// Big-endian. Bits above the low 16 are dropped, so a scan offset can go out in two calls:
// 0x00012345 gives 00 01, then 23 45.
void JpegPut2(Bytes& data, size_t value) {
  data.push_back(static_cast<uint8_t>(value >> 8));
  data.push_back(static_cast<uint8_t>(value));
}

void append(Bytes& data, const Bytes& more) { data.insert(data.end(), more.begin(), more.end()); }

void JpegPutMarker(Bytes& file, DCTMarker marker) { file.insert(file.end(), {0xFF, marker}); }

void putSegment(Bytes& file, DCTMarker marker, const Bytes& data) {
  // The length field counts its own two bytes but not the marker, so 0xFFFD bytes of data give the
  // largest length, 0xFFFF.
  require(data.size() <= 0xFFFD, DCTError::badSegment);
  JpegPutMarker(file, marker);
  JpegPut2(file, data.size() + 2);
  append(file, data);
}

/* APP0: JFIF 1.02, without a thumbnail. */
void putDensity(Bytes& file, const DCTDensity& density) {
  require(density.unit <= 2, DCTError::badSegment);
  // If either value is 0, both become 100 with unit 0, which states only that pixels are square.
  const bool known = density.x > 0 && density.y > 0;
  Bytes data = {'J', 'F', 'I', 'F', 0, 1, 2, known ? density.unit : uint8_t{0}};
  JpegPut2(data, known ? density.x : 100);
  JpegPut2(data, known ? density.y : 100);
  data.insert(data.end(), {0, 0});
  putSegment(file, APP0, data);
}

/* APP14 (ITU-T T.872): an identifier, version 100, two words of flags (the first bit: samples were
 * averaged), and the transform. Tagged blocks with the caption, scan ends and creator of `notes` follow. */
void JpegWriteAPP14(Bytes& file, DCTColor color, bool averaged, const DCTNotes& notes) {
  require(notes.caption.size() <= 0x7FFF, DCTError::badSegment);
  Bytes data = {0x41, 0x64, 0x6F, 0x62,
                0x65, 0,    100,  static_cast<uint8_t>(averaged << 7),
                0,    0,    0,    static_cast<uint8_t>(color)};
  if (!notes.caption.empty()) {
    data.push_back(DCTNotes::captionBlock);
    JpegPut2(data, notes.caption.size());
    append(data, notes.caption);
  }
  if (notes.scanEnds.size() > 1) {
    data.push_back(DCTNotes::scansBlock);
    // One byte for the count, then a scan index and a four-byte offset per entry: 3 entries give
    // 16. The size does not depend on the offsets' values, which DCTWriteFile relies on.
    JpegPut2(data, 1 + 5 * notes.scanEnds.size());
    data.push_back(static_cast<uint8_t>(notes.scanEnds.size()));
    for (const DCTNotes::ScanEnd& end : notes.scanEnds) data.push_back(end.scan);
    for (const DCTNotes::ScanEnd& end : notes.scanEnds) {
      JpegPut2(data, end.offset >> 16);
      JpegPut2(data, end.offset);
    }
  }
  if (notes.creator > 0) {
    data.push_back(DCTNotes::creatorBlock);
    JpegPut2(data, 2);
    JpegPut2(data, notes.creator);
  }
  putSegment(file, APP14, data);
}

/* Writes the tables that the components use. Returns whether one of them needs 16-bit values. */
bool JpegWriteDQT(Bytes& file, const DCTFrame& frame, const DCTQuantTables& tables) {
  Bytes data;
  bool anyWide = false;
  for (uint8_t number = 0; number < tables.size(); ++number) {
    if (std::ranges::count(frame.components, number, &DCTComponent::quantTable) == 0) continue;
    const bool wide = std::ranges::max(tables[number]) > 255;
    data.push_back(static_cast<uint8_t>(wide << 4 | number));
    // Tables are held in natural order but the file needs zigzag order.
    for (uint8_t at : DCTNaturalOrder) {
      if (wide) data.push_back(static_cast<uint8_t>(tables[number][at] >> 8));
      data.push_back(static_cast<uint8_t>(tables[number][at]));
    }
    anyWide |= wide;
  }
  putSegment(file, DQT, data);
  return anyWide;
}

void JpegWriteSOF(Bytes& file, const DCTFrame& frame) {
  Bytes data = {8};
  JpegPut2(data, frame.height);
  JpegPut2(data, frame.width);
  data.push_back(static_cast<uint8_t>(frame.components.size()));
  for (const DCTComponent& component : frame.components)
    data.insert(data.end(),
                {component.id, static_cast<uint8_t>(component.h << 4 | component.v), component.quantTable});
  putSegment(file, frame.process, data);
}

/* Returns the segments from SOI to DRI. Sets `frame.process` to the simplest frame type that can hold the
 * image. */
Bytes JpegWriteFrameHeader(DCTFrame& frame, const DCTQuantTables& tables, DCTColor color,
                           const DCTFileOptions& options, const DCTNotes& notes) {
  Bytes file;
  JpegPutMarker(file, SOI);
  // JFIF covers only grayscale and YCbCr, so other images get no APP0 and lose their density.
  const bool jfifColors = frame.components.size() == 1 || color == DCTColor::ycc;
  if (notes.density && jfifColors) putDensity(file, *notes.density);
  if (!notes.comment.empty()) putSegment(file, COM, notes.comment);
  JpegWriteAPP14(file, color, options.averages, notes);
  // Baseline allows two pairs of Huffman tables and 8-bit quantization values. Table number 2 or
  // 3, or a wide value found by JpegWriteDQT, therefore needs SOF1 unless the file is progressive.
  bool extended = std::ranges::any_of(frame.components, [](auto& part) { return part.codeTable > 1; });
  extended |= JpegWriteDQT(file, frame, tables);
  frame.process = options.progression > 0 ? SOF2 : extended ? SOF1 : SOF0;
  JpegWriteSOF(file, frame);
  if (options.restarts) {
    Bytes interval;
    // This must equal the interval given to the scan coder, or a decoder would expect the restart
    // markers in the wrong places.
    JpegPut2(interval, frame.unitsWide);
    putSegment(file, DRI, interval);
  }
  return file;
}

/* One segment: all DC tables, then all AC tables. */
void JpegWriteDHT(Bytes& file, const DCTHuffmanSpecs& specs) {
  Bytes data;
  for (size_t isAC = 0; isAC < 2; ++isAC) {
    // Even entries are DC and odd ones AC: entry 3 is the AC table of pair 1 and gets the byte
    // 0x11.
    for (size_t i = isAC; i < specs.size(); i += 2) {
      if (specs[i].empty()) continue;
      data.push_back(static_cast<uint8_t>(isAC << 4 | i / 2));
      data.insert(data.end(), specs[i].counts.begin(), specs[i].counts.end());
      data.insert(data.end(), specs[i].values.begin(),
                  specs[i].values.begin() + static_cast<ptrdiff_t>(specs[i].size()));
    }
  }
  if (!data.empty()) putSegment(file, DHT, data);
}

/* The built-in tables that the components use. */
DCTHuffmanSpecs builtInCodes(const DCTFrame& frame, float qFactor) {
  DCTHuffmanSpecs specs = DCTChooseHuffmanSet(qFactor);
  if (std::ranges::none_of(frame.components, &DCTComponent::codeTable)) specs[2] = specs[3] = {};
  return specs;
}

void JpegWriteSOS(Bytes& file, const DCTFrame& frame, const DCTScan& scan) {
  Bytes data = {static_cast<uint8_t>(scan.components.size())};
  for (size_t i : scan.components) {
    const DCTComponent& component = frame.components[i];
    // DC symbols occur only in sequential scans and first DC passes; other scans state 0. The AC
    // number must match the table DCTScanCoder uses: the scan's when progressive, else the
    // component's.
    const int dcTable = scan.first == 0 && scan.high == 0 ? component.codeTable : 0;
    const int acTable = frame.process == SOF2 ? scan.acTable : component.codeTable;
    data.insert(data.end(), {component.id, static_cast<uint8_t>(dcTable << 4 | acTable)});
  }
  data.insert(data.end(), {scan.first, scan.last, static_cast<uint8_t>(scan.high << 4 | scan.low)});
  putSegment(file, SOS, data);
}

void JpegPutBytes(BXStmRec& target, const Bytes& data) { target.Write(data.data(), data.size()); }

/* Counts the symbols of all scans, and returns the Huffman tables that code them shortest. `interval` is the
 * restart interval in MCUs, or 0. */
DCTHuffmanSpecs DCTBuildOptimalTables(DCTFrame& frame, const Vector<DCTScan>& scans, uint32_t interval) {
  DCTCodeCounter counter;
  // A dry run of the real coding. `interval` must match it, because a restart resets the DC
  // predictors and flushes the EOB run, which changes the symbols.
  for (const DCTScan& scan : scans) DCTScanCoder(frame, scan, interval, counter).JpegEncodeScanFromBuffer();
  DCTHuffmanSpecs specs;
  std::ranges::transform(counter.counts, specs.begin(),
                         [](auto& counts) { return JpegOptimalHuffTable(counts); });
  return specs;
}

void writeScan(BXStmRec& target, DCTFrame& frame, const DCTScan& scan, const DCTHuffmanSpecs& specs,
               uint32_t interval) {
  Bytes start;
  JpegWriteSOS(start, frame, scan);
  JpegPutBytes(target, start);
  DCTCodeWriter codes(target, specs);
  DCTScanCoder(frame, scan, interval, codes).JpegEncodeScanFromBuffer();
  codes.out.finish();
}

}  // namespace

void DCTAssignTables(DCTFrame& frame, DCTColor color, int optimize) {
  for (size_t i = 0; i < frame.components.size(); ++i) {
    DCTComponent& component = frame.components[i];
    const bool subsampled = component.h < frame.hMax || component.v < frame.vMax;
    // The black component of YCCK, index 3, uses the first pair like luminance.
    const bool second = color == DCTColor::plain ? subsampled : i == 1 || i == 2;
    component.codeTable = static_cast<uint8_t>(optimize == 2 ? i : second);
  }
}

/* The scans are coded first, because the header lists where they end. */
void DCTWriteFile(BXStmRec& target, DCTFrame& frame, const DCTQuantTables& tables, DCTColor color,
                  const DCTFileOptions& options) {
  DCTNotes notes = options.notes;
  notes.scanEnds.clear();
  const Vector<DCTScan> scans = DCTScansOf(frame, options.progression);
  // The offsets stay 0 for now, but the entries must exist so that the first header is as long as
  // the final one.
  for (size_t i = 0; i < scans.size(); ++i)
    if (options.progression > 0 && scans[i].completesStep)
      notes.scanEnds.push_back({static_cast<uint8_t>(i), 0});
  // Needed for its length, and because it sets `frame.process`, by which the scan coder picks its
  // block coder.
  Bytes start = JpegWriteFrameHeader(frame, tables, color, options, notes);

  const uint32_t interval = options.restarts ? frame.unitsWide : 0;
  const DCTHuffmanSpecs specs = DCTBuildOptimalTables(frame, scans, interval);
  JpegWriteDHT(start, specs);

  Bytes coded;
  IOStm rest = BXVectorWriteStmNew(coded);
  auto end = notes.scanEnds.begin();
  for (size_t i = 0; i < scans.size(); ++i) {
    writeScan(*rest, frame, scans[i], specs, interval);
    // Entries are in scan order, so one iterator suffices. Offsets run from the start of the file
    // to the end of the scan's data: 600 bytes of header and tables plus 900 coded give 1500.
    if (end != notes.scanEnds.end() && end->scan == i)
      (end++)->offset = static_cast<uint32_t>(start.size() + rest->Tell());
  }
  // EOI is appended to `coded` directly, so the stream's bytes must be in it first.
  rest->Flush();
  JpegPutMarker(coded, EOI);
  start = JpegWriteFrameHeader(frame, tables, color, options,
                               notes); /* again, now with the offsets of the scan ends */
  JpegWriteDHT(start, specs);
  JpegPutBytes(target, start);
  JpegPutBytes(target, coded);
}

// `coder_` keeps references to `scan_` and `codes_`, so both must be declared before it. The
// header's tables must be the ones `codes_` encodes with, hence the same call for both.
DCTRowWriter::DCTRowWriter(BXStmRec& target, DCTFrame& frame, const DCTQuantTables& tables, DCTColor color,
                           const DCTFileOptions& options, float qFactor)
    : scan_(DCTScansOf(frame, 0)[0]),
      codes_(target, builtInCodes(frame, qFactor)),
      coder_(frame, scan_, options.restarts ? frame.unitsWide : 0, codes_) {
  Bytes start = JpegWriteFrameHeader(frame, tables, color, options, options.notes);
  JpegWriteDHT(start, builtInCodes(frame, qFactor));
  JpegWriteSOS(start, frame, scan_);
  JpegPutBytes(target, start);
}

// Call once, after the last row. Sequential blocks leave no EOB run pending, so only the bit
// writer needs completing before EOI.
void DCTRowWriter::finish() {
  codes_.out.finish();
  codes_.target.PutByte(0xFF);
  codes_.target.PutByte(EOI);
}

}  // namespace tovk
