/* Repair: a file whose cross-reference data is of no use still has its objects, each behind a label "5 0
 * obj".
 *
 * One pass finds the labels. Objects are read as they are met, which tells where their streams end: what
 * looks like a label inside a stream is none. When a number is defined again the later object counts, unless
 * it cannot be read. Then the object streams say what else there is, and the last trailer that leads to a
 * catalog says what the document is; without one, any catalog will do. */
#include <algorithm>

#include "objects/keyword_search.h"
#include "objects/open.h"
#include "objects/parser.h"
#include "support/atoms.h"
#include "support/files/error_codes.h"
#include "support/limits.h"

namespace tovk {
namespace {

class Repair {
 public:
  explicit Repair(KelDoc doc) : doc_(doc), input_(*doc->input), search_(input_), length_(input_.Length()) {}
  void run();

 private:
  /* Damage is passed over; an error of the file itself is not. */
  template <class F>
  bool succeeds(uint64_t offset, F&& read) {
    BXErrorCode code = attempt([&] {
      KelReadScope scope(doc_, *doc_->input, offset);
      read();
    });
    if (code == err::bytesNotReady || code == err::fileStopped || code == err::outOfMemory) BXRaise(code);
    return code == 0;
  }

  uint64_t readObject(const Keyword& label);
  uint64_t endOfStream(const ObjTree& stream);
  void readTable(uint64_t offset);

  void placeCompressed(uint32_t number, uint32_t objStmNumber, uint32_t index);
  void indexObjStm(uint32_t number);
  void indexXRefStream(uint64_t offset);

  struct Trailer {
    uint64_t offset;
    bool isStream;
  };
  bool readTrailer(Trailer trailer);
  void takeID();
  void takeEncryption();
  void takeRoot();
  bool isCatalog(KelObj root);

