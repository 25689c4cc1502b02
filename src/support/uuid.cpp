/* UUIDs (RFC 4122): their text form, and name-based and random ones. */
#include <cstring>

#include "support/errors.h"
#include "support/md5.h"
#include "support/os/random.h"
#include "support/strings.h"
#include "support/thread_block.h"

using namespace tovk;

namespace {

/* Writes the UUID's sixteen bytes big-endian, the order in which its text form shows them. */
void toBytes(const BXUUID& uuid, uint8_t* bytes) {
  // Shifting gives the same bytes on any processor: 0x01020304 becomes 01 02 03 04.
  for (int n = 0; n < 4; ++n) bytes[n] = static_cast<uint8_t>(uuid.data1 >> (24 - 8 * n));
  for (int n = 0; n < 2; ++n) bytes[4 + n] = static_cast<uint8_t>(uuid.data2 >> (8 - 8 * n));
  for (int n = 0; n < 2; ++n) bytes[6 + n] = static_cast<uint8_t>(uuid.data3 >> (8 - 8 * n));
  std::memcpy(bytes + 8, uuid.data4, 8);
}

BXUUID fromBytes(const uint8_t* bytes) {
  BXUUID uuid;
  // Each byte is widened first, because an int could not hold a byte of 0x80 or more shifted by
  // 24.
  uuid.data1 = uint32_t{bytes[0]} << 24 | uint32_t{bytes[1]} << 16 | uint32_t{bytes[2]} << 8 | bytes[3];
  uuid.data2 = static_cast<uint16_t>(bytes[4] << 8 | bytes[5]);
  uuid.data3 = static_cast<uint16_t>(bytes[6] << 8 | bytes[7]);
  std::memcpy(uuid.data4, bytes + 8, 8);
  return uuid;
}

/* Returns the UUID with the version number and the variant bits of RFC 4122 set. */
BXUUID marked(BXUUID uuid, int version) {
  // The version takes the top four bits: 0xABCD with version 4 becomes 0x4BCD.
  uuid.data3 = static_cast<uint16_t>((uuid.data3 & 0x0FFF) | version << 12);
  // The two top bits become 10, so 0xFF turns into 0xBF.
  uuid.data4[0] = static_cast<uint8_t>((uuid.data4[0] & 0x3F) | 0x80);
  return uuid;
}

}  // namespace

// The buffer must hold 37 bytes: 36 characters and the terminator. A null UUID gives an empty
// string.
void BXUUIDToCString(char* buffer, const BXUUID* uuid) {
  if (buffer) *buffer = 0;
  if (!buffer || !uuid) return;
  const uint8_t* d = uuid->data4;
  BXsnprintf(buffer, 37, "%08x-%04x-%04x-%02x%02x-%02x%02x%02x%02x%02x%02x", uuid->data1, uuid->data2,
             uuid->data3, d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]);
}

// Accepts exactly 36 characters, without braces, and writes the UUID only when the whole text is
// right.
BXBool BXUUIDFromCString(BXUUID* uuid, const char* text) {
  if (!uuid || !text) return false;
  uint8_t bytes[16] = {};
  int digits = 0;
  for (int n = 0; n < 36; ++n, ++text) {
    if (n == 8 || n == 13 || n == 18 || n == 23) {
      if (*text != '-') return false;
      continue;
    }
    int value = hexValue(static_cast<uint8_t>(*text));
    if (value < 0) return false;
    // Two digits make a byte, the high half first: "a7" gives 0x0A, then 0xA7. `digits` leaves out
    // the hyphens, so it does not drift from the bytes.
    bytes[digits / 2] = static_cast<uint8_t>(bytes[digits / 2] << 4 | value);
    ++digits;
  }
  if (*text) return false;
  *uuid = fromBytes(bytes);
  return true;
}

// The hash must have at least 16 bytes; six of its bits give way to the version and variant.
BXBool BXUUIDGenFromHash(BXUUID* uuid, const uint8_t* hash) {
  if (!uuid || !hash) return false;
  *uuid = marked(fromBytes(hash), 3);
  return true;
}

void BXUUIDGenFromName(BXUUID* uuid, const BXUUID* nameSpace, const void* name, size_t length) {
  // An empty name may be null. On a return here the UUID is left unwritten.
  if (!nameSpace || (!name && length > 0)) return;
  uint8_t bytes[16];
  toBytes(*nameSpace, bytes);
  MD5Context context;
  MD5Init(&context);
  // The namespace goes in before the name, in text order, so that equal input gives the same UUID
  // on every machine.
  MD5Update(&context, bytes, sizeof bytes);
  MD5Update(&context, name, length);
  MD5Final(&context);
  BXUUIDGenFromHash(uuid, context.digest);
}

BXBool BXUUIDGenUnique(BXUUID* uuid) {
  if (!uuid) return false;
  uint8_t bytes[16];
  if (BXGetTestMode()) {
    // In test mode every UUID is the same, and no version or variant is marked.
    std::memset(uuid, 0x11, sizeof *uuid);
    return true;
  }
  // If no random bytes can be had, the caller's UUID stays as it was.
  if (attempt([&] { KelCryptRandomBytes(bytes, sizeof bytes); })) return false;
  *uuid = marked(fromBytes(bytes), 4);
  return true;
}
