#include "fonts/realization/warnings.h"

#include <algorithm>

#include "document/document.h"
#include "fonts/records/problems.h"
#include "support/warnings.h"

namespace tovk {

void FontWarning::ReportToDocument() const {
  const auto isRecoverable = [](const FontWarningItem& item) {
    return item.flags & FontWarningItem::recoverable;
  };
  if (std::ranges::all_of(items_, isRecoverable)) return;
  for (const FontWarningItem& item : items_) {
    if (item.flags & FontWarningItem::implementationLimit)
      PDDocNoteErrorString(font_->doc, err::textTooLarge, nullptr);
    else
      PDFontReportError(font_, PDFontCheckEmbedded(font_) ? err::cannotExtractFont : err::cannotFindFont);
  }
}

void FontWarning::Report() const {
  if (items_.empty() || !BXWarningHandlerWants(kBXWarningFont)) return;
  const KelObj dictionary = font_->fontDict;
  const uintptr_t number = dictionary.indirect ? static_cast<uintptr_t>(KelObjGetID(dictionary)) : 0;
  const uintptr_t generation = dictionary.indirect ? KelObjGetGeneration(dictionary) : 0;
  for (const FontWarningItem& item : items_) {
    const FontWarningInfo info = {item.flags, font_, item.glyphID};
    BXWarningDispatch(kBXWarningFont, item.kind, reinterpret_cast<uintptr_t>(font_->doc->kel), number,
                      generation, &info);
  }
}

}  // namespace tovk
