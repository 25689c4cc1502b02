/* Steps that save, some of them in vain, and that go on with what was saved. */
#include <cstdio>

#include "disk.h"
#include "session.h"

namespace {

struct Way {
  const char* name;
  bool toOwnFile;
  uint32_t flags, compression, optimizations;
};

// saveSomehow draws an entry evenly, so the update, listed twice, comes up in 2 of 11 draws.
constexpr Way ways[] = {
    {"an update", true, 0, 0, 0},
    {"an update", true, 0, 0, 0},
    {"a full save", true, kPDSaveFull, 0, 0},
    {"a linearized save", true, kPDSaveFull | kPDSaveLinearized, 0, 0},
    {"a compressed save", true, kPDSaveFull, kPDSaveCompressAll, kPDSaveCompressStreams},
    {"a save without duplicates", true, kPDSaveFull, 0, kPDSaveRemoveDuplicates | kPDSaveMergeFonts},
    {"a copy", false, kPDSaveFull, 0, 0},
    {"a compressed copy", false, kPDSaveFull, kPDSaveCompressAll, kPDSaveHybrid},
    {"a linearized copy", false, kPDSaveFull | kPDSaveLinearized, kPDSaveCompressAll, 0},
    {"a save under another name", false, kPDSaveFull | kPDSaveAdopt, 0, 0},
    {"a linearized save under another name", false, kPDSaveFull | kPDSaveLinearized | kPDSaveAdopt, 0, 0}};

enum class Trouble { none, cancel, fullDisk };

// Saves in the given way and compares the outcome with the models. A failure is accepted only when
// trouble was ordered; then the open document and the file saved before must both be as they were.
void save(Session& session, Document& document, const Way& way, Trouble trouble) {
  // A document that was never saved has no file of its own. It gets a new one, and the adopt flag
  // added below makes the document go on with it.
  const bool toOwnFile = way.toOwnFile && !document.path.empty();
  const std::string path = toOwnFile ? document.path : session.newFile();
  const bool goesOn = way.toOwnFile || way.flags & kPDSaveAdopt;
  const Path name(path);
  int callsLeft = session.random.below(400);
  PDDocSaveParamsRec params = {};
  params.size = sizeof params;
  params.flags = way.flags | (goesOn && !toOwnFile ? uint32_t{kPDSaveAdopt} : 0);
  params.path = toOwnFile ? nullptr : static_cast<BXPathName>(name);
  params.compression = way.compression;
  params.optimizations = way.optimizations;
  if (trouble == Trouble::cancel) {
    // With 2 calls left, the first two calls go on and the third cancels. A save that ends sooner
    // succeeds and is checked like any other.
    params.cancel = [](void* left) -> BXBool { return (*static_cast<int*>(left))-- <= 0; };
    params.cancelData = &callsLeft;
  }
  params.fileSys = smallDisk();
  if (trouble == Trouble::fullDisk) setRoomOnDisk(session.random.below(20000));
  try {
    PDDocSaveWithParams(document.doc, &params);
  } catch (const PDFError&) {
    // The lack of room must not outlast this save, since later ones go to the same disk.
    setRoomOnDisk(plentyOfRoom);
    if (trouble == Trouble::none) throw;
    session.checkOpen(document, "after a failed save");
    if (!document.path.empty())
      session.checkFile(document.path, document.update, document.savedPassword, document.saved,
                        "after a failed save");
    return;
  }
  setRoomOnDisk(plentyOfRoom);
  session.checkOpen(document, way.name);
  // The file must hold the current model by itself, so no update file is given.
  session.checkFile(path, "", document.password, document.model, way.name);
  if (!goesOn) return;
  document.path = path;
  document.update.clear();
  document.saved = document.model;
  document.savedPassword = document.password;
  // The file that the document now goes on with may have a new owner password, so the owner's
  // rights are asked for again.
  if (!document.password.empty()) PDDocAuthorize(document.doc, kPDPermOwner, document.password.c_str());
}

bool saveSomehow(Session& session, Document& document) {
  if (document.model.pages.empty()) return false;
  const Way& way = ways[session.random.below(std::size(ways))];
  const int luck = session.random.below(6);
  // Of six draws, 0 orders a cancel, 1 a full disk, and 2 to 5 leave the save alone.
  save(session, document, way, luck == 0 ? Trouble::cancel : luck == 1 ? Trouble::fullDisk : Trouble::none);
  return true;
}

/* Writes only the changes, into a file of their own. It cannot hold new security settings. */
bool saveUpdateFile(Session& session, Document& document) {
  if (document.path.empty() || document.password != document.savedPassword) return false;
  // Later update files overwrite the same file, since each holds the changes since `path` was
  // written.
  if (document.update.empty()) document.update = session.newFile();
  PDDocSave(document.doc, kPDSaveUpdateFile, Path(document.update), smallDisk(), nullptr, nullptr);
  document.saved = document.model;
  session.checkOpen(document, "an update file");
  session.checkFile(document.path, document.update, document.password, document.model, "an update file");
  return true;
}

// Changes only the open document: savedPassword stays, as the file keeps its old protection until
// the next save that the document goes on with. One time in three the protection is removed.
bool protect(Session& session, Document& document) {
  if (session.random.oneIn(3)) {
    PDDocSetNewCryptHandler(document.doc, BXAtomNull);
    document.password.clear();
    return true;
  }
  document.password = "owner " + std::to_string(session.newNumber());
  PDDocSetNewCryptHandler(document.doc, atom("Standard"));
  auto* data = static_cast<StdSecData*>(PDDocNewSecurityData(document.doc));
  data->revision = 4;
  data->cryptMethod = session.random.oneIn(2) ? kPDCryptAES : kPDCryptRC4;
  data->newUserPassword = data->hasUserPassword = data->newOwnerPassword = data->hasOwnerPassword = 1;
  std::snprintf(data->userPassword, sizeof data->userPassword, "user");
  std::snprintf(data->ownerPassword, sizeof data->ownerPassword, "%s", document.password.c_str());
  // The user password allows only printing, which is why open() and save() ask for the owner's
  // rights.
  data->permissions = kPDPermPrint;
  PDDocSetNewSecurityData(document.doc, data);
  return true;
}

/* Drops the changes since the last save. */
bool reopen(Session& session, Document& document) {
  if (document.path.empty()) return false;
  // Held contents belong to the document's pages and must be released before it closes.
  letGo(document);
  PDDocClose(document.doc);
  document.doc = open(document.path, document.update, document.savedPassword);
  document.model = document.saved;
  document.password = document.savedPassword;
  session.checkOpen(document, "opened again");
  return true;
}

}  // namespace

const std::vector<Step> savingSteps = {{"save", 16, saveSomehow},
                                       {"save an update file", 3, saveUpdateFile},
                                       {"protect", 1, protect},
                                       {"open again", 4, reopen}};
