/* AES and RC4 in MB a second, over pieces that fit the processor's cache. */
#include <vector>

#include "filters/crypto/aes.h"
#include "filters/crypto/rc4.h"
#include "measure.h"

using namespace tovk;

// Runs both ciphers in place over one small buffer again and again, AES with its portable flag off
// and then on, and prints the rate of the quickest run of each.
int main() {
  StartedLibrary library;
  // One timed run covers 4,096 x 8,192 bytes, about 33.55 MB.
  constexpr size_t piece = 4096, pieces = 8192;
  constexpr double megabytes = piece * pieces / 1e6;
  const std::vector<uint8_t> key(16, 7);
  std::vector<uint8_t> data(piece);
  uint8_t vector[aesBlock] = {};
  auto report = [&](const char* name, auto work) {
    double seconds = secondsFor([&] {
      for (size_t i = 0; i < pieces; ++i) work();
    });
    std::printf("%-28s %9.0f MB/s\n", name, megabytes / seconds);
  };
  for (bool portable : {false, true}) {
    AESKey aes(key, portable);
    // The length is given in blocks here, while RC4 below takes it in bytes.
    report(portable ? "AES encrypt, portable" : "AES encrypt",
           [&] { aes.encrypt(vector, data.data(), data.data(), piece / aesBlock); });
    report(portable ? "AES decrypt, portable" : "AES decrypt",
           [&] { aes.decrypt(vector, data.data(), data.data(), piece / aesBlock); });
  }
  KelRC4State rc4 = KelRC4New(key);
  report("RC4", [&] { KelRC4Crypt(rc4, data.data(), data.data(), piece); });
}
