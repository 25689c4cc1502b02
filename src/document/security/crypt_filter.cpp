/* The Crypt filter, for streams that name their own crypt filter. The document's security handler decides
 * whether the user may use that filter. */
#include "document/document.h"
#include "filters/crypto/crypt_stream.h"
#include "objects/document.h"
#include "objects/error_codes.h"
#include "objects/streams/crypt_filters.h"
#include "objects/streams/filters.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

BXAtom filterName(KelObj params) {
  if (isName(params)) return KelNameValue(params);
  KelObj name = isDict(params) ? KelDictGet(params, atoms::Name) : KelNewNull();
  return isName(name) ? KelNameValue(name) : BXAtom{atoms::Identity};
}

/* Returns the crypt filter's settings: those of the next save if `nextSave`, else the current ones. */
KelCryptFilterData dataOf(KelDoc doc, BXAtom name, bool nextSave) {
  KelCryptFilterData data;
  require(KelDocGetCryptFilterData(doc, name, &data, nextSave) != 0, err::unknownFilter);
  return data;
}

IOStm PDCryptFilterDecodeOpen(KelDoc doc, IOStm stream, KelObj params, uint64_t length) {
  BXAtom name = filterName(params);
  if (name == atoms::Identity || doc->cryptContext.plain) return stream;
  require(PDCryptAuthorizeFilterAccess(PDDocFromKelDoc(doc), name), err::notAuthorized);
  KelCryptFilterData data = dataOf(doc, name, false);
  KelCryptKey key = KelCryptFilterGetDecryptKey(data, doc);
  require(data.method != 0 && !key.empty(), err::notAuthorized);
  return KelDecryptIOStmOpen(stream, length ? length : toTheEnd, key, data.method);
}

IOStm PDCryptFilterEncodeOpen(KelDoc doc, IOStm stream, KelObj params, uint64_t) {
  BXAtom name = filterName(params);
  if (name == atoms::Identity || doc->cryptContext.plain) return stream;
  KelCryptFilterData data = dataOf(doc, name, doc->save && doc->save->cryptChanged);
  KelCryptKey key = KelCryptFilterGetEncryptKey(data, doc);
  /* Fail rather than write the data unencrypted. */
  require(data.method != 0 && !key.empty(), err::unknownFilter);
  return KelEncryptIOStmOpen(stream, true, key, data.method);
}

}  // namespace

void registerCryptFilter() {
  KelFilterRegister({atoms::Crypt, PDCryptFilterDecodeOpen, PDCryptFilterEncodeOpen});
}
void unregisterCryptFilter() { KelFilterUnregister(atoms::Crypt); }

}  // namespace tovk
