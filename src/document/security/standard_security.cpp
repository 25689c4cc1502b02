#include "document/security/standard_security.h"

#include <algorithm>
#include <cstring>

#include "document/document.h"
#include "document/security/password_keys.h"
#include "filters/crypto/rc4.h"
#include "objects/document.h"
#include "objects/entries.h"
#include "objects/streams/crypt_filters.h"
#include "objects/type_tests.h"
#include "support/md5.h"

namespace tovk {
namespace {

constexpr int32_t oldAESMethod = 5; /* AESV1: kept where a file has it, never chosen for new settings */

constexpr int32_t v1 = 1, v2 = 2, v4 = 4; /* values of the encryption dictionary's V */

/* The bits that say which passwords were given: the user's and the owner's. */
constexpr uint32_t roles = kPDPermOpen | kPDPermOwner;
/* The bits taken from the file's P entry. `roles` is excluded: a file must not claim that its user or owner
 * password was given. The reserved bit 0x8000 is never reported either. */
constexpr uint32_t permissionBits = ~(roles | 0x8000);
/* The bits of P that are reserved as 1. */
constexpr uint32_t reservedInRevision2 = 0xFFFFFFC0, reservedFromRevision3 = 0xFFFFF0C0;

/* The handler's data for a document. It begins with the public StdSecData, whose password fields hold the
 * padded 32-byte form once a password has been accepted. */
struct Record : StdSecData {
  PasswordEntries entries;
  DocumentKey key;
  bool hasKey = false; /* a password was accepted, or set */
  int32_t version = v2;
  BXAtom filter = atoms::StdCF; /* the name of the crypt filter */
  uint32_t granted = 0;         /* the result of the last successful authentication */

