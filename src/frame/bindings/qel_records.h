/* Functions that make the graphics layer's halftones, OPI records, dictionaries, flattener settings and
 * tile managers. Like those of qel.h, they return an empty smart pointer on failure. */
#pragma once

#include "frame/bindings/qel.h"
#include "platform/graphics/record_interfaces.h"

namespace tovk {

inline constexpr SiblingCall<&QELNewHalftoneInterface::NewHalftoneType1> QELNewHalftoneType1;
inline constexpr SiblingCall<&QELNewHalftoneInterface::NewHalftoneType5> QELNewHalftoneType5;
inline constexpr SiblingCall<&QELNewHalftoneInterface::NewHalftoneType6> QELNewHalftoneType6;
inline constexpr SiblingCall<&QELNewHalftoneInterface::NewHalftoneType10> QELNewHalftoneType10;
inline constexpr SiblingCall<&QELNewHalftoneInterface::NewHalftoneType16> QELNewHalftoneType16;
inline constexpr SiblingCall<&QELNewOPIInterface::NewOPI> QELNewOPI;
inline constexpr SiblingCall<&QELNewDictionaryInterface::NewDictionary> QELNewDictionaryWrapped;
inline constexpr SiblingCall<&QELFlatSettingsInterface::NewSettings> QELNewFlatSettings;
inline constexpr SiblingCall<&QELFlatteningPortManagerInterface::NewManager> QELNewFlatteningPortManager;

}  // namespace tovk
