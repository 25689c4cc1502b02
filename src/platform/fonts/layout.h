/* The GSUB table of an OpenType font: vertical forms, ligatures, small capitals and the like.
 * Contextual substitutions are ignored. In a damaged table, reads past the end return 0, and the total work
 * is limited. */
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace tovk::gv {

class Layout {
 public:
  using Glyphs = std::u16string;
  struct Substitution {
    std::string feature;
    Glyphs from, to; /* at least one of the two is a single glyph */
  };

  Layout() = default;
  explicit Layout(std::span<const uint8_t> gsub);

  bool has(std::string_view feature) const { return features_.contains(feature); }
  /* Returns the substitute that a feature has for a glyph, or the glyph itself. */
  uint16_t replaced(std::string_view feature, uint16_t glyph) const;
  /* Returns `glyphs` and all glyphs reachable from them through substitutions, sorted. */
  std::vector<uint16_t> NewFeatureHarvest(std::span<const uint16_t> glyphs) const;
  /* Replaces each glyph by `number(glyph)`, for fonts whose glyph numbers (CIDs) differ from the table's
   * glyph IDs. */
  template <class Number>
  void renumber(Number number) {
    for (Substitution& s : substitutions_)
      for (Glyphs* glyphs : {&s.from, &s.to})
        for (char16_t& glyph : *glyphs) glyph = number(glyph);
    findSingles();
  }
  const std::vector<Substitution>& substitutions() const { return substitutions_; }

 private:
  std::set<std::string, std::less<>> features_;
  std::vector<Substitution> substitutions_;

  /* Fills `singles_` with the one-to-one substitutions, by feature and glyph. If a feature has several for
   * one glyph, the first wins. */
  void findSingles();
  std::map<std::string, std::unordered_map<char16_t, char16_t>, std::less<>> singles_;
};

}  // namespace tovk::gv
