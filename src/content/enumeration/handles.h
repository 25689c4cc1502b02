/* The handles that content and resource enumerations pass to clients. Each lives on the stack for one
 * callback. It begins with a type code, because C lets a client pass the wrong kind of handle. */
#pragma once

#include "graphics/interpreter/machine.h"
#include "tovk/pd/enumeration.h"

namespace tovk {

enum class HandleType : int32_t { text = 0, path = 1, inlineImage = 3, xObject = 16, charProc = 19 };

}  // namespace tovk

struct PDGraphicRec {
  tovk::HandleType type;
  tovk::IPMachine& machine;
  const tovk::MonitorEvent& event;
};

struct PDXObjectRec {
  tovk::HandleType type;
  KelObj stream;
  KelObj pageResources; /* used by a form that has no Resources */
};

struct PDCharProcRec {
  tovk::HandleType type;
  KelObj stream;
  KelObj resources;
};

namespace tovk {

template <class Handle>
Handle& checkedHandle(Handle* handle, HandleType type) {
  require(required(handle).type == type, err::internal);
  return *handle;
}

/* Both return a value for clients: the CTM, and the event's bounding box. Inside an annotation's
 * appearance, `clientMatrix` maps these into the page's user space. */
inline BXFixedMatrix currentMatrixOf(const IPMachine& machine) {
  return toFixedMatrix(machine.state().ctm * machine.clientMatrix);
}
inline BXFixedRect boundsOf(const IPMachine& machine, const MonitorEvent& event) {
  return toFixedRect(mapBounds(event.bounds, machine.clientMatrix));
}

}  // namespace tovk
