/*
 * Links a PDEFont to a system font and keeps their encodings in step. Attaching a system font
 * builds font layer instances from the font program, the font's encoding and its create flags. A
 * change of encoding builds the instances again, updates the font's own dictionary, and then
 * updates the copies of that dictionary in documents. When both are needed, the encoding is
 * changed first and the system font attached afterwards, so that the instances are built once,
 * from the final encoding.
 */
#include "content/fonts/font_source.h"

#include "content/doc_data.h"
#include "content/fonts/pending_work.h"
#include "content/state.h"
#include "fonts/records/standard_fonts.h"
#include "support/strings.h"

using namespace tovk;

namespace {

// Makes one em 1000 units, so that an advance of half an em comes out as 500, the unit of PDF
// widths.
constexpr gv::Matrix toThousandths = {1000, 0, 0, 1000, 0, 0};
constexpr int winAnsiCodePage = 1252;

/* Returns the font's built-in encoding, which viewers use when a dictionary has no Encoding. The font
 * layer would default to the host encoding. */
CGVEncoding builtInEncodingOf(const gv::Font& font) {
  gv::GlyphNames names;
  for (size_t code = 0; code < names.size(); ++code)
    names[code] = font.GetNthDefaultT1EncGlyphName(static_cast<uint8_t>(code));
  return GVEncodingNewFromGlyphNames(names, false);
}

// Chooses how the font layer gets from codes to glyphs; the first rule that applies wins. With a
// built-in encoding and a program that uses the standard encoding, a simple TrueType font gets
// code page 1252, while a Type 1 font goes on to the names in its own program.
CGVEncoding layerEncodingOf(const PDSysFontRec& sysFont, PDSysEncodingRec& encoding, uint32_t createFlags) {
  const bool twoByteCodes = createFlags & kPDEFontCreateTwoByteCodes;
  /* Viewers ignore the Encoding entry of a symbolic TrueType font. */
  if (!encoding.isMultiByte && sysFont.gvFont->hasSymbolCodesOnly())
    return GVEncodingNewFromPreDefEncoding(gv::predefinedOwn);
  /* Look up glyphs by Unicode, not through the encoding's CMap, which knows only the characters of its
   * character collection. */
  if (twoByteCodes && encoding.isUnicode) return GVEncodingNewFromPreDefEncoding(predefinedUnicode);
  if (!twoByteCodes && needsWinAnsi(sysFont, encoding)) return GVEncodingNewFromCodePage(winAnsiCodePage);
  // TrueType fonts that meet these conditions have already left through needsWinAnsi, so only
  // other kinds of font get here.
  if (!twoByteCodes && isBuiltIn(encoding) && sysFont.gvFont->UsesStandardEncoding())
    return builtInEncodingOf(*sysFont.gvFont);
  return PDSysEncodingAcquireGVEncoding(encoding, &sysFont);
}

// Leaves `madeTheFont` false, so a later change of encoding does not touch the dictionary's Widths
// and ToUnicode. The source is stored last: if a step before it fails, the font still has no
// source.
void attachSysFont(PDEFontRec& font, PDSysFontRec& sysFont) {
  auto source = std::make_unique<PDEFontSource>(sysFont);
  // The cast assigns only the instances and leaves the other members of the source alone.
  static_cast<PDEFontInstances&>(*source) =
      PDEFontSetupInstances(sysFont, sysEncodingOf(font), font.createFlags, font.wMode == 1);
  if (isNull(PDEFontGetFontDescriptor(font)) && !font.isMultiByte()) {
    font.put(atoms::FontDescriptor, PDSysFontMakeFontDescriptor(sysFont, font.doc(), font.name()));
    font.forgetMetrics();
  }
  font.source = std::move(source);
}

/* Whether the system font has glyphs for the text of a document, which keeps its CIDs. A CIDToGIDMap leads
 * from those of a CMap to the glyphs of a TrueType font; any other font must have the same character
 * collection. */
bool canShowTextOf(PDEFontRec& font, const PDSysFontRec& sysFont) {
  PDEFontAttrs attrs;
  PDEFontGetAttrs(&font, &attrs, sizeof attrs);
  if (!CIDSystemInfo{attrs.registry, attrs.ordering}.isStandardCJK()) return true;
  // With an Identity encoding there is no CMap whose CIDs could be led to the glyphs of another
  // TrueType font, so the font is refused.
  if (sysFont.fontKind == PDSysFontKind::trueType) return !sysEncodingOf(font).isIdentity();
  const CIDSystemInfo own = collectionOf(sysFont);
  // Text with the ordering Japan1 is refused for a font with GB1, since the same CID means
  // different characters in the two. The supplement is not compared.
  return sysFont.fontKind == PDSysFontKind::cid && own.registry == attrs.registry &&
         own.ordering == attrs.ordering;
}

/* Writes the font's new encoding into `dict`. In a simple font made from a system font, Widths and
 * ToUnicode are rewritten too, since they are indexed by code. */
void PDEFontPropagateEncoding(PDEFontRec& font, KelObj dict) {
  // This takes the encoding from `font.sysEncoding`, so the new one must be stored there before
  // the call.
  KelDictPut(dict, atoms::Encoding, encodingEntryOf(*font.sysEncoding, font.createFlags, KelObjGetDoc(dict)));
  if (!isFromSysFont(font) || font.isMultiByte()) return;
  if (!isNull(fontFileOf(dict)))
    nameGlyphsAsTheProgramDoes(font, dict, PDEFontCodesUsed(font, KelObjGetDoc(dict)));
  // These two entries are replaced only where they exist already; a copy without them does not
  // gain them here.
  if (KelDictKnown(dict, atoms::Widths)) PDEFontWriteSimpleWidths(font, dict);
  if (KelDictKnown(dict, atoms::ToUnicode)) PDEFontMakeToUnicode(font, dict);
}

// All checks come before the first change, so a refused encoding leaves the font as it was. Simple
// and multi-byte encodings cannot replace each other, because existing text would be split into
// different codes.
void changeEncoding(PDEFontRec& font, PDSysEncodingRec& encoding) {
  require(encoding.isMultiByte == sysEncodingOf(font).isMultiByte);
  if (isFromSysFont(font)) {
    const auto needed = PDSysFontComputeCreateFlags(*font.source->sysFont, encoding, 0);
    // An encoding that needs two-byte codes is accepted only if the font already converts its
    // text. Otherwise the client's codes go into the dictionary's text unchanged.
    require(needed && (convertsText(font) || !(*needed & kPDEFontCreateTwoByteCodes)));
  }
  const KelObj entry = encodingEntryOf(encoding, font.createFlags, font.doc());
  require(!isNull(entry));
  const bool vertical = encoding.isVertical || (isFromSysFont(font) && font.source->sysFont->isVertical);
  if (font.source)
    static_cast<PDEFontInstances&>(*font.source) =
        PDEFontSetupInstances(*font.source->sysFont, encoding, font.createFlags, vertical);
  font.sysEncoding = SysEncodingRef(&encoding);
  font.wMode = vertical;
  KelDictPut(font.kelObj(), atoms::Encoding, entry);
  // This reads the Encoding entry back, so it must follow the KelDictPut above.
  font.readEncoding();
  font.forgetMetrics();
  PDEFontRestoreFlags(font);
  for (const auto& [doc, data] : contentState().documents)
    if (const KelObj dict = PDEDocFontCopy(font, doc); !isNull(dict)) {
      PDEFontPropagateEncoding(font, dict);
      rereadInDocument(dict);
    }
}

}  // namespace

