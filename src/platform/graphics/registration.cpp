/* The built-in implementation of the graphics layer's factory interfaces. */
#include "platform/graphics/record_interfaces.h"

namespace tovk {

using namespace graphics;

namespace {

// Fills in the entries that the halftone types share; the functions below add those of their own
// type. The entries arrive by value, so they can be moved into the record.
HalftoneRef newHalftone(int type, HalftoneCommon common) {
  const HalftoneRef made = TAVMake<Halftone>();
  made->type = type;
  made->transfer = std::move(common.transfer);
  made->halftoneName = std::move(common.halftoneName);
  return made;
}

// Two names end up in the record: that of the spot function goes to `name`, that of the halftone
// itself goes to `halftoneName` through newHalftone.
HalftoneRef newSpotHalftone(SpotScreen screen, HalftoneCommon common) {
  const HalftoneRef made = newHalftone(1, std::move(common));
  made->frequency = screen.frequency;
  made->angle = screen.angle;
  made->spot = std::move(screen.spot);
  made->accurateScreens = screen.accurateScreens;
  made->name = std::move(screen.spotName);
  return made;
}

// The nested halftones are handed over as references, so the record shares them with whoever else
// holds them.
HalftoneRef newColorantHalftone(HalftoneRef byDefault, HalftoneList colorants, HalftoneCommon common) {
  const HalftoneRef made = newHalftone(5, std::move(common));
  made->standard = std::move(byDefault);
  made->colorants = std::move(colorants);
  return made;
}

// The type is a template argument because the interface's threshold entries have no parameter for
// it: the instance for 10 fits NewHalftoneType10 and records type 10.
template <int type>
HalftoneRef newThresholdHalftone(ThresholdArray array, HalftoneCommon common) {
  const HalftoneRef made = newHalftone(type, std::move(common));
  made->width = array.width;
  made->height = array.height;
  // The second rectangle is copied whatever the type, and is 0 by 0 if the caller left the
  // defaults.
  made->secondWidth = array.secondWidth;
  made->secondHeight = array.secondHeight;
  made->thresholds = std::move(array.thresholds);
  return made;
}

// The two strings have the same type, and so do the two rectangles, so the compiler does not
// notice when a pair is swapped.
TAVRef<OpiRecord> newOPI(std::string fileName, std::string imageId, const Rect& imageBounds,
                         const Rect& cropRect) {
  const TAVRef<OpiRecord> made = TAVMake<OpiRecord>();
  made->fileName = std::move(fileName);
  made->imageId = std::move(imageId);
  made->imageBounds = imageBounds;
  made->cropRect = cropRect;
  return made;
}

// Wraps the constructor, whose address cannot be taken, in a function that can be registered.
TAVRef<FlatteningPortManager> newManager(FlatSettingsRef settings, ColorSpaceRef compositeSpace,
                                         const Rect& bounds, int columns, int rows) {
  return TAVMake<FlatteningPortManager>(std::move(settings), std::move(compositeSpace), bounds, columns,
                                        rows);
}

// Runs as the last step of QELRegister. Designated initializers must follow the order in which the
// members are declared, and a member left out is quietly default-initialized, so a factory added
// to an interface needs its entry here as well.
void registerRecordFactories() {
  TAVRegisterProcs(QELNewHalftoneInterface{
      .NewHalftoneType1 = newSpotHalftone,
      .NewHalftoneType5 = newColorantHalftone,
      .NewHalftoneType6 = newThresholdHalftone<6>,
      .NewHalftoneType10 = newThresholdHalftone<10>,
      .NewHalftoneType16 = newThresholdHalftone<16>,
  });
  TAVRegisterProcs(QELNewOPIInterface{.NewOPI = newOPI});
  TAVRegisterProcs(QELNewDictionaryInterface{.NewDictionary = [] { return TAVMake<Dictionary>(); }});
  // Makes new settings on each call, so that one caller can change the defaults without affecting
  // another.
  TAVRegisterProcs(QELFlatSettingsInterface{.NewSettings = [] { return TAVMake<FlatSettings>(); }});
  TAVRegisterProcs(QELFlatteningPortManagerInterface{.NewManager = newManager});
}

}  // namespace

// An interface registered here or in registerRecordFactories also needs its line in QELUnregister.
void QELRegister() {
  using color::Profile;
  TAVRegisterProcs(QELNewColorProfileInterface{
      .NewGrayProfile = Profile::make,
      .NewRGBProfile = Profile::make,
      .NewLabProfile = Profile::make,
      .NewICCProfileFromData = Profile::fromIcc,
  });
  // The three separation entries are easily confused: the first leads to makeSeparationOfColor,
  // the second to makeSeparation and the third to makeProcessInk.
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
  // Window and bitmap ports are not offered: their factories ignore the argument and return an
  // empty reference, which a caller has to test for.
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
  registerRecordFactories();
}

// Removes the ten interfaces that QELRegister registers itself, then the five of
// registerRecordFactories, which has no counterpart of its own.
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
  TAVUnregister<QELNewHalftoneInterface>();
  TAVUnregister<QELNewOPIInterface>();
  TAVUnregister<QELNewDictionaryInterface>();
  TAVUnregister<QELFlatSettingsInterface>();
  TAVUnregister<QELFlatteningPortManagerInterface>();
}

}  // namespace tovk
