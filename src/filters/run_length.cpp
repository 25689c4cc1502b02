/* The RunLengthDecode filter and its encoder. */
#include <algorithm>
#include <cstring>

#include "filters/filter_stream.h"
#include "filters/filters.h"

namespace tovk {
namespace {

/* A length byte n below 128 precedes n + 1 literal bytes; one above 128 precedes a byte that is repeated
 * 257 - n times. 128 ends the data. */
constexpr size_t longest = 128;
constexpr int endMark = 128;

class RunLengthDecoder final : public DecodeFilter {
 public:
  explicit RunLengthDecoder(IOStm source) : DecodeFilter(std::move(source)) {}

 private:
  // Stops once fewer than 128 bytes of room remain, because a run is written whole and no state is
  // kept for one half delivered.
  size_t Decode(uint8_t* data, size_t room) override {
    size_t count = 0;
    while (!over_ && count + longest <= room) {
      int length = source->GetByte();
      // A source that ends where a length byte is due counts as a normal end, like 128; only an
      // end inside a run sets `broken`.
      if (length < 0 || length == endMark) {
        over_ = true;
      } else if (length < endMark) {
        size_t wanted = static_cast<size_t>(length) + 1;
        size_t got = source->Read(data + count, wanted);
        count += got;
        // The literal bytes that did arrive are already counted, so they are still delivered.
        if (got < wanted) over_ = broken = true;
      } else if (int byte = source->GetByte(); byte >= 0) {
        // From 2 bytes for a length of 255 up to 128 for 129.
        size_t repeated = static_cast<size_t>(257 - length);
        std::memset(data + count, byte, repeated);
        count += repeated;
      } else {
        over_ = broken = true;
      }
    }
    return count;
  }

  bool over_ = false;
};

class RunLengthEncoder final : public EncodeFilter {
 public:
  RunLengthEncoder(IOStm target, bool finishTarget, uint32_t rowLength)
      : EncodeFilter(std::move(target), finishTarget), rowLength_(rowLength), rowLeft_(rowLength) {}

 private:
  // Leaves a remainder of under 256 bytes unconsumed, so that the end of the buffer never cuts a
  // run short.
  size_t Encode(const uint8_t* data, size_t count) override {
    size_t taken = 0;
    while (count - taken >= 2 * longest) taken += encodeRun(data + taken, count - taken);
    return taken;
  }
  void EncodeEnd(const uint8_t* data, size_t count) override {
    while (count > 0) {
      size_t taken = encodeRun(data, count);
      data += taken;
      count -= taken;
    }
    target->PutByte(endMark);
  }

  // Needs at least one byte, and returns at least 1.
  static size_t countRepeated(const uint8_t* data, size_t count) {
    size_t run = 1;
    while (run < count && data[run] == data[0]) ++run;
    return run;
  }

  /* Writes one run, and returns the bytes consumed: repeated bytes, or literal ones up to the next two equal
   * bytes. */
  size_t encodeRun(const uint8_t* data, size_t available) {
    size_t most = std::min(available, longest);
    // Keeps runs within a row: with rows of 100 bytes, 150 equal bytes become runs of 100 and 50.
    // A `rowLength_` of 0 sets no such limit.
    if (rowLength_) most = std::min<size_t>(most, rowLeft_);
    size_t run = countRepeated(data, most);
    if (run >= 2) {
      target->PutByte(static_cast<uint8_t>(257 - run));
      target->PutByte(data[0]);
    } else {
      while (run < most && countRepeated(data + run, std::min<size_t>(most - run, 2)) < 2) ++run;
      // For the bytes A B C C, `run` stops at 2, so this writes 1, then A and B; the pair is left
      // for the next call.
      target->PutByte(static_cast<uint8_t>(run - 1));
      target->Write(data, run);
    }
    // Starting the next row at once keeps `rowLeft_` above 0, so each call consumes at least one
    // byte and the callers' loops advance.
    if (rowLength_ && (rowLeft_ -= static_cast<uint32_t>(run)) == 0) rowLeft_ = rowLength_;
    return run;
  }

  uint32_t rowLength_;
  uint32_t rowLeft_;
};

}  // namespace

IOStm RunLengthDecodeFilterNew(IOStm source) { return makeStream<RunLengthDecoder>(std::move(source)); }

IOStm RunLengthEncodeFilterNew(IOStm target, bool finishTarget, uint32_t rowLength) {
  return makeStream<RunLengthEncoder>(std::move(target), finishTarget, rowLength);
}

}  // namespace tovk
