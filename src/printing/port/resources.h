/* PDF resources that are defined once in the printer, under a name made from their object number (such as
 * /N12), so that pages can share them. The job decides when to define each one; a resource may be referred
 * to by name only while it is defined. */
#pragma once

#include <functional>

#include "printing/job/print_job.h"

namespace tovk {

/* Whether defining the resource by name is useful with the job's settings. */
bool canBeDefined(const PrintJob& job, const CPDRes& node);
/* Defines the resource by name. Writes nothing if it is damaged; it is then written inline where it is
 * used. */
void DefineResource(PDPSPrintPortImpl& port, CPDRes& node);
void UndefineResource(PDPSPrintPortImpl& port, CPDRes& node);

/* Returns true unless the resource is currently defined by name in the printer. */
bool NeedsInlineDefinition(const PDPSPrintPortImpl& port, KelObj object, ResKind kind);
/* Writes PostScript that looks the resource up by name and pushes it. Returns false, writing nothing, if
 * the resource is not currently defined in the printer. */
bool EmitPSRef(PDPSPrintPortImpl& port, KelObj object, ResKind kind);

/* Defines an object in the printer under the name /E<number>, and returns the number. The definition is
 * placed before all bodies that are still being written. `write` writes PostScript that pushes the object,
 * and returns the number to use. */
int32_t defineAhead(PDPSPrintPortImpl& port, ResKind kind, const std::function<int32_t()>& write);
/* Writes PostScript that pushes a graphics object by name. `write` is called to define it only if it is
 * not defined yet. */
void writeSharedObject(PDPSPrintPortImpl& port, CTAVContainer object, ResKind kind,
                       const std::function<void()>& write);

/* Writes the PostScript value of a resource for which `canBeDefined` is true. Returns false if the
 * resource must be written inline after all. The caller must buffer the output, and discard the output on
 * false. */
bool WriteResourceBody(PDPSPrintPortImpl& port, KelObj object, ResKind kind);

}  // namespace tovk
