/* How the strings and streams of a document are encrypted.
 *
 * Each object has a key of its own, made from the document's key (or that of a crypt filter) and the
 * object's number and generation. This file knows keys, numbers and bytes, but no documents: a document
 * keeps a KelDocCryptKey for its own security and another for the one that its next save applies. */
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "support/memory.h"

namespace tovk {

/* The cipher of a crypt filter; documents without crypt filters use RC4. */
enum KelCryptMethod : int32_t {
  kKelCryptRC4 = 2,
  /* Only for files that already use this method, since equal plaintexts give equal ciphertexts. */
  kKelCryptAESZeroIV = 5,
  kKelCryptAES = 6, /* a random 16-byte initialization vector precedes the data */
};

/* Up to 16 bytes of key, wiped on destruction. An empty key means no encryption. */
class KelCryptKey {
 public:
  KelCryptKey() = default;
  explicit KelCryptKey(std::span<const uint8_t> bytes); /* takes at most the first 16 bytes */
  KelCryptKey(const KelCryptKey&) = default;
  KelCryptKey& operator=(const KelCryptKey&) = default;
  ~KelCryptKey();

  const uint8_t* data() const { return bytes_; }
  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  operator std::span<const uint8_t>() const { return {bytes_, size_}; }

 private:
  uint8_t bytes_[16] = {};
  size_t size_ = 0;
};

/* Masks or unmasks a key in place. Keys that stay in memory are masked with a random key stream, chosen
 * once per process. */
void KelCryptMaskKey(uint8_t* bytes, size_t size);

/* The key of a document, held masked, with its crypt version (V in the encryption dictionary): 0 not
 * encrypted, 1 RC4 with 5 bytes, 2 RC4 with up to 16 bytes, 4 keys belong to crypt filters. */
class KelDocCryptKey {
 public:
  /* Keeps as many bytes as the version allows. */
  void set(uint32_t version, std::span<const uint8_t> key);
  /* Wipes the key, and sets the version to 0. */
  friend void KelDocFreeCryptKey(KelDocCryptKey& key) { key.set(0, {}); }
  ~KelDocCryptKey() { KelDocFreeCryptKey(*this); }

  uint32_t version = 0;
  bool empty() const { return size_ == 0; }
  KelCryptKey key() const;

 private:
  uint8_t masked_[16] = {};
  size_t size_ = 0;
};

/* The object that a string or stream belongs to. In a save that renumbers objects, this is the new number
 * with generation 0. */
struct KelCryptObject {
  uint32_t number;
  uint32_t generation;
};

/* Returns the object's own key. `derivation` is the crypt version, or a crypt filter's equivalent of it: 0
 * uses the key as it is; 4 and above add the salt that AES requires; 3 is unpublished and raises. */
KelCryptKey KelObjDerivePerObjectKey(const KelCryptKey& key, uint32_t derivation, KelCryptObject object);

/* The key for an object under the document's own key. Empty for versions 0 and 4; raises for version 3. */
KelCryptKey KelDocCryptObjectKey(const KelDocCryptKey& key, KelCryptObject object);

/* These encrypt or decrypt a whole string. An empty key leaves the text as it is. Decrypting tolerates
 * damaged data and returns what it can; encrypting succeeds or raises. */
String KelEncryptString(std::span<const uint8_t> text, const KelCryptKey& key, int32_t method);
String KelDecryptString(std::span<const uint8_t> text, const KelCryptKey& key, int32_t method);

/* RC4 over a buffer; source and destination may be the same. The checked form refuses a key that is longer
 * than the crypt version allows. */
void KelRC4CryptBuffer(const uint8_t* source, size_t size, uint8_t* destination,
                       std::span<const uint8_t> key);
void KelRC4CryptDataChecked(const uint8_t* source, size_t size, uint8_t* destination,
                            std::span<const uint8_t> key, uint32_t version);

}  // namespace tovk
