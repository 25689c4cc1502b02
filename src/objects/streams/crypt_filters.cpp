/*
 * Chooses how a document's strings are ciphered and makes the keys for single objects.
 * KelDocDecryptString and KelDocEncryptString take one of several ways: RC4 under the document's
 * key, a named filter's own method and key, the security handler's procedure, or no change at all.
 * Which way is taken depends on the set's version and string filter, and the object that
 * doc->cryptContext names supplies the number and generation for the key. Settings for the next
 * save gather in the `next` set until KelDocCommitCryptFilters moves them into the current one.
 */
#include "objects/streams/crypt_filters.h"

#include <cstring>

#include "objects/document.h"
#include "objects/xref/file_places.h"

namespace tovk {
namespace {

KelCryptSet& cryptSet(KelDoc doc, bool nextSave) { return nextSave ? doc->crypt.next : doc->crypt.current; }

bool sameKey(const KelCryptKey& a, const KelCryptKey& b) {
  return a.size() == b.size() && std::memcmp(a.data(), b.data(), a.size()) == 0;
}

/* The strings of the encryption dictionary itself are not encrypted. */
bool isEncryptDict(KelObj encrypt, const KelObjEntry* entry) {
  // The value is compared with an entry's id only when it is a reference; a direct dictionary
  // matches no entry.
  return encrypt.indirect && entry->id == encrypt.value;
}
bool isReadPlain(KelDoc doc, const KelObjEntry* entry) { return isEncryptDict(doc->encrypt, entry); }
bool isWrittenPlain(KelDoc doc, const KelObjEntry* entry) {
  // The output may have another encryption dictionary than the open file, so doc->encrypt does not
  // decide here.
  return isEncryptDict(encryptOfOutput(doc), entry);
}

std::span<const uint8_t> bytesOf(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

/* Calls a security handler's procedure for encrypting or decrypting a string twice: first for the size of
 * the result, then for its bytes. */
String callHandler(KelDoc doc, KelStringCryptProc procedure, BXAtom filter, std::string_view text,
                   KelCryptObject object) {
  auto call = [&](char* output, int32_t size) {
    return procedure(doc, filter, output, text.data(), size, checkedCast<int32_t>(text.size()),
                     static_cast<uint16_t>(object.generation), object.number);
  };
  int32_t size = call(nullptr, 0);
  if (size <= 0) return String(text);
  String result(static_cast<size_t>(size), '\0');
  int32_t length = call(result.data(), size);
  // The second call may report another length than the first. With a size of 32, an answer of 20
  // cuts the result to 20 bytes, 40 keeps 32, and -1 gives an empty string.
  result.resize(static_cast<size_t>(std::clamp(length, 0, size)));
  return result;
}

// The number and generation come from the entry's save fields, whereas writtenObject asks for the
// ID that the object gets in the output. Callers check first that the context has an entry.
KelCryptObject readObject(KelDoc doc) {
  KelIndirectEntry* entry = asIndirect(doc->cryptContext.entry);
  return {entry->saveNumber, entry->saveGeneration};
}

KelCryptObject writtenObject(KelDoc doc) {
  require(doc->cryptContext.entry);
  KelSaveID id = KelObjGetSaveID(asIndirect(doc->cryptContext.entry));
  return {id.number, id.generation};
}

bool usesFilter(BXAtom name) { return name != BXAtomNull && name != atoms::Identity; }

const KelCryptFilterData& findFilter(const KelCryptSet& set, BXAtom name) {
  auto filter = set.filters.find(name);
  // A default filter is set by name without a check, so a name that has no filter data shows up
  // only here, as an error.
  require(filter != set.filters.end(), err::unknownFilter);
  return filter->second;
}

}  // namespace

bool KelCryptFilterData::operator==(const KelCryptFilterData& other) const {
  return method == other.method && derivation == other.derivation && sameKey(key.key(), other.key.key());
}

/* ---- The filters of a document ---- */

BXBool KelDocGetCryptFilterData(KelDoc doc, BXAtom name, KelCryptFilterData* data, BXBool nextSave) {
  const auto& filters = cryptSet(doc, nextSave).filters;
  auto filter = filters.find(name);
  // An unknown name resets `data` to an empty filter, so the caller's old contents never remain.
  if (data) *data = filter == filters.end() ? KelCryptFilterData() : filter->second;
  return filter != filters.end();
}

void KelDocSetCryptFilterData(KelDoc doc, BXAtom name, const KelCryptFilterData* data, BXBool nextSave) {
  KelCryptSet& set = cryptSet(doc, nextSave);
  set.filters[name] = *data;
  // Below version 4, KelDocUsesStringCryptFilter answers false and strings would bypass the filter
  // just set. For the open file the version is left to the caller.
  if (nextSave) set.key.version = 4;
}

BXBool KelDocCryptFiltersChanged(KelDoc doc) {
  const KelCryptSet &current = doc->crypt.current, &next = doc->crypt.next;
  // A null name in the next set means that none was chosen, which is no change. Identity is a
  // choice: it differs from any other current name.
  auto changed = [](BXAtom now, BXAtom then) { return then != BXAtomNull && then != now; };
  if (changed(current.streamFilter, next.streamFilter) || changed(current.stringFilter, next.stringFilter))
    return true;
  // Only names that both sets hold are compared. A filter found in just one of them does not count
  // as a change by itself.
  for (const auto& [name, filter] : current.filters) {
    auto other = next.filters.find(name);
    /* A filter without a method is implemented by the security handler. It cannot be compared, so it
     * counts as changed. */
    if (other != next.filters.end() && (!filter.method || !(filter == other->second))) return true;
  }
  return false;
}

void KelDocSetDefaultCryptFilter(KelDoc doc, BXAtom streamFilter, BXAtom stringFilter, uint32_t cryptVersion,
                                 BXBool nextSave) {
  KelCryptSet& set = cryptSet(doc, nextSave);
  set.streamFilter = streamFilter;
  set.stringFilter = stringFilter;
  set.key.version = cryptVersion;
}

void KelDocGetDefaultCryptFilter(KelDoc doc, BXAtom* streamFilter, BXAtom* stringFilter,
                                 uint32_t* cryptVersion, BXBool nextSave) {
  const KelCryptSet& set = cryptSet(doc, nextSave);
  if (streamFilter) *streamFilter = set.streamFilter;
  if (stringFilter) *stringFilter = set.stringFilter;
  if (cryptVersion) *cryptVersion = set.key.version;
}

BXBool KelDocUsesStringCryptFilter(KelDoc doc, BXBool nextSave) {
  const KelCryptSet& set = cryptSet(doc, nextSave);
  // Null and Identity differ here. At version 4 a null filter answers false, so strings are
  // ciphered with the document's key; Identity answers true, and they are then left as they are.
  return set.key.version >= 4 && set.stringFilter != BXAtomNull;
}

void KelDocCommitCryptFilters(KelDoc doc) {
  KelCryptSet &current = doc->crypt.current, &next = doc->crypt.next;
  // Taking a name also clears it in the next set. A second commit without new settings would
  // therefore turn both defaults into Identity.
  auto take = [](BXAtom& now, BXAtom& then) {
    now = then == BXAtomNull ? atoms::Identity : then;
    then = BXAtomNull;
  };
  take(current.streamFilter, next.streamFilter);
  take(current.stringFilter, next.stringFilter);
  if (next.filters.empty()) return;
  // Filters are merged by name: one of the same name is replaced, and the others of the open file
  // stay usable.
  for (const auto& [name, filter] : next.filters) current.filters[name] = filter;
  next.filters.clear();
  current.key.version = 4;
}

void KelDocSetStringCryptProcs(KelDoc doc, KelStringCryptProc encrypt, KelStringCryptProc decrypt) {
  if (!doc) return;
  doc->crypt.encryptString = encrypt;
  doc->crypt.decryptString = decrypt;
}

/* ---- The document's key ---- */

void KelDocSetCryptKey(KelDoc doc, uint32_t cryptVersion, const void* key, uint32_t keyLength) {
  // A null key counts as an empty one, whatever length is given.
  doc->crypt.current.key.set(cryptVersion, {static_cast<const uint8_t*>(key), key ? keyLength : 0});
}

void KelDocSetNewCryptKey(KelDoc doc, uint32_t cryptVersion, const void* key, uint32_t keyLength) {
  KelDocSetCryptKey(doc, cryptVersion, key, keyLength);
  // Dropping loaded objects is not an edit of the document, so the flag is put back at the end.
  bool changed = doc->changed;
  // The objects are collected before the first is reverted, so the table is not walked while its
  // entries change. Modified objects are left out because reverting would lose the edits, and the
  // encryption dictionary because its strings need no key.
  Vector<KelObj> read;
  for (const auto& block : doc->indirect.blocks)
    for (const KelIndirectEntry& entry : block.entries)
      if (entry.state >= kelSaved && !entry.isModified() && entry.id != doc->encrypt.value)
        read.push_back(KelObjFromEntry(&entry));
  for (KelObj obj : read) {
    // Compared beforehand, because KelObjRevert gets the address of `obj` and may change it; the
    // document's root must then follow.
    bool isRoot = obj.value == doc->root.value;
    if (KelObjRevert(&obj) && isRoot) doc->root = obj;
  }
  KelDocSetDirtyFlag(doc, changed);
}

bool KelDocHasCryptKey(KelDoc doc) { return !doc->crypt.current.key.empty(); }

/* ---- The object that is read or written ---- */

KelCryptKey KelObjMakeDecryptKey(KelDoc doc) {
  KelObjEntry* entry = doc->cryptContext.entry;
  if (!entry || isReadPlain(doc, entry)) return {};
  return KelDocCryptObjectKey(doc->crypt.current.key, readObject(doc));
}

KelCryptKey KelObjMakeEncryptKey(KelDoc doc, bool nextSave) {
  // This comes before the test for the encryption dictionary because it raises an error when the
  // context has no entry, which that test relies on.
  KelCryptObject object = writtenObject(doc);
  if (isWrittenPlain(doc, doc->cryptContext.entry)) return {};
  return KelDocCryptObjectKey(cryptSet(doc, nextSave).key, object);
}

KelCryptKey KelCryptFilterGetDecryptKey(const KelCryptFilterData& filter, KelDoc doc) {
  KelObjEntry* entry = doc->cryptContext.entry;
  // An empty key has several causes here: no object, the encryption dictionary, a filter left to
  // the security handler, or a filter without a key.
  if (!entry || isReadPlain(doc, entry) || !filter.method || filter.key.empty()) return {};
  return KelObjDerivePerObjectKey(filter.key.key(), filter.derivation, readObject(doc));
}

KelCryptKey KelCryptFilterGetEncryptKey(const KelCryptFilterData& filter, KelDoc doc) {
  KelCryptObject object = writtenObject(doc);
  if (isWrittenPlain(doc, doc->cryptContext.entry) || !filter.method || filter.key.empty()) return {};
  return KelObjDerivePerObjectKey(filter.key.key(), filter.derivation, object);
}

String KelDocDecryptString(KelDoc doc, std::string_view text) {
  if (doc->cryptContext.plain || !doc->cryptContext.entry) return String(text);
  if (!KelDocUsesStringCryptFilter(doc, false))
    return KelDecryptString(bytesOf(text), KelObjMakeDecryptKey(doc), kKelCryptRC4);

  BXAtom name = doc->crypt.current.stringFilter;
  if (!usesFilter(name)) return String(text);
  const KelCryptFilterData& filter = findFilter(doc->crypt.current, name);
  if (filter.method)
    return KelDecryptString(bytesOf(text), KelCryptFilterGetDecryptKey(filter, doc), filter.method);
  // Without the handler's procedure the string cannot be deciphered, so an error is raised instead
  // of returning the encrypted bytes.
  require(doc->crypt.decryptString, err::noDecodeFilter);
  return callHandler(doc, doc->crypt.decryptString, name, text, readObject(doc));
}

String KelDocEncryptString(KelDoc doc, std::string_view text, bool nextSave) {
  // Unlike in reading, a missing entry does not let the text through at this point: wherever a key
  // or the handler is needed, writtenObject raises an error.
  if (doc->cryptContext.plain) return String(text);
  if (!KelDocUsesStringCryptFilter(doc, nextSave))
    return KelEncryptString(bytesOf(text), KelObjMakeEncryptKey(doc, nextSave), kKelCryptRC4);

  const KelCryptSet& set = cryptSet(doc, nextSave);
  if (!usesFilter(set.stringFilter)) return String(text);
  const KelCryptFilterData& filter = findFilter(set, set.stringFilter);
  if (filter.method) {
    KelCryptKey key = KelCryptFilterGetEncryptKey(filter, doc);
    /* A filter without a key must not write anything unencrypted, except the encryption dictionary. */
    require(!key.empty() || isWrittenPlain(doc, doc->cryptContext.entry), err::unknownFilter);
    return KelEncryptString(bytesOf(text), key, filter.method);
  }
  require(doc->crypt.encryptString, err::noEncodeFilter);
  return callHandler(doc, doc->crypt.encryptString, set.stringFilter, text, writtenObject(doc));
}

}  // namespace tovk

using namespace tovk;

int32_t KelCryptGetVersion() { return 4; }
