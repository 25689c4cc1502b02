/* A text holds its characters as UTF-16, as bytes in one host encoding, or as both. When both are present,
 * the UTF-16 is authoritative and the bytes cache the encoding that was last asked for. */
#include "support/text/text.h"

#include <locale.h>
#include <wchar.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "support/errors.h"
#include "support/strings.h"
#include "support/text/host_encodings.h"
#include "support/text/pdf_doc_encoding.h"
#include "support/text/unicode.h"

using namespace tovk;

// A record with neither form is an empty text. Language and country belong to the whole text;
// setUnits and setBytes leave them alone.
struct BXTextRec : BXAlloc {
  std::optional<String16> units;
  std::optional<String> bytes;
  uint32_t encoding = 0; /* the host encoding of `bytes` */
  uint16_t language = 0;
  uint16_t country = 0;

  // BXUCS2Length gets only a pointer, so the text is cut at its first zero unit. The bytes are
  // dropped because they would cache the old characters.
  void setUnits(String16 characters) {
    characters.resize(BXUCS2Length(characters.c_str()));
    units = std::move(characters);
    bytes.reset();
  }
  // Leaves `units` alone, so a caller that gives a used text new bytes must reset `units` as well;
  // otherwise the old UTF-16 would still win.
  void setBytes(std::string_view characters, uint32_t charset) {
    bytes = String(characters.substr(0, characters.find('\0')));
    encoding = charset;
  }
  // Decodes the bytes on first use and keeps them as the cache. Whoever edits through the
  // reference must reset `bytes`, as append does.
  String16& getUnits() {
    if (!units) units = bytes ? fromHostEncoding(encoding, *bytes) : String16();
    return *units;
  }
  const String& getBytes(uint32_t charset) {
    // The old bytes are replaced only after the conversion: getUnits may still have to decode
    // them, and if the conversion raises, `bytes` and `encoding` still match.
    if (!bytes || encoding != charset) {
      String converted = toHostEncoding(charset, getUnits());
      bytes = std::move(converted);
      encoding = charset;
    }
    return *bytes;
  }
};

