/* What drawing, printing and text extraction need of optional content, beside the exported functions.
 *
 * An interpreter copies the caller's context, pushes a membership (a PDOCMD, or null) at every
 * marked-content sequence and form, pops it at the end, and asks PDOCContextContentIsVisible before it
 * paints. */
#pragma once

#include <memory>

#include "tovk/pdoc/contexts.h"
#include "tovk/pdoc/memberships.h"

namespace tovk {

/* Adds a reference, which PDOCContextRelease or PDOCContextFree drops. AddRef and Release ignore null and
 * a document's own context. */
PDOCContext PDOCContextAddRef(PDOCContext context);
void PDOCContextRelease(PDOCContext context);

struct OCContextReleaser {
  void operator()(PDOCContext context) const { PDOCContextRelease(context); }
};
/* Owns one reference to a context. */
using OCContextHolder = std::unique_ptr<PDOCContextRec, OCContextReleaser>;

uint32_t PDOCContextGetOCMDStackDepth(PDOCContext context);

/* The membership of a form XObject; null when it has none, or is no form. */
PDOCMD PDOCFormXObjectGetOCMD(KelObj form);

/* A flag for PDOCContextSetFlags; a copy of a context keeps its flags. If set, the interpreter skips
 * hidden content altogether. If clear, hidden content is processed but not painted. */
inline constexpr uint32_t kOCSkipHiddenContent = 0x1;
bool PDOCContextTestFlags(PDOCContext context, uint32_t mask); /* whether any flag of `mask` is set */
void PDOCContextSetFlags(PDOCContext context, uint32_t mask, bool on);

/* ---- Results that depend on a context ---- */

/* Increases with every change of the context or of its document's optional content. 0 for a null context. */
uint32_t PDOCContextGetChangeCount(PDOCContext context);
/* The context's serial number, unique in its document. 0 for a null context. */
uint32_t PDOCContextGetStateCount(PDOCContext context);

/* Identifies a context and its change count. Store it with a cached result to detect when that is out of
 * date. */
struct OCContextStamp {
  uint32_t serial = 0; /* 0 matches no context */
  uint32_t changeCount = 0;
  bool operator==(const OCContextStamp&) const = default;
};
/* Updates `saved`, and returns whether it was out of date. */
bool PDOCContextCheckChanged(PDOCContext context, OCContextStamp* saved);

/* ---- Testing visibility after interpretation ----
 * A recording context gives every nesting of memberships a node number. The number is valid on all pages
 * for as long as the document is open. With it, the visibility of content found at that nesting can later
 * be tested in any context. Node 0 is outside all memberships. */

/* Starts the recording. Raises badLayerValue when the membership stack is not empty. */
void PDOCContextCreateVisCache(PDOCContext context);
/* Returns the node for the current membership stack; 0 when the context is not recording. */
uint32_t PDOCContextGetVisCacheNode(PDOCContext context);
/* Ends the recording. */
void PDOCContextSavePageVisCache(PDOCContext context, PDPage page);
/* Whether content at `node` is visible by the group states alone, ignoring the context's PDOCDrawEnumType
 * and NonOCDrawing settings. An unknown node counts as 0. */
bool PDOCPageContentIsVisible(PDPage page, PDOCContext context, uint32_t node);
/* Calls PDOCMDsMakeContentVisible with the memberships that enclose content at `node`. */
bool PDOCPageContentMakeVisible(PDPage page, PDOCContext context, uint32_t node);

}  // namespace tovk
