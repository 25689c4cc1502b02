/*
 * AES-128 in CBC mode, over whole blocks and over messages that arrive in pieces. Lookup tables
 * built at compile time serve the key expansion and the portable block code. AESKey expands a key
 * once for both directions, then sends each call to the portable code or to the processor's
 * instructions. In the streaming functions, the first call of a message fixes the direction and
 * loads the first vector, whole blocks go through AESKey, leftovers wait in held, and KelAESFinal
 * deals with the padding and makes the cipher idle again.
 */
#include "filters/crypto/aes.h"

#include <algorithm>
#include <array>
#include <bit>

#include "support/errors.h"
#include "support/memory.h"
#include "support/os/random.h"

#if defined(__x86_64__)
#include <immintrin.h>
#define TOVK_AES_INSTRUCTIONS 1
#endif

namespace tovk {
namespace {

constexpr int rounds = 10;

/* ---- Tables, worked out by the compiler from the arithmetic of GF(2^8) ---- */

constexpr uint8_t twice(uint8_t a) { return static_cast<uint8_t>(a << 1 ^ (a & 0x80 ? 0x1B : 0)); }

constexpr uint8_t times(uint8_t a, int b) {
  uint8_t product = 0;
  for (; b; b >>= 1, a = twice(a))
    if (b & 1) product ^= a;
  return product;
}

struct Tables {
  std::array<uint8_t, 256> box{}, inverseBox{};
  std::array<uint32_t, 256> mix{}, inverseMix{}; /* S-box and MixColumns combined; row 0 in the lowest byte */
};

constexpr Tables makeTables() {
  Tables t;
  /* `p` runs through all non-zero elements of GF(2^8), and `q` through their inverses. */
  uint8_t p = 1, q = 1;
  // Each pass multiplies p by 3, which generates all non-zero elements, and q by 0xF6, the inverse
  // of 3, so p times q stays 1. The first pass gives p = 3 and q = 0xF6; the 255th brings p back
  // to 1.
  do {
    p = static_cast<uint8_t>(p ^ twice(p));
    q = times(q, 0xF6);
    uint8_t s =
        static_cast<uint8_t>(q ^ std::rotl(q, 1) ^ std::rotl(q, 2) ^ std::rotl(q, 3) ^ std::rotl(q, 4));
    t.box[p] = s ^ 0x63;
  } while (p != 1);
  // Zero has no inverse and the loop never reaches it, so its entry is set separately.
  t.box[0] = 0x63;
  for (int i = 0; i < 256; ++i) t.inverseBox[t.box[i]] = static_cast<uint8_t>(i);
  auto column = [](uint8_t s, int a, int b, int c, int d) {
    return uint32_t{times(s, a)} | uint32_t{times(s, b)} << 8 | uint32_t{times(s, c)} << 16 |
           uint32_t{times(s, d)} << 24;
  };
  for (int i = 0; i < 256; ++i) {
    t.mix[i] = column(t.box[i], 2, 1, 1, 3);
    t.inverseMix[i] = column(t.inverseBox[i], 14, 9, 13, 11);
  }
  return t;
}

constexpr Tables tables = makeTables();

/* ---- One block, without special instructions ---- */

using State = std::array<uint32_t, 4>;

State load(const uint8_t* bytes) {
  auto column = [&](int c) {
    return uint32_t{bytes[4 * c]} | uint32_t{bytes[4 * c + 1]} << 8 | uint32_t{bytes[4 * c + 2]} << 16 |
           uint32_t{bytes[4 * c + 3]} << 24;
  };
  return {column(0), column(1), column(2), column(3)};
}

void store(const State& s, uint8_t* bytes) {
  for (uint32_t column : s)
    for (int row = 0; row < 4; ++row) *bytes++ = static_cast<uint8_t>(column >> (8 * row));
}

State operator^(const State& a, const State& b) {
  return {a[0] ^ b[0], a[1] ^ b[1], a[2] ^ b[2], a[3] ^ b[3]};
}

/* Runs all rounds on one block. The ShiftRows step rotates row r of the state by r * `Shift` columns; `Shift`
 * is 1 when encrypting and 3 when decrypting. */
template <int Shift>
State cryptBlock(State s, const uint8_t* keys, const std::array<uint32_t, 256>& mix,
                 const std::array<uint8_t, 256>& box) {
  // With Shift 1, column 1 takes its row 1 byte from column 2; with 3, which is -1 modulo 4, it
  // takes it from column 0.
  auto byte = [&](int column, int row) { return s[(column + row * Shift) & 3] >> (8 * row) & 0xFF; };
  // The table holds what a byte in row 0 contributes. A byte in row r contributes the same column
  // rotated by r rows, so one table serves all four.
  auto mixed = [&](int c) {
    return mix[byte(c, 0)] ^ std::rotl(mix[byte(c, 1)], 8) ^ std::rotl(mix[byte(c, 2)], 16) ^
           std::rotl(mix[byte(c, 3)], 24);
  };
  auto replaced = [&](int c) {
    return uint32_t{box[byte(c, 0)]} | uint32_t{box[byte(c, 1)]} << 8 | uint32_t{box[byte(c, 2)]} << 16 |
           uint32_t{box[byte(c, 3)]} << 24;
  };
  s = s ^ load(keys);
  for (int round = 1; round < rounds; ++round)
    s = State{mixed(0), mixed(1), mixed(2), mixed(3)} ^ load(keys + round * aesBlock);
  return State{replaced(0), replaced(1), replaced(2), replaced(3)} ^ load(keys + rounds * aesBlock);
}

void encryptPlainly(const uint8_t* keys, uint8_t* vector, const uint8_t* in, uint8_t* out, size_t blocks) {
  State chain = load(vector);
  for (; blocks > 0; --blocks, in += aesBlock, out += aesBlock) {
    chain = cryptBlock<1>(load(in) ^ chain, keys, tables.mix, tables.box);
    store(chain, out);
  }
  store(chain, vector);
}

void decryptPlainly(const uint8_t* keys, uint8_t* vector, const uint8_t* in, uint8_t* out, size_t blocks) {
  State chain = load(vector);
  for (; blocks > 0; --blocks, in += aesBlock, out += aesBlock) {
    // The ciphertext is kept before the output is stored, because both may share a buffer and the
    // next block still needs it for chaining.
    State cipher = load(in);
    store(cryptBlock<3>(cipher, keys, tables.inverseMix, tables.inverseBox) ^ chain, out);
    chain = cipher;
  }
  store(chain, vector);
}

/* ---- With the processor's instructions ---- */

#ifdef TOVK_AES_INSTRUCTIONS

bool haveInstructions() { return __builtin_cpu_supports("aes"); }

// The target attribute allows AES instructions here whatever the build flags, so this may run only
// after haveInstructions() has returned true.
__attribute__((target("aes"))) void encryptFast(const uint8_t* keys, uint8_t* vector, const uint8_t* in,
                                                uint8_t* out, size_t blocks) {
  __m128i key[rounds + 1];
  // This load needs 16-byte alignment, which alignas(16) in AESKey provides; the data pointers
  // carry no such guarantee.
  for (int r = 0; r <= rounds; ++r) key[r] = _mm_load_si128(reinterpret_cast<const __m128i*>(keys) + r);
  __m128i chain = _mm_loadu_si128(reinterpret_cast<const __m128i*>(vector));
  for (size_t b = 0; b < blocks; ++b) {
    __m128i s = _mm_loadu_si128(reinterpret_cast<const __m128i*>(in) + b);
    s = _mm_xor_si128(_mm_xor_si128(s, chain), key[0]);
    for (int r = 1; r < rounds; ++r) s = _mm_aesenc_si128(s, key[r]);
    chain = _mm_aesenclast_si128(s, key[rounds]);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out) + b, chain);
  }
  _mm_storeu_si128(reinterpret_cast<__m128i*>(vector), chain);
}

