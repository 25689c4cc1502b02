#include "support/text/code_pages.h"

#include <array>
#include <iterator>
#include <mutex>

#include "support/text/host_encodings.h"

namespace tovk {
namespace {

#include "resources/code_pages.inc"

/* In the order of their CodePageBit values. */
constexpr CodePage codePages[] = {
    {932, kCodePage932, bytes932, &doubleBytes932}, {936, kCodePage936, bytes936, &doubleBytes936},
    {949, kCodePage949, bytes949, &doubleBytes949}, {950, kCodePage950, bytes950, &doubleBytes950},
    {1250, kCodePage1250, bytes1250, nullptr},      {1251, kCodePage1251, bytes1251, nullptr},
    {1252, kCodePage1252, bytes1252, nullptr},      {1253, kCodePage1253, bytes1253, nullptr},
    {1254, kCodePage1254, bytes1254, nullptr},      {1255, kCodePage1255, bytes1255, nullptr},
    {1256, kCodePage1256, bytes1256, nullptr},      {1257, kCodePage1257, bytes1257, nullptr},
    {1258, kCodePage1258, bytes1258, nullptr},      {874, kCodePage874, bytes874, nullptr},
};
constexpr size_t codePageCount = std::size(codePages);
constexpr size_t unitCount = 0x10000;

char16_t doubleByte(const CodePage& page, uint8_t lead, uint8_t trail) {
  if (lead < 0x81 || lead > 0xFE || trail < 0x40 || trail > 0xFE) return replacementCharacter;
  char16_t c = (*page.doubleBytes)[lead - 0x81][trail - 0x40];
  return c ? c : replacementCharacter; /* 0 pads a table row after its last character */
}

/* Codes that are decoded but never produced by encoding: another code of the page has the same character. */
bool isSecondary(int32_t page, int code) {
  return (page == 932 && code >= 0xED40 && code <= 0xEEFC) ||
         (page == 950 && (code == 0xA2CC || code == 0xA2CE));
}

/* Calls `visit(character, code)` for each code of the code page, except those for which isSecondary is
 * true. */
template <class Visit>
void forEachCode(const CodePage& page, Visit visit) {
  for (int byte = 0; byte < 0x80; ++byte) visit(static_cast<char16_t>(byte), byte);
  for (int byte = 0x80; byte < 0x100; ++byte)
    if (char16_t c = page.bytes[byte - 0x80]; c != replacementCharacter) visit(c, byte);
  if (!page.doubleBytes) return;
  for (int code = 0x8140; code <= 0xFEFE; ++code) {
    char16_t c = doubleByte(page, static_cast<uint8_t>(code >> 8), static_cast<uint8_t>(code));
    if (c != replacementCharacter && !isSecondary(page.number, code)) visit(c, code);
  }
}

/* The reverse table from characters to codes, built for each code page at first use. */
const uint16_t* codesByCharacter(const CodePage& page) {
  static uint16_t codes[codePageCount][unitCount];
  static std::once_flag made[codePageCount];
  ptrdiff_t index = &page - codePages;
  std::call_once(made[index], [&] {
    forEachCode(page, [&](char16_t c, int code) {
      if (!codes[index][c]) codes[index][c] = static_cast<uint16_t>(code);
    });
  });
  return codes[index];
}

const uint16_t* masksByCharacter() {
  static uint16_t masks[unitCount];
  static std::once_flag made;
  std::call_once(made, [] {
    for (const CodePage& page : codePages)
      forEachCode(page, [&](char16_t c, int) { masks[c] |= static_cast<uint16_t>(page.bit); });
  });
  return masks;
}

}  // namespace

bool CodePage::isLeadByte(uint8_t byte) const {
  if (!doubleBytes || byte < 0x81) return false;
  return number == 932 ? byte <= 0x9F || (byte >= 0xE0 && byte <= 0xFC) : byte <= 0xFE;
}

char16_t CodePage::decode(std::string_view& text) const {
  uint8_t first = static_cast<uint8_t>(text[0]);
  text.remove_prefix(1);
  if (first < 0x80) return first;
  if (!isLeadByte(first)) return bytes[first - 0x80];
  if (text.empty()) return replacementCharacter;
  uint8_t second = static_cast<uint8_t>(text[0]);
  char16_t c = doubleByte(*this, first, second);
  /* An ASCII byte behind a bad lead byte is a character of its own. */
  if (c != replacementCharacter || second >= 0x80) text.remove_prefix(1);
  return c;
}

uint16_t CodePage::encode(char16_t c) const { return codesByCharacter(*this)[c]; }

const CodePage* findCodePage(int32_t number) {
  for (const CodePage& page : codePages)
    if (page.number == number) return &page;
  return nullptr;
}

bool WinCodePointCodePages(char32_t codePoint, uint32_t* mask) {
  constexpr uint32_t allButThai = 0x1FFF;
  if (codePoint >= 0x202A && codePoint <= 0x202E) codePoint = U' '; /* marks of writing direction */
  if (codePoint == replacementCharacter)
    *mask = allButThai;
  else if (codePoint >= 0x660 && codePoint <= 0x66D)
    *mask = kCodePage1256;
  else
    *mask = codePoint < unitCount ? masksByCharacter()[codePoint] : 0;
  return *mask != 0;
}

int32_t WinCodePageRunLength(std::u16string_view text, uint32_t* mask) {
  *mask = 0xFFFF;
  for (size_t i = 0; i < text.size(); ++i) {
    uint32_t holders;
    /* No code page has surrogates, so both halves of a surrogate pair are skipped here. */
    if (!WinCodePointCodePages(text[i], &holders)) continue;
    if (!(*mask & holders)) return static_cast<int32_t>(i);
    *mask &= holders;
  }
  return static_cast<int32_t>(text.size());
}

int32_t WinCodePageForScriptMask(uint32_t mask) {
  const CodePage* host = findCodePage(hostCodePage());
  if (host && host->doubleBytes && host->bit & mask) return host->number;
  for (int32_t number : {1252, 1250, 1251, 1253, 1254, 1255, 1256, 874, 1257, 1258, 932, 936, 949, 950})
    if (findCodePage(number)->bit & mask) return number;
  return 1252;
}

}  // namespace tovk
