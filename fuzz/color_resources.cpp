/* Every object of a file is read as a function, a color space, a shading and a halftone. What can be read is
 * evaluated, and written back as objects that can be read again. */
#include "graphics/conversion/color_space_to_object.h"
#include "graphics/conversion/function_to_object.h"
#include "graphics/conversion/shading_to_object.h"
#include "graphics/resources/ext_gstate.h"
#include "graphics/resources/halftone.h"
#include "graphics/resources/shading.h"
#include "graphics/resources/shown_resources.h"
#include "open_file.h"

using namespace tovk;

// Values far below, at the ends of, inside and far above the range 0 to 1, so that clamping is
// exercised on both sides.
static constexpr float probes[] = {-1e30f, 0, 0.37f, 1, 300};

// Reads, evaluates, writes and reads again; an error at any step leaves the function and is
// swallowed by the caller's ignoreErrors.
static void useFunction(KelObj object, KelDoc target) {
  const Resource<Function> function(object);
  for (float probe : probes) {
    ColorComponents in, out;
    // Every input gets the same value, whatever number of inputs the function takes.
    in.fill(probe);
    function->function->ApplyFunction(in.data(), out.data());
  }
  const Resource<Function> again(QELFunctionToKelObj(target, function->function));
}

static void useColorSpace(KelObj object, KelDoc target) {
  const Resource<ColorSpace> space(object);
  ColorComponents color = {};
  space->InitialColor(color);
  // A resource can be read and still hold no space; the probes and the writing below need one.
  if (!space->space) return;
  for (float probe : probes) {
    space->ReadColor(std::vector<float>(space->components(), probe), color);
    space->IsBlack(color.data());
    space->IsWhite(color.data());
    qel::ConvertOneColor(space->space, deviceColorSpace(3)->space, {color.begin(), color.end()}, {});
  }
  const Resource<ColorSpace> again(QELColorSpaceToKelObj(target, space->space));
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // Bounds the work for one input. Counting starts at 1 because object number 0 is never a usable
  // object in PDF.
  constexpr int32_t mostObjects = 24;
  readDocument(data, size, [&](KelDoc doc) {
    KelDocOpen(doc, nullptr, true, 0);
    // Written objects go here, so the document being read does not grow while its objects are
    // visited.
    const KelDoc target = KelDocCreate(0);
    for (int32_t number = 1; number <= mostObjects; ++number) {
      // Declared outside the attempt: if the fetch fails, the empty object is still given to each
      // reader.
      KelObj object = {};
      ignoreErrors([&] { object = KelDocGetObjByID(doc, number); });
      // One object is seldom valid as all these kinds, so each reading fails on its own.
      ignoreErrors([&] { useFunction(object, target); });
      ignoreErrors([&] { useColorSpace(object, target); });
      ignoreErrors([&] { QELShadeToKelShading(target, Resource<ShadingDict>(object)->paint); });
      ignoreErrors([&] { const Resource<EGState> state(object); });
      ignoreErrors([&] { PDPageCollectSpotColorSpaces(object, 0); });
    }
    // Resources were also read from objects of target, so the cache is emptied while that document
    // is still open.
    ResCachePurgeAll();
    KelDocClose(target);
  });
  return 0;
}
