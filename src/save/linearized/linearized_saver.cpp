#include "save/linearized/linearized_saver.h"

#include <numeric>

#include "filters/filters.h"
#include "objects/error_codes.h"
#include "support/files/error_codes.h"
#include "support/streams/tokens.h"
#include "support/strings.h"

namespace tovk {
namespace {

Vector<uint32_t> numbersFrom(uint32_t first, uint32_t end) {
  Vector<uint32_t> numbers(end - first);
  std::iota(numbers.begin(), numbers.end(), first);
  return numbers;
}

LinOrdering& numbered(KelDoc doc, LinOrdering& ordering) {
  KelLinNumberObjects(doc, ordering);
  return ordering;
}

}  // namespace

/* Redirects the saver's output to another stream, which will begin at `offset` of the file. */
class KelLinearizedSaver::PieceScope {
 public:
  PieceScope(KelLinearizedSaver& saver, IOStm target, uint64_t offset)
      : saver_(saver), output_(std::exchange(saver.output_, target)), start_(saver.notifier_.start) {
    saver.notifier_.start = 0 - offset; /* so that reported positions are file offsets */
    saver.writer_ = KelObjWriter(target);
    saver.doc_->output = std::move(target);
  }
  ~PieceScope() {
    saver_.notifier_.start = start_;
    saver_.writer_ = KelObjWriter(output_);
    saver_.doc_->output = output_;
    saver_.output_ = std::move(output_);
  }
  PieceScope(const PieceScope&) = delete;
  PieceScope& operator=(const PieceScope&) = delete;

