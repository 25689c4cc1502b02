/* The index from font names to installed fonts. Building it opens every font of the machine, so it can be
 * kept in a file from one run to the next. */
#pragma once

#include <array>
#include <optional>

#include "support/streams/stream.h"

namespace tovk {

inline constexpr int32_t anyFontKind = 0x40000000;

struct FontLookupCache {
  struct Key {
    String name;
    int32_t selector; /* the font's technology */
    auto operator<=>(const Key&) const = default;
  };
  struct Value {
    uint32_t index;       /* in `identifiers` */
    bool isAlias = false; /* made from a family and a style; not stored in the file */
  };

  Vector<String> identifiers; /* as FindFontByID takes them */
  Map<Key, Value> entries;
  std::array<String, 3> auxiliary; /* the first is the digest of the installed fonts */
};

/* With anyFontKind, the entry of that name with the lowest selector from 0 on. Null when there is none. */
const FontLookupCache::Value* FontLookupCacheFind(const FontLookupCache& cache, std::string_view name,
                                                  int32_t selector);
const String* FontLookupCacheGetID(const FontLookupCache& cache, std::string_view name, int32_t selector);
/* An entry that exists stays as it is. */
void FontLookupCacheAdd(FontLookupCache& cache, const FontLookupCache::Key& key, std::string_view identifier,
                        bool isAlias);
bool FontLookupCacheRemove(FontLookupCache& cache, const FontLookupCache::Key& key);

/* Nothing for data that is cut, damaged or of another version. */
std::optional<FontLookupCache> FontLookupCacheLoad(BXStmRec& in);
void FontLookupCacheWrite(const FontLookupCache& cache, BXStmRec& out);

/* The same with a file. Errors are not reported: the index can always be built again. The file is replaced in
 * one step, so that other threads and programs never read half of it. */
std::optional<FontLookupCache> FontLookupCacheLoad(const String& path);
void FontLookupCacheSave(const FontLookupCache& cache, const String& path);

}  // namespace tovk
