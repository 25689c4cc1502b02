/*
 * Turns a PDF shading dictionary into a paint and wraps it as a cached ShadingDict.
 * ShadingResCreate reads the color space, then the parts that the types share, and hands these to
 * the reader for the geometry of the type, which moves them into the new paint. ClipShadingServer
 * later derives a paint with a smaller box from a finished one, without reading the dictionary
 * again, and links it to the paint it came from.
 */
#include "graphics/resources/shading.h"

#include "graphics/conversion/kel_streams.h"
#include "graphics/interpreter/run_budget.h"
#include "graphics/resources/damage.h"
#include "graphics/resources/form.h"
#include "objects/accessors.h"
#include "objects/type_tests.h"
#include "platform/graphics/limits.h"
#include "support/limits.h"

namespace tovk {
namespace {

using ShadingRef = TAVRef<qel::Shading>;
using CommonShadingInfo = qel::ShadingParts;

// The values are those of the ShadingType entry, and their order matters: up to radial a Function
// is required, and from freeForm on the data is a mesh.
enum ShadingType {
  functionBased = 1,
  axial,
  radial,
  freeForm,
  lattice,
  coons,
  tensor,
  bicubicCoons,
  bicubicTensor
};

void requireShading(bool condition) { require(condition, err::invalidShading); }

// An array that is too short raises, since `numbers` starts uninitialized; a longer one is
// accepted.
template <size_t count>
std::array<float, count> numbersEntry(KelObj dict, BXAtom key) {
  std::array<float, count> numbers;
  const KelObj array = KelDictGet(dict, key);
  require(KelArrayLength(array) >= std::ssize(numbers), err::arrayBounds2);
  readNumbersOver(numbers, array);
  return numbers;
}

/* Reads a Function entry: one function for all color components, or an array with one for each. */
CQELFunctionList readFunctions(KelObj entry, int inputs, int components) {
  CQELFunctionList functions;
  // An array may hold from one function up to one per component; null is neither and raises.
  requireShading(isDictOrStream(entry) || (lengthOf(entry) >= 1 && lengthOf(entry) <= components));
  if (isDictOrStream(entry)) functions.push_back(Resource<Function>(entry)->function);
  for (KelObj element : elementsOf(entry)) functions.push_back(Resource<Function>(element)->function);
  int outputs = 0;
  for (const CQELFunction& function : functions) {
    requireShading(function->GetDimIn() == inputs);
    outputs += function->GetDimOut();
  }
  // For three components, one function with three outputs or an array of three with one output
  // each meets both checks. An array of a single three-output function passes the first and misses
  // the second, whose result is not used.
  requireShading(outputs >= components && outputs <= qel::mostComponents);
  expect(outputs == components && (!isArray(entry) || lengthOf(entry) == components), err::invalidShading);
  return functions;
}

CommonShadingInfo readCommon(KelObj dict, int type, const ColorSpace& colorSpace) {
  CommonShadingInfo info;
  info.space = colorSpace.space;
  requireShading(static_cast<bool>(info.space));
  const int components = colorSpace.components();
  if (const KelObj background = KelDictGet(dict, atoms::Background);
      !isNull(background) && expect(KelArrayLength(background) == components, err::arrayBounds2)) {
    info.background.resize(components);
    KelArrayGetFloatsExact(components, info.background.data(), background);
  }
  if (KelDictKnown(dict, atoms::BBox)) optionally([&] { info.box = rectEntry(dict); });
  info.antiAlias = asBoolean(KelDictGet(dict, atoms::AntiAlias)).value_or(false);
  // Types 1 to 3 call readFunctions even for a null Function, so that it raises. A function-based
  // shading has two inputs, x and y, the others a single parameter.
  if (const KelObj function = KelDictGet(dict, atoms::Function); !isNull(function) || type <= radial)
    info.functions = readFunctions(function, type == functionBased ? 2 : 1, components);
  return info;
}

ShadingRef readFunctionBased(KelObj dict, CommonShadingInfo info) {
  std::array<float, 4> domain = {0, 1, 0, 1};
  if (KelDictKnown(dict, atoms::Domain)) domain = numbersEntry<4>(dict, atoms::Domain);
  const qel::Matrix matrix = matrixEntry(dict);
  requireShading(matrix.determinant() != 0);
  // Domain is ordered x0 x1 y0 y1, the rectangle x0 y0 x1 y1, hence the swap: [0 2 0 5] becomes
  // {0, 0, 2, 5}.
  return QELNewFunctionShadingServer(std::move(info), matrix, {domain[0], domain[2], domain[1], domain[3]});
}

/* Reads Domain and Extend, the entries that axial and radial shadings share. */
template <class Geometry>
void readDomainAndExtend(KelObj dict, Geometry& geometry) {
  if (KelDictKnown(dict, atoms::Domain)) {
    const auto domain = numbersEntry<2>(dict, atoms::Domain);
    geometry.domain = {domain[0], domain[1]};
  }
  if (const KelObj extend = KelDictGet(dict, atoms::Extend); !isNull(extend)) {
    // An Extend entry replaces whatever inferExtend has set. Both ends start as false, so one that
    // cannot be read is not extended.
    geometry.extendStart = geometry.extendEnd = false;
    optionally([&] {
      geometry.extendStart = KelBooleanValue(KelArrayGet(extend, 0));
      geometry.extendEnd = KelBooleanValue(KelArrayGet(extend, 1));
    });
  }
}

/* For a horizontal or vertical axis, extends each end that reaches the edge of `box`, so that no gap shows
 * there. */
void inferExtend(qel::AxialShading::Axis& axis, const qel::Rect& box) {
  const bool vertical = axis.start.x == axis.end.x;
  // Equal answers mean a slanted axis or one of zero length; for these nothing is inferred.
  if (vertical == (axis.start.y == axis.end.y)) return;
  const double start = vertical ? axis.start.y : axis.start.x, end = vertical ? axis.end.y : axis.end.x;
  const double low = vertical ? box.y0 : box.x0, high = vertical ? box.y1 : box.x1;
  // With an axis from x 0 to 100 and a box from 0 to 80, 0 <= 0 and 100 >= 80 extend both ends.
  // From 100 to 0 the comparisons turn around, with the same result.
  axis.extendStart = start < end ? start <= low : start >= high;
  axis.extendEnd = start < end ? end >= high : end <= low;
}

ShadingRef readAxial(KelObj dict, CommonShadingInfo info) {
  const auto coords = numbersEntry<4>(dict, atoms::Coords);
  qel::AxialShading::Axis axis = {{coords[0], coords[1]}, {coords[2], coords[3]}, {}};
  // This must precede readDomainAndExtend, since an explicit Extend has the last word.
  if (info.box) inferExtend(axis, *info.box);
  readDomainAndExtend(dict, axis);
  return QELNewAxialShadingServer(std::move(info), axis);
}

ShadingRef readRadial(KelObj dict, CommonShadingInfo info) {
  const auto coords = numbersEntry<6>(dict, atoms::Coords);
  qel::RadialShading::Circles circles = {
      {coords[0], coords[1]}, coords[2], {coords[3], coords[4]}, coords[5], {}};
  for (double* radius : {&circles.startRadius, &circles.endRadius})
    if (!expect(*radius >= 0, err::invalidShading)) *radius = 0;
  readDomainAndExtend(dict, circles);
  return QELNewRadialShadingServer(std::move(info), circles);
}

/* Reads the Decode array of a mesh into `source`. `values` is the number of color values of a vertex. */
void readMeshDecode(KelObj array, int values, qel::MeshSource& source) {
  // Two pairs for x and y, then one per color value: 10 numbers for RGB vertices, 6 when a
  // function takes a single parameter.
  const int count = 4 + 2 * values;
  require(KelArrayLength(array) >= count, err::wrongOperandType);
  expect(KelArrayLength(array) == count, err::wrongOperandType);
  const auto pairAt = [&](int index) {
    return qel::Interval{KelFloatValue(KelArrayGet(array, index)),
                         KelFloatValue(KelArrayGet(array, index + 1))};
  };
  source.x = pairAt(0);
  source.y = pairAt(2);
  for (int index = 4; index < count; index += 2) source.colors.push_back(pairAt(index));
}

/* For a mesh in an Indexed space: makes that space the palette of `source`. The shading and its Background
 * are switched to the base space, because colors are interpolated there. */
void movePalette(CommonShadingInfo& info, qel::MeshSource& source) {
  // The order matters: the palette must be kept before info.space is replaced, and the
  // Background's index looked up before the values are cleared. That one index becomes one value
  // per base component.
  source.palette = info.space;
  info.space = source.palette->base;
  if (info.background.empty()) return;
  const uint8_t* entry = source.palette->entryAt(info.background[0]);
  info.background.clear();
  for (int c = 0; c < info.space->NumColorComponents(); ++c)
    info.background.push_back(info.space->GetRange(c).atByte(entry[c]));
}

ShadingRef readMesh(KelObj stream, int type, CommonShadingInfo info) {
  const auto positive = [&](BXAtom key) { return KelIntegerValuePositive(KelDictGet(stream, key)); };
  qel::MeshSource source;
  source.coordinateBits = positive(atoms::BitsPerCoordinate);
  source.componentBits = positive(atoms::BitsPerComponent);
  require(isSampleWidth(source.coordinateBits, 32) && isSampleWidth(source.componentBits, 16),
          err::numberOutOfRange);

  // This has to run before movePalette. In an Indexed space a vertex carries one index, so one
  // pair is read; after the switch to an RGB base the count would be three. With functions a
  // vertex carries one parameter whatever the space.
  readMeshDecode(KelDictGet(stream, atoms::Decode),
                 info.functions.empty() ? info.space->NumColorComponents() : 1, source);
  if (info.space->family == qel::ColorSpace::indexed) movePalette(info, source);

  // A lattice takes its shape from the row length and has no edge flags; the other meshes need
  // flags of at least two bits.
  const int verticesPerRow = type == lattice ? positive(atoms::VerticesPerRow) : 0;
  if (type != lattice) source.flagBits = positive(atoms::BitsPerFlag);
  require(type == lattice ? verticesPerRow >= 2 : source.flagBits > 1 && isSampleWidth(source.flagBits, 8),
          err::numberOutOfRange);
  source.data = KelStreamToTAVDataStore(stream, limits::meshData);
  // The paint gets the bicubic types 8 and 9 as their plain counterparts 6 and 7.
  const int plainType = type == bicubicCoons ? coons : type == bicubicTensor ? tensor : type;
  return QELNewMeshShadingServer(std::move(info), static_cast<qel::MeshShading::Kind>(plainType),
                                 std::move(source), verticesPerRow);
}

/* Returns a shading with the geometry of `shading`, and `parts` as its colors, box and background. */
ShadingRef withParts(const qel::Shading& shading, qel::ShadingParts parts) {
  switch (shading.type) {
    case qel::Paint::functionShading: {
      const auto& given = static_cast<const qel::FunctionShading&>(shading);
      return QELNewFunctionShadingServer(std::move(parts), given.fromDomain, given.domain);
    }
    case qel::Paint::axialShading:
      return QELNewAxialShadingServer(std::move(parts), static_cast<const qel::AxialShading&>(shading).axis);
    case qel::Paint::radialShading:
      return QELNewRadialShadingServer(std::move(parts),
                                       static_cast<const qel::RadialShading&>(shading).circles);
    // Whatever is not one of the three cases above is taken for a mesh, so a new class of shading
    // needs its own case.
    default: {
      const auto& given = static_cast<const qel::MeshShading&>(shading);
      return QELNewMeshShadingServer(std::move(parts), given.kind, given.source, given.verticesPerRow);
    }
  }
}

/* The name under which a copy of a paint stores a reference to the paint that it was made from. */
constexpr const char* originalKey = "TOVK_OriginalPaint";

}  // namespace

ShadingDict::ShadingDict(ShadingRef made, Resource<ColorSpace> colorSpace)
    : paint(std::move(made)), colorSpace(std::move(colorSpace)) {
  requireShading(static_cast<bool>(paint));
  SetContainer(paint.get());
  constexpr double computedColors = 200; /* as many take as long as a color ramp */
  double steps = 0;
  for (const qel::FunctionRef& function : paint->parts.functions) steps += function->cost();
  costOfPage = cost::ofComplexPaint;
  // A function-based shading runs its functions at each pixel, so its steps count per page, up to
  // a limit beyond which the cost is flat. The others compute a ramp of colors: functions costing
  // 10 and 5 steps give 15 * 200 = 3000 steps per use.
  if (paint->type == qel::Paint::functionShading) /* a costlier function is evaluated at fewer pixels */
    costOfPage +=
        steps <= graphics::limits::shadingStepsPerPixel ? cost::ofStepOnPage * steps : cost::ofManySteps;
  else
    costOfUse = cost::ofFunctionStep * steps * computedColors;
  if (const auto* mesh = dynamic_cast<const qel::MeshShading*>(paint.get()))
    costOfUse += cost::ofMeshByte * static_cast<double>(mesh->source.data.size());
}

size_t ShadingDict::memorySize() const {
  // The ramp is counted before it exists, because the cache asks for the size on insertion, when
  // the paint has not been drawn yet.
  const auto* mesh = dynamic_cast<const qel::MeshShading*>(paint.get());
  constexpr size_t colorRamp = 6000; /* bytes that the paint caches once it has been drawn */
  return colorRamp + (mesh ? mesh->source.data.size() : 0);
}

Resource<ShadingDict> ShadingResCreate(KelObj object) {
  const int type = KelIntegerValuePositive(KelDictGet(object, atoms::ShadingType));
  require(type <= bicubicTensor, err::wrongOperandType);
  const Resource<ColorSpace> colorSpace(KelDictGet(object, atoms::ColorSpace));
  CommonShadingInfo info = readCommon(object, type, *colorSpace);
  const ShadingRef paint = type == functionBased ? readFunctionBased(object, std::move(info))
                           : type == axial       ? readAxial(object, std::move(info))
                           : type == radial      ? readRadial(object, std::move(info))
                                                 : readMesh(object, type, std::move(info));
  return makeResource<ShadingDict>(paint, colorSpace);
}

CQELPaint ClipShadingServer(const ShadingRef& shading, const qel::Rect& clip, bool keepBackground) {
  qel::ShadingParts parts = shading->parts;
  parts.box = parts.box ? *parts.box & clip : clip;
  if (!keepBackground) parts.background.clear();
  // A clip that changes nothing gives back the same paint: a box of 0 to 100 within a clip of 0 to
  // 200 stays as it is, and no copy is made.
  if (parts.box == shading->parts.box && parts.background == shading->parts.background) return shading;
  const ShadingRef clipped = withParts(*shading, std::move(parts));
  requireShading(static_cast<bool>(clipped));
  noteOriginalPaint(*clipped, shading);
  return clipped;
}

void noteOriginalPaint(qel::Paint& copy, const CQELPaint& original) {
  // `copy` owns this reference to the original; the callback gives it back.
  original->AddRef();
  copy.RegisterInstance(originalKey, original.get(),
                        [](void* paint) { static_cast<qel::Paint*>(paint)->Release(); });
}

// Follows one link: for a copy of a copy the result is the intermediate paint. Without a link it
// is `paint` itself, so the result is never null. The caller gets no reference of its own.
const qel::Paint* originalPaint(const qel::Paint& paint) {
  const void* original = paint.NGetInstance(originalKey);
  return original ? static_cast<const qel::Paint*>(original) : &paint;
}

}  // namespace tovk
