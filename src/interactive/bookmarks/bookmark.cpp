/* The entries of one bookmark, and the search by title. */
#include "interactive/bookmarks/bookmark.h"

#include <algorithm>

#include "interactive/actions/action.h"
#include "interactive/entries.h"
#include "objects/accessors.h"
#include "support/text/text.h"

namespace tovk {
namespace {

constexpr int32_t anyDepth = -1;

/* Returns the Title. Little-endian UTF-16, which PDF does not allow, is converted to big-endian. */
String titleOf(PDBookmark item) {
  String title(stringBytes(entryOf(item, atoms::Title)));
  if (title.starts_with("\xFF\xFE")) {
    for (size_t i = 0; i + 1 < title.size(); i += 2) std::swap(title[i], title[i + 1]);
  }
  return title;
}

TextHolder textOf(std::string_view bytes) {
  return TextHolder(BXTextFromSizedPDText(bytes.data(), static_cast<int32_t>(bytes.size())));
}

bool hasTitle(PDBookmark item, std::string_view wanted) {
  const String title = titleOf(item);
  const size_t lengthAsUTF16 = 2 * wanted.size() + 2;
  if (title.size() != wanted.size() && title.size() != lengthAsUTF16) return false;
  return BXTextCmp(textOf(title).get(), textOf(wanted).get()) == 0;
}

PDBookmark findByTitle(PDBookmark start, std::string_view title, int32_t maxDepth) {
  struct Pending {
    PDBookmark item;
    int32_t depth;
  };
  Visited visited;
  Vector<Pending> pending{{start, 0}};
  while (!pending.empty()) {
    const auto [item, depth] = pending.back();
    pending.pop_back();
    if (!isDict(item) || !visited.first(item)) continue;
    if (hasTitle(item, title)) return item;
    if (depth > 0) pending.push_back({KelDictGet(item, atoms::Next), depth});
    if (maxDepth == anyDepth || depth < maxDepth)
      pending.push_back({KelDictGet(item, atoms::First), depth + 1});
  }
  return kelNullObj;
}

}  // namespace

int32_t storedCount(PDBookmark item) {
  const KelObj count = entryOf(item, atoms::Count);
  return isNumber(count) ? KelIntegerValue(count) : 0;
}

int32_t countVisibleBelow(PDBookmark root) {
  int32_t count = -1; /* starts at -1 because the loop counts the root too */
  Visited listed;
  listed.first(root);
  Vector<PDBookmark> pending{root};
  while (!pending.empty()) {
    const PDBookmark item = pending.back();
    pending.pop_back();
    ++count;
    if (count > 0 && storedCount(item) <= 0) continue;
    for (KelObj child = KelDictGet(item, atoms::First); isDict(child) && listed.first(child);
         child = KelDictGet(child, atoms::Next))
      pending.push_back(child);
  }
  return count;
}

void PDBookmarkAdjustOpenCount(PDBookmark item, int64_t delta) {
  Visited visited;
  for (; isDict(item) && visited.first(item); item = KelDictGet(item, atoms::Parent)) {
    const int64_t count = storedCount(item);
    const bool closed = count < 0;
    const int64_t visible = std::clamp<int64_t>(std::abs(count) + delta, 0, INT32_MAX);
    putInteger(item, atoms::Count, static_cast<int32_t>(closed ? -visible : visible));
    if (closed) return;
  }
}

}  // namespace tovk

using namespace tovk;

BXBool PDBookmarkIsValid(PDBookmark bookmark) { return KelObjGetType(bookmark) != KelTypeNull; }

BXBool PDBookmarkEqual(PDBookmark bookmark, PDBookmark other) { return KelObjEqual(bookmark, other); }

KelObj PDBookmarkGetKelObj(PDBookmark bookmark) {
  return PDBookmarkIsValid(bookmark) ? bookmark : kelNullObj;
}

PDBookmark PDBookmarkFromKelObj(KelObj obj) {
  edge([&] { require(!isNull(obj), err::badBookmark); });
  return obj;
}

int32_t PDBookmarkGetCount(PDBookmark bookmark) {
  return edge([&] { return std::max(storedCount(bookmark), 0); });
}

