/* Resources that the printer keeps under the names of their objects, so that pages can share them. The job
 * decides when one is defined; a writer refers to it by name only while it is. */
#pragma once

#include <functional>

#include "printing/job/controller.h"

namespace tovk {

/* Whether a definition would ever be referred to, under the job's settings. */
bool canBeDefined(const PrintJob& job, const CPDRes& node);
/* Writes nothing for a resource that is damaged: it is then written in line if anything uses it. */
void DefineResource(PDPSPrintPortImpl& port, CPDRes& node);
void UndefineResource(PDPSPrintPortImpl& port, CPDRes& node);

/* True unless the printer has the resource by name now. */
bool PrintResIsInline(const PDPSPrintPortImpl& port, KelObj object, ResKind kind);
/* Puts the named resource on the operand stack; returns false, and writes nothing, when it is inline. */
bool writeResourceReference(PDPSPrintPortImpl& port, KelObj object, ResKind kind);

/* Defines what `write` leaves on the operand stack ahead of all open bodies, under the E number that it
 * returns.
 */
int32_t defineAhead(PDPSPrintPortImpl& port, ResKind kind, const std::function<int32_t()>& write);
/* Leaves an object of the graphics manager on the operand stack. `write` is called only when the printer does
 * not have it yet. */
void writeSharedObject(PDPSPrintPortImpl& port, CTAVContainer object, ResKind kind,
                       const std::function<void()>& write);

/* Writes the value of a resource, for which `canBeDefined` holds. Returns false when it is one that is never
 * to be named; what it wrote is dropped then. The text is held back as that of a body is. */
bool WriteResourceBody(PDPSPrintPortImpl& port, KelObj object, ResKind kind);

}  // namespace tovk
