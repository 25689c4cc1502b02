/*
 * Chooses the cipher for a stream's data and wraps the stream in it. KelStreamDecipher and
 * KelStreamEncipher first ask for an object key; if there is one, it is used with RC4 and crypt
 * filters play no part. Otherwise KelStreamCryptFilter picks a filter name, dataOf turns it into a
 * method and key, and the stream is opened with these or, for a method of 0 or less, by the
 * handler's own filter. Reading uses the document's current encryption, while `nextSave` selects
 * that of the file to be written.
 */
#include "objects/streams/stream_crypt.h"

#include "filters/crypto/crypt_stream.h"
#include "objects/names.h"
#include "objects/streams/filters.h"
#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {
namespace {

/* The Name in the parameters of a Crypt filter. */
BXAtom nameIn(KelObj params) {
  // A Crypt filter without a dictionary, or whose Name is missing or not a name, counts as
  // Identity, which leaves the data unencrypted.
  KelObj name = isDict(params) ? KelDictGet(params, atoms::Name) : kelNullObj;
  return KelObjGetType(name) == KelTypeName ? KelNameValue(name) : atoms::Identity;
}

/* Whether a stream may name the filter in the file that is written. */
bool isWritten(KelDoc doc, BXAtom name) {
  // Below version 4 even Identity is refused, so a stream that names it gets the default filter of
  // the new file.
  if (doc->crypt.next.key.version < 4 || !isDict(doc->newEncrypt)) return false;
  KelObj filters = KelDictGet(doc->newEncrypt, atoms::CF);
  return name == atoms::Identity || (isDict(filters) && KelDictKnown(filters, name));
}

/* The filter's data; empty for Identity. */
std::optional<KelCryptFilterData> dataOf(KelDoc doc, BXAtom name, bool nextSave) {
  if (name == BXAtomNull || name == atoms::Identity) return std::nullopt;
  KelCryptFilterData data;
  require(KelDocGetCryptFilterData(doc, name, &data, nextSave), err::unknownFilter);
  return data;
}

/* Opens a crypt filter that the security handler implements itself. */
IOStm openHandlersFilter(KelDoc doc, BXAtom name, IOStm stream, bool decode) {
  // Decoding clears the flag while the opener runs; encoding leaves it as it is. The error is
  // caught first and raised again only after the flag is restored, so a failure cannot leave it
  // cleared.
  bool changed = std::exchange(doc->cryptChanged, !decode && doc->cryptChanged);
  BXErrorCode code = attempt([&] {
    KelFilterOpener opener = KelFilterGetOpener(KelFilterLookup(atoms::Crypt), decode);
    stream = opener(doc, std::move(stream), KelNewName(doc, false, name), 0);
  });
  doc->cryptChanged = changed;
  require(!code, code);
  return stream;
}

}  // namespace

BXAtom KelStreamCryptFilter(KelDoc doc, KelObj dict, bool nextSave) {
  BXAtom usual = (nextSave ? doc->crypt.next : doc->crypt.current).streamFilter;
  if (KelObjIsNullValue(dict)) return usual; /* a stream that a save makes */
  BXAtom own = KelStreamCryptFilterName(dict);
  // When saving, a name that the new file lacks does not fail: the choice falls through to EFF for
  // embedded files, then to the default.
  if (own != BXAtomNull && (!nextSave || isWritten(doc, own))) return own;
  KelObj encrypt = nextSave ? doc->newEncrypt : doc->encrypt;
  if (KelStreamIsEmbeddedFile(dict) && isDict(encrypt)) {
    KelObj forFiles = KelDictGet(encrypt, atoms::EFF);
    if (KelObjGetType(forFiles) == KelTypeName) return KelNameValue(forFiles);
  }
  return usual;
}

bool KelStreamIsEmbeddedFile(KelObj dict) {
  KelObj type = KelDictGet(dict, atoms::Type);
  return KelObjGetType(type) == KelTypeName && KelNameGetString(type) == "EmbeddedFile";
}

BXAtom KelStreamCryptFilterName(KelObj dict) {
  KelObj filter = KelDictGet(dict, atoms::Filter);
  KelObj params = KelDictGet(dict, atoms::DecodeParms);
  if (isName(filter, atoms::Crypt)) return nameIn(params);
  if (!isArray(filter)) return BXAtomNull;
  bool list = isArray(params);
  // Filters and parameters pair up by index: with Filter [FlateDecode Crypt] and DecodeParms [null
  // <</Name /A>>], Crypt is at index 1 and gives A. Parameters that are not an array serve Crypt
  // at any index. The first Crypt decides.
  for (int32_t index = 0; index < KelArrayLength(filter); ++index) {
    if (isName(KelArrayGet(filter, index), atoms::Crypt))
      return nameIn(list ? KelArrayGet(params, index) : params);
  }
  return BXAtomNull;
}

IOStm KelStreamDecipher(KelDoc doc, KelObj dict, IOStm source) {
  KelCryptKey key = KelObjMakeDecryptKey(doc);
  if (!key.empty()) return KelDecryptIOStmOpen(std::move(source), toTheEnd, key, kKelCryptRC4);
  BXAtom name = KelStreamCryptFilter(doc, dict, false);
  auto filter = dataOf(doc, name, false);
  if (!filter) return source;
  // The handler's filter is opened by name without a key, so this test must precede the check for
  // an empty key.
  if (filter->method <= 0) return openHandlersFilter(doc, name, std::move(source), true);
  require(!filter->key.empty(), err::notAuthorized);
  return KelDecryptIOStmOpen(std::move(source), toTheEnd, KelCryptFilterGetDecryptKey(*filter, doc),
                             filter->method);
}

IOStm KelStreamEncipher(KelDoc doc, KelObj dict, IOStm target, bool nextSave) {
  KelCryptKey key = KelObjMakeEncryptKey(doc, nextSave);
  if (!key.empty()) return KelEncryptIOStmOpen(std::move(target), true, key, kKelCryptRC4);
  BXAtom name = KelStreamCryptFilter(doc, dict, nextSave);
  auto filter = dataOf(doc, name, nextSave);
  // Handing back the same stream is how KelStreamEncryptOut recognizes that nothing needs
  // encrypting and keeps its data.
  if (!filter) return target;
  if (filter->method <= 0) return openHandlersFilter(doc, name, std::move(target), false);
  key = KelCryptFilterGetEncryptKey(*filter, doc);
  require(!key.empty(), err::unknownFilter);
  return KelEncryptIOStmOpen(std::move(target), true, key, filter->method);
}

}  // namespace tovk
