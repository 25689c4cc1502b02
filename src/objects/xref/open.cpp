#include "objects/xref/open.h"

#include <algorithm>

#include "objects/loading.h"
#include "objects/syntax/parser.h"
#include "objects/syntax/peek.h"
#include "objects/type_tests.h"
#include "objects/xref/header.h"
#include "objects/xref/last_section.h"
#include "objects/xref/lost_pages.h"
#include "support/atoms.h"
#include "support/files/error_codes.h"
#include "support/files/file.h"
#include "support/limits.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* ---- The chain of sections ---- */

uint64_t previousOffset(const KelXRefSection& section) {
  const ObjValue previous = section.trailer.value().Get("Prev");
  return previous.IsNotNull() ? previous.AsUInt64() : 0;
}

/* The file offset of the last section before an update; 0 when `section` is no update. `previous` may be
 * null. The first section of a linearized file precedes the main one, which it names. */
uint64_t updatedRevision(const KelXRefSection& section, const KelXRefSection* previous) {
  const bool isUpdate = previous && previous->offset < section.offset;
  return isUpdate ? std::max(previous->offset, previousOffset(*previous)) : 0;
}

/* Fills the table from a section, and makes room for numbers beyond the Size of the trailer. */
class GrowingSink final : public KelDocTableSink {
 public:
  GrowingSink(KelDoc doc, uint64_t revision) : KelDocTableSink(doc, revision), doc_(doc) {}
  bool Subsection(uint32_t first, uint32_t count) override {
    require(rangeFits(first, count, limits::objectNumber + 1), err::badXrefEntry);
    KelDocEnsureIndirectBlocks(doc_, first + count);
    entries += count;
    return true;
  }

  uint64_t entries = 0; /* the total of all subsections */

 private:
  KelDoc doc_;
};

void fillTable(KelXRefSection& section, uint64_t revision) {
  GrowingSink sink(section.doc, revision);
  section.Enumerate(sink);
}

/* Collects the numbers that a section lists as in use. */
class InUseCollector final : public KelXRefSink {
 public:
  bool InUse(uint32_t number, uint64_t offset, uint16_t) override {
    if (offset != 0) numbers.insert(number);
    return true;
  }
  HashSet<uint32_t> numbers;
};

/* Passes the entries on to the sink `next`, except those whose object numbers are in `excluded`. */
class ExcludingSink final : public KelXRefSink {
 public:
  ExcludingSink(KelXRefSink& next, const HashSet<uint32_t>& excluded) : next_(next), excluded_(excluded) {}
  bool InUse(uint32_t number, uint64_t offset, uint16_t generation) override {
    return excluded_.contains(number) || next_.InUse(number, offset, generation);
  }
  bool Free(uint32_t number, uint32_t nextFree, uint16_t generation) override {
    return excluded_.contains(number) || next_.Free(number, nextFree, generation);
  }
  bool Compressed(uint32_t number, uint32_t objStmNumber, uint32_t index) override {
    return excluded_.contains(number) || next_.Compressed(number, objStmNumber, index);
  }
  bool OtherType(uint32_t number, const KelXRefEntry& entry) override {
    return excluded_.contains(number) || next_.OtherType(number, entry);
  }
  bool Subsection(uint32_t first, uint32_t count) override { return next_.Subsection(first, count); }
  bool Trailer(const ObjTree& trailer) override { return next_.Trailer(trailer); }

 private:
  KelXRefSink& next_;
  const HashSet<uint32_t>& excluded_;
};

/* Enumerates the XRefStm of a hybrid file's table, without the objects that the table lists as in use.
 * Call this before enumerating the table: a sink keeps the first entry for each number, and the table
 * marks these objects as free. */
bool enumerateHidden(KelXRefSection& table, KelXRefSink& sink) {
  KelXRefSection* stream = KelXRefSectionBeside(table);
  if (!stream) return true;
  InUseCollector inUse;
  table.Enumerate(inUse);
  ExcludingSink hidden(sink, inUse.numbers);
  return stream->Enumerate(hidden);
}

/* If the section is the table of a hybrid file, enters the objects that only its XRefStm lists. Returns the
 * number of entries in that stream. */
uint64_t LoadXRefStm(KelXRefSection& section, uint64_t revision) {
  if (KelXRefSectionBeside(section)) section.doc->partialCompression = true;
  GrowingSink sink(section.doc, revision);
  enumerateHidden(section, sink);
  return sink.entries;
}

