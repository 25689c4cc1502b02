#include "platform/jpx/encoder.h"

#include <openjpeg.h>

#include <algorithm>
#include <cstring>

#include "support/errors.h"

namespace tovk::jpx {

/* The codec, and the code stream that grows in memory. */
struct Encoder::Codec {
  std::vector<uint8_t> data;
  size_t at = 0;
  bool outOfMemory = false;
  opj_codec_t* codec = opj_create_compress(OPJ_CODEC_J2K);
  opj_stream_t* stream = opj_stream_create(OPJ_J2K_STREAM_CHUNK_SIZE, OPJ_FALSE);
  opj_image_t* image = nullptr;

  Codec() {
    require(codec && stream, err::outOfMemory);
    opj_stream_set_user_data(stream, this, nullptr);
    opj_stream_set_write_function(stream, JP2KCodeStreamWrite);
    opj_stream_set_skip_function(stream, skip);
    opj_stream_set_seek_function(stream, JP2KCodeStreamSeek);
  }
  ~Codec() {
    if (image) opj_image_destroy(image);
    if (stream) opj_stream_destroy(stream);
    if (codec) opj_destroy_codec(codec);
  }
  void check(bool succeeded) { require(succeeded, outOfMemory ? err::outOfMemory : err::badParameter); }

  /* The three functions below are the codec's callbacks; `user` is the Codec. */
  static OPJ_SIZE_T JP2KCodeStreamWrite(void* buffer, OPJ_SIZE_T count, void* user) {
    Codec& self = *static_cast<Codec*>(user);
    try {
      if (self.data.size() < self.at + count) self.data.resize(self.at + count);
    } catch (...) {
      self.outOfMemory = true;
      return static_cast<OPJ_SIZE_T>(-1);
    }
    std::memcpy(self.data.data() + self.at, buffer, count);
    self.at += count;
    return count;
  }

  static OPJ_OFF_T skip(OPJ_OFF_T count, void* user) {
    static_cast<Codec*>(user)->at += static_cast<size_t>(count);
    return count;
  }

