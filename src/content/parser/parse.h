/* Taking a content stream apart. */
#pragma once

#include "content/elements/form.h"

namespace tovk {

/* What is to be parsed: a stream, an array of streams or the null object, and a dictionary or the null
 * object. */
struct ContentSource {
  KelObj contents, resources;
  InheritedState inherited = {};
};

/* Takes a page dictionary for its Contents and, unless others are given, its resources. Raises badParameter
 * for contents of another type, and for resources of another document. */
ContentSource contentSourceOf(KelObj contents, KelObj resources);

ContentRef PDEContentParse(KelObj contents, KelObj resources, const InheritedState& inherited = {});

}  // namespace tovk
