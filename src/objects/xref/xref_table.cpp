/* Classic cross-reference tables: "xref", headers with a first number and a count, a record of usually 20
 * bytes for each object, and "trailer" with a dictionary. Making a section reads the headers and steps over
 * the records. */
#include <algorithm>

#include "objects/document.h"
#include "objects/syntax/parser.h"
#include "objects/xref/last_section.h"
#include "objects/xref/open.h"
#include "support/streams/kinds.h"
#include "support/strings.h"
#include "support/warnings.h"

namespace tovk {
namespace {

/* The bytes of a record without its line end, as in "0000000016 00000 n". */
constexpr uint32_t recordText = 18;

/* Tolerated defects of a table. */
enum Oddity : uint32_t { negativeOffset = 1, notFromZero = 2, noEntries = 3 };

void warn(KelDoc doc, Oddity oddity) {
  constexpr uint32_t source[] = {1, 0}; /* the fixed record that handlers get with these warnings */
  if (BXWarningHandlersPresent()) {
    BXWarningDispatch(kBXWarningFile, oddity, reinterpret_cast<uintptr_t>(doc), 0, 0, source);
  }
}

class KelXRefTableSection final : public KelXRefSection {
 public:
  using KelXRefSection::KelXRefSection;

  void readLayout();
  void addPart(uint32_t first, uint32_t count, uint64_t position);

  bool IsStream() const override { return false; }
  bool Enumerate(KelXRefSink& sink) override;
  KelXRefEntry DecodeEntry(const uint8_t* record) const override;
  void InstallAsTable() override { KelDocInstallLazyXref(*this); }

 private:
  struct Part {
    uint32_t first;
    uint32_t count;
    uint64_t position; /* file offset of the subsection's first record */
  };

  uint64_t skipSpace();
  uint32_t measureRecord(uint64_t position);
  bool isMisnumbered();

