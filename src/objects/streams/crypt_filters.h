/* How a document is encrypted: its key, the crypt filters of version 4, and what they do to single
 * objects.
 *
 * Everything is kept twice: as the open file is encrypted, and as the next save is to encrypt it. The
 * functions take `nextSave` to choose. The document's KelCryptScope (document.h) names the object that a
 * string or stream belongs to. The ciphers are in filters/crypto. */
#pragma once

#include <string_view>

#include "filters/crypto/object_crypt.h"
#include "objects/value.h"
#include "support/atoms.h"
#include "support/memory.h"

namespace tovk {

struct KelCryptFilterData {
  int32_t method = 0; /* a KelCryptMethod; 0: the security handler does the ciphering */
  KelDocCryptKey key;
  /* How each object's key is made: 0 uses `key` as it is, 1 and 2 derive an RC4 key, 4 and above an AES key
   * (see KelObjDerivePerObjectKey). */
  uint32_t derivation = 0;

  bool operator==(const KelCryptFilterData& other) const;
};

struct KelCryptSet {
  KelDocCryptKey key; /* the document's key and encryption version */
  BXAtom streamFilter = BXAtomNull;
  BXAtom stringFilter = BXAtomNull;
  Map<BXAtom, KelCryptFilterData> filters;
};

/* A security handler's procedure that encrypts or decrypts a string, for crypt filters whose `method` is
 * 0. Returns the length of the result; if `output` is null, the buffer size needed. */
typedef int32_t (*KelStringCryptProc)(KelDoc doc, BXAtom filter, char* output, const char* input,
                                      int32_t outputSize, int32_t inputLength, uint16_t generation,
                                      uint32_t number);

struct KelCryptFilters {
  KelCryptSet current;
  KelCryptSet next;
  KelStringCryptProc encryptString = nullptr;
  KelStringCryptProc decryptString = nullptr;
};

/* ---- The filters of a document ---- */

BXBool KelDocGetCryptFilterData(KelDoc doc, BXAtom name, KelCryptFilterData* data, BXBool nextSave);
void KelDocSetCryptFilterData(KelDoc doc, BXAtom name, const KelCryptFilterData* data, BXBool nextSave);
/* Whether the crypt filters for the next save differ from those of the open file. A filter that the security
 * handler implements (`method` 0) always counts as different. */
BXBool KelDocCryptFiltersChanged(KelDoc doc);
void KelDocSetDefaultCryptFilter(KelDoc doc, BXAtom streamFilter, BXAtom stringFilter, uint32_t cryptVersion,
                                 BXBool nextSave);
BXBool KelDocUsesStringCryptFilter(KelDoc doc, BXBool nextSave);

/* ---- For security handlers; nothing in the library calls these ---- */

void KelDocGetDefaultCryptFilter(KelDoc doc, BXAtom* streamFilter, BXAtom* stringFilter,
                                 uint32_t* cryptVersion, BXBool nextSave);
/* After a save: the crypt filters that were set for it become the current ones. */
void KelDocCommitCryptFilters(KelDoc doc);
/* Sets the security handler's procedures for strings. */
void KelDocSetStringCryptProcs(KelDoc doc, KelStringCryptProc encrypt, KelStringCryptProc decrypt);

/* ---- The document's key ---- */

void KelDocSetCryptKey(KelDoc doc, uint32_t cryptVersion, const void* key, uint32_t keyLength);
/* Like KelDocSetCryptKey, and drops the unchanged objects that were loaded without the key; they are read
 * again when needed. */
void KelDocSetNewCryptKey(KelDoc doc, uint32_t cryptVersion, const void* key, uint32_t keyLength);
bool KelDocHasCryptKey(KelDoc doc);

/* ---- The object that is read or written ---- */

/* The key for the object that the document's KelCryptScope names. An empty key means no encryption. */
KelCryptKey KelObjMakeDecryptKey(KelDoc doc);
KelCryptKey KelObjMakeEncryptKey(KelDoc doc, bool nextSave);
KelCryptKey KelCryptFilterGetDecryptKey(const KelCryptFilterData& filter, KelDoc doc);
KelCryptKey KelCryptFilterGetEncryptKey(const KelCryptFilterData& filter, KelDoc doc);

/* The first decrypts a string that was read, the second encrypts one to be written. The string belongs to
 * the object that the document's KelCryptScope names. */
String KelDocDecryptString(KelDoc doc, std::string_view text);
String KelDocEncryptString(KelDoc doc, std::string_view text, bool nextSave);

}  // namespace tovk
