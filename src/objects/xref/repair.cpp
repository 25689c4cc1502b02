/* Repair: rebuilds the table and the trailer of a file whose cross-reference data is unusable.
 *
 * The labels in the file locate the objects, and the object streams add their members. The last trailer
 * that leads to a catalog defines the document; without one, any catalog will do.
 *
 * The object streams of an encrypted file cannot be read before its key is known. Such a file is repaired
 * twice: first as far as its encryption dictionary and identifier, which lead to the key, then with it. */
#include <algorithm>

#include "objects/document.h"
#include "objects/loading.h"
#include "objects/streams/object_stream.h"
#include "objects/streams/stream.h"
#include "objects/syntax/keyword_search.h"
#include "objects/syntax/parser.h"
#include "objects/syntax/peek.h"
#include "objects/type_tests.h"
#include "objects/xref/file_scan.h"
#include "objects/xref/lost_pages.h"
#include "objects/xref/open.h"
#include "support/atoms.h"
#include "support/limits.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* Enters an object in the document's table, at the file offset and with the generation of its label. */
void KelRepairSetEntryAt(KelDoc doc, uint32_t number, const KelLabel& label) {
  KelIndirectEntry* entry = KelDocGetOrAddEntry(doc, number);
  entry->generation = entry->saveGeneration = label.generation;
  entry->place = label.offset;
  entry->state = kelAtOffset;
}

class Repair {
 public:
  Repair(KelDoc doc, KelFileScan found, bool hasKey)
      : doc_(doc),
        input_(*doc->input),
        found_(std::move(found)),
        hasTables_(!std::ranges::all_of(found_.trailers, &KelFileScan::Trailer::isStream)),
        hasKey_(hasKey) {}
  void run();

 private:
  bool isEncrypted() const { return !KelObjIsNullValue(doc_->encrypt); }
  bool isLocked() const { return isEncrypted() && !hasKey_; }

  void placeCompressed(uint32_t number, uint32_t objStmNumber, uint32_t index);
  void placeAlone(uint32_t number, uint64_t offset, uint64_t section);
  void indexObjStm(uint32_t number);
  void indexXRefStream(uint64_t offset);
  void dropDeleted();

  bool readTrailer(KelFileScan::Trailer trailer);
  bool readBrokenTrailer(uint64_t offset);
  void takeID();
  void takeAnyID();
  void searchID();
  size_t plainStreams();
  void takeEncryption();
  bool isCatalog(KelObj root);
  bool takeRoot();
  bool findRoot();
  bool isInfo(KelObj obj);
  void findInfo();
  bool takeTrailer();

  KelDoc doc_;
  BXStmRec& input_;
  KelFileScan found_;
  const bool hasTables_; /* some cross-reference sections are no streams */
  const bool hasKey_;    /* the document has the key of its encryption, if it needs one */
  ObjTree tree_;
  /* The numbers that cross-reference streams list as free -> the last such stream's offset, and the number's
   * next generation. */
  HashMap<uint32_t, KelLabel> freed_;
  /* How many more members of object streams may be indexed. The total is limited, since streams may
   * overlap. */
  uint32_t pairsLeft_ = limits::objectNumber;
};

void Repair::run() {
  doc_->lazy = {};
  for (const auto& [number, label] : found_.objects) KelRepairSetEntryAt(doc_, number, label);
  takeEncryption();
  if (isEncrypted()) doc_->labels = found_.objects; /* to read objects again when a key is set */
  if (!isLocked()) {
    for (uint32_t number : found_.objStms)
      KelTryToRead(doc_, found_.objects[number].offset, [&] { indexObjStm(number); });
  }
  for (auto& trailer : found_.trailers) {
    if (trailer.isStream) KelTryToRead(doc_, trailer.offset, [&] { indexXRefStream(trailer.offset); });
  }
  dropDeleted();
  const bool isUnfinished = isLocked() && !found_.objStms.empty();
  const bool hasRoot = takeRoot() || findRoot() || takeTrailer();
  const bool hasPages = doc_->pdDoc && !isLocked() && restorePageTree(doc_);
  require(hasRoot || hasPages || isUnfinished, err::cannotRepair);
  if (KelObjIsNullValue(doc_->info)) findInfo();
  if (isUnfinished) doc_->unfinishedRepair = std::move(found_);
  doc_->trailerSize = doc_->indirect.size;
  KelRepairRebuildFreeList(doc_);
}

/* ---- Objects ---- */

