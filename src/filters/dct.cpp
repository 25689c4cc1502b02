/* The DCTDecode filter and its encoder: streams around the JPEG codec of codecs/dct/. */
#include <algorithm>

#include "filters/codecs/dct/file_writer.h"
#include "filters/codecs/dct/rows.h"
#include "filters/filter_stream.h"
#include "filters/image_filters.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* Estimates the QFactor that a quantization table was made with: from the last quantizer for a fine table,
 * from the first for a coarse one. The lists hold known pairs of quantizer and QFactor; for other
 * quantizers the QFactor is scaled. */
float estimateQFactor(const DCTQuantTable& table) {
  struct Known {
    int quantizer;
    float qFactor;
  };
  constexpr Known byLast[] = {{20, 0.25f}, {1, 0},     {3, 0.025f}, {8, 0.075f}, {12, 0.15f},
                              {31, 0.4f},  {39, 0.5f}, {50, 0.65f}, {59, 0.76f}};
  constexpr Known byFirst[] = {{16, 1}, {18, 1.3f}, {20, 1.5f}, {27, 2.4f}, {32, 3}};
  const int first = table.front(), last = table.back();
  // A last quantizer of 64 or more counts as coarse. In the exact list, 1 stands for a QFactor of
  // 0, which the formula below would not give.
  if (last < 64) {
    for (const Known& known : byLast)
      if (known.quantizer == last) return known.qFactor;
    // Integer division: 30 becomes 121 / 3 = 40 and gives about 0.39, just below the listed 0.4
    // for 31.
    return static_cast<float>(last > 11 ? (4 * last + 1) / 3 : last) * 0.009708738f;
  }
  for (const Known& known : byFirst)
    if (known.quantizer == first) return known.qFactor;
  // The two formulas meet at 16, where the QFactor is 1: 15 gives 0.9375 and 17 gives 1.125.
  return first < 16 ? static_cast<float>(first) * 0.0625f : static_cast<float>(first - 8) * 0.125f;
}

class DCTDecodeStream final : public DecodeFilter {
 public:
  // `this->source` is the base's member; plain `source` would be the parameter, which has already
  // been moved from.
  DCTDecodeStream(IOStm source, std::optional<DCTColor> color, uint64_t mostBlocks)
      : DecodeFilter(std::move(source)), color_(color), decoder_(*this->source, mostBlocks) {}

  void fillGaps(uint32_t height) { decoder_.fillGaps(height); }

  /* Reads the header, if that has not happened; false when it cannot be read. */
  bool open() {
    // `rows_` is set once the header has been read, so repeated calls from Decode and the info
    // functions read nothing twice. After a failure `broken` keeps the result false.
    if (rows_ || broken) return !broken;
    try {
      decoder_.DCTDecodeAdvance();
      rows_.emplace(decoder_, color_);
      row_.resize(decoder_.frame.rowBytes());
      // Marks the row buffer as used up, so that the first Decode fetches a row instead of
      // delivering the empty buffer.
      taken_ = row_.size();
    } catch (DCTError) {
      broken = true;
    }
    return !broken;
  }

  // Call only after open() has succeeded, since the frame and the tables come from the header.
  DCTDecodeInfo info() const {
    const DCTFrame& frame = decoder_.frame;
    DCTDecodeInfo info{frame.width, frame.height, static_cast<uint32_t>(frame.components.size()),
                       DCTRows::colorOf(decoder_, color_), frame.process == SOF2};
    for (size_t i = 0; i < frame.components.size(); ++i) {
      info.h[i] = frame.components[i].h;
      info.v[i] = frame.components[i].v;
    }
    info.qFactor = estimateQFactor(decoder_.quantTables[0]);
    info.notes = decoder_.notes;
    return info;
  }

 private:
  // Rows need not fit the caller's buffer. With 300-byte rows and room for 1000, a call delivers
  // three rows and 100 bytes of the fourth; `taken_` is then 100, and the next call starts with
  // the other 200.
  size_t Decode(uint8_t* data, size_t room) override {
    if (!open()) return 0;
    size_t count = 0;
    while (count < room) {
      if (taken_ == row_.size()) {
        if (!rows_->DCTDecodeNextRow(row_.data())) break;
        taken_ = 0;
      }
      const size_t part = std::min(room - count, row_.size() - taken_);
      std::copy_n(row_.data() + taken_, part, data + count);
      taken_ += part;
      count += part;
    }
    // Rows decoded before the damage are delivered first. Only the call that returns 0 sets
    // `broken`, and that is when Pull looks for data left in the source.
    if (count == 0 && decoder_.error) broken = true;
    return count;
  }