  Vector<Part> parts_;
};

/* Returns the offset of the first byte that is no white space. */
uint64_t KelXRefTableSection::skipSpace() {
  int c = data->GetByte();
  while (c >= 0 && classesOf(c) & kelWhiteSpace) c = data->GetByte();
  require(c >= 0, err::noXref);
  data->Unget();
  return data->Tell();
}

/* Returns the length in bytes of the record at file offset `position`. It should be 20, but some producers
 * end the records with one byte or three instead of two. */
uint32_t KelXRefTableSection::measureRecord(uint64_t position) {
  data->SeekTo(position);
  data->Skip(recordText);
  uint32_t ending = 0;
  for (int c = data->GetByte(); ending < 3 && c >= 0 && classesOf(c) & kelWhiteSpace; c = data->GetByte())
    ++ending;
  return ending ? recordText + ending : 20;
}

/* Whether the first subsection really begins with object 0, although its header gives another number: a
 * mistake of some producers. Its first record is then the free one of object 0. But an update can also begin
 * with a free object, which was deleted or lies in an object stream. The label of the first object in use
 * tells which it is. Without that, only a table that stands alone must have object 0. */
bool KelXRefTableSection::isMisnumbered() {
  if (parts_.empty() || firstNumber == 0 || firstCount == 0) return false;
  Vector<uint8_t> record(entryLength);
  IOStmPositionScope scope(data, entries);
  for (uint32_t index = 0; index < firstCount; ++index) {
    if (data->Read(record.data(), entryLength) < entryLength) return false;
    const KelXRefEntry entry = DecodeEntry(record.data());
    if (entry.type == 0) continue;
    if (index == 0) return false;
    const int64_t number = KelDocNumberAt(doc, entry.second);
    if (number == index) return true;
    if (number == int64_t{firstNumber} + index) return false;
    break;
  }
  return parts_.size() == 1 && !trailer.value().Get("Prev").IsNotNull();
}

void KelXRefTableSection::readLayout() {
  ObjParser parser(data, firstToken);
  ObjParserToken first, count;
  ObjParserNextToken(parser, first);
  require(first.is("xref"), err::badXrefHeader);
  for (ObjParserNextToken(parser, first); !first.is("trailer"); ObjParserNextToken(parser, first)) {
    ObjParserNextToken(parser, count);
    require(first.isCount() && count.isCount(), err::badXrefHeader);
    uint64_t position = skipSpace();
    if (parts_.empty() && count.integer > 0) entryLength = measureRecord(position);
    addPart(static_cast<uint32_t>(first.integer), static_cast<uint32_t>(count.integer), position);
    ObjParserSeek(parser, position + uint64_t{entryLength} * static_cast<uint64_t>(count.integer));
  }
  if (parts_.empty()) {
    warn(doc, noEntries);
    entries = first.offset;
  }
  ObjParserReadObject(parser, trailer);
  KelDocCountTrailer(doc, ObjParserTell(parser) - trailer.offset);
  if (isMisnumbered()) {
    warn(doc, notFromZero);
    firstNumber = parts_[0].first = 0;
  }
  KelDocReadEOFRecord(doc, *data);
}

void KelXRefTableSection::addPart(uint32_t first, uint32_t count, uint64_t position) {
  if (parts_.empty()) {
    firstNumber = first;
    firstCount = count;
    entries = position;
    prepared = true;
  }
  parts_.push_back({first, count, position});
  subsections = static_cast<uint32_t>(parts_.size());
}

bool KelXRefTableSection::Enumerate(KelXRefSink& sink) {
  if (!sink.BeginSection(firstToken)) return false;
  bool first = true;
  Vector<uint8_t> records(size_t{entryLength} * 1000);
  for (const Part& part : parts_) {
    if (part.count && !sink.Subsection(part.first, part.count)) return false;
    if (std::exchange(first, false) && !sink.FirstEntryAt(entries)) return false;
    for (uint32_t done = 0; done < part.count;) {
      uint32_t count = std::min(part.count - done, 1000u);
      size_t size = size_t{entryLength} * count;
      data->SeekTo(part.position + uint64_t{entryLength} * done); /* the sink may have read objects */
      require(data->Read(records.data(), size) == size, err::badXrefEntry);
      for (uint32_t n = 0; n < count; ++n, ++done) {
        if (!sink.deliver(part.first + done, DecodeEntry(&records[size_t{entryLength} * n]))) return false;
      }
    }
  }
  return (!first || sink.FirstEntryAt(entries)) && sink.Trailer(trailer);
}

KelXRefEntry KelXRefTableSection::DecodeEntry(const uint8_t* record) const {
  const uint8_t* text = record;
  while (text < record + std::min(2u, entryLength - recordText) && (*text <= ' ' || *text >= 0x80)) ++text;
  auto number = [](const uint8_t* digits, int count) {
    uint64_t value = 0;
    for (int n = 0; n < count; ++n) {
      require(BXisdigit(digits[n]), err::badXrefEntry);
      value = value * 10 + digits[n] - '0';
    }
    return value;
  };
  bool negative = *text == '-';
  uint64_t second = number(text + negative, 10 - negative), third = number(text + 11, 5);
  require(text[10] == ' ' && text[16] == ' ' && (text[17] == 'f' || text[17] == 'n'), err::badXrefEntry);
  if (negative) {
    warn(doc, negativeOffset);
    return {0, 0, kelLastGeneration};
  }
  return {text[17] == 'n', second, third};
}

}  // namespace

int64_t KelDocNumberAt(KelDoc doc, uint64_t offset) {
  char text[32];
  ObjParserToken number;
  const BXErrorCode damage = unlessDamaged([&] {
    const IOStmPositionScope scope(doc->input, offset);
    ObjParser parser(BXMemReadStmNew(text, doc->input->Read(text, sizeof text)));
    ObjParserNextToken(parser, number);
  });
  return !damage && number.isCount() ? number.integer : -1;
}

std::unique_ptr<KelXRefSection> KelXRefTableSectionNew(KelDoc doc, uint64_t offset, uint64_t firstToken) {
  auto section = std::make_unique<KelXRefTableSection>(doc);
  section->offset = offset;
  section->firstToken = firstToken;
  section->data = doc->input;
  section->readLayout();
  return section;
}

std::unique_ptr<KelXRefSection> KelXRefTableSectionAt(KelDoc doc, uint64_t entries, uint64_t offset) {
  auto section = std::make_unique<KelXRefTableSection>(doc);
  section->offset = section->firstToken = offset;
  section->data = doc->input;
  section->addPart(0, doc->firstPageSection->trailer.value().Get("Size").AsUInt32(), entries);
  return section;
}

}  // namespace tovk
