/* The clipboard data of the built-in action handlers: an action's content, in a form that does not depend
 * on the source document. Strings keep all their bytes, including NULs.
 *
 * Each constructor reads an action and raises when the action is malformed. Each `paste` fills in a new
 * action that has the subtype of the copied one. */
#pragma once

#include <optional>

#include "document/embedded_files.h"
#include "support/memory.h"
#include "tovk/pd/actions.h"

namespace tovk {

/* The F and NewWindow entries. */
struct ActionFile {
  ActionFile() = default;
  explicit ActionFile(PDAction action);
  void paste(PDDoc doc, PDAction action) const;

  String path;        /* empty: there is no file */
  String unicodePath; /* the UF entry, which viewers prefer to F; may be empty */
  BXAtom fileSystem = BXAtomNull;
  std::optional<bool> newWindow;
};

/* One target dictionary of a GoToE action: a step on the path to an embedded document. */
struct CGoToETarget : CPDFileAttachmentOpenParams {
  BXAtom relationship = BXAtomNull; /* P: to the parent; C: to a child */
};

/* GoTo, GoToR and GoToE. */
class CGotoActionData {
 public:
  explicit CGotoActionData(PDAction action);
  bool canPaste(PDDoc doc) const;
  void paste(PDDoc doc, PDAction action) const;

 private:
  void readExplicitDestination(KelObj dest);
  KelObj newDestination(PDDoc doc) const;

  bool local_;              /* true for GoTo, whose page lies in the document that is pasted into */
  KelType destinationType_; /* a name, a string or an array */
  String name_;             /* a named destination, or the view of an explicit one, such as XYZ */
  int32_t pageIndex_ = -1;
  Vector<std::optional<float>> parameters_;
  ActionFile file_;
  Vector<CGoToETarget> targets_;
};

class CURIActionData {
 public:
  explicit CURIActionData(PDAction action);
  void paste(PDDoc doc, PDAction action) const;

 private:
  std::optional<String> uri_;
  std::optional<bool> isMap_;
};

class CNamedActionData {
 public:
  explicit CNamedActionData(PDAction action);
  void paste(PDDoc doc, PDAction action) const;

 private:
  BXAtom name_;
};

/* Only targets that are field names can be copied, not annotation dictionaries. */
class CHideActionData {
 public:
  explicit CHideActionData(PDAction action);
  void paste(PDDoc doc, PDAction action) const;

 private:
  Vector<String> targets_;
  std::optional<bool> hide_;
};

class CLaunchActionData {
 public:
  explicit CLaunchActionData(PDAction action);
  void paste(PDDoc doc, PDAction action) const;

 private:
  ActionFile file_;
  Map<BXAtom, String> winEntries_;
};

/* A Thread action. If the action refers to its thread or bead by dictionary, pasting finds the thread by
 * its title and the bead by its index. */
class CThreadActionData {
 public:
  explicit CThreadActionData(PDAction action);
  void paste(PDDoc doc, PDAction action);

 private:
  KelType threadType_; /* an integer, a string or a dictionary */
  KelType beadType_;   /* null, an integer or a dictionary */
  String title_;
  int32_t threadIndex_ = -1;
  int32_t beadIndex_ = -1;
  ActionFile file_;
};

/* Optional-content groups are not copied, so this action can be pasted only into its own document. */
class CSetOCGStateActionData {
 public:
  explicit CSetOCGStateActionData(PDAction action);
  bool canPaste(PDDoc doc) const;
  void paste(PDDoc doc, PDAction action) const;

 private:
  struct StateInfo {
    BXAtom state;
    HashSet<uint64_t> groups; /* by KelObjIdentity */
  };
  uint32_t sourceSerial_; /* identifies the source document, also after it closed */
  bool preserveRB_;
  Vector<StateInfo> states_;
};

}  // namespace tovk