  std::optional<DCTColor> color_;
  DCTDecoder decoder_;
  // Empty until open() succeeds. It is built on `decoder_` and declared after it, so it is
  // destroyed first.
  std::optional<DCTRows> rows_;
  Vector<uint8_t> row_;
  // Bytes of `row_` already delivered; equal to its size when a new row is due.
  size_t taken_ = 0;
};

/* Converts errors of the codec to those of the library. */
template <class F>
auto withCodec(F&& body) {
  // Only DCTError is translated; errors that the library itself raises pass through with their own
  // codes.
  try {
    return body();
  } catch (DCTError error) {
    BXRaise(error == DCTError::tooBig ? err::outOfMemory : err::badParameter);
  }
}

class DCTEncodeStream final : public EncodeFilter {
 public:
  // The buffer holds at least one row. With less, Encode would never see a whole row and could
  // take nothing.
  DCTEncodeStream(IOStm target, bool finishTarget, const DCTParams& params)
      : EncodeFilter(std::move(target), finishTarget,
                     std::max(usualBuffer, size_t{params.width} * params.components)),
        rowBytes_(size_t{params.width} * params.components),
        encoder_(*this->target, params) {}

 private:
  size_t Encode(const uint8_t* data, size_t count) override {
    // With 300-byte rows, 1000 bytes give 900 here; the other 100 are offered again with later
    // data.
    const size_t whole = count / rowBytes_ * rowBytes_;
    for (size_t at = 0; at < whole; at += rowBytes_) encoder_.DCTEncodeStep(data + at);
    return whole;
  }
  // A partial last row is dropped, as Encode's result is ignored. If DCTEncodeFinish reports
  // failure, the error leaves the stream `broken` and the target unfinished.
  void EncodeEnd(const uint8_t* data, size_t count) override {
    Encode(data, count);
    require(encoder_.DCTEncodeFinish(), err::writeError);
  }

  size_t rowBytes_;
  DCTEncoder encoder_;
};

}  // namespace

IOStm DCTDecodeFilterNew(IOStm source, std::optional<DCTColor> color, DCTDecodeInfo* info,
                         uint64_t mostBlocks) {
  auto* stream = new DCTDecodeStream(std::move(source), color, mostBlocks);
  // `result` owns the filter from here on, so it is released if the header check below raises.
  IOStm result(stream);
  if (info) {
    require(stream->open());
    *info = stream->info();
  }
  return result;
}

void DCTDecodeFilterFillGaps(BXStmRec& stream, uint32_t height) {
  if (auto* filter = dynamic_cast<DCTDecodeStream*>(&stream)) filter->fillGaps(height);
}

std::optional<DCTDecodeInfo> DCTDecodeFilterInfo(BXStmRec& stream) {
  auto* filter = dynamic_cast<DCTDecodeStream*>(&stream);
  return filter && filter->open() ? std::optional(filter->info()) : std::nullopt;
}

IOStm DCTEncodeFilterNew(IOStm target, bool finishTarget, const DCTParams& params) {
  return withCodec([&] {
    // Encode divides by the row size, so it must not be 0. withCodec turns this error into
    // badParameter.
    require(params.width > 0 && params.components > 0, DCTError::badSegment);
    return makeStream<DCTEncodeStream>(std::move(target), finishTarget, params);
  });
}

// Creates no DCTRows, so no samples are produced: the writer gets the decoder's frame and its
// quantization tables. The color is settled once, with `given` as the fallback, and serves both
// the table assignment and the file.
void DCTTranscodeStart(BXStmRec& source, BXStmRec& target, std::optional<DCTColor> given) {
  withCodec([&] {
    DCTDecoder decoder(source, DCTMostBlocks);
    decoder.DCTDecodeAdvance();
    decoder.DCTDecodeForTranscode();
    const DCTColor color = DCTRows::colorOf(decoder, given);
    DCTAssignTables(decoder.frame, color, 1);
    DCTWriteFile(target, decoder.frame, decoder.quantTables, color, {});
  });
}

IOStm DCTTranscodeThroughTempFile(IOStm source, std::optional<DCTColor> color) {
  File file = File::Open(TempPathName(BXGetTempFileSys()), kBXFileRead | kBXFileWrite | kBXFileCreate);
  IOStm target = BXFileWriteStmNew(file.Get());
  const BXErrorCode error = attempt([&] { DCTTranscodeStart(*source, *target, color); });
  // withCodec reports most codec errors as badParameter, but here the fault lies in the data and
  // not in an argument, so callers get fileIO. Other codes are kept.
  if (error) BXRaise(error == err::badParameter ? err::fileIO : error);
  // Must come before the file is read back, so that buffered output has reached it.
  target->Finish();
  return BXFileReadStmNew(file);
}

}  // namespace tovk
