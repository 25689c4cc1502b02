/*
 * Converts text between the host's encoding and PDF text, writes and reads PDF date strings, and
 * converts and packs the colors of annotations. PDSetHostEncoding fills the thread's PDGlobals
 * with the trail byte counts and the two 256-entry tables, so it has to run before the byte-wise
 * PDXlate functions. Those go through `translate`, one byte in and one byte out; the longer forms
 * build a text object and may change the length. The color functions share a fixed-point scale on
 * which 65536 is full intensity, and conversions between color spaces pass through red, green and
 * blue.
 */
#include "document/host_text.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "document/date_record.h"
#include "document/globals.h"
#include "objects/type_tests.h"
#include "support/checked.h"
#include "support/text/host_encodings.h"
#include "support/text/text.h"
#include "support/time/clock.h"

namespace tovk {
namespace {

/* Copies what fits, and returns the whole length. */
int32_t copyWhatFits(const char* text, int32_t length, char* result, int32_t size) {
  // A null `result` or a size of 0 only measures. No terminator is added, and the returned length
  // may exceed `size`, so callers must compare the two to notice a cut.
  if (result && size > 0) memcpy(result, text, static_cast<size_t>(std::min(length, size)));
  return length;
}

int32_t toPDFText(const TextHolder& text, bool unicode, char* result, int32_t size) {
  int32_t length = 0;
  Owned<char> encoded(BXTextGetPDTextCopy(text.get(), &length));
  bool isUnicode = length >= 2 && static_cast<uint8_t>(encoded.get()[0]) == 0xFE &&
                   static_cast<uint8_t>(encoded.get()[1]) == 0xFF;
  // The copy may already be UTF-16BE with its FE FF mark, and is then passed on even if `unicode`
  // is false. Otherwise a demand for Unicode rebuilds it: "A" becomes FE FF 00 41, length 4.
  if (!unicode || isUnicode) return copyWhatFits(encoded.get(), length, result, size);
  std::u16string_view units = textUnits(text.get());
  String bytes("\xFE\xFF", 2);
  for (char16_t unit : units) {
    bytes += static_cast<char>(unit >> 8);
    bytes += static_cast<char>(unit);
  }
  return copyWhatFits(bytes.data(), static_cast<int32_t>(bytes.size()), result, size);
}

/* Maps each byte through `table`; a byte without a counterpart becomes a space. */
void translate(const std::array<uint16_t, 256>& table, const char* text, char* result, int32_t length) {
  require(length <= 0 || (text && result));
  for (int32_t i = 0; i < length; ++i) {
    // The cast matters where char is signed: byte 0xE9 would otherwise give a negative index.
    uint16_t code = table[static_cast<uint8_t>(text[i])];
    result[i] = static_cast<char>(code == noCounterpart ? ' ' : code);
  }
}

constexpr int32_t one = 1 << 16;
// Check a space with isKnownSpace before using it as an index here.
constexpr int componentCount[] = {1, 3, 4}; /* indexed by PDColorValueRec::space */

bool isKnownSpace(int16_t space) { return space >= kPDDeviceGray && space <= kPDDeviceCMYK; }

}  // namespace

int32_t PDXlateHostToPDFText(uint32_t encoding, const char* text, int32_t length, char* result,
                             int32_t size) {
  TextHolder holder(BXTextFromSizedEncoded(text, std::max(0, length), encoding));
  bool multiByte = false;
  // One byte from 0x80 up that takes trail bytes is enough to call the encoding multi-byte.
  for (int lead = 0x80; lead < 0x100 && !multiByte; ++lead)
    multiByte = BXHostMBLen(encoding, static_cast<uint8_t>(lead)) > 0;
  return toPDFText(holder, multiByte, result, size);
}

void PDFormatDateString(const BXTimeRec& time, char* buffer, size_t size) {
  if (size == 0) return;
  int length = snprintf(buffer, size, "D:%04d%02d%02d%02d%02d%02d", time.year, time.month, time.date,
                        time.hour, time.minute, time.second);
  // A date that was cut short gets no zone, nor does one whose offset lies below
  // -largestZoneOffset.
  if (length < 0 || static_cast<size_t>(length) >= size || time.gmtOffset < -largestZoneOffset) return;
  buffer += length;
  size -= static_cast<size_t>(length);
  if (time.gmtOffset == 0) {
    snprintf(buffer, size, "Z");
  } else {
    // The offset counts half hours: 11 gives +05'30' and -7 gives -03'30'.
    int halfHours = std::abs(static_cast<int>(time.gmtOffset));
    snprintf(buffer, size, "%c%02d'%02d'", time.gmtOffset < 0 ? '-' : '+', halfHours / 2, halfHours % 2 * 30);
  }
}

bool PDParseDateString(std::string_view text, BXTimeRec* time) {
  if (text.empty()) return false;
  // unlessDamaged reports whether an error occurred, hence the negation. `*time` is assigned last,
  // so it keeps its old value when the text does not parse.
  return !unlessDamaged([&] {
    const DateHolder date(BXDateNew());
    BXDateSetTimeFromString(date.get(), String(text).c_str(), kBXDatePDF);
    *time = BXDateGetLocalTime(date.get());
  });
}

BXBool PDParseDateString(const char* text, BXTimeRec* time) {
  // The explicit string_view selects the overload above; passing `text` itself would make this
  // function call itself without end.
  return text && PDParseDateString(std::string_view(text), time);
}

void PDGetVersionNumbers(uint16_t* major, uint16_t* rest) {
  *major = 7;
  *rest = 0;
}

int32_t PDDictCopyStringValue(KelObj dict, const char* key, char* buffer, int32_t size) {
  KelObj string = KelDictGetKeyString(dict, key);
  if (!isString(string)) return 0;
  int32_t length;
  const char* bytes = KelStringValue(string, &length);
  if (!buffer) return length;
  if (size <= 0) return 0;
  // Leaves room for the zero: a string of 10 bytes with a size of 8 copies 7 and returns 7, not
  // the full length as copyWhatFits would.
  length = std::min(length, size - 1);
  memcpy(buffer, bytes, static_cast<size_t>(length));
  buffer[length] = 0;
  return length;
}

bool PDColorValueNearlyEqual(const PDColorValueRec& a, const PDColorValueRec& b, BXFixed tolerance) {
  require(a.space == b.space && isKnownSpace(a.space));
  for (int i = 0; i < componentCount[a.space]; ++i) {
    // Widened to 64 bits because the difference of two 32-bit components can overflow.
    if (std::abs(int64_t{a.components[i]} - b.components[i]) > tolerance) return false;
  }
  return true;
}

void PDColorValueConvert(PDColorValueRec& color, int16_t space) {
  require(isKnownSpace(color.space) && isKnownSpace(space));
  if (color.space == space) return;
  double light[3]; /* red, green and blue */
  const BXFixed* c = color.components;
  // `c` points into `color` itself, so all of `light` must be computed before the components are
  // overwritten below. For CMYK, black darkens each channel: C = 0.25 and K = 0.5 leave a red of
  // 0.25, and sums above 1 count as 1.
  for (int i = 0; i < 3; ++i) {
    light[i] = color.space == kPDDeviceGray  ? c[0]
               : color.space == kPDDeviceRGB ? c[i]
                                             : one - std::min<int64_t>(one, int64_t{c[i]} + c[3]);
  }
  color.space = space;
  BXFixed* to = color.components;
  if (space == kPDDeviceGray) {
    to[0] = saturate<BXFixed>(0.30 * light[0] + 0.59 * light[1] + 0.11 * light[2] + 0.5);
  } else if (space == kPDDeviceRGB) {
    for (int i = 0; i < 3; ++i) to[i] = saturate<BXFixed>(light[i]);
  } else {
    // Black is what the brightest channel lacks, which makes at least one of the other inks zero.
    // Light of 0.75, 0.5, 0.25 gives K = 0.25 and C, M, Y = 0, 0.25, 0.5.
    double black = one - std::max({light[0], light[1], light[2]});
    for (int i = 0; i < 3; ++i) to[i] = saturate<BXFixed>(one - light[i] - black);
    to[3] = saturate<BXFixed>(black);
  }
}

int32_t PDColorValuePack(const PDColorValueRec& color) {
  if (!isKnownSpace(color.space)) return -1;
  uint32_t packed = 0;
  for (int i = 0; i < componentCount[color.space]; ++i) {
    // Rounds to the nearest step and clamps components outside 0 to 1: 32768 gives 128. The
    // product needs 64 bits.
    int64_t byte = std::clamp<int64_t>((int64_t{color.components[i]} * 255 + one / 2) / one, 0, 255);
    packed = packed << 8 | static_cast<uint32_t>(byte);
  }
  return static_cast<int32_t>(packed);
}

void PDColorValueUnpack(uint32_t packed, PDColorValueRec& color, int16_t space) {
  require(isKnownSpace(space));
  color.space = space;
  // Runs backwards because the last component sits in the lowest byte. 255 gives exactly 65536;
  // 128 gives 32896, which packs to 128 again.
  for (int i = componentCount[space]; i-- > 0; packed >>= 8) {
    color.components[i] = static_cast<BXFixed>((packed & 0xFF) * one / 255);
  }
}

}  // namespace tovk

