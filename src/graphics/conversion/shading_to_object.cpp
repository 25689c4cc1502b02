/*
 * Builds the PDF shading for a graphics-layer shading paint. QELShadeToKelShading converts the
 * color space first, so that one PDF cannot express raises before a shading object is created.
 * withEntriesOfType then makes the dictionary, or for a mesh the stream, with the entries of its
 * type. The entries that do not depend on the type, such as the color space, functions and box,
 * are added last to whichever object came back.
 */
#include "graphics/conversion/shading_to_object.h"

#include "graphics/conversion/color_space_to_object.h"
#include "graphics/conversion/function_to_object.h"
#include "graphics/conversion/kel_streams.h"
#include "graphics/conversion/number_arrays.h"
#include "objects/entries.h"
#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {
namespace {

// The values are PDF's own type numbers. Meshes are not listed, as theirs comes from `mesh.kind`.
enum ShadingType { functionBased = 1, axial = 2, radial = 3 };

KelObj KelShadingCreateDictionary(KelDoc doc, ShadingType type) {
  const KelObj dict = KelNewDict(doc, true, 8);
  putInteger(dict, atoms::ShadingType, type);
  return dict;
}

void KelShadingSetMatrix(KelObj dict, const qel::Matrix& m) {
  putNumbers(dict, atoms::Matrix, {m.a, m.b, m.c, m.d, m.e, m.f});
}

KelObj KelShadingCreateFunctionBased(KelDoc doc, const qel::FunctionShading& shading) {
  const KelObj dict = KelShadingCreateDictionary(doc, functionBased);
  const qel::Rect& domain = shading.domain;
  // PDF has a single Matrix from the domain to the target space of the shading, so both mappings
  // are combined into it.
  KelShadingSetMatrix(dict, shading.fromDomain * shading.parts.matrix);
  // Domain goes by axis, whereas BBox goes by corner. A rectangle from (0, 0) to (2, 3) is written
  // here as 0 2 0 3, but as a box it would be 0 0 2 3.
  putNumbers(dict, atoms::Domain, {domain.x0, domain.x1, domain.y0, domain.y1});
  return dict;
}

void KelShadingSetExtend(KelObj dict, bool start, bool end) {
  const bool extend[] = {start, end};
  KelDictPutBoolArray(KelObjGetDoc(dict), dict, atoms::Extend, extend, 2);
}

KelObj KelShadingCreateAxial(KelDoc doc, const qel::AxialShading::Axis& axis) {
  const KelObj dict = KelShadingCreateDictionary(doc, axial);
  putNumbers(dict, atoms::Coords, {axis.start.x, axis.start.y, axis.end.x, axis.end.y});
  // The interval of the parameter that runs along the axis and is the input of the functions.
  putPairs(dict, atoms::Domain, {axis.domain});
  KelShadingSetExtend(dict, axis.extendStart, axis.extendEnd);
  return dict;
}

KelObj KelShadingCreateRadial(KelDoc doc, const qel::RadialShading::Circles& circles) {
  const KelObj dict = KelShadingCreateDictionary(doc, radial);
  // Each circle is given as its center followed by its radius, the starting circle first.
  putNumbers(dict, atoms::Coords,
             {circles.start.x, circles.start.y, circles.startRadius, circles.end.x, circles.end.y,
              circles.endRadius});
  putPairs(dict, atoms::Domain, {circles.domain});
  KelShadingSetExtend(dict, circles.extendStart, circles.extendEnd);
  return dict;
}

/* Creates the stream of a mesh, with the entries that all four mesh types have. */
KelObj KelShadingCreateStream(KelDoc doc, const qel::MeshShading& mesh) {
  constexpr BXAtom flate[] = {atoms::FlateDecode};
  const qel::MeshSource& source = mesh.source;
  // `encode` is true because the source bytes are not compressed yet; the new stream applies Flate
  // to them.
  const KelObj stream = QELBytesToKelStream(doc, {source.data.data(), source.data.size()},
                                            FilterList::FromAtoms(doc, flate), true);
  // `kind` is written unchanged, so its values have to be PDF's mesh type numbers, 4 to 7.
  putInteger(stream, atoms::ShadingType, mesh.kind);
  // The number of color values stored per vertex or corner: one function parameter, one palette
  // index, or else one value per component. A plain RGB mesh has 3, so Decode gets 5 intervals, or
  // 10 numbers; with a function it gets 3 intervals, or 6 numbers.
  const int values = mesh.parts.functions.empty() && !source.palette ? mesh.space->NumColorComponents() : 1;
  std::vector<qel::Interval> decode = {source.x, source.y};
  // `colors` has to hold at least `values` intervals; further ones are ignored.
  decode.insert(decode.end(), source.colors.begin(), source.colors.begin() + values);
  putPairs(stream, atoms::Decode, decode);
  putInteger(stream, atoms::BitsPerCoordinate, source.coordinateBits);
  putInteger(stream, atoms::BitsPerComponent, source.componentBits);
  return stream;
}

KelObj KelShadingCreateLattice(KelDoc doc, const qel::MeshShading& mesh) {
  const KelObj stream = KelShadingCreateStream(doc, mesh);
  // A lattice has no edge flags. Its triangles follow from the row length alone, so this entry
  // takes the place of BitsPerFlag.
  putInteger(stream, atoms::VerticesPerRow, mesh.verticesPerRow);
  return stream;
}

/* Creates a mesh whose data has edge flags: one of free-form triangles, or of patches. */
KelObj KelShadingCreateFreeForm(KelDoc doc, const qel::MeshShading& mesh) {
  const KelObj stream = KelShadingCreateStream(doc, mesh);
  putInteger(stream, atoms::BitsPerFlag, mesh.source.flagBits);
  return stream;
}

/* Writes nothing when the shading has no background. */
void KelShadingSetBackground(KelObj object, const qel::ShadingParts& parts) {
  // PDF wants one number per component. Four stored numbers with an RGB space are cut to three,
  // and an empty background gives 0, for which putNumbers writes nothing.
  const size_t components = std::min<size_t>(parts.background.size(), parts.space->NumColorComponents());
  putNumbers(object, atoms::Background, std::span(parts.background).first(components));
}

/* Writes nothing when the shading has no box, or one of four zeros. */
void KelShadingSetBBox(KelObj object, const qel::ShadingParts& parts) {
  if (const qel::Rect box = parts.box.value_or(qel::Rect()); box != qel::Rect())
    putNumbers(object, atoms::BBox, {box.x0, box.y0, box.x1, box.y1});
}

KelObj withEntriesOfType(KelDoc doc, const qel::Shading& shading) {
  switch (shading.type) {
    case qel::Paint::functionShading:
      return KelShadingCreateFunctionBased(doc, static_cast<const qel::FunctionShading&>(shading));
    case qel::Paint::axialShading:
      return KelShadingCreateAxial(doc, static_cast<const qel::AxialShading&>(shading).axis);
    case qel::Paint::radialShading:
      return KelShadingCreateRadial(doc, static_cast<const qel::RadialShading&>(shading).circles);
    case qel::Paint::latticeShading:
      return KelShadingCreateLattice(doc, static_cast<const qel::MeshShading&>(shading));
    // Takes free-form triangles and patches, which share one class. A new type that is not a mesh
    // needs its own case, since this cast is unchecked.
    default: return KelShadingCreateFreeForm(doc, static_cast<const qel::MeshShading&>(shading));
  }
}

}  // namespace

