/*
 * Builds and caches the records that tell what a font's codes mean. PDFontAcquireEncodingRec
 * points a simple font with a predefined encoding at the shared record and has one built for other
 * fonts: from a CMap for Type 0, or from a base encoding plus Differences. The ToUnicode CMap gets
 * a second record through the same CMap path. Both are stored in the font on first use, and the
 * tables handed to clients point into the encoding record.
 */
#include "fonts/encodings/encoding_record.h"

#include <numeric>

#include "fonts/cmaps/named.h"
#include "fonts/codes/font_cmaps.h"
#include "fonts/encodings/differences.h"
#include "fonts/records/doc_resources.h"
#include "fonts/records/font_reader.h"
#include "fonts/records/problems.h"
#include "objects/type_tests.h"
#include "support/text/host_encodings.h"

namespace tovk {
namespace {

using RecordPointer = std::unique_ptr<PDFontEncodingRec>;

uint16_t codeOf(NamedEncoding encoding, std::string_view name) {
  const std::optional<uint8_t> code = PDGlyphListLookup(encoding, name);
  return code ? uint16_t{*code} : uint16_t{kPDUnmappedCode};
}

void PDFontApplyDifferences(KelObj differences, PDFontEncodingRec& record) {
  bool foreign = false, expert = false;
  for (const EncodingDifference& entry : readDifferences(differences)) {
    const std::string_view name = atomText(entry.name);
    record.glyphNames[entry.code] = name.data();
    record.toHost[entry.code] = codeOf(NamedEncoding::winAnsi, name);
    record.toPDFDoc[entry.code] = codeOf(NamedEncoding::pdfDoc, name);
    // Only glyphs that PDFDocEncoding lacks can change the character set, and .notdef does not
    // count as one. Asmall, for example, sets both flags and so gives kPDExpertCharSet.
    if (record.toPDFDoc[entry.code] != kPDUnmappedCode || name == ".notdef") continue;
    foreign = true;
    expert |= PDGlyphListLookup(NamedEncoding::expert, name).has_value();
  }
  if (foreign) record.charSet = expert ? kPDExpertCharSet : kPDUnknownCharSet;
}

RecordPointer PDFontEncodingRecBuildCustom(PDFont font) {
  auto record = std::make_unique<PDFontEncodingRec>();
  const KelObj encoding = entryOf(font->fontDict, atoms::Encoding);
  record->baseIndex = baseEncodingIndex(encoding, font->charSet);
  if (record->baseIndex == kPDBuiltInEncoding) {
    // Without a base encoding each code stands for itself, so 65 starts as 65 in both tables.
    std::iota(record->toHost.begin(), record->toHost.end(), 0);
    record->toPDFDoc = record->toHost;
  } else {
    const PDFontEncodingRec& base = builtInEncodingRec(static_cast<NamedEncoding>(record->baseIndex));
    // The tables are copied because Differences changes them, while the base record is shared by
    // all threads.
    record->glyphNames = base.glyphNames;
    record->toHost = base.toHost;
    record->toPDFDoc = base.toPDFDoc;
  }
  // Set before the Differences are applied, since these may replace it.
  record->charSet = font->charSet;
  PDFontApplyDifferences(entryOf(encoding, atoms::Differences), *record);
  /* Text in the Symbol font is converted to Symbol codes, not to WinAnsiEncoding. */
  if (font->name() == "Symbol") {
    // Runs after Differences to see the final names, and replaces the whole toHost table. A code
    // named alpha becomes 97, its Symbol code; a code without a name keeps its value.
    for (uint16_t code = 0; code < 256; ++code) {
      const char* name = record->glyphNames[code];
      record->toHost[code] = name ? codeOf(NamedEncoding::symbol, name) : code;
    }
  }
  return record;
}

template <class Load>
RecordPointer PDFontEncodingRecBuildFromCMap(PDFont font, BXAtom collection, Load load) {
  CMapRef cmap;
  const BXErrorCode error = unlessDamaged([&] { cmap = load(); });
  if (error == err::noCMap) reportMissingCMap(font);
  // A null CMap without an error code raises badCMap, so the lines below can rely on having one.
  require(cmap != nullptr, error ? error : err::badCMap);
  auto record = std::make_unique<PDFontEncodingRec>();
  record->reader = cmap;
  record->converter = PDTextConverterNewCMap(cmap, collection);
  /* The tables are for one-byte codes, and clients can ask for those of any font. */
  record->toHost.fill(kPDUnmappedCode);
  record->toPDFDoc.fill(kPDUnmappedCode);
  return record;
}

/* Returns the CMap of the font's Encoding entry. If the entry is missing, or cannot be meant as a CMap, the
 * codes for an embedded font program are taken for CIDs, as nearly all producers write them. */
CMapRef cmapOfType0Font(PDFont font) {
  const KelObj encoding = entryOf(font->fontDict, atoms::Encoding);
  const std::string_view name = atomText(PDFontGetEncodingNameAtom(font));
  // A name such as WinAnsiEncoding belongs to simple fonts, and an entry that is neither a name
  // nor a stream holds no CMap. Identity-H then replaces it for an embedded font only.
  const bool isNoCMap =
      isName(encoding) ? name == "Identity" || name.ends_with("Encoding") : !isStream(encoding);
  return isNoCMap && PDFontCheckEmbedded(font) ? PDCMapAcquireByName("Identity-H")
                                               : PDCMapFromKelObj(encoding);
}

RecordPointer PDFontEncodingRecBuild(PDFont font) {
  if (font->isType0())
    return PDFontEncodingRecBuildFromCMap(font, font->cidSystemInfo, [&] { return cmapOfType0Font(font); });
  // This record keeps its defaults, with tables of zeros. PDFontGetEncodingRec returns null for
  // such a font, so its callers do not read them.
  if (font->encodingIndex == kPDBuiltInEncoding) return std::make_unique<PDFontEncodingRec>();
  return PDFontEncodingRecBuildCustom(font);
}

/* Returns the member `table` of the font's encoding record, and keeps the record alive until the client
 * releases the table. Returns null for kPDBuiltInEncoding. */
template <class Entry>
const Entry* acquireTable(PDFont font, std::array<Entry, 256> PDFontEncodingRec::* table) {
  // This call must come first, as it sets the font->encodingRec that the hold below shares.
  const PDFontEncodingRec* record = PDFontGetEncodingRec(&checked(font));
  if (!record) return nullptr;
  const Entry* entries = (record->*table).data();
  holdForClient(entries, font->encodingRec);
  return entries;
}

bool isLatinEncoding(int32_t index) { return index != kPDBuiltInEncoding && index != kPDMacExpertEncoding; }

}  // namespace

// In the WinAnsiEncoding record the entry for 65 is null, so the name A comes from the full table
// of the base encoding.
const char* PDFontEncodingRec::glyphName(uint8_t code) const {
  if (glyphNames[code] || baseIndex == kPDBuiltInEncoding) return glyphNames[code];
  return glyphNamesOf(static_cast<NamedEncoding>(baseIndex))[code];
}

const PDFontEncodingRec& PDFontAcquireEncodingRec(PDFont font) {
  if (font->encodingRec) return *font->encodingRec;
  const bool named = !font->isType0() && font->encodingIndex != kPDBuiltInEncoding &&
                     font->encodingIndex < kPDFirstCustomEncoding;
  if (named) /* a static record: the shared_ptr does not own it */
    font->encodingRec = {std::shared_ptr<void>(),
                         &builtInEncodingRec(static_cast<NamedEncoding>(font->encodingIndex))};
  else
    font->encodingRec = PDFontEncodingRecBuild(font);
  return *font->encodingRec;
}

const PDFontEncodingRec* PDFontGetEncodingRec(PDFont font) {
  return font->encodingIndex == kPDBuiltInEncoding ? nullptr : &PDFontAcquireEncodingRec(font);
}

const PDFontEncodingRec& PDFontAcquireToUnicodeRec(PDFont font) {
  if (font->toUnicodeRec) return *font->toUnicodeRec;
  // If this raises, toUnicodeRec stays empty and the next call tries again.
  font->toUnicodeRec = PDFontEncodingRecBuildFromCMap(font, BXAtomNull, [&] {
    CMapWithScript read =
        PDCMapFromKelObjWithCharset(entryOf(font->fontDict, atoms::ToUnicode), hostEncoding());
    if (read.cmap) font->toUnicodeScript = read.script;
    return read.cmap;
  });
  return *font->toUnicodeRec;
}

PDFontEncodingArray::PDFontEncodingArray(PDFont font, bool complete) {
  const PDFontEncodingRec* record = PDFontGetEncodingRec(font);
  if (!record) return;
  names_ = record->glyphNames.data();
  // The ASCII names of WinAnsiEncoding serve the other Latin encodings as well, because a record
  // lists its own names for the quote codes 39 and 96, where they may differ.
  if (complete && isLatinEncoding(record->baseIndex)) fallback_ = PDGetWinAnsiEncodingNames();
}

}  // namespace tovk

using namespace tovk;

const char* const* PDFontAcquireEncodingArray(PDFont font) {
  return edge([&] { return acquireTable(font, &PDFontEncodingRec::glyphNames); });
}

const uint16_t* PDFontAcquireXlateTable(PDFont font) {
  return edge([&] { return acquireTable(font, &PDFontEncodingRec::toHost); });
}

// The address identifies the hold, so the client passes back the very pointer it got.
void PDFontEncodingArrayRelease(const char* const* names) { releaseClientHold(names); }

void PDFontXlateTableRelease(const uint16_t* table) { releaseClientHold(table); }
