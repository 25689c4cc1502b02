#include "filters/codecs/dct/file_writer.h"

#include <algorithm>
#include <initializer_list>

#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* ---- Codes ---- */

/* The standard's tables for any image: after a few values by how often they occur, the others follow in
 * order. */
DCTHuffmanSpec standardTable(std::array<uint8_t, 16> counts, std::initializer_list<uint8_t> frequent,
                             bool ac) {
  DCTHuffmanSpec spec;
  spec.counts = counts;
  auto next = std::copy(frequent.begin(), frequent.end(), spec.values.begin());
  for (unsigned value = 0; value < 256; ++value) {
    const bool used = ac ? (value & 15) >= 1 && (value & 15) <= 10 : value < 12;
    if (used && std::find(frequent.begin(), frequent.end(), value) == frequent.end())
      *next++ = static_cast<uint8_t>(value);
  }
  return spec;
}

/* Two for brightness, then two for differences; the others stay empty. */
using DCTHuffmanSpecs = std::array<DCTHuffmanSpec, 8>;

const DCTHuffmanSpecs& standardTables() {
  static const DCTHuffmanSpecs specs = {
      standardTable({0, 1, 5, 1, 1, 1, 1, 1, 1}, {}, false),
      standardTable({0, 2, 1, 3, 3, 2, 4, 3, 5, 5, 4, 4, 0, 0, 1, 125},
                    {0x01, 0x02, 0x03, 0x00, 0x04, 0x11, 0x05, 0x12, 0x21, 0x31, 0x41, 0x06, 0x13,
                     0x51, 0x61, 0x07, 0x22, 0x71, 0x14, 0x32, 0x81, 0x91, 0xA1, 0x08, 0x23, 0x42,
                     0xB1, 0xC1, 0x15, 0x52, 0xD1, 0xF0, 0x24, 0x33, 0x62, 0x72, 0x82},
                    true),
      standardTable({0, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1}, {}, false),
      standardTable({0, 2, 1, 2, 4, 4, 3, 4, 7, 5, 4, 4, 0, 1, 2, 119},
                    {0x00, 0x01, 0x02, 0x03, 0x11, 0x04, 0x05, 0x21, 0x31, 0x06, 0x12, 0x41, 0x51, 0x07, 0x61,
                     0x71, 0x13, 0x22, 0x32, 0x81, 0x08, 0x14, 0x42, 0x91, 0xA1, 0xB1, 0xC1, 0x09, 0x23, 0x33,
                     0x52, 0xF0, 0x15, 0x62, 0x72, 0xD1, 0x0A, 0x16, 0x24, 0x34, 0xE1, 0x25, 0xF1},
                    true)};
  return specs;
}

/* ---- Segments ---- */

using Bytes = Vector<uint8_t>;

void put16(Bytes& data, size_t value) {
  data.push_back(static_cast<uint8_t>(value >> 8));
  data.push_back(static_cast<uint8_t>(value));
}

void append(Bytes& data, const Bytes& more) { data.insert(data.end(), more.begin(), more.end()); }

void putMarker(Bytes& file, DCTMarker marker) { file.insert(file.end(), {0xFF, marker}); }

void putSegment(Bytes& file, DCTMarker marker, const Bytes& data) {
  require(data.size() <= 0xFFFD, DCTError::badSegment);
  putMarker(file, marker);
  put16(file, data.size() + 2);
  append(file, data);
}

/* Version 1.02, and no small picture. */
void putDensity(Bytes& file, const DCTDensity& density) {
  require(density.unit <= 2, DCTError::badSegment);
  const bool known = density.x > 0 && density.y > 0;
  Bytes data = {'J', 'F', 'I', 'F', 0, 1, 2, known ? density.unit : uint8_t{0}};
  put16(data, known ? density.x : 100);
  put16(data, known ? density.y : 100);
  data.insert(data.end(), {0, 0});
  putSegment(file, APP0, data);
}