/* Records that object `number` is in an object stream, unless the file defines that number again after the
 * stream, or it is the encryption dictionary, which must be readable without a key. */
void Repair::placeCompressed(uint32_t number, uint32_t objStmNumber, uint32_t index) {
  auto objStm = found_.objects.find(objStmNumber), object = found_.objects.find(number);
  if (number == 0 || number > limits::objectNumber || objStm == found_.objects.end()) return;
  uint64_t place = objStm->second.offset;
  if (object != found_.objects.end() && object->second.offset >= place) return;
  KelIndirectEntry* entry = KelDocGetOrAddEntry(doc_, number);
  if (entry->state == kelInObjStm && found_.objects[entry->objStmNumber].offset > place) return;
  if (entry->id == doc_->encrypt.value) return;
  KelObjEntryDiscardValue(entry); /* a reference to the object may have been followed already */
  entry->type = kelAny;
  entry->generation = entry->saveGeneration = 0;
  entry->objStmNumber = objStmNumber;
  entry->objStmIndex = index;
  entry->state = kelInObjStm;
}

/* For an object that the cross-reference stream at the offset `section` has on its own, at `offset`. Some
 * programs keep an old object stream in a new file, which then seems to have the object too. */
void Repair::placeAlone(uint32_t number, uint64_t offset, uint64_t section) {
  if (number >= doc_->indirect.size) return;
  const KelIndirectEntry* entry = KelDocLookupIndirect(doc_, number);
  if (entry->state != kelInObjStm || found_.objects[entry->objStmNumber].offset > section) return;
  const auto label = found_.objects.find(number);
  if (label != found_.objects.end() && label->second.offset == offset)
    KelRepairSetEntryAt(doc_, number, label->second);
}

/* Enters the members of an object stream in the table, from the pairs of number and offset at its
 * beginning. */
void Repair::indexObjStm(uint32_t number) {
  ObjParser parser(doc_->input, found_.objects[number].offset);
  ObjParserReadIndirectObject(parser, tree_);
  uint32_t count = tree_.value().Get("N").AsUInt32();
  ObjParser pairs(isEncrypted() ? KelStreamGetDataStm(KelDocGetObjByID(doc_, static_cast<int32_t>(number)),
                                                      KelStmModeDecodedOwnData)
                                : KelOpenParsedStream(doc_, tree_));
  /* Without filters, these are the bytes of the file itself, whose other readers need them all. */
  if (pairs.stream != doc_->input) pairs.stream->mostBytes = KelDocLimit(doc_, limits::contentBytes);
  ObjParserToken object, offset;
  for (uint32_t index = 0; index < count && pairsLeft_ > 0; ++index, --pairsLeft_) {
    ObjParserNextToken(pairs, object);
    ObjParserNextToken(pairs, offset);
    if (!object.isCount() || !offset.isCount()) return;
    placeCompressed(static_cast<uint32_t>(object.integer), number, index);
  }
}

/* Cross-reference streams tell which objects were deleted or taken out of object streams. In an encrypted
 * file they also tell the members of the object streams, which cannot be read yet. A damaged stream may list
 * an object as free by mistake; if its dictionary is wrong, unknown types show that. */
void Repair::indexXRefStream(uint64_t offset) {
  const auto section = KelXRefStreamSectionNew(doc_, offset, offset);
  class Sink final : public KelXRefSink {
   public:
    Sink(Repair& repair, const KelXRefSection& section)
        : damaged(section.damaged), repair_(repair), section_(section.offset) {}
    bool InUse(uint32_t number, uint64_t place, uint16_t) override {
      repair_.placeAlone(number, place, section_);
      return true;
    }
    bool Free(uint32_t number, uint32_t, uint16_t generation) override {
      freed.emplace_back(number, KelLabel{section_, generation});
      return true;
    }
    bool Compressed(uint32_t number, uint32_t objStmNumber, uint32_t index) override {
      if (repair_.isLocked()) repair_.placeCompressed(number, objStmNumber, index);
      return true;
    }
    bool OtherType(uint32_t, const KelXRefEntry&) override { return damaged = true; }

    bool damaged;
    Vector<std::pair<uint32_t, KelLabel>> freed;

   private:
    Repair& repair_;
    uint64_t section_;
  } sink(*this, *section);
  section->Enumerate(sink);
  /* The XRefStm of a hybrid file may list as free what the table beside it has in use. It has no Prev, unlike
   * an update. */
  const bool isBesideTable = hasTables_ && !section->trailer.value().Get("Prev").IsNotNull();
  if (sink.damaged || isBesideTable) return;
  for (const auto& [number, label] : sink.freed) freed_[number] = label;
}

