/*
 * Turns the record of which codes text shows into lists of code, CID and glyph for the writers of
 * widths, ToUnicode CMap and font program, and tracks which of that work is still pending. Codes
 * are gathered from the use tables of two documents and from the client's additions, then resolved
 * one at a time through the font's own code reader. Before a copied dictionary is rewritten, its
 * shared parts have to be separated. Finishing work on a copy leaves the pending bits set.
 */
#include "content/fonts/pending_work.h"

#include "fonts/records/font_table.h"
#include "objects/document.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* Looks up the CID and glyph of a code of `length` bytes. Both are 0 if the font reads those bytes as more
 * than one code. */
CodeAndGlyph withGlyph(const PDEFontRec& font, uint32_t code, uint8_t length) {
  const String bytes = codeBytes(code, length);
  std::string_view rest = bytes;
  const PDEFontCode read = font.next(rest);
  // `next` takes the bytes it reads off the front of `rest`. If a font reads 0x0041 as the
  // one-byte code 0x00, 0x41 is left over and the entry gets CID and glyph 0.
  if (!rest.empty()) return {code, length, 0, 0};
  return {code, length, read.cid, static_cast<uint16_t>(glyphOf(font, read))};
}

UsedGlyphs PDEFontCodesToGlyphs(const PDEFontRec& font, const PDEFontCodeUse& codes) {
  UsedGlyphs glyphs;
  for (const auto& [code, length] : codes) glyphs.push_back(withGlyph(font, code, length));
  return glyphs;
}

}  // namespace

KelObj PDEDocFontCopy(PDEFontRec& font, KelDoc doc) {
  return doc == font.doc() ? font.kelObj() : PDEObjCacheGetKelObj(doc, &font);
}

Vector<FontRef> componentsInUse(const PDEFontRec& font, KelDoc doc) {
  // This is a copy of the list, so erasing from it leaves the font's own components in place.
  Vector<FontRef> used = font.source->components;
  std::erase_if(used, [&](const FontRef& component) {
    return !PDEFontCodeUseGetTable(doc, component.get()) && component->addedCodes.empty();
  });
  return used;
}

void PDEFontRestoreFlags(PDEFontRec& font) { font.createFlags |= font.savedCreateFlags & fontWorkPending; }

void unshareDescriptor(const PDEFontRec& font, KelObj dict) {
  const KelDoc doc = KelObjGetDoc(dict);
  if (doc == font.doc()) return;
  KelObj owner = dict;
  if (const KelObj fonts = arrayOf(dict, atoms::DescendantFonts); lengthOf(fonts) > 0) {
    // The descriptor of a Type 0 font belongs to its CIDFont, so the CIDFont must be copied and
    // put in place first. Otherwise the new descriptor would go into the CIDFont that other fonts
    // share.
    owner = KelObjCopy(KelArrayGet(fonts, 0), doc, false);
    KelArrayPut(fonts, 0, owner);
  }
  KelDictPut(owner, atoms::FontDescriptor, KelObjCopy(KelDictGet(owner, atoms::FontDescriptor), doc, false));
}

void rereadInDocument(KelObj dict) {
  const auto doc = static_cast<PDDoc>(KelDocGetPDDoc(KelObjGetDoc(dict)));
  if (const PDFont loaded = doc ? PDFontTableFind(doc, dict) : nullptr) PDFontReread(loaded);
}

void finishWork(PDEFontRec& font, KelObj dict, uint32_t work) {
  if (KelObjGetDoc(dict) != font.doc()) return;
  font.createFlags &= ~work;
  font.forgetMetrics();
  font.toUnicode.reset();
}

/* The codes used in the font's own document count too, since a form XObject made there may be copied into
 * `doc`. */
UsedGlyphs PDEFontCodesUsed(PDEFontRec& font, KelDoc doc) {
  PDEFontCodeUse codes = font.addedCodes;
  bool known = !codes.empty();
  for (KelDoc user : {doc, font.doc()}) {
    const PDEFontCodeUse* use = PDEFontCodeUseGetTable(user, &font);
    if (use) codes.insert(use->begin(), use->end());
    known |= use != nullptr;
  }
  // A use table counts as known even if it is empty. A multi-byte font with neither a table nor
  // added codes is refused, because there is no fallback to all codes as for simple fonts.
  require(known || !font.isMultiByte());
  // Only a simple font that is a subset and has known use keeps the short list; any other simple
  // font gets codes 0 to 255.
  if (!font.isMultiByte() && !(known && font.createFlags & kPDEFontCreateSubset))
    for (uint32_t code = 0; code <= UINT8_MAX; ++code) codes.emplace(code, 1);
  return PDEFontCodesToGlyphs(font, codes);
}

UsedGlyphs PDEFontAllCodesAndGlyphs(const PDEFontRec& font) {
  const gv::Font& face = *PDEFontGetFontInstance(font).font;
  UsedGlyphs all;
  // Here the code is the glyph ID itself, so the loop stops at 0xFFFF, the largest ID that fits in
  // two bytes.
  if (PDEFontUsesTwoByteCodes(font)) {
    for (uint32_t glyph = 0; glyph < face.GetNumGlyphs() && glyph <= UINT16_MAX; ++glyph)
      if (face.hasGlyph(glyph)) all.push_back(withGlyph(font, glyph, 2));
    return all;
  }
  // The limits are 256 codes for one byte and 65536 for two. `all.empty()` lets the very first
  // code in even with glyph 0, so the result is never empty; after that only codes with a nonzero
  // glyph are added.
  for (const uint8_t length : {1, 2})
    for (uint32_t code = 0; code < 1u << 8 * length; ++code)
      if (const CodeAndGlyph entry = withGlyph(font, code, length); entry.glyph != 0 || all.empty())
        all.push_back(entry);
  return all;
}

KelObj newCompressedStream(KelDoc doc, std::string_view data) {
  const KelObj dict = PDEKelStreamAttrsWithFlate(doc);
  return newStream(dict, PDEKelStreamGetFilters(dict), BXVectorReadStmNew({data.begin(), data.end()}),
                   StreamData::decoded);
}

}  // namespace tovk

using namespace tovk;

uint32_t PDEFontGetCreateNeedFlags(PDEFont font) {
  return edge([&] { return checked(font).createFlags & fontWorkPending; });
}
