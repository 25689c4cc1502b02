/* The CCITTFaxDecode filter and its encoder: streams around the row coders of codecs/ccitt.h. */
#include <algorithm>

#include "filters/filter_stream.h"
#include "filters/image_filters.h"

namespace tovk {
namespace {

class CCITTFaxDecoder final : public DecodeFilter {
 public:
  // The buffer must hold at least one row, because Decode writes whole rows only. The row decoder
  // reads from the base class's `source`, as the parameter has been moved from by then.
  CCITTFaxDecoder(IOStm source, const CCITTFaxParams& format)
      : DecodeFilter(std::move(source), std::max(usualBuffer, format.rowBytes())),
        rowBytes_(format.rowBytes()),
        decoder_(format, *this->source) {}

 private:
  size_t Decode(uint8_t* data, size_t room) override {
    size_t count = 0;
    // Stops while less than a row of room is left: with 216-byte rows (1728 columns) and room for
    // 1000 bytes, it writes 4 rows, 864 bytes.
    for (; !over_ && count + rowBytes_ <= room; count += rowBytes_) {
      CCITTDecoder::Result result = decoder_.decodeRow(data + count);
      if (result == CCITTDecoder::Result::row) continue;
      over_ = true;
      broken = result == CCITTDecoder::Result::damaged;
      // The row decoder reads ahead, so the source gets back the unused bytes, after damage as
      // well as after a proper end.
      decoder_.giveBack();
      break;
    }
    return count;
  }

  size_t rowBytes_;
  CCITTDecoder decoder_;
  bool over_ = false;
};

class CCITTFaxEncoder final : public EncodeFilter {
 public:
  CCITTFaxEncoder(IOStm target, bool finishTarget, const CCITTFaxParams& format)
      : EncodeFilter(std::move(target), finishTarget, std::max(usualBuffer, format.rowBytes())),
        rowBytes_(format.rowBytes()),
        encoder_(format, *this->target) {}

 private:
  size_t Encode(const uint8_t* data, size_t count) override {
    // Rounds down to whole rows and reports only those as used: of 500 bytes with 216-byte rows,
    // 432 are encoded.
    const size_t whole = count / rowBytes_ * rowBytes_;
    for (size_t at = 0; at < whole; at += rowBytes_) encoder_.encodeRow(data + at);
    return whole;
  }
  void EncodeEnd(const uint8_t* data, size_t count) override {
    size_t whole = Encode(data, count);
    // The coding is finished before the check, so an incomplete last row raises only after the
    // complete rows have been ended.
    encoder_.finish();
    require(whole == count, err::writeError);
  }

  size_t rowBytes_;
  CCITTEncoder encoder_;
};

}  // namespace

IOStm CCITTFaxDecodeFilterNew(IOStm source, const CCITTFaxParams& format) {
  format.check();
  return makeStream<CCITTFaxDecoder>(std::move(source), format);
}

IOStm CCITTFaxEncodeFilterNew(IOStm target, bool finishTarget, const CCITTFaxParams& format) {
  format.check();
  return makeStream<CCITTFaxEncoder>(std::move(target), finishTarget, format);
}

}  // namespace tovk
