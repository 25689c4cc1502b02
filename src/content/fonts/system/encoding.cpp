/*
 * Builds the records that say how character codes select glyphs, and converts them to a PDF
 * Encoding entry or to an encoding of the font layer. The creators fix the kind of a record and
 * fill the fields that go with it, and the conversions branch on that kind. A code page with a
 * one-byte equivalent holds it as a nested record in `base`, and both conversions go through that
 * record, so the glyphs looked up agree with the dictionary written. Glyph names are plain
 * pointers to interned text or literals; the merged name table is cached in the record on first
 * use.
 */
#include "content/fonts/system/encoding.h"

#include <algorithm>

#include "content/fonts/font.h"
#include "content/fonts/system/font.h"
#include "content/kel_utilities.h"
#include "fonts/cmaps/named.h"
#include "fonts/codes/font_cmaps.h"
#include "fonts/encodings/differences.h"
#include "fonts/error_codes.h"
#include "frame/bindings/gv.h"

using namespace tovk;

namespace {

/* Predefined CMaps of one character collection. Each name in `names` has a space before and after it. */
struct CMapGroup {
  std::string_view names;
  BXAtom ordering;
  int32_t supplement;
};
constexpr CMapGroup cmapGroups[] = {
    {" H V EUC-H EUC-V 83pv-RKSJ-H 90pv-RKSJ-H Add-RKSJ-H Add-RKSJ-V ", atoms::Japan1, 1},
    {" 90ms-RKSJ-H 90ms-RKSJ-V 90msp-RKSJ-H 90msp-RKSJ-V Ext-RKSJ-H Ext-RKSJ-V ", atoms::Japan1, 2},
    {" UniJIS-UCS2-H UniJIS-UCS2-V UniJIS-UCS2-HW-H UniJIS-UCS2-HW-V ", atoms::Japan1, 4},
    {" UniJIS-UTF16-H UniJIS-UTF16-V ", atoms::Japan1, 5},
    {" GB-EUC-H GB-EUC-V GBpc-EUC-H GBpc-EUC-V ", atoms::GB1, 0},
    {" GBK-EUC-H GBK-EUC-V GBKp-EUC-H GBKp-EUC-V ", atoms::GB1, 2},
    {" GBK2K-H GBK2K-V UniGB-UCS2-H UniGB-UCS2-V UniGB-UTF16-H UniGB-UTF16-V ", atoms::GB1, 4},
    {" B5pc-H B5pc-V ETen-B5-H ETen-B5-V ETenms-B5-H ETenms-B5-V CNS-EUC-H CNS-EUC-V ", atoms::CNS1, 0},
    {" HKscs-B5-H HKscs-B5-V UniCNS-UCS2-H UniCNS-UCS2-V UniCNS-UTF16-H UniCNS-UTF16-V ", atoms::CNS1, 4},
    {" KSC-EUC-H KSC-EUC-V KSCpc-EUC-H ", atoms::Korea1, 0},
    {" KSCms-UHC-H KSCms-UHC-V KSCms-UHC-HW-H KSCms-UHC-HW-V ", atoms::Korea1, 1},
    {" UniKS-UCS2-H UniKS-UCS2-V UniKS-UTF16-H UniKS-UTF16-V ", atoms::Korea1, 1},
    {" Identity-H Identity-V ", atoms::Identity, 0}};

// Finds the group by a whole-word search: the name is padded with a space on each side, so "H"
// becomes " H " and matches the first group but not the end of "EUC-H". Returns null for a name in
// no group; otherwise the pointer is into the constant table and stays valid.
const CMapGroup* groupOfCMap(std::string_view name) {
  const String word = ' ' + String(name) + ' ';
  const auto* found = std::ranges::find_if(
      cmapGroups, [&](const CMapGroup& group) { return group.names.find(word) != group.names.npos; });
  return found == std::end(cmapGroups) ? nullptr : found;
}

// Ties a Windows code page and its Macintosh counterpart to one character collection. The
// `ordering` column is also the list that `CIDSystemInfo::isStandardCJK` searches, so a new row
// here widens that test too.
struct CJKCodePage {
  int32_t windows, macintosh;
  BXAtom ordering;
  int32_t supplement;
};
constexpr CJKCodePage cjkCodePages[] = {{932, kPDCodePageMacJapanese, atoms::Japan1, 2},
                                        {936, kPDCodePageMacSimplifiedChinese, atoms::GB1, 2},
                                        {949, kPDCodePageMacKorean, atoms::Korea1, 1},
                                        {950, kPDCodePageMacTraditionalChinese, atoms::CNS1, 0}};

/* Whether the code page is for a non-Western alphabet, for which PDF has no predefined one-byte encoding. */
bool needsType0Font(int32_t codePage) {
  // The Macintosh pages are negative, so the first is the lowest number; both ends are included.
  // For example, 1251 passes and 1252 does not. The Windows CJK pages 932, 936, 949 and 950 fail
  // here as well, and the caller covers them by their collection.
  constexpr int32_t firstMacPage = -9995, lastMacPage = -9983;
  return codePage == 874 || (codePage >= 1250 && codePage <= 1258 && codePage != 1252) ||
         (codePage >= firstMacPage && codePage <= lastMacPage);
}

// Derives the kind from the base name, so a null name always gives the built-in kind. The
// difference table is copied, so the caller may pass a local one, but only its pointers are
// copied: the names themselves must be interned or literals.
SysEncodingRef oneByteEncoding(BXAtom baseName, const GlyphNameTable* differences = nullptr) {
  SysEncodingRef encoding = PDEObjectCreate<PDSysEncodingRec>(
      baseName == BXAtomNull ? PDSysEncodingKind::builtIn : PDSysEncodingKind::baseName);
  encoding->baseEncoding = baseName;
  if (differences) encoding->differences = std::make_unique<GlyphNameTable>(*differences);
  return encoding;
}

/* Returns the one-byte encoding that stands for `codePage` in a font dictionary's Encoding entry, or null
 * if there is none. */
SysEncodingRef baseOfCodePage(int32_t codePage) {
  if (codePage == 1252) return oneByteEncoding(atoms::WinAnsiEncoding);
  // A symbol font keeps its own encoding: without a base name or differences, the Encoding entry
  // becomes the null object.
  if (codePage == kPDCodePageWinSymbol || codePage == kPDCodePageSymbol) return oneByteEncoding(BXAtomNull);
  if (codePage != kPDCodePageMacRoman) return nullptr;
  /* MacRomanEncoding lacks these characters of the Macintosh character set, and has the currency sign in the
   * place of the euro. */
  GlyphNameTable added = {};
  // The index is the character code. Codes left null keep the name that MacRomanEncoding gives
  // them, and an entry here replaces it, as "Euro" does at 219.
  added[173] = "notequal";
  added[176] = "infinity";
  added[178] = "lessequal";
  added[179] = "greaterequal";
  added[182] = "partialdiff";
  added[183] = "summation";
  added[184] = "product";
  added[185] = "pi";
  added[186] = "integral";
  added[189] = "Omega";
  added[195] = "radical";
  added[197] = "approxequal";
  added[198] = "Delta";
  added[215] = "lozenge";
  added[219] = "Euro";
  added[240] = "apple";
  return oneByteEncoding(atoms::MacRomanEncoding, &added);
}

// Sets up an encoding from a CMap name alone. Raises an error for the null atom.
SysEncodingRef namedCMapEncoding(BXAtom cmapName) {
  require(cmapName != BXAtomNull);
  const std::string_view name = atomText(cmapName);
  SysEncodingRef encoding = PDEObjectCreate<PDSysEncodingRec>(PDSysEncodingKind::cmapName);
  encoding->cmapName = cmapName;
  encoding->cmap = PDCMapAcquireByName(name);
  // Writing direction is read from the name: "V" and "EUC-V" are vertical, "EUC-H" is not. The
  // size test keeps a bare "-V" from counting.
  encoding->isVertical = name == "V" || (name.size() > 2 && name.ends_with("-V"));
  encoding->isMultiByte = true;
  // A name outside the groups keeps the empty collection and is not marked as Unicode, even if it
  // begins with "Uni".
  if (const CMapGroup* group = groupOfCMap(name)) {
    encoding->collection = {atoms::Adobe, group->ordering, group->supplement};
    encoding->isUnicode = name.starts_with("Uni");
  }
  return encoding;
}

CIDSystemInfo readCIDSystemInfo(KelObj info) {
  // If the entry is an array of collections, only the first one is used.
  if (lengthOf(info) > 0) info = KelArrayGet(info, 0);
  const auto text = [&](BXAtom key) {
    const KelObj value = entryOf(info, key);
    return isString(value) ? atomFromText(stringBytes(value)) : BXAtomNull;
  };
  // A Registry or Ordering that is not a string becomes BXAtomNull and a missing Supplement
  // becomes -1, the same values as in a default CIDSystemInfo.
  return {text(atoms::Registry), text(atoms::Ordering),
          asInteger(entryOf(info, atoms::Supplement)).value_or(-1)};
}

// The null atom and unknown names both fall through to the standard encoding.
NamedEncoding namedEncodingOf(BXAtom baseName) {
  switch (baseName) {
    case atoms::MacRomanEncoding: return NamedEncoding::macRoman;
    case atoms::MacExpertEncoding: return NamedEncoding::macExpert;
    case atoms::WinAnsiEncoding: return NamedEncoding::winAnsi;
    default: return NamedEncoding::standard;
  }
}

// True for the two kinds described by a base encoding and differences. A code page is excluded
// even if it has a `base`; callers must pass that nested record instead.
bool hasGlyphNames(const PDSysEncodingRec& encoding) {
  return encoding.encodingKind == PDSysEncodingKind::builtIn ||
         encoding.encodingKind == PDSysEncodingKind::baseName;
}

// Writes the compact form of a Differences array, where a code is given only at the start of each
// run of consecutive names. For the Mac Roman additions the array begins 173 /notequal 176
// /infinity 178 /lessequal /greaterequal 182 /partialdiff, and 183 to 186 follow without numbers.
KelObj makeDifferences(const GlyphNameTable& names, KelDoc doc) {
  const KelObj array = KelNewArray(doc, false, 0);
  int32_t length = 0;
  for (size_t code = 0; code < names.size(); ++code) {
    if (!names[code]) continue;
    // Code 0 has no predecessor, so it is tested first to keep the index from going below the
    // table.
    if (code == 0 || !names[code - 1])
      KelArrayPut(array, length++, KelNewInteger(doc, false, static_cast<int32_t>(code)));
    KelArrayPut(array, length++, nameObj(atomFromText(names[code])));
  }
  return array;
}

/* ---- Encodings of the font layer ---- */

gv::EncodingRef oneByteGVEncoding(PDSysEncodingRec& encoding, const PDSysFontRec* font) {
  // The names in the font program come first. Without them, a built-in encoding with no
  // differences is left to the font itself, and the remaining cases use the base encoding's names
  // with the differences applied.
  std::optional<gv::GlyphNames> names = builtInNames(encoding, font);
  if (!names) {
    if (encoding.encodingKind == PDSysEncodingKind::builtIn && !encoding.differences)
      return GVEncodingNewFromPreDefEncoding(gv::predefinedOwn);
    // The pointer is not null here, because callers pass only encodings of the two kinds with
    // glyph names.
    std::ranges::copy(*PDSysEncodingGetGlyphNames(encoding), names.emplace().begin());
  }
  return GVEncodingNewFromGlyphNames(*names, false);
}

gv::EncodingRef cmapGVEncoding(const PDSysEncodingRec& encoding, const PDSysFontRec* font) {
  const bool isTrueType = font && font->fontKind == PDSysFontKind::trueType;
  if (isTrueType && PDSysEncodingIsUnicode(encoding)) {
    constexpr uint16_t windows = 3, unicodeBMP = 1, unicodeFull = 10, segmentedCoverage = 12;
    // The full-repertoire subtable is preferred, and only in format 12, because the BMP subtable
    // cannot reach characters above U+FFFF. With neither subtable the result is a null reference.
    if (PDSysFontHasCmap(*font, windows, unicodeFull, segmentedCoverage))
      return GVEncodingNewFromcmap(windows, unicodeFull);
    return PDSysFontHasCmap(*font, windows, unicodeBMP) ? GVEncodingNewFromcmap(windows, unicodeBMP)
                                                        : gv::EncodingRef();
  }
  /* For a TrueType font, replace a vertical CMap ("-V") by its horizontal counterpart ("-H"). TrueType
   * glyphs are found by converting each CID to a Unicode character, and the CIDs of vertical glyph
   * variants have no character. */
  String name(atomText(encoding.cmapName));
  // Only this local copy of the name changes, for example "90ms-RKSJ-V" to "90ms-RKSJ-H"; the
  // encoding itself stays vertical.
  if (isTrueType && name.ends_with("-V")) name.back() = 'H';
  return GVEncodingNewFromGVCMap(gv::GVFindCMap(name));
}

}  // namespace

