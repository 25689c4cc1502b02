/* The records with which plug-ins open JPEG and JPEG 2000 filters over streams of their own. The procedures
 * are entries of the table "CoreTool":
 *
 *      98  BXStm DCTEncodeStmOpen(BXStm target, uint16_t close, const DCTEncodeRec* params)
 *      99  BXStm JPXEncodeStmOpen(BXStm target, uint16_t close, const JPXEncodeRec* params)
 *     100  BXStm DCTDecodeStmOpen(BXStm source, uint16_t close, const DCTDecodeRec*, DCTDecodeInfoRec*)
 *     101  BXStm JPXDecodeStmOpen(BXStm source, uint16_t close, const JPXDecodeRec*, JPXDecodeInfoRec*)
 *
 * With `close`, closing the filter closes the stream under it too. They return NULL when the filter cannot be
 * made. Records begin with their size; one that is 0 or larger than the record is refused. */
#ifndef TOVK_FILTER_RECORDS_H
#define TOVK_FILTER_RECORDS_H

#include "tovk/bx.h"

/* ---- DCT (JPEG) ---- */

typedef struct DCTDecodeRec {
  uint32_t size;
  uint16_t upsampling; /* a wish for speed or smoothness that this decoder has no use for */
} DCTDecodeRec;

typedef struct DCTDecodeInfoRec {
  uint32_t size;
  uint32_t width, height, components;
  float qFactor;           /* as the encoder was probably told */
  uint32_t colorTransform; /* 0 as they are, 1 brightness and two differences, 2 the same with black */
  uint16_t hasDensity;     /* the others are 0 without it */
  uint16_t densityUnit;    /* 0 only proportions, 1 inch, 2 centimetre */
  uint16_t xDensity, yDensity;
} DCTDecodeInfoRec;

typedef struct DCTEncodeRec {
  uint32_t size;
  uint16_t columns, rows;
  uint8_t colors;
  float qFactor;                     /* 1 gives medium quality, less is finer */
  uint16_t hSamples[4], vSamples[4]; /* all 1 when the first one is 0 */
  uint8_t colorTransform;
  uint16_t hasDensity; /* else the file says none */
  uint16_t densityUnit, xDensity, yDensity;
  uint8_t progressive;
  uint16_t progression; /* 1 to 4: the order of its scans */
} DCTEncodeRec;

/* ---- JPEG 2000 ---- */

typedef struct JPXDecodeRec {
  uint32_t size;
  uint32_t length; /* of the data; 0: all there is */
} JPXDecodeRec;

typedef struct JPXDecodeInfoRec {
  uint32_t size;
  uint32_t width, height;
  uint8_t hasResolution;
  float xResolution, yResolution; /* pixels to the inch */
  uint32_t channels;              /* with a palette, the number of its columns */
  uint16_t colorTransform;
  uint8_t sampleBits;   /* of the samples that are read */
  uint16_t colorMethod; /* 0 unknown, 1 a color space of the file format, 2 a profile */
  uint8_t colorSpace;
  /* These two blocks are the client's, to be freed with BXfree. */
  uint32_t profileSize;
  void* profile;
  uint32_t paletteEntries;
  void* palette; /* column after column, in bytes, or in pairs of bytes when the first column is deeper */
  uint8_t hasOpacity, opacityPremultiplied;
  uint16_t filled; /* 1 */
} JPXDecodeInfoRec;

typedef struct JPXColorSpecRec {
  uint16_t method; /* 1 a color space of the file format, 2 a profile, 3 a vendor's */
  uint8_t colorSpace;
  uint32_t profileSize;
  const void* profile;
  int32_t range[6];       /* of Lab and Jab: range and offset of each component */
  uint16_t hasIlluminant; /* else there is a color temperature */
  uint16_t illuminant;    /* from 0 on: D50, D65, D75, SA, SC, F2, F7, F11 */
  uint16_t temperature;
} JPXColorSpecRec;

typedef struct JPXEncodePaletteRec {
  int32_t entries, columns;
  uint32_t depths[10];       /* of each column, less 1 */
  const uint8_t* tables[10]; /* in bytes, or in pairs of bytes when the first column has 16 bits */
} JPXEncodePaletteRec;

typedef struct JPXEncodeRec {
  uint32_t size;
  uint16_t reserved;
  uint16_t colorTransform;
  uint16_t lossless;
  uint32_t width, height, colors, bitsPerComponent;
  uint32_t quality;      /* 1 to 100 */
  uint32_t bitsPerPixel; /* in place of the quality, unless 0 */
  uint32_t tileWidth, tileHeight;
  uint32_t resProgressionSize; /* how long the smallest size of the picture may be, in pixels; 0: as usual */
  uint16_t resolutionUnit;     /* 1 inch, 2 centimetre, else unknown */
  uint16_t xResolution, yResolution;
  uint32_t colorSpecCount; /* at least one; the last one counts most */
  const JPXColorSpecRec* colorSpecs;
  const JPXEncodePaletteRec* palette; /* or null */
} JPXEncodeRec;

#endif
