/*
 * Converts dates and texts between the forms that XMP, PDF files and the library use. Texts pass
 * through a BXText in both directions, which leaves the encoding of PDF strings to the library.
 * Dates are carried over field by field; a PDF date string is first parsed and written out again
 * by a BXDate, so that the scan meets one regular form.
 */
#include "document/metadata/xmp_values.h"

#include <algorithm>
#include <cstdio>

#include "document/date_record.h"
#include "document/host_text.h"
#include "support/checked.h"
#include "support/text/text.h"
#include "support/time/clock.h"

namespace tovk {

XMPDateTime BXTimeRecToXMPDateTime(const BXTimeRec& time) {
  const int zone = zoneOf(time);
  // The zone counts half hours, and XMP wants its sign apart from its size: -7 becomes sign -1, 3
  // hours and 30 minutes.
  const int sign = (zone > 0) - (zone < 0);
  const int halfHours = std::abs(zone);
  return {time.year,   time.month, time.date,     time.hour,          time.minute,
          time.second, sign,       halfHours / 2, halfHours % 2 * 30, time.millisecond * 1000};
}

BXTimeRec XMPDateTimeToBXTimeRec(const XMPDateTime& date) {
  BXTimeRec time = {};
  time.year = static_cast<int16_t>(date.year);
  // An XMP date may consist of a year alone, with month and day 0. They are raised to 1 to give a
  // real calendar day.
  time.month = static_cast<int16_t>(std::max(1, date.month));
  time.date = static_cast<int16_t>(std::max(1, date.day));
  time.hour = static_cast<int16_t>(date.hour);
  time.minute = static_cast<int16_t>(date.minute);
  time.second = static_cast<int16_t>(date.second);
  // A zone of 5:45 gives 2 * 5 + 45 / 30 = 11, which is 5:30. The sign is applied afterwards, so
  // zones on both sides of UTC are truncated towards zero.
  const int halfHours = 2 * date.zoneHour + date.zoneMinute / 30;
  time.gmtOffset = static_cast<int16_t>(date.zoneSign < 0 ? -halfHours : halfHours);
  return time;
}

String XMPDateTimeToPDFDateString(const XMPDateTime& date) {
  char text[100];
  int length = snprintf(text, sizeof text, "D:%04d%02d%02d%02d%02d%02d", date.year, std::max(1, date.month),
                        std::max(1, date.day), date.hour, date.minute, date.second);
  // The zone is written over the terminating null of the date, as in "D:20240301120000" followed
  // by "+05'45'".
  char* const zone = text + length;
  const size_t room = sizeof text - static_cast<size_t>(length);
  if (date.zoneSign == 0) {
    snprintf(zone, room, "Z");
  } else {
    snprintf(zone, room, "%c%02d'%02d'", date.zoneSign < 0 ? '-' : '+', date.zoneHour, date.zoneMinute);
  }
  return text;
}

std::optional<XMPDateTime> PDFDateStringToXMPDateTime(std::string_view text) {
  const DateHolder date(BXDateNew());
  if (unlessDamaged([&] { BXDateSetTimeFromString(date.get(), String(text).c_str(), kBXDatePDF); }))
    return std::nullopt;
  const Owned<char> complete(BXDateGetTimeString(date.get(), kBXDatePDF));
  XMPDateTime read;
  char sign = 'Z';
  // For "-03'30'" all three zone items are read. After a "Z" the scan ends at the sign, and the
  // zone's hour and minute keep their initial values.
  sscanf(complete.get(), "D:%4d%2d%2d%2d%2d%2d%c%2d'%2d", &read.year, &read.month, &read.day, &read.hour,
         &read.minute, &read.second, &sign, &read.zoneHour, &read.zoneMinute);
  read.zoneSign = sign == '+' ? 1 : sign == '-' ? -1 : 0;
  return read;
}

String BXTextToUnicodeString(BXText text) {
  const Owned<char> bytes(static_cast<char*>(BXTextGetUnicodeCopy(text, kBXTextUTF8)));
  return bytes ? String(bytes.get()) : String();
}

BXText textFromUTF8(std::string_view utf8) {
  return BXTextFromSizedUnicode(utf8.data(), kBXTextUTF8, checkedCast<int32_t>(utf8.size()));
}

String pdfTextToUTF8(std::string_view textString) {
  const TextHolder text(BXTextFromSizedPDText(textString.data(), checkedCast<int32_t>(textString.size())));
  return BXTextToUnicodeString(text.get());
}

String UTF8ToPDFText(std::string_view utf8) {
  const TextHolder text(textFromUTF8(utf8));
  int32_t length = 0;
  const Owned<char> bytes(BXTextGetPDTextCopy(text.get(), &length));
  // The length must be passed along, because a PDF text string in UTF-16 can contain zero bytes.
  return String(bytes.get(), static_cast<size_t>(length));
}

KelObj UTF8ToKelString(std::string_view utf8, KelDoc doc) {
  const String bytes = UTF8ToPDFText(utf8);
  return KelNewString(doc, false, bytes.data(), checkedCast<int32_t>(bytes.size()));
}

}  // namespace tovk
