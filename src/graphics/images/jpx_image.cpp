#include "graphics/images/jpx_image.h"

#include <bit>

#include "frame/bindings/umv.h"
#include "graphics/color/profiles.h"
#include "objects/images/error_codes.h"
#include "objects/streams/stream.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

constexpr int mostIndexedEntries = 256;

/* An enumerated color space of the JPEG 2000 file format, and the color engine's codes for it. */
struct EnumeratedSpace {
  uint32_t number;
  int channels;
  uint32_t profileCode; /* the built-in profile for samples of up to 8 bits; 0 for none */
  uint32_t spaceCode;   /* the color space for samples of more than 8 bits; 0 for none */
  bool isYCC = false;
};

constexpr EnumeratedSpace enumeratedSpaces[] = {
    {jpx::cmykSpace, 4, 0, 0},
    {jpx::labSpace, 3, 0, 0},
    {jpx::sRgbSpace, 3, fourCharacters("sRGB"), fourCharacters("sRGB")},
    {jpx::graySpace, 1, fourCharacters("sGra"), fourCharacters("sGry")},
    {jpx::sYccSpace, 3, fourCharacters("sYC8"), fourCharacters("sYCC"), true},
    {jpx::esRgbSpace, 3, fourCharacters("esRG"), fourCharacters("esRG")},
    {jpx::rommRgbSpace, 3, fourCharacters("rRGB"), fourCharacters("rRGB")},
    {jpx::esYccSpace, 3, fourCharacters("esY8"), fourCharacters("esYC"), true}};

const EnumeratedSpace* enumeratedSpaceOf(const jpx::ColorSpec* spec) {
  if (!spec || spec->method != jpx::ColorMethod::enumerated) return nullptr;
  const auto* found = std::ranges::find(enumeratedSpaces, spec->space, &EnumeratedSpace::number);
  return found == std::end(enumeratedSpaces) ? nullptr : found;
}

/* Returns the bit depth of each component that the stream delivers. */
std::vector<int> JP2KImageDataGetComponentDepths(JPXDecodeStream& image) {
  std::vector<int> depths;
  for (const int component : image.format().components) depths.push_back(image.decoder().depths()[component]);
  return depths;
}

bool JP2KImageDataHasPalette(JPXDecodeStream& image) { return image.decoder().PalettePresent(); }
const jpx::Palette& paletteOf(JPXDecodeStream& image) { return *image.decoder().header().palette; }

/* Returns the bit depth of each color channel: those of the palette's columns, if there is a palette. */
std::vector<int> channelDepths(JPXDecodeStream& image) {
  return JP2KImageDataHasPalette(image) ? paletteOf(image).depths : JP2KImageDataGetComponentDepths(image);
}

/* Returns how many channels the color specification is for; 0 for one that cannot be used. */
int channelsOf(const jpx::ColorSpec& spec) {
  if (spec.method == jpx::ColorMethod::enumerated) {
    const EnumeratedSpace* space = enumeratedSpaceOf(&spec);
    return space ? space->channels : 0;
  }
  const CQELColorProfile profile = spec.icc.empty() ? CQELColorProfile() : profileFromData(spec.icc);
  return profile ? color::channels(profile->space()) : 0;
}

/* Returns the best color specification that can be used for the image; null when there is none. One channel
 * more than it needs is taken to be opacity. */
const jpx::ColorSpec* JP2KImageDataReadColorSpecs(JPXDecodeStream& image) {
  return image.decoder().header().bestColor([&](const jpx::ColorSpec& spec) {
    const int needed = channelsOf(spec), surplus = JP2KImageGetChannels(image) - needed;
    return needed > 0 && (surplus == 0 || surplus == 1);
  });
}

/* Keeps only the first `count` channels. Some writers add an opacity channel without declaring it; it
 * comes last. */
void keepChannels(JPXDecodeStream& image, int count) {
  require(JP2KImageGetChannels(image) >= count, err::badColorSpace);
  if (!JP2KImageDataHasPalette(image)) image.format().components.resize(count);
}

CQELColorProfile labProfileOf(JPXDecodeStream& image, const jpx::ColorSpec& spec) {
  uint8_t depths[3];
  std::copy_n(channelDepths(image).begin(), 3, depths);
  /* Default Lab ranges and offsets, which the JPEG 2000 format prescribes when the file gives none. */
  const uint32_t middleOfA = 1u << (std::min<int>(depths[1], 31) - 1),
                 middleOfB = 1u << (std::min<int>(depths[2], 31) - 1);
  const std::array<uint32_t, 7> parameters = spec.lab.value_or(
      std::array<uint32_t, 7>{100, 0, 170, middleOfA, 200, middleOfB / 4 * 3, jpx::illuminants[0]});
  return engineResult<UMVProfile>(
      [&](UMVProfile** made) { return UMVProfileFromJPXLabParams(made, depths, parameters.data()); });
}

