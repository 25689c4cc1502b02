/* AES with keys of 16 bytes, in CBC mode.
 *
 * AESKey is the bare cipher over whole blocks. KelAESCipher adds what data of any length needs: it takes
 * input in pieces, and adds, checks and strips PKCS #5 padding. */
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace tovk {

inline constexpr size_t aesBlock = 16;

/* An expanded key for both directions. Wiped on destruction. */
class AESKey {
 public:
  /* `portable` avoids the processor's AES instructions; the results are the same. */
  explicit AESKey(std::span<const uint8_t> key, bool portable = false);
  ~AESKey();

  /* These process whole blocks, and update the initialization vector `vector` for the next call. Input and
   * output may be the same buffer. */
  void encrypt(uint8_t* vector, const uint8_t* input, uint8_t* output, size_t blocks) const;
  void decrypt(uint8_t* vector, const uint8_t* input, uint8_t* output, size_t blocks) const;

 private:
  alignas(16) uint8_t encryptKeys_[11 * aesBlock];
  alignas(16) uint8_t decryptKeys_[11 * aesBlock]; /* in the order of use */
  bool instructions_;
};

/* The state of encrypting or decrypting one message. The first call decides the direction; after
 * KelAESFinal the cipher can start anew. */
struct KelAESCipher {
  enum class Run : uint8_t { idle, encrypting, decrypting };

  AESKey key;
  uint8_t firstVector[aesBlock];
  uint8_t vector[aesBlock];
  uint8_t held[2 * aesBlock]; /* input held back until more arrives */
  size_t heldSize = 0;
  Run run = Run::idle;
};

/* Returns a cipher whose initialization vector is zero. Both functions raise unless the key has 16 bytes. */
KelAESCipher KelAESCipherNewZeroIV(std::span<const uint8_t> key);

/* Returns a cipher with the 16-byte initialization vector `vector`. With `draw`, `vector` is first filled
 * with random bytes. */
KelAESCipher KelAESCipherNewIV(std::span<const uint8_t> key, uint8_t* vector, bool draw);

/* The most output that encrypting `size` bytes and finishing produces. */
constexpr size_t KelAESPaddedLength(size_t size) { return ((size + 15) / 16 + 1) * 16; }

/* Each returns the number of bytes produced. Input and output may not overlap. Encrypting holds back an
 * incomplete block; decrypting holds back the last whole block too, which may be the padded one. So
 * `output` needs room for 16 bytes more than the input. */
size_t KelAESEncrypt(KelAESCipher& cipher, std::span<const uint8_t> input, uint8_t* output);
size_t KelAESDecrypt(KelAESCipher& cipher, std::span<const uint8_t> input, uint8_t* output);

/* Ends the message, writes up to 16 last bytes and returns their number. When decrypting, a partial block
 * at the end is dropped, since the data may include a line end; a last block with wrong padding yields
 * nothing. */
size_t KelAESFinal(KelAESCipher& cipher, uint8_t* output);

}  // namespace tovk
