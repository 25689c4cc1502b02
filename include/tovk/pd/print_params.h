/* The settings of a PostScript job. Start from the defaults, since a zeroed record prints nothing:
 *
 *     PrintParamsRec params = PRINT_PARAMS_DEFAULTS;
 *     params.psLevel = 3;
 *
 * A job works on a copy of the record. Fields that lie beyond the record's `size` get their default
 * values. */
#ifndef TOVK_PD_PRINT_PARAMS_H
#define TOVK_PD_PRINT_PARAMS_H

#include "tovk/pd/types.h"

/* Values of PrintPageRange.code: which pages of the range are printed. 0 means all of them too. Odd and even
 * refer to page numbers counted from 1. Any other value prints every second page, starting with `first`. */
enum { PrintRangeAll = -3, PrintRangeOdd = -4, PrintRangeEven = -5 };

/* A range of pages, counted from 0 and including `last`. If `last` is negative or too large, the range ends
 * with the document. */
typedef struct PrintPageRange {
  int32_t first;
  int32_t last;
  int32_t code;
} PrintPageRange;

/* Values of `annotMode`: which annotations are printed, unless their own flags forbid it. */
enum {
  /* Only form fields, Screen annotations, and FreeText annotations with the intent FreeTextTypewriter. */
  kPDPrintNoAnnots = 0,
  kPDPrintAllAnnots = 1,
  /* Stamp and Watermark annotations, and those that kPDPrintNoAnnots prints. */
  kPDPrintStampsAndFields = 2,
  /* The same as kPDPrintNoAnnots, but the GetAppearance of annotation handlers gets the mode 2, not 1. */
  kPDPrintFieldsOnly = 3
};

/* Bits of `annotFlagMode`, to be combined with its default value of 1. Each prints one subtype of
 * annotation, whatever `annotMode` says. */
enum { kPDPrintTrapNetworks = 0x2, kPDPrintPrinterMarkAnnots = 0x4 };

/* Values of `epsMode`: the kind of file that is written. */
enum {
  kPDPrintPostScript = 0,
  kPDPrintEPS = 1,
  kPDPrintEPSWithPreview = 2 /* 3 has the same effect; PDDocPrintPages writes no preview */
};

/* Values of the policy fields: when fonts, procsets and other resources are sent to the printer. */
enum {
  kPDSendInSetup = 0,  /* once per job; a resource that only one page uses is sent with that page */
  kPDSendWithPage = 1, /* anew with each page that uses it */
  /* The printer is assumed to have the font or the procsets. Other resources are written wherever a page uses
   * them. */
  kPDSendNever = 2,
  /* A font is sent when text first uses it; at LanguageLevel 1, with each page. For fonts only. */
  kPDSendAtFirstUse = 3,
  /* A font is sent with each page that uses it. Any other resource is sent with the first such page, and
   * removed after the last, so a print queue must not reorder the pages. */
  kPDSendInPageSetup = 4
};

/* Values of `compositeFontMode`. With any other value, the font is not sent, and kBXErrFontDownloadFailed is
 * noted on the document. */
enum {
  kPDSendSubstituteFonts = 0, /* download the substitute fonts that rendering uses */
  kPDUsePrinterFonts = 1      /* use the printer's fonts; needs LanguageLevel 2 */
};

/* Bits of `printerMarks`. */
enum {
  kPDMarkTintStrips = 0x1,
  kPDMarkRegistration = 0x2,
  kPDMarkPageCorners = 0x4,
  kPDMarkBleedCorners = 0x8,
  kPDMarkPageInfo = 0x10,
  kPDMarkTrimCorners = 0x20
};

/* Values of `mirrorMode`. */
enum { kPDMirrorNone = 1, kPDMirrorHorizontal = 2, kPDMirrorVertical = 4, kPDMirrorBoth = 8 };

/* Values of `tileMode`. kPDTileLargePages tiles only the pages that do not fit on the medium. */
enum { kPDTileNever = 0, kPDTileAlways = 1, kPDTileLargePages = 2 };

/* A value of `flattenOption`: overprinting is simulated only on pages that have spot colors. */
enum { kPDFlattenOverprintOfSpotsOnly = 1 };

/* A bit of DeviceMediaRec.flags. It has no effect, since the fonts that the library writes need no
 * procsets. */
enum { kPDMediaSendFontSupport = 0x4 };

