/*
 * Saves a document as a linearized file, whose first page can be shown before the rest has
 * arrived. The two parts with the objects go to scratch streams first, with positions relative to
 * their own start. makeFront then generates the dictionary, the cross-reference sections and the
 * hint stream again and again, since their contents depend on each other's sizes, until the first
 * two pieces fit their reserved spaces. Only then does Save write everything in file order.
 * `places` and `lengths_` connect the steps: writing the objects fills them, movePart shifts the
 * offsets, and the hints, cross-reference data and position reports read them.
 */
#include "save/linearized/linearized_saver.h"

#include <numeric>

#include "filters/filters.h"
#include "objects/error_codes.h"
#include "support/files/error_codes.h"
#include "support/streams/tokens.h"
#include "support/strings.h"

namespace tovk {
namespace {

// Returns the numbers from `first` up to but not including `end`, which must not be less than
// `first`.
Vector<uint32_t> numbersFrom(uint32_t first, uint32_t end) {
  Vector<uint32_t> numbers(end - first);
  std::iota(numbers.begin(), numbers.end(), first);
  return numbers;
}

// Returning the ordering lets the constructor number the objects inside its initializer list,
// before it reads the dictionary's number from the ordering.
LinOrdering& numbered(KelDoc doc, LinOrdering& ordering) {
  KelLinNumberObjects(doc, ordering);
  return ordering;
}

/* Whether `needed` bytes fit into `space`. If not, enlarges `space`, with a margin for the next attempt. */
bool LinReserveFits(size_t& space, size_t needed) {
  if (space >= needed) return true;
  // The margin is a fiftieth, but at least 10 bytes: 1000 needed bytes reserve 1020, and 200
  // reserve 210. Spaces never shrink, so the attempts do not swing back and forth.
  space = needed + std::max<size_t>(needed / 50, 10);
  return false;
}

/* Returns the text of the linearization dictionary, as the indirect object `number`. */
Vector<uint8_t> KelLinWriteLinearizationDict(uint32_t number, const LinearizationParams& params) {
  Vector<uint8_t> bytes;
  IOStm target = BXVectorWriteStmNew(bytes);
  // The text's length varies with the digits of the numbers, which is why the caller reserves a
  // space for it and fills up the rest.
  StmPrintf(*target, "%u 0 obj <</Linearized 1/L %u/O %u/E %u/N %u/T %u/H [ %u %u]>>\rendobj\r", number,
            params.length, params.firstPageObj, params.firstPageEnd, params.pageCount, params.mainXref,
            params.hintOffset, params.hintLength);
  target->Flush();
  return bytes;
}

}  // namespace

/* Redirects the saver's output to another stream, which will begin at `offset` of the file. */
class KelLinearizedSaver::PieceScope : tovk::NotCopied {
 public:
  PieceScope(KelLinearizedSaver& saver, IOStm target, uint64_t offset)
      : saver_(saver), output_(std::exchange(saver.output_, target)), start_(saver.notifier_.start) {
    // The unsigned subtraction wraps around and stands for minus `offset`.
    saver.notifier_.start = 0 - offset; /* so that reported positions are file offsets */
    saver.writer_ = KelObjWriter(target);
    saver.doc_->save->output = std::move(target);
  }
  // The stream is held in three places, the saver, its writer and the document's save state, and
  // all must go back together. Being a destructor, this also runs when writing raises.
  ~PieceScope() {
    saver_.notifier_.start = start_;
    saver_.writer_ = KelObjWriter(output_);
    saver_.doc_->save->output = output_;
    // The move comes last because the two lines before still copy from output_.
    saver_.output_ = std::move(output_);
  }

