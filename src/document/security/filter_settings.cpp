#include "document/security/filter_settings.h"

#include <algorithm>
#include <optional>

#include "document/document.h"
#include "objects/accessors.h"
#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/entries.h"
#include "objects/streams/crypt_filters.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

constexpr int32_t longestKey = 16; /* bytes */

BXAtom nameOr(KelObj dict, BXAtom key, BXAtom other) {
  KelObj value = KelDictGet(dict, key);
  return isName(value) ? KelNameValue(value) : other;
}

/* A value of a crypt filter's CFM, with the settings of KelCryptFilterData that it stands for. */
struct Method {
  BXAtom name;
  int32_t method;
  uint32_t derivation; /* how per-object keys are derived; 4 adds the AES salt */
};

constexpr Method methods[] = {
    {atoms::V2, kKelCryptRC4, 2},
    {atoms::AESV1, kKelCryptAESZeroIV, 4},
    {atoms::AESV2, kKelCryptAES, 4},
    {atoms::None, 0, 0},
};

const Method* findMethod(BXAtom name) {
  for (const Method& method : methods) {
    if (method.name == name) return &method;
  }
  return nullptr;
}

/* Returns the settings of the crypt filter `name`, which `filter` describes; nullopt if its method is
 * unknown. The key is the one that the security handler has for it now. */
std::optional<KelCryptFilterData> readCryptFilter(PDDocRec& doc, const PDCryptHandlerRec& handler,
                                                  BXAtom name, KelObj filter) {
  const Method* method = findMethod(nameOr(filter, atoms::CFM, atoms::None));
  if (!method) return std::nullopt;
  KelCryptFilterData data;
  data.method = method->method;
  data.derivation = method->derivation;
  const PDCryptFilterProcs* procs = TOVK_CRYPT_PROC(&handler, cryptFilter);
  if (!procs || !TOVK_HAS_FIELD(procs, getKey) || !procs->getKey) return data;
  const uint8_t* key = nullptr;
  int32_t length = procs->getKey(doc.kel, name, &key);
  require(length >= 0 && length <= longestKey, err::keyTooLong);
  if (key) data.key.set(cryptFilterVersion, {key, static_cast<size_t>(length)});
  return data;
}

/* Calls `use(name, settings)` for each crypt filter of an encryption dictionary. Raises unsupportedCipher if
 * the default one for streams or strings has an unknown method. */
template <class F>
void forEachCryptFilter(PDDocRec& doc, const PDCryptHandlerRec& handler, KelObj encrypt, F use) {
  const BXAtom streams = nameOr(encrypt, atoms::StmF, atoms::Identity);
  const BXAtom strings = nameOr(encrypt, atoms::StrF, atoms::Identity);
  /* dictEntries makes a copy, since the handler may change the dictionary. */
  for (const DictEntry& entry : dictEntries(KelDictGet(encrypt, atoms::CF))) {
    if (!isDict(entry.value)) continue;
    const BXAtom name = KelNameValue(entry.key);
    if (const auto data = readCryptFilter(doc, handler, name, entry.value)) {
      use(name, *data);
    } else {
      require(name != streams && name != strings, err::unsupportedCipher);
    }
  }
}

bool hasSameKey(KelCryptFilterData a, const KelCryptFilterData& b) {
  a.method = b.method;
  a.derivation = b.derivation;
  return a == b;
}

void takeDefaultFilters(PDDocRec& doc, KelObj encrypt, bool nextSave) {
  KelDocSetDefaultCryptFilter(doc.kel, nameOr(encrypt, atoms::StmF, atoms::Identity),
                              nameOr(encrypt, atoms::StrF, atoms::Identity), cryptFilterVersion, nextSave);
}

}  // namespace

void readCryptFilters(PDDocRec& doc, const PDCryptHandlerRec& handler, KelObj encrypt) {
  const bool nextToo =
      doc.security.next.data == doc.security.current.data && !KelDocCryptFiltersChanged(doc.kel);
  forEachCryptFilter(doc, handler, encrypt, [&](BXAtom name, const KelCryptFilterData& data) {
    KelDocSetCryptFilterData(doc.kel, name, &data, false);
    if (nextToo) KelDocSetCryptFilterData(doc.kel, name, &data, true);
  });
  takeDefaultFilters(doc, encrypt, false);
  if (nextToo) takeDefaultFilters(doc, encrypt, true);
}

