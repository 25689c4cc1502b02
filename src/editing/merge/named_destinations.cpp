#include "editing/merge/named_destinations.h"

#include <cstdio>

#include "document/name_tree_batch.h"
#include "document/trees.h"
#include "editing/free_numbers.h"
#include "objects/names.h"

namespace tovk {
namespace {

/* Whether the bytes can be a key of a dictionary. */
bool canBeName(const String& name) { return !name.empty() && name.find('\0') == String::npos; }

/* The two places in which a document names destinations. */
struct NamedDests {
  explicit NamedDests(PDDoc doc)
      : dict(dictOf(doc->catalog, atoms::Dests)), tree(PDDocGetNameTree(doc, atoms::Dests)) {}

  KelObj dict, tree;
};

/* The names that a document has, and those that its name tree will get. */
struct TargetNames {
  TargetNames(const NamedDests& dests, size_t count) : dict(dests.dict), tree(dests.tree, count) {}

  bool has(const String& name) const {
    return (canBeName(name) && isDict(dict) && KelDictKnownKeyString(dict, name.c_str())) || tree.has(name);
  }

  KelObj dict;
  NameTreeBatch tree;
};

String withSuffix(const String& name, int64_t number) {
  char suffix[24];
  std::snprintf(suffix, sizeof suffix, ".%03lld", static_cast<long long>(number));
  const bool isUTF16 = name.starts_with("\xFE\xFF") && name.find('\0') != String::npos;
  String result = name;
  for (char c : std::string_view(suffix)) {
    if (isUTF16) result += '\0';
    result += c;
  }
  return result;
}

/* For each destination name, the next numeric suffix to try when the name clashes. Many files use the same
 * names, such as page.1, so each search resumes where the last one ended. */
struct NextSuffixes : DocumentPart {
  Map<String, int64_t> byName;
};

String PDMergeNewDestName(PDDoc doc, const String& name, const TargetNames& target,
                          const Set<String>& sourceNames) {
  int64_t& next = documentPart<NextSuffixes>(*doc).byName[name];
  next = findFreeNumber(next, [&](int64_t number) {
    const String candidate = withSuffix(name, number);
    return sourceNames.contains(candidate) || target.has(candidate);
  });
  return withSuffix(name, next++);
}

/* Returns the bytes of a name or a string; empty for any other object. */
String textOf(KelObj name) { return String(isName(name) ? KelNameGetString(name) : stringBytes(name)); }

const String& renamed(const PDMergeDestRenames& renames, const String& name) {
  const auto found = renames.find(name);
  return found == renames.end() ? name : found->second;
}

void PDMergeDestsDictEntry(PDMergeCtx& context, const String& name, KelObj destination) {
  const KelObj catalog = context.target->catalog;
  if (isNull(dictOf(catalog, atoms::Dests)))
    KelDictPut(catalog, atoms::Dests, KelNewDict(context.target->kel, true, 0));
  KelDictPutKeyString(KelDictGet(catalog, atoms::Dests), name.c_str(), context.copy(destination));
}

/* Adds the entry for the target's name tree to `arriving`, if `value` is a destination. */
void PDMergeDestsTreeEntry(PDMergeCtx& context, const String& name, KelObj value,
                           Vector<DictEntry>& arriving) {
  const KelObj destination = isDict(value) ? KelDictGet(value, atoms::D) : value;
  if (!isArray(destination)) return;
  const KelObj copy = context.copyShared(destination);
  arriving.push_back({newString(context.target->kel, name), copy});
}

/* Some viewers ignore the Dests name tree of a document that also has a Dests dictionary. So if `doc` has
 * both, the tree's destinations of the given names are entered in the dictionary too. */
void repeatInDestsDict(PDDoc doc, const Vector<String>& names) {
  constexpr size_t longestName = 127; /* bytes; the limit of the PDF standard */
  const NamedDests dests(doc);
  if (!isDict(dests.dict)) return;
  for (const String& name : names) {
    if (!canBeName(name) || name.size() > longestName || KelDictKnownKeyString(dests.dict, name.c_str()))
      continue;
    KelObj destination = kelNullObj;
    if (PDNameTreeGet(dests.tree, name.data(), static_cast<int32_t>(name.size()), &destination))
      KelDictPutKeyString(dests.dict, name.c_str(), storable(destination));
  }
}

/* Replaces the names and strings that stand for destinations. `Replace` returns the new value for one, or the
 * null object to keep it. */
template <class Replace>
class DestFixer {
 public:
  explicit DestFixer(const Replace& replace) : replace_(replace) {}