  /* The legacy revision (R 1 or -4), which has Owner, User and Perms in place of O, U and P. */
  struct Legacy {
    bool is = false;
    int32_t revision = 1;
    std::array<uint8_t, 32> owner = {}, user = {};
    std::array<uint8_t, 8> permissions = {};
    uint32_t permissionInteger = 0;
  } legacy;
};

const char standard[] = "Standard";

Record* recordOf(void* data) { return static_cast<Record*>(data); }
Record* currentRecord(PDDoc doc) {
  return doc->security.current.handler == findAtom(standard) ? recordOf(doc->security.current.data) : nullptr;
}
Record* nextRecord(PDDoc doc) {
  return doc->security.next.handler == findAtom(standard) ? recordOf(doc->security.next.data) : nullptr;
}

/* `stored` and `store` read and write the padded password in a password field of StdSecData. */
PaddedPassword stored(const char* password) {
  PaddedPassword padded;
  memcpy(padded.data(), password, padded.size());
  return padded;
}

void store(char* field, const PaddedPassword& password) {
  memset(field, 0, 256);
  memcpy(field, password.data(), password.size());
}

/* ---- Reading an encryption dictionary ---- */

template <size_t n>
void readBytes(KelObj dict, const char* key, std::array<uint8_t, n>& bytes) {
  KelObj string = KelDictGetKeyString(dict, key);
  require(isString(string), err::cannotDecrypt);
  const std::string_view data = stringBytes(string);
  memcpy(bytes.data(), data.data(), std::min(data.size(), n));
}

bool readInteger(KelObj dict, BXAtom key, int64_t* value) {
  KelObj number = KelDictGet(dict, key);
  if (!isInteger(number)) return false;
  *value = KelInteger64Value(number);
  return true;
}

/* Returns the length of a key in bytes. Some writers give it so, in place of bits. */
int64_t bytesOfLength(int64_t length) { return length < 40 ? length : length / 8; }

void readKeyLength(Record& record, KelObj encrypt) {
  int64_t value = 0;
  record.version = readInteger(encrypt, atoms::V, &value) ? saturate<int32_t>(static_cast<double>(value)) : 0;
  require(record.version < 5, err::newerEncryption);
  record.keyLength = record.revision == 4 ? 16 : 5;
  if (!readInteger(encrypt, atoms::Length, &value)) return;
  int64_t length = bytesOfLength(value);
  require(record.version >= v2 || length <= 5, err::cannotDecrypt);
  require(length <= 16, err::keyTooLong);
  require(length >= 5, err::cannotDecrypt);
  record.keyLength = static_cast<int32_t>(length);
}

void readFilterMethod(Record& record, KelObj encrypt) {
  KelObj filters = KelDictGet(encrypt, atoms::CF);
  /* Most writers call their filter StdCF, but any name will do. */
  for (BXAtom use : {atoms::EFF, atoms::StrF, atoms::StmF}) {
    BXAtom name = nameOf(encrypt, use);
    if (name != BXAtomNull && isDict(filters) && isDict(KelDictGet(filters, name))) record.filter = name;
  }
  KelObj filter = isDict(filters) ? KelDictGet(filters, record.filter) : KelNewNull();
  if (BXAtom method = nameOf(filter, atoms::CFM); method != BXAtomNull) {
    record.cryptMethod = method == atoms::V2      ? kPDCryptRC4
                         : method == atoms::AESV1 ? oldAESMethod
                         : method == atoms::AESV2 ? kPDCryptAES
                                                  : 0;
    require(record.cryptMethod != 0, err::unsupportedCipher);
  }
  /* Some writers leave 40 bits in either the dictionary's Length or the filter's, whatever the key's. */
  constexpr int64_t longestKey = 16;
  int64_t length = record.cryptMethod == kPDCryptAES ? longestKey : 0;
  if (length == 0 && isDict(filter)) readInteger(filter, atoms::Length, &length);
  length = std::min(bytesOfLength(length), longestKey);
  record.keyLength = std::max(record.keyLength, static_cast<int32_t>(length));
  auto isPlain = [&](BXAtom key) {
    BXAtom name = nameOf(encrypt, key);
    return name == BXAtomNull || name == atoms::Identity;
  };
  record.embeddedFilesOnly =
      nameOf(encrypt, atoms::EFF) != BXAtomNull && isPlain(atoms::StmF) && isPlain(atoms::StrF);
  KelObj metadata = KelDictGet(encrypt, atoms::EncryptMetadata);
  record.encryptMetadata = !isBoolean(metadata) || KelBooleanValue(metadata);
}

void readLegacy(Record& record, KelObj encrypt) {
  record.legacy.is = true;
  record.revision = 1;
  record.version = v1;
  record.keyLength = 5;
  readBytes(encrypt, "Owner", record.legacy.owner);
  readBytes(encrypt, "User", record.legacy.user);
  KelObj permissions = KelDictGet(encrypt, atoms::Perms);
  if (isInteger(permissions)) {
    record.legacy.revision = 0;
    record.legacy.permissionInteger = static_cast<uint32_t>(KelInteger64Value(permissions));
  } else {
    require(stringBytes(permissions).size() == 8, err::cannotDecrypt);
    readBytes(encrypt, "Perms", record.legacy.permissions);
  }
  store(record.userPassword, padPassword(""));
}

String fileID(PDDoc doc) {
  const char* permanent = nullptr;
  int32_t length = 0;
  if (!KelDocGetID(doc->kel, nullptr, &permanent, nullptr, &length) || length <= 0) return {};
  return String(permanent, static_cast<size_t>(length));
}

/* Copies the public fields that key derivation depends on into `entries`. */
void updateEntries(Record& record) {
  record.entries.revision = record.revision;
  record.entries.keyLength = record.keyLength;
  record.entries.encryptMetadata = record.encryptMetadata != 0;
}

/* ---- Authentication ---- */

using LegacyEntry = std::array<uint8_t, 32>; /* the Owner or User string of the legacy revision */

void rc4(uint8_t* data, size_t size, const uint8_t* key, size_t keyLength) {
  KelRC4State state = KelRC4New({key, keyLength});
  KelRC4Crypt(state, data, data, size);
}

/* Returns the permission bits of a file of the legacy revision. Its Perms string decrypts to a 2-byte
 * checksum, 2 marker bytes and the 4 bytes of the bits. The oldest files have only the encrypted bits, as
 * an integer; for those, the string form is built here for saving. */
uint32_t legacyPermissions(Record& record) {
  auto& legacy = record.legacy;
  const size_t keyLength = static_cast<size_t>(record.keyLength);
  if (legacy.revision == 0) {
    uint8_t word[4];
    for (int i = 0; i < 4; ++i) word[i] = static_cast<uint8_t>(legacy.permissionInteger >> 8 * i);
    rc4(word, sizeof word, record.key.bytes.data(), keyLength);
    const uint32_t sum = uint32_t{word[0]} + word[1] + word[2] + word[3];
    legacy.permissions = {
        static_cast<uint8_t>(sum), static_cast<uint8_t>(sum >> 8), 0, 0, word[0], word[1], word[2], word[3]};
    rc4(legacy.permissions.data(), legacy.permissions.size(), record.key.bytes.data(), keyLength);
    legacy.revision = 1;
    return word[0] | word[1] << 8 | word[2] << 16 | static_cast<uint32_t>(word[3]) << 24;
  }
  std::array<uint8_t, 8> block = legacy.permissions;
  rc4(block.data(), block.size(), record.key.bytes.data(), keyLength);
  uint32_t sum = uint32_t{block[4]} + block[5] + block[6] + block[7];
  require((block[0] | block[1] << 8) == static_cast<int>(sum), err::cannotDecrypt);
  return block[4] | block[5] << 8 | block[6] << 16 | static_cast<uint32_t>(block[7]) << 24;
}

/* Like `authorize` below, for the legacy revision. There the password's MD5 digest is an RC4 key. The user
 * password decrypts User to the standard padding; the owner password decrypts Owner to the user's key. */
uint32_t authorizeLegacy(Record& record, std::string_view password, uint32_t mode) {
  MD5Context md5;
  MD5Init(&md5);
  MD5Update(&md5, password.data(), password.size());
  MD5Final(&md5);
  const size_t keyLength = static_cast<size_t>(record.keyLength);
  const PaddedPassword accepted = padPassword("");
  uint32_t result = 0;
  if (!password.empty() || mode == kPDPermOwner) {
    LegacyEntry key = record.legacy.owner, user = record.legacy.user;
    rc4(key.data(), key.size(), md5.digest, keyLength);
    rc4(user.data(), user.size(), key.data(), keyLength);
    if (user == accepted) {
      result = mode == kPDPermOwner ? kPDPermOwner : kPDPermOwner | kPDPermOpen;
      std::copy_n(key.begin(), keyLength, record.key.bytes.begin());
      store(record.ownerPassword, padPassword(password));
    } else if (mode == kPDPermOwner) {
      return 0;
    }
  }
  if (!result) {
    LegacyEntry user = record.legacy.user;
    rc4(user.data(), user.size(), md5.digest, keyLength);
    if (user != accepted) return 0;
    result = kPDPermOpen;
    std::copy_n(md5.digest, keyLength, record.key.bytes.begin());
    store(record.userPassword, padPassword(password));
  }
  record.permissions = legacyPermissions(record) & permissionBits;
  return result | record.permissions;
}

/* Tests the password `given` for the roles in `mode`: user (kPDPermOpen) and owner (kPDPermOwner). Returns
 * the roles that it passes, ORed with the file's permission bits. For a wrong password, returns 0 and
 * stores nothing. */
uint32_t authorize(Record& record, const char* given, uint32_t mode) {
  std::string_view password = given ? std::string_view(given, strnlen(given, 256)) : std::string_view();
  if (record.legacy.is) {
    uint32_t legacyResult = authorizeLegacy(record, password, mode);
    record.hasKey |= legacyResult != 0;
    return legacyResult;
  }
  const PasswordEntries& entries = record.entries;
  uint32_t result = 0;
  if (mode != kPDPermOwner) {
    PaddedPassword candidate =
        !given && record.hasUserPassword ? stored(record.userPassword) : padPassword(password);
    if (auto key = entries.tryUser(candidate)) {
      result |= kPDPermOpen;
      store(record.userPassword, candidate);
      record.key = *key;
    }
  }
  if (!password.empty() || mode == kPDPermOwner) {
    bool useStored = !given && record.ownerPassword[0];
    PaddedPassword candidate = useStored ? stored(record.ownerPassword) : padPassword(password);
    auto user = entries.tryOwner(candidate);
    if (!user && useStored) user = entries.tryOwner(candidate = stored(record.userPassword));
    if (user) {
      record.hasOwnerPassword = candidate != *user; /* else the user's password is the owner's too */
      result |= mode;
      store(record.ownerPassword, candidate);
      store(record.userPassword, *user);
      record.key = *entries.tryUser(*user);
    }
  }
  if (!result) return 0;
  record.hasKey = true;
  record.permissions = entries.permissions & permissionBits;
  return result | record.permissions;
}

uint32_t StdSecAuthorize(PDDoc doc, const void* authData, uint32_t mode) {
  Record* record = currentRecord(doc);
  if (!record) return 0;
  uint32_t result = authorize(*record, static_cast<const char*>(authData), mode);
  /* The document needs no password; only its embedded files do. */
  if (!result && !authData && record->embeddedFilesOnly) return ~uint32_t{kPDPermOwner};
  if (result) record->granted = result | (record->granted & kPDPermOwner);
  return result;
}

/* ---- Security data ---- */

/* Makes the entries O and U and the key from the passwords, for settings that a save is to apply. */
void setPasswordEntries(Record& record, PDDoc doc) {
  record.entries.fileID = fileID(doc);
  updateEntries(record);
  record.entries.setOwnerEntry(stored(record.ownerPassword), stored(record.userPassword));
  record.key = record.entries.makeKey(stored(record.userPassword));
  record.hasKey = true;
  record.entries.setUserEntry(record.key);
  record.granted = (record.entries.permissions & permissionBits) | kPDPermOpen;
}

void* StdSecNewSecurityData(PDDoc doc, KelObj encrypt) {
  auto record = std::make_unique<Record>();
  static_cast<StdSecData&>(*record) = {};
  record->size = sizeof(StdSecData);
  record->encryptMetadata = 1;
  record->entries.fileID = fileID(doc);
  if (!isDict(encrypt)) {
    record->revision = 3;
    record->keyLength = 16;
    record->permissions = record->entries.permissions = ~roles;
    store(record->userPassword, padPassword(""));
    store(record->ownerPassword, padPassword(""));
    setPasswordEntries(*record, doc);
    return record.release();
  }
  int64_t revision = 0;
  require(readInteger(encrypt, atoms::R, &revision), err::cannotDecrypt);
  if (revision == 1 || revision == -4) {
    readLegacy(*record, encrypt);
  } else {
    require(revision < 5, err::newerEncryption);
    require(revision >= 2, err::cannotDecrypt);
    record->revision = static_cast<int32_t>(revision);
    readBytes(encrypt, "O", record->entries.ownerEntry);
    readBytes(encrypt, "U", record->entries.userEntry);
    int64_t permissions = 0;
    readInteger(encrypt, atoms::P, &permissions);
    record->entries.permissions = static_cast<uint32_t>(permissions);
    record->version = v1;
    record->keyLength = 5;
    if (revision >= 3) readKeyLength(*record, encrypt);
    if (revision == 4) readFilterMethod(*record, encrypt);
    updateEntries(*record);
  }
  if (!record->embeddedFilesOnly && !authorize(*record, nullptr, kPDPermOwner)) record->hasOwnerPassword = 1;
  if (uint32_t opened = authorize(*record, nullptr, kPDPermOpen)) {
    record->granted = opened;
  } else {
    record->hasUserPassword = 1;
  }
  return record.release();
}

void StdSecFreeSecurityData(PDDoc, void* data) {
  Record* record = recordOf(data);
  wipe(record->userPassword, sizeof record->userPassword);
  wipe(record->ownerPassword, sizeof record->ownerPassword);
  delete record;
}

/* Stores in `field` the padded new password if the client gave one, else the old password. `isNew`, `has`
 * and `field` are the three members of StdSecData for the user's or the owner's password.
 *
 * An empty password counts as none. As the owner's password, it would open a file that needs the user's. */
void settlePassword(uint16_t& isNew, uint16_t& has, char* field, uint16_t oldHas, const char* oldField) {
  if (isNew) {
    has = has && *field;
    store(field, padPassword(has ? std::string_view(field, strnlen(field, 256)) : std::string_view()));
  } else {
    has = oldHas;
    store(field, oldField ? stored(oldField) : padPassword(""));
  }
  isNew = 0;
}

void StdSecValidateSecurityData(PDDoc doc, void* data) {
  Record& record = *recordOf(data);
  const Record* old = nextRecord(doc);
  record.keyLength = std::clamp(record.keyLength, 5, 16);
  if (record.revision >= 4) {
    record.revision = 4;
    record.version = v4;
    record.keyLength = 16;
    const bool isAES = record.cryptMethod == kPDCryptAES || record.cryptMethod == oldAESMethod;
    record.cryptMethod = isAES ? kPDCryptAES : kPDCryptRC4;
  } else {
    record.revision = record.keyLength < 6 ? 2 : 3;
    record.version = record.keyLength < 6 ? v1 : v2;
    record.cryptMethod = 0;
    record.embeddedFilesOnly = 0;
    record.encryptMetadata = 1;
  }
  record.entries.permissions =
      (record.permissions & ~roles) | (record.revision == 2 ? reservedInRevision2 : reservedFromRevision3);
  settlePassword(record.newUserPassword, record.hasUserPassword, record.userPassword,
                 old ? old->hasUserPassword : 0, old ? old->userPassword : nullptr);
  settlePassword(record.newOwnerPassword, record.hasOwnerPassword, record.ownerPassword,
                 old ? old->hasOwnerPassword : 0, old ? old->ownerPassword : nullptr);
  if (!record.hasOwnerPassword)
    memcpy(record.ownerPassword, record.userPassword, sizeof record.ownerPassword);
  record.legacy = {};
  setPasswordEntries(record, doc);
}

BXBool StdSecCopySecurityData(PDDoc doc, void*, void** copy) {
  const Record* next = nextRecord(doc);
  *copy = nullptr;
  if (!next) return true;
  auto record = std::make_unique<Record>(*next);
  record->permissions = next->entries.permissions;
  if (record->legacy.is && record->hasUserPassword && stored(record->userPassword) == padPassword(""))
    return true;
  StdSecValidateSecurityData(doc, record.get());
  *copy = record.release();
  return true;
}

/* Whether a full save writes the file without crypt filters. Programs disagree on how a filter takes a key of
 * less than 16 bytes, but not on how such a key is used without filters. */
bool dropsFilter(const Record& record) {
  return record.revision == 4 && record.keyLength < 16 && record.cryptMethod != oldAESMethod &&
         record.encryptMetadata && !record.embeddedFilesOnly;
}

void StdSecGetKeyAndVersion(PDDoc doc, uint8_t** key, int32_t* length, int32_t* version) {
  const Record* record = nextRecord(doc);
  require(record);
  *key = static_cast<uint8_t*>(BXmallocOrRaise(static_cast<size_t>(record->keyLength)));
  memcpy(*key, record->key.bytes.data(), static_cast<size_t>(record->keyLength));
  *length = record->keyLength;
  /* Otherwise it stays as the caller set it: an update keeps that of the file, and a full save has v2. */
  if (!dropsFilter(*record)) *version = record->version;
}

void StdSecGetKey(PDDoc doc, uint8_t** key, int32_t* length) {
  int32_t version;
  StdSecGetKeyAndVersion(doc, key, length, &version);
}

/* ---- Writing an encryption dictionary ---- */

/* Sets entries of a dictionary. An entry that already has the value is not rewritten, so that the
 * dictionary is not marked as modified. */
class DictWriter {
 public:
  explicit DictWriter(KelObj dict) : dict_(dict), doc_(KelObjGetDoc(dict)) {}

