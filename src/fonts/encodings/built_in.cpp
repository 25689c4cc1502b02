/* Builds the encoding records of the six encodings from NamedEncoding::macRoman to latin1. Their `toHost`
 * tables convert to Windows code page 1252; a "host code" is a code of that code page. */
#include "fonts/encodings/encoding_record.h"
#include "support/strings.h"

namespace tovk {
namespace {

constexpr int builtInCount = static_cast<int>(NamedEncoding::latin1) + 1;

bool isPrintableASCII(int code) { return code >= ' ' && code <= '~'; }

/* Returns the glyph name of `code` for the table that clients get. That table has null for most of
 * printable ASCII, and for codes that have one name in both MacExpertEncoding and the Expert encoding. */
const char* listedName(NamedEncoding encoding, uint8_t code) {
  const char* name = glyphNamesOf(encoding)[code];
  if (encoding == NamedEncoding::latin1) return name;
  if (encoding == NamedEncoding::macExpert) {
    if (viewOf(name) == viewOf(glyphNamesOf(NamedEncoding::expert)[code])) return nullptr;
    return name ? name : ".notdef";
  }
  if (isPrintableASCII(code)) return code == '\'' || code == '`' ? name : nullptr;
  /* The encoding itself lacks these two. */
  if (encoding == NamedEncoding::winAnsi && code == 1) return "dotlessi";
  if (encoding == NamedEncoding::winAnsi && code == 2) return "caron";
  return name || code < ' ' ? name : ".notdef";
}

/* Returns the code of a glyph name in `target`. Without a name, printable ASCII codes stay as they are. */
uint16_t codeIn(NamedEncoding target, const char* name, uint8_t code) {
  if (!name) return code == '\r' || isPrintableASCII(code) ? uint16_t{code} : uint16_t{kPDUnmappedCode};
  const std::optional<uint8_t> found = PDGlyphListLookup(target, name);
  return found ? uint16_t{*found} : uint16_t{kPDUnmappedCode};
}

/* Returns the host code of the plain letter or digit that resembles an expert glyph: Aacutesmall gives
 * aacute, asuperior gives A. */
uint16_t hostCodeOfExpertGlyph(const char* glyph, uint8_t code) {
  if (!glyph) return kPDUnmappedCode;
  std::string_view name = glyph;
  if (const auto same = PDGlyphListLookup(NamedEncoding::winAnsi, name)) return *same;
  for (std::string_view suffix : {"small", "oldstyle", "superior", "inferior"}) {
    if (!name.ends_with(suffix)) continue;
    name.remove_suffix(suffix.size());
    char stem[32];
    for (size_t i = 0; i < name.size(); ++i) stem[i] = static_cast<char>(BXtolower(name[i]));
    if (name.size() == 1 && suffix == "superior") return static_cast<uint16_t>(toUpper(name[0]));
    return PDGlyphListLookup(NamedEncoding::winAnsi, {stem, name.size()}).value_or(code);
  }
  return code;
}

void fill(PDFontEncodingRec& record, NamedEncoding encoding) {
  record.baseIndex = static_cast<int32_t>(encoding);
  for (int i = 0; i < 256; ++i) {
    const auto code = static_cast<uint8_t>(i);
    const char* name = listedName(encoding, code);
    record.glyphNames[code] = name;
    if (encoding == NamedEncoding::macExpert) {
      record.toHost[code] = hostCodeOfExpertGlyph(glyphNamesOf(encoding)[code], code);
      record.toPDFDoc[code] = code;
    } else if (encoding == NamedEncoding::pdfDoc) {
      record.toPDFDoc[code] = glyphNamesOf(encoding)[code] || code == '\r' ? i : kPDUnmappedCode;
      record.toHost[code] = record.toPDFDoc[code];
    } else {
      record.toHost[code] = codeIn(NamedEncoding::winAnsi, name, code);
      record.toPDFDoc[code] = codeIn(NamedEncoding::pdfDoc, name, code);
    }
  }
}

/* Fills the records, which all threads share, and returns the first. */
const PDFontEncodingRec* PDFontBuiltInEncodingsInit() {
  auto* records = new PDFontEncodingRec[builtInCount];
  for (int i = 0; i < builtInCount; ++i) fill(records[i], static_cast<NamedEncoding>(i));
  return records;
}

}  // namespace

const PDFontEncodingRec& builtInEncodingRec(NamedEncoding encoding) {
  static const PDFontEncodingRec* const records = PDFontBuiltInEncodingsInit();
  return records[static_cast<int>(encoding)];
}

const char* const* PDAcquireBuiltInEncodingArray(int32_t index) {
  if (index < 0 || index >= builtInCount) return nullptr;
  return builtInEncodingRec(static_cast<NamedEncoding>(index)).glyphNames.data();
}

const char* const* PDAcquireLatin1EncodingArray() {
  return builtInEncodingRec(NamedEncoding::latin1).glyphNames.data();
}

}  // namespace tovk

const char* const* PDGetPDFDocEncoding() { return tovk::PDAcquireBuiltInEncodingArray(kPDDocEncoding); }
