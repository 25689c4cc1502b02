/*
 * Derives the keys of single objects and encrypts or decrypts strings with them, by RC4 or AES.
 * KelDocCryptKey keeps a document's key XORed with a random key stream and unmasks it into copies,
 * from which MD5 makes the key of an object. KelEncryptString and KelDecryptString choose the
 * cipher from the method and treat each string as one whole message. The functions at the end
 * offer RC4 to callers that pass raw pointers.
 */
#include "filters/crypto/object_crypt.h"

#include <algorithm>
#include <array>

#include "filters/crypto/aes.h"
#include "filters/crypto/rc4.h"
#include "support/errors.h"
#include "support/md5.h"
#include "support/memory.h"
#include "support/os/random.h"
#include "tovk/kel.h"

namespace tovk {

static size_t longestKey(uint32_t version) { return version >= 2 && version <= 4 ? 16 : 5; }

KelCryptKey::KelCryptKey(std::span<const uint8_t> bytes) : size_(std::min(bytes.size(), sizeof bytes_)) {
  std::copy_n(bytes.begin(), size_, bytes_);
}

KelCryptKey::~KelCryptKey() { wipe(bytes_, sizeof bytes_); }

void KelCryptMaskKey(uint8_t* bytes, size_t size) {
  static const std::array<uint8_t, 16> mask = [] {
    std::array<uint8_t, 16> drawn;
    KelCryptRandomBytes(drawn.data(), drawn.size());
    return drawn;
  }();
  // RC4 XORs with a key stream that restarts from the same mask on each call, so a second call
  // undoes the first.
  KelRC4CryptBuffer(bytes, size, bytes, mask);
}

void KelDocCryptKey::set(uint32_t newVersion, std::span<const uint8_t> key) {
  // A shorter key must not leave the tail of the old one behind. Version 1 keeps only 5 bytes of a
  // 16-byte key.
  wipe(masked_, sizeof masked_);
  version = newVersion;
  size_ = std::min(key.size(), longestKey(version));
  std::copy_n(key.begin(), size_, masked_);
  // With this check, clearing a key, as the destructor does, never has to draw random bytes for
  // the mask.
  if (size_ > 0) KelCryptMaskKey(masked_, size_);
}

KelCryptKey KelDocCryptKey::key() const {
  std::array<uint8_t, 16> bytes;
  std::copy(std::begin(masked_), std::end(masked_), bytes.begin());
  KelCryptMaskKey(bytes.data(), size_);
  KelCryptKey key({bytes.data(), size_});
  wipe(bytes.data(), bytes.size());
  return key;
}

KelCryptKey KelObjDerivePerObjectKey(const KelCryptKey& key, uint32_t derivation, KelCryptObject object) {
  if (derivation == 0 || key.empty()) return key;
  require(derivation != 3, err::notImplemented);
  // Only the low three bytes of the number and the low two of the generation count, lowest first:
  // object 0x012345 of generation 2 gives 45 23 01 02 00.
  const uint8_t numbers[] = {
      static_cast<uint8_t>(object.number),          static_cast<uint8_t>(object.number >> 8),
      static_cast<uint8_t>(object.number >> 16),    static_cast<uint8_t>(object.generation),
      static_cast<uint8_t>(object.generation >> 8),
  };
  MD5Context digest;
  MD5Init(&digest);
  MD5Update(&digest, key.data(), key.size());
  MD5Update(&digest, numbers, sizeof numbers);
  if (derivation > 3) MD5Update(&digest, "sAlT", 4);
  MD5Final(&digest);
  // The object's key is 5 bytes longer, up to the 16 that MD5 yields: 5 bytes become 10, and 11 or
  // more become 16.
  KelCryptKey derived({digest.digest, std::min<size_t>(key.size() + 5, 16)});
  wipe(&digest, sizeof digest);
  return derived;
}

KelCryptKey KelDocCryptObjectKey(const KelDocCryptKey& key, KelCryptObject object) {
  if (key.version < 1 || key.version > 3 || key.empty()) return {};
  return KelObjDerivePerObjectKey(key.key(), key.version, object);
}

/* ---- Strings ---- */

namespace {

uint8_t* bytesOf(String& text) { return reinterpret_cast<uint8_t*>(text.data()); }

String cryptRC4(std::span<const uint8_t> text, const KelCryptKey& key) {
  String result(text.size(), '\0');
  KelRC4CryptBuffer(text.data(), text.size(), bytesOf(result), key);
  return result;
}

/* Appends the padded ciphertext of `text` to `result`. */
String appendEncrypted(String result, std::span<const uint8_t> text, KelAESCipher cipher) {
  size_t size = result.size();
  // This reserves the upper bound, and the second resize trims it: 20 bytes of text reserve 48,
  // KelAESEncrypt and KelAESFinal write 16 each, and 32 remain.
  result.resize(size + KelAESPaddedLength(text.size()));
  size += KelAESEncrypt(cipher, text, bytesOf(result) + size);
  size += KelAESFinal(cipher, bytesOf(result) + size);
  result.resize(size);
  return result;
}

String decrypted(std::span<const uint8_t> text, KelAESCipher cipher) {
  String result(text.size() + aesBlock, '\0');
  size_t size = KelAESDecrypt(cipher, text, bytesOf(result));
  size += KelAESFinal(cipher, bytesOf(result) + size);
  result.resize(size);
  return result;
}

String KelAESEncryptBuffer(std::span<const uint8_t> text, const KelCryptKey& key) {
  return appendEncrypted({}, text, KelAESCipherNewZeroIV(key));
}

/* The result begins with a random initialization vector. */
String KelAESEncryptBufferIV(std::span<const uint8_t> text, const KelCryptKey& key) {
  String vector(aesBlock, '\0');
  const KelAESCipher cipher = KelAESCipherNewIV(key, bytesOf(vector), true);
  // The cipher has its own copy of the vector, so the string that holds it can become the start of
  // the result.
  return appendEncrypted(std::move(vector), text, cipher);
}

String KelAESDecryptBuffer(std::span<const uint8_t> text, const KelCryptKey& key) {
  // AESKey would raise on a key of another size; decrypting returns an empty string instead.
  if (key.size() != aesBlock) return {};
  return decrypted(text, KelAESCipherNewZeroIV(key));
}

/* `text` begins with the initialization vector. */
String KelAESDecryptBufferIV(std::span<const uint8_t> text, const KelCryptKey& key) {
  if (key.size() != aesBlock || text.size() < aesBlock) return {};
  uint8_t vector[aesBlock];
  std::copy_n(text.begin(), aesBlock, vector);
  return decrypted(text.subspan(aesBlock), KelAESCipherNewIV(key, vector, false));
}

}  // namespace

String KelEncryptString(std::span<const uint8_t> text, const KelCryptKey& key, int32_t method) {
  if (key.empty()) return String(text.begin(), text.end());
  if (method == kKelCryptAES) return KelAESEncryptBufferIV(text, key);
  if (method == kKelCryptAESZeroIV) return KelAESEncryptBuffer(text, key);
  return cryptRC4(text, key);
}

String KelDecryptString(std::span<const uint8_t> text, const KelCryptKey& key, int32_t method) {
  if (key.empty()) return String(text.begin(), text.end());
  if (method == kKelCryptAES) return KelAESDecryptBufferIV(text, key);
  if (method == kKelCryptAESZeroIV) return KelAESDecryptBuffer(text, key);
  return cryptRC4(text, key);
}

void KelRC4CryptBuffer(const uint8_t* source, size_t size, uint8_t* destination,
                       std::span<const uint8_t> key) {
  // The state is new for each call, so a buffer is one whole message that a second call cannot
  // continue.
  KelRC4State state = KelRC4New(key);
  KelRC4Crypt(state, source, destination, size);
}

void KelRC4CryptDataChecked(const uint8_t* source, size_t size, uint8_t* destination,
                            std::span<const uint8_t> key, uint32_t version) {
  require(key.size() <= longestKey(version));
  KelRC4CryptBuffer(source, size, destination, key);
}

}  // namespace tovk

