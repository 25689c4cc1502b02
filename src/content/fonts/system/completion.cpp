/* Gets the font program or the widths of a system font for a client, by creating a temporary PDEFont from
 * the system font and taking its entries. */
#include "content/fonts/pending_work.h"
#include "content/kel_copy.h"
#include "objects/accessors.h"
#include "objects/entries.h"

using namespace tovk;

void PDEmbedSysFontForPDEFont(PDEFont font, uint32_t flags) {
  edge([&] {
    require(!checked(font).isMultiByte() && font->subtype != atoms::Type3);
    if (PDEFontIsEmbedded(font)) return;
    const PDSysFont sysFont = PDFindSysFontForPDEFont(font, flags);
    require(sysFont, err::noFontToEmbed);
    /* The temporary font gets the encoding of `font`, so that each code keeps its glyph. Its Encoding entry
     * can still differ: it names the glyphs as the program does. */
    const SysEncodingRef encoding = encodingAsDrawn(*font, *sysFont);
    const auto embedded = FontRef::adopt(
        PDEFontCreateFromSysFontAndEncoding(sysFont, encoding.get(), font->name(), kPDEFontCreateEmbed));
    require(!embedded->isMultiByte());
    PDEFontSetFontDescriptor(*font, PDEFontGetFontDescriptor(*embedded));
    PDEFontSetWidthsArray(*font, PDEFontGetWidthsArray(*embedded));
    font->sysEncoding = embedded->sysEncoding;
    font->put(atoms::Encoding,
              PDEResourceValueForDoc(font->doc(), entryOf(embedded->kelObj(), atoms::Encoding)));
    putName(font->kelObj(), atoms::BaseFont, nameOf(embedded->kelObj(), atoms::BaseFont));
    putName(font->kelObj(), atoms::Subtype, embedded->subtype);
    font->subtype = embedded->subtype;
    rereadInDocument(font->kelObj());
  });
}

void PDSysFontGetType0Widths(PDSysFont font, KelDoc, BXBool* hasDW, int32_t* dw, KelObj* w, BXBool* hasDW2,
                             int32_t*, KelObj* w2) {
  edge([&] {
    const BXAtom cmap = PDSysFontComputeSummary(checked(font)).encoding;
    require(font->fontKind != PDSysFontKind::composite && cmap != BXAtomNull);
    const BXErrorCode error = unlessDamaged([&] {
      const auto encoding = SysEncodingRef::adopt(PDSysEncodingCreateFromCMapName(cmap));
      const auto measured =
          FontRef::adopt(PDEFontCreateFromSysFontAndEncoding(font, encoding.get(), BXAtomNull, 0));
      PDEFontCreateCIDWidths(*measured, measured->kelObj(), WidthsOf::allGlyphs);
      const KelObj cidFont = PDEFontGetDescendantKelObj(*measured);
      if (dw) *dw = KelDictGetInt(cidFont, atoms::DW);
      if (w) *w = KelObjCopy(entryOf(cidFont, atoms::W), measured->doc(), false);
    });
    require(!error, err::noFontWidths);
    if (hasDW) *hasDW = true;
    if (hasDW2) *hasDW2 = false;
    if (w2) *w2 = kelNullObj;
  });
}