  static OPJ_BOOL JP2KCodeStreamSeek(OPJ_OFF_T position, void* user) {
    static_cast<Codec*>(user)->at = static_cast<size_t>(position);
    return OPJ_TRUE;
  }
};

namespace {

/* Returns the width or height of a tile, for the size `wanted` in the options. */
int tileSide(int wanted, int imageSide) { return wanted > 0 ? std::min(wanted, imageSide) : imageSide; }

/* Chooses tiles for a large image that was given none, or too large ones. A tile takes 10 bytes of memory for
 * each sample, and decoders refuse one that is too large. */
EncoderOptions withTiles(EncoderOptions options) {
  constexpr int64_t usualMost = 1 << 26, most = 1 << 27; /* samples in a tile */
  constexpr int usualSide = 2048;
  const auto hasMoreThan = [&options](int64_t samples) {
    return int64_t{tileSide(options.tileWidth, options.width)} *
               tileSide(options.tileHeight, options.height) >
           samples / std::max(options.components, 1);
  };
  if (hasMoreThan(usualMost)) {
    if (options.tileWidth <= 0) options.tileWidth = usualSide;
    if (options.tileHeight <= 0) options.tileHeight = usualSide;
  }
  if (hasMoreThan(most)) options.tileWidth = options.tileHeight = usualSide;
  return options;
}

/* Whether the last of the tiles along a side still has a pixel after that many halvings. */
bool lastTileRemains(int imageSide, int side, int halvings) {
  const int start = (imageSide - 1) / side * side;
  return (start - 1) >> halvings < (imageSide - 1) >> halvings;
}

/* Returns the number of resolution levels. No tile may be halved until it has no pixels: the codec's lossy
 * transform then stores wrong samples or aborts the process. */
int levelsOf(const EncoderOptions& options, int tileWidth, int tileHeight) {
  int wanted = options.levels;
  if (options.smallestSize > 0)
    for (wanted = 1; (std::max(options.width, options.height) - 1) >> (wanted - 1) >= options.smallestSize;)
      ++wanted;
  int levels = 1;
  while (levels < std::clamp(wanted, 1, mostLevels) && std::min(tileWidth, tileHeight) >> levels > 0 &&
         lastTileRemains(options.width, tileWidth, levels) &&
         lastTileRemains(options.height, tileHeight, levels))
    ++levels;
  return levels;
}

/* Returns how many bit planes of each subband are coded, for a lossy image of at least 8 bits: three numbers
 * for each resolution level, on the codec's scale, where all samples have 16 bits. The codec could also look
 * for a signal-to-noise ratio itself, but then the colors of flat tiles are far off. */
std::vector<int> planesOf(const EncoderOptions& options, int levels) {
  constexpr double planesPerPercent = 0.064;
  const int bits = options.bits;
  const double dropped = bits - 8 + (100 - std::clamp(options.quality, 1, 100)) * planesPerPercent;
  /* The order in which the subbands lose their next plane, so that files are small for their quality. */
  constexpr double finest[] = {0.2, 0.2, 0.9}, coarser[] = {0.6, 0.6, 0.6};
  /* Flat colors and gradients depend on the lowest level alone. Each halving doubles the precision that its
   * samples have to spare: an image with few levels can only drop few of their planes. */
  const double mostOfLowest = bits - 8 + levels + 1;
  std::vector<int> planes;
  for (int level = 0; level < levels; ++level)
    for (const double earlier : level > 0 && level == levels - 1 ? finest : coarser) {
      const double lost = level > 0 ? dropped + earlier : std::min(dropped + earlier, mostOfLowest);
      const int kept = std::max(bits - static_cast<int>(lost), 1);
      planes.push_back((kept * 16 + bits - 1) / bits);
    }
  return planes;
}

/* `planes` receives a table that the parameters refer to. */
opj_cparameters_t codecParameters(const EncoderOptions& options, std::vector<int>& planes) {
  opj_cparameters_t parameters;
  opj_set_default_encoder_parameters(&parameters);
  parameters.tile_size_on = OPJ_TRUE;
  parameters.cp_tdx = tileSide(options.tileWidth, options.width);
  parameters.cp_tdy = tileSide(options.tileHeight, options.height);
  parameters.tcp_numlayers = 1;
  /* Even the best lossy quality gives many samples of few bits, and some palette indexes, wrong values. */
  const bool lossless = options.lossless || options.header.palette.has_value() ||
                        (options.bits < 8 && options.bitsPerPixel <= 0);
  parameters.irreversible = !lossless;
  /* Transforms can double the size of dithered samples of one or two bits. The codec has room for a third
   * more than the samples take: it then fails, or leaves out data without an error. */
  const bool transforms = !lossless || options.bits > 2;
  parameters.tcp_mct = transforms && options.components == 3 && options.mixesComponents;
  parameters.numresolution = transforms ? levelsOf(options, parameters.cp_tdx, parameters.cp_tdy) : 1;
  if (lossless) {
    parameters.cp_disto_alloc = 1;
  } else if (options.bitsPerPixel > 0) {
    parameters.cp_disto_alloc = 1;
    const double compressionRatio = options.components * options.bits / options.bitsPerPixel;
    parameters.tcp_rates[0] = static_cast<float>(std::max(1.0, compressionRatio));
  } else {
    constexpr int mostLevelsInMatrix = 10; /* a limit of the codec */
    parameters.numresolution = std::min(parameters.numresolution, mostLevelsInMatrix);
    planes = planesOf(options, parameters.numresolution);
    parameters.cp_fixed_alloc = 1;
    parameters.cp_matrice = planes.data();
  }
  return parameters;
}

}  // namespace

Encoder::Encoder(const EncoderOptions& given) : options_(withTiles(given)) {
  const EncoderOptions& options = options_;
  require(options.width > 0 && options.height > 0 && options.components > 0 && options.components <= 64);
  require(options.bits >= 1 && options.bits <= 16);
  tilesWide_ = (options.width - 1) / tileSide(options.tileWidth, options.width) + 1;
  tilesHigh_ = (options.height - 1) / tileSide(options.tileHeight, options.height) + 1;
  const int64_t tiles = int64_t{tilesWide_} * tilesHigh_;
  require(tiles <= mostTiles && tiles * options.components <= mostTileParts, err::tooComplex);
  InitEncoder();
}

/* Creates the codec and has it write the main header. */
void Encoder::InitEncoder() {
  const EncoderOptions& o = options_;
  std::vector<int> planes;
  opj_cparameters_t parameters = codecParameters(o, planes);
  std::vector<opj_image_cmptparm_t> parts(o.components);
  for (opj_image_cmptparm_t& part : parts) {
    part = {};
    part.dx = part.dy = 1;
    part.w = static_cast<OPJ_UINT32>(o.width);
    part.h = static_cast<OPJ_UINT32>(o.height);
    part.prec = static_cast<OPJ_UINT32>(o.bits);
  }
  codec_ = std::make_unique<Codec>();
  codec_->image = opj_image_tile_create(static_cast<OPJ_UINT32>(o.components), parts.data(),
                                        o.components >= 3 ? OPJ_CLRSPC_SRGB : OPJ_CLRSPC_GRAY);
  require(codec_->image != nullptr, err::outOfMemory);
  codec_->image->x1 = static_cast<OPJ_UINT32>(o.width);
  codec_->image->y1 = static_cast<OPJ_UINT32>(o.height);
  codec_->check(opj_setup_encoder(codec_->codec, &parameters, codec_->image));
  codec_->check(opj_start_compress(codec_->codec, codec_->image, codec_->stream));
}

Encoder::~Encoder() = default;

Box Encoder::GetTileBoundingBox(int column, int row) const {
  const int width = tileSide(options_.tileWidth, options_.width);
  const int height = tileSide(options_.tileHeight, options_.height);
  return {column * width, row * height, std::min((column + 1) * width, options_.width),
          std::min((row + 1) * height, options_.height)};
}

/* Rearranges the interleaved samples into what the codec takes: one plane per component, with each sample
 * in one or two bytes. */
void Encoder::CompressTile(std::span<const uint8_t> samples) {
  require(next_ < tilesWide_ * tilesHigh_, err::outOfRange);
  const Box box = GetTileBoundingBox(next_ % tilesWide_, next_ / tilesWide_);
  const int n = options_.components, bits = options_.bits, sampleBytes = bits > 8 ? 2 : 1;
  const int stored = bits > 8 ? 16 : bits > 4 ? 8 : bits > 2 ? 4 : bits;
  const size_t rowBytes = (static_cast<size_t>(box.width()) * n * stored + 7) / 8;
  require(samples.size() >= rowBytes * box.height());
  std::vector<uint8_t> planes(static_cast<size_t>(box.width()) * box.height() * n * sampleBytes);
  uint8_t* to = planes.data();
  for (int c = 0; c < n; ++c)
    for (int y = 0; y < box.height(); ++y) {
      const uint8_t* row = samples.data() + static_cast<size_t>(y) * rowBytes;
      for (int x = 0; x < box.width(); ++x, to += sampleBytes) {
        const size_t at = static_cast<size_t>(x) * n + c;
        if (stored == 16)
          std::memcpy(to, row + 2 * at, 2);
        else
          *to = static_cast<uint8_t>(row[at * stored / 8] >> (8 - stored - at * stored % 8) &
                                     ((1 << stored) - 1));
      }
    }
  codec_->check(opj_write_tile(codec_->codec, static_cast<OPJ_UINT32>(next_), planes.data(),
                               static_cast<OPJ_UINT32>(planes.size()), codec_->stream));
  ++next_;
}

std::vector<uint8_t> Encoder::EncodeImage() {
  require(next_ == tilesWide_ * tilesHigh_);
  codec_->check(opj_end_compress(codec_->codec, codec_->stream));
  std::vector<uint8_t> file = writeHeader(options_.header, options_.width, options_.height,
                                          std::vector<int>(options_.components, options_.bits));
  file.insert(file.end(), codec_->data.begin(), codec_->data.end());
  return file;
}

}  // namespace tovk::jpx