KelObj QELShadeToKelShading(KelDoc doc, const CQELPaint& paint) {
  const auto* shading = dynamic_cast<const qel::Shading*>(paint.get());
  // The cast also gives null for an empty paint, which therefore raises too.
  require(shading, err::internal);
  const qel::ShadingParts& parts = shading->parts;
  const auto* mesh = dynamic_cast<const qel::MeshShading*>(shading);
  // With a palette the mesh data holds indexes, so ColorSpace has to be the palette; `parts.space`
  // is only its base.
  const CQELColorSpace palette = mesh ? mesh->source.palette : CQELColorSpace();
  const KelObj space = QELColorSpaceToKelObj(doc, palette ? palette : parts.space);
  require(!isNull(space), err::internal);

  const KelObj object = withEntriesOfType(doc, *shading);
  KelDictPut(object, atoms::ColorSpace, space);
  // Without functions the value is the null object, which in PDF means the same as a missing
  // entry.
  KelDictPut(object, atoms::Function, FunctionListToKelValue(doc, parts.functions));
  /* The background of a mesh with a palette is a color of the base space, which no index need stand for. */
  if (!palette) KelShadingSetBackground(object, parts);
  KelShadingSetBBox(object, parts);
  // False is the default in PDF and is not written.
  if (parts.antiAlias) putBoolean(object, atoms::AntiAlias, true);
  return object;
}

}  // namespace tovk
