/*
 * Builds stream objects from parsed files and from clients' data, replaces their data, and answers
 * questions about them. A stream read from a file gets a record of where its bytes lie, after its
 * Length has been checked. For new data, describe puts the arguments into a NewData, takeData
 * either refers to the source or copies it to the document's temporary storage, and the finished
 * record is then installed in an entry. Creation and replacement share that path and differ only
 * in the last step. In both, the dictionary's container is set once the new record is in place,
 * since the dictionary must point back to its stream.
 */
#include "objects/streams/stream.h"

#include "objects/dictionary.h"
#include "objects/entries.h"
#include "objects/streams/filters.h"
#include "objects/syntax/parser.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/files/error_codes.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

// Raises for an object that is no stream. KelStreamSetDataInternal installs a new record, so a
// reference obtained here must not be used after such a call.
KelStreamRec& recordOf(KelObj stream) {
  return *static_cast<KelStreamRec*>(KelObjEntryGetValue(KelObjResolve(stream, kelStream).entry));
}

/* ---- Streams of a file ---- */

/* Whether "endstream" or "endobj" follows, or a damaged "endstream" before "endobj". */
bool isEndOfStream(BXStmRec& source, uint64_t place) {
  constexpr std::string_view blanks("\0\t\n\f\r ", 6), endstream = "endstream", endobj = "endobj";
  char text[32];
  source.SeekTo(place);
  std::string_view after(text, source.Read(text, sizeof text));
  // If nothing but blanks was read, find_first_not_of gives npos, and the minimum turns that into
  // an empty view.
  after.remove_prefix(std::min(after.find_first_not_of(blanks), after.size()));
  if (after.starts_with(endstream) || after.starts_with(endobj)) return true;
  // The damaged keyword must still have nine characters: for "endstrexm\nendobj" the first blank
  // is at 9 and the next word at 10, which is accepted. If the text is too short, `next` is npos
  // and fails the size test below.
  const size_t next = after.find_first_not_of(blanks, endstream.size());
  return after.find_first_of(blanks) == endstream.size() && next < after.size() &&
         after.substr(next).starts_with(endobj);
}

/* Returns the length of a stream's data. With repair allowed, Length is checked, because a save would lose
 * the data beyond a wrong one. If "endstream" or "endobj" does not follow, the data ends at the next
 * "endstream". If there is none, Length stands, but is cut to the end of the file. */
int64_t checkedLength(KelDoc doc, KelObj dict, BXStmRec& source, uint64_t start) {
  KelObj stated = KelDictGet(dict, atoms::Length);
  if (!doc->mayRepair) return KelInteger64Value(stated);
  // Stays -1 if Length is missing, is no integer or cannot be loaded; `fits` is then false and the
  // search decides.
  int64_t length = -1;
  /* Length may refer to the stream itself. */
  unlessDamaged([&] {
    if (isInteger(stated)) length = KelInteger64Value(stated);
  });
  // Tested before the sum in the next line is formed, because a damaged Length can be huge.
  bool fits = length >= 0 && rangeFits(start, static_cast<uint64_t>(length), INT64_MAX);
  if (fits && isEndOfStream(source, start + static_cast<uint64_t>(length))) return length;
  const uint64_t fileEnd = source.Length();
  fits = fits && rangeFits(start, static_cast<uint64_t>(length), fileEnd);
  const std::optional<uint64_t> end = KelFindEndstream(source, start, &doc->endstreams);
  if (!end && fits) return length;
  // Without this, a start beyond the end of the file would make the unsigned subtraction below
  // wrap around.
  require(end || start <= fileEnd, err::noEndstream);
  // With start 1000 and a Length of 50 that no keyword follows, a search result of 1080 gives 80.
  // If nothing is found and Length reaches beyond a file of 1200 bytes, the result is 200.
  length = static_cast<int64_t>(end.value_or(fileEnd) - start);
  // The dictionary has to agree with the length returned, since KelStreamLength64 reads it from
  // there.
  KelDictPut(dict, atoms::Length, KelNewInteger64(doc, false, length));
  KelDocSetDirtyFlag(doc, true);
  return length;
}

/* ---- New data ---- */

KelObj checkedDict(KelDoc doc, KelObj dict) {
  if (KelObjIsNullValue(dict)) return KelNewDict(doc, false, 0);
  require(isDict(dict), err::expectedDict);
  require(!KelObjIsIndirect(dict), err::expectedDirect);
  require(KelObjGetDoc(dict) == doc, err::hasContainer);
  return dict;
}

