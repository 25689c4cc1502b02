/* XMP has UTF-8 and dates of its own, where a PDF file has text strings and date strings. These convert
 * between them. */
#pragma once

#include <optional>
#include <string_view>

#include "platform/xmp/xmp.h"
#include "tovk/kel.h"

namespace tovk {

XMPDateTime BXTimeRecToXMPDateTime(const BXTimeRec& time);
/* The time zone offset is truncated to a multiple of half an hour. */
BXTimeRec XMPDateTimeToBXTimeRec(const XMPDateTime& date);
/* These two keep the minutes of the time zone. The second returns nullopt for a text that is no date. */
String XMPDateTimeToPDFDateString(const XMPDateTime& date);
std::optional<XMPDateTime> PDFDateStringToXMPDateTime(std::string_view text);

/* The text in UTF-8. */
String BXTextToUnicodeString(BXText text);
/* A new text, which the caller destroys. */
BXText textFromUTF8(std::string_view utf8);

String pdfTextToUTF8(std::string_view textString);
String UTF8ToPDFText(std::string_view utf8);
/* A new direct text string. */
KelObj UTF8ToKelString(std::string_view utf8, KelDoc doc);

}  // namespace tovk