KelXRefSection* previousSection(KelXRefSection& section) {
  const uint64_t offset = previousOffset(section);
  return offset ? section.previous = KelDocGetXrefSection(section.doc, offset) : nullptr;
}

/* Reads the cross-reference sections from `section` back to the oldest. If the oldest is a single
 * subsection that starts at object 0, its records are left to be read on demand. */
void LoadChain(KelXRefSection* section) {
  KelDoc doc = section->doc;
  Set<const KelXRefSection*> seen;
  uint64_t hidden = 0; /* limited, since all tables may name the same stream */
  while (section) {
    require(seen.insert(section).second, err::badXrefStream);
    /* A linearized file's main section is installed already, so Prev of its first-page section is not
     * followed. */
    bool isFirstPage = section == doc->firstPageSection;
    KelXRefSection* previous = isFirstPage ? nullptr : previousSection(*section);
    const uint64_t revision = updatedRevision(*section, previous);
    hidden += LoadXRefStm(*section, revision);
    require(hidden <= limits::hiddenEntries, err::badXrefStream);
    if (!previous && !isFirstPage && section->subsections == 1 && section->firstNumber == 0) {
      return section->InstallAsTable();
    }
    fillTable(*section, revision);
    section = previous;
  }
}

/* ---- What the trailer says ---- */

void takeRoots(KelDoc doc, ObjValue trailer) {
  doc->encrypt = MakeKelObj(doc, trailer.Get("Encrypt"), *doc->input);
  doc->root = MakeKelObj(doc, trailer.Get("Root"), *doc->input);
  doc->info = MakeKelObj(doc, trailer.Get("Info"), *doc->input);
}

uint32_t trailerSize(KelXRefSection* section) {
  uint32_t size = section->trailer.value().Get("Size").AsUInt32();
  require(size <= limits::objectNumber + 1, err::badXrefEntry);
  return size;
}

void takeNewest(KelDoc doc, KelXRefSection* section) {
  doc->newestSection = section;
  doc->newestPosition = section->firstToken;
  doc->fullCompression = section->IsStream();
  doc->trailerSize = trailerSize(section);
  KelDocEnsureIndirectBlocks(doc, doc->trailerSize);
}

/* Raises if the table that is read on demand begins with the record of object 1, and object 1 has another
 * one: all records are then those of the next objects. */
void checkObject0(KelDoc doc) {
  if (doc->firstPageSection || doc->lazy.count == 0) return; /* the table may not have arrived yet */
  auto leadsTo1 = [&](uint32_t number) {
    KelXRefEntry entry = {};
    if (number < doc->lazy.count) unlessDamaged([&] { entry = KelDocReadLazyEntry(doc, number); });
    return entry.type == 1 && KelDocNumberAt(doc, entry.second) == 1;
  };
  require(!leadsTo1(0) || leadsTo1(1), err::needsRepair);
}

/* Raises unless the catalog and the root of the page tree can be loaded as dictionaries. Objects in the
 * object streams of an encrypted file are not checked, since there is no key yet. Only the file of a PDDoc
 * must have pages. */
void checkCatalog(KelDoc doc) {
  require(doc->root.indirect, err::needsRepair);
  if (KelObjNeedsKey(doc, doc->root)) return;
  require(isDict(doc->root), err::needsRepair);
  if (doc->firstPageSection) return; /* the page tree may not have arrived yet */
  KelObj pages = KelDictGet(doc->root, atoms::Pages);
  if (KelObjNeedsKey(doc, pages) || (!doc->pdDoc && KelObjIsNullValue(pages))) return;
  require(isDict(pages), err::needsRepair);
  const bool isLocked = KelObjNeedsKey(doc, KelDictGet(pages, atoms::Kids)) ||
                        KelObjNeedsKey(doc, KelDictGet(pages, atoms::Count));
  require(!doc->pdDoc || isLocked || isPageTree(pages), err::needsRepair);
}

