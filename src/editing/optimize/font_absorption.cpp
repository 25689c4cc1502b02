#include "editing/optimize/font_absorption.h"

#include "editing/containers.h"
#include "editing/optimize/cid_width_merging.h"
#include "editing/optimize/flate_stream.h"
#include "fonts/font_programs.h"
#include "fonts/records/font.h"
#include "graphics/conversion/kel_streams.h"
#include "objects/entries.h"
#include "objects/names.h"
#include "objects/type_tests.h"
#include "objects/walks/deep_equal.h"
#include "support/checked.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

bool isCIDFont(BXAtom subtype) { return subtype == atoms::CIDFontType0 || subtype == atoms::CIDFontType2; }

/* Hashes only the start of a font program. That is enough: the digest only selects candidates for a full
 * comparison, and subsets differ in their first bytes. */
KelObjDigest digestOfStart(KelObj program) {
  constexpr uint64_t startBytes = 4096;
  return digestOfStreamData(program, startBytes);
}

KelObjDigest digestOfProgram(KelObj descriptor) {
  const BXAtom key = fontFileKey(descriptor);
  return key == BXAtomNull ? KelObjDigest{} : digestOfStart(KelDictGet(descriptor, key));
}

/* Whether text looks the same with either descriptor. With an embedded program only the Symbolic and
 * Nonsymbolic flags matter; without one, all flags affect the choice of a substitute font. */
bool sameEffect(KelObj a, KelObj b) {
  const bool hasProgram = fontFileKey(a) != BXAtomNull || fontFileKey(b) != BXAtomNull;
  const auto flags = [&](KelObj descriptor) {
    return asInteger(entryOf(descriptor, atoms::Flags)).value_or(0) &
           (hasProgram ? kPDFontSymbolic | kPDFontNonsymbolic : ~0);
  };
  const auto missingWidth = [](KelObj descriptor) {
    return asNumber(entryOf(descriptor, atoms::MissingWidth)).value_or(0);
  };
  return flags(a) == flags(b) && missingWidth(a) == missingWidth(b);
}

bool sameEntry(KelObj a, KelObj b, BXAtom key) { return PDEKelDeepEqual(entryOf(a, key), entryOf(b, key)); }

void CopyEntryFrom(KelObj target, KelObj source, BXAtom key) {
  KelDictPut(target, key, storable(KelDictGet(source, key)));
}

IOStm programIn(KelObj stream) { return KelStreamGetDataStm(stream, KelStmModeDecodedOwnData); }

/* Returns the glyph names in CharSet, each with its leading slash. */
Set<String> ReadCharSet(KelObj descriptor) {
  std::string_view text = stringBytes(entryOf(descriptor, atoms::CharSet));
  text = text.substr(0, text.find('\0'));
  Set<String> names;
  while (text.starts_with('/')) {
    const std::string_view name = text.substr(0, text.find('/', 1));
    names.emplace(name);
    text.remove_prefix(name.size());
  }
  return names;
}

void MergeCharSet(KelObj descriptor, KelObj other) {
  Set<String> names = ReadCharSet(descriptor);
  const Set<String> added = ReadCharSet(other);
  if (names.empty() || added.empty()) return KelDictRemove(descriptor, atoms::CharSet);
  names.insert(added.begin(), added.end());
  String text;
  for (const String& glyph : names) text += glyph;
  putString(descriptor, atoms::CharSet, text);
}

/* Lists the CIDs of both subsets. PDF/A-1 requires the list for each subset. */
void MergeCIDSet(KelObj descriptor, KelObj other) {
  constexpr uint64_t longest = 0x10000 / 8; /* bytes; each CID has a bit */
  const KelObj own = entryOf(descriptor, atoms::CIDSet), added = entryOf(other, atoms::CIDSet);
  KelDictRemove(descriptor, atoms::CIDSet);
  if (!isStream(own) || !isStream(added)) return;
  Vector<uint8_t> bits = ReadDecodedData(own, longest);
  const Vector<uint8_t> more = ReadDecodedData(added, longest);
  bits.resize(std::max(bits.size(), more.size()));
  for (size_t i = 0; i < more.size(); ++i) bits[i] |= more[i];
  const KelDoc doc = KelObjGetDoc(descriptor);
  KelDictPut(descriptor, atoms::CIDSet,
             newFlateStream(doc, BXVectorReadStmNew(std::move(bits)), KelNewDict(doc, false, 1)));
}

/* Returns a new stream with the glyphs of both programs; the null object when they cannot be merged. */
KelObj mergedProgram(KelObj own, KelObj added, BXAtom key, BXAtom fontSubtype) {
  const BXAtom format = nameOf(own, atoms::Subtype);
  IOStm merged;
  if (key == atoms::FontFile2) {
    merged = MergeTrueTypeFontPrograms(*programIn(own), *programIn(added));
  } else if (key == atoms::FontFile3 && (format == atoms::Type1C || format == atoms::CIDFontType0C)) {
    /* Refuse a CIDFont whose CFF program is not CID-keyed: the font selects such glyphs by index, and
     * merging would renumber them. */
    if (isCIDFont(fontSubtype) && !isCIDKeyedCFF(*programIn(own))) return kelNullObj;
    merged = MergeCFFFontPrograms(*programIn(own), *programIn(added));
  }
  if (!merged) return kelNullObj;
  const KelDoc doc = KelObjGetDoc(own);
  const KelObj attributes = KelNewDict(doc, false, 2);
  if (key == atoms::FontFile2)
    putInteger(attributes, atoms::Length1, checkedCast<int32_t>(merged->Length()));
  else
    putName(attributes, atoms::Subtype, format);
  return newFlateStream(doc, merged, attributes);
}