/* ITU-T T.872: an identifier, version 100, two words of flags (the first bit: samples were averaged), and the
 * transform. Behind it stand blocks of the notes. */
void putColor(Bytes& file, DCTColor color, const DCTNotes& notes) {
  require(notes.caption.size() <= 0x7FFF, DCTError::badSegment);
  Bytes data = {0x41, 0x64, 0x6F, 0x62, 0x65, 0, 100, 0x80, 0, 0, 0, static_cast<uint8_t>(color)};
  if (!notes.caption.empty()) {
    data.push_back(DCTNotes::captionBlock);
    put16(data, notes.caption.size());
    append(data, notes.caption);
  }
  if (notes.scanEnds.size() > 1) {
    data.push_back(DCTNotes::scansBlock);
    put16(data, 1 + 5 * notes.scanEnds.size());
    data.push_back(static_cast<uint8_t>(notes.scanEnds.size()));
    for (const DCTNotes::ScanEnd& end : notes.scanEnds) data.push_back(end.scan);
    for (const DCTNotes::ScanEnd& end : notes.scanEnds)
      put16(data, end.offset >> 16), put16(data, end.offset);
  }
  if (notes.creator > 0) {
    data.push_back(DCTNotes::creatorBlock);
    put16(data, 2);
    put16(data, notes.creator);
  }
  putSegment(file, APP14, data);
}

/* Answers whether a value needs more than one byte. */
bool putQuantTable(Bytes& file, size_t number, const DCTQuantTable& table) {
  const bool wide = std::ranges::max(table) > 255;
  Bytes data = {static_cast<uint8_t>(wide << 4 | number)};
  for (uint8_t at : DCTNaturalOrder) {
    if (wide) data.push_back(static_cast<uint8_t>(table[at] >> 8));
    data.push_back(static_cast<uint8_t>(table[at]));
  }
  putSegment(file, DQT, data);
  return wide;
}

void putFrame(Bytes& file, const DCTFrame& frame) {
  Bytes data = {8};
  put16(data, frame.height);
  put16(data, frame.width);
  data.push_back(static_cast<uint8_t>(frame.components.size()));
  for (const DCTComponent& component : frame.components)
    data.insert(data.end(),
                {component.id, static_cast<uint8_t>(component.h << 4 | component.v), component.quantTable});
  putSegment(file, frame.process, data);
}

/* All up to the first scan. Chooses the simplest process that can hold the image. */
Bytes fileStart(DCTFrame& frame, const DCTQuantTables& tables, DCTColor color, const DCTFileOptions& options,
                const DCTNotes& notes) {
  Bytes file;
  putMarker(file, SOI);
  const bool jfifColors = frame.components.size() == 1 || color == DCTColor::ycc;
  if (notes.density && jfifColors) putDensity(file, *notes.density);
  if (!notes.comment.empty()) putSegment(file, COM, notes.comment);
  putColor(file, color, notes);
  bool extended = std::ranges::any_of(frame.components, [](auto& part) { return part.codeTable > 1; });
  for (uint8_t i = 0; i < 4; ++i)
    if (std::ranges::find(frame.components, i, &DCTComponent::quantTable) != frame.components.end())
      extended |= putQuantTable(file, i, tables[i]);
  frame.process = options.progression > 0 ? SOF2 : extended ? SOF1 : SOF0;
  putFrame(file, frame);
  if (options.restarts) {
    Bytes interval;
    put16(interval, frame.unitsWide);
    putSegment(file, DRI, interval);
  }
  return file;
}

void putCodes(Bytes& file, const DCTHuffmanSpecs& specs) {
  for (size_t i = 0; i < specs.size(); ++i) {
    if (specs[i].empty()) continue;
    Bytes data = {static_cast<uint8_t>((i & 1) << 4 | i / 2)};
    data.insert(data.end(), specs[i].counts.begin(), specs[i].counts.end());
    data.insert(data.end(), specs[i].values.begin(),
                specs[i].values.begin() + static_cast<ptrdiff_t>(specs[i].size()));
    putSegment(file, DHT, data);
  }
}

