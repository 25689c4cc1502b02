#include "objects/loading.h"

#include <algorithm>
#include <cstdio>
#include <exception>

#include "objects/syntax/parser.h"
#include "objects/xref/open.h"
#include "support/files/open_file.h"
#include "support/limits.h"

namespace tovk {
namespace {

/* Returns the file offset behind the label of an object if that label should begin at `place`, and exactly
 * one of its bytes is wrong; else 0. */
uint64_t findBehindDamagedLabel(const KelIndirectEntry* entry, BXStmRec& file, uint64_t place) {
  char label[32], text[32];
  const auto length = static_cast<size_t>(
      std::snprintf(label, sizeof label, "%u %u obj", entry->saveNumber, uint32_t{entry->saveGeneration}));
  file.SeekTo(place);
  if (file.Read(text, length + 1) <= length) return 0;
  const bool isLastWrong = !(classesOf(static_cast<uint8_t>(text[length])) & kelEndsToken);
  size_t wrong = isLastWrong;
  for (size_t n = 0; n < length; ++n) wrong += text[n] != label[n];
  return wrong == 1 ? place + length + isLastWrong : 0;
}

/* Whether the label at the file offset `place`, which has the number of another object, is the one of `entry`
 * all the same: the file has no other label of this object, and has the other object elsewhere, or not at
 * all. Otherwise it is the table that is wrong. */
bool hasWrongNumber(const KelIndirectEntry* entry, uint32_t number, const ObjParser& parser, uint64_t place) {
  KelDoc doc = entry->doc();
  const bool isInUpdateFile = parser.stream.get() == outputOf(doc);
  if (isInUpdateFile || KelDocFindLabel(doc, entry->saveNumber)) return false;
  if (number >= doc->indirect.size) return true;
  const KelIndirectEntry* other = KelDocGetLoadedEntry(doc, KelDocTranslateObjNum(doc, number));
  if (other->objStmNumber || other->state == kelFree) return true;
  if (other->state != kelAtOffset) return other->state == kelLoaded && other->place != place;
  return other->place != place && KelDocNumberAt(doc, other->place) == number;
}

/* Reads the label of an object. One with a wrong byte is as good, since the table says which object is there:
 * otherwise the object would be lost, or replaced by an older state of it. */
ObjLabel readLabel(const KelIndirectEntry* entry, ObjParser& parser) {
  const uint64_t place = ObjParserTell(parser);
  ObjLabel label = {};
  const BXErrorCode damage = unlessDamaged([&] { label = ObjParserReadLabel(parser); });
  if (!damage && label.number == entry->saveNumber) return label;
  const uint64_t behind = findBehindDamagedLabel(entry, *parser.stream, place);
  require(behind && (damage || hasWrongNumber(entry, label.number, parser, place)), err::badLabel);
  ObjParserSeek(parser, behind);
  return {entry->saveNumber, entry->saveGeneration};
}

/* With repair allowed, the label may have a higher generation than the table. Which one is wrong shows when
 * an object refers to this one (KelDocFindEntry). */
void readLabelled(const KelIndirectEntry* entry, ObjParser& parser, ObjTree& tree) {
  const ObjLabel label = readLabel(entry, parser);
  require(label.generation == entry->saveGeneration ||
              (label.generation > entry->saveGeneration && entry->doc()->mayRepair),
          err::badLabel);
  ObjParserReadLabelledObject(parser, label, tree);
}

/* Calls read(parser) with the parser at the object's file offset. If that raises, the offset may be wrong,
 * and with repair allowed also a generation above that of the label: the file is searched for the object's
 * label, and the read is repeated with what that says. */
template <class F>
void readInFile(KelIndirectEntry* entry, F&& read) {
  KelDoc doc = entry->doc();
  auto readHere = [&] {
    ObjParser parser(doc->input, entry->place);
    parser.endstreams = &doc->endstreams;
    read(parser);
  };
  BXErrorCode code = KelTryToRead(doc, entry->place, readHere);
  if (!code) return;
  const KelLabel* label = doc->repaired ? nullptr : KelDocFindLabel(doc, entry->saveNumber);
  const bool correctsGeneration = label && doc->mayRepair && label->generation < entry->saveGeneration;
  require(label && (label->offset != entry->place || correctsGeneration), code);
  entry->place = label->offset;
  if (correctsGeneration) entry->generation = entry->saveGeneration = label->generation;
  readHere();
}

}  // namespace

/* ---- At a known place ---- */

void KelObjEntryLoadFromParser(KelIndirectEntry* entry, ObjParser& parser, bool bare) {
  KelDoc doc = entry->doc();
  std::unique_ptr<ObjTree> tree = std::move(kelState().spareTree);
  if (!tree) tree = std::make_unique<ObjTree>();
  if (bare) {
    ObjParserReadObject(parser, *tree);
    /* If nothing is left of a damaged page tree, an empty dictionary would pass for a page. */
    const bool isEmpty = tree->root.type == kelDict && tree->root.count == 0;
    require(!parser.forgiving || !isEmpty, err::cannotRepair);
  } else {
    readLabelled(entry, parser, *tree);
  }
  KelCryptScope scope(doc, entry, KelDocDataIsPlain(doc, false, entry->id, *parser.stream));
  MakeKelObj(doc, tree->value(), *parser.stream, entry);
  constexpr size_t longestKept = 0x10000; /* nodes, or bytes of text */
  if (std::max({tree->nodes.capacity(), tree->open.capacity(), tree->text.capacity()}) <= longestKept)
    kelState().spareTree = std::move(tree);
}

void KelObjEntryLoadFromFile(KelIndirectEntry* entry) {
  readInFile(entry, [&](ObjParser& parser) { KelObjEntryLoadFromParser(entry, parser, false); });
}

/* Damaged objects can overlap, so all bytes read here count against the budget of wasted bytes
 * (KelTryToRead); each misplaced token adds `bytesPerFailure`. */
void KelObjEntrySalvageFromParser(KelIndirectEntry* entry, ObjParser& parser, bool bare) {
  constexpr uint64_t bytesPerFailure = 1000;
  const uint64_t start = ObjParserTell(parser);
  KelReadScope scope(entry->doc(), *parser.stream, start);
  parser.forgiving = true;
  const BXErrorCode code = attempt([&] { KelObjEntryLoadFromParser(entry, parser, bare); });
  const uint64_t end = ObjParserTell(parser);
  entry->doc()->wastedBytes += (end > start ? end - start : 0) + parser.failures * bytesPerFailure;
  raiseIf(code);
}

void KelObjEntrySalvage(KelIndirectEntry* entry) {
  KelDoc doc = entry->doc();
  ObjParser parser(doc->input, entry->place);
  parser.endstreams = &doc->endstreams;
  KelObjEntrySalvageFromParser(entry, parser, false);
}

void KelObjEntryParse(KelIndirectEntry* entry, ObjTree& tree) {
  readInFile(entry, [&](ObjParser& parser) { readLabelled(entry, parser, tree); });
}

/* ---- Wherever it is ---- */

namespace {

/* Whether this call comes from a client's procedure that runs while the document's file waits for bytes. */
bool isFileWaiting(KelDoc doc) {
  const BXFileRec* const file = doc->input ? findFile(doc->input->GetFile()) : nullptr;
  return file && file->waiting > 0;
}

/* Limits nested loads (an object whose loading needs another): a file can make that chain arbitrarily
 * long, or cyclic. */
class LoadScope {
 public:
  explicit LoadScope(KelObjEntry* entry) : lock_(entry), entry_(entry), doc_(entry->doc()) {
    const bool isNested = entry->flags & kelEntryLoading;
    if (isNested) require(!isFileWaiting(doc_), err::fileBlocked);
    require(!isNested && doc_->loading < limits::loading, err::tooComplex);
    entry->flags |= kelEntryLoading;
    ++doc_->loading;
  }
  ~LoadScope() {
    entry_->flags &= ~kelEntryLoading;
    --doc_->loading;
  }

