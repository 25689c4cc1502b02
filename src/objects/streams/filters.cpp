#include "objects/streams/filters.h"

#include <algorithm>
#include <memory>

#include "filters/filter_stream.h"
#include "objects/document.h"
#include "objects/streams/image_filter_openers.h"
#include "objects/streams/stream.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/limits.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

auto findRegistered(BXAtom name) {
  auto& filters = kelState().filters;
  return std::find_if(filters.begin(), filters.end(),
                      [name](const KelFilterRec& filter) { return filter.name == name; });
}

/* Returns the parameters of filter number `index` in a chain of `count` filters. `params` is the value of
 * DecodeParms, which need not be an array if there is only one filter. */
KelObj paramsAt(KelObj params, int32_t index, int32_t count) {
  if (isArray(params)) return KelArrayGet(params, index);
  return count == 1 ? params : kelNullObj;
}

KelObj firstNotNull(KelObj dict, BXAtom key, BXAtom otherKey) {
  KelObj value = KelDictGet(dict, key);
  return isNull(value) ? KelDictGet(dict, otherKey) : value;
}

/* The `length` argument for the first opener of a chain: the stream's Length, or 0 if that is unusable. */
uint64_t KelFilterLengthParam(KelObj dict) {
  KelObj length = KelDictGet(dict, atoms::Length);
  return isInteger(length) ? static_cast<uint64_t>(std::max<int64_t>(KelInteger64Value(length), 0)) : 0;
}

/* Passes one decoder's output to the next. Data that was compressed repeatedly can expand without bound,
 * so the decoders of a chain share one budget of intermediate bytes. */
class FilterInput final : public DecodeFilter {
 public:
  FilterInput(IOStm source, std::shared_ptr<uint64_t> left)
      : DecodeFilter(std::move(source)), left_(std::move(left)) {}

 private:
  size_t Decode(uint8_t* data, size_t room) override {
    if (*left_ == 0) broken = source->GetByte() >= 0;
    /* This read may itself reduce *left_, in an earlier filter of the chain. */
    const size_t count = source->Read(data, static_cast<size_t>(std::min<uint64_t>(room, *left_)));
    *left_ -= std::min<uint64_t>(count, *left_);
    return count;
  }

  std::shared_ptr<uint64_t> left_;
};

/* An array of content streams, read one after the other. */
class ContentArrayStm final : public BufferIOStm {
 public:
  ContentArrayStm(KelObj streams, BXErrorCode* skipped)
      : streams_(streams), count_(KelArrayLength(streams)), skipped_(skipped) {}

 private:
  size_t Pull(uint8_t* data, size_t room) override {
    while (next_ < count_) {
      size_t got = 0;
      const BXErrorCode fault = unlessDamaged([&] {
        if (!open_) open_ = openDecoded(KelArrayGet(streams_, next_));
        if (open_) got = open_->Read(data, room);
      });
      require(!fault || skipped_, fault);
      if (fault) *skipped_ = fault;
      if (got > 0) return got;
      broken |= open_ && open_->broken;
      bool wasThere = static_cast<bool>(open_);
      open_ = nullptr;
      if (++next_ < count_ && wasThere) {
        *data = ' '; /* a token must not continue from one stream into the next */
        return 1;
      }
    }
    return 0;
  }

  static IOStm openDecoded(KelObj stream) {
    return isStream(stream) ? KelStreamGetDataStm(stream, KelStmModeDecoded) : nullptr;
  }

  KelObj streams_;
  int32_t count_;
  BXErrorCode* skipped_;
  int32_t next_ = 0;
  IOStm open_;
};

}  // namespace

void KelFilterRegister(const KelFilterRec& filter) {
  require(filter.name != atoms::empty, err::unknownFilter2);
  require(!KelFilterLookup(filter.name), err::filterExists);
  kelState().filters.push_back(filter);
}

bool KelFilterUnregister(BXAtom name) {
  auto found = findRegistered(name);
  if (found == kelState().filters.end()) return false;
  kelState().filters.erase(found);
  return true;
}

