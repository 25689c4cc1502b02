/* The ciphers against published vectors. */
#include <gtest/gtest.h>

#include <string>

#include "filters/crypto/aes.h"
#include "filters/crypto/rc4.h"
#include "hex.h"

using namespace tovk;

namespace {

TEST(RC4, PublishedKeyStreams) {
  /* RFC 6229 for keys of 5 and 16 bytes, and the older well-known text vectors. */
  struct Case {
    // Where the input is 16 zero bytes, the output is the key stream itself, as RC4 combines the
    // two by exclusive or.
    Bytes key, input;
    const char* output;
  } cases[] = {
      {unhex("0102030405"), Bytes(16), "b2396305f03dc027ccc3524a0a1118a8"},
      {unhex("0102030405060708090a0b0c0d0e0f10"), Bytes(16), "9ac7cc9a609d1ef7b2932899cde41b97"},
      {bytesOf("Key"), bytesOf("Plaintext"), "bbf316e8d940af0ad3"},
      {bytesOf("Secret"), bytesOf("Attack at dawn"), "4543cb48deea40ac797757fb1333"},
  };
  for (auto& [key, input, output] : cases) {
    Bytes once(input.size()), twice(input.size());
    // A state moves on with the bytes it has handled, so each of the two runs needs one of its
    // own.
    KelRC4State whole = KelRC4New(key), pieces = KelRC4New(key);
    KelRC4Crypt(whole, input.data(), once.data(), input.size());
    // Splitting after 4 bytes shows that the state keeps its place between calls. Each input must
    // be longer than that, or the size of the second piece would wrap around; the shortest here
    // has 9 bytes.
    KelRC4Crypt(pieces, input.data(), twice.data(), 4);
    KelRC4Crypt(pieces, input.data() + 4, twice.data() + 4, input.size() - 4);
    EXPECT_EQ(hex(once), output);
    EXPECT_EQ(hex(twice), output);
  }
}

TEST(RC4, OnlyTheFirst16BytesOfAKeyCount) {
  // The key has 20 bytes, four more than count. The text is 40 zero bytes, so the comparison is
  // between the bare key streams.
  Bytes key = bytesOf("a key of twenty byte"), text(40), a(40), b(40);
  KelRC4State longer = KelRC4New(key), shorter = KelRC4New(std::span(key).first(16));
  KelRC4Crypt(longer, text.data(), a.data(), 40);
  KelRC4Crypt(shorter, text.data(), b.data(), 40);
  EXPECT_EQ(a, b);
}

// The parameter goes to AESKey as its second argument. True asks for the portable code, as the
// names of the instances say, and both ways must give the same published blocks.
class AES : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(BothWays, AES, testing::Bool(), [](auto& info) {
  return std::string(info.param ? "Portable" : "WithInstructions");
});

TEST_P(AES, PublishedBlocks) {
  /* FIPS 197, appendix C.1; SP 800-38A, F.2.1 */
  struct Case {
    // The first case is a single block with a zero vector, so chaining changes nothing. The second
    // has four blocks, and from the second block on its result depends on the chain being carried
    // forward.
    const char *key, *vector, *plain, *cipher;
  } cases[] = {
      {"000102030405060708090a0b0c0d0e0f", "00000000000000000000000000000000",
       "00112233445566778899aabbccddeeff", "69c4e0d86a7b0430d8cdb78070b4c55a"},
      {"2b7e151628aed2a6abf7158809cf4f3c", "000102030405060708090a0b0c0d0e0f",
       "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51"
       "30c81c46a35ce411e5fbc1191a0a52eff69f2445df4f9b17ad2b417be66c3710",
       "7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2"
       "73bed6b8e3c1743b7116e69e222295163ff1caa1681fac09120eca307586e1a7"},
  };
  for (auto& [key, vector, plain, cipher] : cases) {
    AESKey aes(unhex(key), GetParam());
    Bytes chain = unhex(vector), data = unhex(plain);
    // Source and target are the same buffer, so this also checks that working in place is allowed,
    // which matters most for decryption, where each cipher block is still needed for the block
    // after it.
    aes.encrypt(chain.data(), data.data(), data.data(), data.size() / 16);
    EXPECT_EQ(hex(data), cipher);
    // Decryption has to start from the same vector as encryption did, and the call above was free
    // to change the chain that it was given.
    chain = unhex(vector);
    aes.decrypt(chain.data(), data.data(), data.data(), data.size() / 16);
    EXPECT_EQ(hex(data), plain);
  }
}

TEST(AESCipher, PiecesOfAnySizeGiveTheSame) {
  Bytes key = unhex("2b7e151628aed2a6abf7158809cf4f3c");
  for (size_t length : {0, 1, 15, 16, 17, 200, 256}) {
    Bytes text(length);
    for (size_t i = 0; i < length; ++i) text[i] = static_cast<uint8_t>(i * 7);
    Bytes expected;
    // The first size, 1000, takes even the longest text in one step, and its result becomes the
    // `expected` one for the smaller pieces. The others fall short of a block, fill it exactly, or
    // run past its end.
    for (size_t piece : {1000, 1, 5, 16, 31, 33}) {
      auto run = [&](auto step, const Bytes& input) {
        KelAESCipher cipher = KelAESCipherNewZeroIV(key);
        Bytes output(input.size() + 64);
        // A step without input must do no harm. For an empty text it is also the one call that
        // names the direction, because KelAESFinal is the same for both.
        size_t size = step(cipher, std::span(input).first(0), output.data());
        for (size_t at = 0; at < input.size(); at += piece)
          size += step(cipher, std::span(input).subspan(at, std::min(piece, input.size() - at)),
                       output.data() + size);
        size += KelAESFinal(cipher, output.data() + size);
        output.resize(size);
        return output;
      };
      Bytes cipher = run(KelAESEncrypt, text);
      // Padding adds 1 to 16 bytes: 15 bytes become 16, but 16 become 32, and an empty text still
      // gives one block. So `cipher` is never empty, and `expected` is set just once for each
      // length.
      EXPECT_EQ(cipher.size(), (length / 16 + 1) * 16);
      EXPECT_LE(cipher.size(), KelAESPaddedLength(length));
      if (expected.empty()) expected = cipher;
      EXPECT_EQ(cipher, expected);
      EXPECT_EQ(run(KelAESDecrypt, cipher), text);
      cipher.push_back('\r'); /* odd bytes at the end do no harm */
      EXPECT_EQ(run(KelAESDecrypt, cipher), text);
    }
  }
}

TEST(AESCipher, DrawsAnotherVectorEachTime) {
  // Both start as zeros, so the comparison would also fail if no vector were written at all. The
  // keys are equal, and only the vectors can differ.
  uint8_t one[16] = {}, two[16] = {};
  KelAESCipherNewIV(Bytes(16), one, true);
  KelAESCipherNewIV(Bytes(16), two, true);
  EXPECT_NE(Bytes(one, one + 16), Bytes(two, two + 16));
}

}  // namespace
