/* How a document is encrypted: its crypt version, its key, and the crypt filters of version 4.
 *
 * Everything is kept twice: as the open file is encrypted, and as the next save is to encrypt it. Keys never
 * lie in memory in the clear: a KelHiddenKey masks its bytes, and `reveal` gives a copy that wipes itself. */
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "objects/value.h"
#include "support/memory.h"

namespace tovk {

inline constexpr BXAtom kelNoFilter = 0xFFFFFFFF;

class KelHiddenKey {
 public:
  /* The key in the clear, for as long as it is used. */
  struct Clear {
    std::array<uint8_t, 16> bytes = {};
    uint32_t length = 0;
    Clear() = default;
    Clear(const Clear&) = default;
    Clear& operator=(const Clear&) = default;
    ~Clear();
    std::string_view view() const { return {reinterpret_cast<const char*>(bytes.data()), length}; }
  };

  KelHiddenKey() = default;
  explicit KelHiddenKey(std::string_view key); /* at most 16 bytes count */
  Clear reveal() const;
  uint32_t length() const { return length_; }
  bool operator==(const KelHiddenKey&) const = default;

 private:
  std::array<uint8_t, 16> masked_ = {};
  uint32_t length_ = 0;
};

/* One crypt filter. */
struct KelCryptFilterData {
  uint32_t method =
      0; /* 2 RC4, 5 AES without and 6 with an initialisation vector; 0: the security handler's own */
  KelHiddenKey key;
  uint32_t derivation = 0; /* how the key of an object comes from the filter's */
  bool operator==(const KelCryptFilterData&) const = default;
};

struct KelCryptSet {
  uint32_t version = 0; /* 0: not encrypted */
  KelHiddenKey key;     /* versions 1 to 3 */
  BXAtom streamFilter = kelNoFilter;
  BXAtom stringFilter = kelNoFilter;
  Map<BXAtom, KelCryptFilterData> filters;
};

/* The string procedures of a security handler whose filters have no method. They answer the length of the
 * result; without an output buffer, the room it needs. */
typedef int32_t (*KelStringCryptProc)(KelDoc doc, BXAtom filter, char* output, const char* input,
                                      int32_t outputSize, int32_t inputLength, uint16_t generation,
                                      uint32_t number);

struct KelCrypt {
  KelCryptSet current;
  KelCryptSet next;
  KelStringCryptProc encryptString = nullptr;
  KelStringCryptProc decryptString = nullptr;
};

/* ---- The filters of a document; `nextSave` chooses the set ---- */

BXBool KelDocGetCryptFilterData(KelDoc doc, BXAtom name, KelCryptFilterData* data, BXBool nextSave);
void KelDocSetCryptFilterData(KelDoc doc, BXAtom name, const KelCryptFilterData* data, BXBool nextSave);
BXBool KelDocCryptFiltersChanged(KelDoc doc);
void KelDocSetDefaultCryptFilter(KelDoc doc, BXAtom streamFilter, BXAtom stringFilter, uint32_t cryptVersion,
                                 BXBool nextSave);
void KelDocGetDefaultCryptFilter(KelDoc doc, BXAtom* streamFilter, BXAtom* stringFilter,
                                 uint32_t* cryptVersion, BXBool nextSave);
BXBool KelDocUsesStringCryptFilter(KelDoc doc, BXBool nextSave);
void KelDocCommitCryptFilters(KelDoc doc); /* after a save: the next set is the current one */
void KelDocSetStringCryptProcs(KelDoc doc, KelStringCryptProc encrypt, KelStringCryptProc decrypt);

/* ---- The document's key ---- */

void KelDocSetCryptKey(KelDoc doc, uint32_t cryptVersion, const void* key, uint32_t keyLength);
/* The same, and reads the catalog again, which was read without the key. */
void KelDocSetNewCryptKey(KelDoc doc, uint32_t cryptVersion, const void* key, uint32_t keyLength);
void KelDocFreeCryptKey(KelDoc doc);
bool KelDocHasCryptKey(KelDoc doc);

/* ---- The keys of single objects ----
 * For the object that the document's KelCryptScope names. An empty key: the object is not encrypted. */

KelHiddenKey::Clear KelObjMakeDecryptKey(KelDoc doc);
KelHiddenKey::Clear KelObjMakeEncryptKey(KelDoc doc, bool saving); /* `saving`: with the next save's key */
KelHiddenKey::Clear KelCryptFilterGetDecryptKey(const KelCryptFilterData& filter, KelDoc doc);
KelHiddenKey::Clear KelCryptFilterGetEncryptKey(const KelCryptFilterData& filter, KelDoc doc, bool saving);

}  // namespace tovk
