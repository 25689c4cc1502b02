/* The factory interfaces of the graphics layer, which are looked up by name. All other operations are
 * methods of the objects' classes. A factory returns null when it rejects its arguments. */
#pragma once

#include "platform/graphics/paints/replay_paint.h"
#include "platform/graphics/paints/shading.h"
#include "platform/graphics/ports/flattener.h"
#include "platform/graphics/raster/raster_port.h"
#include "platform/tav/interfaces.h"

namespace tovk {

namespace qel = graphics;

// The list is a macro that takes another macro, METHOD, and applies it to one entry per factory.
// An entry gives the method's name, a quoted string, the result type and then the parameters, so
// the position of each item matters. The strings follow no single pattern: their suffixes run from
// V2 to V7, some end in V3Proc and some have no number, so copy a string exactly instead of
// deriving it from the method's name. Every line but the last ends in a backslash, and a line
// comment inside the list would swallow the entries after it.
#define QEL_NEW_COLOR_PROFILE(METHOD)                                                              \
  METHOD(NewGrayProfile, "QELNewColorProfileGrayProcV7", color::ProfileRef, const color::CalGray&) \
  METHOD(NewRGBProfile, "QELNewColorProfileRGBProcV7", color::ProfileRef, const color::CalRgb&)    \
  METHOD(NewLabProfile, "QELNewColorProfileLabProcV7", color::ProfileRef, const color::CalLab&)    \
  METHOD(NewICCProfileFromData, "QELNewColorProfileICCProfileFromDataProcV7", color::ProfileRef,   \
         std::span<const uint8_t>)
// The list is passed by its bare name, without parentheses, so the preprocessor hands it over
// unexpanded and TAV_INTERFACE can apply it to a METHOD of its own. The pairs below work the same
// way, and a new factory is added as an entry in a list. A comma inside angle brackets splits a
// macro argument: a result type such as std::pair<int, int> would spill into the parameters, so
// give such a type an alias first. The ICC bytes arrive as a span, which owns nothing, so the
// caller must keep them alive at least during the call.
TAV_INTERFACE(QELNewColorProfileInterface, QEL_NEW_COLOR_PROFILE)

#define QEL_NEW_COLOR_SPACE(METHOD)                                                                         \
  METHOD(NewBaseColorSpace, "QELNewColorSpaceBaseProcV5", qel::ColorSpaceRef, qel::ColorSpace::Family,      \
         uint32_t)                                                                                          \
  METHOD(NewUcrBgColorSpace, "QELNewColorSpaceUcrBgProcV3", qel::ColorSpaceRef, qel::FunctionRef,           \
         qel::FunctionRef)                                                                                  \
  METHOD(NewCalColorSpace, "QELNewColorSpaceCalProcV5", qel::ColorSpaceRef, color::ProfileRef, uint32_t,    \
         std::vector<qel::Interval>)                                                                        \
  METHOD(NewSeparationColorSpace, "QELNewColorSpaceSeparationProcV5", qel::ColorSpaceRef, CTAVStringAtom,   \
         qel::ColorSpaceRef, std::vector<float>, bool, uint32_t)                                            \
  METHOD(NewSeparation2ColorSpace, "QELNewColorSpaceSeparation2ProcV5", qel::ColorSpaceRef, CTAVStringAtom, \
         qel::ColorSpaceRef, qel::FunctionRef, bool, uint32_t)                                              \
  METHOD(NewSeparation3ColorSpace, "QELNewColorSpaceSeparation3ProcV4", qel::ColorSpaceRef,                 \
         qel::ColorSpaceRef, int)                                                                           \
  METHOD(NewDeviceNColorSpace, "QELNewColorSpaceDeviceNProcV5", qel::ColorSpaceRef,                         \
         std::vector<CTAVStringAtom>, qel::ColorSpaceRef, qel::FunctionRef)                                 \
  METHOD(NewNChannelColorSpace, "QELNewColorSpaceNChannelProcV2", qel::ColorSpaceRef,                       \
         std::vector<qel::ColorSpaceRef>, qel::ColorSpaceRef, qel::FunctionRef)                             \
  METHOD(NewIndexedColorSpace, "QELNewColorSpaceIndexedProcV5", qel::ColorSpaceRef, qel::ColorSpaceRef,     \
         std::vector<uint8_t>, int, int)
TAV_INTERFACE(QELNewColorSpaceInterface, QEL_NEW_COLOR_SPACE)

#define QEL_NEW_FUNCTION(METHOD)                                                                             \
  METHOD(NewSampledFunction, "QELNewSampledFunctionProcV3", TAVRef<qel::SampledFunction>,                    \
         std::vector<qel::Interval>, std::vector<qel::Interval>, qel::SampledFunction::Parts)                \
  METHOD(NewInterpFunction, "QELNewInterpFunctionProcV3", TAVRef<qel::InterpolationFunction>, qel::Interval, \
         std::vector<qel::Interval>, qel::InterpolationFunction::Parts)                                      \
  METHOD(NewStitchFunction, "QELNewStitchFunctionProcV3", TAVRef<qel::StitchingFunction>, qel::Interval,     \
         std::vector<qel::Interval>, qel::StitchingFunction::Parts)                                          \
  METHOD(NewPCFunction, "QELNewPCFunctionProcV3", TAVRef<qel::PostScriptCalculatorFunction>,                 \
         std::vector<qel::Interval>, std::vector<qel::Interval>, qel::PostScriptCalculatorFunction::Program)
TAV_INTERFACE(QELNewFunctionInterface, QEL_NEW_FUNCTION)

#define QEL_NEW_IMAGE(METHOD) METHOD(NewImage, "QELNewImageProcV6", qel::ImageRef, qel::Image::Parts)
TAV_INTERFACE(QELNewImageInterface, QEL_NEW_IMAGE)

#define QEL_NEW_PAINT(METHOD)                                                                                \
  METHOD(NewConstantServer, "QELNewConstantServerProcV3", TAVRef<qel::ConstantPaint>, qel::ColorSpaceRef,    \
         std::vector<float>)                                                                                 \
  METHOD(NewImageServer, "QELNewImageServerProcV3", TAVRef<qel::ImagePaint>, qel::ImageRef,                  \
         const qel::Matrix&, uint32_t)                                                                       \
  METHOD(NewAxialShadingServer, "QELNewAxialShadingServerProcV3", TAVRef<qel::AxialShading>,                 \
         qel::ShadingParts, const qel::AxialShading::Axis&)                                                  \
  METHOD(NewRadialShadingServer, "QELNewRadialShadingServerProcV3", TAVRef<qel::RadialShading>,              \
         qel::ShadingParts, const qel::RadialShading::Circles&)                                              \
  METHOD(NewFunctionShadingServer, "QELNewFunctionShadingServerProcV3", TAVRef<qel::FunctionShading>,        \
         qel::ShadingParts, const qel::Matrix&, const qel::Rect&)                                            \
  METHOD(NewMeshShadingServer, "QELNewMeshShadingServerProcV4", TAVRef<qel::MeshShading>, qel::ShadingParts, \
         qel::MeshShading::Kind, qel::MeshSource, int)                                                       \
  METHOD(NewPatternServer, "QELNewPatternServerProcV7", TAVRef<qel::PatternPaint>, qel::PatternPaint::Parts) \
  METHOD(NewSoftMaskServer, "QELNewSoftMaskServerProcV2", TAVRef<qel::SoftMaskPaint>,                        \
         qel::SoftMaskPaint::Parts)                                                                          \
  METHOD(NewCompositeServer, "QELNewCompositeServerProcV4", TAVRef<qel::CompositePaint>, qel::ImageList)
TAV_INTERFACE(QELNewPaintInterface, QEL_NEW_PAINT)

/* Windows and device contexts belong to a window system, so the built-in NewWindowPort and NewBitmapPort
 * return null; a client's implementation may support them. To draw into memory, wrap the memory in an
 * image and call NewImagePort. */
#define QEL_NEW_RASTER_PORT(METHOD)                                                                        \
  METHOD(NewImagePort, "QELRasterPortNewImagePortV3Proc", TAVRef<qel::RasterPort>, qel::ImageRef)          \
  METHOD(NewWindowPort, "QELRasterPortNewWindowPortV3Proc", TAVRef<qel::RasterPort>, void* window)         \
  METHOD(NewBitmapPort, "QELRasterPortNewBitmapPortV3Proc", TAVRef<qel::RasterPort>, void* deviceContext)  \
  METHOD(NewCompositePort, "QELRasterPortNewCompositePortV4Proc", TAVRef<qel::RasterPort>, qel::ImageList, \
         qel::ImageRef)
TAV_INTERFACE(QELNewRasterPortInterface, QEL_NEW_RASTER_PORT)

#define QEL_NEW_GSTATE_PORT(METHOD) METHOD(NewPort, "QELNewGStatePortProc", TAVRef<qel::StatePort>)
TAV_INTERFACE(QELNewGStatePortInterface, QEL_NEW_GSTATE_PORT)

#define QEL_DISPLAY_LIST_PORT(METHOD) \
  METHOD(NewPort, "QELDisplayListPortNewPortProcV7", TAVRef<qel::DisplayListPort>)
TAV_INTERFACE(QELDisplayListPortInterface, QEL_DISPLAY_LIST_PORT)

#define QEL_MULTIPLEX_PORT(METHOD) METHOD(NullPort, "QELMultiPlexPortNullPortV2Proc", qel::PortRef)
TAV_INTERFACE(QELMultiPlexPortInterface, QEL_MULTIPLEX_PORT)

#define QEL_FLATTENING_PORT(METHOD)                                                                      \
  METHOD(NewFlatPort, "QELFlatteningPortNewPortProc", TAVRef<qel::FlatteningPort>, qel::FlatSettingsRef, \
         qel::ColorSpaceRef, const qel::Rect&)
TAV_INTERFACE(QELFlatteningPortInterface, QEL_FLATTENING_PORT)

/* Register and unregister the built-in implementation of all these interfaces. */
void QELRegister();
// It takes no arguments, so one call concerns the whole set of interfaces and cannot single out
// one of them. It also returns nothing, so a caller learns nothing about the outcome from the call
// itself.
void QELUnregister();

}  // namespace tovk
