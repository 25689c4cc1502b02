/* Embeds the program of a PDEFont's system font in one document, whole or as a subset. */
#include "fonts/embedding.h"

#include <algorithm>
#include <numeric>

#include "content/fonts/pending_work.h"
#include "fonts/records/font.h"
#include "objects/entries.h"

namespace tovk {
namespace {

using Glyphs = Vector<uint16_t>;

/* Returns the glyph IDs of `codes`, sorted, without duplicates, and always including glyph 0 (.notdef). */
Glyphs glyphsOf(const UsedGlyphs& codes) {
  Set<uint16_t> glyphs = {0};
  for (const CodeAndGlyph& used : codes) glyphs.insert(used.glyph);
  return {glyphs.begin(), glyphs.end()};
}

/* The subset tag is an FNV-1a hash of the name and glyphs, so different subsets get different tags and
 * output is reproducible. */
String PDEFontMakeSubsetName(const PDEFontRec& font, const Glyphs& glyphs) {
  constexpr size_t tagLength = 6, longestName = 127, letters = 26;
  const std::string_view name = withoutSubsetTag(font.baseFont);
  uint64_t hash = 0xCBF29CE484222325;
  const auto add = [&](uint16_t value) { hash = (hash ^ value) * 0x100000001B3; };
  for (char c : name) add(static_cast<uint8_t>(c));
  add(font.isMultiByte());
  for (uint16_t glyph : glyphs) add(glyph);
  String tagged;
  for (; tagged.size() < tagLength; hash /= letters) tagged += static_cast<char>('A' + hash % letters);
  return (tagged + "+" + String(name)).substr(0, longestName);
}

/* Returns the font program to embed; the whole font if `subsetName` is empty. */
Vector<uint8_t> PDEFontStreamProgram(const PDEFontRec& font, std::string_view subsetName, Glyphs glyphs) {
  gv::Font& face = *PDEFontGetFontInstance(font).font;
  if (!(font.createFlags & kPDEFontCreateOpenType))
    return GVFontDictStreamForPDF(face, font.isMultiByte(), glyphs, subsetName);
  if (subsetName.empty()) {
    glyphs.resize(std::min<size_t>(face.GetNumGlyphs(), UINT16_MAX + 1));
    std::iota(glyphs.begin(), glyphs.end(), uint16_t{0});
  }
  const std::vector<uint16_t> harvested = face.layout().NewFeatureHarvest(glyphs);
  return GVFontDictStreamOTForPDF(face, {harvested.begin(), harvested.end()});
}

/* The map covers characters without a glyph too. Beyond its end, some viewers take the CID for the glyph ID.
 */
KelObj PDEFontMakeCIDToGIDMap(KelDoc doc, const UsedGlyphs& codes) {
  String map(2, '\0');
  for (const CodeAndGlyph& used : codes) {
    const size_t offset = size_t{2} * used.cid;
    map.resize(std::max(map.size(), offset + 2));
    if (used.cid != 0 && used.glyph != 0) map.replace(offset, 2, codeBytes(used.glyph, 2));
  }
  return newCompressedStream(doc, map);
}

bool isTrueType(const PDEFontRec& font) { return font.source->sysFont->fontKind == PDSysFontKind::trueType; }

void putProgram(const PDEFontRec& font, KelObj descriptor, const Vector<uint8_t>& program) {
  const KelObj stream = newCompressedStream(KelObjGetDoc(descriptor),
                                            {reinterpret_cast<const char*>(program.data()), program.size()});
  if (isTrueType(font))
    putInteger(KelStreamDict(stream), atoms::Length1, checkedCast<int32_t>(program.size()));
  else if (font.createFlags & kPDEFontCreateOpenType)
    putName(KelStreamDict(stream), atoms::Subtype, atoms::OpenType);
  else
    putName(KelStreamDict(stream), atoms::Subtype, font.isMultiByte() ? atoms::CIDFontType0C : atoms::Type1C);
  /* Font merging may have left these entries from another font; they do not describe this program. */
  for (BXAtom key : {atoms::FontFile, atoms::CharSet, atoms::CIDSet}) KelDictRemove(descriptor, key);
  KelDictPut(descriptor, isTrueType(font) ? atoms::FontFile2 : atoms::FontFile3, stream);
}

void putNames(KelObj dict, BXAtom name) {
  putName(dict, atoms::BaseFont, name);
  if (const KelObj cidFont = descendantOf(dict); isDict(cidFont)) putName(cidFont, atoms::BaseFont, name);
  putName(descriptorOf(dict), atoms::FontName, name);
}

/* Corrects Subtype, since a system font attached to an existing dictionary may have another format than
 * the dictionary states. Also adds the Widths that a standard 14 font needs once it is embedded. */
void fitDictionaryToProgram(PDEFontRec& font, KelObj dict) {
  if (font.isMultiByte())
    return putName(descendantOf(dict), atoms::Subtype,
                   isTrueType(font) ? atoms::CIDFontType2 : atoms::CIDFontType0);
  if (!KelDictKnown(dict, atoms::Widths) && font.standardFont) PDEFontWriteSimpleWidths(font, dict);
  if (isTrueType(font) != (font.subtype == atoms::TrueType))
    putName(dict, atoms::Subtype, isTrueType(font) ? atoms::TrueType : atoms::Type1);
  font.subtype = nameOf(font.kelObj(), atoms::Subtype);
}

void embedProgram(PDEFontRec& font, KelObj dict) {
  const KelDoc doc = KelObjGetDoc(dict);
  require(isDict(descriptorOf(dict)));
  require(font.isMultiByte() || font.source->sysFont->fontKind != PDSysFontKind::cid);
  const UsedGlyphs codes = PDEFontCodesUsed(font, doc);
  const Glyphs glyphs = glyphsOf(codes);
  const bool onlyWhole = PDEFontGetFontInstance(font).font->GetPermissions() & gv::onlyWhole;
  const bool isSubset = font.createFlags & kPDEFontCreateSubset && !onlyWhole;
  const String subsetName = isSubset ? PDEFontMakeSubsetName(font, glyphs) : "";
  const Vector<uint8_t> program = PDEFontStreamProgram(font, subsetName, glyphs);
  if (font.isMultiByte() && isTrueType(font)) /* Identity is the default, but PDF/A wants it written */
    KelDictPut(descendantOf(dict), atoms::CIDToGIDMap,
               PDEFontUsesTwoByteCodes(font) ? nameObj(atoms::Identity) : PDEFontMakeCIDToGIDMap(doc, codes));
  if (!isFromSysFont(font)) fitDictionaryToProgram(font, dict);
  nameGlyphsAsTheProgramDoes(font, dict, codes);
  putProgram(font, descriptorOf(dict), program);
  if (!subsetName.empty())
    putNames(dict, atomFromText(subsetName));
  else if (PDFontDictHasSubsetTag(dict))
    putNames(dict, atomFromText(withoutSubsetTag(font.baseFont)));
}

void PDEFontEmbed(PDEFontRec& font, KelDoc doc) {
  require(!PDSysFontComputeSummary(*font.source->sysFont).cantEmbed, err::fontNotEmbeddable);
  KelObj dict = PDEDocFontCopy(font, doc);
  if (isNull(dict)) dict = font.PDEObjectCopyKelObjToDoc(doc);
  const uint32_t before = font.createFlags;
  const auto undo = onFailure([&] { font.createFlags = before; });
  unshareDescriptor(font, dict);
  embedProgram(font, dict);
  PDEFontDoWidths(font, dict);
  PDEFontDoToUnicode(font, dict);
  rereadInDocument(dict);
  finishWork(font, dict, kPDEFontNeedsEmbedding);
  if (font.createFlags & fontFromDictionary && doc == font.doc()) font.createFlags = fontHasGivenEncoding;
}

bool needsEmbedding(PDEFontRec& font) {
  return font.createFlags & fontFromDictionary ? !PDEFontIsEmbedded(&font)
                                               : font.createFlags & kPDEFontNeedsEmbedding;
}

/* Makes the font embed its whole program, unless its license or encoding allows only a subset. */
void stopSubsetting(PDEFontRec& font) {
  if (!isFromSysFont(font)) return;
  for (const FontRef& component : font.source->components) stopSubsetting(*component);
  const auto needed =
      PDSysFontComputeCreateFlags(*font.source->sysFont, *font.sysEncoding, kPDEFontCreateEmbed);
  if (!needed || *needed & kPDEFontCreateSubset || !(font.createFlags & kPDEFontCreateSubset)) return;
  font.createFlags &= ~kPDEFontCreateSubset;
  font.savedCreateFlags &= ~kPDEFontCreateSubset;
  PDEFontRestoreFlags(font);
}

}  // namespace

void nameGlyphsAsTheProgramDoes(const PDEFontRec& font, KelObj dict, const UsedGlyphs& codes) {
  if (font.isMultiByte() || isTrueType(font)) return;
  PDSysEncodingRec& encoding = font.sysEncoding->base ? *font.sysEncoding->base : *font.sysEncoding;
  const GlyphNameTable* names = PDSysEncodingGetGlyphNames(encoding);
  if (!names || isBuiltIn(encoding)) return;
  GlyphNameTable differences = encoding.differences ? *encoding.differences : GlyphNameTable();
  bool renamed = false;
  for (const CodeAndGlyph& used : codes) {
    const std::string name = PDEFontGetFontInstance(font).font->glyphName(used.glyph);
    if (used.glyph == 0 || name.empty() || name == (*names)[used.code]) continue;
    differences[used.code] = atomText(atomFromText(name)).data();
    renamed = true;
  }
  if (!renamed) return;
  const auto fitted =
      SysEncodingRef::adopt(PDSysEncodingCreateFromBaseName(encoding.baseEncoding, differences.data()));
  KelDictPut(dict, atoms::Encoding, PDSysEncodingMakeKelObj(*fitted, KelObjGetDoc(dict)));
}

}  // namespace tovk

using namespace tovk;

void PDEFontEmbedNow(PDEFont font, KelDoc doc) {
  edge([&] {
    if (!doc) doc = checked(font).doc();
    if (checked(font).isComposite() && font->source) {
      for (const FontRef& component : componentsInUse(*font, doc)) PDEFontEmbedNow(component.get(), doc);
    } else if (needsEmbedding(*font)) {
      require(!isNull(PDEDocFontCopy(*font, doc)) || !font->addedCodes.empty());
      PDEFontGetFontInstance(*font);
      PDEFontEmbed(*font, doc);
    }
  });
}

void PDEFontSubsetNow(PDEFont font, KelDoc doc) { PDEFontEmbedNow(font, doc); }

void PDEFontEmbedNowDontSubset(PDEFont font, KelDoc doc) {
  edge([&] {
    stopSubsetting(checked(font));
    PDEFontEmbedNow(font, doc);
  });
}
