/* The kinds of resource that printing and the walks over a document's resources tell apart. */
#pragma once

#include "tovk/kel.h"

namespace tovk {

enum class ResKind : int32_t {
  blackGeneration,
  colorSpace,
  dataSource,
  extGState,
  font,
  form,
  shadingFunction,
  halftone,
  image,
  inlineImage,
  madePattern,
  page,
  pattern,
  function,
  procSet,
  properties,
  postScript,
  shading,
  spotFunction,
  tintTransform,
  transferFunction,
  undercolorRemoval,
  other
};

/* The category that a resource of this kind is defined under in PostScript output; null when it has none. */
const char* ResKindGetName(ResKind kind);
/* Returns the kind's name as an atom; atoms::null for madePattern and other. */
BXAtom ResKindGetAtom(ResKind kind);
/* Returns the kind's key in a resource dictionary: as ResKindGetAtom, but XObject for images and forms,
 * and BXAtomNull instead of atoms::null. */
BXAtom ResKindGetCategory(ResKind kind);
/* The kind of a category or an ExtGState key. `object` tells the kinds of XObject apart, and may be null. */
ResKind ResKindFromAtom(BXAtom atom, KelObj object);

}  // namespace tovk
