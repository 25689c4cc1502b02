/* Color spaces, colors and patterns of page content. */
#ifndef TOVK_PDE_COLORS_H
#define TOVK_PDE_COLORS_H

#include "tovk/pde/objects.h"

enum { kPDEMaxColorComponents = 7 };

typedef struct PDEColorValue {
  BXFixed color[kPDEMaxColorComponents];
  PDEDeviceNColors deviceNColors; /* used instead of `color` in a DeviceN space */
  PDEPattern pattern;             /* used in a Pattern space */
} PDEColorValue;

typedef struct PDEColorSpec {
  PDEColorSpace space;
  PDEColorValue value;
} PDEColorSpec;

/* ---- Descriptions of new color spaces; the fields are the entries of the PDF standard ---- */

typedef struct PDECalGrayData {
  float whitePoint[3], blackPoint[3], gamma;
} PDECalGrayData;

typedef struct PDECalRGBData {
  float whitePoint[3], blackPoint[3], gamma[3], matrix[9];
} PDECalRGBData;

typedef struct PDELabData {
  float whitePoint[3], blackPoint[3], range[4];
} PDELabData;

typedef struct PDEICCBasedData {
  size_t size;   /* not read */
  BXStm profile; /* read to its end, and left open */
  uint32_t numComponents;
  PDEColorSpace alternate; /* may be NULL */
} PDEICCBasedData;

typedef struct PDEIndexedData {
  size_t size; /* not read */
  PDEColorSpace base;
  uint16_t hival;
  const void* lookup;
  uint32_t lookupLength;
} PDEIndexedData;

typedef struct PDESeparationData {
  size_t size; /* not read */
  BXAtom name;
  PDEColorSpace alternate;
  KelObj tintTransform;
} PDESeparationData;

typedef struct PDEDeviceNData {
  size_t size; /* not read */
  const BXAtom* names;
  uint32_t numNames;
  PDEColorSpace alternate;
  KelObj tintTransform;
} PDEDeviceNData;

typedef union PDEColorSpaceData {
  const PDECalGrayData* calGray;
  const PDECalRGBData* calRGB;
  const PDELabData* lab;
  const PDEICCBasedData* iccBased;
  const PDEIndexedData* indexed;
  const PDESeparationData* separation;
  const PDEDeviceNData* deviceN;
  PDEColorSpace patternBase; /* NULL if the space is only for colored patterns */
} PDEColorSpaceData;

/* ---- Color spaces ---- */

/* Returns a color space that is only a name: DeviceGray, DeviceRGB, DeviceCMYK, their abbreviations, or
 * Pattern. */
TOVK_API PDEColorSpace PDEColorSpaceCreateFromName(BXAtom family);
/* Returns the color space that a name or an array describes. Asking again for one array returns the same
 * PDEColorSpace with another reference. */
TOVK_API PDEColorSpace PDEColorSpaceCreateFromKelObj(const KelObj* space);
/* Creates a color space from the member of `data` that belongs to `family`; device spaces need no data.
 * Raises kBXErrUnknownPDEColorSpace for other families, and kBXErrBadParameter for a base or alternate space
 * that the standard forbids. */
TOVK_API PDEColorSpace PDEColorSpaceCreate(BXAtom family, const PDEColorSpaceData* data);

/* Returns the family, never abbreviated. */
TOVK_API BXAtom PDEColorSpaceGetName(PDEColorSpace space);
/* Stores the name or array that describes the color space. */
TOVK_API void PDEColorSpaceGetKelObj(PDEColorSpace space, KelObj* obj);
/* Returns how many values a color has. In a Pattern space they are those of its base, or 1 without a base.
 * Raises kBXErrUnknownPDEColorSpace for a space that is unknown or malformed. */
TOVK_API int32_t PDEColorSpaceGetNumComps(PDEColorSpace space);
/* Returns the family of the base of an Indexed or Pattern space; BXAtomNull without one. Other spaces raise
 * kBXErrUnknownPDEColorSpace. */
TOVK_API BXAtom PDEColorSpaceGetBase(PDEColorSpace space);
/* Returns the number of components of the base of an Indexed or Pattern space. Raises
 * kBXErrUnknownPDEColorSpace when there is no base. */
TOVK_API uint32_t PDEColorSpaceGetBaseNumComps(PDEColorSpace space);
/* Returns the highest index of an Indexed space. Raises kBXErrBadHiVal unless it is from 0 to 255. */
TOVK_API int32_t PDEColorSpaceGetHiVal(PDEColorSpace space);
/* Copies the (hival + 1) * base components bytes of an Indexed space's table. A shorter table is copied too,
 * and then raises kBXErrColorTableShort. */
TOVK_API void PDEColorSpaceGetCTable(PDEColorSpace space, uint8_t* table);

/* Converts a color for display; the results run from 0 to 1. A pattern is mid gray, and a color that cannot
 * be converted is black. Does nothing when a pointer is NULL. */
TOVK_API void PDEColorSpecTosRGBValues(PDEColorSpec color, BXFixed* red, BXFixed* green, BXFixed* blue);

/* Creates a color space from one of the graphics layer, QEL. `space` stays the
 * caller's. Raises kBXErrBadParameter for a space that PDF cannot express. */
TOVK_API PDEColorSpace PDEColorSpaceCreateFromQELColorSpace(void* space);
/* Returns the equivalent color space of the graphics layer, with a reference that the caller owns. Returns
 * NULL for a Pattern space. */
TOVK_API void* PDEColorSpaceGetQELColorSpace(PDEColorSpace space);

/* ---- Colors that are objects ---- */

/* Creates a DeviceN color with a copy of the `count` tints. */
TOVK_API PDEDeviceNColors PDEDeviceNColorsCreate(const BXFixed* values, int32_t count);
/* Returns one of the tints. */
TOVK_API BXFixed PDEDeviceNColorsGetColorValue(PDEDeviceNColors colors, int32_t index);

/* Returns the object for a pattern dictionary or stream, whose entries are not checked. The cell of an
 * uncolored pattern (PaintType 2) must not set colors: write it with kPDEContentOmitInitial. */
TOVK_API PDEPattern PDEPatternCreate(const KelObj* pattern);
/* Stores the pattern's dictionary or stream. */
TOVK_API void PDEPatternGetKelObj(PDEPattern pattern, KelObj* obj);

#endif
