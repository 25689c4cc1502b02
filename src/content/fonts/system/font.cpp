/*
 * Wraps fonts of the font layer in reference-counted records and answers questions about them.
 * Records are made through PDSysFontNew, whose constructor settles the font kind and the default
 * design; embedded programs and multiple-master instances build on it. A record may have no
 * `gvFont`, and the queries for code pages, components and the CFMA table then report nothing or
 * zeros instead of failing. Component queries share one index order, and CFMA queries share one
 * bounded reader.
 */
#include "content/fonts/system/font.h"

#include <algorithm>

#include "content/fonts/system/list.h"
#include "fonts/matching/font_names.h"
#include "fonts/records/program.h"
#include "frame/bindings/gv.h"
#include "support/byte_reader.h"

using namespace tovk;

namespace {

/* Copies the font under a name that no installed font has, by adding a subset tag. The tag is derived from
 * the font's name and the size of its program, so output is reproducible. */
gv::FontRef PDSysFontMakeUniqueCopy(const gv::FontRef& font) {
  const std::string name = font->GetFontName();
  // A font without a name has nothing to tag, so it is returned uncopied.
  if (name.empty()) return font;
  const CGVFontSet installed = sysFontContext();
  // The program size is the first salt, and each clash with an installed font adds one: 5000, then
  // 5001, and so on. Without a set of installed fonts, the first candidate is taken.
  for (uint64_t salt = font->program().size();; ++salt) {
    const UniqueFontName candidate(name, salt);
    if (!installed || !installed->FindFontSimple(candidate.text()))
      return GVFontDictNewCopiedFont(font, {.fontName = std::string(candidate.text())});
  }
}

/* Gives a multiple-master font its default design. */
void PDSysFontComputeDesignVector(PDSysFontRec& font) {
  const std::vector<float> defaults = font.gvFont->GetDefaultDesignVector();
  font.designVector.assign(defaults.begin(), defaults.end());
}

/* The layout of the component-font mapping table (CFMA), in bytes. */
constexpr size_t cfmaFlagsOffset = 4, cfmaCountOffset = 6, cfmaEntriesOffset = 10, cfmaEntrySize = 8;

// Reads past the end of the table give zero, and a font without `gvFont` gets an empty table, so
// callers need no length checks of their own.
CheckedReader<zerosPastEnd> cfmaAt(const PDSysFontRec& font, size_t offset) {
  return CheckedReader<zerosPastEnd>(font.gvFont ? font.gvFont->GetKRTCFMA() : ByteSpan(), offset);
}

}  // namespace

// Members are initialized in the order the class declares them, so `gvFont` must stay declared
// before `fontKind`, which reads it after `font` has been moved from. A missing font counts as
// Type 1.
PDSysFontRec::PDSysFontRec(BXAtom name, gv::FontRef font, bool isVertical)
    : PDEObjectRec(kind),
      registeredName(name),
      name(name),
      gvFont(std::move(font)),
      fontKind(gvFont ? sysFontKindOf(*gvFont) : PDSysFontKind::type1),
      isVertical(isVertical) {
  if (fontKind == PDSysFontKind::multipleMaster) PDSysFontComputeDesignVector(*this);
}

/* A font in the thread's list of system fonts is never deleted here, even if a client releases a reference
 * that it only borrowed. */
void PDSysFontRec::PDEObjectDestroy() noexcept {
  // Takes a reference again so that the object lives on. `isListed` must be cleared before the
  // last release if the font is to be deleted.
  if (isListed) return AddReference();
  delete this;
}

