/* The names under which a font of page content counts as one of the standard 14. */
#include <algorithm>

#include "content/fonts/font.h"
#include "fonts/records/standard_fonts.h"

namespace tovk {
namespace {

struct Aliases {
  std::string_view standardName;
  // Groups with fewer than five aliases leave the remaining slots as empty strings.
  std::array<std::string_view, 5> names;
};

// The standard names themselves are not repeated as aliases. They, and fonts without aliases such
// as Symbol, are found by the direct lookup at the end of PDEFontStd14GetMetrics.
constexpr Aliases aliases[] = {
    {"Times-Roman", {"TimesNewRomanPSMT", "TimesNewRoman", "TimesNewRomanPS"}},
    {"Times-Bold",
     {"TimesNewRomanPS-BoldMT", "TimesNewRoman,Bold", "TimesNewRomanPS-Bold", "TimesNewRomanBold"}},
    {"Times-Italic",
     {"TimesNewRomanPS-ItalicMT", "TimesNewRoman,Italic", "TimesNewRomanPS-Italic", "TimesNewRoman-Italic"}},
    {"Times-BoldItalic",
     {"TimesNewRomanPS-BoldItalicMT", "TimesNewRoman,BoldItalic", "TimesNewRomanPS-BoldItalic",
      "TimesNewRoman-BoldItalic"}},
    {"Helvetica", {"ArialMT", "Arial"}},
    {"Helvetica-Bold", {"Arial-BoldMT", "Arial,Bold", "Arial-Bold", "Helvetica,Bold"}},
    {"Helvetica-Oblique",
     {"Arial-ItalicMT", "Arial,Italic", "Arial-Italic", "Helvetica,Italic", "Helvetica-Italic"}},
    {"Helvetica-BoldOblique",
     {"Arial-BoldItalicMT", "Arial,BoldItalic", "Arial-BoldItalic", "Helvetica,BoldItalic",
      "Helvetica-BoldItalic"}},
    {"Courier", {"CourierNewPSMT", "CourierNew"}},
    {"Courier-Bold", {"CourierNewPS-BoldMT", "CourierNew,Bold", "Courier,Bold", "CourierNew-Bold"}},
    {"Courier-Oblique",
     {"CourierNewPS-ItalicMT", "CourierNew,Italic", "Courier,Italic", "CourierNew-Italic"}},
    {"Courier-BoldOblique",
     {"CourierNewPS-BoldItalicMT", "CourierNew,BoldItalic", "Courier,BoldItalic", "CourierNew-BoldItalic"}},
};

}  // namespace

// Matches aliases exactly, including case and commas: "Arial,Bold" leads to the record of
// Helvetica-Bold. A name in no group is looked up unchanged.
const StandardFont* PDEFontStd14GetMetrics(std::string_view name) {
  // Without this test an empty name would equal an unused slot of the first group and be taken for
  // Times-Roman.
  if (name.empty()) return nullptr;
  for (const Aliases& group : aliases)
    if (std::find(group.names.begin(), group.names.end(), name) != group.names.end())
      return findStandardFont(group.standardName);
  return findStandardFont(name);
}

// Does not consult the alias table, so a name that yields metrics through an alias above is not
// thereby a standard name here.
bool PDEFontIsStd14Name(BXAtom name) { return name != BXAtomNull && findStandardFont(atomText(name)); }

}  // namespace tovk