  KelDoc doc_;
  BXStmRec& input_;
  KeywordSearch search_;
  uint64_t length_;
  ObjTree tree_;
  Vector<Trailer> trailers_;
  Vector<uint32_t> objStms_;
  Vector<uint32_t> catalogs_;
};

void Repair::run() {
  doc_->lazy = {};
  for (Keyword keyword = search_.next(0); keyword.kind != Keyword::none;
       keyword = search_.next(keyword.end)) {
    switch (keyword.kind) {
      case Keyword::label:
        keyword.end = readObject(keyword);
        break;
      case Keyword::trailer:
        trailers_.push_back({keyword.end, false});
        break;
      case Keyword::table:
        readTable(keyword.end);
        break;
      default: /* the data of an object whose dictionary cannot be read */
        keyword.end = std::max(keyword.end, search_.findEnd("endstream", keyword.end));
    }
  }
  takeEncryption();
  for (uint32_t number : objStms_) {
    if (KelObjIsNullValue(doc_->encrypt)) succeeds(0, [&] { indexObjStm(number); });
  }
  takeRoot();
  doc_->trailerSize = doc_->indirect.size;
  KelRepairRebuildFreeList(doc_);
}

/* Answers where to go on. */
uint64_t Repair::readObject(const Keyword& label) {
  ObjParser parser(doc_->input, label.start);
  parser.noEndstreamFrom = &doc_->noEndstreamFrom;
  bool readable = succeeds(label.start, [&] { parser.ReadIndirectObject(tree_); });
  KelIndirectEntry* entry = KelDocGetOrAddEntry(doc_, label.number);
  if (!readable && entry->state == kelAtOffset) return label.end;
  entry->generation = entry->saveGeneration = label.generation;
  entry->place = label.start;
  entry->type = kelAny;
  entry->state = kelAtOffset;
  if (!readable) return label.end;
  if (tree_.root.type != kelDict && tree_.root.type != kelStream) return parser.Tell();
  ObjValue type = tree_.value().Get("Type");
  std::string_view name = type.Type() == kelName ? type.AsName() : "";
  if (tree_.root.type == kelDict) {
    if (name == "Catalog") catalogs_.push_back(label.number);
    return parser.Tell();
  }
  if (name == "ObjStm") objStms_.push_back(label.number);
  if (name == "XRef") trailers_.push_back({label.start, true});
  return endOfStream(tree_);
}

/* The end of a stream's data, and "endstream" with it. A Length is believed when the word stands there. */
uint64_t Repair::endOfStream(const ObjTree& stream) {
  ObjValue length = stream.value().Get("Length");
  if ((length.Type() == kelInteger || length.Type() == kelInteger64) && length.AsInt64() >= 0) {
    uint64_t size = length.AsUInt64();
    if (rangeFits(stream.dataOffset, size, length_)) {
      char text[16] = {};
      input_.SeekTo(stream.dataOffset + size);
      std::string_view after(text, input_.Read(text, sizeof text));
      size_t word = after.find("endstream");
      if (word != after.npos) return stream.dataOffset + size + word + 9;
    }
  }
  if (stream.dataOffset >= doc_->noEndstreamFrom) return stream.dataOffset;
  uint64_t end = search_.findEnd("endstream", stream.dataOffset);
  if (!end) doc_->noEndstreamFrom = stream.dataOffset;
  return end ? end : stream.dataOffset;
}

/* A table frees the objects that an update deleted: such a record has the object's next generation. All else
 * that a table says, the labels say better. */
void Repair::readTable(uint64_t offset) {
  ObjParser parser(doc_->input, offset);
  ObjParserToken first, count, place, generation, kind;
  auto next = [&](ObjParserToken& token) { return succeeds(offset, [&] { parser.NextToken(token); }); };
  while (next(first) && first.isCount() && next(count) && count.isCount()) {
    for (int64_t n = 0; n < count.integer; ++n) {
      bool complete =
          next(place) && place.isNumber() && next(generation) && generation.isCount() && next(kind);
      bool free = complete && kind.is("f");
      if (!free && !(complete && kind.is("n"))) return;
      int64_t number = first.integer + n;
      if (!free || number == 0 || number >= doc_->indirect.size) continue;
      KelIndirectEntry* entry = KelDocLookupIndirect(doc_, static_cast<uint32_t>(number));
      if (entry->state == kelAtOffset && generation.integer == entry->generation + 1) {
        entry->generation = entry->saveGeneration = static_cast<uint16_t>(generation.integer);
        KelDocFreeEntry(doc_, entry, true);
      }
    }
  }
}

/* An object of a stream counts unless its number was defined behind that stream. */
void Repair::placeCompressed(uint32_t number, uint32_t objStmNumber, uint32_t index) {
  if (number == 0 || number > limits::objectNumber || objStmNumber >= doc_->indirect.size) return;
  const KelIndirectEntry* objStm = KelDocLookupIndirect(doc_, objStmNumber);
  if (objStm->state != kelAtOffset) return;
  KelIndirectEntry* entry = KelDocGetOrAddEntry(doc_, number);
  uint64_t defined = entry->state == kelInObjStm   ? KelDocLookupIndirect(doc_, entry->objStmNumber)->place
                     : entry->state == kelAtOffset ? entry->place
                                                   : 0;
  if (defined > objStm->place || entry == objStm) return;
  entry->generation = entry->saveGeneration = 0;
  entry->objStmNumber = objStmNumber;
  entry->objStmIndex = index;
  entry->state = kelInObjStm;
}

/* The pairs of number and offset at the beginning of an object stream. */
void Repair::indexObjStm(uint32_t number) {
  ObjParser(doc_->input, KelDocLookupIndirect(doc_, number)->place).ReadIndirectObject(tree_);
  uint32_t count = tree_.value().Get("N").AsUInt32();
  ObjParser pairs(KelOpenParsedStream(doc_, tree_));
  ObjParserToken object, offset;
  for (uint32_t index = 0; index < count; ++index) {
    pairs.NextToken(object);
    pairs.NextToken(offset);
    if (!object.isCount() || !offset.isCount()) return;
    placeCompressed(static_cast<uint32_t>(object.integer), number, index);
  }
}

/* Where the records of compressed objects lie in the clear, although the objects do not. */
void Repair::indexXRefStream(uint64_t offset) {
  class Sink final : public KelXRefSink {
   public:
    explicit Sink(Repair& repair) : repair_(repair) {}
    bool Compressed(uint32_t number, uint32_t objStmNumber, uint32_t index) override {
      repair_.placeCompressed(number, objStmNumber, index);
      return true;
    }
    bool OtherType(uint32_t, const KelXRefEntry&) override { return true; }

   private:
    Repair& repair_;
  } sink(*this);
  KelXRefStreamSectionNew(doc_, offset, offset)->Enumerate(sink);
}

/* ---- Trailers ---- */

bool Repair::readTrailer(Trailer trailer) {
  return succeeds(trailer.offset, [&] {
    ObjParser parser(doc_->input, trailer.offset);
    trailer.isStream ? parser.ReadIndirectObject(tree_) : parser.ReadObject(tree_);
    require(tree_.root.type == kelDict || tree_.root.type == kelStream, err::parsedNoDict);
  });
}

/* What follows from the ID in a trailer: an array of two strings, as it should be, or a reference to one. */
void Repair::takeID() {
  ObjValue id = tree_.value().Get("ID");
  if (!id.IsNotNull() || KelDocSetIDFromParsed(doc_, id)) return;
  succeeds(0, [&] { KelDocSetIDFromObj(doc_, MakeKelObj(doc_, id, input_)); });
}

/* The last trailer that knows of an encryption: either all of a file is encrypted, or nothing. */
void Repair::takeEncryption() {
  auto encrypted = [&](Trailer trailer) {
    return readTrailer(trailer) && tree_.value().Get("Encrypt").IsNotNull();
  };
  if (std::find_if(trailers_.rbegin(), trailers_.rend(), encrypted) == trailers_.rend()) return;
  doc_->encrypt = MakeKelObj(doc_, tree_.value().Get("Encrypt"), input_);
  takeID();
  for (Trailer trailer : trailers_) {
    if (trailer.isStream) succeeds(trailer.offset, [&] { indexXRefStream(trailer.offset); });
  }
}

bool Repair::isCatalog(KelObj root) {
  bool is = false;
  succeeds(0, [&] {
    if (!root.indirect) return;
    bool encrypted = !KelObjIsNullValue(doc_->encrypt);
    is = encrypted && KelDocGetLoadedEntry(doc_, root.value & kelNumberMask)->state == kelInObjStm;
    if (is || KelObjGetType(root) != KelTypeDict) return;
    KelObj type = KelDictGet(root, atoms::Type);
    is = KelObjIsNull(type) || (KelObjGetType(type) == KelTypeName && KelNameValue(type) == atoms::Catalog);
  });
  return is;
}

void Repair::takeRoot() {
  for (size_t n = trailers_.size(); n-- > 0;) {
    if (!readTrailer(trailers_[n])) continue;
    KelObj root = MakeKelObj(doc_, tree_.value().Get("Root"), input_);
    if (!isCatalog(root)) continue;
    doc_->root = root;
    doc_->info = MakeKelObj(doc_, tree_.value().Get("Info"), input_);
    if (KelObjIsNullValue(doc_->encrypt)) takeID();
    return;
  }
  require(!catalogs_.empty(), err::cannotRepair);
  doc_->root = KelObjFromEntry(KelDocLookupIndirect(doc_, catalogs_.back()));
}

}  // namespace

void KelDocRepair(KelDoc doc) { Repair(doc).run(); }

/* Only numbers that were looked up have entries. The others need none. */
void KelRepairRebuildFreeList(KelDoc doc) {
  KelIndirectEntry* first = KelDocLookupIndirect(doc, 0);
  first->state = kelFree;
  first->flags |= kelEntryModified;
  first->nextFree = 0;
  uint32_t next = 0;
  auto& table = doc->indirect;
  for (size_t block = table.blocks.size(); block-- > 0;) {
    auto& entries = table.blocks[block].entries;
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
