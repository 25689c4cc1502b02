/* Keys of single objects, and strings and streams under them. */
#include "filters/crypto/object_crypt.h"

#include <gtest/gtest.h>

#include "filters/crypto/crypt_stream.h"
#include "hex.h"
#include "raises.h"
#include "support/streams/kinds.h"
#include "tovk/kel.h"

using namespace tovk;

namespace {

String hexOf(const KelCryptKey& key) { return String(hex(Bytes(key.data(), key.data() + key.size()))); }

// A derived key is five bytes longer than the document key but stops at sixteen: five bytes become
// ten in the second case, while sixteen stay sixteen. Derivation 0 hands the document key back as
// it is.
TEST(ObjectCrypt, KeysOfObjects) {
  const KelCryptKey five(unhex("0102030405")), sixteen(unhex("000102030405060708090a0b0c0d0e0f"));
  struct Case {
    KelCryptKey key;
    uint32_t derivation;
    KelCryptObject object;
    const char* expected;
  } cases[] = {
      {five, 0, {12, 0}, "0102030405"},
      {five, 1, {12, 0}, "1e30c88e24471b281f19"},
      {sixteen, 2, {0x123456, 0x789}, "f3438691106f07ed595c91b1f067a1e6"},
      {sixteen, 4, {12, 0}, "70064fbf7341dd2a2bf28ad4cef2d8d5"},
  };
  for (auto& [key, derivation, object, expected] : cases)
    EXPECT_EQ(hexOf(KelObjDerivePerObjectKey(key, derivation, object)), expected);
  EXPECT_RAISE(err::notImplemented, KelObjDerivePerObjectKey(five, 3, {12, 0}));
}

TEST(ObjectCrypt, ADocumentKeepsItsKeyMasked) {
  // Two bytes more than the longest key, so each set has to cut: the first keeps sixteen bytes,
  // the second five.
  Bytes bytes = unhex("000102030405060708090a0b0c0d0e0f1011");
  KelDocCryptKey key;
  EXPECT_TRUE(KelDocCryptObjectKey(key, {1, 0}).empty());
  key.set(2, bytes);
  EXPECT_EQ(hexOf(key.key()), "000102030405060708090a0b0c0d0e0f");
  // Looks through the bytes of the object itself. Four key bytes in a row would turn up here if
  // the key lay in it unmasked.
  std::string_view memory(reinterpret_cast<const char*>(&key), sizeof key);
  EXPECT_EQ(memory.find(std::string_view("\4\5\6\7", 4)), std::string_view::npos);
  key.set(1, bytes);
  EXPECT_EQ(hexOf(key.key()), "0001020304");
}

class CryptMethod : public testing::TestWithParam<int32_t> {};
INSTANTIATE_TEST_SUITE_P(All, CryptMethod, testing::Values(kKelCryptRC4, kKelCryptAESZeroIV, kKelCryptAES));

TEST_P(CryptMethod, StringsAndStreamsOfAnyLengthComeBack) {
  const int32_t method = GetParam();
  const KelCryptKey key(unhex("000102030405060708090a0b0c0d0e0f"));
  /* 4,112 and its neighbours once lost their last block. */
  for (size_t length : {0, 1, 15, 16, 17, 4079, 4080, 4095, 4096, 4097, 4112, 8208, 20000}) {
    Bytes text(length);
    // The pattern repeats only every 1,024 bytes and differs between neighbouring blocks, so a
    // lost or swapped block shows.
    for (size_t i = 0; i < length; ++i) text[i] = static_cast<uint8_t>(i * i >> 3);
    String string = KelEncryptString(text, key, method);
    if (method == kKelCryptAES) {
      // Sixteen bytes of initialization vector come first, and padding adds 1 to 16 bytes: 15
      // bytes of text give 32, but 16 give 48.
      EXPECT_EQ(string.size(), 16 + (length / 16 + 1) * 16);
    }
    String plain = KelDecryptString(bytesOf(string), key, method);
    EXPECT_EQ(bytesOf(plain), text);

    Bytes coded;
    IOStm target = BXVectorWriteStmNew(coded);
    IOStm encrypter = KelEncryptIOStmOpen(target, true, key, method);
    // 1,000 is no multiple of 16, so the encrypter has to carry half a block from one call to the
    // next. An empty text has no Write at all, and Finish alone must make the output.
    for (size_t at = 0; at < length; at += 1000)
      encrypter->Write(text.data() + at, std::min<size_t>(1000, length - at));
    encrypter->Finish();
    EXPECT_EQ(coded.size(), string.size());
    const size_t codedLength = coded.size();
    // A line end after the data stands for a stream whose stated length is too large. AES drops
    // the incomplete block; RC4 has no blocks and would decode both bytes as text, so it is tried
    // with the exact length only.
    coded.insert(coded.end(), {'\r', '\n'});
    for (uint64_t given : {uint64_t{codedLength}, uint64_t{codedLength + 2}, toTheEnd}) {
      if (method == kKelCryptRC4 && given != codedLength) continue;
      IOStm decrypter = KelDecryptIOStmOpen(BXMemReadStmNew(coded.data(), coded.size()), given, key, method);
      // The spare 100 bytes let surplus output show up as a wrong size.
      Bytes back(length + 100);
      back.resize(decrypter->Read(back.data(), back.size()));
      EXPECT_EQ(back, text) << length;
    }
  }
}

TEST(ObjectCrypt, BrokenTextGivesWhatThereIs) {
  const KelCryptKey key(Bytes(16));
  EXPECT_EQ(KelDecryptString(Bytes(15), key, kKelCryptAES), "");
  // Sixteen bytes of vector leave four, which is no whole block, so nothing comes out. An empty
  // key, as in the next check, returns the text unchanged.
  EXPECT_EQ(KelDecryptString(Bytes(20), key, kKelCryptAES), "");
  EXPECT_EQ(KelDecryptString(bytesOf("plain"), {}, kKelCryptAES), "plain");
  Bytes data(20);
  uint8_t byte;
  EXPECT_EQ(KelDecryptIOStmOpen(BXMemReadStmNew(data.data(), 20), 20, key, kKelCryptAES)->Read(&byte, 1), 0u);
}

TEST(ObjectCrypt, TheExportedFunctionsUseFiveBytes) {
  uint8_t one[4] = {}, two[4] = {};
  // Ten key bytes and their first five must give the same output.
  KelEncryptData("text", 4, one, "0123456789", 10);
  KelDecryptData("text", 4, two, "01234", 5);
  EXPECT_EQ(Bytes(one, one + 4), Bytes(two, two + 4));
  EXPECT_EQ(KelDecryptGetMaxKeyBytes(1), 5);
  EXPECT_EQ(KelEncryptGetMaxKeyBytes(4), 16);
  EXPECT_EQ(KelDecryptGetMaxKeyBytes(0), -1);
  EXPECT_EQ(KelDecryptGetMaxKeyBytes(7), -1);
}

}  // namespace
