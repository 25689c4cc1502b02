#include "filters/codecs/dct/scans.h"

#include <span>

namespace tovk {
namespace {

/* One band of coefficients (Ss, Se, Ah, Al), sent as one scan per component. `orders` holds the order of
 * these scans for images of one, of two or three, and of four components: a digit is a component's index,
 * and a star sets `completesStep` on the scan before it. */
struct Band {
  uint8_t first, last, high, low;
  const char* orders[3];
  /* The number of the AC Huffman table: for an image of one component, for components 0 and 3, and for
   * components 1 and 2. */
  uint8_t acTables[3] = {};
};

/* In a string of Band::orders, "+" stands for one interleaved scan of all components, which is how DC
 * coefficients are sent. */
constexpr const char* together = "+";
constexpr const char* togetherCompletes = "+*";

constexpr Band byBand[] = {
    {0, 0, 0, 0, {togetherCompletes, together, together}},
    {1, 5, 0, 0, {"0*", "12*0*", "12*03*"}},
    {6, 63, 0, 0, {"0*", "120*", "1203*"}, {1, 1, 2}},
};
constexpr Band byOneBit[] = {
    {0, 0, 0, 0, {together, together, together}},
    {1, 5, 0, 1, {"0*", "120*", "1203*"}},
    {6, 63, 0, 1, {"0*", "120*", "1203*"}, {1, 1, 2}},
    {1, 63, 1, 0, {"0*", "120*", "1203*"}, {2, 3, 3}},
};
constexpr Band byTwoBits[] = {
    {0, 0, 0, 1, {together, together, together}},
    {1, 5, 0, 2, {"0*", "012*", "0312*"}},
    {6, 63, 0, 2, {"0*", "120*", "1203*"}, {1, 1, 2}},
    {1, 63, 2, 1, {"0", "012", "0312"}, {2, 3, 3}},
    {0, 0, 1, 0, {togetherCompletes, togetherCompletes, togetherCompletes}},
    {1, 63, 1, 0, {"0*", "012*", "0312*"}, {2, 3, 3}},
};
constexpr Band byFourBands[] = {
    {0, 0, 0, 0, {together, together, together}},       {1, 2, 0, 0, {"0*", "120*", "1203*"}},
    {3, 5, 0, 0, {"0*", "120*", "1203*"}, {1, 1, 1}},   {6, 14, 0, 0, {"0*", "120*", "1203*"}, {2, 2, 2}},
    {15, 63, 0, 0, {"0*", "120*", "1203*"}, {3, 3, 3}},
};
constexpr std::span<const Band> progressions[] = {byBand, byOneBit, byTwoBits, byFourBands};

/* The most blocks in one MCU that ITU-T T.81 allows. */
constexpr uint32_t mostBlocks = 10;

Vector<DCTScan> sequentialScans(const DCTFrame& frame) {
  uint32_t blocks = 0;
  for (const DCTComponent& component : frame.components) blocks += uint32_t{component.h} * component.v;
  Vector<DCTScan> scans(blocks > mostBlocks ? frame.components.size() : 1);
  for (size_t i = 0; i < frame.components.size(); ++i)
    scans[i % scans.size()].components.push_back(static_cast<uint8_t>(i));
  return scans;
}

}  // namespace

Vector<DCTScan> DCTScansOf(const DCTFrame& frame, int progression) {
  if (progression == 0) return sequentialScans(frame);
  const size_t count = frame.components.size();
  Vector<DCTScan> scans;
  for (const Band& band : progressions[progression - 1])
    for (const char* next = band.orders[count == 1 ? 0 : count == 4 ? 2 : 1]; *next; ++next) {
      if (*next == '*') {
        scans.back().completesStep = true;
        continue;
      }
      DCTScan scan{{}, band.first, band.last, band.high, band.low};
      if (*next == '+') {
        for (const DCTScan& whole : sequentialScans(frame)) {
          scan.components = whole.components;
          scans.push_back(scan);
        }
      } else if (const int component = *next - '0'; component < static_cast<int>(count)) {
        scan.components.push_back(static_cast<uint8_t>(component));
        scan.acTable = band.acTables[count == 1 ? 0 : component == 0 || component == 3 ? 1 : 2];
        scans.push_back(std::move(scan));
      }
    }
  return scans;
}

}  // namespace tovk
