/* New color spaces from the records of clients. Their arrays are built in the scratch document. */
#include "content/doc_data.h"
#include "content/elements/color/color_space.h"
#include "content/kel_copy.h"
#include "objects/accessors.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

// Builds the array for one family. build() picks the record that belongs to family_, the method
// for that family turns it into parameters, and array() puts the family name in front of them. New
// objects are made in doc_, and what comes from elsewhere is brought there before it is stored.
class SpaceBuilder {
 public:
  explicit SpaceBuilder(BXAtom family) : family_(family) {}

  KelObj build(const PDEColorSpaceData& data) {
    switch (family_) {
      case atoms::CalGray: return calGray(required(data.calGray));
      case atoms::CalRGB: return calRGB(required(data.calRGB));
      case atoms::Lab: return lab(required(data.lab));
      case atoms::ICCBased: return iccBased(required(data.iccBased));
      case atoms::Indexed: return indexed(required(data.indexed));
      case atoms::Separation: return separation(required(data.separation));
      case atoms::DeviceN: return deviceN(required(data.deviceN));
      // With no base the result is [/Pattern] alone, and with one it is [/Pattern base]. A Pattern
      // as base is refused.
      case atoms::Pattern:
        return data.patternBase ? array({inner(data.patternBase, {atoms::Pattern})}) : array({});
      default: BXRaise(err::unknownPDEColorSpace);
    }
  }

 private:
  // The parameters keep their order after the name: the three of separation() land at indexes 1, 2
  // and 3.
  KelObj array(std::initializer_list<KelObj> parameters) {
    const KelObj space = KelNewArray(doc_, true, 0);
    int32_t index = 0;
    KelArrayPut(space, index++, nameObj(family_));
    for (KelObj parameter : parameters) KelArrayPut(space, index++, parameter);
    return space;
  }

  /* Returns the KelObj of `space`, to be stored as the base or alternate of the new space. Raises
   * badParameter if its family is in `forbidden`. */
  KelObj inner(PDEColorSpace space, std::initializer_list<BXAtom> forbidden) {
    // Null is refused before the space is dereferenced below.
    require(space);
    for (BXAtom family : forbidden) require(checked(space).family != family);
    // The space may belong to another document, so it is copied to doc_ first and its value is
    // then taken for use there.
    return PDEResourceValueForDoc(doc_, space->PDEObjectCopyKelObjToDoc(doc_));
  }

  // Leaves only device, CIE-based and ICCBased spaces. The base of an Indexed space is less
  // restricted: it may be Separation or DeviceN.
  KelObj alternate(PDEColorSpace space) {
    return inner(space, {atoms::Pattern, atoms::Indexed, atoms::Separation, atoms::DeviceN});
  }

  // A PDF function is either a dictionary or a stream, depending on its type, so both are
  // accepted.
  KelObj tintTransform(KelObj function) {
    require(isDictOrStream(function));
    return PDEResourceValueForDoc(doc_, function);
  }

  void putNumbers(KelObj dict, BXAtom key, std::span<const float> numbers) {
    KelDictPutFloatArray(doc_, dict, key, numbers.data(), static_cast<int32_t>(numbers.size()));
  }

  // Makes the entries that CalGray, CalRGB and Lab have in common; the caller adds its own before
  // wrapping the dictionary in an array. Both points are written even if they equal the defaults.
  template <class Data>
  KelObj cieDict(const Data& data) {
    const KelObj dict = KelNewDict(doc_, false, 0);
    putNumbers(dict, atoms::WhitePoint, data.whitePoint);
    putNumbers(dict, atoms::BlackPoint, data.blackPoint);
    return dict;
  }

  // Gamma is a single number here, while calRGB() writes an array of them.
  KelObj calGray(const PDECalGrayData& data) {
    const KelObj dict = cieDict(data);
    KelDictPutFloat(doc_, dict, atoms::Gamma, data.gamma);
    return array({dict});
  }

  KelObj calRGB(const PDECalRGBData& data) {
    const KelObj dict = cieDict(data);
    putNumbers(dict, atoms::Gamma, data.gamma);
    putNumbers(dict, atoms::Matrix, data.matrix);
    return array({dict});
  }

  KelObj lab(const PDELabData& data) {
    const KelObj dict = cieDict(data);
    putNumbers(dict, atoms::Range, data.range);
    return array({dict});
  }

  KelObj iccBased(const PDEICCBasedData& data) {
    // Gray, three-component and CMYK profiles pass; a count of 2, for example, is refused.
    require(data.profile && (data.numComponents == 1 || data.numComponents == 3 || data.numComponents == 4));
    const KelObj dict = KelNewDict(doc_, false, 0);
    putInteger(dict, atoms::N, static_cast<int32_t>(data.numComponents));
    if (data.alternate) KelDictPut(dict, atoms::Alternate, inner(data.alternate, {atoms::Pattern}));
    return array({newStream(dict, {}, IOStm(data.profile), StreamData::decoded)});
  }

  KelObj indexed(const PDEIndexedData& data) {
    require(data.lookup);
    // hival is the highest index, not the number of colors: 255 stands for 256 colors and is the
    // most that a one-byte index can reach.
    require(data.hival <= UINT8_MAX, err::badHiVal);
    const KelObj base = inner(data.base, {atoms::Pattern, atoms::Indexed});
    const KelObj table = newStream(KelNewDict(doc_, false, 0), {},
                                   BXMemReadStmNew(data.lookup, data.lookupLength), StreamData::decoded);
    return array({base, KelNewInteger(doc_, false, data.hival), table});
  }

  KelObj separation(const PDESeparationData& data) {
    // A braced list is evaluated from left to right, so an unsuitable alternate raises before the
    // function is looked at.
    return array({nameObj(data.name), alternate(data.alternate), tintTransform(data.tintTransform)});
  }

  KelObj deviceN(const PDEDeviceNData& data) {
    require(data.names && data.numNames > 0);
    const KelObj names = KelNewArray(doc_, false, 0);
    KelArrayPutNames(doc_, names, data.names, checkedCast<int32_t>(data.numNames));
    return array({names, alternate(data.alternate), tintTransform(data.tintTransform)});
  }

  const BXAtom family_;
  const KelDoc doc_ = PDEGetScratchKelDoc();
};

}  // namespace

PDEColorSpace PDEColorSpaceCreate(BXAtom family, const PDEColorSpaceData* data) {
  return edge([&] {
    // Device families are answered before `data` is touched, so it may be null for them. Every
    // other family needs a record, even a Pattern without a base.
    if (ColorSpaceRef named = colorSpaceNamed(family); named->isDevice()) return named.detach();
    return colorSpaceOf(SpaceBuilder(family).build(required(data))).detach();
  });
}
