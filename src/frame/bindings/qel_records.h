/* Functions that make the graphics layer's halftones, OPI records, dictionaries, flattener settings and
 * tile managers. Like those of qel.h, they return an empty smart pointer on failure. */
#pragma once

#include "frame/bindings/qel.h"
#include "platform/graphics/record_interfaces.h"

namespace tovk {

inline constexpr PlatformCall<&QELNewHalftoneInterface::NewHalftoneType1> QELNewHalftoneType1;
inline constexpr PlatformCall<&QELNewHalftoneInterface::NewHalftoneType5> QELNewHalftoneType5;
inline constexpr PlatformCall<&QELNewHalftoneInterface::NewHalftoneType6> QELNewHalftoneType6;
inline constexpr PlatformCall<&QELNewHalftoneInterface::NewHalftoneType10> QELNewHalftoneType10;
inline constexpr PlatformCall<&QELNewHalftoneInterface::NewHalftoneType16> QELNewHalftoneType16;
inline constexpr PlatformCall<&QELNewOPIInterface::NewOPI> QELNewOPI;
inline constexpr PlatformCall<&QELNewDictionaryInterface::NewDictionary> QELNewDictionaryWrapped;
inline constexpr PlatformCall<&QELFlatSettingsInterface::NewSettings> QELNewFlatSettings;
inline constexpr PlatformCall<&QELFlatteningPortManagerInterface::NewManager> QELNewFlatteningPortManager;

}  // namespace tovk
