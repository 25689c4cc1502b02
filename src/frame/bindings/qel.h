/* The platform's graphics layer (QEL), as the rest of the library uses it.
 *
 * Objects are made by the functions below, which return an empty smart pointer on failure. Each smart
 * pointer (a "holder") owns one reference. Everything else is a method or a data member of the object:
 * `port->Fill()`, `space->family`.
 *
 * A color space has `family`, `base`, `profile`, `tint`, `colorants` and `table`. Functions, images and
 * paints keep the values they were made from in `parts`. A port's graphics state is `drawingState()`.
 * Colors are converted by qel::ConvertOneColor and qel::Converter, and images by qel::InstantiateImage and
 * qel::Resample. */
#pragma once

#include "frame/bindings/platform_call.h"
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
using CQELVirtualImageIterator = TAVRef<qel::VirtualImageIterator>;
using CQELVirtualImageTile = qel::VirtualImageTile;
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

#define QEL_MAKER(method, ...) inline constexpr PlatformCall<&QEL_INTERFACE::method> QEL##method;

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

inline constexpr PlatformCall<&QELNewGStatePortInterface::NewPort> QELNewGStatePort;
inline constexpr PlatformCall<&QELDisplayListPortInterface::NewPort> QELNewDisplayListPort;
inline constexpr PlatformCall<&QELMultiPlexPortInterface::NullPort> QELNewNullPort;

}  // namespace tovk
