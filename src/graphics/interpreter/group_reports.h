/* Groups that tell a port what is being drawn: the document, a page, a form, an image, a marked-content
 * sequence. These are not transparency groups. They let a recording port preserve the document's
 * structure. They are sent only if the machine's settings ask for them, and nothing in the library does. */
#pragma once

#include "graphics/interpreter/machine.h"
#include "platform/values/values.h"

namespace tovk {

inline bool IPMachineWantsMarkedContent(const IPMachine& machine) {
  return machine.settings.reportMetadata || machine.settings.reportMarkedContent;
}

/* The properties of one group. */
class BeginEndGroupInfo {
 public:
  explicit BeginEndGroupInfo(const char* groupType); /* a null `groupType` makes a group without properties */

  /* An empty value is left out. */
  void PutProperty(const char* key, CVYSObject value);
  void Begin(graphics::Port& port) const;
  /* Closes the innermost group. */
  static void End(graphics::Port& port);

 private:
  TAVRef<VYSDict> properties_;
};

/* Keeps a group open on the port until destruction. */
class [[nodiscard]] GroupReport : NotCopied {
 public:
  static GroupReport ofDocument(IPMachine& machine);
  static GroupReport ofPage(IPMachine& machine);
  static GroupReport ofXObject(IPMachine& machine, KelObj stream, const char* groupType);
  /* Raises err::expectedOperandType for an OPI dictionary of no known version. */
  static GroupReport ofOPI(IPMachine& machine, KelObj stream);

  ~GroupReport();

 private:
  GroupReport() = default;
  GroupReport(graphics::Port& port, const BeginEndGroupInfo& info);

  graphics::Port* port_ = nullptr;
};

struct MarkedContentInfo {
  KelObj tag = {}; /* null: a group without properties */
  KelObj properties = {};
  PDOCMD membership = nullptr;
  bool isPoint = false; /* MP or DP: the group is closed immediately */
};
void beginMarkedContentGroup(IPMachine& machine, const MarkedContentInfo& mark);

}  // namespace tovk