namespace tovk {

// The supplement plays no part. Adobe-Identity fails although its registry matches, since its
// ordering is not in the table.
bool CIDSystemInfo::isStandardCJK() const {
  return registry == atoms::Adobe && std::ranges::count(cjkCodePages, ordering, &CJKCodePage::ordering) > 0;
}

CIDSystemInfo standardCollection(std::string_view ordering, int32_t supplement) {
  return {atoms::Adobe, atomFromText(ordering), supplement};
}

// Handles the three forms of the entry in turn: null gives the built-in encoding, a name gives
// that base encoding, and a dictionary gives a base with optional differences.
SysEncodingRef PDSysEncodingCreateFromKelObj(KelObj entry) {
  if (isNull(entry)) return oneByteEncoding(BXAtomNull);
  if (isName(entry)) return oneByteEncoding(KelNameValue(entry));
  require(isDict(entry));
  const KelObj base = entryOf(entry, atoms::BaseEncoding), array = arrayOf(entry, atoms::Differences);
  require(isNull(base) || isName(base));
  GlyphNameTable differences = {};
  // The table keeps pointers to the interned text of the atoms, so it does not depend on the
  // lifetime of the PDF objects.
  for (const auto& [code, name] : readDifferences(array)) differences[code] = atomText(name).data();
  // A missing array is passed as null rather than as an empty table, because a non-null table
  // makes PDSysEncodingMakeKelObj write a dictionary instead of a plain name.
  return oneByteEncoding(nameOf(entry, atoms::BaseEncoding), isNull(array) ? nullptr : &differences);
}

SysEncodingRef PDSysEncodingCreateFromCMapStream(KelObj stream) {
  if (isNull(stream)) return nullptr;
  require(isStream(stream) && nameOf(stream, atoms::Type) == atoms::CMap, err::noCMap);
  SysEncodingRef encoding = PDEObjectCreate<PDSysEncodingRec>(PDSysEncodingKind::cmapStream);
  encoding->cmapName = nameOf(stream, atoms::CMapName);
  encoding->collection = readCIDSystemInfo(entryOf(stream, atoms::CIDSystemInfo));
  encoding->cmap = PDCMapFromKelObj(stream);
  // WMode in the stream dictionary takes precedence over the CMap's own setting, and only the
  // value 1 means vertical.
  encoding->isVertical = asInteger(entryOf(stream, atoms::WMode)).value_or(encoding->cmap->vertical) == 1;
  encoding->isMultiByte = true;
  return encoding;
}

// The font decides how the entry is read: a one-byte font never yields a CMap. For a multi-byte
// font the entry must be a name or a stream, so a missing one raises an error instead of returning
// null.
SysEncodingRef PDSysEncodingCreateFromPDEFont(const PDEFontRec& font) {
  const KelObj entry = entryOf(font.kelObj(), atoms::Encoding);
  if (!font.isMultiByte()) return PDSysEncodingCreateFromKelObj(entry);
  if (isName(entry)) return namedCMapEncoding(KelNameValue(entry));
  require(isStream(entry));
  return PDSysEncodingCreateFromCMapStream(entry);
}

// A code page yields a null name and no differences, even if it has a `base`. The pointer is
// borrowed from the encoding.
EncodingNameAndDifferences PDSysEncodingGetNameAndDifferences(const PDSysEncodingRec& encoding) {
  return {hasGlyphNames(encoding) ? encoding.baseEncoding : encoding.cmapName, encoding.differences.get()};
}

const CMapRef& PDSysEncodingGetCMap(const PDSysEncodingRec& encoding) {
  require(encoding.cmap != nullptr);
  return encoding.cmap;
}

const GlyphNameTable* PDSysEncodingGetGlyphNames(PDSysEncodingRec& encoding) {
  // For other kinds the cache is never filled, so this one return serves both the cached table and
  // the null result.
  if (!hasGlyphNames(encoding) || encoding.glyphNames) return encoding.glyphNames.get();
  GlyphNameTable names = glyphNamesOf(namedEncodingOf(encoding.baseEncoding));
  for (size_t code = 0; code < names.size(); ++code) {
    // A difference wins over the base name, and a code whose name is still null or empty becomes
    // ".notdef", so callers find a usable string at each code.
    if (encoding.differences && (*encoding.differences)[code]) names[code] = (*encoding.differences)[code];
    if (!names[code] || !*names[code]) names[code] = ".notdef";
  }
  encoding.glyphNames = std::make_unique<GlyphNameTable>(names);
  return encoding.glyphNames.get();
}

KelObj PDSysEncodingMakeKelObj(const PDSysEncodingRec& encoding, KelDoc doc) {
  if (encoding.encodingKind == PDSysEncodingKind::cmapName) return nameObj(encoding.cmapName);
  // The nested record is of a one-byte kind, so the recursion goes one level deep.
  if (encoding.encodingKind == PDSysEncodingKind::codePage)
    return encoding.base ? PDSysEncodingMakeKelObj(*encoding.base, doc) : nameObj(atoms::Identity_H);
  const KelObj base = encoding.baseEncoding == BXAtomNull ? kelNullObj : nameObj(encoding.baseEncoding);
  if (!encoding.differences) return base;
  const KelObj dict = KelNewDict(doc, true, 3);
  putName(dict, atoms::Type, atoms::Encoding);
  // With no base encoding this stores the null object, which PDF treats the same as an absent key.
  KelDictPut(dict, atoms::BaseEncoding, base);
  KelDictPut(dict, atoms::Differences, makeDifferences(*encoding.differences, doc));
  return dict;
}

std::optional<gv::GlyphNames> builtInNames(const PDSysEncodingRec& encoding, const PDSysFontRec* font) {
  if (encoding.encodingKind != PDSysEncodingKind::builtIn || !font || !font->gvFont) return std::nullopt;
  gv::GlyphNames names;
  for (size_t code = 0; code < names.size(); ++code)
    names[code] = font->gvFont->GetNthDefaultT1EncGlyphName(static_cast<uint8_t>(code));
  // This test must come before the differences are applied; otherwise a single override would make
  // a font without built-in names look as if it had them.
  if (std::ranges::all_of(names, &std::string::empty)) return std::nullopt;
  for (size_t code = 0; encoding.differences && code < names.size(); ++code)
    if (const char* name = (*encoding.differences)[code]) names[code] = name;
  return names;
}

// An embedded CMap gives a null reference, which callers must expect. A code page needs a font
// that supports it, and this is checked even when `base` does the work.
gv::EncodingRef PDSysEncodingAcquireGVEncoding(PDSysEncodingRec& encoding, const PDSysFontRec* font) {
  if (hasGlyphNames(encoding)) return oneByteGVEncoding(encoding, font);
  if (encoding.encodingKind == PDSysEncodingKind::cmapName) return cmapGVEncoding(encoding, font);
  if (encoding.encodingKind == PDSysEncodingKind::cmapStream) return {};
  require(font && PDSysFontHasCodePage(*font, encoding.codePage));
  /* If the code page has a one-byte equivalent (`base`), use that, since the font dictionary's Encoding
   * entry is made from it. */
  return encoding.base ? oneByteGVEncoding(*encoding.base, font)
                       : GVEncodingNewFromCodePage(encoding.codePage);
}

}  // namespace tovk

