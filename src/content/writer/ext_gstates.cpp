#include "content/writer/ext_gstates.h"

#include "objects/lifetime.h"
#include "objects/walks/deep_equal.h"

namespace tovk {
namespace {

/* Hashes scalar values and object identities, so that only likely matches need a deep comparison. */
uint64_t hashOf(KelObj dict, const PDEDoubleMatrix& maskMatrix) {
  uint64_t hash = 0;
  const auto mix = [&](uint64_t value) { hash = (std::rotl(hash, 29) ^ value) * 0x9E3779B97F4A7C15; };
  const auto mixObject = [&](KelObj value) {
    mix(KelObjIsDirectTableHeld(value) ? 0 : KelObjIdentity(value));
  };
  for (const ExtGStateParameter& parameter : extGStateParameters()) mixObject(entryOf(dict, parameter.key));
  mixObject(entryOf(entryOf(dict, atoms::SMask), atoms::G));
  for (uint64_t bits : std::bit_cast<std::array<uint64_t, 6>>(maskMatrix)) mix(bits);
  return hash;
}

bool PDEExtGStateEqual(const WrittenExtGState& a, const WrittenExtGState& b) {
  return a.maskMatrix == b.maskMatrix && PDEKelDeepEqual(a.dict, b.dict);
}

}  // namespace

WrittenExtGStates::Step WrittenExtGStates::step(const WrittenExtGState* present, PDEExtGState wanted) {
  if (!present && !wanted) return {nullptr, false};
  if (const auto found = steps_.find({present, wanted}); found != steps_.end()) return found->second.first;

  if (wanted) wanted->completeMaskForm(doc_);
  const KelObj own = wanted ? wanted->kelObj() : kelNullObj;
  const PDEDoubleMatrix& maskMatrix = wanted ? wanted->maskMatrix : identityMatrix;
  Step step = {present, present && leavesParameterBehind(present->dict, own)};
  if (step.resets) {
    const KelObj merged = PDEExtGStateMerge(present->dict, own, doc_);
    step.next = share(merged, maskMatrix);
    if (!sameBits(step.next->dict, merged)) KelObjDestroyUnacquired(merged, true);
  } else if (wanted) {
    step.next = share(wanted->PDEObjectCopyKelObjToDoc(doc_), maskMatrix);
  }
  steps_.emplace(std::pair(present, wanted), std::pair(step, ExtGStateRef(wanted)));
  return step;
}

/* Returns an equal ExtGState that was written earlier, or else records a new one. Only the first few with
 * each hash are compared, so that many colliding ones cannot take quadratic time. */
const WrittenExtGState* WrittenExtGStates::share(KelObj dict, const PDEDoubleMatrix& maskMatrix) {
  constexpr size_t mostComparisons = 8;
  const WrittenExtGState wanted = {dict, maskMatrix, isDict(entryOf(dict, atoms::SMask))};
  auto& alike = byHash_[hashOf(dict, maskMatrix)];
  for (const WrittenExtGState* known : alike)
    if (PDEExtGStateEqual(*known, wanted)) return known;
  all_.push_back(wanted);
  if (alike.size() < mostComparisons) alike.push_back(&all_.back());
  return &all_.back();
}

}  // namespace tovk