namespace {

std::string_view checkedBytes(const void* bytes, int32_t length) {
  require(length >= 0 && (bytes || length == 0));
  return {static_cast<const char*>(bytes), static_cast<size_t>(length)};
}

/* A zero-terminated copy for the client. */
template <class Text>
auto* clientCopy(const Text& text) {
  using Unit = typename Text::value_type;
  size_t size = (text.size() + 1) * sizeof(Unit);
  return static_cast<Unit*>(memcpy(BXmallocOrRaise(size), text.c_str(), size));
}

template <class Fill>
BXText newText(Fill fill) {
  // The unique_ptr frees the record if `fill` throws; the caller gets it only once it is complete.
  auto text = std::make_unique<BXTextRec>();
  fill(*text);
  return text.release();
}

/* ---- PDF text strings ---- */

constexpr std::string_view bigEndianMark = "\xFE\xFF", littleEndianMark = "\xFF\xFE",
                           utf8Mark = "\xEF\xBB\xBF";
constexpr std::string_view escapeUnit("\0\x1B", 2); /* the ESC before and after a language code */

bool take(std::string_view& bytes, std::string_view prefix) {
  if (!bytes.starts_with(prefix)) return false;
  bytes.remove_prefix(prefix.size());
  return true;
}

/* Two ASCII letters as a code, or 0. */
uint16_t takeLetters(std::string_view& bytes) {
  // Consumes nothing unless both letters are there. The first one becomes the high byte: "en"
  // gives 0x656E.
  if (bytes.size() < 2 || !BXisalpha(bytes[0]) || !BXisalpha(bytes[1])) return 0;
  uint16_t code = static_cast<uint16_t>(bytes[0] << 8 | bytes[1]);
  bytes.remove_prefix(2);
  return code;
}

void readPDText(BXTextRec& text, std::string_view bytes) {
  String swapped;
  // Swapping the pairs turns the mark FF FE into FE FF too, so the rest handles big-endian text
  // only. `swapped` must outlive the reading, since `bytes` then points into it.
  if (bytes.starts_with(littleEndianMark)) {
    swapped = bytes;
    for (size_t i = 0; i + 1 < swapped.size(); i += 2) std::swap(swapped[i], swapped[i + 1]);
    bytes = swapped;
  }
  /* UTF-8 text strings are allowed from PDF 2.0 on. */
  if (take(bytes, utf8Mark)) return text.setUnits(readUnicode(bytes, kBXTextUTF8));
  if (!take(bytes, bigEndianMark)) return text.setUnits(fromPDFDocEncoding(bytes));
  // For example, 00 1B 65 6E 55 53 00 1B holds the language "en" and the country "US", which is
  // optional. These bytes must go before the rest is decoded, or they would become characters of
  // the text.
  if (take(bytes, escapeUnit)) {
    text.language = takeLetters(bytes);
    if (text.language) text.country = takeLetters(bytes);
    take(bytes, escapeUnit);
  }
  text.setUnits(readUnicode(bytes, kBXTextUTF16BE));
}

String writePDText(BXTextRec& text) {
  const String16& units = text.getUnits();
  // One byte per character is used only if nothing is lost by it. A language code can be written
  // only in the UTF-16 form, so a text that has one skips this attempt.
  if (!text.language) {
    /* These would silently become others: a space, the letters of a ligature, the pound sign. */
    bool lossy = units.find_first_of(u"\u00A0\uFB01\uFB02\uFFE1") != String16::npos;
    String bytes = toPDFDocEncoding(units, &lossy);
    bool misread = false; /* the text happens to begin like a byte order mark */
    // U+00FE U+00FF, for instance, would be written as the bytes FE FF, which readPDText takes for
    // the big-endian mark. Such a text goes out as UTF-16 instead.
    for (std::string_view mark : {bigEndianMark, littleEndianMark, utf8Mark})
      misread |= bytes.starts_with(mark);
    if (!lossy && !misread) return bytes;
  }
  String bytes(bigEndianMark);
  if (text.language) {
    bytes += escapeUnit;
    for (uint16_t code : {text.language, text.country})
      if (code) bytes.append({static_cast<char>(code >> 8), static_cast<char>(code)});
    bytes += escapeUnit;
  }
  return bytes += writeUnicode(units, kBXTextUTF16BE);
}

/* Returns the bytes of a PDF text string up to its terminator: UTF-16 ends at a zero unit, not at a zero
 * byte. */
std::string_view terminatedPDText(const char* bytes) {
  // This view ends at a zero byte, which is enough to see the marks, as they contain none. The
  // big-endian format serves both byte orders below, because a zero unit looks the same in either.
  std::string_view text = viewOf(bytes);
  return text.starts_with(bigEndianMark) || text.starts_with(littleEndianMark)
             ? terminatedUnicode(bytes, kBXTextUTF16BE)
             : text;
}

/* ---- Comparing ---- */

int32_t compareUnits(const String16& a, const String16& b) {
  // The end of a text counts as 0: "ab" against "abc" gives 0 - 0x63 = -99. The order is that of
  // UTF-16 units, so characters past U+FFFF, stored as surrogates, come before U+E000.
  auto [inA, inB] = std::mismatch(a.begin(), a.end(), b.begin(), b.end());
  return (inA == a.end() ? 0 : *inA) - (inB == b.end() ? 0 : *inB);
}

/* Compares two texts by the collation rules of the locale that the environment variables select. */
int32_t collate(std::u16string_view a, std::u16string_view b) {
  // Made once and kept for the life of the process, so later changes to the environment have no
  // effect. If the user's locale cannot be loaded, "C" is used.
  static const locale_t user = [] {
    locale_t found = newlocale(LC_COLLATE_MASK, "", nullptr);
    return found ? found : newlocale(LC_COLLATE_MASK, "C", nullptr);
  }();
  // The mask leaves valid code points as they are, and turns invalidCodePoint, which a single
  // surrogate yields, into 0x1FFFFF, a value past all characters.
  auto wide = [](std::u16string_view text) {
    std::basic_string<wchar_t, std::char_traits<wchar_t>, Allocator<wchar_t>> result;
    while (!text.empty()) result += static_cast<wchar_t>(BXUTF16Decode(text) & 0x1FFFFF);
    return result;
  };
  int order = wcscoll_l(wide(a).c_str(), wide(b).c_str(), user);
  return (order > 0) - (order < 0);
}

/* Whether `bytes` stand for the same characters in the encodings `from` and `to`. */
bool BXBytesPortable(std::string_view bytes, uint32_t from, uint32_t to) {
  if (from == to) return true;
  bool roman = BXScriptFromHostEncoding(from) == 0;
  return std::all_of(bytes.begin(), bytes.end(),
                     [&](char c) { return c >= ' ' && (roman || (c != '$' && c != '\\' && c != '~')); });
}

uint32_t bestEncoding(BXTextRec& text, uint32_t preferred) {
  // With only bytes at hand, nothing is decoded: plain letters and digits pass as `preferred`;
  // otherwise the answer is the encoding the bytes came in.
  if (text.bytes && !text.units)
    return BXBytesPortable(*text.bytes, text.encoding, preferred) ? preferred : text.encoding;
  const String16& units = text.getUnits();
  if (units.empty()) return BXScriptToHostEncoding(0);
  const uint32_t best = BXUCS2BestCharset(units, preferred);
  // The text's own encoding is considered only if the preferred one was not chosen, and it is
  // returned only if decoding the cached bytes again gives exactly these units.
  if (best == preferred || !text.bytes || text.encoding == pdfDocEncoding) return best;
  /* Many Chinese and Korean texts fit into a Japanese encoding too, so the text's own one goes first. */
  return fromHostEncoding(text.encoding, *text.bytes) == units ? text.encoding : best;
}

/* ---- Editing ---- */

void replaceAll(BXTextRec& text, const String16& target, std::u16string_view replacement) {
  const String16& units = text.getUnits();
  // An empty target counts as not found: it would match without advancing `from`, and the loop
  // would not end.
  size_t place = target.empty() ? String16::npos : units.find(target), from = 0;
  if (place == String16::npos) return;
  String16 result;
  // The search runs over the old units, so inserted text is not searched again: replacing "a" by
  // "aa" in "banana" gives "baanaanaa". `text` changes only after the loop, so `target` and
  // `replacement` may point into it.
  for (; place != String16::npos; place = units.find(target, from)) {
    result.append(units, from, place - from).append(replacement);
    from = place + target.size();
  }
  text.setUnits(result.append(units, from));
}

void append(BXText destination, BXText source) {
  if (!destination || !source) return;
  if (!destination->language) {
    destination->language = source->language;
    destination->country = source->country;
  }
  // A destination without characters takes over both forms as they are, which saves a conversion.
  if (!destination->units && !destination->bytes) {
    destination->units = source->units;
    destination->bytes = source->bytes;
    destination->encoding = source->encoding;
  } else {
    destination->getUnits().append(source->getUnits()); /* in place: clients build long texts so */
    destination->bytes.reset();
  }
}

}  // namespace

