/* Stand-ins for functions that are being written; the real ones take their place at link time. */
#include "objects/document.h"
#include "objects/parsed_value.h"
#include "objects/stream.h"
#include "support/streams/kinds.h"

#define PENDING __attribute__((weak))

namespace tovk {

PENDING void KelDocCryptKey::set(uint32_t newVersion, std::span<const uint8_t> key) {
  require(key.empty(), err::notImplemented);
  version = newVersion;
}
PENDING KelCryptKey KelDocCryptKey::key() const { return {}; }
PENDING KelCryptKey::~KelCryptKey() {}
PENDING KelCryptKey KelObjDerivePerObjectKey(const KelCryptKey&, uint32_t, KelCryptObject) { return {}; }
PENDING KelCryptKey KelDocCryptObjectKey(const KelDocCryptKey&, KelCryptObject) { return {}; }
PENDING std::string KelEncryptString(std::span<const uint8_t> text, const KelCryptKey&, int32_t) {
  return {text.begin(), text.end()};
}
PENDING std::string KelDecryptString(std::span<const uint8_t> text, const KelCryptKey&, int32_t) {
  return {text.begin(), text.end()};
}


PENDING void KelObjStmLoadAll(KelObj) { BXRaise(err::notImplemented); }

}  // namespace tovk