const KelFilterRec* KelFilterLookup(BXAtom name) {
  if (const KelFilterRec* standard = KelStandardFilter(name)) return standard;
  auto found = findRegistered(name);
  return found == kelState().filters.end() ? nullptr : &*found;
}

KelFilterOpener KelFilterGetOpener(const KelFilterRec* filter, bool decode) {
  KelFilterOpener opener = !filter ? nullptr : decode ? filter->decode : filter->encode;
  require(opener != nullptr, decode ? err::noDecodeFilter2 : err::noEncodeFilter2);
  return opener;
}

IOStm KelOpenFilterChain(KelDoc doc, KelObj filter, KelObj params, bool decode, IOStm stream, uint64_t length,
                         KelObj encodedDict) {
  bool list = isArray(filter);
  if (!list && !isName(filter)) return stream;
  int32_t count = list ? KelArrayLength(filter) : 1;
  require(count <= limits::filterChain, err::tooComplex);
  std::shared_ptr<uint64_t> left; /* the chain's byte budget; null until the second filter */
  for (int32_t index = 0; index < count; ++index) {
    BXAtom name = KelNameValue(list ? KelArrayGet(filter, index) : filter);
    if (name == atoms::Crypt) continue; /* applied by the caller: before decoding, and after encoding */
    KelFilterOpener opener = KelFilterGetOpener(KelFilterLookup(name), decode);
    if (decode && left) stream = makeStream<FilterInput>(std::move(stream), left);
    const KelObj own = paramsAt(params, index, count);
    stream = !decode && name == atoms::JPXDecode ? JPXEncodeImageOpen(encodedDict, std::move(stream), own)
                                                 : opener(doc, std::move(stream), own, length);
    length = 0; /* only the first filter's input length is known */
    if (!left && count > 1) left = std::make_shared<uint64_t>(limits::filterInput);
  }
  return stream;
}

IOStm KelStreamOpenDecodeFilters(KelObj obj, KelObj params, bool decode, IOStm stream, bool abbreviated) {
  KelObj dict = isStream(obj) ? KelStreamDict(obj) : obj;
  KelObj filter = abbreviated ? firstNotNull(dict, atoms::Filter, atoms::F) : KelDictGet(dict, atoms::Filter);
  if (isNull(filter)) return stream;
  if (isNull(params)) params = firstNotNull(dict, atoms::DecodeParms, atoms::DP);
  return KelOpenFilterChain(KelObjGetDoc(dict), filter, params, decode, std::move(stream),
                            decode ? KelFilterLengthParam(dict) : 0, decode ? kelNullObj : dict);
}

/* Passes 0 as the length: the dictionary's Length describes the embedded data, which the external file
 * replaces. */
IOStm KelStreamOpenExternalFilters(KelDoc doc, KelObj dict, IOStm stream) {
  return KelOpenFilterChain(doc, KelDictGet(dict, atoms::FFilter), KelDictGet(dict, atoms::FDecodeParms),
                            true, std::move(stream), 0);
}

bool KelContentsHideRest(KelObj contents) {
  const auto hidesRest = [](KelObj stream) {
    if (!isStream(stream)) return false;
    const IOStm data = KelStreamGetDataStm(stream, KelStmModeDecoded);
    IOStmCopyBytes(toTheEnd, *data, nullptr);
    const auto* filter = dynamic_cast<const DecodeFilter*>(data.get());
    return filter && filter->hidesRest;
  };
  bool found = hidesRest(contents);
  if (isArray(contents))
    for (int32_t i = 0; i < KelArrayLength(contents); ++i) found |= hidesRest(KelArrayGet(contents, i));
  return found;
}

IOStm KelContentsOpenStm(KelObj contents, BXErrorCode* skipped) {
  const IOStm data = isStream(contents) ? KelStreamGetDataStm(contents, KelStmModeDecoded)
                                        : makeStream<ContentArrayStm>(contents, skipped);
  data->mostBytes = KelDocLimit(KelObjGetDoc(contents), limits::contentBytes);
  return data;
}

}  // namespace tovk
