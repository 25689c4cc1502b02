#include "graphics/conversion/shading_to_object.h"

#include "graphics/conversion/color_space_to_object.h"
#include "graphics/conversion/function_to_object.h"
#include "graphics/conversion/kel_streams.h"
#include "graphics/conversion/number_arrays.h"
#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {
namespace {

enum ShadingType { functionBased = 1, axial = 2, radial = 3 };

KelObj KelShadingCreateDictionary(KelDoc doc, ShadingType type) {
  const KelObj dict = KelNewDict(doc, true, 8);
  KelDictPutInt(doc, dict, atoms::ShadingType, type);
  return dict;
}

KelObj KelShadingCreateFunctionBased(KelDoc doc, const qel::FunctionShading& shading) {
  const KelObj dict = KelShadingCreateDictionary(doc, functionBased);
  const qel::Matrix m = shading.fromDomain * shading.parts.matrix;
  const qel::Rect& domain = shading.domain;
  putNumbers(dict, atoms::Matrix, {m.a, m.b, m.c, m.d, m.e, m.f});
  putNumbers(dict, atoms::Domain, {domain.x0, domain.x1, domain.y0, domain.y1});
  return dict;
}

template <class Geometry>
void putDomainAndExtend(KelObj dict, const Geometry& geometry) {
  const bool extend[] = {geometry.extendStart, geometry.extendEnd};
  putPairs(dict, atoms::Domain, {geometry.domain});
  KelDictPutBoolArray(KelObjGetDoc(dict), dict, atoms::Extend, extend, 2);
}

KelObj KelShadingCreateAxial(KelDoc doc, const qel::AxialShading::Axis& axis) {
  const KelObj dict = KelShadingCreateDictionary(doc, axial);
  putNumbers(dict, atoms::Coords, {axis.start.x, axis.start.y, axis.end.x, axis.end.y});
  putDomainAndExtend(dict, axis);
  return dict;
}

KelObj KelShadingCreateRadial(KelDoc doc, const qel::RadialShading::Circles& circles) {
  const KelObj dict = KelShadingCreateDictionary(doc, radial);
  putNumbers(dict, atoms::Coords,
             {circles.start.x, circles.start.y, circles.startRadius, circles.end.x, circles.end.y,
              circles.endRadius});
  putDomainAndExtend(dict, circles);
  return dict;
}

KelObj KelShadingCreateStream(KelDoc doc, const qel::MeshShading& mesh) {
  constexpr BXAtom flate[] = {atoms::FlateDecode};
  const qel::MeshSource& source = mesh.source;
  const KelObj stream = QELBytesToKelStream(doc, {source.data.data(), source.data.size()},
                                            FilterList::FromAtoms(doc, flate), true);
  KelDictPutInt(doc, stream, atoms::ShadingType, mesh.kind);
  const int values = mesh.parts.functions.empty() && !source.palette ? mesh.space->NumColorComponents() : 1;
  std::vector<qel::Interval> decode = {source.x, source.y};
  decode.insert(decode.end(), source.colors.begin(), source.colors.begin() + values);
  putPairs(stream, atoms::Decode, decode);
  KelDictPutInt(doc, stream, atoms::BitsPerCoordinate, source.coordinateBits);
  KelDictPutInt(doc, stream, atoms::BitsPerComponent, source.componentBits);
  if (mesh.kind == qel::MeshShading::lattice)
    KelDictPutInt(doc, stream, atoms::VerticesPerRow, mesh.verticesPerRow);
  else
    KelDictPutInt(doc, stream, atoms::BitsPerFlag, source.flagBits);
  return stream;
}

KelObj withEntriesOfType(KelDoc doc, const qel::Shading& shading) {
  switch (shading.type) {
    case qel::Paint::functionShading:
      return KelShadingCreateFunctionBased(doc, static_cast<const qel::FunctionShading&>(shading));
    case qel::Paint::axialShading:
      return KelShadingCreateAxial(doc, static_cast<const qel::AxialShading&>(shading).axis);
    case qel::Paint::radialShading:
      return KelShadingCreateRadial(doc, static_cast<const qel::RadialShading&>(shading).circles);
    default: return KelShadingCreateStream(doc, static_cast<const qel::MeshShading&>(shading));
  }
}

}  // namespace

KelObj QELShadeToKelShading(KelDoc doc, const CQELPaint& paint) {
  const auto* shading = dynamic_cast<const qel::Shading*>(paint.get());
  require(shading, err::internal);
  const qel::ShadingParts& parts = shading->parts;
  const auto* mesh = dynamic_cast<const qel::MeshShading*>(shading);
  const CQELColorSpace palette = mesh ? mesh->source.palette : CQELColorSpace();
  const KelObj space = QELColorSpaceToKelObj(doc, palette ? palette : parts.space);
  require(!isNull(space), err::internal);

  const KelObj object = withEntriesOfType(doc, *shading);
  KelDictPut(object, atoms::ColorSpace, space);
  KelDictPut(object, atoms::Function, FunctionListToKelValue(doc, parts.functions));
  const size_t components = std::min<size_t>(parts.background.size(), parts.space->NumColorComponents());
  if (!palette) putNumbers(object, atoms::Background, std::span(parts.background).first(components));
  if (const qel::Rect box = parts.box.value_or(qel::Rect()); box != qel::Rect())
    putNumbers(object, atoms::BBox, {box.x0, box.y0, box.x1, box.y1});
  if (parts.antiAlias) KelDictPutBool(doc, object, atoms::AntiAlias, true);
  return object;
}

}  // namespace tovk
