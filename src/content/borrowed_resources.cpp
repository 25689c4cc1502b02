#include "content/borrowed_resources.h"

#include "content/kel_copy.h"
#include "content/kel_utilities.h"
#include "content/state.h"
#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/images/inline_image.h"
#include "objects/streams/stream.h"
#include "objects/syntax/peek.h"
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
  const IOStm content = KelStreamOpenTokens(stream);
  KelToken token;
  token.acceptsLongNames = token.guesses = true; /* viewers go on behind a malformed token too */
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
    /* Most annotations are links, and a large file has too many to load them all. */
    if (!KelObjMayHaveKey(annot, "AP")) continue;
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

/* Returns those of `names` that occur in the content stream. Looks at every slash, also in strings and in the
 * data of inline images: that is much faster than reading tokens, and a name too many does no harm. */
Set<String> namesFoundIn(KelObj stream, const Set<String>& names) {
  constexpr std::string_view delimiters("\0\t\n\f\r ()<>[]{}/%", 16);
  Set<String> found;
  const IOStm content = KelStreamOpenTokens(stream);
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

bool isForm(KelObj object) { return isStream(object) && nameOf(object, atoms::Subtype) == atoms::Form; }

}  // namespace

/* Completes the Resources of streams that look up names in `others` too. Several streams share one lender, so
 * that it reads each form once. */
class ResourceLender {
 public:
  explicit ResourceLender(KelObj others) : others_(others) {
    for (const BXAtom category : categories)
      for (const auto& [key, value] : dictEntries(dictOf(others, category))) {
        entries_.push_back({category, String(KelNameGetString(key)), value});
        names_.insert(entries_.back().name);
      }
  }

  /* Adds the entries that the stream, or a form inside it, names and finds in no Resources of its own. */
  void lendTo(KelObj stream) {
    const KelObj own = entryOf(stream, atoms::Resources);
    const auto isMissing = [&](const Entry& entry) { return lacks(own, entry); };
    if (!isDict(own) || sameBits(own, others_) || std::ranges::none_of(entries_, isMissing)) return;
    const KelDoc doc = KelObjGetDoc(stream);
    KelObj complete = kelNullObj;
    for (const size_t number : entriesBorrowedIn(stream)) {
      const auto& [category, name, value] = entries_[number];
      if (!isMissing(entries_[number])) continue;
      /* Other streams may share the dictionary, and find other objects under these names. */
      if (isNull(complete)) complete = PDEKelCopyRecursive(doc, own, false);
      const KelObj present = dictOf(complete, category);
      if (isNull(present) || present.indirect)
        KelDictPut(complete, category,
                   isNull(present) ? KelNewDict(doc, false, 1) : PDEKelCopyRecursive(doc, present, false));
      KelDictPutKeyString(KelDictGet(complete, category), name.c_str(), PDEResourceValueForDoc(doc, value));
    }
    if (!isNull(complete)) KelDictPut(stream, atoms::Resources, complete);
  }

 private:
  static bool lacks(KelObj resources, const Entry& entry) {
    const KelObj present = dictOf(resources, entry.category);
    return isNull(present) || isNull(KelDictGetKeyString(present, entry.name.c_str()));
  }

  /* Returns the indexes in `entries_` of what the stream and the forms inside it borrow. */
  Set<size_t> entriesBorrowedIn(KelObj stream) {
    Set<size_t> borrowed;
    walkTree(stream, [&](KelObj form, Vector<KelObj>& inside) {
      for (const size_t number : entriesBorrowedBy(form)) {
        borrowed.insert(number);
        if (isForm(entries_[number].value)) inside.push_back(entries_[number].value);
        ++steps_;
      }
      for (const auto& entry : dictEntries(dictOf(entryOf(form, atoms::Resources), atoms::XObject))) {
        if (isForm(entry.value)) inside.push_back(entry.value);
        ++steps_;
      }
      return steps_ <= limits::walkedElements;
    });
    return borrowed;
  }

  const Vector<size_t>& entriesBorrowedBy(KelObj form) {
    const auto [known, isNew] = borrowedByForms_.try_emplace(KelObjIdentity(form));
    if (!isNew) return known->second;
    Set<String> used;
    unlessDamaged([&] { used = namesFoundIn(form, names_); });
    const KelObj own = entryOf(form, atoms::Resources);
    for (size_t n = 0; !used.empty() && n < entries_.size(); ++n)
      if (used.contains(entries_[n].name) && lacks(own, entries_[n])) known->second.push_back(n);
    return known->second;
  }

  const KelObj others_;
  Vector<Entry> entries_; /* of `others_` */
  Set<String> names_;     /* the names of `entries_` */
  HashMap<uint64_t, Vector<size_t>> borrowedByForms_;
  /* The entries examined so far. They are limited, since all streams may share one large set of forms. */
  size_t steps_ = 0;
};

void addMissingResources(KelObj stream, KelObj others) {
  PDEWriterCopyMap* const write = contentState().copyMap;
  if (!write) return ResourceLender(others).lendTo(stream);
  std::shared_ptr<ResourceLender>& lender = write->lenderFor(KelObjIdentity(others));
  if (!lender) lender = std::make_shared<ResourceLender>(others);
  lender->lendTo(stream);
}

/* An appearance without Resources gets all the resources, not only those that it names, since it may paint a
 * form that borrows resources too. */
void giveResourcesToAppearances(KelObj page) {
  const KelObj resources = KelDictGetInherited(page, atoms::Resources);
  if (!isDict(resources)) return;
  KelObj shared = resources.indirect ? resources : kelNullObj;
  ResourceLender lender(resources);
  for (KelObj stream : appearancesOf(page)) {
    if (isDict(entryOf(stream, atoms::Resources))) {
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