  /* Fixes the destinations in Dest, A and AA of a bookmark, an annotation or a page. */
  void fix(KelObj owner) {
    if (!visited_.first(owner)) return;
    fixDest(owner, atoms::Dest);
    PDMergeFixActionChain(entryOf(owner, atoms::A));
    if (const KelObj triggers = entryOf(owner, atoms::AA); visited_.first(triggers))
      for (const DictEntry& trigger : dictEntries(triggers)) PDMergeFixActionChain(trigger.value);
  }

  void PDMergeFixLinkDests(KelObj page) {
    fix(page);
    if (const KelObj annots = entryOf(page, atoms::Annots); visited_.first(annots))
      for (KelObj annot : elementsOf(annots)) fix(annot);
  }

 private:
  /* Changes only GoTo actions: GoToR and GoToE name destinations in other files. */
  void PDMergeFixActionChain(KelObj first) {
    if (isNull(first)) return;
    walkTree(first, [&](KelObj action, Vector<KelObj>& next) {
      if (!visited_.first(action)) return true;
      if (nameOf(action, atoms::S) == atoms::GoTo) fixDest(action, atoms::D);
      if (isDict(action)) next.push_back(KelDictGet(action, atoms::Next));
      for (KelObj element : elementsOf(action)) next.push_back(element);
      return true;
    });
  }

  void fixDest(KelObj dict, BXAtom key) {
    const KelObj value = entryOf(dict, key);
    if (!isName(value) && !isString(value)) return;
    if (const KelObj replacement = replace_(value); !isNull(replacement)) KelDictPut(dict, key, replacement);
  }

  const Replace& replace_;
  Visited visited_;
};

/* Fixes the copied bookmarks, and the inserted pages with their annotations. */
template <class Replace>
void fixDestRefs(PDMergeCtx& context, std::span<const KelObj> pages, const Replace& replace) {
  DestFixer fixer(replace);
  walkTree(context.createdBookmark, [&](KelObj item, Vector<KelObj>& kids) {
    fixer.fix(item);
    forEachAlong(dictOf(item, atoms::First), atoms::Next, [&](KelObj kid) { kids.push_back(kid); });
    return true;
  });
  for (KelObj page : pages) fixer.PDMergeFixLinkDests(page);
}

}  // namespace

PDMergeDestRenames PDMergeNamedDests(PDMergeCtx& context) {
  const NamedDests source(context.source);
  const NamedDests target(context.target);
  const Vector<DictEntry> inDict = dictEntries(source.dict);
  Vector<DictEntry> inTree = treeEntries(source.tree);
  std::erase_if(inTree, [](const DictEntry& entry) { return !isString(entry.key); });

  Set<String> names;
  for (const DictEntry& entry : inDict) names.insert(textOf(entry.key));
  for (const DictEntry& entry : inTree) names.insert(textOf(entry.key));
  TargetNames taken(target, names.size());
  PDMergeDestRenames renames;
  for (const String& name : names)
    if (taken.has(name)) renames.emplace(name, PDMergeNewDestName(context.target, name, taken, names));

  for (const DictEntry& entry : inDict)
    PDMergeDestsDictEntry(context, renamed(renames, textOf(entry.key)), entry.value);
  Vector<String> treeNames;
  /* A dictionary that this merge creates would hide the destinations that the target's tree has already. */
  if (!isDict(target.dict) && !inDict.empty())
    for (const DictEntry& entry : treeEntries(target.tree)) treeNames.push_back(textOf(entry.key));
  Vector<DictEntry> arriving;
  for (const DictEntry& entry : inTree) {
    treeNames.push_back(renamed(renames, textOf(entry.key)));
    PDMergeDestsTreeEntry(context, treeNames.back(), entry.value, arriving);
  }
  if (!arriving.empty()) taken.tree.put(PDDocCreateNameTree(context.target, atoms::Dests), arriving);
  repeatInDestsDict(context.target, treeNames);
  return renames;
}

void PDMergeFixDestRefs(PDMergeCtx& context, const PDMergeDestRenames& renames,
                        std::span<const KelObj> pages) {
  if (renames.empty()) return;
  const KelDoc doc = context.target->kel;
  fixDestRefs(context, pages, [&](KelObj value) {
    const auto found = renames.find(textOf(value));
    if (found == renames.end()) return kelNullObj;
    const String& name = found->second;
    return isName(value) ? KelNewNameFromString(doc, false, name.c_str()) : newString(doc, name);
  });
}

void PDMergeResolveDestRefs(PDMergeCtx& context, std::span<const KelObj> pages) {
  if (context.source == context.target) return;
  Map<std::pair<bool, String>, KelObj> known;
  fixDestRefs(context, pages, [&](KelObj value) {
    const auto [entry, isNew] = known.try_emplace({isName(value), textOf(value)}, kelNullObj);
    if (isNew) {
      const KelObj destination = PDViewDestResolve(value, context.source);
      if (isArray(destination)) entry->second = context.copyShared(destination);
    }
    return entry->second;
  });
}

}  // namespace tovk
