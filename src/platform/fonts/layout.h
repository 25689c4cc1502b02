/* What the features of an OpenType font do to glyphs: vertical forms, ligatures, small capitals and the like.
 * Only replacements that do not depend on the glyphs around count. The table may be broken: what lies outside
 * of it reads as 0, and there is an end to how much is read. */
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
    Glyphs from, to; /* one of them has a single glyph */
  };

  Layout() = default;
  explicit Layout(std::span<const uint8_t> gsub);

  bool has(std::string_view feature) const { return features_.contains(feature); }
  /* The glyph that a feature puts in the place of another: that one when it does nothing. */
  uint16_t replaced(std::string_view feature, uint16_t glyph) const;
  /* The glyphs and all that features make of them, sorted. */
  std::vector<uint16_t> reachable(std::span<const uint16_t> glyphs) const;
  /* For fonts whose glyphs have other numbers than the table. */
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

  /* By feature, the first glyph for each that has one of its own. */
  void findSingles();
  std::map<std::string, std::unordered_map<char16_t, char16_t>, std::less<>> singles_;
};

}  // namespace tovk::gv
