/*
 * Reports on a font that has been matched to a drawable gv::Font: its type, whether it is a
 * substitute, its real name, its components and its glyph names. The handle-based functions look
 * the font up in the table kept by state.cpp, and the plug-in functions build on them.
 * PDFontAcquireGVFont realizes the font first, whereas PDFontGetActualFontInfo and
 * PDFontGetRealizedFlags return 0 if that has not happened yet.
 */
#include "fonts/realization/queries.h"

#include <algorithm>

#include "fonts/encodings/encoding_record.h"
#include "fonts/realization/state.h"
#include "support/strings.h"

namespace tovk {
namespace {

BXAtom kindOfTechnology(gv::Technology technology) {
  switch (technology) {
    case gv::technologyType1: return atoms::Type1;
    case gv::technologyTrueType: return atoms::TrueType;
    case gv::technologyCID: return atoms::CIDFontType0;
    default: return BXAtomNull;
  }
}

/* Returns the name of the substitute's main installed font, with a suffix such as ",Bold" for a simulated
 * style. */
String nameOfSubstitute(const PDRealizedFont& realized) {
  // A recorded name wins: a search step stores one when it makes a bold copy or when an alias has
  // another name.
  if (!realized.name.empty()) return realized.name;
  const gv::FontRef main = PDRealizedFontGetComponent(realized.handle, 0);
  String name = realized.has(kRealizedComposite) ? PDFontNameStripSpaces(clientFontName(*main)) : String();
  if (name.empty()) name = main->faceName();
  // The style in the installed name and the simulated one are merged into a single suffix. A bold
  // font that is slanted artificially thus gets one suffix for both, not a second one after the
  // first.
  const StyledName plain = PDFontNameStripStyleSuffix(name);
  return String(plain.name).append(styleSuffix(plain.style | realized.style));
}

/* Whether the font is drawn with a font called `name`, rather than with a substitute only. */
bool hasComponentNamed(const PDRealizedFont& realized, std::string_view name) {
  // One component under the wanted name is enough, even if others fill in further characters. For
  // any font that is not a composite, `name` plays no part and kRealizedRenamed decides.
  if (realized.has(kRealizedComposite))
    return std::ranges::any_of(realized.font->components(), [&](const gv::Font::Component& component) {
      return component.font->GetFontName() == name;
    });
  return !realized.has(kRealizedRenamed);
}

}  // namespace

uint32_t PDRealizedFontGetStatus(int32_t handle, BXAtom subtype, BXAtom* kind) {
  BXAtom unused;
  BXAtom& result = kind ? *kind : unused;
  result = BXAtomNull;
  if (handle == noRealizedFont) return 0;
  // For these subtypes the dictionary's answer is final, so the substitute and embedded bits are
  // not reported. A Type 0 font passes its own subtype and therefore goes on to the flags below.
  if (subtype == atoms::Type3 || subtype == atoms::CIDFontType0 || subtype == atoms::CIDFontType2) {
    result = subtype;
    return subtype == atoms::Type3 ? 0u : kStatusCIDFont;
  }
  const PDRealizedFont* realized = PDRealizedFontLookup(handle);
  if (!realized) return 0;
  const gv::Technology technology = realized->font->GetFontTechnology();
  // CID technology leaves the kind null here; PDFontGetActualFontInfo fills it in for a Type 0
  // font.
  if (technology != gv::technologyCID) result = kindOfTechnology(technology);
  uint32_t status = 0;
  if (realized->has(kRealizedRenamed)) status |= kStatusSubstitute;
  if (realized->has(kRealizedEmbedded)) status |= kStatusEmbedded;
  if (realized->has(kRealizedDefault)) status |= kStatusDefault;
  if (realized->has(kRealizedHasEncoding)) status |= kStatusHasEncoding;
  return status;
}

gv::FontRef PDRealizedFontGetComponent(int32_t handle, size_t index) {
  const PDRealizedFont* realized = PDRealizedFontLookup(handle);
  if (!realized) return {};
  const auto components = realized->font->components();
  // A font without components stands for itself at whatever index is asked for, so a loop over
  // indexes must not wait for null in that case.
  if (components.empty()) return realized->font;
  return index < components.size() ? components[index].font : gv::FontRef();
}

const GlyphNameTable* PDRealizedFontGlyphNames(int32_t handle) {
  PDRealizedFont* realized = PDRealizedFontLookup(handle);
  if (!realized || realized->font->GetFontTechnology() != gv::technologyType1) return nullptr;
  // The table is built once and kept in the realized font, even if it turns out empty, so callers
  // may hold the pointer as long as that font lives.
  if (!realized->glyphNames) {
    GlyphNameTable names = {};
    for (int i = 0; i < 256; ++i) {
      const auto code = static_cast<uint8_t>(i);
      const std::string name = realized->has(kRealizedPiFont)
                                   ? realized->PDFontEncodingGet()->GetNthName(code)
                                   : realized->font->GetNthDefaultT1EncGlyphName(code);
      // The table holds bare pointers and `name` dies at the end of this pass, so the text of the
      // atom is stored instead.
      if (!name.empty()) names[code] = atomText(atomFromText(name)).data();
    }
    realized->glyphNames = names;
  }
  // All 256 entries null means an empty encoding; a single name is enough for the table to be
  // returned.
  return std::ranges::count(*realized->glyphNames, nullptr) == 256 ? nullptr : &*realized->glyphNames;
}

PDFontEncodingArray::PDFontEncodingArray(PDFont font, int32_t realizedFont, bool fromProgram)
    : PDFontEncodingArray(font, true) {
  // The delegated constructor has run by now and may have set a fallback, which is kept. The
  // program's own names serve only if it set none and the caller asked for them.
  if (const GlyphNameTable* own =
          !fallback_ && fromProgram ? PDRealizedFontGlyphNames(realizedFont) : nullptr)
    fallback_ = own->data();
  const PDRealizedFont* realized = PDRealizedFontLookup(realizedFont);
  /* The substitute for ZapfDingbats lacks that font's glyph names, so drop the names from the PDFont's
   * encoding. */
  if (realized && realized->has(kRealizedPiFont)) names_ = nullptr;
}

std::optional<gv::WritingScript> PDFontGetRealizedWritingScript(PDFont font) {
  if (!font || !font->realized) return std::nullopt;
  return font->realized->font->GetWritingScript();
}

gv::Font* PDFontAcquireGVFont(PDFont font) {
  return edge([&] {
    const gv::FontRef component = PDRealizedFontGetComponent(PDFontRealize(font), 0);
    // `component` gives up its reference on return, so this extra one is what the caller receives
    // and must release.
    if (component) component->AddRef();
    return component.get();
  });
}

uint32_t PDFontGetActualFontInfo(PDFont font, char* name, int32_t size, BXAtom* kind) {
  return edge([&] {
    // The outputs are cleared before anything can fail or return early, so a font that is not
    // realized yields an empty name and a null kind.
    if (name && size > 0) *name = '\0';
    if (kind) *kind = BXAtomNull;
    if (!checked(font).realized) return 0u;
    // realizedFontOf may discard a substitute and realize the embedded program instead, so the
    // pointer tested above must not be reused.
    const PDRealizedFont& realized = *realizedFontOf(font);
    const uint32_t status = PDRealizedFontGetStatus(realized.handle, font->subtype, kind);
    String actual = realized.name.empty() ? font->realizedName : realized.name;
    if (status & kStatusSubstitute) {
      actual = nameOfSubstitute(realized);
      // For a substituted Type 0 font the technology of the main installed font is preferred to
      // that of the font built from it.
      if (kind)
        *kind = kindOfTechnology(realized.matchTechnology.value_or(realized.font->GetFontTechnology()));
    } else if (kind && font->isType0()) {
      *kind = font->glyphFont().subtype;
    }
    if (size > 0) BXstrnzcpy(name, actual.c_str(), static_cast<size_t>(size));
    return status;
  });
}

}  // namespace tovk

uint32_t PDFontGetRealizedFlags(PDFont font) {
  using namespace tovk;
  return edge([&] {
    const PDRealizedFont* realized = checked(font).realized;
    if (!realized) return 0u;
    uint32_t flags = kPDFontRealized;
    // A failed substitution ends the answer here: the default and substituted bits are left out
    // even if they would apply.
    if (font->has(kFontSubstitutionFailed)) return flags | kPDFontSubstitutionFailed;
    if (font->has(kFontDefaultSubstitute)) flags |= kPDFontDefaultSubstitute;
    // A composite that includes the font's own name does not count as substituted, although it is
    // made of several fonts.
    if (!hasComponentNamed(*realized, font->glyphFont().name())) flags |= kPDFontSubstituted;
    return flags;
  });
}
