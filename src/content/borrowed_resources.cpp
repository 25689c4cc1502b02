#include "content/borrowed_resources.h"

#include "content/kel_copy.h"
#include "content/kel_utilities.h"
#include "objects/dictionary.h"
#include "objects/guarded_walks.h"
#include "objects/images/inline_image.h"
#include "objects/streams/stream.h"
#include "objects/syntax/tokenizer.h"
#include "support/atoms.h"

namespace tovk {
namespace {

/* The entries of a resource dictionary in which content operators look up names. */
constexpr BXAtom categories[] = {atoms::ExtGState, atoms::ColorSpace, atoms::Pattern,   atoms::Shading,
                                 atoms::XObject,   atoms::Font,       atoms::Properties};

/* Adds to `names` every name that occurs in the content stream, without its slash. */
void collectNames(KelObj stream, KelObj pageResources, Set<String>& names) {
  const KelDoc doc = KelObjGetDoc(stream);
  const IOStm content = KelStreamGetDataStm(stream, KelStmModeDecodedOwnData);
  KelToken token;
  for (KelReadToken(*content, true, token); token.type != KelTokenNone; KelReadToken(*content, true, token)) {
    if (token.type == KelTokenWord && token.text.starts_with('/')) names.insert(token.text.substr(1));
    if (!token.is("BI")) continue;
    const KelObj dict = KelReadInlineImageDict(doc, content);
    const auto destroy = onExit([&] { KelObjDestroyUnacquired(dict, true); });
    if (const KelObj space = inlineImageEntry(dict, atoms::ColorSpace); isName(space))
      names.emplace(KelNameGetString(space));
    readInlineImage(content, dict, pageResources, InlineSamples::drop);
  }
}

bool usesResources(KelObj stream, KelObj pageResources) {
  Set<String> names;
  unlessDamaged([&] { collectNames(stream, pageResources, names); });
  for (const BXAtom category : categories) {
    const KelObj entries = entryOf(pageResources, category);
    if (!isDict(entries)) continue;
    for (const String& name : names)
      if (!isNull(KelDictGetKeyString(entries, name.c_str()))) return true;
  }
  return false;
}

/* Returns the appearance streams without Resources of the page's annotations, each once. */
Vector<KelObj> appearancesWithoutResources(KelObj page) {
  Vector<KelObj> streams;
  Visited seen;
  const auto add = [&](KelObj stream) {
    if (isStream(stream) && !isDict(entryOf(stream, atoms::Resources)) && seen.first(stream))
      streams.push_back(stream);
  };
  for (KelObj annot : elementsOf(entryOf(page, atoms::Annots))) {
    const KelObj appearances = entryOf(annot, atoms::AP);
    if (!isDict(appearances)) continue;
    for (BXAtom key : {atoms::N, atoms::R, atoms::D}) {
      const KelObj appearance = entryOf(appearances, key);
      add(appearance);
      if (!isDict(appearance) || !seen.first(appearance)) continue;
      for (const auto& [state, stream] : dictEntries(appearance)) add(stream);
    }
  }
  return streams;
}

}  // namespace

/* An appearance gets all the resources, not only those that it names, since it may paint a form that
 * borrows resources too. */
void giveResourcesToAppearances(KelObj page) {
  const KelObj resources = KelDictGetInherited(page, atoms::Resources);
  if (!isDict(resources)) return;
  KelObj shared = resources.indirect ? resources : kelNullObj;
  for (KelObj stream : appearancesWithoutResources(page)) {
    if (!usesResources(stream, resources)) continue;
    if (isNull(shared)) shared = PDEKelCopyRecursive(KelObjGetDoc(page), resources, true);
    KelDictPut(stream, atoms::Resources, shared);
  }
}

KelObj resourcesOfGlyphs(KelObj charProcs, KelObj pageResources, KelDoc target) {
  Set<String> names;
  Visited glyphs;
  for (const auto& entry : dictEntries(charProcs)) {
    const PDEKelDocDirtyGuard guard(KelObjGetDoc(charProcs));
    if (isStream(entry.value) && glyphs.first(entry.value))
      unlessDamaged([&] { collectNames(entry.value, pageResources, names); });
  }
  const KelObj resources = KelNewDict(target, true, 0);
  for (const BXAtom category : categories) {
    const KelObj entries = entryOf(pageResources, category);
    if (!isDict(entries)) continue;
    for (const String& name : names) {
      const KelObj value = KelDictGetKeyString(entries, name.c_str());
      if (isNull(value)) continue;
      if (!KelDictKnown(resources, category)) KelDictPut(resources, category, KelNewDict(target, true, 0));
      KelDictPutKeyString(KelDictGet(resources, category), name.c_str(),
                          PDEResourceValueForDoc(target, value));
    }
  }
  return resources;
}

}  // namespace tovk
