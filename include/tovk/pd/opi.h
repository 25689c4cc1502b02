/* OPI dictionaries, as a print client's `opiProc` gets them. Such a dictionary describes the original of a
 * low-resolution proxy image. The fields correspond to the keys of the dictionary. A field that has a
 * bit in `present` is valid only if that bit is set. Lists are in the order of the file. */
#ifndef TOVK_PD_OPI_H
#define TOVK_PD_OPI_H

#include "tovk/pd/types.h"

/* An ASCII field of the original's TIFF file. */
typedef struct PDOPITag {
  int32_t number;
  int32_t numTexts; /* always 1 in OPI 1.3 */
  const char* const* texts;
} PDOPITag;

/* Bits of PDOPI13Info.present. */
enum {
  kPDOPI13Tags = 0x1,
  kPDOPI13Color = 0x2,
  kPDOPI13ColorType = 0x4,
  kPDOPI13CropFixed = 0x8,
  kPDOPI13CropRect = 0x10,
  kPDOPI13File = 0x40,
  kPDOPI13GrayMap = 0x80,
  kPDOPI13ID = 0x100,
  kPDOPI13Overprint = 0x200,
  kPDOPI13Position = 0x400,
  kPDOPI13Resolution = 0x800,
  kPDOPI13Tint = 0x1000,
  kPDOPI13Transparency = 0x2000,
  kPDOPI13ImageType = 0x4000,
  kPDOPI13Comments = 0x8000
};

/* Values of PDOPI13Info.colorType. */
enum { kPDOPISpot, kPDOPIProcess, kPDOPISeparation, kPDOPIIntrinsic };

typedef struct PDOPI13Info {
  const PDOPITag* tags;
  int32_t numTags;
  float color[4]; /* cyan, magenta, yellow, black */
  const char* colorName;
  int32_t colorType;
  float cropFixed[4];
  int32_t cropRect[4];
  int32_t size[2];
  PDFileSpec file;
  const uint16_t* grayMap;
  uint16_t grayMapLength;
  const char* imageID;
  BXBool overprint;
  float position[8];
  float resolution[2];
  float tint;
  BXBool transparency;
  int32_t imageType[2];
  const char* comments;
  uint32_t present;
} PDOPI13Info;

/* Bits of PDOPI20Info.present. */
enum {
  kPDOPI20CropRect = 0x1,
  kPDOPI20Size = 0x2,
  kPDOPI20File = 0x4,
  kPDOPI20Inks = 0x8,
  kPDOPI20Overprint = 0x10,
  kPDOPI20IncludedSize = 0x20,
  kPDOPI20IncludedQuality = 0x40,
  kPDOPI20MainImage = 0x80,
  kPDOPI20Tags = 0x100
};

/* Values of PDOPI20Info.inkKind. */
enum { kPDOPIRegistration, kPDOPIFullColor, kPDOPIMonochrome };

typedef struct PDOPIInk {
  const char* name;
  float tint;
} PDOPIInk;

typedef struct PDOPI20Info {
  float cropRect[4];
  float size[2];
  PDFileSpec file;
  int32_t inkKind;
  const PDOPIInk* inks; /* NULL unless inkKind is kPDOPIMonochrome */
  int32_t numInks;
  BXBool overprint;
  int32_t includedSize[2];
  float includedQuality;
  const char* mainImage;
  const PDOPITag* tags;
  int32_t numTags;
  uint32_t present;
} PDOPI20Info;

/* Values of PDOPIInfo.version, which says which member of `fields` is valid. */
enum { kPDOPIVersion13, kPDOPIVersion20 };

typedef struct PDOPIInfo {
  int32_t version;
  const char* fileName; /* the path of the original image; may be empty */
  union {
    const PDOPI13Info* v13;
    const PDOPI20Info* v20;
  } fields;
} PDOPIInfo;

#endif
