/* Form XObjects: their geometry, and their content, which is compiled once for all uses. */
#pragma once

#include "graphics/interpreter/compiler/parser.h"
#include "graphics/resources/resource.h"
#include "platform/graphics/geometry.h"

namespace tovk {

class Form;

/* Reads the dictionary of a form XObject. Raises when `stream` is no stream or has no valid BBox. */
Resource<Form> FormResCreate(KelObj stream);

class Form : public CachedRes {
 public:
  static constexpr BXAtom kind = atoms::Form;
  static constexpr auto create = FormResCreate;
  size_t memorySize() const override { return typicalSize + parser->content().memorySize(); }

  graphics::Matrix matrix; /* may be singular: nothing is painted then */
  graphics::Rect bounds;
  bool isTransparencyGroup = false;
  bool isolated = false;
  bool knockout = false;
  ParserRef parser;
};

/* Reports err::unsupportedFormType (see damage.h) unless the FormType of a form or PostScript XObject is
 * absent or 1. */
void checkFormType(KelObj stream);

/* The Matrix of a form, a pattern or the like; the identity when it has none. Anything but six
 * numbers is damage (see damage.h). */
graphics::Matrix matrixEntry(KelObj dict, BXAtom key = atoms::Matrix);
/* A normalized rectangle. Raises unless the entry begins with four numbers. */
graphics::Rect rectEntry(KelObj dict, BXAtom key = atoms::BBox);

}  // namespace tovk
