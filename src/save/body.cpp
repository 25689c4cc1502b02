/* The body of a file: the header, the objects, and the streams that hold several of them. */
#include "filters/filters.h"
#include "objects/lifetime.h"
#include "objects/streams/object_stream.h"
#include "objects/streams/stream.h"
#include "objects/streams/stream_crypt.h"
#include "objects/syntax/peek.h"
#include "objects/xref/revisions.h"
#include "save/saver.h"
#include "support/limits.h"
#include "support/streams/kinds.h"
#include "support/streams/tokens.h"
#include "support/strings.h"

namespace tovk {
namespace {

constexpr size_t objectStreamMembers = 200;
constexpr std::string_view binaryMark =
    "\r%\xE2\xE3\xCF\xD3\r\n"; /* marks the file as binary for transfer programs */

/* Loads the object only if it must. `tree` is scratch space. */
bool isStreamOrNull(KelIndirectEntry* entry, ObjTree& tree) {
  if (entry->state == kelInObjStm) {
    const std::string_view text = KelObjStmMemberText(entry);
    if (!text.empty() && !text.starts_with("null")) return false;
  }
  const KelInternalType type =
      KelObjEntryPeek(entry, tree) ? tree.root.type : KelObjGetInternalType(KelObjFromEntry(entry));
  return type == kelStream || type == kelNull;
}

/* Collects the members of one object stream. */
class KelObjStmBuilder {
 public:
  explicit KelObjStmBuilder(KelDoc doc) : doc_(doc), writer_(members_.Target()) {}

  /* Adds a member: its number and offset to the head of the stream, and the object to the rest, with
   * write(writer). */
  template <class F>
  void add(uint32_t number, KelInternalType type, F&& write) {
    /* The writer puts a space before a number or keyword that follows another; the offset must skip it. */
    bool space = writer_.separate && (type < kelName || type == kelInteger64);
    StmPrintf(*index_.Target(), "%u %U ", number, members_.Target()->Tell() + space);
    bool before = std::exchange(doc_->save->inObjStm, true);
    BXErrorCode code = attempt([&] { write(writer_); });
    doc_->save->inObjStm = before;
    raiseIf(code);
  }

  uint64_t First() const { return index_.Target()->Tell(); }

  /* Returns the compressed data of the object stream: the pairs of number and offset, then the objects. */
  IOStm Finish() {
    ScratchStm result;
    IOStm encoder = FlateEncodeFilterNew(result.Target(), true);
    for (ScratchStm* part : {&index_, &members_}) {
      uint64_t length = part->Target()->Tell();
      require(IOStmCopyBytes(toTheEnd, *part->Read(), encoder.get()) == length, err::writeError);
    }
    encoder->Finish();
    return result.Read();
  }

