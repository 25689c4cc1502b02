/* Cross-reference streams. The stream's dictionary is the trailer, and its data holds records of
 * big-endian fields. W gives the widths of the fields, and Index the object numbers of the records. */
#include <algorithm>

#include "filters/filters.h"
#include "objects/document.h"
#include "objects/syntax/parser.h"
#include "objects/xref/last_section.h"
#include "objects/xref/open.h"
#include "support/files/error_codes.h"
#include "support/limits.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

class KelXRefStreamSection final : public KelXRefSection {
 public:
  using KelXRefSection::KelXRefSection;

  void read();

  bool IsStream() const override { return true; }
  bool Enumerate(KelXRefSink& sink) override;
  KelXRefEntry DecodeEntry(const uint8_t* record) const override;
  void InstallAsTable() override;

 private:
  struct Part {
    uint32_t first;
    uint32_t count;
  };

  void readWidths();
  void readIndex();
  void decode();
  void readRecords(BXStmRec& source, uint64_t size, Vector<uint8_t>& records);
  void readRest(BXStmRec& source, Vector<uint8_t>& records);
  void checkObjStms(const Vector<uint8_t>& records);
  void checkDamage();
  bool isPlausible();

  Vector<uint8_t> widths_;
  Vector<Part> parts_;
};

void KelXRefStreamSection::read() {
  ObjParser parser(doc->input, firstToken);
  ObjParserReadIndirectObject(parser, trailer);
  ObjValue dict = trailer.value();
  require(dict.Type() == kelStream && dict.Get("Type").AsName() == "XRef", err::badXrefStream);
  readWidths();
  readIndex();
  decode();
  /* Counted only now, so that a retry after a missing byte does not count it again. */
  KelDocCountTrailer(doc, trailer.dataOffset - firstToken);
  ObjValue length = dict.Get("Length");
  if (length.Type() != kelInteger) return;
  ObjParserToken token;
  ObjParserSeek(parser, trailer.dataOffset + length.AsUInt32());
  ObjParserNextToken(parser, token);
  if (!token.is("endstream")) return;
  ObjParserNextToken(parser, token);
  if (token.is("endobj")) KelDocReadEOFRecord(doc, *doc->input);
}

void KelXRefStreamSection::readWidths() {
  ObjValue widths = trailer.value().Get("W");
  entryLength = 0;
  widths_.clear();
  for (uint32_t n = 0; n < widths.Count(); ++n) {
    uint32_t width = widths.GetAt(n).AsUInt32();
    require(width <= 0xFF && widths_.size() < 16, err::badXrefStream);
    widths_.push_back(static_cast<uint8_t>(width));
    entryLength += width;
  }
  require(widths_.size() >= 3 && entryLength > 0, err::badXrefStream);
}

void KelXRefStreamSection::readIndex() {
  ObjValue index = trailer.value().Get("Index");
  parts_.clear();
  if (!index.IsNotNull()) {
    parts_.push_back({0, trailer.value().Get("Size").AsUInt32()});
  } else {
    require(index.Count() % 2 == 0, err::badXrefStream);
    for (uint32_t n = 0; n < index.Count(); n += 2) {
      parts_.push_back({index.GetAt(n).AsUInt32(), index.GetAt(n + 1).AsUInt32()});
    }
  }
  subsections = static_cast<uint32_t>(parts_.size());
  if (parts_.empty()) return;
  firstNumber = parts_[0].first;
  firstCount = parts_[0].count;
}

/* Decodes the records into memory. When there are fewer than Index says, the rest do not exist. */
void KelXRefStreamSection::decode() {
  uint64_t count = 0;
  for (const Part& part : parts_) count += part.count;
  count = std::min<uint64_t>(count, limits::objectNumber + 1);
  const IOStm source = KelOpenParsedStream(doc, trailer);
  Vector<uint8_t> records;
  const uint64_t before = doc->xrefRecords;
  const BXErrorCode code = attempt([&] {
    readRecords(*source, count * entryLength, records);
    if (source != doc->input) readRest(*source, records);
  });
  if (code == err::bytesNotReady) doc->xrefRecords = before; /* a retry counts these bytes again */
  raiseIf(code);
  count = records.size() / entryLength;
  for (Part& part : parts_) {
    part.count = static_cast<uint32_t>(std::min<uint64_t>(part.count, count));
    count -= part.count;
  }
  if (!parts_.empty()) firstCount = parts_[0].count;
  if (doc->mayRepair && !doc->repaired) checkObjStms(records);
  data = BXVectorReadStmNew(std::move(records));
  entries = 0;
  prepared = true;
  if (source->broken) checkDamage();
}

