/* Settings of a thread that drawing, printing, fonts and text read. Clients change most of them through the
 * PDPref functions; the rest is set by the layers themselves. */
#pragma once

#include "support/atoms.h"
#include "support/memory.h"
#include "tovk/pd/color_value.h"
#include "tovk/pd/types.h"

namespace tovk {

struct PDPreferences {
  uint16_t greekLevel = 0;
  uint16_t antialiasLevel = 0;
  bool deviceDependentRendering = false;
  bool secondDrawOption = false;
  float annotZoomFactor = 1.0f;
  Set<BXAtom> annotsNotDrawn;
  bool raiseContentErrors = false;

  struct ReplacedColors {
    bool on = false;
    uint16_t optionA = 0, optionB = 0;
    PDColorValueRec page = {}, foreground = {};
  } replaced;

  void* blendingColorSpace = nullptr;
  float blendingGamma = 1.0f;
  bool largeImages = true;
  uint8_t suppressICCSpaces = 0;      /* bit n is for ICC color spaces with n components (1, 3, 4) */
  uint8_t useDefaultWorkingSpace = 0; /* bits as in suppressICCSpaces */
  bool useLocalFonts = true;
  bool usePageLabels = true;
  uint16_t serifPreference = 0; /* 1 removes the Serif flag of fonts, 2 adds it */
  uint16_t overprintPrinting = 0;
  uint16_t trapping = 0;
  bool spotToProcess = false;
  bool annotSequenceNumbers = false;
  uint16_t readingDirection = 0; /* 1 left to right, 2 right to left, 0 as the document says */
  BXAtom viewBox = atoms::CropBox;
  BXAtom clipBox = atoms::CropBox;
  bool keepFileMode = false;
  bool readFirstPageAhead = true;

  /* The client's callbacks for optional content usage (tovk/pdoc/usage.h). */
  void* ocZoomProc = nullptr;
  void* ocLanguageProc = nullptr;
  void* ocUserProc = nullptr;
  void* ocAutoStateProc = nullptr;
};

/* Returns the thread's settings, or the defaults on a thread without the document layer. */
const PDPreferences& preferences();

/* Plug-ins reach these through an HFT, so they have C linkage. */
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

uint16_t PDPrefGetDDR();
uint16_t PDPrefGetSecondDrawOption();
inline BXBool PDPrefGetDrawPlacedAppearance() { return PDPrefGetAnnotSequenceNumbers(); }
BXBool PDPrefGetRaiseContentErrors();
BXBool PDPrefGetReplaceColors(uint16_t* optionA, uint16_t* optionB, PDColorValueRec* colorA,
                              PDColorValueRec* colorB);
BXBool PDPrefGetDocColors(uint16_t* options, PDColorValueRec* page, PDColorValueRec* foreground);
float PDPrefGetBlendingGamma();
BXBool PDPrefGetUseDefaultWorkingSpace(int32_t family);
uint16_t PDPrefGetOverprintPrinting();
void PDPrefSetOverprintPrinting(uint16_t on);
inline uint16_t PDPrintGetOverprintSetting() { return PDPrefGetOverprintPrinting(); }
uint16_t PDPrintGetTrappingSetting();

}  // namespace tovk