namespace tovk {

bool needsWinAnsi(const PDSysFontRec& sysFont, const PDSysEncodingRec& encoding) {
  return sysFont.fontKind == PDSysFontKind::trueType && isBuiltIn(encoding) &&
         sysFont.gvFont->UsesStandardEncoding();
}

// Any built-in encoding is replaced here, with or without differences. Its own glyph names are put
// on top of WinAnsiEncoding, which supplies the names of the remaining codes.
SysEncodingRef withAllNames(const PDSysFontRec& sysFont, PDSysEncodingRec& encoding) {
  if (encoding.encodingKind != PDSysEncodingKind::builtIn || sysFont.fontKind != PDSysFontKind::trueType ||
      !sysFont.gvFont->UsesStandardEncoding())
    return SysEncodingRef(&encoding);
  return SysEncodingRef::adopt(
      PDSysEncodingCreateFromBaseName(atoms::WinAnsiEncoding, PDSysEncodingGetGlyphNames(encoding)->data()));
}

SysEncodingRef encodingAsDrawn(PDEFontRec& font, const PDSysFontRec& sysFont) {
  PDSysEncodingRec& encoding = sysEncodingOf(font);
  const StandardFont* const standard = font.standardFont;
  const GlyphNameTable* const names = PDSysEncodingGetGlyphNames(encoding);
  if (!standard || standard->isLatin() || !names || encoding.encodingKind == PDSysEncodingKind::builtIn)
    return withAllNames(sysFont, encoding);
  // Starts from the built-in names and records only the names that differ and that the standard
  // font has. If a Latin encoding names code 97 "a", Symbol lacks that glyph and keeps its alpha
  // there. If it names code 149 "bullet", Symbol has that glyph under another code, so the name is
  // recorded.
  const GlyphNameTable& ownNames = glyphNamesOf(standard->encoding);
  GlyphNameTable differences = {};
  for (size_t code = 0; code < differences.size(); ++code) {
    const std::string_view name = viewOf((*names)[code]);
    if (name != viewOf(ownNames[code]) && PDBase14WidthByName(*standard, name))
      differences[code] = (*names)[code];
  }
  return SysEncodingRef::adopt(PDSysEncodingCreateFromBaseName(BXAtomNull, differences.data()));
}

PDEFontInstances PDEFontSetupInstances(const PDSysFontRec& sysFont, PDSysEncodingRec& encoding,
                                       uint32_t createFlags, bool vertical) {
  if (!sysFont.gvFont) return {};
  const CGVEncoding codes = layerEncodingOf(sysFont, encoding, createFlags);
  std::span<const float> design;
  if (sysFont.fontKind == PDSysFontKind::multipleMaster)
    if (const DesignVector vector = PDSysFontGetDesignVector(sysFont); !vector.isDefault)
      design = vector.coordinates;
  PDEFontInstances made;
  made.instance = GVNewFontInstance(sysFont.gvFont, toThousandths, vertical, codes, design);
  // Returns all members null together, so that callers need to test only `instance`.
  if (!made.instance) return {};
  if (vertical)
    made.horizontalInstance = GVNewFontInstance(sysFont.gvFont, toThousandths, false, codes, design);
  made.translator = GVNewTranslator(made.instance->encoding, sysFont.gvFont);
  return made;
}

// With two-byte codes only the writing direction of `encoding` reaches the dictionary. The text is
// converted to the dictionary's codes beforehand.
KelObj encodingEntryOf(const PDSysEncodingRec& encoding, uint32_t createFlags, KelDoc doc) {
  if (!(createFlags & kPDEFontCreateTwoByteCodes)) return PDSysEncodingMakeKelObj(encoding, doc);
  return nameObj(encoding.isVertical ? atoms::Identity_V : atoms::Identity_H);
}

PDSysFontRec* PDEFontFindSysFont(PDEFontRec& font) {
  // The program is the font's own, so the checks and the change of encoding in PDEFontSetSysFont
  // are not needed. Later calls find `source` set and create nothing.
  if (const KelObj program = PDEFontGetFontFile(font); !font.source && isStream(program))
    attachSysFont(font, *PDSysFontCreateFromEmbeddedFont(program));
  return font.source ? font.source->sysFont.get() : nullptr;
}

const gv::FontInstance& PDEFontGetFontInstance(const PDEFontRec& font) {
  require(font.source && font.source->instance);
  return *font.source->instance;
}

PDEFontRec& PDEFontGetComponent(const PDEFontRec& font, size_t index) {
  require(font.source && index < font.source->components.size());
  return *font.source->components[index];
}

}  // namespace tovk

