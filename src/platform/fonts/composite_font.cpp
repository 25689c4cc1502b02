/*
 * Presents several fonts as one by packing two numbers into each glyph number: the component's
 * index in the upper 16 bits and the component's own glyph in the lower 16. Lookups by name or
 * character ask the components in turn, while a lookup by CID lets the CMap pick the component;
 * both then build the packed number. Metrics and outlines take it apart again, ask that component
 * and map the answer through its matrix. Values that describe the font as a whole come largely
 * from the first component.
 */
#include "platform/fonts/composite_font.h"

#include <algorithm>

#include "support/big_endian.h"

namespace tovk::gv {
namespace {

constexpr size_t mostComponents = 256; /* a CMap's font number is one byte */

// Any script other than the four CJK ones gets 1252. glyphIn dereferences the encoding made from
// this number without testing it, so each number here must be one that Encoding::fromCodePage
// knows.
int codePageOf(WritingScript script) {
  return script == scriptJapanese             ? 932
         : script == scriptTraditionalChinese ? 950
         : script == scriptKorean             ? 949
         : script == scriptSimplifiedChinese  ? 936
                                              : 1252;
}

/* Returns the character collection of a font that uses `cmap`. The Ordering of a CMap that selects
 * component fonts is just the CMap's name, so the real Ordering is derived from `script`. */
CharacterCollection collectionOf(const CMap& cmap, WritingScript script) {
  // The registry is kept, and CIDMeaning joins it to the ordering: "Adobe" and "Japan1" lead it to
  // the CMap Adobe-Japan1-UCS2. With any other script the CMap's own ordering stays.
  CharacterCollection collection = cmap.GetROS();
  if (script == scriptJapanese) collection.ordering = "Japan1";
  if (script == scriptTraditionalChinese) collection.ordering = "CNS1";
  if (script == scriptKorean) collection.ordering = "Korea1";
  if (script == scriptSimplifiedChinese) collection.ordering = "GB1";
  return collection;
}

/* Converts a component font's matrix, for which y grows upward, to the convention of Font, in which y
 * grows downward. */
Matrix downward(const Matrix& m) { return {m.a, -m.b, -m.c, m.d, m.e, -m.f}; }

// Glyph 5 of component 2 is 0x20005, and 0 means no glyph. Methods use components_[0] without a
// test, because makeCompositeFont refuses an empty list.
class CompositeFont : public Font {
 public:
  // The base class is initialized before the members, so GetWritingScript can already draw on
  // `values` when cids_ is computed. `cmap` must not be null, as it is dereferenced here.
  CompositeFont(const CMapRef& cmap, const ComponentFonts& components, const EncodingRef& encoding,
                FontValues values)
      : Font(std::move(values)),
        cmap_(cmap),
        cids_(collectionOf(*cmap, Font::GetWritingScript())),
        components_(components),
        encoding_(encoding) {}

  Technology GetFontTechnology() const override { return technologyComposite; }
  FontType GetFontType() const override { return typeComposite; }
  std::optional<CharacterCollection> GetROS() const override {
    return collectionOf(*cmap_, GetWritingScript());
  }
  uint32_t GetPermissions() const override {
    // Starts from the three permissions that a composite can have and removes each one that some
    // component withholds.
    uint32_t permissions = mayStandIn | mayBeEmbedded | isFree;
    for (const Component& component : components_) permissions &= component.font->GetPermissions();
    return permissions;
  }
  FontDesc GetFontDesc() const override {
    return values_.fontDesc.value_or(components_[0].font->GetFontDesc());
  }
  int GetWeightClass() const override { return components_[0].font->GetWeightClass(); }
  int GetStyle() const override { return components_[0].font->GetStyle(); }
  Rect GetFontBBox() const override {
    // The union starts from a real box, because an empty one at the origin would stretch the
    // result to include that point. Visiting component 0 again in the loop changes nothing.
    Rect all = downward(components_[0].matrix).map(components_[0].font->GetFontBBox());
    for (const Component& component : components_) {
      const Rect box = downward(component.matrix).map(component.font->GetFontBBox());
      all = {std::min(all.x0, box.x0), std::min(all.y0, box.y0), std::max(all.x1, box.x1),
             std::max(all.y1, box.y1)};
    }
    return all;
  }

