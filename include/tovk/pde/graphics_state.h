/* The graphics state of elements, with ExtGStates, soft masks and transparency groups. */
#ifndef TOVK_PDE_GRAPHICS_STATE_H
#define TOVK_PDE_GRAPHICS_STATE_H

#include "tovk/pde/colors.h"

/* PDEGraphicState.wasSetFlags. An element that was parsed from a form inherits what was not set from where
 * the form is painted; a bit beyond these tells such a state. What a new element does not set has the value
 * in its record, in a form too; only what its ExtGState leaves unset, such as the opacity, is inherited. */
enum {
  kPDEFillColorSpaceWasSet = 0x001,
  kPDEFillColorValueWasSet = 0x002,
  kPDEStrokeColorSpaceWasSet = 0x004,
  kPDEStrokeColorValueWasSet = 0x008,
  kPDEDashWasSet = 0x010,
  kPDELineWidthWasSet = 0x020,
  kPDEMiterLimitWasSet = 0x040,
  kPDEFlatnessWasSet = 0x080,
  kPDELineCapWasSet = 0x100,
  kPDELineJoinWasSet = 0x200,
  kPDERenderIntentWasSet = 0x400,
  kPDEExtGStateWasSet = 0x800
};

enum { kPDEMaxDashes = 11 };

typedef struct PDEDash {
  BXFixed phase;
  int32_t count; /* the number of lengths; 0 for a solid line */
  BXFixed lengths[kPDEMaxDashes];
} PDEDash;

/* The library acquires the objects of a record that it is given. Those of a record that it fills are
 * borrowed. */
typedef struct PDEGraphicState {
  uint32_t wasSetFlags;
  PDEColorSpec fill;
  PDEColorSpec stroke;
  PDEDash dash;
  BXFixed lineWidth;
  BXFixed miterLimit; /* below 1 counts as 10 when a record is set */
  BXFixed flatness;
  int32_t lineCap;
  int32_t lineJoin;
  BXAtom renderIntent;    /* 0 or BXAtomNull when no rendering intent is set */
  PDEExtGState extGState; /* may be NULL */
} PDEGraphicState;

/* Stores the default graphics state: black in DeviceGray, line width 1, miter limit 10, all else 0. The
 * record holds a reference to each of its two color spaces, which the caller releases. Raises
 * kBXErrBadParameter when `size` is less than sizeof(PDEGraphicState). */
TOVK_API void PDEDefaultGState(PDEGraphicState* state, uint32_t size);

/* ---- ExtGStates ----
 * A setter changes the dictionary, for all elements that use it. */

/* Returns the object for an ExtGState dictionary. Asking again for one dictionary returns the same
 * PDEExtGState with another reference. */
TOVK_API PDEExtGState PDEExtGStateCreate(const KelObj* dict);
/* Creates an ExtGState, with a new dictionary in `doc` that sets nothing. */
TOVK_API PDEExtGState PDEExtGStateCreateNew(KelDoc doc);
/* Stores the ExtGState dictionary. If the parser has merged it from several gs operators, it lives only as
 * long as `state`. */
TOVK_API void PDEExtGStateGetKelObj(PDEExtGState state, KelObj* dict);

/* Returns the overprint mode, OPM; without that entry, 0. */
TOVK_API int32_t PDEExtGStateGetOPM(PDEExtGState state);
/* Sets the overprint mode, OPM. */
TOVK_API void PDEExtGStateSetOPM(PDEExtGState state, int32_t mode);
/* Returns automatic stroke adjustment, SA; without that entry, false. */
TOVK_API BXBool PDEExtGStateGetSA(PDEExtGState state);
/* Sets automatic stroke adjustment, SA. */
TOVK_API void PDEExtGStateSetSA(PDEExtGState state, BXBool adjust);
/* Returns the overprint of fills, op; without that entry, that of strokes. */
TOVK_API BXBool PDEExtGStateGetOPFill(PDEExtGState state);
/* Sets the overprint of fills, op. */
TOVK_API void PDEExtGStateSetOPFill(PDEExtGState state, BXBool overprint);
/* Returns the overprint of strokes, OP; without that entry, false. */
TOVK_API BXBool PDEExtGStateGetOPStroke(PDEExtGState state);
/* Sets the overprint of strokes, OP. */
TOVK_API void PDEExtGStateSetOPStroke(PDEExtGState state, BXBool overprint);
/* Returns the constant alpha of fills, ca; without that entry, 1. */
TOVK_API BXFixed PDEExtGStateGetOpacityFill(PDEExtGState state);
/* Sets the constant alpha of fills, ca. A value outside 0 to 1 raises kBXErrBadParameter. */
TOVK_API void PDEExtGStateSetOpacityFill(PDEExtGState state, BXFixed opacity);
/* Returns the constant alpha of strokes, CA; without that entry, 1. */
TOVK_API BXFixed PDEExtGStateGetOpacityStroke(PDEExtGState state);
/* Sets the constant alpha of strokes, CA. A value outside 0 to 1 raises kBXErrBadParameter. */
TOVK_API void PDEExtGStateSetOpacityStroke(PDEExtGState state, BXFixed opacity);
/* Returns the blend mode, BM; without that entry, Normal. Of an array of modes it returns the first. */
TOVK_API BXAtom PDEExtGStateGetBlendMode(PDEExtGState state);
/* Sets the blend mode, BM. A mode that the standard lacks raises kBXErrBadParameter. */
TOVK_API void PDEExtGStateSetBlendMode(PDEExtGState state, BXAtom mode);
/* Returns whether alpha is shape, AIS; without that entry, false. */
TOVK_API BXBool PDEExtGStateGetAIS(PDEExtGState state);
/* Sets whether alpha is shape, AIS. */
TOVK_API void PDEExtGStateSetAIS(PDEExtGState state, BXBool alphaIsShape);
/* Returns text knockout, TK; without that entry, true. */
TOVK_API BXBool PDEExtGStateGetTK(PDEExtGState state);
/* Sets text knockout, TK. */
TOVK_API void PDEExtGStateSetTK(PDEExtGState state, BXBool knockout);
/* Whether there is an SMask entry, even the name None. */
TOVK_API BXBool PDEExtGStateHasSoftMask(PDEExtGState state);
/* Returns the soft mask, or NULL when SMask is missing or is neither a dictionary nor a name. */
TOVK_API PDESoftMask PDEExtGStateAcquireSoftMask(PDEExtGState state);
/* Sets the SMask entry. The mask's coordinates are those of the content stream that is written; the matrix of
 * an element that uses the mask does not apply to them. */
