#include "printing/fonts/resident_fonts.h"

#include "fonts/encodings/tables.h"
#include "fonts/records/font.h"
#include "fonts/records/standard_fonts.h"

namespace tovk {
namespace {

enum EncodingAnswer { libraryChooses, keepsOwnEncoding, translatesCodes };
enum EncodingCode { fromTranslations = -2, fromNames = -1 };

/* As Differences has them. */
void writeNames(PSOutput& out, const char* const* names) {
  constexpr int namesPerLine = 6;
  for (int code = 0, next = -1, count = 0; code < 256; ++code) {
    const char* name = names[code];
    if (!name) continue;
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

/* Writes the items of `TZ`, and returns its code. */
int writeEncodingItems(PSOutput& out, PDFont font, int answer) {
  if (answer == translatesCodes) {
    writeTranslations(out, font);
    return fromTranslations;
  }
  if (answer == keepsOwnEncoding) return fromNames;
  const StandardFont* standard = findStandardFont(font->name());
  const bool isLatinStandard = standard && standard->isLatin();
  if (!isLatinStandard && font->encodingIndex == static_cast<int>(NamedEncoding::macRoman)) return 0;
  if (!isLatinStandard && font->encodingIndex == static_cast<int>(NamedEncoding::winAnsi)) return 1;
  const char* const* names = PDFontAcquireEncodingArray(font);
  auto release = onExit([&] { PDFontEncodingArrayRelease(names); });
  if (!names) return fromNames;
  GlyphNameTable all = {};
  for (size_t code = 0; code < all.size(); ++code) {
    const bool hasUsualName = !names[code] && code >= ' ' && code <= '~';
    all[code] = hasUsualName ? glyphNamesOf(NamedEncoding::winAnsi)[code] : names[code];
  }
  writeNames(out, all.data());
  return fromNames;
}

/* The name without a suffix such as ",Bold", and whether that asked for bold. */
std::pair<std::string_view, bool> withoutStyle(std::string_view name) {
  const size_t suffix = std::min(name.find(",Bold"), name.find(",Italic"));
  return {name.substr(0, suffix), name.find(",Bold") != std::string_view::npos};
}

void writeSimpleEncoding(PrintJob& job, PDFont font) {
  PSOutput& out = job.out;
  const int answer = job.client.encodingQueryProc ? job.client.encodingQueryProc(font, &job.client)
                                                  : int16_t{libraryChooses};
  const auto [name, isBold] = withoutStyle(PSFontPostScriptName(font));
  out.print("[");
  const int code = writeEncodingItems(out, font, answer);
  out.print("\n");
  PSWriteRefName(out, font->fontDict);
  out.print("%N%d TZ\n", name, code);
  if (!isBold) return;
  PSWriteRefName(out, font->fontDict);
  out.print("dup MakeBold\n");
}

void writeCompositeSetup(PrintJob& job, PDFont font) {
  constexpr uint32_t serifFlag = 0x2;
  PSOutput& out = job.out;
  PDFontRec& descendant = font->glyphFont();
  PSWriteRefName(out, font->fontDict);
  out.print("%S %N[ %S ]\n", PSFontPostScriptName(font), PDFontGetEncodingNameAtom(font),
            withoutStyle(PSFontPostScriptName(&descendant)).first);
  job.params.noFontSubstitution ? out.print("/NoSubstitution ") : out.print("%N", descendant.cidSystemInfo);
  out.print("[ /%s ] %d TZzero\n", descendant.descriptorFlags & serifFlag ? "Serif" : "SansSerif",
            font->wMode);
}

}  // namespace

std::string_view PSFontPostScriptName(PDFont font) {
  constexpr size_t longestName = 100;
  return withoutSubsetTag(font->name()).substr(0, longestName);
}

bool canBeResident(PDFont font) { return !font->isType0() || !PDFontHasEmbeddedCMap(font); }

void PSEmitFontEncoding(PrintJob& job, PDFont font) {
  PrintClientRec& client = job.client;
  if (!client.encodingBeginProc || client.encodingBeginProc(job.stm(), font, &client))
    font->isType0() ? writeCompositeSetup(job, font) : writeSimpleEncoding(job, font);
  if (client.encodingEndProc) client.encodingEndProc(job.stm(), font, &client);
}

void writeEncodingList(PSOutput& out, bool winAnsi) {
  writeNames(out, glyphNamesOf(winAnsi ? NamedEncoding::winAnsi : NamedEncoding::macRoman).data());
}

}  // namespace tovk
