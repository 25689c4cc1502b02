/*
 * Runs a string through the first reader of a pair and, if there is a second, feeds it the first
 * one's output. The whole result is built in memory before anything is copied out, so its full
 * size is known even when the caller's buffer is too small.
 */
#include "fonts/cmaps/pair.h"

#include <algorithm>
#include <optional>

#include "fonts/codes/translation.h"
#include "fonts/encodings/encoding_record.h"
#include "fonts/records/font.h"
#include "support/checked.h"

namespace tovk {
namespace {

/* Returns nullopt if `text` ends in the middle of a code. */
std::optional<String> translate(const PDCodeReader& reader, std::string_view text) {
  if (reader.completeLength(text) < text.size()) return std::nullopt;
  return PDXlateWithConverter(reader, text);
}

}  // namespace

int32_t BXCMapPairFromFontEncoding(BXCMapPair* pair, PDFont font) {
  return edge([&] {
    require(pair != nullptr);
    *pair = {&PDFontAcquireEncodingRec(&checked(font)).reader, nullptr};
    return 0;
  });
}

BXCMapPair* BXCMapPairNew() {
  return edge([] { return new (BXmallocOrRaise(sizeof(BXCMapPair))) BXCMapPair{}; });
}

int32_t BXCMapPairTranslate(const BXCMapPair* pair, const char* bytes, int32_t length, char* out,
                            int32_t outSize, int32_t* status) {
  std::optional<String> result;
  int32_t needed = 0;
  const BXErrorCode error = attempt([&] {
    require(pair && pair->first);
    // Null `bytes` or a negative `length` counts as an empty string.
    result = translate(*pair->first, {bytes, bytes ? static_cast<size_t>(std::max(length, 0)) : 0});
    if (result && pair->second) result = translate(*pair->second, *result);
    needed = result ? checkedCast<int32_t>(result->size(), err::outOfMemory) : 0;
  });
  if (status) *status = error == err::outOfMemory ? kPairNoMemory : result ? kPairTranslated : kPairBadCode;
  // Without a buffer the size comes back positive, so a client can ask for it first and then
  // allocate.
  if (!out) return needed;
  std::copy_n(result ? result->data() : nullptr, std::min(needed, std::max(outSize, 0)), out);
  // A result of 10 bytes with room for 4 writes the first 4 and returns -10.
  return needed > outSize ? -needed : needed;
}

}  // namespace tovk
