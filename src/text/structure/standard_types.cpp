/*
 * Resolves a document's structure types to standard ones once, at construction, and then answers
 * from two tables without going back to the document. The order of construction matters: the
 * standard names must be known before the role map is followed, because a chain ends at the first
 * one it reaches. Dead ends are removed next, and the aliases come last to fill the gaps.
 */
#include "text/structure/standard_types.h"

#include "document/structure/checks.h"
#include "document/structure/values.h"
#include "tovk/pds/tree_root.h"

namespace tovk {
namespace {

// Listing these matters even though GetCategory gives unknown names the same category: ResolveRole
// accepts only listed names as standard.
constexpr const char* otherTypes[] = {"Group", "StructureRoot", "TBody", "TD", "TFoot", "TH", "THead", "TR"};
constexpr const char* groupingTypes[] = {"Art",       "BlockQuote", "Caption", "Div",  "Document", "Index",
                                         "NonStruct", "Part",       "Private", "Sect", "TOC",      "TOCI"};
constexpr const char* blockTypes[] = {"H", "H1",  "H2",    "H3", "H4", "H5",   "H6",
                                      "L", "Lbl", "LBody", "LI", "P",  "Table"};
constexpr const char* inlineTypes[] = {"Annot", "BibEntry", "Code",  "Figure",  "Form",      "Formula",
                                       "Link",  "Note",     "Quote", "RB",      "Reference", "RP",
                                       "RT",    "Ruby",     "Span",  "Warichu", "WP",        "WT"};

/* Names that early tagged files use for standard types without mapping them. */
constexpr std::pair<const char*, const char*> aliases[] = {{"Article", "Art"},  {"Division", "Div"},
                                                           {"Image", "Figure"}, {"Label", "Lbl"},
                                                           {"List", "L"},       {"Section", "Sect"}};

}  // namespace

WXERoleMap::WXERoleMap(PDDoc doc) {
  for (const char* name : otherTypes) categories_[atomFromText(name)] = StructCategory::other;
  for (const char* name : groupingTypes) categories_[atomFromText(name)] = StructCategory::grouping;
  for (const char* name : blockTypes) categories_[atomFromText(name)] = StructCategory::block;
  for (const char* name : inlineTypes) categories_[atomFromText(name)] = StructCategory::inlineLevel;

  PDSTreeRoot root;
  PDDocGetStructTreeRoot(doc, &root);
  if (const KelObj roleMap = dictOf(root, atoms::RoleMap); isDict(roleMap)) {
    // Each type is tried separately, so a damaged entry does not keep the remaining ones from
    // being resolved.
    for (BXAtom type : keysOf(roleMap)) unlessDamaged([&] { ResolveChain(roleMap, type); });
  }
  // Must come before the aliases, since try_emplace would not replace a null entry. If Section is
  // mapped to an unknown name, its entry goes and the alias to Sect applies. A standard type with
  // a dead-end mapping falls back to itself.
  std::erase_if(resolved_, [](const auto& entry) { return entry.second == BXAtomNull; });
  for (const auto& [name, standard] : aliases)
    resolved_.try_emplace(atomFromText(name), atomFromText(standard));
}

/* Follows the role map from `type` and stores the result for every type on the way, so that no link is
 * followed twice. The types of a cycle resolve to BXAtomNull. */
void WXERoleMap::ResolveChain(KelObj roleMap, BXAtom type) {
  Vector<BXAtom> chain;
  // Stops at a type that already has an entry, from an earlier chain or from this one. With A
  // mapped to B and B to A, the second visit to A finds its null entry, so both become null.
  while (resolved_.try_emplace(type, BXAtomNull).second) {
    chain.push_back(type);
    type = nameOf(roleMap, type);
    if (type == BXAtomNull) return;
    // Tested after a link is followed, so a standard starting type is still remapped. With P
    // mapped to Span and Span to Code, P becomes Span, while Span itself becomes Code.
    if (categories_.contains(type)) break;
  }
  const BXAtom standard = categories_.contains(type) ? type : resolved_[type];
  for (BXAtom link : chain) resolved_[link] = standard;
}

bool WXERoleMap::ResolveRole(BXAtom type, BXAtom* standard) const {
  // One lookup is enough, because the stored results are already the ends of their chains. A type
  // without an entry stands for itself.
  if (const auto mapped = resolved_.find(type); mapped != resolved_.end()) type = mapped->second;
  *standard = categories_.contains(type) ? type : BXAtomNull;
  return *standard != BXAtomNull;
}

// Does not consult the role map, so a custom type must go through ResolveRole first or it counts
// as `other`.
StructCategory WXERoleMap::GetCategory(BXAtom standard) const {
  const auto found = categories_.find(standard);
  return found == categories_.end() ? StructCategory::other : found->second;
}

}  // namespace tovk
