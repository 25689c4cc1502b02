/* Update files: changed objects in a file of their own, with a cross-reference table. */
#include "objects/loading.h"
#include "objects/streams/stream.h"
#include "objects/syntax/parser.h"
#include "objects/xref/last_section.h"
#include "objects/xref/revisions.h"
#include "support/files/file_classes.h"
#include "support/limits.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* While the scope lasts, the document reads the update file. The update counts as the output of a save, so
 * that its objects are decrypted with the document's key (see KelDocDataIsPlain). The document's sections are
 * set aside, or one of them could be linked to an EOF record of the update, which ends with the scope. */
class UpdateScope {
 public:
  UpdateScope(KelDoc doc, IOStm update) : doc_(doc), save_(doc), input_(doc->input) {
    doc->input = save_.output = update;
    save_.newEncrypt = doc->encrypt;
    std::swap(doc->sections, sections_);
    std::swap(doc->eofRecords, eofRecords_);
    std::swap(doc->endstreams, endstreams_);
    /* References in the update may lead to the objects that the update adds. Afterwards `firstNewNumber`
     * keeps references in the document's own file from leading to them. */
    firstNewNumber_ = std::min(std::exchange(doc->firstNewNumber, UINT32_MAX), doc->indirect.size);
  }
  ~UpdateScope() { returnToDocument(); }

  /* The document reads its own file again. */
  void returnToDocument() {
    if (!input_) return;
    doc_->input = std::exchange(input_, nullptr);
    std::swap(doc_->sections, sections_);
    std::swap(doc_->eofRecords, eofRecords_);
    std::swap(doc_->endstreams, endstreams_);
    doc_->firstNewNumber = firstNewNumber_;
  }

 private:
  KelDoc doc_;
  KelRunningSave save_;
  IOStm input_;
  decltype(KelDocument::sections) sections_;
  decltype(KelDocument::eofRecords) eofRecords_;
  KnownEndstreams endstreams_;
  uint32_t firstNewNumber_;
};

/* Loads the objects that the update file's cross-reference sections list into the document; the newest
 * section wins. Loading cannot wait, since the update file is closed afterwards. */
class KelUpdateFileSource final : public KelXRefSink {
 public:
  KelUpdateFileSource(KelDoc doc, IOStm update)
      : doc_(doc), update_(std::move(update)), dataLeft_(update_->Length()) {}

  bool Subsection(uint32_t first, uint32_t count) override {
    require(rangeFits(first, count, limits::objectNumber + 1), err::badXrefEntry);
    KelDocEnsureIndirectBlocks(doc_, first + count);
    return true;
  }

  bool InUse(uint32_t number, uint64_t offset, uint16_t generation) override {
    require(number != 0, err::badXrefEntry);
    if (offset == 0) return Free(number, 0, kelLastGeneration);
    if (!seen_.insert(number).second) return true;
    KelIndirectEntry* entry = KelDocGetLoadedEntry(doc_, KelDocTranslateObjNum(doc_, number));
    KelObjEntryDiscardValue(entry);
    entry->generation = entry->saveGeneration = generation;
    entry->objStmNumber = 0;
    ObjParser parser(update_, offset);
    parser.token.acceptsLongNames = true; /* a document that was opened with `repair` can have them */
    KelObjEntryLoadFromParser(entry, parser, false);
    entry->state = kelLoaded;
    entry->flags |= kelEntryInUpdateFile;
    KelObjEntryMarkModified(entry);
    if (entry->type == kelStream) streams_.push_back(KelObjFromEntry(entry));
    return true;
  }

  bool Free(uint32_t number, uint32_t, uint16_t generation) override {
    if (!seen_.insert(number).second) return true;
    KelIndirectEntry* entry = KelDocGetLoadedEntry(doc_, KelDocTranslateObjNum(doc_, number));
    entry->generation = entry->saveGeneration = number ? generation : kelLastGeneration;
    KelDocFreeEntry(doc_, entry, true);
    KelObjEntryMarkModified(entry); /* the next update file must list it too */
    return true;
  }

  /* Copies the data of the streams out of the update file. Their dictionaries can refer to objects of the
   * document's own file, so that must be its input again. The total is limited to the length of the update:
   * overlapping streams could make a huge amount of data from a small file. */
  void takeData() {
    for (KelObj stream : streams_) {
      uint64_t length = static_cast<KelStreamRec*>(KelObjGetEntry(stream.value)->record)->source.length;
      require(length <= dataLeft_, err::badXrefEntry);
      dataLeft_ -= length;
      IOStm data = KelStreamGetDataStm(stream, KelStmModeDecryptedOwnData);
      KelStreamSetDataInternal(stream, data, -1, false, KelStreamDict(stream), kelNullObj, -1, false);
    }
  }