 private:
  KelLinearizedSaver& saver_;
  IOStm output_;
  uint64_t start_;
};

// Runs `write` with the output redirected to memory and returns the bytes. `offset` is where the
// piece will begin in the file.
template <class F>
Vector<uint8_t> KelLinearizedSaver::makePiece(uint64_t offset, F&& write) {
  Vector<uint8_t> bytes;
  IOStm target = BXVectorWriteStmNew(bytes);
  PieceScope scope(*this, target, offset);
  write();
  // Bytes still buffered in the stream must reach the vector before it is returned.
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
  /* The main part is written first, because the first part's cross-reference data may list the main part's
   * object streams. */
  mainLength_ = KelLinWriteSection(ordering_.mainPart, main);
  firstLength_ = KelLinWriteSection(ordering_.firstPart, first);
  KelWriteHeader();
  // The front begins right after the file header, and the linearization dictionary is its first
  // object.
  head_ = Here();
  Front front;
  /* A first guess, in bytes: 3 for each entry of a compressed stream, 20 for each entry of a table. */
  front.xrefSpace = ordering_.mode == LinOrdering::allCompressed ? 3 * (places.size() - firstNumber_) + 256
                                                                 : 20 * (places.size() - firstNumber_ + 10);
  // With 100 places and firstNumber_ 90, the first guess is 286 bytes for a stream or 400 for a
  // table. Each failed round enlarges the space that was too small, and all pieces are then made
  // anew, because the offsets in them have changed.
  for (bool fits = false; !fits;) fits = makeFront(front);

  auto write = [&](auto&& bytes) { output_->Write(bytes.data(), bytes.size()); };
  // Fills a reserved space up with blanks, ending in a line break if two or more bytes are left.
  // `used` must not exceed `space`, or the unsigned difference would wrap; the loop above has made
  // sure of that.
  auto fill = [&](size_t space, size_t used) {
    String blanks(space - used, ' ');
    if (blanks.size() >= 2) blanks.replace(blanks.size() - 2, 2, "\r\n");
    write(blanks);
  };
  // The order from here on must match the offsets that makeFront computed: dictionary, first
  // cross-reference section, hints, first part, main part, main cross-reference section.
  write(front.dictionary);
  fill(front.dictionarySpace, front.dictionary.size());
  write(front.firstXref);
  fill(front.xrefSpace, front.firstXref.size());
  write(front.hints);
  for (ScratchStm* part : {&first, &main}) {
    uint64_t length = part->Target()->Tell();
    // A part that is copied incompletely would shift everything behind it, so a differing byte
    // count raises.
    require(IOStmCopyBytes(toTheEnd, *part->Read(), output_.get()) == length, err::writeError);
  }
  write(front.mainXref);
  reportPositions();
}

void KelLinearizedSaver::takeNumbers() {
  places.assign(ordering_.size, {});
  places[0].generation = kelLastGeneration;
  lengths_.resize(places.size());
  doc_->save->newNumbers.emplace();
  // nextUsed passes over chunks of numbers that were never written, which keeps this short for a
  // small file with very high object numbers.
  for (uint32_t number = 1; number < ordering_.records.size(); number = ordering_.records.nextUsed(number)) {
    uint32_t fileNumber = ordering_.numbers[number];
    // A new number of 0 means that the object gets no place in the file.
    if (!fileNumber) continue;
    const KelIndirectEntry* entry = KelDocGetLoadedEntry(doc_, number);
    (*doc_->save->newNumbers)[number] = fileNumber;
    places[fileNumber].loaded = entry->wasLoaded();
  }
}

/* ---- The objects ---- */

uint64_t KelLinearizedSaver::KelLinWriteSection(LinPart& part, ScratchStm& section) {
  // The part's final position is not known yet, so offsets count from 0 here, and makeFront moves
  // them later.
  PieceScope scope(*this, section.Target(), 0);
  if (ordering_.mode != LinOrdering::allCompressed && part.xrefStream) KelLinWriteXRefStream();
  const size_t objects = ordering_.records.size();
  for (LinCollection* collection : part.collections) {
    collection->start = Here();
    for (LinUnit unit : collection->order) {
      const uint32_t number = ordering_.numbers[unit];
      const uint64_t start = Here();
      // Units below the number of records are object numbers; higher ones stand for object
      // streams. With 500 records, unit 502 is objectStreams[2].
      if (unit < objects) {
        KelSaverWriteObject(KelDocGetLoadedEntry(doc_, unit));
      } else {
        // Every stream but the collection's first is given the number of the first one; the first
        // itself gets 0.
        const uint32_t base = ordering_.numbers[collection->streams[0]];
        KelWriteObjectStream(number, ordering_.objectStreams[unit - objects].members,
                             number == base ? 0 : base);
      }
      places[number].kind = KelSavedPlace::atOffset;
      // The stored lengths later go into the hint tables, which hold 32-bit numbers.
      lengths_[number] = checkedCast<uint32_t>(Here() - start, err::fileTooBig);
    }
    collection->length = Here() - collection->start;
    if (!collection->compressed.empty()) groups.push_back({collection->compressed, 0});
  }
  // As positions began at 0, this is also the part's length.
  return Here();
}

/* Writes the XRefStm, which lists the compressed objects that the tables mark as free. */
void KelLinearizedSaver::KelLinWriteXRefStream() {
  hybridStream_ = ordering_.firstPart.xrefStream;
  Vector<uint32_t> compressed;
  for (uint32_t number = 0; number < places.size(); ++number)
    if (places[number].kind == KelSavedPlace::inObjStm) compressed.push_back(number);
  WriteXrefStreamAs(hybridStream_, compressed, places.size(), 0, 1);
  places[hybridStream_].kind = KelSavedPlace::atOffset;
}

/* ---- The linearization dictionary, hints and cross-reference sections ---- */

/* Generates the pieces for the current sizes in `front`. Returns false, with larger sizes, if one does not
 * fit. */
bool KelLinearizedSaver::makeFront(Front& front) {
  // Say head_ is 20, the reserved spaces are 150 and 400, and the hints take 300 bytes. Then the
  // first section is at 170, the hints at 570 and the first part at 870; if that part is 5000
  // bytes long, the main part begins at 5870.
  const uint64_t firstXref = head_ + front.dictionarySpace, hintStart = firstXref + front.xrefSpace;
  places[ordering_.dictionary].where = head_;
  places[ordering_.dictionary].kind = KelSavedPlace::atOffset;
  // Takes back the shift of the previous round, because the hint tables are built from offsets
  // within the parts.
  movePart(ordering_.firstPart, firstStart_, 0);
  movePart(ordering_.mainPart, mainStart_, 0);
  front.hints = makePiece(hintStart, [&] { KelLinWriteHintStream(hintStart); });
  // The hint stream needs no reserved space: the parts are simply placed behind whatever size it
  // has.
  firstStart_ = hintStart + front.hints.size();
  mainStart_ = firstStart_ + firstLength_;
  movePart(ordering_.firstPart, 0, firstStart_);
  movePart(ordering_.mainPart, 0, mainStart_);

  // Each cross-reference section names the offset of the other, so both offsets must be settled
  // before either is written. The parts have been moved by now, so the entries get file offsets.
  const uint64_t mainXref = mainStart_ + mainLength_;
  front.mainXref = makePiece(mainXref, [&] { KelLinWriteMainXref(firstXref); });
  front.firstXref = makePiece(firstXref, [&] { KelLinWriteFirstPageXref(mainXref); });
  xrefOffset = firstXref;

  // The dictionary comes last since it states the lengths and offsets of all the other pieces.
  front.dictionary = KelLinWriteLinearizationDict(ordering_.dictionary, KelLinFillLinearizationDict(front));

  // The result is kept in a variable so that both spaces are enlarged in the same round; a direct
  // && could skip the second call.
  const bool dictionaryFits = LinReserveFits(front.dictionarySpace, front.dictionary.size());
  return LinReserveFits(front.xrefSpace, front.firstXref.size()) && dictionaryFits;
}

LinearizationParams KelLinearizedSaver::KelLinFillLinearizationDict(const Front& front) const {
  const uint64_t mainXref = mainStart_ + mainLength_, length = mainXref + front.mainXref.size();
  require(length <= INT32_MAX, err::fileTooBig); /* readers do not accept a larger file as linearized */
  /* In a table, the "xref" line and a subsection header come before the first entry. */
  const size_t beforeEntries = ordering_.mode == LinOrdering::allCompressed
                                   ? 0
                                   : String("xref\r\n0 \r\n").size() + toString(firstNumber_).size();
  LinearizationParams params;
  params.length = static_cast<uint32_t>(length);
  // The result is the offset of the byte before the first entry. If firstNumber_ has three digits,
  // the two lines take 13 bytes, so a table at 5000 gives 5012. For a stream it is the byte before
  // the object.
  params.mainXref = static_cast<uint32_t>(mainXref + beforeEntries - 1);
  params.hintOffset = static_cast<uint32_t>(firstStart_ - front.hints.size());
  params.hintLength = static_cast<uint32_t>(front.hints.size());
  params.firstPageObj = ordering_.numbers[ordering_.pages[0]->page];
  params.firstPageEnd = static_cast<uint32_t>(mainStart_);
  params.pageCount = static_cast<uint32_t>(ordering_.pages.size());
  return params;
}

/* Updates the offsets in `places` for a part that moves from the file offset `from` to `to`. */
void KelLinearizedSaver::movePart(const LinPart& part, uint64_t from, uint64_t to) {
  // Numbers from part.compressed on are left out, since objects inside object streams have no file
  // offset of their own. The unsigned difference may wrap, but adding it still gives the right
  // result.
  for (uint32_t number = part.first; number < part.compressed; ++number)
    if (!isFront(number)) places[number].where += to - from;
}

// Computes offsets as if the parts began at `start`, where the hint stream will be. With `start`
// 570 and a first part of 5000 bytes, an object 40 bytes into the main part gets 5610. Numbers
// without an offset of their own keep 0.
LinPositions KelLinearizedSaver::KelLinFillObjectOffsets(uint64_t start) const {
  LinPositions positions = {Vector<uint32_t>(places.size()), lengths_};
  for (uint32_t number = 1; number < places.size(); ++number) {
    if (places[number].kind != KelSavedPlace::atOffset || isFront(number)) continue;
    // Numbers below firstNumber_ belong to the main part, which lies behind the first part.
    uint64_t offset = start + (number < firstNumber_ ? firstLength_ : 0) + places[number].where;
    positions.offsets[number] = checkedCast<uint32_t>(offset, err::fileTooBig);
  }
  return positions;
}

void KelLinearizedSaver::KelLinWriteHintStream(uint64_t start) {
  LinHintData hints = KelLinBuildHintStream(ordering_, KelLinFillObjectOffsets(start));
  ScratchStm data;
  IOStm encoder = FlateEncodeFilterNew(data.Target(), true);
  encoder->Write(hints.bytes.data(), hints.bytes.size());
  // The encoder has to be finished before the data is read back, or the end of the compressed
  // stream would be missing. Compression comes before encryption.
  encoder->Finish();
  WriteOwnStream(ordering_.hintStream, hints.keys + "/Filter/FlateDecode",
                 Encrypt(ordering_.hintStream, data.Read()));
  places[ordering_.hintStream].kind = KelSavedPlace::atOffset;
}

void KelLinearizedSaver::KelLinWriteMainXref(uint64_t firstXref) {
  Vector<uint32_t> numbers = numbersFrom(0, firstNumber_);
  if (ordering_.mode == LinOrdering::allCompressed) {
    WriteXrefStreamAs(ordering_.mainPart.xrefStream, numbers, firstNumber_, 0, 1);
  } else {
    KelWriteXrefTable(numbers);
    KelWriteTrailer(output_, doc_, firstNumber_, kelNoPreviousNorRoot, 0);
  }
  // The end of the file points to the first page's section, and that section leads on to this one.
  KelWriteStartXref(*output_, firstXref);
}

void KelLinearizedSaver::KelLinWriteFirstPageXref(uint64_t mainXref) {
  Vector<uint32_t> numbers = numbersFrom(firstNumber_, static_cast<uint32_t>(places.size()));
  if (ordering_.mode == LinOrdering::allCompressed)
    return WriteXrefStreamAs(ordering_.firstPart.xrefStream, numbers, places.size(), mainXref, 1);
  KelWriteXrefTable(numbers);
  WriteHybridTrailer(mainXref, hybridStream_ ? places[hybridStream_].where : 0, true);
  // The 0 is a placeholder, as PDF expects in the first section of a linearized file; the offset
  // that counts stands at the end of the file.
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
    // Objects inside object streams have no position in the file and are not reported.
    if (place.kind == KelSavedPlace::atOffset)
      notifier_.report(KelObjFromEntry(entry), place.where, lengths_[fileNumber]);
  }
}

}  // namespace tovk
