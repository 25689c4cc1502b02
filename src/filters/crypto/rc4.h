/* The RC4 stream cipher. Encrypting and decrypting are the same operation. */
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace tovk {

/* One key stream, continued from call to call. Wiped on destruction. */
struct KelRC4State {
  uint8_t table[256];
  uint8_t i = 0, j = 0;
  ~KelRC4State();
};

/* Uses the first 16 bytes of the key; an empty key raises. */
KelRC4State KelRC4New(std::span<const uint8_t> key);

/* Combines `size` bytes with the key stream. Input and output may be the same buffer. */
void KelRC4Crypt(KelRC4State& state, const uint8_t* input, uint8_t* output, size_t size);

}  // namespace tovk
