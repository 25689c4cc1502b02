/*
 * Computes the ExtGState in force after each `gs` by layering its dictionary over the state before
 * it. `apply` settles the soft mask matrix and looks the step up in `steps_`; only a new step goes
 * on to `merge`, which reuses the dictionary itself, finds an equal merged one in `merged_`, or
 * builds one. Both maps hold references, so the raw pointers handed out, which also serve as keys
 * for later steps, stay valid for the merger's lifetime. Estimated memory collects in `bytes_`
 * until the parser charges it.
 */
#include "content/parser/ext_gstate_merger.h"

#include "content/kel_copy.h"
#include "content/kel_utilities.h"
#include "objects/dictionary.h"

namespace tovk {
namespace {

using Entries = Vector<std::pair<BXAtom, KelObj>>;

std::array<uint64_t, 6> bitsOf(const PDEDoubleMatrix& matrix) {
  return std::bit_cast<std::array<uint64_t, 6>>(matrix);
}

/* Appends the entry of `dict` for `parameter` to `entries`. Returns whether there is one. */
bool appendEntry(KelObj dict, const ExtGStateParameter& parameter, Entries& entries) {
  for (BXAtom key : {parameter.key, parameter.olderKey}) {
    const KelObj value = parameter.valueIn(dict, key);
    if (isNull(value)) continue;
    // Stores the key that was actually found, so a value given under the older key keeps that key
    // in the merged dictionary.
    entries.push_back({key, value});
    return true;
  }
  return false;
}

/* Returns the parameters in force after `dict` is applied on top of `earlier`. OP without op sets both. */
Entries mergedEntries(KelObj earlier, KelObj dict) {
  Entries entries;
  // Following the fixed parameter order, not the order within either dictionary, makes equal sets
  // of entries produce equal keys in `merge`.
  for (const ExtGStateParameter& parameter : extGStateParameters()) {
    if (appendEntry(dict, parameter, entries)) continue;
    // With an earlier op of true and a `dict` holding only OP false, op becomes false; without
    // this step the old true would be carried over.
    const KelObj both = parameter.key == atoms::op ? parameter.valueIn(dict, atoms::OP) : kelNullObj;
    if (!isNull(both))
      entries.push_back({atoms::op, both});
    else
      appendEntry(earlier, parameter, entries);
  }
  return entries;
}

/* Estimates the memory of a copy of `value`, including the direct objects nested in it. */
size_t bytesOfCopy(KelObj value) {
  constexpr size_t bytesPerObject = 96;
  // An indirect object counts as one reference. Stopping here also keeps the recursion out of
  // reference cycles.
  if (value.indirect || KelObjIsDirectScalar(value)) return bytesPerObject;
  size_t bytes = bytesPerObject + stringBytes(value).size();
  for (KelObj element : elementsOf(value)) bytes += bytesOfCopy(element);
  for (const auto& entry : dictEntries(value)) bytes += bytesOfCopy(entry.value);
  return bytes;
}

}  // namespace

PDEExtGState ExtGStateMerger::apply(PDEExtGState earlier, KelObj dict, const PDEDoubleMatrix& ctm) {
  const KelObj mask = entryOf(dict, atoms::SMask);
  PDEDoubleMatrix maskMatrix = earlier ? earlier->maskMatrix : identityMatrix;
  // A new mask dictionary is tied to the CTM of this `gs`. None resets the matrix, and without an
  // SMask entry the earlier matrix carries on.
  if (isDict(mask)) maskMatrix = ctm;
  if (isName(mask, atoms::None)) maskMatrix = identityMatrix;
  std::array<uint64_t, 8> step = {reinterpret_cast<uintptr_t>(earlier), KelObjIdentity(dict)};
  std::copy_n(bitsOf(maskMatrix).begin(), 6, step.begin() + 2);
  auto found = steps_.find(step);
  // A null result is stored too, so repeating a step neither merges nor counts bytes again.
  if (found == steps_.end()) {
    constexpr size_t stepBytes = 768;
    found = steps_.emplace(step, merge(earlier, dict, maskMatrix)).first;
    bytes_ += stepBytes;
  }
  return found->second.get();
}

/* Returns `dict` itself where it alone describes the resulting state, else a merged dictionary. */
ExtGStateRef ExtGStateMerger::merge(PDEExtGState earlier, KelObj dict, const PDEDoubleMatrix& maskMatrix) {
  const KelObj before = earlier ? earlier->kelObj() : kelNullObj;
  if (maskMatrix == identityMatrix && !setsGraphicStateFields(dict) && !leavesParameterBehind(before, dict))
    return PDEResourceFor<PDEExtGStateRec>(dict);

  const Entries entries = mergedEntries(before, dict);
  if (entries.empty()) return nullptr;
  const auto matrixBits = bitsOf(maskMatrix);
  Key key(matrixBits.begin(), matrixBits.end());
  // Six matrix words are followed by a name and a value per entry, so three entries give 12 words.
  // Values are compared by their bits, not by their nested contents.
  for (const auto& [name, value] : entries) key.insert(key.end(), {name, std::bit_cast<uint64_t>(value)});
  // Different steps can meet here: two dictionaries that set unrelated parameters give the same
  // entries in either order.
  if (const auto found = merged_.find(key); found != merged_.end()) return found->second;

  const KelDoc doc = KelObjGetDoc(dict);
  const ExtGStateRef state = newOwnedExtGState(doc);
  for (const auto& [name, value] : entries) {
    KelDictPut(state->kelObj(), name, PDEResourceValueForDoc(doc, value));
    bytes_ += bytesOfCopy(value);
  }
  state->maskMatrix = maskMatrix;
  merged_.emplace(std::move(key), state);
  return state;
}

}  // namespace tovk