JPXColors colorsOfEnumerated(JPXDecodeStream& image, const jpx::ColorSpec& spec,
                             const CQELColorProfile& working) {
  const EnumeratedSpace* space = enumeratedSpaceOf(&spec);
  const bool deep = JP2KImageGetMaxBitDepth(image) > 8;
  JPXColors colors;
  if (space->number == jpx::labSpace && deep)
    colors.converter = std::make_shared<MetaImageConverter>(labProfileOf(image, spec), working);
  else if (space->number == jpx::labSpace)
    colors.converter = std::make_shared<LabImageConverter>(labProfileOf(image, spec), working);
  else if (deep && space->spaceCode)
    colors.converter = std::make_shared<MetaImageConverter>(space->spaceCode, space->channels, working);
  else if (deep)
    colors.converter = std::make_shared<NarrowingConverter>(space->channels);
  else if (space->isYCC)
    colors.converter = std::make_shared<YCCtoRGBConverter>(space->profileCode, working);
  else if (space->profileCode)
    colors.profile = profileFromCode(space->profileCode);
  return colors;
}

JPXColors colorsOfProfile(JPXDecodeStream& image, const CQELColorProfile& profile,
                          const CQELColorProfile& working) {
  if (JP2KImageGetMaxBitDepth(image) <= 8) return {.profile = profile};
  return {.converter = std::make_shared<MetaImageConverter>(profile, working)};
}

/* Returns `columns` columns of the palette from column `first` on, interleaved by entry, as 8-bit samples or
 * with `deep` as 16-bit samples. */
Vector<uint8_t> paletteSamples(const jpx::Palette& palette, size_t columns, bool deep, size_t first = 0) {
  require(palette.entries > 0, err::badColorSpace);
  Vector<uint8_t> samples;
  for (int entry = 0; entry < palette.entries; ++entry)
    for (size_t column = first; column < first + columns; ++column) {
      const uint32_t highest = (1u << std::min(palette.depths[column], 16)) - 1;
      const uint32_t value = std::min<uint32_t>(palette.columns[column][entry], highest) * 0xFFFF / highest;
      samples.push_back(static_cast<uint8_t>(value >> 8));
      if (deep) samples.push_back(static_cast<uint8_t>(value));
    }
  return samples;
}

/* Makes the lookup table for an image with a palette. Any converter is applied once to the palette, not to
 * every pixel. */
void applyPalette(JPXDecodeStream& image, size_t channels, JPXColors& colors) {
  const jpx::Palette& palette = paletteOf(image);
  const bool deep = colors.converter && colors.converter->inputPixelBytes > channels;
  Vector<uint8_t> table = paletteSamples(palette, channels, deep);
  if (const ImageDataConverterRef converter = std::exchange(colors.converter, nullptr)) {
    Vector<uint8_t> converted(converter->OutputSize(table.size()));
    converter->Convert(table.data(), converted.data(), palette.entries);
    table = std::move(converted);
  }
  if (palette.entries > mostIndexedEntries) {
    colors.converter = std::make_shared<LargePaletteConverter>(std::move(table), channels);
  } else {
    colors.palette = std::move(table);
    colors.paletteEntries = palette.entries;
    image.format().bits = std::min(image.format().bits, 8);
  }
}

/* Applies the palette, if there is one, and makes the stream deliver the depth that the converter takes. */
void finishColors(JPXDecodeStream& image, int channels, JPXColors& colors) {
  if (JP2KImageDataHasPalette(image)) applyPalette(image, channels, colors);
  if (colors.converter)
    image.format().bits =
        static_cast<int>(8 * colors.converter->inputPixelBytes / image.format().components.size());
}

/* Returns the number of color channels, without an opacity channel that comes last. */
int colorChannelsOf(JPXDecodeStream& image) {
  const jpx::ColorSpec* spec = JP2KImageDataReadColorSpecs(image);
  return spec ? channelsOf(*spec) : JP2KImageGetChannels(image);
}

/* Makes `image` deliver indexes, and returns the converter that looks up their opacity in the palette; null
 * when the palette has none. */
ImageDataConverterRef opacityFromPalette(JPXDecodeStream& image) {
  const std::vector<jpx::Channel>& channels = image.decoder().header().channels;
  const int columns = JP2KImageGetChannels(image);
  int opacity = channels.empty() && columns > colorChannelsOf(image) ? columns - 1 : columns;
  for (const jpx::Channel& channel : channels)
    if ((channel.type == jpx::Channel::opacity || channel.type == jpx::Channel::premultipliedOpacity) &&
        channel.association == 0)
      opacity = channel.number;
  if (opacity >= columns) return nullptr;
  image.format().bits = 16;
  return std::make_shared<LargePaletteConverter>(paletteSamples(paletteOf(image), 1, false, opacity), 1);
}

}  // namespace

BXAtom lastFilterOf(KelObj stream) {
  KelObj filter = entryOf(stream, isNull(entryOf(stream, atoms::F)) ? atoms::Filter : atoms::FFilter);
  if (isArray(filter)) filter = KelArrayGet(filter, lengthOf(filter) - 1);
  return isName(filter) ? KelNameValue(filter) : BXAtomNull;
}

