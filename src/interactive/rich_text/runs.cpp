/*
 * Stores lists in cabinets under decimal keys, and on top of that appends, walks and joins runs of
 * text. The next key comes from the number of entries, so a list must stay numbered from 0 without
 * gaps: after a removal in the middle, an append would overwrite the last entry. Plain text is
 * made by joining the runs, with the first run's flag deciding how paragraphs are separated.
 */
#include "interactive/rich_text/runs.h"

#include <charconv>

#include "interactive/rich_text/rich_text.h"
#include "support/errors.h"

namespace tovk {

String indexKey(int32_t index) {
  // The longest value, -2147483648, takes 11 characters.
  char digits[12];
  return String(digits, std::to_chars(digits, std::end(digits), index).ptr);
}

String nextKey(BXCab list) { return indexKey(BXCabNumEntries(list)); }

Vector<String> keysOf(BXCab cabinet) {
  Vector<String> keys;
  // The callback is a plain function pointer, so the lambda captures nothing and receives the list
  // through the last argument.
  const BXCabEnumProc collect = [](BXCab, const char* key, int16_t, void* list) -> BXBool {
    static_cast<Vector<String>*>(list)->emplace_back(key);
    return true;
  };
  BXCabEnum(cabinet, collect, &keys);
  return keys;
}

CabHolder copyOfStyle(BXCab style) { return CabHolder(style ? BXCabDup(style) : BXCabNew()); }

BXCab PDRichTextLastRun(BXCab runs) {
  const int32_t count = BXCabNumEntries(runs);
  return count == 0 ? nullptr : BXCabGetCab(runs, indexKey(count - 1).c_str());
}

void PDRichTextAppendRun(BXCab runs, CabHolder run) {
  const String key = nextKey(runs);
  BXCabPutCab(runs, key.c_str(), run.release());
}

CabHolder PDRichTextFromPlainText(std::u16string_view text) {
  CabHolder runs(BXCabNew());
  BXCabPutText(runs.get(), "0:text", textFromUnits(text));
  return runs;
}

std::u16string_view textOfRun(BXCab run) {
  const BXText text = BXCabGetText(run, runKey::text);
  return text ? textUnits(text) : u"";
}

bool isOwnMarkup(BXCab runs) {
  const BXCab first = BXCabGetCab(runs, "0");
  return !first || BXCabGetBool(first, runKey::ownMarkup, true);
}

String16 joinRuns(BXCab runs, ParagraphBreaks breaks) {
  String16 text;
  size_t paragraphStart = 0;
  bool paragraphEnded = false;
  for (const String& key : keysOf(runs)) {
    const BXCab run = BXCabGetCab(runs, key.c_str());
    if (!run) continue;
    // The break waits until another run follows, so the last paragraph gets none.
    if (paragraphEnded) {
      // The size test keeps an empty paragraph from claiming the previous one's carriage return.
      // With paragraphs "a\r", "" and "b", the mode `missing` gives "a\r\rb".
      const bool hasBreak = text.size() > paragraphStart && text.ends_with(u'\r');
      if (breaks == ParagraphBreaks::all || (breaks == ParagraphBreaks::missing && !hasBreak)) text += u'\r';
      paragraphStart = text.size();
    }
    text += textOfRun(run);
    paragraphEnded = BXCabGetBool(run, runKey::endParagraph, false);
  }
  return text;
}

void PDRichTextRemoveControlChars(BXCab runs) {
  auto isControl = [](char16_t c) { return c < u' ' && c != u'\t' && c != u'\n' && c != u'\r'; };
  for (const String& key : keysOf(runs)) {
    const BXCab run = BXCabGetCab(runs, key.c_str());
    if (!run) continue;
    String16 text(textOfRun(run));
    // Only runs that lost a character are written back.
    if (std::erase_if(text, isControl) > 0) BXCabPutText(run, runKey::text, textFromUnits(text));
  }
}

BXText PDRichTextToPlainText(BXCab runs) {
  return edge([&] {
    require(runs);
    return textFromUnits(joinRuns(runs, isOwnMarkup(runs) ? ParagraphBreaks::missing : ParagraphBreaks::all));
  });
}

}  // namespace tovk