/* ---- For the rest of the library ---- */

namespace tovk {

std::u16string_view textUnits(BXText text) { return required(text).getUnits(); }

BXText textFromUnits(std::u16string_view units) {
  return newText([&](BXTextRec& text) { text.setUnits(String16(units)); });
}

void setTextUnits(BXText text, String16 units) { required(text).setUnits(std::move(units)); }

void BXTextCopyEncodedToBuffer(BXText text, uint32_t encoding, char* buffer, int32_t size) {
  BXTextRec& source = required(text);
  if (!buffer || size <= 0) return;
  // A conversion goes into a local string, not into the record, so pointers that BXTextGetEncoded
  // has returned are not disturbed.
  bool ready = source.bytes && source.encoding == encoding;
  String bytes = ready ? *source.bytes : toHostEncoding(encoding, source.getUnits());
  // One byte is kept for the terminator. With `size` 3 and characters of one, two and two bytes,
  // `next` runs through 0, 1 and 3; 3 exceeds the room of 2, so `fits` stays 1 and no half
  // character is written.
  size_t room = static_cast<size_t>(size) - 1, fits = 0;
  /* Cut at a character boundary: a lone lead byte would swallow the terminator. */
  for (size_t next = 0; next <= std::min(room, bytes.size()); next += 1 + BXHostMBLen(encoding, bytes[next]))
    fits = next;
  BXstrnzcpy(buffer, bytes.c_str(), fits + 1);
}

char16_t* BXTextDetachUnicode(BXText text, int32_t* length) {
  *length = 0;
  if (!text) return nullptr;
  const String16& units = text->getUnits();
  char16_t* copy = clientCopy(units);
  *length = static_cast<int32_t>(units.size() * sizeof(char16_t));
  // Must come after the copy, as it frees the string that `units` refers to.
  BXTextMakeEmpty(text);
  return copy;
}

void BXTextAttachUnicode(BXText text, char16_t* buffer, int32_t length) {
  if (!text) return;
  // Takes the buffer before setUnits can raise, so it is freed on that path too.
  Owned<char16_t> owner(buffer);
  // The length is in bytes: 10 bytes are 5 units, and an odd last byte is ignored. Null or a
  // length below 1 gives an empty text.
  text->setUnits(String16(buffer, buffer && length > 0 ? static_cast<size_t>(length) / sizeof(char16_t) : 0));
}

}  // namespace tovk

