/*
 * Prepares the target's form for arriving fields and keeps track of the fonts that had to be
 * renamed on the way. The constructor of DefaultResourceMerge and then addFontsOf fill
 * fontSuffixes_; inheritedValues and renameFontsIn read it to rewrite DA strings. The filling must
 * be complete before the first rewriting, because withNewFontName caches its answers, including
 * those for strings it left alone. When source and target are the same document, no resources are
 * merged and the strings pass unchanged.
 */
#include "editing/forms/defaults.h"

#include "editing/forms/default_appearance.h"
#include "editing/forms/default_fonts.h"
#include "editing/free_numbers.h"
#include "editing/optimize/font_absorption.h"
#include "objects/names.h"
#include "objects/walks/deep_equal.h"
#include "support/strings.h"

namespace tovk {
namespace {

// 52427/65536 is about 0.79997, so a mark of 0.8 still passes after being cut to 16 fraction bits,
// as 52428/65536.
constexpr double oldestFormVersion = 0xCCCB / 65536.0;
constexpr std::string_view defaultAppearance = "/Helv 0 Tf 0 g ";

/* Compares only BaseFont, without subset tag, since forms have many slightly different dictionaries for
 * the same standard font. A font without BaseFont matches any other. */
bool sameTypeface(KelObj a, KelObj b) {
  const std::optional<PDMFFontName> first = PDMFSplitFontName(entryOf(a, atoms::BaseFont));
  const std::optional<PDMFFontName> second = PDMFSplitFontName(entryOf(b, atoms::BaseFont));
  return !first || !second || first->baseName == second->baseName;
}

// A composite font has its descriptor in the descendant font, so DescendantFonts counts as well.
bool hasProgram(KelObj font) {
  return KelDictKnown(font, atoms::FontDescriptor) || KelDictKnown(font, atoms::DescendantFonts);
}

/* Unlike sameTypeface, tells apart embedded fonts that can be subsets with other letters. */
bool sameLetters(KelObj a, KelObj b) {
  return hasProgram(a) || hasProgram(b) ? PDEKelDeepEqual(a, b) : sameTypeface(a, b);
}

KelObj defaultFontsOf(KelObj form) { return dictOf(dictOf(form, atoms::DR), atoms::Font); }

}  // namespace

KelObj FormGetFormDict(PDDoc doc) { return dictOf(doc->catalog, atoms::AcroForm); }

bool FormIsFormDict(KelObj form) {
  // A dictionary without the mark counts as 1 and passes; a number below the limit fails.
  return isDict(form) && asNumber(KelDictGet(form, atoms::AcroForm)).value_or(1) >= oldestFormVersion;
}

KelObj FormCreateFormDict(PDMergeCtx& context, KelObj sourceForm) {
  const PDDoc doc = context.target;
  if (isNull(FormGetFormDict(doc))) KelDictPut(doc->catalog, atoms::AcroForm, KelNewDict(doc->kel, true, 0));
  const KelObj form = FormGetFormDict(doc);
  KelDictRemove(form, atoms::AcroForm);
  const BXAtom appearance = atomOf(FieldKey::DA);
  if (KelDictKnown(form, appearance)) return form;
  // Existing fields without a Q of their own inherit the form's, so the source's Q is taken only
  // while there are no fields that it could realign.
  if (lengthOf(KelDictGet(form, atoms::Fields)) == 0)
    context.copyEntry(sourceForm, form, atomOf(FieldKey::Q));
  if (isString(KelDictGet(sourceForm, appearance)))
    context.copyEntry(sourceForm, form, appearance);
  else
    putString(form, appearance, defaultAppearance);
  return form;
}

void supplyDefaultFont(KelObj form) {
  const String appearance(stringBytes(KelDictGet(form, atomOf(FieldKey::DA))));
  if (const std::optional<AppearanceFont> font = findAppearanceFont(appearance))
    addDefaultFont(form, font->resourceName);
}

DefaultResourceMerge::DefaultResourceMerge(PDMergeCtx& context, KelObj sourceForm, KelObj form)
    : context_(context), sourceForm_(sourceForm) {
  if (context.source == context.target) return;
  Visited categories;
  for (const DictEntry& category : dictEntries(dictOf(sourceForm, atoms::DR))) {
    if (!isDict(category.value) || !categories.first(category.value)) continue;
    const KelObj resources = ensureDict(ensureDict(form, atoms::DR), KelNameValue(category.key));
    for (const DictEntry& resource : dictEntries(category.value)) {
      const KelObj present = KelDictGetKey(resources, resource.key);
      // A taken name keeps the target's resource. Only for fonts is a differing one of the source
      // added under another name; in other categories it is not copied.
      if (isNull(present))
        KelDictPutKey(resources, resource.key, context.copy(resource.value));
      else if (isName(category.key, atoms::Font) && !sameTypeface(present, resource.value))
        addFont(resources, String(KelNameGetString(resource.key)), resource.value, sameTypeface);
    }
  }
}

/* Adds `font` under the first of name+1, name+2 ... that is free, or reuses such a name if an earlier
 * insertion stored the same typeface there. */
void DefaultResourceMerge::addFont(KelObj fonts, const String& name, KelObj font, FontComparison isSame) {
  const auto suffix = [](int64_t number) { return '+' + toString(number); };
  // A number is refused if the source's own fonts use the name, or if the target has a different
  // font there. If Helv is to be renamed, the source has Helv+1 and neither form has Helv+2, the
  // suffix becomes +2.
  const int64_t number = findFreeNumber(1, [&](int64_t tried) {
    const String candidate = name + suffix(tried);
    const KelObj present = KelDictGetKeyString(fonts, candidate.c_str());
    return !isNull(entryOf(defaultFontsOf(sourceForm_), atomFromText(candidate))) ||
           (!isNull(present) && !isSame(present, font));
  });
  const String newName = name + suffix(number);
  if (!KelDictKnownKeyString(fonts, newName.c_str())) {
    // The constructor passes fonts of the source, which need copying; addFontsOf passes fonts of
    // widgets that are in the target already.
    const bool isCopied = KelObjGetDoc(font) == context_.target->kel;
    KelDictPutKeyString(fonts, newName.c_str(), isCopied ? storable(font) : context_.copy(font));
  }
  // Recorded even when an earlier font is reused, since the DA strings must change either way.
  fontSuffixes_[name] = suffix(number);
}

void DefaultResourceMerge::addFontsOf(const Vector<KelObj>& widgets, KelObj form) {
  if (context_.source == context_.target) return;
  HashSet<BXAtom> known;
  for (KelObj widget : widgets) {
    const KelObj resources = dictOf(entryOf(dictOf(widget, atoms::AP), atoms::N), atoms::Resources);
    const KelObj appearance = KelDictGetInherited(widget, atomOf(FieldKey::DA));
    if (isNull(resources) || !isString(appearance)) continue;
    const std::optional<AppearanceFont> named = findAppearanceFont(stringBytes(appearance));
    if (!named) continue;
    const BXAtom name = atomFromText(named->resourceName);
    const KelObj font = dictOf(dictOf(resources, atoms::Font), name);
    // Names in the source's DR were settled by the constructor. Of the others, the first widget
    // with a usable font decides for its name, and later ones are skipped.
    const bool isInSource = !isNull(entryOf(defaultFontsOf(sourceForm_), name));
    if (isNull(font) || isInSource || !known.insert(name).second) continue;
    const KelObj fonts = ensureDict(ensureDict(form, atoms::DR), atoms::Font);
    const KelObj present = KelDictGet(fonts, name);
    if (isNull(present))
      KelDictPut(fonts, name, storable(font));
    else if (!sameLetters(present, font))
      addFont(fonts, named->resourceName, font, sameLetters);
  }
}

/* Returns the DA string with its font name changed to the new one, or `appearance` itself if that font was
 * not renamed. */
KelObj DefaultResourceMerge::withNewFontName(KelObj appearance) {
  if (fontSuffixes_.empty() || !isString(appearance)) return appearance;
  const auto [known, isFirst] = appearances_.emplace(KelObjIdentity(appearance), appearance);
  if (!isFirst) return known->second;
  String text(stringBytes(appearance));
  const std::optional<AppearanceFont> font = findAppearanceFont(text);
  const auto suffix = font ? fontSuffixes_.find(font->resourceName) : fontSuffixes_.end();
  if (suffix == fontSuffixes_.end()) return appearance;
  // With end 5 and suffix +2, "/Helv 12 Tf" becomes "/Helv+2 12 Tf".
  const KelObj renamed = newString(context_.target->kel, text.insert(font->end, suffix->second));
  // An indirect string is replaced by an indirect one, so that fields sharing it can go on
  // sharing.
  return known->second = appearance.indirect ? indirectCopy(renamed) : renamed;
}

InheritedValues DefaultResourceMerge::inheritedValues() {
  InheritedValues values = InheritedValues::ofForm(sourceForm_);
  values[FieldKey::DA] = withNewFontName(context_.copy(values[FieldKey::DA]));
  values[FieldKey::Q] = context_.copy(values[FieldKey::Q]);
  return values;
}

void DefaultResourceMerge::renameFontsIn(KelObj root) {
  if (fontSuffixes_.empty()) return;
  walkTree(root, [&](KelObj field, Vector<KelObj>& kids) {
    const KelObj appearance = KelDictGet(field, atomOf(FieldKey::DA));
    const KelObj renamed = withNewFontName(appearance);
    // A missing DA comes back as it was, so nothing is put and the field goes on inheriting.
    if (!sameBits(renamed, appearance)) KelDictPut(field, atomOf(FieldKey::DA), renamed);
    for (KelObj kid : elementsOf(KelDictGet(field, atoms::Kids))) kids.push_back(kid);
    return true;
  });
}

}  // namespace tovk
