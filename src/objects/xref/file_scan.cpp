/* A single pass finds the object labels ("12 0 obj"). Objects are parsed as they are found, which tells
 * where their streams end: text that looks like a label inside a stream is skipped. When a number is
 * defined again, the later object wins unless it cannot be read. The search always resumes after the
 * parsed text; resuming inside it would take quadratic time.
 *
 * Where a Length is an object of its own, a stream first seems to end at the next "endstream". In an attached
 * PDF file that is not compressed, that is too early, and the objects behind it look like the document's. A
 * second pass then knows where such streams end. */
#include "objects/xref/file_scan.h"

#include <algorithm>

#include "objects/document.h"
#include "objects/loading.h"
#include "objects/syntax/keyword_search.h"
#include "objects/syntax/parser.h"

namespace tovk {
namespace {

constexpr size_t mostDeflated = 8; /* the size limit of KelFileScan::deflated */

using StreamEnds = HashMap<uint64_t, uint64_t>; /* file offset of the data -> that behind its "endstream" */

class Scanner {
 public:
  explicit Scanner(KelDoc doc, StreamEnds knownEnds = {})
      : doc_(doc),
        input_(*doc->input),
        search_(input_),
        length_(input_.Length()),
        knownEnds_(std::move(knownEnds)) {}
  KelFileScan run(uint64_t from);
  /* After a run: the ends of the streams that are longer than the run took them for. */
  StreamEnds endsMissed();

 private:
  /* A stream whose Length is an object of its own. */
  struct UnmeasuredStream {
    uint32_t lengthNumber;
    uint64_t data, end; /* file offsets */
  };

  uint64_t KelRepairReadObject(const Keyword& label);
  void note(const Keyword& label);
  void noteSection(uint64_t place);
  uint64_t endOfStream(const Keyword& label);
  uint64_t KelRepairSkipToObjectEnd(uint64_t place);
  uint64_t readTrailer(uint64_t place);
  uint64_t KelRepairReadTable(uint64_t place);
  void KelRepairApplyTableEntry(uint32_t number, int64_t next, int64_t generation);
  void freeUnlessHybrid();

