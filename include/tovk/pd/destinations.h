/* Destinations: a page and a view of it. */
#ifndef TOVK_PD_DESTINATIONS_H
#define TOVK_PD_DESTINATIONS_H

#include "tovk/pd/types.h"

#define kPDUnspecified ((BXFixed)INT32_MIN) /* a coordinate or zoom that the viewer leaves unchanged */

/* Returns a new destination in `doc`, a direct array. `fitType` is XYZ, Fit, FitH, FitV, FitR, FitB, FitBH or
 * FitBV. `rect` is the area to show in default user space, with all four sides set; or NULL. Coordinates are
 * rounded to whole points. A page of another document is stored by its index. Raises kBXErrBadAction for
 * another fit type, and kBXErrNotPermitted when `doc` may not be modified. */
TOVK_API PDViewDest PDViewDestCreate(PDDoc doc, PDPage page, BXAtom fitType, const BXFixedRect* rect,
                                     BXFixed zoom);
/* Destroys the array. Never raises. */
TOVK_API void PDViewDestDestroy(PDViewDest dest);
/* Whether the destination is an array that begins with a page dictionary or a page index. */
TOVK_API BXBool PDViewDestIsValid(PDViewDest dest);
/* Returns the object as a destination. Raises kBXErrBadAction unless it is a valid one. */
TOVK_API PDViewDest PDViewDestFromKelObj(KelObj obj);
/* The array; the null object when the destination is not valid. */
TOVK_API KelObj PDViewDestGetKelObj(PDViewDest dest);
/* Stores the page index, which is -1 when the page was deleted, the fit type, and the coordinates and zoom,
 * which are kPDUnspecified where the destination has none. Any pointer may be NULL. Raises kBXErrBadAction
 * for anything but an array: resolve names first. */
TOVK_API void PDViewDestGetAttr(PDViewDest dest, int32_t* page, BXAtom* fitType, BXFixedRect* rect,
                                BXFixed* zoom);
/* Returns the destination that a name or a string stands for, or the null object. Any other object is
 * returned as it is. */
TOVK_API KelObj PDViewDestResolve(KelObj dest, PDDoc doc);
/* Returns the value of a key in a name tree, or the null object. Unlike PDNameTreeGet, a key in the host
 * encoding also finds the same text in UTF-16. */
TOVK_API KelObj PDNameTreeLookup(KelObj tree, const char* key, int32_t length);

#endif
