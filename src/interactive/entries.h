/* What annotations, actions and bookmarks have in common: colors, the bytes that clients pass, and errors
 * that may be hidden from them. */
#pragma once

#include <optional>
#include <string_view>

#include "interactive/error_codes.h"
#include "objects/entries.h"
#include "support/atoms.h"
#include "tovk/pd/color_value.h"

namespace tovk {

/* A client's pointer and length. Raises for a negative length, and for a null pointer with a positive one. */
std::string_view clientBytes(const char* bytes, int32_t length);

/* Turns kPDAfterLast, kPDBeforeFirst or an index to insert after into the index of the new element. */
int32_t insertionIndex(KelObj array, int32_t addAfter);

inline constexpr PDColorValueRec rgbBlack = {kPDDeviceRGB, {}};

/* The C entry as RGB; empty unless it is an array of 1, 3 or 4 numbers. */
std::optional<PDColorValueRec> colorEntry(KelObj dict);
/* Stores C as a new array, since an old one may be shared or have another length. */
void putColorEntry(KelObj dict, const PDColorValueRec& rgb);
/* Raises for a null color and for one that is not RGB. */
const PDColorValueRec& checkedRGB(const PDColorValueRec* color);
/* Whether no component differs by more than 1/256. */
bool isSameColor(const PDColorValueRec& a, const PDColorValueRec& b);

/* Raises `code` if that error must not be hidden from the caller; otherwise returns. Only damage is hidden
 * (see isDamage), and not even that while PDGetRaiseOriginalErrors() is true. */
void raiseUnlessHideable(BXErrorCode code);

/* The result of `read`, or `fallback` when that raises an error that may be hidden. */
template <class T, class F>
T readOr(T fallback, F&& read) {
  raiseUnlessHideable(attempt([&] { fallback = read(); }));
  return fallback;
}

/* Runs `body`, and raises `code` in place of any error that may be hidden. */
template <class F>
void reportErrorsAs(BXErrorCode code, F&& body) {
  const BXErrorCode original = attempt(body);
  raiseUnlessHideable(original);
  require(!original, code);
}

}  // namespace tovk