/* Frees the objects that an update deleted: a later section lists them as free, with the next generation. In
 * a cross-reference stream that may also be the last one; in a table, this only hides a member of an object
 * stream from old readers. The scan has dropped the other objects that tables list as free. */
void Repair::dropDeleted() {
  auto drop = [&](uint32_t number, const KelLabel& record, bool isInTable) {
    if (number == 0 || number >= doc_->indirect.size) return;
    KelIndirectEntry* entry = KelDocLookupIndirect(doc_, number);
    if (entry->state != kelInObjStm && (isInTable || entry->state != kelAtOffset)) return;
    const uint64_t place =
        entry->state == kelAtOffset ? entry->place : found_.objects[entry->objStmNumber].offset;
    const bool isDeleted =
        record.generation == entry->generation + 1 || (!isInTable && record.generation == kelLastGeneration);
    if (place > record.offset || !isDeleted) return;
    KelDocFreeEntry(doc_, entry, true);
    entry->generation = entry->saveGeneration = record.generation;
  };
  for (const auto& [number, record] : found_.freed) drop(number, record, true);
  for (const auto& [number, record] : freed_) drop(number, record, false);
}

/* ---- Trailers ---- */

bool Repair::readTrailer(KelFileScan::Trailer trailer) {
  BXErrorCode code = KelTryToRead(doc_, trailer.offset, [&] {
    ObjParser parser(doc_->input, trailer.offset);
    if (trailer.isStream) {
      ObjParserReadIndirectObject(parser, tree_);
    } else {
      ObjParserReadObject(parser, tree_);
    }
    require(tree_.root.type == kelDict || tree_.root.type == kelStream, err::parsedNoDict);
  });
  return !code || (!trailer.isStream && readBrokenTrailer(trailer.offset));
}

/* Parses a truncated trailer dictionary into `tree_`, keeping the entries that are complete, and the first
 * string of the ID. */
bool Repair::readBrokenTrailer(uint64_t offset) {
  constexpr uint64_t longest = 0x10000;
  uint64_t end = offset;
  std::string_view closing;
  KelTryToRead(doc_, offset, [&] {
    ObjParser parser(doc_->input, offset);
    ObjParserToken token;
    auto next = [&]() -> ObjParserToken& {
      ObjParserNextToken(parser, token);
      return token;
    };
    auto keep = [&](std::string_view brackets) {
      end = ObjParserTell(parser);
      closing = brackets;
    };
    require(next().is("<<"), err::parsedNoDict);
    while (next().text.starts_with('/')) {
      const uint64_t value = ObjParserTell(parser);
      if (token.is("/ID") && next().is("[") && next().type == KelTokenString) keep("]>>");
      ObjParserSeek(parser, value);
      ObjParserReadObject(parser, tree_, true);
      keep(">>");
    }
  });
  if (end == offset || end - offset > longest) return false;
  String text(static_cast<size_t>(end - offset), ' ');
  input_.SeekTo(offset);
  input_.Read(text.data(), text.size());
  text += closing;
  ObjParser parser(BXMemReadStmNew(text.data(), text.size()));
  return !unlessDamaged([&] { ObjParserReadObject(parser, tree_); });
}

/* Sets the document's ID from the trailer in `tree_`. It should be an array of two strings; a reference to
 * one is accepted, and so is an array that breaks off after its first string, on which the encryption
 * depends. */
void Repair::takeID() {
  ObjValue id = tree_.value().Get("ID");
  if (!id.IsNotNull() || KelDocSetIDFromParsed(doc_, id)) return;
  if (id.Type() == kelArray && id.Count() == 1 && id.GetAt(0).Type() == kelString)
    return KelDocSetIDStrings(doc_, id.GetAt(0).AsString(), id.GetAt(0).AsString());
  KelTryToRead(doc_, kelCountedElsewhere, [&] { KelDocSetIDFromObj(doc_, MakeKelObj(doc_, id, input_)); });
}

/* For a trailer without an ID: takes that of another one. In a linearized file, only the first may have it.
 */
void Repair::takeAnyID() {
  auto& trailers = found_.trailers;
  for (auto trailer = trailers.rbegin(); trailer != trailers.rend() && doc_->permanentID.empty(); ++trailer)
    if (readTrailer(*trailer)) takeID();
}