/* ---- Making ---- */

BXText BXTextNew() {
  return edge([] { return new BXTextRec; });
}

void BXTextDestroy(BXText text) { delete text; }

BXText BXTextDup(BXText text) {
  return edge([&] { return new BXTextRec(required(text)); });
}

void BXTextCopy(BXText destination, BXText source) {
  // The copy is complete before the destination is touched, so a failure to copy leaves it as it
  // was.
  edge([&] { required(destination) = BXTextRec(required(source)); });
}

BXText BXTextFromUnicode(const void* characters, int16_t format) {
  return edge([&] {
    return newText(
        [&](BXTextRec& text) { text.setUnits(readUnicode(terminatedUnicode(characters, format), format)); });
  });
}

BXText BXTextFromSizedUnicode(const void* characters, int16_t format, int32_t length) {
  return edge([&] {
    return newText(
        [&](BXTextRec& text) { text.setUnits(readUnicode(checkedBytes(characters, length), format)); });
  });
}

BXText BXTextFromEncoded(const char* bytes, uint32_t encoding) {
  return edge([&] { return newText([&](BXTextRec& text) { text.setBytes(viewOf(bytes), encoding); }); });
}

BXText BXTextFromSizedEncoded(const char* bytes, int32_t length, uint32_t encoding) {
  return edge([&] {
    return newText([&](BXTextRec& text) { text.setBytes(checkedBytes(bytes, length), encoding); });
  });
}

BXText BXTextFromScriptText(const char* bytes, int32_t script) {
  return BXTextFromEncoded(bytes, BXScriptToHostEncoding(script));
}

BXText BXTextFromSizedScriptText(const char* bytes, int32_t length, int32_t script) {
  return BXTextFromSizedEncoded(bytes, length, BXScriptToHostEncoding(script));
}

BXText BXTextFromPDText(const char* bytes) {
  return edge([&] { return newText([&](BXTextRec& text) { readPDText(text, terminatedPDText(bytes)); }); });
}

