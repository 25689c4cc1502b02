/* Settings of a thread that drawing, printing, fonts and text read. Clients change most of them through the
 * PDPref functions; the rest is set by the layers themselves. */
#pragma once

#include "support/atoms.h"
#include "support/memory.h"
#include "tovk/pd/color_value.h"
#include "tovk/pd/types.h"

namespace tovk {

/* The values of PDPreferences::readingDirection. */
enum : uint16_t { readAsDocumentSays = 0, readLeftToRight = 1, readRightToLeft = 2 };

struct PDPreferences {
  uint16_t greekLevel = 0;     /* text below this size in pixels is drawn as gray bars */
  uint16_t antialiasLevel = 0; /* kPDAntialias flags */
  bool deviceDependentRendering = false;
  bool secondDrawOption = false; /* every page is drawn as with kPDDrawDropPageClips */
  float annotZoomFactor = 1.0f;
  Set<BXAtom> annotsNotDrawn; /* annotation subtypes */
  bool raiseContentErrors = false;

  /* Colors that are drawn in place of the document's, for readers who need more contrast. */
  struct ReplacedColors {
    bool on = false;
    bool allColors = false; /* false: replace only white page fills and black marks */
    bool lineArt = false;   /* replace the color of line art too, not only of text */
    PDColorValueRec page = {}, foreground = {};
  } replaced;

  void* blendingColorSpace = nullptr;
  float blendingGamma = 1.0f;
  bool largeImages = true;            /* false: very large images are not drawn on screen */
  uint8_t suppressICCSpaces = 0;      /* bit n is for ICC color spaces with n components (1, 3, 4) */
  uint8_t useDefaultWorkingSpace = 0; /* bits as in suppressICCSpaces */
  bool useLocalFonts = true;
  bool usePageLabels = true;
  uint16_t serifPreference = 0; /* 1 removes the Serif flag of fonts, 2 adds it */
  uint16_t overprintPrinting = 0;
  uint16_t trapping = 0;
  bool spotToProcess = false;
  bool annotSequenceNumbers = false;
  uint16_t readingDirection = readAsDocumentSays;
  BXAtom viewBox = atoms::CropBox;
  BXAtom clipBox = atoms::CropBox;
  bool keepFileMode = false;
  bool readFirstPageAhead = true;

  /* The client's callbacks for optional content usage (tovk/pdoc/usage.h). */
  void* ocZoomProc = nullptr;
  void* ocLanguageProc = nullptr;
  void* ocUserProc = nullptr;
  void* ocAutoStateProc = nullptr;

  void* readAheadLog = nullptr; /* a file name of the client, as a char* */
};

/* Returns the thread's settings, or the defaults on a thread without the document layer. */
const PDPreferences& preferences();

/* Getters and setters of the fields of PDPreferences. Plug-ins reach them through an HFT, so they have C
 * linkage. */
extern "C" {
BXBool PDPrefGetUseLocalFonts();
BXBool PDPrefGetUsePageLabels();
void PDPrefSetUsePageLabels(BXBool on);
BXBool PDPrefGetLargeImages();
uint16_t PDPrefGetSerif();
void PDPrefSetSerif(uint16_t preference);
uint16_t PDPrefGetReadingDirection();
void PDPrefSetReadingDirection(uint16_t direction);
BXBool PDPrefGetSpotToProcess();
void PDPrefSetSpotToProcess(BXBool on);
BXBool PDPrefGetAnnotSequenceNumbers();
void PDPrefSetAnnotSequenceNumbers(BXBool on);
BXBool PDPrefGetReadFirstPageAhead();
void PDPrefSetReadFirstPageAhead(BXBool on);
BXBool PDPrefGetKeepFileMode();

/* Which page box is the viewing area (`area` 0) or the clipping area (1). The setter notifies listeners
 * for every open document. */
BXAtom PDPrefGetPageArea(int32_t area);
void PDPrefSetPageArea(int32_t area, BXAtom box);
}

/* Getters and setters for the other layers. DDR is device-dependent rendering. */
uint16_t PDPrefGetDDR();
uint16_t PDPrefGetSecondDrawOption();
inline BXBool PDPrefGetDrawPlacedAppearance() { return PDPrefGetAnnotSequenceNumbers(); }
BXBool PDPrefGetRaiseContentErrors();
/* Returns whether colors are replaced, and if so fills in the fields of PDPreferences::ReplacedColors. */
BXBool PDPrefGetReplaceColors(bool* allColors, bool* lineArt, PDColorValueRec* page,
                              PDColorValueRec* foreground);
float PDPrefGetBlendingGamma();
/* `family` is the number of components of the working space: 1, 3 or 4. */
BXBool PDPrefGetUseDefaultWorkingSpace(int32_t family);
uint16_t PDPrefGetOverprintPrinting();
void PDPrefSetOverprintPrinting(uint16_t on);

inline uint16_t PDPrintGetOverprintSetting() { return PDPrefGetOverprintPrinting(); }
uint16_t PDPrintGetTrappingSetting();

}  // namespace tovk