 private:
  KelDoc doc_;
  ScratchStm index_;
  ScratchStm members_;
  KelObjWriter writer_;
};

}  // namespace

KelSaver::KelSaver(KelDoc doc, IOStm output, uint64_t start, const KelSaveRequest& request)
    : places(request.linearization ? 1 : doc->indirect.size), /* a linearized save renumbers all objects */
      version(doc->version),
      doc_(doc),
      output_(output),
      notifier_(request.notifier),
      request_(request),
      writer_(output, &notifier_) {
  notifier_.start = start;
  places[0].generation = kelLastGeneration;
}

void KelSaver::KelWriteHeader() {
  if (request_.header && *request_.header) {
    StmWriteCString(*output_, request_.header);
  } else if (request_.flags & KelSaveFlagUpdateFile) {
    StmWriteCString(*output_, kelUpdateHeader);
  } else {
    if (request_.version.major) {
      version = request_.version;
    } else if (version.major == 1) {
      version.minor = std::max<uint16_t>(version.minor, doc_->changed ? 6 : 2);
    }
    StmPrintf(*output_, "%%PDF-%d.%d", version.major, version.minor);
  }
  StmWriteCString(*output_, binaryMark);
}

/* ---- Single objects ---- */

void KelSaver::KelSaverWriteObject(KelIndirectEntry* entry) {
  const uint32_t number = KelObjGetSaveID(entry).number;
  if (places[number].kind != KelSavedPlace::free) return;
  uint64_t start = Here();
  const bool isPlain = KelPeekForWriting(entry, parsed_);
  if (isPlain) KelWriteUnloadedObject(writer_, entry, parsed_, true);
  if (isPlain || loadAndWrite(entry)) {
    KelSavedPlace& place = places[number];
    place.where = start;
    place.generation = KelObjGetSaveID(entry).generation; /* reading may have corrected it */
    place.kind = KelSavedPlace::atOffset;
  }
  request_.monitor->IncrementValue();
}

/* Returns false, and writes nothing, for an object that the new file does not need. */
bool KelSaver::loadAndWrite(KelIndirectEntry* entry) {
  KelLoadState before = entry->state;
  uint64_t source = entry->place;
  KelObjView view = KelObjResolve(KelObjFromEntry(entry), kelAny);
  bool isNeeded = view.type != kelNull && !(view.type == kelStream && isFileStructure(view.obj));
  if (isNeeded) {
    countFileData(view);
    KelWriteObject(writer_, view.obj, true);
  }
  forgetUnlessLoaded(entry, before, source);
  return isNeeded;
}

/* Raises tooComplex when the streams of the document's file overlap so much that a copy of each could fill
 * the disk. */
void KelSaver::countFileData(const KelObjView& view) {
  if (view.type != kelStream || !doc_->input) return;
  const KelStreamSource& source = static_cast<KelStreamRec*>(view.entry->record)->source;
  if (!source.file || source.file != doc_->file) return;
  fileData_ += source.length;
  if (fileData_ <= mostFileData_) return;
  mostFileData_ = 4 * doc_->input->Length();
  require(fileData_ <= mostFileData_, err::tooComplex);
}

/* Unloads an object that was loaded only to be written. `before` and `place` are the entry's state and
 * file offset before that load. */
void KelSaver::forgetUnlessLoaded(KelIndirectEntry* entry, KelLoadState before, uint64_t place) {
  if (places[KelObjGetSaveID(entry).number].loaded || entry->isModified()) return;
  if (before == kelAtOffset) {
    KelObjEntryForget(entry, kelAtOffset, place);
  } else if (entry->objStmNumber) {
    KelObjEntryForget(entry, kelInObjStm, 0);
  }
}

/* ---- Streams that the saver makes ---- */

uint32_t KelSaver::NewStreamNumber() {
  if (!spareNumbers_.empty()) {
    uint32_t number = spareNumbers_.back();
    spareNumbers_.pop_back();
    return number;
  }
  if (places.size() > limits::objectNumber) {
    const uint32_t number = KelDocTakeUnusedEntry(doc_)->number();
    KelDocGetLoadedEntry(doc_, number); /* now a null object, which an adoption replaces by the stream */
    return number;
  }
  places.emplace_back();
  return static_cast<uint32_t>(places.size() - 1);
}

void KelSaver::WriteOwnStream(uint32_t number, std::string_view entries, IOStm data) {
  KelSavedPlace& place = places[number];
  place.where = Here();
  place.generation = 0;
  place.kind = KelSavedPlace::ownStream;
  uint64_t length = data->Length();
  StmPrintf(*output_, "%u 0 obj<<", number);
  StmWriteCString(*output_, entries);
  StmPrintf(*output_, "/Length %U>>stream\n", length);
  require(IOStmCopyBytes(length, *data, output_.get()) == length, err::writeError);
  StmWriteCString(*output_, "\r\nendstream\rendobj\r");
}

Vector<uint32_t> KelSaver::CompressedNumbers() const {
  Vector<uint32_t> numbers;
  for (uint32_t number = 0; number < places.size(); ++number) {
    KelSavedPlace::Kind kind = places[number].kind;
    if (kind == KelSavedPlace::ownStream || kind == KelSavedPlace::inObjStm) numbers.push_back(number);
  }
  return numbers;
}

void KelSaver::KelSaveWriteCompressedObjects(const KelSaveGroup& group, uint32_t base) {
  KelSaveGroup members = {{}, group.collection};
  for (uint32_t number : group.members) {
    KelIndirectEntry* entry = KelDocGetLoadedEntry(doc_, number);
    if (entry->state == kelFree || places[entry->saveNumber].kind != KelSavedPlace::free) continue;
    bool isEncrypt = doc_->save->newEncrypt.indirect && doc_->save->newEncrypt.value == entry->id;
    if (!KelObjEntryIsCompressible(entry) || entry->saveGeneration || isEncrypt) continue;
    if (!isStreamOrNull(entry, parsed_)) members.members.push_back(number);
  }
  for (size_t first = 0; first < members.members.size(); first += objectStreamMembers) {
    size_t last = std::min(first + objectStreamMembers, members.members.size());
    uint32_t stream = NewStreamNumber();
    KelWriteObjectStream(stream, std::span(members.members).subspan(first, last - first), base);
    if (!base) base = stream;
  }
  if (!members.members.empty()) groups.push_back(std::move(members));
}

void KelSaver::KelWriteObjectStream(uint32_t stream, std::span<const uint32_t> members, uint32_t base) {
  KelObjStmBuilder builder(doc_);
  for (uint32_t index = 0; index < members.size(); ++index) {
    KelIndirectEntry* entry = KelDocGetLoadedEntry(doc_, members[index]);
    const uint32_t number = KelObjGetSaveID(entry).number;
    if (KelPeekForWriting(entry, parsed_)) {
      builder.add(number, parsed_.root.type,
                  [&](KelObjWriter& writer) { KelWriteUnloadedObject(writer, entry, parsed_, false); });
    } else {
      KelLoadState before = entry->state;
      uint64_t source = entry->place;
      KelObjView view = KelObjResolve(KelObjFromEntry(entry), kelAny);
      builder.add(number, view.type, [&](KelObjWriter& writer) { KelWriteObject(writer, view.obj, false); });
      forgetUnlessLoaded(entry, before, source);
    }
    KelSavedPlace& place = places[number];
    place.where = stream;
    place.index = index;
    place.generation = 0;
    place.kind = KelSavedPlace::inObjStm;
    request_.monitor->IncrementValue();
  }
  String entries = "/Type/ObjStm/N " + toString(members.size()) + "/First " + toString(builder.First());
  if (base) entries += "/Extends " + toString(base) + " 0 R";
  WriteOwnStream(stream, entries + "/Filter/FlateDecode", Encrypt(stream, builder.Finish()));
}

IOStm KelSaver::Encrypt(uint32_t number, IOStm data) {
  if (KelObjIsNullValue(doc_->save->newEncrypt)) return data;
  KelIndirectEntry entry;
  /* A stand-in entry with id 0, so that the stream is not mistaken for the document's object of that
   * number. */
  entry.id = KelMakeIDWord(doc_->slot, 0, true);
  entry.saveNumber = number;
  /* `number` is already the number in the file, so renumbering is switched off meanwhile. */
  auto newNumbers = std::exchange(doc_->save->newNumbers, std::nullopt);
  IOStm result = data;
  BXErrorCode code = attempt([&] {
    KelCryptScope scope(doc_, &entry, false);
    ScratchStm encrypted;
    IOStm cipher = KelStreamEncipher(doc_, kelNullObj, encrypted.Target(), true);
    if (cipher == encrypted.Target()) return;
    IOStmCopyBytes(toTheEnd, *data, cipher.get());
    cipher->Finish();
    result = encrypted.Read();
  });
  doc_->save->newNumbers = std::move(newNumbers);
  raiseIf(code);
  return result;
}

}  // namespace tovk
