/* Groups that tell a port what it is drawing: the document, a page, a form, an image, a marked sequence.
 * Ports that record or flatten can keep the structure of a document by them. None is made unless the
 * machine's settings ask for it. */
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
  explicit BeginEndGroupInfo(const char* groupType); /* null for a group that says nothing */

  /* An empty value is left out. */
  void PutProperty(const char* key, CVYSObject value);
  void Begin(graphics::Port& port) const;
  /* Closes the innermost group. */
  static void End(graphics::Port& port);

 private:
  TAVRef<VYSDict> properties_;
};

/* A group that is open for as long as this lives. */
class [[nodiscard]] GroupReport {
 public:
  static GroupReport ofDocument(IPMachine& machine);
  static GroupReport ofPage(IPMachine& machine);
  static GroupReport ofXObject(IPMachine& machine, KelObj stream, const char* groupType);
  /* Raises err::expectedOperandType for an OPI dictionary of no known version. */
  static GroupReport ofOPI(IPMachine& machine, KelObj stream);

  ~GroupReport();
  GroupReport(const GroupReport&) = delete;
  GroupReport& operator=(const GroupReport&) = delete;

 private:
  GroupReport() = default;
  GroupReport(graphics::Port& port, const BeginEndGroupInfo& info);

  graphics::Port* port_ = nullptr;
};

struct MarkedContentInfo {
  KelObj tag = {}; /* null: the group says nothing */
  KelObj properties = {};
  PDOCMD membership = nullptr;
  bool isPoint = false; /* its group ends at once */
};
void beginMarkedContentGroup(IPMachine& machine, const MarkedContentInfo& mark);

}  // namespace tovk
