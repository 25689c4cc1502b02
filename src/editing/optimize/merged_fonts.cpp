#include "editing/optimize/merged_fonts.h"

#include "fonts/encodings/differences.h"
#include "support/atoms.h"

namespace tovk {
namespace {

/* Each attempt reads two font programs, and a document may hold thousands of subsets that do not go together.
 */
constexpr size_t mostAttempts = 4;

/* BXAtomNull for the kinds of font that are not merged. */
BXAtom technologyOf(BXAtom subtype) {
  if (subtype == atoms::TrueType || subtype == atoms::CIDFontType2) return atoms::TrueType;
  return subtype == atoms::Type1 || subtype == atoms::CIDFontType0 ? atoms::Type1 : BXAtomNull;
}

/* Differences that the reader takes to their end. */
bool isSound(KelObj differences) {
  size_t names = 0;
  for (KelObj element : elementsOf(differences)) names += !isInteger(element);
  return lengthOf(differences) > 0 && readDifferences(differences).size() == names;
}

}  // namespace

/* Returns the registered object that has absorbed the item. Those that came with the same program go first.
 */
template <class Item>
std::optional<KelObj> PDDocMergedFontData::findOrAdd(Map<ListKey, PDMFSubsetList<Item>>& lists,
                                                     BXAtom subtype, const Item& item) {
  if (!item.valid || technologyOf(subtype) == BXAtomNull) return std::nullopt;
  const auto known = absorbers_.find(KelObjIdentity(item.obj));
  if (known != absorbers_.end())
    return KelObjEqual(known->second, item.obj) ? std::nullopt : std::optional(known->second);

  PDMFSubsetList<Item>& list = lists[{technologyOf(subtype), item.name.baseName}];
  for (bool sameProgram : {true, false}) {
    size_t attempts = 0;
    for (auto target = list.rbegin(); target != list.rend() && attempts < mostAttempts; ++target) {
      if ((target->program == item.program) != sameProgram) continue;
      ++attempts;
      if (target->MergeSubset(item)) return absorbers_[KelObjIdentity(item.obj)] = target->obj;
    }
  }
  list.push_back(item);
  absorbers_[KelObjIdentity(item.obj)] = item.obj;
  return std::nullopt;
}

void PDDocMergedFontData::shareEncoding(KelObj font) {
  const KelObj encoding = dictOf(font, atoms::Encoding);
  const KelObj differences = arrayOf(encoding, atoms::Differences);
  if (!encoding.indirect || !isSound(differences)) return;
  EncodingKey key = {nameOf(encoding, atoms::BaseEncoding), {}};
  for (const EncodingDifference& difference : readDifferences(differences))
    key.second[difference.code] = difference.name;
  const KelObj first = encodings_.emplace(std::move(key), encoding).first->second;
  if (KelObjEqual(first, encoding) || !isDict(first)) return;
  KelDictPut(font, atoms::Encoding, first);
  ++merges_;
}

/* The font takes the subset tag of the program that it has now. */
void PDDocMergedFontData::ProcessFontDescriptor(KelObj font) {
  const PDMFDesc descriptor(entryOf(font, atoms::FontDescriptor), font);
  const std::optional<KelObj> absorber = findOrAdd(descriptors_, descriptor.fontSubtype, descriptor);
  if (!absorber) return;
  KelDictPut(font, atoms::FontDescriptor, *absorber);
  KelDictPut(font, atoms::BaseFont,
             KelObjCopy(KelDictGet(*absorber, atoms::FontName), KelObjGetDoc(font), false));
  ++merges_;
}

void PDDocMergedFontData::mergeDescendants(KelObj font) {
  const KelObj descendants = arrayOf(font, atoms::DescendantFonts);
  for (int32_t i = 0; i < lengthOf(descendants); ++i) {
    const PDMFFont descendant(KelArrayGet(descendants, i));
    if (const std::optional<KelObj> absorber = findOrAdd(cidFonts_, descendant.subtype, descendant)) {
      KelArrayPut(descendants, i, *absorber);
      ++merges_;
    } else {
      ProcessFontDescriptor(descendant.obj);
    }
  }
}

void PDDocMergedFontData::ProcessFont(KelObj font) {
  if (!font.indirect || isNull(entryOf(font, atoms::Subtype))) return;
  shareEncoding(font);
  const PDMFFont item(font);
  if (!item.valid) return;
  if (item.subtype == atoms::Type0)
    mergeDescendants(font);
  else
    ProcessFontDescriptor(font);
}

}  // namespace tovk
