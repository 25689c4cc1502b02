/*
 * RC4: KelRC4New shuffles a table of 256 bytes by the key, and KelRC4Crypt XORs data with the
 * stream drawn from it, the same way for encrypting and decrypting.
 */
#include "filters/crypto/rc4.h"

#include <algorithm>
#include <numeric>

#include "support/errors.h"
#include "support/memory.h"

namespace tovk {

KelRC4State::~KelRC4State() { wipe(this, sizeof *this); }

KelRC4State KelRC4New(std::span<const uint8_t> key) {
  // An empty key would make k % length divide by zero.
  require(!key.empty());
  size_t length = std::min<size_t>(key.size(), 16);
  KelRC4State state;
  std::iota(std::begin(state.table), std::end(state.table), uint8_t{0});
  uint8_t j = 0;
  for (size_t k = 0; k < 256; ++k) {
    j = static_cast<uint8_t>(j + state.table[k] + key[k % length]);
    std::swap(state.table[k], state.table[j]);
  }
  return state;
}

void KelRC4Crypt(KelRC4State& state, const uint8_t* input, uint8_t* output, size_t size) {
  uint8_t* table = state.table;
  uint8_t i = state.i, j = state.j;
  for (size_t k = 0; k < size; ++k) {
    uint8_t a = table[++i];
    j = static_cast<uint8_t>(j + a);
    uint8_t b = table[j];
    table[i] = b;
    table[j] = a;
    output[k] = input[k] ^ table[static_cast<uint8_t>(a + b)];
  }
  // Storing the indices lets the next call continue the same key stream.
  state.i = i;
  state.j = j;
}

}  // namespace tovk
