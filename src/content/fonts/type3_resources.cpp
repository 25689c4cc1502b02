/*
 * Scans the decoded data of each glyph stream for names, then copies the entries with matching
 * keys from the page's resource categories. A name is not tied to the category it was used with: a
 * glyph that mentions /F1 brings in F1 from both Font and XObject if the page has it in both.
 * Names that the page does not define are left out.
 */
#include "content/fonts/type3_resources.h"

#include "content/kel_copy.h"
#include "content/kel_utilities.h"
#include "objects/guarded_walks.h"
#include "objects/images/inline_image.h"
#include "objects/streams/stream.h"
#include "objects/syntax/tokenizer.h"
#include "support/atoms.h"

namespace tovk {
namespace {

void collectNames(KelObj glyph, KelObj pageResources, Set<String>& names) {
  const KelDoc doc = KelObjGetDoc(glyph);
  const IOStm content = KelStreamGetDataStm(glyph, KelStmModeDecodedOwnData);
  KelToken token;
  for (KelReadToken(*content, true, token); token.type != kelTokenNone; KelReadToken(*content, true, token)) {
    if (token.type == kelTokenWord && token.text.starts_with('/')) names.insert(token.text.substr(1));
    if (!token.is("BI")) continue;
    const KelObj dict = KelReadInlineImageDict(doc, content);
    const auto destroy = onExit([&] { KelObjDestroyUnacquired(dict, true); });
    if (const KelObj space = inlineImageEntry(dict, atoms::ColorSpace); isName(space))
      names.emplace(KelNameGetString(space));
    // Moves past the samples, whose bytes the loop would otherwise read as tokens.
    readInlineImage(content, dict, pageResources, InlineSamples::drop);
  }
}

}  // namespace

KelObj resourcesOfGlyphs(KelObj charProcs, KelObj pageResources, KelDoc target) {
  Set<String> names;
  Visited glyphs;
  for (const auto& entry : entriesOf(charProcs)) {
    const PDEKelDocDirtyGuard guard(KelObjGetDoc(charProcs));
    // A stream listed under two glyph names is scanned once. Names found before an error stay in
    // the set, and the other glyphs are still scanned.
    if (isStream(entry.second) && glyphs.first(entry.second))
      unlessDamaged([&] { collectNames(entry.second, pageResources, names); });
  }
  const KelObj resources = KelNewDict(target, true, 0);
  for (const auto& [category, entries] : entriesOf(pageResources)) {
    if (!isDict(entries)) continue;
    for (const String& name : names) {
      const KelObj value = KelDictGetKeyString(entries, name.c_str());
      if (isNull(value)) continue;
      // A category gets its dictionary at its first match, so none is left empty.
      if (!KelDictKnownKey(resources, category))
        KelDictPutKey(resources, category, KelNewDict(target, true, 0));
      KelDictPutKeyString(KelDictGetKey(resources, category), name.c_str(),
                          PDEResourceValueForDoc(target, value));
    }
  }
  return resources;
}

}  // namespace tovk
