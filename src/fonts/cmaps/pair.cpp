#include "fonts/cmaps/pair.h"

#include <algorithm>
#include <optional>

#include "support/checked.h"

namespace tovk {
namespace {

/* Nothing when the string ends within a code. */
std::optional<String> translate(const PDCMap& cmap, std::string_view text) {
  String result;
  for (size_t left = text.size(); left > 0; left = text.size()) {
    CMapCode code;
    CMapDecodeNext(cmap, text, code);
    if (code.length > left) return {};
    if (code.kind == CMapKind::longText) result += code.text;
    int size = code.kind == CMapKind::text ? code.size : code.kind == CMapKind::cid ? 2 : 0;
    while (size-- > 0) result += static_cast<char>(code.value >> 8 * size);
  }
  return result;
}

}  // namespace

BXCMapPair* BXCMapPairNew() {
  return edge([] { return new (BXmallocOrRaise(sizeof(BXCMapPair))) BXCMapPair{}; });
}

int32_t BXCMapPairTranslate(const BXCMapPair* pair, const char* bytes, int32_t length, char* out,
                            int32_t outSize, int32_t* status) {
  std::optional<String> result;
  int32_t needed = 0;
  const BXErrorCode error = attempt([&] {
    require(pair && pair->first);
    result = translate(*pair->first, {bytes, bytes ? static_cast<size_t>(std::max(length, 0)) : 0});
    if (result && pair->second) result = translate(*pair->second, *result);
    needed = result ? checkedCast<int32_t>(result->size(), err::outOfMemory) : 0;
  });
  if (status) *status = error == err::outOfMemory ? kPairNoMemory : result ? kPairTranslated : kPairBadCode;
  if (!out) return needed;
  std::copy_n(result ? result->data() : nullptr, std::min(needed, std::max(outSize, 0)), out);
  return needed > outSize ? -needed : needed;
}

}  // namespace tovk
