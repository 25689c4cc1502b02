/* What a machine needs done about color before its content runs. */
#pragma once

#include "graphics/interpreter/machine.h"

namespace tovk {

/* Decides what device colors mean in the current context, and in which space its groups blend. */
void IPMachineSetupColorEnvironment(IPMachine& machine, KelObj owner);

/* Rendering intent, overprint mode, black generation and undercolor removal as a page begins. */
void IPSetPortColorDefaults(graphics::Port& port);

/* Sets the color engine's options for a machine that draws, for as long as it lives. */
class ColorEngineScope {
 public:
  explicit ColorEngineScope(const IPMachine& machine);
  ~ColorEngineScope();
  ColorEngineScope(const ColorEngineScope&) = delete;
  ColorEngineScope& operator=(const ColorEngineScope&) = delete;

 private:
  std::optional<uint32_t> savedOption_;
};

}  // namespace tovk
