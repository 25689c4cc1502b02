/* The records with which plug-ins open JPEG and JPEG 2000 filters over streams of their own. The procedures
 * are entries of the table "CoreTool":
 *
 *      98  BXStm DCTEncodeStmOpen(BXStm target, uint16_t close, const DCTEncodeRec* params)
 *      99  BXStm JPXEncodeStmOpen(BXStm target, uint16_t close, const JPXEncodeRec* params)
 *     100  BXStm DCTDecodeStmOpen(BXStm source, uint16_t close, const DCTDecodeRec*, DCTDecodeInfoRec*)
 *     101  BXStm JPXDecodeStmOpen(BXStm source, uint16_t close, const JPXDecodeRec*, JPXDecodeInfoRec*)
 *
 * With `close`, closing the filter closes the stream under it too. They return NULL when the filter cannot be
 * made. Each record begins with its size in bytes; a size of 0, or one larger than the record declared here,
 * is refused. */
#ifndef TOVK_FILTER_RECORDS_H
#define TOVK_FILTER_RECORDS_H

#include "tovk/bx.h"

/* ---- DCT (JPEG) ---- */

typedef struct DCTDecodeRec {
  uint32_t size;
  uint16_t upsampling; /* ignored */
} DCTDecodeRec;

typedef struct DCTDecodeInfoRec {
  uint32_t size;
  uint32_t width, height, components;
  float qFactor;           /* estimated from the quantization tables; see DCTEncodeRec */
  uint32_t colorTransform; /* 0 none, 1 YCbCr, 2 YCCK */
  uint16_t hasDensity;     /* if 0, the following three fields are 0 too */
  uint16_t densityUnit;    /* 0 aspect ratio only, 1 pixels per inch, 2 pixels per centimeter */
  uint16_t xDensity, yDensity;
} DCTDecodeInfoRec;

typedef struct DCTEncodeRec {
  uint32_t size;
  uint16_t columns, rows;
  uint8_t colors;
  float qFactor;                     /* scales the quantization: 1 is medium quality, less is better */
  uint16_t hSamples[4], vSamples[4]; /* sampling factors; all count as 1 if the first is 0 */
  uint8_t colorTransform;            /* as in DCTDecodeInfoRec */
  uint16_t hasDensity;               /* 0: no pixel density is written; for files of gray or RGB only */
  uint16_t densityUnit, xDensity, yDensity; /* as in DCTDecodeInfoRec */
  uint8_t progressive;
  uint16_t progression; /* 1 to 4: which sequence of scans a progressive file gets */
} DCTEncodeRec;

/* ---- JPEG 2000 ---- */

typedef struct JPXDecodeRec {
  uint32_t size;
  uint32_t length; /* bytes of encoded data; 0: up to the end of the stream */
} JPXDecodeRec;

typedef struct JPXDecodeInfoRec {
  uint32_t size;
  uint32_t width, height;
  uint8_t hasResolution;
  float resolutionX, resolutionY; /* pixels per inch */
  uint32_t channels;              /* for an image with a palette: the palette's columns */
  uint16_t colorTransform;        /* whether the first three components are stored transformed, as YCbCr */
  uint8_t sampleBits;             /* bits of each sample that the stream delivers */
  uint16_t colorMethod;           /* 0 unknown, 1 an enumerated color space, 2 an ICC profile */
  uint8_t enumColorSpace;         /* the number that JPEG 2000 gives the enumerated space */
  /* The client frees `iccData` and `paletteTable` with BXfree. */
  uint32_t iccSize; /* in bytes */
  void* iccData;
  uint32_t paletteEntries;
  /* Column after column. An entry has one byte, or two if the first column has more than 8 bits. */
  void* paletteTable;
  uint8_t hasOpacity, opacityPremultiplied;
  uint16_t filled; /* set to 1 when the record was filled in */
} JPXDecodeInfoRec;

typedef struct JPXColorSpecRec {
  uint16_t method;        /* 1 an enumerated color space, 2 an ICC profile, 3 vendor-defined */
  uint8_t enumColorSpace; /* the number that JPEG 2000 gives the enumerated space */
  uint32_t iccSize;       /* in bytes */
  const void* iccData;
  int32_t labRange[6];         /* of Lab and Jab: range and offset of each component */
  uint16_t standardIlluminant; /* 0: `temperature` is used in place of `illuminantIndex` */
  uint16_t illuminantIndex;    /* 0 to 7: D50, D65, D75, SA, SC, F2, F7, F11 */
  uint16_t temperature;
} JPXColorSpecRec;

typedef struct JPXEncodePaletteRec {
  int32_t entries, columns;
  uint32_t depths[10];       /* the bits of each column's entries, minus 1 */
  const uint8_t* tables[10]; /* one byte an entry, or two if the first column has 16 bits */
} JPXEncodePaletteRec;

typedef struct JPXEncodeRec {
  uint32_t size;
  uint16_t reserved;
  uint16_t colorTransform; /* whether to store three components transformed, as YCbCr */
  uint16_t encodeLosslessly;
  uint32_t width, height, colors;
  uint32_t bitsPerComponent; /* 1, 2, 4, 8 or 16 */
  uint32_t quality;          /* 1 to 100, the best; 0 means 100 */
  uint32_t rateValue;        /* if not 0, the target size in bits per pixel, used in place of `quality` */
  /* In pixels. 0: one tile, unless the image is large; then tiles of 2,048 pixels. */
  uint32_t tileWidth, tileHeight;
  /* The largest width or height of the lowest resolution level, in pixels; 0: the default. */
  uint32_t resProgressionSize;
  uint16_t resolutionUnit; /* 1 inch, 2 centimeter, else unknown */
  uint16_t resolutionX, resolutionY;
  uint32_t colorSpecCount; /* at least one; the last has the highest precedence */
  const JPXColorSpecRec* colorSpecs;
  const JPXEncodePaletteRec* palette; /* or null */
} JPXEncodeRec;

#endif