using namespace tovk;

void PDSetHostEncoding(uint32_t charset, int32_t) {
  edge([&] {
    PDGlobals& state = makeGlobals();
    // Has to be set before fillHostTables, which reads the encoding from `state`.
    state.hostEncoding = charset;
    setHostEncoding(charset);
    for (int byte = 0; byte < 256; ++byte) {
      state.trailingBytes[byte] = static_cast<uint8_t>(BXHostMBLen(charset, static_cast<uint8_t>(byte)));
    }
    fillHostTables(state);
  });
}

uint32_t PDGetHostEncoding() { return PDGetGlobals() ? globals().hostEncoding : 0; }

int32_t PDHostMBLen(const char* text) {
  // Gives 0 for null text and on threads without the document layer, where `globals` must not be
  // called.
  return text && PDGetGlobals() ? globals().trailingBytes[static_cast<uint8_t>(*text)] : 0;
}

void PDXlateToHost(const char* text, char* result, int32_t length) {
  edge([&] { translate(globals().toHost, text, result, length); });
}

void PDXlateToPDFDocEnc(const char* text, char* result, int32_t length) {
  // fillHostTables enters only characters that the host writes as one byte, and each byte is
  // looked up by itself. Text with multi-byte characters needs PDXlateToExtPDFDocEnc.
  edge([&] { translate(globals().fromHost, text, result, length); });
}

int32_t PDXlateToExtHost(const char* text, int32_t length, char* result, int32_t size) {
  return edge([&] {
    TextHolder holder(BXTextFromSizedPDText(text, std::max(0, length)));
    const char* encoded = BXTextGetEncoded(holder.get(), PDGetHostEncoding());
    // The length comes from strlen, so it leaves out the terminator, and the caller's buffer does
    // not get one either.
    return copyWhatFits(encoded, static_cast<int32_t>(strlen(encoded)), result, size);
  });
}

int32_t PDXlateToExtPDFDocEnc(const char* text, int32_t length, BXBool unicode, char* result, int32_t size) {
  return edge([&] {
    TextHolder holder(BXTextFromSizedEncoded(text, std::max(0, length), PDGetHostEncoding()));
    return toPDFText(holder, unicode != 0, result, size);
  });
}