  void integer(const char* key, int64_t value) {
    KelObj old = KelDictGetKeyString(dict_, key);
    if (isInteger(old) && KelInteger64Value(old) == value) return;
    KelDictPutKeyString(dict_, key, KelNewInteger64(doc_, false, value));
  }
  void string(const char* key, const void* bytes, int32_t size) {
    KelObj old = KelDictGetKeyString(dict_, key);
    int32_t length = 0;
    const char* present = isString(old) ? KelStringValue(old, &length) : nullptr;
    if (present && length == size && !memcmp(present, bytes, static_cast<size_t>(size))) return;
    KelDictPutKeyString(dict_, key, KelNewString(doc_, false, static_cast<const char*>(bytes), size));
  }
  void name(BXAtom key, BXAtom value) {
    if (nameOf(dict_, key) != value) putName(dict_, key, value);
  }
  void remove(BXAtom key) { KelDictRemove(dict_, key); }

 private:
  KelObj dict_;
  KelDoc doc_;
};

void writeFilters(const Record& record, KelObj encrypt, DictWriter& write) {
  KelDoc doc = KelObjGetDoc(encrypt);
  BXAtom used = record.embeddedFilesOnly ? atoms::Identity : record.filter;
  write.name(atoms::StmF, used);
  write.name(atoms::StrF, used);
  if (record.embeddedFilesOnly) {
    write.name(atoms::EFF, record.filter);
  } else {
    write.remove(atoms::EFF);
  }
  if (record.encryptMetadata) {
    write.remove(atoms::EncryptMetadata);
  } else {
    putBoolean(encrypt, atoms::EncryptMetadata, false);
  }
  KelObj filter = KelNewDict(doc, false, 0);
  BXAtom method = record.cryptMethod == oldAESMethod  ? atoms::AESV1
                  : record.cryptMethod == kPDCryptAES ? atoms::AESV2
                                                      : atoms::V2;
  putName(filter, atoms::CFM, method);
  KelDictPutKeyString(filter, "AuthEvent",
                      KelNewNameFromString(doc, false, record.embeddedFilesOnly ? "EFOpen" : "DocOpen"));
  putInteger(filter, atoms::Length, record.keyLength);
  KelObj filters = KelNewDict(doc, false, 0);
  KelDictPut(filters, record.filter, filter);
  KelDictPut(encrypt, atoms::CF, filters);
}

/* Registers the handler's crypt filter for the next save. It also becomes the default for streams and
 * strings, unless only embedded files are encrypted. */
void settleFilters(PDDoc doc, const Record& record) {
  PermissionScope allowed(doc, kPDPermObjDocument, kPDPermOprSecure);
  KelCryptFilterData data;
  data.method = record.cryptMethod ? record.cryptMethod : kPDCryptRC4;
  data.derivation = data.method == kPDCryptRC4 ? 2 : 4;
  if (record.hasKey) data.key.set(4, record.key.bytes);
  KelDocSetCryptFilterData(doc->kel, record.filter, &data, true);
  BXAtom used = record.embeddedFilesOnly ? atoms::Identity : record.filter;
  PDDocSetNewDefaultFilters(doc, used, used);
}

void StdSecFillEncryptDict(PDDoc doc, KelObj encrypt) {
  Record* record = nextRecord(doc);
  require(record);
  DictWriter write(encrypt);
  if (record->legacy.is) {
    write.integer("R", record->legacy.revision);
    write.string("Owner", record->legacy.owner.data(), 32);
    write.string("User", record->legacy.user.data(), 32);
    write.string("Perms", record->legacy.permissions.data(), 8);
    return;
  }
  for (BXAtom old : {atoms::Owner, atoms::User, atoms::Perms}) write.remove(old);
  if (record->hasKey) { /* without a key, U stays as it was read */
    record->entries.fileID = fileID(doc);
    record->key = record->entries.makeKey(stored(record->userPassword));
    record->entries.setUserEntry(record->key);
  }
  const bool drops = dropsFilter(*record);
  write.integer("R", drops ? 3 : record->revision);
  write.string("O", record->entries.ownerEntry.data(), 32);
  write.string("U", record->entries.userEntry.data(), 32);
  write.integer("P", static_cast<int32_t>(record->entries.permissions));
  write.integer("V", drops ? v2 : record->version);
  write.integer("Length", record->keyLength * 8);
  if (record->revision >= 4 && !drops) {
    writeFilters(*record, encrypt, write);
    settleFilters(doc, *record);
  } else {
    for (BXAtom unused : {atoms::CF, atoms::StmF, atoms::StrF, atoms::EFF, atoms::EncryptMetadata})
      write.remove(unused);
  }
}

/* ---- Permissions ---- */

int32_t judge(const Record& record, uint32_t word, int32_t object, int32_t operation) {
  if (word & kPDPermOwner) return kPDPermGranted;
  return judgePermission(word, record.revision, object, operation);
}

int32_t StdSecPermRequest(PDDoc doc, int32_t object, int32_t operation, const void* authData) {
  Record* record = currentRecord(doc);
  bool aboutDocument = object == kPDPermObjDocument;
  if (record && record->embeddedFilesOnly) {
    bool aboutSecurity = aboutDocument && (operation == kPDPermOprAll || operation == kPDPermOprSecure);
    return !aboutSecurity || PDDocMayUseCryptFilters(doc) ? kPDPermGranted : kPDPermNeedsPassword;
  }
  if (!permissionPairIsValid(object, operation)) return judgePermission(0, 3, object, operation);
  if (!record) record = nextRecord(doc);
  if (!record) return kPDPermDenied;
  bool toOpen = aboutDocument && operation == kPDPermOprOpen;
  if (!authData) {
    if (aboutDocument && operation == kPDPermOprSecure && !record->hasOwnerPassword) return kPDPermGranted;
    if (toOpen && !record->granted) record->granted = authorize(*record, nullptr, kPDPermOpen);
    return judge(*record, record->granted, object, operation);
  }
  uint32_t result =
      authorize(*record, static_cast<const char*>(authData), toOpen ? roles : uint32_t{kPDPermOwner});
  if (result) record->granted = result | (record->granted & kPDPermOwner);
  return judge(*record, result, object, operation);
}

void StdSecGetPermMatrix(PDDoc doc, uint16_t (*matrix)[10][29], int32_t* version) {
  const Record* record = nextRecord(doc);
  require(record);
  *version = 3;
  for (int32_t object = 0; object < 10; ++object) {
    for (int32_t operation = 0; operation < 29; ++operation) {
      bool granted = record->embeddedFilesOnly || judge(*record, record->entries.permissions & ~roles, object,
                                                        operation) == kPDPermGranted;
      (*matrix)[object][operation] = granted;
    }
  }
  if (record->embeddedFilesOnly) {
    (*matrix)[kPDPermObjDocument][kPDPermOprSecure] = (record->granted & kPDPermOwner) != 0;
  }
}

bool StdSecEncryptsMetadata(PDDoc doc) {
  const Record* record = nextRecord(doc);
  return !record || record->version < v4 || record->encryptMetadata;
}

/* ---- The crypt filters, which all use the document's key ---- */

/* A document in which only embedded files are encrypted opens without a password, but those files need
 * one. */
bool StdSecAuthorizeFilterAccess(KelDoc kel, BXAtom) {
  PDDoc doc = PDDocFromKelDoc(kel);
  const Record* record = currentRecord(doc) ? currentRecord(doc) : nextRecord(doc);
  return record && record->hasKey &&
         PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprOpen, nullptr) == kPDPermGranted;
}

/* Crypt filters take all 16 bytes, also of a shorter key, which zeros fill up. */
int32_t StdSecGetFilterKey(KelDoc kel, BXAtom, const uint8_t** key) {
  PDDoc doc = PDDocFromKelDoc(kel);
  const Record* record = nextRecord(doc) ? nextRecord(doc) : currentRecord(doc);
  if (!record || !record->hasKey) return 0;
  *key = record->key.bytes.data();
  return static_cast<int32_t>(record->key.bytes.size());
}

/* The handler has no further information about its filter, so this clears the caller's record. The record
 * begins with its size in bytes, which is kept. */
void StdSecGetFilterInfo(void*, void*, void* info) {
  if (!info) return;
  auto* size = static_cast<uint32_t*>(info);
  if (*size > sizeof *size) std::memset(size + 1, 0, *size - sizeof *size);
}

constexpr PDCryptFilterProcs filterProcs = {sizeof filterProcs, StdSecAuthorizeFilterAccess,
                                            StdSecGetFilterKey, StdSecGetFilterInfo};

}  // namespace

const PDCryptHandlerRec* PDMakeStdSecurityHandler() {
  static const PDCryptHandlerRec handler = [] {
    PDCryptHandlerRec record = {};
    record.size = sizeof record;
    record.authorize = StdSecAuthorize;
    record.newSecurityData = StdSecNewSecurityData;
    record.validateSecurityData = StdSecValidateSecurityData;
    record.updateSecurityData = StdSecCopySecurityData;
    record.newCryptData = StdSecGetKey;
    record.fillEncryptDict = StdSecFillEncryptDict;
    record.newCryptDataEx = StdSecGetKeyAndVersion;
    record.permRequest = StdSecPermRequest;
    record.freeSecurityData = StdSecFreeSecurityData;
    record.cryptFilter = &filterProcs;
    record.getNewPermissions = StdSecGetPermMatrix;
    record.encryptsMetadata = StdSecEncryptsMetadata;
    return record;
  }();
  return &handler;
}

}  // namespace tovk
