/* An annotation stores its text twice: plain in Contents, and styled in RC. Some programs edit only
 * Contents, so Contents wins when the two differ. */
#include "document/text_strings.h"
#include "interactive/annotations/annotation.h"
#include "interactive/rich_text/rich_text.h"
#include "interactive/rich_text/runs.h"

namespace tovk {
namespace {

String16 textEntry(PDAnnot annot, BXAtom key) {
  const TextHolder text(textFromString(KelDictGet(annot, key)));
  return String16(textUnits(text.get()));
}

/* The runs of RC. After a parse error, the runs that were read until then. */
CabHolder PDAnnotParseRC(PDAnnot owner) {
  CabHolder runs(BXCabNew());
  if (const String16 markup = textEntry(owner, atoms::RC); !markup.empty())
    parseRichText(markup, runs.get(), nullptr);
  return runs;
}

/* Every line end as one carriage return. */
String16 withCarriageReturns(std::u16string_view text) {
  String16 result;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != u'\n')
      result += text[i];
    else if (i == 0 || text[i - 1] != u'\r')
      result += u'\r';
  }
  return result;
}

/* Whether the runs hold the text `contents`. Producers differ in how they end a line, and in whether a
 * paragraph's text includes its line end. */
bool matchesContents(BXCab runs, std::u16string_view contents) {
  const String16 wanted = withCarriageReturns(contents);
  for (const auto breaks : {ParagraphBreaks::none, ParagraphBreaks::all, ParagraphBreaks::missing})
    if (withCarriageReturns(joinRuns(runs, breaks)) == wanted) return true;
  return false;
}

void removeText(PDAnnot owner) {
  const BXAtom key = KelDictKnown(owner, atoms::RC) ? atoms::RC : atoms::Contents;
  if (!KelDictKnown(owner, key)) return;
  changeAnnot(owner, key, [&] {
    KelDictRemove(owner, atoms::Contents);
    KelDictRemove(owner, atoms::RC);
  });
}

void storeText(PDAnnot owner, BXCab runs) {
  PDRichTextRemoveControlChars(runs);
  const TextHolder plain(PDRichTextToPlainText(runs));
  int32_t length = 0;
  const Owned<char> contents(BXTextGetPDTextCopy(plain.get(), &length));
  const String markup = writeRichText(runs, nullptr, false);
  changeAnnot(owner, atoms::RC, [&] {
    if (textUnits(plain.get()).empty())
      KelDictRemove(owner, atoms::Contents);
    else
      PDTextAnnotSetContentsInternal(owner, clientBytes(contents.get(), length));
    putString(owner, atoms::RC, markup);
  });
}

}  // namespace

BXCab PDAnnotGetRichContents(PDAnnot annot) {
  return edge([&]() -> BXCab {
    const PDAnnot owner = PDAnnotPopupOwner(annot);
    CabHolder runs = PDAnnotParseRC(owner);
    const String16 contents = textEntry(owner, atoms::Contents);
    if (!contents.empty() && !matchesContents(runs.get(), contents))
      return PDRichTextFromPlainText(contents).release();
    return BXCabNumEntries(runs.get()) > 0 ? runs.release() : nullptr;
  });
}

void PDAnnotSetRichContents(PDAnnot annot, BXCab runs) {
  edge([&] {
    const PDAnnot owner = PDAnnotPopupOwner(annot);
    if (runs && BXCabNumEntries(runs) > 0)
      storeText(owner, runs);
    else
      removeText(owner);
  });
}

}  // namespace tovk