PDSysFont PDEFontGetSysFont(PDEFont font) {
  return edge([&] { return PDEFontFindSysFont(checked(font)); });
}

void PDEFontSetSysFont(PDEFont font, PDSysFont sysFont) {
  edge([&] {
    checked(font);
    checked(sysFont);
    // The flags must equal fontFromDictionary exactly, which rules out pending work, two-byte
    // codes and an encoding supplied at creation.
    require(font->createFlags == fontFromDictionary && !font->source && font->subtype != atoms::Type3 &&
            !font->isComposite() && canShowTextOf(*font, *sysFont));
    // Must come before attachSysFont, which builds the instances from the encoding that the font
    // has at that moment.
    PDEFontSetSysEncoding(font, encodingAsDrawn(*font, *sysFont).get());
    attachSysFont(*font, *sysFont);
  });
}

PDSysEncoding PDEFontGetSysEncoding(PDEFont font) {
  // The pointer is borrowed: no reference is added for the caller.
  return edge([&] { return &sysEncodingOf(checked(font)); });
}

void PDEFontSetSysEncoding(PDEFont font, PDSysEncoding encoding) {
  edge([&] {
    if (checked(font).sysEncoding.get() == &checked(encoding)) return;
    const bool mayLackNames = font->source && encoding->differences;
    // The reference that withAllNames returns lasts until the end of this statement;
    // changeEncoding stores one of its own before that.
    changeEncoding(*font, mayLackNames ? *withAllNames(*font->source->sysFont, *encoding) : *encoding);
  });
}

void* PDEFontAcquireGVEncoding(PDEFont font) {
  return edge([&]() -> void* {
    const PDSysFontRec* sysFont = checked(font).source ? font->source->sysFont.get() : nullptr;
    const CGVEncoding encoding = PDSysEncodingAcquireGVEncoding(sysEncodingOf(*font), sysFont);
    // The local reference ends with this function, so the caller needs another, which it gives
    // back through PDEFontReleaseGVEncoding.
    if (encoding) encoding->AddRef();
    return encoding.get();
  });
}

void PDEFontReleaseGVEncoding(PDEFont, void* gvEncoding) {
  if (gvEncoding) static_cast<gv::Encoding*>(gvEncoding)->Release();
}

void* PDEFontGetGVEncodingObj(PDEFont) {
  return edge([]() -> void* { BXRaise(err::badParameter); });
}
