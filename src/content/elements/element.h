/* The base of all elements. Each element carries everything needed to paint it alone: its clip, its
 * graphics state, and a matrix from its own coordinates to those of the page or form that contains it. */
#pragma once

#include "content/elements/clip.h"
#include "content/elements/graphic_state.h"
#include "content/geometry.h"
#include "tovk/pde/elements.h"

namespace tovk {

struct ContentHolder; /* defined in content.h */

}  // namespace tovk

struct PDEElementRec : PDEObjectRec {
  using PDEObjectRec::PDEObjectRec;

  /* Returns the bounding box of what the element paints, after applying `matrix` and ignoring the clip. */
  virtual BXFixedRect bbox() { return tovk::emptyBox; }
  /* Returns a copy of the element. `flags` are those of PDEElementCopy. */
  virtual tovk::ElementRef copy(uint32_t flags);
  /* Visits the resources of the graphics state and the clip; subclasses add their own. */
  virtual void PDEElementEnumResources(tovk::PDEResourceVisitor& visitor);
  /* The elements inside a container or group; null for other kinds, and when there are none. */
  PDEContent innerContent();
  /* What a container or group holds its content in; null for other kinds. */
  virtual tovk::ContentHolder* holder() { return nullptr; }

  /* True for paths, images, forms and shadings. Text differs in keeping a graphics state for each run. */
  bool isGraphic() const {
    return type == kPDEPath || type == kPDEImage || type == kPDEForm || type == kPDEShading;
  }

  tovk::PDEDoubleMatrix matrix;
  tovk::ClipRef clip;
  tovk::GStateRef gstate;

 protected:
  /* Gives `copy` the matrix, the graphics state and, if the flags ask for it, the clip. */
  tovk::ElementRef completeCopy(PDEElementRec& copy, uint32_t flags) const;
};

/* An operator that the parser does not know. */
struct PDEUnknownRec final : PDEElementRec {
  static constexpr PDEType kind = kPDEUnknown;
  explicit PDEUnknownRec(BXAtom name) : PDEElementRec(kind), name(name) {}
  tovk::ElementRef copy(uint32_t) override { return tovk::ElementRef(new PDEUnknownRec(name)); }

  const BXAtom name;
};

namespace tovk {

bool PDEObjectIsElement(const PDEObjectRec& object);
/* Raises wrongPDEObjectType for anything but an element. */
PDEElementRec& PDECheckElement(const void* handle);

/* Returns the index that a new element gets when it is inserted after `index` in a list of `count`
 * elements. */
size_t positionAfter(int32_t index, size_t count);

}  // namespace tovk
