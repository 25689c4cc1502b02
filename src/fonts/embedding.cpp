/*
 * Produces the font program to embed, choosing the route by what the font offers. TrueType and CFF
 * programs are subset in their own format, and any other font is redrawn from its outlines as a
 * new CFF font. The list of wanted glyphs is completed first, and it must be sorted because the
 * cmap code searches it by bisection. Apart from that, the font layer receives callbacks through
 * which it finds CMaps and makes PostScript font generators.
 */
#include "fonts/embedding.h"

#include <cmath>
#include <numeric>

#include "fonts/cff/merge.h"
#include "fonts/cff/writer.h"
#include "fonts/cmaps/named.h"
#include "fonts/postscript/generator.h"
#include "fonts/sfnt/cmap_table.h"
#include "fonts/sfnt/truetype.h"
#include "platform/fonts/interfaces.h"
#include "platform/fonts/sfnt_ids.h"

namespace tovk {
namespace {

// Presents a PDCMap through the interface of the font layer. It shares ownership, so the CMap
// lives at least as long as this object.
class NamedCMap : public gv::CMap {
 public:
  explicit NamedCMap(std::shared_ptr<const PDCMap> cmap) : cmap_(std::move(cmap)) {}

  Code next(std::string_view text) const override {
    CMapCode code;
    const size_t before = text.size();
    // `text` is a local copy that the decoder shortens, so the difference in size is the length of
    // the code. An empty Code reports that nothing was decoded.
    if (!CMapDecodeNext(*cmap_, text, code)) return {};
    return {code.value, code.kind == CMapKind::text ? code.size : uint8_t{0}, code.font,
            before - text.size()};
  }
  std::string GetName() const override { return std::string(cmap_->name); }
  gv::CharacterCollection GetROS() const override {
    return {std::string(cmap_->registry), std::string(cmap_->ordering), cmap_->supplement};
  }
  bool GetWritingDirection() const override { return cmap_->vertical; }

