/*
 * Hands out resource names for a content stream and fills its resource dictionary along the way. A
 * request for a wrapper object looks it up first by address, then by the KelObj behind it, and a
 * miss in both maps makes a new name and enters the object. Both maps also key on the kind, so one
 * object used as two kinds gets two names. A separate function merges one resource dictionary into
 * another.
 */
#include "content/writer/resource_names.h"

#include "content/fonts/font.h"
#include "content/kel_copy.h"
#include "objects/dictionary.h"
#include "tovk/pde/content.h"

namespace tovk {
namespace {

/* Indexed by PDEResourceKind. */
constexpr struct {
  // Several kinds share a category. Their prefixes must stay distinct even with digits appended,
  // since PDEContentNameResource checks a new name against the shared dictionary but not against
  // the entries made here.
  BXAtom category;
  const char* prefix;
} kinds[] = {{atoms::Font, "F"},       {atoms::Font, "T1_"},      {atoms::Font, "TT"},
             {atoms::Font, "C0_"},     {atoms::Font, "C2_"},      {atoms::Font, "T3_"},
             {atoms::XObject, "Fm"},   {atoms::XObject, "Im"},    {atoms::XObject, "PS"},
             {atoms::ExtGState, "GS"}, {atoms::ColorSpace, "CS"}, {atoms::Pattern, "P"},
             {atoms::Shading, "Sh"},   {atoms::Properties, "MC"}};

PDEResourceKind PDEObjectGetResourceKind(const PDEFontRec& font) {
  switch (font.subtype) {
    case atoms::Type1: return PDEResourceKind::type1Font;
    case atoms::TrueType: return PDEResourceKind::trueTypeFont;
    case atoms::Type3: return PDEResourceKind::type3Font;
    case atoms::Type0:
      return PDEFontGetDescendantSubtype(font) == atoms::CIDFontType0 ? PDEResourceKind::cidType0Font
                                                                      : PDEResourceKind::cidType2Font;
    default: return PDEResourceKind::otherFont;
  }
}

bool isCategory(BXAtom key) {
  return std::any_of(std::begin(kinds), std::end(kinds),
                     [&](const auto& kind) { return kind.category == key; });
}

// Appends the names that the target lacks, in source order. Because insert() also records what was
// just added, repeats within the source are dropped: [PDF] merged with [PDF Text Text] becomes
// [PDF Text].
void mergeProcSets(KelObj target, KelObj source) {
  Set<BXAtom> known;
  for (KelObj name : elementsOf(target))
    if (isName(name)) known.insert(KelNameValue(name));
  for (KelObj name : elementsOf(source))
    if (isName(name) && known.insert(KelNameValue(name)).second) append(target, nameObj(KelNameValue(name)));
}

}  // namespace

BXAtom ResourceNames::PDEContentGetResourceName(PDEObjectRec& object, PDEResourceKind kind) {
  if (const auto found = byObject_.find({&object, kind}); found != byObject_.end()) return found->second.name;
  const BXAtom name = PDEContentGetKelResourceName(object.PDEObjectCopyKelObjToDoc(doc_), kind);
  byObject_.emplace(std::pair(&object, kind), Named{PDERef<PDEObjectRec>(&object), name});
  return name;
}

/* A font that was missing from the parsed resources stays missing: it gets a name without an entry. */
BXAtom ResourceNames::PDEContentGetResourceName(PDEFontRec& font) {
  if (font.isStandIn) return atomFromText("Missing");
  /* A font has only one kind, but finding out which takes time. */
  const auto known = byObject_.lower_bound({&font, PDEResourceKind{}});
  // PDEResourceKind{} is the lowest kind, so the search stops at this font's first entry if it has
  // one, and otherwise at another object or the end.
  if (known != byObject_.end() && known->first.first == &font) return known->second.name;
  return PDEContentGetResourceName(font, PDEObjectGetResourceKind(font));
}

BXAtom ResourceNames::PDEContentGetKelResourceName(KelObj obj, PDEResourceKind kind) {
  require(!isNull(obj));
  /* A direct name has no identity, so its value is the key, inverted to keep it apart from identities. */
  const std::pair key(KelObjHasEntry(obj) ? KelObjIdentity(obj) : ~uint64_t{obj.value}, kind);
  if (const auto found = byKelObj_.find(key); found != byKelObj_.end()) return found->second;
  return byKelObj_.emplace(key, PDEContentNameResource(obj, kind)).first->second;
}

BXAtom ResourceNames::PDEContentNameResource(KelObj obj, PDEResourceKind kind) {
  const auto index = static_cast<size_t>(kind);
  const KelObj taken = dictOf(shared_, kinds[index].category);
  BXAtom name;
  // The counter moves on even when a name is rejected, so a taken name is not tried twice. With
  // prefix A and AFm0 already in the shared dictionary, the first form becomes AFm1 and the
  // counter is left at 2.
  do {
    name = atomFromText(prefix_ + kinds[index].prefix + std::to_string(counters_[index]++));
  } while (!isNull(taken) && KelDictKnown(taken, name));
  KelDictPut(category(kinds[index].category), name, PDEResourceValueForDoc(doc_, obj));
  return name;
}

KelObj ResourceNames::category(BXAtom key) {
  if (!KelDictKnown(resources_, key)) KelDictPut(resources_, key, KelNewDict(doc_, false, 0));
  return KelDictGet(resources_, key);
}

}  // namespace tovk

using namespace tovk;

void PDEMergeResourcesDict(const KelObj* destination, KelDoc doc, const KelObj* source) {
  edge([&] {
    require(doc && isDict(required(destination)));
    const PDEWriterCopyMap copyMap(doc);
    for (const auto& [key, entries] : dictEntries(required(source))) {
      const BXAtom category = KelNameValue(key);
      if (!KelDictKnown(*destination, category))
        KelDictPut(*destination, category,
                   category == atoms::ProcSet ? KelNewArray(doc, false, 0) : KelNewDict(doc, false, 0));
      const KelObj target = KelDictGet(*destination, category);
      if (category == atoms::ProcSet) mergeProcSets(target, entries);
      // ProcSet has no row in `kinds`, so it ends here after its merge; what follows expects a
      // dictionary from names to objects.
      if (!isCategory(category)) continue;
      // An entry of the destination is never replaced: if both have F0, the source's F0 is
      // dropped. Content that uses the source's names therefore needs names that are free in the
      // destination, which avoidNamesOf arranges.
      for (const auto& [name, value] : dictEntries(entries))
        if (!KelDictKnownKey(target, name)) KelDictPutKey(target, name, PDEResourceValueForDoc(doc, value));
    }
  });
}