/* The paper of a device and, for tiled printing, which tile of the page is printed on it. Lengths are in
 * points. */
typedef struct DeviceMediaRec {
  uint32_t reserved1[2];
  uint32_t flags;
  int32_t mediaWidth;
  int32_t mediaHeight;
  uint32_t reserved2[3];
  uint32_t tileNoOffsetX; /* if nonzero, tileOffsetX is ignored */
  uint32_t tileNoOffsetY; /* if nonzero, tileOffsetY is ignored */
  int32_t tileColumns;    /* not used: a job prints one tile of each page */
  int32_t tileRows;       /* not used */
  int32_t tileOffsetX;    /* moves the page right on the medium */
  int32_t tileOffsetY;    /* moves the page down on the medium */
  uint32_t imageableWidth;
  uint32_t imageableHeight;
  uint32_t imageableLeft;
  uint32_t imageableTop; /* the lower edge of the imageable area, despite the name */
  uint32_t tileMargin;   /* added to both offsets */
  /* How far the page is turned, in degrees clockwise, instead of by its own Rotate. A multiple of 90. */
  int32_t tileRotation;
  uint32_t reserved3[2];
  double deviceValue; /* not used */
} DeviceMediaRec;

/* Values of FlattenerSettingsRec.tilingMode: whether a page is flattened in pieces. */
enum {
  kPDFlattenWhole = 0,
  kPDFlattenInTiles = 1,   /* tiles are about `tileSize` wide and high */
  kPDFlattenInOwnTiles = 2 /* the flattener chooses the tiles; it uses a single one */
};

/* Settings of the flattener, which turns a page with transparency into opaque objects and images. Other
 * pages are not affected. */
typedef struct FlattenerSettingsRec {
  uint32_t size; /* sizeof(FlattenerSettingsRec) */
  uint32_t tilingMode;
  BXBool textAsOutlines;     /* all text becomes paths, so that it matches the text in the images */
  BXBool options[2];         /* not used */
  BXBool strokesAsOutlines;  /* all strokes become fills */
  BXBool clipComplexRegions; /* images are clipped to the bounds of the objects that they replace */
  BXBool sixthOption;        /* not used */
  /* The three resolutions are in dots per inch. A value below 1 selects the default. */
  float gradientResolution;   /* for shadings that are sent as images, below LanguageLevel 3 */
  float rasterResolution;     /* for the images that replace transparent objects */
  float pathResolution;       /* the precision of strokes that become fills */
  uint32_t tileSize;          /* in points; 0 for no tiles. Tiles are larger if there were more than 4096 */
  uint32_t maxImageSize;      /* the largest size of one image in bytes; 0 for no limit */
  uint32_t adaptiveThreshold; /* not used */
  /* If set, the overprinting of opaque objects is left to the printer. If 0, the flattener mixes them with
   * the objects below. Once a page's overprinting has been simulated, the rest of the job treats this as
   * 0. */
  BXBool preserveOverprint;
  uint16_t reserved;
} FlattenerSettingsRec;

#define FLATTENER_SETTINGS_DEFAULTS      \
  {.size = sizeof(FlattenerSettingsRec), \
   .gradientResolution = 150,            \
   .rasterResolution = 300,              \
   .pathResolution = 800,                \
   .tileSize = 250,                      \
   .maxImageSize = 5243000,              \
   .preserveOverprint = 1}

