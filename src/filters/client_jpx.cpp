/* The JPX filters for plug-ins: converts between their records and those of the codec. */
#include <algorithm>
#include <iterator>

#include "filters/client_filters.h"
#include "filters/client_records.h"
#include "filters/image_filters.h"
#include "platform/jpx/encoder.h"
#include "support/checked.h"

namespace tovk {
namespace {

// About 39.37. The codec's header holds resolutions per metre, the decoding record per inch.
constexpr double inchesPerMetre = 1 / 0.0254;

/* ---- Decoding ---- */

void* clientCopy(const std::vector<uint8_t>& data) {
  // Asks for at least one byte, so that an empty block does not become a request for zero bytes.
  return std::memcpy(BXmallocOrRaise(std::max<size_t>(data.size(), 1)), data.data(), data.size());
}

// Lays out the table column by column: all entries of the first, then all of the second. When the
// first column is deeper than 8 bits, each value takes two bytes, high byte first, so 0x0123
// becomes 01 23. The palette must have at least one column.
std::vector<uint8_t> paletteBytes(const jpx::Palette& palette) {
  const bool pairs = palette.depths[0] > 8;
  std::vector<uint8_t> bytes;
  for (const std::vector<uint16_t>& column : palette.columns)
    for (uint16_t value : column) {
      if (pairs) bytes.push_back(static_cast<uint8_t>(value >> 8));
      bytes.push_back(static_cast<uint8_t>(value));
    }
  return bytes;
}

// Fills in everything except the blocks that need memory, which addBlocks adds. `size` stays 0
// until writeRecord sets it.
JPXDecodeInfoRec describe(const jpx::Decoder& decoder, int bits) {
  const jpx::Header& header = decoder.header();
  const jpx::Box image = decoder.GetImageResolutionBoundingBox(decoder.GetMaxRes());
  JPXDecodeInfoRec info = {};
  info.width = static_cast<uint32_t>(image.width());
  info.height = static_cast<uint32_t>(image.height());
  if (header.resolution) {
    info.hasResolution = true;
    // From samples per metre to samples per inch: 11811 / 39.37 is about 300.
    info.resolutionX = static_cast<float>((*header.resolution)[0] / inchesPerMetre);
    info.resolutionY = static_cast<float>((*header.resolution)[1] / inchesPerMetre);
  }
  // With a palette, the channels are its columns, not the coded components: an indexed image with
  // one component and three columns has 3.
  info.channels = static_cast<uint32_t>(header.palette ? header.palette->columns.size()
                                                       : decoder.colorComponents().size());
  info.colorTransform = decoder.mixesComponents();
  info.sampleBits = static_cast<uint8_t>(bits);
  if (const jpx::ColorSpec* color = header.bestColor()) {
    // 1 stands for an enumerated color space, 2 for an ICC profile, and 0 for a color
    // specification with neither. It also stays 0 when the header has no color specification.
    info.colorMethod = color->method == jpx::ColorMethod::enumerated ? 1 : color->icc.empty() ? 0 : 2;
    info.enumColorSpace = static_cast<uint8_t>(color->space);
  }
  info.hasOpacity = decoder.GetGlobalTransparencyChannelNum().has_value();
  info.opacityPremultiplied = decoder.premultiplied();
  info.filled = 1;
  return info;
}

/* Gives the client copies of the ICC profile and the palette, if its record has fields for them. */
void addBlocks(const jpx::Header& header, const JPXDecodeInfoRec& given, JPXDecodeInfoRec& info) {
  // Holds the profile until the palette is copied too, since that copy can raise and the profile
  // would then leak.
  Owned<void> profile;
  // Copies only if the client's record is long enough for the pointer. writeRecord would cut the
  // pointer off a shorter one, and nobody could free the block. Method 2 also implies that
  // bestColor() is not null, which the next line relies on.
  if (info.colorMethod == 2 && TOVK_HAS_FIELD(&given, iccData)) {
    const std::vector<uint8_t>& icc = header.bestColor()->icc;
    profile.reset(clientCopy(icc));
    info.iccSize = static_cast<uint32_t>(icc.size());
  }
  if (header.palette && TOVK_HAS_FIELD(&given, paletteTable)) {
    info.paletteEntries = static_cast<uint32_t>(header.palette->entries);
    info.paletteTable = clientCopy(paletteBytes(*header.palette));
  }
  // Nothing after this can raise, so ownership can pass to the record.
  info.iccData = profile.release();
}

/* ---- Encoding ---- */

jpx::ColorSpec colorSpecOf(const JPXColorSpecRec& given) {
  jpx::ColorSpec spec;
  // Methods: 1 is an enumerated color space, 2 an ICC profile, and 3 a vendor's method, for which
  // only the method itself is taken over.
  require(given.method >= 1 && given.method <= 3);
  if (given.method == 3) spec.method = jpx::ColorMethod::vendor;
  if (given.method == 2) {
    require(given.iccData && given.iccSize > 0);
    spec.method = jpx::ColorMethod::anyIcc;
    const auto* profile = static_cast<const uint8_t*>(given.iccData);
    // Copies the profile, so the specification does not depend on the client's memory.
    spec.icc.assign(profile, profile + given.iccSize);
  }
  if (given.method != 1) return spec;
  spec.space = given.enumColorSpace;
  // These two spaces alone carry further parameters: the ranges, and an illuminant in the last
  // place.
  if (spec.space == jpx::labSpace || spec.space == jpx::jabSpace) {
    spec.lab.emplace();
    std::copy(std::begin(given.labRange), std::end(given.labRange), spec.lab->begin());
    // The index is checked before it selects from the table; without a standard illuminant it is
    // not used and may hold anything.
    require(!given.standardIlluminant || given.illuminantIndex < std::size(jpx::illuminants));
    // The illuminant is either a standard one from the table or a color temperature, which
    // temperatureMark tells apart from it.
    spec.lab->back() = given.standardIlluminant ? jpx::illuminants[given.illuminantIndex]
                                                : jpx::temperatureMark | given.temperature;
  }
  return spec;
}

std::vector<jpx::ColorSpec> colorSpecsOf(const JPXEncodeRec& given) {
  require(given.colorSpecs && given.colorSpecCount > 0 && given.colorSpecCount < 100);
  std::vector<jpx::ColorSpec> specs;
  for (uint32_t i = 0; i < given.colorSpecCount; ++i) specs.push_back(colorSpecOf(given.colorSpecs[i]));
  // With a palette, the colors describe its columns, so their number counts here rather than that
  // of the coded components.
  jpx::completeColors(specs, static_cast<int>(given.palette ? given.palette->columns : given.colors));
  return specs;
}

jpx::Palette paletteOf(const JPXEncodePaletteRec& given) {
  require(given.entries > 0 && given.entries <= 1024 && given.columns > 0);
  // The client's record has a fixed number of table pointers, and the loop below must not run past
  // them.
  require(static_cast<size_t>(given.columns) <= std::size(given.tables));
  jpx::Palette palette;
  palette.entries = given.entries;
  // The record holds depths less one, so 15 means 16 bits. The first column decides for all:
  // either each table has two bytes per entry, high byte first (12 34 is 0x1234), or one. A first
  // depth from 8 to 14 is therefore refused below.
  const bool pairs = given.depths[0] == 15;
  for (int32_t c = 0; c < given.columns; ++c) {
    const uint8_t* table = given.tables[c];
    require(table && given.depths[c] < (pairs ? 16 : 8));
    palette.depths.push_back(static_cast<int>(given.depths[c]) + 1);
    std::vector<uint16_t>& column = palette.columns.emplace_back();
    for (int32_t i = 0; i < given.entries; ++i)
      column.push_back(pairs ? static_cast<uint16_t>(table[2 * i] << 8 | table[2 * i + 1]) : table[i]);
  }
  return palette;
}

jpx::EncoderOptions optionsOf(const JPXEncodeRec& given) {
  jpx::EncoderOptions options;
  // Dimensions, components and bits must fit exactly, or checkedCast raises. The tile size,
  // quality and smallest size below are clamped to the range of int instead.
  options.width = checkedCast<int>(given.width);
  options.height = checkedCast<int>(given.height);
  options.components = checkedCast<int>(given.colors);
  options.bits = checkedCast<int>(given.bitsPerComponent);
  options.tileWidth = saturate<int>(given.tileWidth);
  options.tileHeight = saturate<int>(given.tileHeight);
  // A quality of 0 keeps the default of EncoderOptions.
  if (given.quality) options.quality = saturate<int>(given.quality);
  options.bitsPerPixel = given.rateValue;
  options.lossless = given.encodeLosslessly != 0;
  options.mixesComponents = given.colorTransform != 0;
  options.smallestSize = saturate<int>(given.resProgressionSize);
  options.header.colors = colorSpecsOf(given);
  if (given.palette) options.header.palette = paletteOf(*given.palette);
  // Unit 1 is per inch and 2 per centimetre: 300 per inch becomes about 11811 per metre, and 118
  // per centimetre becomes 11800. With other units no resolution is written.
  if (given.resolutionUnit == 1 || given.resolutionUnit == 2) {
    const double unitsPerMetre = given.resolutionUnit == 1 ? inchesPerMetre : 100;
    options.header.resolution = {given.resolutionX * unitsPerMetre, given.resolutionY * unitsPerMetre};
  }
  return options;
}

}  // namespace

BXStm JPXDecodeStmOpen(BXStm source, uint16_t close, const JPXDecodeRec* given, JPXDecodeInfoRec* info) {
  // The record is optional here: null acts like a record of zeros, whose length of 0 means to read
  // to the end. A record with an invalid size still fails.
  const auto params = given ? readRecord(given) : JPXDecodeRec{};
  if (!params || (info && !hasSoundSize(info))) return nullptr;
  return openOver(source, close, [&](IOStm stream) {
    JPXDecodeInfo found;
    IOStm filter = JPEG2000DecodeFilterNew(std::move(stream), params->length ? params->length : toTheEnd,
                                           info ? &found : nullptr);
    if (info) {
      // Builds the answer in a local record, as addBlocks can still raise. The client's record is
      // written last, and stays untouched on failure.
      JPXDecodeInfoRec filled = describe(*found.decoder, found.bits);
      addBlocks(found.decoder->header(), *info, filled);
      writeRecord(info, filled);
    }
    return filter;
  });
}

BXStm JPXEncodeStmOpen(BXStm target, uint16_t close, const JPXEncodeRec* given) {
  // Unlike in decoding, the record is required, and readRecord answers null with an empty result.
  const auto params = readRecord(given);
  if (!params) return nullptr;
  return openOver(target, close, [&](IOStm stream) {
    // optionsOf runs inside the callback, so that a refused record gives null, and the stream
    // stays the client's.
    return JPEG2000EncodeFilterNew(std::move(stream), close, optionsOf(*params));
  });
}

}  // namespace tovk
