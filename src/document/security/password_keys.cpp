#include "document/security/password_keys.h"

#include <algorithm>
#include <cstring>

#include "filters/crypto/rc4.h"
#include "support/md5.h"

namespace tovk {
namespace {

constexpr PaddedPassword padding = {0x28, 0xBF, 0x4E, 0x5E, 0x4E, 0x75, 0x8A, 0x41, 0x64, 0x00, 0x4E,
                                    0x56, 0xFF, 0xFA, 0x01, 0x08, 0x2E, 0x2E, 0x00, 0xB6, 0xD0, 0x68,
                                    0x3E, 0x80, 0x2F, 0x0C, 0xA9, 0xFE, 0x64, 0x53, 0x69, 0x7A};

constexpr int rounds = 20; /* RC4 passes from revision 3 on, each with a varied key */

using Digest = std::array<uint8_t, 16>;

class MD5 {
 public:
  MD5() { MD5Init(&context_); }
  ~MD5() { wipe(&context_, sizeof context_); }
  MD5& add(const void* data, size_t size) {
    MD5Update(&context_, data, size);
    return *this;
  }
  Digest finish() {
    MD5Final(&context_);
    Digest digest;
    memcpy(digest.data(), context_.digest, digest.size());
    return digest;
  }

 private:
  MD5Context context_;
};

/* Rehashes the first `keyLength` bytes of the digest 50 times. */
void strengthen(Digest& digest, size_t keyLength) {
  for (int i = 0; i < 50; ++i) digest = MD5().add(digest.data(), keyLength).finish();
}

/* One RC4 pass, with each byte of the key XORed with the round number. */
void cipherRound(uint8_t* data, size_t size, const uint8_t* key, size_t keyLength, int round) {
  uint8_t changed[16];
  for (size_t i = 0; i < keyLength; ++i) changed[i] = key[i] ^ static_cast<uint8_t>(round);
  KelRC4State state = KelRC4New({changed, keyLength});
  KelRC4Crypt(state, data, data, size);
  wipe(changed, sizeof changed);
}

void encrypt(uint8_t* data, size_t size, const DocumentKey& key, int32_t keyLength, int32_t revision) {
  for (int round = 0; round < (revision == 2 ? 1 : rounds); ++round) {
    cipherRound(data, size, key.bytes.data(), static_cast<size_t>(keyLength), round);
  }
}

void decrypt(uint8_t* data, size_t size, const DocumentKey& key, int32_t keyLength, int32_t revision) {
  for (int round = revision == 2 ? 1 : rounds; round-- > 0;) {
    cipherRound(data, size, key.bytes.data(), static_cast<size_t>(keyLength), round);
  }
}

}  // namespace

PaddedPassword padPassword(std::string_view password) {
  PaddedPassword padded = padding;
  size_t length = std::min(password.size(), padded.size());
  std::copy_n(password.data(), length, padded.begin());
  memcpy(padded.data() + length, padding.data(), padded.size() - length);
  return padded;
}

DocumentKey PasswordEntries::makeKey(const PaddedPassword& user) const {
  const uint8_t p[4] = {static_cast<uint8_t>(permissions), static_cast<uint8_t>(permissions >> 8),
                        static_cast<uint8_t>(permissions >> 16), static_cast<uint8_t>(permissions >> 24)};
  MD5 md5;
  md5.add(user.data(), user.size()).add(ownerEntry.data(), ownerEntry.size()).add(p, sizeof p);
  md5.add(fileID.data(), fileID.size());
  if (revision >= 4 && !encryptMetadata) md5.add("\xFF\xFF\xFF\xFF", 4);
  DocumentKey key;
  key.bytes = md5.finish();
  if (revision >= 3) strengthen(key.bytes, static_cast<size_t>(keyLength));
  std::fill(key.bytes.begin() + keyLength, key.bytes.end(), uint8_t{0});
  return key;
}

DocumentKey PasswordEntries::makeOwnerKey(const PaddedPassword& owner) const {
  DocumentKey key;
  key.bytes = MD5().add(owner.data(), owner.size()).finish();
  if (revision >= 3) strengthen(key.bytes, static_cast<size_t>(keyLength));
  return key;
}

void PasswordEntries::setOwnerEntry(const PaddedPassword& owner, const PaddedPassword& user) {
  ownerEntry = user;
  encrypt(ownerEntry.data(), ownerEntry.size(), makeOwnerKey(owner), keyLength, revision);
}

std::array<uint8_t, 32> PasswordEntries::expectedUserEntry(const DocumentKey& key) const {
  std::array<uint8_t, 32> entry = padding;
  if (revision == 2) {
    encrypt(entry.data(), entry.size(), key, keyLength, revision);
    return entry;
  }
  Digest digest = MD5().add(padding.data(), padding.size()).add(fileID.data(), fileID.size()).finish();
  encrypt(digest.data(), digest.size(), key, keyLength, revision);
  entry.fill(0);
  std::copy(digest.begin(), digest.end(), entry.begin());
  return entry;
}

void PasswordEntries::setUserEntry(const DocumentKey& key) { userEntry = expectedUserEntry(key); }

std::optional<DocumentKey> PasswordEntries::tryUser(const PaddedPassword& user) const {
  DocumentKey key = makeKey(user);
  size_t compared = revision == 2 ? 32 : 16; /* from revision 3 on, the rest of U is arbitrary */
  if (memcmp(expectedUserEntry(key).data(), userEntry.data(), compared)) return std::nullopt;
  return key;
}

std::optional<PaddedPassword> PasswordEntries::tryOwner(const PaddedPassword& owner) const {
  PaddedPassword user = ownerEntry;
  decrypt(user.data(), user.size(), makeOwnerKey(owner), keyLength, revision);
  if (!tryUser(user)) return std::nullopt;
  return user;
}

}  // namespace tovk
