#include "fonts/records/problems.h"

#include "document/document.h"
#include "fonts/codes/collections.h"

namespace tovk {
namespace {

/* Bits of the document's `notedOnce`. A set bit means that the document's error list already has an error
 * of that kind, so no other is added. */
constexpr uint32_t notedFontError = 0x1;
constexpr uint32_t notedMissingResource = 0x100;
constexpr uint32_t notedMissingCharacters = 0x200;
/* A missing CMap sets all these bits, also notedFontError, to suppress the errors that follow from it. */
constexpr uint32_t notedWithMissingCMap = 0x55;

}  // namespace

void PDFontReportError(PDDoc doc, BXErrorCode code, std::string_view name) {
  if (doc->notedOnce & notedFontError) return;
  const String bytes(name);
  const bool isUTF8 = BXIsValidUTF8(bytes.c_str(), static_cast<int32_t>(bytes.size()));
  const TextHolder text(isUTF8 ? BXTextFromUnicode(bytes.c_str(), kBXTextUTF8)
                               : BXTextFromEncoded(bytes.c_str(), PDGetHostEncoding()));
  PDDocNoteError(doc, code, text.get());
  doc->notedOnce |= notedFontError;
}

void PDFontReportOnce(PDFont font, BXErrorCode code) {
  const bool lacksCharacters = code == err::substituteLacksCharacters;
  const uint32_t kind = lacksCharacters ? notedMissingCharacters : notedMissingResource;
  if (font->doc->notedOnce & kind) return;
  const TextHolder name(BXTextNew());
  PDFontGetBXTextName(font, false, name.get());
  PDDocNoteError(font->doc, code, name.get());
  font->doc->notedOnce |= kind;

  const CJKCollection* collection = findCJKCollection(font->cidSystemInfo);
  if (!collection) return;
  const bool supportHelps = lacksCharacters ? PDFontGetCIDSystemSupplement(font) <= collection->lastSupplement
                                            : code == err::noSubstituteFont || code == err::noCMap;
  if (supportHelps) PDDocNoteErrorString(font->doc, collection->supportNeeded, nullptr);
}

void reportMissingCMap(PDFont font) {
  const CJKCollection* collection = findCJKCollection(font->cidSystemInfo);
  PDDocNoteErrorString(font->doc, err::noCMap, nullptr);
  PDDocNoteErrorString(font->doc, collection ? collection->supportNeeded : err::noCMap, nullptr);
  font->doc->notedOnce |= notedWithMissingCMap;
}

}  // namespace tovk
