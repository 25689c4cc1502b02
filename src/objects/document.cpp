/*
 * Manages the documents a thread has open, and the state that belongs to a document as a whole:
 * its input file, root, version, IDs and encryption context. KelInit must come first, as it
 * creates the state whose slots hold the open documents; KelDocNew takes a slot, KelDocClose
 * empties it, and KelTerm closes what is left. The guard classes for saves and encryption each
 * keep the previous value and put it back when destroyed, so they must be nested strictly.
 */
#include "objects/document.h"

#include <charconv>

#include "objects/lifetime.h"
#include "objects/streams/stream.h"
#include "objects/strings.h"
#include "objects/type_tests.h"
#include "support/streams/kinds.h"
#include "support/strings.h"

namespace tovk {

/* ---- The thread's documents ---- */

void KelInit() {
  // Set before the next line, which already goes through kelState().
  block().kel = new KelState;
  KelHashCommonNames(kelState());
}

void KelSetFileSpecProc(KelFileSpecProc procedure) { kelState().fileSpec = procedure; }

// Does nothing without a state, so it may be called twice. Empty slots are harmless because
// KelDocClose returns on null. The state is deleted last, since closing a document still uses it.
void KelTerm() {
  if (!block().kel) return;
  for (KelDoc doc : kelState().slots) KelDocClose(doc);
  delete block().kel;
  block().kel = nullptr;
}

/* ---- Making documents ---- */

KelDocument::KelDocument(uint32_t slot, bool smallBlocks)
    : slot(slot),
      smallBlocks(smallBlocks),
      blockSize(smallBlocks ? 1024 : 16384),
      indirect(smallBlocks),
      direct(smallBlocks) {
  // Replaces the default kelNoFilter in both sets; the next line then makes Identity the filter of
  // the current set, so the next set alone keeps BXAtomNull.
  for (KelCryptSet* set : {&crypt.current, &crypt.next}) set->streamFilter = set->stringFilter = BXAtomNull;
  crypt.current.streamFilter = crypt.current.stringFilter = atoms::Identity;
}

namespace {

// Searches in a circle from the cursor, which moves past each slot it tries. A slot that was just
// closed is therefore not taken again until the cursor comes round. With four slots and the cursor
// at 3, slot 3 is tried first and the cursor goes to 0. The slot counts as taken only once
// KelDocNew stores a document in it.
uint32_t takeSlot(KelState& state) {
  for (size_t tries = 0; tries < state.slots.size(); ++tries) {
    uint32_t slot = state.cursor;
    state.cursor = (slot + 1) % state.slots.size();
    if (!state.slots[slot]) return slot;
  }
  BXRaise(err::documentTableFull);
}

}  // namespace

KelDoc KelDocNew(bool smallBlocks) {
  KelState& state = kelState();
  uint32_t slot = takeSlot(state);
  // Owned by the unique_ptr until the slot takes it, so if this fails the slot stays empty and
  // openCount is unchanged.
  auto doc = std::make_unique<KelDocRec>(slot, smallBlocks);
  doc->serial = state.nextSerial++;
  ++state.openCount;
  return state.slots[slot] = doc.release();
}

void KelDocReinit(KelDoc doc) {
  // Only what is copied below survives, such as slot, serial, versions and file. Root, info, IDs
  // and encryption return to their initial values.
  KelDocument fresh(doc->slot, doc->smallBlocks);
  fresh.serial = doc->serial;
  // One higher, so that code which remembered the count notices that the contents changed.
  fresh.changeCount = doc->changeCount + 1;
  fresh.pdDoc = doc->pdDoc;
  fresh.version = doc->version;
  fresh.fileVersion = doc->fileVersion;
  fresh.file = doc->file;
  fresh.ownedFile = doc->ownedFile;
  fresh.fileMark = doc->fileMark;
  fresh.headerOffset = doc->headerOffset;
  fresh.input = doc->input;
  fresh.repaired = doc->repaired;
  fresh.mayRepair = doc->mayRepair;
  fresh.readsOtherFiles = doc->readsOtherFiles;
  KelSuspendScope suspend;
  // Swaps the contents and not the record, so the KelDoc that clients hold stays valid. The old
  // contents end up in `fresh` and are destroyed with it.
  std::swap(static_cast<KelDocument&>(*doc), fresh);
}

void KelDocSetFile(KelDoc doc, BXFile file) {
  require(file);
  // The offset belongs to one file, so it survives only when the same file is set again. This
  // comes first because the new stream is opened with it.
  if (file != doc->file) doc->headerOffset = 0;
  doc->input = BXFileReadStmNew(file, doc->blockSize, false, doc->headerOffset);
  doc->file = file;
  doc->fileMark = FileMark(file);
  // What was learnt from the previous input is dropped from here on, since it describes positions
  // and sections of that input.
  doc->newestSection = doc->firstPageSection = nullptr;
  doc->lazy = {};
  doc->objectStreams = {};
  doc->sections.clear();
  doc->eofRecords.clear();
  doc->labels.reset();
  doc->endstreams = {};
}

BXFile KelDocGetInputFile(KelDoc doc) { return doc->input ? doc->input->GetFile() : nullptr; }

/* ---- Saving ---- */

KelRunningSave::KelRunningSave(KelDoc document)
    : document_(document), before_(std::exchange(document->save, this)) {}
// Returns to the save that was running before, or to none, so a save can run inside another.
KelRunningSave::~KelRunningSave() { document_->save = before_; }

/* ---- What a document says about itself ---- */

void KelDocSetRoot(KelDoc doc, KelObj root) {
  // A missing Type is accepted, which lets KelDocCreate pass a new, empty dictionary; a Type other
  // than Catalog is refused.
  require(root.indirect && isDict(root));
  KelObj type = KelDictGet(root, atoms::Type);
  require(isNull(type) || (isName(type) && KelNameGetString(type) == "Catalog"));
  doc->root = root;
}

void KelDocSetInfoDict(KelDoc doc, KelObj info) { doc->info = info; }
KelObj KelDocGetEncryptDict(KelDoc doc) {
  return edge([&] { return required(doc).encrypt; });
}
void KelDocSetEncryptDict(KelDoc doc, KelObj encrypt) { doc->encrypt = encrypt; }
void* KelDocGetPDDoc(KelDoc doc) { return doc ? doc->pdDoc : nullptr; }
void KelDocSetPDDoc(KelDoc doc, void* pdDoc) { doc->pdDoc = pdDoc; }
uint32_t KelDocGetSerial(KelDoc doc) { return doc->serial; }
BXBool KelDocWasRepaired(KelDoc doc) { return doc->repaired; }
BXBool KelDocIsDirty(KelDoc doc) { return doc->changed; }
void KelDocSetDirtyFlag(KelDoc doc, bool dirty) { doc->changed = dirty; }

void KelDocGetVersion(KelDoc doc, uint16_t* major, uint16_t* minor) {
  edge([&] {
    require(doc && major && minor);
    *major = doc->version.major;
    *minor = doc->version.minor;
  });
}

int16_t KelDocGetMinorVersion(KelDoc doc) { return static_cast<int16_t>(doc->version.minor); }

void KelDocSetVersion(KelDoc doc, int16_t major, int16_t minor) {
  edge([&] {
    require(doc && major >= 1 && minor >= 0);
    // Refused once the document has a file version or an input.
    require(doc->fileVersion == KelVersion() && !doc->input, err::objectRefuses2);
    doc->version = {static_cast<uint16_t>(major), static_cast<uint16_t>(minor)};
  });
}

void KelDocSetMinorVersionAtLeast(KelDoc doc, int16_t minor) {
  edge([&] {
    require(doc && minor >= 0);
    // Can only raise the number: a minor version of 4 becomes 7 for 7, and stays 4 for 3. The
    // major version is not touched.
    doc->version.minor = std::max(doc->version.minor, static_cast<uint16_t>(minor));
  });
}

namespace {

/* Parses "major.minor", such as "1.7". Returns false for any other text. */
bool parseVersion(std::string_view text, KelVersion* version) {
  int16_t major = 0, minor = 0;
  const char* end = text.data() + text.size();
  auto number = [end](const char* from, int16_t& value) -> const char* {
    // from_chars would accept a minus sign, so the first character must be a digit.
    if (from == end || !BXisdigit(*from)) return nullptr;
    auto [after, error] = std::from_chars(from, end, value);
    return error == std::errc() ? after : nullptr;
  };
  const char* point = number(text.data(), major);
  // For "1.7", `point` is at the dot and the second number must stop exactly at the end. "1.",
  // "1.7x" and numbers too large for int16_t fail here or above, and *version is left as it was.
  if (!point || point == end || *point != '.' || number(point + 1, minor) != end) return false;
  *version = {static_cast<uint16_t>(major), static_cast<uint16_t>(minor)};
  return true;
}

}  // namespace

bool KelDocGetCatalogVersion(KelDoc doc, KelVersion* version) {
  if (isNull(doc->root)) return false;
  KelObj name = KelDictGet(doc->root, atoms::Version);
  return isName(name) && parseVersion(KelNameGetString(name), version);
}

void KelDocSetCatalogVersion(KelDoc doc) {
  // Two 16-bit numbers need at most 12 bytes, as in "65535.65535" with its final zero.
  char text[16];
  BXsnprintf(text, sizeof text, "%u.%u", doc->version.major, doc->version.minor);
  KelDictPut(doc->root, atoms::Version, KelNewNameFromString(doc, false, text));
}

BXBool KelDocCopyIDStrings(KelDoc doc, String* changing, String* permanent) {
  // Both IDs are needed here, whereas KelDocGetID is content with one.
  if (doc->changingID.empty() || doc->permanentID.empty()) return false;
  *changing = doc->changingID;
  *permanent = doc->permanentID;
  return true;
}

void KelDocSetIDStrings(KelDoc doc, std::string_view changing, std::string_view permanent) {
  doc->changingID = changing;
  doc->permanentID = permanent;
}

void KelDocSetIDFromObj(KelDoc doc, KelObj id) {
  if (!isArray(id)) return;
  // The array holds the permanent ID first and the changing one second.
  doc->changingID = KelStringValueAsView(KelArrayGet(id, 1));
  doc->permanentID = KelStringValueAsView(KelArrayGet(id, 0));
}

/* ---- Encryption of what is being read or written ---- */

bool KelDocDataIsPlain(KelDoc doc, bool plain, uint32_t idWord, BXStmRec& stream) {
  BXStmRec* const output = outputOf(doc);
  // While saving, the output may be encrypted differently from the input, so the stream decides
  // which encryption dictionary applies.
  KelObj encrypt = &stream == output ? doc->save->newEncrypt : doc->encrypt;
  // The encryption dictionary itself is plain, since it must be readable before there is a key.
  if (plain || KelObjIsNullValue(encrypt) || (encrypt.indirect && idWord == encrypt.value)) return true;
  if (&stream == output) return false;
  BXFile file = stream.GetFile();
  // Other streams are encrypted only if they read the document's own file or the file being
  // written. Data in memory, or from a third file, is plain.
  return !file || (file != doc->file && (!output || file != output->GetFile()));
}

KelCryptScope::KelCryptScope(KelDoc doc, KelIndirectEntry* entry, bool plain)
    : doc_(doc), before_(doc->cryptContext) {
  doc->cryptContext = {entry, plain};
}

KelCryptScope::~KelCryptScope() { doc_->cryptContext = before_; }

KelCryptSuspendGuard::KelCryptSuspendGuard(KelDoc doc) : doc_(doc), before_(std::move(doc->crypt.current)) {
  // The assignment gives the moved-from set a definite state: version 0, no key and no filters of
  // its own. The next save's set is not affected.
  doc->crypt.current = {};
  doc->crypt.current.streamFilter = doc->crypt.current.stringFilter = atoms::Identity;
}

KelCryptSuspendGuard::~KelCryptSuspendGuard() { doc_->crypt.current = std::move(before_); }

}  // namespace tovk

