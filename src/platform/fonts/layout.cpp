/*
 * Flattens a GSUB table into a plain list of substitutions and answers queries from that list. The
 * constructor runs a Reader over the bytes, from the scripts' default language systems to the
 * features and on to their lookups, which append to substitutions_. findSingles then indexes the
 * one-to-one entries for replaced, while NewFeatureHarvest walks the whole list. The bytes are
 * needed only during construction, since the list holds copies.
 */
#include "platform/fonts/layout.h"

#include "support/byte_reader.h"

#include <algorithm>

namespace tovk::gv {
namespace {

// One budget for all loops of a Reader, so nested counts cannot multiply the work. When it runs
// out, the loops stop and what was found so far is kept.
constexpr size_t mostSteps = 1 << 19;
constexpr int longestChain = 16; /* the most substitutions in a row that NewFeatureHarvest follows */

enum LookupType : uint16_t {
  singleLookup = 1,
  multipleLookup,
  alternateLookup,
  ligatureLookup,
  extensionLookup = 7
};

class Reader {
 public:
  Reader(std::span<const uint8_t> data, std::vector<Layout::Substitution>& found)
      : data_(data), found_(found) {}

  uint16_t u16(size_t offset) const { return CheckedReader<zerosPastEnd>(data_, offset).u16(); }
  uint32_t u32(size_t offset) const { return CheckedReader<zerosPastEnd>(data_, offset).u32(); }
  std::string tag(size_t offset) const {
    return offset + 4 <= data_.size() ? std::string(reinterpret_cast<const char*>(&data_[offset]), 4) : "";
  }

  /* Returns the FeatureList indexes of the features in each script's default language system. */
  std::set<uint16_t> defaultFeatures() {
    std::set<uint16_t> indices;
    const size_t scripts = u16(4);
    for (size_t i = 0; i < u16(scripts) && step(); ++i) {
      const size_t record = scripts + u16(scripts + 2 + 6 * i + 4);
      if (u16(record) == 0) continue;
      const size_t system = record + u16(record);
      // 0xFFFF means that the language system has no required feature. A required one is not
      // repeated in the list that follows, so it is added here.
      if (u16(system + 2) != 0xFFFF) indices.insert(u16(system + 2));
      for (size_t k = 0; k < u16(system + 4) && step(); ++k) indices.insert(u16(system + 6 + 2 * k));
    }
    return indices;
  }

  /* Whether the work limit allows another step. Every loop over a count from the font calls it. */
  bool step() { return ++steps_ < mostSteps; }

  void lookup(const std::string& feature, uint16_t index) {
    const size_t lookups = u16(8);
    if (index >= u16(lookups)) return;
    const size_t table = lookups + u16(lookups + 2 + size_t{2} * index);
    for (size_t i = 0; i < u16(table + 4) && step(); ++i) {
      size_t subtable = table + u16(table + 6 + 2 * i);
      uint16_t type = u16(table);
      // An extension subtable holds the real type and a 32-bit offset from its own start, for data
      // beyond the reach of 16-bit offsets. An extension within an extension still has type 7 and
      // fails the range check below.
      if (type == extensionLookup) {
        type = u16(subtable + 2);
        subtable += u32(subtable + 4);
      }
      if (type >= singleLookup && type <= ligatureLookup) substitutions(feature, type, subtable);
    }
  }

 private:
  void add(const std::string& feature, Layout::Glyphs from, Layout::Glyphs to) {
    if (step()) found_.push_back({feature, std::move(from), std::move(to)});
  }

  std::vector<char16_t> coverage(size_t offset) {
    std::vector<char16_t> glyphs;
    const size_t count = u16(offset + 2);
    if (u16(offset) == 1)
      for (size_t i = 0; i < count && step(); ++i) glyphs.push_back(u16(offset + 4 + 2 * i));
    // The position in the result is the coverage index by which substitutions finds a glyph's
    // entry: ranges 5 to 7 and 10 to 10 give 5, 6, 7, 10, so glyph 10 has index 3. The 32-bit
    // counter lets a range that ends at 0xFFFF finish.
    if (u16(offset) == 2)
      for (size_t i = 0; i < count && step(); ++i)
        for (uint32_t glyph = u16(offset + 4 + 6 * i); glyph <= u16(offset + 6 + 6 * i) && step(); ++glyph)
          glyphs.push_back(static_cast<char16_t>(glyph));
    return glyphs;
  }

  Layout::Glyphs sequence(size_t offset, size_t count) {
    Layout::Glyphs glyphs;
    for (size_t i = 0; i < count && step(); ++i) glyphs += static_cast<char16_t>(u16(offset + 2 * i));
    return glyphs;
  }

