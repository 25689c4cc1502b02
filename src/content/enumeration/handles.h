/* The handles that the walks over content and resources give to clients. Each lives on the stack for one
 * callback, and begins with its type, since C lets a client pass one for another. */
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
  KelObj pageResources; /* for a form that has none */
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

/* The matrix and a box of base space as clients see them: in an annotation, placed on the page. */
inline BXFixedMatrix currentMatrixOf(const IPMachine& machine) {
  return toFixedMatrix(machine.state().ctm * machine.clientMatrix);
}
inline BXFixedRect boundsOf(const IPMachine& machine, const MonitorEvent& event) {
  return toFixedRect(mapBounds(event.bounds, machine.clientMatrix));
}

}  // namespace tovk
