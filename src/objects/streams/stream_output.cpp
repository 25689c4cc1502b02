/* Writing streams. A save may ask for other filters: then the data is converted in a scratch file, and the
 * dictionary is written with adjusted Filter, DecodeParms and Length. The document's own object stays as
 * it is. Data that cannot be decoded without loss is written unchanged. */
#include <algorithm>
#include <array>
#include <optional>

#include "filters/filters.h"
#include "objects/entries.h"
#include "objects/streams/filters.h"
#include "objects/streams/stream.h"
#include "objects/streams/stream_crypt.h"
#include "objects/syntax/writer.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/limits.h"
#include "support/streams/kinds.h"
#include "support/streams/tokens.h"

namespace tovk {
namespace {

constexpr uint64_t shortestToCompress = 20; /* bytes */

struct NamedFilter {
  KelObj name;
  KelObj params;
};

/* The data of a stream on its way to the output, with the filters that decode it. */
struct KelStreamOutData {
  IOStm data;
  Vector<NamedFilter> filters;
};

Vector<NamedFilter> filtersOf(KelObj dict) {
  KelObj names = KelDictGet(dict, atoms::Filter), params = KelDictGet(dict, atoms::DecodeParms);
  if (isNull(params)) params = KelDictGet(dict, atoms::DP);
  bool listed = isArray(params);
  if (isName(names)) return {{names, listed ? KelArrayGet(params, 0) : params}};
  Vector<NamedFilter> filters;
  if (!isArray(names)) return filters;
  int32_t count = KelArrayLength(names);
  for (int32_t index = 0; index < count; ++index) {
    KelObj own = listed ? KelArrayGet(params, index) : count == 1 ? params : kelNullObj;
    filters.push_back({KelArrayGet(names, index), own});
  }
  return filters;
}

bool isFilter(const NamedFilter& filter, BXAtom name) {
  return isName(filter.name) && KelNameValue(filter.name) == name;
}

bool KelStreamFirstFilterIsASCII85(const KelStreamOutData& out) {
  return !out.filters.empty() && isFilter(out.filters[0], atoms::ASCII85Decode);
}

bool KelStreamUsesLZW(const KelStreamOutData& out) {
  return std::ranges::any_of(out.filters,
                             [](const NamedFilter& filter) { return isFilter(filter, atoms::LZWDecode); });
}

/* Removes the first filter by decoding the data with it. Returns false, and changes nothing, when the data
 * cannot be decoded or would grow beyond limits::filterInput. */
bool KelStreamDropFirstFilter(KelDoc doc, KelStreamOutData& out) {
  ScratchStm scratch;
  const NamedFilter& first = out.filters[0];
  const BXErrorCode code = unlessDamaged([&] {
    const IOStm decoder = KelOpenFilterChain(doc, first.name, first.params, true, out.data, 0);
    const uint64_t length = IOStmCopyBytes(limits::filterInput, *decoder, scratch.Target().get());
    require(!decoder->broken && length < limits::filterInput);
  });
  if (code) {
    out.data->SeekTo(0);
    return false;
  }
  out.data = scratch.Read();
  out.filters.erase(out.filters.begin());
  return true;
}

/* Compresses the data; unless `always`, only when that makes it shorter. */
void compress(KelDoc doc, KelStreamOutData& out, bool always) {
  uint64_t length = out.data->Length();
  if (!always && length < shortestToCompress) return;
  ScratchStm scratch;
  IOStm encoder = FlateEncodeFilterNew(scratch.Target(), true);
  IOStmCopyBytes(toTheEnd, *out.data, encoder.get());
  encoder->Finish();
  IOStm compressed = scratch.Read();
  if (!always && compressed->Length() >= length) {
    out.data->SeekTo(0);
  } else {
    out.data = compressed;
    out.filters = {{KelNewName(doc, false, atoms::FlateDecode), kelNullObj}};
  }
}

/* Whether the first filter is one that compresses little or nothing. */
bool startsWithWeakFilter(const KelStreamOutData& out) {
  return !out.filters.empty() &&
         std::ranges::any_of(std::array{atoms::ASCIIHexDecode, atoms::ASCII85Decode, atoms::RunLengthDecode},
                             [&](BXAtom name) { return isFilter(out.filters[0], name); });
}

/* Decodes the data up to and including its LZW filter. If that is not the first one, weak filters behind it
 * are decoded too. If no filter is left, compresses the data with Flate. */
void replaceLZW(KelDoc doc, KelStreamOutData& out) {
  KelStreamOutData decoded = out;
  const bool isFirst = isFilter(out.filters[0], atoms::LZWDecode);
  while (KelStreamUsesLZW(decoded) || (!isFirst && startsWithWeakFilter(decoded)))
    if (!KelStreamDropFirstFilter(doc, decoded)) return out.data->SeekTo(0);
  out = std::move(decoded);
  if (out.filters.empty()) compress(doc, out, true);
}

bool KelStreamIsMetadata(KelObj dict) {
  KelObj type = KelDictGet(dict, atoms::Type);
  return isName(type) && KelNameGetString(type) == "Metadata";
}

void KelStreamApplySaveOptions(KelDoc doc, KelObj dict, KelStreamOutData& out) {
  const uint32_t flags = doc->save->flags;
  if (flags & KelSaveFlagDecodeASCII85 && KelStreamFirstFilterIsASCII85(out))
    KelStreamDropFirstFilter(doc, out);
  if (flags & KelSaveFlagCompressStreams && out.filters.empty() && !KelStreamIsMetadata(dict))
    compress(doc, out, false);
  if (flags & KelSaveFlagReencodeLZW && KelStreamUsesLZW(out)) replaceLZW(doc, out);
}

/* Removes Crypt from a stream's filters while its data is converted. putBack() inserts Crypt if the
 * stream's crypt filter is not the default one. That includes embedded files: readers apply their special
 * crypt filter only when the stream names it. */
class CryptFilterScope : NotCopied {
 public:
  CryptFilterScope(KelDoc doc, KelObj dict, Vector<NamedFilter>& filters)
      : doc_(doc), dict_(dict), filters_(filters) {
    auto isCrypt = [](const NamedFilter& filter) { return isFilter(filter, atoms::Crypt); };
    auto own = std::find_if(filters.begin(), filters.end(), isCrypt);
    if (own == filters.end()) return;
    own_ = *own;
    filters.erase(std::remove_if(own, filters.end(), isCrypt), filters.end());
  }
  ~CryptFilterScope() {
    if (!isNull(params_)) ignoreErrors([&] { KelObjDestroy(params_); });
  }

