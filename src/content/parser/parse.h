/* Parses a content stream into elements. */
#pragma once

#include "content/elements/form.h"

namespace tovk {

/* The parser's input. `contents` is a stream, an array of streams or the null object; `resources` is a
 * dictionary or the null object. */
struct ContentSource {
  KelObj contents, resources;
  InheritedState inherited = {};
  ResourceChain outerResources = {}; /* where names are looked up that `resources` lacks */
};

/* If `contents` is a page dictionary, uses its Contents and, unless `resources` is given, its Resources.
 * Raises badParameter for contents of another type, and for resources of another document. */
ContentSource contentSourceOf(KelObj contents, KelObj resources);

ContentRef PDEContentParse(KelObj contents, KelObj resources);
/* Parses the stream of a form, glyph or pattern, which inherits what it does not set. */
ContentRef parseInheriting(KelObj stream, const ResourceChain& resources,
                           const InheritedState& inherited = {});

}  // namespace tovk