using namespace tovk;

KelDoc KelDocCreate(uint32_t flags) {
  return edge([&] {
    KelDoc doc = KelDocNew(false);
    // If a dictionary cannot be made, the half-built document is closed and its slot becomes free
    // again.
    const auto undo = onFailure([&] { KelDocClose(doc); });
    KelDocSetRoot(doc, KelNewDict(doc, true, 0));
    if (flags & KelDocCreateInfo) doc->info = KelNewDict(doc, true, 0);
    return doc;
  });
}

/* Whether the document takes some megabytes when it is read. */
static bool isLarge(KelDoc doc) { return doc && doc->indirect.size > 1 << 14; }

void KelDocClose(KelDoc doc) {
  if (!doc) return;
  edge([&] {
    // Called while the document is still whole.
    if (kelState().willClose) kelState().willClose(doc);
    KelSuspendScope suspend;
    KelState& state = kelState();
    // Slot and size are read now because the document is gone after the delete.
    uint32_t slot = doc->slot;
    const bool wasLarge = isLarge(doc);
    delete doc;
    // Must precede the search below, which looks into the document of each filled slot.
    state.slots[slot] = nullptr;
    /* While another large document is open, the work on that one uses the memory again. */
    if (wasLarge && std::ranges::none_of(state.slots, isLarge)) returnFreedMemory();
    --state.openCount;
  });
}

