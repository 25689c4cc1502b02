#include "printing/fonts/font_setup.h"

#include <cstring>

#include "fonts/encodings/encoding_record.h"
#include "fonts/records/standard_fonts.h"
#include "objects/type_tests.h"
#include "printing/fonts/download_context.h"
#include "printing/fonts/font_names.h"
#include "printing/job/global_vm.h"

namespace tovk {
namespace {

/* The last operand of the procset's re-encoding procedure `TZ`: says where the encoding comes from. */
enum EncodingCode { fromTranslations = -2, fromNames = -1, macRomanCode = 0, winAnsiCode = 1 };

/* Writes the glyph names in the form of a Differences array. Null names are left out. */
void writeNames(PSOutput& out, const GlyphNameTable& names) {
  constexpr int namesPerLine = 6;
  constexpr size_t longestName = 127;
  for (int code = 0, next = -1, count = 0; code < 256; ++code) {
    const char* name = names[static_cast<size_t>(code)];
    if (!name || std::strlen(name) > longestName) continue;
    if (std::exchange(next, code + 1) != code) out.print(" %d ", code);
    out.print(++count % namesPerLine ? "%N" : "%N\n", name);
  }
}

void writeTranslations(PSOutput& out, PDFont font) {
  constexpr int codesPerLine = 18;
  const uint16_t* table = PDFontAcquireXlateTable(font);
  auto release = onExit([&] { PDFontXlateTableRelease(table); });
  for (int code = 0; code < 256; ++code)
    out.print((code + 1) % codesPerLine ? "%d " : "%d\n", table ? table[code] & 0xFF : code);
}

void writeDownloadedNames(PSOutput& out, PDRealizedFont& realized, DownloadedFont& downloaded) {
  GlyphNameTable names = {};
  for (uint16_t code = 0; code < 256; ++code) {
    const uint32_t glyph = realized.glyphOf({.code = code, .cid = code});
    if (glyph != noGlyph && glyph != 0) names[code] = downloaded.glyphName(glyph).c_str();
  }
  writeNames(out, names);
}

/* Writes the glyph names of the PDF font's encoding. `standard` is the standard font that the printer uses,
 * or null. Unnamed codes become "space" in a Latin standard font; in other fonts they keep the built-in
 * glyph. So do codes of Symbol and ZapfDingbats whose glyph names those fonts lack, as in rendering: many
 * documents give these fonts a Latin encoding. */
void writeDocumentNames(PSOutput& out, PDFont font, const StandardFont* standard) {
  const PDFontEncodingArray encoding(font, true);
  if (encoding.empty()) return;
  GlyphNameTable names = {};
  for (size_t code = 0; code < names.size(); ++code) {
    const char* given = encoding.GetName(static_cast<uint8_t>(code));
    const bool isMissing = !given || std::strcmp(given, ".notdef") == 0;
    if (standard && standard->isLatin())
      names[code] = isMissing ? "space" : given;
    else if (!standard || (given && PDBase14WidthByName(*standard, given)))
      names[code] = given;
  }
  writeNames(out, names);
}

/* For a resident or client-supplied font, which the printer knows as `printerName`: writes the encoding
 * operands of `TZ`, and returns its last operand. */
EncodingCode writeResidentEncoding(PrintJob& job, PDFont font, std::string_view printerName) {
  const int answer = job.client.encodingQueryProc ? job.client.encodingQueryProc(font, &job.client) : 0;
  if (answer == kPDFontKeepOwnEncoding) return fromNames;
  if (answer == kPDFontTranslateCodes) {
    writeTranslations(job.out, font);
    return fromTranslations;
  }
  if (isNull(entryOf(font->fontDict, atoms::Encoding))) return fromNames;
  const StandardFont* standard = PDFontCheckEmbedded(font) ? nullptr : findStandardFont(printerName);
  if (standard && standard->isLatin() && standard->name != font->name()) standard = nullptr;
  if (!standard && font->encodingIndex == static_cast<int>(NamedEncoding::macRoman)) return macRomanCode;
  if (!standard && font->encodingIndex == static_cast<int>(NamedEncoding::winAnsi)) return winAnsiCode;
  writeDocumentNames(job.out, font, standard);
  return fromNames;
}

/* Synthesizes bold with `MakeBold`. Italic is synthesized through the font matrix instead. */
void PSFontStyleProc(PSOutput& out, const String& name, uint8_t style) {
  if (style == kFontBold || style == (kFontBold | kFontItalic)) out.print("/%s /%s MakeBold\n", name, name);
}

const char* copyOperator(const PrintJob& job) { return job.params.useGlobalVM ? "TZG" : "TZ"; }

void writeSimpleEncoding(PrintJob& job, PDFont font) {
  PSOutput& out = job.out;
  const String name = fontResourceName(font);
  if (font->isType3()) return out.print("[/%s/%s %d TZ\n", name, name, static_cast<int>(fromNames));
  out.write("[");
  if (const DownloadEntry* entry = PDFontDownloadContextGet(job.client.fontDownloadContext, font)) {
    DownloadedFont& downloaded = *entry->fontOf(0);
    writeDownloadedNames(out, *font->realized, downloaded);
    return out.print("\n/%s%N%d %s\n", name, downloaded.name(), static_cast<int>(fromNames),
                     copyOperator(job));
  }
  const ResidentName resident = printerNameOf(job, font);
  const int code = writeResidentEncoding(job, font, resident.name);
  out.print("\n/%s%N%d TZ\n", name, resident.name, code);
  PSFontStyleProc(out, name, resident.style);
}

/* Writes the call of the procset's `TZzero`, which builds a Type 0 font from a CMap and a CIDFont, for one
 * of the PostScript fonts ("components") that represent `font`. Names that are null in `component` come
 * from the PDF font. */
void writeCompositeSetup(PrintJob& job, PDFont font, size_t index, const PDFontPSComponent& component) {
  constexpr const char* classes[] = {"Serif", "SansSerif", "RoundSansSerif"};
  PSOutput& out = job.out;
  const String name = fontResourceName(font, index);
  const ResidentName own = residentNameOf(font), descendant = residentNameOf(&font->glyphFont());
  const String fontName = component.fontName ? component.fontName : own.name;
  const String cmapName =
      component.cmapName ? component.cmapName : PDFontNameEscape(atomText(PDFontGetEncodingNameAtom(font)));
  out.print("%%PDF_BeginEncoding: %s %C\n", name, fontName);
  out.print("/%s %S %N[ %S ]\n ", name, fontName, cmapName,
            component.baseName ? component.baseName : descendant.name);
  out.print("%N", job.params.noFontSubstitution
                      ? String("NoSubstitution")
                      : PDFontNameEscape(atomText(font->glyphFont().cidSystemInfo)));
  const auto kind = static_cast<size_t>(component.characterClass);
  out.print("[ /%s ] %d TZzero\n", classes[kind < std::size(classes) ? kind : 0], font->wMode);
  PSFontStyleProc(out, name, component.fontName ? component.style : descendant.style);
}

void writeCompositeEncoding(PrintJob& job, PDFont font) {
  const BXAtom encoding = PDFontGetEncodingNameAtom(font);
  const bool hasComments = job.params.emitDSC && encoding != atoms::empty;
  const std::span<PDFontPSComponent> components = componentsOf(job.client, font);
  if (hasComments) job.out.print("%%%%BeginResource: encoding\n%% %W\n", encoding);
  if (components.empty()) writeCompositeSetup(job, font, 0, {});
  for (size_t i = 0; i < components.size(); ++i)
    if (components[i].fontName && !(components[i].flags & kPDFontPSSimpleComponent))
      writeCompositeSetup(job, font, i, components[i]);
  if (hasComments) job.out.print("%%%%EndResource\n");
}

}  // namespace

ResidentName printerNameOf(PrintJob& job, PDFont font) {
  const bool isAlias = job.params.fontPolicyBase13 == kPDSendNever && job.fonts.isSupplied(font) &&
                       PSRealizedNameIsBase13(font);
  return isAlias ? ResidentName{String(font->realized->font->GetFontName())} : residentNameOf(font);
}

void PSEmitFontEncoding(PrintJob& job, PDFont font) {
  PrintClientRec& client = job.client;
  if (!client.encodingBeginProc || client.encodingBeginProc(job.stm(), font, &client)) {
    if (font->isType0()) {
      writeCompositeEncoding(job, font);
    } else {
      writeSimpleEncoding(job, font);
    }
  }
  if (client.encodingEndProc) client.encodingEndProc(job.stm(), font, &client);
}

void writeSimpleComponent(PrintJob& job, PDFont font, size_t index, const PDFontPSComponent& component) {
  job.out.print("[ /%s%N%d %s\n", fontResourceName(font, index), component.fontName,
                static_cast<int>(fromNames), copyOperator(job));
}

std::span<PDFontPSComponent> componentsOf(PrintClientRec& client, PDFont font) {
  PDFontPSComponentList list = {};
  if (font->isType0()) client.componentFontListProc(font, &list, &client);
  if (!list.components || list.count <= 0) return {};
  return {list.components, static_cast<size_t>(list.count)};
}

void writeEncodingList(PSOutput& out, bool winAnsi) {
  writeNames(out, glyphNamesOf(winAnsi ? NamedEncoding::winAnsi : NamedEncoding::macRoman));
}

}  // namespace tovk