TOVK_API void PDEExtGStateSetSoftMask(PDEExtGState state, PDESoftMask mask);

/* ---- Soft masks ----
 * A mask is a dictionary or the name None. On None the setters do nothing and the getters find nothing. */

typedef enum PDESoftMaskType { kPDESoftMaskLuminosity = 1, kPDESoftMaskAlpha = 2 } PDESoftMaskType;

/* Returns the object for a soft-mask dictionary or the name None; anything else raises kBXErrBadParameter. */
TOVK_API PDESoftMask PDESoftMaskCreateFromKelObj(const KelObj* mask);
/* Returns the mask None, whatever `name` is. */
TOVK_API PDESoftMask PDESoftMaskCreateFromName(BXAtom name);
/* Creates a mask with a new dictionary in `doc`. `type` is a PDESoftMaskType; `group` is a form that is a
 * transparency group. */
TOVK_API PDESoftMask PDESoftMaskCreate(KelDoc doc, int32_t type, PDEForm group);
/* Stores the mask's dictionary, or the name None. */
TOVK_API void PDESoftMaskGetKelObj(PDESoftMask mask, KelObj* obj);
/* Returns the name of a mask that is a name, and BXAtomNull for a dictionary. */
TOVK_API BXAtom PDESoftMaskGetName(PDESoftMask mask);
/* Returns a new element for the mask's group, placed by `matrix`; NULL for None. */
TOVK_API PDEForm PDESoftMaskAcquireForm(PDESoftMask mask, const BXFixedMatrix* matrix);
/* Replaces the mask's group. */
TOVK_API void PDESoftMaskSetXGroup(PDESoftMask mask, PDEForm group);
/* Copies at most `count` values of BC and returns how many; with NULL `values`, how many there are. */
TOVK_API int32_t PDESoftMaskGetBackdropColor(PDESoftMask mask, BXFixed* values, int32_t count);
/* Sets BC to the `count` values. Does nothing when there are no values. */
TOVK_API void PDESoftMaskSetBackdropColor(PDESoftMask mask, const BXFixed* values, int32_t count);
/* Returns the entry TR; the null object when there is none. */
TOVK_API KelObj PDESoftMaskGetTransferFunction(PDESoftMask mask);
/* Sets TR. A function of another document is copied; the null object removes the entry. */
TOVK_API void PDESoftMaskSetTransferFunction(PDESoftMask mask, KelObj function);

/* ---- The group dictionaries of forms ---- */

enum { kPDEXGroupTransparency = 1 };

/* Returns the object for a group dictionary; anything else raises kBXErrBadParameter. */
TOVK_API PDEXGroup PDEXGroupCreateFromKelObj(const KelObj* dict);
/* Creates a group with a new dictionary in `doc`. `type` must be kPDEXGroupTransparency. */
TOVK_API PDEXGroup PDEXGroupCreate(KelDoc doc, int32_t type);
/* Stores the group dictionary. */
TOVK_API void PDEXGroupGetKelObj(PDEXGroup group, KelObj* dict);
/* Returns whether the group is a knockout group (the entry K). A K that is not a boolean counts as false. */
TOVK_API BXBool PDEXGroupGetKnockout(PDEXGroup group);
/* Sets whether the group is a knockout group. */
TOVK_API void PDEXGroupSetKnockout(PDEXGroup group, BXBool knockout);
/* Returns whether the group is isolated (the entry I). An I that is not a boolean counts as false. */
TOVK_API BXBool PDEXGroupGetIsolated(PDEXGroup group);
/* Sets whether the group is isolated. */
TOVK_API void PDEXGroupSetIsolated(PDEXGroup group, BXBool isolated);
/* Returns the blending color space CS; NULL when there is none. */
TOVK_API PDEColorSpace PDEXGroupAcquireColorSpace(PDEXGroup group);
/* Sets the blending color space. One of another document is copied. */
TOVK_API void PDEXGroupSetColorSpace(PDEXGroup group, PDEColorSpace space);

#endif