 private:
  KelLinearizedSaver& saver_;
  IOStm output_;
  uint64_t start_;
};

template <class F>
Vector<uint8_t> KelLinearizedSaver::makePiece(uint64_t offset, F&& write) {
  Vector<uint8_t> bytes;
  IOStm target = BXVectorWriteStmNew(bytes);
  PieceScope scope(*this, target, offset);
  write();
  target->Flush();
  return bytes;
}

KelLinearizedSaver::KelLinearizedSaver(KelDoc doc, IOStm output, const KelSaveRequest& request)
    : KelSaver(doc, std::move(output), 0, request),
      ordering_(numbered(doc, *request.linearization)),
      firstNumber_(ordering_.dictionary) {}

void KelLinearizedSaver::Save() {
  takeNumbers();
  ScratchStm first, main;
  mainLength_ =
      /* The main part is written first, because the first part's cross-reference data may list the main
       * part's object streams. */
      writePart(ordering_.mainPart, main);
  firstLength_ = writePart(ordering_.firstPart, first);
  WriteHeader();
  head_ = Here();
  Front front;
  front.xrefSpace = ordering_.mode == LinOrdering::allCompressed ? 3 * (places.size() - firstNumber_) + 256
                                                                 : 20 * (places.size() - firstNumber_ + 10);
  while (!makeFront(front)) {
  }

  auto write = [&](auto&& bytes) { output_->Write(bytes.data(), bytes.size()); };
  auto fill = [&](size_t space, size_t used) {
    String blanks(space - used, ' ');
    if (blanks.size() >= 2) blanks.replace(blanks.size() - 2, 2, "\r\n");
    write(blanks);
  };
  write(front.dictionary);
  fill(front.dictionarySpace, front.dictionary.size());
  write(front.firstXref);
  fill(front.xrefSpace, front.firstXref.size());
  write(front.hints);
  for (ScratchStm* part : {&first, &main}) {
    uint64_t length = part->Target()->Tell();
    require(IOStmCopyBytes(toTheEnd, *part->Read(), output_.get()) == length, err::writeError);
  }
  write(front.mainXref);
  reportPositions();
}

void KelLinearizedSaver::takeNumbers() {
  places.assign(ordering_.size, {});
  places[0].generation = kelLastGeneration;
  lengths_.resize(places.size());
  doc_->newNumbers.emplace();
  for (uint32_t number = 1; number < ordering_.records.size(); number = ordering_.records.nextUsed(number)) {
    uint32_t fileNumber = ordering_.numbers[number];
    if (!fileNumber) continue;
    const KelIndirectEntry* entry = KelDocGetLoadedEntry(doc_, number);
    (*doc_->newNumbers)[number] = fileNumber;
    places[fileNumber].loaded = entry->isLoaded() || entry->state == kelUnloaded;
  }
}

/* ---- The objects ---- */

uint64_t KelLinearizedSaver::writePart(LinPart& part, ScratchStm& section) {
  PieceScope scope(*this, section.Target(), 0);
  if (ordering_.mode != LinOrdering::allCompressed && part.xrefStream) writeHybridStream();
  const size_t objects = ordering_.records.size();
  for (LinCollection* collection : part.collections) {
    collection->start = Here();
    for (LinUnit unit : collection->order) {
      const uint32_t number = ordering_.numbers[unit];
      const uint64_t start = Here();
      if (unit < objects) {
        WriteObject(KelDocGetLoadedEntry(doc_, unit));
      } else {
        const uint32_t base = ordering_.numbers[collection->streams[0]];
        WriteObjectStream(number, ordering_.objectStreams[unit - objects].members, number == base ? 0 : base);
      }
      places[number].kind = KelSavedPlace::atOffset;
      lengths_[number] = checkedCast<uint32_t>(Here() - start, err::fileTooBig);
    }
    collection->length = Here() - collection->start;
    if (!collection->compressed.empty()) groups.push_back({collection->compressed, 0});
  }
  return Here();
}

/* Writes the XRefStm, which lists the compressed objects that the tables mark as free. */
void KelLinearizedSaver::writeHybridStream() {
  hybridStream_ = ordering_.firstPart.xrefStream;
  Vector<uint32_t> compressed;
  for (uint32_t number = 0; number < places.size(); ++number)
    if (places[number].kind == KelSavedPlace::inObjStm) compressed.push_back(number);
  WriteXrefStreamAs(hybridStream_, compressed, places.size(), 0, false, 1);
  places[hybridStream_].kind = KelSavedPlace::atOffset;
}

/* ---- The linearization dictionary, hints and cross-reference sections ---- */

bool KelLinearizedSaver::makeFront(Front& front) {
  const uint64_t firstXref = head_ + front.dictionarySpace, hintStart = firstXref + front.xrefSpace;
  places[ordering_.dictionary].where = head_;
  places[ordering_.dictionary].kind = KelSavedPlace::atOffset;
  movePart(ordering_.firstPart, firstStart_, 0);
  movePart(ordering_.mainPart, mainStart_, 0);
  front.hints = makePiece(hintStart, [&] { writeHintStream(hintStart); });
  firstStart_ = hintStart + front.hints.size();
  mainStart_ = firstStart_ + firstLength_;
  movePart(ordering_.firstPart, 0, firstStart_);
  movePart(ordering_.mainPart, 0, mainStart_);

  const uint64_t mainXref = mainStart_ + mainLength_;
  front.mainXref = makePiece(mainXref, [&] { writeMainXref(firstXref); });
  front.firstXref = makePiece(firstXref, [&] { writeFirstXref(mainXref); });
  xrefOffset = firstXref;

  /* The file offset of the main cross-reference section's first entry. In a table, the "xref" line and a
   * subsection header precede that entry. The key T gets this offset minus 1. */
  const uint64_t entries = ordering_.mode == LinOrdering::allCompressed
                               ? mainXref
                               : mainXref + String("xref\r\n0 \r\n").size() + toString(firstNumber_).size();
  const uint64_t length = mainXref + front.mainXref.size();
  require(length <= INT32_MAX, err::fileTooBig); /* readers do not accept a larger file as linearized */
  const LinPageCollection& page = *ordering_.pages[0];
  ScratchStm text;
  Vector<uint8_t> bytes;
  IOStm target = BXVectorWriteStmNew(bytes);
  StmPrintf(*target, "%u 0 obj <</Linearized 1/L %U/O %u/E %U/N %u/T %U/H [ %U %U]>>\rendobj\r",
            ordering_.dictionary, length, ordering_.numbers[page.page], mainStart_,
            checkedCast<uint32_t>(ordering_.pages.size()), entries - 1, hintStart,
            uint64_t{front.hints.size()});
  target->Flush();
  front.dictionary.assign(bytes.begin(), bytes.end());

  auto fits = [](size_t& space, size_t needed) {
    if (space >= needed) return true;
    space = needed + std::max<size_t>(needed / 50, 10);
    return false;
  };
  const bool dictionaryFits = fits(front.dictionarySpace, front.dictionary.size());
  return fits(front.xrefSpace, front.firstXref.size()) && dictionaryFits;
}

void KelLinearizedSaver::movePart(const LinPart& part, uint64_t from, uint64_t to) {
  for (uint32_t number = part.first; number < part.compressed; ++number)
    if (!isFront(number)) places[number].where += to - from;
}

void KelLinearizedSaver::writeHintStream(uint64_t start) {
  LinPositions positions = {Vector<uint32_t>(places.size()), lengths_};
  for (uint32_t number = 1; number < places.size(); ++number) {
    if (places[number].kind != KelSavedPlace::atOffset || isFront(number)) continue;
    uint64_t offset = start + (number < firstNumber_ ? firstLength_ : 0) + places[number].where;
    positions.offsets[number] = checkedCast<uint32_t>(offset, err::fileTooBig);
  }
  LinHintData hints = LinHintTables(ordering_, positions);
  ScratchStm data;
  IOStm encoder = FlateEncodeFilterNew(data.Target(), true, {.effort = 9});
  encoder->Write(hints.bytes.data(), hints.bytes.size());
  encoder->Finish();
  WriteOwnStream(ordering_.hintStream, hints.keys + "/Filter/FlateDecode",
                 Encrypt(ordering_.hintStream, data.Read()));
  places[ordering_.hintStream].kind = KelSavedPlace::atOffset;
}

void KelLinearizedSaver::writeMainXref(uint64_t firstXref) {
  Vector<uint32_t> numbers = numbersFrom(0, firstNumber_);
  if (ordering_.mode == LinOrdering::allCompressed) {
    WriteXrefStreamAs(ordering_.mainPart.xrefStream, numbers, firstNumber_, 0, false, 1);
  } else {
    WriteXrefTable(numbers);
    KelWriteTrailer(output_, doc_, firstNumber_, kelNoPreviousNorRoot, 0);
  }
  KelWriteStartXref(*output_, firstXref);
}

void KelLinearizedSaver::writeFirstXref(uint64_t mainXref) {
  Vector<uint32_t> numbers = numbersFrom(firstNumber_, static_cast<uint32_t>(places.size()));
  if (ordering_.mode == LinOrdering::allCompressed)
    return WriteXrefStreamAs(ordering_.firstPart.xrefStream, numbers, places.size(), mainXref, true, 1);
  WriteXrefTable(numbers);
  WriteHybridTrailer(mainXref, hybridStream_ ? places[hybridStream_].where : 0, true);
  KelWriteStartXref(*output_, 0);
}

/* Reports the final file offsets of the objects whose position the client asked for. */
void KelLinearizedSaver::reportPositions() const {
  for (uint32_t number = 1; number < ordering_.records.size(); number = ordering_.records.nextUsed(number)) {
    const uint32_t fileNumber = ordering_.numbers[number];
    if (!fileNumber) continue;
    const KelIndirectEntry* entry = KelDocLookupIndirect(doc_, number);
    if (!(entry->flags & kelEntryReportPosition)) continue;
    const KelSavedPlace& place = places[fileNumber];
    if (place.kind == KelSavedPlace::atOffset)
      notifier_.report(KelObjFromEntry(entry), place.where, lengths_[fileNumber]);
  }
}

}  // namespace tovk
