/* The index from font names to installed fonts. Building it opens every font of the machine, so it can be
 * kept in a file from one run to the next. */
#pragma once

#include <array>
#include <optional>

#include "support/streams/stream.h"

namespace tovk {

/* A selector for look-ups that stands for every font technology. */
inline constexpr int32_t anyFontKind = 0x40000000;

struct FontLookupCache {
  struct Key {
    String name;
    int32_t selector; /* the font's gv::Technology */
    auto operator<=>(const Key&) const = default;
  };
  struct Value {
    uint32_t index;       /* the position of the font's ID in `identifiers` */
    bool isAlias = false; /* the name was made from a family and a style; this flag is not saved */
  };

  Vector<String> identifiers; /* font IDs for FontSet::FindFontByID */
  Map<Key, Value> entries;
  std::array<String, 3> auxiliary; /* the first is the digest of the installed fonts */
};

/* Returns the entry for a name and selector, or null. anyFontKind matches the lowest non-negative
 * selector. */
const FontLookupCache::Value* FontLookupCacheFind(const FontLookupCache& cache, std::string_view name,
                                                  int32_t selector);
const String* FontLookupCacheGetID(const FontLookupCache& cache, std::string_view name, int32_t selector);
/* Does not overwrite an existing entry. */
void FontLookupCacheAdd(FontLookupCache& cache, const FontLookupCache::Key& key, std::string_view identifier,
                        bool isAlias);
bool FontLookupCacheRemove(FontLookupCache& cache, const FontLookupCache::Key& key);

/* The 16 bytes of an MD5 digest. */
String digestOf(std::string_view bytes);

/* Returns nullopt for data that is truncated or of another version. */
std::optional<FontLookupCache> FontLookupCacheLoad(BXStmRec& in);
void FontLookupCacheWrite(const FontLookupCache& cache, BXStmRec& out);

/* Load from and save to a file, which is refused if a single bit of it has changed. Errors are not reported,
 * since the index can always be rebuilt. Saving replaces the file atomically, so other threads and processes
 * never read a partial one. */
std::optional<FontLookupCache> FontLookupCacheLoad(const String& path);
void FontLookupCacheSave(const FontLookupCache& cache, const String& path);

}  // namespace tovk
