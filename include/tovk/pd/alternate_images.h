/* Alternate images: which version of an image XObject is drawn.
 *
 * The library prints the alternate that is marked DefaultForPrinting, and otherwise uses the image itself. A
 * plug-in decides instead when it replaces PDImageSelectAlternate in the table "PDModel". It may then pass
 * the context that it is given to the other functions here, which raise kBXErrBadParameter for NULL pointers.
 */
#ifndef TOVK_PD_ALTERNATE_IMAGES_H
#define TOVK_PD_ALTERNATE_IMAGES_H

#include "tovk/kel.h"

/* Returns the image stream to draw in the place of `image`. `baseUsed`, which may be NULL, receives whether
 * that is `image` itself. `ticks` is the time that drawing may take, 0 for any; `context` is the drawing
 * under way, or NULL. Malformed alternates count as none. */
TOVK_API KelObj PDImageSelectAlternate(KelObj image, BXBool printing, uint32_t ticks, BXBool* baseUsed,
                                       void* context);

/* What PDImageSelectAlternate does when no plug-in has replaced it: when printing, it returns the first
 * alternate that is marked DefaultForPrinting; in every other case `image`. */
TOVK_API KelObj PDImageSelectAlternateImpl(KelObj image, BXBool printing, uint32_t ticks, BXBool* baseUsed,
                                           void* context);

/* The bounds of the clip in user space, the current transformation matrix, and the matrix from user space to
 * the device. `deviceMatrix` stays as it is when the device does not tell. */
TOVK_API void PDImageSelGetGeoAttr(void* context, BXFixedRect* clipBounds, BXFixedMatrix* matrix,
                                   BXFixedMatrix* deviceMatrix);

/* `device` receives "Display", "PostScript" or "nonPostScriptPrinter"; `bitsPerPixel` those of the device's
 * deepest bitmap, or 0 when it has none; `isValid` always 1. */
TOVK_API void PDImageSelGetDeviceAttr(void* context, BXBool* isValid, uint32_t* bitsPerPixel, BXAtom* device);

/* Replaces the current transformation matrix. Does nothing while printing. */
TOVK_API void PDImageSelAdjustMatrix(void* context, BXFixedMatrix matrix);

#endif
