#include "content/borrowed_resources.h"

#include "content/kel_copy.h"
#include "content/kel_utilities.h"
#include "objects/dictionary.h"
#include "objects/images/inline_image.h"
#include "objects/streams/stream.h"
#include "objects/syntax/tokenizer.h"
#include "objects/walks/guarded_walks.h"
#include "support/atoms.h"
#include "support/limits.h"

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

struct Entry {
  BXAtom category;
  String name;
  KelObj value;
};

/* Returns the entries of the page's resources whose names occur in the content of `stream`. */
Vector<Entry> pageEntriesNamedIn(KelObj stream, KelObj pageResources) {
  Set<String> names;
  unlessDamaged([&] { collectNames(stream, pageResources, names); });
  Vector<Entry> found;
  for (const BXAtom category : categories) {
    const KelObj entries = entryOf(pageResources, category);
    if (!isDict(entries)) continue;
    for (const String& name : names)
      if (const KelObj value = KelDictGetKeyString(entries, name.c_str()); !isNull(value))
        found.push_back({category, name, value});
  }
  return found;
}

bool usesResources(KelObj stream, KelObj pageResources) {
  return !pageEntriesNamedIn(stream, pageResources).empty();
}

/* Returns the appearance streams of the page's annotations, each once. */
Vector<KelObj> appearancesOf(KelObj page) {
  Vector<KelObj> streams;
  Visited seen;
  const auto add = [&](KelObj stream) {
    if (isStream(stream) && seen.first(stream)) streams.push_back(stream);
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

/* Serves the forms without Resources inside appearances that have Resources. Such a form finds a name in
 * the appearance's resources or else in the page's, so the page's entry is added to the appearance's. */
class InnerFormLender {
 public:
  explicit InnerFormLender(KelObj pageResources) : pageResources_(pageResources) {}

  void lendTo(KelObj appearance) {
    const KelObj resources = entryOf(appearance, atoms::Resources);
    if (!served_.first(resources)) return;
    walkTree(appearance, [&](KelObj form, Vector<KelObj>& kids) {
      if (steps_ > limits::walkedElements) return false;
      const KelObj own = entryOf(form, atoms::Resources);
      if (isDict(own))
        appendForms(entryOf(own, atoms::XObject), kids);
      else
        addMissingEntries(form, resources, kids);
      return true;
    });
  }

 private:
  static bool isForm(KelObj object) {
    return isStream(object) && nameOf(object, atoms::Subtype) == atoms::Form;
  }

  void appendForms(KelObj xObjects, Vector<KelObj>& forms) {
    if (!isDict(xObjects)) return;
    for (const auto& entry : dictEntries(xObjects)) {
      ++steps_;
      if (isForm(entry.value)) forms.push_back(entry.value);
    }
  }

  /* Adds to `resources` the page's entries that `form` names and `resources` lacks. The forms among them are
   * appended to `addedForms`, since they may borrow too. */
  void addMissingEntries(KelObj form, KelObj resources, Vector<KelObj>& addedForms) {
    const KelDoc doc = KelObjGetDoc(form);
    for (const auto& [category, name, value] : entriesNamedBy(form)) {
      ++steps_;
      if (!isDict(entryOf(resources, category))) KelDictPut(resources, category, KelNewDict(doc, false, 0));
      const KelObj entries = KelDictGet(resources, category);
      if (!isNull(KelDictGetKeyString(entries, name.c_str()))) continue;
      KelDictPutKeyString(entries, name.c_str(), PDEResourceValueForDoc(doc, value));
      if (isForm(value)) addedForms.push_back(value);
    }
  }

  /* Like pageEntriesNamedIn, but reads each form only once. */
  const Vector<Entry>& entriesNamedBy(KelObj form) {
    const auto [known, isNew] = entriesOfForms_.try_emplace(KelObjIdentity(form));
    if (isNew) known->second = pageEntriesNamedIn(form, pageResources_);
    return known->second;
  }

  const KelObj pageResources_;
  Visited served_; /* the appearances' resource dictionaries */
  HashMap<uint64_t, Vector<Entry>> entriesOfForms_;
  /* The entries examined so far. They are limited, since all appearances may share one large set of forms. */
  size_t steps_ = 0;
};

/* Returns those of `names` that occur in the content stream. Looks at every slash, also in strings and in the
 * data of inline images: that is much faster than reading tokens, and a name too many does no harm. */
Set<String> namesFoundIn(KelObj stream, const Set<String>& names) {
  constexpr std::string_view delimiters("\0\t\n\f\r ()<>[]{}/%", 16);
  Set<String> found;
  const IOStm content = KelStreamGetDataStm(stream, KelStmModeDecodedOwnData);
  int byte = content->GetByte();
  while (byte >= 0) {
    const bool beginsName = byte == '/';
    byte = content->GetByte();
    if (!beginsName) continue;
    String name;
    for (; byte >= 0 && delimiters.find(static_cast<char>(byte)) == delimiters.npos;
         byte = content->GetByte())
      name += static_cast<char>(byte);
    if (name.find('#') != name.npos) return names; /* an escaped name may be any of them */
    if (names.contains(name)) found.insert(name);
  }
  return found;
}

}  // namespace

void addMissingResources(KelObj stream, KelObj others) {
  const KelDoc doc = KelObjGetDoc(stream);
  const KelObj own = entryOf(stream, atoms::Resources);
  if (!isDict(own) || !isDict(others) || sameBits(own, others)) return;
  Vector<Entry> missing;
  Set<String> names;
  for (const BXAtom category : categories) {
    const KelObj present = dictOf(own, category);
    for (const auto& [key, value] : dictEntries(dictOf(others, category))) {
      if (!isNull(present) && KelDictKnownKey(present, key)) continue;
      missing.push_back({category, String(KelNameGetString(key)), value});
      names.insert(missing.back().name);
    }
  }
  if (missing.empty()) return;
  Set<String> used;
  unlessDamaged([&] { used = namesFoundIn(stream, names); });
  std::erase_if(missing, [&](const Entry& entry) { return !used.contains(entry.name); });
  if (missing.empty()) return;
  /* Other streams may share the dictionary, and find other objects under these names. */
  const KelObj complete = PDEKelCopyRecursive(doc, own, false);
  for (const auto& [category, name, value] : missing) {
    const KelObj present = dictOf(complete, category);
    if (isNull(present) || present.indirect)
      KelDictPut(complete, category,
                 isNull(present) ? KelNewDict(doc, false, 1) : PDEKelCopyRecursive(doc, present, false));
    KelDictPutKeyString(KelDictGet(complete, category), name.c_str(), PDEResourceValueForDoc(doc, value));
  }
  KelDictPut(stream, atoms::Resources, complete);
}

/* An appearance without Resources gets all the resources, not only those that it names, since it may paint a
 * form that borrows resources too. */
void giveResourcesToAppearances(KelObj page) {
  const KelObj resources = KelDictGetInherited(page, atoms::Resources);
  if (!isDict(resources)) return;
  KelObj shared = resources.indirect ? resources : kelNullObj;
  InnerFormLender lender(resources);
  for (KelObj stream : appearancesOf(page)) {
    if (isDict(entryOf(stream, atoms::Resources))) {
      addMissingResources(stream, resources);
      lender.lendTo(stream);
      continue;
    }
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
