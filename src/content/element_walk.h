/* A walk through the elements of a PDEContent, including those inside containers, groups and forms.
 *
 * The walk is not recursive, and does not enter a form that it is already inside. It raises tooComplex
 * when its work exceeds limits::walkedElements, which can happen when forms paint each other many times. */
#pragma once

#include <functional>

#include "content/elements/content.h"

namespace tovk {

/* The position of a visited element. The handles are borrowed. */
struct ElementPlace {
  PDEElement element;
  PDEContent content;
  int32_t index;          /* the element's index in `content` */
  size_t depth;           /* 0 in the content where the walk began */
  KelObj form;            /* the stream of the innermost enclosing form, or the null object */
  PDEDoubleMatrix toPage; /* maps the space of `content` to page space */
};

enum class ElementStep { enter, skip, stop };

struct ElementWalkOptions {
  int32_t first = 0; /* the index of the first top-level element to visit */
  bool skipDamagedForms = false;
  PDEDoubleMatrix toPage = identityMatrix;
};

/* Visits each element before its children. The visitor must not add or remove elements. `content` may be
 * null. Returns false if the visitor stopped the walk. */
bool walkElements(PDEContent content, const std::function<ElementStep(const ElementPlace&)>& visit,
                  const ElementWalkOptions& options = {});

}  // namespace tovk
