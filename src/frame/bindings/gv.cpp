#include "frame/bindings/gv.h"

#include <charconv>

namespace tovk {
namespace {

constexpr size_t longestBaseName = 299;
constexpr size_t mostCoordinates = 4;

/* Parses the design coordinates in the end of a multiple master font name, such as "_400_600_". A number
 * counts only when a separator follows it. */
std::vector<float> coordinatesIn(std::string_view text) {
  std::vector<float> all;
  while (all.size() < mostCoordinates) {
    const size_t start = text.find_first_of("0123456789.-");
    if (start == text.npos) break;
    text.remove_prefix(start);
    const size_t sign = text[0] == '-',
                 end = std::min(text.find_first_not_of("0123456789.", sign), text.size());
    if (end == text.size()) break;
    float value = 0;
    const auto result = std::from_chars(text.data(), text.data() + end, value, std::chars_format::fixed);
    if (result.ec != std::errc()) break;
    all.push_back(value);
    text.remove_prefix(static_cast<size_t>(result.ptr - text.data()));
  }
  return all;
}

}  // namespace

MMInstance GVFindFontWithMMInstance(const CGVFontSet& fonts, std::string_view name) {
  const size_t end = name.find('_');
  if (!fonts || end == name.npos || end > longestBaseName) return {};
  if (const CGVFontDict whole = fonts->FindFontSimple(name)) return {whole, {}};
  const CGVFontDict font = fonts->FindFontSimple(name.substr(0, end));
  if (!font || font->GetNumDesignAxes() == 0) return {};
  std::vector<float> coordinates = coordinatesIn(name.substr(end));
  if (coordinates.size() != font->GetNumDesignAxes()) return {};
  return {font, std::move(coordinates)};
}

}  // namespace tovk
