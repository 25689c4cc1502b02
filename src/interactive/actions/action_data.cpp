/*
 * Carries the contents of actions from one action dictionary to another, possibly in another
 * document. Each constructor reads the entries of one kind of action into plain values and raises
 * an error when a required entry is missing or has the wrong type; `paste` writes the values into
 * an action dictionary, whose S entry is left to the caller. Threads and beads are held as titles
 * and indexes and looked up again in the target document. Optional-content groups are held by
 * identity, which ties them to the document they came from.
 */
#include "interactive/actions/action_data.h"

#include "document/document.h"
#include "document/file_specs.h"
#include "interactive/entries.h"
#include "interactive/threads/beads.h"

namespace tovk {
namespace {

// An entry that was absent in the source stays absent, so no default value is written out.
void putOptional(KelObj dict, BXAtom key, std::optional<bool> value) {
  if (value) putBoolean(dict, key, *value);
}

String requiredString(KelObj obj) {
  require(isString(obj));
  return String(stringBytes(obj));
}

std::string_view titleOf(PDThread thread) {
  return stringBytes(entryOf(dictOf(thread, atoms::I), atoms::Title));
}

// When several threads share a title, the first one in the document's list is taken.
PDThread threadWithTitle(PDDoc doc, std::string_view title) {
  for (PDThread thread : elementsOf(threadsOf(doc))) {
    if (isDict(thread) && titleOf(thread) == title) return thread;
  }
  return kelNullObj;
}

}  // namespace

ActionFile::ActionFile(PDAction action) : newWindow(asBoolean(entryOf(action, atoms::NewWindow))) {
  const PDFileSpec spec = entryOf(action, atoms::F);
  // From here on an empty `path` means that there is no file; `paste` and the launch action test
  // for that.
  if (!PDFileSpecIsValid(spec)) return;
  const int32_t length = PDFileSpecGetDIPath(spec, nullptr, 0);
  path.resize(static_cast<size_t>(length));
  // The first call only measured the path. The extra byte is for the closing zero, which falls on
  // the string's own terminator.
  PDFileSpecGetDIPath(spec, path.data(), length + 1);
  unicodePath = stringBytes(entryOf(spec, atomFromText("UF")));
  fileSystem = nameOf(spec, atoms::FS);
}

void ActionFile::paste(PDDoc doc, PDAction action) const {
  if (!path.empty()) {
    const PDFileSpec spec = PDFileSpecNewKelObjFromString(doc, path);
    if (!unicodePath.empty()) putString(spec, atomFromText("UF"), unicodePath);
    if (fileSystem != BXAtomNull) putName(spec, atoms::FS, fileSystem);
    KelDictPut(action, atoms::F, spec);
  }
  putOptional(action, atoms::NewWindow, newWindow);
}

CURIActionData::CURIActionData(PDAction action) : isMap_(asBoolean(KelDictGet(action, atoms::IsMap))) {
  // A URI of another type is ignored, not refused, and `paste` then writes no URI entry.
  if (const KelObj uri = KelDictGet(action, atoms::URI); isString(uri)) uri_ = requiredString(uri);
}

void CURIActionData::paste(PDDoc, PDAction action) const {
  if (uri_) putString(action, atoms::URI, *uri_);
  putOptional(action, atoms::IsMap, isMap_);
}

CNamedActionData::CNamedActionData(PDAction action) : name_(nameOf(action, atoms::N)) {
  require(name_ != BXAtomNull);
}

void CNamedActionData::paste(PDDoc, PDAction action) const { putName(action, atoms::N, name_); }

CHideActionData::CHideActionData(PDAction action) : hide_(asBoolean(KelDictGet(action, atoms::H))) {
  const KelObj targets = KelDictGet(action, atoms::T);
  for (KelObj target : elementsOf(targets)) targets_.push_back(requiredString(target));
  // T may be a single string instead of an array. An empty array or a missing T also gets here and
  // raises an error, so `targets_` is never empty afterwards.
  if (targets_.empty()) targets_.push_back(requiredString(targets));
}

void CHideActionData::paste(PDDoc doc, PDAction action) const {
  // A single target is written as a plain string, even when it was read from an array of one.
  if (targets_.size() == 1) {
    putString(action, atoms::T, targets_.front());
  } else {
    const KelObj array = ensureArray(action, atoms::T);
    for (const String& target : targets_) append(array, newString(doc->kel, target));
  }
  putOptional(action, atoms::H, hide_);
}

CLaunchActionData::CLaunchActionData(PDAction action) : file_(action) {
  require(!file_.path.empty());
  const KelObj win = KelDictGet(action, atoms::Win);
  if (isNull(win)) return;
  require(isDict(win) && isString(KelDictGet(win, atoms::F)));
  for (BXAtom key : {atoms::F, atoms::D, atoms::O, atoms::P}) {
    // Entries other than F may have any type; those that are not strings are dropped.
    if (const KelObj value = KelDictGet(win, key); isString(value)) winEntries_[key] = requiredString(value);
  }
}

void CLaunchActionData::paste(PDDoc doc, PDAction action) const {
  file_.paste(doc, action);
  if (winEntries_.empty()) return;
  const KelObj win = KelNewDict(doc->kel, false, 1);
  for (const auto& [key, value] : winEntries_) putString(win, key, value);
  KelDictPut(action, atoms::Win, win);
}

CThreadActionData::CThreadActionData(PDAction action) : file_(action) {
  // Cleared so that `paste` writes no NewWindow entry into a thread action.
  file_.newWindow.reset();
  const KelObj thread = KelDictGet(action, atoms::D);
  threadType_ = KelObjGetType(thread);
  if (threadType_ == KelTypeInteger) {
    threadIndex_ = KelIntegerValue(thread);
  } else if (threadType_ == KelTypeDict) {
    // A thread dictionary is remembered by its title, so one without a title cannot be carried
    // over and is refused.
    title_ = titleOf(thread);
    require(!title_.empty());
  } else {
    title_ = requiredString(thread);
  }

  const KelObj bead = KelDictGet(action, atoms::B);
  beadType_ = KelObjGetType(bead);
  if (beadType_ == KelTypeNull) return;
  require(beadType_ == KelTypeInteger || beadType_ == KelTypeDict);
  beadIndex_ = beadType_ == KelTypeInteger ? KelIntegerValue(bead) : PDBeadGetIndex(bead);
  if (beadType_ == KelTypeDict && beadIndex_ < 0) beadType_ = KelTypeNull; /* the bead is in no thread */
}

void CThreadActionData::paste(PDDoc doc, PDAction action) {
  PDThread thread = kelNullObj;
  if (threadType_ == KelTypeInteger) {
    // An index beyond the document's threads is still written to D; only the lookup of the thread
    // is skipped.
    if (threadIndex_ >= 0 && threadIndex_ < PDDocGetNumThreads(doc))
      thread = KelArrayGet(threadsOf(doc), threadIndex_);
    putInteger(action, atoms::D, threadIndex_);
  } else {
    thread = threadWithTitle(doc, title_);
    // Without a matching thread that D can refer to, the title itself is written. The change is
    // kept, so later pastes of this object write the title too.
    if (!thread.indirect) threadType_ = KelTypeString;
    KelDictPut(action, atoms::D, threadType_ == KelTypeDict ? thread : newString(doc->kel, title_));
  }
  file_.paste(doc, action);

  if (beadType_ == KelTypeNull) return;
  const Vector<PDBead> beads = beadType_ == KelTypeDict ? beadsOf(thread) : Vector<PDBead>();
  // A bead that the target thread lacks is written as a number: index 5 in a thread of three beads
  // gives B the integer 5.
  if (beadType_ == KelTypeDict && beadIndex_ < std::ssize(beads))
    KelDictPut(action, atoms::B, beads[static_cast<size_t>(beadIndex_)]);
  else
    putInteger(action, atoms::B, beadIndex_);
}

CSetOCGStateActionData::CSetOCGStateActionData(PDAction action)
    : sourceSerial_(PDDocGetSerial(PDDocFromKelDoc(KelObjGetDoc(action)))),
      preserveRB_(asBoolean(KelDictGet(action, atoms::PreserveRB)).value_or(true)) {
  const KelObj changes = KelDictGet(action, atoms::State);
  require(isArray(changes));
  // The array is flat: a name opens a state and the groups after it belong to that state. [/ON g1
  // g2 /OFF g3] gives ON with two groups and OFF with one. Groups before the first name are
  // skipped.
  for (KelObj element : elementsOf(changes)) {
    if (isName(element))
      states_.push_back({KelNameValue(element), {}});
    else if (element.indirect && isDict(element) && !states_.empty())
      states_.back().groups.insert(KelObjIdentity(element));
  }
}

bool CSetOCGStateActionData::canPaste(PDDoc doc) const { return PDDocGetSerial(doc) == sourceSerial_; }

/* Writes only the optional-content groups that are still listed in the OCGs array of OCProperties, in the
 * order of that array. */
void CSetOCGStateActionData::paste(PDDoc doc, PDAction action) const {
  putBoolean(action, atoms::PreserveRB, preserveRB_);
  const KelObj changes = ensureArray(action, atoms::State);
  // In another document the identities mean nothing, so no groups are added, but State still
  // exists as the array that the constructor requires.
  if (!canPaste(doc)) return;
  const KelObj listed = entryOf(entryOf(doc->catalog, atoms::OCProperties), atoms::OCGs);
  for (const StateInfo& info : states_) {
    // A copy, because groups are erased as they are found. This also keeps a group that is listed
    // twice from being written twice.
    HashSet<uint64_t> wanted = info.groups;
    for (KelObj group : elementsOf(listed)) {
      if (!group.indirect || !isDict(group) || !wanted.erase(KelObjIdentity(group))) continue;
      // True only right after the first match: of three wanted groups two are left, and 2 + 1 is
      // 3. A state none of whose groups is still listed therefore writes no name.
      const bool isFirstGroup = wanted.size() + 1 == info.groups.size();
      if (isFirstGroup) append(changes, KelNewName(doc->kel, false, info.state));
      append(changes, group);
    }
  }
}

}  // namespace tovk
