/*
 * Copies objects into a target document, looking for an existing copy where one can be shared.
 * Copy runs a deep copy and asks the map about each child, while copyWithNewTop rebuilds the top
 * level when a direct object must become indirect or the reverse. The maps form a stack headed by
 * contentState().copyMap, so they must be destroyed in the reverse order of their construction.
 */
#include "content/kel_copy.h"

#include "content/doc_data.h"
#include "content/resource.h"
#include "content/state.h"
#include "objects/dictionary.h"
#include "objects/walks/copy.h"

namespace tovk {
namespace {

/* One deep copy by KelObjCopyToDoc. The copied objects are recorded in the PDEWriterCopyMap only after the
 * whole copy has succeeded. */
class Copy {
 public:
  explicit Copy(KelDoc target) : target_(target), map_(target) {}

  KelObj run(KelObj source) {
    const KelCopyOptions options = {decide, copied, nullptr};
    const KelObj result = KelObjCopyToDoc(source, target_, &options, this);
    // If KelObjCopyToDoc raises an error, this loop is not reached and the map refers to no
    // half-made copy.
    for (const auto& [original, copy] : made_) map_.PDEWriterCopyMapPut(original, copy);
    return result;
  }

 private:
  /* Replaces a child that the target already has, or has a copy of, instead of copying it again. */
  static int32_t decide(void* self, KelObj child, KelObj, KelObj, int32_t, KelDoc, KelObj* replacement) {
    *replacement = static_cast<Copy*>(self)->map_.PDEWriterCopyMapLookup(child);
    return KelObjIsNullValue(*replacement) ? kelCopyObject : kelCopyReplace;
  }

  static void copied(void* self, KelObj source, KelObj copy) {
    static_cast<Copy*>(self)->made_.push_back({source, copy});
  }