void readNewestTrailer(KelDoc doc, const KelHeaderInfo& header, KelXRefSection* section) {
  takeNewest(doc, section);
  ObjValue trailer = section->trailer.value(), id = trailer.Get("ID");
  bool indirectID = id.IsNotNull() && !KelDocSetIDFromParsed(doc, id);
  require(!indirectID || !trailer.Get("Encrypt").IsNotNull(), err::illegalReference);
  LoadChain(section);
  takeRoots(doc, trailer); /* after LoadChain, which may find more objects than Size says */
  const bool isEncrypted = trailer.Get("Encrypt").IsNotNull() && !KelObjIsNullInFile(doc->encrypt);
  if (!isEncrypted) doc->encrypt = kelNullObj;
  /* Without its encryption dictionary, the document would seem plain, and a save would keep garbage. */
  require(!isEncrypted || isDict(doc->encrypt), err::needsRepair);
  if (doc->mayRepair) {
    checkObject0(doc);
    checkCatalog(doc);
  }
  settleVersion(doc, header);
  /* Cross-reference streams need PDF 1.5, whatever the header says. This is the version of the file, not a
   * change that would need a full save. */
  if (section->IsStream()) doc->version = doc->fileVersion = std::max(doc->version, KelVersion{1, 5});
  if (indirectID) KelDocSetIDFromObj(doc, MakeKelObj(doc, id, *doc->input));
}

/* Calls `read`, and raises needsRepair for any error caused by damage. Other errors, such as bytesNotReady
 * or out of memory, pass through. */
template <class F>
void orNeedsRepair(F&& read) {
  require(!unlessDamaged(read), err::needsRepair);
}

/* Reads the cross-reference data; raises needsRepair when it is damaged. A file whose header is not "%PDF-"
 * is scanned for its objects instead. */
void KelDocLoadXrefOrRepair(KelDoc doc, const KelHeaderInfo& header, uint64_t xrefOffset) {
  if (header.offset > 0) {
    doc->headerOffset = header.offset;
    KelDocSetFile(doc, doc->file);
  }
  if (!header.usual) {
    doc->version = doc->fileVersion = header.version;
    doc->repaired = doc->mayRepair = true;
    return KelDocRepair(doc);
  }
  KelXRefSection* section = doc->newestSection;
  if (!section && xrefOffset) section = KelDocGetXrefSection(doc, xrefOffset);
  if (!section) {
    require(doc->input->Length() >= 12, err::noStartxref);
    orNeedsRepair([&] { section = KelDocFindLastXrefSection(doc, doc->mayRepair); });
  }
  orNeedsRepair([&] { readNewestTrailer(doc, header, section); });
}

/* Whether the catalog is there, or in an object stream that only the key makes readable. */
bool hasCatalog(KelDoc doc) { return KelObjNeedsKey(doc, doc->root) || isDict(doc->root); }

void repair(KelDoc doc, const KelHeaderInfo& header) {
  doc->version = doc->fileVersion = header.version;
  doc->repaired = true;
  const BXErrorCode damage = unlessDamaged([&] {
    KelDocRepair(doc);
    require(doc->unfinishedRepair || hasCatalog(doc), err::cannotRepair);
    settleVersion(doc, header);
  });
  require(!damage, err::cannotRepair);
}

}  // namespace

KelXRefSection* KelXRefSectionBeside(KelXRefSection& section) {
  ObjValue beside = section.trailer.value().Get("XRefStm");
  if (section.IsStream() || !beside.IsNotNull()) return nullptr;
  return KelDocGetXrefSection(section.doc, beside.AsUInt64());
}

bool KelXRefSectionEnumerate(KelXRefSection& section, KelXRefSink& sink) {
  return enumerateHidden(section, sink) && section.Enumerate(sink);
}

bool KelObjNeedsKey(KelDoc doc, KelObj obj) {
  return obj.indirect && !KelObjIsNullValue(doc->encrypt) &&
         KelDocGetLoadedEntry(doc, numberOf(obj))->state == kelInObjStm;
}

bool KelDocSetIDFromParsed(KelDoc doc, ObjValue id) {
  if (id.Type() != kelArray || id.Count() < 2) return false;
  ObjValue permanent = id.GetAt(0), changing = id.GetAt(1);
  if (permanent.Type() != kelString || changing.Type() != kelString) return false;
  KelDocSetIDStrings(doc, changing.AsString(), permanent.AsString());
  return true;
}

