/* The FlateDecode filter and its encoder, on zlib. */
#include <zlib.h>

#include <algorithm>

#include "filters/filter_stream.h"
#include "filters/filters.h"

namespace tovk {
namespace {

constexpr size_t largestPiece = 1 << 30; /* zlib counts in 32 bits */
constexpr size_t outputSize = 131072;    /* the more output per call, the less zlib copies into its window */

/* zlib's state, allocated from the thread's heap. */
struct ZStream : z_stream {
  ZStream() : z_stream{} {
    zalloc = [](void*, uInt items, uInt size) { return BXmalloc(size_t{items} * size); };
    zfree = [](void*, void* block) { BXfree(block); };
  }
  void setInput(const uint8_t* data, size_t count) {
    next_in = const_cast<uint8_t*>(data);
    avail_in = static_cast<uInt>(std::min(count, largestPiece));
  }
  void setOutput(uint8_t* data, size_t room) {
    next_out = data;
    avail_out = static_cast<uInt>(std::min(room, largestPiece));
  }
};

void requireOpened(int result) {
  require(result != Z_MEM_ERROR, err::outOfMemory);
  require(result == Z_OK);
}

class FlateDecoder final : public DecodeFilter {
 public:
  explicit FlateDecoder(IOStm source) : DecodeFilter(std::move(source), outputSize) {
    requireOpened(inflateInit(&inflate_));
  }
  ~FlateDecoder() override { inflateEnd(&inflate_); }

 private:
  /* zlib reads directly from the source's buffer; bytes after the end of the compressed data stay
   * unconsumed. */
  size_t Decode(uint8_t* data, size_t room) override {
    inflate_.setOutput(data, room);
    while (!over_ && inflate_.avail_out > 0) {
      const uint8_t* input = nullptr;
      size_t available = source->Peek(input);
      inflate_.setInput(input, available);
      uInt given = inflate_.avail_in;
      int result = inflate(&inflate_, Z_NO_FLUSH);
      source->Consume(given - inflate_.avail_in);
      if (result == Z_OK) continue;
      require(result != Z_MEM_ERROR, err::outOfMemory);
      over_ = true;
      if (result != Z_STREAM_END && inflate_.total_in > 0) broken = true; /* empty input is not an error */
    }
    return static_cast<size_t>(inflate_.next_out - data);
  }

  ZStream inflate_;
  bool over_ = false;
};

class FlateEncoder final : public EncodeFilter {
 public:
  FlateEncoder(IOStm target, bool finishTarget, int32_t effort)
      : EncodeFilter(std::move(target), finishTarget) {
    requireOpened(deflateInit(&deflate_, effort));
  }
  ~FlateEncoder() override { deflateEnd(&deflate_); }

 private:
  size_t Encode(const uint8_t* data, size_t count) override {
    deflate_.setInput(data, count);
    size_t given = deflate_.avail_in;
    compress(Z_NO_FLUSH);
    return given;
  }
  void EncodeEnd(const uint8_t*, size_t) override {
    deflate_.setInput(nullptr, 0);
    compress(Z_FINISH);
  }

  void compress(int flush) {
    uint8_t output[16384];
    do {
      deflate_.setOutput(output, sizeof output);
      deflate(&deflate_, flush);
      target->Write(output, sizeof output - deflate_.avail_out);
    } while (deflate_.avail_out == 0);
  }

  ZStream deflate_;
};

}  // namespace

IOStm FlateDecodeFilterNew(IOStm source, const PredictorParams& predictor) {
  return PredictorNew(makeStream<FlateDecoder>(std::move(source)), predictor);
}

IOStm FlateEncodeFilterNew(IOStm target, bool finishTarget, const FlateParams& params) {
  params.predictor.check(); /* first, since releasing an encoder writes to its target */
  return PredictorNew(makeStream<FlateEncoder>(std::move(target), finishTarget, params.effort),
                      params.predictor);
}

}  // namespace tovk
