#include "graphics/conversion/kel_streams.h"

#include <algorithm>

#include "objects/streams/stream.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/limits.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* Returns `value` in a form that can be stored in `doc`. A direct object can have only one container and
 * is copied, as is an object of another document; an indirect object of `doc` is returned unchanged. */
KelObj valueFor(KelDoc doc, KelObj value) {
  if (isNull(value) || (value.indirect && KelObjGetDoc(value) == doc)) return value;
  return KelObjCopy(value, doc, value.indirect);
}

/* Returns one `member` of each filter as the value of a stream entry: an array, or for a single filter the
 * member itself. Returns the null object when all members are null. */
KelObj oneOrArray(KelDoc doc, const Vector<FilterSpec>& specs, KelObj FilterSpec::* member) {
  const auto isGiven = [&](const FilterSpec& spec) { return !isNull(spec.*member); };
  if (std::none_of(specs.begin(), specs.end(), isGiven)) return kelNullObj;
  if (specs.size() == 1) return valueFor(doc, specs[0].*member);
  const KelObj array = KelNewArray(doc, false, static_cast<int32_t>(specs.size()));
  int32_t index = 0;
  for (const FilterSpec& spec : specs) KelArrayPut(array, index++, valueFor(doc, spec.*member));
  return array;
}

}  // namespace

FilterList FilterList::FromAtoms(KelDoc doc, std::span<const BXAtom> names) {
  FilterList list;
  for (BXAtom name : names) list.Append({KelNewName(doc, false, name)});
  return list;
}

FilterList FilterList::FromKelValues(KelObj filter, KelObj parms) {
  FilterList list;
  if (!isArray(filter)) list.Append({filter, parms});
  for (int32_t i = 0; i < lengthOf(filter); ++i)
    list.Append({KelArrayGet(filter, i), isNull(parms) ? parms : KelArrayGet(parms, i)});
  return list;
}

void FilterList::Append(FilterSpec spec) {
  require(specs_.size() < limits::filterChain, err::tooComplex);
  specs_.push_back(spec);
}

KelObj FilterList::FilterValue(KelDoc doc) const { return oneOrArray(doc, specs_, &FilterSpec::name); }
KelObj FilterList::DecodeParmsValue(KelDoc doc) const { return oneOrArray(doc, specs_, &FilterSpec::parms); }

FilterList GetFilterList(KelObj stream) {
  const KelObj filter = KelDictGet(stream, atoms::Filter);
  return isNull(filter) ? FilterList()
                        : FilterList::FromKelValues(filter, KelDictGet(stream, atoms::DecodeParms));
}

KelObj QELBytesToKelStream(KelDoc doc, std::span<const uint8_t> bytes, const FilterList& filters,
                           bool encode) {
  const KelObj attributes = KelNewDict(doc, false, 2);
  KelDictPut(attributes, atoms::Filter, filters.FilterValue(doc));
  KelDictPut(attributes, atoms::DecodeParms, filters.DecodeParmsValue(doc));
  return KelNewStreamInternal(doc, BXMemReadStmNew(bytes.data(), bytes.size()), -1, encode, attributes,
                              kelNullObj, static_cast<int64_t>(bytes.size()), false);
}

IOStm OpenDecodedData(KelObj stream) { return KelStreamGetDataStm(stream, KelStmModeDecoded); }

Vector<uint8_t> ReadDecodedData(KelObj stream, uint64_t limit) {
  Vector<uint8_t> bytes;
  const IOStm target = BXVectorWriteStmNew(bytes);
  IOStmCopyBytes(limit, *OpenDecodedData(stream), target.get());
  target->Finish();
  return bytes;
}

CTAVSharedBuff sharedCopy(std::span<const uint8_t> bytes, size_t size) {
  const CTAVSharedBuff buffer(std::max(bytes.size(), size));
  require(buffer || (bytes.empty() && size == 0), err::outOfMemory);
  std::copy(bytes.begin(), bytes.end(), buffer.data());
  return buffer;
}

}  // namespace tovk
