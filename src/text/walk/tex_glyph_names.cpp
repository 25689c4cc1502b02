/*
 * Finds the character for a glyph name from TeX's mathematical fonts. A name that ends in a size
 * suffix loses it and is looked up first in the standard glyph list, then in the table here. A
 * name without a suffix goes straight to the table. Nothing is stored between calls, and 0 means
 * that no character was found.
 */
#include "text/walk/tex_glyph_names.h"

#include <utility>

#include "support/fixed_text.h"
#include "support/text/glyph_names.h"

namespace tovk {
namespace {

// clang-format off
constexpr std::pair<FixedText<24>, char16_t> texNames[] = {
    {"Ifractur", 0x2111}, {"Rfractur", 0x211C}, {"angbracketleft", 0x27E8},
    {"angbracketright", 0x27E9}, {"arrowbothv", 0x2195}, {"arrowdblbothv", 0x21D5},
    {"arrowhookleft", 0x21A9}, {"arrowhookright", 0x21AA}, {"arrowleftbothalf", 0x21BD},
    {"arrowlefttophalf", 0x21BC}, {"arrownortheast", 0x2197}, {"arrownorthwest", 0x2196},
    {"arrowrightbothalf", 0x21C1}, {"arrowrighttophalf", 0x21C0}, {"arrowsoutheast", 0x2198},
    {"arrowsouthwest", 0x2199}, {"asteriskcentered", 0x2217}, {"bardbl", 0x2225},
    {"ceilingleft", 0x2308}, {"ceilingright", 0x2309}, {"circlecopyrt", 0x25EF},
    {"circledivide", 0x2298}, {"circledot", 0x2299}, {"circleminus", 0x2296},
    {"contintegral", 0x222E}, {"coproduct", 0x2210}, {"diamondmath", 0x22C4},
    {"epsilon1", 0x3F5}, {"equivasymptotic", 0x224D}, {"flat", 0x266D},
    {"floorleft", 0x230A}, {"floorright", 0x230B}, {"follows", 0x227B},
    {"followsequal", 0x2AB0}, {"greatermuch", 0x226B}, {"greaterorequalslant", 0x2A7E},
    {"greaterorsimilar", 0x2273}, {"hat", 0x2C6}, {"intersectionsq", 0x2293},
    {"latticetop", 0x22A4}, {"lessmuch", 0x226A}, {"lessorequalslant", 0x2A7D},
    {"lessorsimilar", 0x2272}, {"lscript", 0x2113}, {"mapsto", 0x21A6},
    {"measuredangle", 0x2221}, {"natural", 0x266E}, {"negationslash", 0x338},
    {"notexistential", 0x2204}, {"owner", 0x220B}, {"pi1", 0x3D6},
    {"planckover2pi1", 0x210F}, {"precedesequal", 0x2AAF}, {"prime", 0x2032},
    {"rho1", 0x3F1}, {"sharp", 0x266F}, {"similarequal", 0x2243},
    {"slurabove", 0x2322}, {"slurbelow", 0x2323}, {"square", 0x25A1},
    {"squaresolid", 0x25A0}, {"star", 0x22C6}, {"subsetnoteql", 0x228A},
    {"subsetsqequal", 0x2291}, {"supersetnoteql", 0x228B}, {"supersetsqequal", 0x2292},
    {"suppress", 0x337}, {"triangle", 0x25B3}, {"triangleinv", 0x25BD}, {"triangleleft", 0x25C1},
    {"triangleright", 0x25B7}, {"turnstileleft", 0x22A2}, {"turnstileright", 0x22A3},
    {"unionmulti", 0x228E}, {"unionsq", 0x2294}, {"vector", 0x20D7},
    {"vextenddouble", 0x2225}, {"vextendsingle", 0x23D0}, {"visiblespace", 0x2423}, {"wreathproduct", 0x2240},
};
// clang-format on

constexpr std::string_view sizeSuffixes[] = {"big",     "Big",  "bigg",  "Bigg",  "text",
                                             "display", "wide", "wider", "widest"};

// Compares whole names, case included, one table row after another. As 0 reports a miss, no row
// may map to 0.
char32_t findTeXName(std::string_view name) {
  for (const auto& [known, character] : texNames)
    if (known == name) return character;
  return 0;
}

}  // namespace

// No suffix in the list is the tail of another ("bigg" does not end in "big"), so their order does
// not affect the result.
char32_t unicodeOfTeXGlyphName(std::string_view name) {
  for (const std::string_view suffix : sizeSuffixes) {
    if (!name.ends_with(suffix)) continue;
    // Only one suffix comes off, because the loop returns right after it.
    name.remove_suffix(suffix.size());
    const char32_t standard = unicodeOfGlyphName(name);
    // For "coproductdisplay" both lookups get "coproduct"; if the standard list answers 0, the
    // table gives 0x2210.
    return standard != 0 ? standard : findTeXName(name);
  }
  // The standard list is not asked here, so 0 does not tell whether it knows the name.
  return findTeXName(name);
}

}  // namespace tovk
