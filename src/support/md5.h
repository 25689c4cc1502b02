/* The MD5 digest (RFC 1321). It is not secure, but PDF encryption and document identifiers are defined in
 * terms of it. */
#pragma once

#include <cstddef>
#include <cstdint>

namespace tovk {

struct MD5Context {
  uint32_t state[4];
  uint8_t block[64];
  uint64_t length; /* in bytes */
  uint8_t digest[16];
};

void MD5Init(MD5Context* context);
void MD5Update(MD5Context* context, const void* data, size_t length);
void MD5Final(MD5Context* context); /* leaves the result in `digest` */

}  // namespace tovk