/* The source of a stream's new data, as callers describe it. */
struct NewData {
  IOStm source;
  int64_t start; /* offset in `source`; -1 for its current position */
  bool encode;
  KelObj encodeParams;
  uint64_t length; /* in bytes; toTheEnd for the rest of `source` */
};

// Copies no data: the record shares the source, which is read later. Takes only a source that can
// seek, as takeData ensures.
std::unique_ptr<KelStreamRec> keepSource(KelDoc doc, const NewData& data) {
  auto record = std::make_unique<KelStreamRec>();
  record->position = data.start < 0 ? data.source->Tell() : static_cast<uint64_t>(data.start);
  uint64_t end = data.source->Length();
  // A start beyond the end leaves 0 bytes instead of wrapping. With end 100 and position 30, 70
  // are left: a length of 50 is accepted, and one of 80 raises sourceTooShort.
  uint64_t left = end > record->position ? end - record->position : 0;
  require(data.length == toTheEnd || data.length <= left, err::sourceTooShort);
  record->source.stream = data.source;
  record->source.start = record->position;
  record->source.length = std::min(data.length, left);
  record->encodeOnOutput = data.encode;
  /* A copy, since the client may destroy its parameters before the data is encoded. */
  if (const KelObj params = data.encodeParams; data.encode && KelObjHasEntry(params))
    record->encodeParams = KelObjCopy(params, doc, KelObjGetDoc(params) != doc);
  else
    record->encodeParams = params;
  record->byReference = true;
  return record;
}

/* Nothing else may be written to the temporary storage while data is copied there. */
class TempStorageScope : NotCopied {
 public:
  explicit TempStorageScope(KelDoc doc) : doc_(doc) {
    // Tested before the flag is set: when this raises, the destructor does not run, so the flag of
    // the copy in progress survives.
    require(!doc->copyingToTemp, err::objectRefuses);
    doc->copyingToTemp = true;
  }
  ~TempStorageScope() { doc_->copyingToTemp = false; }

 private:
  KelDoc doc_;
  KelSuspendScope suspend_;
};

uint64_t copyFrom(const NewData& data, BXStmRec& target) {
  // A source that cannot seek is read from where it stands, even if a start was given.
  if (data.start < 0 || !data.source->CanSeek()) return IOStmCopyBytes(data.length, *data.source, &target);
  IOStmPositionScope scope(data.source, static_cast<uint64_t>(data.start));
  return IOStmCopyBytes(data.length, *data.source, &target);
}

// Appends the data to the temporary storage, through the filters if it is to be encoded, and takes
// the range from the storage's offsets before and after.
std::unique_ptr<KelStreamRec> copyToTemp(KelDoc doc, KelObj dict, const NewData& data) {
  TempStorageScope scope(doc);
  IOStm storage = KelDocGetTempWriteStm(doc);
  auto record = std::make_unique<KelStreamRec>();
  record->position = storage->Tell();
  IOStm target =
      data.encode ? KelStreamOpenDecodeFilters(dict, data.encodeParams, false, storage, false) : storage;
  uint64_t copied = copyFrom(data, *target);
  // `copied` counts bytes taken from the source, so it is compared with the stated length and not
  // with the encoded size.
  require(data.length == toTheEnd || copied == data.length, err::sourceTooShort);
  // Filters may hold back their last bytes, so they must finish before the end offset is read
  // below. Offsets 400 and 650 give a length of 250, however much was read.
  target->Finish();
  KelDocFlushTemp(doc);
  record->source.file = KelDocGetTempFile(doc);
  record->source.start = record->position;
  record->source.length = storage->Tell() - record->position;
  return record;
}

std::unique_ptr<KelStreamRec> takeData(KelDoc doc, KelObj dict, const NewData& data, bool byReference) {
  // A source that cannot seek is copied even when a reference was asked for;
  // KelStreamIsByReference then returns false.
  bool keep = byReference && data.source->CanSeek();
  auto record = keep ? keepSource(doc, data) : copyToTemp(doc, dict, data);
  // For a source kept by reference that is still to be encoded, this is the length of the decoded
  // data.
  KelDictPut(dict, atoms::Length, KelNewInteger64(doc, false, static_cast<int64_t>(record->source.length)));
  doc->addedBytes += record->source.length;
  record->dictionary = dict;
  return record;
}

NewData describe(IOStm source, int64_t start, bool encode, KelObj encodeParams, int64_t length) {
  if (!source) source = BXMemReadStmNew(nullptr, 0);
  /* The length argument only applies to data that is still to be encoded. */
  bool known = encode && length >= 0;
  return {std::move(source), start, encode, encodeParams, known ? static_cast<uint64_t>(length) : toTheEnd};
}