/* Blocks are decrypted independently of each other, so several are interleaved. */
template <int N>
__attribute__((target("aes"))) inline __m128i decryptGroup(const __m128i* key, __m128i chain,
                                                           const __m128i* in, __m128i* out) {
  __m128i cipher[N], s[N];
  // All N ciphertext blocks are read before any output is written, which keeps decrypting in place
  // correct.
  for (int i = 0; i < N; ++i) s[i] = _mm_xor_si128(cipher[i] = _mm_loadu_si128(in + i), key[0]);
  for (int r = 1; r < rounds; ++r)
    for (int i = 0; i < N; ++i) s[i] = _mm_aesdec_si128(s[i], key[r]);
  for (int i = 0; i < N; ++i) {
    s[i] = _mm_xor_si128(_mm_aesdeclast_si128(s[i], key[rounds]), i ? cipher[i - 1] : chain);
    _mm_storeu_si128(out + i, s[i]);
  }
  return cipher[N - 1];
}

__attribute__((target("aes"))) void decryptFast(const uint8_t* keys, uint8_t* vector, const uint8_t* from,
                                                uint8_t* to, size_t blocks) {
  __m128i key[rounds + 1];
  for (int r = 0; r <= rounds; ++r) key[r] = _mm_load_si128(reinterpret_cast<const __m128i*>(keys) + r);
  __m128i chain = _mm_loadu_si128(reinterpret_cast<const __m128i*>(vector));
  auto* in = reinterpret_cast<const __m128i*>(from);
  auto* out = reinterpret_cast<__m128i*>(to);
  for (; blocks >= 8; blocks -= 8, in += 8, out += 8) chain = decryptGroup<8>(key, chain, in, out);
  for (; blocks > 0; --blocks, ++in, ++out) chain = decryptGroup<1>(key, chain, in, out);
  _mm_storeu_si128(reinterpret_cast<__m128i*>(vector), chain);
}

