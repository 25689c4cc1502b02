#include "graphics/interpreter/printer_groups.h"

#include "graphics/interpreter/machine.h"
#include "graphics/interpreter/print_port.h"
#include "objects/type_tests.h"

namespace tovk {

const CTAVStringAtom& PrinterGroup::tag() {
  static const auto& tag = *new CTAVStringAtom("TOVK_PRINTER");
  return tag;
}

OpenPrinterGroup::OpenPrinterGroup(graphics::Port& port, PrinterGroup::Kind kind, KelObj object)
    : port_(port) {
  port.BeginGroup(PrinterGroup::tag(), TAVMake<PrinterGroup>(kind, object));
}

OPIScope::OPIScope(IPMachine& machine, KelObj stream, PrinterGroup::Kind kind) : machine_(machine) {
  const KelObj opi = machine.settings.printing ? dictOf(stream, atoms::OPI) : kelNullObj;
  if (isNull(opi)) return;
  /* Send overprint and alpha first: the OPI comments end with a PostScript `restore`, which would undo
   * settings sent inside them. */
  machine.SendFillColor(false);
  if (!machine.printPort())
    group_.emplace(machine.port(), kind, opi);
  else if (machine.printPort()->StartOPI(opi))
    started_ = opi;
  else
    declined_ = true;
}

OPIScope::~OPIScope() {
  if (!isNull(started_)) machine_.printPort()->EndOPI(started_);
}

}  // namespace tovk
