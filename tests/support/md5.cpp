/*
 * Compares the hex text of MD5 digests and UUIDs with fixed expectations. A context goes through
 * init, updates and final, with each text split in several ways, while UUIDs are parsed, refused,
 * derived and generated.
 */
#include "support/md5.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "tovk/bx.h"

using namespace tovk;

namespace {

// The last piece is cut to what remains: 80 bytes in sevens make eleven full updates and one of 3.
// Empty text makes no update at all.
std::string digest(const std::string& text, size_t piece) {
  MD5Context context;
  MD5Init(&context);
  for (size_t n = 0; n < text.size(); n += piece)
    MD5Update(&context, &text[n], std::min(piece, text.size() - n));
  MD5Final(&context);
  char hex[33];
  for (int n = 0; n < 16; ++n) std::snprintf(hex + 2 * n, 3, "%02x", context.digest[n]);
  return hex;
}

std::string textOf(const BXUUID& uuid) {
  char text[37];
  BXUUIDToCString(text, &uuid);
  return text;
}

}  // namespace

TEST(MD5, GivesTheKnownDigestsInPiecesOfAnySize) {
  std::string digits;
  for (int n = 0; n < 8; ++n) digits += "1234567890";
  // MD5 padding takes at least nine bytes, so 55 bytes still fit one 64-byte block, while 56 and
  // 64 need a second.
  const struct {
    std::string text, expected;
  } cases[] = {{"", "d41d8cd98f00b204e9800998ecf8427e"},
               {"abc", "900150983cd24fb0d6963f7d28e17f72"},
               {digits, "57edf4a22be3c955ac49da2e2107b67a"},
               {std::string(55, 'a'), "ef1772b6dff9a122358552954ad0df65"},
               {std::string(56, 'a'), "3b0c8ac703f828b04c6c197006d17218"},
               {std::string(64, 'a'), "014842d480b571495a4a0363793f7367"}};
  for (auto& item : cases) {
    for (size_t piece : {1, 7, 64, 200}) EXPECT_EQ(digest(item.text, piece), item.expected) << item.text;
  }
}

TEST(UUID, TextAndNames) {
  BXUUID uuid, dns;
  ASSERT_TRUE(BXUUIDFromCString(&dns, "6ba7b810-9dad-11d1-80b4-00c04fd430c8"));
  EXPECT_EQ(textOf(dns), "6ba7b810-9dad-11d1-80b4-00c04fd430c8");
  for (const char* wrong :
       {"", "6ba7b810-9dad-11d1-80b4-00c04fd430c", "6ba7b810-9dad-11d1-80b4-00c04fd430c8x",
        "6ba7b810x9dad-11d1-80b4-00c04fd430c8"}) {
    EXPECT_FALSE(BXUUIDFromCString(&uuid, wrong)) << wrong;
  }
  BXUUIDGenFromName(&uuid, &dns, "www.example.com", 15);
  EXPECT_EQ(textOf(uuid), "5df41881-3aed-3515-88a7-2f4a814cf09e");
  uint8_t zeros[16] = {};
  // Even an all-zero hash gets its version digit 3 and variant bits set, hence the 3 and the 8 in
  // the text.
  BXUUIDGenFromHash(&uuid, zeros);
  EXPECT_EQ(textOf(uuid), "00000000-0000-3000-8000-000000000000");
  BXUUID other;
  ASSERT_TRUE(BXUUIDGenUnique(&uuid) && BXUUIDGenUnique(&other));
  EXPECT_NE(textOf(uuid), textOf(other));
}
