/* The settings of a PostScript job. Start from the defaults, since a zeroed record prints nothing:
 *
 *     PrintParamsRec params = PRINT_PARAMS_DEFAULTS;
 *     params.psLevel = 3;
 *
 * A job works on a copy. Of a record that is shorter than this header's, the rest counts as the defaults. */
#ifndef TOVK_PD_PRINT_PARAMS_H
#define TOVK_PD_PRINT_PARAMS_H

#include "tovk/pd/types.h"

/* Odd and even as people count, from 1. Any other code also takes every second page, from `first` on. */
enum { PrintRangeAll = -3, PrintRangeOdd = -4, PrintRangeEven = -5 };

/* Pages count from 0. A `last` below 0 or behind the document means its last page. */
typedef struct PrintPageRange {
  int32_t first;
  int32_t last;
  int32_t code;
} PrintPageRange;

enum {                       /* annotMode */
       kPDPrintNoAnnots = 0, /* form fields print all the same */
       kPDPrintAllAnnots = 1,
       kPDPrintStampsAndFields = 2,
       kPDPrintFieldsOnly = 3
};

enum { /* annotFlagMode: 1, and these bits */
       kPDPrintTrapNetworks = 0x2,
       kPDPrintPrinterMarkAnnots = 0x4
};

enum { /* epsMode */
       kPDPrintPostScript = 0,
       kPDPrintEPS = 1,
       kPDPrintEPSWithPreview = 2 /* and 3; only TOVKPrintDoc adds the preview */
};

enum {                     /* when fonts, procsets and other resources go to the printer */
       kPDSendInSetup = 0, /* once; what only one page uses goes with that page */
       kPDSendWithPage = 1,
       kPDSendNever = 2,      /* the printer has it */
       kPDSendAtFirstUse = 3, /* fonts only, from LanguageLevel 2 */
       kPDSendInPageSetup = 4
};

enum {                             /* compositeFontMode; with any other value nothing is sent for the font */
       kPDSendSubstituteFonts = 0, /* those that drawing uses */
       kPDUsePrinterFonts = 1      /* and send only what printers may lack; from LanguageLevel 2 */
};

enum { /* printerMarks */
       kPDMarkTintStrips = 0x1,
       kPDMarkRegistration = 0x2,
       kPDMarkPageCorners = 0x4,
       kPDMarkBleedCorners = 0x8,
       kPDMarkPageInfo = 0x10,
       kPDMarkTrimCorners = 0x20
};

enum { kPDMirrorNone = 1, kPDMirrorHorizontal = 2, kPDMirrorVertical = 4, kPDMirrorBoth = 8 };

enum { kPDTileNever = 0, kPDTileAlways = 1, kPDTileLargePages = 2 };

enum { kPDFlattenOverprintOfSpotsOnly = 1 }; /* flattenOption */

/* DeviceMediaRec.flags. It changes nothing: the fonts that this library writes need no procsets. */
enum { kPDMediaSendFontSupport = 0x4 };

/* The paper of a device, in points, and the tile of a page that is to be printed on it. */
typedef struct DeviceMediaRec {
  uint32_t reserved1[2];
  uint32_t flags;
  int32_t mediaWidth;
  int32_t mediaHeight;
  uint32_t reserved2[3];
  uint32_t tileNoOffsetX; /* not 0: tileOffsetX does not count */
  uint32_t tileNoOffsetY;
  int32_t tileColumns;
  int32_t tileRows;
  int32_t tileOffsetX; /* moves the page right on the medium */
  int32_t tileOffsetY; /* and down */
  uint32_t imageableWidth;
  uint32_t imageableHeight;
  uint32_t imageableLeft;
  uint32_t imageableTop;
  uint32_t tileMargin;  /* added to both offsets */
  int32_t tileRotation; /* in degrees */
  uint32_t reserved3[2];
  double deviceValue;
} DeviceMediaRec;

enum { /* FlattenerSettingsRec.tilingMode */
       kPDFlattenWhole = 0,
       kPDFlattenInTiles = 1,   /* of about tileSize each way */
       kPDFlattenInOwnTiles = 2 /* as the flattener likes: one tile */
};

