/* LZW: codes of 9 to 12 bits stand for strings seen before. Each code read adds a table entry, the
 * previous code's string plus one byte, until a Clear code starts afresh. */
#include <algorithm>

#include "filters/bits.h"
#include "filters/filter_stream.h"
#include "filters/filters.h"

namespace tovk {
namespace {

constexpr int clearCode = 256;
constexpr int endCode = 257;
constexpr int firstCode = 258;
constexpr int tableSize = 4096;
constexpr int shortest = 9, widest = 12;

class LZWDecoder final : public DecodeFilter {
 public:
  LZWDecoder(IOStm source, bool earlyChange)
      : DecodeFilter(std::move(source), 2 * tableSize), bits_(*this->source), early_(earlyChange) {
    for (int code = 0; code < clearCode; ++code)
      entries_[code] = {0, 1, static_cast<uint8_t>(code), static_cast<uint8_t>(code)};
  }

 private:
  struct Entry {
    uint16_t prefix;
    uint16_t length;
    uint8_t first;
    uint8_t last;
  };

  /* Decodes while there is room for `tableSize` bytes, which no string exceeds. */
  size_t Decode(uint8_t* data, size_t room) override {
    size_t count = 0;
    while (!over_ && count + tableSize <= room) {
      int code = static_cast<int>(bits_.take(width_));
      if (bits_.pastEnd() || code > next_ || (code >= firstCode && previous_ < 0)) {
        over_ = broken = true;
      } else if (code == endCode) {
        over_ = true;
      } else if (code == clearCode) {
        LZWDecodeClear();
      } else {
        count += LZWDecodeCopyString(code, data + count);
      }
    }
    if (over_) BitReaderGiveBack(bits_);
    return count;
  }

  void LZWDecodeClear() {
    next_ = firstCode;
    width_ = shortest;
    previous_ = -1;
  }

  size_t LZWDecodeCopyString(int code, uint8_t* data) {
    if (previous_ >= 0) {
      /* The new entry is the previous code's string plus the first byte of the string of `code`. If `code`
       * is the entry being added, that byte is the first of the previous string. */
      LZWDecodeAddEntry(code == next_ ? entries_[previous_].first : entries_[code].first);
    }
    previous_ = code;
    size_t length = entries_[code].length;
    for (uint8_t* out = data + length; out > data; code = entries_[code].prefix) *--out = entries_[code].last;
    return length;
  }

  void LZWDecodeAddEntry(uint8_t byte) {
    if (next_ >= tableSize) return;
    const Entry& prefix = entries_[previous_];
    entries_[next_] = {static_cast<uint16_t>(previous_), static_cast<uint16_t>(prefix.length + 1),
                       prefix.first, byte};
    ++next_;
    if (next_ + early_ >= 1 << width_ && width_ < widest) ++width_;
  }

  BitReader bits_;
  int early_;
  int width_ = shortest;
  int next_ = firstCode; /* the code that the table gets next */
  int previous_ = -1;
  bool over_ = false;
  Entry entries_[tableSize];
};

class LZWEncoder final : public EncodeFilter {
 public:
  LZWEncoder(IOStm target, bool finishTarget, bool earlyChange)
      : EncodeFilter(std::move(target), finishTarget), bits_(*this->target), early_(earlyChange) {}

 private:
  static constexpr size_t slots = 8192;
  /* One code stays unused: some decoders accept none but Clear once their table is full. */
  static constexpr int lastCode = tableSize - 2;

  size_t Encode(const uint8_t* data, size_t count) override {
    if (count > 0 && next_ == 0) LZWEncodeClearTable();
    LZWEncodeBuffer(data, count);
    return count;
  }

  void LZWEncodeBuffer(const uint8_t* data, size_t count) {
    for (const uint8_t* end = data + count; data < end; ++data) {
      if (prefix_ < 0) {
        prefix_ = *data;
        continue;
      }
      const uint32_t string = static_cast<uint32_t>(prefix_) << 8 | *data;
      const size_t slot = LZWEncodeHashFind(string);
      if (codes_[slot]) {
        prefix_ = codes_[slot];
        continue;
      }
      putPrefix();
      prefix_ = *data;
      if (next_ <= lastCode) {
        strings_[slot] = string;
        codes_[slot] = static_cast<uint16_t>(next_++);
      } else { /* the table is full: the byte gets a code of its own */
        putPrefix();
        LZWEncodeClearTable();
      }
    }
  }

  void EncodeEnd(const uint8_t*, size_t) override {
    if (prefix_ >= 0) putPrefix();
    BitWriterPutBits(bits_, endCode, width_);
    BitWriterFlush(bits_);
  }

  /* Writes the code of the current prefix, and widens the following codes if `next_` needs more bits. */
  void putPrefix() {
    BitWriterPutBits(bits_, static_cast<uint32_t>(prefix_), width_);
    if (next_ + early_ >= 1 << width_ && width_ < widest) ++width_;
  }

  /* Writes the Clear code, and starts again with an empty table. */
  void LZWEncodeClearTable() {
    BitWriterPutBits(bits_, clearCode, width_);
    std::fill_n(codes_, slots, uint16_t{0});
    next_ = firstCode;
    width_ = shortest;
    prefix_ = -1;
  }

  /* Returns the hash slot that holds `string`, or the free slot where it belongs. */
  size_t LZWEncodeHashFind(uint32_t string) const {
    size_t slot = (string * 2654435761u) >> 19;
    while (codes_[slot] && strings_[slot] != string) slot = (slot + 1) % slots;
    return slot;
  }

  BitWriter bits_;
  int early_;
  int width_ = shortest;
  int next_ = 0;            /* the next free code; 0 until the first Clear code is written */
  int prefix_ = -1;         /* the code of the string matched so far; -1 before its first byte */
  uint32_t strings_[slots]; /* hash keys: the prefix's code << 8 | the last byte */
  uint16_t codes_[slots];   /* the code of each key; 0 marks a free slot */
};

}  // namespace

IOStm LZWDecodeFilterNew(IOStm source, const LZWParams& params) {
  return PredictorNew(makeStream<LZWDecoder>(std::move(source), params.earlyChange), params.predictor);
}

IOStm LZWEncodeFilterNew(IOStm target, bool finishTarget, const LZWParams& params) {
  params.predictor.check(); /* first, since releasing an encoder writes to its target */
  return PredictorNew(makeStream<LZWEncoder>(std::move(target), finishTarget, params.earlyChange),
                      params.predictor);
}

}  // namespace tovk