/* The policy fields take kPDSend values. */
typedef struct PrintParamsRec {
  uint32_t size;              /* sizeof(PrintParamsRec) */
  PrintPageRange* pageRanges; /* NULL: all pages. The job changes the array; fill it anew for another job. */
  int32_t numPageRanges;
  BXBool shrinkToFit;     /* reduce pages that are larger than the medium */
  BXBool expandToFit;     /* also enlarge smaller pages; without effect unless shrinkToFit is set */
  BXBool rotateAndCenter; /* has the effect of autoRotate and center together */
  int16_t annotMode;      /* which annotations are printed: a kPDPrint value */
  int16_t annotFlagMode;  /* 1, with kPDPrintTrapNetworks and kPDPrintPrinterMarkAnnots if wanted */
  /* If 0, the library writes nothing itself, and only calls the client's callbacks. */
  BXBool emitDocStructure;
  int32_t psLevel; /* the LanguageLevel, 1 to 3 */
  /* An EPS file holds the first page of the first range. `scale`, `mirrorMode` and `tileMode` do not count,
   * and its bounding box is that of the whole page unless `boundingBox` is set, even with `pageArea`. Clear
   * `binaryOK` for a file that other programs are to place: some, such as dvips, damage binary data. */
  uint16_t epsMode;

  /* Courier, Helvetica, Times and Symbol, when not embedded. A font whose encoding names glyphs that printers
   * may lack, such as Cyrillic letters, counts as one of the others below. */
  uint16_t fontPolicyBase13;
  uint16_t fontPolicyEmbedded;
  uint16_t fontPolicyType1; /* this and the policies for TrueType and Type 0 are for fonts not embedded */
  uint16_t fontPolicyAux;   /* not used */
  uint16_t fontPolicyTrueType;
  uint16_t fontPolicyType0;
  uint16_t procsetPolicy; /* the procsets are written only for kPDSendInSetup */
  int16_t resourcePolicy; /* for color spaces, functions, forms and other resources */
  uint16_t reserved1;
  /* When downloaded fonts take about this many bytes in the printer, those sent by kPDSendAtFirstUse are
   * removed again. 0 means no limit. Fonts in global VM are never removed. */
  uint32_t fontVMBudget;

  BXBool pageSaveRestore;    /* wrap each page in save and restore, and end it with showpage */
  BXBool trueTypeFlag;       /* only shown in the comment that lists the job's settings */
  BXBool setPageSize;        /* ask for a medium of the size of the page's MediaBox */
  BXBool emitDSC;            /* write the comments of the Document Structuring Conventions (DSC) */
  BXBool emitPDFVars;        /* open and initialize the procsets' dictionaries; if 0, the client must */
  BXBool separationsEPS;     /* write a LanguageLevel 1 EPS file that separating programs understand */
  BXBool binaryOK;           /* the channel takes all 256 byte values */
  BXBool noCompression;      /* samples that the library decodes are not compressed again */
  BXBool delimitPassThrough; /* write a comment after image data that are copied still compressed */
  BXBool trueTypeOption;     /* send TrueType fonts as Type 42 fonts, not converted to Type 1 */
  float scale;               /* percent; 0 means 100 */
  BXBool externalData;       /* the printer may open the files that image streams name */
  BXBool emitHalftones;      /* send the document's halftones */
  BXBool emitPSXObjects;     /* copy the document's own PostScript into the job; only for trusted files */
  BXBool center;             /* center each page on the medium */
  BXBool decodedJPEG2000;    /* send JPEG 2000 images at full resolution, whatever rasterResolution is */
  BXBool emitHalftonesAlt;   /* not used */
  BXFixedRect boundingBox;   /* for the DSC comments; if all 0, the sheet, or the page of an EPS file */
  BXBool fontNameOption;     /* downloaded fonts keep the names that the document gives them */
  BXBool usePageMatrix;      /* pages are only turned upright, not placed on a medium */
  BXBool reverseOrder;
  uint16_t reserved2;
  /* The part of each page to print, in user space units, which then count as points. NULL: the crop box. */
  BXFixedRect* pageArea;
  BXBool clipEPSToBBox;         /* clip an EPS file to its bounding box; needs emitDSC */
  BXBool emitTransfer;          /* send the document's transfer functions */
  BXBool emitBlackGeneration;   /* send the document's black-generation functions */
  BXBool emitUndercolorRemoval; /* send the document's undercolor-removal functions */
  uint16_t compositeFontMode;   /* for Chinese, Japanese and Korean fonts that are not embedded */
  BXBool noFontSubstitution; /* if the printer lacks a CID font, leave its text out instead of substituting */
  BXBool emitSCSA;           /* send ICC-based color spaces as device spaces */
  BXBool combineTransfer;    /* apply the device's own transfer function after the document's, not instead */
  BXBool type5HalftonesAtLevel1; /* send halftones with a screen per colorant even at LanguageLevel 1 */
  /* If colors are converted to a profile, send an image's color key mask as a stencil mask. */
  BXBool generatedMasks;
  BXBool refuseUnseparableImages; /* with separationsEPS, fail on an image that cannot be separated */
  int16_t tileMode;               /* any value but kPDTileNever needs deviceMedia */
  DeviceMediaRec* deviceMedia;
  BXBool autoRotate; /* turn pages whose orientation differs from the medium's */

  /* Convert colors on the host, to the profile with the description in `colorMgmtMethod`, such as "sRGB
   * IEC61966-2.1". Without such a profile, they are sent unconverted, and calibrated ones as device colors
   * unless their gamma is 1. */
  BXBool useColorMgmtMethod;
  char colorMgmtMethod[256];
  int32_t colorMgmtValue; /* the device's color model: the atom of DeviceRGB or DeviceCMYK; else gray */
  BXBool useVMPerPage;    /* download each glyph only when it is first used */
  BXBool simulateOverprint;
  int32_t flattenOption;
  BXBool useGlobalVM;   /* define fonts in global VM, for all later pages, which must stay in order */
  BXBool crdWorkaround; /* disable setcolorrendering */
  uint32_t reserved3;
  /* When a job asks for a medium (`setPageSize`), the library stores its size in points here, in the job's
   * copy of the record, for `pageSetupProc` to read. */
  int32_t mediaWidth;
  int32_t mediaHeight;
  /* These two are in dots per inch. The first is for everything that is printed as an image, the second
   * for shadings below LanguageLevel 3. On flattened pages, `flattenerSettings` override both. */
  uint32_t rasterResolution;
  uint32_t gradientResolution;
  /* The balance between images and vectors on flattened pages, from 1 to 100. The lower the value, the
   * fewer objects a region may have before all of it becomes an image. */
  uint32_t flattenerLevel;
  PDOCContext ocContext;     /* which layers print; NULL for the document's, with its Print usage applied */
  BXBool spotToProcess;      /* print spot colors in their alternate color spaces */
  BXBool highFlattenerLevel; /* not used */
  BXBool plateSetupByClient; /* the device separates, not the host; the plate list only describes its inks */
  BXBool trappingHints;      /* tell a trapping device from which objects flattened images were made */
  uint32_t printerMarks;
  uint16_t printerMarksStyle; /* 0 for large marks, 1 for compact ones */
  /* Simulate the device whose profile has the description in `proofProfile`. Without such a profile, the job
   * fails with kBXErrBadParameter. */
  BXBool useProofProfile;
  char proofProfile[256];
  uint16_t proofOption;       /* not used */
  BXBool proofAbsoluteIntent; /* also simulate the paper color of that device */
  BXBool collectResources;    /* define each form once and run it by name, unless some page is flattened */
  uint16_t reserved4;
  FlattenerSettingsRec* flattenerSettings; /* NULL: the defaults */
  uint16_t reserved5;
  uint16_t mirrorMode;
  uint32_t copies; /* the number of copies, which are collated */
  BXBool emitFlatness;
  uint16_t reserved6;
  uint32_t irtMode;  /* only shown in the comment that lists the job's settings */
  BXBool type2Fonts; /* send CID-keyed TrueType fonts as CIDFontType 2, not converted */
  uint16_t reserved7[5];
  /* Counts for PDDocPrintPages when `shrinkToFit` is set, and `emitDSC` and `setPageSize` are not. Pages are
   * then fitted into the imageable area of `deviceMedia`. If 0, the smaller of two opposite margins is used
   * on both sides. */
  BXBool fitToImageable;
  uint16_t reserved8;
} PrintParamsRec;

