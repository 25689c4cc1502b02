/* Opening the data of a stream: read from its source, decrypted, and decoded by the stream's filters. */
#include "objects/streams/external_data.h"
#include "objects/streams/filters.h"
#include "objects/streams/stream.h"
#include "objects/streams/stream_crypt.h"
#include "support/atoms.h"
#include "support/limits.h"
#include "support/streams/buffered.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* Reads a range of the stream `inner`, which others use too. Each read leaves the position of `inner` as
 * it was. */
class SharedViewIOStm final : public BufferIOStm {
 public:
  SharedViewIOStm(IOStm inner, uint64_t start, uint64_t length)
      : inner_(std::move(inner)), start_(start), length_(length) {}
  bool CanSeek() const override { return true; }
  uint64_t Length() override { return length_; }
  void SeekTo(uint64_t target) override {
    if (!SeekInBuffer(target)) Restart(target);
  }

 private:
  size_t Pull(uint8_t* data, size_t room) override {
    if (offset >= length_) return 0;
    IOStmPositionScope scope(inner_, start_ + offset);
    return inner_->Read(data, static_cast<size_t>(std::min<uint64_t>(room, length_ - offset)));
  }

  IOStm inner_;
  uint64_t start_;
  uint64_t length_;
};

IOStm KelStreamOpenSource(const KelStreamSource& source) {
  if (source.stream) return makeStream<SharedViewIOStm>(source.stream, source.start, source.length);
  return BXFileReadStmNew(source.file, 0, false, source.start, source.length);
}

/* Runs unencoded data through the stream's filters, to get the bytes that a file would hold. */
IOStm encoded(const KelStreamRec& record, IOStm source) {
  ScratchStm scratch;
  IOStm encoder =
      KelStreamOpenDecodeFilters(record.dictionary, record.encodeParams, false, scratch.Target(), false);
  require(IOStmCopyBytes(toTheEnd, *source, encoder.get()) == record.source.length, err::sourceTooShort);
  encoder->Finish();
  return scratch.Read();
}

/* How far the data is processed. The access modes list these three forms twice, in this order. */
enum Form { stored, decrypted, decoded, formCount };

/* Opens the data that the stream holds itself, as opposed to that of an external file. */
IOStm KelStreamOpenData(const KelObjView& view, Form form) {
  const auto& record = *static_cast<KelStreamRec*>(view.entry->record);
  IOStm source = KelStreamOpenSource(record.source);
  /* An update file that is being merged is recognized by its stream, which a view of it would hide. */
  const bool fromUpdate = record.source.stream && record.source.stream.get() == outputOf(view.doc);
  const bool plain = KelDocDataIsPlain(view.doc, KelStreamIsXRefStream(view.obj), view.entry->id,
                                       fromUpdate ? *outputOf(view.doc) : *source);
  KelCryptScope scope(view.doc, asIndirect(view.entry), plain);
  if (form != stored && !plain) source = KelStreamDecipher(view.doc, record.dictionary, std::move(source));
  if (record.encodeOnOutput) return form == decoded ? source : encoded(record, std::move(source));
  if (form != decoded) return source;
  return KelStreamOpenDecodeFilters(record.dictionary, kelNullObj, true, std::move(source), false);
}

}  // namespace

IOStm KelStreamGetDataStm(KelObj obj, uint32_t mode) {
  const KelObjView view = KelObjResolve(obj, kelStream);
  mode = static_cast<uint16_t>(mode); /* callers may pass a 16-bit value with anything above it */
  if (mode > KelStmModeDecodedOwnData) mode = KelStmModeDecrypted;
  const Form form = Form(mode % formCount);
  const KelObj dict = static_cast<KelStreamRec*>(view.entry->record)->dictionary;
  const KelObj fileSpec = mode < KelStmModeRawOwnData ? KelDictGet(dict, atoms::F) : kelNullObj;
  if (KelObjIsNull(fileSpec)) return KelStreamOpenData(view, form);
  IOStm external = KelOpenExternalData(view.doc, fileSpec);
  return form == decoded ? KelStreamOpenExternalFilters(view.doc, dict, external) : external;
}

IOStm KelStreamOpenTokens(KelObj stream) {
  const IOStm data = KelStreamGetDataStm(stream, KelStmModeDecodedOwnData);
  data->mostBytes = KelDocLimit(KelObjGetDoc(stream), limits::contentBytes);
  return data;
}

int32_t KelStreamReadData(KelObj stream, void* buffer, int32_t size) {
  IOStm data = KelStreamGetDataStm(stream, KelStmModeDecoded);
  return static_cast<int32_t>(data->Read(buffer, static_cast<size_t>(std::max(size, 0))));
}

}  // namespace tovk

BXStm KelStreamOpenStm(KelObj stream, uint32_t mode) {
  return tovk::edge([&] { return tovk::BXIOStmToStm(tovk::KelStreamGetDataStm(stream, mode)); });
}
