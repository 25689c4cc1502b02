/* The graphics layer's factories for halftones, OPI records, dictionaries, flattener settings and tile
 * managers. They are looked up by name like those of interfaces.h, and QELRegister registers them too. */
#pragma once

#include "platform/graphics/halftone.h"
#include "platform/graphics/interfaces.h"

namespace tovk::graphics {

/* The entries that halftones of several types share. Either may be empty. */
struct HalftoneCommon {
  FunctionRef transfer;
  CTAVStringAtom halftoneName;
};

/* The entries of a type 1 halftone. */
struct SpotScreen {
  float frequency = 0; /* cells per inch */
  float angle = 0;     /* degrees */
  FunctionRef spot;
  bool accurateScreens = false;
  CTAVStringAtom spotName; /* empty unless the spot function is a predefined one */
};

/* The entries of a halftone of type 6, 10 or 16. Only type 16 can have a second rectangle. */
struct ThresholdArray {
  int width = 0, height = 0, secondWidth = 0, secondHeight = 0;
  CTAVSharedBuff thresholds;
};

/* The halftone of each colorant of a type 5 halftone, by the colorant's name. */
using HalftoneList = std::vector<std::pair<CTAVStringAtom, HalftoneRef>>;

}  // namespace tovk::graphics

namespace tovk {

#define QEL_NEW_HALFTONE(METHOD)                                                                      \
  METHOD(NewHalftoneType1, "QELNewHalftoneType1ProcV2", qel::HalftoneRef, qel::SpotScreen,            \
         qel::HalftoneCommon)                                                                         \
  METHOD(NewHalftoneType5, "QELNewHalftoneType5ProcV2", qel::HalftoneRef, qel::HalftoneRef byDefault, \
         qel::HalftoneList, qel::HalftoneCommon)                                                      \
  METHOD(NewHalftoneType6, "QELNewHalftoneType6ProcV2", qel::HalftoneRef, qel::ThresholdArray,        \
         qel::HalftoneCommon)                                                                         \
  METHOD(NewHalftoneType10, "QELNewHalftoneType10ProcV2", qel::HalftoneRef, qel::ThresholdArray,      \
         qel::HalftoneCommon)                                                                         \
  METHOD(NewHalftoneType16, "QELNewHalftoneType16ProcV2", qel::HalftoneRef, qel::ThresholdArray,      \
         qel::HalftoneCommon)
TAV_INTERFACE(QELNewHalftoneInterface, QEL_NEW_HALFTONE)

#define QEL_NEW_OPI(METHOD)                                                                            \
  METHOD(NewOPI, "QELNewOPIProcV3", TAVRef<qel::OpiRecord>, std::string fileName, std::string imageId, \
         const qel::Rect& imageBounds, const qel::Rect& cropRect)
TAV_INTERFACE(QELNewOPIInterface, QEL_NEW_OPI)

#define QEL_NEW_DICTIONARY(METHOD) METHOD(NewDictionary, "QELNewDictionaryProc", qel::DictionaryRef)
TAV_INTERFACE(QELNewDictionaryInterface, QEL_NEW_DICTIONARY)

/* NewSettings returns the default settings, whose fields the caller then changes. */
#define QEL_FLAT_SETTINGS(METHOD) METHOD(NewSettings, "QELFlatSettingsNewSettingsProc", qel::FlatSettingsRef)
TAV_INTERFACE(QELFlatSettingsInterface, QEL_FLAT_SETTINGS)

#define QEL_FLATTENING_PORT_MANAGER(METHOD)                                                             \
  METHOD(NewManager, "QELFlatteningPortManagerNewManagerProc", TAVRef<qel::FlatteningPortManager>,      \
         qel::FlatSettingsRef, qel::ColorSpaceRef compositeSpace, const qel::Rect& bounds, int columns, \
         int rows)
TAV_INTERFACE(QELFlatteningPortManagerInterface, QEL_FLATTENING_PORT_MANAGER)

}  // namespace tovk