 private:
  KelDoc doc_;
  IOStm update_;
  uint64_t dataLeft_;
  HashSet<uint32_t> seen_;
  Vector<KelObj> streams_;
};

/* Whether the document's file is as it was when the update was made. The objects of an update fit no other
 * state of it. Not every program gives a changed file a new ID, and some files have none, so the last
 * cross-reference section must be where it was too. */
bool isMadeFor(KelDoc doc, ObjValue trailer) {
  const ObjValue base = trailer.Get("BaseXRef"), id = trailer.Get("ID");
  if (!base.IsNotNull()) return true; /* earlier versions of the library did not write it */
  const std::string_view changingID = id.IsNotNull() ? id.GetAt(1).AsString() : std::string_view();
  return base.AsUInt64() == KelDocLastXrefOffset(doc) && changingID == doc->changingID;
}

/* Whether the document's file already has the changes of the update. A program that was killed while it saved
 * them into that file did not empty the update file. */
bool isSaved(KelDoc doc) { return !doc->updateID.empty() && doc->changingID.starts_with(doc->updateID); }

/* Takes Root, Info and Encrypt from the update's trailer. Raises unless it has a Root, and has Encrypt
 * exactly when the document is encrypted. */
void takeTrailer(KelDoc doc, ObjValue trailer) {
  bool encrypted = !KelObjIsNull(doc->encrypt);
  require(trailer.Get("Root").Type() == kelReference && trailer.Get("Encrypt").IsNotNull() == encrypted,
          err::cannotRepair);
  KelDocEnsureIndirectBlocks(doc, trailer.Get("Size").AsUInt32());
  if (encrypted) doc->encrypt = MakeKelObj(doc, trailer.Get("Encrypt"), *doc->input);
  doc->root = MakeKelObj(doc, trailer.Get("Root"), *doc->input);
  doc->info = MakeKelObj(doc, trailer.Get("Info"), *doc->input);
}

void merge(KelDoc doc, uint64_t offset, UpdateScope& scope) {
  KelUpdateFileSource sink(doc, doc->input);
  Set<uint64_t> seen;
  for (bool newest = true; offset; newest = false) {
    require(seen.insert(offset).second, err::badXrefEntry);
    std::unique_ptr<KelXRefSection> section = KelXRefTableSectionNew(doc, offset, offset);
    if (newest) {
      const ObjValue trailer = section->trailer.value(), id = trailer.Get("UpdateID");
      if (id.IsNotNull()) doc->updateID = id.AsString().substr(0, kelUpdateIDSize);
      if (!isMadeFor(doc, trailer)) {
        require(isSaved(doc), err::fileChanged);
        return;
      }
      takeTrailer(doc, trailer);
    }
    section->Enumerate(sink);
    ObjValue previous = section->trailer.value().Get("Prev");
    offset = previous.IsNotNull() ? previous.AsUInt64() : 0;
  }
  scope.returnToDocument();
  sink.takeData();
}

/* Returns the offset of the newest cross-reference table in the update file; 0 when there is none. */
uint64_t findTable(KelDoc doc) {
  const KelXRefSection* last = KelDocFindLastXrefSection(doc);
  return last->IsStream() ? 0 : last->firstToken;
}

}  // namespace

BXBool KelDocReadUpdateFile(KelDoc doc, BXStm update) {
  char header[kelUpdateHeader.size()];
  IOStm source = BXStmToIOStm(update, true);
  if (source->Read(header, sizeof header) != sizeof header ||
      std::string_view(header, sizeof header) != kelUpdateHeader)
    return false;
  /* Copy to a temporary file, since the source stream may not be seekable. */
  File file =
      File::Open(TempPathName(nullptr), kBXFileRead | kBXFileWrite | kBXFileCreate | kBXFileTemporary);
  IOStm copy = BXFileWriteStmNew(file.Get());
  copy->Write(header, sizeof header);
  IOStmCopyBytes(toTheEnd, *source, copy.get());
  copy->Finish();

  UpdateScope scope(doc, BXFileReadStmNew(file.Get()));
  uint64_t table = 0;
  unlessDamaged([&] { table = findTable(doc); });
  if (!table) return false;
  merge(doc, table, scope);
  return true;
}

}  // namespace tovk