void putScan(Bytes& file, const DCTFrame& frame, const DCTScan& scan) {
  Bytes data = {static_cast<uint8_t>(scan.components.size())};
  for (size_t i : scan.components) {
    const DCTComponent& component = frame.components[i];
    const int first = scan.first == 0 && scan.high == 0 ? component.codeTable : 0;
    const int others = scan.last > 0 ? component.codeTable : 0;
    data.insert(data.end(), {component.id, static_cast<uint8_t>(first << 4 | others)});
  }
  data.insert(data.end(), {scan.first, scan.last, static_cast<uint8_t>(scan.high << 4 | scan.low)});
  putSegment(file, SOS, data);
}

void writeBytes(BXStmRec& target, const Bytes& data) { target.Write(data.data(), data.size()); }

void writeScan(BXStmRec& target, DCTFrame& frame, const DCTScan& scan, uint32_t interval) {
  DCTCodeCounter counter;
  DCTScanCoder(frame, scan, interval, counter).codeAll();
  DCTHuffmanSpecs specs;
  std::ranges::transform(counter.counts, specs.begin(), [](auto& counts) { return DCTOptimalTable(counts); });
  Bytes start;
  putCodes(start, specs);
  putScan(start, frame, scan);
  writeBytes(target, start);
  DCTCodeWriter codes(target, specs);
  DCTScanCoder(frame, scan, interval, codes).codeAll();
  codes.out.finish();
}

}  // namespace

void DCTAssignTables(DCTFrame& frame, DCTColor color, int optimize) {
  for (size_t i = 0; i < frame.components.size(); ++i) {
    DCTComponent& component = frame.components[i];
    const bool coarser = component.h < frame.hMost || component.v < frame.vMost;
    const bool second = color == DCTColor::plain ? coarser : i == 1 || i == 2;
    component.codeTable = static_cast<uint8_t>(optimize == 2 ? i : second);
  }
}

/* The scans come into being first: the file begins with where they end. */
void DCTWriteFile(BXStmRec& target, DCTFrame& frame, const DCTQuantTables& tables, DCTColor color,
                  const DCTFileOptions& options) {
  DCTNotes notes = options.notes;
  notes.scanEnds.clear();
  const Vector<DCTScan> scans = DCTScansOf(frame, options.progression);
  for (size_t i = 0; i < scans.size(); ++i)
    if (options.progression > 0 && scans[i].completesStep)
      notes.scanEnds.push_back({static_cast<uint8_t>(i), 0});
  Bytes start = fileStart(frame, tables, color, options, notes);

  Bytes coded;
  IOStm rest = BXVectorWriteStmNew(coded);
  auto end = notes.scanEnds.begin();
  for (size_t i = 0; i < scans.size(); ++i) {
    writeScan(*rest, frame, scans[i], options.restarts ? frame.unitsWide : 0);
    if (end != notes.scanEnds.end() && end->scan == i)
      (end++)->offset = static_cast<uint32_t>(start.size() + rest->Tell());
  }
  rest->Flush();
  putMarker(coded, EOI);
  writeBytes(target, fileStart(frame, tables, color, options, notes));
  writeBytes(target, coded);
}

DCTRowWriter::DCTRowWriter(BXStmRec& target, DCTFrame& frame, const DCTQuantTables& tables, DCTColor color,
                           const DCTFileOptions& options)
    : scan_(DCTScansOf(frame, 0)[0]),
      codes_(target, standardTables()),
      coder_(frame, scan_, options.restarts ? frame.unitsWide : 0, codes_) {
  Bytes start = fileStart(frame, tables, color, options, options.notes);
  putCodes(start, standardTables());
  putScan(start, frame, scan_);
  writeBytes(target, start);
}

void DCTRowWriter::finish() {
  codes_.out.finish();
  codes_.target.PutByte(0xFF);
  codes_.target.PutByte(EOI);
}

}  // namespace tovk