BXText BXTextFromSizedPDText(const char* bytes, int32_t length) {
  // Null or a negative length counts as an empty string here, where checkedBytes would raise.
  std::string_view text(bytes, bytes && length > 0 ? static_cast<size_t>(length) : 0);
  return edge([&] { return newText([&](BXTextRec& record) { readPDText(record, text); }); });
}

BXText BXTextFromInt32(int32_t value) {
  return edge([&] { return BXTextFromPDText(toString(value).c_str()); });
}

BXText BXTextFromUns32(uint32_t value) {
  return edge([&] { return BXTextFromPDText(toString(value).c_str()); });
}

/* ---- Replacing the contents ---- */

/* Moves `made` into `text`. The setters build `made` first because their input may point into the old
 * contents. */
static void become(BXText text, BXText made) {
  // The whole record is replaced, so the language and country of `made` supersede the old ones
  // too. The holder then frees the record that was moved from.
  TextHolder owner(made);
  *text = std::move(*made);
}

void BXTextSetUnicode(BXText text, const void* characters, int16_t format) {
  edge([&] { become(&required(text), BXTextFromUnicode(characters, format)); });
}

void BXTextSetSizedUnicode(BXText text, const void* characters, int16_t format, int32_t length) {
  edge([&] { become(&required(text), BXTextFromSizedUnicode(characters, format, length)); });
}

void BXTextSetPDText(BXText text, const char* bytes) {
  edge([&] { become(&required(text), BXTextFromPDText(bytes)); });
}

void BXTextSetSizedPDText(BXText text, const char* bytes, int32_t length) {
  edge([&] { become(&required(text), BXTextFromSizedPDText(bytes, length)); });
}

void BXTextSetEncoded(BXText text, const char* bytes, uint32_t encoding) {
  edge([&] {
    require(text && bytes);
    // The new bytes are copied before the old ones go, so `bytes` may point into the text itself.
    // Unlike the setters that use become, this keeps the language and country.
    text->setBytes(bytes, encoding);
    text->units.reset();
  });
}

void BXTextSetSizedEncoded(BXText text, const char* bytes, int32_t length, uint32_t encoding) {
  edge([&] {
    require(text && bytes);
    // A negative length gives an empty text, while BXTextFromSizedEncoded raises for it.
    text->setBytes({bytes, static_cast<size_t>(std::max(length, 0))}, encoding);
    text->units.reset();
  });
}

void BXTextSetScriptText(BXText text, const char* bytes, int32_t script) {
  BXTextSetEncoded(text, bytes, BXScriptToHostEncoding(script));
}

void BXTextSetSizedScriptText(BXText text, const char* bytes, int32_t length, int32_t script) {
  BXTextSetSizedEncoded(text, bytes, length, BXScriptToHostEncoding(script));
}

void BXTextMakeEmpty(BXText text) {
  if (!text) return;
  text->units.reset();
  text->bytes.reset();
}

/* ---- Reading ---- */

const char16_t* BXTextGetUnicode(BXText text) {
  return edge([&] { return required(text).getUnits().c_str(); });
}

void* BXTextGetUnicodeCopy(BXText text, int16_t format) {
  return edge([&]() -> void* {
    const String16& units = required(text).getUnits();
    // Tested first because writeUnicode raises for an unknown format, and the client is to get
    // null instead.
    if (!unicodeUnitSize(format)) return nullptr;
    // The terminator must be a whole unit, and clientCopy adds just one zero byte: for UTF-32, 3
    // are appended here and 1 there.
    return clientCopy(writeUnicode(units, format).append(unicodeUnitSize(format) - 1, '\0'));
  });
}

const char* BXTextGetEncoded(BXText text, uint32_t encoding) {
  // The pointer goes into the record's cache, and is lost when the text changes or is asked for in
  // another encoding.
  return edge([&] { return required(text).getBytes(encoding).c_str(); });
}

char* BXTextGetEncodedCopy(BXText text, uint32_t encoding) {
  return edge([&] { return clientCopy(required(text).getBytes(encoding)); });
}

const char* BXTextGetScriptText(BXText text, int32_t script) {
  return BXTextGetEncoded(text, BXScriptToHostEncoding(script));
}