PDBookmark PDBookmarkGetByTitle(PDBookmark bookmark, const char* title, int32_t length, int32_t depth) {
  return edge([&] { return findByTitle(bookmark, clientBytes(title, length), depth); });
}

int32_t PDBookmarkGetTitle(PDBookmark bookmark, char* buffer, int32_t size) {
  return edge([&] {
    if (!isString(entryOf(bookmark, atoms::Title))) return 0;
    const String title = titleOf(bookmark);
    const auto length = static_cast<int32_t>(title.size());
    if (!buffer) return length;
    if (size <= 0) return 0;
    const int32_t zeros = std::min(title.starts_with("\xFE\xFF") ? 2 : 1, size);
    const int32_t copied = std::min(length, size - zeros);
    std::fill_n(std::copy_n(title.data(), copied, buffer), zeros, '\0');
    return copied;
  });
}

void PDBookmarkSetTitle(PDBookmark bookmark, const char* title, int32_t length) {
  edge([&] {
    const String bytes(clientBytes(title, length));
    if (stringBytes(KelDictGet(bookmark, atoms::Title)) == bytes) return;
    changeBookmark(bookmark, atoms::Title, [&] { putString(bookmark, atoms::Title, bytes); });
  });
}

BXBool PDBookmarkIsOpen(PDBookmark bookmark) {
  return edge([&] { return BXBool{!PDBookmarkHasChildren(bookmark) || storedCount(bookmark) > 0}; });
}

void PDBookmarkSetOpen(PDBookmark bookmark, BXBool open) {
  edge([&] {
    int32_t count = std::max(storedCount(bookmark), -INT32_MAX);
    /* An item with children but no Count is closed; compute the negative Count that it should have. */
    if (open && count == 0 && isDict(bookmark)) count = -countVisibleBelow(bookmark);
    if (open ? count >= 0 : count <= 0) return;
    BXNotifyBookmarkWillChange(bookmark, atoms::Count);
    BXNotifyBookmarkWillChangeOpenState(bookmark, open);
    const BXErrorCode error = attempt([&] {
      const PDEKelDocDirtyGuard unmodified(KelObjGetDoc(bookmark));
      putInteger(bookmark, atoms::Count, -count);
      PDBookmarkAdjustOpenCount(KelDictGet(bookmark, atoms::Parent), -count);
    });
    BXNotifyBookmarkDidChange(bookmark, atoms::Count, error);
    BXNotifyBookmarkDidChangeOpenState(bookmark, open);
    raiseIf(error);
  });
}

BXBool PDBookmarkGetColor(PDBookmark bookmark, PDColorValue color) {
  return edge([&] {
    require(color);
    const auto stored = colorEntry(bookmark);
    *color = stored.value_or(rgbBlack);
    return BXBool{stored.has_value()};
  });
}

void PDBookmarkSetColor(PDBookmark bookmark, const PDColorValueRec* color) {
  edge([&] {
    if (isSameColor(checkedRGB(color), colorEntry(bookmark).value_or(rgbBlack))) return;
    changeBookmark(bookmark, atoms::C, [&] {
      if (isSameColor(*color, rgbBlack)) return KelDictRemove(bookmark, atoms::C);
      putColorEntry(bookmark, *color);
    });
  });
}

int32_t PDBookmarkGetFlags(PDBookmark bookmark) {
  return edge([&] { return KelDictGetInt(bookmark, atoms::F); });
}

void PDBookmarkSetFlags(PDBookmark bookmark, int32_t flags) {
  edge([&] {
    if (flags == PDBookmarkGetFlags(bookmark)) return;
    changeBookmark(bookmark, atoms::F, [&] {
      if (flags == 0) return KelDictRemove(bookmark, atoms::F);
      putInteger(bookmark, atoms::F, flags);
    });
  });
}

PDAction PDBookmarkGetAction(PDBookmark bookmark) {
  return edge([&] { return PDDictGetActionOrDest(bookmark); });
}

void PDBookmarkSetAction(PDBookmark bookmark, PDAction action) {
  edge([&] { changeBookmark(bookmark, atoms::A, [&] { PDDictSetAction(bookmark, action); }); });
}

void PDBookmarkRemoveAction(PDBookmark bookmark) { PDBookmarkSetAction(bookmark, kelNullObj); }