 private:
  std::shared_ptr<const PDCMap> cmap_;
};

gv::CMapRef findCMap(std::string_view name) {
  std::shared_ptr<const PDCMap> cmap;
  // A damaged CMap is reported to the font layer like an unknown one, as an empty reference.
  unlessDamaged([&] { cmap = PDCMapAcquireByName(name); });
  return cmap ? gv::CMapRef(TAVMake<NamedCMap>(std::move(cmap))) : gv::CMapRef();
}

/* Returns the cmap table for a subset. It is empty for a CIDFont. For a simple text font it holds the used
 * characters, always in a Windows subtable: many viewers read no other Unicode subtable. Returns nullopt for
 * a symbol font, meaning that the original table is kept. */
std::optional<Vector<uint8_t>> cmapOfSubset(const gv::Font& font, bool cidKeyed,
                                            const Vector<uint16_t>& glyphs) {
  using namespace sfnt;
  // An empty table and nullopt differ: the first replaces the font's own table, the second keeps
  // it.
  if (cidKeyed) return Vector<uint8_t>();
  if (!GVFontHasUnicodeCmap(font) || GVFontHasCmap(font, windows, windowsSymbol) ||
      !font.UsesStandardEncoding())
    return std::nullopt;
  CmapTable cmap = {.windowsEncoding = windowsUnicode};
  // Stops before 0xFFFF, since a 16-bit counter could not pass that value to end the loop. It is
  // no character in Unicode anyway.
  for (uint16_t character = 0; character < UINT16_MAX; ++character) {
    const auto glyph = static_cast<uint16_t>(font.glyphOfCharacter(character));
    if (glyph != 0 && std::binary_search(glyphs.begin(), glyphs.end(), glyph))
      cmap.windows[character] = glyph;
  }
  return writeCmap(cmap);
}

/* Makes a CFF font of any font's outlines, at 1000 units to the em and without hints. */
Vector<uint8_t> convertOutlines(gv::Font& font, bool cidKeyed, const Vector<uint16_t>& glyphs,
                                std::string_view name) {
  FontTopDict top;
  top.name = name.empty() ? String(font.GetFontName()) : String(name);
  top.FDArray.resize(1);
  top.FDArray[0].FontName = top.name;
  top.Registry = "Adobe";
  top.Ordering = "Identity";
  const gv::Rect box = font.GetFontBBox();
  // The y axis changes direction, so y1 gives the lower edge: y0 = -0.75 and y1 = 0.25 become a
  // box from -250 to 750. Rounding outward keeps the outlines inside.
  top.FontBBox = {std::floor(box.x0 * 1000), std::floor(box.y1 * -1000), std::ceil(box.x1 * 1000),
                  std::ceil(box.y0 * -1000)};
  top.ItalicAngle = font.GetFontDesc().italicAngle;
  // A glyph can stand at more than one code, so each name collects a list.
  Map<std::string, Vector<uint8_t>> codesOfNames; /* the built-in encoding */
  for (int code = 0; code <= UINT8_MAX; ++code)
    if (const std::string glyphName = font.GetNthDefaultT1EncGlyphName(static_cast<uint8_t>(code));
        !glyphName.empty())
      codesOfNames[glyphName].push_back(static_cast<uint8_t>(code));
  Set<std::string> names;
  CffWrite writer(cidKeyed);
  writer.CffWriteMergeFDs(top.FDArray);
  for (uint16_t number : glyphs) {
    // Needed because the list holds all 65536 numbers when the whole font is written.
    if (!font.hasGlyph(number)) continue;
    const std::string glyphName = font.glyphName(number);
    // Glyphs of a font that is not CID-keyed are told apart by name. The first glyph with a name
    // is kept, which is the one with the lowest number in a sorted list.
    if (!cidKeyed && !names.insert(glyphName).second) continue; /* skip duplicate glyph names */
    FontGlyphInfo info;
    info.CID = number;
    info.name = glyphName;
    info.codes = codesOfNames[glyphName];
    writer.Begin(info);
    writer.Width(std::round(font.width(number) * 1000));
    graphics::Path path;
    font.outline(number, path);
    const gv::Point* p = path.points.data();
    // Points are stored apart from the steps, and every call uses up one. A move or line must take
    // exactly one and a curve three, or all later points shift.
    auto next = [&] {
      const gv::Point point = *p++;
      return GlyphPoint{std::round(point.x * 1000), std::round(point.y * -1000)};
    };
    for (graphics::Path::Step step : path.steps) {
      if (step == graphics::Path::move) writer.Move(next());
      if (step == graphics::Path::line) writer.Line(next());
      if (step != graphics::Path::curve) continue;
      // The order of these calls matters. Declarators are evaluated from left to right, but the
      // arguments of a call are not, so a and b must be fetched before the call.
      const GlyphPoint a = next(), b = next();
      writer.Curve(a, b, next());
    }
    writer.End();
  }
  return writer.Write(std::move(top));
}

}  // namespace

std::optional<Vector<uint8_t>> missingWindowsCmap(const gv::Font& font, const Vector<uint16_t>& glyphs) {
  if (GVFontHasCmap(font, sfnt::windows, sfnt::windowsUnicode)) return std::nullopt;
  return cmapOfSubset(font, false, glyphs);
}

void serveFontLayer() {
  gv::GVSetCMapFinder(findCMap);
  TAVRegisterProcs(GVPSFontGeneratorInterface{.NewPSFontGenerator = NewPSFontGenerator});
}
// Undoes serveFontLayer in reverse order.
void leaveFontLayer() {
  TAVUnregister<GVPSFontGeneratorInterface>();
  gv::GVSetCMapFinder(nullptr);
}

Vector<uint8_t> GVFontDictStreamForPDF(gv::Font& font, bool cidKeyed, const Vector<uint16_t>& glyphs,
                                       std::string_view subsetName) {
  // Comes first, so a font that does not permit embedding is refused before its program is
  // touched.
  requireFont(font.GetPermissions() & gv::mayBeEmbedded);
  Vector<uint16_t> wanted = glyphs;
  if (subsetName.empty()) {
    wanted.resize(0x10000); /* all possible IDs, since a CID can exceed the number of glyphs */
    // 65536 entries starting at 0 end exactly at 0xFFFF, so no number occurs twice.
    std::iota(wanted.begin(), wanted.end(), uint16_t{0});
  } else if (wanted.empty() || wanted[0] != 0) {
    // Glyph 0 is .notdef, which a font program must contain. Inserting it at the front keeps the
    // list sorted.
    wanted.insert(wanted.begin(), 0);
  }
  const ByteSpan program = font.program();
  const auto number = static_cast<uint32_t>(font.programIndex());
  if (!program.empty() && font.GetFontTechnology() == gv::technologyTrueType) {
    // Stays nullopt for a complete CID-keyed font, which keeps the table it has.
    std::optional<Vector<uint8_t>> cmap;
    if (!subsetName.empty())
      cmap = cmapOfSubset(font, cidKeyed, wanted);
    else if (!cidKeyed)
      cmap = missingWindowsCmap(font, wanted);
    return TrueTypeSubset(SfntReadStartFont(program, number), wanted, cmap);
  }
  if (!program.empty() && font.IsCFF())
    return CffSubset(*CffReadStartFont(program, number), wanted, cidKeyed, subsetName);
  // Reached by fonts without a program and by formats other than TrueType and CFF. A font of CID
  // technology is written CID-keyed even if the caller did not ask for it.
  return convertOutlines(font, cidKeyed || font.GetFontTechnology() == gv::technologyCID, wanted, subsetName);
}

}  // namespace tovk