/* Reads `size` bytes, or fewer when the data ends before. */
void KelXRefStreamSection::readRecords(BXStmRec& source, uint64_t size, Vector<uint8_t>& records) {
  for (size_t done = 0; done < size; done = records.size()) {
    const size_t more = std::min<uint64_t>(size - done, std::max<size_t>(done, 0x10000));
    records.resize(done + more);
    const size_t got = source.Read(records.data() + done, more);
    records.resize(done + got);
    doc->xrefRecords += got; /* the total is limited: sections may share their data, or expand enormously */
    require(doc->xrefRecords <= limits::xrefRecords, err::badXrefStream);
    if (got == more) continue;
    require(!source.broken || doc->repaired, err::badXrefStream); /* the missing records were lost */
    return;
  }
}

/* Reads on to the end of the data, since only the decoder's checksum there shows whether all is sound. If it
 * is, the rest are records too, which a wrong digit in Size has hidden. */
void KelXRefStreamSection::readRest(BXStmRec& source, Vector<uint8_t>& records) {
  constexpr size_t most = 0x10000;
  Vector<uint8_t> rest(most);
  rest.resize(source.Read(rest.data(), most));
  const bool hasIndex = trailer.value().Get("Index").IsNotNull();
  if (hasIndex || source.broken || rest.size() == most) return;
  records.insert(records.end(), rest.begin(), rest.end());
  parts_[0].count = static_cast<uint32_t>(records.size() / entryLength);
}

/* Raises if a record names an object stream beyond all object numbers. Only a repair finds in which stream
 * that object is. There can be a million records, so this decodes no more than it needs. */
void KelXRefStreamSection::checkObjStms(const Vector<uint8_t>& records) {
  constexpr uint8_t compressed = 2;
  const ObjValue stated = trailer.value().Get("Size");
  if (widths_[0] != 1 || stated.Type() != kelInteger) return;
  uint64_t size = std::max(stated.AsUInt32(), doc->trailerSize); /* an older section may have fewer objects */
  for (const Part& part : parts_) size = std::max(size, uint64_t{part.first} + part.count);
  for (size_t place = 0; place + entryLength <= records.size(); place += entryLength) {
    if (records[place] != compressed) continue;
    uint64_t objStmNumber = 0;
    for (size_t n = 1; n <= widths_[1]; ++n) objStmNumber = objStmNumber << 8 | records[place + n];
    require(objStmNumber < size, err::badXrefStream);
  }
}

/* Raises if data that the decoder found broken may have wrong records. Some writers leave the checksum out,
 * so that the decoder takes the bytes behind the stream for it. Then the data only counts as damaged if it
 * has errors too. A repair takes what there is: only these records tell the members of encrypted object
 * streams. */
void KelXRefStreamSection::checkDamage() {
  const ObjValue length = trailer.value().Get("Length");
  damaged = length.Type() == kelInteger && doc->input->Tell() <= trailer.dataOffset + length.AsUInt32();
  if (doc->repaired) return;
  require(doc->mayRepair ? !damaged && isPlausible() : !damaged || isPlausible(), err::badXrefStream);
}

/* Whether all records have known types, and those of objects in use lead to the labels of these objects. */
bool KelXRefStreamSection::isPlausible() {
  Vector<uint8_t> record(entryLength);
  data->SeekTo(0);
  for (const Part& part : parts_)
    for (uint32_t n = 0; n < part.count; ++n) {
      data->Read(record.data(), entryLength);
      const KelXRefEntry entry = DecodeEntry(record.data());
      const bool isInUse = entry.type == 1;
      if (entry.type > 2 || (isInUse && KelDocNumberAt(doc, entry.second) != int64_t{part.first} + n))
        return false;
    }
  return true;
}

