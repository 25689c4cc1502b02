#include "support/strings.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "support/memory.h"

namespace tovk {
namespace {

/* Returns 0 if `a` is null, 1 if only `b` is null, and otherwise the result of `compare`. */
template <class Compare>
int compareUnlessNull(const void* a, const void* b, Compare compare) {
  if (!a) return 0;
  if (!b) return 1;
  return compare();
}

char* duplicate(void* memory, std::string_view text) {
  if (!memory) return nullptr;
  auto* copy = static_cast<char*>(memory);
  text.copy(copy, text.size());
  copy[text.size()] = 0;
  return copy;
}

}  // namespace

bool BXstrequal(const char* a, const char* b) { return a && b ? std::strcmp(a, b) == 0 : a == b; }

int BXstrcmp(const char* a, const char* b) {
  return compareUnlessNull(a, b, [&] { return std::strcmp(a, b); });
}

int BXstrncmp(const char* a, const char* b, size_t count) {
  return compareUnlessNull(a, b, [&] { return std::strncmp(a, b, count); });
}

int BXmemcmp(const void* a, const void* b, size_t count) {
  return compareUnlessNull(a, b, [&] { return std::memcmp(a, b, count); });
}

int BXstricmp(const char* a, const char* b) { return BXstrnicmp(a, b, SIZE_MAX); }

int BXstrnicmp(const char* a, const char* b, size_t count) {
  return compareUnlessNull(a, b, [&] {
    for (size_t n = 0; n < count; ++n) {
      int difference = BXtolower(static_cast<uint8_t>(a[n])) - BXtolower(static_cast<uint8_t>(b[n]));
      if (difference || !a[n]) return difference;
    }
    return 0;
  });
}

void BXstrnzcpy(char* to, const char* from, size_t size) {
  if (!to || !from || size == 0) return;
  size_t length = strnlen(from, size - 1);
  std::memmove(to, from, length);
  to[length] = 0;
}

void BXstrlcat(char* to, const char* from, size_t size) {
  if (!to || !from) return;
  size_t length = strnlen(to, size);
  BXstrnzcpy(to + length, from, size - length);
}

const char* BXstrstr(const char* text, const char* part) {
  return text && part ? std::strstr(text, part) : nullptr;
}

char* BXstrdup(const char* text) { return duplicate(BXmalloc(BXstrlen(text) + 1), viewOf(text)); }
char* BXstrdupOrRaise(const char* text) {
  return duplicate(BXmallocOrRaise(BXstrlen(text) + 1), viewOf(text));
}

int BXsnprintf(char* buffer, size_t size, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  int length = std::vsnprintf(buffer, size, format, arguments);
  va_end(arguments);
  if (length <= 0 || size == 0) return 0;
  return static_cast<int>(std::min(static_cast<size_t>(length), size - 1));
}

const uint8_t* BXMemSearch(const void* buffer, size_t length, const void* pattern, size_t patternLength) {
  return static_cast<const uint8_t*>(memmem(buffer, length, pattern, patternLength));
}

const uint8_t* BXMemSearchBackward(const void* buffer, size_t length, const void* pattern,
                                   size_t patternLength) {
  std::string_view text(static_cast<const char*>(buffer), length);
  size_t place = text.rfind(std::string_view(static_cast<const char*>(pattern), patternLength));
  return place == text.npos ? nullptr : static_cast<const uint8_t*>(buffer) + place;
}

}  // namespace tovk