 private:
  KelObjEntryLock lock_;
  KelObjEntry* entry_;
  KelDoc doc_;
};

/* Whether an error means that an object is malformed. Other errors may be temporary: out of memory, an
 * incomplete file, a missing filter or key. */
bool isSyntaxError(BXErrorCode code) {
  constexpr BXErrorCode others[] = {err::outOfRange, err::cannotRepair, err::expectedNumber,
                                    err::expectedObjStm};
  return subsystemOf(code) == ErrorSubsystem::syntax ||
         std::find(std::begin(others), std::end(others), code) != std::end(others);
}

/* Handles the error `code` from loading an object. If repair is allowed and the error is one of syntax,
 * loads what can be read of the object, or else makes it null. Otherwise raises `code`. */
void repairObject(KelIndirectEntry* entry, BXErrorCode code) {
  require(entry->doc()->mayRepair && isSyntaxError(code), code);
  if (entry->state == kelAtOffset) code = attempt([&] { KelObjEntrySalvage(entry); });
  if (entry->state == kelInObjStm) code = attempt([&] { KelObjStmSalvageMember(entry); });
  if (!code || entry->isLoaded()) return; /* the error may be that of another member */
  require(isSyntaxError(code), code);
  KelObjEntryDiscardValue(entry);
  entry->type = kelNull;
  entry->integer64 = 0;
  entry->state = kelLoaded;
}

void loadFromObjStm(KelIndirectEntry* entry) {
  LoadScope scope(entry);
  BXErrorCode code = attempt([&] { KelObjStmLoadMember(entry); });
  if (!entry->isLoaded()) repairObject(entry, code ? code : err::badXrefStream);
}

void loadFromFile(KelIndirectEntry* entry) {
  LoadScope scope(entry);
  BXErrorCode code = attempt([&] { KelObjEntryLoadFromFile(entry); });
  if (code) repairObject(entry, code);
  entry->state = kelLoaded;
}

}  // namespace

void loadOrRepair(KelIndirectEntry* entry) {
  if (entry->state == kelInObjStm)
    loadFromObjStm(entry);
  else
    loadFromFile(entry);
}

/* ---- The work that damage may cost ---- */

KelReadScope::KelReadScope(KelDoc doc, const BXStmRec& stream, uint64_t place)
    : doc_(doc), stream_(stream), place_(place), exceptions_(std::uncaught_exceptions()) {
  require(doc->wastedBytes <= limits::wastedBytes || doc->wastedBytes <= 4 * doc->input->Length(),
          err::tooComplex);
}

KelReadScope::~KelReadScope() {
  uint64_t reached = stream_.Tell();
  if (std::uncaught_exceptions() > exceptions_ && reached > place_) doc_->wastedBytes += reached - place_;
}

}  // namespace tovk