/* The defaults print all pages, centered and without annotations, at LanguageLevel 2 with binary data and
 * DSC comments. In C++ this takes C++20; with an older standard compilers accept it, but may warn. */
#define PRINT_PARAMS_DEFAULTS        \
  {.size = sizeof(PrintParamsRec),   \
   .annotFlagMode = 1,               \
   .emitDocStructure = 1,            \
   .psLevel = 2,                     \
   .fontPolicyBase13 = kPDSendNever, \
   .fontPolicyAux = kPDSendWithPage, \
   .pageSaveRestore = 1,             \
   .emitDSC = 1,                     \
   .emitPDFVars = 1,                 \
   .binaryOK = 1,                    \
   .scale = 100,                     \
   .center = 1,                      \
   .emitHalftonesAlt = 1,            \
   .clipEPSToBBox = 1,               \
   .emitTransfer = 1,                \
   .emitBlackGeneration = 1,         \
   .emitUndercolorRemoval = 1,       \
   .autoRotate = 1,                  \
   .rasterResolution = 300,          \
   .gradientResolution = 150,        \
   .flattenerLevel = 80,             \
   .printerMarksStyle = 1,           \
   .mirrorMode = kPDMirrorNone,      \
   .copies = 1,                      \
   .emitFlatness = 1,                \
   .irtMode = 1}

#endif