KelObj KelDocGetRoot(KelDoc doc) {
  return edge([&] { return required(doc).root; });
}
KelObj KelDocGetInfoDict(KelDoc doc) {
  return edge([&] { return required(doc).info; });
}
void KelDocSetDirty(KelDoc doc, BXBool dirty) {
  edge([&] {
    // Clearing the flag leaves changeCount alone; setting it raises the count even if the flag was
    // already set.
    KelDocSetDirtyFlag(&required(doc), dirty != 0);
    if (dirty) ++doc->changeCount; /* a change that no object shows */
  });
}
BXBool KelDocHasFullCompression(KelDoc doc) {
  return edge([&] { return required(doc).fullCompression; });
}
BXBool KelDocHasPartialCompression(KelDoc doc) {
  return edge([&] { return required(doc).partialCompression; });
}

BXBool KelDocGetID(KelDoc doc, const char** changing, const char** permanent, int32_t* changingLength,
                   int32_t* permanentLength) {
  if (!doc || (doc->changingID.empty() && doc->permanentID.empty())) return false;
  // These pointers lead into the document's own strings and hold until the IDs change or the
  // document closes. An ID may contain zero bytes, so callers need the lengths too. Outputs passed
  // as null are skipped.
  if (changing) *changing = doc->changingID.data();
  if (permanent) *permanent = doc->permanentID.data();
  if (changingLength) *changingLength = static_cast<int32_t>(doc->changingID.size());
  if (permanentLength) *permanentLength = static_cast<int32_t>(doc->permanentID.size());
  return true;
}
