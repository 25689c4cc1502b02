/*
 * Converts between UTF-16 and legacy bytes, and maps charset numbers, script numbers, code pages
 * and character collections to one another. A charset leads through the table of encodings to a
 * code page; page 0 branches off to PDFDocEncoding, and other pages encode or decode through a
 * CodePage. The client functions swap big-endian units to native order, convert, and hand the
 * result to one bounded copy that also measures. The default encoding belongs to the thread and
 * lives in its block, so textStart must run before it is set.
 */
#include "support/text/host_encodings.h"

#include <algorithm>
#include <string>

#include "support/errors.h"
#include "support/strings.h"
#include "support/text/characters.h"
#include "support/text/code_pages.h"
#include "support/text/pdf_doc_encoding.h"
#include "support/thread_block.h"

namespace tovk {

struct TextState : BXAlloc {
  uint32_t hostEncoding = 0;
};

void textStart() { block().text = new TextState; }
void textStop() {
  delete block().text;
  block().text = nullptr;
}

namespace {

constexpr int32_t noScript = -1;

struct HostEncoding {
  int32_t script;
  uint32_t charset;
  int32_t codePage;
};
// No charset or code page occurs twice, so a search by either has one answer, and the two convert
// back and forth without change.
constexpr HostEncoding hostEncodings[] = {
    {0, 0, 1252},          {1, 128, 932},         {2, 136, 950},
    {3, 129, 949},         {4, 178, 1256},        {5, 177, 1255},
    {6, 161, 1253},        {7, 204, 1251},        {25, 134, 936},
    {29, 238, 1250},       {noScript, 162, 1254}, {noScript, 163, 1258},
    {noScript, 186, 1257}, {noScript, 222, 874},  {noScript, pdfDocEncoding, 0},
};

template <class Key>
const HostEncoding* findEncoding(Key HostEncoding::* field, Key value) {
  for (const HostEncoding& encoding : hostEncodings)
    if (encoding.*field == value) return &encoding;
  return nullptr;
}

struct Collection {
  std::string_view ordering;
  int32_t codePage;
  const char* hostCMap;
};
constexpr Collection collections[] = {{"Japan1", 932, "90ms-RKSJ"},
                                      {"CNS1", 950, "ETenms-B5"},
                                      {"GB1", 936, "GBK-EUC"},
                                      {"Korea1", 949, "KSCms-UHC"}};

const Collection* findCollection(const char* ordering) {
  for (const Collection& collection : collections)
    if (collection.ordering == viewOf(ordering)) return &collection;
  return nullptr;
}

String16 bytesSwapped(String16 text) {
  for (char16_t& unit : text) unit = swapUnit(unit);
  return text;
}

String16 fromBigEndian(const char16_t* units, int32_t length) {
  // A null pointer or a negative length gives an empty string, and an odd last byte is dropped:
  // length 5 gives 2 units.
  return bytesSwapped(String16(units, units ? std::max(length, 0) / 2 : 0));
}

/* Writes a result into a client's buffer, with a terminator when there is room, and returns its whole
 * length in bytes. */
template <class Text, class Unit>
int32_t deliver(const Text& result, Unit* out, int32_t outSize) {
  // Room counts whole units, so 5 bytes hold 2 UTF-16 units. A null `out` has no room, and the
  // call only measures.
  size_t room = out && outSize > 0 ? static_cast<size_t>(outSize) / sizeof(Unit) : 0;
  size_t fits = std::min(room, result.size());
  std::copy_n(result.begin(), fits, out);
  // A result that fills the buffer exactly gets no terminator, and the returned length does not
  // count one.
  if (fits < room) out[fits] = 0;
  return checkedCast<int32_t>(result.size() * sizeof(Unit), err::outOfMemory);
}

void setStatus(int32_t* status, int32_t value) {
  if (status) *status = value;
}

}  // namespace

uint32_t hostEncoding() { return threadBlock ? block().text->hostEncoding : 0; }
void setHostEncoding(uint32_t charset) { block().text->hostEncoding = charset; }

int32_t hostCodePage() {
  const HostEncoding* encoding = findEncoding(&HostEncoding::charset, hostEncoding() & 0xFF);
  // PDFDocEncoding has code page 0 and falls back to 1252 too, so the result is never 0, which
  // BXHostMBLen relies on.
  return encoding && encoding->codePage ? encoding->codePage : 1252;
}

int32_t BXCharsetToCodePage(uint32_t charset) {
  // Only the low byte counts: 0x180 is taken as 128 and gives 932. An unknown charset takes the
  // host's code page.
  const HostEncoding* encoding = findEncoding(&HostEncoding::charset, charset & 0xFF);
  return encoding ? encoding->codePage : hostCodePage();
}

BXBool BXHostEncodingIsUsable(uint32_t) { return true; }

uint32_t BXCodePageToCharset(int32_t codePage) {
  const HostEncoding* encoding = findEncoding(&HostEncoding::codePage, codePage);
  return encoding ? encoding->charset : 0;
}

namespace {

/* Signs for which code pages have another width or another character of the same look. */
constexpr std::pair<char16_t, char16_t> likenesses[] = {
    {0xA2, 0xFFE0}, {0xA3, 0xFFE1},   {0xA5, 0xFFE5},   {0xA6, 0xFFE4},   {0xAC, 0xFFE2},  {0xAF, 0xFFE3},
    {0xB5, 0x3BC},  {0x20A9, 0xFFE6}, {0x2016, 0x2225}, {0x2212, 0xFF0D}, {0x301C, 0xFF5E}};

void appendCode(String& bytes, uint16_t code) {
  // Two-byte codes go lead byte first: 0x8140 becomes 0x81, 0x40.
  if (code > 0xFF) bytes += static_cast<char>(code >> 8);
  bytes += static_cast<char>(code);
}

constexpr bool isAccent(char16_t c) { return c >= 0x300 && c < 0x370; }

/* Returns a letter with two accents as the page's letter with one of them, and the other behind it: so is
 * Vietnamese written. Returns nothing if the page lacks either. */
String withAccentApart(const CodePage& page, const char16_t* parts) {
  // The parts are byte-swapped: a letter and two accents. On page 1258, a with circumflex and
  // acute first meets á, which fails because the page has no combining circumflex; â then fits,
  // and the result is 0xE2, 0xEC.
  String text;
  if (!parts || std::u16string_view(parts).size() != 3) return text;
  for (char16_t letter : page.bytes) {
    const char16_t* own = BXUnicodeDecompose(letter);
    if (!own || std::u16string_view(own).size() != 2 || own[0] != parts[0]) continue;
    if (own[1] != parts[1] && own[1] != parts[2]) continue;
    const char16_t accent = swapUnit(own[1] == parts[1] ? parts[2] : parts[1]);
    if (!isAccent(accent) || !page.encode(accent)) continue; /* the Z of a DZ with a caron */
    appendCode(text, page.encode(letter));
    appendCode(text, page.encode(accent));
    break;
  }
  return text;
}

/* Returns what comes nearest to a character that the page lacks: the letter without its accent, the letters
 * of a ligature, or the same sign in another width. Returns a full stop if there is nothing, and for a
 * fraction, which would join the number before it. */
String nearestText(const CodePage& page, char16_t c) {
  // This must come first: the loop below would lose an accent and turn a with circumflex and acute
  // into 0x61, 0xEC on page 1258.
  String text = withAccentApart(page, BXUnicodeDecompose(c));
  if (!text.empty()) return text;
  for (const char16_t* part = BXUnicodeDecompose(c); part && *part; ++part) {
    const uint16_t code = page.encode(swapUnit(*part));
    if (code) appendCode(text, code);
    // A lacking accent is skipped, so é can become e; any other lacking part gives up the
    // decomposition.
    if (code || isAccent(swapUnit(*part))) continue;
    text.clear(); /* the rest may mislead: a microgram sign would become a g */
    break;
  }
  if (!text.empty()) return BXisdigit(text[0]) && text.find('/') != String::npos ? "." : text;

  uint16_t code = 0;
  constexpr char16_t fullWidth = 0xFEE0; /* from ! to ~ */
  // Plain and fullwidth forms lie 0xFEE0 apart: 0x41 is tried as 0xFF21, and the next line goes
  // the other way.
  if (c > ' ' && c <= '~') code = page.encode(static_cast<char16_t>(c + fullWidth));
  if (c > fullWidth + ' ' && c <= fullWidth + '~') code = page.encode(static_cast<char16_t>(c - fullWidth));
  for (const auto& [one, other] : likenesses) {
    if (c == one) code = page.encode(other);
    if (c == other) code = page.encode(one);
  }
  appendCode(text, code ? code : '.');
  return text;
}

}  // namespace

String toHostEncoding(uint32_t charset, std::u16string_view text, bool* lossy) {
  int32_t codePage = BXCharsetToCodePage(charset);
  if (codePage == 0) return toPDFDocEncoding(text, lossy);
  // findCodePage must know each nonzero page in hostEncodings, as the result is dereferenced at
  // once.
  const CodePage& page = *findCodePage(codePage);
  String bytes;
  bytes.reserve(text.size());
  for (char16_t c : text) {
    const uint16_t code = page.encode(c);
    // Code 0 means that the page lacks the character, except for the zero character itself.
    if (code != 0 || c == 0) {
      appendCode(bytes, code);
    } else {
      if (lossy) *lossy = true;
      bytes += nearestText(page, c);
    }
  }
  return bytes;
}

String16 fromHostEncoding(uint32_t charset, std::string_view bytes) {
  int32_t codePage = BXCharsetToCodePage(charset);
  if (codePage == 0) return fromPDFDocEncoding(bytes);
  const CodePage& page = *findCodePage(codePage);
  String16 text;
  // The loop ends because page.decode takes each code that it reads off the front of `bytes`.
  text.reserve(bytes.size());
  while (!bytes.empty()) text += page.decode(bytes);
  return text;
}

int32_t BXUCS2ToHostEncoding(uint32_t charset, const char16_t* units, int32_t length, char* out,
                             int32_t outSize, int32_t* status) {
  return edge([&] {
    bool lossy = false;
    int32_t needed = deliver(toHostEncoding(charset, fromBigEndian(units, length), &lossy), out, outSize);
    bool whole = needed == 0 || (out && needed <= outSize);
    // A cut hides a loss: kConvertedInPart is reported even when characters were replaced.
    setStatus(status, !whole ? kConvertedInPart : lossy ? kConvertedLossy : kConverted);
    return needed;
  });
}

int32_t BXHostEncodingToUCS2(uint32_t charset, const char* bytes, int32_t length, char16_t* out,
                             int32_t outSize, int32_t* status) {
  return edge([&] {
    std::string_view text(bytes, bytes ? std::max(length, 0) : 0);
    int32_t needed = deliver(bytesSwapped(fromHostEncoding(charset, text)), out, outSize);
    bool whole = needed == 0 || (out && needed <= outSize);
    setStatus(status, whole ? kConverted : kConvertedInPart);
    return needed;
  });
}

int32_t BXPDFDocToUCS2BE(const char* bytes, int32_t length, char16_t* out, int32_t outSize) {
  int32_t status;
  int32_t needed = BXHostEncodingToUCS2(pdfDocEncoding, bytes, length, out, outSize, &status);
  return needed > outSize ? -needed : needed;
}

int32_t BXUCS2BEToPDFDoc(const char16_t* units, int32_t length, char* out, int32_t outSize, bool* lossy) {
  int32_t needed = deliver(toPDFDocEncoding(fromBigEndian(units, length), lossy), out, outSize);
  return out && needed > outSize ? -needed : needed;
}

uint32_t BXUCS2BestCharset(std::u16string_view text, uint32_t preferred) {
  uint32_t mask;
  WinCodePageRunLength(text, &mask);
  const CodePage* page = findCodePage(BXCharsetToCodePage(preferred));
  // `mask` holds a bit for each code page that can represent the text. `preferred` wins if its
  // page is among them; a page that is not found is passed over.
  return BXCodePageToCharset(page && page->bit & mask ? page->number : WinCodePageForScriptMask(mask));
}

uint32_t BXUCS2BEBestCharset(const char16_t* units, int32_t length, uint32_t preferred) {
  return BXUCS2BestCharset(fromBigEndian(units, length), preferred);
}

uint32_t BXUCS2GuessCharset(const char16_t* units, int32_t length) {
  return edge([&] {
    uint32_t mask;
    WinCodePageRunLength(fromBigEndian(units, length), &mask);
    return BXCodePageToCharset(WinCodePageForScriptMask(mask));
  });
}

const char* BXOrderingToHostCMapName(const char* ordering) {
  const Collection* collection = findCollection(ordering);
  return collection ? collection->hostCMap : nullptr;
}

int32_t BXOrderingToCodePage(const char* ordering) {
  const Collection* collection = findCollection(ordering);
  return collection ? collection->codePage : 1252;
}

int32_t BXUCS2Length(const char16_t* string) {
  return string ? static_cast<int32_t>(std::char_traits<char16_t>::length(string)) : 0;
}

const char16_t* BXUCS2Find(const char16_t* text, const char16_t* target) {
  if (!text || !target) return nullptr;
  // Compares units as they are, so both strings need the same byte order. An empty target is found
  // at the start.
  size_t place = std::u16string_view(text).find(target);
  return place == std::u16string_view::npos ? nullptr : text + place;
}

}  // namespace tovk

using namespace tovk;

uint32_t BXScriptToHostEncoding(int32_t script) {
  // Several entries carry noScript; without this test it would match the first of them, charset
  // 162.
  const HostEncoding* encoding = script == noScript ? nullptr : findEncoding(&HostEncoding::script, script);
  return encoding ? encoding->charset : 0;
}

int32_t BXScriptFromHostEncoding(uint32_t charset) {
  // Compares the whole number, not just the low byte as BXCharsetToCodePage does: 0x180 gives
  // noScript.
  const HostEncoding* encoding = findEncoding(&HostEncoding::charset, charset);
  return encoding ? encoding->script : noScript;
}

int32_t BXHostMBLen(uint32_t charset, uint8_t byte) {
  int32_t codePage = BXCharsetToCodePage(charset);
  // PDFDocEncoding, with code page 0, is judged by the host's page. The result is 1 for a byte
  // that starts a two-byte code: for charset 128, 0x81 gives 1 and 0x41 gives 0.
  const CodePage* page = findCodePage(codePage ? codePage : hostCodePage());
  return page->isLeadByte(byte) ? 1 : 0;
}