JPXStream JP2KStreamOpenImage(KelObj stream) {
  if (lastFilterOf(stream) != atoms::JPXDecode) return nullptr;
  const IOStm decoded = KelStreamGetDataStm(stream, KelStmModeDecoded);
  const JPXStream image(dynamic_cast<JPXDecodeStream*>(decoded.get()));
  if (!image || unlessDamaged([&] { image->decoder(); })) return nullptr;
  const auto depth = static_cast<unsigned>(std::ranges::max(JP2KImageDataGetComponentDepths(*image)));
  image->format().bits = depth > 8 ? 16 : std::has_single_bit(depth) ? static_cast<int>(depth) : 8;
  return image;
}

int JP2KImageGetMaxBitDepth(JPXDecodeStream& image) { return std::ranges::max(channelDepths(image)); }
int JP2KImageGetChannels(JPXDecodeStream& image) { return static_cast<int>(channelDepths(image).size()); }

jpx::Box JP2KImageGetResBox(JPXDecodeStream& image) {
  return image.decoder().GetImageResolutionBoundingBox(image.level());
}

bool JP2KFilterSelectTransparency(JPXDecodeStream& image, ImageDataConverterRef& converter) {
  if (JP2KImageDataHasPalette(image)) {
    converter = opacityFromPalette(image);
    return converter != nullptr;
  }
  const jpx::Decoder& decoder = image.decoder();
  const int components = static_cast<int>(decoder.depths().size());
  std::optional<int> opacity = decoder.GetGlobalTransparencyChannelNum();
  if (!opacity && decoder.header().channels.empty() && components > std::ssize(image.format().components))
    opacity = components - 1;
  if (opacity) image.format() = {{*opacity}, 8, false};
  return opacity.has_value();
}

std::optional<JPXColors> ImageDataConverterCreate(JPXDecodeStream& image, const CQELColorProfile& working) {
  const jpx::ColorSpec* spec = JP2KImageDataReadColorSpecs(image);
  if (!spec) return std::nullopt;
  JPXColors colors = spec->method == jpx::ColorMethod::enumerated
                         ? colorsOfEnumerated(image, *spec, working)
                         : colorsOfProfile(image, profileFromData(spec->icc), working);
  finishColors(image, channelsOf(*spec), colors);
  return colors;
}

Resource<ColorSpace> workingColorSpace(int components) {
  require(components == 1 || components == 3 || components == 4, err::badColorSpace);
  return namedColorSpace(components == 1   ? atoms::__WorkingGray
                         : components == 3 ? atoms::__WorkingRGB
                                           : atoms::__WorkingCMYK);
}

JPXColorSetup SetupJPXColorSpace(JPXDecodeStream& image) {
  const int channels = colorChannelsOf(image);
  keepChannels(image, channels);
  Resource<ColorSpace> space = workingColorSpace(channels);
  std::optional<JPXColors> colors = ImageDataConverterCreate(image, space->space->profile);
  if (!colors) {
    /* Without a color specification, the PDF standard prescribes the device space. */
    space = deviceColorSpace(channels);
    return {space, fitJPXToColorSpace(image, *space)};
  }
  if (colors->profile) space = ColorSpaceFromProfile(colors->profile);
  require(static_cast<bool>(space), err::badColorSpace);
  if (colors->paletteEntries == 0) return {space, colors->converter};
  const CQELColorSpace indexed = QELNewIndexedColorSpace(
      space->space, std::vector<uint8_t>(colors->palette.begin(), colors->palette.end()),
      colors->paletteEntries, channels);
  require(static_cast<bool>(indexed), err::badColorSpace);
  return {makeResource<IndexedCS>(indexed, space), nullptr};
}

bool jpxSuitsColorSpace(JPXDecodeStream& image, const ColorSpace& space) {
  const int surplus = JP2KImageGetChannels(image) - space.components();
  return space.Family() == atoms::Indexed || surplus == 0 || surplus == 1;
}

ImageDataConverterRef fitJPXToColorSpace(JPXDecodeStream& image, const ColorSpace& space) {
  jpx::SampleFormat& format = image.format();
  if (space.Family() == atoms::Indexed) {
    format = {{format.components[0]}, std::min(format.bits, 8), true};
    return nullptr;
  }
  const int channels = space.components();
  keepChannels(image, channels);
  if (JP2KImageDataHasPalette(image)) {
    format.bits = 16;
    return std::make_shared<LargePaletteConverter>(paletteSamples(paletteOf(image), channels, false),
                                                   channels);
  }
  /* YCC is an encoding of RGB, so it must be converted even when the dictionary names an RGB space. */
  const EnumeratedSpace* coded = enumeratedSpaceOf(JP2KImageDataReadColorSpecs(image));
  if (coded && coded->isYCC && space.space->family == qel::ColorSpace::rgb) {
    format.bits = 8;
    return std::make_shared<YCCtoRGBConverter>(coded->profileCode, profileFromCode(fourCharacters("sRGB")));
  }
  return format.bits == 16 ? std::make_shared<NarrowingConverter>(channels) : nullptr;
}

}  // namespace tovk
