#include "editing/optimize/font_absorption.h"

#include "editing/optimize/cid_width_merging.h"
#include "editing/optimize/flate_stream.h"
#include "fonts/font_programs.h"
#include "objects/accessors.h"
#include "objects/deep_equal.h"
#include "objects/names.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

bool isCIDFont(BXAtom subtype) { return subtype == atoms::CIDFontType0 || subtype == atoms::CIDFontType2; }

/* BXAtomNull for a descriptor without a program. */
BXAtom fontFileKeyOf(KelObj descriptor) {
  for (BXAtom key : {atoms::FontFile3, atoms::FontFile, atoms::FontFile2})
    if (isStream(entryOf(descriptor, key))) return key;
  return BXAtomNull;
}

KelObjDigest digestOfProgram(KelObj descriptor) {
  const BXAtom key = fontFileKeyOf(descriptor);
  return key == BXAtomNull ? KelObjDigest{} : digestOfStreamData(KelDictGet(descriptor, key));
}

/* These flags decide which glyph a code selects. */
int32_t symbolicFlagsOf(KelObj descriptor) {
  constexpr int32_t symbolic = 0x4, nonsymbolic = 0x20;
  return asInteger(entryOf(descriptor, atoms::Flags)).value_or(0) & (symbolic | nonsymbolic);
}

bool sameEntry(KelObj a, KelObj b, BXAtom key) { return KelObjDeepEqual(entryOf(a, key), entryOf(b, key)); }

void CopyEntryFrom(KelObj target, KelObj source, BXAtom key) {
  const KelObj value = KelDictGet(source, key);
  KelDictPut(target, key, value.indirect ? value : KelObjCopy(value, KelObjGetDoc(target), false));
}

IOStm programIn(KelObj stream) { return KelStreamGetDataStm(stream, KelStmModeDecodedOwnData); }

/* The names with their slashes. */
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

}  // namespace

std::optional<PDMFFontName> PDMFSplitFontName(KelObj name) {
  constexpr size_t longestString = 64, tagLength = 6;
  if (!isName(name) && !isString(name)) return std::nullopt;
  const std::string_view text =
      isName(name) ? KelNameGetString(name) : stringBytes(name).substr(0, longestString);
  const bool isSubset =
      text.size() > tagLength && text[tagLength] == '+' &&
      std::all_of(text.begin(), text.begin() + tagLength, [](char c) { return c >= 'A' && c <= 'Z'; });
  return PDMFFontName{String(text.substr(isSubset ? tagLength + 1 : 0)), isSubset};
}

/* ---- Descriptors ---- */

PDMFDesc::PDMFDesc(KelObj descriptor, KelObj font)
    : PDMFBase{descriptor}, fontSubtype(nameOf(font, atoms::Subtype)) {
  const std::optional<PDMFFontName> split = PDMFSplitFontName(entryOf(obj, atoms::FontName));
  valid = obj.indirect && nameOf(obj, atoms::Type) == atoms::FontDescriptor && split;
  if (!valid) return;
  name = *split;
  program = digestOfProgram(obj);
}

/* A complete program also serves a simple font that has none. The CIDs of a CIDFont without a program need
 * not be those of any program. */
bool PDMFDesc::MergeSubset(const PDMFDesc& other) const {
  if (!isDict(obj) || fontSubtype != other.fontSubtype || symbolicFlagsOf(obj) != symbolicFlagsOf(other.obj))
    return false;
  const BXAtom key = fontFileKeyOf(obj), otherKey = fontFileKeyOf(other.obj);
  if (key == BXAtomNull && otherKey == BXAtomNull) return true;
  if (key == BXAtomNull || otherKey == BXAtomNull) {
    if (isCIDFont(fontSubtype) || (key == BXAtomNull ? other : *this).name.isSubset) return false;
    if (key == BXAtomNull) CopyEntryFrom(obj, other.obj, otherKey);
    return true;
  }
  if (key != otherKey || !MergeFontFile(other, key)) return false;
  MergeCharSet(other);
  return true;
}

