/* The cache file is text with length-prefixed strings. It holds the members of FontLookupCache: after the
 * version come the `identifiers`, the `entries` (each a name, a selector and an index), and the three
 * `auxiliary` strings. The MD5 digest of all that ends the file. */
#include "fonts/matching/lookup_cache.h"

#include <fcntl.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "support/md5.h"
#include "support/os/file.h"
#include "support/streams/kinds.h"
#include "support/strings.h"

namespace tovk {
namespace {

constexpr int32_t fileVersion = 3;
constexpr size_t longestStoredName = 511, digestSize = sizeof(MD5Context::digest);
constexpr int64_t largestFile = 1 << 26;

bool isStorable(std::string_view name) { return !name.empty() && name.size() <= longestStoredName; }

/* Reads a decimal number and the separator byte after it. */
int32_t readNumber(BXStmRec& in) {
  char digits[12];
  size_t count = 0;
  int c = in.GetByte();
  while (BXisspace(c)) c = in.GetByte();
  for (; (BXisdigit(c) || c == '-') && count < sizeof digits; c = in.GetByte())
    digits[count++] = static_cast<char>(c);
  int32_t number = 0;
  require(std::from_chars(digits, digits + count, number).ec == std::errc() && c >= 0, err::unexpectedEnd);
  return number;
}

/* Reads a length-prefixed string. The length is untrusted, so the buffer grows only with the bytes
 * actually read. */
String readString(BXStmRec& in) {
  String text;
  for (int32_t left = readNumber(in); left > 0; --left) {
    const int c = in.GetByte();
    require(c >= 0, err::unexpectedEnd);
    text += static_cast<char>(c);
  }
  return text;
}

FontLookupCache readCache(BXStmRec& in) {
  FontLookupCache cache;
  require(readNumber(in) == fileVersion);
  for (int32_t left = readNumber(in); left > 0; --left) cache.identifiers.push_back(readString(in));
  for (int32_t left = readNumber(in); left > 0; --left) {
    String name = readString(in);
    require(isStorable(name));
    const int32_t selector = readNumber(in);
    const auto index = static_cast<uint32_t>(readNumber(in));
    if (index < cache.identifiers.size()) cache.entries.insert({{std::move(name), selector}, {index}});
  }
  for (String& text : cache.auxiliary) text = readString(in);
  return cache;
}

void writeNumber(BXStmRec& out, int64_t number, char separator = '\n') {
  const String text = toString(number) + separator;
  out.Write(text.data(), text.size());
}

void writeString(BXStmRec& out, std::string_view text, char separator) {
  writeNumber(out, std::ssize(text), separator);
  out.Write(text.data(), text.size());
}

}  // namespace

const FontLookupCache::Value* FontLookupCacheFind(const FontLookupCache& cache, std::string_view name,
                                                  int32_t selector) {
  const auto found = cache.entries.lower_bound({String(name), selector == anyFontKind ? 0 : selector});
  if (found == cache.entries.end() || found->first.name != name) return nullptr;
  return selector == anyFontKind || found->first.selector == selector ? &found->second : nullptr;
}

const String* FontLookupCacheGetID(const FontLookupCache& cache, std::string_view name, int32_t selector) {
  const FontLookupCache::Value* value = FontLookupCacheFind(cache, name, selector);
  return value ? &cache.identifiers[value->index] : nullptr;
}

void FontLookupCacheAdd(FontLookupCache& cache, const FontLookupCache::Key& key, std::string_view identifier,
                        bool isAlias) {
  Vector<String>& all = cache.identifiers;
  /* Search from the end: a font's names are added one after another, so its ID is usually the last. */
  const auto found = std::find(all.rbegin(), all.rend(), identifier);
  const size_t index = found == all.rend() ? all.size() : static_cast<size_t>(all.rend() - found) - 1;
  if (index == all.size()) all.emplace_back(identifier);
  cache.entries.insert({key, {static_cast<uint32_t>(index), isAlias}});
}

bool FontLookupCacheRemove(FontLookupCache& cache, const FontLookupCache::Key& key) {
  return cache.entries.erase(key) != 0;
}

String digestOf(std::string_view bytes) {
  MD5Context context;
  MD5Init(&context);
  MD5Update(&context, bytes.data(), bytes.size());
  MD5Final(&context);
  return String(std::begin(context.digest), std::end(context.digest));
}

std::optional<FontLookupCache> FontLookupCacheLoad(BXStmRec& in) {
  std::optional<FontLookupCache> cache;
  unlessDamaged([&] { cache = readCache(in); });
  return cache;
}

void FontLookupCacheWrite(const FontLookupCache& cache, BXStmRec& out) {
  writeNumber(out, fileVersion);
  writeNumber(out, std::ssize(cache.identifiers));
  for (const String& identifier : cache.identifiers) writeString(out, identifier, '\0');
  writeNumber(out, std::count_if(cache.entries.begin(), cache.entries.end(),
                                 [](const auto& entry) { return isStorable(entry.first.name); }));
  for (const auto& [key, value] : cache.entries) {
    if (!isStorable(key.name)) continue;
    writeString(out, key.name, ' ');
    out.PutByte('\n');
    writeNumber(out, key.selector);
    writeNumber(out, value.index);
  }
  for (const String& text : cache.auxiliary) writeString(out, text, '\0');
}

std::optional<FontLookupCache> FontLookupCacheLoad(const String& path) {
  os::Descriptor file;
  int64_t size = 0;
  if (os::open(path.c_str(), O_RDONLY, file) || os::sizeOf(file.get(), size) || size > largestFile)
    return std::nullopt;
  String bytes(static_cast<size_t>(size), '\0');
  size_t done = 0;
  if (os::readAt(file.get(), bytes.data(), bytes.size(), 0, done) || done < digestSize) return std::nullopt;
  const std::string_view index(bytes.data(), done - digestSize);
  if (std::string_view(bytes).substr(index.size(), digestSize) != digestOf(index)) return std::nullopt;
  return FontLookupCacheLoad(*BXMemReadStmNew(index.data(), index.size()));
}

void FontLookupCacheSave(const FontLookupCache& cache, const String& path) {
  Vector<uint8_t> bytes;
  const IOStm out = BXVectorWriteStmNew(bytes);
  FontLookupCacheWrite(cache, *out);
  out->Finish();
  const String digest = digestOf({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  bytes.insert(bytes.end(), digest.begin(), digest.end());

  const std::string folder = std::filesystem::path(path).parent_path().string();
  std::string temporary;
  os::Descriptor file;
  size_t done = 0;
  if (os::createTemporary(folder.empty() ? "." : folder, temporary, file)) return;
  const bool failed = os::writeAt(file.get(), bytes.data(), bytes.size(), 0, done) || file.close() ||
                      std::rename(temporary.c_str(), path.c_str());
  if (failed) std::remove(temporary.c_str());
}

}  // namespace tovk