  KelDoc target_;
  PDEWriterCopyMap map_;
  Vector<std::pair<KelObj, KelObj>> made_;
};

/* Returns a deep copy of `source` in `target`, which is indirect if `source` is. */
KelObj PDEKelCopy(KelDoc target, KelObj source) { return Copy(target).run(source); }

/* Copies `source` as an indirect object if `indirect`, else as a direct one. Used when `source` itself is
 * of the opposite kind. */
KelObj copyWithNewTop(KelDoc target, KelObj source, bool indirect) {
  switch (KelObjGetType(source)) {
    case KelTypeInteger: return KelNewInteger64(target, indirect, KelInteger64Value(source));
    case KelTypeReal: return KelNewFloat(target, indirect, KelFloatValue(source));
    case KelTypeBoolean: return KelNewBoolean(target, indirect, KelBooleanValue(source));
    case KelTypeName: return KelNewName(target, indirect, KelNameValue(source));
    case KelTypeString: {
      const std::string_view bytes = stringBytes(source);
      return KelNewString(target, indirect, bytes.data(), static_cast<int32_t>(bytes.size()));
    }
    case KelTypeArray: {
      const KelObj copy = KelNewArray(target, indirect, KelArrayLength(source));
      int32_t index = 0;
      // Only the top changes its kind: an indirect element becomes a reference to its copy, and a
      // direct one stays direct.
      for (KelObj element : elementsOf(source))
        KelArrayPut(copy, index++, PDEResourceValueForDoc(target, element));
      return copy;
    }
    case KelTypeDict: {
      const KelObj copy = KelNewDict(target, indirect, 0);
      for (const auto& [key, value] : dictEntries(source))
        KelDictPutKey(copy, key, PDEResourceValueForDoc(target, value));
      return copy;
    }
    // A stream has no direct form, so PDEKelCopyRecursive sends it to PDEKelCopyShared instead of
    // here.
    default: return kelNullObj;
  }
}

}  // namespace

// Makes this map the current one and compares its target with that of the directly enclosing map
// only. `copies_` is declared after `ownCopies_` because it may refer to it.
PDEWriterCopyMap::PDEWriterCopyMap(KelDoc target)
    : target_(target),
      outer_(std::exchange(contentState().copyMap, this)),
      copies_(outer_ && outer_->target_ == target ? outer_->copies_ : ownCopies_) {}

PDEWriterCopyMap::~PDEWriterCopyMap() { contentState().copyMap = outer_; }

KelObj PDEWriterCopyMap::PDEWriterCopyMapLookup(KelObj source) const {
  if (PDEKelObjGetDoc(source) == target_) return source;
  const auto found = copies_.byIdentity.find(KelObjIdentity(source));
  if (found != copies_.byIdentity.end()) return found->second;
  if (const KelObj group = PDEDocDataOriginalGroup(target_, source); !isNull(group)) return group;
  // An earlier map may have made a copy that a PDE object still knows. A direct copy is passed
  // over, since the caller needs something it can refer to.
  for (const PDEObject object : PDEObjCacheLookupAll(source)) {
    const KelObj copy = PDEObjCacheGetKelObj(target_, object);
    if (!copy.indirect) continue;
    PDEFontCodeUseAdopt(PDEKelObjGetDoc(source), target_, object);
    return copy;
  }
  return kelNullObj;
}

void PDEWriterCopyMap::PDEWriterCopyMapPut(KelObj source, KelObj copy) const {
  // Needs no entry, because a lookup returns such an object itself.
  if (PDEKelObjGetDoc(source) == target_) return;
  copies_.byIdentity[KelObjIdentity(source)] = copy;
  if (isDict(source) && nameOf(source, atoms::Type) == atoms::OCG) copies_.groups.push_back({source, copy});
  // The entries last only as long as the map that owns them, so the PDE objects that wrap the
  // source are told of the copy too.
  for (const PDEObject object : PDEObjCacheLookupAll(source))
    static_cast<PDEResource*>(object)->noteCopy(source, copy);
}

KelObj PDEWriterCopyMap::indirectCopyOf(KelObj dict) {
  // A new entry starts as the null object, which triggers the copy below. If copying raises an
  // error, the entry stays null and the next call tries again.
  KelObj& copy = copies_.ofDirect.try_emplace(KelObjIdentity(dict), kelNullObj).first->second;
  if (isNull(copy)) copy = PDEKelCopyRecursive(target_, dict, true);
  return copy;
}

KelObj PDEKelCopyShared(KelDoc target, KelObj source) {
  if (PDEKelObjGetDoc(source) == target) return source;
  const PDEWriterCopyMap map(target);
  // No lookup is made for a direct source, so two calls give two objects. Use indirectCopyOf to
  // get the same one again.
  if (!source.indirect) return copyWithNewTop(target, source, true);
  const KelObj known = map.PDEWriterCopyMapLookup(source);
  return KelObjIsNullValue(known) ? PDEKelCopy(target, source) : known;
}

KelObj PDEResourceValueForDoc(KelDoc target, KelObj value) {
  if (KelObjIsDirectScalar(value)) return value;
  // A direct value is copied even if it already belongs to `target`, so that two containers do not
  // share it.
  return value.indirect ? PDEKelCopyShared(target, value) : PDEKelCopy(target, value);
}

}  // namespace tovk

using namespace tovk;

KelObj PDEKelCopyRecursive(KelDoc target, KelObj source, BXBool indirect) {
  return edge([&] {
    require(target);
    if (isStream(source)) return PDEKelCopyShared(target, source);
    // Has its effect just by being alive: the maps made during the copy share its entries, so an
    // indirect object reached twice is copied once.
    const PDEWriterCopyMap map(target);
    // Both flags are reduced to true or false first, so that 1 and 2 count as the same kind.
    const bool sameKind = (source.indirect != 0) == (indirect != 0);
    return sameKind ? PDEKelCopy(target, source) : copyWithNewTop(target, source, indirect);
  });
}