/* How pages with transparency become opaque marks and images. Other pages do not change. */
typedef struct FlattenerSettingsRec {
  uint32_t size; /* sizeof(FlattenerSettingsRec) */
  uint32_t tilingMode;
  BXBool textAsOutlines;     /* all text becomes paths, so that it looks as it does in the images */
  BXBool options[2];         /* not used */
  BXBool strokesAsOutlines;  /* all strokes become fills */
  BXBool clipComplexRegions; /* images are clipped to the boxes of the marks that need them */
  BXBool sixthOption;        /* not used */
  /* In dots per inch; below 1 the default. */
  float gradientResolution;   /* of shadings that become images by themselves, below LanguageLevel 3 */
  float rasterResolution;     /* of the images */
  float pathResolution;       /* to which the outlines of strokes are exact */
  uint32_t tileSize;          /* in points; 0 for no tiles */
  uint32_t maxImageSize;      /* bytes of one image; 0 for no limit */
  uint32_t adaptiveThreshold; /* not used */
  /* Opaque marks overprint in the printer; with 0 they are mixed with what lies under them. It counts as 0
   * from the first page on whose overprinting is simulated. */
  BXBool preserveOverprint;
  uint16_t reserved;
} FlattenerSettingsRec;

#define FLATTENER_SETTINGS_DEFAULTS                                                           \
  {                                                                                           \
    .size = sizeof(FlattenerSettingsRec), .gradientResolution = 150, .rasterResolution = 300, \
    .pathResolution = 800, .tileSize = 250, .maxImageSize = 5243000, .preserveOverprint = 1   \
  }

