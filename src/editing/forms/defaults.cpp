#include "editing/forms/defaults.h"

#include "fonts/encodings/tables.h"

namespace tovk {
namespace {

/* PDFDocEncoding, as its differences from the standard encoding. */
KelObj newDefaultEncoding(KelDoc doc) {
  const KelObj encoding = KelNewDict(doc, true, 0);
  putName(encoding, atoms::Type, atoms::Encoding);
  const KelObj differences = ensureArray(encoding, atoms::Differences, false);
  const auto glyphName = [](NamedEncoding table, int32_t code) {
    const char* name = glyphNamesOf(table)[static_cast<size_t>(code)];
    return atomFromText(name && *name ? name : ".notdef");
  };
  int32_t nextCode = -1;
  for (int32_t code = 0; code <= UINT8_MAX; ++code) {
    const BXAtom name = glyphName(NamedEncoding::pdfDoc, code);
    if (name == glyphName(NamedEncoding::standard, code)) continue;
    if (code != nextCode) append(differences, KelNewInteger(doc, false, code));
    append(differences, KelNewName(doc, false, name));
    nextCode = code + 1;
  }
  return encoding;
}

KelObj newStandardFont(KelDoc doc, const char* resourceName, const char* baseFont) {
  const KelObj font = KelNewDict(doc, true, 0);
  putName(font, atoms::Type, atoms::Font);
  putName(font, atoms::Subtype, atoms::Type1);
  putName(font, atoms::Name, atomFromText(resourceName));
  putName(font, atoms::BaseFont, atomFromText(baseFont));
  return font;
}

int32_t quaddingOf(KelObj form) { return asInteger(KelDictGetKeyString(form, "Q")).value_or(0); }

}  // namespace

KelObj newDefaultTextFont(KelDoc doc) {
  const KelObj font = newStandardFont(doc, "Helv", "Helvetica");
  KelDictPut(font, atoms::Encoding, newDefaultEncoding(doc));
  return font;
}

KelObj FormCreateFormDict(PDMergeCtx& context, KelObj sourceForm) {
  const KelDoc doc = context.target->kel;
  const KelObj form = KelNewDict(doc, true, 0);
  ensureArray(form, atoms::Fields, false);
  for (const char* key : {"DA", "Q"}) context.copyEntry(sourceForm, form, atomFromText(key));
  if (!KelDictKnownKeyString(form, "DA")) {
    mergeDefaultResources(context, sourceForm, form);
    const KelObj fonts = ensureDictEntry(ensureDictEntry(form, atoms::DR), atoms::Font);
    if (!KelDictKnownKeyString(fonts, "Helv")) KelDictPutKeyString(fonts, "Helv", newDefaultTextFont(doc));
    if (!KelDictKnownKeyString(fonts, "ZaDb"))
      KelDictPutKeyString(fonts, "ZaDb", newStandardFont(doc, "ZaDb", "ZapfDingbats"));
    putString(form, atomFromText("DA"), "/Helv 0 Tf 0 g ");
  }
  KelDictPut(context.target->catalog, atoms::AcroForm, form);
  return form;
}

void mergeDefaultResources(PDMergeCtx& context, KelObj sourceForm, KelObj form) {
  for (const DictEntry& category : dictEntries(dictOf(sourceForm, atoms::DR))) {
    for (const DictEntry& resource : dictEntries(category.value)) {
      const KelObj resources = ensureDictEntry(ensureDictEntry(form, atoms::DR), KelNameValue(category.key));
      const BXAtom name = KelNameValue(resource.key);
      if (!KelDictKnown(resources, name)) KelDictPut(resources, name, context.copy(resource.value));
    }
  }
}

void keepFormDefaults(PDMergeCtx& context, KelObj sourceForm, KelObj form, KelObj field) {
  const BXAtom appearance = atomFromText("DA");
  if (!KelDictKnown(field, appearance) &&
      stringBytes(KelDictGet(sourceForm, appearance)) != stringBytes(KelDictGet(form, appearance)))
    context.copyEntry(sourceForm, field, appearance);
  if (!KelDictKnownKeyString(field, "Q") && quaddingOf(sourceForm) != quaddingOf(form))
    putInteger(field, atomFromText("Q"), quaddingOf(sourceForm));
}

}  // namespace tovk
