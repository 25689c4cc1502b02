/*
 * Computes MD5 digests of data that arrives in pieces of any length. MD5Init comes first, then any
 * number of MD5Update calls, then MD5Final once, as its padding changes the state too. Between
 * calls the context carries the four state words, the total length and the bytes of an unfinished
 * block. Each complete block of 64 bytes goes through transform, which mixes it into the state.
 */
#include "support/md5.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace tovk {
namespace {

/* floor(2^32 * abs(sin(n + 1))) */
constexpr uint32_t sines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};
constexpr int rotations[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

void transform(uint32_t (&state)[4], const uint8_t* block) {
  uint32_t words[16];
  for (int n = 0; n < 16; ++n) {
    const uint8_t* bytes = block + 4 * n;
    // Lowest byte first, whatever the byte order of the machine or the alignment of the block.
    words[n] =
        uint32_t{bytes[0]} | uint32_t{bytes[1]} << 8 | uint32_t{bytes[2]} << 16 | uint32_t{bytes[3]} << 24;
  }
  uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
  for (int n = 0; n < 64; ++n) {
    uint32_t mixed;
    int word;
    switch (n / 16) {
      case 0:
        mixed = (b & c) | (~b & d);
        word = n;
        break;
      case 1:
        mixed = (d & b) | (~d & c);
        // Each round of 16 steps reads all 16 words in another order: here steps 16, 17 and 18
        // take words 1, 6 and 11.
        word = (5 * n + 1) % 16;
        break;
      case 2:
        mixed = b ^ c ^ d;
        word = (3 * n + 5) % 16;
        break;
      default:
        mixed = c ^ (b | ~d);
        word = 7 * n % 16;
        break;
    }
    uint32_t sum = b + std::rotl(a + mixed + sines[n] + words[word], rotations[n / 16][n % 4]);
    a = d;
    d = c;
    c = b;
    b = sum;
  }
  state[0] += a;
  state[1] += b;
  state[2] += c;
  state[3] += d;
}

}  // namespace

void MD5Init(MD5Context* context) {
  *context = {{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476}, {}, 0, {}};
}

void MD5Update(MD5Context* context, const void* data, size_t length) {
  auto* next = static_cast<const uint8_t*>(data);
  size_t filled = context->length % 64;
  context->length += length;
  while (length > 0) {
    if (filled == 0 && length >= 64) {
      transform(context->state, next);
      next += 64;
      length -= 64;
      continue;
    }
    size_t part = std::min(length, 64 - filled);
    std::memcpy(context->block + filled, next, part);
    next += part;
    length -= part;
    filled += part;
    // The input has run out. Its tail stays in the block, and the next call finds the fill level
    // again from the length modulo 64.
    if (filled < 64) break;
    transform(context->state, context->block);
    filled = 0;
  }
}

void MD5Final(MD5Context* context) {
  // Taken before the padding goes through MD5Update, which adds to the length.
  uint64_t bits = context->length * 8;
  uint8_t end[72] = {0x80};
  // From 1 to 64 bytes, so that the 8 length bytes end a block: after 55 leftover bytes 1 is
  // enough, but 56 need 64 and run into another block.
  size_t padding = 1 + (119 - context->length % 64) % 64;
  for (int n = 0; n < 8; ++n) end[padding + static_cast<size_t>(n)] = static_cast<uint8_t>(bits >> 8 * n);
  MD5Update(context, end, padding + 8);
  for (int n = 0; n < 16; ++n)
    context->digest[n] = static_cast<uint8_t>(context->state[n / 4] >> 8 * (n % 4));
}

}  // namespace tovk
