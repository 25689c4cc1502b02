#include "editing/optimize/merged_fonts.h"

#include "editing/containers.h"
#include "fonts/encodings/differences.h"
#include "support/atoms.h"

namespace tovk {

template <class Item>
void PDMFSubsetList<Item>::Insert(const Item& item) {
  items.push_back(item);
  withProgram_[item.program].push_back(items.size() - 1);
}

/* Tries the newest items first: those with the same program digest, then all. An attempt to merge may read
 * two font programs, and a document may hold thousands of incompatible subsets. So once many attempts have
 * failed, only the newest few items are tried. */
template <class Item>
KelObj PDMFSubsetList<Item>::FindMergeTarget(const Item& item) {
  constexpr size_t mostFailures = 200, fewAttempts = 4;
  const size_t mostAttempts = failures_ < mostFailures ? items.size() : fewAttempts;
  const auto accepts = [&](Item& target) {
    const bool merged = target.MergeSubset(item);
    failures_ += !merged;
    return merged;
  };
  Vector<size_t>& holders = withProgram_[item.program];
  for (size_t tried = 0; tried < std::min(holders.size(), mostAttempts); ++tried) {
    Item& target = items[holders[holders.size() - 1 - tried]];
    if (accepts(target)) return target.obj;
  }
  for (size_t tried = 0; tried < std::min(items.size(), mostAttempts); ++tried) {
    const size_t index = items.size() - 1 - tried;
    if (items[index].program == item.program || !accepts(items[index])) continue;
    holders.push_back(index);
    return items[index].obj;
  }
  return kelNullObj;
}

std::optional<PDMFEncoding> PDMFEncoding::of(KelObj encoding) {
  constexpr int32_t longestDifferences = 2 * 256; /* a number and a name for each code */
  const KelObj differences = arrayOf(encoding, atoms::Differences);
  const int32_t length = lengthOf(differences);
  if (!encoding.indirect || !isDict(encoding) || length == 0 || length > longestDifferences)
    return std::nullopt;
  PDMFEncoding result = {nameOf(encoding, atoms::BaseEncoding), {}};
  size_t unread = 0;
  for (KelObj element : elementsOf(differences)) unread += !isInteger(element);
  for (const EncodingDifference& difference : readDifferences(differences)) {
    result.names[difference.code] = difference.name;
    --unread;
  }
  if (unread > 0) return std::nullopt;
  return result;
}

template <class Item>
KelObj PDDocMergedFontData::findOrAdd(ListsByName<Item>& trueType, ListsByName<Item>& type1,
                                      const Item& item) {
  const bool isTrueType = item.subtype == atoms::TrueType || item.subtype == atoms::CIDFontType2;
  const bool isType1 = item.subtype == atoms::Type1 || item.subtype == atoms::CIDFontType0;
  if (!item.valid || !(isTrueType || isType1)) return kelNullObj;
  PDMFSubsetList<Item>& list = (isTrueType ? trueType : type1)[item.name.baseName];
  const KelObj absorber = list.FindMergeTarget(item);
  if (isNull(absorber)) list.Insert(item);
  absorbers_[{KelObjIdentity(item.obj), item.subtype}] = isNull(absorber) ? item.obj : absorber;
  return absorber;
}

std::optional<KelObj> PDDocMergedFontData::knownAbsorber(KelObj obj, KelObj font) const {
  const auto known = absorbers_.find({KelObjIdentity(obj), nameOf(font, atoms::Subtype)});
  if (!obj.indirect || known == absorbers_.end() || !isDict(known->second)) return std::nullopt;
  return KelObjEqual(known->second, obj) ? kelNullObj : known->second;
}

KelObj PDDocMergedFontData::FindOrAddFont(KelObj cidFont) {
  const std::optional<KelObj> known = knownAbsorber(cidFont, cidFont);
  return known ? *known : findOrAdd(trueTypeFonts, type1Fonts, PDMFFont(cidFont));
}

KelObj PDDocMergedFontData::FindOrAddDesc(KelObj descriptor, KelObj font) {
  const std::optional<KelObj> known = knownAbsorber(descriptor, font);
  return known ? *known : findOrAdd(trueTypeDescs, type1Descs, PDMFDesc(descriptor, font));
}

/* Returns an equal encoding registered earlier; else registers this one and returns the null object. The
 * earlier one is read again, since a client may have changed it in the meantime. */
KelObj PDDocMergedFontData::FindOrAddEncoding(KelObj encoding) {
  const std::optional<PDMFEncoding> item = PDMFEncoding::of(encoding);
  if (!item) return kelNullObj;
  KelObj& registered = encodings.emplace(*item, encoding).first->second;
  if (!KelObjEqual(registered, encoding) && PDMFEncoding::of(registered) == item) return registered;
  registered = encoding;
  return kelNullObj;
}

/* If the font's descriptor can be merged into a registered descriptor, points the font at the registered
 * one, and copies that descriptor's FontName, with its subset tag, to BaseFont. Without an embedded
 * program BaseFont is kept, since it selects the typeface and style. */
void PDDocMergedFontData::ProcessFontDescriptor(KelObj font) {
  const KelObj absorber = FindOrAddDesc(dictOf(font, atoms::FontDescriptor), font);
  if (isNull(absorber)) return;
  KelDictPut(font, atoms::FontDescriptor, absorber);
  if (fontFileKey(absorber) != BXAtomNull)
    KelDictPut(font, atoms::BaseFont, storable(KelDictGet(absorber, atoms::FontName)));
  ++merges_;
}

void PDDocMergedFontData::mergeDescendants(KelObj font) {
  const KelObj descendants = arrayOf(font, atoms::DescendantFonts);
  for (int32_t i = 0; i < lengthOf(descendants); ++i) {
    const KelObj descendant = KelArrayGet(descendants, i);
    if (const KelObj absorber = FindOrAddFont(descendant); !isNull(absorber)) {
      KelArrayPut(descendants, i, absorber);
      ++merges_;
    } else {
      ProcessFontDescriptor(descendant);
    }
  }
}

void PDDocMergedFontData::ProcessFont(KelObj font) {
  if (!font.indirect || isNull(entryOf(font, atoms::Subtype))) return;
  if (const KelObj equal = FindOrAddEncoding(entryOf(font, atoms::Encoding)); !isNull(equal)) {
    KelDictPut(font, atoms::Encoding, equal);
    ++merges_;
  }
  const PDMFFont item(font);
  if (!item.valid) return;
  if (item.subtype == atoms::Type0)
    mergeDescendants(font);
  else
    ProcessFontDescriptor(font);
}

}  // namespace tovk