/* For an encrypted file without a readable trailer: takes the last pair of strings with the key ID. It may be
 * in a cross-reference stream whose label or end is lost. The search goes on behind each value, since a
 * hostile file has thousands inside each other. */
void Repair::searchID() {
  KeywordSearch search(input_);
  for (uint64_t place = 0; (place = search.findEnd("/ID", place)) != 0;) {
    KelTryToRead(doc_, place, [&] {
      ObjParser parser(doc_->input, place);
      ObjParserReadObject(parser, tree_);
      KelDocSetIDFromParsed(doc_, tree_.value());
      place = ObjParserTell(parser);
    });
  }
}

/* How many of the Flate streams begin with a valid zlib header. Random bytes do so now and then, and so does
 * metadata that is not encrypted. */
size_t Repair::plainStreams() {
  size_t valid = 0;
  for (uint64_t place : found_.deflated) {
    input_.SeekTo(place);
    const int first = input_.GetByte();
    valid += isZlibHeader(first, input_.GetByte());
  }
  return valid;
}

/* Sets the document's encryption dictionary from the last trailer that has Encrypt. When no trailer
 * survives, or that entry is lost or dangles, takes the last dictionary that the scan recognized by its keys.
 * Raises cannotRepair if an encrypted file has no such dictionary, or lacks the ID that the Standard handler
 * needs. */
void Repair::takeEncryption() {
  bool anyTrailer = false;
  auto encrypted = [&](auto& trailer) {
    if (!readTrailer(trailer)) return false;
    anyTrailer |= tree_.value().Get("Root").IsNotNull();
    return tree_.value().Get("Encrypt").IsNotNull();
  };
  auto& trailers = found_.trailers;
  bool known = std::find_if(trailers.rbegin(), trailers.rend(), encrypted) != trailers.rend();
  if (known) {
    takeID();
    doc_->encrypt = MakeKelObj(doc_, tree_.value().Get("Encrypt"), input_);
    takeAnyID();
    known = !KelObjIsNullInFile(doc_->encrypt); /* null is as good as no entry */
    if (isDict(doc_->encrypt)) return;
  }
  /* Trailer and dictionary contradict each other, or nothing is known. Then the data decides. A single stream
   * proves nothing without a dictionary. */
  const bool hasDict = !found_.encryptDicts.empty();
  const size_t streams = found_.deflated.size();
  const bool looksPlain = 2 * plainStreams() >= streams;
  const bool isPlain = known                   ? !hasDict && streams > 0 && looksPlain
                       : anyTrailer != hasDict ? anyTrailer
                                               : looksPlain || (!hasDict && streams == 1);
  if (isPlain) {
    doc_->encrypt = kelNullObj;
    return;
  }
  require(hasDict, err::cannotRepair);
  takeAnyID();
  if (doc_->permanentID.empty()) searchID();
  doc_->encrypt = KelObjFromEntry(KelDocLookupIndirect(doc_, found_.encryptDicts.back()));
  KelObj handler = KelDictGet(doc_->encrypt, atoms::Filter);
  require(!doc_->permanentID.empty() || KelNameGetString(handler) != "Standard", err::cannotRepair);
}

/* Whether `root` is a catalog, judged by its Type or its Pages entry. An object in an encrypted object
 * stream cannot be read yet, and is accepted. */
bool Repair::isCatalog(KelObj root) {
  bool is = false;
  KelTryToRead(doc_, kelCountedElsewhere, [&] {
    if (!root.indirect) return;
    is = !hasKey_ && KelObjNeedsKey(doc_, root);
    if (is || !isDict(root)) return;
    is = isName(KelDictGet(root, atoms::Type), atoms::Catalog) || isDict(KelDictGet(root, atoms::Pages));
  });
  return is;
}

/* Takes the entries of the last trailer whose Root is a catalog. */
bool Repair::takeRoot() {
  for (auto trailer = found_.trailers.rbegin(); trailer != found_.trailers.rend(); ++trailer) {
    if (!readTrailer(*trailer)) continue;
    KelObj root = MakeKelObj(doc_, tree_.value().Get("Root"), input_);
    if (!isCatalog(root)) continue;
    doc_->root = root;
    doc_->info = MakeKelObj(doc_, tree_.value().Get("Info"), input_);
    if (!isEncrypted()) {
      takeID();
      takeAnyID();
    }
    /* The file may break off in this trailer, before or within its Info. Then that of an older trailer
     * counts, unless the scan saw an information dictionary: findInfo() takes that one. */
    const bool breaksOff = trailer->offset > found_.lastStartxref;
    auto hasInfo = [&] { return doc_->info.indirect || isDict(doc_->info); };
    if (breaksOff && !hasInfo()) doc_->info = kelNullObj; /* the number of a reference, perhaps */
    while (breaksOff && !hasInfo() && found_.infos.empty() && ++trailer != found_.trailers.rend())
      if (readTrailer(*trailer)) doc_->info = MakeKelObj(doc_, tree_.value().Get("Info"), input_);
    return true;
  }
  return false;
}

