/* Decodes the rows of a fax image, in one and two dimensions and in uncompressed mode. ccitt.h explains the
 * coding. */
#include <algorithm>
#include <bit>

#include "filters/codecs/ccitt.h"
#include "filters/codecs/ccitt_codes.h"
#include "support/errors.h"
#include "support/limits.h"

namespace tovk {

using namespace ccitt;

namespace {

constexpr Lookup<13> runLookups[] = {Lookup<13>(whiteRuns), Lookup<13>(blackRuns)};
constexpr Lookup<7> modeLookup(modes);

/* The extension code that enters uncompressed mode, and its length in bits in one- and two-dimensional
 * rows. */
constexpr uint32_t uncompressedCode = 0b1111;
constexpr int uncompressedLength[] = {12, 10};

void setBits(uint8_t* row, uint32_t from, uint32_t to) {
  if (from >= to) return;
  uint8_t first = static_cast<uint8_t>(0xFF >> (from % 8)), last = static_cast<uint8_t>(0xFF00 >> (to % 8));
  if (from / 8 == to / 8) {
    row[from / 8] |= first & last;
    return;
  }
  row[from / 8] |= first;
  std::fill(row + from / 8 + 1, row + to / 8, uint8_t{0xFF});
  if (to % 8) row[to / 8] |= last;
}

}  // namespace

void CCITTFaxParams::check() const {
  require(columns >= 1 && columns <= limits::faxColumns, err::outOfRange);
}

CCITTChanges CCITTSetup(const CCITTFaxParams& format) {
  format.check();
  return CCITTChanges(4, format.columns);
}

CCITTDecoder::CCITTDecoder(const CCITTFaxParams& format, BXStmRec& source)
    : format_(format), in_(source), reference_(CCITTSetup(format)) {}

CCITTDecoder::Result CCITTDecoder::decodeRow(uint8_t* row) {
  if (ended_) return Result::end;
  bool allRows = format_.rows > 0 && rows_ >= format_.rows;
  if (allRows && !format_.endOfBlock) return Result::end;
  if (format_.byteAlign && !format_.endOfLine) in_.alignToByte();
  Start start = CCITTRowStart();
  if (start == Start::row && decodeCodes()) {
    damagedInARow_ = 0;
    CCITTRowDone(row);
  } else if (start == Start::end || allRows) { /* invalid data after the last row is no error */
    ended_ = true;
    return Result::end;
  } else if (!replaceRow(row)) {
    return Result::damaged;
  }
  ++rows_;
  return Result::row;
}

/* ---- Between rows ---- */

/* Skips past the next EOL. */
CCITTDecoder::Start CCITTDecoder::CCITTFindEOL() {
  uncompressed_ = false;
  for (int zeros = 0; !in_.atEnd(); ++zeros) {
    if (!in_.take(1)) continue;
    if (zeros >= eolLength - 1) return Start::row;
    zeros = -1;
  }
  return CCITTIsEndOfBlock(0, true) ? Start::end : Start::damaged;
}

CCITTDecoder::Start CCITTDecoder::CCITTRowStart() {
  if (damagedInARow_ > 0 || (format_.endOfLine && rows_ == 0)) {
    /* Resynchronize at the next EOL. After a damaged row, a two-dimensional row (tag bit 0) counts as
     * damaged too, since it is coded relative to the damaged one. */
    if (Start found = CCITTFindEOL(); found != Start::row) return damagedInARow_ > 0 ? Start::end : found;
    if (damagedInARow_ > 0 && format_.k > 0 && in_.peek(1) == 0) return Start::damaged;
  } else if (in_.peek(eolLength - 1) != 0) {
    return format_.endOfLine ? Start::damaged : Start::row;
  } else if (Start found = CCITTFindEOL(); found != Start::row) {
    return found;
  }
  /* Several EOLs in a row (RTC) end the data. Each has a tag bit of 1 in mixed coding. */
  int tag = format_.k > 0 ? 1 : 0;
  uint32_t another = tag ? 1u << (eolLength + 1) | eolCode << 1 | 1 : eolCode;
  int eols = 1;
  while (in_.peek(eolLength + 2 * tag) == another) {
    in_.drop(eolLength + tag);
    if (!CCITTIsEndOfBlock(++eols, false)) continue;
    in_.drop(tag);
    return Start::end;
  }
  if (eols == 1) return Start::row;
  return CCITTIsEndOfBlock(eols, true) ? Start::end : Start::damaged;
}

/* Whether `eols` consecutive EOL codes end the data. `last` means that no further EOL follows them. If
 * damaged rows are allowed, so is a shortened or missing end mark. */
bool CCITTDecoder::CCITTIsEndOfBlock(int eols, bool last) {
  if (format_.k < 0 ? eols >= 2 : eols >= 6) return true;
  if (format_.k >= 0 && eols >= 3 && last && format_.damagedRowsAllowed > 0) return true;
  return in_.atEnd() && (!format_.endOfBlock || format_.damagedRowsAllowed > 0);
}

/* Replaces a damaged row, which is possible only when the data has EOLs. The first damaged row repeats the
 * last good row; directly following ones are white. */
bool CCITTDecoder::replaceRow(uint8_t* row) {
  ++damagedInARow_;
  if (++damagedRows_ > format_.damagedRowsAllowed || format_.k < 0 || !format_.endOfLine) {
    ended_ = true;
    return false;
  }
  CCITTChanges kept = reference_;
  changes_.clear();
  if (damagedInARow_ == 1) changes_ = kept;
  CCITTRowDone(row);
  reference_ = std::move(kept);
  return true;
}

void CCITTDecoder::finishBlock() {
  if (in_.peek(2 * eolLength) == (eolCode << eolLength | eolCode)) in_.drop(2 * eolLength);
  in_.alignToByte();
  BitReaderGiveBack(in_);
}

/* ---- Rows ---- */

/* Writes the decoded row into `row` as bits, and makes it the reference line for the next row. */
void CCITTDecoder::CCITTRowDone(uint8_t* row) {
  changes_.insert(changes_.end(), 4, format_.columns);
  std::fill_n(row, format_.rowBytes(), uint8_t{0});
  bool ones = !format_.blackIs1;
  uint32_t from = 0;
  for (uint32_t to : changes_) {
    if (ones) setBits(row, from, to);
    ones = !ones;
    from = to;
    if (to == format_.columns) break;
  }
  std::swap(reference_, changes_);
}

bool CCITTDecoder::decodeCodes() {
  bool twoDimensional = format_.k < 0 || (format_.k > 0 && in_.take(1) == 0);
  changes_.clear();
  position_ = 0;
  black_ = false;
  return twoDimensional ? CCITTDecode2DRow() : CCITTDecode1DRow();
}

/* Extends the decoded row with one color up to column `to`. Returns false when `to` lies before the
 * current position or beyond the row. */
bool CCITTDecoder::extend(int64_t to, bool black) {
  if (to < position_ || to > format_.columns) return false;
  if (to == position_) return true;
  if ((changes_.size() & 1) != black) changes_.push_back(position_);
  position_ = static_cast<uint32_t>(to);
  return true;
}

/* Decodes the length of the next run. Returns -1 for an invalid code, or a run longer than a row. */
int64_t CCITTDecoder::run(bool black) {
  int64_t length = 0;
  for (;;) {
    auto [value, bits] = runLookups[black].entries[in_.peek(13)];
    if (bits == 0) return -1;
    in_.drop(bits);
    length += runLength(value);
    if (length > format_.columns) return -1;
    if (value < 64) return length;
  }
}

bool CCITTDecoder::CCITTDecode1DRow() {
  while (position_ < format_.columns) {
    if (uncompressed_ || startUncompressed(uncompressedLength[0])) {
      if (!CCITTDecodeUncompressed()) return false;
      continue;
    }
    int64_t length = run(black_);
    if (length < 0 || !extend(position_ + length, black_)) return false;
    black_ = !black_;
  }
  return !in_.pastEnd();
}

bool CCITTDecoder::CCITTDecode2DRow() {
  /* Index of b1 (ITU-T T.4): the reference line's first change to the opposite color that lies right of
   * the current column. */
  size_t above = 0;
  while (position_ < format_.columns) {
    if (uncompressed_ || startUncompressed(uncompressedLength[1])) {
      if (!CCITTDecodeUncompressed()) return false;
      above = 0;
      continue;
    }
    if ((above & 1) != black_) above += above > 0 ? -1 : 1;
    bool atStart = position_ == 0 && !black_;
    while (reference_[above] <= position_ && reference_[above] < format_.columns && !atStart) above += 2;

    auto [mode, bits] = modeLookup.entries[in_.peek(7)];
    if (bits == 0) return false;
    in_.drop(bits);
    if (mode == pass) {
      if (!extend(reference_[above + 1], black_)) return false;
    } else if (mode == horizontal) {
      for (bool black : {black_, !black_}) {
        int64_t length = run(black);
        if (length < 0 || !extend(position_ + length, black)) return false;
      }
    } else {
      int64_t change = int64_t{reference_[above]} + mode - vertical0;
      if ((change == position_ && !atStart) || !extend(change, black_)) return false;
      black_ = !black_;
    }
  }
  return !in_.pastEnd();
}

/* ---- Uncompressed mode ---- */

bool CCITTDecoder::startUncompressed(int codeLength) {
  if (!format_.uncompressed || in_.peek(codeLength) != uncompressedCode) return false;
  in_.drop(codeLength);
  return uncompressed_ = true;
}

/* Decodes one code of uncompressed mode: up to four white pixels and a black one; or five white pixels; or
 * an exit code, with up to four white pixels and the color of the next run. */
bool CCITTDecoder::CCITTDecodeUncompressed() {
  int zeros = std::countl_zero(in_.peek(12) << 20 | 1u << 19);
  if (zeros > 10) return false;
  if (zeros < 5) {
    in_.drop(zeros + 1);
    return extend(position_ + int64_t{zeros}, false) && extend(position_ + int64_t{1}, true);
  }
  in_.drop(zeros + 1);
  if (zeros == 5) return extend(position_ + int64_t{5}, false);
  uncompressed_ = false;
  black_ = in_.take(1);
  return extend(position_ + int64_t{zeros - 6}, false);
}

}  // namespace tovk