void writeNewCryptFilters(PDDocRec& doc, KelObj encrypt) {
  const KelCryptSet &now = doc.kel->crypt.current, &next = doc.kel->crypt.next;
  auto isSet = [](BXAtom then, BXAtom before) { return then != BXAtomNull && then != before; };
  if (isSet(next.streamFilter, now.streamFilter)) putName(encrypt, atoms::StmF, next.streamFilter);
  if (isSet(next.stringFilter, now.stringFilter)) putName(encrypt, atoms::StrF, next.stringFilter);
  for (const auto& [name, data] : next.filters) {
    const auto before = now.filters.find(name);
    const Method* method = std::ranges::find(methods, data.method, &Method::method);
    if (before != now.filters.end() && before->second.method == data.method) continue;
    if (!isDict(KelDictGet(encrypt, atoms::CF)))
      KelDictPut(encrypt, atoms::CF, KelNewDict(doc.kel, false, 1));
    const KelObj filter = KelNewDict(doc.kel, false, 1);
    putName(filter, atoms::CFM, method->name);
    KelDictPut(KelDictGet(encrypt, atoms::CF), name, filter);
  }
}

void takeNewCryptFilters(PDDocRec& doc, const PDCryptHandlerRec& handler, KelObj encrypt) {
  if (KelDictGetIntOrDefault(encrypt, atoms::V, 0) != cryptFilterVersion) return;
  require(!dictEntries(KelDictGet(encrypt, atoms::CF)).empty(), err::unsupportedCipher);
  forEachCryptFilter(doc, handler, encrypt, [&](BXAtom name, KelCryptFilterData data) {
    KelCryptFilterData now, next;
    KelDocGetCryptFilterData(doc.kel, name, &now, false);
    KelDocGetCryptFilterData(doc.kel, name, &next, true);
    const bool isSet = !next.key.empty() && !hasSameKey(next, now);
    if (isSet || data.key.empty()) data.key = isSet ? next.key : now.key;
    KelDocSetCryptFilterData(doc.kel, name, &data, true);
  });
  takeDefaultFilters(doc, encrypt, true);
}

}  // namespace tovk

using namespace tovk;

namespace {

/* Applies `change` to a crypt filter of the next save, starting from its pending settings or else its
 * current ones. */
template <class F>
void changeFilter(PDDoc doc, BXAtom name, F change) {
  PDDocRec& it = checked(doc);
  PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprSecure);
  KelCryptFilterData data;
  if (!KelDocGetCryptFilterData(it.kel, name, &data, true))
    KelDocGetCryptFilterData(it.kel, name, &data, false);
  change(data);
  KelDocSetCryptFilterData(it.kel, name, &data, true);
}

}  // namespace

void PDDocSetNewCryptFilterMethod(PDDoc doc, BXAtom filter, BXAtom name) {
  edge([&] {
    changeFilter(doc, filter, [&](KelCryptFilterData& data) {
      const Method* method = findMethod(name);
      /* AESV1 is weak: a filter may keep it, but not change to it. */
      require(method && (method->method != kKelCryptAESZeroIV || data.method == kKelCryptAESZeroIV),
              err::unsupportedCipher);
      data.method = method->method;
      data.derivation = method->derivation;
    });
  });
}

void PDDocSetNewCryptFilterData(PDDoc doc, BXAtom filter, const uint8_t* key, int32_t length) {
  edge([&] {
    require(length >= 0 && length <= longestKey && (key || length == 0));
    changeFilter(doc, filter, [&](KelCryptFilterData& data) {
      data.key.set(cryptFilterVersion, {key, static_cast<size_t>(length)});
    });
  });
}

void PDDocSetNewDefaultFilters(PDDoc doc, BXAtom streamFilter, BXAtom stringFilter) {
  edge([&] {
    PDDocRec& it = checked(doc);
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprSecure);
    KelDocSetDefaultCryptFilter(it.kel, streamFilter, stringFilter, cryptFilterVersion, true);
  });
}
