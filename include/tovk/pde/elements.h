/* What all elements can do, and their clips. Boxes and matrices are in the space of the content. */
#ifndef TOVK_PDE_ELEMENTS_H
#define TOVK_PDE_ELEMENTS_H

#include "tovk/pde/graphics_state.h"

/* Special values for the index after which an element is inserted. */
enum { kPDEBeforeFirst = -1, kPDEAfterLast = 0x7FFFFFFF };

/* Flags of PDEElementCopy. */
enum {
  kPDECopyForClip = 0x1, /* the copies of paths and texts have no graphics state, as in a clip */
  kPDECopyClipping = 0x2 /* the copy shares the element's clip; otherwise it has none */
};

/* Returns false to stop an enumeration. The element is borrowed. */
typedef BXBool (*PDEElementEnumProc)(PDEElement element, void* clientData);

/* Stores a box around all that the element paints. That of a stroked path has room for the tips of miters, so
 * it is several times as thick as a ruled line. Only for a shading does the clip count. If the element paints
 * nothing, the box's left edge lies beyond its right edge; a text without runs gives zeros. */
TOVK_API void PDEElementGetBBox(PDEElement element, BXFixedRect* box);
/* Paths, images, forms and shadings have a graphics state; text has one for each run. Returns whether
 * `element` has one, and stores it if so. */
TOVK_API BXBool PDEElementHasGState(PDEElement element, PDEGraphicState* state, uint32_t size);
/* Like PDEElementHasGState, but raises when the element has no graphics state. */
TOVK_API void PDEElementGetGState(PDEElement element, PDEGraphicState* state, uint32_t size);
/* Sets the graphics state of the element. If the ExtGState of `state` has LW, LC, LJ, ML, FL, RI or D, those
 * values replace the fields of the record, and the element gets a copy of the ExtGState without them. */
TOVK_API void PDEElementSetGState(PDEElement element, const PDEGraphicState* state, uint32_t size);
/* Stores the matrix from the element's own space to that of the content. That of a form does not include the
 * Matrix entry of the form: see PDEFormGetContent. */
TOVK_API void PDEElementGetMatrix(PDEElement element, BXFixedMatrix* matrix);
/* Sets the matrix of a path, image, form or shading. The element's clip, pattern and soft mask stay where
 * they are. Text raises kBXErrWrongPDEObjectType, other elements kBXErrBadParameter. */
TOVK_API void PDEElementSetMatrix(PDEElement element, const BXFixedMatrix* matrix);
/* Returns the element's clip, borrowed, or NULL when it is not clipped. Other elements may share the clip. */
TOVK_API PDEClip PDEElementGetClip(PDEElement element);
/* Acquires `clip` as the element's clip. NULL removes the clip. */
TOVK_API void PDEElementSetClip(PDEElement element, PDEClip clip);
/* Returns a new element, which the caller releases. It shares its images, forms and ExtGStates with the
 * original, until it is written into another document. A tagged container keeps its MCID: see
 * PDEContentAddElem. PostScript XObjects and the begin and end markers cannot be copied: kBXErrBadParameter.
 */
TOVK_API PDEElement PDEElementCopy(PDEElement element, uint32_t flags);

/* Returns whether the element covers the point, ignoring its clip. A path is tested where it paints; text and
 * images are tested by their boxes. Other elements raise kBXErrWrongPDEObjectType when the point lies in
 * their box. */
TOVK_API BXBool PDEElementIsAtPoint(PDEElement element, BXFixed x, BXFixed y);
/* Returns whether the element meets the rectangle, by the rules of PDEElementIsAtPoint; a shading is tested
 * by its box. A rectangle without area meets nothing. */
TOVK_API BXBool PDEElementIsAtRect(PDEElement element, BXFixedRect rect);

/* Returns the operator that the parser did not know. Such elements are not written. */
TOVK_API BXAtom PDEUnknownGetOpName(PDEUnknown element);

/* ---- Clips ----
 * A clip is a list of paths and texts, and leaves visible what lies inside all of them. It may also hold
 * marked content, and containers and groups of such elements.
 *
 * Text that only clips (render mode 7) is found here alone, in the clips of the elements behind it, and not
 * in the content's list. A search for text must look into both. */

/* Returns an empty clip, which hides nothing. */
TOVK_API PDEClip PDEClipCreate(void);
/* Returns a new clip with copies of the elements. */
TOVK_API PDEClip PDEClipCopy(PDEClip clip);
/* Returns the number of elements in the clip. */
TOVK_API int32_t PDEClipGetNumElems(PDEClip clip);
/* Returns the element at `index`, borrowed; NULL for an index out of range. */
TOVK_API PDEElement PDEClipGetElem(PDEClip clip, int32_t index);
/* Inserts the element after index `after`, and acquires it. An element that cannot be part of a clip raises
 * kBXErrWrongPDEObjectType. */
TOVK_API void PDEClipAddElem(PDEClip clip, int32_t after, PDEElement element);
/* Removes and releases up to `count` elements from `index` on. */
TOVK_API void PDEClipRemoveElems(PDEClip clip, int32_t index, int32_t count);
/* Calls `procedure` for the elements of the clip, descending into containers and groups. Marked-content
 * points (PDEPlace) are skipped. Returns false when `procedure` stopped the enumeration. */
TOVK_API BXBool PDEClipFlattenedEnumElems(PDEClip clip, PDEElementEnumProc procedure, void* clientData);

#endif
