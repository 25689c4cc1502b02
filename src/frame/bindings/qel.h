/* The graphics manager, as the library's other parts use it.
 *
 * Objects are made by the functions below, which return an empty holder on failure. A holder owns
 * one reference, and everything else is reached through it: `port->Fill()`, `space->family`. Lists are
 * vectors; what callers supply (producers, iterators) or fill in (settings, records, halftones) are classes.
 *
 * Ports have the graphics manager's own names for their methods. The getters of its other objects are
 * members:
 *
 * - GetFamily: family. GetBaseCs: base. GetProfile: profile. GetRange: rangeOf. GetTintTransform: tint.
 * - GetAltColors: fullInk. GetDeviceNColorant: colorants. GetSeparationIsSpotColor: isSpot.
 * - GetIndexedTable: table. GetIndexedNumEntries: entries. GetUCR: undercolorRemoval. GetBG: blackGeneration.
 * - NumColorComponents: colorComponents. NumComponents: components. ColorSpaceEqual, FunctionEqual: equals.
 * - ConvertOneColor: qel::convertColor. ConvertColors: qel::Converter::row.
 * - GetCalData and all that functions, images and paints were made from: parts. GetICCProfileData: data.
 * - GetICCProfile: the profile itself, for one class serves the graphics manager and the color engine.
 * - GetDimIn and GetDimOut: inputs, outputs. ApplyFunction: apply.
 * - NewAlloc, NewImageProducer and images from pixel maps: QELNewImage, by what the parts hold. PeekBaseAddr:
 * row. InstantiateImage and Resample: qel::instantiate, qel::resample.
 * - GetMatrix, InverseMapPoint and the other questions about a port's state: drawingState(). */
#pragma once

#include "frame/bindings/sibling_call.h"
#include "platform/graphics/interfaces.h"

namespace tovk {

/* ---- Holders ---- */

using CQELColorProfile = color::ProfileRef;
using CQELColorSpace = qel::ColorSpaceRef;
using CQELFunction = qel::FunctionRef;
using CQELFunctionList = qel::FunctionList;
using CQELHalftone = qel::HalftoneRef;
using CQELImage = qel::ImageRef;
using CQELImageList = qel::ImageList;
using CQELPaint = qel::PaintRef;
using CQELDictionary = qel::DictionaryRef;
using CQELOPI = TAVRef<qel::OpiRecord>;
using CQELPort = qel::PortRef;
using CQELGStatePort = TAVRef<qel::StatePort>;
using CQELDisplayListPort = TAVRef<qel::DisplayListPort>;
using CQELRasterPort = TAVRef<qel::RasterPort>;
using CQELFlatteningPort = TAVRef<qel::FlatteningPort>;
using CQELFlatteningPortManager = TAVRef<qel::FlatteningPortManager>;
using CQELFlatSettings = qel::FlatSettingsRef;

/* Downcasts a port; empty when it is of another kind. */
template <class Kind>
TAVRef<Kind> QELPortAs(const CQELPort& port) {
  return TAVRef<Kind>(dynamic_cast<Kind*>(port.get()));
}

/* ---- Makers ---- */

#define QEL_MAKER(method, ...) inline constexpr SiblingCall<&QEL_INTERFACE::method> QEL##method;

#define QEL_INTERFACE QELNewColorProfileInterface
QEL_NEW_COLOR_PROFILE(QEL_MAKER)
#undef QEL_INTERFACE
#define QEL_INTERFACE QELNewColorSpaceInterface
QEL_NEW_COLOR_SPACE(QEL_MAKER)
#undef QEL_INTERFACE
#define QEL_INTERFACE QELNewFunctionInterface
QEL_NEW_FUNCTION(QEL_MAKER)
#undef QEL_INTERFACE
#define QEL_INTERFACE QELNewImageInterface
QEL_NEW_IMAGE(QEL_MAKER)
#undef QEL_INTERFACE
#define QEL_INTERFACE QELNewPaintInterface
QEL_NEW_PAINT(QEL_MAKER)
#undef QEL_INTERFACE
#define QEL_INTERFACE QELNewRasterPortInterface
QEL_NEW_RASTER_PORT(QEL_MAKER)
#undef QEL_INTERFACE
#define QEL_INTERFACE QELFlatteningPortInterface
QEL_FLATTENING_PORT(QEL_MAKER)
#undef QEL_INTERFACE
#undef QEL_MAKER

inline constexpr SiblingCall<&QELNewGStatePortInterface::NewPort> QELNewGStatePort;
inline constexpr SiblingCall<&QELDisplayListPortInterface::NewPort> QELNewDisplayListPort;
inline constexpr SiblingCall<&QELMultiPlexPortInterface::NullPort> QELNewNullPort;

}  // namespace tovk
