#include <algorithm>

#include "filters/codecs/dct/rows.h"
#include "filters/filter_stream.h"
#include "filters/image_filters.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

class DCTDecodeStream final : public DecodeFilter {
 public:
  DCTDecodeStream(IOStm source, std::optional<DCTColour> colour)
      : DecodeFilter(std::move(source)), colour_(colour), decoder_(*this->source) {}

  /* Reads the header, if that has not happened; false when it cannot be read. */
  bool open() {
    if (rows_ || broken) return !broken;
    try {
      decoder_.readHeader();
      rows_.emplace(decoder_, colour_);
      row_.resize(decoder_.frame.rowBytes());
      taken_ = row_.size();
    } catch (DCTError) {
      broken = true;
    }
    return !broken;
  }

  DCTDecodeInfo info() const {
    const DCTFrame& frame = decoder_.frame;
    return {frame.width, frame.height, static_cast<uint32_t>(frame.components.size()),
            DCTRows::colourOf(decoder_, colour_), frame.process == SOF2};
  }

 private:
  size_t Decode(uint8_t* data, size_t room) override {
    if (!open()) return 0;
    size_t count = 0;
    while (count < room) {
      if (taken_ == row_.size()) {
        if (!rows_->next(row_.data())) break;
        taken_ = 0;
      }
      const size_t part = std::min(room - count, row_.size() - taken_);
      std::copy_n(row_.data() + taken_, part, data + count);
      taken_ += part;
      count += part;
    }
    if (count == 0 && decoder_.error) broken = true;
    return count;
  }

  std::optional<DCTColour> colour_;
  DCTDecoder decoder_;
  std::optional<DCTRows> rows_;
  Vector<uint8_t> row_;
  size_t taken_ = 0;
};

/* Errors of the codec as those of the library. */
template <class F>
auto withCodec(F&& body) {
  try {
    return body();
  } catch (DCTError error) {
    BXRaise(error == DCTError::tooBig ? err::outOfMemory : err::badParameter);
  }
}

class DCTEncodeStream final : public EncodeFilter {
 public:
  DCTEncodeStream(IOStm target, bool finishTarget, const DCTEncodeParams& params)
      : EncodeFilter(std::move(target), finishTarget,
                     std::max(usualBuffer, size_t{params.width} * params.components)),
        rowBytes_(size_t{params.width} * params.components),
        encoder_(*this->target, params) {}

 private:
  size_t Encode(const uint8_t* data, size_t count) override {
    const size_t whole = count / rowBytes_ * rowBytes_;
    for (size_t at = 0; at < whole; at += rowBytes_) encoder_.writeRow(data + at);
    return whole;
  }
  void EncodeEnd(const uint8_t* data, size_t count) override {
    Encode(data, count);
    require(encoder_.finish(), err::writeError);
  }

  size_t rowBytes_;
  DCTEncoder encoder_;
};

}  // namespace

IOStm DCTDecodeFilterNew(IOStm source, std::optional<DCTColour> colour, DCTDecodeInfo* info) {
  auto* stream = new DCTDecodeStream(std::move(source), colour);
  IOStm result(stream);
  if (info) {
    require(stream->open());
    *info = stream->info();
  }
  return result;
}

IOStm DCTEncodeFilterNew(IOStm target, bool finishTarget, const DCTEncodeParams& params) {
  return withCodec([&] {
    require(params.width > 0 && params.components > 0, DCTError::badSegment);
    return makeStream<DCTEncodeStream>(std::move(target), finishTarget, params);
  });
}

void DCTTranscode(BXStmRec& source, BXStmRec& target) {
  withCodec([&] {
    DCTDecoder decoder(source);
    decoder.readHeader();
    decoder.decodeCoefficients();
    DCTWriteImage(target, decoder.frame, decoder.quantTables, decoder.colour);
  });
}

IOStm DCTTranscodeThroughTempFile(IOStm source) {
  Vector<uint8_t> image;
  IOStm target = BXVectorWriteStmNew(image);
  require(!attempt([&] { DCTTranscode(*source, *target); }), err::fileIO);
  target->Flush();
  return BXVectorReadStmNew(std::move(image));
}

BXStm DCTTranscodeThroughTempFile(BXStm source) {
  return edge([&] { return BXIOStmToStm(DCTTranscodeThroughTempFile(BXStmToIOStm(source, true))); });
}

}  // namespace tovk
