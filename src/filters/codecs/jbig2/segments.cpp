/* Segment headers (ITU-T T.88, 7.2) and where segments end. */
#include <algorithm>
#include <array>

#include "filters/codecs/jbig2/decoder.h"

namespace tovk {
namespace {

constexpr uint32_t unknownLength = 0xFFFFFFFF;

bool isKnown(uint8_t type) {
  constexpr uint8_t known[] = {0,  4,  6,  7,  16, 20, 22, 23, 36, 38, 39,
                               40, 42, 43, 48, 49, 50, 51, 52, 53, 62};
  return std::ranges::binary_search(known, type);
}

/* Skips the file header, if there is one. Only sequential files with one page are accepted. */
void skipFileHeader(JBIG2ByteReader& in) {
  constexpr std::array<uint8_t, 8> identification = {0x97, 0x4A, 0x42, 0x32, 0x0D, 0x0A, 0x1A, 0x0A};
  std::span<const uint8_t> start = in.rest();
  if (start.size() < 5 || !std::equal(start.begin(), start.begin() + 5, identification.begin())) return;
  require(start.size() >= 8 && std::equal(identification.begin(), identification.end(), start.begin()),
          JBIG2Error::badFileHeader);
  in.block(identification.size());
  uint32_t flags = in.number(1);
  require(flags & 1, JBIG2Error::damaged);
  if (!(flags & 2)) require(in.number(4) == 1, JBIG2Error::damaged);
}

uint32_t referenceCount(JBIG2ByteReader& in) {
  uint32_t count = in.bits(3);
  uint32_t rest = in.bits(5);
  if (count <= 4) return count;
  require(count == 7, JBIG2Error::badReferenceCount);
  count = rest << 24 | in.number(3);
  in.block((size_t{count} + 8) / 8);
  return count;
}

/* Finds the data length of a generic region of unknown length: the data runs to an end marker and the
 * 4-byte row count after it. */
size_t JBIG2FindGenericRegionEnd(std::span<const uint8_t> data) {
  constexpr size_t flagsAt = 17;
  require(data.size() > flagsAt, JBIG2Error::damaged);
  const bool mmr = data[flagsAt] & 1;
  const uint8_t pattern = data[flagsAt] >> 1 & 3;
  const std::array<uint8_t, 2> mark = mmr ? std::array<uint8_t, 2>{0, 0} : std::array<uint8_t, 2>{0xFF, 0xAC};
  size_t start = flagsAt + 1 + (mmr ? 0 : 2 * JBIG2AdaptivePixels(pattern));
  require(start <= data.size(), JBIG2Error::damaged);
  auto found =
      std::search(data.begin() + static_cast<ptrdiff_t>(start), data.end(), mark.begin(), mark.end());
  return static_cast<size_t>(found - data.begin()) + mark.size() + 4;
}

/* Reads a segment's header and skips its data. Sets `cut` if the input ends inside the data. */
JBIG2Segment JBIG2ReadSegmentHeader(JBIG2Budget& budget, JBIG2ByteReader& in, bool& cut) {
  JBIG2Segment segment;
  segment.number = in.number(4);
  uint32_t flags = in.number(1);
  segment.type = flags & 0x3F;
  require(isKnown(segment.type), JBIG2Error::unknownType);
  uint32_t count = referenceCount(in);
  const int size = segment.number <= 256 ? 1 : segment.number <= 65536 ? 2 : 4;
  require(count <= in.rest().size() / static_cast<size_t>(size), JBIG2Error::damaged);
  /* Twice the size of a segment, since a growing list has spare room. */
  budget.spendBytes(2 * sizeof segment + count * (sizeof(uint32_t) + sizeof(JBIG2Segment*)));
  for (; count > 0; --count) segment.references.push_back(in.number(size));
  segment.page = in.number(flags & 0x40 ? 4 : 1);
  uint32_t length = in.number(4);
  std::span<const uint8_t> rest = in.rest();
  size_t known = length;
  if (length == unknownLength) {
    require(segment.type == JBIG2Segment::genericRegion + 2, JBIG2Error::lengthMissing);
    known = JBIG2FindGenericRegionEnd(rest);
    if (known <= rest.size()) segment.rows = JBIG2ByteReader(rest.subspan(known - 4, 4)).number(4);
  }
  segment.data = in.block(std::min(known, rest.size()));
  cut = known > rest.size();
  return segment;
}

}  // namespace

JBIG2Segments JBIG2DecoderParse(std::span<const uint8_t> data) {
  JBIG2Segments segments;
  try {
    JBIG2ByteReader in(data);
    JBIG2Budget budget;
    skipFileHeader(in);
    while (!in.rest().empty()) {
      bool cut = false;
      segments.list.push_back(JBIG2ReadSegmentHeader(budget, in, cut));
      require(!cut, JBIG2Error::damaged);
    }
  } catch (JBIG2Error error) {
    segments.error = error;
  }
  return segments;
}

}  // namespace tovk
