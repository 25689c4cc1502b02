#include "document/catalog.h"

#include <algorithm>
#include <cstring>

#include "document/document.h"
#include "document/preferences.h"
#include "objects/document.h"
#include "objects/entries.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

struct Named {
  int32_t code;
  BXAtom name;
};

constexpr Named pageModes[] = {
    {kPDPageModeUseNone, atoms::UseNone},
    {kPDPageModeUseThumbs, atoms::UseThumbs},
    {kPDPageModeUseOutlines, atoms::UseOutlines},
    {kPDPageModeFullScreen, atoms::FullScreen},
    {kPDPageModeUseOC, atoms::UseOC},
    {kPDPageModeUseAttachments, atoms::UseAttachments},
};

constexpr Named pageLayouts[] = {
    {kPDLayoutSinglePage, atoms::SinglePage},       {kPDLayoutOneColumn, atoms::OneColumn},
    {kPDLayoutTwoColumnLeft, atoms::TwoColumnLeft}, {kPDLayoutTwoColumnRight, atoms::TwoColumnRight},
    {kPDLayoutTwoPageLeft, atoms::TwoPageLeft},     {kPDLayoutTwoPageRight, atoms::TwoPageRight},
};

/* Returns the code that `table` has for the name `value`, or 0. */
template <size_t n>
int32_t codeOf(const Named (&table)[n], KelObj value) {
  if (!isName(value)) return 0;
  for (const Named& entry : table) {
    if (entry.name == KelNameValue(value)) return entry.code;
  }
  return 0;
}

/* Stores the name that `table` has for `code`. Code 0 removes the entry. */
template <size_t n>
void putCode(const Named (&table)[n], KelObj dict, BXAtom key, int32_t code) {
  if (code == 0) {
    KelDictRemove(dict, key);
    return;
  }
  auto entry = std::find_if(std::begin(table), std::end(table),
                            [&](const Named& named) { return named.code == code; });
  require(entry != std::end(table));
  putName(dict, key, entry->name);
}

KelObj viewerPreferences(PDDocRec& doc) { return dictOf(doc.catalog, atoms::ViewerPreferences); }

KelObj viewerPreferencesToChange(PDDocRec& doc) {
  if (!isDict(viewerPreferences(doc))) {
    KelDictPut(doc.catalog, atoms::ViewerPreferences, KelNewDict(doc.kel, false, 0));
  }
  return viewerPreferences(doc);
}

PDDocRec& changeable(PDDoc doc) {
  PDDocRec& it = checked(doc);
  PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify);
  return it;
}

bool isFullScreen(PDDocRec& doc) {
  return codeOf(pageModes, KelDictGet(doc.catalog, atoms::PageMode)) == kPDPageModeFullScreen;
}

void setFullScreen(PDDocRec& doc, bool on) {
  if (on == isFullScreen(doc)) return;
  if (on) {
    int32_t mode = codeOf(pageModes, KelDictGet(doc.catalog, atoms::PageMode));
    putCode(pageModes, viewerPreferencesToChange(doc), atoms::NonFullScreenPageMode, mode);
    putCode(pageModes, doc.catalog, atoms::PageMode, kPDPageModeFullScreen);
  } else {
    KelObj preferences = viewerPreferencesToChange(doc);
    putCode(pageModes, doc.catalog, atoms::PageMode,
            codeOf(pageModes, KelDictGet(preferences, atoms::NonFullScreenPageMode)));
    KelDictRemove(preferences, atoms::NonFullScreenPageMode);
  }
}

}  // namespace

BXBool PDDocIsTagged(PDDoc doc) {
  return edge([&] {
    PDDocRec& it = checked(doc);
    return isDict(KelDictGet(it.catalog, atoms::StructTreeRoot)) &&
           asBoolean(entryOf(dictOf(it.catalog, atoms::MarkInfo), atoms::Marked)).value_or(false);
  });
}

bool PDDocIsLeftToRight(PDDoc doc) {
  if (preferences().readingDirection) return preferences().readingDirection == readLeftToRight;
  return nameOf(viewerPreferences(checked(doc)), atoms::Direction) != atoms::R2L;
}

bool PDDocNamesReadingDirection(PDDoc doc) {
  return preferences().readingDirection ||
         nameOf(viewerPreferences(checked(doc)), atoms::Direction) != BXAtomNull;
}

KelObj PDDocNewIndirectDict(PDDoc doc) { return KelNewDict(checked(doc).kel, true, 0); }

}  // namespace tovk

using namespace tovk;

void PDDocGetVersion(PDDoc doc, uint16_t* major, uint16_t* minor) {
  edge([&] { KelDocGetVersion(checked(doc).kel, &required(major), &required(minor)); });
}

int32_t PDDocGetID(PDDoc doc, int32_t which, uint8_t* buffer, int32_t size) {
  return edge([&]() -> int32_t {
    PDDocRec& it = checked(doc);
    require(which == 0 || which == 1);
    const char *changing, *permanent;
    int32_t changingLength, permanentLength;
    if (!KelDocGetID(it.kel, &changing, &permanent, &changingLength, &permanentLength)) return 0;
    int32_t length = std::min(which == 0 ? permanentLength : changingLength, std::max(0, size));
    if (buffer && length > 0) memcpy(buffer, which == 0 ? permanent : changing, static_cast<size_t>(length));
    return length;
  });
}

int32_t PDDocGetPageMode(PDDoc doc) {
  return edge([&]() -> int32_t {
    PDDocRec& it = checked(doc);
    if (!isFullScreen(it)) return codeOf(pageModes, KelDictGet(it.catalog, atoms::PageMode));
    KelObj preferences = viewerPreferences(it);
    if (!isDict(preferences)) return 0;
    return codeOf(pageModes, KelDictGet(preferences, atoms::NonFullScreenPageMode));
  });
}

void PDDocSetPageMode(PDDoc doc, int32_t mode) {
  edge([&] {
    PDDocRec& it = changeable(doc);
    if (mode == kPDPageModeFullScreen) {
      setFullScreen(it, true);
    } else if (isFullScreen(it)) {
      putCode(pageModes, viewerPreferencesToChange(it), atoms::NonFullScreenPageMode, mode);
    } else {
      putCode(pageModes, it.catalog, atoms::PageMode, mode);
    }
  });
}

BXBool PDDocGetFullScreen(PDDoc doc) {
  return edge([&] { return BXBool{isFullScreen(checked(doc))}; });
}

void PDDocSetFullScreen(PDDoc doc, BXBool on) {
  edge([&] { setFullScreen(changeable(doc), on != 0); });
}

int32_t PDDocGetPageLayout(PDDoc doc) {
  return edge([&] { return codeOf(pageLayouts, KelDictGet(checked(doc).catalog, atoms::PageLayout)); });
}

void PDDocSetPageLayout(PDDoc doc, int32_t layout) {
  edge([&] { putCode(pageLayouts, changeable(doc).catalog, atoms::PageLayout, layout); });
}

KelObj PDDocGetOpenAction(PDDoc doc) {
  return edge([&] { return KelDictGet(checked(doc).catalog, atoms::OpenAction); });
}

void PDDocSetOpenAction(PDDoc doc, KelObj action) {
  edge([&] {
    PDDocRec& it = changeable(doc);
    KelDictPut(it.catalog, atoms::OpenAction, isNull(action) ? kelNullObj : action);
  });
}

void PDDocRemoveOpenAction(PDDoc doc) { PDDocSetOpenAction(doc, KelNewNull()); }
