#include "graphics/resources/damage.h"

#include "graphics/interpreter/machine.h"
#include "graphics/state.h"

namespace tovk {

void reportDamage(BXErrorCode code) {
  IPMachine* machine = graphicsState().runningMachine;
  require(machine, code);
  machine->ReportError(code);
}

void noteDamage(BXErrorCode code) {
  IPMachine* machine = graphicsState().runningMachine;
  if (machine && machine->callbacks.errorProc) machine->ReportError(code);
}

}  // namespace tovk