KelXRefEntry KelXRefStreamSection::DecodeEntry(const uint8_t* record) const {
  uint64_t fields[3] = {1, 0, 0};
  for (int field = 0; field < 3; ++field) {
    if (widths_[static_cast<size_t>(field)] > 0) fields[field] = 0;
    for (uint8_t n = 0; n < widths_[static_cast<size_t>(field)]; ++n)
      fields[field] = fields[field] << 8 | *record++;
  }
  return {fields[0], fields[1], fields[2]};
}

bool KelXRefStreamSection::Enumerate(KelXRefSink& sink) {
  if (!prepared) read();
  data->SeekTo(0);
  Vector<uint8_t> record(entryLength);
  for (const Part& part : parts_) {
    if (!sink.Subsection(part.first, part.count)) return false;
    for (uint32_t n = 0; n < part.count; ++n) {
      data->Read(record.data(), entryLength);
      if (!sink.deliver(part.first + n, DecodeEntry(record.data()))) return false;
    }
  }
  return sink.Trailer(trailer);
}

void KelXRefStreamSection::InstallAsTable() {
  if (!prepared) read();
  require(subsections == 1 && firstNumber == 0, err::noXref);
  KelDocInstallLazyXref(*this);
}

std::unique_ptr<KelXRefStreamSection> newSection(KelDoc doc, uint64_t offset, uint64_t firstToken) {
  auto section = std::make_unique<KelXRefStreamSection>(doc);
  section->offset = offset;
  section->firstToken = firstToken;
  return section;
}

/* Opens one of the decoders for data of any kind. */
IOStm openDecoder(ObjValue filter, ObjValue params, IOStm source) {
  require(filter.Type() == kelName && (!params.IsNotNull() || params.Type() == kelDict), err::badXrefStream);
  auto read = [&](std::string_view key, int32_t usual) {
    const ObjValue value = params.IsNotNull() ? params.Get(key) : ObjValue();
    return value.IsNotNull() ? value.AsInt32() : usual;
  };
  const PredictorParams predictor = {read("Predictor", 1), read("Columns", 1), read("Colors", 1),
                                     read("BitsPerComponent", 8)};
  const std::string_view name = filter.AsName();
  if (name == "FlateDecode" || name == "Fl") return FlateDecodeFilterNew(source, predictor);
  if (name == "LZWDecode") return LZWDecodeFilterNew(source, {predictor, read("EarlyChange", 1) != 0});
  if (name == "ASCIIHexDecode") return ASCIIHexDecodeFilterNew(source);
  if (name == "ASCII85Decode") return ASCII85DecodeFilterNew(source);
  if (name == "RunLengthDecode") return RunLengthDecodeFilterNew(source);
  BXRaise(err::badXrefStream);
}

}  // namespace

IOStm KelOpenParsedStream(KelDoc doc, const ObjTree& stream) {
  doc->input->SeekTo(stream.dataOffset);
  ObjValue dict = stream.value(), filters = dict.Get("Filter"), params = dict.Get("DecodeParms");
  if (!params.IsNotNull()) params = dict.Get("DP");
  /* Each of the two may be a single value or an array. */
  auto lengthOf = [](ObjValue value) { return value.Type() == kelArray ? value.Count() : value.IsNotNull(); };
  auto itemOf = [&](ObjValue value, uint32_t index) {
    if (index >= lengthOf(value)) return ObjValue();
    return value.Type() == kelArray ? value.GetAt(index) : value;
  };
  IOStm data = doc->input;
  require(lengthOf(filters) <= limits::filterChain, err::badXrefStream);
  for (uint32_t index = 0; index < lengthOf(filters); ++index)
    data = openDecoder(itemOf(filters, index), itemOf(params, index), std::move(data));
  return data;
}

std::unique_ptr<KelXRefSection> KelXRefStreamSectionNew(KelDoc doc, uint64_t offset, uint64_t firstToken) {
  auto section = newSection(doc, offset, firstToken);
  section->read();
  return section;
}

std::unique_ptr<KelXRefSection> KelXRefStreamSectionAt(KelDoc doc, uint64_t offset) {
  auto section = newSection(doc, offset, offset);
  section->subsections = 1;
  section->firstCount = doc->firstPageSection->trailer.value().Get("Size").AsUInt32();
  return section;
}

}  // namespace tovk