using namespace tovk;

// The range is checked first because longestKey does not reject unknown versions but answers 5 for
// them.
int32_t KelDecryptGetMaxKeyBytes(int32_t cryptVersion) {
  return cryptVersion < 1 || cryptVersion > 4
             ? -1
             : static_cast<int32_t>(longestKey(static_cast<uint32_t>(cryptVersion)));
}
int32_t KelEncryptGetMaxKeyBytes(int32_t cryptVersion) { return KelDecryptGetMaxKeyBytes(cryptVersion); }

/* KelDecryptData and KelEncryptData use only the first 5 bytes of a key, as 40-bit RC4 encryption (V 1)
 * does. */
void KelDecryptData(const void* source, int32_t length, void* target, const void* key, int32_t keyLength) {
  edge([&] {
    // Null data pointers pass when the length is 0, but the key must always have at least one
    // byte.
    require(length >= 0 && key && keyLength > 0 && (length == 0 || (source && target)));
    KelRC4CryptBuffer(static_cast<const uint8_t*>(source), static_cast<size_t>(length),
                      static_cast<uint8_t*>(target),
                      {static_cast<const uint8_t*>(key), static_cast<size_t>(std::min(keyLength, 5))});
  });
}
void KelEncryptData(const void* source, int32_t length, void* target, const void* key, int32_t keyLength) {
  KelDecryptData(source, length, target, key, keyLength);
}
