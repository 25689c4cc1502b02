#include "editing/merge/named_destinations.h"

#include <cstdio>

#include "document/pages/page_tree.h"

namespace tovk {
namespace {

/* The name, or the first of name.000, name.001 ... that neither document has. */
template <class Has>
String freeName(const String& name, KelObj target, KelObj source, Has&& has) {
  if (!has(target, name)) return name;
  const bool isUTF16 = name.starts_with("\xFE\xFF");
  for (int number = 0;; ++number) {
    char suffix[16];
    std::snprintf(suffix, sizeof suffix, ".%03d", number);
    String candidate = name;
    for (char c : std::string_view(suffix)) {
      if (isUTF16) candidate += '\0';
      candidate += c;
    }
    if (!has(target, candidate) && !has(source, candidate)) return candidate;
  }
}

bool dictHas(KelObj dict, const String& name) { return KelDictKnown(dict, atomFromText(name)); }

bool treeHas(KelObj tree, const String& name) {
  KelObj value = kelNullObj;
  return PDNameTreeGet(tree, name.data(), static_cast<int32_t>(name.size()), &value);
}

void mergeDictionary(PDMergeCtx& context, Map<String, String>& renames) {
  const KelObj from = dictOf(context.source->catalog, atoms::Dests);
  if (isNull(from)) return;
  if (isNull(dictOf(context.target->catalog, atoms::Dests)))
    KelDictPut(context.target->catalog, atoms::Dests, KelNewDict(context.target->kel, true, 0));
  const KelObj to = dictOf(context.target->catalog, atoms::Dests);
  for (const DictEntry& entry : dictEntries(from)) {
    const String name = BXAtomGetString(KelNameValue(entry.key));
    const String newName = freeName(name, to, from, dictHas);
    KelDictPut(to, atomFromText(newName), context.copy(entry.value));
    if (newName != name) renames[name] = newName;
  }
}

void mergeTree(PDMergeCtx& context, Map<String, String>& renames) {
  const KelObj from = PDDocGetNameTree(context.source, atoms::Dests);
  if (!isDict(from)) return;
  const KelDoc doc = context.target->kel;
  const KelObj to = PDDocCreateNameTree(context.target, atoms::Dests);
  for (const DictEntry& entry : treeEntries(from)) {
    const KelObj destination = isDict(entry.value) ? KelDictGet(entry.value, atoms::D) : entry.value;
    if (!isArray(destination)) continue;
    const KelObj copy = KelNewArray(doc, true, 0);
    for (KelObj element : elementsOf(destination)) append(copy, context.copy(element));
    const String name(stringBytes(entry.key));
    const String newName = freeName(name, to, from, treeHas);
    PDNameTreePut(to, newString(doc, newName), copy);
    if (newName != name) renames[name] = newName;
  }
}

class DestRenamer {
 public:
  DestRenamer(KelDoc doc, const PDMergeDestRenames& renames) : doc_(doc), renames_(renames) {}

  /* Takes a bookmark or a link annotation. */
  void fix(KelObj owner) {
    if (!visited_.first(owner)) return;
    rename(owner, atoms::Dest);
    walkTree(entryOf(owner, atoms::A), [&](KelObj action, Vector<KelObj>& next) {
      if (!visited_.first(action)) return true;
      if (nameOf(action, atoms::S) == atoms::GoTo) rename(action, atoms::D);
      if (isDict(action)) next.push_back(KelDictGet(action, atoms::Next));
      for (KelObj element : elementsOf(action)) next.push_back(element);
      return true;
    });
  }

 private:
  void rename(KelObj dict, BXAtom key) {
    const KelObj value = entryOf(dict, key);
    if (isName(value)) {
      const auto found = renames_.names.find(BXAtomGetString(KelNameValue(value)));
      if (found != renames_.names.end()) putName(dict, key, atomFromText(found->second));
    } else if (isString(value)) {
      const auto found = renames_.strings.find(String(stringBytes(value)));
      if (found != renames_.strings.end()) KelDictPut(dict, key, newString(doc_, found->second));
    }
  }

  KelDoc doc_;
  const PDMergeDestRenames& renames_;
  Visited visited_;
};

}  // namespace

PDMergeDestRenames PDMergeNamedDests(PDMergeCtx& context) {
  PDMergeDestRenames renames;
  mergeDictionary(context, renames.names);
  mergeTree(context, renames.strings);
  return renames;
}

void PDMergeFixDestRefs(PDMergeCtx& context, const PDMergeDestRenames& renames, int32_t first,
                        int32_t count) {
  if (renames.names.empty() && renames.strings.empty()) return;
  DestRenamer renamer(context.target->kel, renames);
  walkTree(context.createdBookmark, [&](KelObj item, Vector<KelObj>& kids) {
    renamer.fix(item);
    forEachAlong(dictOf(item, atoms::First), atoms::Next, [&](KelObj kid) { kids.push_back(kid); });
    return true;
  });
  for (int32_t index = first; index < first + count; ++index) {
    const KelObj page = PDPageTreeFindPageObj(context.target->pagesRoot, index);
    for (KelObj annot : elementsOf(entryOf(page, atoms::Annots)))
      if (nameOf(annot, atoms::Subtype) == atoms::Link) renamer.fix(annot);
  }
}

}  // namespace tovk