PDSysEncoding PDSysEncodingCreateFromBaseName(BXAtom baseName, const char* const* differences) {
  return edge([&] {
    GlyphNameTable names = {};
    // Interning the caller's strings lets them be freed after the call. A non-null `differences`
    // must have an element for each code, null where there is no override.
    for (size_t code = 0; differences && code < names.size(); ++code)
      if (differences[code]) names[code] = atomText(atomFromText(differences[code])).data();
    return oneByteEncoding(baseName, differences ? &names : nullptr).detach();
  });
}

PDSysEncoding PDSysEncodingCreateFromCMapName(BXAtom cmapName) {
  return edge([&] { return namedCMapEncoding(cmapName).detach(); });
}

// Raises an error for 0 and for -1, the value that marks a record without a code page. Any nonzero
// `wMode` means vertical.
PDSysEncoding PDSysEncodingCreateFromCodePage(int32_t codePage, int16_t wMode) {
  return edge([&] {
    require(codePage != 0 && codePage != -1);
    SysEncodingRef encoding = PDEObjectCreate<PDSysEncodingRec>(PDSysEncodingKind::codePage);
    encoding->codePage = codePage;
    encoding->isVertical = wMode != 0;
    encoding->base = baseOfCodePage(codePage);
    for (const CJKCodePage& page : cjkCodePages)
      if (codePage == page.windows || codePage == page.macintosh)
        encoding->collection = {atoms::Adobe, page.ordering, page.supplement};
    // The collection must be set before this line, which reads it. So 932 is multi-byte through
    // Japan1 and 1251 through needsType0Font, while 1252 stays one-byte with WinAnsiEncoding as
    // its base.
    encoding->isMultiByte = PDSysEncodingHasCJKCollection(*encoding) || needsType0Font(codePage);
    return encoding.detach();
  });
}

int16_t PDSysEncodingGetWMode(PDSysEncoding encoding) {
  return edge([&]() -> int16_t { return checked(encoding).isVertical; });
}

// Goes by the CMap name alone, so a code page that is written as Identity-H still answers false.
BXBool PDSysEncodingIsIdentity(PDSysEncoding encoding) {
  return edge([&] { return checked(encoding).isIdentity(); });
}

BXBool PDSysEncodingIsMultiByte(PDSysEncoding encoding) {
  return edge([&] { return checked(encoding).isMultiByte; });
}
