/*
 * Stream filters that decrypt data as it is read and encrypt it as it is written, with RC4 or AES.
 * The two open functions pick the filter from the method, and hand back the given stream itself
 * when the key is empty. A decoding filter pulls at most the given length from its source,
 * counting down left_. An encoding filter takes its input in pieces, and the AES one adds the
 * padded last block when the stream ends.
 */
#include "filters/crypto/crypt_stream.h"

#include <algorithm>
#include <array>

#include "filters/crypto/aes.h"
#include "filters/crypto/rc4.h"
#include "filters/filter_stream.h"

namespace tovk {
namespace {

constexpr size_t piece = 4096;

class RC4Decrypter final : public DecodeFilter {
 public:
  RC4Decrypter(IOStm source, uint64_t length, const KelCryptKey& key)
      : DecodeFilter(std::move(source)), left_(length), state_(KelRC4New(key)) {}

 private:
  size_t Decode(uint8_t* data, size_t room) override {
    size_t count = source->Read(data, static_cast<size_t>(std::min<uint64_t>(room, left_)));
    left_ -= count;
    KelRC4Crypt(state_, data, data, count);
    return count;
  }

  uint64_t left_;
  KelRC4State state_;
};

class AESDecrypter final : public DecodeFilter {
 public:
  AESDecrypter(IOStm source, uint64_t length, const KelCryptKey& key, bool drawnVector)
      : DecodeFilter(std::move(source), piece + aesBlock),
        left_(length),
        cipher_(KelAESCipherNewZeroIV(key)) {
    // Overwriting firstVector works here because the cipher copies it only at its first call. The
    // vector counts towards the length, and a source with fewer than 16 bytes decodes to nothing.
    if (drawnVector) ended_ = read(cipher_.firstVector, aesBlock) < aesBlock;
  }

 private:
  /* The cipher holds back one block, so a read from the source may yield no output although more data
   * follows. */
  size_t Decode(uint8_t* data, size_t) override {
    std::array<uint8_t, piece> encrypted;
    size_t made = 0;
    while (made == 0 && !ended_) {
      size_t count = read(encrypted.data(), piece);
      made = KelAESDecrypt(cipher_, std::span(encrypted).first(count), data);
      // A short read counts as the end of the data. If 8192 bytes follow the vector, two full
      // pieces give 4080 and 4096 bytes, and a third read of 0 bytes lets KelAESFinal release the
      // held block.
      if (count == piece) continue;
      ended_ = true;
      made += KelAESFinal(cipher_, data + made);
    }
    return made;
  }

  size_t read(uint8_t* data, size_t count) {
    count = source->Read(data, static_cast<size_t>(std::min<uint64_t>(count, left_)));
    left_ -= count;
    return count;
  }

  uint64_t left_;
  KelAESCipher cipher_;
  bool ended_ = false;
};

class RC4Encrypter final : public EncodeFilter {
 public:
  RC4Encrypter(IOStm target, bool finishTarget, const KelCryptKey& key)
      : EncodeFilter(std::move(target), finishTarget), state_(KelRC4New(key)) {}

 private:
  size_t Encode(const uint8_t* data, size_t count) override {
    std::array<uint8_t, piece> encrypted;
    count = std::min(count, piece);
    KelRC4Crypt(state_, data, encrypted.data(), count);
    target->Write(encrypted.data(), count);
    return count;
  }
  void EncodeEnd(const uint8_t* data, size_t count) override {
    for (size_t done = 0; done < count;) done += Encode(data + done, count - done);
  }

  KelRC4State state_;
};

class AESEncrypter final : public EncodeFilter {
 public:
  AESEncrypter(IOStm target, bool finishTarget, const KelCryptKey& key, bool drawsVector)
      : EncodeFilter(std::move(target), finishTarget), cipher_(KelAESCipherNewZeroIV(key)) {
    if (!drawsVector) return;
    // The random vector is drawn into the old cipher and copied into the new one that replaces it.
    cipher_ = KelAESCipherNewIV(key, cipher_.firstVector, true);
    // The parameter target has been moved from, so the write must go through the member.
    this->target->Write(cipher_.firstVector, aesBlock);
  }

 private:
  size_t Encode(const uint8_t* data, size_t count) override {
    std::array<uint8_t, piece + aesBlock> encrypted;
    count = std::min(count, piece);
    size_t made = KelAESEncrypt(cipher_, {data, count}, encrypted.data());
    target->Write(encrypted.data(), made);
    return count;
  }
  void EncodeEnd(const uint8_t* data, size_t count) override {
    size_t done = 0;
    // The body runs at least once, even without data, because KelAESFinal writes padding only
    // after KelAESEncrypt has begun a message.
    do done += Encode(data + done, count - done);
    while (done < count);
    std::array<uint8_t, aesBlock> last;
    target->Write(last.data(), KelAESFinal(cipher_, last.data()));
  }

  KelAESCipher cipher_;
};

}  // namespace

IOStm KelDecryptIOStmOpen(IOStm source, uint64_t length, const KelCryptKey& key, int32_t method) {
  if (key.empty()) return source;
  if (method == kKelCryptAES || method == kKelCryptAESZeroIV)
    return makeStream<AESDecrypter>(std::move(source), length, key, method == kKelCryptAES);
  return makeStream<RC4Decrypter>(std::move(source), length, key);
}

IOStm KelEncryptIOStmOpen(IOStm target, bool finishTarget, const KelCryptKey& key, int32_t method) {
  if (key.empty()) return target;
  if (method == kKelCryptAES || method == kKelCryptAESZeroIV)
    return makeStream<AESEncrypter>(std::move(target), finishTarget, key, method == kKelCryptAES);
  return makeStream<RC4Encrypter>(std::move(target), finishTarget, key);
}

}  // namespace tovk
