#include "platform/graphics/interfaces.h"

namespace tovk {

using namespace graphics;

void QELRegister() {
  using color::Profile;
  TAVRegisterProcs(QELNewColorProfileInterface{
      .NewGrayProfile = Profile::make,
      .NewRGBProfile = Profile::make,
      .NewLabProfile = Profile::make,
      .NewICCProfileFromData = Profile::fromIcc,
  });
  TAVRegisterProcs(QELNewColorSpaceInterface{
      .NewBaseColorSpace = ColorSpace::device,
      .NewUcrBgColorSpace = ColorSpace::deviceRgbWithBlack,
      .NewCalColorSpace = ColorSpace::calibrated,
      .NewSeparationColorSpace = ColorSpace::makeSeparationOfColor,
      .NewSeparation2ColorSpace = ColorSpace::makeSeparation,
      .NewSeparation3ColorSpace = ColorSpace::makeProcessInk,
      .NewDeviceNColorSpace = ColorSpace::makeDeviceN,
      .NewNChannelColorSpace = ColorSpace::makeNChannel,
      .NewIndexedColorSpace = ColorSpace::makeIndexed,
  });
  TAVRegisterProcs(QELNewFunctionInterface{
      .NewSampledFunction = SampledFunction::make,
      .NewInterpFunction = InterpolationFunction::make,
      .NewStitchFunction = StitchingFunction::make,
      .NewPCFunction = PostScriptCalculatorFunction::make,
  });
  TAVRegisterProcs(QELNewImageInterface{.NewImage = Image::make});
  TAVRegisterProcs(QELNewPaintInterface{
      .NewConstantServer = ConstantPaint::make,
      .NewImageServer = ImagePaint::make,
      .NewAxialShadingServer = AxialShading::make,
      .NewRadialShadingServer = RadialShading::make,
      .NewFunctionShadingServer = FunctionShading::make,
      .NewMeshShadingServer = MeshShading::make,
      .NewPatternServer = PatternPaint::make,
      .NewSoftMaskServer = SoftMaskPaint::make,
      .NewCompositeServer = CompositePaint::make,
  });
  TAVRegisterProcs(QELNewRasterPortInterface{
      .NewImagePort = RasterPort::make,
      .NewWindowPort = [](void*) { return TAVRef<RasterPort>(); },
      .NewBitmapPort = [](void*) { return TAVRef<RasterPort>(); },
      .NewCompositePort = RasterPort::makeComposite,
  });
  TAVRegisterProcs(QELNewGStatePortInterface{.NewPort = [] { return TAVMake<StatePort>(); }});
  TAVRegisterProcs(QELDisplayListPortInterface{.NewPort = [] { return TAVMake<DisplayListPort>(); }});
  TAVRegisterProcs(QELMultiPlexPortInterface{.NullPort = [] { return TAVMake<Port>(); }});
  TAVRegisterProcs(QELFlatteningPortInterface{.NewFlatPort = FlatteningPort::make});
}

void QELUnregister() {
  TAVUnregister<QELNewColorProfileInterface>();
  TAVUnregister<QELNewColorSpaceInterface>();
  TAVUnregister<QELNewFunctionInterface>();
  TAVUnregister<QELNewImageInterface>();
  TAVUnregister<QELNewPaintInterface>();
  TAVUnregister<QELNewRasterPortInterface>();
  TAVUnregister<QELNewGStatePortInterface>();
  TAVUnregister<QELDisplayListPortInterface>();
  TAVUnregister<QELMultiPlexPortInterface>();
  TAVUnregister<QELFlatteningPortInterface>();
}

}  // namespace tovk
