/*
 * Adds a standard font to a form's resources by looking its name up in a fixed table and building
 * a Type1 dictionary without a font program. Text fonts share one indirect Encoding where
 * possible: it is taken from a standard font that is already there, and built only if none has
 * one. Symbolic fonts get no Encoding and keep their built-in one.
 */
#include "editing/forms/default_fonts.h"

#include <algorithm>

#include "editing/containers.h"
#include "fonts/encodings/tables.h"
#include "objects/entries.h"
#include "support/atoms.h"

namespace tovk {
namespace {

struct DefaultFont {
  const char* resourceName;
  const char* baseFont;
  bool isSymbolic = false;
};

constexpr DefaultFont defaultFonts[] = {{"Helv", "Helvetica"},         {"HeBo", "Helvetica-Bold"},
                                        {"HeOb", "Helvetica-Oblique"}, {"HeBO", "Helvetica-BoldOblique"},
                                        {"Cour", "Courier"},           {"CoBo", "Courier-Bold"},
                                        {"CoOb", "Courier-Oblique"},   {"CoBO", "Courier-BoldOblique"},
                                        {"TiRo", "Times-Roman"},       {"TiBo", "Times-Bold"},
                                        {"TiIt", "Times-Italic"},      {"TiBI", "Times-BoldItalic"},
                                        {"Symb", "Symbol", true},      {"ZaDb", "ZapfDingbats", true}};

/* Returns a new Encoding dictionary for PDFDocEncoding. Differences lists every code that differs in any
 * base encoding a reader might assume. */
KelObj newDefaultEncoding(KelDoc doc) {
  struct Codes {
    int32_t first, last;
  };
  // In Differences a number starts a run and the names after it take consecutive codes, so 24
  // followed by eight names covers 24 to 31.
  constexpr Codes listed[] = {{24, 31},   {39, 39},   {96, 96},   {128, 158}, {164, 164}, {166, 166},
                              {168, 170}, {172, 181}, {183, 186}, {188, 190}, {192, 255}};
  const KelObj encoding = KelNewDict(doc, true, 0);
  putName(encoding, atoms::Type, atoms::Encoding);
  const KelObj differences = ensureArray(encoding, atoms::Differences);
  for (const Codes& codes : listed) {
    append(differences, KelNewInteger(doc, false, codes.first));
    for (int32_t code = codes.first; code <= codes.last; ++code) {
      const char* name = glyphNamesOf(NamedEncoding::pdfDoc)[static_cast<size_t>(code)];
      // A code without a name still needs an entry, since leaving it out would shift the rest of
      // its run down by one code.
      append(differences, KelNewName(doc, false, atomFromText(name && *name ? name : ".notdef")));
    }
  }
  return encoding;
}

/* Returns the indirect Encoding of a standard text font already in `fonts`, else a new one. */
KelObj defaultEncodingFor(KelObj fonts) {
  for (const DefaultFont& font : defaultFonts) {
    const KelObj encoding = dictOf(KelDictGetKeyString(fonts, font.resourceName), atoms::Encoding);
    // A direct Encoding belongs to its font dictionary, so another font cannot refer to it.
    if (!font.isSymbolic && encoding.indirect) return encoding;
  }
  return newDefaultEncoding(KelObjGetDoc(fonts));
}

void addFont(KelObj fonts, const DefaultFont& standard) {
  if (KelDictKnownKeyString(fonts, standard.resourceName)) return;
  const KelObj font = KelNewDict(KelObjGetDoc(fonts), true, 0);
  putName(font, atoms::Type, atoms::Font);
  putName(font, atoms::Subtype, atoms::Type1);
  putName(font, atoms::Name, atomFromText(standard.resourceName));
  putName(font, atoms::BaseFont, atomFromText(standard.baseFont));
  if (!standard.isSymbolic) KelDictPut(font, atoms::Encoding, defaultEncodingFor(fonts));
  KelDictPutKeyString(fonts, standard.resourceName, font);
}

}  // namespace

void addDefaultFont(KelObj form, std::string_view resourceName) {
  // Case matters here: HeBo is bold and HeBO is bold oblique. An unknown name gives the end of the
  // table.
  const auto named = [](std::string_view name) {
    return std::ranges::find_if(defaultFonts,
                                [&](const DefaultFont& font) { return name == font.resourceName; });
  };
  const DefaultFont* const standard = named(resourceName);
  if (standard == std::end(defaultFonts)) return;
  const KelObj resources = ensureDict(form, atoms::DR);
  // Has to be read before the next line creates the dictionary.
  const bool hadFonts = isDict(KelDictGet(resources, atoms::Font));
  const KelObj fonts = ensureDict(resources, atoms::Font);
  addFont(fonts, *standard);
  // If ZaDb itself was asked for, this second call finds it present and does nothing.
  if (!hadFonts) addFont(fonts, *named("ZaDb"));
}

}  // namespace tovk
