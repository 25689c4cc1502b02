#include "optional_content/values.h"

#include "objects/dictionary.h"
#include "optional_content/memberships.h"
#include "support/limits.h"

namespace tovk {
namespace {

CVYSObject nameValue(std::string_view name) { return TAVMake<VYSString>(std::string(name)); }

void putUnlessEmpty(VYSDict& dict, const char* key, CVYSObject value) {
  if (value) dict.Put(CTAVStringAtom(key), std::move(value));
}

/* Converts PDF objects to value objects (CVYSObject), the dictionaries, arrays, numbers and strings of the
 * platform layers. An indirect object is converted once and then shared. Values are reference-counted and
 * must not form a cycle, so a reference to an object that is still being converted is left out. */
class KEL2VYS {
 public:
  CVYSObject Convert(KelObj obj, int depth = 0) {
    if (depth >= limits::nesting) return {};
    deepest_ = std::max(deepest_, depth);
    if (!obj.indirect) return convertValue(obj, depth);
    const auto [place, isNew] = converted_.try_emplace(KelObjIdentity(obj));
    Converted& known = place->second;
    if (isNew) {
      const int before = std::exchange(deepest_, depth);
      known.value = convertValue(obj, depth);
      known.levels = std::exchange(deepest_, before) - depth;
    }
    if (depth + known.levels >= limits::nesting) return {};
    deepest_ = std::max(deepest_, depth + known.levels);
    return known.value;
  }

 private:
  /* A cached conversion. Its `levels` count toward the nesting limit wherever the value is reused, since
   * freeing values is recursive. */
  struct Converted {
    CVYSObject value;
    int levels = 0; /* nesting depth below the value */
  };

  CVYSObject convertValue(KelObj obj, int depth) {
    switch (KelObjGetType(obj)) {
      case KelTypeInteger:
      case KelTypeReal: return NewVYSNumber(*asNumber(obj));
      case KelTypeBoolean:
        return TAVMake<VYSBinData>("KelBoolean", std::string(1, KelBooleanValue(obj) ? '\1' : '\0'));
      case KelTypeName: return nameValue(KelNameGetString(obj));
      case KelTypeString: return TAVMake<VYSBinData>("KelString", stringBytes(obj));
      case KelTypeDict: return convertDict(obj, depth);
      case KelTypeArray: return convertArray(obj, depth);
      default: return {};
    }
  }

  CVYSObject convertDict(KelObj obj, int depth) {
    const auto dict = TAVMake<VYSDict>();
    for (const KelDictItem& item : KelDictItems(obj)) {
      const std::string_view key = KelNameGetString(KelNameFromKey(KelObjGetDoc(obj), item.key));
      putUnlessEmpty(*dict, key.data(), Convert(item.value, depth + 1));
    }
    return dict;
  }

  CVYSObject convertArray(KelObj obj, int depth) {
    const auto array = TAVMake<VYSArray>();
    for (KelObj element : elementsOf(obj)) {
      if (CVYSObject value = Convert(element, depth + 1)) array->items.push_back(std::move(value));
    }
    return array;
  }

  Map<uint64_t, Converted> converted_;
  int deepest_ = 0; /* greatest depth reached within the object being converted */
};

}  // namespace

CVYSObject KelObjToVYS(KelObj obj) { return KEL2VYS().Convert(obj); }

CVYSObject PDDocOCPropertiesToVYS(PDDoc doc) {
  const OCProperties& registry = OCProperties::Get(doc);
  if (!registry.HasOC()) return {};
  const KelObj properties = registry.GetOCPropertiesDict();
  KEL2VYS converter;
  const auto groups = TAVMake<VYSArray>();
  for (PDOCG group : registry.OCGListFromKelArray(entryOf(properties, atoms::OCGs))) {
    const TAVRef<VYSDict> dict = IsVYSDict(converter.Convert(group->dict), true);
    if (!dict) continue;
    putUnlessEmpty(*dict, "OCGID", NewVYSNumber(group->index));
    groups->items.push_back(dict);
  }
  const auto result = TAVMake<VYSDict>();
  putUnlessEmpty(*result, "OCGs", groups);
  putUnlessEmpty(*result, "D", converter.Convert(entryOf(properties, atoms::D)));
  putUnlessEmpty(*result, "Configs", converter.Convert(entryOf(properties, atoms::Configs)));
  return result;
}

CVYSObject PDOCMDToVYSProperties(PDOCMD membership) {
  if (!membership || !membership->alive() || !membership->registry->HasOC()) return {};
  const auto result = TAVMake<VYSDict>();
  if (membership->IsOCG()) {
    const PDOCG group = membership->registry->FindOCG(membership->dict);
    if (!group) return {};
    putUnlessEmpty(*result, "Type", nameValue("OCG"));
    putUnlessEmpty(*result, "OCGID", NewVYSNumber(group->index));
    return result;
  }
  const auto indexes = TAVMake<VYSArray>();
  forEachListedGroup(*membership, [&](PDOCG group) { indexes->items.push_back(NewVYSNumber(group->index)); });
  putUnlessEmpty(*result, "Type", nameValue("OCMD"));
  putUnlessEmpty(*result, "OCGs", indexes);
  putUnlessEmpty(*result, "P", nameValue(atomText(policyNames[PDOCMDGetVisPolicy(membership)])));
  return result;
}

}  // namespace tovk