KelObj newStream(KelDoc doc, std::unique_ptr<KelStreamRec> record) {
  // Fetched first, because the record is moved away in the next line.
  KelObj dict = record->dictionary;
  KelObj stream = KelNewTableHeld(doc, true, std::move(record), kelStream);
  KelObjEntrySetCompressible(KelObjGetEntry(stream.value), false);
  KelObjAdoptIntoContainer(&dict, stream, false);
  return stream;
}

}  // namespace

KelObj KelStreamFromParsed(KelDoc doc, ObjValue value, BXStmRec& source, KelObjEntry* target) {
  require(target && target->isIndirect(), err::expectedIndirect);
  // Read from the parsed value, since the scope below needs the type before the dictionary is
  // made. Only a name written directly counts; otherwise typeName is empty.
  ObjValue type = value.Get("Type");
  std::string_view typeName = type.Type() == kelName ? type.AsName() : std::string_view();
  KelObjEntryLock lock(target);
  // Must be open before the dictionary is built, so that its strings are decrypted as part of this
  // object. Cross-reference streams are not encrypted.
  KelCryptScope scope(doc, asIndirect(target), doc->cryptContext.plain || typeName == "XRef");

  auto record = std::make_unique<KelStreamRec>();
  record->dictionary = KelDictFromParsed(doc, value, source, nullptr);
  record->position = value.tree().dataOffset;
  int64_t length = checkedLength(doc, record->dictionary, source, record->position);
  require(length >= 0, err::outOfRange);
  record->isObjStm = typeName == "ObjStm";
  record->source.length = static_cast<uint64_t>(length);
  if (doc->file && source.GetFile() == doc->file) {
    record->source.file = doc->file;
    // `position` counts from the file's header, but the source range from the start of the file:
    // header offset 20 and position 500 give 520.
    record->source.start = doc->headerOffset + record->position;
  } else {
    record->source.stream = IOStm(&source);
    record->source.start = record->position;
  }
  KelObj dict = record->dictionary;
  KelObjEntrySetValueRec(target, std::move(record), kelStream);
  KelObjEntrySetCompressible(target, false);
  KelObj stream = KelObjFromEntry(target);
  KelObjAdoptIntoContainer(&dict, stream, false);
  return stream;
}

KelObj KelNewStreamInternal(KelDoc doc, IOStm source, int64_t start, bool encode, KelObj dict,
                            KelObj encodeParams, int64_t length, bool byReference) {
  dict = checkedDict(doc, dict);
  // A dictionary belongs to one container at most. This is tested before any data is copied.
  require(KelObjIsNullValue(KelObjGetContainer(dict)), err::hasContainer);
  return newStream(doc, takeData(doc, dict, describe(std::move(source), start, encode, encodeParams, length),
                                 byReference));
}

KelObj KelNewEmptyStream(KelDoc doc) {
  return KelNewStreamInternal(doc, nullptr, 0, false, kelNullObj, kelNullObj, 0, false);
}

KelObj KelNewObjStm(KelDoc doc) {
  KelObj dict = KelNewDict(doc, false, 0);
  putName(dict, atoms::Type, atoms::ObjStm);
  for (BXAtom key : {atoms::N, atoms::First}) putInteger(dict, key, 0);
  auto record = takeData(doc, dict, describe(nullptr, 0, false, kelNullObj, 0), false);
  // takeData does not look at Type, so the flag has to be set here.
  record->isObjStm = true;
  return newStream(doc, std::move(record));
}

void KelStreamSetDataInternal(KelObj stream, IOStm source, int64_t start, bool encode, KelObj dict,
                              KelObj encodeParams, int64_t length, bool byReference) {
  KelObjView view = KelObjResolve(stream, kelStream);
  // Also refuses a nested call for the same stream while its new data is being read, as the lock
  // below is then held.
  require(view.entry->locks == 0, err::objectRefuses);
  const KelStreamRec& before = recordOf(stream);
  // Copied by value, because the record is replaced before the flag is needed.
  bool isObjStm = before.isObjStm;
  std::unique_ptr<KelStreamRec> record;
  dict = checkedDict(view.doc, dict);
  KelObjAdoptIntoContainer(&dict, view.obj, false);
  BXErrorCode code = attempt([&] {
    KelObjEntryLock lock(view.entry);
    record = takeData(view.doc, dict, describe(std::move(source), start, encode, encodeParams, length),
                      byReference);
  });
  if (code) { /* the stream stays as it was, and a new dictionary belongs to the caller again */
    // If the caller passed the stream's present dictionary, it must keep its container.
    if (!sameBits(dict, before.dictionary)) KelObjAdoptIntoContainer(&dict, kelNullObj, false);
    BXRaise(code);
  }
  record->isObjStm = isObjStm;
  KelObjEntrySetValueRec(view.entry, std::move(record), kelStream);
  /* Set the dictionary's container again: destroying the old record may have cleared it. */
  KelObjAdoptIntoContainer(&dict, view.obj, false);
  KelObjEntryMarkChanged(view.entry);
}