#else

bool haveInstructions() { return false; }
constexpr auto encryptFast = encryptPlainly;
constexpr auto decryptFast = decryptPlainly;

#endif

}  // namespace

AESKey::AESKey(std::span<const uint8_t> key, bool portable) : instructions_(!portable && haveInstructions()) {
  require(key.size() == aesBlock);
  uint8_t* k = encryptKeys_;
  std::copy(key.begin(), key.end(), k);
  uint8_t constant = 1;
  // The 16 key bytes grow to 176. Each word is the word 16 bytes back XORed with the previous one,
  // which is first rotated, substituted and combined with a constant where a round key begins.
  for (size_t i = aesBlock; i < sizeof encryptKeys_; i += 4) {
    uint8_t word[4];
    std::copy_n(k + i - 4, 4, word);
    if (i % aesBlock == 0) {
      std::rotate(word, word + 1, word + 4);
      for (uint8_t& byte : word) byte = tables.box[byte];
      word[0] ^= constant;
      // The constants run 1, 2, 4 up to 0x80, then 0x1B and 0x36 for the last two round keys.
      constant = twice(constant);
    }
    for (int b = 0; b < 4; ++b) k[i + b] = k[i - aesBlock + b] ^ word[b];
  }
  /* Decrypting takes the round keys backwards; those between the first and the last pass through the inverse
   * column mix, so that a round has the same shape in both directions. */
  for (int round = 0; round <= rounds; ++round) {
    const uint8_t* from = encryptKeys_ + (rounds - round) * aesBlock;
    uint8_t* to = decryptKeys_ + round * aesBlock;
    State s = load(from);
    if (round > 0 && round < rounds)
      for (uint32_t& column : s) {
        uint32_t mixed = 0;
        // inverseMix undoes the S-box before it multiplies, so the byte passes through the S-box
        // first; the two cancel and only the column mix remains.
        for (int row = 0; row < 4; ++row)
          mixed ^= std::rotl(tables.inverseMix[tables.box[column >> (8 * row) & 0xFF]], 8 * row);
        column = mixed;
      }
    store(s, to);
  }
}

AESKey::~AESKey() { wipe(this, sizeof *this); }

void AESKey::encrypt(uint8_t* vector, const uint8_t* input, uint8_t* output, size_t blocks) const {
  (instructions_ ? encryptFast : encryptPlainly)(encryptKeys_, vector, input, output, blocks);
}

void AESKey::decrypt(uint8_t* vector, const uint8_t* input, uint8_t* output, size_t blocks) const {
  (instructions_ ? decryptFast : decryptPlainly)(decryptKeys_, vector, input, output, blocks);
}

/* ---- Data of any length ---- */

static KelAESCipher KelAESCipherNew(std::span<const uint8_t> key, const uint8_t* vector) {
  // Only firstVector is set here. startRun copies it into the running vector, so it may still be
  // replaced before the first call.
  KelAESCipher cipher{AESKey(key), {}, {}, {}};
  std::copy_n(vector, aesBlock, cipher.firstVector);
  return cipher;
}

KelAESCipher KelAESCipherNewZeroIV(std::span<const uint8_t> key) {
  constexpr uint8_t zeros[aesBlock] = {};
  return KelAESCipherNew(key, zeros);
}

KelAESCipher KelAESCipherNewIV(std::span<const uint8_t> key, uint8_t* vector, bool draw) {
  if (draw) KelCryptRandomBytes(vector, aesBlock);
  return KelAESCipherNew(key, vector);
}

