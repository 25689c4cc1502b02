#include "fonts/temporary/temporary_fonts.h"

#include <algorithm>

#include "document/document.h"
#include "fonts/encodings/encoding_record.h"
#include "fonts/font_programs.h"
#include "fonts/realization/state.h"
#include "fonts/sfnt/builder.h"
#include "frame/bindings/gv.h"
#include "objects/type_tests.h"
#include "platform/fonts/sfnt_ids.h"
#include "support/strings.h"

namespace tovk {
namespace {

constexpr double unitsPerEm = 1000;

/* Returns the code that `code` gets in a font made by WinTempFontBuild. Codes above 32 are mirrored (33
 * becomes 255), so that no software on the way to the printer interprets them as letters. */
uint8_t reversedCode(uint8_t code) { return code > ' ' ? static_cast<uint8_t>(0x120 - code) : code; }

/* Whether a temporary font can stand in for `realized`. An installed TrueType font needs none. */
bool isEligible(const PDRealizedFont& realized) {
  const BXAtom subtype = realized.pdFont->subtype;
  const gv::Technology technology = realized.font->GetFontTechnology();
  const bool isDescribed = !realized.font->GetFontID().empty();
  if (isDescribed && subtype == atoms::TrueType) return technology == gv::technologyType1;
  if (isDescribed && subtype == atoms::MMType1) return technology == gv::technologyTrueType;
  return (subtype == atoms::Type1 || subtype == atoms::MMType1 || subtype == atoms::TrueType) &&
         (technology == gv::technologyType1 || technology == gv::technologyTrueType);
}

/* Returns the code of the "space" glyph. Code 32 of an installed font is always blank, so this raises
 * badFont if the PDFont has another glyph there. */
uint8_t findSpaceCode(const PDFontEncodingArray& names) {
  const std::string_view atSpace = viewOf(names.GetName(' '));
  require(atSpace.empty() || atSpace == "space" || atSpace == ".notdef", err::badFont);
  for (uint8_t code = 0; code < UINT8_MAX; ++code)
    if (viewOf(names.GetName(code)) == "space") return code;
  return ' ';
}

/* Adds the glyphs with which every TrueType font begins: .notdef, the null glyph, the tab and the space. */
void addFixedGlyphs(TtBuild& builder) {
  constexpr uint8_t nullGlyph = 1;
  TtBuildAddGlyph(builder, 1, 1280); /* .notdef */
  TtBuildAddGlyph(builder, 0, 0);
  for (uint8_t control : {8, 13, 29}) TtBuildMapCode(builder, control, nullGlyph);
  TtBuildAddGlyph(builder, '\t', 0);
  TtBuildAddGlyph(builder, ' ', 0);
}

/* Builds a TrueType program from the font's outlines. Raises badFont if all glyphs are empty, or if the
 * glyph of code 32 has an outline. */
Vector<uint8_t> WinTempFontBuild(PDRealizedFont& realized, std::string_view name) {
  constexpr size_t longestName = 64;
  const String family(name), source(realized.font->GetFullName().substr(0, longestName));
  TtBuild builder = {{.names = {"", family, "Regular", "This is a unique ID", family, "1.0", source, ""}}};
  addFixedGlyphs(builder);
  int drawn = 0;
  for (uint16_t code = ' '; code <= UINT8_MAX; ++code) {
    const uint32_t glyph = realized.glyphOf({.code = code, .cid = code});
    graphics::Path inEms, outline;
    if (glyph == noGlyph || glyph == 0 || !realized.font->outline(glyph, inEms)) continue;
    require(code != ' ' || inEms.empty(), err::badFont);
    outline.append(inEms, {unitsPerEm, 0, 0, -unitsPerEm});
    TtBuildAddGlyph(builder, reversedCode(static_cast<uint8_t>(code)),
                    realized.font->width(glyph) * unitsPerEm, outline);
    drawn += !outline.empty();
  }
  require(drawn > 0, err::badFont);
  if (drawn == 1) { /* some font readers refuse a font with a single outline, so add a dummy glyph */
    graphics::Path dot;
    dot.moveTo({});
    dot.lineTo({});
    TtBuildAddGlyph(builder, '\f', 0, dot);
  }
  return TtBuildFinish(builder);
}

std::unique_ptr<TemporaryFont> installProgram(PDRealizedFont& realized) {
  if (!realized.has(kRealizedEmbedded) || realized.pdFont->subtype != atoms::TrueType) return nullptr;
  auto font = std::make_unique<TemporaryFont>();
  font->encoding = realized.PDFontEncodingGet();
  const bool installed =
      WriteRenamedTrueTypeFile(realized.pdFont, font->file.name(), font->file.path().c_str()) &&
      font->file.WinTempFontInstallFile();
  return installed ? std::move(font) : nullptr;
}

std::unique_ptr<TemporaryFont> installBuiltFont(PDRealizedFont& realized, uint8_t spaceCode) {
  auto font = std::make_unique<TemporaryFont>();
  font->encoding = GVEncodingNewFromcmap(sfnt::windows, sfnt::windowsSymbol);
  font->built = true;
  font->spaceCode = spaceCode;
  font->file.write(WinTempFontBuild(realized, font->file.name()));
  return font->file.WinTempFontInstallFile() ? std::move(font) : nullptr;
}

void install(PDRealizedFont& realized, TemporaryFontKinds allowed) {
  if (!isEligible(realized)) return;
  const uint8_t spaceCode = findSpaceCode(PDFontEncodingArray(realized.pdFont, false));
  if (allowed.embeddedPrograms) realized.winFont = installProgram(realized);
  if (!realized.winFont && allowed.built) realized.winFont = installBuiltFont(realized, spaceCode);
  if (realized.winFont) temporaryFontFlagsOf(realized.pdFont->doc).used = true;
}

BXBool WinFontProcFaceName(PDFontClientProcs*, const gv::Font* font, char* buffer, int32_t size) {
  if (font->GetFontID().empty() || size <= 0) return false;
  LOGFONTA description;
  gv::setFaceName(description, font->GetFamilyName());
  BXstrnzcpy(buffer, description.lfFaceName, static_cast<size_t>(size));
  return true;
}

}  // namespace

uint8_t TemporaryFont::recode(uint8_t code) const {
  if (!built) return code;
  return code == spaceCode ? ' ' : reversedCode(code);
}

uint32_t TemporaryFont::glyphOf(uint8_t code) const {
  const char byte = static_cast<char>(recode(code));
  size_t length;
  return encoding ? encoding->glyph(*file.font(), {&byte, 1}, length) : 0;
}

const TemporaryFont* WinFontTempInstall(PDRealizedFont& realized, std::string_view text,
                                        TemporaryFontKinds allowed) {
  const auto isControl = [](char code) { return static_cast<uint8_t>(code) < ' '; };
  if ((!allowed.built && !allowed.embeddedPrograms) || text.empty() || std::ranges::any_of(text, isControl))
    return nullptr;
  if (!std::exchange(realized.winFontTried, true)) ignoreErrors([&] { install(realized, allowed); });
  const TemporaryFont* font = realized.winFont.get();
  if (!font || !(font->built ? allowed.built : allowed.embeddedPrograms)) return nullptr;
  realized.pdFont->tempFontCode = font->built;
  return font;
}

bool WriteRenamedTrueTypeFile(PDFont font, std::string_view name, const char* path) {
  const KelObj program = entryOf(PDFontGetFontDescriptor(font), atoms::FontFile2);
  if (!isStream(program)) return false;
  return WriteRenamedTrueTypeStream(*BXStmToIOStm(KelStreamOpenStm(program, KelStmModeDecoded), false), name,
                                    path);
}

TemporaryFontFlags& temporaryFontFlagsOf(PDDoc doc) {
  struct Part : DocumentPart, TemporaryFontFlags {};
  return documentPart<Part>(*doc);
}

BXBool PDDocGetUsedTempFonts(PDDoc doc) {
  return edge([&] { return BXBool{temporaryFontFlagsOf(&checked(doc)).used}; });
}

void PDDocRefreshTempFontState(PDDoc doc) {
  TemporaryFontFlags& flags = temporaryFontFlagsOf(doc);
  flags.removeFiles = !flags.used || WinTempFontMayDelete();
}

void PDFontStateSetActive(BXBool on) { realizationState().programsThroughFiles = on; }

PDFontClientProcs* PDWinFontProcsInit() {
  static PDFontClientProcs procs = {WinFontProcFaceName, nullptr};
  return &procs;
}

}  // namespace tovk