  void substitutions(const std::string& feature, uint16_t type, size_t offset) {
    const std::vector<char16_t> covered = coverage(offset + u16(offset + 2));
    for (size_t i = 0; i < covered.size(); ++i) {
      const Layout::Glyphs from(1, covered[i]);
      // Format 1 has one delta for all glyphs, and the sum wraps at 16 bits: glyph 10 with delta
      // 0xFFFE becomes 8. The delta stands where other formats have their entry count, so this
      // case must come before the check below.
      if (type == singleLookup && u16(offset) == 1) {
        add(feature, from, {static_cast<char16_t>(covered[i] + u16(offset + 4))});
        continue;
      }
      if (i >= u16(offset + 4)) return;
      /* A glyph ID for singleLookup; otherwise an offset from the subtable's start. */
      const uint16_t entry = u16(offset + 6 + 2 * i);
      const size_t table = offset + entry;
      if (type == singleLookup) add(feature, from, {static_cast<char16_t>(entry)});
      if (type == multipleLookup) add(feature, from, sequence(table + 2, u16(table)));
      if (type == alternateLookup)
        for (char16_t glyph : sequence(table + 2, u16(table))) add(feature, from, {glyph});
      if (type == ligatureLookup)
        for (size_t k = 0; k < u16(table) && step(); ++k) {
          // The covered glyph is the first component and is counted, but the table stores only the
          // rest: for a count of 3, two glyphs are read.
          const size_t ligature = table + u16(table + 2 + 2 * k), components = u16(ligature + 2);
          if (components > 0)
            add(feature, from + sequence(ligature + 4, components - 1),
                {static_cast<char16_t>(u16(ligature))});
        }
    }
  }

  std::span<const uint8_t> data_;
  std::vector<Layout::Substitution>& found_;
  size_t steps_ = 0;
};

}  // namespace

Layout::Layout(std::span<const uint8_t> gsub) {
  Reader reader(gsub, substitutions_);
  const size_t features = reader.u16(6);
  /* The (feature tag, lookup index) pairs already read; fonts repeat a feature for each script. */
  std::set<std::pair<std::string, uint16_t>> lookups;
  for (uint16_t index : reader.defaultFeatures()) {
    if (index >= reader.u16(features)) continue;
    const size_t record = features + 2 + size_t{6} * index, table = features + reader.u16(record + 4);
    const std::string tag = reader.tag(record);
    // Recorded even if no lookup yields a substitution, so `has` can be true for a feature with
    // which `replaced` changes nothing.
    features_.insert(tag);
    for (size_t i = 0; i < reader.u16(table + 2) && reader.step(); ++i)
      if (const uint16_t lookup = reader.u16(table + 4 + 2 * i); lookups.emplace(tag, lookup).second)
        reader.lookup(tag, lookup);
  }
  findSingles();
}

void Layout::findSingles() {
  // renumber calls this again, and entries under the old numbers must not stay.
  singles_.clear();
  for (const Substitution& s : substitutions_)
    if (s.from.size() == 1 && s.to.size() == 1) singles_[s.feature].try_emplace(s.from[0], s.to[0]);
}

// Takes one step only: if a feature turns 5 into 6 and 6 into 7, the answer for 5 is 6.
uint16_t Layout::replaced(std::string_view feature, uint16_t glyph) const {
  const auto singles = singles_.find(feature);
  if (singles == singles_.end()) return glyph;
  const auto found = singles->second.find(glyph);
  return found == singles->second.end() ? glyph : found->second;
}

std::vector<uint16_t> Layout::NewFeatureHarvest(std::span<const uint16_t> glyphs) const {
  std::vector<bool> reached(0x10000);
  for (uint16_t glyph : glyphs) reached[glyph] = true;
  auto has = [&](char16_t glyph) { return reached[glyph]; };
  bool grows = true;
  for (int round = 0; grows && round < longestChain; ++round) {
    grows = false;
    for (const Substitution& s : substitutions_) {
      // Skips an entry that adds nothing new or lacks an input; a ligature of 5 and 9 waits until
      // both are reached. Marks count at once, so 5 to 6 listed before 6 to 7 reaches 7 in one
      // round, while the reverse order takes two.
      if (std::all_of(s.to.begin(), s.to.end(), has) || !std::all_of(s.from.begin(), s.from.end(), has))
        continue;
      for (char16_t glyph : s.to) reached[glyph] = true;
      grows = true;
    }
  }
  std::vector<uint16_t> all;
  for (uint32_t glyph = 0; glyph < reached.size(); ++glyph)
    if (reached[glyph]) all.push_back(static_cast<uint16_t>(glyph));
  return all;
}

}  // namespace tovk::gv