namespace {

// Bytes held from a finished message are discarded here. Within a message, a call in the other
// direction raises.
void startRun(KelAESCipher& cipher, KelAESCipher::Run run) {
  if (cipher.run == KelAESCipher::Run::idle) {
    cipher.run = run;
    cipher.heldSize = 0;
    std::copy_n(cipher.firstVector, aesBlock, cipher.vector);
  }
  require(cipher.run == run);
}

using Direction = void (AESKey::*)(uint8_t*, const uint8_t*, uint8_t*, size_t) const;

/* Processes the whole blocks of the held and the new input, except the last `keep` blocks, and holds the
 * rest for the next call. */
size_t cryptWholeBlocks(KelAESCipher& cipher, Direction crypt, size_t keep, std::span<const uint8_t> input,
                        uint8_t* output) {
  // Decrypting 40 bytes with keep = 1 finds two whole blocks, processes one and holds 24 bytes.
  // With 10 more there are 34 bytes: again one block is processed, and 18 bytes stay held.
  size_t whole = (cipher.heldSize + input.size()) / aesBlock;
  size_t blocks = whole > keep ? whole - keep : 0;
  uint8_t* next = output;
  while (blocks > 0 && cipher.heldSize > 0) {
    // When decrypting, the first held block may already be complete. Otherwise blocks > 0
    // guarantees that the input has the missing bytes.
    size_t missing = cipher.heldSize < aesBlock ? aesBlock - cipher.heldSize : 0;
    std::copy_n(input.begin(), missing, cipher.held + cipher.heldSize);
    input = input.subspan(missing);
    (cipher.key.*crypt)(cipher.vector, cipher.held, next, 1);
    cipher.heldSize += missing;
    cipher.heldSize -= aesBlock;
    std::copy_n(cipher.held + aesBlock, cipher.heldSize, cipher.held);
    // Output can run ahead of the input: with 4 bytes held, 16 are written after reading 12.
    // Overlapping buffers would lose unread input.
    next += aesBlock;
    --blocks;
  }
  (cipher.key.*crypt)(cipher.vector, input.data(), next, blocks);
  next += blocks * aesBlock;
  input = input.subspan(blocks * aesBlock);
  // Fewer than 16 bytes remain when encrypting and fewer than 32 when decrypting, so they fit in
  // held.
  std::copy(input.begin(), input.end(), cipher.held + cipher.heldSize);
  cipher.heldSize += input.size();
  return static_cast<size_t>(next - output);
}

}  // namespace

size_t KelAESEncrypt(KelAESCipher& cipher, std::span<const uint8_t> input, uint8_t* output) {
  startRun(cipher, KelAESCipher::Run::encrypting);
  return cryptWholeBlocks(cipher, &AESKey::encrypt, 0, input, output);
}

size_t KelAESDecrypt(KelAESCipher& cipher, std::span<const uint8_t> input, uint8_t* output) {
  startRun(cipher, KelAESCipher::Run::decrypting);
  return cryptWholeBlocks(cipher, &AESKey::decrypt, 1, input, output);
}

size_t KelAESFinal(KelAESCipher& cipher, uint8_t* output) {
  // An idle cipher yields nothing, so even an empty message needs one call of KelAESEncrypt to get
  // its padding block.
  auto run = std::exchange(cipher.run, KelAESCipher::Run::idle);
  if (run == KelAESCipher::Run::encrypting) {
    // With 0 to 15 bytes held, the padding is 16 to 1 bytes long: 5 held bytes get 11 bytes of
    // value 11, and an empty remainder gets a whole block of 16s.
    uint8_t padding = static_cast<uint8_t>(aesBlock - cipher.heldSize);
    std::fill_n(cipher.held + cipher.heldSize, padding, padding);
    cipher.key.encrypt(cipher.vector, cipher.held, output, 1);
    return aesBlock;
  }
  if (run == KelAESCipher::Run::idle || cipher.heldSize < aesBlock) return 0;
  uint8_t last[aesBlock];
  cipher.key.decrypt(cipher.vector, cipher.held, last, 1);
  uint8_t padding = last[aesBlock - 1];
  // A last byte of 5 leaves 11 bytes of text and 16 leaves none; other values outside 1 to 16
  // yield nothing.
  if (padding < 1 || padding > aesBlock) return 0;
  /* Only the last padding byte is checked: some writers get the others wrong. */
  size_t size = aesBlock - padding;
  std::copy_n(last, size, output);
  return size;
}

}  // namespace tovk