  void putBack() {
    BXAtom used = KelStreamCryptFilter(doc_, dict_, true);
    if (used == doc_->crypt.next.streamFilter) return;
    /* The name is always written: some readers take a Crypt filter without one for the default filter. */
    const KelObj stated = own_ && isDict(own_->params) ? KelDictGet(own_->params, atoms::Name) : kelNullObj;
    if (!isName(stated, used)) {
      params_ = KelNewDict(doc_, false, 2);
      KelDictPut(params_, atoms::Type, KelNewNameFromString(doc_, false, "CryptFilterDecodeParms"));
      putName(params_, atoms::Name, used);
      own_ = {KelNewName(doc_, false, atoms::Crypt), params_};
    }
    filters_.insert(filters_.begin(), *own_);
  }

 private:
  KelDoc doc_;
  KelObj dict_;
  Vector<NamedFilter>& filters_;
  std::optional<NamedFilter> own_;
  KelObj params_ = kelNullObj;
};

void KelStreamEncryptOut(KelDoc doc, KelObj dict, KelStreamOutData& out, bool saving) {
  if (doc->cryptContext.plain) return;
  ScratchStm scratch;
  IOStm cipher = KelStreamEncipher(doc, dict, scratch.Target(), saving);
  if (cipher == scratch.Target()) return;
  IOStmCopyBytes(toTheEnd, *out.data, cipher.get());
  cipher->Finish();
  out.data = scratch.Read();
}

/* Buffers the data, so that its length is known before it is written. */
IOStm measured(IOStm data) {
  if (data->CanSeek()) return data;
  ScratchStm scratch;
  IOStmCopyBytes(toTheEnd, *data, scratch.Target().get());
  return scratch.Read();
}

/* Writes the entry `key` with one `part` of each filter, its name or its parameters. Writes nothing when all
 * are null. */
void writeFilters(KelObjWriter& writer, const Vector<NamedFilter>& filters, BXAtom key,
                  KelObj NamedFilter::* part) {
  bool any = false;
  for (const NamedFilter& filter : filters) any |= !isNull(filter.*part);
  if (!any) return;
  KelWriteKey(writer, key);
  if (filters.size() == 1) return KelWriteObjRef(writer, filters[0].*part);
  StmWriteChar(*writer.target, '[');
  writer.separate = false;
  for (const NamedFilter& filter : filters) KelWriteObjRef(writer, filter.*part);
  StmWriteChar(*writer.target, ']');
  writer.separate = false;
}

}  // namespace

void KelStreamWriteBody(KelObjWriter& writer, KelObj stream) {
  KelObjView view = KelObjResolve(stream, kelStream);
  auto& record = *static_cast<KelStreamRec*>(view.entry->record);
  BXStmRec& target = *writer.target;
  bool saving = writer.target.get() == outputOf(view.doc);
  KelStreamOutData out = {measured(KelStreamGetDataStm(stream, KelStmModeDecryptedOwnData)),
                          filtersOf(record.dictionary)};
  std::optional<CryptFilterScope> crypt;
  if (saving) {
    crypt.emplace(view.doc, record.dictionary, out.filters);
    KelStreamApplySaveOptions(view.doc, record.dictionary, out);
    crypt->putBack();
  }
  KelStreamEncryptOut(view.doc, record.dictionary, out, saving);

  StmWriteCString(target, "<<");
  writer.separate = false;
  KelWriteDictEntries(writer, record.dictionary,
                      {atoms::Length, atoms::Filter, atoms::DecodeParms, atoms::DP});
  writeFilters(writer, out.filters, atoms::Filter, &NamedFilter::name);
  writeFilters(writer, out.filters, atoms::DecodeParms, &NamedFilter::params);
  uint64_t length = out.data->Length();
  KelWriteKey(writer, atoms::Length);
  KelWriterWriteInt(writer, static_cast<int64_t>(length));
  StmWriteCString(target, ">>stream\r\n");
  record.written = target.Tell();
  require(IOStmCopyBytes(length, *out.data, &target) == length, err::sourceTooShort);
  StmWriteCString(target, "\r\nendstream");
  writer.separate = true;
}

void KelStreamWriteAsString(KelObj stream, BXStmRec& target, int32_t languageLevel) {
  IOStm data = KelStreamGetDataStm(stream, KelStmModeDecoded);
  bool hexadecimal = languageLevel <= 1;
  StmWriteCString(target, hexadecimal ? " <" : " <~");
  IOStm encoder =
      (hexadecimal ? ASCIIHexEncodeFilterNew : ASCII85EncodeFilterNew)(IOStm(&target), false, true);
  IOStmCopyBytes(toTheEnd, *data, encoder.get());
  encoder->Finish();
}

uint64_t KelStreamWrittenPos(KelObj stream) {
  return static_cast<KelStreamRec*>(KelObjResolve(stream, kelStream).entry->record)->written;
}

}  // namespace tovk