namespace tovk {

// The font layer has no separate technology for multiple-master fonts: they are Type 1 fonts with
// design axes. A TrueType font with axes stays TrueType.
PDSysFontKind sysFontKindOf(const gv::Font& font) {
  const auto kind = static_cast<PDSysFontKind>(font.GetFontTechnology());
  return kind == PDSysFontKind::type1 && font.GetNumDesignAxes() != 0 ? PDSysFontKind::multipleMaster : kind;
}

SysFontRef PDSysFontNew(BXAtom name, const gv::FontRef& font, bool isVertical) {
  SysFontRef made = PDEObjectCreate<PDSysFontRec>(name, font, isVertical);
  // `font` may be null here: the kind is then Type 1, and the components are not looked at.
  require(made->fontKind != PDSysFontKind::composite || !font->components().empty());
  return made;
}

SysFontRef PDSysFontCreateFromEmbeddedFont(KelObj stream) {
  gv::FontRef font;
  // If the program is damaged, `font` stays empty and the caller still gets a record, one without
  // `gvFont`.
  unlessDamaged([&] { font = gv::Font::fromBytes(PDFontStreamProgram(stream), {.wasEmbedded = true}); });
  return PDSysFontNew(BXAtomNull, font ? PDSysFontMakeUniqueCopy(font) : font);
}

SysFontRef PDSysFontCreateVariant(PDSysFontRec& font, BXAtom name, std::span<const float> vector) {
  require(font.fontKind == PDSysFontKind::multipleMaster);
  // The variant shares the font program and starts with the default design, so an empty `vector`
  // needs no more work.
  SysFontRef variant = PDSysFontNew(name == BXAtomNull ? font.registeredName : name, font.gvFont);
  if (vector.empty()) return variant;
  require(vector.size() == variant->designVector.size());
  // Compare before assigning, while `designVector` still holds the defaults. With defaults {400,
  // 600}, the vector {400, 600} gives true and {700, 600} gives false.
  variant->dvIsDefault = std::ranges::equal(vector, variant->designVector);
  variant->designVector.assign(vector.begin(), vector.end());
  return variant;
}

// The coordinates are a view into the font's own vector, valid only while that vector is
// unchanged.
DesignVector PDSysFontGetDesignVector(const PDSysFontRec& font) {
  require(font.fontKind == PDSysFontKind::multipleMaster);
  return {font.designVector, font.dvIsDefault};
}

bool PDSysFontHasCodePage(const PDSysFontRec& font, int32_t codePage) {
  /* The font layer reports both symbol code pages as kPDCodePageSymbol. */
  if (codePage == kPDCodePageWinSymbol) codePage = kPDCodePageSymbol;
  return font.gvFont &&
         std::ranges::count(font.gvFont->codePages(), codePage, &gv::FontCodePage::codePage) > 0;
}

bool PDSysFontHasCmap(const PDSysFontRec& font, uint16_t platform, uint16_t encoding,
                      std::optional<uint16_t> format) {
  // A record created without a font is Type 1, so the kind test also keeps such a record from
  // reaching the dereference.
  return font.fontKind == PDSysFontKind::trueType && GVFontHasCmap(*font.gvFont, platform, encoding, format);
}

String PDSysFontGetCodePageFullName(const gv::Font& font) {
  const std::u16string name = font.nativeFullName();
  // An empty name passes this test too and gives an empty result.
  if (std::ranges::all_of(name, [](char16_t c) { return c <= 0x7F; })) return {};
  const std::vector<gv::FontCodePage> pages = font.codePages();
  const auto page =
      std::ranges::find_if(pages, [](const gv::FontCodePage& p) { return p.flags & gv::namesCodePage; });
  const CGVEncoding encoding =
      page == pages.end() ? CGVEncoding() : GVEncodingNewFromCodePage(page->codePage);
  if (!encoding) return {};
  String bytes;
  for (char16_t character : name) {
    const std::string code = encoding->code(character);
    // One character that the code page cannot express discards the whole name, so a partial name
    // is never returned.
    if (code.empty()) return {};
    bytes += code;
  }
  return bytes;
}

size_t PDSysFontGetNumKRTComponents(const PDSysFontRec& font) {
  return font.gvFont ? font.gvFont->components().size() : 0;
}

Vector<gv::FontRef> PDSysFontGetKRTComponentSlots(const PDSysFontRec& font) {
  Vector<gv::FontRef> fonts;
  for (size_t i = 0; i < PDSysFontGetNumKRTComponents(font); ++i)
    fonts.push_back(font.gvFont->components()[i].font);
  return fonts;
}

PDEDoubleMatrix PDSysFontGetKRTComponent(const PDSysFontRec& font, size_t index) {
  // The count is 0 without `gvFont`, so this check also guards the dereference below.
  require(index < PDSysFontGetNumKRTComponents(font));
  return font.gvFont->components()[index].matrix;
}

uint16_t PDSysFontGetCFMAFlags(const PDSysFontRec& font) { return cfmaAt(font, cfmaFlagsOffset).u16(); }

// The count takes four bytes from offset 6, ending where the entries start at offset 10.
size_t PDSysFontGetCFMACount(const PDSysFontRec& font) { return cfmaAt(font, cfmaCountOffset).u32(); }

CFMAEntry PDSysFontGetCFMAEntry(const PDSysFontRec& font, size_t index) {
  if (index >= PDSysFontGetCFMACount(font)) return {};
  // Entry 2, for example, starts at 10 + 2 * 8 = 26. If the table is shorter than its count
  // claims, the missing fields read as zero.
  auto reader = cfmaAt(font, cfmaEntriesOffset + index * cfmaEntrySize);
  // Each read advances the reader. Braces guarantee evaluation from left to right, so the four
  // values land in field order; a call with parentheses would not promise that.
  return {reader.u16(), reader.u16(), reader.u16(), reader.u16()};
}

}  // namespace tovk

BXAtom PDSysFontGetName(PDSysFont font) {
  return edge([&] { return checked(font).name; });
}

// The pointer is borrowed from the record, and is null if the font has no readable program.
void* PDSysFontGetGVFont(PDSysFont font) {
  return edge([&]() -> void* { return checked(font).gvFont.get(); });
}
