/*
 * Rebuilds a configuration's arrays in another document by walking the source recursively and
 * passing each dictionary through the client's mapping. Elements without a counterpart vanish, and
 * inner arrays that end up too small are destroyed again. The record of visited arrays lasts for
 * one top-level call, while the work count lives in the mapping and adds up over the calls that
 * share it.
 */
#include "optional_content/mapped_arrays.h"

#include "objects/entries.h"
#include "objects/walks/guarded_walks.h"
#include "support/atoms.h"
#include "support/limits.h"

namespace tovk {
namespace {

class ArrayCopier {
 public:
  ArrayCopier(OCArrayKind kind, const Doc2DocOCCopyData& mapping) : kind_(kind), mapping_(mapping) {}

  void copyElements(KelObj target, KelObj source, int depth) {
    // This also ends cycles: an array met again inside itself leaves its copy empty, and
    // copyOfNested then drops that copy.
    if (!visited_.first(source)) return;
    mapping_.countWork(lengthOf(source));
    for (KelObj element : elementsOf(source)) {
      const KelObj copy = copyOf(element, depth);
      if (!isNull(copy)) append(target, copy);
    }
  }

 private:
  KelObj copyOf(KelObj element, int depth) {
    // The outer array has depth 0. With the RBGroups limit of 1, a set is copied at depth 1, but
    // an array inside that set is dropped.
    if (isArray(element)) return depth < deepest() ? copyOfNested(element, depth + 1) : kelNullObj;
    if (isDict(element)) return mapping_(element);
    if (!isString(element) || kind_ != OCArrayKind::order) return kelNullObj;
    const std::string_view label = stringBytes(element);
    mapping_.countWork(label.size());
    return KelNewString(mapping_.target, false, label.data(), static_cast<int32_t>(label.size()));
  }

  KelObj copyOfNested(KelObj source, int depth) {
    const KelObj copy = KelNewArray(mapping_.target, false, 0);
    copyElements(copy, source, depth);
    const int32_t length = KelArrayLength(copy);
    // In Order, [label, group] shrinks to [label] when the group has no copy, and is dropped;
    // [group] stays. Two labels without a group also stay, since from two elements on only the
    // length counts.
    if (length > 1 || (length == 1 && kind_ == OCArrayKind::order && !isString(KelArrayGet(copy, 0))))
      return copy;
    KelObjDestroy(copy);
    return kelNullObj;
  }

  /* Returns the nesting limit. The source may nest arrays through references, but the copy nests them
   * directly and must stay within what the parser accepts. */
  int deepest() const {
    if (kind_ == OCArrayKind::order) return limits::layerOrderNesting;
    return kind_ == OCArrayKind::radioButtons ? 1 : 0;
  }

  const OCArrayKind kind_;
  const Doc2DocOCCopyData& mapping_;
  Visited visited_;
};

}  // namespace

KelObj Doc2DocOCCopyData::operator()(KelObj source) const {
  KelObj copy = kelNullObj;
  return map(source, &copy, clientData) && isDictOrStream(copy) ? copy : kelNullObj;
}

void Doc2DocOCCopyData::countWork(size_t items) const {
  constexpr uint64_t mostWork = 1 << 23;
  work += items;
  require(work <= mostWork, err::tooComplex);
}

void KelArrayCopyMapped(KelObj target, KelObj source, OCArrayKind kind, const Doc2DocOCCopyData& mapping) {
  ArrayCopier(kind, mapping).copyElements(target, source, 0);
}

KelObj KelUsageEntryCopyMapped(KelObj source, const Doc2DocOCCopyData& mapping) {
  const KelDoc doc = mapping.target;
  const KelObj copy = KelNewDict(doc, false, 0);
  const KelObj groups = ensureArray(copy, atoms::OCGs);
  KelArrayCopyMapped(groups, entryOf(source, atoms::OCGs), OCArrayKind::groups, mapping);
  const KelObj categories = ensureArray(copy, atoms::Category);
  mapping.countWork(lengthOf(entryOf(source, atoms::Category)));
  for (KelObj category : elementsOf(entryOf(source, atoms::Category))) {
    if (isName(category)) append(categories, KelNewName(doc, false, KelNameValue(category)));
  }
  const BXAtom event = nameOf(source, atoms::Event);
  // A source without an Event name is dropped too, even if groups and categories are left.
  if (event == BXAtomNull || lengthOf(groups) == 0 || lengthOf(categories) == 0) {
    KelObjDestroy(copy);
    return kelNullObj;
  }
  putName(copy, atoms::Event, event);
  return copy;
}

}  // namespace tovk