bool KelStreamIsByReference(KelObj stream) { return recordOf(stream).byReference; }

// Goes by the record's flag and not by Type; KelObjStmGetRec can set that flag for a stream with N
// and First.
bool KelStreamIsObjStm(KelObj obj) {
  if (!isStream(obj)) return false;
  return recordOf(obj).isObjStm;
}

// Goes by the dictionary's present Type, so the answer changes with that entry.
bool KelStreamIsXRefStream(KelObj obj) {
  if (!isStream(obj)) return false;
  return isName(KelDictGet(recordOf(obj).dictionary, atoms::Type), atoms::XRef);
}

KelObj KelReadInlineImageDict(KelDoc doc, IOStm source) {
  KelObj dict = KelNewDict(doc, false, 0);
  KelCryptScope scope(doc, doc->cryptContext.entry, KelDocDataIsPlain(doc, false, 0, *source));
  ObjParser parser(source);
  ObjParserToken key;
  // Reused for each value, so MakeKelObj must turn one into an object before the next is read.
  ObjTree value;
  for (ObjParserNextToken(parser, key); !key.is("ID"); ObjParserNextToken(parser, key)) {
    // Any token except ID that does not begin with a slash raises, which also stops the loop on
    // malformed entries.
    require(key.type == KelTokenWord && key.text.starts_with('/'), err::badDictKey);
    ObjParserReadObject(parser, value);
    KelObj name = KelNameFromKey(doc, doc->names.add(std::string_view(key.text).substr(1)));
    KelDictPutKey(dict, name, MakeKelObj(doc, value.value(), *source));
  }
  return dict;
}

}  // namespace tovk

using namespace tovk;

KelObj KelNewStream64(KelDoc doc, BXBool indirect, BXStm source, int64_t start, BXBool encode,
                      KelObj attributes, KelObj encodeParams, int64_t length, BXBool byReference) {
  return edge([&] {
    require(doc);
    require(indirect, err::expectedIndirect);
    return KelNewStreamInternal(doc, BXStmToIOStm(source, true), start, encode, attributes, encodeParams,
                                length, byReference);
  });
}

KelObj KelNewStream(KelDoc doc, BXBool indirect, BXStm source, int32_t start, BXBool encode,
                    KelObj attributes, KelObj encodeParams, int32_t length) {
  // Passing false for byReference means that the data is copied during the call.
  return KelNewStream64(doc, indirect, source, start, encode, attributes, encodeParams, length, false);
}

void KelStreamSetData(KelObj stream, BXStm source, int32_t start, BXBool encode, KelObj attributes,
                      KelObj encodeParams, int32_t length) {
  edge([&] {
    KelStreamSetDataInternal(stream, BXStmToIOStm(source, true), start, encode, attributes, encodeParams,
                             length, false);
  });
}

KelObj KelStreamDict(KelObj stream) {
  return edge([&] { return recordOf(stream).dictionary; });
}

// Returns what the dictionary states, which is not compared with the range in the record.
int64_t KelStreamLength64(KelObj stream) {
  return edge([&] { return KelInteger64Value(KelDictGet(recordOf(stream).dictionary, atoms::Length)); });
}

int32_t KelStreamLength(KelObj stream) {
  return edge([&] {
    int64_t length = KelStreamLength64(stream);
    require(length >= 0, err::outOfRange);
    return checkedCast<int32_t>(length);
  });
}

// For data that was copied, this is an offset in the temporary storage.
uint64_t KelStreamPos64(KelObj stream) {
  return edge([&] { return recordOf(stream).position; });
}

int32_t KelStreamPos(KelObj stream) {
  // An offset such as 3000000000 exceeds the 32-bit limit of 2147483647 and raises fileTooBig;
  // KelStreamPos64 returns it.
  return edge([&] { return checkedCast<int32_t>(recordOf(stream).position, err::fileTooBig); });
}