bool PDMFDesc::MergeFontFile(const PDMFDesc& other, BXAtom key) const {
  const KelObj own = KelDictGet(obj, key), added = KelDictGet(other.obj, key);
  if (KelObjDeepEqual(own, added)) return true;
  const BXAtom format = nameOf(own, atoms::Subtype);
  IOStm merged;
  if (key == atoms::FontFile2) {
    merged = MergeTrueTypeFontPrograms(*programIn(own), *programIn(added));
  } else if (key == atoms::FontFile3 && (format == atoms::Type1C || format == atoms::CIDFontType0C)) {
    /* Merging renumbers the glyphs of a program without CIDs, and a CIDFont selects those by number. */
    if (isCIDFont(fontSubtype) && !isCIDKeyedCFF(*programIn(own))) return false;
    merged = MergeCFFFontPrograms(*programIn(own), *programIn(added));
  }
  if (!merged) return false;

  const KelDoc doc = KelObjGetDoc(obj);
  const KelObj attributes = KelNewDict(doc, false, 2);
  if (key == atoms::FontFile2)
    KelDictPutInt(doc, attributes, atoms::Length1, checkedCast<int32_t>(merged->Length()));
  else
    KelDictPut(attributes, atoms::Subtype, KelNewName(doc, false, format));
  KelDictPut(obj, key, newFlateStream(doc, merged, attributes));
  KelDictRemoveKeyString(obj, "CIDSet");
  return true;
}

void PDMFDesc::MergeCharSet(const PDMFDesc& other) const {
  Set<String> names = ReadCharSet(obj);
  const Set<String> added = ReadCharSet(other.obj);
  if (names.empty() || added.empty()) return KelDictRemove(obj, atoms::CharSet);
  names.insert(added.begin(), added.end());
  String text;
  for (const String& glyph : names) text += glyph;
  KelDictPut(obj, atoms::CharSet,
             KelNewString(KelObjGetDoc(obj), false, text.data(), checkedCast<int32_t>(text.size())));
}

/* ---- CIDFonts ---- */

PDMFFont::PDMFFont(KelObj font) : PDMFBase{font}, subtype(nameOf(font, atoms::Subtype)) {
  const std::optional<PDMFFontName> split = PDMFSplitFontName(entryOf(obj, atoms::BaseFont));
  valid = obj.indirect && nameOf(obj, atoms::Type) == atoms::Font && subtype != BXAtomNull &&
          subtype != atoms::Type3 && split;
  if (!valid) return;
  name = *split;
  if (isCIDFont(subtype)) program = digestOfProgram(entryOf(obj, atoms::FontDescriptor));
}

bool PDMFFont::mergeDescriptors(const PDMFFont& other) const {
  const KelObj own = dictOf(obj, atoms::FontDescriptor), added = dictOf(other.obj, atoms::FontDescriptor);
  if (isNull(added)) return true;
  if (!isNull(own)) return PDMFDesc(own, obj).MergeSubset(PDMFDesc(added, other.obj));
  CopyEntryFrom(obj, other.obj, atoms::FontDescriptor);
  return true;
}

bool PDMFFont::MergeSubset(const PDMFFont& other) const {
  if (!isDict(obj) || !isCIDFont(subtype) || subtype != other.subtype ||
      !KelDictKnown(obj, atoms::CIDSystemInfo))
    return false;
  if (!sameEntry(obj, other.obj, atoms::CIDSystemInfo) || !sameEntry(obj, other.obj, atoms::CIDToGIDMap))
    return false;
  const std::optional<MergedCIDWidths> widths = mergeCIDWidths(obj, other.obj);
  if (!widths || !mergeDescriptors(other)) return false;
  writeCIDWidths(obj, *widths);
  if (!KelDictKnown(obj, atoms::ToUnicode) && KelDictKnown(other.obj, atoms::ToUnicode))
    CopyEntryFrom(obj, other.obj, atoms::ToUnicode);
  return true;
}

}  // namespace tovk