/* Takes Root and Info from the last trailer that has them, for files that have a trailer but no catalog. */
bool Repair::takeTrailer() {
  auto hasRoot = [&](auto& trailer) { return readTrailer(trailer) && tree_.value().Get("Root").IsNotNull(); };
  auto& trailers = found_.trailers;
  if (std::find_if(trailers.rbegin(), trailers.rend(), hasRoot) == trailers.rend()) return false;
  doc_->root = MakeKelObj(doc_, tree_.value().Get("Root"), input_);
  doc_->info = MakeKelObj(doc_, tree_.value().Get("Info"), input_);
  return true;
}

/* Finds a catalog in a file that has lost its trailer: the last one that the scan saw, or else one in an
 * object stream. */
bool Repair::findRoot() {
  if (!found_.catalogs.empty()) {
    doc_->root = KelObjFromEntry(KelDocLookupIndirect(doc_, found_.catalogs.back()));
    return true;
  }
  Set<uint32_t> unreadable;
  return !isLocked() && !KelDocForEachIndirect(doc_, 1, [&](KelIndirectEntry* entry) {
    if (!entry->objStmNumber || unreadable.count(entry->objStmNumber)) return true;
    doc_->root = KelObjFromEntry(entry);
    if (isCatalog(doc_->root)) return false;
    if (!entry->isLoaded()) unreadable.insert(entry->objStmNumber);
    doc_->root = kelNullObj;
    return true;
  });
}

/* Whether an object is an information dictionary, judged by its Producer. */
bool Repair::isInfo(KelObj obj) {
  bool is = false;
  KelTryToRead(doc_, kelCountedElsewhere, [&] {
    is = KelObjMayHaveKey(obj, "Producer") && isDict(obj) && isString(KelDictGetKeyString(obj, "Producer")) &&
         KelObjIsNullValue(KelDictGet(obj, atoms::Type));
  });
  return is;
}

/* Finds the information dictionary of a file that has lost its trailer: the last one that the scan saw, or
 * else one in an object stream. */
void Repair::findInfo() {
  if (!found_.infos.empty()) {
    doc_->info = KelObjFromEntry(KelDocLookupIndirect(doc_, found_.infos.back()));
    return;
  }
  if (isLocked()) return;
  KelDocForEachIndirect(doc_, 1, [&](KelIndirectEntry* entry) {
    const KelObj obj = KelObjFromEntry(entry);
    const bool isFound = entry->objStmNumber && isInfo(obj);
    if (isFound) doc_->info = obj;
    return !isFound;
  });
}

}  // namespace

void KelDocRepair(KelDoc doc) { Repair(doc, KelScanFile(doc), false).run(); }

void KelDocFinishRepair(KelDoc doc) {
  if (!doc->unfinishedRepair) return;
  KelFileScan found = std::move(*doc->unfinishedRepair);
  KelCryptFilters crypt = std::move(doc->crypt);
  KelDocReinit(doc);
  doc->crypt = std::move(crypt);
  Repair(doc, std::move(found), true).run();
}

/* Links only the entries that exist: blocks of the table that were never looked up are empty. */
void KelRepairRebuildFreeList(KelDoc doc) {
  KelIndirectEntry* first = KelDocLookupIndirect(doc, 0);
  first->state = kelFree;
  first->flags |= kelEntryModified;
  uint32_t next = 0;
  auto& blocks = doc->indirect.blocks;
  for (size_t block = blocks.size(); block-- > 0;) {
    auto& entries = blocks[block].entries;
    for (size_t n = entries.size(); n-- > 0;) {
      KelIndirectEntry& entry = entries[n];
      if (&entry == first || entry.state != kelFree) continue;
      entry.flags |= kelEntryModified;
      entry.nextFree = std::exchange(next, entry.number());
    }
  }
  first->nextFree = next;
}

}  // namespace tovk