/* Merges the font program of `otherDescriptor` into that of `descriptor`; returns false if that is
 * impossible. `item` stands for `descriptor` or for its CIDFont, and `other` likewise for
 * `otherDescriptor`. */
bool MergeFontFile(PDMFBase& item, KelObj descriptor, const PDMFBase& other, KelObj otherDescriptor) {
  const BXAtom key = fontFileKey(descriptor);
  const KelObj own = KelDictGet(descriptor, key), added = KelDictGet(otherDescriptor, key);
  if (item.absorbed.contains(own, added, other.program) || PDEKelDeepEqual(own, added)) return true;
  const KelObj merged = mergedProgram(own, added, key, item.subtype);
  if (isNull(merged)) return false;
  KelDictPut(descriptor, key, merged);
  unlessDamaged([&] { MergeCIDSet(descriptor, otherDescriptor); });
  item.absorbed.add(own, merged, added, other.program);
  return true;
}

/* Returns false if the descriptors cannot be merged. A font without a program never takes that of another:
 * many producers embed subsets without a tag, so the program may lack letters that its text needs. */
bool mergeDescriptors(PDMFBase& item, KelObj descriptor, const PDMFBase& other, KelObj otherDescriptor) {
  const BXAtom key = fontFileKey(descriptor);
  if (key != fontFileKey(otherDescriptor) || !sameEffect(descriptor, otherDescriptor)) return false;
  if (key == BXAtomNull) return true;
  if (!MergeFontFile(item, descriptor, other, otherDescriptor)) return false;
  MergeCharSet(descriptor, otherDescriptor);
  return true;
}

}  // namespace

BXAtom fontFileKey(KelObj descriptor) {
  for (BXAtom key : {atoms::FontFile3, atoms::FontFile, atoms::FontFile2})
    if (isStream(entryOf(descriptor, key))) return key;
  return BXAtomNull;
}

std::optional<PDMFFontName> PDMFSplitFontName(KelObj name) {
  constexpr size_t longestString = 64, tagLength = 6;
  if (!isName(name) && !isString(name)) return std::nullopt;
  const std::string_view text =
      isName(name) ? KelNameGetString(name) : stringBytes(name).substr(0, longestString);
  if (!hasSubsetTag(text)) return PDMFFontName{String(text), {}};
  return PDMFFontName{String(text.substr(tagLength + 1)), String(text.substr(0, tagLength))};
}

bool AbsorbedPrograms::contains(KelObj own, KelObj program, const KelObjDigest& digest) const {
  const auto found = programs_.find(digest);
  return KelObjEqual(own, own_) && found != programs_.end() && PDEKelDeepEqual(found->second, program);
}

void AbsorbedPrograms::add(KelObj before, KelObj after, KelObj program, const KelObjDigest& digest) {
  if (!KelObjEqual(before, own_)) programs_ = {{digestOfStart(before), before}};
  programs_.emplace(digest, program);
  own_ = after;
}

/* ---- Descriptors ---- */

PDMFDesc::PDMFDesc(KelObj descriptor, KelObj font) : PDMFBase{descriptor, nameOf(font, atoms::Subtype)} {
  const std::optional<PDMFFontName> split = PDMFSplitFontName(entryOf(obj, atoms::FontName));
  valid = obj.indirect && nameOf(obj, atoms::Type) == atoms::FontDescriptor && split;
  if (!valid) return;
  name = *split;
  program = digestOfProgram(obj);
}

bool PDMFDesc::MergeSubset(const PDMFDesc& other) {
  return isDict(obj) && subtype == other.subtype && mergeDescriptors(*this, obj, other, other.obj);
}

/* ---- CIDFonts ---- */

PDMFFont::PDMFFont(KelObj font) : PDMFBase{font, nameOf(font, atoms::Subtype)} {
  const std::optional<PDMFFontName> split = PDMFSplitFontName(entryOf(obj, atoms::BaseFont));
  valid = obj.indirect && isDict(obj) && nameOf(obj, atoms::Type) == atoms::Font && subtype != BXAtomNull &&
          subtype != atoms::Type3 && split;
  if (!valid) return;
  name = *split;
  if (isCIDFont(subtype)) program = digestOfProgram(entryOf(obj, atoms::FontDescriptor));
}

bool PDMFFont::MergeSubset(const PDMFFont& other) {
  if (!isDict(obj) || !isCIDFont(subtype) || subtype != other.subtype ||
      !KelDictKnown(obj, atoms::CIDSystemInfo))
    return false;
  if (!sameEntry(obj, other.obj, atoms::CIDSystemInfo) || !sameEntry(obj, other.obj, atoms::CIDToGIDMap))
    return false;
  const std::optional<MergedCIDWidths> widths = WidthsCompatible(obj, other.obj);
  if (!widths) return false;
  const KelObj own = dictOf(obj, atoms::FontDescriptor), added = dictOf(other.obj, atoms::FontDescriptor);
  /* If only one font lists a width for some CID, the other either lacks that glyph or gives it the default
   * width. Only merging the two font programs can tell, so both must be embedded. */
  const bool hasPrograms = fontFileKey(own) != BXAtomNull && fontFileKey(added) != BXAtomNull;
  if (!hasPrograms && (widths->firstLacksSome || widths->secondLacksSome)) return false;
  if (!isNull(own) && !isNull(added) && !mergeDescriptors(*this, own, other, added)) return false;

  if (isNull(own)) CopyEntryFrom(obj, other.obj, atoms::FontDescriptor);
  MergeWidths(obj, *widths);
  if (!KelDictKnown(obj, atoms::ToUnicode)) CopyEntryFrom(obj, other.obj, atoms::ToUnicode);
  return true;
}

}  // namespace tovk