char* BXTextGetScriptTextCopy(BXText text, int32_t script) {
  return BXTextGetEncodedCopy(text, BXScriptToHostEncoding(script));
}

char* BXTextGetPDTextCopy(BXText text, int32_t* length) {
  return edge([&] {
    String bytes = writePDText(required(text));
    if (length) *length = checkedCast<int32_t>(bytes.size());
    return clientCopy(bytes += '\0'); /* UTF-16 needs two zero bytes at its end */
  });
}

BXBool BXTextIsEmpty(BXText text) {
  return edge([&]() -> BXBool {
    const BXTextRec& record = required(text);
    return record.units ? record.units->empty() : !record.bytes || record.bytes->empty();
  });
}

uint16_t BXTextGetLanguage(BXText text) {
  return edge([&] { return required(text).language; });
}
uint16_t BXTextGetCountry(BXText text) {
  return edge([&] { return required(text).country; });
}
void BXTextSetLanguage(BXText text, uint16_t language) {
  edge([&] { required(text).language = language; });
}
void BXTextSetCountry(BXText text, uint16_t country) {
  edge([&] { required(text).country = country; });
}

uint32_t BXTextGetBestEncoding(BXText text, uint32_t preferred) {
  return edge([&] { return bestEncoding(required(text), preferred); });
}

int32_t BXTextGetBestScript(BXText text, int32_t preferred) {
  return BXScriptFromHostEncoding(BXTextGetBestEncoding(text, BXScriptToHostEncoding(preferred)));
}

/* ---- Comparing ---- */

int32_t BXTextCmp(BXText a, BXText b) {
  return edge([&] {
    const String16 &unitsA = required(a).getUnits(), &unitsB = required(b).getUnits();
    int32_t difference = compareUnits(unitsA, unitsB);
    // Only identical units give 0. Different texts that the collation treats as equal are ordered
    // by their units below, and so still get -1 or 1.
    if (difference == 0) return 0;
    int32_t order = collate(unitsA, unitsB);
    return order ? order : difference < 0 ? -1 : 1;
  });
}

int32_t BXTextCaseSensitiveCmp(BXText a, BXText b) {
  return edge([&] { return compareUnits(required(a).getUnits(), required(b).getUnits()); });
}

/* ---- Editing ---- */

void BXTextCat(BXText destination, BXText source) {
  edge([&] { append(destination, source); });
}

void BXTextCatMany(BXText destination, ...) {
  va_list texts;
  va_start(texts, destination);
  // The error is held back so that va_end runs before it is raised again. The list must end in a
  // null BXText; texts appended before an error stay appended.
  BXErrorCode error = attempt([&] {
    required(destination);
    while (BXText text = va_arg(texts, BXText)) append(destination, text);
  });
  va_end(texts);
  raiseIf(error);
}

void BXTextReplace(BXText text, BXText target, BXText replacement) {
  edge([&] {
    require(text && target);
    replaceAll(*text, target->getUnits(), replacement ? textUnits(replacement) : std::u16string_view());
  });
}

void BXTextReplaceASCII(BXText text, const char* target, BXText replacement) {
  edge([&] {
    require(text && target);
    replaceAll(*text, fromHostEncoding(0, target),
               replacement ? textUnits(replacement) : std::u16string_view());
  });
}

void BXTextReplaceBadChars(BXText text, const char* badCharacters, char replacement) {
  edge([&] {
    require(text && badCharacters);
    String16 units = text->getUnits(), bad = fromHostEncoding(0, badCharacters);
    // The cast prevents sign extension: the byte 0xE9 becomes U+00E9, not 0xFFE9. A replacement of
    // 0 ends the text there, since setUnits cuts at a zero unit.
    for (char16_t& unit : units)
      if (bad.find(unit) != String16::npos) unit = static_cast<uint8_t>(replacement);
    text->setUnits(std::move(units));
  });
}