/* With repair allowed, a file without a valid header is accepted if its contents can be repaired. */
void KelDocOpen(KelDoc doc, const char* header, bool mayRepair, uint64_t xrefOffset) {
  KelHeaderInfo found = findHeader(doc, header ? header : usualHeader);
  mayRepair = mayRepair && found.usual;
  doc->mayRepair = mayRepair;
  require(found.complete || mayRepair, err::noHeader);
  BXErrorCode code = attempt([&] { KelDocLoadXrefOrRepair(doc, found, xrefOffset); });
  if (!code) return;
  KelDocReinit(doc);
  if (code == err::needsRepair && mayRepair) code = attempt([&] { repair(doc, found); });
  if (code) BXRaise(code == err::cannotRepair && !found.complete ? err::noHeader : code);
}

void KelDocCountTrailer(KelDoc doc, uint64_t bytes) {
  doc->trailerBytes += bytes;
  require(doc->trailerBytes <= limits::trailerBytes, err::badXrefStream);
}

KelXRefSection* KelDocGetXrefSection(KelDoc doc, uint64_t offset) {
  ObjParser parser(doc->input, offset);
  ObjParserToken token;
  ObjParserNextToken(parser, token);
  KelDocCountTrailer(doc, token.offset - offset); /* white space, which many references may lead to */
  auto known = doc->sections.find(token.offset);
  if (known != doc->sections.end()) return known->second.get();
  require(doc->sections.size() < limits::xrefSections, err::badXrefStream);
  bool isTable = token.is("xref");
  require(isTable || (token.isCount() && token.integer > 0), err::noXref);
  auto make = isTable ? KelXRefTableSectionNew : KelXRefStreamSectionNew;
  auto& section = doc->sections[token.offset] = make(doc, offset, token.offset);
  return section.get();
}

void KelDocInstallLazyXref(KelXRefSection& section) {
  KelDoc doc = section.doc;
  require(section.firstCount <= limits::objectNumber + 1, err::badXrefEntry);
  KelDocEnsureIndirectBlocks(doc, section.firstCount);
  doc->lazy = {};
  doc->lazy.section = &section;
  doc->lazy.count = section.firstCount;
}

uint64_t KelDocLastXrefOffset(KelDoc doc) {
  if (!doc->newestSection) return doc->fileMark.length();
  /* In a linearized file, the newest section comes first. */
  return std::max(doc->newestPosition, previousOffset(*doc->newestSection));
}

void KelDocLoadXrefSectionAt(KelDoc doc, uint64_t offset) {
  KelXRefSection* section = KelDocGetXrefSection(doc, offset);
  takeNewest(doc, section);
  KelCryptSuspendGuard plain(doc);
  takeRoots(doc, section->trailer.value());
  LoadChain(section);
}

void KelDocLoadXrefAtStoredPos(KelDoc doc) {
  if (doc->input && doc->newestPosition) KelDocLoadXrefSectionAt(doc, doc->newestPosition);
}

}  // namespace tovk

using namespace tovk;

KelDoc KelDocOpenWithParams(const KelDocOpenParams* params) {
  return edge([&] {
    require(params && TOVK_HAS_FIELD(params, header) && params->size <= 0x10000);
    const bool given = TOVK_HAS_FIELD(params, file) && params->file;
    require(given || params->path);
    File file =
        given ? File(params->file, false) : File::Open(PathName(params->path, params->fileSys), kBXFileRead);
    KelDoc doc = KelDocNew(BXFileGetFlags(file.Get()) & (kBXFileSlow | kBXFileServedInPieces));
    const auto undo = onFailure([&] { KelDocClose(doc); });
    KelDocSetFile(doc, file.Get());
    doc->ownedFile = file;
    doc->readsOtherFiles = params->flags & KelDocOpenExternalStreams;
    KelDocOpen(doc, params->header, params->flags & KelDocOpenRepair, 0);
    require(!doc->unfinishedRepair || hasCatalog(doc), err::cannotRepair);
    return doc;
  });
}

/* C linkage: plug-ins call these through a function table. */
extern "C" {

/* The file stays the caller's, and must outlive the document. */
KelDoc KelDocOpenFromBXFile(BXFile file, BXBool repair) {
  return edge([&] {
    require(file);
    KelDocOpenParams params = {};
    params.size = sizeof params;
    params.flags = repair ? KelDocOpenRepair : 0;
    params.file = file;
    return KelDocOpenWithParams(&params);
  });
}

}  // extern "C"
