#include "objects/xref/last_section.h"

#include <algorithm>

#include "objects/document.h"
#include "objects/loading.h"
#include "objects/syntax/keyword_search.h"
#include "objects/syntax/parser.h"
#include "objects/xref/file_scan.h"
#include "objects/xref/open.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* Returns the last "startxref" record that begins before the offset `end`; null when there is none. */
const KelEOFRecord* findRecordBefore(KelDoc doc, uint64_t end) {
  constexpr std::string_view word = "startxref";
  Vector<char> window(1024); /* usually enough */
  for (; end > word.size(); window.resize(0x10000)) {
    const uint64_t start = end - std::min<uint64_t>(end, window.size());
    doc->input->SeekTo(start);
    std::string_view text(window.data(), doc->input->Read(window.data(), static_cast<size_t>(end - start)));
    for (size_t place = text.rfind(word); place != text.npos; place = text.rfind(word)) {
      doc->input->SeekTo(start + place);
      if (const KelEOFRecord* record = KelDocReadEOFRecord(doc, *doc->input)) return record;
      text = text.substr(0, place);
    }
    end = start ? start + word.size() - 1 : 0; /* the word may lie across the border */
  }
  return nullptr;
}

/* Returns the section at a file offset; null when there is none that can be read. */
KelXRefSection* readSection(KelDoc doc, uint64_t offset) {
  KelXRefSection* section = nullptr;
  if (offset < doc->input->Length())
    KelTryToRead(doc, offset, [&] { section = KelDocGetXrefSection(doc, offset); });
  return section;
}

bool follows(const KelXRefSection& next, const KelXRefSection& section) {
  const ObjValue previous = next.trailer.value().Get("Prev");
  return previous.IsNotNull() && readSection(section.doc, previous.AsUInt64()) == &section;
}

/* Whether there may be a section behind the offset `place`: a quick look before the file is parsed. */
bool hasSectionBehind(KelDoc doc, uint64_t place) {
  KeywordSearch search(*doc->input);
  return search.findEnd("xref", place) || search.findEnd("/Root", place);
}

/* Returns the newest section in view of what follows the offset `from`; `section` is the newest one before
 * that. Raises when the rest of the file does not just break off, but needs a repair. */
KelXRefSection* followUpdates(KelDoc doc, KelXRefSection* section, uint64_t from, bool mayRepair) {
  constexpr uint64_t lineEnd = 2;
  const KelFileScan scan = KelScanFile(doc, from);
  doc->input->SeekTo(scan.lastStartxref);
  const KelEOFRecord* record = scan.lastStartxref ? KelDocReadEOFRecord(doc, *doc->input) : nullptr;
  if (record && scan.lastStartxref < scan.unfinishedStream) { /* not that of an attached file */
    section = readSection(doc, record->startxref);
    require(section, err::needsRepair);
    from = record->end;
  } else if (record) {
    /* A stream that is too long for the file may only have the wrong length. */
    const bool endsFile = record->startxref > from && record->end + lineEnd >= doc->input->Length();
    require(!endsFile, err::needsRepair);
  }
  KelXRefSection* latest = section;
  const KelXRefSection* hidden = nullptr; /* the stream of a hybrid update, which its second table names */
  for (const KelFileScan::Trailer& trailer : scan.trailers) {
    if (trailer.offset >= scan.unfinishedStream) break;
    if (trailer.section < from) continue; /* also if it is only the word "trailer" */
    KelXRefSection* next = readSection(doc, trailer.section);
    if (!next && doc->input->Tell() >= doc->input->Length()) break;
    require(next, err::needsRepair);
    if (next->IsStream() && !next->trailer.value().Get("Prev").IsNotNull()) {
      hidden = next;
      continue;
    }
    require(follows(*next, *latest), err::needsRepair);
    latest = next;
    if (hidden && KelXRefSectionBeside(*next) != hidden) continue;
    hidden = nullptr;
    section = latest;
  }
  /* Without objects, "xref" is only a word in some text behind the document. */
  const bool isLast = scan.objects.empty() || scan.lastSection <= std::max(from, section->firstToken);
  require(isLast || !mayRepair, err::needsRepair);
  return section;
}

}  // namespace

KelXRefSection* KelDocFindLastXrefSection(KelDoc doc, bool mayRepair) {
  const uint64_t length = doc->input->Length();
  require(length >= 12, err::noStartxref);
  KelXRefSection* section = nullptr;
  const KelEOFRecord* record = nullptr;
  int tries = 0;
  for (uint64_t end = length; !section; end = record->position) {
    constexpr int most = 1000; /* an update may have files attached, but a hostile file has millions */
    record = findRecordBefore(doc, end);
    require(record && ++tries <= most, err::needsRepair);
    section = readSection(doc, record->startxref);
  }
  /* An update that breaks off may have an older copy of the file attached, which ends in this record. So the
   * search begins behind the section's own one. In a linearized file, that is this one. */
  const ObjValue previous = section->trailer.value().Get("Prev");
  const bool isLinearized = previous.IsNotNull() && previous.AsUInt64() > section->offset;
  const auto own = doc->eofRecords.lower_bound(section->firstToken);
  if (!isLinearized && own != doc->eofRecords.end()) record = own->second.get();
  if (record->end + std::string_view("xref").size() > length) return section;
  if (tries == 1 && !hasSectionBehind(doc, record->end)) return section;
  return followUpdates(doc, section, record->end, mayRepair);
}

/* Parses "startxref", the offset and "%%EOF", which may be missing at the end of the file. A linearized file
 * can have much white space in front of them. It is counted, and at most 256 bytes are read behind it, so
 * that a long chain of sections takes linear time. */
KelEOFRecord* KelDocReadEOFRecord(KelDoc doc, BXStmRec& stream) {
  const uint64_t padding = stream.Tell();
  int c = stream.GetByte();
  while (c >= 0 && classesOf(c) & kelWhiteSpace) c = stream.GetByte();
  if (c < 0) return nullptr;
  stream.Unget();
  const uint64_t start = stream.Tell();
  KelDocCountTrailer(doc, start - padding);
  char text[256];
  const size_t size = stream.Read(text, sizeof text);
  ObjParser parser(BXMemReadStmNew(text, size));
  ObjParserToken keyword, place, mark;
  auto read = [&] {
    ObjParserNextToken(parser, keyword);
    if (!keyword.is("startxref")) return;
    ObjParserNextToken(parser, place);
    ObjParserNextToken(parser, mark, false);
  };
  bool isInteger = !unlessDamaged(read) && (place.type == KelTokenInteger || place.type == KelTokenInteger64);
  if (!isInteger || place.integer <= 0) return nullptr;
  /* Without a line end, the offset itself may be cut off. */
  const bool isCutOff = mark.type == KelTokenNone && size < sizeof text && text[size - 1] <= ' ';
  constexpr std::string_view endMark = "%%EOF";
  if (!(mark.type == KelTokenWord && mark.text.starts_with(endMark)) && !isCutOff) return nullptr;
  auto& known = doc->eofRecords[start + keyword.offset];
  if (known) return known.get();
  known = std::make_unique<KelEOFRecord>();
  known->position = start + keyword.offset;
  known->startxref = static_cast<uint64_t>(place.integer);
  /* Some programs append an update directly behind "%%EOF": its first line is then a part of that comment. */
  const bool goesOn = mark.text.size() > endMark.size();
  known->end = start + (goesOn ? mark.offset + endMark.size() : ObjParserTell(parser));
  return known.get();
}

}  // namespace tovk