  KelDoc doc_;
  BXStmRec& input_;
  KeywordSearch search_;
  uint64_t length_;
  uint64_t table_ = 0;    /* file offset of the last cross-reference table */
  bool isHybrid_ = false; /* a trailer has XRefStm */
  ObjTree tree_;
  KelFileScan found_;
  const StreamEnds knownEnds_;
  Vector<UnmeasuredStream> unmeasured_;
  HashMap<uint32_t, uint64_t> integers_; /* the non-negative integer objects, by object number */
};

KelFileScan Scanner::run(uint64_t from) {
  for (Keyword keyword = search_.next(from); keyword.kind != Keyword::none;
       keyword = search_.next(keyword.end)) {
    switch (keyword.kind) {
      case Keyword::label: keyword.end = KelRepairReadObject(keyword); break;
      case Keyword::trailer: keyword.end = readTrailer(keyword.end); break;
      case Keyword::table:
        table_ = keyword.start;
        noteSection(keyword.start);
        keyword.end = KelRepairReadTable(keyword.end);
        break;
      case Keyword::startxref: found_.lastStartxref = keyword.start; break;
      default: /* stream data of an object whose dictionary is unreadable */
        keyword.end = KelRepairSkipToObjectEnd(keyword.end);
    }
  }
  freeUnlessHybrid();
  return std::move(found_);
}

/* Parses and records the object at `label`. Returns the file offset at which the scan continues. */
uint64_t Scanner::KelRepairReadObject(const Keyword& label) {
  ObjParser parser(doc_->input, label.start);
  parser.endstreams = &doc_->endstreams;
  bool readable = !KelTryToRead(doc_, label.start, [&] { ObjParserReadIndirectObject(parser, tree_); });
  KelLabel place = {label.start, label.generation};
  if (!readable) {
    found_.objects.emplace(label.number, place);
    /* An update's cross-reference stream may break off in its dictionary. No other object has both keys. */
    constexpr uint64_t longestDict = 1000; /* bytes */
    auto has = [&](std::string_view key) { return search_.findEnd(key, label.end, label.end + longestDict); };
    if (has("/Root") && has("/Prev")) noteSection(label.start);
    return label.end;
  }
  found_.objects[label.number] = place;
  if (tree_.root.type == kelInteger && tree_.root.integer >= 0)
    integers_[label.number] = tree_.value().AsUInt64();
  note(label);
  return tree_.root.type == kelStream ? endOfStream(label) : ObjParserTell(parser);
}

/* Recognizes an encryption dictionary by its combination of keys, since it has no Type. */
bool isEncryptDict(ObjValue dict) {
  if (dict.Type() != kelDict || dict.Get("Filter").Type() != kelName || dict.Get("V").Type() != kelInteger)
    return false;
  bool hasPasswords = dict.Get("O").Type() == kelString && dict.Get("U").Type() == kelString;
  return hasPasswords || dict.Get("CF").Type() == kelDict || dict.Get("Recipients").Type() == kelArray;
}

/* Adds the object just parsed to the lists of catalogs, object streams and so on that it belongs in. */
void Scanner::note(const Keyword& label) {
  if (tree_.root.type != kelDict && tree_.root.type != kelStream) return;
  ObjValue type = tree_.value().Get("Type");
  std::string_view name = type.Type() == kelName ? type.AsName() : "";
  if (name == "Catalog") found_.catalogs.push_back(label.number);
  if (isEncryptDict(tree_.value())) found_.encryptDicts.push_back(label.number);
  if (!type.IsNotNull() && tree_.value().Get("Producer").Type() == kelString)
    found_.infos.push_back(label.number);
  /* Also if only its dictionary is there. The XRefStm of a hybrid file, which has no Prev, comes too early.
   */
  if (name == "XRef" && tree_.value().Get("Prev").IsNotNull()) noteSection(label.start);
  if (tree_.root.type != kelStream) return;
  ObjValue filter = tree_.value().Get("Filter");
  if (filter.Type() == kelArray && filter.Count() > 0) filter = filter.GetAt(0);
  if (found_.deflated.size() < mostDeflated && name != "XRef" && filter.Type() == kelName &&
      filter.AsName() == "FlateDecode")
    found_.deflated.push_back(tree_.dataOffset);
  const bool hasMembers =
      tree_.value().Get("N").Type() == kelInteger && tree_.value().Get("First").Type() == kelInteger;
  if (name == "ObjStm" || (hasMembers && name != "XRef")) found_.objStms.push_back(label.number);
  if (name == "XRef") found_.trailers.push_back({label.start, label.start, true});
}

/* Sections behind an unfinished stream may belong to a file inside it. */
void Scanner::noteSection(uint64_t place) {
  if (found_.unfinishedStream == UINT64_MAX) found_.lastSection = place;
}

/* Returns the file offset at which the stream just parsed ends. Length is trusted when "endstream" follows
 * the data at once, and "endobj" when neither "endstream" nor another stream comes before. If bytes of the
 * data were lost, a Length leads into the objects behind it. */
uint64_t Scanner::endOfStream(const Keyword& label) {
  ObjValue length = tree_.value().Get("Length");
  if (length.Type() == kelReference) {
    if (const auto known = knownEnds_.find(tree_.dataOffset); known != knownEnds_.end()) return known->second;
    const uint64_t end = KelRepairSkipToObjectEnd(tree_.dataOffset);
    unmeasured_.push_back({length.ObjectNumber(), tree_.dataOffset, end});
    return end;
  }
  const bool isNumber = length.Type() == kelInteger || length.Type() == kelInteger64;
  if (!isNumber || length.AsInt64() < 0) return KelRepairSkipToObjectEnd(tree_.dataOffset);
  const uint64_t stated = tree_.dataOffset + length.AsUInt64();
  char text[24];
  std::string_view after;
  if (rangeFits(tree_.dataOffset, length.AsUInt64(), length_)) {
    input_.SeekTo(stated);
    after = std::string_view(text, input_.Read(text, sizeof text));
  }
  const size_t endstream = after.find("endstream"), word = std::min(endstream, after.find("endobj"));
  if (endstream != after.npos && after.find_first_not_of("\r\n\t ") == endstream) return stated + endstream;
  if (word == after.npos && after.size() < sizeof text)
    found_.unfinishedStream = std::min(found_.unfinishedStream, label.start);
  const uint64_t end = KelRepairSkipToObjectEnd(tree_.dataOffset);
  const bool isLength = end == tree_.dataOffset && word != after.npos;
  return isLength && !search_.findEnd("stream", end, stated) ? stated + word : end;
}

StreamEnds Scanner::endsMissed() {
  constexpr uint64_t longestLineEnd = 2; /* bytes */
  StreamEnds ends;
  for (const UnmeasuredStream& stream : unmeasured_) {
    const auto length = integers_.find(stream.lengthNumber);
    const uint64_t end = stream.data + (length == integers_.end() ? 0 : length->second);
    if (end <= stream.end) continue;
    if (const uint64_t found = search_.findEnd("endstream", end, end + longestLineEnd + 1))
      ends.emplace(stream.data, found);
  }
  return ends;
}

/* Returns the file offset just past the "endstream" of the data that begins at offset `place`. If there is
 * none, or another stream begins first, returns `place`, so that the scan searches the data for labels. */
uint64_t Scanner::KelRepairSkipToObjectEnd(uint64_t place) {
  if (place >= doc_->endstreams.noneFrom) return place;
  constexpr std::string_view word = "endstream";
  uint64_t end = search_.findEnd("stream", place);
  if (!end) doc_->endstreams.noneFrom = place;
  if (end < place + word.size()) return place;
  char text[word.size()];
  input_.SeekTo(end - word.size());
  return std::string_view(text, input_.Read(text, sizeof text)) == word ? end : place;
}

/* Records the trailer dictionary at file offset `place`. Returns the file offset at which the scan
 * continues. */
uint64_t Scanner::readTrailer(uint64_t place) {
  found_.trailers.push_back({place, table_, false});
  ObjParser parser(doc_->input, place);
  bool readable = !KelTryToRead(doc_, place, [&] { ObjParserReadObject(parser, tree_); });
  if (!readable || tree_.root.type != kelDict) return place;
  isHybrid_ |= tree_.value().Get("XRefStm").IsNotNull();
  return ObjParserTell(parser);
}

/* Handles a free record of a cross-reference table. If its generation is one higher than the object's, an
 * update deleted the object; otherwise freeUnlessHybrid decides. A record that holds the object's own offset,
 * and not the next free number, is marked as free by mistake. */
void Scanner::KelRepairApplyTableEntry(uint32_t number, int64_t next, int64_t generation) {
  const auto object = found_.objects.find(number);
  const bool isKnown = object != found_.objects.end();
  if (isKnown && object->second.offset == static_cast<uint64_t>(next)) return;
  found_.freed[number] = {table_, static_cast<uint16_t>(generation)};
  if (isKnown && generation == object->second.generation + 1) found_.objects.erase(object);
}

/* Drops the objects that a later table lists as free, unless the file has cross-reference streams, or a
 * trailer names one that is lost: the table of a hybrid file lists live objects as free, to hide them from
 * old readers. */
void Scanner::freeUnlessHybrid() {
  if (isHybrid_ || std::ranges::any_of(found_.trailers, [](const auto& trailer) { return trailer.isStream; }))
    return;
  for (const auto& [number, record] : found_.freed) {
    const auto object = found_.objects.find(number);
    if (object != found_.objects.end() && object->second.offset < record.offset) found_.objects.erase(object);
  }
}

/* Reads a cross-reference table for its free records, which tell what an update deleted. The other records
 * are ignored, since labels are more reliable. Returns the file offset at which the scan continues: that
 * of the first token that is no part of the table. */
uint64_t Scanner::KelRepairReadTable(uint64_t place) {
  ObjParser parser(doc_->input, place);
  ObjParserToken first, count, offset, generation, kind;
  auto next = [&](ObjParserToken& token) {
    if (KelTryToRead(doc_, place, [&] { ObjParserNextToken(parser, token); })) return false;
    if (token.type == KelTokenNone) place = length_;
    return token.type != KelTokenNone;
  };
  bool hasObject0 = found_.trailers.size() > 0; /* assume that an earlier table listed object 0 */
  /* The last subsection header had a count of 0, so it may really be the start of a label ("12 0 obj"). */
  bool empty = false;
  bool isMisnumbered = false; /* object 0 is always free, but the table has it in use */
  while (next(first)) {
    if (!empty || first.isCount()) place = first.offset;
    if (!first.isCount() || !next(count) || !count.isCount()) break;
    empty = count.integer == 0;
    for (int64_t n = 0; n < count.integer; ++n) {
      if (!next(offset)) return place;
      place = offset.offset;
      if (!offset.isNumber() || !next(generation) || !generation.isCount() || !next(kind)) return place;
      if (!kind.is("f") && !kind.is("n")) return place;
      isMisnumbered |= kind.is("n") && first.integer + n == 0 && offset.integer != 0;
      if (kind.is("n") || isMisnumbered) continue;
      /* If a table begins with a free record and object 0 was not listed yet, its numbering is taken to be
       * wrong: that record is for object 0. */
      if (n == 0 && count.integer > 1 && !hasObject0) first.integer = 0;
      hasObject0 |= first.integer == 0;
      KelRepairApplyTableEntry(static_cast<uint32_t>(first.integer + n), offset.integer, generation.integer);
    }
  }
  return place;
}

}  // namespace

KelFileScan KelScanFile(KelDoc doc, uint64_t from) {
  Scanner scanner(doc);
  KelFileScan found = scanner.run(from);
  StreamEnds ends = scanner.endsMissed();
  return ends.empty() ? std::move(found) : Scanner(doc, std::move(ends)).run(from);
}

const KelLabel* KelDocFindLabel(KelDoc doc, uint32_t number) {
  if (!doc->labels) doc->labels = KelScanFile(doc).objects;
  auto label = doc->labels->find(number);
  return label == doc->labels->end() ? nullptr : &label->second;
}

}  // namespace tovk