/* Fields that are said to be "reported" only show in the job's comment on its settings. */
typedef struct PrintParamsRec {
  uint32_t size;              /* sizeof(PrintParamsRec) */
  PrintPageRange* pageRanges; /* NULL: all pages. The job normalizes the array in place. */
  int32_t numPageRanges;
  BXBool shrinkToFit;
  BXBool expandToFit;     /* counts only with shrinkToFit */
  BXBool rotateAndCenter; /* as autoRotate and center together */
  int16_t annotMode;
  int16_t annotFlagMode;
  BXBool emitDocStructure; /* 0: the library writes nothing, and only calls the client's procedures */
  int32_t psLevel;         /* the LanguageLevel, 1 to 3 */
  uint16_t epsMode;        /* an EPS file holds the first page of the first range */

  uint16_t fontPolicyBase13; /* Courier, Helvetica, Times and Symbol, when not embedded */
  uint16_t fontPolicyEmbedded;
  uint16_t fontPolicyType1; /* not embedded, as TrueType and Type0 */
  uint16_t fontPolicyAux;   /* not used */
  uint16_t fontPolicyTrueType;
  uint16_t fontPolicyType0;
  uint16_t procsetPolicy; /* other than kPDSendInSetup: the procsets are not written */
  int16_t resourcePolicy;
  uint16_t reserved1;
  uint32_t fontVMBudget; /* bytes after which kPDSendAtFirstUse fonts leave local memory; 0 for never */

  BXBool pageSaveRestore;    /* each page between save and restore, and followed by showpage */
  BXBool trueTypeFlag;       /* reported */
  BXBool setPageSize;        /* ask for a medium of the page's size */
  BXBool emitDSC;            /* comments by the Document Structuring Conventions */
  BXBool emitPDFVars;        /* open and initialize the procsets' dictionaries */
  BXBool separationsEPS;     /* a LanguageLevel 1 EPS file that separating programs understand */
  BXBool binaryOK;           /* the channel takes all 256 byte values */
  BXBool noCompression;      /* samples that the library decodes are not compressed again */
  BXBool delimitPassThrough; /* a comment ends data that is passed on still encoded */
  BXBool trueTypeOption;     /* TrueType fonts go as Type 42 fonts */
  float scale;               /* percent; 0 means 100 */
  BXBool externalData;       /* the printer may open the files that image streams name */
  BXBool emitHalftones;
  BXBool emitPSXObjects; /* runs PostScript code of the document: only for files that are trusted */
  BXBool center;
  BXBool decodedJPEG2000;
  BXBool emitHalftonesAlt; /* not used */
  BXFixedRect boundingBox; /* all 0: that of the pages */
  BXBool fontNameOption;   /* downloaded fonts keep the names that the document gives them */
  BXBool usePageMatrix;    /* pages are only turned upright, not placed on a medium */
  BXBool reverseOrder;
  uint16_t reserved2;
  BXFixedRect* pageArea; /* NULL: the crop box */
  BXBool clipEPSToBBox;  /* with emitDSC */
  BXBool emitTransfer;
  BXBool emitBlackGeneration;
  BXBool emitUndercolorRemoval;
  uint16_t compositeFontMode; /* for Chinese, Japanese and Korean fonts that are not embedded */
  BXBool noFontSubstitution;  /* a CID font that the printer lacks paints nothing, and no other stands in */
  BXBool emitSCSA;            /* ICC-based color spaces go as device spaces */
  BXBool combineTransfer;     /* the device's own transfer function follows the document's */
  BXBool type5HalftonesAtLevel1;
  BXBool generatedMasks;
  BXBool refuseUnseparableImages; /* with separationsEPS */
  int16_t tileMode;               /* other than kPDTileNever it needs deviceMedia */
  DeviceMediaRec* deviceMedia;
  BXBool autoRotate; /* turn pages whose orientation differs from the medium's */

  BXBool useColorMgmtMethod; /* convert colors on the host, to the profile named in colorMgmtMethod */
  char colorMgmtMethod[256];
  int32_t colorMgmtValue; /* the atom of the device's process color model, such as DeviceCMYK */
  BXBool useVMPerPage;    /* fonts get their glyphs as they are used */
  BXBool simulateOverprint;
  int32_t flattenOption;
  BXBool useGlobalVM;   /* fonts go to global memory, and outlive their page */
  BXBool crdWorkaround; /* disable setcolorrendering */
  uint32_t reserved3;
  int32_t mediaWidth; /* set in the job's copy when a medium is selected */
  int32_t mediaHeight;
  uint32_t rasterResolution;   /* dots per inch of what is printed as an image */
  uint32_t gradientResolution; /* of meshes below LanguageLevel 3. flattenerSettings override both. */
  /* 1 to 100. The lower, the fewer marks a flattened region may have before all in it become an image. */
  uint32_t flattenerLevel;
  PDOCContext ocContext;     /* NULL: the document's, with the changes for printing */
  BXBool spotToProcess;      /* spot colors print as their alternates */
  BXBool highFlattenerLevel; /* not used */
  BXBool plateSetupByClient; /* the plate list only tells of inks: the device separates, not the host */
  BXBool trappingHints;      /* tell a device that traps what flattened images were made from */
  uint32_t printerMarks;
  uint16_t printerMarksStyle; /* 0 or 1: two sets of shapes */
  BXBool useProofProfile;     /* simulate the device that proofProfile names */
  char proofProfile[256];
  uint16_t proofOption;       /* not used */
  BXBool proofAbsoluteIntent; /* simulate its paper too */
  BXBool collectResources;    /* forms are defined once and run by name, unless a page has transparency */
  uint16_t reserved4;
  FlattenerSettingsRec* flattenerSettings; /* NULL: the defaults */
  uint16_t reserved5;
  uint16_t mirrorMode;
  uint32_t copies; /* collated */
  BXBool emitFlatness;
  uint16_t reserved6;
  uint32_t irtMode;  /* reported */
  BXBool type2Fonts; /* CID-keyed TrueType fonts go as CIDFontType 2 */
  uint16_t reserved7[5];
  BXBool fitToImageable; /* fit into the imageable area, and not within equal margins */
  uint16_t reserved8;
} PrintParamsRec;

/* LanguageLevel 2 with binary data and comments; all pages, centered, without their annotations. */
#define PRINT_PARAMS_DEFAULTS                                                                               \
  {                                                                                                         \
    .size = sizeof(PrintParamsRec), .annotFlagMode = 1, .emitDocStructure = 1, .psLevel = 2,                \
    .fontPolicyBase13 = kPDSendNever, .fontPolicyAux = kPDSendWithPage, .pageSaveRestore = 1, .emitDSC = 1, \
    .emitPDFVars = 1, .binaryOK = 1, .scale = 100, .center = 1, .emitHalftonesAlt = 1, .clipEPSToBBox = 1,  \
    .emitTransfer = 1, .emitBlackGeneration = 1, .emitUndercolorRemoval = 1, .autoRotate = 1,               \
    .rasterResolution = 300, .gradientResolution = 150, .flattenerLevel = 80, .printerMarksStyle = 1,       \
    .mirrorMode = kPDMirrorNone, .copies = 1, .emitFlatness = 1, .irtMode = 1                               \
  }

#endif