  uint32_t GetNumGlyphs() const override { return components_[0].font->GetNumGlyphs(); }
  uint32_t glyphOfName(std::string_view name, bool ownNamesFirst) const override {
    return first([&](const Font& font) { return font.glyphOfName(name, ownNamesFirst); });
  }
  uint32_t glyphOfCharacter(char32_t character) const override {
    return first([&](const Font& font) { return font.glyphOfCharacter(character); });
  }
  // A platform and encoding pair does not tell which component's cmap is meant, so such lookups
  // find nothing.
  uint32_t glyphOfCode(uint16_t, uint16_t, uint32_t) const override { return 0; }
  uint32_t glyphOfCID(uint32_t cid) const override {
    // The CMap reads the CID as a two-byte code, high byte first: CID 0x0123 becomes 01 23. The
    // casts drop higher bits, so the test below rejects any CID above 0xFFFF.
    const char bytes[] = {static_cast<char>(cid >> 8), static_cast<char>(cid)};
    const CMap::Code code = cmap_->next({bytes, 2});
    if (cid > 0xFFFF || code.length == 0 || code.font >= components_.size()) return 0;
    const uint32_t glyph = glyphIn(components_[code.font], code);
    // A missing glyph must become a plain 0. With the index added, component 2 would give 0x20000,
    // which looks like a glyph that was found. A glyph above 0xFFFF would spill into the index.
    return glyph == 0 || glyph > 0xFFFF ? 0 : uint32_t{code.font} << 16 | glyph;
  }

  char32_t characterOfGlyph(uint32_t glyph) const override {
    return fontOf(glyph).characterOfGlyph(glyph & 0xFFFF);
  }
  std::string glyphName(uint32_t glyph) const override { return fontOf(glyph).glyphName(glyph & 0xFFFF); }
  double width(uint32_t glyph) const override {
    // Only the horizontal scale affects an advance width: 0.5 em with a = 0.9 gives 0.45.
    return fontOf(glyph).width(glyph & 0xFFFF) * componentOf(glyph).matrix.a;
  }
  Rect box(uint32_t glyph) const override {
    return downward(componentOf(glyph).matrix).map(fontOf(glyph).box(glyph & 0xFFFF));
  }
  Point verticalOrigin(uint32_t glyph) const override {
    return downward(componentOf(glyph).matrix).map(fontOf(glyph).verticalOrigin(glyph & 0xFFFF));
  }
  uint32_t verticalForm(uint32_t glyph) const override {
    return (glyph & 0xFFFF0000) | fontOf(glyph).verticalForm(glyph & 0xFFFF);
  }
  bool outline(uint32_t glyph, Path& out) override {
    // The outline is gathered separately so that the matrix applies to the new part alone, and so
    // that `out` stays as it was when the component fails.
    Path path;
    if (!componentOf(glyph).font->outline(glyph & 0xFFFF, path)) return false;
    out.append(path, downward(componentOf(glyph).matrix));
    return true;
  }

  std::span<const Component> components() const override { return components_; }
  EncodingRef ownEncoding() const override { return encoding_ ? encoding_ : Font::ownEncoding(); }

 protected:
  FontRef copied(FontValues values) const override {
    // cids_ is not passed on; the constructor derives it afresh, since the new values may name
    // another script.
    return TAVMake<CompositeFont>(cmap_, components_, encoding_, std::move(values));
  }

 private:
  // An index beyond the list falls back to component 0, so a stray glyph number cannot read past
  // the vector.
  const Component& componentOf(uint32_t glyph) const {
    return components_[glyph >> 16 < components_.size() ? glyph >> 16 : 0];
  }
  const Font& fontOf(uint32_t glyph) const { return *componentOf(glyph).font; }

  // A value without text, for a component without an encoding, is a CID. In the other cases the
  // value is turned back into bytes and read by the component's encoding or, failing that, by the
  // code page of the script. A script set on the composite takes precedence over the component's
  // own.
  uint32_t glyphIn(const Component& component, const CMap::Code& code) const {
    if (!component.encoding && code.textSize == 0) return cids_.glyph(*component.font, code.value);
    const WritingScript script =
        values_.writingScript ? GetWritingScript() : component.font->GetWritingScript();
    const EncodingRef encoding =
        component.encoding ? component.encoding : Encoding::fromCodePage(codePageOf(script));
    // A value that is not text has size 0 and is written as two bytes.
    const auto text = codeBytes<std::string>(code.value, code.textSize ? code.textSize : 2);
    size_t length;
    return encoding->glyph(*component.font, text, length);
  }

  // The order of the components is their priority: the first with a nonzero glyph wins.
  template <class Find>
  uint32_t first(Find find) const {
    for (size_t i = 0; i < components_.size(); ++i)
      if (const uint32_t glyph = find(*components_[i].font)) return static_cast<uint32_t>(i << 16) | glyph;
    return 0;
  }

  const CMapRef cmap_;
  const CIDMeaning cids_;
  const ComponentFonts components_;
  const EncodingRef encoding_;
};

}  // namespace

FontRef makeCompositeFont(const CMapRef& cmap, const ComponentFonts& components, const EncodingRef& encoding,
                          const FontValues& values) {
  // Nesting is refused because a nested composite's glyph numbers already use the upper 16 bits.
  // all_of is true for an empty list, hence the separate test for that below.
  const bool whole = std::all_of(components.begin(), components.end(), [](const Font::Component& component) {
    return component.font && component.font->GetFontTechnology() != technologyComposite;
  });
  if (!cmap || !whole || components.empty() || components.size() > mostComponents) return {};
  return TAVMake<CompositeFont>(cmap, components, encoding, values);
}

}  // namespace tovk::gv
