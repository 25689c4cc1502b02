/* What a JPEG 2000 image says about its colors: its color specifications and its palette.
 *
 * Both are objects of the page content model. They come from PDEImageJPXAcquireJPXColorSpace and
 * PDEImageJPXAcquirePalette, and are released with PDERelease. Every function here raises
 * kBXErrWrongPDEObjectType for NULL or an object of another kind. */
#ifndef TOVK_JPX_H
#define TOVK_JPX_H

#include "tovk/pde/objects.h"

/* How a JPEG 2000 file describes a color space. */
typedef enum JPXColorSpaceType {
  kJPXColorSpaceUnknown,
  kJPXColorSpaceEnumerated,
  kJPXColorSpaceRestrictedICC,
  kJPXColorSpaceAnyICC,
  kJPXColorSpaceVendor
} JPXColorSpaceType;

/* Only CIELab (14) and CIEJab (19) fill more than the first field. */
typedef struct JPXCSEnumAttrs {
  uint32_t colorSpace; /* the number that JPEG 2000 gives the color space, such as 16 for sRGB */
  BXBool isStandardIlluminant;
  /* The characters of its name, such as 0x443530 for D50, or 0x43540000 plus a color temperature in kelvins.
   */
  uint32_t illuminant;
  int32_t parameters[4]; /* the ranges of L, a and b, and the offset of b */
  uint32_t reserved[2];
} JPXCSEnumAttrs;

/* Returns the color space of the next lower precedence, which the caller releases; NULL after the last. */
TOVK_API JPXColorSpace JPXColorSpaceAcquireNext(JPXColorSpace specification);
/* Returns how the color space is described. */
TOVK_API JPXColorSpaceType JPXColorSpaceGetType(JPXColorSpace specification);
/* Fills `attrs` and returns 1 for an enumerated color space; returns 0 for any other. */
TOVK_API BXBool JPXColorSpaceGetEnumAttrs(JPXColorSpace specification, JPXCSEnumAttrs* attrs);
/* Copies at most `size` bytes of the ICC profile and returns their number; with a NULL buffer, returns the
 * length of the profile. 0 when there is none. Raises kBXErrBadParameter for a negative size. */
TOVK_API int32_t JPXColorSpaceGetProfile(JPXColorSpace specification, uint8_t* buffer, int32_t size);

/* Returns the number of colors. */
TOVK_API int32_t JPXPaletteGetNumEntries(JPXPalette palette);
/* Returns the number of components of each color, at most 24. */
TOVK_API int32_t JPXPaletteGetNumComponents(JPXPalette palette);
/* Writes the bits of each component to `depths`, and returns the number of components. */
TOVK_API int32_t JPXPaletteGetBitDepths(JPXPalette palette, int32_t* depths);
/* Returns a stream of the colors one after the other, each component in as many bytes as it needs, the high
 * byte first. The caller closes it with BXStmClose. `size`, which may be NULL, receives its length. */
TOVK_API BXStm JPXPaletteGetTable(JPXPalette palette, int32_t* size);

#endif
